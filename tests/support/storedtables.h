// Raw rows of any tables, for tests that damage a database.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "db/tb.h"

struct StoredValue {
    explicit StoredValue(const TbColValue& value) : type(value.type()), number(value.number()), text(value.text()) {}
    TbColValue get() const;
    bool isNumber() const { return type <= TbColType::u64 && type != TbColType::null; }
    bool isDate() const { return text.size() == 6 && text[1] <= 12; }
    friend bool operator==(const StoredValue&, const StoredValue&) = default;
    TbColType type;
    std::uint64_t number;
    std::string text;
};
using StoredRow = std::vector<StoredValue>;
using StoredRows = std::vector<StoredRow>;
using StoredTables = std::map<std::string, StoredRows>; // without empty tables

StoredTables readTables(const std::vector<std::string>& names);
void restoreTables(const StoredTables& before, const std::vector<std::string>& names);
// Returns the rows that are only in one of the two states.
std::string differenceOf(const StoredTables& before, const StoredTables& now);
std::string textOf(const StoredRow& row);

void removeRow(const std::string& table, const StoredRow& row);
void replaceRow(const std::string& table, const StoredRow& row, const StoredRow& by);
// Returns the row with another number in this column.
StoredRow falsify(const std::string& table, StoredRow row, std::size_t column);

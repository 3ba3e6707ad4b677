/*
 * Copies rows of tables into plain values, compares such copies, and writes them back. A test
 * reads the tables, damages or repairs something, and then reads them again to see the difference
 * or to restore the first state. Changes go through exchange, which deletes rows by their key
 * columns and inserts whole rows, within a transaction that its caller ends.
 */
#include "support/storedtables.h"

#include <gtest/gtest.h>

#include "accounts/admin.h"
#include "db/tm.h"

TbColValue StoredValue::get() const
{
    switch (type) {
    case TbColType::u8:
        return static_cast<std::uint8_t>(number);
    case TbColType::u16:
        return static_cast<std::uint16_t>(number);
    // The number is cut to the width of the column: 320 in a u8 column becomes 64.
    case TbColType::u32:
        return static_cast<std::uint32_t>(number);
    case TbColType::u64:
        return number;
    case TbColType::text:
        return text;
    default:
        return {};
    }
}

// With the number of key columns as count this gives the key of a row, with the row's size the
// whole row. The count must not exceed the row's size.
static std::vector<TbColValue> valuesOf(const StoredRow& row, std::size_t count)
{
    std::vector<TbColValue> values;
    for (std::size_t i = 0; i < count; i++) values.push_back(row[i].get());
    return values;
}

// Leaves out dates and names of administrators.
std::string textOf(const StoredRow& row)
{
    std::string text;
    for (const StoredValue& value : row) {
        if (value.isDate() || value.text == "JOE" || value.text == serverConsole) continue;
        text += (value.type == TbColType::text ? value.text : std::to_string(value.number)) + " ";
    }
    return text;
}

std::string differenceOf(const StoredTables& before, const StoredTables& now)
{
    std::map<std::string, int> rows;
    // A row found in both states adds up to 0 and is left out. One that is only in the former
    // state has -1 and gets a minus sign, one that is only in the present state a plus sign.
    for (const auto& [tables, count] : {std::pair(&before, -1), std::pair(&now, 1)})
        for (const auto& [name, ofTable] : *tables)
            for (const StoredRow& row : ofTable) rows[name + ": " + textOf(row)] += count;
    std::string difference;
    for (const auto& [row, count] : rows)
        if (count) difference += (count < 0 ? "- " : "+ ") + row + "\n";
    return difference;
}

StoredTables readTables(const std::vector<std::string>& names)
{
    StoredTables tables;
    const TmTxn txn(HERE);
    for (const std::string& name : names) {
        TbRow row;
        TbHandle* table = nullptr;
        TbRc rc = tbOpen(txn, name, table);
        if (!rc) rc = tbSearchBounds(*table, {});
        while (!rc && !(rc = tbFetchNext(*table, row))) {
            // The entry of a table is made with its first row, so an empty table has none.
            StoredRow& copy = tables[name].emplace_back();
            for (int i = 0; i < table->counts().columns; i++) copy.emplace_back(row[static_cast<std::size_t>(i)]);
        }
        // The loop stops at the first code that is not 0. After the last row that is tbNotFound;
        // another code, also from opening the table, fails the test.
        EXPECT_EQ(rc, tbNotFound) << name;
    }
    return tables;
}

static void exchange(TmTxnDesc* txn, const std::string& name, const StoredRows& old, const StoredRows& rows)
{
    TbHandle* table = nullptr;
    ASSERT_EQ(tbOpen(txn, name, table), tbOk);
    const auto keys = static_cast<std::size_t>(table->counts().keyColumns);
    // The old rows go first, since a new row may have the key of an old one, as when replaceRow
    // changes a column outside the key.
    for (const StoredRow& row : old) ASSERT_EQ(tbDelete(*table, valuesOf(row, keys)), tbOk) << name;
    for (const StoredRow& row : rows) ASSERT_EQ(tbInsert(*table, valuesOf(row, row.size())), tbOk) << name;
}

void restoreTables(const StoredTables& before, const std::vector<std::string>& names)
{
    const StoredTables now = readTables(names);
    // Stands for a table that has no entry because it is empty.
    static const StoredRows none;
    TmTxn txn(HERE);
    for (const std::string& name : names) {
        const StoredRows& wrong = now.contains(name) ? now.at(name) : none;
        const StoredRows& right = before.contains(name) ? before.at(name) : none;
        // Tables that are as before are not touched.
        if (wrong != right) exchange(txn, name, wrong, right);
    }
    ASSERT_EQ(txn.end(), tmOk);
}

void removeRow(const std::string& table, const StoredRow& row)
{
    TmTxn txn(HERE);
    exchange(txn, table, {row}, {});
    ASSERT_EQ(txn.end(), tmOk);
}

void replaceRow(const std::string& table, const StoredRow& row, const StoredRow& by)
{
    TmTxn txn(HERE);
    exchange(txn, table, {row}, {by});
    ASSERT_EQ(txn.end(), tmOk);
}

// Adds 70 in a key column and 3 in another, so 5 becomes 75 or 8. The database is not changed;
// removeRow or replaceRow does that. The column must hold a number, since get ignores the number
// of a text.
StoredRow falsify(const std::string& table, StoredRow row, std::size_t column)
{
    const TmTxn txn(HERE);
    TbHandle* handle = nullptr;
    EXPECT_EQ(tbOpen(txn, table, handle), tbOk);
    row[column].number += column < static_cast<std::size_t>(handle->counts().keyColumns) ? 70 : 3;
    return row;
}

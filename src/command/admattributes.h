// The table of the server's own attributes. Which columns a row has depends on its key. Results are TbRc.
#pragma once

#include <span>
#include <string_view>

#include "db/tb.h"

[[nodiscard]] int admReadAttribute(tmTxnDesc* txn, std::string_view key, tbRow& row);
[[nodiscard]] int admInsertAttribute(tmTxnDesc* txn, std::string_view key, int column, const tbColValue& value);
[[nodiscard]] int admInsertAttribute(tmTxnDesc* txn, std::span<const tbColValue> row);
[[nodiscard]] int admReplaceAttribute(tmTxnDesc* txn, std::span<const tbColValue> row); // or inserts the row
[[nodiscard]] int admUpdateAttribute(tmTxnDesc* txn, std::string_view key, int column, const tbColValue& value);

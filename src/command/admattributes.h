// The rows of the server itself: a key, and columns that depend on it. Results are TbRc.
#pragma once

#include <span>
#include <string_view>

#include "db/tb.h"

[[nodiscard]] int admReadAttribute(tmTxnDesc* txn, std::string_view key, tbRow& row);
[[nodiscard]] int admInsertAttribute(tmTxnDesc* txn, std::string_view key, int column, const tbColValue& value);
[[nodiscard]] int admInsertAttribute(tmTxnDesc* txn, std::span<const tbColValue> row);
[[nodiscard]] int admReplaceAttribute(tmTxnDesc* txn, std::span<const tbColValue> row); // whether it is there or not
[[nodiscard]] int admUpdateAttribute(tmTxnDesc* txn, std::string_view key, int column, const tbColValue& value);

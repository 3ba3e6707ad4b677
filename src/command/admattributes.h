// The table of the server's own attributes. Which columns a row has depends on its key. Results are TbRc.
#pragma once

#include <span>
#include <string_view>

#include "db/tb.h"

[[nodiscard]] int admReadAttribute(TmTxnDesc* txn, std::string_view key, TbRow& row);
[[nodiscard]] int admInsertAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value);
[[nodiscard]] int admInsertAttribute(TmTxnDesc* txn, std::span<const TbColValue> row);
[[nodiscard]] int admReplaceAttribute(TmTxnDesc* txn, std::span<const TbColValue> row); // or inserts the row
[[nodiscard]] int admUpdateAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value);

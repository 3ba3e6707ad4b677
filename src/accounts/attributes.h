// The table of the server's own attributes. Which columns a row has depends on its key.
#pragma once

#include <span>
#include <string_view>

#include "db/tb.h"

[[nodiscard]] TbRc admReadAttribute(TmTxnDesc* txn, std::string_view key, TbRow& row);
[[nodiscard]] TbRc admInsertAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value);
[[nodiscard]] TbRc admInsertAttribute(TmTxnDesc* txn, std::span<const TbColValue> row);
[[nodiscard]] TbRc admReplaceAttribute(TmTxnDesc* txn, std::span<const TbColValue> row); // or inserts the row
[[nodiscard]] TbRc admUpdateAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value);

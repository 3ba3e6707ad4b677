// The values of a table's text column that fit a list of patterns, "A*,B?1": so commands turn patterns into names.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class tmTxnDesc;

// One value for each row that fits, in the table's order. 0, or 2 after a message: the table could not be read to its
// end.
[[nodiscard]] int tuMatchStrCol(tmTxnDesc* txn, std::string_view patterns, std::string_view table, int column,
                                std::vector<std::string>& values);
// The same for names in Unicode; others fit nothing.
[[nodiscard]] int tuMatchUniStrCol(tmTxnDesc* txn, std::string_view patterns, std::string_view table, int column,
                                   std::vector<std::string>& values);

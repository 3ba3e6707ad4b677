// Mainframe clients have stored names in EBCDIC in some of their filespaces. These names are to be converted once.
#pragma once

#include <set>
#include <utility>

#include "inventory/im.h"

class procStatus;

// Whether there are such names still; also when that cannot be found out, which is told.
[[nodiscard]] bool imZpxConversionNeeded(tmTxnDesc* txn);

// Converts the names of what lies in these filespaces, of nodes, in the order of the objects' ids, and the patterns of
// their access rules; what begins with "/" is converted already. One that continues begins where the last one ended.
// Nobody else should work with them meanwhile. Counts the names. imCancelled, ...
using ImZpxFilespaces = std::set<std::pair<std::uint32_t, std::uint32_t>>;
[[nodiscard]] ImRc imConvertZpxNames(const ImZpxFilespaces& filespaces, bool continues, procStatus& status);

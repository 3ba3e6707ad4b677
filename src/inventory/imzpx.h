// Mainframe clients stored EBCDIC names in some of their filespaces. These names are converted once.
#pragma once

#include <set>
#include <utility>

#include "inventory/im.h"

class ProcStatus;

// Whether there may be EBCDIC names. True also after a failure.
[[nodiscard]] bool imZpxConversionNeeded(TmTxnDesc* txn);

// Converts the names of backups and archives in these filespaces, given by node and id, and the patterns of their
// access rules. `continues`: begins where an interrupted conversion has stopped. The filespaces should not be used
// during the conversion.
using ImZpxFilespaces = std::set<std::pair<std::uint32_t, std::uint32_t>>;
[[nodiscard]] ImRc imConvertZpxNames(const ImZpxFilespaces& filespaces, bool continues, ProcStatus& status);

// Cleans up a node's archives. Older clients archived a directory again with each file in it.
#pragma once

#include <string>

#include "inventory/im.h"
#include "process/process.h"

enum class ImCleanup {
    showStatistics,
    removeDuplicates, // with the same owner and description
    resetDescriptions,
    deleteDirectories,
};
struct ImCleanupWork {
    std::uint32_t node = 0;
    std::string nodeName{}, text{}; // for messages
    ImCleanup action = ImCleanup::showStatistics;
};
// Begins the process and writes a message to the stream; with `waits` also its result. Archives that must be kept are
// skipped.
[[nodiscard]] ProcRc imBeginArchiveCleanup(const ImCleanupWork& work, outStreamDesc* out, bool waits);

// Whether a file below the directory needs it: a file of the same owner, and with the same description unless
// `anyDescription`.
[[nodiscard]] ImRc imIsArchDirReferenced(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, bool& is);

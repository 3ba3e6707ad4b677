// Tidies up the archives of a node. Older clients have archived a directory again with each file below it.
#pragma once

#include <string>

#include "inventory/im.h"
#include "process/process.h"

enum class ImCleanup {
    showStatistics,
    removeDuplicates, // of a directory, with the same owner and description
    resetDescriptions,
    deleteDirectories,
};
struct ImCleanupWork {
    std::uint32_t node = 0;
    std::string nodeName{}, text{}; // as people call the work
    ImCleanup action = ImCleanup::showStatistics;
};
// Tells the stream how the process begins, and who waits also its end. What must be kept stays.
[[nodiscard]] ProcRc imBeginArchiveCleanup(const ImCleanupWork& work, outStreamDesc* out, bool waits);

// Whether a file below the directory still needs it: one of the same owner, whatever its description, or with the same.
[[nodiscard]] ImRc imIsArchDirReferenced(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, bool& is);

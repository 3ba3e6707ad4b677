// Tidies up the archives of a node. Older clients have archived a directory again with each file below it.
#pragma once

#include <string>

#include "inventory/im.h"

class outStreamDesc;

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
// Begins the process. Who waits gets its messages, too, and learns whether all was done. What must be kept stays.
[[nodiscard]] bool imBeginArchiveCleanup(const ImCleanupWork& work, outStreamDesc* out, bool waits, bool& isDone);

// Whether a file below the directory still needs it: one of the same owner, whatever its description, or with the same.
[[nodiscard]] ImRc imIsArchDirReferenced(tmTxnDesc* txn, const ArchiveObject& directory, bool anyDescription, bool& is);

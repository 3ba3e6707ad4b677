// Cleans up a node's archives. Older clients archived a directory again with each file in it.
#pragma once

#include <string>

#include "process/process.h"

enum class ImCleanup {
    showStatistics,
    removeDuplicates, // deletes older equal archives of a directory
    resetDescriptions,
    deleteDirectories,
};
struct ImCleanupWork {
    std::uint32_t node = 0;
    std::string nodeName{}, text{}; // for messages
    ImCleanup action = ImCleanup::showStatistics;
};
// Begins a process and reports that to `out`; with `waits` also the result.
[[nodiscard]] ProcRc imBeginArchiveCleanup(const ImCleanupWork& work, OutStreamDesc* out, bool waits);

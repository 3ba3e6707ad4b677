// The end of filespaces: with everything that is stored in them, as a background process.
#pragma once

#include <string>
#include <vector>

#include "inventory/im.h"
#include "process/process.h"

struct ImFsDeletion {
    std::uint32_t node = 0;
    std::string nodeName{}, shownName{}; // of the filespaces, as messages call them
    std::vector<std::uint32_t> ids{};
    std::string owner{}; // whose objects; empty: all
    bool backups = true, archives = true, spaceManaged = true;
    bool files = true, images = true; // of the backups
    int percent = 100;                // of the objects; the filespace itself goes only when all do
};
// Tells the stream how the process begins, and who waits also its end.
[[nodiscard]] ProcRc imBeginFsDeletion(const ImFsDeletion& deletion, outStreamDesc* out, bool waits);
// At the start, before anybody can use the filespaces: goes on with what a kill has interrupted. 0, or -1 after a
// message.
[[nodiscard]] int imResumeFsDeletions();

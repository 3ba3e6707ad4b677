// Deletes filespaces, or a part of their objects.
#pragma once

#include <string>
#include <vector>

#include "inventory/im.h"
#include "process/process.h"

struct ImFsDeletion {
    std::uint32_t node = 0;
    std::string nodeName{}, shownName{}; // for messages
    std::vector<std::uint32_t> ids{};
    std::string owner{}; // deletes only this owner's objects; empty: all
    bool backups = true, archives = true, spaceManaged = true;
    bool files = true, images = true; // kinds of backups
    int percent = 100;                // of the objects; the filespace is only deleted at 100
};
// Begins a process and writes its number to `out`, or with `waits` waits for its end and writes the result.
[[nodiscard]] ProcRc imBeginFsDeletion(const ImFsDeletion& deletion, OutStreamDesc* out, bool waits);
// Continues interrupted deletions. Called at the start, before sessions can begin.
[[nodiscard]] int imResumeFsDeletions();
// Gives interrupted deletions up, after a message: a database that was restored may be wanted for what they delete.
[[nodiscard]] TbRc imForgetFsDeletions(TmTxnDesc* txn);

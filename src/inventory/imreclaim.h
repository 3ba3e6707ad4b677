// The list of objects that have lost data, or may have, as AUDIT RECLAIM found out.
#pragma once

#include <functional>
#include <optional>

#include "inventory/im.h"
#include "process/process.h"

// Add an object to the list, and empty the list. Both commit their changes.
[[nodiscard]] ImRc imInsertReclaimSuspect(std::uint64_t id, bool isPossible, bool isMarked);
[[nodiscard]] ImRc imClearReclaimSuspects(const std::function<bool()>& isCancelled);

// `has`: the list has entries, or AUDIT RECLAIM was required and has finished.
[[nodiscard]] ImRc imHasReclaimAnalysis(tmTxnDesc* txn, bool& has);

enum class ImReclaimType { all, archive, backup, activeBackup, allActive, inactiveBackup, spaceManaged };
struct ImReclaimDeletion {
    std::function<bool(const std::string& node)> isNode{};
    std::function<bool(const std::string& fs)> isFs{};
    ImReclaimType type = ImReclaimType::all;                  // all: except space-managed files
    std::optional<bool> isPossible = false, isMarked = false; // null: both
};
[[nodiscard]] ProcRc imBeginReclaimDeletion(ImReclaimDeletion wanted, ProcessNumber& process);
[[nodiscard]] ProcRc imBeginReclaimCleanup(ProcessNumber& process);

// The list of objects that have lost data, or may have, as AUDIT RECLAIM found out.
#pragma once

#include <functional>
#include <optional>

#include "inventory/im.h"
#include "process/process.h"

// The first adds an object to the list, the second empties the list. Both commit their changes.
[[nodiscard]] ImRc imInsertReclaimSuspect(std::uint64_t id, bool isPossible, bool isMarked);
[[nodiscard]] ImRc imClearReclaimSuspects(const std::function<bool()>& isCancelled);

// `has`: there are results of AUDIT RECLAIM, perhaps an empty list.
[[nodiscard]] ImRc imHasReclaimAnalysis(TmTxnDesc* txn, bool& has);

enum class ImReclaimType { all, archive, backup, activeBackup, allActive, inactiveBackup, spaceManaged };
struct ImReclaimDeletion {
    std::function<bool(const std::string& node)> isNode{};
    std::function<bool(const std::string& fs)> isFs{};
    ImReclaimType type = ImReclaimType::all;                  // `all` leaves out space-managed files
    std::optional<bool> isPossible = false, isMarked = false; // null: either value
};
[[nodiscard]] ProcRc imBeginReclaimDeletion(ImReclaimDeletion wanted, ProcessNumber& process);
[[nodiscard]] ProcRc imBeginReclaimCleanup(ProcessNumber& process);

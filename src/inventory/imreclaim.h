// The list of AUDIT RECLAIM: objects whose data may have been lost, until somebody has decided on each of them.
#pragma once

#include <functional>
#include <optional>

#include "inventory/im.h"
#include "process/process.h"

// Each in a transaction of its own. imNotFound: there is no such object any more.
[[nodiscard]] ImRc imInsertReclaimSuspect(std::uint64_t id, bool isPossible, bool isMarked);
[[nodiscard]] ImRc imClearReclaimSuspects(const std::function<bool()>& isCancelled);

// False: AUDIT RECLAIM is not required, or has not come to its end, and has found nothing.
[[nodiscard]] ImRc imHasReclaimAnalysis(tmTxnDesc* txn, bool& has);

enum class ImReclaimType { all, archive, backup, activeBackup, allActive, inactiveBackup, spaceManaged };
struct ImReclaimDeletion {
    std::function<bool(const std::string& node)> isNode{};
    std::function<bool(const std::string& fs)> isFs{};
    ImReclaimType type = ImReclaimType::all;                  // which leaves out what has migrated
    std::optional<bool> isPossible = false, isMarked = false; // nothing: both
};
// Background processes.
[[nodiscard]] ProcRc imBeginReclaimDeletion(ImReclaimDeletion wanted, ProcessNumber& process);
[[nodiscard]] ProcRc imBeginReclaimCleanup(ProcessNumber& process);

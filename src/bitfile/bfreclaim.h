// AUDIT RECLAIM: finds files that a faulty reclamation lost when it rebuilt aggregates, and copies of a wrong size.
#pragma once

#include <optional>
#include <string>

#include "bitfile/bf.h"
#include "db/table.h"
#include "kernel/date.h"
#include "process/process.h"

class OutStreamDesc;

struct ReclaimAuditState {                         // the progress of the audit
    std::string key = "BFGAKEY";                   // fixed
    std::optional<std::uint8_t> isSafe{};          // whether aggregates may be rebuilt; null: yes
    std::optional<std::uint64_t> lastSuspicious{}; // the last aggregate a faulty reclamation may have made; null: none
    std::optional<std::uint64_t> completeUntil{};
    std::optional<Date> finished{}; // start of the last audit that was completed
    std::optional<std::uint8_t> isNeeded{}, isShortNeeded{};
    std::optional<std::uint64_t> shortUntil{};
};
extern const Table<ReclaimAuditState> reclaimAuditStates;
[[nodiscard]] BfRc bfReadReclaimAudit(TmTxnDesc* txn, ReclaimAuditState& state);

bool bfMayRebuild(TmTxnDesc* txn);

// For CLEANUP RECLAIM: from now on aggregates may be rebuilt again.
[[nodiscard]] BfRc bfSetReclaimSafe();

struct BfReclaimAudit {
    bool isShort = false;     // only aggregates whose copies have a wrong size
    bool restarts = false;    // forgets what earlier audits have found, and starts at the first bitfile
    bool resets = false;      // audits even if no audit is needed
    bool onlyDefinite = true; // false: also lists files that may be intact
    bool examinesCopies = false;
};
enum class BfReclaimAuditRc { ok, runs, notNeeded, completeNeeded, shortNeeded, failed, noThread };
BfReclaimAuditRc bfBeginReclaimAudit(const BfReclaimAudit& wanted, ProcessNumber& process);
bool bfIsAuditReclaimRunning();

// Whether all primary copies of the object are marked as damaged. bfNotFound: it has no primary copy.
[[nodiscard]] BfRc bfIsLogicalFileDamaged(TmTxnDesc* txn, std::uint64_t id, bool& isDamaged);

// Prints what the audit finds about each copy of a bitfile. bfNotFound: the bitfile has no copy.
[[nodiscard]] BfRc bfShowReclaimAudit(OutStreamDesc* out, std::uint64_t id);

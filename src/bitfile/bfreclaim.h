// AUDIT RECLAIM: looks for files that a faulty reclamation has lost when it built aggregates anew, and for copies that
// are not as long as they should be. The inventory lists what it finds; nothing is deleted but bad copies, of which
// there are good ones.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "bitfile/bf.h"
#include "db/table.h"
#include "kernel/date.h"
#include "process/process.h"

class outStreamDesc;

struct ReclaimAuditState {                         // the one row that says how far it is
    std::string key = "BFGAKEY";                   // fixed
    std::optional<std::uint8_t> isSafe{};          // to build aggregates anew; null: yes
    std::optional<std::uint64_t> lastSuspicious{}; // aggregate that a faulty reclamation may have made; null: none has
    std::optional<std::uint64_t> completeUntil{};  // bitfile at which each mode goes on
    std::optional<Date> finished{};                // when the last one began that examined all
    std::optional<std::uint8_t> isNeeded{}, isShortNeeded{};
    std::optional<std::uint64_t> shortUntil{};
};
extern const Table<ReclaimAuditState> reclaimAuditStates;
[[nodiscard]] BfRc bfReadReclaimAudit(tmTxnDesc* txn, ReclaimAuditState& state);

// Whether aggregates may be built anew; while that is not known to be safe they move as they are.
bool bfMayRebuild(tmTxnDesc* txn);

// What AUDIT RECLAIM has found is done with: reclamation builds aggregates anew, and nothing is to be audited.
[[nodiscard]] BfRc bfSetReclaimSafe();

struct BfReclaimAudit {
    bool isShort = false;     // only aggregates whose copies have another size than they should
    bool restarts = false;    // from the beginning, with an empty list
    bool resets = false;      // although nothing is suspicious
    bool onlyDefinite = true; // else also files that may be whole
    bool examinesCopies = false;
};
enum class BfReclaimAuditRc { ok, runs, notNeeded, completeNeeded, shortNeeded, failed, noThread };
BfReclaimAuditRc bfBeginReclaimAudit(const BfReclaimAudit& wanted, ProcessNumber& process);
bool bfIsAuditReclaimRunning();

// Whether the primary copies of an object's data all bear the mark of damage. bfNotFound: it has none.
[[nodiscard]] BfRc bfIsLogicalFileDamaged(tmTxnDesc* txn, std::uint64_t id, bool& isDamaged);

// How the audit sees each copy of a bitfile. bfNotFound.
[[nodiscard]] BfRc bfShowReclaimAudit(outStreamDesc* out, std::uint64_t id);

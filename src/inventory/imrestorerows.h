// The rows of restores, for whoever has locked them.
#pragma once

#include <set>

#include "db/tm.h"
#include "inventory/imrestore.h"

enum class Phase : std::uint8_t { at = 1, behind = 2, finished = 3 }; // fixed: stored; where the search goes on

// All of them; with the intent, single rows whose filespace is locked, too.
[[nodiscard]] ImRc LockRestoreSession(tmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc LockObjects(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode);

// A new restore, or the interrupted one that the stamp names, gets its session's number. The row has its texts as they
// are stored then, and the stamp by which its client knows it, which is none of those that are taken. imExists: one of
// the same path runs, which the row is then.
[[nodiscard]] ImRc imEnterRestore(tmTxnDesc* txn, RestoreSession& row, std::set<Date> taken);
[[nodiscard]] ImRc imFindFreeStamp(tmTxnDesc* txn, Date& stamp, std::set<Date> taken); // for one that has no row
bool imRunsRestore(const Date& stamp);                                                 // whatever its row says
[[nodiscard]] ImRc imLeaveRestore(tmTxnDesc* txn, RestoreSession row);                 // it was interrupted
[[nodiscard]] ImRc DelRestoreObjects(tmTxnDesc* txn, const RestoreSession& row);       // but for its list

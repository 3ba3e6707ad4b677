// The rows of restores. Callers must have locked them.
#pragma once

#include <set>

#include "db/tm.h"
#include "inventory/imrestore.h"

enum class Phase : std::uint8_t { at = 1, behind = 2, finished = 3 }; // fixed: stored; relative to the last object

// LockRestoreSession locks all restores or, with intent, allows locking those of one filespace with LockObjects.
[[nodiscard]] ImRc LockRestoreSession(tmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc LockObjects(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode);

// Inserts a new restore, or continues the interrupted one with this stamp, with the number of the session in `row`.
// Then `row` has the texts as stored, and the stamp for the client, which is not in `taken`. imExists: a restore of the
// same path is running, and `row` is its row.
[[nodiscard]] ImRc imEnterRestore(tmTxnDesc* txn, RestoreSession& row, std::set<Date> taken);
[[nodiscard]] ImRc imFindFreeStamp(tmTxnDesc* txn, Date& stamp, std::set<Date> taken); // for a restore without a row
bool imRunsRestore(const Date& stamp);                                 // in this process, whatever its row says
[[nodiscard]] ImRc imLeaveRestore(tmTxnDesc* txn, RestoreSession row); // marks it as interrupted
[[nodiscard]] ImRc DelRestoreObjects(tmTxnDesc* txn, const RestoreSession& row); // deletes the row, but not the list

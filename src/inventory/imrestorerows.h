// The rows of restores. Callers must have locked them.
#pragma once

#include "db/tm.h"
#include "inventory/imrestore.h"

// fixed: stored; where the search for a restore's objects continues: at the last object that was found, or behind it
enum class Phase : std::uint8_t { at = 1, behind = 2, finished = 3 };

// lockRestoreSession locks the restores of all filespaces, lockObjects the restores of one filespace.
[[nodiscard]] ImRc lockRestoreSession(TmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc lockObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode);

// Inserts a restore's row, or marks it as running again, and updates `row`. imExists: the selection is being restored.
[[nodiscard]] ImRc imEnterRestore(TmTxnDesc* txn, RestoreSession& row);
[[nodiscard]] ImRc imFindFreeStamp(TmTxnDesc* txn, Date& stamp);
bool imRunsRestore(const Date& stamp);                                           // whether the restore is running
[[nodiscard]] ImRc imLeaveRestore(TmTxnDesc* txn, RestoreSession row);           // marks it as interrupted
[[nodiscard]] ImRc delRestoreObjects(TmTxnDesc* txn, const RestoreSession& row); // deletes the restore's own row only

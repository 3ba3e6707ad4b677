// The rows of restores, for whoever has locked them.
#pragma once

#include "db/tm.h"
#include "inventory/imrestore.h"

// All of them; with the intent, single rows whose filespace is locked, too.
[[nodiscard]] ImRc LockRestoreSession(tmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc LockObjects(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode);

// A new or interrupted restore gets its session's number. The row has its texts as they are stored then, and the stamp
// by which its client knows it. imExists: it runs already.
[[nodiscard]] ImRc imEnterRestore(tmTxnDesc* txn, RestoreSession& row, bool goesOn);
[[nodiscard]] ImRc imLeaveRestore(tmTxnDesc* txn, RestoreSession row);           // it was interrupted
[[nodiscard]] ImRc DelRestoreObjects(tmTxnDesc* txn, const RestoreSession& row); // but for its list

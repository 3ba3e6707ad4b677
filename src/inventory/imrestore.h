// Restores that a client can take up again where they were interrupted.
#pragma once

#include "inventory/im.h"

// At the start: none is running.
[[nodiscard]] ImRc imResetRestoreSessions(tmTxnDesc* txn);
// Forgets those that are older than their option says, in a transaction of its own.
void imPurgeExpiredRestores();

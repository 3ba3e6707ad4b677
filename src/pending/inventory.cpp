// What the inventory still lacks.
#include "inventory/im_private.h"
#include "inventory/imexpire.h"
#include "inventory/imrestore.h"
#include "pending/pending.h"

PENDING(int, ImExpirationThread, (), -1)

// Until restores can be taken up again nobody keeps any, so these find none; one that is there makes them fail.
PENDING(ImRc, restoreSessionsAreKept, (), imInternal)

ImRc imResetRestoreSessions(tmTxnDesc* txn)
{
    RestoreSession row;
    const int rc = restoreSessions.first(txn, row);
    return rc == tbNotFound ? imOk
           : rc             ? imTableRc(HERE, rc, DIAG_TB_FETCH, restoreSessions)
                            : restoreSessionsAreKept();
}

void imPurgeExpiredRestores()
{
    tmTxn txn(HERE);
    if (txn) static_cast<void>(imResetRestoreSessions(txn));
}

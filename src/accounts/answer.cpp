// Translates results of tables and transactions into answers.
#include "accounts/answer.h"

#include "db/tb.h"
#include "output/outmsg.h"

AdmAnswer admAnswerOfTable(int tbRc)
{
    switch (tbRc) {
    case tbOk:
        return admOk;
    case tbNotFound:
        return admNoRow;
    case tbNoMemory:
        return admNoMemory;
    case tbNoDbSpace:
        return admNoDbSpace;
    case tbNoLogSpace:
        return admNoLogSpace;
    default:
        outDiagf(HERE, "A table of the administration could not be used, result %d.", tbRc);
        return admInternal;
    }
}

AdmAnswer admAnswerOfTxn(int tmRc)
{
    if (tmRc == tmOk) return admOk;
    return tmRc == tmAborted ? admTxnAborted : admInternal;
}

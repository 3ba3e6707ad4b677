// QUERY PROCESS and CANCEL PROCESS.
#include "command/change.h"
#include "messages/kernel.h"
#include "process/process.h"

static AdmRc queryProcess(AdmCmdDesc& cmd)
{
    ProcessNumber number = 0;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(number, 1, UINT32_MAX)})) return rc;
    return procQueryProcesses(cmd.out, cmd.name, number) == procOk ? RC_OK : RC_NOTFOUND;
}

static AdmRc cancelProcess(AdmCmdDesc& cmd)
{
    ProcessNumber number = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(number, 1, UINT32_MAX)})) return rc;
    switch (procCancelProcess(number)) {
    case procOk:
        return admTell(cmd, RC_OK, PROC_CANCEL_ACCEPTED, number);
    case procNotFound:
        return admRefuse(cmd, RC_NOTFOUND, PROC_NOT_FOUND, number);
    case procCancelPending:
        return admRefuse(cmd, RC_ISREFERENCED, PROC_CANCEL_PENDING, number);
    default:
        return RC_ERROR;
    }
}

static const AdmCommands commands{{"QUERY PROCESS", queryProcess}, {"CANCEL PROCESS", cancelProcess}};

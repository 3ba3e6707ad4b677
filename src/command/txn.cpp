// The transactions of commands. A transaction that a session keeps open counts as failed while a command runs in it, so
// that half of a command is never committed.
#include "command/txn.h"

#include <utility>

#include "command/operands.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/outmsg.h"

// ---- The end of the transaction ------------------------------------------------------------------------------------

static void (*writeDeviceConfig)(); // changes only at the start and the halt

void admOnDeviceChange(void (*write)()) { writeDeviceConfig = write; }
void admTellDeviceChange()
{
    if (writeDeviceConfig) writeDeviceConfig();
}

TmRc AdmCmdTxn::end()
{
    const TmRc rc = TmTxn::end();
    if (!rc && changesDevices) admTellDeviceChange();
    return rc;
}

static AdmRc commit(AdmCmdDesc& cmd)
{
    const std::shared_ptr<AdmCmdTxn> txn = std::exchange(cmd.session->txn, nullptr);
    const std::string number = tmFormatTsn(tmGetTsn(*txn));
    const TmRc rc = txn->end();
    if (!rc) return RC_OK;
    if (rc == tmAborted)
        outTextf(cmd.out, ADM_TXN_ABORTED, HERE, number);
    else
        outTextf(cmd.out, ADM_COMMIT_NOT_ACCEPTED);
    return RC_NOTXN;
}

// ---- Commands in the transaction -----------------------------------------------------------------------------------

static AdmRc begin(AdmCmdDesc& cmd)
{
    const auto txn = std::make_shared<AdmCmdTxn>();
    if (*txn) cmd.session->txn = txn;
    if (*txn || cmd.name == "HALT") return RC_OK;
    return admReply(cmd, admServerAway);
}

AdmRc admJoinTxn(AdmCmdDesc& cmd)
{
    std::shared_ptr<AdmCmdTxn>& txn = cmd.session->txn;
    if (!txn && cmd.impliedCommit) return RC_OK; // each of its changes is committed at once
    if (!txn)
        if (const AdmRc rc = begin(cmd)) return rc;
    if (!txn || !std::exchange(txn->hasFailed, true) || cmd.name == "ROLLBACK") return RC_OK;
    outTextf(cmd.out, ADM_TXN_FAILED, cmd.name);
    if (!cmd.impliedCommit) return RC_NOTXN;
    txn = nullptr;
    return admTell(cmd, RC_NOTXN, ADM_COMMIT_NOT_ACCEPTED);
}

AdmRc admLeaveTxn(AdmCmdDesc& cmd, AdmRc rc)
{
    std::shared_ptr<AdmCmdTxn>& txn = cmd.session->txn;
    if (!txn) return rc; // no transaction was open, or the command has ended it
    txn->hasFailed = rc != RC_OK && rc != RC_CONFIRM;
    if (rc == RC_CONFIRM || !cmd.impliedCommit) return rc; // the command is given again when it is confirmed
    if (rc == RC_OK) return commit(cmd);
    txn = nullptr;
    return rc;
}

// ---- COMMIT, ROLLBACK ----------------------------------------------------------------------------------------------

AdmRc admCommit(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    return cmd.session->txn ? commit(cmd) : RC_OK;
}

AdmRc admRollback(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    cmd.session->txn = nullptr;
    return RC_OK;
}

// Runs the changes that commands make.
#include "command/change.h"

#include "accounts/accounts.h"
#include "accounts/watch.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/command.h"

AdmRc AdmChange::commit()
{
    const TmRc rc = txn->end();
    if (rc == tmAborted) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    return rc ? admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED) : RC_OK;
}

AdmRc AdmChange::end()
{
    if (const AdmRc rc = isJoined ? admReply(cmd, admRefreshOwnView(*txn)) : commit()) return rc;
    for (const auto& message : told) message();
    return RC_OK;
}

AdmRc admChange(const AdmCmdDesc& cmd, const std::function<AdmRc(AdmChange&)>& work)
{
    AdmChange change(cmd);
    if (!change) return admReply(cmd, admServerAway);
    if (const AdmRc rc = admWatch.mayChange(cmd, change)) return rc;
    if (const AdmRc rc = work(change)) return rc;
    const AdmRc rc = admWatch.note(cmd, change);
    return rc ? rc : change.end();
}

AdmRc admNeed(const AdmCmdDesc& cmd, std::initializer_list<AdmGiven> needed)
{
    for (const AdmGiven& one : needed)
        if (!one.isThere) return admRefuse(cmd, RC_SYNTAX, ADM_PARAMETER_MISSING, one.keyword);
    return RC_OK;
}

AdmRc admDemandPolicy(const AdmCmdDesc& cmd, std::string_view domain)
{
    return cmd.administrator == serverConsole ? RC_OK : admReply(cmd, admAuthPolicy(cmd.administrator, domain));
}

AdmRc admDemandStorage(const AdmCmdDesc& cmd, std::string_view pool)
{
    return cmd.administrator == serverConsole ? RC_OK : admReply(cmd, admAuthStorage(cmd.administrator, pool));
}

AdmRc admDemandNode(const AdmCmdDesc& cmd, const Node& node)
{
    return node.type == NodeType::server ? admDemand(cmd, admAuthSystem) : admDemandPolicy(cmd, node.domain);
}

AdmRc admTakeNode(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, Node& node)
{
    if (const AdmAnswer answer = admLockNode(txn, name, node))
        return admReply(cmd, answer, {{admNoNode, ADM_NODE_NOT_DEFINED, RC_NOTFOUND}}, name);
    return admDemandNode(cmd, node);
}

AdmRc admDemandFiles(const AdmCmdDesc& cmd)
{
    return options.systemAuthorityForFiles ? admDemand(cmd, admAuthSystem) : RC_OK;
}

// The tables of server groups, and checks of names.
#include "admin/servers/servers.h"

#include <algorithm>

#include "accounts/lock.h"
#include "admin/servers/servers_private.h"
#include "messages/admin.h"

// ---- Tables --------------------------------------------------------------------------------------------------------

const Table<ServerGroup> serverGroups{"Server.Group",
                                      1,
                                      {&ServerGroup::name, &ServerGroup::description, &ServerGroup::changed,
                                       &ServerGroup::changedBy, nullptr, nullptr, nullptr}};
const Table<ServerGroupMember> serverGroupMembers{"Server.Group.Assocation", // fixed: spelled so in every database
                                                  2,
                                                  {&ServerGroupMember::group, &ServerGroupMember::member,
                                                   &ServerGroupMember::changed, &ServerGroupMember::changedBy, nullptr,
                                                   nullptr, nullptr}};

// ---- Names ---------------------------------------------------------------------------------------------------------

TbRc admKindOfServerName(TmTxnDesc* txn, const std::string& name, ServerNameKind& kind)
{
    ServerConnect server{.name = name};
    ServerGroup group{.name = name};
    kind = ServerNameKind::server;
    TbRc rc = serverConnects.fetch(txn, server);
    if (rc != tbNotFound) return rc;
    kind = ServerNameKind::group;
    rc = serverGroups.fetch(txn, group);
    if (rc != tbNotFound) return rc;
    kind = ServerNameKind::unknown;
    return tbOk;
}

AdmRc admLockServerNames(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::vector<std::string> names)
{
    std::sort(names.begin(), names.end()); // a fixed order prevents deadlocks
    for (const std::string& name : names) {
        const AdmAnswer answer = admLock(txn, LockType::server, name);
        if (answer == admLockConflict) outTextf(cmd.out, ADM_VVOLS_LOCK_FAILURE, name);
        if (answer) return answer == admLockConflict ? RC_NOLOCK : admReply(cmd, answer);
    }
    return RC_OK;
}

AdmRc admDemandFreeServerName(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name)
{
    ServerNameKind kind;
    if (const TbRc rc = admKindOfServerName(txn, name, kind)) return admReply(cmd, admAnswerOfTable(rc));
    return kind == ServerNameKind::unknown ? RC_OK : admRefuse(cmd, RC_EXISTS, ADM_VVOLS_NODE_ALREADY_DEFINED, name);
}

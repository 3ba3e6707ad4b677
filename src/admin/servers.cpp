// The words of the commands on servers, and what they do with names: servers and their groups share one set of them.
#include "admin/servers.h"

#include <algorithm>

#include "admin/servers_private.h"
#include "command/admlock.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"

static constexpr AdmCommandRow commands[] = {
    {"DEFINE", 3, "SERVER", 3, AdmDefineServer},
    {"UPDATE", 3, "SERVER", 3, AdmUpdateServer},
    {"DELETE", 3, "SERVER", 3, AdmDeleteServer},
    {"QUERY", 1, "SERVER", 3, AdmQueryServer},
    {"PING", 3, "SERVER", 6, AdmPingServer},

    {"DEFINE", 3, "SERVERGROUP", 7, AdmDefineServerGroup},
    {"UPDATE", 3, "SERVERGROUP", 7, AdmUpdateServerGroup},
    {"RENAME", 3, "SERVERGROUP", 7, AdmRenameServerGroup},
    {"COPY", 3, "SERVERGROUP", 7, AdmCopyServerGroup},
    {"DELETE", 3, "SERVERGROUP", 7, AdmDeleteServerGroup},
    {"QUERY", 1, "SERVERGROUP", 7, AdmQueryServerGroup},
    {"DEFINE", 3, "GRPMEMBER", 6, AdmDefineServerMember},
    {"MOVE", 3, "GRPMEMBER", 6, AdmMoveServerMember},
    {"DELETE", 3, "GRPMEMBER", 6, AdmDeleteServerMember},
};

// The commands belong to the program, like its tables: they need no start.
static const bool areRegistered = (admRegisterCommands(commands), admSetRouter(admRouteCommand), true);

// ---- Tables --------------------------------------------------------------------------------------------------------

const Table<ServerGroup> serverGroups{"Server.Group",
                                      1,
                                      {&ServerGroup::name, &ServerGroup::description, &ServerGroup::changed,
                                       &ServerGroup::changedBy, nullptr, nullptr, nullptr}};
const Table<ServerGroupMember> serverGroupMembers{"Server.Group.Assocation", // spelled so in every database
                                                  2,
                                                  {&ServerGroupMember::group, &ServerGroupMember::member,
                                                   &ServerGroupMember::changed, &ServerGroupMember::changedBy, nullptr,
                                                   nullptr, nullptr}};

// ---- Names ---------------------------------------------------------------------------------------------------------

int admKindOfServerName(tmTxnDesc* txn, const std::string& name, ServerNameKind& kind)
{
    ServerConnect server{.name = name};
    ServerGroup group{.name = name};
    kind = ServerNameKind::server;
    int rc = serverConnects.fetch(txn, server);
    if (rc != tbNotFound) return rc;
    kind = ServerNameKind::group;
    rc = serverGroups.fetch(txn, group);
    if (rc != tbNotFound) return rc;
    kind = ServerNameKind::unknown;
    return tbOk;
}

AdmRc admLockServerNames(const admCmdDesc& cmd, tmTxnDesc* txn, std::vector<std::string> names)
{
    std::sort(names.begin(), names.end()); // so that two commands never wait for each other
    for (const std::string& name : names) {
        const AdmAnswer answer = admLock(txn, AdmLock::server, name);
        if (answer == admLockConflict) outTextf(cmd.out, ADM_VVOLS_LOCK_FAILURE, name);
        if (answer) return answer == admLockConflict ? RC_NOLOCK : admReply(cmd, answer);
    }
    return RC_OK;
}

AdmRc admDemandFreeServerName(const admCmdDesc& cmd, tmTxnDesc* txn, const std::string& name)
{
    ServerNameKind kind;
    if (const int rc = admKindOfServerName(txn, name, kind)) return admReply(cmd, admAnswerOfTable(rc));
    return kind == ServerNameKind::unknown ? RC_OK : admRefuse(cmd, RC_EXISTS, ADM_VVOLS_NODE_ALREADY_DEFINED, name);
}

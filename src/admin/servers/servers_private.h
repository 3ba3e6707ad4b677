// Shared by the commands on servers and server groups. A name is that of a server or of a group, never of both.
#pragma once

#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/managed.h"
#include "admin/servers/servers.h"
#include "command/change.h"
#include "db/table.h"

struct ServerGroup {
    std::string name{}; // the key
    std::string description{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<ServerGroup> serverGroups;

struct ServerGroupMember {
    std::string group{}, member{}; // the key
    Date changed{};
    std::string changedBy{};
};
extern const Table<ServerGroupMember> serverGroupMembers;

std::string admNodeNameAt(const ServerEntry& server); // this server's node name on `server`; may be empty
inline constexpr int admValidatesAll = 2;             // `validateProtocol` of a server; fixed: stored

// Locks names of servers or groups until the transaction ends.
[[nodiscard]] AdmRc admLockServerNames(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::vector<std::string> names);
[[nodiscard]] AdmRc admDemandFreeServerName(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name);

[[nodiscard]] TbRc admLeaveServerGroups(TmTxnDesc* txn, const std::string& name);

[[nodiscard]] AdmAnswer admDeleteServerObj(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate);
[[nodiscard]] AdmAnswer admDeleteServerGroupObj(TmTxnDesc* txn, const std::string& name, CcDeletion reason,
                                                CcFate& fate);

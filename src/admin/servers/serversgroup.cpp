// Server groups: names for several servers, to which commands can be sent. Groups can contain groups.
#include "accounts/lock.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "admin/managing.h"
#include "admin/servers/servers_private.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"

// ---- Rows ----------------------------------------------------------------------------------------------------------

static AdmRc demandGroup(const AdmCmdDesc& cmd, TmTxnDesc* txn, ServerGroup& group)
{
    const TbRc rc = serverGroups.fetch(txn, group);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_SRVG_GROUP_NOT_DEFINED, group.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc demandGroup(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name)
{
    ServerGroup group{.name = name};
    return demandGroup(cmd, txn, group);
}

template <typename Row> static TbRc insertNow(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Table<Row>& table, Row row)
{
    admSign(row, cmd.administrator);
    return table.insert(txn, row);
}

TbRc admLeaveServerGroups(TmTxnDesc* txn, const std::string& name)
{
    return serverGroupMembers.removeIf(txn, [&name](const ServerGroupMember& row) { return row.member == name; });
}

AdmAnswer admDeleteServerGroupObj(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    ServerNameKind kind;
    if (const AdmAnswer answer = admLock(txn, LockType::server, name)) return answer;
    if (const TbRc rc = admKindOfServerName(txn, name, kind)) return admAnswerOfTable(rc);
    fate = ccGone;
    if (kind != ServerNameKind::group) {
        fate = kind == ServerNameKind::server && admReplaces(reason) ? ccNameTaken : ccAbsent;
        return admOk;
    }
    TbRc rc = serverGroupMembers.removeAll(txn, name);
    if (!rc && !admReplaces(reason)) rc = admLeaveServerGroups(txn, name); // a group that is replaced stays a member
    return admAnswerOfTable(rc ? rc : serverGroups.remove(txn, {name}));
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static AdmRc defineGroup(AdmCmdDesc& cmd)
{
    ServerGroup group;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aName(group.name)}, {{"DESCRIPTION", aClearable(group.description, 255)}}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = admLockServerNames(cmd, change, {group.name})) return rc;
        if (const AdmRc rc = admDemandFreeServerName(cmd, change, group.name)) return rc;
        change.tell(ADM_SRVG_GROUP_DEFINED, group.name);
        return admReply(cmd, admAnswerOfTable(insertNow(cmd, change, serverGroups, group)));
    });
}

static AdmRc updateGroup(AdmCmdDesc& cmd)
{
    std::string name, description;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)}, {{"DESCRIPTION", aClearable(description, 255)}})) return rc;
    if (!cmd.tokens.back().isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerGroup group{.name = name};
        if (const AdmRc rc = admLockServerNames(cmd, change, {name})) return rc;
        if (const AdmRc rc = demandGroup(cmd, change, group)) return rc;
        group.description = description;
        change.tell(ADM_SRVG_GROUP_UPDATED, name);
        return admTouch(cmd, change, serverGroups, group);
    });
}

// Gives a group's members to another group. If the old group goes, the new one also replaces it as a member of others.
static TbRc passMembers(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& from, const std::string& to,
                        bool keepsOld)
{
    std::vector<ServerGroupMember> rows;
    TbRc rc;
    for (const ServerGroupMember& row : serverGroupMembers.scan(txn, rc))
        if (row.group == from || (!keepsOld && row.member == from)) rows.push_back(row);
    for (ServerGroupMember& row : rows) {
        if (!rc && !keepsOld) rc = serverGroupMembers.remove(txn, row);
        for (std::string* const name : {&row.group, &row.member})
            if (*name == from) *name = to;
        if (!rc) rc = insertNow(cmd, txn, serverGroupMembers, row);
    }
    return rc;
}

static AdmRc makeGroupFrom(AdmCmdDesc& cmd, bool keepsOld, Message<Text, Text> done)
{
    std::string from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(from), aName(to)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerGroup group{.name = from};
        if (const AdmRc rc = admLockServerNames(cmd, change, {from, to})) return rc;
        if (const AdmRc rc = demandGroup(cmd, change, group)) return rc;
        if (const AdmRc rc = admDemandFreeServerName(cmd, change, to)) return rc;
        TbRc rc = keepsOld ? tbOk : serverGroups.remove(change, group);
        group.name = to;
        if (!rc) rc = insertNow(cmd, change, serverGroups, group);
        if (!rc) rc = passMembers(cmd, change, from, to, keepsOld);
        change.tell(done, from, to);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc renameGroup(AdmCmdDesc& cmd) { return makeGroupFrom(cmd, false, ADM_SRVG_GROUP_RENAMED); }
static AdmRc copyGroup(AdmCmdDesc& cmd) { return makeGroupFrom(cmd, true, ADM_SRVG_GROUP_COPIED); }

static AdmRc deleteGroup(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        CcFate fate = ccGone;
        if (const AdmRc rc = admLockServerNames(cmd, change, {name})) return rc;
        if (const AdmAnswer answer = admDeleteServerGroupObj(change, name, CcDeletion::byCommand, fate))
            return admReply(cmd, answer);
        change.tell(ADM_SRVG_GROUP_DELETED, name);
        return admReply(cmd, fate, {{ccAbsent, ADM_SRVG_GROUP_NOT_DEFINED, RC_NOTFOUND}}, name);
    });
}

// ---- Members -------------------------------------------------------------------------------------------------------

static AdmRc demandName(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& member)
{
    ServerNameKind kind;
    if (const TbRc rc = admKindOfServerName(txn, member, kind)) return admReply(cmd, admAnswerOfTable(rc));
    return kind == ServerNameKind::unknown ? admRefuse(cmd, RC_NOTFOUND, ADM_SRVG_MEMBER_NOT_EXIST, member) : RC_OK;
}

static AdmRc insertMember(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& group, const std::string& member)
{
    if (const AdmRc rc = demandName(cmd, txn, member)) return rc;
    const TbRc rc = insertNow(cmd, txn, serverGroupMembers, {.group = group, .member = member});
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, ADM_SRVG_MEMBER_ALREADY_DEFINED, member, group);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc removeMember(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& group, const std::string& member)
{
    const TbRc rc = serverGroupMembers.remove(txn, {.group = group, .member = member});
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_SRVG_MEMBER_NOT_DEFINED, member, group);
    return admReply(cmd, admAnswerOfTable(rc));
}

using MemberWork = std::function<AdmRc(AdmChange&, const std::string& group, const std::string& member)>;

static AdmRc forEachMember(AdmCmdDesc& cmd, const MemberWork& work)
{
    std::string group;
    std::vector<std::string> members;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(group), aNameList(members)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        std::vector<std::string> names = members;
        names.push_back(group);
        if (const AdmRc rc = admLockServerNames(cmd, change, names)) return rc;
        if (const AdmRc rc = demandGroup(cmd, change, group)) return rc;
        for (const std::string& member : members)
            if (const AdmRc rc = work(change, group, member)) return rc;
        return RC_OK;
    });
}

static AdmRc defineMember(AdmCmdDesc& cmd)
{
    return forEachMember(cmd, [&cmd](AdmChange& change, const std::string& group, const std::string& member) {
        if (member == group) return admRefuse(cmd, RC_OK, ADM_SRVG_MEMBER_IS_GROUP, member);
        change.tell(ADM_SRVG_MEMBER_DEFINED, member, group);
        return insertMember(cmd, change, group, member);
    });
}

static AdmRc deleteMember(AdmCmdDesc& cmd)
{
    return forEachMember(cmd, [&cmd](AdmChange& change, const std::string& group, const std::string& member) {
        change.tell(ADM_SRVG_MEMBER_DELETED, member, group);
        return removeMember(cmd, change, group, member);
    });
}

static AdmRc moveMember(AdmCmdDesc& cmd)
{
    std::string member, from, to;
    if (const AdmRc rc = admOperands(cmd, 3, {aName(member), aName(from), aName(to)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = admLockServerNames(cmd, change, {member, from, to})) return rc;
        if (const AdmRc rc = demandGroup(cmd, change, from)) return rc;
        if (const AdmRc rc = demandGroup(cmd, change, to)) return rc;
        if (member == to) return admRefuse(cmd, RC_EXISTS, ADM_SRVG_MEMBER_IS_GROUP, member);
        if (const AdmRc rc = removeMember(cmd, change, from, member)) return rc;
        change.tell(ADM_SRVG_MEMBER_MOVED, member, from, to);
        return insertMember(cmd, change, to, member);
    });
}

// ---- QUERY SERVERGROUP ---------------------------------------------------------------------------------------------

namespace
{
struct GroupView : ServerGroup {
    std::vector<std::string> members{};
};
} // namespace

static constexpr AdmColumn<GroupView> columns[] = {
    {{HD_SERVER_GROUP, 13, alignLeft, 1185}, inAll, [](const GroupView& group) -> Cell { return group.name; }},
    {{HD_MEMBERS, 13, alignLeft, 1186}, inAll, [](const GroupView& group) { return admNameList(group.members); }},
    {{HD_DESCR, 20, alignLeft, 1187}, inAll, [](const GroupView& group) { return admTextOrNone(group.description); }},
    {{HD_MANAGE_PROFILE, 20, alignLeft, 1205},
     inAll,
     [](const GroupView& group) { return ccProfilesOf(CcType::serverGroup, group.name); }},
};

static TbRc readGroups(TmTxnDesc* txn, const AdmNames& wanted, std::vector<GroupView>& groups)
{
    TbRc rc;
    for (const ServerGroup& group : serverGroups.scan(txn, rc))
        if (wanted.fits(group.name)) groups.push_back({group});
    for (GroupView& group : groups) {
        if (rc) return rc;
        for (const ServerGroupMember& row : serverGroupMembers.scan(txn, rc, group.name))
            group.members.push_back(row.member);
    }
    return rc;
}

static AdmRc queryGroup(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    std::vector<GroupView> groups;
    if (const TbRc rc = readGroups(TmTxn(HERE), admNames(pattern), groups)) return admReply(cmd, admAnswerOfTable(rc));
    return admShowAll(cmd, columns, AdmFormat::standard, groups);
}

static const AdmCommands commands{
    {"DEFINE SERVERGROUP", defineGroup}, {"UPDATE SERVERGROUP", updateGroup}, {"RENAME SERVERGROUP", renameGroup},
    {"COPY SERVERGROUP", copyGroup},     {"DELETE SERVERGROUP", deleteGroup}, {"QUERY SERVERGROUP", queryGroup},
    {"DEFINE GRPMEMBER", defineMember},  {"MOVE GRPMEMBER", moveMember},      {"DELETE GRPMEMBER", deleteMember}};

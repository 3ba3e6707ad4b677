// Commands on collocation groups and their members, and the table COLLOCGROUP.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfcollgrp.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "output/stream.h"

static constexpr int longestDescription = 255;

static AdmRc checkGroup(const AdmCmdDesc& cmd, const CollocationGroup& group)
{
    if (!admIsObjectName(group.name, ssLongestName))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_COLLOCGRP_NAME, group.name);
    if (group.description.size() > longestDescription)
        return admRefuse(cmd, RC_SYNTAX, ADM_COLLOCGRP_DESCR_TOO_LONG, longestDescription);
    return RC_OK;
}

static AdmRc lockGroup(const AdmCmdDesc& cmd, AdmChange& change, CollocationGroup& group)
{
    if (const BfRc rc = bfLockCollGrpUniverse(change, LockMode::exclusive)) return admBitfileReply(cmd, rc);
    const TbRc rc = collocationGroups.fetch(change, group);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_COLLOCGRP_NOT_DEFINED, group.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static AdmRc defineGroup(AdmCmdDesc& cmd)
{
    CollocationGroup group;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(group.name)}, {{"DESCRIPTION", aText(group.description, SIZE_MAX)}}))
        return rc;
    if (const AdmRc rc = checkGroup(cmd, group)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        CollocationGroup other{group.name};
        if (const BfRc rc = bfLockCollGrpUniverse(change, LockMode::exclusive)) return admBitfileReply(cmd, rc);
        TbRc rc = collocationGroups.fetch(change, other);
        if (rc == tbOk) return admRefuse(cmd, RC_EXISTS, ADM_COLLOCGRP_ALREADY_DEFINED, group.name);
        if (rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
        if (const BfRc failed = bfAssignCollGrpId(group.id)) return admBitfileReply(cmd, failed);
        admSign(group, cmd.administrator);
        rc = collocationGroups.insert(change, group);
        if (!rc) rc = collocationGroupNames.insert(change, {group.id, group.name});
        change.tell(ADM_COLLOCGRP_DEFINED, group.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc updateGroup(AdmCmdDesc& cmd)
{
    CollocationGroup group;
    std::optional<std::string> description;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(group.name)}, {{"DESCRIPTION", aText(description, SIZE_MAX)}}))
        return rc;
    if (!description) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    group.description = *description;
    if (const AdmRc rc = checkGroup(cmd, group)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = lockGroup(cmd, change, group)) return rc;
        group.description = *description;
        change.tell(ADM_COLLOCGRP_UPDATED, group.name);
        return admTouch(cmd, change, collocationGroups, group);
    });
}

static AdmRc deleteGroup(AdmCmdDesc& cmd)
{
    CollocationGroup group;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(group.name)})) return rc;
    if (const AdmRc rc = checkGroup(cmd, group)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = lockGroup(cmd, change, group)) return rc;
        CollocationMember member;
        TbRc rc = collocationMembers.first(change, member, group.id);
        if (rc == tbOk) return admRefuse(cmd, RC_EXISTS, ADM_COLLOCGRP_HAS_MEMBER, group.name);
        if (rc == tbNotFound) rc = collocationGroups.remove(change, group);
        if (!rc) rc = collocationGroupNames.remove(change, {group.id});
        change.tell(ADM_COLLOCGRP_DELETED, group.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// ---- Members -------------------------------------------------------------------------------------------------------

static TbRc addMember(const AdmCmdDesc& cmd, AdmChange& change, const CollocationGroup& group, const Node& node,
                      int& count)
{
    CollocatedNode member{node.id};
    TbRc rc = collocatedNodes.fetch(change, member);
    if (rc == tbOk) {
        CollocationGroupName other{member.group};
        rc = collocationGroupNames.fetch(change, other);
        outTextf(cmd.out, BF_COLLOCGRP_NODE_ALREADY_ASSOC, node.name, other.name);
        return rc;
    }
    if (rc != tbNotFound) return rc;
    rc = collocatedNodes.insert(change, {node.id, group.id, group.changed, group.changedBy});
    if (!rc) rc = collocationMembers.insert(change, {group.id, node.id});
    change.tell(BF_COLLOCGRP_NODE_ASSOC, node.name, group.name);
    count++;
    return rc;
}

static TbRc takeMember(const AdmCmdDesc&, AdmChange& change, const CollocationGroup& group, const Node& node,
                       int& count)
{
    TbRc rc = collocationMembers.remove(change, {group.id, node.id});
    if (rc == tbNotFound) return tbOk; // the node is not in this group
    if (!rc) rc = collocatedNodes.remove(change, {node.id});
    change.tell(BF_COLLOCGRP_NODE_DISASSOC, node.name, group.name);
    count++;
    return rc;
}

namespace
{
struct MemberChange {
    TbRc (*work)(const AdmCmdDesc&, AdmChange&, const CollocationGroup&, const Node&, int& count);
    Message<Text, Int, Text> done;
    Message<Text> nothingDone;
    AdmRc nothingRc;
};
} // namespace

static AdmRc changeMembers(AdmCmdDesc& cmd, const MemberChange& given)
{
    CollocationGroup group;
    std::vector<std::string> items, names;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(group.name), aPatternList(items)})) return rc;
    if (const AdmRc rc = checkGroup(cmd, group)) return rc;
    if (const AdmRc rc = admFindKnownNodes(cmd, items, names)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        int count = 0;
        if (const AdmRc rc = lockGroup(cmd, change, group)) return rc;
        if (const AdmRc rc = admTouch(cmd, change, collocationGroups, group)) return rc;
        for (const std::string& name : names)
            if (const auto node = nodeDirectory.find(name))
                if (const TbRc rc = given.work(cmd, change, group, *node, count))
                    return admReply(cmd, admAnswerOfTable(rc));
        if (count == 0) return admRefuse(cmd, given.nothingRc, given.nothingDone);
        change.tell(given.done, cmd.name, count, group.name);
        return RC_OK;
    });
}

static AdmRc defineMember(AdmCmdDesc& cmd)
{
    return changeMembers(cmd, {addMember, ADM_COLLOCGRP_MEMBER_DEFINED, CS_NO_NODE_ASSOC, RC_EXISTS});
}
static AdmRc deleteMember(AdmCmdDesc& cmd)
{
    return changeMembers(cmd, {takeMember, ADM_COLLOCGRP_MEMBER_DELETED, CS_NO_NODE_DISASSOC, RC_NOTFOUND});
}

// ---- QUERY COLLOCGROUP ---------------------------------------------------------------------------------------------

namespace
{
struct GroupView : CollocationGroup {
    std::vector<std::string> members{};
};
} // namespace

static TbRc readMembers(TmTxnDesc* txn, std::uint32_t group, std::vector<std::string>& members)
{
    TbRc rc;
    members.clear();
    for (const CollocationMember& row : collocationMembers.scan(txn, rc, group))
        if (const auto node = nodeDirectory.find(row.node)) members.push_back(node->name);
    std::sort(members.begin(), members.end());
    return rc;
}

using View = const GroupView&;
static constexpr AdmColumn<GroupView> columns[] = {
    {{HD_COLLOCGRP_NAME, 26}, inAll, [](View v) -> Cell { return v.name; }},
    {{HD_COLLOCGRP_DESCR, 30}, inAll, [](View v) { return admTextOrNone(v.description); }},
    {{HD_LAST_UPDATOR, 12}, inLong, [](View v) -> Cell { return v.changedBy; }},
    {{HD_LAST_UPDDATE, 10}, inLong, [](View v) -> Cell { return v.changed; }},
    {{HD_COLLOCGRP_MEMBERS, 30}, inLong, [](View v) { return admNameList(v.members); }},
};

// Returns the commands that define the group again.
static std::string macroOf(View group)
{
    static constexpr std::size_t longest = 1500;
    std::string text = "\nDEFINE COLLOCGROUP " + group.name + " ";
    if (!group.description.empty()) text += "\\\n     DESCRIPTION=" + pkQuote(group.description, '\'') + " ";
    std::size_t begin = 0; // start of the last command
    for (const std::string& member : group.members) {
        const bool isFirst = begin == 0 || text.size() - begin + member.size() > longest;
        text += isFirst ? "\n" : ",";
        if (isFirst) begin = text.size();
        if (isFirst) text += "DEFINE COLLOCMEMBER " + group.name + " ";
        text += "\\\n" + member;
    }
    return text + "\n";
}

static AdmRc readGroups(const AdmCmdDesc& cmd, const std::string& pattern, std::vector<GroupView>& groups)
{
    TmTxn txn(HERE);
    if (const BfRc rc = bfLockCollGrpUniverse(txn, LockMode::shared)) return admBitfileReply(cmd, rc);
    const AdmNames wanted = admNames(pattern);
    TbRc rc;
    for (const CollocationGroup& row : collocationGroups.scan(txn, rc))
        if (wanted.fits(row.name)) groups.push_back({row});
    for (GroupView& group : groups)
        if (!rc) rc = readMembers(txn, group.id, group.members);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return groups.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc queryGroup(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    std::optional<AdmFormat> format = AdmFormat::standard; // null: a macro
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(pattern)},
                        {{"FORMAT", aWord<std::optional<AdmFormat>>(format, {{"STANDARD", 1, AdmFormat::standard},
                                                                             {"DETAILED", 1, AdmFormat::detailed},
                                                                             {"MACRO", 1, std::nullopt}})}}))
        return rc;
    if (pattern.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_COLLOCGRP_NAME, pattern);
    std::vector<GroupView> groups;
    if (const AdmRc rc = readGroups(cmd, pattern, groups)) return rc;
    if (!format) {
        for (const GroupView& group : groups) outWriteText(cmd.out, macroOf(group));
        return RC_OK;
    }
    return admShowAll(cmd, columns, *format, groups);
}

static const AdmCommands commands{
    {"DEFINE COLLOCGROUP", defineGroup},   {"UPDATE COLLOCGROUP", updateGroup},   {"DELETE COLLOCGROUP", deleteGroup},
    {"DEFINE COLLOCMEMBER", defineMember}, {"DELETE COLLOCMEMBER", deleteMember}, {"QUERY COLLOCGROUP", queryGroup},
};

// ---- COLLOCGROUP ---------------------------------------------------------------------------------------------------

namespace
{
struct MemberRow : CollocationGroup {
    std::string member{};
};

class MemberReader final : public SqlReader<MemberRow> // gives one row for each member, or one for an empty group
{
public:
    explicit MemberReader(TmTxnDesc* txn) : txn(txn), groups(txn, collocationGroups) {}
    int reset(const SqlFrom& from) override
    {
        members.clear();
        return groups.reset(from);
    }
    int next(const MemberRow*& row) override
    {
        row = &made;
        if (members.empty()) {
            const CollocationGroup* group = nullptr;
            if (const int rc = groups.next(group)) return rc;
            made = {*group};
            if (const TbRc rc = readMembers(txn, group->id, members)) return sqlTableFault(rc, collocationMembers.name);
            if (members.empty()) return sqlOk;
            std::reverse(members.begin(), members.end());
        }
        made.member = members.back();
        members.pop_back();
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    SqlTableReader<CollocationGroup> groups;
    std::vector<std::string> members; // members still to come, in reverse order
    MemberRow made;
};
} // namespace

int sqlDeclareCollocation(SqlDb& db)
{
    static const SqlRecords<MemberRow> groups{"COLLOCGROUP",
                                              [](TmTxnDesc* txn) { return std::make_unique<MemberReader>(txn); },
                                              {{"COLLOCGROUP_NAME", &CollocationGroup::name},
                                               {"DESCRIPTION", &CollocationGroup::description},
                                               {"CHG_TIME", &CollocationGroup::changed},
                                               {"CHG_ADMIN", &CollocationGroup::changedBy},
                                               {"NODE_NAME", &MemberRow::member}}};
    return groups.declare(db);
}

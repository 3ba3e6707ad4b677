// The audit of collocation groups.
#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "bitfile/bfauditdb_private.h"
#include "bitfile/bfcollgrp.h"
#include "messages/bitfile.h"

namespace
{
// Checks that the two tables of groups and the two tables of memberships agree, and that the last
// id is not below an id in use. run() goes from the names to the groups, members and nodes and
// ends with the last id, so that later checks can build on earlier repairs. A difference is
// reported through control.found(), and rows are changed only if that returns true. The repairs go
// through `tables`; a group or node row written anew carries the current date and the server
// console.
class CollocationAudit
{
public:
    CollocationAudit(AuditControl& control, AuditTables& tables) : control(control), tables(tables) {}
    void run();

private:
    void checkName(const CollocationGroupName& row);
    void checkGroup(const CollocationGroup& group);
    void checkMember(const CollocationMember& row);
    void checkNode(const CollocatedNode& row);
    void checkLast();
    bool isGroup(std::uint32_t id)
    {
        CollocationGroupName name{id};
        return tables.find(collocationGroupNames, name);
    }
    void addGroup(std::uint32_t id, const std::string& name)
    {
        tables.insert(collocationGroups, {name, id, {}, localDate(), serverConsole});
    }

    AuditControl& control;
    AuditTables& tables;
};
} // namespace

// Looks up the group by the name that is stored under the id. If that group has another id, one of
// the two rows is wrong, and other uses of the group's id decide which.
void CollocationAudit::checkName(const CollocationGroupName& row)
{
    const auto id = static_cast<int>(row.id);
    CollocationGroup group{row.name};
    if (!tables.find(collocationGroups, group)) {
        if (control.found(BF_AUDIT_BAD_COLLOCGRP_NAME, BF_AUDIT_BAD_COLLOCGRP_NAME_FIX, id)) addGroup(row.id, row.name);
        return;
    }
    if (group.id == row.id) return;
    CollocationMember member;
    // The group's own id is in use elsewhere, so the row by id is the stray one. Otherwise nothing
    // else refers to the group's id, and the group takes the id of this row.
    if (isGroup(group.id) || tables.findFirst(collocationMembers, member, group.id)) {
        if (control.found(BF_AUDIT_BAD_COLLOCGRP_ID, BF_AUDIT_BAD_COLLOCGRP_ID_FIX, row.name))
            tables.remove(collocationGroupNames, row);
    } else if (control.found(BF_AUDIT_BAD_COLLOCGRP_NAME, BF_AUDIT_BAD_COLLOCGRP_NAME_FIX, id)) {
        group.id = row.id;
        tables.replace(collocationGroups, group);
    }
}

// The opposite direction of checkName(): here the group's row counts, and the row by id is created
// or gets its name.
void CollocationAudit::checkGroup(const CollocationGroup& group)
{
    CollocationGroupName name{group.id};
    const bool isFound = tables.find(collocationGroupNames, name);
    if ((!isFound || name.name != group.name) &&
        control.found(BF_AUDIT_BAD_COLLOCGRP_NAME, BF_AUDIT_BAD_COLLOCGRP_NAME_FIX, group.id))
        tables.replace(collocationGroupNames, {group.id, group.name});
}

void CollocationAudit::checkMember(const CollocationMember& row)
{
    CollocatedNode node{row.node};
    const bool isNode = nodeDirectory.find(row.node) != nullptr;
    const bool hasRow = tables.find(collocatedNodes, node);
    // Rows that agree are left to checkNode(), which also removes them if the node does not exist.
    if (hasRow && node.group == row.group) return;
    // The membership row wins only for an existing node that has no row or whose group does not
    // exist. Otherwise this row goes.
    if (isNode && (!hasRow || !isGroup(node.group))) {
        if (control.found(BF_AUDIT_BAD_COLLOCGRP, BF_AUDIT_BAD_COLLOCGRP_FIX))
            tables.replace(collocatedNodes, {row.node, row.group, localDate(), serverConsole});
    } else if (control.found(BF_AUDIT_BAD_COLLOCGRP_MEMBER, BF_AUDIT_BAD_COLLOCGRP_MEMBER_FIX, row.group)) {
        tables.remove(collocationMembers, row);
    }
}

void CollocationAudit::checkNode(const CollocatedNode& row)
{
    CollocationMember member{row.group, row.node};
    if (!nodeDirectory.find(row.node)) {
        if (!control.found(BF_AUDIT_BAD_COLLOCGRP_MEMBER, BF_AUDIT_BAD_COLLOCGRP_MEMBER_FIX, row.group)) return;
        tables.remove(collocatedNodes, row);
        return tables.remove(collocationMembers, member);
    }
    if (!tables.find(collocationMembers, member) && control.found(BF_AUDIT_BAD_COLLOCGRP, BF_AUDIT_BAD_COLLOCGRP_FIX))
        tables.insert(collocationMembers, member);
    const std::string name = "UNKNOWN-" + std::to_string(row.group);
    if (isGroup(row.group) || !control.found(BF_AUDIT_BAD_COLLOCGRP_ID, BF_AUDIT_BAD_COLLOCGRP_ID, name)) return;
    addGroup(row.group, name);
    tables.insert(collocationGroupNames, {row.group, name});
}

void CollocationAudit::checkLast()
{
    LastCollocationGroup last;
    const bool isFound = tables.find(lastCollocationGroups, last);
    // Without a row this starts at 0. With a last id of 5 and a group 8, 8 is recorded, so that
    // bfAssignCollGrpId() gives out 9 and not an id in use.
    std::uint32_t highest = last.id;
    tables.each(collocationGroupNames, [&](const CollocationGroupName& row) { highest = std::max(highest, row.id); });
    if (highest == last.id || !control.found(BF_AUDIT_INV_COLLOCGRP_ID_HWM, BF_AUDIT_INV_COLLOCGRP_ID_HWM_FIX)) return;
    last.id = highest;
    if (!isFound) return tables.insert(lastCollocationGroups, last);
    tables.write([&](TmTxnDesc* txn) { return lastCollocationGroups.update(txn, last, &LastCollocationGroup::id); });
}

void CollocationAudit::run()
{
    tables.each(collocationGroupNames, [this](const CollocationGroupName& row) { checkName(row); });
    tables.each(collocationGroups, [this](const CollocationGroup& group) { checkGroup(group); });
    tables.each(collocationMembers, [this](const CollocationMember& row) { checkMember(row); });
    tables.each(collocatedNodes, [this](const CollocatedNode& row) { checkNode(row); });
    checkLast();
}

void bfAuditCollocation(AuditControl& control, AuditTables& tables) { CollocationAudit(control, tables).run(); }

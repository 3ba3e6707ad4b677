// Audits groups of backups. Each relationship has two rows, which can be restored from each other.
#include "inventory/audit/imaudit_private.h"
#include "inventory/imgroups.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

namespace
{
// Repairs the links between group leaders and their members, and then the role bits that each
// backup carries. Relations are gathered from both tables, so a link known to just one of them is
// still seen, and are then completed, ended or rebuilt from the backups themselves. Roles are
// derived from the relation rows, so they are checked only after the relations of all objects are
// settled. Members taken out of a group are remembered, because they need not be among the objects
// at hand and are loaded for a role check at the end.
class GroupAudit
{
public:
    GroupAudit(AuditControl& control, AuditTables& tables) : control(control), tables(tables) {}
    void checkRelations(const AuditedObject& object);
    void checkLeader(std::uint64_t id, const AuditedObject& object);
    void checkRoles(AuditedObject& object);
    const std::set<std::uint64_t>& left() const { return leftGroups; }
    bool find(std::uint64_t id, BackupObject& row);

private:
    bool isWrong(std::uint64_t leader, std::uint64_t member);
    bool isPossible(const GroupLeader& row, BackupObject& member);
    void check(const GroupLeader& row);
    void restore(const BackupObject& member);
    void end(const GroupLeader& row);
    std::uint32_t rolesOf(const BackupObject& row, std::optional<std::uint64_t>& base);

    AuditControl& control;
    AuditTables& tables;
    std::set<std::uint64_t> leftGroups{}; // backups that the audit has removed from a group
};
} // namespace

// Goes from the id to the stored row to get the name, and from there to the backup row, first as
// active and then as inactive. Objects of other kinds count as not found.
bool GroupAudit::find(std::uint64_t id, BackupObject& row)
{
    StoredObject object{id};
    if (!tables.find(storedObjects, object) || object.copy != ImCopy::backup) return false;
    row = {object.node, object.fs, ImState::active, object.type, object.high, object.low, object.copyGroup, id};
    if (tables.find(backupObjects, row)) return true;
    row.state = ImState::inactive;
    return tables.find(backupObjects, row);
}

bool GroupAudit::isWrong(std::uint64_t leader, std::uint64_t member)
{
    return control.found(IM_AUDIT_FIELDS_BKGRP, IM_AUDIT_FIELDS_BKGRP_FIX, highOf(leader), lowOf(leader),
                         highOf(member), lowOf(member));
}

// The type of a member in its group's rows.
static ImObject typeIn(ImGroup group, const BackupObject& member)
{
    return group == ImGroup::delta && member.type == ImObject::file ? ImObject::fileDelta : member.type;
}

// ---- Relationships -------------------------------------------------------------------------------------------------

bool GroupAudit::isPossible(const GroupLeader& row, BackupObject& member)
{
    // The order of the tests matters: isThere needs the rows that find has filled, and check uses
    // member only if this succeeds. A leader cannot be its own member, and both must be in the
    // node and filespace of the relation.
    BackupObject leader;
    const bool hasType = row.type == ImGroup::delta || row.type == ImGroup::peer || row.type == ImGroup::attribute;
    const auto isThere = [&row](const BackupObject& one) { return one.node == row.node && one.fs == row.fs; };
    return hasType && row.leader != row.member && find(row.member, member) && isThere(member) &&
           find(row.leader, leader) && isThere(leader);
}

void GroupAudit::end(const GroupLeader& row)
{
    // Without fix the fault is counted and both rows stay, so leftGroups grows only when rows have
    // been removed.
    control.faults += !control.fix;
    outMsgf(control.fix ? IM_AUD_BKGROUP_FIX : IM_AUD_BKGROUP);
    if (!control.fix) return;
    tables.remove(groupLeaders, row);
    tables.remove(groupMembers, {row.node, row.fs, row.leader, row.type, row.member});
    leftGroups.insert(row.member);
}

void GroupAudit::check(const GroupLeader& row)
{
    BackupObject member;
    if (!isPossible(row, member)) return end(row);
    GroupLeader byMember = row;
    GroupMember byLeader{row.node, row.fs, row.leader, row.type, row.member};
    const bool hasFirst = tables.find(groupLeaders, byMember), hasSecond = tables.find(groupMembers, byLeader);
    // The member's type is compared only in attribute groups. If the second row is missing, this
    // value has no effect.
    const bool hasType = row.type != ImGroup::attribute || byLeader.memberType == member.type;
    if ((hasFirst && hasSecond && hasType) || !isWrong(row.leader, row.member)) return;
    if (!hasFirst) tables.insert(groupLeaders, row);
    // If just the first row was lost, the work is done. Otherwise the second row is missing or has
    // the wrong type, and replace is used for both.
    if (hasSecond && hasType) return;
    byLeader.memberType = typeIn(row.type, member);
    tables.replace(groupMembers, byLeader);
}

// Restores a relationship whose rows are both missing.
void GroupAudit::restore(const BackupObject& member)
{
    const std::uint32_t map = imGetGroupMap(member);
    const bool isExpired = member.deactivated && member.deactivated->isNone();
    BackupObject leader;
    GroupLeader any;
    for (const ImGroup type : {ImGroup::delta, ImGroup::peer, ImGroup::attribute}) {
        if (!(map & imMemberRole(type)) || isExpired || !member.groupId || !find(*member.groupId, leader)) continue;
        // Any row for this type means that the relation is not lost, whichever leader it names.
        if (tables.findFirst(groupLeaders, any, member.node, member.fs, member.id, type)) continue;
        // Leader bits are the member bits moved up by 16, and the shift binds tighter than &. If a
        // member bit were 0x2, the leader would need 0x20000. Both backups must confirm the
        // relation before its rows are written.
        if (!(imGetGroupMap(leader) & imMemberRole(type) << 16) || !isWrong(leader.id, member.id)) continue;
        tables.insert(groupLeaders, {member.node, member.fs, member.id, type, leader.id});
        tables.insert(groupMembers, {member.node, member.fs, leader.id, type, member.id, typeIn(type, member)});
    }
}

void GroupAudit::checkRelations(const AuditedObject& object)
{
    using Key = std::tuple<std::uint32_t, std::uint32_t, std::uint64_t, ImGroup, std::uint64_t>;
    // The set merges both lists, so a relation with two rows is checked once. The key has the
    // field order of GroupLeader, while GroupMember has leader and member exchanged.
    std::set<Key> all;
    for (const GroupMember& row : object.byLeader) all.emplace(row.node, row.fs, row.member, row.type, row.leader);
    for (const GroupLeader& row : object.byMember) all.emplace(row.node, row.fs, row.member, row.type, row.leader);
    for (const auto& [node, fs, member, type, leader] : all) check({node, fs, member, type, leader});
    if (!object.backups.empty()) restore(object.backups.front());
}

void GroupAudit::checkLeader(std::uint64_t id, const AuditedObject& object)
{
    BackupObject leader;
    if (!object.leads || find(id, leader)) return;
    // The leader is gone, so each relation below it ends. Members that are not among the audited
    // objects reach the last loop of imAuditGroups through leftGroups.
    for (const GroupMember& row : tables.all(groupMembers, object.leads->node, object.leads->fs, id))
        end({row.node, row.fs, row.member, row.type, row.leader});
}

// ---- Roles of backups in groups ------------------------------------------------------------------------------------

std::uint32_t GroupAudit::rolesOf(const BackupObject& row, std::optional<std::uint64_t>& base)
{
    std::uint32_t roles = imGetGroupMap(row) & imPeerLeader; // a peer leader may have no members yet
    GroupLeader byMember;
    GroupMember byLeader;
    for (const ImGroup type : {ImGroup::peer, ImGroup::attribute, ImGroup::delta}) {
        const std::uint32_t role = imMemberRole(type);
        if (tables.findFirst(groupMembers, byLeader, row.node, row.fs, row.id, type)) roles |= role << 16;
        if (!tables.findFirst(groupLeaders, byMember, row.node, row.fs, row.id, type)) continue;
        roles |= role;
        // Delta comes last and overrides an earlier base, while an attribute leader counts only if
        // there is no peer leader. With peer leader 7 and delta leader 9, base is first 7 and then
        // 9.
        if (type == ImGroup::delta || !base) base = byMember.leader;
    }
    return roles;
}

void GroupAudit::checkRoles(AuditedObject& object)
{
    // The caller must ensure that backups is not empty.
    BackupObject& row = object.backups.front();
    const bool isExpired = row.deactivated && row.deactivated->isNone();
    const std::uint32_t map = imGetGroupMap(row);
    if (isExpired || map == imWasGrouped) return;
    std::optional<std::uint64_t> base;
    const std::uint32_t roles = rolesOf(row, base);
    // Only a delta member must name its leader exactly in groupId.
    const bool hasBase = !(roles & imDeltaMember) || row.groupId == base;
    BackupObject leader;
    // The backup says that it is a delta, no relation confirms it, and the leader it names cannot
    // be found. It is marked, and its row is left unchanged.
    object.isUseless = map & ~roles & imDeltaMember && row.groupId.value_or(0) && !find(*row.groupId, leader);
    if (object.isUseless) return;
    if ((roles == map && hasBase) || !isWrong(row.id, 0)) return;
    row.groupMap = roles ? std::optional(roles) : std::nullopt;
    // A peer or attribute member keeps an existing groupId even if it differs from base. With no
    // base at all, groupId is cleared.
    if (!hasBase || !row.groupId || !base) row.groupId = base;
    tables.replace(backupObjects, row);
}

void imAuditGroups(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
{
    GroupAudit audit(control, tables);
    for (const auto& [id, object] : objects) {
        if (tables.hasFailed()) return;
        audit.checkRelations(object);
        audit.checkLeader(id, object);
    }
    // This needs a loop of its own, since ending or restoring a relation of a later object can
    // change the roles of an earlier one.
    for (auto& [id, object] : objects)
        if (!object.backups.empty()) audit.checkRoles(object);
    for (const std::uint64_t id : audit.left()) {
        BackupObject row;
        AuditedObject& object = objects[id];
        // Objects with backups were handled in the loop above. The others are filled in here with
        // their expiring entry, stored row and backup before their roles are checked.
        if (!object.backups.empty() || !audit.find(id, row)) continue;
        ExpiringObject entry = imExpiringEntry(row);
        if (tables.find(expiringObjects, entry)) object.entries.push_back(entry);
        object.stored = StoredObject{id};
        (void)tables.find(storedObjects, *object.stored);
        object.backups.push_back(row);
        audit.checkRoles(object);
    }
}

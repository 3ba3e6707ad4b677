// Queries on groups of backups: a backup's groups, and a group's members.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"

struct ImBackupGroups { // all fields are empty if the backup is in no group
    struct Group {
        ImGroup type = ImGroup::delta;
        std::uint64_t leader = 0; // may be the backup itself
    };
    bool isDelta = false;                              // a difference: restored together with its base
    bool isLeader = false;                             // of any group
    std::optional<ImGroup> type{};                     // the first that applies: delta, attribute, peer
    std::uint64_t base = 0;                            // the leader of that group, if it is not the backup itself
    std::string baseInfo{};                            // for a difference: the client's information about the base
    bool hasContents = false, baseHasContents = false; // there is a table of contents
    std::vector<Group> all{};
};
[[nodiscard]] ImRc imGetBackupGroups(tmTxnDesc* txn, const BackupObject& backup, ImBackupGroups& groups);

struct ImMembersWanted {
    std::uint32_t node = 0, fs = 0;       // 0: any filespace
    std::uint64_t leader = 0;             // 0: finds the leaders of all groups instead of members
    std::optional<ImBackupTypes> types{}; // null: any
    ImPattern high{};
    std::optional<ImState> state{}; // only used to find leaders
};

// Finds the members of a group, or the leaders of all groups. Used like ImBackupQuery.
class ImGroupMemberQuery
{
public:
    ImGroupMemberQuery(tmTxnDesc* txn, ImReader reader, ImMembersWanted wanted);
    [[nodiscard]] ImRc next(); // imEnd: there are no more
    const BackupObject& row() const { return current; }
    bool pause();

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc findNext();
    [[nodiscard]] ImRc isBeingDeleted(bool& is) const; // whether a row marks the group as being deleted
    [[nodiscard]] ImRc read(std::uint64_t id);
    [[nodiscard]] ImRc test();

    tmTxnDesc* const txn;
    const ImReader reader;
    ImMembersWanted wanted;
    std::optional<ImFsLocked> lockedFs;
    std::optional<ImNodeLocked> lockedNode;
    std::optional<AccessRule> granted;
    std::optional<GroupMember> at; // the last row read
    BackupObject current;
};

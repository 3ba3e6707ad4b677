// Backups in groups: what a backup is in them, and which ones a group has.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"

struct ImBackupGroups { // nothing of all that for most objects
    struct Group {
        ImGroup type = ImGroup::delta;
        std::uint64_t leader = 0; // can be the object itself
    };
    bool isDelta = false;                              // it can be restored only together with its base
    bool isLeader = false;                             // of whatever group
    std::optional<ImGroup> type{};                     // the one that counts most
    std::uint64_t base = 0;                            // who leads that, when it is a member
    std::string baseInfo{};                            // of a delta: what its client sent with the base
    bool hasContents = false, baseHasContents = false; // a table of contents
    std::vector<Group> all{};
};
[[nodiscard]] ImRc imGetBackupGroups(tmTxnDesc* txn, const BackupObject& backup, ImBackupGroups& groups);

struct ImMembersWanted {
    std::uint32_t node = 0, fs = 0;       // filespace 0: any
    std::uint64_t leader = 0;             // 0: the leaders of all groups, in place of members
    std::optional<ImBackupTypes> types{}; // none: any
    ImPattern high{};
    std::optional<ImState> state{}; // of leaders
};

// Used as an ImBackupQuery is.
class ImGroupMemberQuery
{
public:
    ImGroupMemberQuery(tmTxnDesc* txn, ImReader reader, ImMembersWanted wanted);
    [[nodiscard]] ImRc next(); // imEnd; imLockConflict, ...
    const BackupObject& row() const { return current; }
    bool pause();

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc findNext();
    [[nodiscard]] ImRc isBeingDeleted(bool& is) const; // the group
    [[nodiscard]] ImRc read(std::uint64_t id);
    [[nodiscard]] ImRc test();

    tmTxnDesc* const txn;
    const ImReader reader;
    ImMembersWanted wanted;
    std::optional<ImFsLocked> lockedFs;
    std::optional<ImNodeLocked> lockedNode;
    std::optional<AccessRule> granted;
    std::optional<GroupMember> at; // the last one
    BackupObject current;
};

// Queries on groups of backups.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"

struct ImBackupGroups {
    struct Group {
        ImGroup type = ImGroup::delta;
        std::uint64_t leader = 0;
    };
    bool isDelta = false; // a difference: restored together with its base
    bool isLeader = false;
    std::optional<ImGroup> type{};                     // the first that applies: delta, attribute, peer
    std::uint64_t base = 0;                            // the leader of the `type` group, if it is not the backup itself
    std::string baseInfo{};                            // for a difference: the client's information about the base
    bool hasContents = false, baseHasContents = false; // there is a table of contents
    std::vector<Group> all{};
};
[[nodiscard]] ImRc imGetBackupGroups(TmTxnDesc* txn, const BackupObject& backup, ImBackupGroups& groups);

struct ImMembersWanted {
    std::uint32_t node = 0, fs = 0; // 0: any filespace
    std::uint64_t leader = 0;       // 0: finds the leaders of all groups instead of members
    std::optional<ImBackupTypes> types{};
    ImPattern high{};
    std::optional<ImState> state{}; // only used to find leaders
};

// Finds the members of a group, or the leaders of all groups. Used like ImBackupQuery.
class ImGroupMemberQuery
{
public:
    ImGroupMemberQuery(TmTxnDesc* txn, ImReader reader, ImMembersWanted wanted);
    [[nodiscard]] ImRc next();
    const BackupObject& row() const { return current; }
    bool pause();

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc findNext();
    [[nodiscard]] ImRc isBeingDeleted(bool& is) const;
    [[nodiscard]] ImRc read(std::uint64_t id);
    [[nodiscard]] ImRc test();

    TmTxnDesc* const txn;
    const ImReader reader;
    ImMembersWanted wanted;
    std::optional<ImFsLocked> lockedFs;
    std::optional<ImNodeLocked> lockedNode;
    std::optional<AccessRule> granted;
    std::optional<GroupMember> at;
    BackupObject current;
};

// Groups of stored objects, which are kept and deleted together. Backups have tables of their own for them; groups with
// archives or object sets stand in others.
#pragma once

#include <cstdint>
#include <vector>

#include "inventory/im.h"

struct ImGroupMember {
    std::uint32_t node = 0, fs = 0;
    std::uint64_t id = 0;
};

// ---- Of backups ----------------------------------------------------------------------------------------------------

enum ImGroupMap : std::uint32_t { // fixed: stored; what a backup is in its groups
    imDeltaMember = 1,
    imPeerMember = 2,
    imAttributeMember = 4,
    imDeltaLeader = 0x10000,
    imPeerLeader = 0x20000,
    imAttributeLeader = 0x40000,
    imWasGrouped = 0x80008000
};

// Out of all its groups. imNotFound: it is in none.
[[nodiscard]] ImRc ImDeleteGroupMember(tmTxnDesc* txn, const ImGroupMember& member);
// The leaders above all peer groups that it belongs to.
[[nodiscard]] ImRc ImGetPeerLeaders(tmTxnDesc* txn, const ImGroupMember& member, std::vector<std::uint64_t>& leaders);
// All members of its groups, but for those that others need; counts them.
[[nodiscard]] ImRc ImDeleteDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                      std::uint32_t& deleted);

// ---- Of all objects ------------------------------------------------------------------------------------------------

[[nodiscard]] ImRc ImDeleteObjectGroupMember(tmTxnDesc* txn, const ImGroupMember& member); // imNotFound, as above
[[nodiscard]] ImRc ImDeleteObjectGroupDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                                 std::uint32_t& deleted);

// ---- Descriptions of archives --------------------------------------------------------------------------------------

// What the sorted descriptions of the node's archives have of this one.
[[nodiscard]] ImRc imDeleteArchDescriptionEntries(tmTxnDesc* txn, const ArchiveObject& archive, bool isForced);

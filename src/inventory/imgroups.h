// Groups of objects that are kept and deleted together.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"
#include "process/process.h"

struct ImObjectDesc;
struct ImGroupMember {
    std::uint32_t node = 0, fs = 0;
    std::uint64_t id = 0;
};

// ---- Groups of backups ---------------------------------------------------------------------------------------------

enum ImGroupMap : std::uint32_t { // fixed: stored; a backup's roles in its groups
    imDeltaMember = 1,
    imPeerMember = 2,
    imAttributeMember = 4,
    imDeltaLeader = 0x10000,
    imPeerLeader = 0x20000,
    imAttributeLeader = 0x40000,
    imWasGrouped = 0x80008000
};
struct ImGroupRole {
    ImGroup type = ImGroup::delta;
    std::uint64_t leader = 0; // the backup's own id: it leads the group
};

// Whether the backup is marked for the next expiration, and hidden from clients.
inline bool imHasExpired(const BackupObject& backup) { return backup.deactivated && backup.deactivated->isNone(); }
std::uint32_t imGetGroupMap(const BackupObject& backup);  // bits of ImGroupMap
std::uint32_t imMemberRole(ImGroup type);                 // the bit of a member; the leader's is 16 places higher
std::optional<ImGroup> imGroupMapType(std::uint32_t map); // the first that applies: peer, delta, attribute
// Whether the next expiration leaves it: an expired backup stays while it is the base of differences, also of new ones.
inline bool imStays(const BackupObject& row) { return !imHasExpired(row) || imGetGroupMap(row) & imDeltaLeader; }
[[nodiscard]] ImRc imGetAllGroupMemberships(TmTxnDesc* txn, const ImGroupMember& object,
                                            std::vector<ImGroupRole>& groups); // including groups that it leads
[[nodiscard]] bool imIsGroupLeader(TmTxnDesc* txn, const ImGroupMember& leader, ImGroup type);
// Finds the topmost leaders above an object in peer groups. `above`: all leaders above it.
[[nodiscard]] ImRc imGetPeerLeaders(TmTxnDesc* txn, const ImGroupMember& member, std::vector<std::uint64_t>& leaders,
                                    std::vector<std::uint64_t>* above = nullptr);

// Adds a backup to a group. The caller updates the roles in both backups' rows. imNotFound: the leader has expired.
[[nodiscard]] ImRc imSetGroupMembers(TmTxnDesc* txn, const ImGroupMember& member, ImObject memberType,
                                     std::uint64_t leader, ImGroup type);
// Removes a backup from all its groups. imNotFound: it was in none.
[[nodiscard]] ImRc imDeleteGroupMember(TmTxnDesc* txn, const ImGroupMember& member);

// Marks the topmost leaders above a lost member for the next expiration.
[[nodiscard]] ImRc imBreakGroups(TmTxnDesc* txn, const ImGroupMember& member, std::uint64_t except = 0);
// Deletes and counts the members of the leader's groups, except those that are still needed. The caller deletes the
// leader. `givesBack`: whether older versions of active members become active. Without a value they do, unless the
// client has stored the group again, as it does without files that it has lost. `room`: how many more changes fit into
// the transaction. At 0 the leader is only marked as expired, and the caller or the next expiration must call again in
// another transaction. `onlyMarks`: the next expiration deletes the members.
[[nodiscard]] ImRc imDeleteDependents(TmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                      std::uint32_t& deleted, std::uint32_t& room, std::optional<bool> givesBack = {},
                                      bool onlyMarks = false);

// ---- Pairs of backups ----------------------------------------------------------------------------------------------

// Finds the version on which the client can base the next difference of a file. With `token`, this is the last version
// that has a token, which must be equal. Without `token`, it is the last version that is no difference.
[[nodiscard]] ImRc imGetBaseObjectid(TmTxnDesc* txn, ImObjectDesc file, const std::optional<std::string>& token,
                                     std::uint64_t& base);
// Finds an image's newest base, and the base's token. If `base` is not 0, it must be the newest base.
[[nodiscard]] ImRc imGetImageBaseObjectId(TmTxnDesc* txn, ImObjectDesc image, std::uint64_t& base, std::string& token);
// Finds what restoring a backup needs: a difference and its base, or the backup itself as `base` and 0 as `delta`.
[[nodiscard]] ImRc imResolveDeltaBase(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& base, std::uint64_t& delta);
[[nodiscard]] ImRc imMarkDeltaBase(TmTxnDesc* txn, std::uint64_t base, bool bypassesToken);

// Marks a backup as one with attributes, such as a table of contents. imSetGroupMembers records the relationship
// itself. imNotEligible: the backup is in another filespace.
[[nodiscard]] ImRc imLinkObjAttrPair(TmTxnDesc* txn, const ImGroupMember& object);
[[nodiscard]] ImRc imGetObjAttr(TmTxnDesc* txn, const ImGroupMember& object, ImObject type, std::uint64_t& attribute);
struct ImAttributePair {
    std::uint64_t object = 0, attribute = 0;
};
[[nodiscard]] ImRc imGetObjAttrPair(TmTxnDesc* txn, const ImGroupMember& either, ImObject type, ImAttributePair& pair);

// ---- Groups of any objects -----------------------------------------------------------------------------------------

[[nodiscard]] ImRc imSetObjectGroupMembers(TmTxnDesc* txn, const MixedGroupMember& relationship);
[[nodiscard]] ImRc imDeleteObjectGroupMember(TmTxnDesc* txn, const ImGroupMember& member); // from all groups
// Like imDeleteDependents, but keeps members that are the base of another object set, and the filespaces of a set.
[[nodiscard]] ImRc imDeleteObjectGroupDependents(TmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                                 std::uint32_t& deleted);

// ---- The repair of groups ------------------------------------------------------------------------------------------

[[nodiscard]] ProcRc imBeginGroupCleanup(ProcessNumber& process);

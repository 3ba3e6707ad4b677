// Groups of stored objects, which are kept and deleted together. Backups have tables of their own for them; groups with
// archives or object sets stand in others.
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
struct ImGroupRole {
    ImGroup type = ImGroup::delta;
    std::uint64_t leader = 0; // itself: it leads such a group
};

// Marked to go with the next expiration, and no longer there for clients.
inline bool imHasExpired(const BackupObject& backup) { return backup.deactivated && backup.deactivated->isNone(); }
std::uint32_t imGetGroupMap(const BackupObject& backup);  // bits of ImGroupMap
std::uint32_t imMemberRole(ImGroup type);                 // that of its leader is 16 bits higher
std::optional<ImGroup> imGroupMapType(std::uint32_t map); // the one that counts when it is in several; none
[[nodiscard]] ImRc ImGetAllGroupMemberships(tmTxnDesc* txn, const ImGroupMember& object,
                                            std::vector<ImGroupRole>& groups); // and those that it leads
[[nodiscard]] bool imIsGroupLeader(tmTxnDesc* txn, const ImGroupMember& leader, ImGroup type);
// The leaders above all peer groups that it belongs to, which none of these groups has as a member; and all leaders
// above it.
[[nodiscard]] ImRc ImGetPeerLeaders(tmTxnDesc* txn, const ImGroupMember& member, std::vector<std::uint64_t>& leaders,
                                    std::vector<std::uint64_t>* above = nullptr);

// A stored backup becomes a member of the group that the leader leads; the caller writes that into the maps of both.
// imExists: it is one already; imNotFound: the group is being deleted.
[[nodiscard]] ImRc ImSetGroupMembers(tmTxnDesc* txn, const ImGroupMember& member, ImObject memberType,
                                     std::uint64_t leader, ImGroup type);
// Out of this leader's groups, or of all. What is left of the member has its own retention again. imNotFound: it is in
// none.
[[nodiscard]] ImRc ImDeleteGroupMember(tmTxnDesc* txn, const ImGroupMember& member, std::uint64_t leader = 0);

// A peer group that has lost a member is of no use any more: those above this one go with the next expiration.
[[nodiscard]] ImRc ImBreakGroups(tmTxnDesc* txn, const ImGroupMember& member, std::uint64_t except = 0);
// Deletes the members of all groups that it leads, but for those that another peer group needs, and counts them. The
// leader itself is left to the caller. `room` is for how many changes the transaction has room. When there is none
// left, the leader has expired, so that nobody sees what is left of its group, and this is called again in the next
// one.
[[nodiscard]] ImRc ImDeleteDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                      std::uint32_t& deleted, std::uint32_t& room, bool givesBack = false);

// ---- Backups that need another one ---------------------------------------------------------------------------------

// The version of a file against which its client can store the next difference: the one with this token, or without a
// token the last one that is no difference itself. imNoBase.
[[nodiscard]] ImRc imGetBaseObjectid(tmTxnDesc* txn, ImObjectDesc file, const std::optional<std::string>& token,
                                     std::uint64_t& base);
// The same for an image. With an id, only that one will do. Gives its token, too.
[[nodiscard]] ImRc imGetImageBaseObjectId(tmTxnDesc* txn, ImObjectDesc image, std::uint64_t& base, std::string& token);
// Without a base the object is its own, and the delta 0.
[[nodiscard]] ImRc imResolveDeltaBase(tmTxnDesc* txn, std::uint64_t id, std::uint64_t& base, std::uint64_t& delta);
[[nodiscard]] ImRc ImMarkDeltaBase(tmTxnDesc* txn, std::uint64_t base, bool bypassesToken); // it now leads deltas

// An object and the one that holds its attributes, such as a table of contents. The relationship itself is made with
// ImSetGroupMembers. imNotEligible: the object is in another filespace.
[[nodiscard]] ImRc ImLinkObjAttrPair(tmTxnDesc* txn, const ImGroupMember& object);
[[nodiscard]] ImRc imGetObjAttr(tmTxnDesc* txn, const ImGroupMember& object, ImObject type, std::uint64_t& attribute);
struct ImAttributePair {
    std::uint64_t object = 0, attribute = 0;
};
[[nodiscard]] ImRc imGetObjAttrPair(tmTxnDesc* txn, const ImGroupMember& either, ImObject type, ImAttributePair& pair);

// ---- Of all objects ------------------------------------------------------------------------------------------------

[[nodiscard]] ImRc ImSetObjectGroupMembers(tmTxnDesc* txn, const MixedGroupMember& relationship);
[[nodiscard]] ImRc ImDeleteObjectGroupMember(tmTxnDesc* txn, const ImGroupMember& member); // out of all; imNotFound
// As above. The filespaces of an object set are no objects, and a set on which another one is based stays.
[[nodiscard]] ImRc ImDeleteObjectGroupDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool isForced,
                                                 std::uint32_t& deleted);

// ---- The repair of groups ------------------------------------------------------------------------------------------

[[nodiscard]] ProcRc imBeginGroupCleanup(ProcessNumber& process); // as a background process

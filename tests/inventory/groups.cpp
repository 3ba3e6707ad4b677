// Groups of backups: their members are kept and deleted together.
#include "inventory/imgroups.h"

#include "inventory/imbackupquery.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroupquery.h"
#include "inventory/imimport.h"
#include "inventory/inventoryfixture.h"
#include "process/process.h"
#include "support/objects.h"
#include "support/server.h"

// Builds groups of backups and checks that their members expire, stay and go together, whether a
// client, a deletion, an import or the repair changes them. Helpers store objects, then assign()
// enters peer groups and relate() enters deltas and attributes. A relation is kept as one row by
// leader and one by member, beside a map of roles and a group id in the member's own row. The
// tests therefore look at the rows through find() and mapOf(), at the relations through
// countRelationships() and at the expiration table through expiring().
class GroupsTest : public Inventory
{
protected:
    std::uint64_t backup(ImState state, std::uint32_t map = 0, const std::string& name = "/file") const
    {
        BackupObject row{node, fs, state, ImObject::file, "/dir", name, 1};
        row.owner = "JOE";
        // Without a role the map stays unset rather than 0, as in a backup that was never in a
        // group.
        if (map) row.groupMap = map;
        return store(row);
    }
    // The role is in the row from the beginning, before there is any member; assign() refuses
    // leaders without it.
    std::uint64_t leader() const { return backup(ImState::active, imPeerLeader, "/group"); }
    ImGroupMember object(std::uint64_t id) const { return {node, fs, id}; }

    // An empty owner is accepted for JOE's objects just as "JOE" is.
    ImRc assign(std::uint64_t leader, std::vector<std::uint64_t> members, const std::string& owner = {}) const
    {
        return done([&](TmTxnDesc* txn) {
            return imAssignGroupMembers(txn, {node, owner}, {.leader = leader, .members = members});
        });
    }
    ImRc remove(std::uint64_t leader, std::vector<std::uint64_t> members) const
    {
        return done(
            [&](TmTxnDesc* txn) { return imRemoveGroupMembers(txn, {node}, {.leader = leader, .members = members}); });
    }
    // Enters a relation as when a client stores a delta or the attributes of an object.
    void relate(std::uint64_t member, std::uint64_t leader, ImGroup type) const
    {
        const std::uint32_t role = type == ImGroup::delta ? imDeltaMember : imAttributeMember;
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      BackupObject row;
                      EXPECT_EQ(imGetBackupRow(txn, member, row), imOk);
                      row.groupId = leader;
                      // The new role is added to those in the map, so a backup can be, say, a
                      // delta and a member of a peer group at once.
                      EXPECT_EQ(imSetGroupMap(txn, row, imGetGroupMap(row) | role), imOk);
                      EXPECT_EQ(imSetGroupMembers(txn, object(member), row.type, leader, type), imOk);
                      // The leader is marked last, in the same transaction, so that both sides of
                      // the relation appear together.
                      return type == ImGroup::delta ? imMarkDeltaBase(txn, leader, false)
                                                    : imLinkObjAttrPair(txn, object(leader));
                  }),
                  imOk);
    }
    static ImRc removeObject(std::uint64_t id, std::uint32_t& deleted)
    {
        TmSteps steps(HERE);
        const ImRc rc = imDeleteWithDependents(steps, {.id = id}, deleted);
        // An error of the deletion is returned as it is and end() is not called. Only after a
        // successful deletion can a failing end turn the result into imAborted.
        return rc || steps.end() == tmOk ? rc : imAborted;
    }

    static std::optional<BackupObject> find(std::uint64_t id)
    {
        TmTxn txn(HERE);
        BackupObject row;
        return imGetBackupRow(txn, id, row) != imOk ? std::nullopt : std::optional(row);
    }
    static std::uint32_t mapOf(std::uint64_t id)
    {
        const auto row = find(id);
        // UINT32_MAX means that there is no such backup, which keeps it apart from 0, a backup
        // without roles.
        return row ? imGetGroupMap(*row) : UINT32_MAX;
    }
    static std::set<std::uint64_t> expiring()
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::set<std::uint64_t> ids;
        for (const ExpiringObject& row : expiringObjects.scan(txn, rc)) ids.insert(row.id);
        EXPECT_EQ(rc, 0);
        return ids;
    }
    // Every complete relation counts twice, once in each table. An odd sum would mean that one
    // side is left alone.
    static std::size_t countRelationships() { return count(groupMembers) + count(groupLeaders); }

    const std::uint32_t fs = add("/home");
};
using Ids = std::set<std::uint64_t>;

// ---- Changes by clients --------------------------------------------------------------------------------------------

TEST_F(GroupsTest, AMemberExpiresWithItsGroup)
{
    const std::uint64_t first = leader(), second = leader();
    const std::uint64_t old = backup(ImState::inactive), active = backup(ImState::active);
    EXPECT_EQ(assign(first, {old, active}), imOk);
    // Assigning a member again is no error and must not enter it twice; the count at the end would
    // show it.
    EXPECT_EQ(assign(first, {old}), imOk);
    EXPECT_EQ(assign(second, {old}), imOk);
    EXPECT_EQ(expiring(), Ids());
    // `old` is in two groups, but its row names only one of them, here the first.
    EXPECT_EQ(find(old)->groupId, first);
    EXPECT_EQ(remove(first, {old}), imOk);
    // The second group still holds `old`, so leaving the first must not bring it back into the
    // expiration table.
    EXPECT_EQ(expiring(), Ids());
    EXPECT_EQ(mapOf(old), imPeerMember);
    EXPECT_EQ(remove(second, {old}), imOk);
    EXPECT_EQ(expiring(), Ids{old}); // expires by its own date again
    EXPECT_FALSE(find(old)->groupMap || find(old)->groupId);
    EXPECT_EQ(mapOf(first), imPeerLeader); // `active` is still in its group
    EXPECT_EQ(remove(first, {old}), imNotFound);
    // Only `active` in the first group is left: one relation, two rows.
    EXPECT_EQ(countRelationships(), 2u);
}

TEST_F(GroupsTest, AClientGroupsOnlyWhatFits)
{
    const std::uint64_t group = leader(), inner = leader(), single = backup(ImState::active);
    BackupObject foreign{node, add("/other"), ImState::active, ImObject::file, "/dir", "/file", 1};
    const std::uint64_t elsewhere = store(foreign);
    // `inner` is now a member of `group`. The last case below relies on this, since it would make
    // the two contain each other.
    EXPECT_EQ(assign(group, {inner}), imOk);
    const struct {
        ImRc expected;
        std::uint64_t leader;
        std::vector<std::uint64_t> members;
        const char* owner;
    } cases[] = {{imNotFound, 999, {single}, ""},
                 {imNotFound, group, {single, 999}, ""},
                 {imWrongOwner, single, {inner}, ""},
                 {imWrongOwner, group, {single}, "JO"},
                 {imWrongOwner, group, {elsewhere}, ""},
                 {imNotEligible, group, {group}, ""},
                 {imNotEligible, inner, {single, group}, ""}};
    // Where a list contains one bad member, the whole call has to fail. mapOf(single) below shows
    // that the good member beside it was not entered.
    for (const auto& each : cases) EXPECT_EQ(assign(each.leader, each.members, each.owner), each.expected);
    EXPECT_EQ(assign(backup(ImState::inactive, imPeerLeader), {single}), imNotFound) << "it would expire";
    EXPECT_EQ(mapOf(single), 0u);
    EXPECT_EQ(remove(group, {group}), imIsLeader);
    // An empty list is accepted and changes nothing.
    EXPECT_EQ(assign(group, {}), imOk);
    EXPECT_EQ(assign(group, {single}, "JOE"), imOk);
}

TEST_F(GroupsTest, GroupsThatContainEachOtherCanBeDeleted)
{
    const std::uint64_t a = leader(), b = leader(), member = backup(ImState::active);
    EXPECT_EQ(assign(a, {b}), imOk);
    EXPECT_EQ(assign(b, {member}), imOk);
    // assign() would refuse this circle, so the relation is entered one level below its checks.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imSetGroupMembers(txn, object(a), ImObject::file, b, ImGroup::peer); }),
              imOk);
    std::uint32_t deleted;
    EXPECT_EQ(removeObject(a, deleted), imOk);
    // The two leaders and the member are each counted once, although the circle leads back to `a`.
    EXPECT_EQ(deleted, 3u);
    EXPECT_FALSE(find(a) || find(b) || find(member));
    EXPECT_EQ(countRelationships(), 0u);
}

// ---- Deletion ------------------------------------------------------------------------------------------------------

TEST_F(GroupsTest, AGroupGoesWithoutWhatOthersNeed)
{
    const std::uint64_t group = leader(), inner = leader(), other = leader();
    const std::uint64_t shared = backup(ImState::inactive), deep = backup(ImState::active, 0, "/deep");
    const std::uint64_t base = backup(ImState::inactive, 0, "/delta"), older = backup(ImState::inactive, 0, "/main");
    const std::uint64_t delta = backup(ImState::active, 0, "/delta");
    const std::uint64_t main = backup(ImState::active, 0, "/main"), attributes = backup(ImState::active, 0, "/toc");
    // `delta` needs `base`, and `attributes` belong to `main`. The first relation must hold back
    // part of the deletion, the second must extend it.
    relate(delta, base, ImGroup::delta);
    relate(attributes, main, ImGroup::attribute);
    EXPECT_EQ(assign(group, {inner, shared, base, main}), imOk);
    EXPECT_EQ(assign(inner, {deep}), imOk);
    EXPECT_EQ(assign(other, {shared}), imOk);
    std::uint32_t deleted;
    EXPECT_EQ(removeObject(group, deleted), imOk);
    EXPECT_EQ(deleted, 6u);
    EXPECT_FALSE(find(group) || find(inner) || find(deep) || find(main) || find(attributes));
    // The row named the deleted group before and now names the one that still holds the member.
    EXPECT_EQ(find(shared)->groupId, other);
    EXPECT_EQ(mapOf(delta), imDeltaMember);
    EXPECT_EQ(mapOf(base), imDeltaLeader); // expired, but kept for its delta
    EXPECT_TRUE(find(base)->deactivated->isNone());
    EXPECT_EQ(expiring(), Ids{base});
    EXPECT_EQ(find(older)->state, ImState::active); // instead of `main`
    // Two relations survive with two rows each: `shared` in `other`, and `delta` with its base.
    EXPECT_EQ(countRelationships(), 4u);

    EXPECT_EQ(removeObject(base, deleted), imOk);
    // A delta is worthless without its base, so deleting the base directly takes the delta along:
    // two objects.
    EXPECT_EQ(deleted, 2u);
    EXPECT_FALSE(find(delta));
    EXPECT_EQ(removeObject(shared, deleted), imOk); // deletes the whole group
    EXPECT_FALSE(find(other));
    EXPECT_EQ(countRelationships(), 0u);
    EXPECT_EQ(expiring(), Ids());
}

// As if the server had been killed between two steps of a deletion.
TEST_F(GroupsTest, WhatIsLeftOfAGroupIsNoGroup)
{
    const std::uint64_t group = leader(), inner = leader(), late = backup(ImState::active);
    std::vector<std::uint64_t> members{inner}, ofInner;
    // Odd numbers go to the outer group and even ones to the inner, 50 each. With `inner` itself
    // the outer group has 51 members.
    for (int i = 0; i < 100; i++) (i % 2 ? members : ofInner).push_back(backup(ImState::active, 0, std::to_string(i)));
    EXPECT_EQ(assign(group, members), imOk);
    EXPECT_EQ(assign(inner, ofInner), imOk);
    std::uint32_t deleted = 0, rest = 0, room = 10;
    // `room` limits one step to 10 objects and is counted down. Stopping after this transaction
    // leaves the state of an interrupted deletion.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteDependents(txn, object(group), false, deleted, room); }), imOk);
    EXPECT_TRUE(deleted > 0 && deleted <= 10 && room == 0);
    // Even with most members still stored, both leaders must already count as expired, show no
    // members and take no new ones. Otherwise a client could see or extend half a group.
    for (const std::uint64_t id : {group, inner}) {
        TmTxn txn(HERE);
        EXPECT_EQ(ImGroupMemberQuery(txn, {node}, {node, fs, id}).next(), imEnd);
        EXPECT_TRUE(imHasExpired(*find(id)));
        EXPECT_EQ(assign(id, {late}), imNotFound);
    }
    EXPECT_EQ(removeObject(group, rest), imOk);
    // The 100 files and the two leaders, with no object counted in both runs.
    EXPECT_EQ(deleted + rest, 102u);
    EXPECT_EQ(countRelationships(), 0u);
    EXPECT_EQ(expiring(), Ids());
    EXPECT_EQ(mapOf(late), 0u);
}

TEST_F(GroupsTest, ABaseWithoutDeltasIsAFileLikeOthers)
{
    const std::uint64_t group = leader(), base = backup(ImState::inactive), delta = backup(ImState::active);
    relate(delta, base, ImGroup::delta);
    EXPECT_EQ(assign(group, {base}), imOk);
    // The base holds two roles at once, and each has to be cleared on its own.
    EXPECT_EQ(mapOf(base), imDeltaLeader | imPeerMember);
    bool hasData;
    // Deleting the last delta takes the role of delta leader from the base.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteBackupObject(txn, delta, {}, hasData); }), imOk);
    EXPECT_EQ(mapOf(base), imPeerMember); // the peer group still keeps the base
    EXPECT_EQ(expiring(), Ids());
}

TEST_F(GroupsTest, AnObjectSetKeepsWhatOthersAreBasedOn)
{
    ArchiveObject archive{node, fs, ImObject::file, "/dir", "/file", 1};
    const std::uint64_t container = store(archive), member = store(archive), based = store(archive);
    const std::uint64_t attributes = store(archive), saved = backup(ImState::active);
    // Writes both rows of a relation directly into the tables for mixed groups, in which a member
    // can be an archive or a backup.
    const auto join = [&](std::uint64_t id, std::uint64_t leader, ImGroup type, ImCopy copy) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      EXPECT_EQ(mixedGroupMembers.insert(
                                    txn, {node, fs, leader, type, id, ImObject::file, ImCopy::archive, copy}),
                                0);
                      EXPECT_EQ(mixedGroupLeaders.insert(txn, {node, fs, id, type, leader, ImCopy::archive, copy}), 0);
                      return imOk;
                  }),
                  imOk);
    };
    join(member, container, ImGroup::peer, ImCopy::archive);
    join(attributes, member, ImGroup::attribute, ImCopy::archive);
    join(based, container, ImGroup::peer, ImCopy::archive);
    // Nothing was stored with id 99. The relation alone has to be enough to keep `based`.
    join(99, based, ImGroup::delta, ImCopy::archive);
    join(saved, container, ImGroup::peer, ImCopy::backup);
    // This member is no object: the shift comes first, so the upper 32 bits are all set and the
    // lower 32 hold the filespace. The deletion must get past it.
    join(UINT64_MAX << 32 | fs, container, ImGroup::setAndFilespace, ImCopy::any);
    std::uint32_t deleted = 0;
    EXPECT_EQ(
        done([&](TmTxnDesc* txn) { return imDeleteObjectGroupDependents(txn, object(container), false, deleted); }),
        imOk);
    // `member`, its `attributes` and `saved` are deleted. `based` stays because 99 builds on it,
    // and the container itself is not part of this count.
    EXPECT_EQ(deleted, 3u);
    TmTxn txn(HERE);
    ArchiveObject row;
    EXPECT_EQ(imGetArchiveRow(txn, based, row), imOk);
    EXPECT_EQ(imGetArchiveRow(txn, attributes, row), imNotFound);
    EXPECT_FALSE(find(saved));
    // `based` has survived as an object but has left the container, so there is no membership left
    // to delete. The relation of 99 to it is still there.
    EXPECT_EQ(imDeleteObjectGroupMember(txn, object(based)), imNotFound);
    EXPECT_EQ(imDeleteObjectGroupMember(txn, object(99)), imOk);
}

// A group that a killed import has left cannot be deleted while its filespace is locked.
TEST_F(GroupsTest, WhatAnImportHasLeftHoldsUpItsOwnFilespaceOnly)
{
    const std::uint32_t other = add("/other");
    const std::uint64_t left = leader();
    const auto fill = [this](std::uint32_t in) {
        ImImportGroups import;
        const ImRc first = import.fill(node, in, [] { return false; });
        // A second call must repeat the outcome of the first, and end() reports success only if
        // the filling succeeded.
        EXPECT_EQ(import.fill(node, in, [] { return false; }), first);
        EXPECT_EQ(import.end(true), !first);
        return first;
    };
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  // An unresolved leader is what an interrupted import leaves behind; it marks the
                  // group as not complete.
                  return unresolvedLeaders.insert(txn, {"1", left, ImGroup::peer, 1}) ? imInternal : imOk;
              }),
              imOk);
    {
        TmTxn busy(HERE);
        const ImFsLocked locked(busy, node, fs, LockMode::exclusive);
        const TmWithin within(tmGetTsn(busy));
        // The exclusive lock keeps the remains from being deleted, so a new import into this
        // filespace fails, while the other filespace is not held up.
        EXPECT_EQ(fill(fs), imAborted);
        EXPECT_TRUE(imIsBeingFilled(node, fs));
        EXPECT_FALSE(imIsBeingFilled(node, other));
    }
    // The lock is gone with its block, and an import into the other filespace now also clears what
    // was left in the first.
    EXPECT_EQ(fill(other), imOk);
    EXPECT_FALSE(imIsBeingFilled(node, fs) || find(left));
}

// ---- Bases ---------------------------------------------------------------------------------------------------------

TEST_F(GroupsTest, ADeltaFindsItsBase)
{
    const auto withToken = [&](ImState state, std::optional<std::string> token, ImObject type = ImObject::file) {
        BackupObject row{node, fs, state, type, "/dir", "/file", 1};
        row.recognitionToken = std::move(token);
        return store(row);
    };
    const auto baseFor = [&](const std::optional<std::string>& token) {
        TmTxn txn(HERE);
        // The start value is neither 0 nor an id the test expects, so a call that leaves `base`
        // alone is noticed. An id and imOk, or 0 and imNoBase, have to come together.
        std::uint64_t base = 7;
        const ImRc rc = imGetBaseObjectid(txn, {node, fs, ImObject::any, "/dir", "/file", 1}, token, base);
        EXPECT_EQ(rc, base ? imOk : imNoBase);
        return base;
    };
    // Nothing has been stored under this name yet.
    EXPECT_EQ(baseFor({}), 0u);
    const std::uint64_t oldest = withToken(ImState::inactive, "one"), old = withToken(ImState::inactive, "two");
    const std::uint64_t delta = withToken(ImState::active, {});
    relate(delta, old, ImGroup::delta);
    EXPECT_EQ(baseFor("two"), old);
    EXPECT_EQ(baseFor("one"), 0u); // a newer base has replaced it
    // Without a token the base of the current delta is found.
    EXPECT_EQ(baseFor({}), old);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return markObjectExpired(txn, old); }), imOk);
    EXPECT_EQ(baseFor("two"), old); // kept for its deltas
    std::uint64_t base, found;
    {
        TmTxn txn(HERE);
        EXPECT_EQ(imResolveDeltaBase(txn, delta, base, found), imOk);
        // Both ids are given: the base to start from and the object that was asked for.
        EXPECT_EQ(std::pair(base, found), std::pair(old, delta));
        EXPECT_EQ(imRtrv(txn, {node}, old), imOk);
        // The same object is not found for another node, even by its exact id.
        EXPECT_EQ(imRtrv(txn, {node + 1}, old), imNotFound);
    }
    bool hasData;
    // This was the only delta of `old`, which has been marked as expired and now has nothing to
    // keep it.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteBackupObject(txn, delta, {}, hasData); }), imOk);
    EXPECT_EQ(baseFor("one"), oldest); // an expired backup without deltas is no base
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imRtrv(txn, {node}, old); }), imNotFound);

    const std::uint64_t image = withToken(ImState::active, "image", ImObject::imageBase);
    std::string token;
    const ImObjectDesc name{node, fs, ImObject::any, "/dir", "/file", 1};
    TmTxn later(HERE);
    // `base` is read as well as written. Here it is 0 and the active image is found; in the next
    // call it holds an id that is no image base, and the token comes back empty.
    EXPECT_EQ(imGetImageBaseObjectId(later, name, base = 0, token), imOk);
    EXPECT_EQ(std::pair(base, token), std::pair(image, std::string("image")));
    EXPECT_EQ(imGetImageBaseObjectId(later, name, base = oldest, token), imNoBase);
    EXPECT_EQ(token, "");
}

TEST_F(GroupsTest, AttributesAreFoundFromBothSides)
{
    const std::uint64_t main = backup(ImState::active), toc = backup(ImState::active, 0, "/toc");
    relate(toc, main, ImGroup::attribute);
    TmTxn txn(HERE);
    for (const std::uint64_t id : {main, toc}) {
        ImAttributePair pair;
        EXPECT_EQ(imGetObjAttrPair(txn, object(id), ImObject::file, pair), imOk);
        // The pair has the same order whichever of its two objects was asked for.
        EXPECT_EQ(std::pair(pair.object, pair.attribute), std::pair(main, toc));
        EXPECT_EQ(imGetObjAttrPair(txn, object(id), ImObject::image, pair), imNotFound);
    }
    std::vector<ImGroupRole> roles;
    EXPECT_EQ(imGetAllGroupMemberships(txn, object(main), roles), imOk);
    // `main` has a single role, as leader of its attributes.
    EXPECT_EQ(roles.size(), 1u);
    EXPECT_EQ(imGroupMapType(imAttributeLeader), ImGroup::attribute);
    // Both objects of a pair have to be in the same filespace.
    EXPECT_EQ(imLinkObjAttrPair(txn, {node, fs + 1, main}), imNotEligible);
}

// ---- The repair ----------------------------------------------------------------------------------------------------

static void cleanUp()
{
    ProcessNumber process = 0;
    EXPECT_EQ(imBeginGroupCleanup(process), procOk);
    // The process is awaited by its name. Only after its end do the tables show the result.
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("CLEANUP BACKUPGROUPS"); }));
}

TEST_F(GroupsTest, TheRepairRestoresWhatCanBeRestored)
{
    const std::uint64_t group = leader(), lost = leader(), base = backup(ImState::inactive, 0, "/delta");
    const std::uint64_t delta = backup(ImState::active, 0, "/delta"), old = backup(ImState::inactive);
    std::vector<std::uint64_t> orphans;
    for (int i = 0; i < 150; i++) orphans.push_back(backup(ImState::inactive));
    relate(delta, base, ImGroup::delta);
    EXPECT_EQ(assign(group, {old}), imOk);
    // Once `lost` is deleted below, the first orphan still has `group`, while the other 149 belong
    // to nothing.
    EXPECT_EQ(assign(lost, orphans), imOk);
    EXPECT_EQ(assign(group, {orphans[0]}), imOk);
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  BackupObject row;
                  // The leader's row and id are removed directly, so that none of the usual
                  // deletion of members takes place.
                  EXPECT_EQ(imGetBackupRow(txn, lost, row), imOk);
                  EXPECT_EQ(backupObjects.remove(txn, row), 0);
                  EXPECT_EQ(storedObjects.remove(txn, {lost}), 0);
                  // From here on relations lose one side each: the delta its row by leader, the
                  // old version its row by member. What remains of each pair is enough to restore
                  // the other row.
                  EXPECT_EQ(groupMembers.remove(txn, {node, fs, base, ImGroup::delta, delta}), 0);
                  EXPECT_EQ(groupLeaders.remove(txn, {node, fs, old, ImGroup::peer, group}), 0);
                  // These two rows cannot be restored to anything: a member 999 that does not
                  // exist, and a backup that is in a group of its own.
                  EXPECT_EQ(groupLeaders.insert(txn, {node, fs, 999, ImGroup::peer, group}), 0);
                  EXPECT_EQ(groupMembers.insert(txn, {node, fs, old, ImGroup::peer, old}), 0);
                  EXPECT_EQ(imGetBackupRow(txn, old, row), imOk);
                  // Clears the role in the member's row as well, so it has to be rebuilt from the
                  // relations.
                  return imSetGroupMap(txn, row, 0);
              }),
              imOk);
    cleanUp();
    // Three relations with two rows each.
    EXPECT_EQ(countRelationships(), 6u); // of the delta, the old version and the first orphan
    EXPECT_EQ(mapOf(old), imPeerMember);
    EXPECT_EQ(find(old)->groupId, group);
    // `old` is back in its group and must not expire by itself. `base` is in no peer group and is
    // listed, though its delta still needs it.
    EXPECT_EQ(expiring(), Ids{base});
    EXPECT_TRUE(find(orphans[0]));
    // They were inactive versions whose only group had lost its leader. The first and the last of
    // them are checked.
    EXPECT_FALSE(find(orphans[1]) || find(orphans[149]));
    TmTxn txn(HERE);
    GroupCleanup place;
    // A finished cleanup leaves no place behind from which a later one would go on.
    EXPECT_EQ(groupCleanups.fetch(txn, place), tbNotFound);
}

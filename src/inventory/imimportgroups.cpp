// Groups imported from other servers. Until its leader has arrived, a member is hidden from clients.
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imimport.h"
#include "kernel/options.h"
#include "messages/export.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "process/process.h"

// ---- Running imports -----------------------------------------------------------------------------------------------

static PkMutex mutex{"imports"};
static PkCondition changed;
// Kept in memory only, so after a restart all rows of earlier imports count as left behind.
static std::set<std::string> running GUARDED_BY(mutex);
static std::map<FsKey, std::string> filled GUARDED_BY(mutex); // the only import that may store in the filespace
static std::set<FsKey> unclean GUARDED_BY(mutex);             // filespaces with rows of ended imports
static bool isCleaning GUARDED_BY(mutex);

static std::string newImport()
{
    std::uint64_t id = 0;
    (void)imAssignObjId(id); // if that fails, nothing can be stored either
    // An assigned id is never reused, so rows of an earlier import cannot carry this name. It has
    // no '.', on which findLeft() relies when it cuts off a suffix.
    std::string name = std::to_string(id);
    const Locked lock(mutex);
    running.insert(name);
    return name;
}

static bool isRunning(const std::string& import)
{
    const Locked lock(mutex);
    return running.contains(import);
}

bool imIsBeingFilled(std::uint32_t node, std::uint32_t fs)
{
    const Locked lock(mutex);
    return unclean.contains({node, fs}) || filled.contains({node, fs});
}

ImImportGroups::ImImportGroups() : import(newImport()) {}

// If end() was not called, rows of this import may remain; from here on they count as left behind,
// and the next clean-up finds them.
ImImportGroups::~ImImportGroups()
{
    const Locked lock(mutex);
    running.erase(import);
    std::erase_if(filled, [this](const auto& one) { return one.second == import; });
    changed.broadcast();
}

// ---- Members and leaders -------------------------------------------------------------------------------------------

// Records a peer group in the database while it is incomplete, so that it can be deleted even after a crash.
ImRc ImImportGroups::noteLeader(TmTxnDesc* txn, const ImSourceGroup& source, Group& group)
{
    // `arrived` includes the leader. With 3 members and the leader first, 1 < 3 inserts the row,
    // and the third arrival removes it. An existing leader has `members` 0, so its group does not
    // count as incomplete.
    const bool isIncomplete = group.arrived < group.members;
    if (source.type != ImGroup::peer || !group.leader || isIncomplete == group.isNoted) return imOk;
    // Set before the table is changed; if that fails, endTxn(false) restores the old state.
    group.isNoted = isIncomplete;
    const UnresolvedLeader row{import, group.leader, source.type, source.leader};
    if (isIncomplete) return imTableRc(HERE, unresolvedLeaders.insert(txn, row));
    return imTableRc(HERE, unresolvedLeaders.remove(txn, row));
}

ImRc ImImportGroups::resolve(TmTxnDesc* txn, std::uint64_t sourceId, std::uint64_t id, bool isNew,
                             const std::vector<ImSourceGroup>& sources, std::vector<ImImportedGroup>& resolved)
{
    for (const ImSourceGroup& source : sources) {
        const bool leads = source.leader == sourceId;
        const std::pair key(source.leader, source.type);
        Group& group = groups[key];
        // Keeps the first state in the transaction, since try_emplace leaves an existing entry
        // alone. A group created just now is saved empty.
        before.try_emplace(key, group);
        group.arrived++;
        if (leads) {
            group.leader = id;
            group.members = isNew ? source.members : 0; // an existing group must not be deleted
        }
        if (const ImRc rc = noteLeader(txn, source, group)) return rc;
        if (isNew) resolved.push_back({source.type, group.leader, source.leader});
        // The caller gets the waiting members together with their new leader. If the leader
        // existed already, they stay in the group, and endTxn() joins them.
        if (isNew && leads) resolved.back().waiting = std::exchange(group.waiting, {});
        if (leads) continue;
        if (isNew && !group.leader) group.waiting.push_back(id);
        // Kept for joinKnown(), which end() calls once it is clear that the group stays.
        if (!isNew && source.type == ImGroup::peer) group.known.push_back(id);
    }
    return imOk;
}

static ImRc joinLate(const std::string& import, const ImImportedGroup& group)
{
    TmTxn txn(HERE);
    ImTxn* part;
    if (const ImRc rc =
            imPrepareUpdate(txn, part, ImCopy::backup, 0, 0, group.leader, LockMode::exclusiveIntentExclusive))
        return rc;
    if (const ImRc rc = imJoinWaiting(txn, import, group)) return rc;
    return txn.end() == tmOk ? imOk : imAborted;
}

// A failure leaves the members in `waiting`, so the next transaction that touches the group, or
// end(), tries again.
void ImImportGroups::joinWaiting(const std::pair<std::uint64_t, ImGroup>& key, Group& group)
{
    if (!group.leader || group.waiting.empty()) return;
    if (const ImRc rc = joinLate(import, {key.second, group.leader, key.first, group.waiting}))
        outDiagf(HERE, "Group %s lacks members that have waited: %d.", smFormatId(group.leader).c_str(), rc);
    else
        group.waiting.clear();
}

void ImImportGroups::endTxn(bool hasLasted)
{
    for (auto& [key, old] : before) {
        if (!hasLasted) groups[key] = std::move(old);
        joinWaiting(key, groups[key]);
    }
    before.clear();
}

// ---- After the import ----------------------------------------------------------------------------------------------

static ImRc remove(std::uint64_t id, std::uint32_t& deleted)
{
    TmSteps steps(HERE);
    std::uint32_t count = 0;
    const ImRc rc = imDeleteWithDependents(steps, {.id = id, .isForced = true, .givesBack = true}, count);
    // An object that is gone counts as deleted, so the caller can go on to drop its row.
    if (rc) return rc == imNotFound ? imOk : rc;
    if (steps.end() != tmOk) return imAborted;
    deleted += count;
    return imOk;
}

// Shows clients a member that lacks its leader, or hides it. A difference that has its base (`hasBase`) is not changed.
static ImRc show(std::uint64_t id, bool isShown, bool& hasBase)
{
    TmTxn txn(HERE);
    ImTxn* part;
    BackupObject row;
    ImRc rc = imPrepareUpdate(txn, part, ImCopy::backup, 0, 0, id, LockMode::exclusiveIntentExclusive);
    if (!rc) rc = imGetBackupRow(txn, id, row);
    hasBase = imGetGroupMap(row) & imDeltaMember;
    // The map is exactly imWasGrouped while the backup is hidden. Only a hidden backup can be
    // shown, and only one that is not hidden can be hidden; otherwise nothing changes. So showing
    // leaves a backup alone that has a real role by now, such as imPeerMember.
    if (rc || hasBase || (imGetGroupMap(row) == imWasGrouped) != isShown)
        return rc == imNotFound || rc == imNoFs ? imOk : rc;
    rc = imSetGroupMap(txn, row, isShown ? 0u : std::uint32_t{imWasGrouped});
    return rc ? rc : txn.end() == tmOk ? imOk : imAborted;
}

// In a clean-up this comes after the work on the object, in a separate transaction. If the server
// stops in between, the row is found again, and the work can be repeated because a missing object
// counts as done.
template <typename Row> static ImRc forget(const Table<Row>& table, const Row& row)
{
    TmTxn txn(HERE);
    if (const ImRc rc = imTableRc(HERE, table.remove(txn, row), imOk)) return rc;
    return txn.end() == tmOk ? imOk : imAborted;
}

// Finds the rows of imports that have ended.
template <typename Row> static bool findLeft(const Table<Row>& table, std::vector<Row>& rows)
{
    // The import's name ends at the first '.', so rows of "17" and "17.x" both belong to import
    // 17.
    const TmTxn txn(HERE);
    TbRc rc = tbOk;
    if (!rc)
        for (const Row& row : table.scan(txn, rc))
            if (!isRunning(row.import.substr(0, row.import.find('.')))) rows.push_back(row);
    if (rc) tbTell(HERE, rc);
    // On failure `rows` holds what was read until then. giveUpLeft() works on that part, while
    // markLeft() gives up.
    return !rc;
}

static FsKey placeOf(std::uint64_t id)
{
    const TmTxn txn(HERE);
    StoredObject object;
    // An object that cannot be read yields an empty key. markLeft() inserts that too, so the row
    // still counts as left.
    return imGetObject(txn, id, object) == imOk ? FsKey{object.node, object.fs} : FsKey{};
}

static bool isDifference(const UnresolvedObject& row) { return row.import.find('.') == std::string::npos; }

static ImRc giveUp(const UnresolvedObject& row, std::uint32_t& deleted)
{
    const bool canStay = !isDifference(row);
    bool hasBase = false;
    ImRc rc = show(row.id, canStay, hasBase);
    // A difference without its base was hidden before this in another transaction, so it stays
    // hidden if the deletion fails, and its row stays for another try. One that has its base is
    // kept, and only its row is removed.
    if (!rc && !canStay && !hasBase) rc = remove(row.id, deleted);
    return rc ? rc : forget(unresolvedObjects, row);
}

namespace
{
// A turn to clean up. Only one clean-up runs at a time. An import that ends counts as running until its own turn, so
// that no other clean-up finds its rows.
class Turn
{
public:
    explicit Turn(const std::string& ending = {})
    {
        const Locked lock(mutex);
        while (isCleaning) changed.wait(mutex);
        isCleaning = true;
        // Done under the same lock as setting `isCleaning`, so no other clean-up can run between
        // the end of the import and its turn.
        running.erase(ending);
    }
    ~Turn()
    {
        const Locked lock(mutex);
        isCleaning = false;
        changed.broadcast();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
};
} // namespace

// Marks the filespaces with rows of ended imports; the caller has a Turn. False: some rows are left, or the tables
// could not be read.
static bool markLeft()
{
    std::vector<UnresolvedLeader> leaders;
    std::vector<UnresolvedObject> objects;
    // Returns before `unclean` is replaced, so earlier marks stay in force.
    if (!findLeft(unresolvedLeaders, leaders) || !findLeft(unresolvedObjects, objects)) return false;
    std::set<FsKey> left;
    for (const UnresolvedLeader& row : leaders) left.insert(placeOf(row.leader));
    for (const UnresolvedObject& row : objects) left.insert(placeOf(row.id));
    // Taken only now, because findLeft() locks the mutex itself through isRunning().
    const Locked lock(mutex);
    unclean = std::move(left);
    return unclean.empty();
}

static void giveUpLeft()
{
    std::uint32_t deleted = 0;
    const auto tellIfFailed = [](ImRc rc) {
        if (rc) outDiagf(HERE, "Error %d deleting unresolved objects; the next import or expiration tries again.", rc);
    };
    std::vector<UnresolvedLeader> leaders;
    std::vector<UnresolvedObject> objects;
    (void)findLeft(unresolvedLeaders, leaders);
    // Leaders go first, since remove() also deletes their dependents. A row of such a dependent
    // then finds its object missing, which counts as done.
    for (const UnresolvedLeader& row : leaders) {
        const ImRc rc = remove(row.leader, deleted);
        tellIfFailed(rc ? rc : forget(unresolvedLeaders, row));
    }
    (void)findLeft(unresolvedObjects, objects);
    std::set<std::uint64_t> differences; // lack their base, so they stay hidden
    for (const UnresolvedObject& row : objects)
        if (isDifference(row)) differences.insert(row.id);
    for (const UnresolvedObject& row : objects) {
        // An object can have a row of each kind. With "17" and "17.x" for the same id, the second
        // is only forgotten, because giveUp() would show the backup, while the first hides it and
        // deletes it if it has no base.
        const bool isHidden = !isDifference(row) && differences.contains(row.id);
        tellIfFailed(isHidden ? forget(unresolvedObjects, row) : giveUp(row, deleted));
    }
    if (deleted) outMsgf(XI_IM_DELETED_UNRESOLVED, deleted);
}

static bool cleanUp(const std::string& ending = {})
{
    // Held over both steps, so that the marks match what giveUpLeft() has left behind.
    const Turn turn(ending);
    giveUpLeft();
    return markLeft();
}

// Claims the filespace first and then cleans up, so no other import can store there meanwhile. The
// time limit covers only the wait for the claim; cleanUp() may wait longer for its turn.
ImRc ImImportGroups::fill(std::uint32_t node, std::uint32_t fs, const std::function<bool()>& isOver)
{
    // A wait ends after about this time, so that isOver() and the deadline are looked at even
    // without a signal.
    static constexpr std::uint32_t lookMs = 250;
    const std::uint64_t endNs = clockMonotonicNs() + std::uint64_t{1'000'000'000} * options.commTimeoutSeconds;
    const FsKey wanted{node, fs};
    for (;;) {
        {
            const Locked lock(mutex);
            const auto [owner, isNew] = filled.try_emplace(wanted, import);
            if (isNew) break;
            if (owner->second == import) return imOk;
            (void)changed.waitFor(mutex, lookMs);
        }
        if (isOver()) return imCancelled;
        if (clockMonotonicNs() > endNs) return imLockConflict;
    }
    (void)cleanUp();
    const Locked lock(mutex);
    if (!unclean.contains(wanted)) return imOk;
    filled.erase(wanted);
    return imAborted;
}

// Adds existing backups to an imported group that will be kept: deleting the group would delete the backups too.
static ImRc joinKnown(std::uint64_t id, const std::vector<std::uint64_t>& known)
{
    TmTxn txn(HERE);
    BackupObject leader, member;
    const ImRc missing = imGetBackupRow(txn, id, leader);
    // A leader that is gone or inactive gets no members, which is no error.
    if (missing || leader.state != ImState::active) return missing == imNotFound ? imOk : missing;
    ImGroupAssign change{.leader = id};
    for (const std::uint64_t one : known) {
        GroupLeader joined{leader.node, leader.fs, one, ImGroup::peer, id};
        const bool isMissing = groupLeaders.fetch(txn, joined) == tbNotFound;
        if (isMissing && imGetBackupRow(txn, one, member) == imOk) change.members.push_back(one);
    }
    if (change.members.empty()) return imOk;
    ImChanges changes({.node = leader.node});
    changes.add(std::move(change));
    const ImRc rc = changes.apply(txn);
    return rc ? rc : txn.end() == tmOk ? imOk : imAborted;
}

// A group whose leader is active is kept, even if members are missing.
static bool isWhole(std::uint64_t leader)
{
    const TmTxn txn(HERE);
    BackupObject row;
    return imGetBackupRow(txn, leader, row) == imOk && row.state == ImState::active;
}

bool ImImportGroups::end(bool isComplete)
{
    for (auto& [key, group] : groups) {
        joinWaiting(key, group);
        // Must come before cleanUp(), which deletes the groups whose rows remain. If forget()
        // fails, `isNoted` stays true, and the loop below adds no existing backups to a group that
        // may be deleted.
        if (isComplete && group.isNoted && isWhole(group.leader))
            group.isNoted = forget(unresolvedLeaders, {import, group.leader, key.second, key.first}) != imOk;
    }
    const bool isClean = cleanUp(import);
    for (const auto& [source, group] : groups)
        if (const ImRc rc =
                group.leader && !group.isNoted && !group.known.empty() ? joinKnown(group.leader, group.known) : imOk)
            outDiagf(HERE, "Group %s lacks members that were here before: %d.", smFormatId(group.leader).c_str(), rc);
    groups.clear();
    return isClean;
}

void imCleanUpImports()
{
    {
        const Locked lock(mutex);
        if (isCleaning) return; // the running clean-up marks what is left
    }
    // The turn ends with this statement, before the process starts, as its cleanUp() needs a turn
    // of its own. Tables that could not be read also lead to the process.
    if (const Turn turn; markLeft()) return;
    (void)procBeginProcess("DELETE UNRESOLVED", std::make_shared<ProcStatus>(), [](ProcStatus&) { return cleanUp(); });
}

// Groups that come from another server. A member whose leader has not come yet waits for it, and clients do not see it.
// A peer group of which something is missing could not be restored, so that nothing of it stays.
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

// ---- Imports that run ----------------------------------------------------------------------------------------------

static pkMutex mutex{"imports"};
static pkCondition ended;
struct Filespaces {
    std::set<FsKey> filled{}, unclean{}; // unclean: the import has ended there with incomplete groups
};
static std::map<std::string, Filespaces> running GUARDED_BY(mutex); // by name

static std::set<FsKey> unclean GUARDED_BY(mutex); // in which imports that run no more have left incomplete groups

static std::string newImport()
{
    std::uint64_t id = 0;
    (void)imAssignObjId(id); // without a number of its own nothing can be stored, either
    std::string name = std::to_string(id);
    const Locked lock(mutex);
    running.try_emplace(name);
    return name;
}

static bool isRunning(const std::string& import)
{
    const Locked lock(mutex);
    return running.contains(import);
}

static bool isFilled(const FsKey& fs) REQUIRES(mutex)
{
    return std::any_of(running.begin(), running.end(),
                       [&fs](const auto& one) { return one.second.filled.contains(fs); });
}

bool imIsBeingFilled(std::uint32_t node, std::uint32_t fs)
{
    const Locked lock(mutex);
    return unclean.contains({node, fs}) || isFilled({node, fs});
}

ImImportGroups::ImImportGroups() : import(newImport()) {}

ImImportGroups::~ImImportGroups()
{
    const Locked lock(mutex);
    unclean.merge(running[import].unclean);
    running.erase(import);
    ended.broadcast();
}

// ---- What belongs together -----------------------------------------------------------------------------------------

// So that also a crash leaves no group that is not complete.
ImRc ImImportGroups::noteLeader(tmTxnDesc* txn, const ImSourceGroup& source, Group& group)
{
    const bool isIncomplete = group.arrived < group.members;
    if (source.type != ImGroup::peer || !group.leader || isIncomplete == group.isNoted) return imOk;
    group.isNoted = isIncomplete;
    const UnresolvedLeader row{import, group.leader, source.type, source.leader};
    if (isIncomplete) return imTableRc(HERE, unresolvedLeaders.insert(txn, row), DIAG_TB_INSERT, unresolvedLeaders);
    return imTableRc(HERE, unresolvedLeaders.remove(txn, row), DIAG_TB_DELETE, unresolvedLeaders);
}

ImRc ImImportGroups::resolve(tmTxnDesc* txn, std::uint64_t sourceId, std::uint64_t id, bool isNew,
                             const std::vector<ImSourceGroup>& sources, std::vector<ImImportedGroup>& resolved)
{
    for (const ImSourceGroup& source : sources) {
        const bool leads = source.leader == sourceId;
        const std::pair key(source.leader, source.type);
        Group& group = groups[key];
        before.try_emplace(key, group);
        group.arrived++;
        if (leads) {
            group.leader = id;
            group.members = isNew ? source.members : 0; // nobody deletes what was here before
        }
        if (const ImRc rc = noteLeader(txn, source, group)) return rc;
        if (isNew) resolved.push_back({source.type, group.leader, source.leader});
        if (isNew && leads) resolved.back().waiting = std::exchange(group.waiting, {});
        if (leads) continue;
        if (isNew && !group.leader) group.waiting.push_back(id);
        if (!isNew && source.type == ImGroup::peer) group.known.push_back(id);
    }
    return imOk;
}

static ImRc joinLate(const std::string& import, const ImImportedGroup& group)
{
    tmTxn txn(HERE);
    ImTxn* part;
    if (!txn) return imNoMemory;
    if (const ImRc rc =
            imPrepareUpdate(txn, part, ImCopy::backup, 0, 0, group.leader, LockMode::exclusiveIntentExclusive))
        return rc;
    if (const ImRc rc = imJoinWaiting(txn, import, group)) return rc;
    return txn.end() == tmOk ? imOk : imAborted;
}

// What fails, as while the log is full, is tried again in the end.
void ImImportGroups::joinWaiting(const std::pair<std::uint64_t, ImGroup>& key, Group& group)
{
    if (!group.leader || group.waiting.empty()) return;
    if (const ImRc rc = joinLate(import, {key.second, group.leader, key.first, group.waiting}))
        outDiagf(HERE, "Group %s lacks members that have waited: %d.", imFormatId(group.leader).c_str(), rc);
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

// ---- What is left in the end ---------------------------------------------------------------------------------------

static ImRc remove(std::uint64_t id, std::uint32_t& deleted)
{
    tmSteps steps(HERE);
    std::uint32_t count = 0;
    const ImRc rc = imDeleteWithDependents(steps, {.id = id, .isForced = true, .givesBack = true}, count);
    if (rc) return rc == imNotFound ? imOk : rc;
    if (steps.end() != tmOk) return imAborted;
    deleted += count;
    return imOk;
}

// Clients see what can do without its leader, but no difference without its base.
static ImRc show(std::uint64_t id, bool isShown, bool& hasBase)
{
    tmTxn txn(HERE);
    ImTxn* part;
    BackupObject row;
    if (!txn) return imNoMemory;
    ImRc rc = imPrepareUpdate(txn, part, ImCopy::backup, 0, 0, id, LockMode::exclusiveIntentExclusive);
    if (!rc) rc = ImGetBackupRow(txn, id, row);
    hasBase = imGetGroupMap(row) & imDeltaMember;
    if (rc || hasBase || (imGetGroupMap(row) == imWasGrouped) != isShown)
        return rc == imNotFound || rc == imNoFs ? imOk : rc;
    rc = imSetGroupMap(txn, row, isShown ? 0u : std::uint32_t{imWasGrouped});
    return rc ? rc : txn.end() == tmOk ? imOk : imAborted;
}

template <typename Row> static ImRc forget(const Table<Row>& table, const Row& row)
{
    tmTxn txn(HERE);
    const int rc = txn ? table.remove(txn, row) : int{tbNoMemory};
    if (rc && rc != tbNotFound) return imTableRc(HERE, rc, DIAG_TB_DELETE, table);
    return txn.end() == tmOk ? imOk : imAborted;
}

// The rows of this import, and of all that run no more.
template <typename Row> static std::vector<Row> leftOf(const Table<Row>& table, const std::string& import)
{
    std::vector<Row> rows;
    const tmTxn txn(HERE);
    int rc = txn ? tbOk : tbNoMemory;
    if (!rc)
        for (const Row& row : table.scan(txn, rc)) {
            const std::string name = row.import.substr(0, row.import.find('.'));
            if (name == import || !isRunning(name)) rows.push_back(row);
        }
    if (rc) outMsgf(DIAG_TB_FETCH, HERE, rc, table.name);
    return rows;
}

static FsKey placeOf(std::uint64_t id)
{
    const tmTxn txn(HERE);
    StoredObject object;
    return txn && !imGetObject(txn, id, object) ? FsKey{object.node, object.fs} : FsKey{};
}

static bool isDifference(const UnresolvedObject& row) { return row.import.find('.') == std::string::npos; }

static ImRc giveUp(const UnresolvedObject& row, std::uint32_t& deleted)
{
    const bool canStay = !isDifference(row);
    bool hasBase = false;
    ImRc rc = show(row.id, canStay, hasBase);
    if (!rc && !canStay && !hasBase) rc = remove(row.id, deleted);
    return rc ? rc : forget(unresolvedObjects, row);
}

// The filespaces in which something is left.
static std::set<FsKey> cleanUp(const std::string& import)
{
    std::uint32_t deleted = 0;
    std::set<FsKey> before, left;
    {
        const Locked lock(mutex);
        before = unclean;
    }
    const auto giveUpRow = [&left](std::uint64_t id, auto giveUpOne) {
        const FsKey place = placeOf(id);
        if (const ImRc rc = giveUpOne()) {
            outDiagf(HERE, "Error %d deleting unresolved objects; the next import tries again.", rc);
            left.insert(place);
        }
    };
    for (const UnresolvedLeader& row : leftOf(unresolvedLeaders, import))
        giveUpRow(row.leader, [&] {
            const ImRc rc = remove(row.leader, deleted);
            return rc ? rc : forget(unresolvedLeaders, row);
        });
    const std::vector<UnresolvedObject> objects = leftOf(unresolvedObjects, import);
    std::set<std::uint64_t> differences; // none is shown while it lacks its base, whatever peers it waits for, too
    for (const UnresolvedObject& row : objects)
        if (isDifference(row)) differences.insert(row.id);
    for (const UnresolvedObject& row : objects)
        giveUpRow(row.id, [&] {
            const bool isHidden = !isDifference(row) && differences.contains(row.id);
            return isHidden ? forget(unresolvedObjects, row) : giveUp(row, deleted);
        });
    if (deleted) outMsgf(XI_IM_DELETED_UNRESOLVED, deleted);
    const Locked lock(mutex);
    for (const FsKey& place : before) unclean.erase(place); // not what an import has left meanwhile
    unclean.insert(left.begin(), left.end());
    return left;
}

ImRc ImImportGroups::fill(std::uint32_t node, std::uint32_t fs, const std::function<bool()>& isOver)
{
    static constexpr std::uint32_t lookMs = 250;
    const std::uint64_t endNs = clockMonotonicNs() + std::uint64_t{1'000'000'000} * options.commTimeoutSeconds;
    for (const FsKey wanted{node, fs};;) {
        {
            const Locked lock(mutex);
            std::set<FsKey>& own = running[import].filled;
            if (own.contains(wanted)) return imOk;
            if (!isFilled(wanted) && own.insert(wanted).second) break;
            (void)ended.waitFor(mutex, lookMs);
        }
        if (isOver()) return imCancelled;
        if (clockMonotonicNs() > endNs) return imLockConflict;
    }
    (void)cleanUp({});
    const Locked lock(mutex);
    if (!unclean.contains({node, fs})) return imOk;
    running[import].filled.erase({node, fs});
    return imAborted;
}

// Only what stays: a group that is given up takes its members along.
static ImRc joinKnown(std::uint64_t id, const std::vector<std::uint64_t>& known)
{
    tmTxn txn(HERE);
    BackupObject leader, member;
    if (!txn) return imNoMemory;
    const ImRc found = ImGetBackupRow(txn, id, leader);
    if (found || leader.state != ImState::active) return found == imNotFound ? imOk : found;
    ImGroupAssign change{.leader = id};
    for (const std::uint64_t one : known) {
        GroupLeader joined{leader.node, leader.fs, one, ImGroup::peer, id};
        const bool isMissing = groupLeaders.fetch(txn, joined) == tbNotFound;
        if (isMissing && !ImGetBackupRow(txn, one, member)) change.members.push_back(one);
    }
    if (change.members.empty()) return imOk;
    ImChanges changes({.node = leader.node});
    changes.add(std::move(change));
    const ImRc rc = changes.apply(txn);
    return rc ? rc : txn.end() == tmOk ? imOk : imAborted;
}

// Clients change a group while it is on its way, so that it has another number of members than its leader said. What
// has come of an old one can be the rest of what has expired there meanwhile.
static bool isWhole(std::uint64_t leader)
{
    const tmTxn txn(HERE);
    BackupObject row;
    return txn && !ImGetBackupRow(txn, leader, row) && row.state == ImState::active;
}

bool ImImportGroups::end(bool isComplete)
{
    for (auto& [key, group] : groups) {
        joinWaiting(key, group);
        if (isComplete && group.isNoted && isWhole(group.leader))
            group.isNoted = forget(unresolvedLeaders, {import, group.leader, key.second, key.first}) != imOk;
    }
    const std::set<FsKey> left = cleanUp(import);
    for (const auto& [source, group] : groups)
        if (const ImRc rc =
                group.leader && !group.isNoted && !group.known.empty() ? joinKnown(group.leader, group.known) : imOk)
            outDiagf(HERE, "Group %s lacks members that were here before: %d.", imFormatId(group.leader).c_str(), rc);
    groups.clear();
    const Locked lock(mutex);
    running[import].unclean = left;
    return left.empty();
}

// The start does not wait for the process: an import cleans up by itself before it looks at a filespace.
void imCleanUpImports()
{
    std::set<FsKey> left;
    for (const UnresolvedLeader& row : leftOf(unresolvedLeaders, {})) left.insert(placeOf(row.leader));
    for (const UnresolvedObject& row : leftOf(unresolvedObjects, {})) left.insert(placeOf(row.id));
    if (left.empty()) return;
    {
        const Locked lock(mutex);
        unclean = std::move(left);
    }
    const auto work = [](procStatus&) { return cleanUp({}).empty(); };
    (void)procBeginProcess("DELETE UNRESOLVED", std::make_shared<procStatus>(), work);
}

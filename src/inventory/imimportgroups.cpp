// Groups that come from another server. A member whose leader has not come yet waits for it, and clients do not see it.
// A peer group of which something is missing could not be restored, so that nothing of it stays.
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imimport.h"
#include "messages/export.h"
#include "output/outmsg.h"
#include "process/process.h"

// ---- Imports that run ----------------------------------------------------------------------------------------------

static pkMutex mutex{"groups being imported"};
static std::map<std::string, std::unordered_set<std::uint64_t>> running GUARDED_BY(mutex); // by name, with their bases
static FsKey cleared GUARDED_BY(mutex); // the filespace from which something goes that an earlier one has left
static pkCondition clearedEnds;

static std::string newImport()
{
    std::uint64_t id = 0;
    (void)imAssignObjId(id); // without a number of its own nothing can be stored, either
    std::string name = std::to_string(id);
    const Locked lock(mutex);
    running.try_emplace(name);
    return name;
}

static void keepBase(const std::string& import, std::uint64_t id)
{
    const Locked lock(mutex);
    running[import].insert(id);
}

bool imIsBaseOfImport(std::uint64_t id)
{
    const Locked lock(mutex);
    return std::any_of(running.begin(), running.end(), [id](const auto& one) { return one.second.contains(id); });
}

void ImImportGroups::awaitDeletion(std::uint32_t node, std::uint32_t fs, const std::function<bool()>& isOver) const
{
    static constexpr std::uint32_t lookMs = 250;
    const Locked lock(mutex);
    while (cleared == FsKey{node, fs} && !isOver()) (void)clearedEnds.waitFor(mutex, lookMs);
}

static void stopsRunning(const std::string& import)
{
    const Locked lock(mutex);
    running.erase(import);
}

static bool isRunning(const std::string& import)
{
    const Locked lock(mutex);
    return running.count(import) > 0;
}

static bool isAnyRunning()
{
    const Locked lock(mutex);
    return !running.empty();
}

ImImportGroups::ImImportGroups() : import(newImport()) {}
ImImportGroups::~ImImportGroups() { stopsRunning(import); }

// ---- What belongs together -----------------------------------------------------------------------------------------

// Several imports can bring the same group, and note its leader. Whoever completes it ends that for all.
static ImRc notesOf(tmTxnDesc* txn, std::uint64_t leader, std::vector<UnresolvedLeader>& notes)
{
    int rc;
    TableScan<UnresolvedLeader> imports = unresolvedLeaders.scan(txn, rc);
    for (auto at = imports.begin(); at != imports.end(); at = imports.begin()) { // the first row of each
        const std::string import = at->import;
        UnresolvedLeader row;
        const int found = unresolvedLeaders.first(txn, row, import, leader);
        if (!found) notes.push_back(row);
        if (found && found != tbNotFound) return imTableRc(HERE, found, DIAG_TB_FETCH, unresolvedLeaders);
        const tbColValue done(import);
        imports.restart({{&done, 1}, {}, true});
    }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, unresolvedLeaders);
}

static ImRc dropNotes(tmTxnDesc* txn, std::uint64_t leader)
{
    std::vector<UnresolvedLeader> notes;
    if (const ImRc rc = notesOf(txn, leader, notes)) return rc;
    for (const UnresolvedLeader& row : notes) {
        const int rc = unresolvedLeaders.remove(txn, row);
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc, DIAG_TB_DELETE, unresolvedLeaders);
    }
    return imOk;
}

// So that also a crash leaves no group that is not complete.
ImRc ImImportGroups::noteLeader(tmTxnDesc* txn, const ImSourceGroup& source, Group& group)
{
    const bool isIncomplete = group.arrived < group.members;
    if (source.type != ImGroup::peer || !group.leader || isIncomplete == group.isNoted) return imOk;
    group.isNoted = isIncomplete;
    const UnresolvedLeader row{import, group.leader, source.type, source.leader};
    if (!isIncomplete) return dropNotes(txn, group.leader);
    return imTableRc(HERE, unresolvedLeaders.insert(txn, row), DIAG_TB_INSERT, unresolvedLeaders);
}

// Of a leader that was here before: nobody deletes its group, unless an import has not completed that yet.
ImRc ImImportGroups::joinNotes(tmTxnDesc* txn, const ImSourceGroup& source, Group& group)
{
    std::vector<UnresolvedLeader> notes;
    if (source.type != ImGroup::peer) return imOk;
    if (const ImRc rc = notesOf(txn, group.leader, notes)) return rc;
    group.isNoted = !notes.empty();
    group.members = group.isNoted ? source.members : 0;
    return imOk;
}

// Whether a member that was here before still waits for its leader, or for one that another import has not brought.
static bool isWaiting(tmTxnDesc* txn, std::uint64_t id, ImGroup type)
{
    BackupObject row;
    return type != ImGroup::peer && !ImGetBackupRow(txn, id, row) && !imHasExpired(row) &&
           !(imGetGroupMap(row) & imMemberRole(type));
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
            group.members = source.members;
            if (const ImRc rc = isNew ? imOk : joinNotes(txn, source, group)) return rc;
            if (source.type == ImGroup::delta) keepBase(import, id);
        }
        if (const ImRc rc = noteLeader(txn, source, group)) return rc;
        if (isNew) resolved.push_back({source.type, group.leader, source.leader});
        if (isNew && leads) resolved.back().waiting = std::exchange(group.waiting, {});
        if (leads) continue;
        if (isNew ? !group.leader : isWaiting(txn, id, source.type)) group.waiting.push_back(id);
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

// Any import that runs can have found what is left here, and can still bring what that lacks. The last one deletes it,
// and one that begins meanwhile waits before it looks at that filespace.
namespace
{
class Deletion
{
public:
    explicit Deletion(std::uint64_t id)
    {
        FsKey from;
        {
            const tmTxn txn(HERE);
            if (txn) (void)imResolveObjectFs(txn, id, from.node, from.fs); // else there is nothing to find
        }
        const Locked lock(mutex);
        mayBegin = running.empty() && cleared == FsKey{};
        if (mayBegin) cleared = from;
    }
    ~Deletion()
    {
        if (!mayBegin) return;
        const Locked lock(mutex);
        cleared = {};
        clearedEnds.broadcast();
    }
    Deletion(const Deletion&) = delete;
    Deletion& operator=(const Deletion&) = delete;

    bool mayBegin = false;
};
} // namespace

static ImRc remove(std::uint64_t id, std::uint32_t& deleted)
{
    tmSteps steps(HERE);
    std::uint32_t count = 0;
    const ImRc rc = imDeleteWithDependents(steps, {.id = id, .isForced = true}, count);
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

// The rows of one import, or of all that run no more.
template <typename Row> static std::vector<Row> leftOf(const Table<Row>& table, const std::string& import)
{
    std::vector<Row> rows;
    const tmTxn txn(HERE);
    int rc = txn ? tbOk : tbNoMemory;
    if (!rc)
        for (const Row& row : table.scan(txn, rc)) {
            const std::string name = row.import.substr(0, row.import.find('.'));
            if (import.empty() ? !isRunning(name) : name == import) rows.push_back(row);
        }
    if (rc) outMsgf(DIAG_TB_FETCH, HERE, rc, table.name);
    return rows;
}

static bool isDifference(const UnresolvedObject& row) { return row.import.find('.') == std::string::npos; }

static ImRc giveUp(const UnresolvedObject& row, std::uint32_t& deleted)
{
    const Deletion deletion(row.id);
    const bool canStay = !isDifference(row);
    bool hasBase = false;
    ImRc rc = show(row.id, canStay, hasBase);
    if (!rc && !canStay && !hasBase) {
        if (!deletion.mayBegin) return imOk;
        rc = remove(row.id, deleted);
    }
    return rc ? rc : forget(unresolvedObjects, row);
}

static ImRc giveUpObjects(const std::string& import, std::uint32_t& deleted)
{
    const std::vector<UnresolvedObject> left = leftOf(unresolvedObjects, import);
    std::set<std::uint64_t> differences; // none is shown while it lacks its base, whatever peers it waits for, too
    ImRc rc = imOk;
    for (const UnresolvedObject& row : left)
        if (isDifference(row)) differences.insert(row.id);
    for (const UnresolvedObject& row : left) {
        const bool isHidden = !isDifference(row) && differences.contains(row.id);
        if (!rc) rc = isHidden ? forget(unresolvedObjects, row) : giveUp(row, deleted);
    }
    return rc;
}

static ImRc giveUpGroups(std::uint32_t& deleted)
{
    ImRc rc = imOk;
    for (UnresolvedLeader& row : leftOf(unresolvedLeaders, {})) {
        const Deletion deletion(row.leader);
        if (rc || !deletion.mayBegin) break;
        {
            const tmTxn txn(HERE);
            if (!txn || unresolvedLeaders.fetch(txn, row)) continue; // it has become complete since
        }
        rc = remove(row.leader, deleted);
        if (!rc) rc = forget(unresolvedLeaders, row);
    }
    return rc;
}

// One thread deletes what all have left, so that nobody's import waits for that of others.
static bool isDeleting GUARDED_BY(mutex) = false, isMoreLeft GUARDED_BY(mutex) = false;

static bool beginDeleting()
{
    const Locked lock(mutex);
    isMoreLeft = true;
    return !std::exchange(isDeleting, true);
}

static bool mustDelete()
{
    const Locked lock(mutex);
    return isDeleting = std::exchange(isMoreLeft, false);
}

static void cleanUp(const std::string& import)
{
    std::uint32_t deleted = 0;
    ImRc rc = import.empty() ? imOk : giveUpObjects(import, deleted);
    if (beginDeleting())
        while (mustDelete()) {
            if (!rc) rc = giveUpGroups(deleted);
            if (!rc && !isAnyRunning()) rc = giveUpObjects({}, deleted);
        }
    if (rc) outDiagf(HERE, "Error %d deleting unresolved objects; the next start of the server tries again.", rc);
    if (deleted) outMsgf(XI_IM_DELETED_UNRESOLVED, deleted);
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
    tmTxn txn(HERE);
    BackupObject row;
    const bool isActive = txn && !ImGetBackupRow(txn, leader, row) && row.state == ImState::active;
    return isActive && !dropNotes(txn, leader) && txn.end() == tmOk;
}

void ImImportGroups::end(bool isComplete)
{
    for (auto& [key, group] : groups) {
        joinWaiting(key, group);
        if (isComplete && group.isNoted) group.isNoted = !isWhole(group.leader);
    }
    stopsRunning(import);
    cleanUp(import);
    for (const auto& [source, group] : groups)
        if (const ImRc rc =
                group.leader && !group.isNoted && !group.known.empty() ? joinKnown(group.leader, group.known) : imOk)
            outDiagf(HERE, "Group %s lacks members that were here before: %d.", imFormatId(group.leader).c_str(), rc);
    groups.clear();
}

// Clients wait for nobody: what is left is hidden, or can be restored as far as it has come.
void imCleanUpImports()
{
    if (leftOf(unresolvedLeaders, {}).empty() && leftOf(unresolvedObjects, {}).empty()) return;
    const auto work = [](procStatus&) {
        cleanUp({});
        return true;
    };
    (void)procBeginProcess("DELETE UNRESOLVED", std::make_shared<procStatus>(), work); // the next start tries again
}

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
static std::set<std::string> running GUARDED_BY(mutex); // their names

static std::string newImport()
{
    std::uint64_t id = 0;
    (void)imAssignObjId(id); // without a number of its own nothing can be stored, either
    std::string name = std::to_string(id);
    const Locked lock(mutex);
    running.insert(name);
    return name;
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

ImImportGroups::ImImportGroups() : import(newImport()) {}
ImImportGroups::~ImImportGroups() { stopsRunning(import); }

// ---- What belongs together -----------------------------------------------------------------------------------------

// Several imports can bring the same group, and each notes its leader. The last one that ends without the rest of it
// deletes it, and whoever completes it ends that for all.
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
    if (!group.isNoted) return imOk;
    const int rc = unresolvedLeaders.insert(txn, {import, group.leader, source.type, source.leader});
    return rc == tbExists ? imOk : imTableRc(HERE, rc, DIAG_TB_INSERT, unresolvedLeaders);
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
        }
        const ImImportedGroup one{source.type, group.leader, source.leader, leads && group.hasWaiting};
        if (!group.leader) group.hasWaiting = true;
        if (const ImRc rc = noteLeader(txn, source, group)) return rc;
        if (isNew)
            resolved.push_back(one);
        else if (!leads && source.type == ImGroup::peer) {
            group.known.push_back(id);
            BackupObject member;
            if (group.leader || ImGetBackupRow(txn, id, member)) continue;
            Group old{.leader = member.groupId.value_or(0)}; // which another import can delete with all members
            if (const ImRc rc = joinNotes(txn, source, old)) return rc;
        } else if (one.hasWaitingMembers)
            if (const ImRc rc = imJoinWaiting(txn, import, one)) return rc;
    }
    return imOk;
}

void ImImportGroups::endTxn(bool hasLasted)
{
    for (auto& [key, group] : before)
        if (!hasLasted) groups[key] = std::move(group);
    before.clear();
}

// ---- What is left in the end ---------------------------------------------------------------------------------------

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

// A file whose leader was not exported can do without it; a difference cannot do without its base.
static ImRc release(std::uint64_t id)
{
    tmTxn txn(HERE);
    BackupObject row;
    if (!txn) return imNoMemory;
    if (const ImRc rc = ImGetBackupRow(txn, id, row)) return rc == imNotFound ? imOk : rc;
    if (imGetGroupMap(row) != imWasGrouped) return imOk;
    const ImRc rc = imSetGroupMap(txn, row, 0);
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
        for (const Row& row : table.scan(txn, rc))
            if (import.empty() ? !isRunning(row.import) : row.import == import) rows.push_back(row);
    if (rc) outMsgf(DIAG_TB_FETCH, HERE, rc, table.name);
    return rows;
}

// Whether somebody else has completed its group meanwhile, or still brings it.
static bool isOthers(const UnresolvedLeader& leader)
{
    std::vector<UnresolvedLeader> notes;
    const tmTxn txn(HERE);
    if (!txn || notesOf(txn, leader.leader, notes)) return true;
    return notes.empty() ||
           std::any_of(notes.begin(), notes.end(), [](const UnresolvedLeader& row) { return isRunning(row.import); });
}

// `canStay`: whether what waits for this leader can do without it.
static void cleanUp(const std::string& import, const std::function<bool(std::uint64_t sourceLeader)>& canStay)
{
    std::uint32_t deleted = 0;
    ImRc rc = imOk;
    for (const UnresolvedLeader& row : leftOf(unresolvedLeaders, {})) {
        if (rc || isOthers(row)) continue;
        rc = remove(row.leader, deleted);
        if (!rc) rc = forget(unresolvedLeaders, row);
    }
    for (const UnresolvedObject& row : leftOf(unresolvedObjects, import)) {
        if (!rc) rc = canStay(row.sourceLeader) ? release(row.id) : remove(row.id, deleted);
        if (!rc) rc = forget(unresolvedObjects, row);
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

void ImImportGroups::end()
{
    if (groups.empty()) return;
    stopsRunning(import);
    cleanUp(import, [this](std::uint64_t leader) { return !groups[{leader, ImGroup::delta}].arrived; });
    for (const auto& [source, group] : groups)
        if (const ImRc rc = group.leader && !group.known.empty() ? joinKnown(group.leader, group.known) : imOk)
            outDiagf(HERE, "Group %s lacks members that were here before: %d.", imFormatId(group.leader).c_str(), rc);
    groups.clear();
}

// Clients wait for nobody: what is left is hidden, or can be restored as far as it has come.
void imCleanUpImports()
{
    if (leftOf(unresolvedLeaders, {}).empty() && leftOf(unresolvedObjects, {}).empty()) return;
    const auto work = [](procStatus&) {
        cleanUp({}, [](std::uint64_t) { return false; });
        return true;
    };
    (void)procBeginProcess("DELETE UNRESOLVED", std::make_shared<procStatus>(), work); // the next start tries again
}

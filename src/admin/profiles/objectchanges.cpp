// Recognises commands that change objects in configuration profiles. Managed servers refuse most changes of managed
// objects.
#include <algorithm>
#include <cstring>

#include "command/change.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/schedule.h"
#include "profiles/cc.h"

namespace
{
// One object that a command touches. A command with several objects has several rows: RENAME ADMIN
// A B is read as the deletion of A and the definition of B, and MOVE GRPMEMBER updates the groups
// at operands 1 and 2.
struct ChangeRow {
    std::string_view command;
    CcType type;
    CcChange change;
    std::size_t operand = 0; // the index of the operand with the object's name
};
using enum CcType;
constexpr CcChange defined = CcChange::defined, updated = CcChange::updated, deleted = CcChange::deleted;

// Commands on policy sets, classes and copy groups count as updates of the domain, which is their
// first operand. The schedule rows assume an administrative schedule; read turns them into a
// change of a domain when the operands show a client schedule.
constexpr ChangeRow changes[] = {
    {"REGISTER ADMIN", administrator, defined},
    {"UPDATE ADMIN", administrator, updated},
    {"LOCK ADMIN", administrator, updated},
    {"UNLOCK ADMIN", administrator, updated},
    {"GRANT AUTHORITY", administrator, updated},
    {"REVOKE AUTHORITY", administrator, updated},
    {"REMOVE ADMIN", administrator, deleted},
    {"RENAME ADMIN", administrator, deleted},
    {"RENAME ADMIN", administrator, defined, 1},
    {"DEFINE DOMAIN", domain, defined},
    {"COPY DOMAIN", domain, defined, 1},
    {"UPDATE DOMAIN", domain, updated},
    {"DELETE DOMAIN", domain, deleted},
    {"DEFINE POLICYSET", domain, updated},
    {"COPY POLICYSET", domain, updated},
    {"UPDATE POLICYSET", domain, updated},
    {"DELETE POLICYSET", domain, updated},
    {"DEFINE MGMTCLASS", domain, updated},
    {"COPY MGMTCLASS", domain, updated},
    {"UPDATE MGMTCLASS", domain, updated},
    {"DELETE MGMTCLASS", domain, updated},
    {"ASSIGN DEFMGMTCLASS", domain, updated},
    {"DEFINE COPYGROUP", domain, updated},
    {"UPDATE COPYGROUP", domain, updated},
    {"DELETE COPYGROUP", domain, updated},
    {"DEFINE SCHEDULE", adminSchedule, defined},
    {"COPY SCHEDULE", adminSchedule, defined, 1},
    {"UPDATE SCHEDULE", adminSchedule, updated},
    {"DELETE SCHEDULE", adminSchedule, deleted},
    {"DEFINE SCRIPT", script, defined},
    {"COPY SCRIPT", script, defined, 1},
    {"UPDATE SCRIPT", script, updated},
    {"DELETE SCRIPT", script, deleted},
    {"RENAME SCRIPT", script, deleted},
    {"RENAME SCRIPT", script, defined, 1},
    {"DEFINE CLOPTSET", optionSet, defined},
    {"COPY CLOPTSET", optionSet, defined, 1},
    {"UPDATE CLOPTSET", optionSet, updated},
    {"DELETE CLOPTSET", optionSet, deleted},
    {"DEFINE CLIENTOPT", optionSet, updated},
    {"UPDATE CLIENTOPT", optionSet, updated},
    {"DELETE CLIENTOPT", optionSet, updated},
    {"DEFINE SERVER", server, defined},
    {"UPDATE SERVER", server, updated},
    {"DELETE SERVER", server, deleted},
    {"DEFINE SERVERGROUP", serverGroup, defined},
    {"COPY SERVERGROUP", serverGroup, defined, 1},
    {"UPDATE SERVERGROUP", serverGroup, updated},
    {"DELETE SERVERGROUP", serverGroup, deleted},
    {"RENAME SERVERGROUP", serverGroup, deleted},
    {"RENAME SERVERGROUP", serverGroup, defined, 1},
    {"DEFINE GRPMEMBER", serverGroup, updated},
    {"DELETE GRPMEMBER", serverGroup, updated},
    {"MOVE GRPMEMBER", serverGroup, updated, 1},
    {"MOVE GRPMEMBER", serverGroup, updated, 2},
};

// The messages for one type of object. Where no message for renaming is given, the one for
// deletion serves, as it does for RENAME ADMIN.
struct Refusal {
    CcType type;
    Message<Text, Text> ofUpdate, ofDeletion, ofRename = ofDeletion;
};
// Each type used in `changes` needs a row here, because refuse uses the row it finds without
// testing for the end of the table.
constexpr Refusal refusals[] = {
    {domain, CC_UPD_MANAGED_DOMAIN, CC_DEL_MANAGED_DOMAIN},
    {adminSchedule, CC_UPD_MANAGED_ADMIN_SCHED, CC_DEL_MANAGED_ADMIN_SCHED},
    {script, CC_UPD_MANAGED_SCRIPT, CC_DEL_MANAGED_SCRIPT, CC_RENAME_MANAGED_SCRIPT},
    {server, CC_UPD_SERVER_MANAGED, CC_DEL_SERVER_MANAGED},
    {serverGroup, CC_UPD_MANAGED_SRVGROUP, CC_DEL_MANAGED_SRVGROUP, CC_RENAME_MANAGED_SRVGROUP},
    {administrator, CC_UPD_MANAGED_ADMIN, CC_DEL_MANAGED_ADMIN},
    {optionSet, CC_UPD_MANAGED_OPTSET, CC_DEL_MANAGED_OPTSET},
};
// For a client schedule, `change` tells what happens to the domain, which is an update, and
// `ofSchedule` what happens to the schedule itself. An empty `schedule` means that no client
// schedule is concerned.
struct Change {
    CcType type;
    std::string name;
    CcChange change;
    std::string schedule{}; // the changed client schedule of the domain `name`
    CcChange ofSchedule = updated;
};
} // namespace

// The change of a client schedule counts as a change of its domain.
static Change ofDomain(const std::vector<std::string>& operands, const ChangeRow& row)
{
    // DELETE SCHEDULE D S has operand 0, so domain and schedule are at 0 and 1. COPY SCHEDULE D1
    // S1 D2 S2 has operand 1, so they are at 2 and 3. If S2 is left out, the schedule stays empty
    // and a refusal names the domain alone.
    const std::size_t place = row.operand ? 2 : 0; // COPY SCHEDULE: the new schedule's domain
    return {domain, operands[place], updated, place + 1 < operands.size() ? operands[place + 1] : "", row.change};
}

// Both admMayChange and admNoteChange start from this list, so they agree on what a command
// touches. A command that is not in the table gives an empty list.
static std::vector<Change> read(const AdmCmdDesc& cmd)
{
    static constexpr std::size_t words = 2; // each of the commands has a name of two words
    std::vector<std::string> operands;
    std::vector<Change> found;
    bool isPart = false; // DELETE SCRIPT with LINE deletes only that line
    for (std::size_t i = words; i < cmd.tokens.size(); i++) {
        const AdmToken& token = cmd.tokens[i];
        if (!token.isKeyword) operands.push_back(strUpper(token.text));
        // The first letter is enough, so that shortened forms of LINE count too. The result
        // matters just for the deletion of a script.
        isPart = isPart || (token.isKeyword && strUpper(token.text).starts_with("L"));
    }
    std::string name = cmd.name;
    // Other words for an administrator are brought to ADMIN, so that LOCK USERID finds the row of
    // LOCK ADMIN.
    for (const char* const other : {"USERID", "ADMINX"})
        if (name.ends_with(other)) name.replace(name.size() - std::strlen(other), std::string::npos, "ADMIN");
    for (const ChangeRow& row : changes) {
        // A row whose operand was not given is passed over, which also keeps the index below
        // within the list.
        if (row.command != name || row.operand >= operands.size()) continue;
        Change change{row.type, operands[row.operand], row.change};
        // One operand more than an administrative schedule needs shows a client schedule. COPY
        // SCHEDULE S1 S2 has two operands and stays administrative; with three or more, the third
        // is the target domain.
        if (row.type == adminSchedule && operands.size() > row.operand + 1) change = ofDomain(operands, row);
        if (row.type == script && row.change == deleted && isPart) change.change = updated;
        found.push_back(std::move(change));
    }
    return found;
}

// Lists the changed object. For a pattern, lists the matching objects in profiles of the manager.
static TbRc find(TmTxnDesc* txn, const std::string& manager, const Change& change, std::vector<std::string>& names)
{
    const AdmNames wanted = admNames(change.name);
    // A plain name is taken as it is, without a look at the profiles, so callers still have to
    // test whether it is listed there.
    if (wanted.patterns.empty()) {
        names.push_back(change.name);
        return tbOk;
    }
    TbRc rc;
    // An object in several profiles has several rows. Only the last name taken is compared, so
    // repeats are dropped when they follow one another in the scan. The ccAllObjects entry is left
    // out because it names no single object.
    for (const ObjectProfile& row : objectProfiles.scan(txn, rc, manager))
        if (row.type == change.type && row.name != ccAllObjects && wanted.fits(row.name) &&
            (names.empty() || names.back() != row.name))
            names.push_back(row.name);
    return rc;
}

// Whether the command only changes what each managed server decides for itself.
static bool isOwn(const AdmCmdDesc& cmd, const Change& change)
{
    // True as well when the command has no keywords at all, since there is then nothing outside
    // the list.
    const auto givesOnly = [&cmd](std::initializer_list<const char*> keywords) {
        return std::all_of(cmd.tokens.begin(), cmd.tokens.end(), [&](const AdmToken& one) {
            return !one.isKeyword || std::any_of(keywords.begin(), keywords.end(),
                                                 [&](const char* own) { return admIsKeyword(cmd, one, own); });
        });
    };
    if (cmd.name == "UPDATE SERVER")
        return givesOnly({"PASSWORD", "NODENAME", "DELGRACEPERIOD", "FORCESYNC", "VALIDATEPROTOCOL"});
    // A client schedule whose name begins with '@' counts as the server's own whatever the command
    // does to it. For administrative schedules, TYPE and ACTIVE alone may be changed here;
    // takeServerSchedule in turn leaves the local ACTIVE state alone until the manager sends a
    // different one.
    return change.schedule.starts_with('@') ||
           (cmd.name == "UPDATE SCHEDULE" && change.type == adminSchedule && givesOnly({"TYPE", "ACTIVE"}));
}

static bool isRename(const AdmCmdDesc& cmd) { return cmd.name.starts_with("RENAME "); }

static AdmRc refuse(const AdmCmdDesc& cmd, const Change& change, const std::string& name)
{
    // Client schedules are handled before the table, because their type is `domain` and they would
    // otherwise get the domain's message. A new schedule is refused in the name of its domain
    // alone.
    if (!change.schedule.empty() && change.ofSchedule == defined)
        return admRefuse(cmd, RC_INUSE, CC_FAILED_MANAGED_DOMAIN, name);
    if (!change.schedule.empty())
        return admRefuse(cmd, RC_INUSE, change.ofSchedule == deleted ? CC_DEL_MANAGED_SCHED : CC_UPD_MANAGED_SCHED,
                         change.schedule, name);
    const auto* const refusal = std::find_if(std::begin(refusals), std::end(refusals),
                                             [&](const Refusal& one) { return one.type == change.type; });
    // Renaming is tested first, since a rename is recorded as a deletion and a definition and
    // would otherwise be reported as one of these.
    const auto message = isRename(cmd)              ? refusal->ofRename
                         : change.change == deleted ? refusal->ofDeletion
                                                    : refusal->ofUpdate;
    return admRefuse(cmd, RC_INUSE, message, name);
}

// An object that is listed in a profile cannot be renamed.
static AdmRc mayRename(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::vector<Change>& all)
{
    std::vector<std::string> naming;
    // Looks up the old name and the new one, as both stand in the list.
    for (const Change& change : all)
        if (const TbRc rc = ccNamingProfiles(txn, change.type, change.name, naming))
            return admReply(cmd, admAnswerOfTable(rc));
    return naming.empty() ? RC_OK : admRefuse(cmd, RC_INUSE, CC_RENAME_ASSOC_OBJECT);
}

// Asks before an object in a profile is deleted.
static AdmRc confirmDeletion(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Change& change)
{
    std::vector<std::string> names;
    // Changes other than deletions leave the list empty, so nothing is asked and the answer is
    // RC_OK.
    TbRc rc = change.change == deleted ? find(txn, ccLocalServer, change, names) : tbOk;
    for (const std::string& name : names) {
        ObjectProfile any;
        if (!rc) rc = objectProfiles.first(txn, any, ccLocalServer, name, change.type);
        // The first name found in a profile leads to the question and ends the loop, so a pattern
        // that matches many objects asks once.
        if (!rc) return admConfirm(cmd, CC_ASSOC_OBJECT_DEL_CONF);
        if (rc == tbNotFound) rc = tbOk;
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

// Decides whether a command may go ahead. On a configuration manager, it refuses to rename listed
// objects and asks before deleting them. On a managed server, it refuses changes of objects that
// the manager controls, except those that isOwn allows.
AdmRc admMayChange(const AdmCmdDesc& cmd, TmTxnDesc* txn)
{
    const std::vector<Change> all = read(cmd);
    CcRole role;
    if (all.empty()) return RC_OK;
    if (const TbRc rc = ccReadRole(txn, role)) return admReply(cmd, admAnswerOfTable(rc));
    if (role.isManager && isRename(cmd)) return mayRename(cmd, txn, all);
    // The first entry is enough: renames have returned above, and the deleting commands have one
    // row each.
    if (role.isManager && cmd.confirms)
        if (const AdmRc rc = confirmDeletion(cmd, txn, all.front())) return rc;
    if (role.manager.empty()) return RC_OK;
    for (const Change& change : all) {
        std::vector<std::string> names;
        if (isOwn(cmd, change)) continue;
        TbRc rc = find(txn, role.manager, change, names);
        for (const std::string& name : names) {
            std::vector<std::string> managing;
            if (!rc) rc = ccManagingProfiles(txn, change.type, name, managing);
            if (rc) return admReply(cmd, admAnswerOfTable(rc));
            // One managed object is enough to refuse the whole command. If DELETE SCRIPT A* meets
            // a managed A2, the other scripts that match stay too.
            if (!managing.empty()) return refuse(cmd, change, name);
        }
    }
    return RC_OK;
}

// Records a command's changes in the profiles of a configuration manager. It has to run after the
// command has done its work in the same transaction, because it looks at what is left of a script.
AdmRc admNoteChange(const AdmCmdDesc& cmd, TmTxnDesc* txn)
{
    std::vector<Change> all = read(cmd);
    CcRole role;
    if (all.empty()) return RC_OK;
    TbRc rc = ccReadRole(txn, role);
    // A failed read of the role does not return here. It passes the steps below, which test rc,
    // and is reported at the end.
    if (!rc && !role.isManager) return RC_OK;
    if (!rc && ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return admReply(cmd, admLockConflict);
    for (Change& change : all) {
        std::vector<std::string> names;
        StoredCommand any; // a script ends with its last line
        // Deleting one line is read as an update. If that was the only line, no row is left, and
        // the profiles must learn of a deletion instead.
        if (change.type == script && storedCommands.first(txn, any, change.name) == tbNotFound) change.change = deleted;
        if (!rc) rc = find(txn, ccLocalServer, change, names);
        for (const std::string& name : names)
            if (!rc) rc = ccChangeObject(txn, change.type, name, change.change);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

// Does the work of admNoteChange for one administrator whose name the caller already has, with no
// command to read.
AdmAnswer admNoteAdmin(TmTxnDesc* txn, const std::string& admin, bool isNew)
{
    CcRole role;
    if (const TbRc rc = ccReadRole(txn, role); rc || !role.isManager) return admAnswerOfTable(rc);
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return admLockConflict;
    return admAnswerOfTable(ccChangeObject(txn, administrator, admin, isNew ? defined : updated));
}

// Gives an empty string for an administrator who is not managed, and also when a read fails; the
// caller cannot tell these apart. It opens a transaction of its own.
std::string admManagerOf(const std::string& admin)
{
    TmTxn txn(HERE);
    CcRole role;
    std::vector<std::string> managing;
    if (ccReadRole(txn, role) != tbOk || ccManagingProfiles(txn, administrator, admin, managing) != tbOk) return {};
    return managing.empty() ? "" : role.manager;
}

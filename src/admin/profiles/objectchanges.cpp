// Which commands change objects that can be in profiles. On a configuration manager the profiles get new versions, so
// that managed servers learn of the change; what has come from one can only be changed there.
#include <algorithm>

#include "admin/admchange.h"
#include "admin/admnames.h"
#include "admin/admwatch.h"
#include "config/cc.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/schedule.h"

namespace
{
struct ChangeRow {
    std::string_view command;
    CcType type;
    CcChange change;
    std::size_t operand = 0; // that names the object
};
using enum CcType;
constexpr CcChange defined = CcChange::defined, updated = CcChange::updated, deleted = CcChange::deleted;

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

struct Refusal {
    CcType type;
    Message<Text, Text> ofUpdate, ofDeletion;
};
constexpr Refusal refusals[] = {
    {domain, CC_UPD_MANAGED_DOMAIN, CC_DEL_MANAGED_DOMAIN},
    {adminSchedule, CC_UPD_MANAGED_ADMIN_SCHED, CC_DEL_MANAGED_ADMIN_SCHED},
    {script, CC_UPD_MANAGED_SCRIPT, CC_DEL_MANAGED_SCRIPT},
    {server, CC_UPD_SERVER_MANAGED, CC_DEL_SERVER_MANAGED},
    {serverGroup, CC_UPD_MANAGED_SRVGROUP, CC_DEL_MANAGED_SRVGROUP},
    {administrator, CC_UPD_MANAGED_ADMIN, CC_DEL_MANAGED_ADMIN},
    {optionSet, CC_UPD_MANAGED_OPTSET, CC_DEL_MANAGED_OPTSET},
};
struct Change {
    CcType type;
    std::string name;
    CcChange change;
};
} // namespace

// A schedule of clients belongs to its domain, which is named before it.
static Change ofDomain(const std::vector<std::string>& operands, std::size_t place)
{
    const bool isCopy = place == 1;
    return {domain, operands[isCopy ? 2 : 0], updated};
}

static std::vector<Change> read(const admCmdDesc& cmd)
{
    static constexpr std::size_t words = 2; // of each of these commands
    std::vector<std::string> operands;
    std::vector<Change> found;
    bool isPart = false; // of a script
    for (std::size_t i = words; i < cmd.tokens.size(); i++) {
        const admToken& token = cmd.tokens[i];
        if (!token.isKeyword) operands.push_back(strUpper(token.text));
        isPart = isPart || (token.isKeyword && strUpper(token.text).starts_with("L")); // LINE
    }
    for (const ChangeRow& row : changes) {
        if (row.command != cmd.name || row.operand >= operands.size()) continue;
        Change change{row.type, operands[row.operand], row.change};
        if (row.type == adminSchedule && operands.size() > row.operand + 1) change = ofDomain(operands, row.operand);
        if (row.type == script && row.change == deleted && isPart) change.change = updated;
        found.push_back(std::move(change));
    }
    return found;
}

// The objects in profiles that a name or a pattern means.
static int find(tmTxnDesc* txn, const std::string& manager, const Change& change, std::vector<std::string>& names)
{
    const AdmNames wanted = admNames(change.name);
    if (wanted.patterns.empty()) {
        names.push_back(change.name);
        return tbOk;
    }
    int rc;
    for (const ObjectProfile& row : objectProfiles.scan(txn, rc, manager))
        if (row.type == change.type && row.name != ccAllObjects && wanted.fits(row.name) &&
            (names.empty() || names.back() != row.name))
            names.push_back(row.name);
    return rc;
}

static AdmRc mayChange(const admCmdDesc& cmd, tmTxnDesc* txn)
{
    const std::vector<Change> all = read(cmd);
    CcRole role;
    if (all.empty()) return RC_OK;
    if (const int rc = ccReadRole(txn, role)) return admReply(cmd, admAnswerOfTable(rc));
    if (role.manager.empty()) return RC_OK;
    for (const Change& change : all) {
        std::vector<std::string> names;
        int rc = find(txn, role.manager, change, names);
        for (const std::string& name : names) {
            std::vector<std::string> managing;
            if (!rc) rc = ccManagingProfiles(txn, change.type, name, managing);
            if (rc) return admReply(cmd, admAnswerOfTable(rc));
            if (managing.empty()) continue;
            const auto* const refusal = std::find_if(std::begin(refusals), std::end(refusals),
                                                     [&](const Refusal& one) { return one.type == change.type; });
            return admRefuse(cmd, RC_INUSE, change.change == deleted ? refusal->ofDeletion : refusal->ofUpdate, name);
        }
    }
    return RC_OK;
}

static AdmRc note(const admCmdDesc& cmd, tmTxnDesc* txn)
{
    const std::vector<Change> all = read(cmd);
    CcRole role;
    if (all.empty()) return RC_OK;
    int rc = ccReadRole(txn, role);
    if (!rc && !role.isManager) return RC_OK;
    if (!rc && ccLockUniverse(txn, LockMode::exclusive)) return admReply(cmd, admLockConflict);
    for (const Change& change : all) {
        std::vector<std::string> names;
        if (!rc) rc = find(txn, ccLocalServer, change, names);
        for (const std::string& name : names)
            if (!rc) rc = ccChangeObject(txn, change.type, name, change.change);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

static const bool watches = (admWatchChanges({mayChange, note}), true);

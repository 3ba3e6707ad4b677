// REGISTER, UPDATE, RENAME, REMOVE, LOCK and UNLOCK ADMIN.
#include "accounts/aes.h"
#include "accounts/email.h"
#include "accounts/lock.h"
#include "accounts/server.h"
#include "admin/admoperand.h"
#include "admin/nodes/admadmindelete.h"
#include "admin/nodes/emailoperand.h"
#include "command/change.h"
#include "command/names.h"
#include "command/scripts.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "schedule/csplan.h"

static bool isBuiltIn(std::string_view name)
{
    return name == serverConsole || name == "OPEN_REGISTRATION" || name == admConfigManager;
}

static AdmRc refuseBuiltIn(const AdmCmdDesc& cmd, const std::string& name)
{
    return isBuiltIn(name) ? admRefuse(cmd, RC_SYNTAX, ADM_ADMIN_BUILT_IN, name) : RC_OK;
}

static AdmRc explain(const AdmCmdDesc& cmd, AdmAnswer answer, const std::string& name)
{
    return admReply(cmd, answer,
                    {{admBadName, ADM_INV_ADMIN_NAME, RC_SYNTAX},
                     {admAdminExists, ADM_ADMIN_EXISTS, RC_EXISTS},
                     {admNoAdmin, ADM_ADMIN_NOT_DEFINED, RC_NOTFOUND}},
                    name);
}

// ---- Operands of REGISTER and UPDATE -------------------------------------------------------------------------------

namespace
{
struct AdminOperands {
    std::string name{};
    AdmSecret password{};
    std::string contact{};
    bool hasContact = false;
    std::optional<std::string> emailText{};
    std::optional<std::uint32_t> passwordDays{};
    std::vector<std::string> emails{};
};
} // namespace

static AdmRc readOperands(AdmCmdDesc& cmd, AdminOperands& given)
{
    if (const AdmRc rc = admOneWordAtMost(cmd)) return rc;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(given.name, SIZE_MAX), aText(given.password.text, SIZE_MAX)},
                                     {{"CONTACT", noting(given.hasContact, aClearable(given.contact, 255))},
                                      {"PASSEXP", aNumber(given.passwordDays, 0, 9999)},
                                      {"EMAILADDRESS", aText(given.emailText, SIZE_MAX)}}))
        return rc;
    given.name = strUpper(given.name);
    if (cmd.name.ends_with("ADMINX")) // takes an encrypted password
        if (const AdmAnswer answer = admReadFilePassword(given.password.text, admGetServerName(), given.password.text))
            return admReply(cmd, answer);
    if (const AdmRc rc = admCheckNewPassword(cmd, given.password.text)) return rc;
    return admParseEmails(cmd, given.emailText.value_or(""), given.emails);
}

static AdmRc setRest(const AdmCmdDesc& cmd, AdmChange& change, const Administrator& admin, const AdminOperands& given)
{
    if (given.emailText)
        if (const AdmAnswer answer = admSetEmailAddrs(change, adminEmails, admin.id, given.emails))
            return admReply(cmd, answer);
    return given.passwordDays ? admReply(cmd, admSetAdminDays(change, admin.name, given.passwordDays)) : RC_OK;
}

// ---- REGISTER ADMIN, UPDATE ADMIN ----------------------------------------------------------------------------------

static AdmRc registerAdmin(AdmCmdDesc& cmd)
{
    Administrator admin;
    AdminOperands given;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = refuseBuiltIn(cmd, given.name)) return rc;
    admin.name = given.name;
    admin.contact = given.contact;
    admin.registeredBy = cmd.administrator;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = explain(cmd, admAddAdmin(change, admin, given.password.text), admin.name)) return rc;
        change.tell(ADM_ADMIN_REGISTERED, admin.name);
        if (given.password.text.empty()) change.tell(ADM_NO_PASSWORD, admin.name);
        return setRest(cmd, change, admin, given);
    });
}

// Administrators may change their own password and contact data.
static AdmRc demandUpdate(const AdmCmdDesc& cmd, const AdminOperands& given)
{
    const bool isOwn = given.name == cmd.administrator && !given.passwordDays;
    return isOwn ? RC_OK : admDemand(cmd, admAuthSystem);
}

static AdmRc updateAdmin(AdmCmdDesc& cmd)
{
    AdminOperands given;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (cmd.tokens.size() < 4) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    if (const AdmRc rc = demandUpdate(cmd, given)) return rc;
    if (!given.password.text.empty() || given.passwordDays)
        if (const AdmRc rc = refuseBuiltIn(cmd, given.name)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Administrator admin;
        if (const AdmRc rc = explain(cmd, admLockAdmin(change, given.name, admin), given.name)) return rc;
        if (given.hasContact) admin.contact = given.contact;
        if (!given.password.text.empty())
            if (const AdmAnswer answer = admPutPassword(admin, given.password.text)) return admReply(cmd, answer);
        if (const AdmRc rc = setRest(cmd, change, admin, given)) return rc;
        change.tell(ADM_ADMIN_UPDATED, admin.name);
        return admReply(cmd, admReplaceAdmin(change, admin));
    });
}

// ---- LOCK ADMIN, UNLOCK ADMIN --------------------------------------------------------------------------------------

static AdmRc readNames(AdmCmdDesc& cmd, std::vector<std::string>& names)
{
    std::string pattern;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pattern)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = refuseBuiltIn(cmd, pattern)) return rc;
    if (const AdmRc rc = admFind(cmd, adminDirectory, admNames(pattern), ADM_ADMIN_NOT_DEFINED, names)) return rc;
    std::erase_if(names, isBuiltIn);
    return names.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc keepOneSystemAdmin(const AdmCmdDesc& cmd, AdmChange& change, const std::vector<std::string>& names)
{
    bool areLast = false;
    const AdmAnswer answer = admAreLastSystemAdmins(change, {names.begin(), names.end()}, areLast);
    if (answer) return admReply(cmd, answer);
    if (!areLast) return RC_OK;
    const auto last = std::find_if(names.begin(), names.end(), [](const std::string& name) {
        const auto admin = adminDirectory.find(name);
        return admin && admin->isSystem;
    });
    return admRefuse(cmd, RC_INUSE, ADM_ADMIN_LAST_SYSTEM, *last);
}

static AdmRc setLocks(AdmCmdDesc& cmd, bool locks)
{
    std::vector<std::string> names;
    if (const AdmRc rc = readNames(cmd, names)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        for (const std::string& name : names) {
            Administrator admin;
            if (const AdmRc rc = explain(cmd, admLockAdmin(change, name, admin), name)) return rc;
            admin.isLocked = locks;
            if (!locks) admin.badPasswords = 0;
            admin.lockedUntil.reset();
            if (const AdmAnswer answer = admUpdateAdmin(change, admin, &Administrator::isLocked,
                                                        &Administrator::badPasswords, &Administrator::lockedUntil))
                return admReply(cmd, answer);
            change.tell(locks ? ADM_ADMIN_LOCKED : ADM_ADMIN_UNLOCKED, name);
        }
        return locks ? keepOneSystemAdmin(cmd, change, names) : RC_OK;
    });
}

static AdmRc lockAdmin(AdmCmdDesc& cmd) { return setLocks(cmd, true); }
static AdmRc unlockAdmin(AdmCmdDesc& cmd) { return setLocks(cmd, false); }

// ---- RENAME ADMIN, REMOVE ADMIN ------------------------------------------------------------------------------------

static AdmRc takeAdmin(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, Administrator& admin)
{
    bool isFree = false;
    if (const AdmRc rc = explain(cmd, admLockAdmin(change, name, admin), name)) return rc;
    if (const AdmRc rc = admReply(cmd, admReserveAdmin(change, name, isFree))) return rc;
    return isFree ? RC_OK : admRefuse(cmd, RC_INUSE, ADM_ADMIN_IN_USE, name);
}

static AdmRc renameAdmin(AdmCmdDesc& cmd)
{
    std::string name, newName;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(name), aPattern(newName)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    for (const std::string& each : {name, newName})
        if (const AdmRc rc = refuseBuiltIn(cmd, each)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Administrator admin;
        AdminPasswordDays days;
        days.admin = name;
        for (const std::string& each : std::set<std::string>{name, newName}) // locked in a fixed order
            if (const AdmAnswer answer = admLock(change, LockType::admin, each)) return admReply(cmd, answer);
        if (const AdmRc rc = takeAdmin(cmd, change, name, admin)) return rc;
        if (const AdmRc rc = explain(cmd, admMoveAdmin(change, admin, newName), newName)) return rc;
        if (const AdmAnswer answer = csRenameOwner(change, name, newName)) return admReply(cmd, answer);
        if (const AdmAnswer answer = admRenameAuthor(change, name, newName)) return admReply(cmd, answer);
        if (const AdmAnswer answer = admFollowSignOns(change, AdmParty::admin, name, newName))
            return admReply(cmd, answer);
        change.tell(ADM_ADMIN_RENAMED, name, newName);
        const TbRc rc = adminPasswordDays.fetch(change, days);
        if (rc) return rc == tbNotFound ? RC_OK : admReply(cmd, admAnswerOfTable(rc));
        if (const AdmAnswer answer = admSetAdminDays(change, name, std::nullopt)) return admReply(cmd, answer);
        return admReply(cmd, admSetAdminDays(change, newName, days.days));
    });
}

static AdmAnswer removeTraces(TmTxnDesc* txn, const Administrator& admin)
{
    TbRc rc = tbOk;
    for (const auto* const table : {&systemAdmins, &analystAdmins, &operatorAdmins})
        if (!rc) rc = table->removeAll(txn, admin.id);
    for (const auto* const table : {&policyAdmins, &storageAdmins})
        if (!rc) rc = table->removeAll(txn, admin.id);
    if (!rc) rc = clientAdmins.removeAll(txn, admin.id);
    if (!rc) rc = adminEmails.removeAll(txn, admin.id);
    if (rc) return admAnswerOfTable(rc);
    if (const AdmAnswer answer = admFollowSignOns(txn, AdmParty::admin, admin.name)) return answer;
    return admSetAdminDays(txn, admin.name, std::nullopt);
}

AdmAnswer admDeleteAdminObj(TmTxnDesc* txn, const std::string& name, CcFate& fate)
{
    Administrator admin;
    bool isLast = false, isFree = false;
    std::string schedules;
    const AdmAnswer missing = admLockAdmin(txn, name, admin);
    fate = missing == admNoAdmin ? ccAbsent : ccGone;
    if (missing) return missing == admNoAdmin ? admOk : missing;
    if (const AdmAnswer answer = admReserveAdmin(txn, name, isFree)) return answer;
    if (const AdmAnswer answer = admAreLastSystemAdmins(txn, {name}, isLast)) return answer;
    if (const TbRc rc = csFindOwned(txn, name, schedules)) return admAnswerOfTable(rc);
    if (!schedules.empty()) fate = ccLeavesSchedules;
    if (isLast) fate = ccLastSystemAdmin;
    if (!isFree) fate = ccInUse;
    if (admStays(fate)) return admOk;
    if (const AdmAnswer answer = removeTraces(txn, admin)) return answer;
    return admAnswerOfTable(administrators.remove(txn, admin));
}

static AdmRc refuseOwner(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name)
{
    std::string schedules;
    if (const TbRc rc = csFindOwned(txn, name, schedules)) return admReply(cmd, admAnswerOfTable(rc));
    return schedules.empty() ? RC_OK : admRefuse(cmd, RC_INUSE, ADM_ADMIN_OWNS_SCHEDULES, name, schedules);
}

static AdmRc removeAdmin(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = refuseBuiltIn(cmd, name)) return rc;
    if (!adminDirectory.find(name)) return explain(cmd, admNoAdmin, name);
    return admChange(cmd, [&](AdmChange& change) {
        CcFate fate = ccGone;
        if (const AdmRc rc = refuseOwner(cmd, change, name)) return rc;
        if (const AdmRc rc = admConfirm(cmd, ADM_ADMIN_REMOVE_CONF, name)) return rc;
        if (const AdmAnswer answer = admDeleteAdminObj(change, name, fate)) return admReply(cmd, answer);
        change.tell(ADM_ADMIN_REMOVED, name);
        return admReply(cmd, fate,
                        {{ccAbsent, ADM_ADMIN_NOT_DEFINED, RC_NOTFOUND},
                         {ccInUse, ADM_ADMIN_IN_USE, RC_INUSE},
                         {ccLastSystemAdmin, ADM_ADMIN_LAST_SYSTEM, RC_INUSE}},
                        name);
    });
}

static const AdmCommands commands{
    {"REGISTER ADMIN", registerAdmin},  {"UPDATE ADMIN", updateAdmin},  {"RENAME ADMIN", renameAdmin},
    {"REMOVE ADMIN", removeAdmin},      {"LOCK ADMIN", lockAdmin},      {"UNLOCK ADMIN", unlockAdmin},
    {"REGISTER ADMINX", registerAdmin}, {"UPDATE ADMINX", updateAdmin}, {"REGISTER USERID", registerAdmin},
    {"UPDATE USERID", updateAdmin},     {"RENAME USERID", renameAdmin}, {"REMOVE USERID", removeAdmin},
    {"LOCK USERID", lockAdmin},         {"UNLOCK USERID", unlockAdmin}};

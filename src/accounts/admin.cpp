// Administrators: sign-on and registration. Wrong passwords never lock the last administrator who could unlock others.
#include "accounts/admin.h"

#include "accounts/accounts.h"
#include "accounts/accounts_private.h"
#include "accounts/agentserver.h"
#include "accounts/lock.h"
#include "accounts/watch.h"
#include "db/db.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/outmsg.h"
#include "platform/point.h"

AdmAnswer admLockAdmin(TmTxnDesc* txn, std::string_view name, Administrator& admin)
{
    if (const AdmAnswer answer = admLock(txn, LockType::admin, name)) return answer;
    admin.name = name;
    const TbRc rc = administrators.fetch(txn, admin);
    return rc == tbNotFound ? admNoAdmin : admAnswerOfTable(rc);
}

// ---- Signing on ----------------------------------------------------------------------------------------------------

static AdmAnswer describe(const AdminEntry& admin, AdminOpen& open)
{
    if (admIsLocked(admin)) return admAdminLocked;
    if (const AdmAnswer answer = admDecryptPassword({admin.password, admin.cipher}, admin.id, open.password))
        return answer;
    open.passwordExpired = admHasExpired(admin.passwordDate, admin.passwordDays);
    if (open.passwordExpired) open.managedBy = admWatch.managerOf(admin.name);
    open.lastAccess = admin.lastAccess.value_or(noDate);
    return admOk;
}

AdmAnswer admOpenAdmin(std::string_view name, AdminOpen& open)
{
    if (AdmRemote* const server = admRemote()) return server->openAdmin(name, open);
    Directory<AdminEntry>::Pointer admin;
    if (const AdmAnswer answer = admUse(adminDirectory, LockType::admin, name, admin)) return answer;
    if (!admin) return admNoAdmin;
    const AdmAnswer answer = describe(*admin, open);
    if (answer) adminDirectory.endUse(name);
    return answer;
}

void admCloseAdmin(std::string_view name)
{
    if (AdmRemote* const server = admRemote())
        server->closeAdmin(name);
    else
        adminDirectory.endUse(name);
}

static bool canSignOnAsSystem(const AdminEntry& admin)
{
    return admin.isSystem && !admIsLocked(admin) && !admin.password.empty();
}

AdmAnswer admAreLastSystemAdmins(TmTxnDesc* txn, const AdminNames& names, bool& areLast)
{
    constexpr std::string_view allOfThem; // a name that no administrator has: its lock makes these checks take turns
    if (const AdmAnswer answer = admLock(txn, LockType::admin, allOfThem)) return answer;
    areLast = false;
    for (const auto& admin : adminDirectory.all()) {
        if (!canSignOnAsSystem(*admin)) continue;
        areLast = names.contains(admin->name);
        if (!areLast) break;
    }
    return admOk;
}

static AdmAnswer noteSignOn(std::string_view name)
{
    if (dbIsHeld()) return admOk; // an administrator must be able to sign on and resume the database
    return admInTxn(HERE, [name](TmTxnDesc* txn) {
        Administrator admin;
        if (const AdmAnswer answer = admLockAdmin(txn, name, admin)) return answer;
        admin.lastAccess = localDate();
        admin.badPasswords = 0;
        return admKeepMistakes(adminDirectory, admin,
                               admUpdateAdmin(txn, admin, &Administrator::lastAccess, &Administrator::badPasswords));
    });
}

namespace
{
struct WrongPassword {
    int count = 0;
    bool locksNow = false, isLast = false;
};
} // namespace

static AdmAnswer countWrongPassword(TmTxnDesc* txn, std::string_view name, WrongPassword& wrong)
{
    Administrator admin;
    if (const AdmAnswer answer = admLockAdmin(txn, name, admin)) return answer;
    admReadMistakes(adminDirectory, admin);
    const bool isCounted = admCountMistake(admin.badPasswords, admin.lockedUntil);
    wrong.count = admin.badPasswords;
    const int limit = admGetSettings().invalidPasswordLimit;
    if (limit && wrong.count >= limit && !admIsLocked(admin) && name != serverConsole) {
        if (const AdmAnswer answer = admAreLastSystemAdmins(txn, {std::string(name)}, wrong.isLast)) return answer;
        wrong.locksNow = !wrong.isLast;
        if (wrong.locksNow) admin.lockedUntil = admLockEnd();
    }
    if (!isCounted && !wrong.locksNow) return admOk;
    return admKeepMistakes(adminDirectory, admin,
                           admUpdateAdmin(txn, admin, &Administrator::badPasswords, &Administrator::lockedUntil));
}

// Slows down guessing at the password of the last administrator.
static void delayWrongPassword()
{
    constexpr std::uint32_t pauseMs = 5000;
    constexpr int mostAtOnce = 50;
    static std::atomic<int> pausing{0};
    if (pausing++ < mostAtOnce && !POINT("adm.lastAdminPauses")) pkWaitForHalt(pauseMs);
    pausing--;
}

static AdmAnswer noteWrongPassword(std::string_view name)
{
    WrongPassword wrong;
    const AdmAnswer answer = admInTxn(HERE, [&](TmTxnDesc* txn) { return countWrongPassword(txn, name, wrong); });
    if (admNoted(answer) != admOk) return answer;
    if (wrong.locksNow) outMsgf(ADM_LOCKED_BAD_PASSWORDS, name, admLockMinutes, wrong.count);
    if (wrong.isLast) delayWrongPassword();
    return admOk;
}

AdmAnswer admUpdateAdminSignOn(std::string_view name, bool success)
{
    if (AdmRemote* const server = admRemote()) return server->noteAdminSignOn(name, success);
    return success ? admNoted(noteSignOn(name)) : noteWrongPassword(name);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

AdmAnswer admSetAdminPassword(TmTxnDesc* txn, std::string_view name, std::string_view password)
{
    if (name == serverConsole || password.empty()) return admBadPassword;
    Administrator admin;
    if (const AdmAnswer answer = admLockAdmin(txn, name, admin)) return answer;
    if (const AdmAnswer answer = admPutPassword(admin, password)) return answer;
    if (const AdmAnswer answer = admUpdateAdmin(txn, admin, &Administrator::password, &Administrator::cipher,
                                                &Administrator::passwordDate, &Administrator::badPasswords))
        return answer;
    return admWatch.noteAdmin(txn, admin.name, false);
}

static AdmAnswer isNameFree(TmTxnDesc* txn, const std::string& name)
{
    if (!admIsName(name) || name == "OPEN_REGISTRATION") return admBadName;
    Administrator taken;
    const AdmAnswer answer = admLockAdmin(txn, name, taken);
    if (answer == admNoAdmin) return admOk;
    return answer ? answer : admAdminExists;
}

AdmAnswer admAddAdmin(TmTxnDesc* txn, Administrator& admin, std::string_view password)
{
    if (!password.empty() && !admCheckPassword(password).empty()) return admBadPassword;
    if (const AdmAnswer answer = isNameFree(txn, admin.name)) return answer;
    if (const AdmAnswer answer = admGetNextAdminId(admin.id)) return answer;
    if (const AdmAnswer answer = admPutPassword(admin, password)) return answer;
    admin.registered = localDate();
    return admAnswerOfTable(administrators.insert(txn, admin));
}

AdmAnswer admMoveAdmin(TmTxnDesc* txn, Administrator& admin, const std::string& newName)
{
    if (const AdmAnswer answer = isNameFree(txn, newName)) return answer;
    TbRc rc = administrators.remove(txn, admin);
    admin.name = newName;
    if (!rc) rc = administrators.insert(txn, admin);
    return admAnswerOfTable(rc);
}

AdmAnswer admSetAdminDays(TmTxnDesc* txn, const std::string& name, std::optional<std::uint32_t> days)
{
    AdminPasswordDays row;
    row.admin = name;
    TbRc rc = adminPasswordDays.remove(txn, row);
    if (rc == tbNotFound) rc = tbOk;
    row.days = days.value_or(0);
    if (!rc && days) rc = adminPasswordDays.insert(txn, row);
    return admAnswerOfTable(rc);
}

// Makes the administrator an owner of the node, which may have been registered in the same transaction.
static AdmAnswer makeOwner(TmTxnDesc* txn, const Administrator& admin, std::string_view nodeName)
{
    Node node;
    node.name = strUpper(nodeName);
    if (const TbRc rc = nodes.fetch(txn, node)) return rc == tbNotFound ? admNoNode : admAnswerOfTable(rc);
    constexpr std::uint32_t owner = 1;
    return admAnswerOfTable(clientAdmins.insert(txn, {admin.id, node.id, owner, admin.registered, admin.registeredBy}));
}

AdmAnswer admRegisterAdmin(TmTxnDesc* txn, const AdminRegistration& registration)
{
    Administrator admin;
    admin.name = strUpper(registration.name);
    admin.contact = admCut(registration.contact, 255);
    admin.registeredBy = admCut(registration.by, 64);
    if (const AdmAnswer answer = admAddAdmin(txn, admin, registration.password)) return answer;
    if (const AdmAnswer answer = admWatch.noteAdmin(txn, admin.name, true)) return answer;
    return registration.ownedNode.empty() ? admOk : makeOwner(txn, admin, registration.ownedNode);
}

// The built-in administrators get no password.
TbRc admInstallAdmins(TmTxnDesc* txn, const Date& today)
{
    Administrator console{serverConsole, 1}, webCenter{"ADMIN_CENTER", 2, "Web administration"};
    console.lastAccess = console.registered = webCenter.registered = today;
    TbRc rc = administrators.insert(txn, console);
    if (!rc) rc = administrators.insert(txn, webCenter);
    return rc ? rc : systemAdmins.insert(txn, {console.id, today, serverConsole});
}

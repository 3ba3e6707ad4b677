// Sends and receives the objects in profiles.
#include "admin/profiles/profiles.h"

#include <algorithm>

#include "accounts/admin.h"
#include "accounts/lock.h"
#include "accounts/settings.h"
#include "admin/nodes/admadmindelete.h"
#include "admin/servers/servers_private.h"
#include "command/scripts.h"
#include "policy/pmmanaged.h"
#include "schedule/csplan.h"
#include "session/verbs/verbs.h"

// Carries configuration objects between servers as verbs. A table at the end gives each object
// type its functions to list, send, remove and receive objects and to tell who changed them last.
// A sender puts the object's main verb first and its parts after it; a receiver handles one verb
// per call, uses object.isFirst to keep that order, and answers admNoRow to a verb that does not
// fit. Received rows are marked with this name, which the changer functions later report. A
// removal before a replacement may leave the old row, so that the receiver can build on it.
static constexpr const char* byManager = admConfigManager;

// The table is a template argument, so that each instance is a plain function with the signature
// the table of object types needs. It suits tables with one row for each object.
template <auto& table> static TbRc listOf(TmTxnDesc* txn, std::vector<std::string>& names)
{
    TbRc rc;
    for (const auto& row : table.scan(txn, rc)) names.push_back(row.name);
    return rc;
}

// Takes the row by value with its key filled in and fetches the rest into that copy. A missing row
// is no error: `changer` keeps what the caller put there and the result is tbOk.
template <typename Row>
static TbRc readChanger(TmTxnDesc* txn, const Table<Row>& table, std::string Row::*changedBy, Row row,
                        std::string& changer)
{
    const TbRc rc = table.fetch(txn, row);
    if (!rc) changer = row.*changedBy;
    return rc == tbNotFound ? tbOk : rc;
}
// Fixes the table and the field at compile time, so that the result fits the table of object
// types. The name must be the row's first member, as it is set by position.
template <auto& table, auto changedBy>
static TbRc changerOf(TmTxnDesc* txn, const std::string& name, std::string& changer)
{
    return readChanger(txn, table, changedBy, {name}, changer);
}

// Converts a text from the sender's form. Received texts go through here before they are stored or
// compared with local names.
static std::string textOf(const CcReceived& object, std::string_view field) { return object.from.fromTarget(field); }

// ---- Administrators ------------------------------------------------------------------------------------------------

static TbRc listAdmins(TmTxnDesc* txn, std::vector<std::string>& names)
{
    const TbRc rc = listOf<administrators>(txn, names);
    // The console is taken out, so it is not offered as an object for profiles.
    std::erase(names, serverConsole);
    return rc;
}

// Passes each row that the administrator has in one table of rights to `take`. The result shows
// whether the scan was complete.
template <typename Row> static TbRc rightsOf(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t admin, auto&& take)
{
    TbRc rc;
    for (const Row& row : table.scan(txn, rc, admin)) take(row);
    return rc;
}

// Values of AdminDef::adminAttr; fixed: sent. Older configuration managers send 0, which leaves a lock as it is.
constexpr std::uint16_t mayEnter = 1, isLockedOut = 2;

// Sends the definition first and then one verb for each right over a single domain or pool.
// takeAdmin depends on this order, because it clears all rights when the definition arrives. A
// false result can come after some verbs have already gone out.
static bool sendAdmin(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    using namespace vb::AdminDef;
    Administrator admin{name};
    AdmSecret secret;
    // An administrator without a stored password is sent with an empty text, which takeAdmin
    // treats as no change for one it already has. A password that cannot be decrypted stops the
    // sending.
    if (administrators.fetch(txn, admin) != tbOk ||
        (!admin.password.empty() && admDecryptPassword({admin.password, admin.cipher}, admin.id, secret.text) != admOk))
        return false;
    bool isSystem = false, isAnalyst = false, isOperator = false, hasAllPolicy = false, hasAllStorage = false;
    std::vector<std::string> domains, pools;
    // A row without a scope gives the right over everything and sets the flag; a row with a scope
    // adds that one domain or pool. With rights over domains A and B alone, hasAllPolicy stays
    // false and two names are collected.
    const auto noteIn = [](bool& all, std::vector<std::string>& some) {
        return [&](const ScopedHolder& row) {
            if (row.scope)
                some.push_back(*row.scope);
            else
                all = true;
        };
    };
    const auto note = [](bool& has) { return [&has](const ClassHolder&) { has = true; }; };
    if (rightsOf(txn, systemAdmins, admin.id, note(isSystem)) != tbOk ||
        rightsOf(txn, analystAdmins, admin.id, note(isAnalyst)) != tbOk ||
        rightsOf(txn, operatorAdmins, admin.id, note(isOperator)) != tbOk ||
        rightsOf(txn, policyAdmins, admin.id, noteIn(hasAllPolicy, domains)) != tbOk ||
        rightsOf(txn, storageAdmins, admin.id, noteIn(hasAllStorage, pools)) != tbOk)
        return false;
    VerbBuilder verb(VB_AdminDef);
    verb.set(vb::AdminDef::admin, name)
        .set(password, secret.text)
        .set(contact, admin.contact)
        .set(adminAttr, admin.isLocked ? isLockedOut : mayEnter)
        .set(vb::AdminDef::system, isSystem)
        .set(policy, hasAllPolicy)
        .set(storage, hasAllStorage)
        .set(operation, isOperator)
        .set(analyst, isAnalyst);
    if (!smSendVerb(sess, verb)) return false;
    for (const std::string& domain : domains) {
        VerbBuilder right(VB_AdminPolicyAuth);
        if (!smSendVerb(sess, right.set(vb::AdminPolicyAuth::admin, name).set(vb::AdminPolicyAuth::domain, domain)))
            return false;
    }
    for (const std::string& pool : pools) {
        VerbBuilder right(VB_AdminStorageAuth);
        if (!smSendVerb(sess, right.set(vb::AdminStorageAuth::admin, name).set(vb::AdminStorageAuth::pool, pool)))
            return false;
    }
    return true;
}

// Two loops are needed because the tables hold different row types, ClassHolder and ScopedHolder,
// and cannot stand in one list. After a failure the remaining tables are left alone.
static TbRc dropClasses(TmTxnDesc* txn, std::uint32_t admin)
{
    TbRc rc = tbOk;
    for (const auto* const table : {&systemAdmins, &analystAdmins, &operatorAdmins})
        if (!rc) rc = table->removeAll(txn, admin);
    for (const auto* const table : {&policyAdmins, &storageAdmins})
        if (!rc) rc = table->removeAll(txn, admin);
    return rc;
}

static AdmAnswer takeAdmin(CcReceived& object, const Verb& verb)
{
    if (verb.code() == VB_AdminPolicyAuth || verb.code() == VB_AdminStorageAuth) {
        const bool isPolicy = verb.code() == VB_AdminPolicyAuth;
        Administrator row{object.name};
        // The administrator must exist by now, so a right that arrives before its definition fails
        // with the table's answer.
        if (const TbRc rc = administrators.fetch(object.txn, row)) return admAnswerOfTable(rc);
        // The pool of a storage right is read through the field for the domain of a policy right,
        // so both verbs must keep that field in the same place.
        const ScopedHolder right{row.id, textOf(object, verb[vb::AdminPolicyAuth::domain]), localDate(), byManager};
        return admAnswerOfTable((isPolicy ? policyAdmins : storageAdmins).insert(object.txn, right));
    }
    using namespace vb::AdminDef; // AdminDefV2 begins with the same fields
    // The definition counts only as the first verb of the object. A later one would clear the
    // rights received in between.
    if ((verb.code() != VB_AdminDef && verb.code() != VB_AdminDefV2) || !object.isFirst) return admNoRow;
    Administrator row;
    AdmSecret secret{textOf(object, verb[password])};
    const bool isSystem = verb[vb::AdminDef::system] != 0;
    // A missing administrator is an expected answer here and means that one has to be added; other
    // failures end the step.
    if (const AdmAnswer answer = admLockAdmin(object.txn, object.name, row); answer && answer != admNoAdmin)
        return answer;
    // The row's number stays 0 when no administrator was found.
    const bool isNew = row.id == 0;
    if (verb[adminAttr]) row.isLocked = verb[adminAttr] == isLockedOut;
    // An existing administrator who would lose the system class or be locked may be the last one
    // with that class. In that case the fate tells the caller, and the step returns before
    // anything has been written.
    if (!isNew && (!isSystem || row.isLocked)) {
        bool isLast = false;
        if (const AdmAnswer answer = admAreLastSystemAdmins(object.txn, {object.name}, isLast)) return answer;
        if (isLast) object.fate = ccLastSystemAdmin;
        if (isLast) return admOk;
    }
    row.name = object.name;
    row.contact = textOf(object, verb[contact]);
    row.registeredBy = byManager;
    // Adding or replacing comes before the rights, since these are stored under row.id.
    if (isNew) {
        if (const AdmAnswer answer = admAddAdmin(object.txn, row, secret.text)) return answer;
    } else {
        // An empty text leaves the present password in place.
        if (!secret.text.empty())
            if (const AdmAnswer answer = admPutPassword(row, secret.text)) return answer;
        if (const AdmAnswer answer = admReplaceAdmin(object.txn, row)) return answer;
    }
    // The rights are replaced, not merged: all are removed, then those of the definition are
    // inserted. Rights over single domains and pools are removed as well and return with the verbs
    // that follow.
    TbRc rc = dropClasses(object.txn, row.id);
    const ClassHolder holder{row.id, localDate(), byManager};
    // No scope means the right over everything, the same form that sendAdmin reads back as its
    // flag.
    const ScopedHolder all{row.id, std::nullopt, holder.granted, byManager};
    if (!rc && isSystem) rc = systemAdmins.insert(object.txn, holder);
    if (!rc && verb[analyst]) rc = analystAdmins.insert(object.txn, holder);
    if (!rc && verb[operation]) rc = operatorAdmins.insert(object.txn, holder);
    if (!rc && verb[policy]) rc = policyAdmins.insert(object.txn, all);
    if (!rc && verb[storage]) rc = storageAdmins.insert(object.txn, all);
    return admAnswerOfTable(rc);
}

// When a replacement follows, the administrator is just locked and stays in place, so that
// takeAdmin finds the row and keeps its number and password. The fate is then ccGone although
// nothing was deleted. An absent administrator is a success with the fate ccAbsent.
static AdmAnswer removeAdmin(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    Administrator row;
    if (!admReplaces(reason)) return admDeleteAdminObj(txn, name, fate);
    const AdmAnswer answer = admLockAdmin(txn, name, row);
    fate = answer == admNoAdmin ? ccAbsent : ccGone;
    return answer == admNoAdmin ? admOk : answer;
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

namespace
{
// The fields that the four verbs have in common, each at its own place in its verb. Through a
// form, the same code can write or read any of the four.
struct ScheduleForm { // one of the four verbs for schedules
    VerbCode code;
    VerbText name, description;
    VerbNumber<std::uint16_t> priority;
    VerbDate start, expires;
    VerbNumber<std::uint32_t> duration, durationUnits, period, periodUnits, dayOfWeek;
    VerbText objects;
};
namespace Client = vb::ScheduleDef;
namespace ClientSets = vb::ScheduleDefEnh;
namespace Server = vb::AdminScheduleDef;
namespace ServerSets = vb::AdminScheduleDefEnh;

// The order is part of the logic: the index is 2 for a server schedule plus 1 for one with day
// sets, so an enhanced server schedule uses forms[3]. Other code takes everything from forms[2] on
// as a server form. For these, `objects` is the field with the command.
constexpr ScheduleForm forms[] = {
    {VB_ScheduleDef, Client::schedule, Client::description, Client::priority, Client::start, Client::expires,
     Client::duration, Client::durationUnits, Client::period, Client::periodUnits, Client::dayOfWeek, Client::objects},
    {VB_ScheduleDefEnh, ClientSets::schedule, ClientSets::description, ClientSets::priority, ClientSets::start,
     ClientSets::expires, ClientSets::duration, ClientSets::durationUnits, ClientSets::period, ClientSets::periodUnits,
     ClientSets::dayOfWeek, ClientSets::objects},
    {VB_AdminScheduleDef, Server::schedule, Server::description, Server::priority, Server::start, Server::expires,
     Server::duration, Server::durationUnits, Server::period, Server::periodUnits, Server::dayOfWeek, Server::command},
    {VB_AdminScheduleDefEnh, ServerSets::schedule, ServerSets::description, ServerSets::priority, ServerSets::start,
     ServerSets::expires, ServerSets::duration, ServerSets::durationUnits, ServerSets::period, ServerSets::periodUnits,
     ServerSets::dayOfWeek, ServerSets::command}};
} // namespace

// Gives a null pointer for a verb that is not a schedule, which callers use as their test. The
// pointer leads into `forms`, so its position can be compared.
static const ScheduleForm* formOf(VerbCode code)
{
    const auto* const form =
        std::find_if(std::begin(forms), std::end(forms), [code](const ScheduleForm& one) { return one.code == code; });
    return form == std::end(forms) ? nullptr : form;
}

// Writes the common fields through the form and the others by kind: domain, action and options for
// client schedules, the active state for server schedules, day sets for enhanced ones. `isActive`
// has no effect on a client schedule.
static bool sendSchedule(SmSession& sess, const Schedule& row, bool isActive)
{
    const auto bytes = [](const DaySet& set) { return std::as_bytes(std::span(set)); };
    const bool isOfServer = row.isServerCommand(), hasSets = row.isEnhanced();
    const ScheduleForm& form = forms[2 * isOfServer + hasSets];
    VerbBuilder verb(form.code);
    if (!isOfServer) verb.set(hasSets ? ClientSets::domain : Client::domain, row.domain);
    verb.set(form.name, row.name);
    if (isOfServer) verb.set(hasSets ? ServerSets::active : Server::active, isActive);
    verb.set(form.description, row.description).set(form.priority, row.priority);
    verb.set(form.start, row.start).set(form.expires, row.expiration).set(form.duration, row.duration);
    verb.set(form.durationUnits, static_cast<std::uint32_t>(row.durationUnits)).set(form.period, row.period);
    verb.set(form.periodUnits, static_cast<std::uint32_t>(row.periodUnits)).set(form.dayOfWeek, row.dayOfWeek);
    if (!isOfServer) {
        verb.set(hasSets ? ClientSets::action : Client::action, static_cast<std::uint32_t>(row.action));
        verb.set(hasSets ? ClientSets::options : Client::options, row.options);
    }
    verb.set(form.objects, row.objects);
    if (hasSets) {
        verb.set(isOfServer ? ServerSets::style : ClientSets::style, 1);
        verb.set(isOfServer ? ServerSets::months : ClientSets::months, bytes(row.months));
        verb.set(isOfServer ? ServerSets::daysOfMonth : ClientSets::daysOfMonth, bytes(row.daysOfMonth));
        verb.set(isOfServer ? ServerSets::weeksOfMonth : ClientSets::weeksOfMonth, bytes(row.weeksOfMonth));
        verb.set(isOfServer ? ServerSets::daysOfWeek : ClientSets::daysOfWeek, bytes(row.daysOfWeek));
    }
    return smSendVerb(sess, verb);
}

// Builds a complete row from a verb and leaves the date of change to putSchedule.
static Schedule readSchedule(const CcReceived& object, const ScheduleForm& form, const Verb& verb)
{
    const auto set = [&verb](VerbBlock field) {
        const std::span<const std::byte> bytes = verb[field];
        return DaySet(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    // Compares addresses, so `form` must be an element of `forms` and not a copy.
    const bool isOfServer = &form >= &forms[2];
    // A client schedule arrives as part of its domain, so object.name is the domain. The domain
    // field in the verb is not read.
    Schedule row{isOfServer ? csServerDomain : object.name, textOf(object, verb[form.name])};
    row.description = textOf(object, verb[form.description]);
    row.priority = verb[form.priority];
    row.start = verb[form.start];
    row.expiration = verb[form.expires];
    row.duration = verb[form.duration];
    row.durationUnits = static_cast<TimeUnit>(std::uint32_t{verb[form.durationUnits]});
    row.period = verb[form.period];
    row.periodUnits = static_cast<TimeUnit>(std::uint32_t{verb[form.periodUnits]});
    row.dayOfWeek = verb[form.dayOfWeek];
    row.objects = textOf(object, verb[form.objects]);
    // Holds for server schedules, whose verbs are not asked for an action. Client schedules
    // overwrite it below.
    row.action = ScheduleAction::serverCommand;
    row.changedBy = byManager;
    const bool hasSets = form.code == VB_ScheduleDefEnh || form.code == VB_AdminScheduleDefEnh;
    if (!isOfServer) {
        row.action = static_cast<ScheduleAction>(std::uint32_t{verb[hasSets ? ClientSets::action : Client::action]});
        row.options = textOf(object, verb[hasSets ? ClientSets::options : Client::options]);
    }
    // The plain verbs have no such fields, so the sets keep the values of a new row.
    if (hasSets) {
        row.months = set(isOfServer ? ServerSets::months : ClientSets::months);
        row.daysOfMonth = set(isOfServer ? ServerSets::daysOfMonth : ClientSets::daysOfMonth);
        row.weeksOfMonth = set(isOfServer ? ServerSets::weeksOfMonth : ClientSets::weeksOfMonth);
        row.daysOfWeek = set(isOfServer ? ServerSets::daysOfWeek : ClientSets::daysOfWeek);
    }
    return row;
}

static TbRc listServerSchedules(TmTxnDesc* txn, std::vector<std::string>& names)
{
    TbRc rc;
    for (const Schedule& row : schedules.scan(txn, rc, std::string(csServerDomain))) names.push_back(row.name);
    return rc;
}

static bool sendServerSchedule(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    Schedule row{csServerDomain, name};
    return schedules.fetch(txn, row) == tbOk && sendSchedule(sess, row, csIsActive(txn, name));
}

// Stores a schedule. An unchanged schedule keeps its date of change, so that its past events are still shown.
static AdmAnswer putSchedule(TmTxnDesc* txn, Schedule row)
{
    Schedule old{row.domain, row.name};
    // Locked before the old row is read, so that the comparison and the write rest on the same
    // state.
    if (const AdmAnswer answer = csLockSchedule(txn, row.domain, row.name)) return answer;
    TbRc rc = schedules.fetch(txn, old);
    // The old date is borrowed for the comparison, as a difference in the date alone must not
    // count as a change.
    row.changed = old.changed;
    if (!rc && row == old) return admOk;
    row.changed = localDate();
    // The fetch also decides between insert and replace: a missing row is inserted, and any other
    // failure is returned.
    if (rc) return admAnswerOfTable(rc == tbNotFound ? schedules.insert(txn, row) : rc);
    rc = schedules.replace(txn, row);
    // The replaced schedule is planned again, because events planned earlier follow the old times.
    return admAnswerOfTable(rc ? rc : csPlanAnew(txn, row));
}

static TbRc changerOfSchedule(TmTxnDesc* txn, const std::string& name, std::string& changer)
{
    return readChanger(txn, schedules, &Schedule::changedBy, {csServerDomain, name}, changer);
}

// Stores a server command's schedule. Changes ACTIVE only if the configuration manager has changed it.
static AdmAnswer takeServerSchedule(CcReceived& object, const Verb& verb)
{
    const ScheduleForm* const form = formOf(verb.code());
    if (!object.isFirst || !form || form < &forms[2]) return admNoRow;
    // Only the value 1 counts as active. The two server verbs have separate fields for it.
    const bool isActive = verb[form->code == VB_AdminScheduleDef ? Server::active : ServerSets::active] == 1;
    Schedule row = readSchedule(object, *form, verb), old{row.domain, row.name};
    // The state sent by the manager is kept in the options, which readSchedule leaves empty for
    // server schedules. It is what the next delivery is compared with.
    row.options = isActive ? "ACTIVE" : "";
    // Has to come before putSchedule, which overwrites the stored options.
    TbRc rc = schedules.fetch(object.txn, old);
    // If the manager sends ACTIVE twice and the schedule was switched off here in between, the
    // stored options still match, so it stays off. A new schedule always counts as news.
    const bool isNews = rc || old.options != row.options;
    if (const AdmAnswer answer = putSchedule(object.txn, row); answer || !isNews) return answer;
    std::vector<std::uint32_t> changed;
    rc = isActive ? csAddAssociations(object.txn, row, {csServerNode}, byManager, changed)
                  : csRemoveAssociations(object.txn, row, {csServerNode}, changed);
    return admAnswerOfTable(rc);
}

// Reports an active schedule as in use and keeps it, unless the manager's own schedule is about to
// be replaced.
static AdmAnswer removeServerSchedule(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    Schedule row{csServerDomain, name};
    if (const AdmAnswer answer = csLockSchedule(txn, row.domain, name)) return answer;
    const TbRc rc = schedules.fetch(txn, row);
    fate = rc ? ccAbsent : ccGone;
    if (rc) return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
    // The row stays, so that putSchedule can compare it with the new one and takeServerSchedule
    // can see the last state sent.
    if (reason == CcDeletion::replacesManaged) return admOk;
    if (csIsActive(txn, name)) fate = ccInUse;
    // ccGone is the zero value, so a fate that is still ccGone leads to the deletion.
    return fate ? admOk : admAnswerOfTable(csDeleteSchedule(txn, row));
}

// ---- Domains -------------------------------------------------------------------------------------------------------

static bool sendDomain(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    // The policy goes first, since takeDomain accepts schedules only after the first verb of the
    // domain.
    if (pmSendManagedDomain(sess, name) != admOk) return false;
    TbRc rc;
    for (const Schedule& row : schedules.scan(txn, rc, name))
        if (!row.isGenerated() && !sendSchedule(sess, row, false)) return false;
    return !rc;
}

static AdmAnswer takeDomain(CcReceived& object, const Verb& verb)
{
    // Takes the two client forms. A server schedule falls through to the switch and is answered
    // with admNoRow.
    if (const ScheduleForm* const form = formOf(verb.code()); form && form < &forms[2] && !object.isFirst) {
        // Noted for endDomain, which deletes the schedules that are missing from this set.
        object.received.insert(textOf(object, verb[form->name]));
        return putSchedule(object.txn, readSchedule(object, *form, verb));
    }
    switch (verb.code()) {
    case VB_DomainDef:
    case VB_DomainDefV2:
    case VB_DomainDefV3:
        return object.isFirst ? pmAddManagedDomain(object.txn, pmReadDomain(object.from, verb)) : admNoRow;
    case VB_PolicySetDef:
        return pmAddManagedPolicySet(object.txn, pmReadSet(object.from, verb));
    case VB_MgmtClassDef:
        return pmAddManagedMgmtClass(object.txn, pmReadClass(object.from, verb));
    case VB_CopyGroupDef:
    case VB_CopyGroupDefEx:
        return pmAddManagedCopyGroup(object.txn, pmReadGroup(object.from, verb));
    default:
        return admNoRow;
    }
}

// Must run after the last verb of the domain, when `received` is complete. If the domain has
// schedules A, B and C and only A and C arrived, B is deleted.
static AdmAnswer endDomain(CcReceived& object)
{
    TbRc rc;
    // The rows are collected first and deleted afterwards, so that the table does not change under
    // the scan.
    std::vector<Schedule> gone;
    for (const Schedule& row : schedules.scan(object.txn, rc, object.name))
        if (!row.isGenerated() && !object.received.contains(row.name)) gone.push_back(row);
    for (const Schedule& row : gone) {
        if (const AdmAnswer answer = csLockSchedule(object.txn, row.domain, row.name)) return answer;
        if (!rc) rc = csDeleteSchedule(object.txn, row);
    }
    return admAnswerOfTable(rc);
}

// ---- Scripts -------------------------------------------------------------------------------------------------------

static TbRc listScripts(TmTxnDesc* txn, std::vector<std::string>& names)
{
    TbRc rc;
    // A script has one row for each line. Comparing with the last name is enough as long as the
    // lines of a script follow one another in the scan.
    for (const StoredCommand& row : storedCommands.scan(txn, rc))
        if (names.empty() || names.back() != row.script) names.push_back(row.script);
    return rc;
}

static TbRc changerOfScript(TmTxnDesc* txn, const std::string& name, std::string& changer)
{
    TbRc rc;
    // Each line overwrites the value, so the last line scanned decides. A script without lines
    // leaves `changer` as it was.
    for (const StoredCommand& row : storedCommands.scan(txn, rc, name)) changer = row.changedBy;
    return rc;
}

static bool sendScript(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    std::vector<StoredCommand> rows;
    // There is no verb for the script as a whole, just one for each line, so a script without
    // lines could not be sent and counts as a failure.
    if (admReadScript(txn, name, rows) != admOk || rows.empty()) return false;
    for (const StoredCommand& row : rows) {
        VerbBuilder verb(VB_ScriptDef);
        verb.set(vb::ScriptDef::script, name).set(vb::ScriptDef::line, row.line).set(vb::ScriptDef::command, row.text);
        if (!smSendVerb(sess, verb)) return false;
    }
    return true;
}

static AdmAnswer takeScript(CcReceived& object, const Verb& verb)
{
    // The first verb is a line like the others, so isFirst plays no part. Lines are added one at a
    // time, so the old script's lines must be gone before the first one arrives.
    if (verb.code() != VB_ScriptDef) return admNoRow;
    return admAddScriptLine(object.txn, object.name, verb[vb::ScriptDef::line],
                            textOf(object, verb[vb::ScriptDef::command]));
}

// ---- Option sets ---------------------------------------------------------------------------------------------------

static bool sendOptionSet(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    // The set's own verb goes before its options, because takeOptionSet accepts an option only
    // after it.
    OptionSet set{name};
    std::vector<ClientOption> options;
    if (optionSets.fetch(txn, set) != tbOk || clientOptions.list(txn, options, name) != tbOk) return false;
    VerbBuilder head(VB_ClientOptSetDef);
    head.set(vb::ClientOptSetDef::optionSet, name).set(vb::ClientOptSetDef::description, set.description);
    if (!smSendVerb(sess, head)) return false;
    for (const ClientOption& row : options) {
        using namespace vb::ClientOptionDef;
        VerbBuilder verb(VB_ClientOptionDef);
        verb.set(optionSet, name).set(option, row.name).set(value, row.value);
        if (!smSendVerb(sess, verb.set(optionAttr, row.isForced).set(optionAttr2, row.number))) return false;
    }
    return true;
}

static AdmAnswer takeOptionSet(CcReceived& object, const Verb& verb)
{
    TmTxnDesc* const txn = object.txn;
    if (verb.code() == VB_ClientOptionDef && !object.isFirst) {
        using namespace vb::ClientOptionDef;
        // The option's number is part of the row, so the order of options travels with them and
        // does not depend on the order of arrival.
        ClientOption row{object.name, textOf(object, verb[option]), verb[optionAttr2], textOf(object, verb[value])};
        row.isForced = verb[optionAttr] != 0;
        admSign(row, byManager);
        return admAnswerOfTable(clientOptions.insert(txn, row));
    }
    if (verb.code() != VB_ClientOptSetDef || !object.isFirst) return admNoRow;
    OptionSet set{object.name};
    if (const AdmAnswer answer = admLock(txn, LockType::optionSet, set.name)) return answer;
    const TbRc missing = optionSets.fetch(txn, set);
    // Past this line, `missing` is either tbOk or tbNotFound and serves as a plain yes or no.
    if (missing && missing != tbNotFound) return admAnswerOfTable(missing);
    // Only a new set draws a number; one that is already here keeps its own.
    if (missing)
        if (const AdmAnswer answer = admGetNextOptSetId(set.id)) return answer;
    set.description = textOf(object, verb[vb::ClientOptSetDef::description]);
    admSign(set, byManager);
    if (missing) return admAnswerOfTable(optionSets.insert(txn, set));
    // The old options are removed together with the old head. The option verbs that follow can
    // then be inserted without meeting their former rows, and options the manager has dropped
    // disappear.
    const TbRc rc = clientOptions.removeAll(txn, set.name);
    return admAnswerOfTable(rc ? rc : optionSets.replace(txn, set));
}

static AdmAnswer removeOptionSet(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    OptionSet set{name};
    if (const AdmAnswer answer = admLock(txn, LockType::optionSet, name)) return answer;
    TbRc rc = optionSets.fetch(txn, set);
    fate = rc ? ccAbsent : ccGone;
    if (rc) return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
    // The row is left for takeOptionSet, which then keeps its number and clears the options
    // itself.
    if (admReplaces(reason)) return admOk;
    // A single node that uses the set is enough to keep it. The result is then success with the
    // fate ccInUse, and nothing is deleted.
    for (const Node& node : nodes.scan(txn, rc))
        if (node.optionSet == name) fate = ccInUse;
    if (rc || fate) return admAnswerOfTable(rc);
    rc = clientOptions.removeAll(txn, name);
    return admAnswerOfTable(rc ? rc : optionSets.remove(txn, set));
}

// ---- Servers and their groups --------------------------------------------------------------------------------------

static bool sendServer(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    using namespace vb::ServerDef;
    ServerConnect row{name};
    AdmSecret secret;
    // The password is decrypted with a sum of the server's name, where sendAdmin uses the
    // administrator's number. A server without a password is sent with an empty text.
    if (serverConnects.fetch(txn, row) != tbOk ||
        (!row.password.empty() &&
         admDecryptPassword({row.password, row.cipher}, admNameSum(name), secret.text) != admOk))
        return false;
    VerbBuilder verb(VB_ServerDef);
    verb.set(server, name).set(commMethod, row.method).set(hlAddress, row.highAddress).set(llAddress, row.lowAddress);
    return smSendVerb(sess, verb.set(password, secret.text).set(url, row.url).set(description, row.description));
}

// A server stays its configuration manager's when this server's own operands change, but not with ALLOWREPLACE=NO.
static TbRc changerOfServer(TmTxnDesc*, const std::string& name, std::string& changer)
{
    // Reads the directory, not the table, so the transaction is not used. An unknown server, or
    // one that may not be replaced, leaves `changer` untouched.
    const auto server = serverDirectory.find(name);
    if (server && server->info.mayBeReplaced) changer = server->definedBy;
    return tbOk;
}

static AdmAnswer takeServer(CcReceived& object, const Verb& verb)
{
    using namespace vb::ServerDef;
    if (verb.code() != VB_ServerDef || !object.isFirst) return admNoRow;
    const bool exists = serverDirectory.find(object.name) != nullptr;
    // A profile can list the receiving server itself. Its own definition is passed over and
    // answered as a success.
    if (object.name == admGetServerName()) return admOk;
    ServerDefinition definition;
    // The present definition is loaded first, so that values the verb does not carry, such as the
    // node's password, survive. The look-up is paired with a release, and the work goes on with
    // the local copy.
    if (exists) {
        if (const AdmAnswer answer = admLookupServer(object.name, definition)) return answer;
        admReleaseServer(object.name);
    }
    definition.name = object.name;
    definition.method = textOf(object, verb[commMethod]);
    definition.highAddress = textOf(object, verb[hlAddress]);
    definition.lowAddress = textOf(object, verb[llAddress]);
    definition.password = textOf(object, verb[password]);
    definition.url = textOf(object, verb[url]);
    definition.description = textOf(object, verb[description]);
    definition.definedBy = byManager;
    const AdmAnswer answer = admDefineServer(object.txn, definition);
    // Both passwords are wiped before the answer is returned, whether or not the definition
    // succeeded. The node's password may have come in with the look-up.
    admWipe(definition.password);
    admWipe(definition.nodePassword);
    return answer;
}

static AdmAnswer removeServer(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    // The counterpart of the test in takeServer: this server does not delete its own definition,
    // and `fate` stays as the caller set it.
    return name == admGetServerName() ? admOk : admDeleteServerObj(txn, name, reason, fate);
}

static bool sendGroup(TmTxnDesc* txn, SmSession& sess, const std::string& name)
{
    ServerGroup group{name};
    std::vector<ServerGroupMember> members;
    // Group and members are read before anything is sent, so a failed read sends no part of the
    // group.
    if (serverGroups.fetch(txn, group) != tbOk || serverGroupMembers.list(txn, members, name) != tbOk) return false;
    VerbBuilder head(VB_SrvGroupDef);
    if (!smSendVerb(sess, head.set(vb::SrvGroupDef::group, name).set(vb::SrvGroupDef::description, group.description)))
        return false;
    for (const ServerGroupMember& row : members) {
        VerbBuilder verb(VB_SrvGroupMemberDef);
        if (!smSendVerb(sess,
                        verb.set(vb::SrvGroupMemberDef::group, name).set(vb::SrvGroupMemberDef::member, row.member)))
            return false;
    }
    return true;
}

static AdmAnswer takeGroup(CcReceived& object, const Verb& verb)
{
    const Date now = localDate();
    // Members are accepted after the group's own verb. Both are inserted and not replaced, so an
    // older group of that name has to be removed beforehand.
    if (verb.code() == VB_SrvGroupMemberDef && !object.isFirst)
        return admAnswerOfTable(serverGroupMembers.insert(
            object.txn, {object.name, textOf(object, verb[vb::SrvGroupMemberDef::member]), now, byManager}));
    if (verb.code() != VB_SrvGroupDef || !object.isFirst) return admNoRow;
    return admAnswerOfTable(serverGroups.insert(
        object.txn, {object.name, textOf(object, verb[vb::SrvGroupDef::description]), now, byManager}));
}

// Deletes the group. If a server from the configuration manager has the name instead, the server is deleted
// unless something uses it.
static AdmAnswer removeGroup(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    bool isFrom = false;
    // Starts as in use, so that the name counts as free only if the deletion below sets another
    // fate.
    CcFate ofServer = ccInUse;
    // Goes on only when the group's deletion succeeded but found the name taken by something else.
    if (const AdmAnswer answer = admDeleteServerGroupObj(txn, name, reason, fate); answer || fate != ccNameTaken)
        return answer;
    // A server that was defined here is not touched, and the fate remains ccNameTaken.
    if (const TbRc rc = ccIsFromManager(txn, CcType::server, name, isFrom); rc || !isFrom) return admAnswerOfTable(rc);
    const AdmAnswer answer = admDeleteServerObj(txn, name, CcDeletion::leftProfile, ofServer);
    // With the server deleted, nothing holds the name any more, so the group is reported as absent
    // and can be created.
    if (!ofServer) fate = ccAbsent;
    return answer;
}

// ---- The table of object types -------------------------------------------------------------------------------------

constexpr CcObjectKind ccKinds[] = {
    {CcType::administrator, listAdmins, changerOf<administrators, &Administrator::registeredBy>, sendAdmin, removeAdmin,
     takeAdmin},
    {CcType::domain, listOf<policyDomains>, changerOf<policyDomains, &PolicyDomain::changedBy>, sendDomain,
     pmDeleteManagedDomain, takeDomain, endDomain},
    {CcType::adminSchedule, listServerSchedules, changerOfSchedule, sendServerSchedule, removeServerSchedule,
     takeServerSchedule},
    {CcType::script, listScripts, changerOfScript, sendScript, admDeleteScriptObj, takeScript},
    {CcType::optionSet, listOf<optionSets>, changerOf<optionSets, &OptionSet::changedBy>, sendOptionSet,
     removeOptionSet, takeOptionSet},
    {CcType::server, listOf<serverConnects>, changerOfServer, sendServer, removeServer, takeServer},
    {CcType::serverGroup, listOf<serverGroups>, changerOf<serverGroups, &ServerGroup::changedBy>, sendGroup,
     removeGroup, takeGroup}};

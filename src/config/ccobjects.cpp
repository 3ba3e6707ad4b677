// Passwords travel as they are, on sessions that are enciphered, since each server keeps them under a key of its own.
#include "config/ccobjects.h"

#include <algorithm>

#include "admin/nodes/admtraces.h"
#include "admin/scripts/scripts.h"
#include "admin/servers/servers_private.h"
#include "command/admadmin.h"
#include "command/admlock.h"
#include "command/admsettings.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "policy/pmmanaged.h"
#include "schedule/csplan.h"
#include "session/verbs/verbs.h"

static constexpr const char* byManager = pmConfigManager;

template <typename Row> static int listNames(tmTxnDesc* txn, const Table<Row>& table, std::vector<std::string>& names)
{
    int rc;
    for (const Row& row : table.scan(txn, rc)) names.push_back(row.name);
    return rc;
}
template <auto& table> static int listOf(tmTxnDesc* txn, std::vector<std::string>& names)
{
    return listNames(txn, table, names);
}

static std::string textOf(const CcReceived& object, std::string_view field) { return object.from.fromTarget(field); }

// ---- Administrators ------------------------------------------------------------------------------------------------

static int listAdmins(tmTxnDesc* txn, std::vector<std::string>& names)
{
    const int rc = listNames(txn, administrators, names);
    std::erase(names, serverConsole);
    return rc;
}

template <typename Row> static int rightsOf(tmTxnDesc* txn, const Table<Row>& table, std::uint32_t admin, auto&& take)
{
    int rc;
    for (const Row& row : table.scan(txn, rc, admin)) take(row);
    return rc;
}

static int sendAdmin(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    using namespace vb::AdminDef;
    Administrator admin{name};
    AdmSecret secret;
    if (administrators.fetch(txn, admin) ||
        (!admin.password.empty() && AdmDecryptPassword({admin.password, admin.cipher}, admin.id, secret.text)))
        return -1;
    bool isSystem = false, isAnalyst = false, isOperator = false, hasAllPolicy = false, hasAllStorage = false;
    std::vector<std::string> domains, pools;
    const auto noteIn = [](bool& all, std::vector<std::string>& some) {
        return [&](const ScopedHolder& row) { row.scope ? some.push_back(*row.scope) : void(all = true); };
    };
    const auto note = [](bool& has) { return [&has](const ClassHolder&) { has = true; }; };
    if (rightsOf(txn, systemAdmins, admin.id, note(isSystem)) ||
        rightsOf(txn, analystAdmins, admin.id, note(isAnalyst)) ||
        rightsOf(txn, operatorAdmins, admin.id, note(isOperator)) ||
        rightsOf(txn, policyAdmins, admin.id, noteIn(hasAllPolicy, domains)) ||
        rightsOf(txn, storageAdmins, admin.id, noteIn(hasAllStorage, pools)))
        return -1;
    VerbBuilder verb(VB_AdminDef);
    verb.set(vb::AdminDef::admin, name)
        .set(password, secret.text)
        .set(contact, admin.contact)
        .set(vb::AdminDef::system, isSystem)
        .set(policy, hasAllPolicy)
        .set(storage, hasAllStorage)
        .set(operation, isOperator)
        .set(analyst, isAnalyst);
    if (SmSendVerb(sess, verb)) return -1;
    for (const std::string& domain : domains) {
        VerbBuilder right(VB_AdminPolicyAuth);
        if (SmSendVerb(sess, right.set(vb::AdminPolicyAuth::admin, name).set(vb::AdminPolicyAuth::domain, domain)))
            return -1;
    }
    for (const std::string& pool : pools) {
        VerbBuilder right(VB_AdminStorageAuth);
        if (SmSendVerb(sess, right.set(vb::AdminStorageAuth::admin, name).set(vb::AdminStorageAuth::pool, pool)))
            return -1;
    }
    return 0;
}

template <typename Row> static int dropRights(tmTxnDesc* txn, const Table<Row>& table, std::uint32_t admin)
{
    std::vector<Row> rows;
    int rc = rightsOf(txn, table, admin, [&rows](const Row& row) { rows.push_back(row); });
    for (const Row& row : rows)
        if (!rc) rc = table.remove(txn, row);
    return rc;
}

static int dropClasses(tmTxnDesc* txn, std::uint32_t admin)
{
    int rc = tbOk;
    for (const auto* const table : {&systemAdmins, &analystAdmins, &operatorAdmins})
        if (!rc) rc = dropRights(txn, *table, admin);
    for (const auto* const table : {&policyAdmins, &storageAdmins})
        if (!rc) rc = dropRights(txn, *table, admin);
    return rc;
}

static AdmAnswer takeAdmin(CcReceived& object, const Verb& verb)
{
    if (verb.code() == VB_AdminPolicyAuth || verb.code() == VB_AdminStorageAuth) {
        const bool isPolicy = verb.code() == VB_AdminPolicyAuth;
        const auto admin = adminDirectory.find(object.name);
        Administrator row{object.name};
        if (const int rc = administrators.fetch(object.txn, row)) return admAnswerOfTable(rc);
        const ScopedHolder right{row.id, textOf(object, verb[vb::AdminPolicyAuth::domain]), LocalDate(), byManager};
        return admAnswerOfTable((isPolicy ? policyAdmins : storageAdmins).insert(object.txn, right));
    }
    using namespace vb::AdminDef; // the other form begins like this
    if ((verb.code() != VB_AdminDef && verb.code() != VB_AdminDefV2) || !object.isFirst) return admNoRow;
    Administrator row;
    AdmSecret secret{textOf(object, verb[password])};
    const bool isSystem = verb[vb::AdminDef::system] != 0;
    if (const AdmAnswer answer = admLockAdmin(object.txn, object.name, row); answer && answer != admNoAdmin)
        return answer;
    const bool isNew = row.id == 0;
    if (!isNew && !isSystem) { // nobody else may be left who could give it back
        bool isLast = false;
        if (const AdmAnswer answer = admAreLastSystemAdmins(object.txn, {object.name}, isLast)) return answer;
        object.isKept = isLast;
        if (isLast) return admOk;
    }
    row.name = object.name;
    row.contact = textOf(object, verb[contact]);
    row.registeredBy = byManager;
    if (isNew) {
        if (const AdmAnswer answer = admAddAdmin(object.txn, row, secret.text)) return answer;
    } else {
        if (!secret.text.empty())
            if (const AdmAnswer answer = admPutPassword(row, secret.text)) return answer;
        if (const AdmAnswer answer = admReplaceAdmin(object.txn, row)) return answer;
    }
    int rc = dropClasses(object.txn, row.id);
    const ClassHolder holder{row.id, LocalDate(), byManager};
    const ScopedHolder all{row.id, std::nullopt, holder.granted, byManager};
    if (!rc && isSystem) rc = systemAdmins.insert(object.txn, holder);
    if (!rc && verb[analyst]) rc = analystAdmins.insert(object.txn, holder);
    if (!rc && verb[operation]) rc = operatorAdmins.insert(object.txn, holder);
    if (!rc && verb[policy]) rc = policyAdmins.insert(object.txn, all);
    if (!rc && verb[storage]) rc = storageAdmins.insert(object.txn, all);
    return admAnswerOfTable(rc);
}

static AdmAnswer removeAdmin(tmTxnDesc* txn, const std::string& name, bool& isKept)
{
    Administrator row;
    if (const AdmAnswer answer = admLockAdmin(txn, name, row)) return answer == admNoAdmin ? admOk : answer;
    if (const AdmAnswer answer = admAreLastSystemAdmins(txn, {name}, isKept); answer || isKept) return answer;
    bool isFree = false;
    if (const AdmAnswer answer = admReserveAdmin(txn, name, isFree)) return answer;
    isKept = !isFree;
    if (isKept) return admOk;
    if (const AdmAnswer answer = admRemoveAdminTraces(txn, row)) return answer;
    return admAnswerOfTable(administrators.remove(txn, row));
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

namespace
{
struct ScheduleForm { // the fields that all forms have, and after them those of some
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

static const ScheduleForm* formOf(VerbCode code)
{
    const auto* const form =
        std::find_if(std::begin(forms), std::end(forms), [code](const ScheduleForm& one) { return one.code == code; });
    return form == std::end(forms) ? nullptr : form;
}

static int sendSchedule(SESSDESC& sess, const Schedule& row, bool isActive)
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
    return SmSendVerb(sess, verb);
}

static Schedule readSchedule(const CcReceived& object, const ScheduleForm& form, const Verb& verb)
{
    const auto set = [&verb](VerbBlock field) {
        const std::span<const std::byte> bytes = verb[field];
        return DaySet(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    const bool isOfServer = &form >= &forms[2];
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
    row.action = ScheduleAction::serverCommand;
    row.changed = LocalDate();
    row.changedBy = byManager;
    const bool hasSets = form.code == VB_ScheduleDefEnh || form.code == VB_AdminScheduleDefEnh;
    if (!isOfServer) {
        row.action = static_cast<ScheduleAction>(std::uint32_t{verb[hasSets ? ClientSets::action : Client::action]});
        row.options = textOf(object, verb[hasSets ? ClientSets::options : Client::options]);
    }
    if (hasSets) {
        row.months = set(isOfServer ? ServerSets::months : ClientSets::months);
        row.daysOfMonth = set(isOfServer ? ServerSets::daysOfMonth : ClientSets::daysOfMonth);
        row.weeksOfMonth = set(isOfServer ? ServerSets::weeksOfMonth : ClientSets::weeksOfMonth);
        row.daysOfWeek = set(isOfServer ? ServerSets::daysOfWeek : ClientSets::daysOfWeek);
    }
    return row;
}

static int listServerSchedules(tmTxnDesc* txn, std::vector<std::string>& names)
{
    int rc;
    for (const Schedule& row : schedules.scan(txn, rc, std::string(csServerDomain))) names.push_back(row.name);
    return rc;
}

static int sendServerSchedule(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    Schedule row{csServerDomain, name};
    return schedules.fetch(txn, row) ? -1 : sendSchedule(sess, row, csIsActive(txn, name));
}

// An active one that somebody here has defined goes on as it is.
static AdmAnswer takeServerSchedule(CcReceived& object, const Verb& verb)
{
    const ScheduleForm* const form = formOf(verb.code());
    if (!object.isFirst || !form || form < &forms[2]) return admNoRow;
    const Schedule row = readSchedule(object, *form, verb);
    Schedule old{row.domain, row.name};
    if (const AdmAnswer answer = csLockSchedule(object.txn, row.domain, row.name)) return answer;
    int rc = schedules.fetch(object.txn, old);
    if (!rc) {
        object.isKept = !object.isManaged && csIsActive(object.txn, row.name);
        if (object.isKept) {
            object.news.push_back([name = row.name] { outMsgf(CC_LOCAL_ACTIVE_ADMIN_SCHED, name); });
            return admOk;
        }
        rc = csDeleteSchedule(object.txn, old);
    }
    if (!rc || rc == tbNotFound) rc = schedules.insert(object.txn, row);
    std::vector<std::uint32_t> added;
    const bool isActive = verb[form->code == VB_AdminScheduleDef ? Server::active : ServerSets::active] == 1;
    if (!rc && isActive) rc = csAddAssociations(object.txn, row, {csServerNode}, byManager, added);
    return admAnswerOfTable(rc);
}

static AdmAnswer removeServerSchedule(tmTxnDesc* txn, const std::string& name, bool& isKept)
{
    Schedule row{csServerDomain, name};
    if (const AdmAnswer answer = csLockSchedule(txn, row.domain, name)) return answer;
    if (const int rc = schedules.fetch(txn, row)) return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
    isKept = csIsActive(txn, name);
    return isKept ? admOk : admAnswerOfTable(csDeleteSchedule(txn, row));
}

// ---- Domains -------------------------------------------------------------------------------------------------------

static int sendDomain(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    if (pmSendManagedDomain(sess, name)) return -1;
    int rc;
    for (const Schedule& row : schedules.scan(txn, rc, name))
        if (!row.isGenerated() && sendSchedule(sess, row, false)) return -1;
    return rc ? -1 : 0;
}

// Nodes here keep the schedules that they have, as long as the domain has them.
static AdmAnswer takeClientSchedule(CcReceived& object, const ScheduleForm& form, const Verb& verb)
{
    Schedule row = readSchedule(object, form, verb), old{row.domain, row.name};
    if (const AdmAnswer answer = csLockSchedule(object.txn, row.domain, row.name)) return answer;
    int rc = schedules.fetch(object.txn, old);
    if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    const bool isNew = rc == tbNotFound;
    rc = isNew ? schedules.insert(object.txn, row) : schedules.replace(object.txn, row);
    return admAnswerOfTable(rc || isNew ? rc : csPlanAnew(object.txn, row));
}

static AdmAnswer takeDomain(CcReceived& object, const Verb& verb)
{
    if (const ScheduleForm* const form = formOf(verb.code()); form && form < &forms[2] && !object.isFirst) {
        object.received.insert(textOf(object, verb[form->name]));
        return takeClientSchedule(object, *form, verb);
    }
    switch (verb.code()) {
    case VB_DomainDef:
    case VB_DomainDefV2:
    case VB_DomainDefV3: {
        ManagedDomain state{object.isManaged};
        if (!object.isFirst) return admNoRow;
        const AdmAnswer answer = pmAddManagedDomain(object.txn, pmReadDomain(object.from, verb), state);
        object.isKept = state.isKept;
        if (state.news) object.news.push_back([news = *state.news, name = object.name] { outMsgf(news, name); });
        return answer;
    }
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

static AdmAnswer endDomain(CcReceived& object)
{
    int rc;
    std::vector<Schedule> gone;
    for (const Schedule& row : schedules.scan(object.txn, rc, object.name))
        if (!row.isGenerated() && !object.received.contains(row.name)) gone.push_back(row);
    for (const Schedule& row : gone) {
        if (const AdmAnswer answer = csLockSchedule(object.txn, row.domain, row.name)) return answer;
        if (!rc) rc = csDeleteSchedule(object.txn, row);
    }
    return admAnswerOfTable(rc);
}

static AdmAnswer removeDomain(tmTxnDesc* txn, const std::string& name, bool& isKept)
{
    ManagedDomain state{true};
    const AdmAnswer answer = pmDeleteManagedDomain(txn, name, state);
    isKept = state.isKept;
    return answer == admNoDomain ? admOk : answer;
}

// ---- Scripts -------------------------------------------------------------------------------------------------------

static int listScripts(tmTxnDesc* txn, std::vector<std::string>& names) { return admMatchScripts(txn, {"*"}, names); }

static int sendScript(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    std::vector<StoredCommand> rows;
    if (admReadScript(txn, name, rows) || rows.empty()) return -1;
    for (const StoredCommand& row : rows) {
        VerbBuilder verb(VB_ScriptDef);
        verb.set(vb::ScriptDef::script, name).set(vb::ScriptDef::line, row.line).set(vb::ScriptDef::command, row.text);
        if (SmSendVerb(sess, verb)) return -1;
    }
    return 0;
}

static AdmAnswer takeScript(CcReceived& object, const Verb& verb)
{
    if (verb.code() != VB_ScriptDef) return admNoRow;
    const ScriptDeletion reason = object.isManaged ? ScriptDeletion::replacesManaged : ScriptDeletion::replacesLocal;
    if (object.isFirst)
        if (const AdmAnswer answer = admDeleteScriptObj(object.txn, object.name, reason)) return answer;
    return admAddScriptLine(object.txn, object.name, verb[vb::ScriptDef::line],
                            textOf(object, verb[vb::ScriptDef::command]));
}

static AdmAnswer removeScript(tmTxnDesc* txn, const std::string& name, bool&)
{
    return admDeleteScriptObj(txn, name, ScriptDeletion::leftProfile);
}

// ---- Option sets ---------------------------------------------------------------------------------------------------

static int optionsOf(tmTxnDesc* txn, const std::string& set, std::vector<ClientOption>& found)
{
    int rc;
    for (const ClientOption& row : clientOptions.scan(txn, rc, set)) found.push_back(row);
    return rc;
}

static int sendOptionSet(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    OptionSet set{name};
    std::vector<ClientOption> options;
    if (optionSets.fetch(txn, set) || optionsOf(txn, name, options)) return -1;
    VerbBuilder head(VB_ClientOptSetDef);
    head.set(vb::ClientOptSetDef::optionSet, name).set(vb::ClientOptSetDef::description, set.description);
    if (SmSendVerb(sess, head)) return -1;
    for (const ClientOption& row : options) {
        using namespace vb::ClientOptionDef;
        VerbBuilder verb(VB_ClientOptionDef);
        verb.set(optionSet, name).set(option, row.name).set(value, row.value);
        if (SmSendVerb(sess, verb.set(optionAttr, row.isForced).set(optionAttr2, row.number))) return -1;
    }
    return 0;
}

static int dropOptions(tmTxnDesc* txn, const std::string& set)
{
    std::vector<ClientOption> options;
    int rc = optionsOf(txn, set, options);
    for (const ClientOption& row : options)
        if (!rc) rc = clientOptions.remove(txn, row);
    return rc;
}

static AdmAnswer takeOptionSet(CcReceived& object, const Verb& verb)
{
    tmTxnDesc* const txn = object.txn;
    if (verb.code() == VB_ClientOptionDef && !object.isFirst) {
        using namespace vb::ClientOptionDef;
        ClientOption row{object.name, textOf(object, verb[option]), verb[optionAttr2], textOf(object, verb[value])};
        row.isForced = verb[optionAttr] != 0;
        row.changedBy = byManager;
        row.changed = LocalDate();
        return admAnswerOfTable(clientOptions.insert(txn, row));
    }
    if (verb.code() != VB_ClientOptSetDef || !object.isFirst) return admNoRow;
    OptionSet set{object.name};
    if (const AdmAnswer answer = admLock(txn, AdmLock::optionSet, set.name)) return answer;
    const int found = optionSets.fetch(txn, set);
    if (found && found != tbNotFound) return admAnswerOfTable(found);
    if (found)
        if (const AdmAnswer answer = admGetNextOptSetId(set.id)) return answer;
    set.description = textOf(object, verb[vb::ClientOptSetDef::description]);
    set.changedBy = byManager;
    set.changed = LocalDate();
    if (found) return admAnswerOfTable(optionSets.insert(txn, set));
    const int rc = dropOptions(txn, set.name);
    return admAnswerOfTable(rc ? rc : optionSets.replace(txn, set));
}

// Nodes can name it: it stays for them.
static AdmAnswer removeOptionSet(tmTxnDesc* txn, const std::string& name, bool& isKept)
{
    if (const AdmAnswer answer = admLock(txn, AdmLock::optionSet, name)) return answer;
    int rc;
    for (const Node& node : nodes.scan(txn, rc))
        if (node.optionSet == name) isKept = true;
    if (rc || isKept) return admAnswerOfTable(rc);
    if ((rc = dropOptions(txn, name))) return admAnswerOfTable(rc);
    rc = optionSets.remove(txn, {name});
    return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
}

// ---- Servers and their groups --------------------------------------------------------------------------------------

static int sendServer(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    using namespace vb::ServerDef;
    ServerConnect row{name};
    AdmSecret secret;
    if (serverConnects.fetch(txn, row) ||
        (!row.password.empty() && AdmDecryptPassword({row.password, row.cipher}, admNameSum(name), secret.text)))
        return -1;
    VerbBuilder verb(VB_ServerDef);
    verb.set(server, name).set(commMethod, row.method).set(hlAddress, row.highAddress).set(llAddress, row.lowAddress);
    return SmSendVerb(sess, verb.set(password, secret.text).set(url, row.url).set(description, row.description));
}

// One that somebody here has defined stays, such as the configuration manager.
static AdmAnswer takeServer(CcReceived& object, const Verb& verb)
{
    using namespace vb::ServerDef;
    if (verb.code() != VB_ServerDef || !object.isFirst) return admNoRow;
    const bool exists = serverDirectory.find(object.name) != nullptr;
    if (object.name == admGetServerName()) return admOk; // it needs no definition of itself
    object.isKept = exists && !object.isManaged;
    if (object.isKept) return admOk;
    ServerDefinition definition;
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
    admWipe(definition.password);
    admWipe(definition.nodePassword);
    return answer;
}

static AdmAnswer removeServer(tmTxnDesc* txn, const std::string& name, bool& isKept)
{
    ServerInfo info{name};
    if (const AdmAnswer answer = admLock(txn, AdmLock::server, name)) return answer;
    const int found = serverInfos.fetch(txn, info);
    if (found) return found == tbNotFound ? admOk : admAnswerOfTable(found);
    isKept = serverDirectory.usesOf(name) || !info.nodeName.empty(); // it can hold volumes of this one
    if (isKept) return admOk;
    const int rc = serverInfos.remove(txn, info);
    return admAnswerOfTable(rc ? rc : serverConnects.remove(txn, {name}));
}

static int membersOf(tmTxnDesc* txn, const std::string& group, std::vector<ServerGroupMember>& found)
{
    int rc;
    for (const ServerGroupMember& row : serverGroupMembers.scan(txn, rc, group)) found.push_back(row);
    return rc;
}

static int sendGroup(tmTxnDesc* txn, SESSDESC& sess, const std::string& name)
{
    ServerGroup group{name};
    std::vector<ServerGroupMember> members;
    if (serverGroups.fetch(txn, group) || membersOf(txn, name, members)) return -1;
    VerbBuilder head(VB_SrvGroupDef);
    if (SmSendVerb(sess, head.set(vb::SrvGroupDef::group, name).set(vb::SrvGroupDef::description, group.description)))
        return -1;
    for (const ServerGroupMember& row : members) {
        VerbBuilder verb(VB_SrvGroupMemberDef);
        if (SmSendVerb(sess,
                       verb.set(vb::SrvGroupMemberDef::group, name).set(vb::SrvGroupMemberDef::member, row.member)))
            return -1;
    }
    return 0;
}

static int dropGroup(tmTxnDesc* txn, const std::string& name)
{
    std::vector<ServerGroupMember> members;
    int rc = membersOf(txn, name, members);
    for (const ServerGroupMember& row : members)
        if (!rc) rc = serverGroupMembers.remove(txn, row);
    if (!rc) rc = serverGroups.remove(txn, {name});
    return rc == tbNotFound ? int{tbOk} : rc;
}

static AdmAnswer takeGroup(CcReceived& object, const Verb& verb)
{
    const Date now = LocalDate();
    if (verb.code() == VB_SrvGroupMemberDef && !object.isFirst)
        return admAnswerOfTable(serverGroupMembers.insert(
            object.txn, {object.name, textOf(object, verb[vb::SrvGroupMemberDef::member]), now, byManager}));
    if (verb.code() != VB_SrvGroupDef || !object.isFirst) return admNoRow;
    if (const AdmAnswer answer = admLock(object.txn, AdmLock::server, object.name)) return answer;
    object.isKept = serverDirectory.find(object.name) != nullptr; // a name is that of a server or of a group
    if (object.isKept) return admOk;
    if (const int rc = dropGroup(object.txn, object.name)) return admAnswerOfTable(rc);
    return admAnswerOfTable(serverGroups.insert(
        object.txn, {object.name, textOf(object, verb[vb::SrvGroupDef::description]), now, byManager}));
}

static AdmAnswer removeGroup(tmTxnDesc* txn, const std::string& name, bool&)
{
    if (const AdmAnswer answer = admLock(txn, AdmLock::server, name)) return answer;
    return admAnswerOfTable(dropGroup(txn, name));
}

// ---- All of them ---------------------------------------------------------------------------------------------------

const CcObjectKind& ccObjectKind(CcType type)
{
    static constexpr CcObjectKind kinds[] = {
        {CcType::administrator, listAdmins, sendAdmin, takeAdmin, removeAdmin},
        {CcType::domain, listOf<policyDomains>, sendDomain, takeDomain, removeDomain, endDomain},
        {CcType::adminSchedule, listServerSchedules, sendServerSchedule, takeServerSchedule, removeServerSchedule},
        {CcType::script, listScripts, sendScript, takeScript, removeScript},
        {CcType::optionSet, listOf<optionSets>, sendOptionSet, takeOptionSet, removeOptionSet},
        {CcType::server, listOf<serverConnects>, sendServer, takeServer, removeServer},
        {CcType::serverGroup, listOf<serverGroups>, sendGroup, takeGroup, removeGroup}};
    return kinds[static_cast<std::size_t>(type) - 1];
}

// The tables of the web interface.
#include "accounts/admin.h"
#include "kernel/strings.h"
#include "profiles/cc.h"
#include "web/id.h"

const Table<IdGroup> idGroups{
    "Interface.Groups",
    1,
    {&IdGroup::name, &IdGroup::title, &IdGroup::icon, &IdGroup::help, &IdGroup::isUnchanged, nullptr, nullptr}};
const Table<IdGroupMember> idGroupMembers{"Interface.GroupMembers",
                                          2,
                                          {&IdGroupMember::group, &IdGroupMember::sequence, &IdGroupMember::name,
                                           &IdGroupMember::type, nullptr, nullptr, nullptr, nullptr}};
const Table<IdClass> idClasses{"Interface.Classes",
                               1,
                               {&IdClass::name, &IdClass::isComplex, &IdClass::title, &IdClass::table, &IdClass::keys,
                                &IdClass::parentClasses, &IdClass::parentColumns, &IdClass::attributes, &IdClass::where,
                                &IdClass::classIcon, &IdClass::objectIcon, &IdClass::singleObject,
                                &IdClass::singleOperation, &IdClass::openAction, &IdClass::textLines,
                                &IdClass::descriptions, &IdClass::classHelp, &IdClass::objectHelp, &IdClass::link}};
const Table<IdClassContent> idClassContents{
    "Interface.ClassContents",
    3,
    {&IdClassContent::container, &IdClassContent::sequence, &IdClassContent::name, nullptr, nullptr, nullptr, nullptr}};
const Table<IdClassOp> idClassOps{"Interface.ClassOps",
                                  2,
                                  {&IdClassOp::ofClass, &IdClassOp::sequence, &IdClassOp::name, &IdClassOp::kind,
                                   &IdClassOp::title, &IdClassOp::rights, &IdClassOp::icon, &IdClassOp::help, nullptr,
                                   nullptr, nullptr}};
const Table<IdOpParm> idOpParms{"Interface.ClassOpParms",
                                3,
                                {&IdOpParm::ofClass, &IdOpParm::operation, &IdOpParm::sequence, &IdOpParm::name,
                                 &IdOpParm::input, &IdOpParm::value, &IdOpParm::length, &IdOpParm::usual,
                                 &IdOpParm::format, &IdOpParm::title, nullptr, nullptr, nullptr, nullptr}};
const Table<IdTask> idTasks{"Interface.Tasks",
                            1,
                            {&IdTask::name, &IdTask::title, &IdTask::ofClass, &IdTask::icon, &IdTask::intro,
                             &IdTask::help, nullptr, nullptr, nullptr, nullptr}};
const Table<IdTaskMember> idTaskMembers{"Interface.TaskMembers",
                                        2,
                                        {&IdTaskMember::task, &IdTaskMember::sequence, &IdTaskMember::name,
                                         &IdTaskMember::type, nullptr, nullptr, nullptr, nullptr}};

TbRc idDeleteAll(TmTxnDesc* txn)
{
    TbRc rc = tbOk;
    const auto clearAll = [&](const auto&... tables) { (void)((rc = tables.removeAll(txn), rc == tbOk) && ...); };
    clearAll(idGroups, idGroupMembers, idClasses, idClassContents, idClassOps, idOpParms, idTasks, idTaskMembers);
    return rc;
}

TbRc idKeepAll(TmTxnDesc* txn)
{
    IdGroup main;
    const TbRc rc = idGetGroup(txn, idMainGroup, main);
    if (rc || !std::exchange(main.isUnchanged, false)) return rc == tbNotFound ? tbOk : rc;
    return idGroups.update(txn, main, &IdGroup::isUnchanged);
}

std::vector<std::string> idList(std::string_view list)
{
    std::vector<std::string> items;
    for (std::string_view item; strNextCommaItem(list, item);)
        if (!item.empty()) items.emplace_back(item);
    return items;
}

// Whether this server shows an element. Names with "_CM" are for configuration managers, "_MS" for other servers.
static bool isShown(TmTxnDesc* txn, std::string_view name)
{
    const auto has = [name](std::string_view part) { return name.find(part) != std::string_view::npos; };
    if (!has("_CM") && !has("_MS")) return !has("-$HIDE");
    CcRole role;
    return ccReadRole(txn, role) == tbOk && !has(role.isManager ? "_MS" : "_CM") && !has("-$HIDE");
}

// ---- Finding one definition ----------------------------------------------------------------------------------------

template <typename Row> static TbRc fetch(TmTxnDesc* txn, const Table<Row>& table, std::string_view name, Row& row)
{
    row = {};
    row.name = strUpper(name);
    return table.fetch(txn, row);
}

TbRc idGetGroup(TmTxnDesc* txn, std::string_view name, IdGroup& group) { return fetch(txn, idGroups, name, group); }
TbRc idClassQuery(TmTxnDesc* txn, std::string_view name, IdClass& found) { return fetch(txn, idClasses, name, found); }
TbRc idTaskQuery(TmTxnDesc* txn, std::string_view name, IdTask& task) { return fetch(txn, idTasks, name, task); }

TbRc idGetOp(TmTxnDesc* txn, std::string_view ofClass, std::string_view name, IdClassOp& operation)
{
    TbRc rc;
    for (const IdClassOp& found : idClassOps.scan(txn, rc, strUpper(ofClass))) {
        if (found.name != strUpper(name)) continue;
        operation = found;
        return tbOk;
    }
    return rc ? rc : tbNotFound;
}

// ---- Members and contents ------------------------------------------------------------------------------------------

static TbRc fetchEntry(TmTxnDesc* txn, IdEntry& entry)
{
    const auto take = [&entry](TbRc rc, const auto& found) {
        entry.title = found.title;
        return rc;
    };
    if (entry.type == IdMember::group) {
        IdGroup group;
        return take(idGetGroup(txn, entry.name, group), group);
    }
    if (entry.type == IdMember::ofClass) {
        IdClass found;
        return take(idClassQuery(txn, entry.name, found), found);
    }
    IdTask task;
    return take(idTaskQuery(txn, entry.name, task), task);
}

bool idIsManagedServer(TmTxnDesc* txn)
{
    CcRole role;
    return ccReadRole(txn, role) == tbOk && !role.manager.empty();
}

// False: the task has an operation that is not for managed objects.
static bool isPossible(TmTxnDesc* txn, const std::string& name, int levels = 10) // a task can contain itself
{
    IdTask task;
    TbRc rc = idTaskQuery(txn, name, task);
    for (const IdTaskMember& member : idTaskMembers.scan(txn, rc, task.name)) {
        IdClassOp operation;
        const bool isTask = member.type == IdTaskStep::task;
        if (isTask && levels && !isPossible(txn, member.name, levels - 1)) return false;
        if (!isTask && idGetOp(txn, task.ofClass, member.name, operation) == tbOk &&
            operation.kind == IdOpKind::forUnmanaged)
            return false;
    }
    return true;
}

// A missing element is skipped; DAUDIT reports it.
static TbRc addEntry(TmTxnDesc* txn, IdMember type, const std::string& name, std::vector<IdEntry>& entries)
{
    if (!isShown(txn, name)) return tbOk;
    if (type == IdMember::task && idIsManagedServer(txn) && !isPossible(txn, name)) return tbOk;
    IdEntry entry{type, name};
    const TbRc rc = fetchEntry(txn, entry);
    if (rc == tbOk) entries.push_back(entry);
    return rc == tbNotFound ? tbOk : rc;
}

TbRc idGetGroupMembers(TmTxnDesc* txn, std::string_view group, std::vector<IdEntry>& members)
{
    TbRc rc;
    for (const IdGroupMember& member : idGroupMembers.scan(txn, rc, strUpper(group)))
        if (const TbRc failed = addEntry(txn, member.type, member.name, members)) return failed;
    return rc;
}

TbRc idClassQueryContents(TmTxnDesc* txn, std::string_view container, std::vector<IdEntry>& classes)
{
    TbRc rc;
    for (const IdClassContent& content : idClassContents.scan(txn, rc, strUpper(container)))
        if (const TbRc failed = addEntry(txn, IdMember::ofClass, content.name, classes)) return failed;
    return rc;
}

// ---- Operations ----------------------------------------------------------------------------------------------------

// The rights that decide which operations are offered. The commands themselves check the exact rights.
static std::uint8_t rightsOf(const IdWho& who, bool inFull)
{
    const std::string& name = who.administrator;
    if (name == serverConsole || admAuthSystem(name) == admOk) return idAnybody;
    std::uint8_t rights = 0;
    if ((inFull ? admAuthPolicy(name) : admAuthAnyPolicy(name)) == admOk) rights |= idPolicy;
    if ((inFull ? admAuthStorage(name) : admAuthAnyStorage(name)) == admOk) rights |= idStorage;
    if (admAuthAnalyst(name) == admOk) rights |= idAnalyst;
    if (admAuthOperator(name) == admOk) rights |= idOperator;
    if (!who.node.empty() && admAuthOwner(name, who.node) == admOk) rights |= idOwner;
    if (who.object == name) rights |= idSelf;
    return rights;
}

static bool mayUse(std::uint8_t needed, std::uint8_t held)
{
    return needed == idAnybody || needed == idSelf || needed & held;
}

TbRc idClassQueryOps(TmTxnDesc* txn, std::string_view ofClass, const IdWho& who, std::vector<IdClassOp>& operations)
{
    const std::uint8_t inPart = rightsOf(who, false), inFull = rightsOf(who, true);
    TbRc rc;
    for (const IdClassOp& operation : idClassOps.scan(txn, rc, strUpper(ofClass))) {
        const std::uint8_t held = operation.rights & idInFull ? inFull : inPart;
        if (isShown(txn, operation.name) && mayUse(operation.rights, held)) operations.push_back(operation);
    }
    return rc;
}

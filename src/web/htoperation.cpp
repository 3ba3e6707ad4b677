// Pages with the forms of operations and tasks.
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/htpages.h"

// ---- Operations ----------------------------------------------------------------------------------------------------

// After these commands the object may have another name, or be gone.
static bool endsObject(const std::vector<IdField>& fields)
{
    if (fields.empty()) return false;
    const std::string& verb = fields.front().parm.name;
    return verb == "RENAME" || verb == "REMOVE" || verb == "DELETE" || verb == "CANCEL" || verb == "CHECKOUT";
}

void htOperationPage(HtPage& page, TmTxnDesc* txn)
{
    const bool isForObject = page.at.endsIn(HtType::object, 1);
    const HtElement* const ofClass = page.at.last(isForObject ? 2 : 1);
    if (!ofClass || ofClass->type != HtType::ofClass) return ht404Page(page);
    const std::string object = isForObject ? page.at.last(1)->name : "";
    IdClassOp operation;
    std::vector<IdField> fields;
    if (const TbRc rc = idGetOp(txn, ofClass->name, page.at.last()->name, operation))
        return htErrorPage(page, rc == tbNotFound);
    const IdPlace place{page.visitor.administrator(), object, htContext2ParentList(page.at)};
    const IdRc rc = idOpQueryParms(txn, operation, place, fields);
    if (rc != IdRc::ok) return htErrorPage(page, rc == IdRc::notFound);
    const std::string title = idTitle(operation.title, operation.name);
    page.begin(htTitleFor(title, object));
    htWriteHelp(page, operation.help);
    generateForm(page, fields, page.at.without(isForObject && endsObject(fields) ? 2 : 1), title);
}

// ---- Tasks ---------------------------------------------------------------------------------------------------------

namespace
{
struct Task {
    IdTask task;
    std::vector<IdTaskMember> members;
    std::vector<IdClassOp> operations; // of the members that are no tasks
};
} // namespace

static TbRc readTask(TmTxnDesc* txn, std::string_view name, Task& task)
{
    if (const TbRc rc = idTaskQuery(txn, name, task.task)) return rc;
    TbRc rc;
    for (const IdTaskMember& member : idTaskMembers.scan(txn, rc, task.task.name)) {
        task.members.push_back(member);
        if (member.type == IdTaskStep::task) continue;
        IdClassOp operation;
        if (const TbRc failed = idGetOp(txn, task.task.ofClass, member.name, operation)) {
            outDiagf(HERE, "Invalid task member %s for task %s.~", member.name.c_str(), task.task.name.c_str());
            return failed == tbNotFound ? tbNoTable : failed;
        }
        task.operations.push_back(operation);
    }
    return rc;
}

static void begin(HtPage& page, const IdTask& task, const std::string& object = {})
{
    page.begin(htTitleFor(idTitle(task.title, task.name), object));
    htWriteHelp(page, task.help);
    if (task.intro) page.paragraph(Message<>{static_cast<std::uint16_t>(task.intro)});
}

static void listTasks(HtPage& page, TmTxnDesc* txn, const Task& task)
{
    std::vector<IdEntry> steps;
    for (const IdTaskMember& member : task.members) {
        IdTask step;
        if (member.type != IdTaskStep::task || idTaskQuery(txn, member.name, step) != tbOk) continue;
        steps.push_back({IdMember::task, step.name, step.title});
    }
    begin(page, task.task);
    htWriteEntries(page, page.at, steps);
}

static void chooseObject(HtPage& page, TmTxnDesc* txn, const Task& task, const IdClass& ofClass)
{
    IdObjects objects;
    if (idClassQueryObjects(txn, ofClass, {page.visitor.administrator(), {}, {}, page.at.view}, objects) != IdRc::ok)
        return htErrorPage(page);
    begin(page, task.task);
    htWriteSearch(page, objects);
    htListObjects(page, ofClass.name, objects);
}

static void writeSteps(HtPage& page, TmTxnDesc* txn, const Task& task)
{
    const bool hasObject = page.at.endsIn(HtType::object, 1);
    const std::string object = hasObject ? page.at.last(1)->name : "";
    const IdPlace place{page.visitor.administrator(), object, htContext2ParentList(page.at)};
    std::vector<IdField> fields;
    for (const IdClassOp& operation : task.operations) {
        if (!fields.empty()) fields.push_back({IdOpParm{.name = "$COMMAND", .input = IdInput::command}, {}, {}});
        if (const IdRc rc = idOpQueryParms(txn, operation, place, fields); rc != IdRc::ok)
            return htErrorPage(page, rc == IdRc::notFound);
    }
    begin(page, task.task, object);
    generateForm(page, fields, page.at.without(1), outGetMsgText(HT_FINISH_TEXT));
}

void htTaskPage(HtPage& page, TmTxnDesc* txn)
{
    Task task;
    if (const TbRc rc = readTask(txn, page.at.last()->name, task)) return htErrorPage(page, rc == tbNotFound);
    IdClass ofClass;
    if (!task.task.ofClass.empty())
        if (const TbRc rc = idClassQuery(txn, task.task.ofClass, ofClass)) return htErrorPage(page, rc == tbNotFound);
    if (task.members.empty()) {
        if (ofClass.name.empty()) return ht404Page(page);
        HtPage objects(page.output, page.visitor, page.at.without(1).with(HtType::ofClass, ofClass.name));
        return htElementPage(objects);
    }
    if (task.operations.size() < task.members.size()) return listTasks(page, txn, task);
    const bool isForObject = idIsObjectOp(task.operations.front().kind);
    for (const IdClassOp& operation : task.operations)
        if (idIsObjectOp(operation.kind) != isForObject) {
            outDiagf(HERE, "Task members for task %s have inconsistent object/class types.~", task.task.name.c_str());
            return htErrorPage(page);
        }
    if (isForObject && !ofClass.singleObject && !page.at.endsIn(HtType::object, 1))
        return chooseObject(page, txn, task, ofClass);
    writeSteps(page, txn, task);
}

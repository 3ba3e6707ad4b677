// DAUDIT reports errors in the definitions of the web interface.
#include <algorithm>
#include <set>

#include "command/command.h"
#include "db/tm.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "web/id.h"

namespace
{
using Names = std::set<std::string, std::less<>>;

class Audit
{
public:
    Audit(TmTxnDesc* txn, const AdmCmdDesc& cmd) : txn(txn), out(cmd.out), administrator(cmd.administrator) {}
    [[nodiscard]] bool run();

private:
    template <typename Row> std::vector<Row> read(const Table<Row>& table);
    void finding(const std::string& text);
    void title(const std::string& what, std::uint32_t number);
    const IdClass* findClass(const std::string& name) const;
    const IdClassOp* findOp(const std::string& ofClass, const std::string& name) const;
    void checkGroups();
    void checkGroupMembers();
    void checkClasses();
    void checkTable(const IdClass& one);
    void checkOpenAction(const IdClass& one);
    void checkContents();
    void checkTasks();
    void checkTaskMembers();
    void checkOperations();
    void checkParameters();
    void checkParameter(const IdOpParm& parm, const std::string& named);
    void checkSelect(const std::string& named, const char* what, const std::string& text);

    TmTxnDesc* const txn;
    OutStreamDesc* const out;
    const std::string administrator;
    bool isSound = true;
    std::vector<IdGroup> groups;
    std::vector<IdGroupMember> members;
    std::vector<IdClass> classes;
    std::vector<IdClassContent> contents;
    std::vector<IdTask> tasks;
    std::vector<IdTaskMember> steps;
    std::vector<IdClassOp> operations;
    std::vector<IdOpParm> parameters;
    Names groupNames, taskNames;
};
} // namespace

template <typename Row> std::vector<Row> Audit::read(const Table<Row>& table)
{
    std::vector<Row> rows;
    if (table.list(txn, rows) != tbOk) finding(std::string(table.name) + " cannot be read.");
    return rows;
}

void Audit::finding(const std::string& text)
{
    isSound = false;
    outTextLogf(out, IDL_AUDIT_ERROR, text);
}

void Audit::title(const std::string& what, std::uint32_t number)
{
    TRACE(ID, "Looking up message number %u", number);
    const std::string text = outGetMsgText(Message<>{static_cast<std::uint16_t>(number)});
    if (text.starts_with("<<")) finding(what + " text is not a valid message.");
}

const IdClass* Audit::findClass(const std::string& name) const
{
    for (const IdClass& one : classes)
        if (one.name == name) return &one;
    return nullptr;
}

const IdClassOp* Audit::findOp(const std::string& ofClass, const std::string& name) const
{
    for (const IdClassOp& operation : operations)
        if (operation.ofClass == ofClass && operation.name == name) return &operation;
    return nullptr;
}

// ---- Groups --------------------------------------------------------------------------------------------------------

template <typename Rows, typename Row, typename Type>
static bool isMember(const Rows& rows, const std::string& name, Type Row::*type, Type wanted)
{
    for (const Row& row : rows)
        if (row.name == name && row.*type == wanted) return true;
    return false;
}

void Audit::checkGroups()
{
    for (const IdGroup& group : groups) {
        if (group.name != idMainGroup && !isMember(members, group.name, &IdGroupMember::type, IdMember::group))
            finding("Group " + group.name + " is an Orphan - NOT a member of any other group.");
        if (group.title != idNoTitle) title("Group " + group.name + " title", group.title);
    }
}

void Audit::checkGroupMembers()
{
    static constexpr const char* words[] = {"group", "class", "task"};
    for (const IdGroupMember& member : members) {
        const auto type = static_cast<std::size_t>(member.type);
        const std::string named = "Group " + member.group + " member " + member.name;
        if (!groupNames.contains(member.group))
            finding("Group " + member.group + " in the group Members Table does not exist.");
        else if (type >= std::size(words))
            finding(named + " does not have a valid member type: " + std::to_string(type) + ".");
        else if (member.type == IdMember::group     ? !groupNames.contains(member.name)
                 : member.type == IdMember::ofClass ? !findClass(member.name)
                                                    : !taskNames.contains(member.name))
            finding(named + " (" + words[type] + ") in the group Members Table does not exist.");
    }
}

// ---- Classes -------------------------------------------------------------------------------------------------------

void Audit::checkTable(const IdClass& one)
{
    const std::string named = "Class " + one.name;
    if (!idTableExists(one.table)) return finding(named + " does not have a valid instance table name.");
    const std::pair<const std::string&, const char*> lists[] = {{one.keys, " instance key column(s)."},
                                                                {one.attributes, " attribute columns."},
                                                                {one.descriptions, " description column."},
                                                                {one.link, " link column."},
                                                                {one.parentColumns, " parent columns."}};
    for (const auto& [list, what] : lists)
        if ((&list == &one.keys && list.empty() && !one.singleObject) || !idColumnsExist(one.table, idList(list)))
            finding(named + " does not have a valid" + what);
    const IdNames parents = idList(one.parentClasses);
    for (const std::string& parent : parents)
        if (!findClass(parent)) finding(named + " parent class " + parent + " is NOT defined.");
    if (parents.size() != idList(one.parentColumns).size())
        finding(named + " does not have the same number of parent columns and parent classes specified.");
}

void Audit::checkOpenAction(const IdClass& one)
{
    const std::string named = "Class " + one.name + " has an OPENACTION specified";
    if (one.singleObject) finding(named + ": SINGLEOBJECT cannot be set to TRUE.");
    if (one.singleOperation) finding(named + ": SINGLEOPERATION cannot be set to TRUE.");
    for (const IdClassOp& operation : operations)
        if (operation.ofClass == one.name && operation.kind == IdOpKind::forObject)
            finding(named + " but has an OBJECT operation (" + operation.name +
                    "): Only CLASS or CONSTRUCTOR operations may be specified for classes that have an OPENACTION.");
}

void Audit::checkClasses()
{
    for (const IdClass& one : classes) {
        const std::string named = "Class " + one.name;
        const auto contained = std::count_if(contents.begin(), contents.end(), [&one](const IdClassContent& content) {
            return content.container == one.name;
        });
        const auto count = std::count_if(operations.begin(), operations.end(),
                                         [&one](const IdClassOp& operation) { return operation.ofClass == one.name; });
        if (one.isComplex && !contained)
            finding("Unable to locate contained classes for complex class " + one.name + ".");
        if (one.title != idNoTitle) title(named + " title", one.title);
        if (one.singleOperation && !one.singleObject)
            finding(named + " has SINGLEOP specified, but does not have SINGLEOBJECT specified.");
        if (one.singleOperation && count != 1)
            finding(named + " is a SINGLEOP class but has " +
                    (count ? "more than one operation specified." : "no operations specified."));
        if (!one.singleOperation && one.openAction.empty()) checkTable(one);
        if (!one.openAction.empty()) checkOpenAction(one);
    }
}

void Audit::checkContents()
{
    for (const IdClassContent& content : contents) {
        const IdClass* const container = findClass(content.container);
        if (!container)
            finding("Cannot query class " + content.container + " in the class containers table.");
        else if (!container->isComplex)
            finding("Class " + content.container +
                    " is NOT a complex class but is listed as such in the class containers table.");
        else if (!findClass(content.name))
            finding("Class " + content.name + " contained in class " + content.container + " does not exist.");
    }
}

// ---- Tasks ---------------------------------------------------------------------------------------------------------

void Audit::checkTasks()
{
    for (const IdTask& task : tasks) {
        const std::string named = "Task " + task.name;
        if (!isMember(members, task.name, &IdGroupMember::type, IdMember::task) &&
            !isMember(steps, task.name, &IdTaskMember::type, IdTaskStep::task))
            finding(named + " is an Orphan - NOT a member of any other group or task.");
        title(named + " title", task.title);
        if (task.intro) title(named + " intro", task.intro);
        if (!task.ofClass.empty() && !findClass(task.ofClass))
            finding(named + " references class " + task.ofClass + ", but that class does not exist.");
        const bool hasSteps = std::any_of(steps.begin(), steps.end(),
                                          [&task](const IdTaskMember& step) { return step.task == task.name; });
        if (!hasSteps && task.ofClass.empty()) finding(named + " has no task members.");
    }
}

void Audit::checkTaskMembers()
{
    std::string current;
    std::optional<bool> isForObject;
    for (const IdTaskMember& step : steps) {
        const std::string named = "Task " + step.task + " member " + step.name;
        if (std::exchange(current, step.task) != step.task) isForObject.reset();
        const auto task =
            std::find_if(tasks.begin(), tasks.end(), [&step](const IdTask& one) { return one.name == step.task; });
        if (task == tasks.end()) {
            finding("Task " + step.task + " in the task Members Table does not exist.");
            continue;
        }
        if (step.type == IdTaskStep::task) {
            if (!taskNames.contains(step.name)) finding(named + " (task) in the task Members Table does not exist.");
            continue;
        }
        const IdClassOp* const operation = findOp(task->ofClass, step.name);
        if (task->ofClass.empty())
            finding(named + " (op) is an operation member but the task is not associated with any class.");
        else if (!operation)
            finding(named + " (op) in the task Members Table does not exist.");
        else if (isForObject.value_or(idIsObjectOp(operation->kind)) != idIsObjectOp(operation->kind))
            finding(named + " (op) is not consistent with other task members - all members MUST be either object or "
                            "class operations.");
        else
            isForObject = idIsObjectOp(operation->kind);
    }
}

// ---- Operations ----------------------------------------------------------------------------------------------------

void Audit::checkOperations()
{
    static constexpr IdOpKind kinds[] = {IdOpKind::forClass, IdOpKind::forObject, IdOpKind::constructor,
                                         IdOpKind::forManaged, IdOpKind::forUnmanaged};
    for (const IdClassOp& operation : operations) {
        const std::string named = "Class " + operation.ofClass + " operation " + operation.name;
        if (!findClass(operation.ofClass))
            finding("Class " + operation.ofClass + " for operation " + operation.name + " does not exist.");
        title(named + " title", operation.title);
        if (std::find(std::begin(kinds), std::end(kinds), operation.kind) == std::end(kinds))
            finding(named + " is an invalid operator type.");
        if (!(operation.rights & (idSystem | idPolicy | idStorage | idAnalyst | idOperator | idSelf)))
            finding(named + " is an invalid authority type " + std::to_string(operation.rights) + ".");
    }
}

// Tests the statement with 0 for all values that a page would fill in.
void Audit::checkSelect(const std::string& named, const char* what, const std::string& text)
{
    if (!idIsSelect(text)) return;
    const IdPlace place{administrator, "0", IdNames(5, "0")};
    const std::optional<std::string> statement = idSubstituteNames(text, place);
    const auto none = [](const IdRow&) { return false; };
    if (!statement || !idExecSQL(txn, administrator, *statement, none))
        finding(named + what + " is not a valid SQL SELECT statement.");
}

void Audit::checkParameter(const IdOpParm& parm, const std::string& named)
{
    if (parm.format > IdFormat::positional) finding(named + " is an invalid format type.");
    if (parm.input > IdInput::information) finding(named + " is an invalid operator type.");
    if ((parm.input == IdInput::text || parm.input == IdInput::password) && parm.length < 1)
        finding(named + " is an INPUT type but has an invalid length.");
    if (parm.input == IdInput::information && parm.title == idNoTitle)
        finding(named + " is an INFORMATIONAL parameter but does not have a message number specified for the title.");
    checkSelect(named, " VALUE", parm.value);
    checkSelect(named, " DEFAULT", parm.usual);
    if (parm.title != idNoTitle) title(named + " title", parm.title);
}

void Audit::checkParameters()
{
    for (const IdOpParm& parm : parameters) {
        if (!findOp(parm.ofClass, parm.operation))
            finding("Operation " + parm.operation + " for class " + parm.ofClass + ", parameter " + parm.name +
                    " does not exist.");
        checkParameter(parm, "Class " + parm.ofClass + " operation " + parm.operation + " parameter " + parm.name);
    }
}

// ---- The complete audit --------------------------------------------------------------------------------------------

bool Audit::run()
{
    groups = read(idGroups);
    members = read(idGroupMembers);
    classes = read(idClasses);
    contents = read(idClassContents);
    tasks = read(idTasks);
    steps = read(idTaskMembers);
    operations = read(idClassOps);
    parameters = read(idOpParms);
    for (const IdGroup& group : groups) groupNames.insert(group.name);
    for (const IdTask& task : tasks) taskNames.insert(task.name);

    static constexpr std::pair<Message<>, void (Audit::*)()> checks[] = {
        {IDL_AUDIT_DRIVER_GROUP, &Audit::checkGroups},   {IDL_AUDIT_DRIVER_GROUP_MEMBER, &Audit::checkGroupMembers},
        {IDL_AUDIT_DRIVER_CLASS, &Audit::checkClasses},  {IDL_AUDIT_DRIVER_CLASS_CONTAINER, &Audit::checkContents},
        {IDL_AUDIT_DRIVER_TASKS, &Audit::checkTasks},    {IDL_AUDIT_DRIVER_TASK_MEMBER, &Audit::checkTaskMembers},
        {IDL_AUDIT_DRIVER_OPS, &Audit::checkOperations}, {IDL_AUDIT_DRIVER_OP_PARMS, &Audit::checkParameters}};
    for (const auto& [message, check] : checks) {
        outMsgf(message);
        (this->*check)();
    }
    return isSound;
}

static AdmRc audit(AdmCmdDesc& cmd)
{
    outMsgf(IDL_AUDIT_START);
    TmTxn txn(HERE);
    const bool isSound = Audit(txn, cmd).run();
    outTextLogf(cmd.out, isSound ? IDL_AUDIT_END : IDL_AUDIT_FAILED);
    return isSound ? RC_OK : RC_ERROR;
}

static const AdmCommands commands{{"DAUDIT", audit}};

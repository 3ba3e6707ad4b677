// The commands that define the contents of the web interface.
#include <atomic>

#include "command/change.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/web.h"
#include "output/stream.h"
#include "web/htpage.h"
#include "web/id.h"

// Shared by the whole process, not kept for each session. Once idSetQuietMode sets it, it stays
// set, and store() then omits its success line. Refusals, "already Exists" messages and warnings
// are still printed.
static std::atomic<bool> isQuiet; // definitions are not confirmed

// ---- Values --------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestName = 30, longestFile = 256, longestText = 1949;

// The returned checker keeps a reference to `to`, so the variable must live until the operands
// have been read. The limit applies to the trimmed text. A refused value has already been written
// to `to`, so callers must give up on failure and not use it.
static AdmValue aCapital(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = strUpper(strTrim(text));
        return !to.empty() && to.size() <= longest;
    };
}

static AdmValue aWebName(std::string& to) { return aCapital(to, longestName); }
static AdmValue aFile(std::string& to) { return aCapital(to, longestFile); }
static AdmValue aTitle(std::uint32_t& to) { return aNumber(to, 1, 65535); }
// A negative number leaves `to` empty, exactly as if SEQUENCE had been omitted, and takeSequence
// then picks the number. SEQUENCE=7 gives 7, SEQUENCE=-1 gives no value.
static AdmValue aSequence(std::optional<std::uint32_t>& to) // negative: the number after the last one
{
    // The minus sign has to be tested first, because the range of aNumber begins at 0. Only the
    // first character decides.
    return [&to](std::string_view text) { return text.starts_with('-') || aNumber(to, 0, UINT32_MAX)(text); };
}

static AdmValue aColumnList(std::string& to)
{
    return [&to](std::string_view text) {
        // Rebuilds the list in one form, in capitals with a single comma between items: A and B
        // become "A,B". Items are appended, so `to` must be empty at the start. The limit is
        // applied to the joined text, not to the text as typed.
        for (const std::string& item : idList(strUpper(text))) to += (to.empty() ? "" : ",") + item;
        return to.size() <= longestText;
    };
}

// The length, 9 with the parenthesis, is also used to cut off the lower-case spelling, so both
// spellings must stay equally long.
static constexpr std::string_view preserve = "PRESERVE(";

// Converts the text to capitals, unless it is given as PRESERVE(text).
static AdmValue aStatement(std::string& to)
{
    return [&to](std::string_view text) {
        // Just these two spellings count. With a mixed one such as "Preserve(", the whole text is
        // converted to capitals, the word included.
        const bool isKept = text.starts_with(preserve) || text.starts_with("preserve(");
        const std::string_view inside = text.substr(isKept ? preserve.size() : 0);
        // Searching for the last parenthesis keeps inner ones: PRESERVE(f(x)) gives f(x). Whatever
        // follows the last one is dropped. Without a closing parenthesis, rfind gives npos and the
        // rest of the text is taken.
        to = isKept ? std::string(inside.substr(0, inside.rfind(')'))) : strUpper(text);
        return to.size() <= longestText;
    };
}

// When this returns true the message is already printed, so the caller just returns RC_SYNTAX.
static bool isTooShort(const AdmCmdDesc& cmd, std::size_t tokens)
{
    if (cmd.tokens.size() >= tokens) return false;
    outTextf(cmd.out, ADM_MISSING_ARG, cmd.name);
    return true;
}

// Prints the fault and gives the code to return, so that a caller can end with one statement. It
// is also used inside the checks passed to store(), where the code keeps the insert from running.
static AdmRc refuse(const AdmCmdDesc& cmd, const std::string& fault)
{
    outPrintf(cmd.out, "%s: %s~", cmd.name.c_str(), fault.c_str());
    return RC_SYNTAX;
}

// ---- Storing -------------------------------------------------------------------------------------------------------

namespace
{
// `what` and `name` serve the message about a duplicate, `done` the confirmation. All three are
// built before the transaction begins, so they cannot hold anything found in it, such as a
// sequence number chosen by takeSequence.
struct Stored { // texts for messages about a definition
    std::string what, name, done;
};
} // namespace

// Turns the result of a table into the answer of the command. A duplicate gets its own text and
// RC_EXISTS; the other failures share the general answers.
static AdmRc tellResult(const AdmCmdDesc& cmd, const Stored& stored, TbRc rc)
{
    switch (rc) {
    // Nothing is printed here, because store() confirms the definition later, when the result of
    // the whole change is known.
    case tbOk:
        return RC_OK;
    case tbExists:
        outPrintf(cmd.out, "%s %s already Exists.~", stored.what.c_str(), stored.name.c_str());
        return RC_EXISTS;
    default:
        return admReply(cmd, admAnswerOfTable(rc));
    }
}

// The common path of the DDEFINE commands: check, idKeepAll and insert run in this order within
// one change. `check` must print its own message, since its code is returned as it stands, whereas
// `insert` just returns a table result and leaves the message to tellResult.
static AdmRc store(const AdmCmdDesc& cmd, const Stored& stored, const std::function<TbRc(TmTxnDesc*)>& insert,
                   const std::function<AdmRc(TmTxnDesc*)>& check = nullptr)
{
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc fault = check ? check(change) : RC_OK) return fault;
        // If this fails, `insert` is not called and the failure is reported as though it came from
        // the insert.
        const TbRc failed = idKeepAll(change);
        return tellResult(cmd, stored, failed ? failed : insert(change));
    });
    // The confirmation waits for the result of admChange, so a change that fails after the insert
    // succeeded is not reported as done.
    if (rc == RC_OK && !isQuiet) outPrintf(cmd.out, "%s: %s~", cmd.name.c_str(), stored.done.c_str());
    return rc;
}

static std::string titled(std::uint32_t title) { return "with title \"" + idTitle(title, "") + "\""; }

// `key` sets the scope of the numbering: the group for its members, the class for its operations,
// class and operation for parameters, the task for its steps. It must be called in the transaction
// of the insert that uses the number. A number that was given is taken as it is, without asking
// whether another row has it.
template <typename Row, typename... Key>
static TbRc takeSequence(TmTxnDesc* txn, const Table<Row>& table, std::optional<std::uint32_t> given,
                         std::uint32_t& sequence, const Key&... key)
{
    if (!given) return idNextSequence(txn, table, sequence, key...);
    sequence = *given;
    return tbOk;
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static AdmRc idDefineGroup(AdmCmdDesc& cmd)
{
    // The name set here stays in force when the command names no group, so the definition then
    // applies to the main group.
    IdGroup group{.name = idMainGroup};
    if (isTooShort(cmd, 3)) return RC_SYNTAX;
    if (const AdmRc rc = admOperands(
            cmd, 0, {aWebName(group.name)},
            {{"TITLE", aTitle(group.title)}, {"ICON", aFile(group.icon)}, {"HELP", aText(group.help, longestFile)}}))
        return rc;
    return store(cmd, {"Group", group.name, "Group " + group.name + " " + titled(group.title) + " added."},
                 [&group](TmTxnDesc* txn) { return idGroups.insert(txn, group); });
}

static const char* wordFor(IdMember type)
{
    return type == IdMember::group ? "Group" : type == IdMember::ofClass ? "Class" : "Task";
}

// The rows are read into local variables and dropped; callers need just the result, which tells
// whether the member exists.
static TbRc fetchMember(TmTxnDesc* txn, IdMember type, const std::string& name)
{
    IdGroup group;
    IdClass ofClass;
    IdTask task;
    if (type == IdMember::group) return idGetGroup(txn, name, group);
    return type == IdMember::ofClass ? idClassQuery(txn, name, ofClass) : idTaskQuery(txn, name, task);
}

// A missing member is no failure: the warning is printed and tbOk returned, so the caller still
// inserts its row. This lets definitions arrive in an order where a group names a task that is
// defined later. Other table failures are passed on and stop the insert.
static TbRc warnIfMissing(const AdmCmdDesc& cmd, TmTxnDesc* txn, IdMember type, const std::string& name)
{
    const TbRc rc = fetchMember(txn, type, name);
    if (rc != tbNotFound) return rc;
    outPrintf(cmd.out, "WARNING - %s %s does not exist.~", wordFor(type), name.c_str());
    return tbOk;
}

static AdmRc idDefineGroupMember(AdmCmdDesc& cmd)
{
    IdGroupMember member{.group = idMainGroup};
    // Optional, so that an omitted TYPE can be told from a real one. It may be read only after the
    // test below.
    std::optional<IdMember> type;
    std::optional<std::uint32_t> sequence;
    if (const AdmRc rc = admOperands(cmd, 0, {aWebName(member.group)},
                                     {{"MEMBER", aWebName(member.name)},
                                      {"SEQUENCE", aSequence(sequence)},
                                      {"TYPE", aWord<IdMember>(type, {{"GROUP", 1, IdMember::group},
                                                                      {"CLASS", 1, IdMember::ofClass},
                                                                      {"TASK", 1, IdMember::task}})}}))
        return rc;
    if (member.name.empty()) return refuse(cmd, "Member name was not specified.");
    if (!type) return refuse(cmd, "Member type was not specified.");
    member.type = *type;
    return store(cmd, {"Group member", member.name, "Member " + member.name + " added to group " + member.group + "."},
                 [&](TmTxnDesc* txn) {
                     // Each step runs only if the one before gave tbOk. The warning is printed
                     // before the insert is tried, so it can appear even when the row is then
                     // refused as a duplicate.
                     TbRc rc = warnIfMissing(cmd, txn, member.type, member.name);
                     if (!rc) rc = takeSequence(txn, idGroupMembers, sequence, member.sequence, member.group);
                     return rc ? rc : idGroupMembers.insert(txn, member);
                 });
}

// ---- Classes -------------------------------------------------------------------------------------------------------

static const char* faultOf(const IdClass& one, const IdNames& contents)
{
    // Pairs a column list with the message for it, so that one loop can test all five. It refers
    // to the strings of `one` and does not copy them.
    struct Columns {
        const std::string& list;
        const char* fault;
    };
    // A class counts as a form only with both flags; one of them alone does not replace a table.
    const bool hasTable = !one.table.empty(), isForm = one.singleObject && one.singleOperation;
    // The table is tested before its columns, so a wrong table name is not reported as wrong
    // columns.
    if (hasTable && !idTableExists(one.table)) return "Table name is not valid.";
    if (hasTable && one.keys.empty() && !one.singleObject) return "Key Column(s) not Specified.";
    // With a table, the columns must exist in it. Without one there is nothing to compare them
    // with, so a list that is not empty is accepted only together with an OPENACTION. For example,
    // KEYCOLUMN=A with neither TABLE nor OPENACTION gives the message about key columns. The order
    // of the entries decides which fault is reported first.
    for (const auto& [list, fault] : {Columns{one.keys, "One or more Key columns are not valid."},
                                      Columns{one.attributes, "One or more columns are not valid."},
                                      Columns{one.parentColumns, "One or more PARENT columns are not valid."},
                                      Columns{one.descriptions, "One or more DESCRIPTION columns are not valid."},
                                      Columns{one.link, "The specified link column is not valid."}})
        if (hasTable ? !idColumnsExist(one.table, idList(list)) : !list.empty() && one.openAction.empty()) return fault;
    // Only the counts are compared: two classes with one column are refused, while two omitted
    // lists give 0 and 0 and pass.
    if (idList(one.parentClasses).size() != idList(one.parentColumns).size())
        return "The number of parent classes specified does not match the number of parent columns specified.";
    if (!hasTable && !isForm && one.openAction.empty())
        return "When the TABLE parameter is not specified, you must specify SINGLEOBJECT=YES and "
               "SINGLEOPERATION=YES or specify an OPENACTION.";
    if (!hasTable && !contents.empty())
        return "When the TABLE parameter is not specified the CONTAINS parameter cannot be used.";
    // Together with the test for a missing table above, this means that a class without a table
    // has either both SINGLE flags or an OPENACTION, but not both.
    if (!one.openAction.empty() && (one.singleObject || one.singleOperation))
        return "SINGLEOBJECT or SINGLEOPERATION cannot be specified when OPENACTION is specified.";
    // No fault. The other results are string literals, so callers may keep the pointer without
    // owning it.
    return nullptr;
}

static TbRc insertClass(TmTxnDesc* txn, const IdClass& one, const IdNames& contents)
{
    // The row of the class goes first, so an existing class ends the work with tbExists before any
    // of its contents are touched.
    if (const TbRc rc = idClasses.insert(txn, one)) return rc;
    std::uint32_t sequence = 0;
    // Contents are numbered from 1 in the order of the command: CONTAINS with A and B gives rows 1
    // for A and 2 for B. A failure in the middle leaves the earlier rows in the transaction, so
    // the caller must pass the failure on and not continue.
    for (const std::string& content : contents)
        if (const TbRc rc = idClassContents.insert(txn, {one.name, ++sequence, content})) return rc;
    return tbOk;
}

static AdmRc idDefineClass(AdmCmdDesc& cmd)
{
    IdClass one;
    std::string contains;
    if (isTooShort(cmd, 4)) return RC_SYNTAX;
    // WHERE and TEXTLINES go through aStatement, so their capitals and small letters can be kept
    // with PRESERVE(text). The table, column and class names are converted to capitals.
    if (const AdmRc rc = admOperands(cmd, 1, {aWebName(one.name)},
                                     {{"TITLE", aTitle(one.title)},
                                      {"TABLE", aCapital(one.table, longestText)},
                                      {"KEYCOLUMN", aColumnList(one.keys)},
                                      {"WHERE", aStatement(one.where)},
                                      {"PARENTCLASSES", aColumnList(one.parentClasses)},
                                      {"PARENTCOLUMNS", aColumnList(one.parentColumns)},
                                      {"ATTRIBUTECOLUMNS", aColumnList(one.attributes)},
                                      {"CLASSICON", aFile(one.classIcon)},
                                      {"OBJICON", aFile(one.objectIcon)},
                                      {"CONTAINS", aColumnList(contains)},
                                      {"SINGLEOBJECT", aYesNo(one.singleObject)},
                                      {"SINGLEOPERATION", aYesNo(one.singleOperation)},
                                      {"OPENACTION", aCapital(one.openAction, longestFile)},
                                      {"TEXTLINES", aStatement(one.textLines)},
                                      {"DESCCOLUMN", aColumnList(one.descriptions)},
                                      {"LINKCOLUMN", aCapital(one.link, longestName)},
                                      {"CLASSHELP", aText(one.classHelp, longestFile)},
                                      {"OBJHELP", aText(one.objectHelp, longestFile)}}))
        return rc;
    // The word for "no table". It must be cleared before faultOf, which recognises a missing table
    // by the empty name. TABLE is converted to capitals, so $none works too.
    if (one.table == "$NONE") one.table.clear();
    const IdNames contents = idList(contains);
    // Derived from CONTAINS and not an operand of its own, so the flag agrees with the rows that
    // insertClass writes.
    one.isComplex = !contents.empty();
    // These tests come before store(), so a faulty class is refused without starting a change.
    if (const char* const fault = faultOf(one, contents)) return refuse(cmd, fault);
    return store(cmd, {"Class", one.name, "Class " + one.name + " " + titled(one.title) + " created."},
                 [&](TmTxnDesc* txn) { return insertClass(txn, one, contents); });
}

// ---- Operations ----------------------------------------------------------------------------------------------------

static AdmValue aRightList(std::optional<std::uint8_t>& to)
{
    return [&to](std::string_view text) {
        // The rights of all items are combined with OR, so their order and repetitions make no
        // difference. One unknown word refuses the whole list and leaves `to` untouched.
        std::uint8_t rights = 0;
        for (const std::string& item : idList(text)) {
            std::uint8_t right = 0;
            if (!aWord<std::uint8_t>(right, {{"GENERAL", 1, idAnybody},
                                             {"SYSTEM", 2, idSystem},
                                             {"STORAGE", 2, idStorage},
                                             {"POLICY", 1, idPolicy},
                                             {"ANALYST", 2, idAnalyst},
                                             {"OPERATOR", 2, idOperator},
                                             {"OWNER", 2, idOwner},
                                             {"SELF", 2, idSelf}})(item))
                return false;
            rights |= right;
        }
        // A value that is already set is kept: a further list would be checked but would not
        // replace the first. The result 0, as from an empty list, is refused.
        if (!to) to = rights;
        return rights != 0;
    };
}

// Checks that the class can get the operation.
static AdmRc checkOperation(const AdmCmdDesc& cmd, TmTxnDesc* txn, const IdClassOp& operation)
{
    IdClass ofClass;
    IdClassOp other;
    std::uint32_t next = 0;
    const std::string named = "Class " + operation.ofClass;
    // A class that does not exist is an error here, not a warning as for members of groups,
    // because the rules below depend on the class.
    if (const TbRc rc = idClassQuery(txn, operation.ofClass, ofClass))
        return rc == tbNotFound ? refuse(cmd, named + " does not exist.") : admReply(cmd, admAnswerOfTable(rc));
    // The usual meaning is reversed: tbNotFound is the good case. Finding a duplicate here, ahead
    // of the insert, gives a message that names the class too, and the command ends with RC_SYNTAX
    // instead of the RC_EXISTS of tellResult.
    const TbRc missing = idGetOp(txn, operation.ofClass, operation.name, other);
    if (missing == tbOk) return refuse(cmd, named + " operation " + operation.name + " already exists.");
    if (missing != tbNotFound) return admReply(cmd, admAnswerOfTable(missing));
    if (!ofClass.singleOperation) return RC_OK;
    // Used as a test whether the class has operations: a next number above 0 is taken to mean that
    // it has. The number itself is dropped, and takeSequence determines the one that is stored.
    if (const TbRc rc = idNextSequence(txn, idClassOps, next, operation.ofClass))
        return admReply(cmd, admAnswerOfTable(rc));
    if (next > 0)
        return refuse(cmd, named + " is a single-operation class and an operation is already defined for this class.");
    // Tested after the count, so a second operation is refused for being the second, whatever its
    // TYPE.
    if (operation.kind != IdOpKind::forClass)
        return refuse(cmd, named +
                               " is a single-operation class: TYPE=CLASSOP is required in defining the operation for "
                               "this class.");
    return RC_OK;
}

static AdmRc idDefineOperation(AdmCmdDesc& cmd)
{
    using enum IdOpKind;
    IdClassOp operation;
    std::optional<std::uint32_t> sequence;
    std::optional<std::uint8_t> rights;
    if (const AdmRc rc = admOperands(cmd, 2, {aWebName(operation.ofClass), aWebName(operation.name)},
                                     {{"TITLE", aTitle(operation.title)},
                                      {"SEQUENCE", aSequence(sequence)},
                                      {"TYPE", aWord<IdOpKind>(operation.kind, {{"OBJECTOP", 2, forObject},
                                                                                {"MANAGEDOBJECTOP", 2, forManaged},
                                                                                {"NONMANAGEDOBJECTOP", 2, forUnmanaged},
                                                                                {"CLASSOP", 2, forClass},
                                                                                {"CONSTRUCTOR", 2, constructor}})},
                                      {"AUTHORITY", aRightList(rights)},
                                      {"ICON", aFile(operation.icon)},
                                      {"HELP", aText(operation.help, longestFile)}}))
        return rc;
    // The title is compulsory for operations. It has no optional of its own: a title still equal
    // to idNoTitle counts as omitted.
    if (operation.title == idNoTitle) return refuse(cmd, "Title Not Specified.");
    // Without AUTHORITY, the operation is open to anybody.
    operation.rights = rights.value_or(idAnybody);
    const std::string done =
        "Class " + operation.ofClass + " operation " + operation.name + " " + titled(operation.title) + " created.";
    return store(
        cmd, {"Class operation", operation.name, done},
        [&](TmTxnDesc* txn) {
            // Runs after checkOperation in the same transaction, so the class is known to exist
            // when its next number is determined.
            const TbRc rc = takeSequence(txn, idClassOps, sequence, operation.sequence, operation.ofClass);
            return rc ? rc : idClassOps.insert(txn, operation);
        },
        [&](TmTxnDesc* txn) { return checkOperation(cmd, txn, operation); });
}

// `hasLength` tells whether LENGTH was given. Typed input and passwords need a length and the
// other types must not have one: PASSWORD without LENGTH is refused, and so is RADIO with
// LENGTH=8.
static const char* faultOf(const IdOpParm& parm, bool hasLength)
{
    const bool isTyped = parm.input == IdInput::text || parm.input == IdInput::password;
    if (parm.name.empty()) return "Parm Name not specified.";
    if (parm.input == IdInput::literal && parm.title != idNoTitle)
        return "Title messages are not valid for literal parameters.";
    if (isTyped && !hasLength) return "Parameter length is required for input types.";
    if (!isTyped && hasLength) return "Only input and password parameters have a length.";
    if (parm.input == IdInput::information && parm.title == idNoTitle)
        return "An informational parameter must have a title.";
    return nullptr;
}

static AdmRc idDefineParameter(AdmCmdDesc& cmd)
{
    using enum IdInput;
    IdOpParm parm;
    std::optional<IdInput> type;
    std::optional<IdFormat> format;
    std::optional<std::uint32_t> sequence, length;
    // INPUT and TEXTEDIT are easily confused: INPUT becomes `text`, which needs a LENGTH, while
    // TEXTEDIT becomes `textLines`, which may not have one.
    const auto input = aWord<IdInput>(type, {{"LITERAL", 1, literal},
                                             {"INPUT", 3, text},
                                             {"PASSWORD", 1, password},
                                             {"SELLIST", 1, list},
                                             {"MULTISELLIST", 1, multiList},
                                             {"RADIO", 1, radio},
                                             {"ONOFF", 1, onOff},
                                             {"COMMAND", 1, command},
                                             {"TEXTEDIT", 4, textLines},
                                             {"INFORMATIONAL", 3, information}});
    if (const AdmRc rc = admOperands(cmd, 2, {aWebName(parm.ofClass), aWebName(parm.operation)},
                                     {{"NAME", aWebName(parm.name)},
                                      {"TYPE", input},
                                      {"VALUE", aStatement(parm.value)},
                                      {"LENGTH", aNumber(length, 1, 32767)},
                                      {"DEFAULT", aStatement(parm.usual)},
                                      {"FORMAT", aWord<IdFormat>(format, {{"KEYWORD", 1, IdFormat::keyword},
                                                                          {"POSITIONAL", 1, IdFormat::positional}})},
                                      {"SEQUENCE", aSequence(sequence)},
                                      {"TITLE", aTitle(parm.title)}}))
        return rc;
    // Either operand is enough. FORMAT alone makes the parameter a text input, so FORMAT=KEYWORD
    // with LENGTH=8 is complete, but without LENGTH faultOf refuses it.
    if (!type && !format) return refuse(cmd, "Parameter type not specified.");
    parm.input = type.value_or(text);
    // The default depends on the type, so parm.input must be set first: literals are positional,
    // all others are keywords.
    parm.format = format.value_or(parm.input == literal ? IdFormat::positional : IdFormat::keyword);
    // 0 stands for "no length"; it cannot be confused with a given one, as LENGTH starts at 1.
    parm.length = length.value_or(0);
    if (const char* const fault = faultOf(parm, length.has_value())) return refuse(cmd, fault);

    const std::string done =
        "Class " + parm.ofClass + " operation " + parm.operation + " parm " + parm.name + " created.";
    return store(
        cmd, {"Parameter", parm.name, done},
        [&](TmTxnDesc* txn) {
            // Parameters are numbered within one operation of one class, so both names form the
            // key.
            const TbRc rc = takeSequence(txn, idOpParms, sequence, parm.sequence, parm.ofClass, parm.operation);
            return rc ? rc : idOpParms.insert(txn, parm);
        },
        [&](TmTxnDesc* txn) -> AdmRc {
            IdClassOp operation;
            const TbRc rc = idGetOp(txn, parm.ofClass, parm.operation, operation);
            // tbOk takes this way too. The check therefore relies on admAnswerOfTable and admReply
            // turning tbOk into RC_OK; otherwise no parameter could be defined.
            if (rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
            // Unlike members of groups and tasks, a parameter cannot be defined ahead of what it
            // belongs to: the operation must come first.
            return refuse(cmd, "Class " + parm.ofClass + " operation " + parm.operation + " does not exist.");
        });
}

// ---- Tasks ---------------------------------------------------------------------------------------------------------

static AdmRc idDefineTask(AdmCmdDesc& cmd)
{
    IdTask task;
    if (isTooShort(cmd, 4)) return RC_SYNTAX;
    // The class is stored without looking it up. It matters later, when warnOfMember searches that
    // class for the operations named as steps of the task.
    if (const AdmRc rc = admOperands(cmd, 1, {aWebName(task.name)},
                                     {{"TITLE", aTitle(task.title)},
                                      {"CLASS", aWebName(task.ofClass)},
                                      {"INTRO", aTitle(task.intro)},
                                      {"ICON", aFile(task.icon)},
                                      {"HELP", aText(task.help, longestFile)}}))
        return rc;
    return store(cmd, {"Task", task.name, "Task " + task.name + " " + titled(task.title) + " added."},
                 [&task](TmTxnDesc* txn) { return idTasks.insert(txn, task); });
}

// Returns tbOk for anything that is merely missing, so the step is stored in spite of the warning.
// Only real table failures stop the insert.
static TbRc warnOfMember(const AdmCmdDesc& cmd, TmTxnDesc* txn, const IdTaskMember& member)
{
    if (member.type == IdTaskStep::task) return warnIfMissing(cmd, txn, IdMember::task, member.name);
    IdTask task;
    IdClassOp operation;
    // An operation can be looked up only through the class of its task. If the task itself is
    // missing, the warning is about the task, and the operation is not checked.
    if (const TbRc rc = idTaskQuery(txn, member.task, task))
        return rc == tbNotFound ? warnIfMissing(cmd, txn, IdMember::task, member.task) : rc;
    const TbRc rc = idGetOp(txn, task.ofClass, member.name, operation);
    // Covers both outcomes that need no warning: the operation exists, or the table failed.
    if (rc != tbNotFound) return rc;
    outPrintf(cmd.out, "WARNING - operation %s does not exist for class %s.~", member.name.c_str(),
              task.ofClass.c_str());
    return tbOk;
}

// Accepts the misspelled type "OPERASTION", which files of definitions contain.
static AdmRc idDefineTaskMember(AdmCmdDesc& cmd)
{
    using enum IdTaskStep;
    IdTaskMember member;
    std::optional<std::uint32_t> sequence;
    // TYPE is written straight into the member, so when it is omitted the default of IdTaskMember
    // applies. DDEFINE GROUPMEMBER differs: it refuses a missing type.
    if (const AdmRc rc = admOperands(cmd, 1, {aWebName(member.task)},
                                     {{"MEMBER", aWebName(member.name)},
                                      {"SEQUENCE", aSequence(sequence)},
                                      {"TYPE", aWord<IdTaskStep>(member.type, {{"OPERASTION", 1, operation},
                                                                               {"OPERATION", 1, operation},
                                                                               {"TASK", 1, task}})}}))
        return rc;
    if (member.name.empty()) return refuse(cmd, "Member name was not specified.");
    return store(cmd, {"Task member", member.name, "Member " + member.name + " added to task " + member.task + "."},
                 [&](TmTxnDesc* txn) {
                     // The same order as for group members: warn, number, insert. The numbers
                     // count within one task.
                     TbRc rc = warnOfMember(cmd, txn, member);
                     if (!rc) rc = takeSequence(txn, idTaskMembers, sequence, member.sequence, member.task);
                     return rc ? rc : idTaskMembers.insert(txn, member);
                 });
}

// ---- The table of commands -----------------------------------------------------------------------------------------

static AdmRc idSetQuietMode(AdmCmdDesc& cmd)
{
    // Only store() reads this flag, so the answer to this command is not suppressed by it.
    isQuiet = true;
    return admTell(cmd, RC_OK, ID_QUIET_INFO);
}

static AdmRc idDeleteAllObjects(AdmCmdDesc& cmd)
{
    // Goes to admChange directly and not through store(), since nothing is inserted. No success
    // line is printed here, whether quiet mode is set or not.
    return admChange(cmd, [&cmd](AdmChange& change) {
        const TbRc rc = idDeleteAll(change);
        return rc ? admReply(cmd, admAnswerOfTable(rc)) : AdmRc{RC_OK};
    });
}

// Nothing refers to this object by name, so its constructor has to make the commands known. The
// handlers are static and can be reached only through this table; a new command needs an entry
// here. PARAMETER and PARM share one handler.
static const AdmCommands commands{
    {"IDSETQUIETMODE", idSetQuietMode},         {"DDELETE ALLOBJECTS", idDeleteAllObjects},
    {"DDEFINE GROUP", idDefineGroup},           {"DDEFINE GROUPMEMBER", idDefineGroupMember},
    {"DDEFINE CLASS", idDefineClass},           {"DDEFINE OPERATION", idDefineOperation},
    {"DDEFINE PARAMETER", idDefineParameter},   {"DDEFINE PARM", idDefineParameter},
    {"DDEFINE TASKMEMBER", idDefineTaskMember}, {"DDEFINE TASK", idDefineTask},
};

// Commands on stored objects and their names.
#include "accounts/node.h"
#include "admin/fsnames.h"
#include "command/change.h"
#include "command/names.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imlongquery.h"
#include "inventory/imrange.h"
#include "inventory/imretention.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "messages/schedule.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/stream.h"

// ---- DELETE OBJECT -------------------------------------------------------------------------------------------------

static AdmRc deleteObject(AdmCmdDesc& cmd)
{
    // With one operand, first is the whole lower half of the id. With two it is the upper half,
    // which is why the second is optional rather than zero by default.
    std::uint64_t first = 0;
    std::optional<std::uint64_t> second;
    ImDeletion deletion;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aNumber(first, 0, UINT32_MAX), aNumber(second, 0, UINT32_MAX)},
                        {{"FORCE", aYesNo(deletion.isForced)}, {"BYPASSRET", aYesNo(deletion.ignoresRetention)}}))
        return rc;
    // Operands 1 and 5 give high 1 and low 5, so the id is 4294967301. Operand 5 alone gives high
    // 0 and low 5.
    const std::uint64_t high = second ? first : 0, low = second.value_or(first);
    deletion.id = high << 32 | low;
    const std::string shown = smFormatId(deletion.id);
    // Filled by the deletion and used for the final message.
    std::uint32_t deleted = 0;
    TmSteps steps(HERE);
    if (const ImRc rc = imDeleteWithDependents(steps, deletion, deleted))
        return admReplyIm(
            cmd, rc, {{imNotFound, ADM_OBJECT_NOT_DEFINED, RC_NOTFOUND}, {imRetained, ADM_OBJECT_RETAINED, RC_ERROR}},
            shown);
    // Success may be reported only after the steps have ended well; a failure here is answered as
    // an aborted command.
    if (steps.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    // The message gets one less than the count returned, so that the object named in it is not
    // counted among its dependents: a count of 4 is shown as 3.
    return admTell(cmd, RC_OK, deletion.isForced ? ADM_OBJECT_INFO_DELETED : ADM_OBJECT_DELETED, shown, deleted - 1);
}

// ---- SIGNAL OBJECT -------------------------------------------------------------------------------------------------

static AdmRc signalObject(AdmCmdDesc& cmd)
{
    enum class Signal { hold, release, event } signal{};
    std::uint64_t first = 0;
    std::optional<std::uint64_t> second;
    if (const AdmRc rc = admOperands(
            cmd, 2,
            {aWord<Signal>(signal,
                           {{"HOLD", 3, Signal::hold}, {"RELEASE", 3, Signal::release}, {"EVENT", 3, Signal::event}}),
             aNumber(first, 0, UINT32_MAX), aNumber(second, 0, UINT32_MAX)}))
        return rc;
    // The same rule for halves as in DELETE OBJECT. Both variables are 64 bits wide, so the shift
    // loses nothing.
    const std::uint64_t id = second ? first << 32 | *second : first;
    return admChange(cmd, [&](AdmChange& change) {
        // HOLD and RELEASE are one call with a flag, true for HOLD. EVENT goes to the retention
        // code instead.
        const ImRc rc = signal == Signal::event ? imInitArchiveRetention(change, id, {})
                                                : imSetArchiveHold(change, id, signal == Signal::hold, {});
        // Answered apart from the table below, which is for objects that exist but refuse the
        // signal.
        if (rc == imNotFound) return admNothingFits(cmd);
        return admReplyIm(cmd, rc,
                          {{imHeldAlready, ADM_OBJECT_IS_HELD, RC_ERROR}, {imIsSet, ADM_OBJECT_IS_SET, RC_ERROR}},
                          smFormatId(id));
    });
}

// ---- DISPLAY OBJNAME -----------------------------------------------------------------------------------------------

static constexpr std::size_t pieceSize = 1023;

// Divides the names into pieces, one for each message.
static std::vector<std::string> piecesOf(const StoredNames& names)
{
    // The tag is taken off both halves so that it cannot end up in the middle of the joined name.
    // It is kept aside to be put back on each piece.
    const std::string tag(hasUnicodeTag(names.high) ? unicodeTag : "");
    const std::string whole = std::string(withoutUnicodeTag(names.high)).append(withoutUnicodeTag(names.low));
    std::vector<std::string> pieces;
    for (std::string_view rest(whole); !rest.empty();) {
        // Room for the tag is set aside first. An untagged name of 2500 bytes gives pieces of
        // 1023, 1023 and 454. For a tagged name the loop below moves the cut back until it no
        // longer falls inside a character; it checks size against the rest before reading
        // rest[size], and it stops at 1 so that each round makes progress.
        std::size_t size = std::min(rest.size(), pieceSize - tag.size());
        while (!tag.empty() && size > 1 && size < rest.size() && isInsideCharacter(rest[size])) size--;
        // Each piece carries the tag, because outDisplayName converts the pieces one at a time and
        // needs to see that they are Unicode.
        pieces.push_back(outDisplayName(std::string(rest.substr(0, size)) + tag));
        rest.remove_prefix(size);
    }
    return pieces;
}

static AdmRc displayObjectName(AdmCmdDesc& cmd)
{
    std::string text;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(text, SIZE_MAX)})) return rc;
    // The operand has three numbers divided by dots. The first two must fit 32 bits, and only the
    // third, recognized by its address in the array, may use 64.
    std::string_view rest(text), item;
    std::uint64_t numbers[3]{};
    for (std::uint64_t& number : numbers)
        if (!strTokenize(rest, ".", item) ||
            !admTakeNumber(item, 0, &number == numbers + 2 ? UINT64_MAX : UINT32_MAX, number))
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, text);
    // A fourth part is an error, not something to ignore.
    if (strTokenize(rest, ".", item)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, text);

    TmTxn txn(HERE);
    // Builds the pair of names that a row holds when its real name is stored elsewhere: the mark,
    // and the number as text. For "3.1.77" that is the mark and "77", looked up for node 3 and
    // filespace 1. imFetchLongName replaces both with the real names.
    StoredNames names{imLongNameMark, std::to_string(numbers[2])};
    const ImRc rc = imFetchLongName(txn, static_cast<std::uint32_t>(numbers[0]), static_cast<std::uint32_t>(numbers[1]),
                                    names.high, names.low);
    if (rc) return rc == imNotFound ? admNothingFits(cmd) : admReplyIm(cmd, rc);
    const std::vector<std::string> pieces = piecesOf(names);
    for (std::size_t i = 0; i < pieces.size(); i++)
        outTextf(cmd.out, IM_DISPLAY_OBJNAME, i + 1, pieces.size(), text, pieces[i]);
    return RC_OK;
}

// ---- SHOW NAMES and SHOW BKNAMES -----------------------------------------------------------------------------------

namespace
{
// The operands of SHOW NAMES and SHOW BKNAMES. readRange fills in what was typed and findRange
// adds the node id. The default count is so high that it sets no practical limit, and an empty
// state means both states.
struct NameRange {
    std::string nodeName{};
    std::uint32_t node = 0, fs = 0;
    std::optional<std::string> first{}, last{};
    std::uint64_t count = UINT64_MAX;
    bool backwards = false;
    ImObject type = ImObject::any;
    std::optional<ImState> state{};
};
} // namespace

static AdmRc readRange(AdmCmdDesc& cmd, NameRange& range)
{
    return admOperands(cmd, 2,
                       {aName(range.nodeName), aNumber(range.fs, 1, UINT32_MAX), aText(range.first, SIZE_MAX),
                        aText(range.last, SIZE_MAX)},
                       {{"COUNT", aNumber(range.count, 0, UINT64_MAX)},
                        {"DIRECTION", aWord<bool>(range.backwards, {{"FORWARD", 1, false}, {"REVERSE", 1, true}})},
                        {"TYPE", aWord<ImObject>(range.type, {{"ALL", 2, ImObject::any},
                                                              {"DIRECTORIES", 1, ImObject::directory},
                                                              {"FILES", 1, ImObject::file}})},
                        {"STATE", aWord<std::optional<ImState>>(range.state, {{"ALL", 2, std::nullopt},
                                                                              {"ACTIVE", 2, ImState::active},
                                                                              {"INACTIVE", 1, ImState::inactive}})}});
}

// Finds the node and its filespace.
static AdmRc findRange(const AdmCmdDesc& cmd, TmTxnDesc* txn, NameRange& range)
{
    // The id is needed for the reads below, so an unknown node is refused first.
    const auto node = admGetNodeId(range.nodeName);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, range.nodeName);
    range.node = *node;
    Filespace fs;
    const ImRc rc = imGetFsDefinition(txn, range.node, range.fs, fs);
    if (rc) return rc == imNoFs ? admNothingFits(cmd) : admReplyIm(cmd, rc);
    // The limits are typed in the local character set, but they are compared with stored names.
    // For a Unicode filespace they are therefore converted in place; a limit that cannot be
    // converted is refused.
    for (std::optional<std::string>* const name : {&range.first, &range.last})
        if (*name && fs.isUnicode())
            if (psConvertStr(**name, TextForm::local, TextForm::unicode, **name))
                return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, **name);
    return RC_OK;
}

static AdmRc showNames(AdmCmdDesc& cmd)
{
    NameRange range;
    if (const AdmRc rc = readRange(cmd, range)) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = findRange(cmd, txn, range)) return rc;

    ImNameTree tree;
    bool has = false;
    ImRc rc = imOpenNameTree(txn, range.node, range.fs, tree);
    if (!rc) rc = imHasLongNames(tree, has);
    if (rc) return admReplyIm(cmd, rc);
    // This only informs the user. The query below still runs and ends by itself.
    if (!has) outTextf(cmd.out, ADM_NO_LONG_NAMES, range.nodeName, range.fs);

    ImNameQuery names(*tree.parts, range.node, range.fs, range.backwards);
    // Going backwards swaps the roles of the limits: the walk begins at last and ends at first.
    // The ties hold references into range, so no name is copied.
    const auto& [begin, end] = range.backwards ? std::tie(range.last, range.first) : std::tie(range.first, range.last);
    if (begin) names.from(*begin);
    // The count is tested before next is called, so COUNT=0 reads no name and leaves rc at its
    // earlier success.
    for (; range.count && !(rc = names.next()); range.count--) {
        const std::string high = names.high();
        // The end is inclusive. A name equal to it is still shown, and the first one beyond it in
        // the direction of the walk ends the command.
        if (end && (range.backwards ? high < *end : high > *end)) return RC_OK;
        outPrintf(cmd.out, "%llu: hl: %s, ll: %s~", static_cast<unsigned long long>(names.id()),
                  outDisplayName(high).c_str(), outDisplayName(names.low()).c_str());
    }
    return rc == imEnd ? RC_OK : admReplyIm(cmd, rc);
}

static ImRc showBackups(const AdmCmdDesc& cmd, TmTxnDesc* txn, ImState state, ImObject type, NameRange& range)
{
    // The limits differ only in the last column. Node, filespace, state and type are the same in
    // both, which keeps the query within one state and type.
    const std::array<TbColValue, 5> first{range.node, range.fs, tbfield::get(state), tbfield::get(type),
                                          TbColValue(range.first ? std::string_view(*range.first) : "")};
    const std::array<TbColValue, 5> last{range.node, range.fs, tbfield::get(state), tbfield::get(type),
                                         TbColValue(range.last ? std::string_view(*range.last) : "")};
    ImBkNameQuery query;
    BackupObject row;
    // A limit that was not typed is left out by passing four columns instead of five, so that side
    // is open to all names of this type. Passing an empty name instead would be a real limit.
    ImRc rc = query.open(txn, {TbColumns(first).first(range.first ? 5 : 4), TbColumns(last).first(range.last ? 5 : 4)},
                         range.backwards);
    // range.count belongs to the caller and is used up across calls, so COUNT=10 limits the whole
    // command and not each state and type.
    for (; !rc && range.count && !(rc = query.next(row)); range.count--)
        outPrintf(cmd.out, "node: %u, fs: %u, State: %d, ObjType: %d, hl: %s, ll: %s~", row.node, row.fs,
                  static_cast<int>(row.state), static_cast<int>(row.type), outDisplayName(row.high).c_str(),
                  outDisplayName(row.low).c_str());
    // Running out of rows is the normal end.
    return rc == imEnd ? imOk : rc;
}

static AdmRc showBackupNames(AdmCmdDesc& cmd)
{
    NameRange range;
    if (const AdmRc rc = readRange(cmd, range)) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = findRange(cmd, txn, range)) return rc;

    // The query needs a fixed state and type, so the command goes through each pair of them. One
    // counter covers both: at / 32 gives the state, 1 or 2, and at % 32 the type. For example, 37
    // is state 2 and type 5.
    constexpr int types = 32; // above every ImObject
    for (int i = 0; i < 2 * types; i++) {
        // Backwards, the pairs are taken from 63 down to 0, so that the order is reversed between
        // the pairs as well as within them.
        const int at = range.backwards ? 2 * types - 1 - i : i;
        const auto stateNow = static_cast<ImState>(1 + at / types);
        const auto typeNow = static_cast<ImObject>(at % types);
        if ((range.state && stateNow != *range.state) || (range.type != ImObject::any && typeNow != range.type))
            continue;
        if (const ImRc rc = showBackups(cmd, txn, stateNow, typeNow, range)) return admReplyIm(cmd, rc);
    }
    return RC_OK;
}

// ---- SET OBJECTRANGE -----------------------------------------------------------------------------------------------

static AdmRc setObjectRange(AdmCmdDesc& cmd)
{
    // Defaults for whatever is not typed. Date and time keywords write into the same variable, so
    // a typed time alone changes the default day's time.
    Date begin{99, 9, 30}, end = endOfDay(localDate());
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"BEGINDATE", aDate(begin), CS_INV_BEGINDATE},
                                      {"BEGINTIME", aTime(begin), CS_INV_BEGINTIME},
                                      {"ENDDATE", aDate(end), CS_INV_ENDDATE},
                                      {"ENDTIME", anEndTime(end), CS_INV_ENDTIME}}))
        return rc;
    // Equal dates pass, and give a span of a single moment.
    if (end < begin) return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(begin), dateTimeStr(end));
    TmTxn txn(HERE);
    ImObjectSpan found;
    if (const ImRc rc = imSetObjectRange(txn, begin, end, found))
        return rc == imNotFound ? admNothingFits(cmd) : admReplyIm(cmd, rc);
    // The id shown for the end is one past the last object found, while the date beside it is that
    // of the last object: a last id of 500 is shown as 501.
    outTextLogf(cmd.out, ADM_OBJECTRANGE_SET, dateTimeStr(begin), dateTimeStr(end), smFormatId(found.first.id),
                dateTimeStr(found.first.inserted), smFormatId(found.last.id + 1), dateTimeStr(found.last.inserted));
    return RC_OK;
}

// ---- CLEANUP BACKUPGROUPS ------------------------------------------------------------------------------------------

static AdmRc cleanUpBackupGroups(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    ProcessNumber process = 0;
    const ProcRc rc = imBeginGroupCleanup(process);
    return admReplyProcess(cmd, rc, process);
}

// Ties the command words to the handlers above, which are static and reachable only through this
// table.
static const AdmCommands commands{
    {"CLEANUP BACKUPGROUPS", cleanUpBackupGroups},
    {"DELETE OBJECT", deleteObject},
    {"DISPLAY OBJNAME", displayObjectName},
    {"SET OBJECTRANGE", setObjectRange},
    {"SIGNAL OBJECT", signalObject},
    {"SHOW NAMES", showNames},
    {"SHOW BKNAMES", showBackupNames},
};

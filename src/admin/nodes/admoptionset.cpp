// Client option sets: a node's clients get the options of its set from the server.
#include "accounts/clientoptions.h"
#include "accounts/lock.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "command/change.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"

static AdmRc lockSet(const AdmCmdDesc& cmd, AdmChange& change, OptionSet& set)
{
    if (const AdmAnswer answer = admLock(change, LockType::optionSet, set.name)) return admReply(cmd, answer);
    const TbRc rc = optionSets.fetch(change, set);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_OPTSET_NOT_DEFINED, set.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc insertSet(const AdmCmdDesc& cmd, AdmChange& change, OptionSet& set)
{
    if (!admIsObjectName(set.name, 64)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_OPTSET_NAME, set.name);
    if (const AdmAnswer answer = admLock(change, LockType::optionSet, set.name)) return admReply(cmd, answer);
    if (const AdmAnswer answer = admGetNextOptSetId(set.id)) return admReply(cmd, answer);
    admSign(set, cmd.administrator);
    const TbRc rc = optionSets.insert(change, set);
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, ADM_OPTSET_EXISTS, set.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- Sets ----------------------------------------------------------------------------------------------------------

static AdmRc defineSet(AdmCmdDesc& cmd)
{
    OptionSet set;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(set.name)}, {{"DESCRIPTION", aClearable(set.description, 255)}}))
        return rc;
    return admChange(cmd, [&](AdmChange& change) {
        change.tell(ADM_OPTSET_DEFINED, set.name);
        return insertSet(cmd, change, set);
    });
}

static AdmRc updateSet(AdmCmdDesc& cmd)
{
    OptionSet set;
    std::optional<std::string> description;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(set.name)}, {{"DESCRIPTION", aText(description, 255)}}))
        return rc;
    if (!description) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = lockSet(cmd, change, set)) return rc;
        set.description = *description;
        change.tell(ADM_OPTSET_UPDATED, set.name);
        return admTouch(cmd, change, optionSets, set);
    });
}

static AdmRc copySet(AdmCmdDesc& cmd)
{
    OptionSet from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(from.name), aPattern(to.name)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        for (const std::string& name : std::set<std::string>{from.name, to.name}) // locked in a fixed order
            if (const AdmAnswer answer = admLock(change, LockType::optionSet, name)) return admReply(cmd, answer);
        if (const AdmRc rc = lockSet(cmd, change, from)) return rc;
        to.description = from.description;
        if (const AdmRc rc = insertSet(cmd, change, to)) return rc;
        std::vector<ClientOption> options;
        TbRc rc = clientOptions.list(change, options, from.name);
        for (ClientOption& option : options) {
            option.set = to.name;
            if (!rc) rc = clientOptions.insert(change, option);
        }
        change.tell(ADM_OPTSET_COPIED, from.name, to.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static std::vector<std::string> nodesWith(const std::string& set)
{
    std::vector<std::string> names;
    admForEach(nodeDirectory, admNames("*"), [&](const Node& node) {
        if (node.optionSet == set) names.push_back(node.name);
        return true;
    });
    return names;
}

static AdmAnswer forgetSet(AdmChange& change, const std::string& name, const std::string& set)
{
    Node node;
    if (const AdmAnswer answer = admLockNode(change, name, node)) return answer == admNoNode ? admOk : answer;
    if (node.optionSet != set) return admOk;
    node.optionSet.clear();
    return admUpdateNode(change, node, &Node::optionSet);
}

static AdmRc deleteSet(AdmCmdDesc& cmd)
{
    OptionSet set;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(set.name)})) return rc;
    const std::vector<std::string> names = nodesWith(set.name);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = admConfirm(cmd, ADM_OPTSET_DELETE_CONF, set.name, names.size())) return rc;
        for (const std::string& name : names) // nodes are locked before option sets
            if (const AdmAnswer answer = forgetSet(change, name, set.name)) return admReply(cmd, answer);
        if (const AdmRc rc = lockSet(cmd, change, set)) return rc;
        TbRc rc = clientOptions.removeAll(change, set.name);
        if (!rc) rc = optionSets.remove(change, set);
        change.tell(ADM_OPTSET_DELETED, set.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// ---- Options in a set ----------------------------------------------------------------------------------------------

namespace
{
constexpr std::uint32_t highestNumber = 2147483647;
constexpr std::size_t longestValue = 1024;

struct OptionOperands {
    std::string set{}, name{};
    std::optional<std::string> value{}, number{};
    std::optional<std::uint32_t> newNumber{};
    std::optional<bool> isForced{};
};
// The rows of an option in an option set: all rows, and the rows to which the command refers.
struct Found {
    OptionSet set{};
    std::vector<ClientOption> all{}, meant{};
};
} // namespace

static bool isNumber(const std::string& text)
{
    std::uint64_t number;
    return admTakeNumber(text, 0, highestNumber, number);
}

static AdmRc findOptions(const AdmCmdDesc& cmd, AdmChange& change, const OptionOperands& given, Found& found)
{
    found.set.name = given.set;
    if (const AdmRc rc = lockSet(cmd, change, found.set)) return rc;
    TbRc rc;
    for (const ClientOption& row : clientOptions.scan(change, rc, given.set, given.name)) {
        found.all.push_back(row);
        if (!given.number || *given.number == "ALL" || row.number == aToInt64(*given.number))
            found.meant.push_back(row);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc expectOne(const AdmCmdDesc& cmd, const OptionOperands& given, const Found& found)
{
    if (found.meant.empty()) return admRefuse(cmd, RC_NOTFOUND, ADM_CLIENTOPT_NOT_DEFINED, given.name);
    const bool isClear = found.meant.size() == 1 || given.number;
    return isClear ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_CLIENTOPT_WHICH, given.name);
}

static AdmRc insertOption(const AdmCmdDesc& cmd, AdmChange& change, ClientOption& option)
{
    admSign(option, cmd.administrator);
    const TbRc rc = clientOptions.insert(change, option);
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, ADM_CLIENTOPT_EXISTS, option.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc defineOption(AdmCmdDesc& cmd)
{
    OptionOperands given;
    ClientOption option;
    std::optional<std::uint32_t> number;
    if (const AdmRc rc =
            admOperands(cmd, 3, {aPattern(given.set), aName(given.name), aText(option.value, longestValue)},
                        {{"FORCE", aYesNo(option.isForced)}, {"SEQNUMBER", aNumber(number, 0, highestNumber)}}))
        return rc;
    if (!admIsClientOption(given.name)) return admRefuse(cmd, RC_SYNTAX, ADM_CLIENTOPT_UNKNOWN, given.name);
    return admChange(cmd, [&](AdmChange& change) {
        Found found;
        if (const AdmRc rc = findOptions(cmd, change, given, found)) return rc;
        option.set = given.set;
        option.name = given.name;
        option.number = number.value_or(found.all.empty() ? 0 : found.all.back().number + 1);
        if (const AdmRc rc = insertOption(cmd, change, option)) return rc;
        change.tell(ADM_CLIENTOPT_DEFINED, option.name, option.number, option.set);
        return admTouch(cmd, change, optionSets, found.set);
    });
}

static AdmRc updateOption(AdmCmdDesc& cmd)
{
    OptionOperands given;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(given.set), aName(given.name), aText(given.value, longestValue)},
                                     {{"SEQNUMBER", aText(given.number, 10)},
                                      {"NEWSEQNUMBER", aNumber(given.newNumber, 0, highestNumber)},
                                      {"FORCE", aYesNo(given.isForced)}}))
        return rc;
    if (given.number && !isNumber(*given.number)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, *given.number);
    if (!given.value && !given.newNumber && !given.isForced) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        Found found;
        if (const AdmRc rc = findOptions(cmd, change, given, found)) return rc;
        if (const AdmRc rc = expectOne(cmd, given, found)) return rc;
        ClientOption option = found.meant[0];
        if (const TbRc rc = clientOptions.remove(change, option)) return admReply(cmd, admAnswerOfTable(rc));
        option.value = given.value.value_or(option.value);
        option.number = given.newNumber.value_or(option.number);
        option.isForced = given.isForced.value_or(option.isForced);
        if (const AdmRc rc = insertOption(cmd, change, option)) return rc;
        change.tell(ADM_CLIENTOPT_UPDATED, option.name, option.number, option.set);
        return admTouch(cmd, change, optionSets, found.set);
    });
}

static AdmRc deleteOption(AdmCmdDesc& cmd)
{
    OptionOperands given;
    if (const AdmRc rc =
            admOperands(cmd, 2, {aPattern(given.set), aName(given.name)}, {{"SEQNUMBER", aText(given.number, 10)}}))
        return rc;
    if (given.number) given.number = strUpper(*given.number);
    if (given.number && *given.number != "ALL" && !isNumber(*given.number))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, *given.number);
    return admChange(cmd, [&](AdmChange& change) {
        Found found;
        if (const AdmRc rc = findOptions(cmd, change, given, found)) return rc;
        if (const AdmRc rc = expectOne(cmd, given, found)) return rc;
        for (const ClientOption& option : found.meant) {
            if (const TbRc rc = clientOptions.remove(change, option)) return admReply(cmd, admAnswerOfTable(rc));
            change.tell(ADM_CLIENTOPT_DELETED, option.name, option.number, option.set);
        }
        return admTouch(cmd, change, optionSets, found.set);
    });
}

// ---- Queries -------------------------------------------------------------------------------------------------------

namespace
{
struct SetView : OptionSet {
    std::vector<ClientOption> options{};
};
} // namespace

template <typename Value> static Cell listOf(const std::vector<ClientOption>& options, Value value)
{
    std::vector<Cell> cells;
    for (const ClientOption& option : options) cells.push_back(value(option));
    return cells.empty() ? Cell() : Cell::list(std::move(cells));
}

using Option = const ClientOption&;
static Cell nameOf(Option option) { return option.name; }
static Cell numberOf(Option option) { return option.number; }
static Cell forceOf(Option option) { return admYesNo(option.isForced); }
static Cell valueOf(Option option) { return option.value; }

using Set = const SetView&;
static constexpr AdmColumn<SetView> setColumns[] = {
    {{HD_OPTSET_NAME, 20, alignLeft, 170}, inAll, [](Set set) -> Cell { return set.name; }},
    {{HD_DESCR, 25, alignLeft, 506}, inAll, [](Set set) { return admTextOrNone(set.description); }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 1205}, inLong, [](Set set) -> Cell { return set.changedBy; }},
    {{HD_OPTION_NAME, 20, alignLeft, 171}, inAll, [](Set set) { return listOf(set.options, nameOf); }},
    {{HD_SEQNUMBER, 8, alignRight, 172}, inAll, [](Set set) { return listOf(set.options, numberOf); }},
    {{HD_FORCE, 5, alignLeft, 174}, inAll, [](Set set) { return listOf(set.options, forceOf); }},
    {{HD_OPTION_VALUE, 30, alignLeft, 173}, inAll, [](Set set) { return listOf(set.options, valueOf); }},
};
static constexpr AdmColumn<ClientOption> optionColumns[] = {
    {{HD_OPTSET_NAME, 20, alignLeft, 170}, inAll, [](Option option) -> Cell { return option.set; }},
    {{HD_OPTION_NAME, 20, alignLeft, 171}, inAll, nameOf},
    {{HD_OPTION_VALUE, 30, alignLeft, 173}, inAll, valueOf},
    {{HD_SEQNUMBER, 8, alignRight, 172}, inAll, numberOf},
    {{HD_FORCE, 5, alignLeft, 174}, inAll, forceOf},
};

static AdmRc readSets(const AdmCmdDesc& cmd, const AdmNames& wanted, const AdmNames& descriptions,
                      std::vector<SetView>& sets)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const OptionSet& row : optionSets.scan(txn, rc))
        if (wanted.fits(row.name) && descriptions.fits(strUpper(row.description))) sets.push_back({row});
    for (SetView& set : sets)
        if (!rc) rc = clientOptions.list(txn, set.options, set.name);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return sets.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc querySet(AdmCmdDesc& cmd)
{
    std::vector<std::string> names;
    std::string description = "*";
    AdmFormat format = AdmFormat::standard;
    std::vector<SetView> sets;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(names)},
                                     {{"FORMAT", aFormat(format)}, {"DESCRIPTION", aPattern(description)}}))
        return rc;
    if (const AdmRc rc = readSets(cmd, admNames(names), admNames(description), sets)) return rc;
    return admShowAll(cmd, setColumns, format, sets);
}

static AdmRc readForExport(AdmCmdDesc& cmd, std::vector<SetView>& sets)
{
    std::vector<std::string> names;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(names)})) return rc;
    return readSets(cmd, admNames(names), admNames("*"), sets);
}

static AdmRc listSets(AdmCmdDesc& cmd)
{
    std::vector<SetView> sets;
    if (const AdmRc rc = readForExport(cmd, sets)) return rc;
    return admShowAll(cmd, std::span(setColumns).first(2), AdmFormat::gui, sets);
}

static AdmRc listOptions(AdmCmdDesc& cmd)
{
    std::vector<SetView> sets;
    if (const AdmRc rc = readForExport(cmd, sets)) return rc;
    AdmTable<ClientOption> table(cmd, optionColumns, AdmFormat::gui);
    for (const SetView& set : sets)
        for (const ClientOption& option : set.options)
            if (!table.put(option)) return RC_OK;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"DEFINE CLOPTSET", defineSet},     {"UPDATE CLOPTSET", updateSet},
                                  {"COPY CLOPTSET", copySet},         {"DELETE CLOPTSET", deleteSet},
                                  {"DEFINE CLIENTOPT", defineOption}, {"UPDATE CLIENTOPT", updateOption},
                                  {"DELETE CLIENTOPT", deleteOption}, {"QUERY CLOPTSET", querySet},
                                  {"QRY CLOPTSET", listSets},         {"QRY CLOPTIONS", listOptions}};

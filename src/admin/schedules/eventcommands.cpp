// QUERY EVENT and DELETE EVENT: the results of scheduled runs.
#include "admin/admquery.h"
#include "admin/schedules/schedulecommands.h"
#include "command/names.h"
#include "kernel/pattern.h"
#include "messages/command.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "schedule/csevents.h"

// ---- QUERY EVENT ---------------------------------------------------------------------------------------------------

namespace
{
// A column function sees nothing but its row, so the DISABLERC choice travels with each event.
struct EventView : ShownEvent {
    bool hidesResult = false;
};
} // namespace
using View = const EventView&;

static Cell statusCell(View event)
{
    // The standard layout has no result column, so a failed event carries its number after the
    // word: a result of 12 gives the word and " 12". DISABLERC leaves the word alone.
    const Message<> word = csStatusWord(event.status);
    if (event.status != EventStatus::failed || event.hidesResult) return word;
    return outGetMsgText(word) + " " + std::to_string(event.result);
}

static Cell completedCell(View event)
{
    // A missed event has no completion of its own and shows its deadline instead, the moment from
    // which it counts as missed. Others without a completion date get an empty cell.
    if (event.completed && !event.completed->isNone()) return *event.completed;
    return event.status == EventStatus::missed ? Cell(event.deadline) : Cell();
}

using C = AdmColumn<EventView>;
// Two layouts in one table: narrow columns for the standard format, then wider ones for the long
// format. Some headings therefore occur twice, and a change to one often needs the same change to
// its twin.
static constexpr C columns[] = {
    {{HD_SCHEDULED_START, 20}, inStandard, [](View e) -> Cell { return e.start; }},
    {{HD_ACTUAL_START, 20}, inStandard, [](View e) { return admOrNone(e.begun); }},
    {{HD_SCHEDULE_NAME, 13}, inStandard, [](View e) -> Cell { return e.schedule; }},
    {{HD_NODE_NAME, 13}, inStandard, [](View e) -> Cell { return e.nodeName; }},
    {{HD_STATUS, 9}, inStandard, statusCell},

    {{HD_DOMAIN_NAME, 30}, inLong, [](View e) -> Cell { return e.domain; }},
    {{HD_SCHEDULE_NAME, 30}, inLong, [](View e) -> Cell { return e.schedule; }},
    {{HD_NODE_NAME, 20}, inLong, [](View e) -> Cell { return e.nodeName; }},
    {{HD_SCHEDULED_START, 20}, inLong, [](View e) -> Cell { return e.start; }},
    {{HD_ACTUAL_START, 20}, inLong, [](View e) { return admOrNone(e.begun); }},
    {{HD_COMPLETED, 20}, inLong, completedCell},
    {{HD_STATUS, 15}, inLong, [](View e) -> Cell { return csStatusWord(e.status); }},
    {{HD_EVENT_STATUS_GUI, 15}, inGui, [](View e) -> Cell { return csStatusRow(e.status).code; }},
    {{HD_RESULT, 15}, inLong, [](View e) { return e.hasEnded() ? Cell(e.result) : Cell(); }},
    {{HD_REASON, 21}, inLong, [](View e) { return e.hasEnded() ? Cell(csReason(e)) : Cell(); }},
};

static std::vector<C> columnsFor(bool isOfServer)
{
    std::vector<C> shown;
    for (const C& column : columns) {
        // Events of server commands have no client node or policy domain to show. Comparing
        // heading numbers removes these columns from both layouts at once.
        const auto number = column.column.heading.number;
        if (!isOfServer || (number != HD_DOMAIN_NAME.number && number != HD_NODE_NAME.number)) shown.push_back(column);
    }
    return shown;
}

namespace
{
struct EventOperands {
    ScheduleNames names{};
    std::optional<ScheduleType> type{};
    std::vector<std::string> nodes{};
    Date begin{}, end{};
    bool onlyExceptions = false, hidesResult = false;
    AdmFormat format = AdmFormat::standard;
};
} // namespace

static AdmRc readOperands(AdmCmdDesc& cmd, EventOperands& given)
{
    const Date now = localDate();
    // Without dates the range is the whole of today. BEGINTIME and ENDTIME alter these same two
    // values, so a time given alone applies to today.
    given.begin = beginOfDay(now);
    given.end = endOfDay(now);
    const auto aFirstDay = [&given](std::string_view text) { // the last one, too, unless ENDDATE is given
        return aDate(given.begin)(text) && aDate(given.end)(text);
    };
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(given.names.first), aPattern(given.names.second)},
                                     {csTypeKeyword(given.type),
                                      {"NODES", aPatternList(given.nodes)},
                                      {"BEGINDATE", aFirstDay, CS_INV_BEGINDATE},
                                      {"BEGINTIME", aTime(given.begin), CS_INV_BEGINTIME},
                                      {"ENDDATE", aDate(given.end), CS_INV_ENDDATE},
                                      {"ENDTIME", anEndTime(given.end), CS_INV_ENDTIME},
                                      {"EXCEPTIONSONLY", aYesNo(given.onlyExceptions), CS_INV_EXCEPTIONSONLY},
                                      {"FORMAT", aFormat(given.format), CS_INV_FORMAT},
                                      {"DISABLERC", aYesNo(given.hidesResult)}}))
        return rc;
    // TYPE left out compares as false, so the command then means client schedules and needs both a
    // domain and a schedule name. For server commands the first operand is the schedule name and a
    // second is an error.
    const bool isOfServer = given.type == ScheduleType::server;
    if (isOfServer && !given.names.second.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, given.names.second);
    if (!isOfServer && given.names.second.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    return isOfServer && !given.nodes.empty() ? admRefuse(cmd, RC_SYNTAX, CS_INV_ADMIN_EVENT_PARM_NODES) : RC_OK;
}

static AdmRc makeQuestion(const AdmCmdDesc& cmd, const EventOperands& given, EventQuestion& question)
{
    question.begin = given.begin;
    question.end = given.end;
    // Can be checked only now, when dates and times have been combined. Equal ends pass, so a
    // range of a single moment is allowed.
    if (question.begin > question.end)
        return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(question.begin), dateTimeStr(question.end));
    question.ofServer = given.type == ScheduleType::server;
    question.ofClients = !question.ofServer;
    // The first operand is a domain for client events but a schedule for server events, whose
    // domain is fixed. Typed patterns are encoded for the walk.
    question.domains = question.ofServer ? csServerDomain : encodePattern(given.names.first);
    question.schedules = encodePattern(question.ofServer ? given.names.first : given.names.second);
    std::vector<std::string> nodes;
    // Leaves question.nodes empty, which is how a query without NODES reaches the walk.
    if (given.nodes.empty()) return RC_OK;
    if (const AdmRc rc = admFindKnownNodes(cmd, given.nodes, nodes)) return rc;
    // Events are selected by node id. A node that vanished between the two lookups is passed over.
    for (const std::string& name : nodes)
        if (const auto node = nodeDirectory.find(name)) question.nodes.insert(node->id);
    return RC_OK;
}

static bool isException(const ShownEvent& event)
{
    // The states that EXCEPTIONSONLY lets through. A new status for something that went wrong has
    // to be added here, or the filter will hide it.
    static constexpr EventStatus wrong[] = {EventStatus::missed, EventStatus::severed, EventStatus::failed,
                                            EventStatus::failedForGood};
    return std::find(std::begin(wrong), std::end(wrong), event.status) != std::end(wrong);
}

static AdmRc queryEvent(AdmCmdDesc& cmd)
{
    EventOperands given;
    EventQuestion question;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (const AdmRc rc = makeQuestion(cmd, given, question)) return rc;
    // Declared before the table that is built from it, so it is also destroyed after it.
    const std::vector<C> shown = columnsFor(question.ofServer);
    AdmTable<EventView> table(cmd, shown, given.format);
    TmTxn txn(HERE);
    CsEventWalk walk(txn, question);
    TbRc rc;
    // The same view is filled again for each event, while hidesResult is set once at the start. If
    // put returns false, the command ends at once with RC_OK.
    for (EventView view{{}, given.hidesResult}; (rc = walk.next(view)) == tbOk;)
        if ((!given.onlyExceptions || isException(view)) && !table.put(view)) return RC_OK;
    // The walk ends with tbNotFound when there are no more events. Any other result that leaves
    // the loop is a real error, even if rows were already put.
    if (rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- DELETE EVENT --------------------------------------------------------------------------------------------------

static AdmRc deleteEvent(AdmCmdDesc& cmd)
{
    Date before{};
    // Without TYPE only client events are deleted. Those of server commands have to be asked for.
    unsigned kinds = csClientEvents;
    // Kept as text at first, because the time can be applied only after the date has been read and
    // set to the beginning of its day.
    std::string date, time;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(date, SIZE_MAX), aText(time, SIZE_MAX)},
                                     {{"TYPE",
                                       aWord<unsigned>(kinds, {{"ADMINISTRATIVE", 2, csServerEvents},
                                                               {"CLIENT", 1, csClientEvents},
                                                               {"ALL", 2, csAllEvents}}),
                                       CS_INV_TYPE}}))
        return rc;
    if (parseDate(date, before)) return admRefuse(cmd, RC_SYNTAX, CS_INV_DATE, date);
    // Makes a date alone mean everything before that day. This has to precede parseTime, since it
    // would wipe out a time that was already set.
    before = beginOfDay(before);
    if (!time.empty() && parseTime(time, before)) return admRefuse(cmd, RC_SYNTAX, CS_INV_TIME, time);
    // A deletion that is already running is not an error: the command says so and starts no second
    // one.
    if (csIsDeletingEvents()) return admTell(cmd, RC_OK, CS_EVENT_DEL_ACTIVE);
    std::uint32_t count = 0;
    // A date in the future is cut to the present moment. If tomorrow is given, the limit is now,
    // so runs still to come are not touched.
    const AdmAnswer answer = csDelEventRecords(std::min(before, localDate()), kinds, count);
    // The count is shown only after success. On failure the answer alone is reported.
    if (!answer) outTextf(cmd.out, CS_EVENT_RECORDS_DELETED, count);
    return admReply(cmd, answer);
}

static const AdmCommands commands{{"QUERY EVENT", queryEvent}, {"DELETE EVENT", deleteEvent}};

// QUERY SCHEDULE.
#include "accounts/admin.h"
#include "admin/admquery.h"
#include "admin/managing.h"
#include "admin/schedules/schedulecommands.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "schedule/cswords.h"

// The schedule's command, with its passwords masked unless the administrator may see them.
static std::string shownCommand(const Schedule& schedule, std::string_view administrator)
{
    const bool isTrusted = administrator == serverConsole || admAuthSystem(administrator) == admOk;
    return isTrusted ? schedule.objects : admMaskPasswords(schedule.objects);
}

namespace
{
struct ScheduleView : Schedule {
    bool isActive = false;
    std::vector<std::string> nodes{}; // the schedule's nodes that match the operand NODES
    std::string command{};
};
} // namespace
using View = const ScheduleView&;

// ---- Values --------------------------------------------------------------------------------------------------------

static constexpr int codeUnknown = -9999; // fixed, like all codes here: used by programs

static Cell unitCell(std::uint32_t number, TimeUnit unit)
{
    static constexpr Message<> words[] = {RESP_SECONDS, RESP_MINUTES, RESP_HOURS, RESP_DAYS,   RESP_WEEKS,
                                          RESP_MONTHS,  RESP_YEARS,   RESP_INDEF, RESP_ONETIME};
    const auto index = static_cast<std::size_t>(unit);
    if (index >= std::size(words)) return RESP_UNKNOWN;
    return unit < TimeUnit::indefinite ? Cell::list({number, words[index]}) : Cell(words[index]);
}

static Cell unitCode(std::uint32_t number, TimeUnit unit)
{
    static constexpr int codes[] = {0, 1, 2, 3, 4, 5, 6, 8, 7, 9};
    const auto index = static_cast<std::size_t>(unit);
    if (index >= std::size(codes)) return Cell::list({0, codeUnknown});
    return Cell::list({unit < TimeUnit::indefinite ? number : 0, codes[index]});
}

static Cell dayCell(View s)
{
    static constexpr Message<> days[] = {RESP_SUNDAY_ABBREV,    RESP_MONDAY_ABBREV,   RESP_TUESDAY_ABBREV,
                                         RESP_WEDNESDAY_ABBREV, RESP_THURSDAY_ABBREV, RESP_FRIDAY_ABBREV,
                                         RESP_SATURDAY_ABBREV};
    static constexpr Message<> groups[] = {RESP_ANY, RESP_WEEKDAY_ABBREV, RESP_WEEKEND_ABBREV};
    if (s.isEnhanced()) return csFormatDaysOfWeek(s.daysOfWeek, SetWords::forPeople);
    if (s.dayOfWeek <= csSaturday) return days[s.dayOfWeek];
    const std::uint32_t group = s.dayOfWeek - csAnyDay;
    return group < std::size(groups) ? groups[group] : RESP_UNKNOWN;
}

static Cell dayCode(View s)
{
    static constexpr int groups[] = {70, 55, 22};
    if (s.isEnhanced()) return csFormatDaysOfWeek(s.daysOfWeek, SetWords::asKeywords);
    if (s.dayOfWeek <= csSaturday) return s.dayOfWeek;
    const std::uint32_t group = s.dayOfWeek - csAnyDay;
    return group < std::size(groups) ? groups[group] : codeUnknown;
}

static Cell actionCell(View s) { return csActionText(s.action); }

static Cell actionCode(View s)
{
    static constexpr int codes[] = {0, 1, 2, 4, 5, 6, 7, codeUnknown, 8, 9};
    const auto index = static_cast<std::size_t>(s.action);
    return index < std::size(codes) ? codes[index] : codeUnknown;
}

template <DaySet Schedule::*set, auto format, SetWords words> static Cell setCell(View s)
{
    return admTextOrNone(format(s.*set, words));
}
static std::string daysOfMonth(const DaySet& set, SetWords) { return csFormatDaysOfMonth(set); }

static Cell periodCell(View s) { return s.isEnhanced() ? Cell() : unitCell(s.period, s.periodUnits); }
static Cell periodCode(View s) { return s.isEnhanced() ? Cell() : unitCode(s.period, s.periodUnits); }

// ---- Columns -------------------------------------------------------------------------------------------------------

using C = AdmColumn<ScheduleView>;
static constexpr C domainColumn{{HD_DOMAIN_NAME, 12}, inAll, [](View s) -> Cell { return s.domain; }};
static constexpr C names[] = {
    {{"*", 1}, inStandard, [](View s) { return localDate() > s.expiration ? Cell("*") : Cell(); }},
    {{HD_SCHEDULE_NAME, 16}, inAll, [](View s) -> Cell { return s.name; }},
    {{HD_DESCR, 30}, inLong, [](View s) { return admTextOrNone(s.description); }},
};
static constexpr C clientWork[] = {
    {{HD_ACTION, 12}, inAll, actionCell},
    {{HD_ACTION_GUI, 12}, inGui, actionCode},
    {{HD_OPTIONS, 20}, inLong, [](View s) { return admTextOrNone(s.options); }},
    {{HD_OBJECTS, 20}, inLong, [](View s) { return admTextOrNone(s.objects); }},
};
static constexpr C serverWork[] = {{{HD_COMMAND, 20}, inLong, [](View s) -> Cell { return s.command; }}};
static constexpr C times[] = {
    {{HD_PRIORITY, 2}, inLong, [](View s) -> Cell { return int{s.priority}; }},
    {{HD_START, 20}, inAll, [](View s) -> Cell { return s.start; }},
    {{HD_DURATION, 12}, inAll, [](View s) { return unitCell(s.duration, s.durationUnits); }},
    {{HD_DURATION_GUI, 15}, inGui, [](View s) { return unitCode(s.duration, s.durationUnits); }},
    {{HD_SCHEDSTYLE, 8}, inLong, [](View s) -> Cell { return s.isEnhanced() ? "Enhanced" : "Classic"; }},
    {{HD_SCHEDSTYLE_GUI, 8}, inGui, [](View s) -> Cell { return int{s.isEnhanced()}; }},
    {{HD_PERIOD, 12}, inAll, periodCell},
    {{HD_PERIOD_GUI, 15}, inGui, periodCode},
    {{HD_DAYOFWEEK, 7}, inStandard, [](View s) { return s.isEnhanced() ? Cell("(*)") : dayCell(s); }},
    {{HD_DAYOFWEEK, 15}, inLong, dayCell},
    {{HD_DAYOFWEEK_GUI, 15}, inGui, dayCode},
    {{HD_MONTH, 15}, inLong, setCell<&Schedule::months, csFormatMonths, SetWords::forPeople>},
    {{HD_MONTH_GUI, 15}, inGui, setCell<&Schedule::months, csFormatMonths, SetWords::asKeywords>},
    {{HD_DAYOFMONTH, 15}, inLong, setCell<&Schedule::daysOfMonth, daysOfMonth, SetWords::forPeople>},
    {{HD_DAYOFMONTH_GUI, 15}, inGui, setCell<&Schedule::daysOfMonth, daysOfMonth, SetWords::asKeywords>},
    {{HD_WEEKOFMONTH, 15}, inLong, setCell<&Schedule::weeksOfMonth, csFormatWeeksOfMonth, SetWords::forPeople>},
    {{HD_WEEKOFMONTH_GUI, 15}, inGui, setCell<&Schedule::weeksOfMonth, csFormatWeeksOfMonth, SetWords::asKeywords>},
    {{HD_EXPIRATION, 20}, inLong, [](View s) -> Cell { return s.expiration; }},
};
static constexpr C active[] = {
    {{HD_SCHCMD_ACTIVE, 6}, inAll, [](View s) { return admYesNo(s.isActive); }},
    {{HD_SCHCMD_ACTIVE_GUI, 3}, inGui, [](View s) -> Cell { return int{s.isActive}; }},
};
static constexpr C changes[] = {
    {{HD_LAST_UPDATOR, 20}, inLong, [](View s) -> Cell { return s.changedBy; }},
    {{HD_LAST_UPDDATE, 20}, inLong, [](View s) -> Cell { return s.changed; }},
};
static constexpr C nodesColumn{{HD_ASSOC_NODES, 20}, inLong, [](View s) { return admNameList(s.nodes); }};
static constexpr C profileColumn{{HD_MANAGE_PROFILE, 20}, inLong, [](View s) {
                                     return s.isServerCommand() ? ccProfilesOf(CcType::adminSchedule, s.name)
                                                                : ccProfilesOf(CcType::domain, s.domain);
                                 }};

static std::vector<C> columnsFor(bool isOfServer, bool showsNodes)
{
    std::vector<C> columns;
    const auto add = [&columns](std::span<const C> more) { columns.insert(columns.end(), more.begin(), more.end()); };
    if (!isOfServer) add({&domainColumn, 1});
    add(names);
    if (isOfServer)
        add(serverWork);
    else
        add(clientWork);
    add(times);
    if (isOfServer) add(active);
    add(changes);
    if (showsNodes) add({&nodesColumn, 1});
    add({&profileColumn, 1});
    return columns;
}

// ---- The format MACRO ----------------------------------------------------------------------------------------------

static std::string quoted(const std::string& text)
{
    return pkQuote(text, text.find('"') == std::string::npos ? '"' : '\'');
}

static std::vector<std::string> definitionOf(View s)
{
    std::vector<std::string> lines{"DEFINE SCHEDULE " + (s.isServerCommand() ? s.name : s.domain + " " + s.name)};
    const auto add = [&lines](const char* keyword, const std::string& value) {
        lines.push_back("       " + std::string(keyword) + "=" + value);
    };
    const auto addText = [&add](const char* keyword, const std::string& value) {
        if (!value.empty()) add(keyword, quoted(value));
    };
    addText("DESCRIPTION", s.description);
    if (s.isServerCommand()) {
        add("TYPE", "ADMINISTRATIVE");
        addText("CMD", s.command);
        add("ACTIVE", s.isActive ? "YES" : "NO");
    } else {
        add("ACTION", csActionText(s.action));
        addText("OPTIONS", s.options);
        addText("OBJECTS", s.objects);
    }
    add("PRIORITY", std::to_string(s.priority));
    add("STARTDATE", fmtDateStr(s.start));
    add("STARTTIME", fmtTimeStr(s.start).substr(0, 5));
    if (s.duration) add("DURATION", std::to_string(s.duration));
    add("DURUNITS", csTimeUnitText(s.durationUnits));
    if (s.isEnhanced()) {
        add("SCHEDSTYLE", "ENHANCED");
        add("MONTH", csFormatMonths(s.months, SetWords::asKeywords));
        add("DAYOFMONTH", csHas(s.daysOfMonth, csAny) ? "ANY" : csFormatDaysOfMonth(s.daysOfMonth));
        add("WEEKOFMONTH", csFormatWeeksOfMonth(s.weeksOfMonth, SetWords::asKeywords));
        add("DAYOFWEEK", csFormatDaysOfWeek(s.daysOfWeek, SetWords::asKeywords));
    } else {
        if (s.period) add("PERIOD", std::to_string(s.period));
        add("PERUNITS", csTimeUnitText(s.periodUnits));
        add("DAYOFWEEK", csDayOfWeekText(s.dayOfWeek));
    }
    add("EXPIRATION", s.expiration.isForever() ? "NEVER" : fmtDateStr(s.expiration));
    return lines;
}

static void putDefinition(const AdmCmdDesc& cmd, View schedule)
{
    const std::vector<std::string> lines = definitionOf(schedule);
    outPrintf(cmd.out, "~");
    for (std::size_t i = 0; i + 1 < lines.size(); i++) outPrintf(cmd.out, "%-75s%c~", lines[i].c_str(), 0x5C);
    outPrintf(cmd.out, "%s~", lines.back().c_str());
}

// ---- The command ---------------------------------------------------------------------------------------------------

namespace
{
enum class ScheduleFormat { standard, detailed, gui, macro };
struct Question {
    std::string domain = "*", schedule = "*";
    bool isOfServer = false, hasNodes = false;
    std::vector<std::string> nodes{};
    ScheduleFormat format = ScheduleFormat::standard;
};
} // namespace

static AdmRc readQuestion(AdmCmdDesc& cmd, Question& question)
{
    ScheduleNames names;
    std::optional<ScheduleType> type;
    std::vector<std::string> nodes;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(names.first), aPattern(names.second)},
                        {csTypeKeyword(type),
                         {"NODES", aPatternList(nodes)},
                         {"FORMAT",
                          aWord<ScheduleFormat>(question.format, {{"STANDARD", 1, ScheduleFormat::standard},
                                                                  {"DETAILED", 1, ScheduleFormat::detailed},
                                                                  {"GUI", 1, ScheduleFormat::gui},
                                                                  {"MACRO", 1, ScheduleFormat::macro}}),
                          CS_INV_FORMAT}}))
        return rc;
    question.isOfServer = type == ScheduleType::server;
    if (question.isOfServer && !names.second.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, names.second);
    if (question.isOfServer && !nodes.empty()) return admRefuse(cmd, RC_SYNTAX, CS_INV_ADMIN_SCHED_PARM_NODES);
    const std::string& schedule = question.isOfServer ? names.first : names.second;
    if (!schedule.empty()) question.schedule = schedule;
    if (!question.isOfServer && !names.first.empty()) question.domain = names.first;
    question.hasNodes = !nodes.empty();
    return question.hasNodes ? admFindKnownNodes(cmd, nodes, question.nodes) : RC_OK;
}

static TbRc readDetails(TmTxnDesc* txn, const Question& question, ScheduleView& view)
{
    TbRc rc;
    for (const Association& one : associations.scan(txn, rc, view.domain, view.name)) {
        view.isActive |= one.node == csServerNode;
        const auto node = nodeDirectory.find(one.node);
        if (node && std::binary_search(question.nodes.begin(), question.nodes.end(), node->name))
            view.nodes.push_back(node->name);
    }
    return rc;
}

static TbRc readSchedules(const AdmCmdDesc& cmd, const Question& question, std::vector<ScheduleView>& found)
{
    const AdmNames domains = admNames(question.domain), names = admNames(question.schedule);
    TmTxn txn(HERE);
    TbRc rc;
    for (const Schedule& one : schedules.scan(txn, rc)) {
        if (one.isServerCommand() != question.isOfServer || !names.fits(one.name)) continue;
        if (question.isOfServer || domains.fits(one.domain)) found.push_back({one});
    }
    for (ScheduleView& view : found) {
        if (rc) return rc;
        view.command = shownCommand(view, cmd.administrator);
        rc = readDetails(txn, question, view);
    }
    if (question.hasNodes) std::erase_if(found, [](View view) { return view.nodes.empty(); });
    return rc;
}

static AdmRc querySchedule(AdmCmdDesc& cmd)
{
    Question question;
    std::vector<ScheduleView> found;
    if (const AdmRc rc = readQuestion(cmd, question)) return rc;
    std::sort(question.nodes.begin(), question.nodes.end());
    if (const TbRc rc = readSchedules(cmd, question, found)) return admReply(cmd, admAnswerOfTable(rc));
    if (found.empty()) return admNothingFits(cmd);
    if (question.format == ScheduleFormat::macro) {
        for (View view : found) putDefinition(cmd, view);
        return RC_OK;
    }
    const std::vector<C> columns = columnsFor(question.isOfServer, question.hasNodes);
    bool hasEnhanced = false;
    {
        AdmTable<ScheduleView> table(cmd, columns, static_cast<AdmFormat>(question.format));
        for (View view : found) {
            hasEnhanced |= view.isEnhanced();
            if (!table.put(view)) return RC_OK;
        }
    }
    if (hasEnhanced && question.format == ScheduleFormat::standard) outTextf(cmd.out, CS_QRY_EXPLANATION);
    return RC_OK;
}

static const AdmCommands commands{{"QUERY SCHEDULE", querySchedule}};

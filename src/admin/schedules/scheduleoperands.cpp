// The operands of schedules, and which are valid together. The enhanced style uses sets of days, weeks and months.
#include "admin/admoperand.h"
#include "admin/schedules/schedulecommands.h"
#include "kernel/strings.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "schedule/cswindow.h"

// ---- Sets ----------------------------------------------------------------------------------------------------------

namespace
{
struct SetWord {
    const char* word;
    unsigned least;
    unsigned bit;
};
} // namespace
static constexpr SetWord anyWord{"ANY", 3, csAny};
static constexpr SetWord monthWords[] = {anyWord,
                                         {"JANUARY", 2, 1},
                                         {"FEBRUARY", 1, 2},
                                         {"MARCH", 3, 3},
                                         {"APRIL", 2, 4},
                                         {"MAY", 1, 5},
                                         {"JUNE", 3, 6},
                                         {"JULY", 3, 7},
                                         {"AUGUST", 2, 8},
                                         {"SEPTEMBER", 1, 9},
                                         {"OCTOBER", 1, 10},
                                         {"NOVEMBER", 1, 11},
                                         {"DECEMBER", 1, 12}};
static constexpr SetWord weekWords[] = {anyWord,         {"FIRST", 2, 1},  {"SECOND", 1, 2},
                                        {"THIRD", 1, 3}, {"FOURTH", 2, 4}, {"LAST", 1, 5}};
static constexpr SetWord dayWords[] = {anyWord,
                                       {"WEEKDAY", 5, csOnWeekdays},
                                       {"WEEKEND", 5, csOnWeekends},
                                       {"SUNDAY", 2, csSun},
                                       {"MONDAY", 1, 4},
                                       {"TUESDAY", 2, 5},
                                       {"WEDNESDAY", 1, 6},
                                       {"THURSDAY", 2, 7},
                                       {"FRIDAY", 1, 8},
                                       {"SATURDAY", 2, 9}};

using BitOf = std::optional<unsigned>(std::string_view item); // none: the word is not valid

template <const auto& words> static std::optional<unsigned> bitOf(std::string_view item)
{
    for (const SetWord& word : words)
        if (admFits(item, word.word, word.least)) return word.bit;
    return {};
}

static std::optional<unsigned> dayOfMonthBit(std::string_view item) // -1 is the last day
{
    if (admFits(item, anyWord.word, anyWord.least)) return csAny;
    const bool fromEnd = item.starts_with('-');
    if (fromEnd || item.starts_with('+')) item.remove_prefix(1);
    std::uint64_t day;
    if (!admTakeNumber(item, 1, 31, day)) return {};
    return fromEnd ? csLastDay + 1 - static_cast<unsigned>(day) : csLastDay + static_cast<unsigned>(day);
}

// Reads a list of words into a set.
static bool takeSet(std::string_view text, std::size_t bytes, BitOf* bitOf, DaySet& set)
{
    set.assign(bytes, '\0');
    bool isEmpty = true;
    for (std::string_view item; strNextCommaItem(text, item); isEmpty = false) {
        const std::optional<unsigned> bit = bitOf(item);
        if (!bit) return false;
        csAdd(set, *bit);
    }
    return !isEmpty;
}

// A set in which ANY stands alone.
static AdmValue aSet(std::optional<DaySet>& to, std::size_t bytes, BitOf* bitOf)
{
    return [&to, bytes, bitOf](std::string_view text) {
        const bool isOne = text.find(',') == std::string_view::npos;
        return takeSet(text, bytes, bitOf, to.emplace()) && (isOne || !csHas(*to, csAny));
    };
}

static AdmRc takeDayOfWeek(const AdmCmdDesc& cmd, const std::string& text, bool isEnhanced, Schedule& schedule)
{
    DaySet set;
    const bool isOne = text.find(',') == std::string::npos;
    if (!takeSet(text, 2, bitOf<dayWords>, set) || (!isEnhanced && !isOne))
        return admRefuse(cmd, RC_SYNTAX, CS_INV_DAYOFWEEK, text);
    if (isEnhanced) {
        schedule.daysOfWeek = set;
        return RC_OK;
    }
    const unsigned bit = *bitOf<dayWords>(strTrim(text));
    schedule.dayOfWeek = bit < csSun ? csAnyDay + bit : bit - csSun;
    return RC_OK;
}

// ---- Operands ------------------------------------------------------------------------------------------------------

AdmKeyword csTypeKeyword(std::optional<ScheduleType>& type)
{
    return {
        "TYPE",
        aWord<ScheduleType>(type, {{"ADMINISTRATIVE", 1, ScheduleType::server}, {"CLIENT", 1, ScheduleType::client}}),
        CS_INV_TYPE};
}

AdmValue csActionValue(std::optional<ScheduleAction>& to)
{
    using Action = ScheduleAction;
    return aWord<Action>(to, {{"INCREMENTAL", 1, Action::incremental},
                              {"IMAGEBACKUP", 7, Action::imageBackup},
                              {"SELECTIVE", 1, Action::selective},
                              {"ARCHIVE", 1, Action::archive},
                              {"RESTORE", 3, Action::restore},
                              {"IMAGERESTORE", 7, Action::imageRestore},
                              {"RETRIEVE", 3, Action::retrieve},
                              {"MACRO", 1, Action::macro},
                              {"COMMAND", 1, Action::command}});
}

static AdmValue aLastDay(std::optional<Date>& to)
{
    return [&to](std::string_view text) {
        to = foreverDate;
        if (admFits(text, "NEVER", 1)) return true;
        to = localDate();
        if (parseDate(text, *to)) return false;
        to = endOfDay(*to);
        return true;
    };
}

static AdmRc checkLength(const AdmCmdDesc& cmd, const std::optional<std::string>& text, int most,
                         Message<Text, Int> refusal)
{
    return text && text->size() > static_cast<std::size_t>(most) ? admRefuse(cmd, RC_SYNTAX, refusal, most) : RC_OK;
}

AdmRc ScheduleOperands::read(AdmCmdDesc& cmd, ScheduleNames& names)
{
    static constexpr std::size_t anyLength = SIZE_MAX;
    static constexpr int longestDescription = 255, longestText = 512;
    if (const AdmRc rc = admOperands(
            cmd, 1, {aPattern(names.first), aPattern(names.second)},
            {{"DESCRIPTION", aText(description, anyLength)},
             {"ACTION", csActionValue(action), CS_INV_ACTION},
             csTypeKeyword(type),
             {"ACTIVE", aYesNo(isActive)},
             {"CMD", aText(command, anyLength)},
             {"OPTIONS", aText(options, anyLength)},
             {"OBJECTS", aText(objects, anyLength)},
             {"PRIORITY", aNumber(priority, 1, 10), CS_INV_PRIORITY},
             {"STARTDATE", noting(hasStartDate, aDate(start)), CS_INV_STARTDATE},
             {"STARTTIME", noting(hasStartTime, aTime(start)), CS_INV_STARTTIME},
             {"DURATION", aNumber(duration, 1, 999), CS_INV_DURATION},
             {"DURUNITS",
              aWord<TimeUnit>(durationUnits, {{"SECONDS", 1, TimeUnit::seconds},
                                              {"MINUTES", 1, TimeUnit::minutes},
                                              {"HOURS", 1, TimeUnit::hours},
                                              {"DAYS", 1, TimeUnit::days},
                                              {"INDEFINITE", 3, TimeUnit::indefinite}}),
              CS_INV_DURUNITS},
             {"PERIOD", aNumber(period, 1, 999), CS_INV_PERIOD},
             {"PERUNITS",
              aWord<TimeUnit>(periodUnits, {{"SECONDS", 1, TimeUnit::seconds},
                                            {"HOURS", 1, TimeUnit::hours},
                                            {"DAYS", 1, TimeUnit::days},
                                            {"WEEKS", 1, TimeUnit::weeks},
                                            {"MONTHS", 1, TimeUnit::months},
                                            {"YEARS", 1, TimeUnit::years},
                                            {"ONETIME", 1, TimeUnit::once}}),
              CS_INV_PERUNITS},
             {"DAYOFWEEK", aText(dayOfWeek, anyLength)},
             {"EXPIRATION", aLastDay(expiration), CS_INV_EXPIRATION},
             {"SCHEDSTYLE", aWord<bool>(isEnhanced, {{"CLASSIC", 1, false}, {"ENHANCED", 1, true}}), CS_INV_SCHEDSTYLE},
             {"MONTH", aSet(months, 2, bitOf<monthWords>), CS_INV_MONTH},
             {"DAYOFMONTH", aSet(daysOfMonth, 8, dayOfMonthBit), CS_INV_DAYOFMONTH},
             {"WEEKOFMONTH", aSet(weeksOfMonth, 1, bitOf<weekWords>), CS_INV_WEEKOFMONTH}}))
        return rc;
    if (const AdmRc rc = checkLength(cmd, description, longestDescription, CS_SCHED_DESCR_TOO_LONG)) return rc;
    if (const AdmRc rc = checkLength(cmd, command, longestText, CS_TYPE_TOO_LONG)) return rc;
    if (const AdmRc rc = checkLength(cmd, options, longestText, CS_OPT_TOO_LONG)) return rc;
    if (const AdmRc rc = checkLength(cmd, objects, longestText, CS_OBJ_TOO_LONG)) return rc;
    if (isOfServer() && (action || options || objects)) return admRefuse(cmd, RC_SYNTAX, CS_INV_CMD_PARAMETERS);
    if (!isOfServer() && (command || isActive)) return admRefuse(cmd, RC_SYNTAX, CS_INV_CLIENT_PARAMETERS);
    return RC_OK;
}

// ---- The classic style ---------------------------------------------------------------------------------------------

static bool csCheckDurationPeriod(Schedule& schedule)
{
    if (schedule.durationUnits == TimeUnit::indefinite) schedule.duration = 0;
    if (schedule.periodUnits == TimeUnit::once) schedule.period = 0;
    return csFitsPeriod(schedule);
}

static AdmRc csCheckPeriodYears(const AdmCmdDesc& cmd, const Schedule& schedule)
{
    static constexpr std::uint32_t most = 65;
    const std::uint32_t years = schedule.periodUnits == TimeUnit::years    ? schedule.period
                                : schedule.periodUnits == TimeUnit::months ? schedule.period / 12
                                                                           : 0;
    if (years <= most) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, CS_INV_PERIOD, std::to_string(years) + " " + outGetMsgText(RESP_YEARS));
}

static AdmRc applyClassic(const AdmCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule)
{
    const char* const wrong = given.months         ? "MONTH"
                              : given.daysOfMonth  ? "DAYOFMONTH"
                              : given.weeksOfMonth ? "WEEKOFMONTH"
                                                   : nullptr;
    if (wrong) return admRefuse(cmd, RC_SYNTAX, CS_INV_SCHEDSTYLE_PARMS, wrong, "CLASSIC");
    if (schedule.isEnhanced()) {
        schedule.period = 1;
        schedule.periodUnits = TimeUnit::days;
        schedule.dayOfWeek = csAnyDay;
        schedule.months = schedule.daysOfMonth = schedule.weeksOfMonth = schedule.daysOfWeek = {};
    }
    schedule.period = given.period.value_or(schedule.period);
    schedule.periodUnits = given.periodUnits.value_or(schedule.periodUnits);
    if (given.dayOfWeek)
        if (const AdmRc rc = takeDayOfWeek(cmd, *given.dayOfWeek, false, schedule)) return rc;
    if (!schedule.period && schedule.periodUnits != TimeUnit::once)
        return admRefuse(cmd, RC_SYNTAX, CS_INV_EXISTING_PERIOD, 0);
    if (!schedule.duration && schedule.durationUnits != TimeUnit::indefinite)
        return admRefuse(cmd, RC_SYNTAX, CS_INV_EXISTING_DURATION, 0);
    if (const AdmRc rc = csCheckPeriodYears(cmd, schedule)) return rc;
    return csCheckDurationPeriod(schedule) ? RC_OK : admRefuse(cmd, RC_SYNTAX, CS_INV_COMB_PARAMETERS);
}

// ---- The enhanced style --------------------------------------------------------------------------------------------

static AdmRc refuseTogether(const AdmCmdDesc& cmd, const Schedule& schedule, bool isNew, const char* one,
                            const char* other)
{
    return isNew ? admRefuse(cmd, RC_SYNTAX, CS_INV_ENH_PARMS_COMB, one, other)
                 : admRefuse(cmd, RC_SYNTAX, CS_INV_ENH_PARMS_UPDATE, one, other, schedule.name);
}

// Days are chosen by day of the month, or by week and weekday. In an update, the new choice replaces the old one.
static AdmRc chooseCount(const AdmCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule, bool isNew)
{
    if (!csCountsTwice(schedule)) return RC_OK;
    if (isNew)
        return refuseTogether(cmd, schedule, true, "DAYOFMONTH",
                              csAllowsAny(schedule.weeksOfMonth) ? "DAYOFWEEK" : "WEEKOFMONTH");
    if (given.daysOfMonth && (given.weeksOfMonth || given.dayOfWeek))
        return refuseTogether(cmd, schedule, false, "DAYOFMONTH", given.weeksOfMonth ? "WEEKOFMONTH" : "DAYOFWEEK");
    if (given.daysOfMonth) {
        schedule.weeksOfMonth = csAnyOf(1);
        schedule.daysOfWeek = csAnyOf(2);
        outTextf(cmd.out, CS_UPDATE_RESET, cmd.name, "WEEKOFMONTH and DAYOFWEEK", schedule.name);
    } else {
        schedule.daysOfMonth = csAnyOf(8);
        outTextf(cmd.out, CS_UPDATE_RESET, cmd.name, "DAYOFMONTH", schedule.name);
    }
    return RC_OK;
}

// Returns 0 if a month of this length has at least one of the days, else the highest of the days.
static int missingDay(const DaySet& days, int length)
{
    int missing = 0;
    for (int day = 1; day <= 31; day++)
        if (csHas(days, csLastDay + static_cast<unsigned>(day)) ||
            csHas(days, csLastDay + 1 - static_cast<unsigned>(day))) {
            if (day <= length) return 0;
            missing = day;
        }
    return missing;
}

// Warns of each month of the schedule that has none of the schedule's days.
static AdmRc csCheckMonthDays(const AdmCmdDesc& cmd, const Schedule& schedule, bool isNew)
{
    if (csAllowsAny(schedule.months) || csAllowsAny(schedule.daysOfMonth)) return RC_OK;
    static constexpr int leapYear = 2024;
    static constexpr const char* names[] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                            "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
    bool fits = false;
    for (int month = 1; month <= 12; month++) {
        if (!csHas(schedule.months, static_cast<unsigned>(month))) continue;
        const int missing = missingDay(schedule.daysOfMonth, lengthOfMonth(leapYear, month));
        fits |= !missing;
        if (missing && isNew) outTextf(cmd.out, CS_INV_MONTH_DAY, cmd.name, names[month - 1], missing);
        if (missing && !isNew)
            outTextf(cmd.out, CS_INV_MONTH_DAY_UPDATE, cmd.name, names[month - 1], missing, schedule.name);
    }
    return fits ? RC_OK : RC_SYNTAX;
}

static AdmRc applyEnhanced(const AdmCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule, bool isNew)
{
    const char* const wrong = given.period ? "PERIOD" : given.periodUnits ? "PERUNITS" : nullptr;
    if (wrong) return admRefuse(cmd, RC_SYNTAX, CS_INV_SCHEDSTYLE_PARMS, wrong, "ENHANCED");
    if (given.durationUnits == TimeUnit::indefinite)
        return refuseTogether(cmd, schedule, isNew, "INDEFINITE", "ENHANCED");
    if (schedule.durationUnits == TimeUnit::indefinite) {
        schedule.duration = 1;
        schedule.durationUnits = TimeUnit::hours;
        outTextf(cmd.out, CS_UPDATE_RESET, cmd.name, "DURUNITS", schedule.name);
    }
    schedule.period = 0;
    schedule.periodUnits = TimeUnit::bySets;
    schedule.dayOfWeek = csDaysBySets;
    if (given.months) schedule.months = *given.months;
    if (given.daysOfMonth) schedule.daysOfMonth = *given.daysOfMonth;
    if (given.weeksOfMonth) schedule.weeksOfMonth = *given.weeksOfMonth;
    if (given.dayOfWeek)
        if (const AdmRc rc = takeDayOfWeek(cmd, *given.dayOfWeek, true, schedule)) return rc;
    if (csAllowsAny(schedule.months)) schedule.months = csAnyOf(2);
    if (csAllowsAny(schedule.daysOfMonth)) schedule.daysOfMonth = csAnyOf(8);
    if (csAllowsAny(schedule.weeksOfMonth)) schedule.weeksOfMonth = csAnyOf(1);
    if (schedule.daysOfWeek.empty()) schedule.daysOfWeek = csAnyOf(2);
    if (const AdmRc rc = chooseCount(cmd, given, schedule, isNew)) return rc;
    if (csLacksEndOfMonth(schedule)) return refuseTogether(cmd, schedule, isNew, "DAYOFWEEK", "WEEKOFMONTH");
    return csCheckMonthDays(cmd, schedule, isNew);
}

// ---- All operands --------------------------------------------------------------------------------------------------

AdmRc csApply(const AdmCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule, bool isNew)
{
    const auto put = [](auto& to, const auto& from) {
        if (from) to = *from;
    };
    put(schedule.description, given.description);
    put(schedule.action, given.action);
    put(schedule.options, given.options);
    put(schedule.objects, given.objects);
    put(schedule.objects, given.command);
    put(schedule.priority, given.priority);
    put(schedule.duration, given.duration);
    put(schedule.durationUnits, given.durationUnits);
    put(schedule.expiration, given.expiration);
    const Date day = isNew || given.hasStartDate ? given.start : schedule.start;
    const Date time = isNew || given.hasStartTime ? given.start : schedule.start;
    schedule.start = {day.year, day.month, day.day, time.hour, time.minute, time.second};
    if (schedule.start >= schedule.expiration)
        return admRefuse(cmd, RC_SYNTAX, CS_START_NOT_BEFORE_EXPIRE, dateTimeStr(schedule.start),
                         dateTimeStr(schedule.expiration));
    schedule.changed = latestDate();
    schedule.changedBy = cmd.administrator;
    const bool isEnhanced = given.isEnhanced.value_or(schedule.isEnhanced());
    return isEnhanced ? applyEnhanced(cmd, given, schedule, isNew) : applyClassic(cmd, given, schedule);
}

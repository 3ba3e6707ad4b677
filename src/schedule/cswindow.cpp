#include "schedule/cswindow.h"

#include "kernel/check.h"

// ---- Arithmetic with dates -----------------------------------------------------------------------------------------

static constexpr std::int64_t daySeconds = 24 * 3600;

static std::int64_t secondsOf(TimeUnit unit) // 0: the unit has no fixed length
{
    static constexpr std::int64_t lengths[] = {1, 60, 3600, daySeconds, 7 * daySeconds};
    const auto index = static_cast<std::size_t>(unit);
    return index < std::size(lengths) ? lengths[index] : 0;
}

Date csAddTime(Date date, std::uint32_t count, TimeUnit unit)
{
    if (const std::int64_t seconds = secondsOf(unit)) return addSeconds(date, seconds * count);
    KORB_CHECK(unit == TimeUnit::months || unit == TimeUnit::years, "CSDT002");
    return addMonths(date, static_cast<int>(unit == TimeUnit::years ? 12 * count : count));
}

static std::uint32_t dayOfWeek(Date date) // 0: Sunday
{
    static constexpr Date sunday{60, 5, 1};
    const int days = date >= sunday ? daysBetween(date, sunday) : 7 - daysBetween(sunday, date) % 7;
    return static_cast<std::uint32_t>(days % 7);
}

bool csRunsSeveralTimesADay(const Schedule& schedule)
{
    const std::int64_t periodSeconds = secondsOf(schedule.periodUnits) * schedule.period;
    return periodSeconds && periodSeconds < daySeconds;
}

bool csFitsPeriod(const Schedule& schedule)
{
    using enum TimeUnit;
    if (schedule.periodUnits == once) return true;
    if (schedule.durationUnits == indefinite) return false;
    if (schedule.durationUnits == seconds || schedule.periodUnits == seconds) return true;
    const auto length = [](std::uint32_t count, TimeUnit unit) { // a month counts as 30 days
        return count * (unit == months ? 30 * daySeconds : unit == years ? 365 * daySeconds : secondsOf(unit));
    };
    return length(schedule.duration, schedule.durationUnits) < length(schedule.period, schedule.periodUnits);
}

static bool isOn(Date date, std::uint32_t wanted)
{
    const std::uint32_t day = dayOfWeek(date);
    const bool isWeekend = day == csSunday || day == csSaturday;
    return wanted == csAnyDay || (wanted == csWeekend && isWeekend) || (wanted == csWeekday && !isWeekend) ||
           wanted == day;
}

// ---- Windows -------------------------------------------------------------------------------------------------------

// The date on local clocks. In spring these skip an hour: a time within it becomes an hour later.
static Date onClocks(Date date)
{
    if (date.isForever()) return date;
    const Date shown = timeToDate(dateToTime(date));
    return shown < date ? addSeconds(date, secondsBetween(date, shown)) : shown;
}

// The window that begins at `planned`, cut short if it would reach into the next one, which begins at `following`.
static ScheduleWindow windowUntil(const Schedule& schedule, Date planned, Date following)
{
    const Date start = onClocks(planned);
    ScheduleWindow window{start, onClocks(csAddTime(start, schedule.duration, schedule.durationUnits))};
    if (start >= following) return {};
    if (window.deadline <= following) return window;
    window.deadline = secondsBetween(following, start) > 60 ? addSeconds(following, -60) : following;
    return window;
}

// Moves the start ahead, over periods whose windows have surely closed.
static Date passElapsed(const Schedule& schedule, Date start, std::int64_t stepSeconds, Date now)
{
    if (!stepSeconds || now <= start || now.isForever()) return start;
    const bool isAligned = schedule.dayOfWeek != csAnyDay;
    const std::int64_t alignedSeconds = secondsOf(schedule.durationUnits) * schedule.duration + 8 * daySeconds;
    const std::int64_t windowSeconds = isAligned ? alignedSeconds : stepSeconds;
    const std::int64_t elapsed = secondsBetween(now, start) - windowSeconds;
    return elapsed > 0 ? addSeconds(start, elapsed / stepSeconds * stepSeconds) : start;
}

// ---- The classic style: a period and a day of the week -------------------------------------------------------------

static Date aligned(Date date, std::uint32_t dayOfWeek)
{
    for (int days = 0; days < 7 && !isOn(date, dayOfWeek); days++) date = addDays(date, 1);
    return date;
}

// The number of closed windows that follow the given window on the same day; 0 for periods of an hour or more.
static std::uint32_t passedOnDay(Date base, Date deadline, Date now, std::int64_t stepSeconds)
{
    static constexpr std::int64_t hourSeconds = 3600;
    if (!stepSeconds || stepSeconds >= hourSeconds) return 0;
    const std::int64_t leftOfDay = daySeconds - (base.hour * 3600 + base.minute * 60 + base.second);
    const std::int64_t passed = secondsBetween(now, deadline) / stepSeconds, left = leftOfDay / stepSeconds - 1;
    return static_cast<std::uint32_t>(std::max<std::int64_t>(std::min(passed, left), 0));
}

static ScheduleWindow classicWindow(const Schedule& schedule, Date now)
{
    const Date first = aligned(schedule.start, schedule.dayOfWeek);
    if (schedule.durationUnits == TimeUnit::indefinite) return {first, foreverDate};
    if (schedule.periodUnits == TimeUnit::once) return windowUntil(schedule, first, foreverDate);
    const std::uint32_t period = std::max(schedule.period, 1u);
    const auto next = [&](Date date) { return csAddTime(date, period, schedule.periodUnits); };
    const std::int64_t stepSeconds = secondsOf(schedule.periodUnits) * period;
    const Date begin = passElapsed(schedule, schedule.start, stepSeconds, now);
    Date last{};
    for (std::uint32_t i = 0;; i++) { // counted from `begin`: else the 31st would stay the 28th after February
        const Date base = csAddTime(begin, i * period, schedule.periodUnits), start = aligned(base, schedule.dayOfWeek);
        const ScheduleWindow window = windowUntil(schedule, start, aligned(next(start), schedule.dayOfWeek));
        if (window.deadline > now || base == last) return window; // same base: the calendar has ended
        last = base;
        i += passedOnDay(base, window.deadline, now, stepSeconds);
    }
}

// ---- The enhanced style: sets of days ------------------------------------------------------------------------------

// Whether the date is the first of the `wanted` days in its month (step -1), or the last of them (step 1).
static bool isOutermost(Date date, std::uint32_t wanted, int step)
{
    if (!isOn(date, wanted)) return false;
    const int others = step < 0 ? date.day - 1 : lengthOfMonth(date.fullYear(), date.month) - date.day;
    for (int i = 1; i <= others; i++)
        if (isOn(addDays(date, i * step), wanted)) return false;
    return true;
}

static bool fitsWeek(const Schedule& schedule, Date date)
{
    const DaySet& days = schedule.daysOfWeek;
    if (csAllowsAny(days)) return true;
    const int step = csHas(schedule.weeksOfMonth, csFirstWeek) ? -1 : 1;
    if (csHas(days, csOnWeekdays) && isOutermost(date, csWeekday, step)) return true;
    if (csHas(days, csOnWeekends) && isOutermost(date, csWeekend, step)) return true;
    return !csHas(days, csOnWeekdays) && !csHas(days, csOnWeekends) && csHas(days, csSun + dayOfWeek(date));
}

static bool fits(const Schedule& schedule, Date date)
{
    const unsigned day = date.day, left = static_cast<unsigned>(lengthOfMonth(date.fullYear(), date.month)) - day;
    const DaySet &months = schedule.months, &days = schedule.daysOfMonth, &weeks = schedule.weeksOfMonth;
    if (!csAllowsAny(months) && !csHas(months, date.month)) return false;
    if (!csAllowsAny(days) && !csHas(days, csLastDay + day) && !csHas(days, csLastDay - left)) return false;
    const bool isInLastWeek = left < 7 && csHas(weeks, csLastWeek);
    if (!csAllowsAny(weeks) && !isInLastWeek && !csHas(weeks, (day + 6) / 7)) return false;
    return fitsWeek(schedule, date);
}

static Date nextFitting(const Schedule& schedule, Date date) // forever: there is none
{
    static constexpr int farthest = 49 * 31;
    for (int days = 0; days < farthest; days++, date = addDays(date, 1))
        if (fits(schedule, date)) return date;
    return foreverDate;
}

bool csCountsTwice(const Schedule& schedule)
{
    return !csAllowsAny(schedule.daysOfMonth) &&
           (!csAllowsAny(schedule.weeksOfMonth) || !csAllowsAny(schedule.daysOfWeek));
}

bool csLacksEndOfMonth(const Schedule& schedule)
{
    DaySet first(1, '\0'), last(1, '\0');
    csAdd(first, csFirstWeek);
    csAdd(last, csLastWeek);
    const bool isByKind = csHas(schedule.daysOfWeek, csOnWeekdays) || csHas(schedule.daysOfWeek, csOnWeekends);
    return isByKind && schedule.weeksOfMonth != first && schedule.weeksOfMonth != last;
}

bool csNeverComes(const Schedule& schedule) { return nextFitting(schedule, localDate()).isForever(); }

static ScheduleWindow enhancedWindow(const Schedule& schedule, Date now)
{
    Date start = nextFitting(schedule, passElapsed(schedule, schedule.start, daySeconds, now));
    while (!start.isForever()) {
        const Date following = nextFitting(schedule, addDays(start, 1));
        const ScheduleWindow window = windowUntil(schedule, start, following);
        if (window.deadline > now) return window;
        start = following;
    }
    return {};
}

ScheduleWindow csComputeNextExecution(const Schedule& schedule, Date now)
{
    const ScheduleWindow window = schedule.isEnhanced() ? enhancedWindow(schedule, now) : classicWindow(schedule, now);
    return window.deadline > now && window.start <= schedule.expiration ? window : ScheduleWindow{};
}

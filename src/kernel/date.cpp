// Dates and the calendar. Sums and differences ignore daylight saving time.
#include "kernel/date.h"

#include <atomic>
#include <chrono>
#include <ctime>

#include "kernel/report.h"
#include "messages/output.h"
#include "output/format.h"
#include "platform/clock.h"

// The year is one byte that counts from 1900, so the dates reach from 1901 to 2154. Results
// outside this range become the nearer limit.
static constexpr Date firstDate{1, 1, 1, 0, 0, 0};
static constexpr Date lastDate{254, 12, 31, 23, 59, 59};
static constexpr std::int64_t secondsOfDay = 86400;

static std::atomic<std::int64_t> localOffset{0}, gmtOffset{0};

// None and forever are marks, not days, so they must not enter the calendar calculations.
static bool isPointInTime(Date date) { return !date.isNone() && !date.isForever(); }

static std::int64_t calendarDay(Date date)
{
    const std::chrono::sys_days day = std::chrono::year{date.fullYear()} / date.month / date.day;
    return day.time_since_epoch().count();
}

static std::int64_t calendarSeconds(Date date)
{
    return calendarDay(date) * secondsOfDay + date.hour * 3600 + date.minute * 60 + date.second;
}

static Date makeDate(std::int64_t fullYear, unsigned month, unsigned day, int hour, int minute, int second)
{
    // Without these limits the year would wrap around in its byte: 2156 would be stored as 0.
    if (fullYear < firstDate.fullYear()) return firstDate;
    if (fullYear > lastDate.fullYear()) return lastDate;
    const auto byte = [](auto value) { return static_cast<std::uint8_t>(value); };
    return {byte(fullYear - 1900), byte(month), byte(day), byte(hour), byte(minute), byte(second)};
}

static Date fromCalendar(std::int64_t seconds)
{
    if (seconds < calendarSeconds(firstDate)) return firstDate;
    if (seconds > calendarSeconds(lastDate)) return lastDate;
    // Rounds down, not towards zero, so that seconds before 1970 work too: -1 belongs to day -1
    // with a rest of 86399, which is 23:59:59 on 31 December 1969.
    const auto day = std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds(std::chrono::seconds(seconds)));
    const std::chrono::year_month_day date = day;
    const int rest = static_cast<int>(seconds - day.time_since_epoch().count() * secondsOfDay);
    return makeDate(int(date.year()), unsigned(date.month()), unsigned(date.day()), rest / 3600, rest / 60 % 60,
                    rest % 60);
}

Date gmtDate() { return fromCalendar(serverSeconds()); }
std::int64_t serverSeconds() { return clockSeconds() + gmtOffset; }

static constexpr std::int64_t hour = 3600;
// While the local time is behind a date that was returned before, latestDate continues from that date, and runs 60
// times slower. `latest` is 60 times the date, less the uptime when it was returned, in seconds.
static constexpr std::int64_t slowness = 60;
// The lowest number, so that the first date noted replaces it.
static std::atomic<std::int64_t> latest{INT64_MIN};

// Raises `latest` but never lowers it. A failed exchange loads the current value into `before`, so
// the loop ends as soon as another thread has stored a higher one.
static void noteLatest(std::int64_t calendar, std::int64_t passed)
{
    const std::int64_t own = calendar * slowness - passed;
    std::int64_t before = latest;
    while (before < own && !latest.compare_exchange_weak(before, own)) continue;
}

Date localDate()
{
    const Date now = timeToDate(clockSeconds() + localOffset);
    noteLatest(calendarSeconds(now), clockPassedSeconds());
    return now;
}

// Treats the local dates of the last two hours as already returned: daylight saving time may have just ended.
static bool noteLastHours()
{
    const std::int64_t now = clockSeconds() + localOffset, passed = clockPassedSeconds();
    // Each past second is paired with the uptime of that moment, as if localDate had been called
    // then.
    for (std::int64_t ago = 2 * hour; ago > 0; ago--) noteLatest(calendarSeconds(timeToDate(now - ago)), passed - ago);
    return true;
}

// A date of 1000 seconds returned at uptime 100 is kept as 60 * 1000 - 100 = 59900. If the clock
// is then set back, uptime 160 gives (59900 + 160) / 60 = 1001, one second more after a minute.
Date latestDate()
{
    // Runs once, at the first call, and other threads wait until it is done.
    [[maybe_unused]] static const bool areNoted = noteLastHours();
    // This call also notes the current time, so while the clock runs normally `last` equals it.
    const Date now = localDate();
    const std::int64_t seconds = calendarSeconds(now), passed = clockPassedSeconds(),
                       last = (latest + passed) / slowness;
    // A lead of up to an hour is what the end of daylight saving time causes, and the clock makes
    // up for it in about 61 minutes. A larger lead is not followed.
    if (last <= seconds + hour) return fromCalendar(last);
    // The one place where `latest` can fall; noteLatest could not undo a date that lies too far
    // ahead.
    latest = seconds * slowness - passed; // the latest date came from a wrong clock
    return now;
}

// The arguments are added to the present offsets, so repeated calls accumulate.
void moveServerTime(std::int64_t localSeconds, std::int64_t gmtSeconds)
{
    localOffset += localSeconds;
    gmtOffset += gmtSeconds;
}

Date applyServerTimeOffset(Date local) { return addSeconds(local, localOffset); }

// None and forever come back unchanged, and sums beyond the calendar stop at its limits.
Date addSeconds(Date date, std::int64_t seconds)
{
    return isPointInTime(date) ? fromCalendar(calendarSeconds(date) + seconds) : date;
}

Date addDays(Date date, int days) { return addSeconds(date, days * secondsOfDay); }

Date addMonths(Date date, int months)
{
    if (!isPointInTime(date)) return date;
    const std::chrono::year_month month = std::chrono::year{date.fullYear()} / date.month + std::chrono::months{months};
    const int year = int(month.year());
    // The day is cut to the length of the new month: 31 January plus one month is 28 or 29
    // February. Going back one month then gives 28 or 29 January, so the sum cannot always be
    // undone.
    const unsigned day = std::min<unsigned>(date.day, lengthOfMonth(year, unsigned(month.month())));
    return makeDate(year, unsigned(month.month()), day, date.hour, date.minute, date.second);
}

std::int64_t secondsBetween(Date later, Date earlier)
{
    // -1 cannot be mistaken for a distance, since the result below is never negative.
    if (!isPointInTime(later) || !isPointInTime(earlier)) return -1;
    return std::abs(secondsFromTo(earlier, later));
}

// Negative if `to` is the earlier date. Both must be points in time, which secondsBetween tests
// before it calls this.
std::int64_t secondsFromTo(Date from, Date to) { return calendarSeconds(to) - calendarSeconds(from); }

int daysBetween(Date later, Date earlier)
{
    if (!isPointInTime(later) || !isPointInTime(earlier)) return 0;
    // Counts changes of the calendar day, not spans of 24 hours: from 23:59 to 00:01 is one day.
    const std::int64_t days = calendarDay(later) - calendarDay(earlier);
    if (days >= 0) return static_cast<int>(days);
    pkMsgf(ADM_LATER_DATE, fmtDateStr(later), fmtDateStr(earlier));
    return 0;
}

int lengthOfMonth(int fullYear, int month)
{
    const std::chrono::year_month_day_last last = std::chrono::year{fullYear} / month / std::chrono::last;
    return static_cast<int>(unsigned(last.day()));
}

bool isValidDate(Date date, bool noneAllowed, bool foreverAllowed)
{
    // The two marks are decided first, as they would fail the tests of a real date. The month is
    // tested before lengthOfMonth uses it.
    if (date == noDate) return noneAllowed;
    if (date == foreverDate) return foreverAllowed;
    return isPointInTime(date) && date.month >= 1 && date.month <= 12 && date.day >= 1 &&
           date.day <= lengthOfMonth(date.fullYear(), date.month) && date.hour < 24 && date.minute < 60 &&
           date.second < 60;
}

std::int64_t dateToTime(Date local)
{
    if (local.isNone()) return 0;
    // Forever becomes the last date of the calendar, so it still sorts behind other dates as a
    // time.
    if (local.isForever()) local = lastDate;
    std::tm time{};
    // Both years count from 1900, but the months of std::tm start at 0.
    time.tm_year = local.year;
    time.tm_mon = local.month - 1;
    time.tm_mday = local.day;
    time.tm_hour = local.hour;
    time.tm_min = local.minute;
    time.tm_sec = local.second;
    // A negative value makes mktime find out for itself whether daylight saving time applies on
    // that date.
    time.tm_isdst = -1;
    return std::mktime(&time);
}

bool isDaylightTime(Date date)
{
    const std::time_t time = dateToTime(date);
    std::tm local{};
    localtime_r(&time, &local);
    return local.tm_isdst > 0;
}

Date timeToDate(std::int64_t seconds)
{
    const std::time_t time = seconds;
    std::tm local{};
    // Fills the caller's own structure, whereas localtime would share one among all threads.
    localtime_r(&time, &local);
    return makeDate(1900 + std::int64_t{local.tm_year}, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min,
                    local.tm_sec);
}

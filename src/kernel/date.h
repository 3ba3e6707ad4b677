// Dates: six bytes. All zeros mean "none", before every other date; all 255 mean "forever", after every other.
#pragma once

#include <cstdint>
#include <string_view>

struct Date {
    std::uint8_t year = 0; // since 1900
    std::uint8_t month = 0, day = 0;
    std::uint8_t hour = 0, minute = 0, second = 0;

    auto operator<=>(const Date&) const = default;
    bool isNone() const { return year == 0; }
    bool isForever() const { return year == 255; }
    int fullYear() const { return 1900 + year; }
};
static_assert(sizeof(Date) == 6); // stored in tables and sent to peers in this form

inline constexpr Date noDate{};
inline constexpr Date foreverDate{255, 255, 255, 255, 255, 255};

Date localDate(); // by this machine's clock and moveServerTime
Date gmtDate();
// The local date. When the clock is set back by up to an hour, the result does not go back: it advances slowly until
// the clock has caught up. Use it for dates that are sorted or compared.
Date latestDate();
// The largest difference between local times on Earth, in seconds.
inline constexpr std::int64_t widestZones = 26 * 3600;
// Seconds since 1970, by the clock of gmtDate.
std::int64_t serverSeconds();
bool isDaylightTime(Date local);

// Shifts localDate and gmtDate by these seconds, in addition to earlier shifts.
void moveServerTime(std::int64_t localSeconds, std::int64_t gmtSeconds);
Date applyServerTimeOffset(Date local); // shifts a local date of this machine's clock in the same way

// addSeconds, addDays and addMonths return "none" and "forever" unchanged.
Date addSeconds(Date date, std::int64_t seconds);
Date addDays(Date date, int days);
Date addMonths(Date date, int months); // the day is cut to the length of the new month

constexpr Date beginOfDay(Date date) { return {date.year, date.month, date.day}; }
constexpr Date endOfDay(Date date) { return {date.year, date.month, date.day, 23, 59, 59}; }

// The distance in seconds, in either order; -1 when one of the dates is none or forever.
std::int64_t secondsBetween(Date later, Date earlier);
std::int64_t secondsFromTo(Date from, Date to); // negative when `to` is earlier; no date may be none or forever
int daysBetween(Date later, Date earlier); // whole days, times of day ignored; 0 with a message when later < earlier
int lengthOfMonth(int fullYear, int month);
bool isValidDate(Date date, bool noneAllowed = false, bool foreverAllowed = false);

std::int64_t dateToTime(Date local); // seconds since 1970; 0 for none, the end of 2154 for forever
Date timeToDate(std::int64_t seconds);

// Parse operands of commands; 0, or 1 when the text is no date or time. parseDate sets the day in `date`, parseTime the
// time of day.
[[nodiscard]] int parseDate(std::string_view text, Date& date);
[[nodiscard]] int parseTime(std::string_view text, Date& date);
[[nodiscard]] int parseEndTime(std::string_view text, Date& date); // 12:30 means the end of that minute

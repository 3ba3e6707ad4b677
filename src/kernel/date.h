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

Date LocalDate(); // by this machine's clock and MoveServerTime
Date GmtDate();
// The local date. When the clock is set back by up to an hour, the result does not go back: it advances slowly until
// the clock has caught up. Use it for dates that are sorted or compared.
Date LatestDate();
// The largest difference between local times on Earth, in seconds.
inline constexpr std::int64_t widestZones = 26 * 3600;
// Seconds since 1970, by the clock of GmtDate.
std::int64_t ServerSeconds();
bool IsDaylightTime(Date local);

// Shifts LocalDate and GmtDate by these seconds, in addition to earlier shifts.
void MoveServerTime(std::int64_t localSeconds, std::int64_t gmtSeconds);
Date ApplyServerTimeOffset(Date local); // shifts a local date of this machine's clock in the same way

// AddSeconds, AddDays and AddMonths return "none" and "forever" unchanged.
Date AddSeconds(Date date, std::int64_t seconds);
Date AddDays(Date date, int days);
Date AddMonths(Date date, int months); // the day is cut to the length of the new month

// The distance in seconds, in either order; -1 when one of the dates is none or forever.
std::int64_t SecondsBetween(Date later, Date earlier);
std::int64_t SecondsFromTo(Date from, Date to); // negative when `to` is earlier; no date may be none or forever
int DaysBetween(Date later, Date earlier); // whole days, times of day ignored; 0 with a message when later < earlier
int DaysInMonth(int fullYear, int month);
bool IsValidDate(Date date, bool noneAllowed = false, bool foreverAllowed = false);

std::int64_t DateToTime(Date local); // seconds since 1970; 0 for none, the end of 2154 for forever
Date TimeToDate(std::int64_t seconds);

// Parse operands of commands; 0, or 1 when the text is no date or time. ParseDate sets the day in `date`, ParseTime the
// time of day.
[[nodiscard]] int ParseDate(std::string_view text, Date& date);
[[nodiscard]] int ParseTime(std::string_view text, Date& date);
[[nodiscard]] int ParseEndTime(std::string_view text, Date& date); // 12:30 means the end of that minute

// Dates, times of day and timestamps: the Gregorian calendar from the year 1 to 9999, without time zones. Calculations
// replace an invalid date or time by the nearest valid one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct Date;

struct SqlDate {
    std::int16_t year = 1, month = 1, day = 1;
    auto operator<=>(const SqlDate&) const = default;
};

struct SqlTime {
    std::int16_t hour = 0, minute = 0, second = 0;
    std::int32_t microsecond = 0;
    auto operator<=>(const SqlTime&) const = default;
};

struct SqlMoment {
    SqlDate date;
    SqlTime time;
    auto operator<=>(const SqlMoment&) const = default;
};

inline constexpr int sqlLastDay = 3652059; // 9999-12-31
inline constexpr std::int64_t sqlDayMicroseconds = 86'400'000'000;

bool sqlIsDate(const SqlDate& date);

int sqlDayNumber(const SqlDate& date); // 1 for 0001-01-01
SqlDate sqlDateOfDay(int dayNumber);
std::int64_t sqlMicroseconds(const SqlTime& time); // since midnight
SqlTime sqlTimeOfMicroseconds(std::int64_t sinceMidnight);

// False: the result would be outside of the calendar.
[[nodiscard]] bool sqlAddMonths(SqlDate& date, std::int64_t months); // the day is cut to the length of the new month

int sqlDaysInMonth(const SqlDate& date);
int sqlDaysInYear(const SqlDate& date);
int sqlDayOfYear(const SqlDate& date);
int sqlDayOfWeek(const SqlDate& date);  // 0 Monday to 6 Sunday
int sqlWeekOfYear(const SqlDate& date); // January 1 to 7 are week 1
int sqlQuarter(const SqlDate& date);
const char* sqlDayName(const SqlDate& date);
const char* sqlMonthName(const SqlDate& date);

// Timestamps outside of the range of `Date` become noDate or foreverDate.
SqlMoment sqlMomentOfDate(const Date& date);
Date sqlDateOfMoment(const SqlMoment& moment);
SqlMoment sqlCurrentMoment(int& minutesEastOfGreenwich);

enum class SqlDateFormat : std::uint8_t { iso, usa, eur, jis, local }; // jis and local look like iso

void sqlAppendDate(std::string& out, const SqlDate& date, SqlDateFormat format);
void sqlAppendTime(std::string& out, const SqlTime& time, SqlDateFormat format, bool withFraction);

// Each parser returns how many characters it has read; 0: no date or time.
std::size_t sqlParseDate(std::string_view text, SqlDate& date);
std::size_t sqlParseTime(std::string_view text, SqlTime& time);
std::size_t sqlParseMoment(std::string_view text, SqlMoment& moment); // a date without a time is its midnight

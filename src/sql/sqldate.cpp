// The calendar, and dates and times as texts. Day numbers are calculated with years that begin in March.
#include "sql/sqldate.h"

#include <algorithm>

#include "kernel/date.h"

// Converts between dates, day numbers, times, microseconds and texts. The calendar calculations
// first pull a date into the valid range with nearestDate(), so an invalid one gives a result
// instead of an error, while the parsers refuse it. sqlDayNumber() and sqlDateOfDay() reverse each
// other, and the weekday and the day of the year build on the former. A public parser stores its
// result only on success and returns the length read, which the caller must compare with the
// length of its text to notice leftovers.
static constexpr int cycleDays = 146097;    // in 400 years
// The lengths of March to December: 31 + 30 + 31 + 30 + 31 + 31 + 30 + 31 + 30 + 31 = 306.
static constexpr int daysBeforeMarch = 306; // from 0000-03-01 to 0001-01-01

static bool isLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

static int monthLength(int year, int month)
{
    static constexpr std::int8_t lengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 2 && isLeapYear(year) ? 29 : lengths[month - 1];
}

template <typename Number> static Number within(Number number, int low, int high)
{
    return static_cast<Number>(std::clamp<int>(number, low, high));
}

static SqlDate nearestDate(SqlDate date)
{
    date.year = within(date.year, 1, 9999);
    date.month = within(date.month, 1, 12);
    // Comes last, because the length of the month depends on the corrected year and month:
    // 2023-02-31 becomes 2023-02-28.
    date.day = within(date.day, 1, monthLength(date.year, date.month));
    return date;
}

bool sqlIsDate(const SqlDate& date) { return nearestDate(date) == date; }

static bool sqlIsTime(const SqlTime& time)
{
    return time.hour >= 0 && time.hour < 24 && time.minute >= 0 && time.minute < 60 && time.second >= 0 &&
           time.second < 60 && time.microsecond >= 0 && time.microsecond < 1'000'000;
}

// ---- Counting ------------------------------------------------------------------------------------------------------

int sqlDayNumber(const SqlDate& given)
{
    const SqlDate date = nearestDate(given);
    // January and February count as months 10 and 11 of the year before. The leap day is then the
    // last day of its year and shifts no other month.
    const int year = date.year - (date.month < 3), monthFromMarch = (date.month + 9) % 12;
    // The quotient gives the days before the month in a year from March: 31 for April (155 / 5),
    // 61 for May (308 / 5).
    const int dayOfYear = (153 * monthFromMarch + 2) / 5 + date.day;
    return year * 365 + year / 4 - year / 100 + year / 400 + dayOfYear - daysBeforeMarch;
}

SqlDate sqlDateOfDay(int dayNumber)
{
    const int days = std::clamp(dayNumber, 1, sqlLastDay) + daysBeforeMarch - 1;
    const int cycle = days / cycleDays, dayOfCycle = days % cycleDays;
    // Takes out the leap days before dividing, or the last day of a leap year would fall into the
    // next year. Day 1460 is February 29 in the fourth year: (1460 - 1) / 365 = 3, whereas 1460 /
    // 365 would be 4.
    const int yearOfCycle = (dayOfCycle - dayOfCycle / 1460 + dayOfCycle / 36524 - dayOfCycle / 146096) / 365;
    const int dayOfYear = dayOfCycle - (365 * yearOfCycle + yearOfCycle / 4 - yearOfCycle / 100);
    // Reverses the formula for the days before a month: day 30 gives 152 / 153 = 0 for March, day
    // 31 gives 157 / 153 = 1 for April.
    const int monthFromMarch = (5 * dayOfYear + 2) / 153;
    const int month = monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9;
    return {static_cast<std::int16_t>(cycle * 400 + yearOfCycle + (month < 3)), static_cast<std::int16_t>(month),
            static_cast<std::int16_t>(dayOfYear - (153 * monthFromMarch + 2) / 5 + 1)};
}

std::int64_t sqlMicroseconds(const SqlTime& time)
{
    const int seconds = within(time.hour, 0, 23) * 3600 + within(time.minute, 0, 59) * 60 + within(time.second, 0, 59);
    return std::int64_t(seconds) * 1'000'000 + within(time.microsecond, 0, 999'999);
}

SqlTime sqlTimeOfMicroseconds(std::int64_t sinceMidnight)
{
    // Expects less than a day and nothing negative, since the input is not clamped here.
    const int seconds = static_cast<int>(sinceMidnight / 1'000'000);
    return {static_cast<std::int16_t>(seconds / 3600), static_cast<std::int16_t>(seconds / 60 % 60),
            static_cast<std::int16_t>(seconds % 60), static_cast<std::int32_t>(sinceMidnight % 1'000'000)};
}

bool sqlAddMonths(SqlDate& date, std::int64_t months)
{
    constexpr int lastMonth = 9999 * 12 - 1;
    // Checked before the cast to int, so that neither the cast nor the addition can overflow.
    if (months > lastMonth || months < -lastMonth) return false;
    const SqlDate from = nearestDate(date);
    const int month = (from.year - 1) * 12 + from.month - 1 + static_cast<int>(months); // since January of year 1
    if (month < 0 || month > lastMonth) return false;
    // 2024-01-31 plus one month is month 24277: 24277 / 12 + 1 = 2024 and 24277 % 12 + 1 = 2. Day
    // 31 is then cut to 29, so taking the month off again gives 2024-01-29.
    date =
        nearestDate({static_cast<std::int16_t>(month / 12 + 1), static_cast<std::int16_t>(month % 12 + 1), from.day});
    return true;
}

int sqlDaysInMonth(const SqlDate& date)
{
    const SqlDate in = nearestDate(date);
    return monthLength(in.year, in.month);
}

int sqlDaysInYear(const SqlDate& date) { return isLeapYear(nearestDate(date).year) ? 366 : 365; }
int sqlDayOfYear(const SqlDate& date) { return sqlDayNumber(date) - sqlDayNumber({date.year, 1, 1}) + 1; }
int sqlDayOfWeek(const SqlDate& date) { return (sqlDayNumber(date) + 6) % 7; } // 0001-01-01 was a Monday
// Day 7 gives 13 / 7 = 1, day 8 gives 14 / 7 = 2, and day 365 gives 371 / 7 = 53.
int sqlWeekOfYear(const SqlDate& date) { return (sqlDayOfYear(date) + 6) / 7; }
int sqlQuarter(const SqlDate& date) { return (nearestDate(date).month + 2) / 3; }

const char* sqlDayName(const SqlDate& date)
{
    static constexpr const char* names[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                            "Friday", "Saturday", "Sunday"};
    return names[sqlDayOfWeek(date)];
}

const char* sqlMonthName(const SqlDate& date)
{
    static constexpr const char* names[] = {"January", "February", "March",     "April",   "May",      "June",
                                            "July",    "August",   "September", "October", "November", "December"};
    return names[nearestDate(date).month - 1];
}

// ---- The server's dates --------------------------------------------------------------------------------------------

SqlMoment sqlMomentOfDate(const Date& date)
{
    return {{static_cast<std::int16_t>(date.fullYear()), date.month, date.day}, {date.hour, date.minute, date.second}};
}

Date sqlDateOfMoment(const SqlMoment& moment)
{
    // The year is stored as a byte counted from 1900, which ends at 2155. Microseconds are
    // dropped.
    if (moment.date.year < 1900) return noDate;
    if (moment.date.year > 2155) return foreverDate;
    const auto byte = [](int number) { return static_cast<std::uint8_t>(number); };
    return {byte(moment.date.year - 1900), byte(moment.date.month),  byte(moment.date.day),
            byte(moment.time.hour),        byte(moment.time.minute), byte(moment.time.second)};
}

SqlMoment sqlCurrentMoment(int& minutesEastOfGreenwich)
{
    const SqlMoment local = sqlMomentOfDate(localDate()), gmt = sqlMomentOfDate(gmtDate());
    const int days = sqlDayNumber(local.date) - sqlDayNumber(gmt.date);
    // The days matter when the two clocks show different dates: 01:00 here and 23:00 of the day
    // before in Greenwich give 1440 - 22 * 60 = 120.
    minutesEastOfGreenwich = days * 1440 + (local.time.hour - gmt.time.hour) * 60 + local.time.minute - gmt.time.minute;
    return local;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

static void appendDigits(std::string& out, int number, int digits)
{
    const std::size_t begin = out.size();
    out.resize(begin + digits);
    // Written from the last digit to the first. Short numbers get leading zeros, long ones lose
    // their front digits, and the number must not be negative.
    for (std::size_t at = out.size(); at > begin; number /= 10) out[--at] = static_cast<char>('0' + number % 10);
}

static void appendThree(std::string& out, char separator, int first, int second, int third, int thirdDigits = 2)
{
    appendDigits(out, first, 2);
    out += separator;
    appendDigits(out, second, 2);
    out += separator;
    appendDigits(out, third, thirdDigits);
}

void sqlAppendDate(std::string& out, const SqlDate& date, SqlDateFormat format)
{
    if (format == SqlDateFormat::usa) return appendThree(out, '/', date.month, date.day, date.year, 4);
    if (format == SqlDateFormat::eur) return appendThree(out, '.', date.day, date.month, date.year, 4);
    appendDigits(out, date.year / 100, 2);
    appendThree(out, '-', date.year % 100, date.month, date.day);
}

void sqlAppendTime(std::string& out, const SqlTime& time, SqlDateFormat format, bool withFraction)
{
    const bool isUsa = format == SqlDateFormat::usa;
    // Only hours above 12 are reduced, so midnight is written as 00 with AM and noon as 12 with
    // PM. parseTwelveHours() reads both back.
    appendThree(out, format == SqlDateFormat::eur ? '.' : ':', isUsa && time.hour > 12 ? time.hour - 12 : time.hour,
                time.minute, time.second);
    if (withFraction) {
        out += '.';
        appendDigits(out, time.microsecond, 6);
    }
    if (isUsa) out += time.hour < 12 ? " AM" : " PM";
}

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
class Reader
{
public:
    explicit Reader(std::string_view text) : all(text), left(text) {}

    std::size_t used() const { return all.size() - left.size(); }
    char next() const { return left.empty() ? '\0' : left[0]; }

    bool take(char wanted)
    {
        // next() also returns '\0' at the end, so the test for an empty rest stops take('\0') from
        // going past it.
        if (next() != wanted || left.empty()) return false;
        left.remove_prefix(1);
        return true;
    }

    int digits(int& number)
    {
        int count = 0;
        // Nine digits fit into an int; later ones are only counted, so that the caller sees that
        // the number is too long.
        for (number = 0; next() >= '0' && next() <= '9'; left.remove_prefix(1), count++)
            if (count < 9) number = number * 10 + (next() - '0');
        return count;
    }

    bool oneOrTwoDigits(std::int16_t& field)
    {
        int number;
        const int count = digits(number);
        field = static_cast<std::int16_t>(number);
        return count == 1 || count == 2;
    }

    void fraction(std::int32_t& microsecond)
    {
        const std::string_view before = left;
        int number;
        if (!take('.')) return;
        const std::string_view written = left;
        const int count = digits(number);
        if (count == 0) {
            // A point without digits is not a fraction and stays unread, which used() then shows.
            left = before;
            return;
        }
        microsecond = 0;
        // Pads or cuts to six digits: .5 becomes 500000, .1234567 becomes 123456.
        for (int i = 0; i < 6; i++) microsecond = microsecond * 10 + (i < count ? written[i] - '0' : 0);
    }

private:
    std::string_view all, left;
};
} // namespace

std::size_t sqlParseDate(std::string_view text, SqlDate& date)
{
    // The shortest date has one digit each for day and month and two for the year, as in 1/2/24;
    // the longest has ten characters.
    if (text.size() < 6) return 0;
    Reader reader(text.substr(0, 10));
    struct {
        int number, digits;
    } fields[3];
    fields[0].digits = reader.digits(fields[0].number);
    const char separator = reader.next();
    for (int i : {1, 2}) {
        if (!reader.take(separator)) return 0;
        fields[i].digits = reader.digits(fields[i].number);
    }
    // The separator tells the order: 2024-03-25, 03/25/2024 and 25.03.2024 are the same day. Each
    // row says in which field to find year, month and day.
    const int order[][3] = {{0, 1, 2}, {2, 0, 1}, {2, 1, 0}}; // positions of year, month and day
    const std::size_t style = std::string_view("-/.").find(separator);
    if (style == std::string_view::npos) return 0;
    const auto [year, yearDigits] = fields[order[style][0]];
    const auto [month, monthDigits] = fields[order[style][1]];
    const auto [day, dayDigits] = fields[order[style][2]];
    if ((yearDigits != 2 && yearDigits != 4) || monthDigits < 1 || monthDigits > 2 || dayDigits < 1 || dayDigits > 2)
        return 0;
    // Two digits mean 1951 to 2050: 50 becomes 2050, 51 becomes 1951.
    const int century = yearDigits == 4 ? 0 : year <= 50 ? 2000 : 1900;
    const SqlDate parsed{static_cast<std::int16_t>(century + year), static_cast<std::int16_t>(month),
                         static_cast<std::int16_t>(day)};
    if (!sqlIsDate(parsed)) return 0;
    date = parsed;
    return reader.used();
}

static bool isLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

// Parses a time such as 11 PM or 11:59:58.5 pm.
static std::size_t parseTwelveHours(Reader reader, SqlTime& time)
{
    SqlTime parsed;
    if (!reader.oneOrTwoDigits(parsed.hour)) return 0;
    if (reader.take(':')) {
        if (!reader.oneOrTwoDigits(parsed.minute)) return 0;
        if (reader.take(':')) {
            if (!reader.oneOrTwoDigits(parsed.second)) return 0;
            reader.fraction(parsed.microsecond);
        }
    }
    reader.take(' ');
    const bool isMorning = reader.take('A') || reader.take('a');
    if (!isMorning && !reader.take('P') && !reader.take('p')) return 0;
    if (!reader.take('M')) reader.take('m');
    if (!sqlIsTime(parsed) || parsed.hour > 12 || (!isMorning && parsed.hour == 0)) return 0;
    // Twelve is the hour zero of its half of the day: 12 AM becomes 0, 12 PM becomes 0 + 12.
    if (parsed.hour == 12) parsed.hour = 0;
    if (!isMorning) parsed.hour += 12;
    time = parsed;
    return reader.used();
}

std::size_t sqlParseTime(std::string_view text, SqlTime& time)
{
    // The longest time, such as 11:59:58.123456 PM, has 18 characters.
    text = text.substr(0, 18);
    Reader reader(text);
    if (std::any_of(text.begin(), text.end(), isLetter)) return parseTwelveHours(reader, time);
    SqlTime parsed;
    if (!reader.oneOrTwoDigits(parsed.hour)) return 0;
    const char separator = reader.next();
    if (separator != ':' && separator != '.' && separator != ',') return 0;
    if (!reader.take(separator) || !reader.oneOrTwoDigits(parsed.minute)) return 0;
    // Seconds may be missing only at the end of the text; what follows the minutes must be the
    // same separator and seconds.
    if (reader.used() < text.size()) {
        if (!reader.take(separator) || !reader.oneOrTwoDigits(parsed.second)) return 0;
        reader.fraction(parsed.microsecond);
    }
    // Only 24:00:00 counts as midnight; 24:00:01 keeps its hour and fails the next test.
    if (parsed == SqlTime{24}) parsed.hour = 0;
    if (!sqlIsTime(parsed)) return 0;
    time = parsed;
    return reader.used();
}

std::size_t sqlParseMoment(std::string_view text, SqlMoment& moment)
{
    SqlMoment parsed;
    const std::size_t dateUsed = sqlParseDate(text, parsed.date);
    if (dateUsed == 0) return 0;
    std::size_t used = dateUsed;
    if (dateUsed < text.size()) {
        if (text[dateUsed] != '-' && text[dateUsed] != ' ') return 0;
        const std::size_t timeUsed = sqlParseTime(text.substr(dateUsed + 1), parsed.time);
        if (timeUsed == 0) return 0;
        used += 1 + timeUsed;
    }
    moment = parsed;
    return used;
}

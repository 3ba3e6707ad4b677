// Dates and times as operands of commands: absolute if they start with a digit, else relative to now.
#include <algorithm>
#include <charconv>
#include <ctime>

#include "kernel/date.h"
#include "kernel/strings.h"
#include "output/format.h"

namespace
{
// An operand such as "TODAY-3" in its parts: the word "TODAY", the sign -1 and the amount "3". The
// views point into the text given to splitRelative, which must live as long as they are used.
struct Relative {
    std::string_view word;
    int sign;
    std::string_view amount;
};
} // namespace

static Relative splitRelative(std::string_view text)
{
    const std::size_t place = text.find_first_of("+-");
    // Without a sign the amount is "0", so "TODAY" alone is today. "-5" gives an empty word, which
    // the callers treat like TODAY or NOW.
    if (place == text.npos) return {text, 1, "0"};
    return {strTrim(text.substr(0, place)), text[place] == '-' ? -1 : 1, strTrim(text.substr(place + 1))};
}

static bool parseNumber(std::string_view text, int& number)
{
    // from_chars fails for an empty text and for a number beyond int, so "TODAY-" and
    // "TODAY-99999999999" are refused.
    return strIsNumeric(text) && std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc{};
}

static bool startsWithDigit(std::string_view text) { return strIsNumeric(text.substr(0, 1)); }

static bool parseAs(const std::string& format, const std::string& text, std::tm& time)
{
    const char* end = strptime(text.c_str(), format.c_str(), &time);
    // strptime stops after the last character that it could use, so text left over, as in
    // "12:30x", must be refused here.
    return end && *end == '\0';
}

static bool parseDay(const std::string& text, Date& day)
{
    std::tm time{};
    // The second format sets year, month and day itself, so nothing that a failed first attempt
    // left in `time` counts.
    if (!parseAs(outDateFormat(), text, time) && !parseAs("%Y-%m-%d", text, time)) return false;
    // The years 0 and 255 of a Date are kept for "none" and "forever", which leaves 1901 to 2154
    // for typed dates.
    if (time.tm_year <= noDate.year || time.tm_year >= foreverDate.year) return false;
    day.year = static_cast<std::uint8_t>(time.tm_year);
    day.month = static_cast<std::uint8_t>(time.tm_mon + 1);
    day.day = static_cast<std::uint8_t>(time.tm_mday);
    return isValidDate(day);
}

static bool parseRelativeDay(std::string_view text, Date& day)
{
    const auto [word, sign, amount] = splitRelative(text);
    int days = 0;
    if (!parseNumber(amount, days)) return false;
    // Both words count from the first of this month, and EOLM goes one day further back. On 17
    // May, BOTM is 1 May, EOLM is 30 April and EOLM-2 is 28 April.
    if (word == "BOTM" || word == "EOLM")
        day.day = 1;
    else if (word != "TODAY" && !word.empty())
        return false;
    day = addDays(day, sign * days - (word == "EOLM"));
    return true;
}

int parseDate(std::string_view text, Date& date)
{
    const std::string operand(strTrim(text));
    if (operand.empty()) return 1;
    // Relative operands count from today. The caller's date changes only after the whole operand
    // was accepted, and its time of day is kept.
    Date day = localDate();
    const bool isDay = startsWithDigit(operand) ? parseDay(operand, day) : parseRelativeDay(strUpper(operand), day);
    if (!isDay) return 1;
    date.year = day.year;
    date.month = day.month;
    date.day = day.day;
    return 0;
}

static void setTimeOfDay(Date& date, int hour, int minute, int second)
{
    date.hour = static_cast<std::uint8_t>(hour);
    date.minute = static_cast<std::uint8_t>(minute);
    date.second = static_cast<std::uint8_t>(second);
}

static bool parseTimeOfDay(const std::string& text, Date& date, int second)
{
    const std::string formats[] = {outTimeFormat(), "%H:%M:%S", "%H:%M", "%I:%M %p"};
    for (const std::string& format : formats) {
        // Each format starts with a fresh structure, so fields set by a format that failed halfway
        // do not reach the next one.
        std::tm time{};
        time.tm_sec = second; // kept if the text has no seconds
        if (!parseAs(format, text, time)) continue;
        setTimeOfDay(date, time.tm_hour, time.tm_min, time.tm_sec);
        // strptime also accepts leap seconds, which are refused here.
        return time.tm_sec < 60;
    }
    return false;
}

// A duration, as hours or hours:minutes.
static bool parseDuration(std::string_view text, std::int64_t& seconds)
{
    // Without a colon the whole text is hours. "2:30" gives (2 * 60 + 30) * 60 = 9000 seconds;
    // minutes may exceed 59, so "0:90" is 5400.
    const std::size_t colon = std::min(text.find(':'), text.size());
    int hours = 0, minutes = 0;
    if (!parseNumber(text.substr(0, colon), hours)) return false;
    if (colon < text.size() && !parseNumber(text.substr(colon + 1), minutes)) return false;
    seconds = (hours * std::int64_t{60} + minutes) * 60;
    return true;
}

static bool parseRelativeTime(std::string_view text, Date& date, int second)
{
    const auto [word, sign, amount] = splitRelative(text);
    std::int64_t seconds = 0;
    if ((word != "NOW" && !word.empty()) || !parseDuration(amount, seconds)) return false;
    const Date now = localDate();
    // With a day in `date`, the current time on that day is shifted and may pass midnight: at
    // 23:30, "+1" for 5 March gives 6 March, 00:30. Without a day only the time of day is set and
    // the date stays none, so the day must be parsed before the time.
    Date moment = date.isNone() ? now : date;
    // For an end time `second` is 59, which extends the current minute to its end; for other times
    // it is 0 and the clock's seconds stay.
    setTimeOfDay(moment, now.hour, now.minute, std::max<int>(now.second, second));
    moment = addSeconds(moment, sign * seconds);
    if (!date.isNone()) date = moment;
    setTimeOfDay(date, moment.hour, moment.minute, moment.second);
    return true;
}

static int parseTime(std::string_view text, Date& date, int second)
{
    const std::string operand(strTrim(text));
    if (operand.empty()) return 1;
    const bool isTime = startsWithDigit(operand) ? parseTimeOfDay(operand, date, second)
                                                 : parseRelativeTime(strUpper(operand), date, second);
    return isTime ? 0 : 1;
}

int parseTime(std::string_view text, Date& date) { return parseTime(text, date, 0); }
int parseEndTime(std::string_view text, Date& date) { return parseTime(text, date, 59); }

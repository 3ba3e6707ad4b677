// Dates, times and numbers for people. Each option selects a row of a table; row 0 follows the machine's settings.
#include "output/format.h"

#include <cmath>
#include <ctime>

#include "kernel/options.h"
#include "platform/locale.h"

namespace
{
struct NumberFormat {
    std::string thousands, point;
};
} // namespace

static constexpr const char* dateFormats[] = {nullptr, "%m/%d/%Y", "%d/%m/%Y", "%Y-%m-%d", "%d.%m.%Y", "%Y/%m/%d"};
static constexpr const char* timeFormats[] = {nullptr, "%H:%M:%S", "%H.%M.%S", "%Hh%Mm%S", "%I:%M:%S %p"};
// Row 0 holds null pointers, while the last row has an empty but non-null separator: it means no
// grouping, not the machine's settings.
static constexpr const char* numberFormats[][2] = {{},         {",", "."}, {".", ","}, {" ", ","},
                                                   {" ", "."}, {"'", "."}, {"", "."}};

std::string outDateFormat()
{
    // The option is the row itself and must lie between 0 and 5.
    const char* format = dateFormats[options.dateFormat];
    return format ? format : systemLocale().dateFormat;
}

std::string outTimeFormat()
{
    const char* format = timeFormats[options.timeFormat];
    return format ? format : systemLocale().timeFormat;
}

static NumberFormat numberFormat()
{
    const auto& format = numberFormats[options.numberFormat];
    if (format[0]) return {format[0], format[1]};
    return {systemLocale().thousandsSeparator, systemLocale().decimalPoint};
}

static std::string formatted(const std::string& format, const std::tm& time)
{
    char text[100];
    // strftime returns the length without the final zero, or 0 if the result does not fit into the
    // buffer; the text is then empty.
    return {text, std::strftime(text, sizeof text, format.c_str(), &time)};
}

std::string outFmtDate(int fullYear, int month, int day)
{
    std::tm time{};
    // std::tm counts years from 1900 and months from 0: March 2024 is 124 and 2.
    time.tm_year = fullYear - 1900;
    time.tm_mon = month - 1;
    time.tm_mday = day;
    return formatted(outDateFormat(), time);
}

std::string outFmtTime(int hour, int minute, int second)
{
    std::tm time{};
    time.tm_hour = hour;
    time.tm_min = minute;
    time.tm_sec = second;
    return formatted(outTimeFormat(), time);
}

std::string fmtDateStr(Date date)
{
    return date.isNone() || date.isForever() ? "" : outFmtDate(date.fullYear(), date.month, date.day);
}

std::string fmtTimeStr(Date date)
{
    return date.isNone() || date.isForever() ? "" : outFmtTime(date.hour, date.minute, date.second);
}

std::string dateTimeStr(Date date)
{
    // The check is needed here as well: two empty parts would otherwise give a lone blank.
    return date.isNone() || date.isForever() ? "" : fmtDateStr(date) + " " + fmtTimeStr(date);
}

std::string outFmtNumber64(std::uint64_t value, std::size_t width, std::size_t decimals)
{
    std::string text = std::to_string(value);
    // Pads so that a digit stands before the point: 5 with two decimals becomes 005, then 0.05.
    if (text.size() <= decimals) text.insert(0, decimals + 1 - text.size(), '0');
    const NumberFormat format = numberFormat();
    std::size_t place = text.size() - decimals;
    if (decimals) text.insert(place, format.point);
    // Works from the point to the left, so insertions do not shift the places still to come.
    // 1234567 with two decimals has place 5: one separator after "12", then place is 2 and the
    // loop ends.
    for (; place > 3; place -= 3) text.insert(place - 3, format.thousands);
    // The width includes separators and point: 1234567 takes nine characters, so width 8 gives
    // eight plus signs.
    return width && text.size() > width ? std::string(width, '+') : text;
}

std::string outFmtFloat(double value, int decimals)
{
    // Rounds once, as an integer, and then only places the point: -1234.5 with one decimal becomes
    // 12345, shown as -1,234.5 with comma and point as separators. The scaled value must fit into
    // a long long.
    const auto scaled = static_cast<std::uint64_t>(std::llround(std::abs(value) * std::pow(10, decimals)));
    // A value that rounds to zero loses its sign: -0.004 with two decimals is 0.00.
    return (value < 0 && scaled ? "-" : "") + outFmtNumber64(scaled, 0, decimals);
}

// Dates, times and numbers for people, by the options DATEFORMAT, TIMEFORMAT and NUMBERFORMAT.
#pragma once

#include <cstdint>
#include <string>

#include "kernel/date.h"

std::string outFmtDate(int fullYear, int month, int day);
std::string outFmtTime(int hour, int minute, int second);

// Empty for the dates "none" and "forever".
std::string fmtDateStr(Date date);
std::string fmtTimeStr(Date date);
std::string dateTimeStr(Date date);

// With separators between the thousands. `decimals` digits follow the decimal point: 1234567 with two is 12,345.67. A
// number that is longer than the width is shown as a row of "+"; width 0: no limit.
std::string outFmtNumber64(std::uint64_t value, std::size_t width = 0, std::size_t decimals = 0);
inline std::string outFmtNumber(std::uint32_t value, std::size_t width = 0, std::size_t decimals = 0)
{
    return outFmtNumber64(value, width, decimals);
}
std::string outFmtFloat(double value, int decimals);

// The current formats, for strftime and strptime.
std::string outDateFormat();
std::string outTimeFormat();

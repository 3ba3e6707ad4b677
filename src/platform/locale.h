// What the machine's settings (LANG and its kin) say about texts, and conversion between code pages.
#pragma once

#include <string>
#include <string_view>

struct SystemLocale {
    std::string codePage;               // UTF-8 where the settings know no more than ASCII
    std::string dateFormat, timeFormat; // as strftime takes them
    std::string thousandsSeparator, decimalPoint;
};
const SystemLocale& systemLocale(); // as it was at the first call

// 0 or the system's error number; the result is then of no use.
[[nodiscard]] int convertCodePage(std::string_view text, const std::string& from, const std::string& to,
                                  std::string& result);

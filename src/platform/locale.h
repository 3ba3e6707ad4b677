// The machine's language settings, and conversion between code pages.
#pragma once

#include <string>
#include <string_view>

struct SystemLocale {
    std::string codePage;               // UTF-8 where the settings only ask for ASCII
    std::string dateFormat, timeFormat; // for strftime
    std::string thousandsSeparator, decimalPoint;
};
const SystemLocale& systemLocale();

// Converts a text to another code page. 0 or the system's error number.
[[nodiscard]] int convertCodePage(std::string_view text, const std::string& from, const std::string& to,
                                  std::string& result);

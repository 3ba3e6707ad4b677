// The machine's language settings (LANG, LC_...), and conversion between code pages.
#pragma once

#include <string>
#include <string_view>

struct SystemLocale {
    std::string codePage;               // UTF-8 where the settings only ask for ASCII
    std::string dateFormat, timeFormat; // formats for strftime
    std::string thousandsSeparator, decimalPoint;
};
const SystemLocale& systemLocale(); // read at the first call

// Converts a text to another code page. 0 or the system's error number; after an error the result is undefined.
[[nodiscard]] int convertCodePage(std::string_view text, const std::string& from, const std::string& to,
                                  std::string& result);

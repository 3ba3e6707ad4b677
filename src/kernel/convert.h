// Texts in other character sets.
#pragma once

#include <span>
#include <string>
#include <string_view>

// Converts in place, by code page 1047. Names with the Unicode tag are not converted, except by cvtAsciiToEbcdicAll.
void cvtAsciiToEbcdic(std::span<char> text);
void cvtAsciiToEbcdicAll(std::span<char> text);
void cvtEbcdicToAscii(std::span<char> text);

enum class TextForm {
    local,       // in the code page of this machine
    unicode,     // a stored name: UTF-8 with the Unicode tag
    hexadecimal, // the digits of the name's bytes, without the tag
    utf8,        // without the tag
};

// 0, or 9 when the text cannot be converted; `result` is then "...". `text` may refer to `result`.
[[nodiscard]] int psConvertStr(std::string_view text, TextForm from, TextForm to, std::string& result);

// "4B6F7262". `before` and `behind` stand around the two digits of each byte.
std::string strToHex(std::string_view bytes, std::string_view before = {}, std::string_view behind = {});
std::string hexNumber(unsigned value, int digits = 2); // with zeros in front
[[nodiscard]] bool strFromHex(std::string_view text, std::string& bytes);

// Texts in other character sets: EBCDIC for labels of tapes and for peers that use it, and the forms in which names
// are stored, typed and shown.
#pragma once

#include <span>
#include <string>
#include <string_view>

// In place, by code page 1047, which turns each byte back into itself; the wildcards of encoded patterns stay as they
// are. Names that carry the Unicode tag are left alone, except by CvtAsciiToEbcdicAll.
void CvtAsciiToEbcdic(std::span<char> text);
void CvtAsciiToEbcdicAll(std::span<char> text);
void CvtEbcdicToAscii(std::span<char> text);

enum class TextForm {
    local,       // in the code page of this machine: what people type and read
    unicode,     // a stored name: UTF-8 with the Unicode tag
    hexadecimal, // the digits of the name's bytes, without the tag
    utf8,        // without the tag
};

// 0, or 9 when the text cannot be written in that form; the result is then "...". It may be the text itself.
[[nodiscard]] int psConvertStr(std::string_view text, TextForm from, TextForm to, std::string& result);

// Bytes as two digits each. False: the text is something else, or empty.
std::string strToHex(std::string_view bytes);
[[nodiscard]] bool strFromHex(std::string_view text, std::string& bytes);

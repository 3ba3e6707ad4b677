// Texts: abbreviations, names, and taking a line or a list apart. Letters are those of ASCII; the bytes of all other
// characters stay as they are. What is taken out of a text is a view into it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Case counts here: callers put what was typed in capitals first.
bool strAbbrevMatch(std::string_view input, std::string_view keyword, std::size_t minimum);

[[nodiscard]] std::string strUpper(std::string_view text);
[[nodiscard]] std::string strLower(std::string_view text);
std::string_view strTrim(std::string_view text);

// An empty text is none of these.
bool strIsNumeric(std::string_view text); // decimal digits only
bool strIsHex(std::string_view text);
bool strIsValidName(std::string_view text);      // A-Z 0-9 _ . - + &
bool strIsValidPrefix(std::string_view text);    // of volume names: up to 8 characters between periods
char strFirstInvalidChar(std::string_view text); // the first that no name may hold; 0: there is none

// Each of these takes a piece off the front of a text. The first two give an empty piece at the end of the text:
//
//     for (std::string_view word = strNextWord(line); !word.empty(); word = strNextWord(line)) ...
std::string_view strNextWord(std::string_view& text);
std::string_view strNextToken(std::string_view& text); // a word, or what stands between quotes

// The others tell whether there was one, since a piece can be empty. Blanks around it are dropped.
//
//     for (std::string_view item; strNextCommaItem(list, item);) ...
bool strNextCommaItem(std::string_view& text, std::string_view& item);
bool strTokenize(std::string_view& text, std::string_view delimiters, std::string_view& item);
bool psNextListItem(std::string_view& text, std::string_view& item); // items with commas stand between quotes

std::uint64_t AToInt64(std::string_view text); // 0 for everything but decimal digits, and for too many of them

std::string psQuoteString(std::string_view text);
std::string JoinStrings(std::string_view first, std::string_view second, std::string_view separator);

enum class Pad { left, right, centre };                                   // where the text stands
std::string PadString(std::string_view text, std::size_t width, Pad pad); // width in characters; longer texts stay

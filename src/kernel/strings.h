// Texts: abbreviations, names, and splitting lines and lists. Only ASCII letters change their case.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Whether `input` is the keyword, or abbreviates it to `minimum` characters or more. Case matters.
bool strAbbrevMatch(std::string_view input, std::string_view keyword, std::size_t minimum);

[[nodiscard]] std::string strUpper(std::string_view text);
[[nodiscard]] std::string strLower(std::string_view text);
std::string_view strTrim(std::string_view text);

// The tests below are false for an empty text.
bool strIsNumeric(std::string_view text); // decimal digits only
bool strIsHex(std::string_view text);
bool strIsValidName(std::string_view text);      // A-Z 0-9 _ . - + &
bool strIsValidPrefix(std::string_view text);    // for volume names: up to 8 characters between periods
char strFirstInvalidChar(std::string_view text); // the first character that no name may contain; 0: none

// The routines below remove a piece from the front of a text. The first two return an empty piece at the text's end.
std::string_view strNextWord(std::string_view& text);
std::string_view strNextToken(std::string_view& text); // a word, or the text between quotes

// The next three return whether there was a piece.
bool strNextCommaItem(std::string_view& text, std::string_view& item);
bool strTokenize(std::string_view& text, std::string_view delimiters, std::string_view& item);
bool psNextListItem(std::string_view& text, std::string_view& item); // items with commas are in quotes

std::uint64_t aToInt64(std::string_view text); // 0 for anything but decimal digits, and for numbers that are too large

// The text that printf would write.
std::string strFormat(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string strFormatList(const char* format, std::va_list values);

std::string psQuoteString(std::string_view text);
std::string strJoin(std::span<const std::string> texts, std::string_view separator);

enum class Pad { left, right, centre };                                   // alignment of the text
std::string padString(std::string_view text, std::size_t width, Pad pad); // longer texts are not cut

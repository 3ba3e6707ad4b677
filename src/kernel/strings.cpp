// Texts: abbreviations, names, and splitting lines and lists. Nothing here depends on the machine's language.
#include "kernel/strings.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "kernel/unicode.h"

static constexpr std::string_view blanks = " \t\n\v\f\r";
static constexpr std::string_view nameCharacters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.-+&";
static constexpr std::size_t qualifierLimit = 8;

// False for an empty text, so the tests built on it need no check of their own.
static bool consistsOf(std::string_view text, std::string_view characters)
{
    return !text.empty() && text.find_first_not_of(characters) == text.npos;
}

static void dropBlanks(std::string_view& text)
{
    // In a text of blanks alone nothing is found; the minimum turns that into the full length, and
    // the text becomes empty.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
}

// Cuts off the piece before the first end character and drops that character too: "a,b" gives "a"
// and leaves "b". Without an end character the piece is the whole text.
static std::string_view takeUntil(std::string_view& text, std::string_view ends)
{
    const std::size_t end = text.find_first_of(ends);
    const std::string_view piece = text.substr(0, end);
    // npos + 1 would wrap to 0 and remove nothing, and callers that loop until the text is empty
    // would never finish.
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    return piece;
}

static bool isQuoted(std::string_view text) { return text.starts_with('"') || text.starts_with('\''); }

// The opening quote is also the only one that closes, so the other kind may stand inside. An
// unclosed text runs to the end.
static std::string_view takeQuoted(std::string_view& text)
{
    const std::string_view quote = text.substr(0, 1);
    text.remove_prefix(1);
    return takeUntil(text, quote);
}

bool strAbbrevMatch(std::string_view input, std::string_view keyword, std::size_t minimum)
{
    // An empty input never matches, even with a minimum of 0. With minimum 2, "QU" matches "QUERY"
    // but "Q" does not.
    return !input.empty() && input.size() >= minimum && keyword.starts_with(input);
}

std::string strUpper(std::string_view text)
{
    std::string result(text);
    for (char& letter : result)
        if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
    return result;
}

std::string strLower(std::string_view text)
{
    std::string result(text);
    for (char& letter : result)
        if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
    return result;
}

std::string_view strTrim(std::string_view text)
{
    dropBlanks(text);
    // When nothing but blanks was there, npos + 1 wraps to 0 and gives an empty text.
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

bool strIsNumeric(std::string_view text) { return consistsOf(text, "0123456789"); }
bool strIsHex(std::string_view text) { return consistsOf(text, "0123456789ABCDEFabcdef"); }
bool strIsValidName(std::string_view text) { return consistsOf(text, nameCharacters); }

char strFirstInvalidChar(std::string_view text)
{
    const std::size_t place = text.find_first_not_of(nameCharacters);
    return place == text.npos ? '\0' : text[place];
}

static bool isQualifier(std::string_view text)
{
    constexpr std::string_view characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz#@$0123456789-";
    // The part before '0': letters and #@$. Digits and the hyphen may follow but not begin a
    // qualifier.
    constexpr std::string_view firstCharacters = characters.substr(0, characters.find('0'));
    // consistsOf comes first, as it rules out the empty text that text[0] needs excluded.
    return consistsOf(text, characters) && text.size() <= qualifierLimit && firstCharacters.find(text[0]) != text.npos;
}

bool strIsValidPrefix(std::string_view text)
{
    // takeUntil swallows the period, so "AB." would look like "AB" in the loop.
    if (text.ends_with('.')) return false;
    // Runs at least once, so an empty prefix fails. "A..B" fails at its empty second piece.
    do {
        if (!isQualifier(takeUntil(text, "."))) return false;
    } while (!text.empty());
    return true;
}

std::string_view strNextWord(std::string_view& text)
{
    dropBlanks(text);
    return takeUntil(text, blanks);
}

std::string_view strNextToken(std::string_view& text)
{
    dropBlanks(text);
    return isQuoted(text) ? strTrim(takeQuoted(text)) : takeUntil(text, blanks);
}

// "a,,b" gives "a", an empty item and "b". "a," gives only "a", since nothing is left after the
// comma.
bool strTokenize(std::string_view& text, std::string_view delimiters, std::string_view& item)
{
    if (text.empty()) return false;
    item = strTrim(takeUntil(text, delimiters));
    return true;
}

bool strNextCommaItem(std::string_view& text, std::string_view& item) { return strTokenize(text, ",", item); }

bool psNextListItem(std::string_view& text, std::string_view& item)
{
    // Blanks after the last comma therefore make no further item, unlike in strNextCommaItem.
    dropBlanks(text);
    if (!isQuoted(text)) return strNextCommaItem(text, item);
    item = strTrim(takeQuoted(text));
    // Drops what stands between the closing quote and the next comma, with the comma.
    takeUntil(text, ",");
    return true;
}

std::uint64_t aToInt64(std::string_view text)
{
    std::uint64_t value = 0;
    // from_chars leaves the value alone when the number does not fit, so 18446744073709551616
    // gives 0.
    if (strIsNumeric(text)) std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

std::string strFormatList(const char* format, std::va_list values)
{
    // The measuring pass uses up its list, so it gets a copy and the writing pass the original.
    std::va_list again;
    va_copy(again, values);
    const int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    // A format error gives a negative length and so an empty text.
    std::string text(static_cast<std::size_t>(std::max(length, 0)), ' ');
    // The extra byte is for the final null, which lands on the string's own terminator.
    std::vsnprintf(text.data(), text.size() + 1, format, values);
    return text;
}

std::string strFormat(const char* format, ...)
{
    std::va_list values;
    va_start(values, format);
    std::string text = strFormatList(format, values);
    va_end(values);
    return text;
}

std::string psQuoteString(std::string_view text) { return '"' + std::string(text) + '"'; }

std::string strJoin(std::span<const std::string> texts, std::string_view separator)
{
    std::string all;
    for (const std::string& text : texts) all.append(all.empty() ? "" : separator).append(text);
    return all;
}

std::string padString(std::string_view text, std::size_t width, Pad pad)
{
    // Counts characters, not bytes, by leaving out the inner bytes of UTF-8: "für" has 4 bytes but
    // 3 characters.
    const std::size_t characters = text.size() - std::count_if(text.begin(), text.end(), isInsideCharacter);
    // The minimum keeps the unsigned difference from wrapping when the text is wider than the
    // field.
    const std::size_t missing = width - std::min(width, characters);
    // An odd blank goes behind a centred text: with 3 missing, 1 stands before it and 2 after.
    const std::size_t before = pad == Pad::left ? 0 : pad == Pad::right ? missing : missing / 2;
    return std::string(before, ' ').append(text).append(missing - before, ' ');
}

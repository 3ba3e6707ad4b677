// Splits a command line into words.
#include "kernel/commandwords.h"

#include <strings.h>

#include "kernel/controls.h"

static constexpr std::size_t tokenLimit = 40;
static constexpr std::size_t selectLimit = 1550;

static bool isQuote(char character) { return character == '"' || character == '\''; }

// Expects the position at the opening quote and leaves it behind the closing one. A doubled quote
// stands for one, so "a""b" gives a"b, and the other kind of quote is an ordinary character.
static bool takeQuoted(std::string_view text, std::size_t& position, std::string& out)
{
    const char quote = text[position++];
    while (position < text.size()) {
        if (text[position] != quote) {
            out += text[position++];
        } else if (position + 1 < text.size() && text[position + 1] == quote) {
            out += quote;
            position += 2;
        } else {
            position++;
            return true;
        }
    }
    return false;
}

// Takes the characters before the next one that is in `ends`, but at least one character.
static void takePlain(std::string_view text, std::size_t& position, std::string& out, std::string_view ends)
{
    // The search starts at the second character, so a leading "=" is itself taken and the position
    // always advances.
    const std::size_t end = std::min(text.find_first_of(ends, position + 1), text.size());
    out = text.substr(position, end - position);
    position = end;
}

static TokenRc takeValue(std::string_view text, std::size_t& position, std::string& value)
{
    // An empty value has to be typed as a pair of quotes; a blank or the end of the line after "="
    // is an error.
    if (position == text.size() || text[position] == ' ') return TokenRc::missingValue;
    if (isQuote(text[position])) return takeQuoted(text, position, value) ? TokenRc::ok : TokenRc::noClosingQuote;
    takePlain(text, position, value, " ");
    return TokenRc::ok;
}

static TokenRc takeToken(std::string_view text, std::size_t& position, AdmToken& token)
{
    // A quoted word never becomes a keyword. In "A"=5 the word A ends at its quote, and the next
    // token starts with "=", which gives missingKeyword.
    if (isQuote(text[position])) return takeQuoted(text, position, token.text) ? TokenRc::ok : TokenRc::noClosingQuote;
    takePlain(text, position, token.text, " =");
    if (token.text[0] == '=') return TokenRc::missingKeyword;
    if (position == text.size() || text[position] != '=') return TokenRc::ok;
    token.isKeyword = true;
    return takeValue(text, ++position, token.value);
}

static bool isSelect(std::string_view text) { return text.size() >= 6 && strncasecmp(text.data(), "SELECT", 6) == 0; }

TokenRc pkTokenizeCommand(std::string_view text, std::vector<AdmToken>& tokens)
{
    tokens.clear();
    // The command ends at the first zero byte, if there is one.
    text = text.substr(0, text.find('\0'));
    std::size_t position = std::min(text.find_first_not_of(' '), text.size());
    if (isSelect(text.substr(position))) {
        tokens.push_back({"SELECT", {}, false});
        // Here the whole text counts, with its blanks and quotes: 1549 characters pass, 1550 do
        // not.
        return text.size() >= selectLimit ? TokenRc::tooLong : TokenRc::ok;
    }
    std::size_t length = 0;
    while (position < text.size()) {
        if (tokens.size() == tokenLimit) return TokenRc::tooManyTokens;
        AdmToken& token = tokens.emplace_back();
        if (const TokenRc rc = takeToken(text, position, token); rc != TokenRc::ok) return rc;
        // Counts each word with one separator, and the "=" of a keyword: AB=CD adds 6. The last
        // word has no separator behind it, hence the 1 added to the limit below.
        length += token.text.size() + 1 + token.value.size() + token.isKeyword;
        if (length > admCommandLimit + 1) return TokenRc::tooLong;
        position = std::min(text.find_first_not_of(' ', position), text.size());
    }
    // A blank line gives one empty token, so after ok the first token exists.
    if (tokens.empty()) tokens.emplace_back();
    return TokenRc::ok;
}

std::string pkQuote(std::string_view text, char quote)
{
    std::string quoted(1, quote);
    // Quotes inside the text are doubled, which takeQuoted undoes: a"b becomes "a""b".
    for (const char character : strWithoutControls(text)) quoted.append(1 + (character == quote), character);
    return quoted + quote;
}

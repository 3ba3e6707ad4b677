// The words of a command line.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// A word of a command as it was typed, without its quotes. KEYWORD=value is one token.
struct AdmToken {
    std::string text;
    std::string value;
    bool isKeyword = false;
};

inline constexpr int admCommandLimit = 1500; // in characters; quotes and repeated blanks do not count
enum class TokenRc { ok, noClosingQuote, missingValue, missingKeyword, tooLong, tooManyTokens };

// Splits a command line. Of a SELECT statement only the first word is a token.
TokenRc pkTokenizeCommand(std::string_view text, std::vector<AdmToken>& tokens);
std::string pkQuote(std::string_view text, char quote = '"'); // makes the text one word of a command

/*
 * Checks how a command line is split into words, quoted texts and keywords with values, and which
 * lines are refused. Each tokenized line is turned into one short text, with a bracket for each
 * word or a return code, so that a case is just a pair of strings.
 */
#include "command/command.h"

static std::string joined(const char* text)
{
    std::vector<AdmToken> tokens;
    std::string result;
    if (const TokenRc rc = pkTokenizeCommand(text, tokens); rc != TokenRc::ok)
        return "rc" + std::to_string(static_cast<int>(rc));
    // A keyword shows its value after an equals sign, so [x=a] alone can't tell it from a quoted
    // word x=a.
    for (const AdmToken& token : tokens) result += "[" + token.text + (token.isKeyword ? "=" + token.value : "") + "]";
    return result;
}

TEST(CommandTokens, WordsQuotesAndKeywords)
{
    const std::pair<const char*, const char*> cases[] = {
        {"", "[]"},
        {"  q  node ", "[q][node]"},
        {"reg node a 'b c' contact=\"say \"\"hi\"\"\"", "[reg][node][a][b c][contact=say \"hi\"]"},
        {"set x=a=b=c", "[set][x=a=b=c]"},
        {"\"a\"b", "[a][b]"},
        {"a '=b'", "[a][=b]"},
        {"don't", "[don't]"},
        {"a 'b", "rc1"},
        {"a b='c", "rc1"},
        {"a b= c", "rc2"},
        {"a b=", "rc2"},
        {"a b = c", "rc3"},
        {"a =b", "rc3"},
        {"a \"b\"=c", "rc3"}, // only an unquoted keyword takes a value
        {"  Select * from x where a='1'", "[SELECT]"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(joined(text), expected) << text;
}

TEST(CommandTokens, FortyWordsAreTheLimit)
{
    std::string line;
    std::vector<AdmToken> tokens;
    for (int i = 0; i < 40; i++) line += "w ";
    EXPECT_EQ(pkTokenizeCommand(line, tokens), TokenRc::ok);
    // The 41st word is refused, but the 40 before it stay in the list.
    EXPECT_EQ(pkTokenizeCommand(line + "w", tokens), TokenRc::tooManyTokens);
    EXPECT_EQ(tokens.size(), 40u);
    EXPECT_EQ(pkTokenizeCommand(std::string(1600, 'x'), tokens), TokenRc::tooLong);
}

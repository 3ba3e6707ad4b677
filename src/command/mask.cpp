// Command lines as logs show them.
#include <algorithm>

#include "command/command.h"
#include "command/mask.h"
#include "kernel/optiontable.h"
#include "kernel/strings.h"

static bool fits(const AdmToken& token, const char* name, std::size_t least)
{
    return strAbbrevMatch(strUpper(token.text), name, least);
}

// Commands that take a secret without a keyword: words without a keyword are hidden from `place` on.
static constexpr struct {
    std::string_view command;
    std::size_t place;
} places[] = {
    {"REGISTER NODE", 3},   {"UPDATE NODE", 3},   {"REGISTER ADMIN", 3},     {"UPDATE ADMIN", 3},
    {"REGISTER USERID", 3}, {"UPDATE USERID", 3}, {"REGISTER ADMINX", 3},    {"UPDATE ADMINX", 3},
    {"DEFINE SCRIPT", 3},   {"UPDATE SCRIPT", 3}, {"SET SERVERPASSWORD", 2}, {"RUN", 2},
};

// Whether the word has the value of a secret option. An unknown option counts as secret.
static bool isOfSecretOption(const std::vector<AdmToken>& tokens, std::size_t place)
{
    std::string_view value = tokens[1].text;
    const OptionRow* const row = optFindRow(value); // takes the option's name off
    const bool isNameOnly = place == 1 && !tokens[1].isKeyword && value.empty();
    return !isNameOnly && (!row || row->isSecret);
}

static bool isPassword(const std::string& command, const std::vector<AdmToken>& tokens, std::size_t place)
{
    const AdmToken& token = tokens[place];
    if (command == "SETOPT" && place > 0) return isOfSecretOption(tokens, place);
    if (token.isKeyword) return fits(token, "PASSWORD", 2) || fits(token, "SERVERPASSWORD", 7) || fits(token, "PW", 2);
    return std::any_of(std::begin(places), std::end(places),
                       [&](const auto& known) { return place >= known.place && command == known.command; });
}

// Finds the words with passwords, and the word after each: it may be the rest of a password with a blank.
static std::vector<bool> findPasswords(const std::string& command, const std::vector<AdmToken>& tokens)
{
    std::vector<bool> found;
    for (const AdmToken& token : tokens)
        found.push_back(isPassword(command, tokens, found.size()) ||
                        (!token.isKeyword && !found.empty() && found.back()));
    return found;
}

std::string admShownWord(const AdmCmdDesc& cmd, const AdmToken& token)
{
    const std::vector<bool> isSecret = findPasswords(cmd.name, cmd.tokens);
    return isSecret[static_cast<std::size_t>(&token - cmd.tokens.data())] ? admPasswordMark : token.text;
}

static bool isCommand(const std::string& command, const AdmToken& token)
{
    return command.ends_with(" SCHEDULE") && token.isKeyword && fits(token, "CMD", 3);
}

static std::string quoted(const std::string& word)
{
    return word.find(' ') == std::string::npos ? word : pkQuote(word);
}

static std::string onlyVerb(const std::vector<AdmToken>& tokens)
{
    const std::string& word = tokens[0].text;
    const std::size_t end = word.find(' ');
    return word.substr(0, end) + (tokens.size() > 1 || tokens[0].isKeyword || end != word.npos ? " ..." : "");
}

std::string admMaskPasswords(std::string_view text)
{
    std::string command(text);
    const std::string servers = admTakeServers(command);
    if (!servers.empty()) return servers + ": " + admMaskPasswords(command);
    std::vector<AdmToken> tokens;
    (void)pkTokenizeCommand(text, tokens); // a line that cannot be split has no name, either
    const std::string name = admNameOfLine(text);
    if (name.empty()) return onlyVerb(tokens); // any word of an unknown command can be a password
    if (tokens[0].text == "SELECT") return std::string(text);
    std::string shown;
    const std::vector<bool> isSecret = findPasswords(name, tokens);
    for (std::size_t i = 0; i < tokens.size(); i++) {
        const AdmToken& token = tokens[i];
        if (i > 0) shown += ' ';
        if (token.isKeyword) shown += token.text + "=";
        const std::string& word = token.isKeyword ? token.value : token.text;
        shown += isSecret[i] ? admPasswordMark : quoted(isCommand(name, token) ? admMaskPasswords(word) : word);
    }
    return shown;
}

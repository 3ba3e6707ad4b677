// Command lines as logs show them: whoever reads a log must not learn the passwords that others have typed.
#include <algorithm>

#include "command/command.h"
#include "kernel/strings.h"

static bool fits(const admToken& token, const char* name, std::size_t least)
{
    return strAbbrevMatch(strUpper(token.text), name, least);
}

// Most passwords are keywords; these stand alone, from a place on. Words that follow can be the rest of one that was
// typed with a blank. The lines of a script and its parameters can be anything. When it runs, each of its commands is
// logged by itself.
static constexpr struct {
    std::string_view command;
    std::size_t place;
} places[] = {
    {"REGISTER NODE", 3},   {"UPDATE NODE", 3},   {"REGISTER ADMIN", 3},     {"UPDATE ADMIN", 3},
    {"REGISTER USERID", 3}, {"UPDATE USERID", 3}, {"REGISTER ADMINX", 3},    {"UPDATE ADMINX", 3},
    {"DEFINE SCRIPT", 3},   {"UPDATE SCRIPT", 3}, {"SET SERVERPASSWORD", 2}, {"RUN", 2},
};

static bool isPassword(const std::string& command, const std::vector<admToken>& tokens, std::size_t i)
{
    if (tokens[i].isKeyword)
        return fits(tokens[i], "PASSWORD", 2) || fits(tokens[i], "SERVERPASSWORD", 7) || fits(tokens[i], "PW", 2);
    const auto firstKeyword =
        std::find_if(tokens.begin(), tokens.end(), [](const admToken& token) { return token.isKeyword; });
    if (i > static_cast<std::size_t>(firstKeyword - tokens.begin())) return false;
    return std::any_of(std::begin(places), std::end(places),
                       [&](const auto& known) { return i >= known.place && command == known.command; });
}

// A schedule has a command of its own, with all that can stand in one.
static bool isCommand(const std::string& command, const admToken& token)
{
    return command.ends_with(" SCHEDULE") && token.isKeyword && fits(token, "CMD", 3);
}

static std::string quoted(const std::string& word)
{
    return word.find(' ') == std::string::npos ? word : '"' + word + '"';
}

static std::string onlyVerb(const std::vector<admToken>& tokens)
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
    std::vector<admToken> tokens;
    (void)admTokenizeCommand(text, tokens); // what cannot be taken apart has no name either
    const std::string name = admNameOfLine(text);
    if (name.empty()) return onlyVerb(tokens); // nobody knows where a password is in it
    if (tokens[0].text == "SELECT") return std::string(text);
    std::string shown;
    for (std::size_t i = 0; i < tokens.size(); i++) {
        const admToken& token = tokens[i];
        if (i > 0) shown += ' ';
        if (token.isKeyword) shown += token.text + "=";
        const std::string& word = token.isKeyword ? token.value : token.text;
        shown += isPassword(name, tokens, i) ? "?***?" : quoted(isCommand(name, token) ? admMaskPasswords(word) : word);
    }
    return shown;
}

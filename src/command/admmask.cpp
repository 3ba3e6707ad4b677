// Command lines as logs show them: whoever reads a log must not learn the passwords that others have typed.
#include <algorithm>

#include "command/command.h"
#include "kernel/strings.h"

static bool fits(const admToken& token, const char* name, std::size_t least)
{
    return strAbbrevMatch(strUpper(token.text), name, least);
}

// Most passwords are keywords; these stand alone. Words that follow can be the rest of one that was typed with a blank.
// The lines of a script and its parameters can be anything. When it runs, each of its commands is logged by itself.
struct PasswordPlace {
    const char* verb;
    std::size_t leastVerb;
    const char* object;
    std::size_t leastObject, place;
};
static constexpr PasswordPlace places[] = {
    {"REGISTER", 3, "NODE", 1, 3},      {"REGISTER", 3, "ADMIN", 1, 3},  {"UPDATE", 3, "NODE", 1, 3},
    {"UPDATE", 3, "ADMIN", 1, 3},       {"REGISTER", 3, "USERID", 1, 3}, {"UPDATE", 3, "USERID", 1, 3},
    {"SET", 1, "SERVERPASSWORD", 7, 2}, {"DEFINE", 3, "SCRIPT", 3, 3},   {"UPDATE", 3, "SCRIPT", 3, 3},
    {"RUN", 2, nullptr, 0, 2},
};

static bool isPassword(const std::vector<admToken>& tokens, std::size_t i)
{
    if (tokens[i].isKeyword) return fits(tokens[i], "PASSWORD", 2) || fits(tokens[i], "SERVERPASSWORD", 7);
    const auto firstKeyword =
        std::find_if(tokens.begin(), tokens.end(), [](const admToken& token) { return token.isKeyword; });
    if (i > static_cast<std::size_t>(firstKeyword - tokens.begin())) return false;
    return std::any_of(std::begin(places), std::end(places), [&](const PasswordPlace& known) {
        return i >= known.place && fits(tokens[0], known.verb, known.leastVerb) &&
               (!known.object || fits(tokens[1], known.object, known.leastObject));
    });
}

static std::string quoted(const std::string& word)
{
    return word.find(' ') == std::string::npos ? word : '"' + word + '"';
}

std::string admMaskPasswords(std::string_view text)
{
    std::string command(text);
    const std::string servers = admTakeServers(command);
    if (!servers.empty()) return servers + ": " + admMaskPasswords(command);
    std::vector<admToken> tokens;
    const bool isSound = admTokenizeCommand(text, tokens) == TokenRc::ok;
    if (!isSound) return tokens.empty() ? "..." : tokens[0].text + " ..."; // nobody knows where a password is in it
    if (tokens[0].text == "SELECT") return std::string(text);
    std::string shown;
    for (std::size_t i = 0; i < tokens.size(); i++) {
        const admToken& token = tokens[i];
        if (i > 0) shown += ' ';
        if (token.isKeyword) shown += token.text + "=";
        shown += isPassword(tokens, i) ? "?***?" : quoted(token.isKeyword ? token.value : token.text);
    }
    return shown;
}

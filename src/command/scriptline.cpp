// Reads the lines of scripts.
#include "command/scriptline.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "command/command.h"
#include "kernel/strings.h"

// ---- Commands from lines -------------------------------------------------------------------------------------------

// Whether a quoted text begins here. A quote in the middle of a word is a plain character.
static bool beginsText(std::string_view text, std::size_t at)
{
    return (text[at] == '"' || text[at] == '\'') && (at == 0 || text[at - 1] == ' ' || text[at - 1] == '=');
}

std::string ScriptReader::withoutComments(std::string_view text)
{
    std::string kept;
    char quote = 0;
    for (std::size_t at = 0; at < text.size(); at++) {
        if (inComment || (!quote && text.substr(at, 2) == "/*" && (at == 0 || text[at - 1] == ' '))) {
            const std::size_t end = text.find("*/", inComment ? at : at + 2);
            inComment = end == text.npos;
            if (inComment) break;
            at = end + 1;
            continue;
        }
        if (quote && text.substr(at, 2) == std::string(2, quote))
            kept += text[at++]; // two quotation marks in a row are one character of the text
        else if (quote ? text[at] == quote : beginsText(text, at))
            quote = quote ? '\0' : text[at];
        kept += text[at];
    }
    return kept;
}

void ScriptReader::take(int line, std::string_view text)
{
    if (!inComment && strTrim(text).starts_with("*")) return;
    const std::string kept = withoutComments(text);
    const std::string_view command = strTrim(kept);
    if (command.empty()) return;
    if (!current.isOpen) current.line = line;
    current.text += command;
    current.isOpen = command.ends_with('-') || command.ends_with('\\'); // as FORMAT=MACRO writes it
    if (current.isOpen)
        current.text.pop_back();
    else
        commands.push_back(std::exchange(current, {}));
}

std::vector<ScriptCommand> ScriptReader::end()
{
    if (!current.text.empty()) commands.push_back(std::exchange(current, {}));
    return std::move(commands);
}

// ---- One line ------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestLabel = 30;

// Takes the label off a line: its first word, if that ends with a colon.
static std::string takeLabel(std::string_view& text)
{
    std::string_view rest = text;
    std::string_view word = strNextWord(rest);
    if (word.size() < 2 || word.size() > longestLabel + 1 || !word.ends_with(":")) return {};
    word.remove_suffix(1);
    text = rest;
    return strUpper(word);
}

static bool takeCondition(std::string_view& text, std::string& condition)
{
    const std::string_view line = strTrim(text);
    if (strUpper(line.substr(0, 2)) != "IF") return false;
    const std::string_view list = strTrim(line.substr(2));
    const std::size_t end = list.find(')');
    if (!list.starts_with("(") || end == list.npos) return false;
    condition = strUpper(list.substr(1, end - 1));
    text = list.substr(end + 1);
    return true;
}

static ScriptVerb readVerb(std::string_view text, std::string& label)
{
    const std::string verb = strUpper(strNextWord(text));
    const std::string_view operand = strNextWord(text);
    if (!strTrim(text).empty()) return ScriptVerb::command;
    if (verb == "GOTO" && !operand.empty() && operand.size() <= longestLabel) {
        label = strUpper(operand);
        return ScriptVerb::goTo;
    }
    if (!operand.empty()) return ScriptVerb::command;
    return verb == "EXIT"       ? ScriptVerb::exit
           : verb == "PARALLEL" ? ScriptVerb::parallel
           : verb == "SERIAL"   ? ScriptVerb::serial
                                : ScriptVerb::command;
}

ScriptLine admReadScriptLine(std::string_view text)
{
    ScriptLine line;
    line.label = takeLabel(text);
    line.isConditional = takeCondition(text, line.condition);
    line.text = strTrim(text);
    line.verb = readVerb(line.text, line.text);
    return line;
}

// ---- Parameters ----------------------------------------------------------------------------------------------------

// Replaces each parameter by the result of put(number, inText).
static std::string replaceParameters(std::string_view text, const std::function<std::string(std::size_t, bool)>& put)
{
    constexpr std::string_view digits = "0123456789";
    std::string result;
    bool inText = false; // between single quotes
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find_first_not_of(digits, at + 1), text.size());
        if (text[at] == '$' && end > at + 1) {
            result += put(aToInt64(text.substr(at + 1, end - at - 1)), inText);
            at = end;
            continue;
        }
        if (text[at] == '\'') inText = !inText;
        result += text[at++];
    }
    return result;
}

std::vector<std::size_t> admScriptParameters(std::string_view text)
{
    std::vector<std::size_t> numbers;
    replaceParameters(text, [&numbers](std::size_t number, bool) {
        numbers.push_back(number);
        return std::string();
    });
    return numbers;
}

static std::string fillInSelect(std::string_view text, std::span<const std::string> parameters)
{
    return replaceParameters(text, [parameters](std::size_t number, bool inText) {
        const std::string& value = parameters[number - 1];
        const std::string quoted = pkQuote(value, '\'');
        if (inText) return quoted.substr(1, quoted.size() - 2);
        const bool isWord = strIsValidName(strUpper(value)) && value.find_first_of("-+&") == value.npos;
        return isWord ? value : quoted;
    });
}

std::string admFillIn(std::string_view text, std::span<const std::string> parameters)
{
    const auto fillIn = [parameters](const std::string& word) {
        const std::string filled =
            replaceParameters(word, [parameters](std::size_t number, bool) { return parameters[number - 1]; });
        return !filled.empty() && filled.find_first_of(" '\"=") == filled.npos ? filled : pkQuote(filled);
    };
    std::string command(text);
    if (text.find('$') == text.npos) return command;
    if (const std::string servers = admTakeServers(command); !servers.empty())
        return "(" + fillIn(servers) + ")" + admFillIn(command, parameters);
    std::vector<AdmToken> tokens;
    if (pkTokenizeCommand(text, tokens) != TokenRc::ok) return command;
    if (tokens[0].text == "SELECT") return fillInSelect(text, parameters);
    std::string filled;
    for (const AdmToken& token : tokens) {
        if (!filled.empty()) filled += ' ';
        filled += fillIn(token.text);
        if (token.isKeyword) filled += "=" + fillIn(token.value);
    }
    return filled;
}

// HELP: shows a section of the help file, a list of commands, or what a message means. The file has two halves:
// numbered sections behind a table of their headings, and the messages between lines of dashes.
#include "command/command.h"

#include "command/operands.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/file.h"

static constexpr std::string_view messagesBegin = "<<<KVSMSGKVSMSGKVSMSGKVSMSG>>>";
static constexpr std::string_view separator =
    "------------------------------------------------------------------------";
static constexpr std::size_t identifierLength = 8;
static constexpr const char* everyDay = "1.4"; // the section that HELP alone shows

using Lines = std::vector<std::string_view>;
using Line = Lines::const_iterator;

static Lines splitLines(std::string_view text)
{
    Lines lines;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

static bool isHeading(std::string_view line) { return !line.empty() && line[0] >= '0' && line[0] <= '9'; }

static std::vector<std::string> upperWords(std::string_view line)
{
    std::vector<std::string> words;
    for (std::string_view word = strNextWord(line); !word.empty(); word = strNextWord(line))
        words.push_back(strUpper(word));
    return words;
}

static void writeLines(OutStreamDesc* out, Line from, Line to)
{
    for (; from != to; ++from) outWriteText(out, *from);
}

// False for the heading of a command that this server lacks.
static bool isAvailable(std::string_view heading)
{
    const std::vector<std::string> words = upperWords(heading);
    if (words.size() < 2 || !words[0].starts_with("2.") || words[0] == "2.0") return true;
    return !admResolveCmdName(words[1], words.size() > 2 ? words[2] : "").empty();
}

// Finds the end of the table of contents, where the first heading occurs again.
static Line endOfContents(const Lines& sections)
{
    const auto isFirstHeading = [](std::string_view line) { return line.starts_with("1.0"); };
    const Line first = std::find_if(sections.begin(), sections.end(), isFirstHeading);
    return first == sections.end() ? first : std::find_if(first + 1, sections.end(), isFirstHeading);
}

static bool headingFits(std::string_view heading, const std::vector<std::string>& wanted)
{
    const std::vector<std::string> words = upperWords(heading);
    if (isHeading(wanted[0])) return words[0] == wanted[0];
    if (words.size() <= wanted.size()) return false;
    for (std::size_t i = 0; i < wanted.size(); i++)
        if (!words[i + 1].starts_with(wanted[i])) return false;
    return true;
}

static std::string summaryOf(Line section, Line end)
{
    std::string text = std::string(*section) + ": ";
    Line line = std::find(section, end, "");
    while (line != end && ++line != end && !line->empty()) text.append(*line).append(" ");
    return text.substr(0, text.find(". ") + 1);
}

// Shows a line for each command that begins with the verb. For the verb COMMANDS, shows all commands except SHOW.
// False: fewer than two commands were found.
static bool listCommands(OutStreamDesc* out, const Lines& sections, const std::string& verb)
{
    std::vector<std::string> found;
    for (Line line = endOfContents(sections); line != sections.end(); ++line) {
        if (!line->starts_with("2.") || line->starts_with("2.0") || !isAvailable(*line)) continue;
        const bool fits = verb == "COMMANDS" ? !headingFits(*line, {"SHOW"}) : headingFits(*line, {verb});
        if (fits) found.push_back(summaryOf(line, sections.end()));
    }
    if (found.size() > 1)
        for (const std::string& summary : found) outWriteText(out, summary);
    return found.size() > 1;
}

static AdmRc helpOnSection(AdmCmdDesc& cmd, const Lines& sections, const std::vector<std::string>& wanted)
{
    const auto fits = [&](std::string_view line) {
        return isHeading(line) && headingFits(line, wanted) && isAvailable(line);
    };
    const Line begin = std::find_if(endOfContents(sections), sections.end(), fits);
    if (begin != sections.end()) {
        writeLines(cmd.out, begin, std::find_if(begin + 1, sections.end(), isHeading));
        return RC_OK;
    }
    if (isHeading(wanted[0]))
        outTextf(cmd.out, ADM_HELP_NO_SECTION, wanted[0]);
    else
        outTextf(cmd.out, ADM_HELP_NO_TOPIC, strJoin(wanted, " "));
    return RC_NOTFOUND;
}

static AdmRc helpOnMessage(AdmCmdDesc& cmd, const Lines& messages, const std::string& identifier)
{
    if (identifier.size() > identifierLength) return admTell(cmd, RC_SYNTAX, ADM_HELP_NO_MESSAGE, identifier);
    const std::size_t digits = std::min(identifier.find_first_not_of("0123456789"), identifier.size());
    const std::string zeros(4 - std::min<std::size_t>(4, digits), '0');
    for (const char* prefix : {"KVQ", "KVJ"}) {
        const std::string wanted = digits ? prefix + zeros + identifier : identifier;
        for (Line line = messages.begin(); line != messages.end(); ++line) {
            if (*line != separator || line + 1 == messages.end() || !line[1].starts_with(wanted)) continue;
            writeLines(cmd.out, line + 1, std::find(line + 1, messages.end(), separator));
            return RC_OK;
        }
    }
    return admTell(cmd, RC_NOTFOUND, ADM_HELP_NO_MESSAGE, identifier);
}

static bool isMessage(std::string_view word)
{
    const bool isNumber = isHeading(word) && word.find('.') == word.npos;
    return isNumber || (word.size() > 3 && (word.starts_with("KVQ") || word.starts_with("KVJ")));
}

AdmRc admHelp(AdmCmdDesc& cmd)
{
    std::vector<std::string> wanted;
    for (std::size_t i = 1; i < cmd.tokens.size(); i++) wanted.push_back(strUpper(cmd.tokens[i].text));
    if (wanted.size() > 3) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, cmd.tokens[4].text);
    std::string text;
    if (fileReadAll(psHelpFileName(options.language.get()), text))
        return admTell(cmd, RC_IOERROR, ADM_HELP_NO_FILE, options.language.get());
    const Lines lines = splitLines(text);
    const Line middle = std::find(lines.begin(), lines.end(), messagesBegin);
    const Lines sections(lines.begin(), middle);

    if (wanted.empty()) wanted = {everyDay};
    if (const std::string name = admResolveCmdName(wanted[0], wanted.size() > 1 ? wanted[1] : ""); !name.empty())
        wanted = upperWords(name);
    else if (wanted.size() == 1 && !isHeading(wanted[0]) && listCommands(cmd.out, sections, wanted[0]))
        return RC_OK;
    if (isMessage(wanted[0])) return helpOnMessage(cmd, Lines(middle, lines.end()), wanted[0]);
    return helpOnSection(cmd, sections, wanted);
}

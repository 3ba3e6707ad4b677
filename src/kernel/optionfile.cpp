// Reads the options file. Options that extend the limits of others are applied first.
#include "kernel/optionfile.h"

#include <algorithm>

#include "kernel/commandwords.h"
#include "kernel/listfile.h"
#include "kernel/optiontable.h"
#include "kernel/paths.h"
#include "kernel/secretoptions.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "platform/file.h"

namespace
{
// The value is a view of the file's text, which optReadFile keeps until the lines are stored.
struct OptionLine {
    int number;
    const OptionRow* row;
    std::string_view value;
};
} // namespace

const char* optFileBaseName() { return isStorageAgent() ? "qvtsta.opt" : "zoruzev.opt"; }

std::string optFileName() { return psGetInstancePath() + optFileBaseName(); }

static std::string_view withoutQuotes(std::string_view value)
{
    // Only a matching pair is removed: 'a b' in quotes loses both, while a single quote character
    // alone has no partner and stays.
    const bool isQuoted = value.size() >= 2 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0];
    return isQuoted ? value.substr(1, value.size() - 2) : value;
}

static bool isComment(std::string_view line) { return line.empty() || line[0] == '*'; }

// Finds the lines that name an option. False: a line names an unknown option, which has been reported.
static bool splitLines(const std::string& name, std::string_view text, std::vector<OptionLine>& lines)
{
    bool isRight = true;
    int number = 0;
    for (std::string_view line; !text.empty();) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        line = strTrim(text.substr(0, end));
        // The last line may have no line end; the limit keeps the view from being cut beyond its
        // end.
        text.remove_prefix(std::min(end + 1, text.size()));
        // Comments and empty lines count too, so the numbers in messages are those of the file.
        number++;
        if (isComment(line)) continue;
        // optFindRow cuts the option's name off `rest`, leaving the value. `line` stays whole for
        // the other lookup and the message.
        std::string_view rest = line;
        if (const OptionRow* const row = optFindRow(rest)) {
            lines.push_back({number, row, withoutQuotes(rest)});
        } else if (const std::string_view known = optFindWithoutEffect(line); !known.empty()) {
            // Only a message: the result stays true, so such a line does not make optReadFile
            // fail.
            outMsgf(OPT_WITHOUT_EFFECT, name + ", line " + std::to_string(number), known);
        } else {
            outMsgf(OPT_UNKNOWN, name, number, strNextWord(line));
            // The loop goes on, so one run reports each unknown option in the file.
            isRight = false;
        }
    }
    return isRight;
}

static bool storeLines(const std::string& name, std::vector<OptionLine>& lines)
{
    std::stable_partition(lines.begin(), lines.end(),
                          [](const OptionLine& line) { return std::holds_alternative<FlagOption*>(line.row->field); });
    bool isRight = true;
    for (const OptionLine& line : lines) {
        if (optStore(*line.row, line.value)) continue;
        outMsgf(OPT_BAD_VALUE, name, line.number, line.row->keyword, line.value, optAllowed(*line.row));
        isRight = false;
    }
    return isRight;
}

static void addKey(std::string_view key, std::vector<std::string>& keys)
{
    // Keys keep the order in which they were first found, without empty ones or duplicates.
    if (!key.empty() && std::find(keys.begin(), keys.end(), key) == keys.end()) keys.emplace_back(key);
}

// The password key in a statement. The key follows the first `before` characters.
static std::string keyOf(std::string_view statement, std::size_t before)
{
    std::vector<AdmToken> tokens;
    // A statement of three words, the last not a keyword, has its key in the third. In other cases
    // the text after the first `before` characters is taken as it stands, so a key that does not
    // split into words this way is still found.
    const bool isWord = pkTokenizeCommand(strTrim(statement), tokens) == TokenRc::ok && tokens.size() == 3;
    return isWord && !tokens[2].isKeyword ? tokens[2].text : std::string(strTrim(statement.substr(before)));
}

int optReadKeys(const std::string& name, std::string_view before, std::vector<std::string>& keys)
{
    std::string text;
    if (const int error = fileReadAll(name, text)) return error;
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        // With an empty `before` each line is a key: " abc" gives both "abc" and " abc", while
        // "abc" is added once. Otherwise only lines with that beginning count, and `before` must
        // be in upper case because the line is converted for the comparison.
        if (before.empty()) {
            addKey(strTrim(line), keys);
            addKey(line, keys); // older servers did not remove the blanks around a key
        } else if (strUpper(line.substr(0, before.size())) == before) {
            addKey(keyOf(line, before.size()), keys);
        }
    }
    return 0;
}

// Collects the keys of stored passwords from the options, the device configuration files and the file `name`.
static int readPasswordKeys(const std::string& name)
{
    std::vector<std::string> keys;
    // The key from the options comes first in the list, then those of the device configuration
    // files, then those of the key file.
    addKey(secretOptions.passwordKey.get(), keys);
    // A configuration file that is missing or does not look like text is passed over, and an error
    // in reading one is ignored.
    for (const std::string& file : options.deviceConfigFiles.get())
        if (psCheckList(psInInstance(file), psIsText) == 0)
            (void)optReadKeys(psInInstance(file), optKeyStatement, keys);
    // A key file that does not exist is no error.
    const int error = fileExists(name) ? optReadKeys(name, "", keys) : 0;
    if (error) outMsgf(OPT_FILE_UNREADABLE, name, fileErrorText(error));
    secretOptions.passwordKeys.set(keys);
    // An unreadable key file is fatal only if no key came from elsewhere.
    return error && keys.empty() ? 1 : 0;
}

int optReadFile(const std::string& name)
{
    std::string text;
    // Read before the defaults are set, so an unreadable file leaves the options as they were.
    if (const int error = fileReadAll(name, text)) {
        outMsgf(OPT_FILE_UNREADABLE, name, fileErrorText(error));
        return 1;
    }
    optSetDefaults();
    std::vector<OptionLine> lines;
    // Both steps run before either result is judged, so unknown options and bad values are
    // reported together.
    const bool areKnown = splitLines(name, text, lines);
    const bool areRight = storeLines(name, lines);
    if (options.riskCompressionCorruption) outMsgf(OPT_COMPRESSION_RISK, name);
    // Comes last because it needs the stored password key and the list of configuration files.
    // After a wrong line the keys are not read.
    return areKnown && areRight ? readPasswordKeys(folderOf(name) + "/" + passwordKeyFile) : 1;
}

// Forms of operations and tasks, and the commands made from them. The text of a field becomes one word of a command, or
// the value of one keyword, whatever it contains.
//
//     $PP1, $PP2, ...     words of the command, in this order; alone, $PP1 is a whole command
//     $COMMAND0, ...      ends a command; the next one begins
//     $TEXTLINES          a text: each of its lines becomes the last word of a command of its own
//     $RETURN, $FORM      the page to show afterwards, and the page that has the form
//     $SECRET             the name of a password field, which HtForm::kept() leaves out
//     $WAS.keyword        the present value: the keyword is only given if the field differs from it
//     a name without $    a keyword
#include <algorithm>

#include "command/command.h"
#include "kernel/strings.h"
#include "messages/web.h"
#include "web/htpages.h"

// ---- Writing forms -------------------------------------------------------------------------------------------------

namespace
{
class FormWriter
{
public:
    explicit FormWriter(HtPage& page) : page(page), html(page.html) {}
    void write(IdField field);

private:
    void hidden(const std::string& name, const std::string& value);
    void literal(const IdField& field);
    void input(const IdField& field);
    void text(const IdField& field);
    void list(const IdField& field);
    void radio(const IdField& field);
    void lines(const IdField& field);

    HtPage& page;
    Html& html;
    int words = 0, commands = 0;
    std::string name; // of the field that is being written
};
} // namespace

static std::string firstChoice(const IdField& field) { return field.choices.empty() ? "" : field.choices.front(); }

void FormWriter::hidden(const std::string& of, const std::string& value)
{
    html << "<input type=\"hidden\" name=\"" << of << "\" value=\"" << value << "\">";
}

void FormWriter::literal(const IdField& field)
{
    const bool isWord = field.parm.input == IdInput::literal && field.parm.format == IdFormat::positional;
    hidden(name, isWord && field.parm.value.empty() ? field.parm.name : firstChoice(field));
}

void FormWriter::text(const IdField& field)
{
    constexpr std::uint32_t widest = 50;
    const std::uint32_t length = std::max<std::uint32_t>(field.parm.length, 1);
    const bool isPassword = field.parm.input == IdInput::password;
    if (isPassword) hidden("$SECRET", name);
    html << "<input id=\"" << page.fieldId() << "\" name=\"" << name << "\" size=\""
         << static_cast<int>(std::min(length, widest)) << "\" maxlength=\"" << static_cast<int>(length) << "\" value=\""
         << field.usual << "\"";
    if (isPassword) html << " type=\"password\" autocomplete=\"new-password\"";
    if (field.parm.format == IdFormat::positional) html << " required";
    if (page.fieldId() == "f1") html << " autofocus";
    html << ">";
}

// Writes a field as a list of choices. An empty choice removes the value of a keyword. For a word without a value the
// empty choice keeps the browser from selecting the first choice.
void FormWriter::list(const IdField& field)
{
    constexpr std::size_t fewestRows = 2, mostRows = 6;
    const bool takesMany = field.parm.input == IdInput::multiList;
    const auto isSelected = [&](const std::string& choice) {
        const IdNames chosen = takesMany ? idList(field.usual) : IdNames{field.usual};
        return std::find(chosen.begin(), chosen.end(), choice) != chosen.end();
    };
    std::vector<std::string> choices = field.choices;
    if (!takesMany && !field.usual.empty() && std::find(choices.begin(), choices.end(), field.usual) == choices.end())
        choices.insert(choices.begin(), field.usual);
    const bool isKeyword = field.parm.format == IdFormat::keyword;
    html << "<select id=\"" << page.fieldId() << "\" name=\"" << name << "\"";
    if (!isKeyword) html << " required";
    if (takesMany)
        html << " multiple size=\"" << static_cast<int>(std::clamp(choices.size(), fewestRows, mostRows)) << "\"";
    html << ">";
    if (!takesMany && (isKeyword || (field.usual.empty() && choices.size() > 1)))
        html << "<option value=\"\">-</option>";
    for (const std::string& choice : choices) {
        html << "<option value=\"" << choice << "\"";
        if (isSelected(choice)) html << " selected";
        html << ">" << choice << "</option>";
    }
    html << "</select>";
}

void FormWriter::radio(const IdField& field)
{
    for (const std::string& choice : field.choices) {
        html << "<label><input type=\"radio\" name=\"" << name << "\" value=\"" << choice << "\"";
        if (&choice == field.choices.data()) html << " id=\"" << page.fieldId() << "\"";
        if (choice == field.usual) html << " checked";
        html << "> " << choice << "</label> ";
    }
}

void FormWriter::lines(const IdField& field)
{
    html << "<textarea id=\"" << page.fieldId() << "\" name=\"" << name << "\" cols=\"60\" rows=\"10\">\n";
    if (!field.usual.empty())
        html << field.usual;
    else
        for (const std::string& line : field.choices) html << line << "\n";
    html << "</textarea>";
}

void FormWriter::input(const IdField& field)
{
    switch (field.parm.input) {
    case IdInput::list:
    case IdInput::multiList:
        return list(field);
    case IdInput::radio:
        return radio(field);
    case IdInput::onOff: {
        IdField choice = field;
        choice.choices = {"YES", "NO"};
        return list(choice);
    }
    case IdInput::textLines:
        return lines(field);
    default:
        return text(field);
    }
}

void FormWriter::write(IdField field)
{
    const IdInput kind = field.parm.input;
    const bool isKeyword = field.parm.format == IdFormat::keyword;
    const std::string title = idTitle(field.parm.title, field.parm.name);
    if (kind == IdInput::information) {
        html << "<p>" << title << "</p>";
        return;
    }
    name = kind == IdInput::textLines ? "$TEXTLINES"
           : kind == IdInput::command ? "$COMMAND" + std::to_string(commands++)
           : isKeyword                ? field.parm.name
                                      : "$PP" + std::to_string(++words);
    if (kind == IdInput::literal || kind == IdInput::command) return literal(field);
    if (isKeyword && idIsSelect(field.parm.usual)) hidden("$WAS." + name, field.usual);
    if (page.typed && kind != IdInput::password) field.usual = page.typed->getAll(name);
    page.beginField(title);
    input(field);
    page.endField();
}

static bool isShown(const IdField& field)
{
    return field.parm.input != IdInput::literal && field.parm.input != IdInput::command;
}

static void linkToHelp(HtPage& page, const std::vector<IdField>& fields)
{
    std::string path = "/HELP";
    for (std::size_t i = 0; i < fields.size() && i < 2; i++)
        if (fields[i].parm.input == IdInput::literal && fields[i].parm.value.empty()) path += "/" + fields[i].parm.name;
    page.html << "<p><a target=\"_blank\" href=\"" << page.url(path) << "\">" << HT_HELP << "</a></p>";
}

void generateForm(HtPage& page, const std::vector<IdField>& fields, const HtContext& returnTo,
                  const std::string& button)
{
    linkToHelp(page, fields);
    if (std::none_of(fields.begin(), fields.end(), isShown)) page.paragraph(HT_CONFIRM_ACTION);
    page.beginForm("/COMMANDPOST");
    page.html << "<input type=\"hidden\" name=\"$RETURN\" value=\"" << htContextToUrl(returnTo)
              << "\"><input type=\"hidden\" name=\"$FORM\" value=\"" << htContextToUrl(page.at) << "\">";
    FormWriter writer(page);
    for (const IdField& field : fields) writer.write(field);
    page.html << "<p><button>" << button
              << "</button><button class=\"other\" name=\"COMMANDCANCEL\" value=\"1\" formnovalidate>" << HT_CANCEL_TEXT
              << "</button></p></form>";
}

// ---- Reading forms -------------------------------------------------------------------------------------------------

// Quotes a text with characters that are special in a command line.
static std::string asWord(std::string_view value)
{
    static constexpr std::string_view plain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.-+*?,/";
    std::string text;
    for (const char character : strTrim(value)) text += static_cast<unsigned char>(character) < ' ' ? ' ' : character;
    return text.empty() || text.find_first_not_of(plain) != std::string::npos ? pkQuote(text) : text;
}

static bool isKeyword(std::string_view name) // other names could add words to the command
{
    return !name.empty() && name.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_") == std::string_view::npos;
}

namespace
{
class CommandBuilder
{
public:
    void take(const HtField& field);
    void end();
    std::vector<std::string> commands;

private:
    bool isGiven(const HtField& keyword) const;

    std::vector<HtField> words, keywords, present;
    std::string lines, servers;
    bool hasLines = false;
};
} // namespace

// Adds a field. Several choices of one list arrive as fields of the same name.
static void add(std::vector<HtField>& fields, const HtField& field)
{
    for (HtField& other : fields)
        if (other.name == field.name) {
            other.value += "," + field.value;
            return;
        }
    fields.push_back(field);
}

static bool isEmpty(const HtField& field) { return strTrim(field.value).empty(); }

// A field that the user has emptied is given if it had a value before: the command then removes this value.
bool CommandBuilder::isGiven(const HtField& keyword) const
{
    if (!isKeyword(keyword.name)) return false;
    for (const HtField& was : present)
        if (was.name == "$WAS." + keyword.name) return strTrim(was.value) != strTrim(keyword.value);
    return !isEmpty(keyword);
}

void CommandBuilder::take(const HtField& field)
{
    if (field.name.starts_with("$COMMAND"))
        end();
    else if (field.name.starts_with("$PP"))
        add(words, field);
    else if (field.name == "$TEXTLINES") {
        hasLines = true;
        lines = field.value;
    } else if (field.name == "$SERVERS$" || field.name == "$SERVERGROUPS$")
        servers += (servers.empty() || isEmpty(field) ? "" : ",") + field.value;
    else if (field.name == "$ROUTECOMMAND$") {
        if (!isEmpty(field)) commands.push_back((servers.empty() ? "" : servers + ": ") + field.value);
        servers.clear();
    } else if (field.name.starts_with("$WAS."))
        present.push_back(field);
    else if (isGiven(field))
        add(keywords, field);
}

// Ends a command. A single word without keywords is a whole command, typed by a user.
void CommandBuilder::end()
{
    while (!words.empty() && isEmpty(words.back())) words.pop_back();
    std::string begin, rest;
    for (const HtField& word : words) begin += (begin.empty() ? "" : " ") + asWord(word.value);
    for (const HtField& keyword : keywords) rest += " " + keyword.name + "=" + asWord(keyword.value);
    if (hasLines) {
        std::string_view left = lines;
        for (std::string_view line; strTokenize(left, "\r\n", line);)
            if (!line.empty()) commands.push_back(begin + " " + pkQuote(line) + rest);
    } else if (words.size() == 1 && keywords.empty())
        commands.emplace_back(strTrim(words.front().value));
    else if (!words.empty())
        commands.push_back(begin + rest);
    words.clear();
    keywords.clear();
    present.clear();
    hasLines = false;
}

HtCommands htBuildCommands(const HtForm& form)
{
    HtCommands built;
    built.returnTo = form.get("$RETURN");
    built.isCancelled = !form.get("COMMANDCANCEL").empty();
    CommandBuilder builder;
    for (const HtField& field : form.fields())
        if (field.name == "$KEY")
            builder = {}; // the fields before this one are for a web proxy
        else
            builder.take(field);
    builder.end();
    built.lines = std::move(builder.commands);
    return built;
}

// The language of command scripts. A command can have a label, a condition and parameters:
//
//     LABEL: IF(RC_NOTFOUND,ERROR) command with $1
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

struct ScriptCommand {
    int line = 0;
    std::string text{};
    bool isOpen = false; // the command continues in the next line
};

// Gets the lines of a script in their order, leaves out comments and joins commands that go on in the next line.
class ScriptReader
{
public:
    void take(int line, std::string_view text);
    std::vector<ScriptCommand> end();

private:
    std::string withoutComments(std::string_view text);

    std::vector<ScriptCommand> commands;
    ScriptCommand current;
    bool inComment = false;
};

enum class ScriptVerb { command, goTo, exit, parallel, serial };

struct ScriptLine {
    std::string label{}; // in capitals, like the condition
    bool isConditional = false;
    std::string condition{};
    ScriptVerb verb = ScriptVerb::command;
    std::string text{}; // the command, or the label of a GOTO
};
ScriptLine admReadScriptLine(std::string_view text);

// The numbers of the parameters in a line, such as 2 for $2.
std::vector<std::size_t> admScriptParameters(std::string_view text);
// Replaces $1, $2 and so on by the parameters. A parameter stays part of one word, whatever it contains.
std::string admFillIn(std::string_view text, std::span<const std::string> parameters);

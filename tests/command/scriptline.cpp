// How the stored lines of a script become commands.
#include "command/scriptline.h"

#include <gtest/gtest.h>

#include "command/command.h"

// Feeds the lines to a reader, numbered from 1, and joins the resulting commands as number, colon,
// text and bar. A dash before the bar is added here for a command that is still open when the
// lines end.
static std::string commandsOf(std::initializer_list<const char*> lines)
{
    ScriptReader reader;
    int line = 0;
    std::string found;
    for (const char* text : lines) reader.take(++line, text);
    for (const ScriptCommand& command : reader.end())
        found += std::to_string(command.line) + ":" + command.text + (command.isOpen ? "-" : "") + "|";
    return found;
}

TEST(ScriptLines, BecomeCommandsWithoutComments)
{
    // Blank lines and comments yield no command but are counted, so halt keeps number 4.
    EXPECT_EQ(commandsOf({"  query node ", "", "* comment", "halt"}), "1:query node|4:halt|");
    // Joining drops the blanks that lead the next line but keeps those before the dash: "a-" and
    // "nn -" become "ann ", and the last dash leaves the command open.
    EXPECT_EQ(commandsOf({"query -", "  node a-", "nn -"}), "1:query node ann -|");
    EXPECT_EQ(commandsOf({"define collocmember g \\", "a,\\", "b "}), "1:define collocmember g a,b|");
    // A command takes the number of the line where its own text starts, here 3, not that of the
    // comment before it. A comment that is still open at the end swallows the rest.
    EXPECT_EQ(commandsOf({"/* a comment", "* that goes on", "*/ halt /* x */", "a /*b*/ c /* d"}), "3:halt|4:a  c|");
    EXPECT_EQ(commandsOf({"define clientopt s inclexcl \"exclude /*/tmp /*\"", "query dir/*"}),
              "1:define clientopt s inclexcl \"exclude /*/tmp /*\"|2:query dir/*|");
    EXPECT_EQ(commandsOf({"define script b \"a \"\"exclude /*/core\"\"\"", "halt /* x */"}),
              "1:define script b \"a \"\"exclude /*/core\"\"\"|2:halt|");
}

TEST(ScriptLines, TellLabelsConditionsAndJumps)
{
    struct Case {
        const char *text, *label, *condition;
        ScriptVerb verb;
        const char* rest;
    };
    // A colon makes a label only before a blank or the end of the line. Labels, conditions and
    // jump targets come back in upper case, while blanks inside the parentheses stay. A goto with
    // two targets, an exit with operands and an unclosed condition remain ordinary commands with
    // their text untouched.
    static constexpr Case cases[] = {
        {"Top: if ( rc_ok, error )  query node", "TOP", " RC_OK, ERROR ", ScriptVerb::command, "query node"},
        {"south:query node", "", "", ScriptVerb::command, "south:query node"},
        {"if(ok)goto there ", "", "OK", ScriptVerb::goTo, "THERE"},
        {"goto here and there", "", "", ScriptVerb::command, "goto here and there"},
        {"end:", "END", "", ScriptVerb::command, ""},
        {"exit", "", "", ScriptVerb::exit, "exit"},
        {"exit now", "", "", ScriptVerb::command, "exit now"},
        {"Parallel", "", "", ScriptVerb::parallel, "Parallel"},
        {"if(ok query node", "", "", ScriptVerb::command, "if(ok query node"},
    };
    for (const Case& expected : cases) {
        const ScriptLine line = admReadScriptLine(expected.text);
        EXPECT_EQ(line.label, expected.label) << expected.text;
        EXPECT_EQ(line.condition, expected.condition) << expected.text;
        EXPECT_EQ(line.verb, expected.verb) << expected.text;
        EXPECT_EQ(line.text, expected.rest) << expected.text;
    }
}

TEST(ScriptLines, ParametersCannotAddOperands)
{
    const std::vector<std::string> parameters{"ann", "a b=c", "o'x", "10"};
    // A word that a parameter fills is quoted as a whole if its value needs it, so $2$3 gives one
    // operand, "a b=co'x". In a select, text gets single quotes with inner ones doubled, whereas
    // the number 10 stays bare.
    const std::pair<const char*, const char*> cases[] = {
        {"query node $1 f=d", "query node ann f=d"},
        {"register node $1 $2 contact=$2$3", "register node ann \"a b=c\" contact=\"a b=co'x\""},
        {"update node \"$1\" contact='$3'", "update node ann contact=\"o'x\""},
        {"costs $", "costs $"},
        {"select * from nodes where node_name='$3' and n<$4 or x=$2",
         "select * from nodes where node_name='o''x' and n<10 or x='a b=c'"},
        {"($1,bea) select * from nodes where node_name='$1'", "(ann,bea) select * from nodes where node_name='ann'"},
        {"($2)query status", "(\"a b=c\")query status"}, // no list of servers
    };
    for (const auto& [text, filled] : cases) EXPECT_EQ(admFillIn(text, parameters), filled);

    std::vector<AdmToken> tokens;
    const std::string difficult = "it's \"quoted\"";
    // Quoting and splitting must be inverse to each other, even for a value with both kinds of
    // quotes and a blank.
    EXPECT_EQ(pkTokenizeCommand(pkQuote(difficult), tokens), TokenRc::ok);
    EXPECT_EQ(tokens.size(), 1u);
    EXPECT_EQ(tokens[0].text, difficult);
}

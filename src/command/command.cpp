// Runs command lines: splits them, finds the command by its shortest abbreviation, and calls its handler.
#include "command/command.h"

#include <algorithm>

#include "command/admadmin.h"
#include "command/platformcommands.h"
#include "kernel/halt.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/start.h"
#include "output/outmsg.h"

static constexpr AdmCommandRow ownCommands[] = {
    {"HALT", 4, nullptr, 0, AdmHalt},
    {"HELP", 1, nullptr, 0, AdmHelp},
};

// ---- The table -----------------------------------------------------------------------------------------------------

using Rows = std::span<const AdmCommandRow>;

static std::vector<Rows>& allCommands() // changes only while components start, before anybody gives commands
{
    static std::vector<Rows> commands{ownCommands, platformCommands};
    return commands;
}

void admRegisterCommands(Rows rows)
{
    const auto isSame = [rows](Rows other) { return other.data() == rows.data(); };
    std::vector<Rows>& commands = allCommands();
    if (std::none_of(commands.begin(), commands.end(), isSame)) commands.push_back(rows);
}

static bool fits(const std::string& word, const char* name, unsigned least)
{
    return strAbbrevMatch(strUpper(word), name, least);
}

template <typename Condition> static const AdmCommandRow* findRow(const Condition& condition)
{
    for (const Rows rows : allCommands())
        for (const AdmCommandRow& row : rows)
            if (condition(row)) return &row;
    return nullptr;
}

static const AdmCommandRow* findCommand(const std::vector<admToken>& tokens)
{
    return findRow([&tokens](const AdmCommandRow& row) {
        if (!fits(tokens[0].text, row.verb, row.leastVerb)) return false;
        return !row.object || (tokens.size() > 1 && fits(tokens[1].text, row.object, row.leastObject));
    });
}

// ---- Running one ---------------------------------------------------------------------------------------------------

static AdmRc explain(admCmdDesc& cmd, TokenRc rc)
{
    switch (rc) {
    case TokenRc::ok:
        return RC_OK;
    case TokenRc::noClosingQuote:
        outTextf(cmd.out, ADM_MISSING_CLOSING_QUOTE);
        return RC_SYNTAX;
    case TokenRc::missingValue:
        outTextf(cmd.out, ADM_MISSING_VALUE, cmd.tokens.back().text);
        return RC_SYNTAX;
    case TokenRc::tooLong:
    case TokenRc::tooManyTokens:
        outTextf(cmd.out, ADM_UNKNOWN_CMD, cmd.tokens.front().text);
        return RC_SYNTAX;
    }
    return RC_ERROR;
}

AdmRc admCommand(admCmdDesc& cmd)
{
    if (AdmRc rc; admRoute(cmd, rc)) return rc;
    if (const AdmRc rc = explain(cmd, admTokenizeCommand(cmd.text, cmd.tokens))) return rc;
    if (const AdmCommandRow* const command = findCommand(cmd.tokens)) {
        cmd.name = command->object ? JoinStrings(command->verb, command->object, " ") : command->verb;
        return command->handler(cmd);
    }
    const std::string& verb = cmd.tokens[0].text;
    const AdmCommandRow* const sameVerb =
        findRow([&verb](const AdmCommandRow& row) { return fits(verb, row.verb, row.leastVerb); });
    if (sameVerb && cmd.tokens.size() == 1) {
        outTextf(cmd.out, ADM_MISSING_SUBCMD, sameVerb->verb);
        return RC_SYNTAX;
    }
    outTextf(cmd.out, ADM_UNKNOWN_CMD, strUpper(sameVerb ? verb + " " + cmd.tokens[1].text : verb));
    return RC_UNKNOWN;
}

// ---- For handlers --------------------------------------------------------------------------------------------------

AdmRc admDemand(const admCmdDesc& cmd, AdmAnswer (*right)(std::string_view))
{
    if (cmd.administrator == serverConsole) return RC_OK;
    const AdmAnswer answer = right(cmd.administrator);
    if (answer == admOk) return RC_OK;
    if (answer != admNotAuthorized) {
        outTextf(cmd.out, ADM_CMD_FAILED, cmd.name);
        return RC_ERROR;
    }
    outTextf(cmd.out, ADM_NOT_AUTHORIZED, cmd.name, cmd.administrator);
    return RC_NOAUTH;
}

// ---- HALT ----------------------------------------------------------------------------------------------------------

AdmRc AdmHalt(admCmdDesc& cmd)
{
    if (cmd.tokens.size() > 1) {
        outTextf(cmd.out, ADM_EXTRA_ARG, cmd.name, cmd.tokens[1].text);
        return RC_SYNTAX;
    }
    admHaltServer(START_CAUSE_COMMAND);
    return RC_OK;
}

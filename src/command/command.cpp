// Runs command lines: splits them, finds the command by its shortest abbreviation, and calls its handler.
#include "command/command.h"

#include "kernel/halt.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/start.h"
#include "output/outmsg.h"

struct AdmCommand {
    const char* verb;
    unsigned least; // shortest abbreviation
    AdmRc (*handler)(admCmdDesc&);
};

static constexpr AdmCommand admCommandTable[] = {
    {"HALT", 4, AdmHalt},
    {"HELP", 1, AdmHelp},
};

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
    if (const AdmRc rc = explain(cmd, admTokenizeCommand(cmd.text, cmd.tokens))) return rc;
    cmd.name = strUpper(cmd.tokens[0].text);
    for (const AdmCommand& command : admCommandTable) {
        if (!strAbbrevMatch(cmd.name, command.verb, command.least)) continue;
        cmd.name = command.verb;
        return command.handler(cmd);
    }
    outTextf(cmd.out, ADM_UNKNOWN_CMD, cmd.name);
    return RC_UNKNOWN;
}

AdmRc AdmHalt(admCmdDesc& cmd)
{
    if (cmd.tokens.size() > 1) {
        outTextf(cmd.out, ADM_EXTRA_ARG, cmd.name, cmd.tokens[1].text);
        return RC_SYNTAX;
    }
    admHaltServer(START_CAUSE_COMMAND);
    return RC_OK;
}

// Administrative commands: one descriptor carries a command from whoever issues it, be it a console, a session, a
// script or a schedule, to its handler.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "command/rc.h"

class outStreamDesc;

// A word of a command as it was typed, without its quotes. KEYWORD=value is one token with both.
struct admToken {
    std::string text;
    std::string value;
    bool isKeyword = false; // has a value
};

struct admCmdDesc {
    outStreamDesc* out = nullptr; // every message of the command goes here
    std::string administrator;
    std::string text;             // the whole command line
    std::string name;             // as messages call the command: "QUERY NODE"
    std::vector<admToken> tokens; // at least one, the verb
};

enum class TokenRc { ok, noClosingQuote, missingValue, tooLong, tooManyTokens };

// Splits a command line. A SELECT statement stays one token: its handler reads the whole text.
TokenRc admTokenizeCommand(std::string_view text, std::vector<admToken>& tokens);

// Runs one command line and says on its stream what is wrong with it.
AdmRc admCommand(admCmdDesc& cmd);

AdmRc AdmHelp(admCmdDesc& cmd);
AdmRc AdmHalt(admCmdDesc& cmd);

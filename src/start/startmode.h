// The start modes: what the program can be started for. Each is a row; its component adds it.
#pragma once

#include "command/command.h"
#include "start/steps.h"

struct StartMode {
    const char* word; // empty: the normal start
    unsigned least;   // shortest abbreviation
    const char* operands;
    const char* help; // what it does
    int (*run)(StartRequest&);
};

int runWithConsole(StartRequest& request);
int runAsService(StartRequest& request);
int runCommandFile(StartRequest& request);

// Takes the flags and the words from the command line, the program's name first; false after a message when it makes no
// sense.
bool readCommandLine(const std::vector<std::string>& arguments, StartRequest& request);
int runStartMode(StartRequest& request);

// For modes whose operands are written like those of a command: the tokens of the command line. The caller has named
// the command.
AdmRc readModeCommand(const StartRequest& request, admCmdDesc& cmd);
// As above, for modes whose name has a second word, which can be shortened, too.
AdmRc readModeCommand(const StartRequest& request, admCmdDesc& cmd, unsigned leastObject);

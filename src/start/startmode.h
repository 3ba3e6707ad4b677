// The start modes. Each is a row in commandline.cpp.
#pragma once

#include "command/command.h"
#include "start/steps.h"

struct StartMode {
    const char* word; // empty: the normal start
    unsigned least;   // length of the shortest abbreviation
    const char* operands;
    const char* help;
    int (*run)(StartRequest&);
};

int runWithConsole(StartRequest& request);
int runAsService(StartRequest& request);
int runCommandFile(StartRequest& request);

// Reads the command line, the program's name first. False after a message.
bool readCommandLine(const std::vector<std::string>& arguments, StartRequest& request);
int runStartMode(StartRequest& request);

// Reads the operands of a start mode like the operands of a command. The caller has set cmd.name.
AdmRc readModeCommand(const StartRequest& request, AdmCmdDesc& cmd);
// Does the same for modes whose name has a second word, which can be shortened to `leastObject` letters.
AdmRc readModeCommand(const StartRequest& request, AdmCmdDesc& cmd, unsigned leastObject);

// The session of the person at the server's own console.
#pragma once

#include <memory>
#include <string_view>

#include "session/smruncommand.h"

int smStartLocalConsole(); // 0, or -1 when there is no thread for it
void smEndLocalConsole();  // when the server halts; waits for the end of the command that is running

// Runs one command line as the console does.
CommandOutcome smRunConsoleCommand(std::string_view text, const std::shared_ptr<AdmSessionState>& session);

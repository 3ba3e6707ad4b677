// The start and the end of the program, for the host programs that contain the server.
#pragma once

#include <string>
#include <vector>

#include "kernel/paths.h"

// Runs the whole process, from the command line's words to its end, and returns its exit code: 0 after a normal halt.
int enterKorbMain(InstanceKind kind, std::vector<std::string> arguments);

// For installers: sets a server up in a folder, under a name in a registry file. 0, or the exit code of a failure.
int kvsInitializeServer(const std::string& registryFile, const std::string& name, const std::string& folder);

// Asks a running server to halt, from any thread, and returns at once. 0, or -1 when it is halting already.
int shutdownKorb();

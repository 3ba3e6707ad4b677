// The start and the end of the program, for the host programs that contain the server.
#pragma once

#include <string>
#include <vector>

#include "kernel/paths.h"

// Runs the whole process with the command line's words. Returns its exit code, or exits with it if threads still run.
int enterKorbMain(InstanceKind kind, std::vector<std::string> arguments);

// Sets up and formats a server, for installers. Returns 0, or the exit code of a failure.
int kvsInitializeServer(const std::string& registryFile, const std::string& name, const std::string& folder);

// Asks a running server to halt, from any thread, and returns at once. 0, or -1 when it is halting already.
int shutdownKorb();

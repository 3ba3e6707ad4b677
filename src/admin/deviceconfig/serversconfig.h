// Definitions of servers in the device configuration files.
#pragma once

#include <string>
#include <vector>

#include "accounts/server.h"
#include "command/command.h"

std::vector<std::string> admKeyConfigLines(); // the keys of stored passwords
std::string admServerConfigLines();           // the defined servers and this server

// Reads a DEFINE SERVER line, for processes without a database.
AdmRc admDefineServerFromConfig(AdmCmdDesc& cmd);

// What a storage agent's options file and device configuration files tell about the agent and its server.
struct StorageServer {
    std::string agent{}, agentPassword{}, agentAddress{};
    ServerDefinition server{};
};
int admSetStorageServerCmd(AdmCmdDesc& cmd); // the start mode SETSTORAGESERVER: 0, or 1 after an error

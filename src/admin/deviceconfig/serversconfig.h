// Definitions of servers outside the database: as lines of the device configuration, which a server reads when its
// database is lost and a storage agent at every start.
#pragma once

#include <string>
#include <vector>

#include "command/admserver.h"
#include "command/command.h"

std::vector<std::string> admKeyConfigLines(); // of stored passwords
std::string admServerConfigLines();           // the servers that are defined here, and this one itself

// Takes a DEFINE SERVER line, for a process without a database of its own.
AdmRc admDefineServerFromConfig(admCmdDesc& cmd);

// What a storage agent must know before its first start: itself and its server. Both files get it, for each start.
struct StorageServer {
    std::string agent{}, agentPassword{}, agentAddress{};
    ServerDefinition server{};
};
[[nodiscard]] int admWriteStorageAgentDef(const StorageServer& definition); // 0, or what is wrong has been told
int admSetStorageServerCmd(admCmdDesc& cmd);                                // the start mode; 0, or 1 after a message

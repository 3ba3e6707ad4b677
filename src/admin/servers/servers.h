// Other servers as administrators see them: their definitions, groups of them, and commands that run there.
#pragma once

#include <string>
#include <string_view>

#include "command/command.h"

class tmTxnDesc;

// Runs the command on other servers, all at once: names of servers and groups, divided by commas. The command's text is
// what they get. The highest of their return codes; RC_NOTFOUND: there is no such server.
AdmRc admRouteCommand(admCmdDesc& cmd, std::string_view servers);

enum class ServerNameKind { unknown, server, group };
[[nodiscard]] int admKindOfServerName(tmTxnDesc* txn, const std::string& name, ServerNameKind& kind); // TbRc

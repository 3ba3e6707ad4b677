// Definitions of other servers, groups of servers, and commands that are sent to them.
#pragma once

#include <string>
#include <string_view>

#include "command/command.h"

class tmTxnDesc;

// Sends the command's text to other servers at the same time. `servers`: names of servers and groups, separated by
// commas. Returns the highest of their return codes; RC_NOTFOUND: there is no such server.
AdmRc admRouteCommand(admCmdDesc& cmd, std::string_view servers);

enum class ServerNameKind { unknown, server, group };
[[nodiscard]] int admKindOfServerName(tmTxnDesc* txn, const std::string& name, ServerNameKind& kind); // TbRc

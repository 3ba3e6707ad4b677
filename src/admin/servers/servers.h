// Commands that are sent to other servers, and the names of servers and server groups.
#pragma once

#include <string>
#include <string_view>

#include "command/command.h"
#include "db/tb.h"

class TmTxnDesc;

// Runs the command on other servers at the same time, and waits for all of them. `servers`: names of servers and
// groups, separated by commas. Returns the highest return code.
AdmRc admRouteCommand(AdmCmdDesc& cmd, std::string_view servers);

enum class ServerNameKind { unknown, server, group };
[[nodiscard]] TbRc admKindOfServerName(TmTxnDesc* txn, const std::string& name, ServerNameKind& kind);

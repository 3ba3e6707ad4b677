// Commands for other servers, which begin with the servers' names: "server:command" or "(server,group)command".
#include "command/operands.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/outmsg.h"

std::string admTakeServers(std::string& text)
{
    const std::size_t begin = std::min(text.find_first_not_of(' '), text.size());
    const bool isList = text.compare(begin, 1, "(") == 0;
    const std::size_t first = begin + isList, end = text.find_first_of(" (:)='\"", first);
    if (end == std::string::npos || end == first || text[end] != (isList ? ')' : ':')) return {};
    const std::string servers = text.substr(first, end - first);
    text.erase(0, end + 1);
    return servers;
}

AdmRc admRoute(AdmCmdDesc& cmd, const std::string& servers)
{
    std::string command = cmd.text;
    if (!admTakeServers(command).empty()) { // a second list of servers
        outTextf(cmd.out, ADM_INV_ROUTE_PREFIX, servers, admMaskPasswords(command));
        return RC_SYNTAX;
    }
    // SHOW is meant for administrators who work at the server itself.
    if (!strAbbrevMatch(strUpper(cmd.tokens[0].text), "SHOW", 2)) return admRunElsewhere(cmd, servers);
    return admTell(cmd, RC_SYNTAX, ADM_UNKNOWN_CMD, servers + ":" + admMaskPasswords(command));
}

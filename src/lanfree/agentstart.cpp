// What an agent does before anything else on it may use the server. None of it is repeated when the server comes back
// later: a clock does not jump, and what an agent leaves behind ends with its sessions.
#include "lanfree/agentstart.h"

#include "admin/storage/devconfig.h"
#include "command/admsettings.h"
#include "kernel/admavail.h"
#include "kernel/optiontable.h"
#include "lanfree/dbsession.h"
#include "lanfree/smattrs.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "session/verbs/verbs.h"

int smStartIdentity()
{
    admInitAgent();
    if (ssReadDevConfig() == 0 && admHasServerPassword() && !options.agentServerName.get().empty()) return 0;
    outMsgf(AGENT_NOT_SET_UP);
    return 1;
}

static bool smCancelOldSess(DbExchange& exchange)
{
    VerbBuilder verb(VB_CancelOldSessions);
    verb.set(vb::CancelOldSessions::version, 1)
        .set(vb::CancelOldSessions::startTime, ApplyServerTimeOffset(admGetStartDate()))
        .set(vb::CancelOldSessions::stAgentName, admGetServerName());
    return exchange.tell(verb);
}

// Both sides must agree on how long they wait for each other, and on how much a transaction holds.
static bool takeOption(DbExchange& exchange, const char* name)
{
    VerbBuilder question(VB_QueryServerOption);
    question.set(vb::QueryServerOption::option, name);
    const Verb answer = exchange.ask(question, VB_QueryServerOptionResp);
    std::string_view line = name;
    const OptionRow* const option = optFindRow(line);
    if (answer && answer[vb::QueryServerOptionResp::rc] == 0 &&
        optStore(*option, std::to_string(answer[vb::QueryServerOptionResp::intValue])))
        return true;
    outDiagf(HERE, "Option %s of the server cannot be taken over, result %u.", name,
             answer[vb::QueryServerOptionResp::rc]);
    return false;
}

// Settings of the server that hold on its agents, too. Events go to the server.
static bool InitAgent(DbExchange& exchange)
{
    using namespace AgentSettings;
    VerbBuilder question(VB_LFAttrMgr);
    const Verb answer = smStgAgentGetAttrs(exchange, AgentQuestion::settings, question);
    const std::span<std::byte> record = answer[agentRecord];
    if (!answer || record.size() < fixedSize) return false;
    ServerSettings own = admGetSettings();
    own.authentication = be16(&record[authentication]);
    own.accounting = be16(&record[accounting]);
    own.subfile = be16(&record[subfile]);
    own.eventServer = options.agentServerName.get();
    own.webAuthTimeoutMinutes = be16(&record[webAuthTimeoutMinutes]);
    admTakeSettings(own);
    return true;
}

int smConnectToServer()
{
    DbExchange exchange;
    if (exchange && smSyncServerTime(exchange.session()) == servOk && smCancelOldSess(exchange) &&
        takeOption(exchange, "TXNGROUPMAX") && takeOption(exchange, "RESOURCETIMEOUT") && InitAgent(exchange))
        return 0;
    outMsgf(AGENT_SERVER_AWAY, options.agentServerName.get());
    return 1;
}

/*
 * Brings a storage agent up in two steps: startIdentity() settles who it is, and connectToServer()
 * waits until the server accepts it, then synchronizes the time, cancels old sessions and reads
 * the settings. The two share no variable here; the wait hinges on isAgent, which askServer() sets
 * as soon as a session opens. While awaitPath() waits, clients that sign on are handed to
 * serveEarly(), which asks the server as well and so can end the wait early.
 */
#include "start/agentstart.h"

#include "accounts/settings.h"
#include "admin/deviceconfig/devconfig.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "lanfree/dbsession.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/repository.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/thread.h"
#include "session/signon/adminrelay.h"
#include "session/signon/smkind.h"
#include "session/verbs/verbs.h"

int startIdentity()
{
    admInitAgent();
    // Decided before the identity is taken but reported after it: an agent that is not set up
    // still takes its identity, with the server name as the options have it.
    const bool isSetUp = ssReadDevConfig() == 0 && admHasServerPassword() && !options.agentServerName.get().empty();
    ServerIdentity own = admGetIdentity();
    own.eventServer = options.agentServerName.get();
    admTakeIdentity(own);
    if (isSetUp) return 0;
    outMsgf(AGENT_NOT_SET_UP);
    return 1;
}

static bool smCancelOldSess(DbExchange& exchange)
{
    VerbBuilder verb(VB_CancelOldSessions);
    verb.set(vb::CancelOldSessions::version, 1)
        .set(vb::CancelOldSessions::startTime, applyServerTimeOffset(pkGetStartDate()))
        .set(vb::CancelOldSessions::stAgentName, admGetServerName());
    return exchange.tell(verb);
}

// The agent's pings must come before the server ends a wait.
static bool takeResourceTimeout(DbExchange& exchange)
{
    VerbBuilder question(VB_QueryServerOption);
    question.set(vb::QueryServerOption::option, "RESOURCETIMEOUT");
    const Verb answer = exchange.ask(question, VB_QueryServerOptionResp);
    if (!answer || answer[vb::QueryServerOptionResp::rc]) return false;
    options.resourceTimeoutMinutes = answer[vb::QueryServerOptionResp::intValue];
    return true;
}

static bool greetServer()
{
    DbExchange exchange;
    // The order matters: smCancelOldSess() converts the start date with the server's time offset,
    // so the times must be synchronized before. The first step that fails ends the chain.
    return exchange && smSyncServerTime(exchange.session()) == servOk && smCancelOldSess(exchange) &&
           takeResourceTimeout(exchange);
}

// ---- Waiting for a path --------------------------------------------------------------------------------------------

static std::atomic<bool> isAgent{false}; // the server accepts this program as its storage agent

// Opens a session only to see whether the server accepts it.
static ServRc askServer()
{
    const OutStream unread = outOpenStream({}, catchNothing, StreamType::command);
    ServerSession server;
    const ServRc rc = smServOpenSession(
        {.server = options.agentServerName.get(), .mode = OpenMode::agentDatabase, .out = unread.get()}, server);
    outCloseStream(unread);
    // Nothing sets this back, so one accepted session is enough, whether awaitPath() or
    // serveEarly() has asked.
    if (rc == servOk) isAgent = true;
    return rc;
}

// Serves a client that signs on while the server has no path for this agent. Asks the server again.
static bool serveEarly(SmSession& client)
{
    constexpr std::uint32_t momentMs = 20;
    const bool hasPath = askServer() == servOk;
    while (hasPath && !pkGetSessionsEnabled() && !pkIsHalting() && !smHasEnded(client)) threadSleep(momentMs);
    if (hasPath || client.clientType != ClientType::admin) return false; // goes on, and is refused without a path
    smAnswerAgentNotReady(client,
                          outMsgIdentifier(AGENT_AWAITS_PATH.number) + ' ' +
                              outGetMsgText(AGENT_AWAITS_PATH, admGetServerName(), options.agentServerName.get()));
    return true;
}

static void awaitPath()
{
    constexpr std::uint32_t momentMs = 100;
    constexpr std::uint64_t minuteNs = 60'000'000'000;
    // Only servNoPath is worth a wait. After any other failure greetServer() tries for itself, and
    // connectToServer() reports it.
    if (askServer() != servNoPath) return;
    smServeEarly = serveEarly;
    outMsgf(AGENT_AWAITS_PATH, admGetServerName(), options.agentServerName.get());
    std::uint64_t askedNs = clockMonotonicNs();
    while (!isAgent && !pkWaitForHalt(momentMs)) {
        // The loop wakes every 100 ms to notice a halt or a success of serveEarly(), but asks the
        // server itself only once a minute, counted from the end of its last question.
        if (clockMonotonicNs() - askedNs < minuteNs) continue;
        (void)askServer();
        askedNs = clockMonotonicNs();
    }
}

int connectToServer()
{
    awaitPath();
    // A halt during the wait is no failure, so there is no message.
    if (pkIsHalting()) return 0;
    if (greetServer() && admReadSettings() == admOk) return 0;
    outMsgf(AGENT_SERVER_AWAY, options.agentServerName.get());
    return 1;
}

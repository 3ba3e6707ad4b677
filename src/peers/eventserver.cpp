// One session carries all events to the event server. The event server never answers, so a new session begins with the
// last event of the broken one.
#include "peers/eventserver.h"

#include <atomic>

#include "accounts/settings.h"
#include "messages/admin.h"
#include "messages/server.h"
#include "output/outmsg.h"
#include "output/receivers/receiver.h"
#include "output/trace.h"
#include "platform/point.h"
#include "session/signon/outbound.h"
#include "session/verbs/verbs.h"

static std::atomic<bool> isStarted;

namespace
{
class EventServer : public EventWriter
{
public:
    std::string write(const Event& event) override;

private:
    bool trySending(const std::string& name, std::span<std::byte> verb);
    bool openSession(const std::string& name);
    bool sendVerb(std::span<std::byte> verb);
    void reportCircularEvent(const Event& event, const std::string& trail);

    ServerSession server;
    std::vector<std::byte> lastSent;
    unsigned circularReportsToSkip = 0;
    std::string reason; // why no more events are sent
};
} // namespace

// ---- The way of an event -------------------------------------------------------------------------------------------

static bool isNamedIn(std::string_view trail, std::string_view server)
{
    for (;;) {
        const std::size_t end = trail.find('>');
        if (trail.substr(0, end) == server) return true;
        if (end == trail.npos) return false;
        trail.remove_prefix(end + 1);
    }
}

// The path of the event: the client or the servers from which it came, and at the end this server.
static std::string trailOf(const Event& event)
{
    constexpr std::size_t longest = 512; // fixed: sent
    const std::string& previous = event.origin == EventOrigin::client ? event.node : event.server;
    const std::string own = admGetServerName();
    std::string trail = previous.empty() ? own : previous + '>' + own;
    if (trail.size() <= longest) return trail;
    outMsgf(EVENTLOG_MAX_SOURCETRAIL_EXCEEDED, longest);
    return previous.substr(0, previous.find('>')) + ">...>" + own;
}

// Reports that an event is not sent because it came from the event server. Only every tenth such event is reported,
// since two servers that send each other events would also send each other these reports.
void EventServer::reportCircularEvent(const Event& event, const std::string& trail)
{
    constexpr unsigned hidden = 9;
    constexpr std::size_t identifierSize = 8;
    if (circularReportsToSkip > 0) {
        circularReportsToSkip--;
        return;
    }
    circularReportsToSkip = hidden;
    outMsgf(EVENTLOG_CIRCULAR_EVENTSERVER, event.text.substr(0, identifierSize), trail);
}

// ---- Sending -------------------------------------------------------------------------------------------------------

static VerbBuilder verbOf(const Event& event, const std::string& trail)
{
    constexpr std::uint8_t ascii = 21;
    constexpr std::size_t longestText = 1600, longestInserts = 1400; // fixed: sent
    VerbBuilder verb(VB_EventLog);
    using namespace vb::EventLog;
    verb.set(vb::EventLog::event, event.number)
        .set(severity, static_cast<std::uint8_t>(event.severity))
        .set(charset, ascii)
        .set(text, event.text.substr(0, longestText));
    if (event.inserts.size() <= longestInserts)
        verb.set(insertCount, event.insertCount).set(inserts, std::as_bytes(std::span(event.inserts)));
    verb.set(sourceTrail, trail);
    return verb;
}

bool EventServer::sendVerb(std::span<std::byte> verb)
{
    if (smSendVerb(*server->sess, verb) && smFlushVerb(*server->sess)) return true;
    TRACE(SESSION, "EventServerReceiver closing session with %s.", server->request.server.c_str());
    server->isLost = true;
    server.reset();
    return false;
}

bool EventServer::openSession(const std::string& name)
{
    TRACE(SESSION, "EventServerReceiver opening session with %s.", name.c_str());
    if (smServOpenSession({.server = name, .mode = OpenMode::eventServer}, server) != servOk) return false;
    if (lastSent.empty()) return true;
    TRACE(SESSION, "EventServerReceiver resending last successfull event .");
    return sendVerb(lastSent);
}

bool EventServer::trySending(const std::string& name, std::span<std::byte> verb)
{
    if (server && (smHasEnded(*server->sess) || server->sess->connection->isClosed())) {
        server->isLost = true;
        server.reset();
    }
    if (!server && !openSession(name)) return false;
    if (!sendVerb(verb)) return false;
    lastSent.assign(verb.begin(), verb.end());
    return true;
}

// Whether the event server gets the event. It is not told that other servers or other receivers have ended logging.
static bool isOfInterest(const Event& event)
{
    if (event.number == EVENTLOG_ENDED.number)
        return event.origin == EventOrigin::own && event.text.find("EVENTSERVER") != event.text.npos;
    return event.number != EVENTLOG_ENDED_ALL.number || event.origin == EventOrigin::own;
}

std::string EventServer::write(const Event& event)
{
    constexpr std::uint32_t lookAgainMs = 100, restMs = 120'000;
    while (!isStarted)
        if (sleepUnlessEnded(receiverEventServer, lookAgainMs)) return {};
    if (!reason.empty() || !isOfInterest(event)) return reason;
    const std::string name = admGetIdentity().eventServer;
    if (name.empty()) {
        outMsgf(ADM_NO_EVENT_SERVER_DEFINED);
        (void)outEndReceiver(receiverEventServer);
        return reason = "no event server is defined";
    }
    const std::string trail = trailOf(event);
    if (isNamedIn(event.origin == EventOrigin::client ? admGetServerName() : trail, name)) {
        reportCircularEvent(event, trail);
        return {};
    }
    VerbBuilder verb = verbOf(event, trail);
    while (!trySending(name, verb.finish()))
        if (sleepUnlessEnded(receiverEventServer, POINT("eventserver.rest") ? lookAgainMs : restMs))
            return reason = "server " + name + " did not take them, and the log says why";
    return {};
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

void peerStartEventReceiver()
{
    const bool isBegun = outGetActiveReceivers() >> receiverEventServer & 1;
    if (isBegun && admGetIdentity().eventServer.empty()) {
        outElSetActive(receiverEventServer, false);
        outElHalt(1u << receiverEventServer);
    } else if (isBegun) {
        outMsgf(EVENTLOG_STARTED, outElReceiverName(receiverEventServer));
    }
    isStarted = true;
}

void peerHaltEventReceiver()
{
    outElHalt(1u << receiverEventServer);
    isStarted = false;
}

static const bool isServed = serveReceiver(receiverEventServer, [](const std::string&, std::string&) {
    return std::unique_ptr<EventWriter>(std::make_unique<EventServer>());
});

// Takes the events of other servers that have this server as their event server.
#include "accounts/eventrules.h"
#include "accounts/tables.h"
#include "kernel/convert.h"
#include "output/outmsg.h"
#include "output/repository.h"
#include "peers/sessions.h"
#include "session/verbs/verbs.h"

// Reads event verbs from another server until it signs off, the session ends or a different verb
// arrives, and puts each readable event out to the receivers that the event rules give. The first
// event of a session is compared with the activity log, so that a repeated one is not put out
// twice.
static constexpr std::uint16_t serverEvents = 10'000, firstClientEvent = 14'000, lastClientEvent = 14'999;

static std::optional<ReceiverSet> getEventReceiverSet(const SmSession& sess, std::uint16_t number)
{
    // Numbers below 10000 are server events and 14000 to 14999 client events; others give no set,
    // which the caller treats as unreadable.
    const bool isClients = number >= firstClientEvent && number <= lastClientEvent;
    if (number >= serverEvents && !isClients) return {};
    // Adding 10000 and cutting the first digit keeps leading zeros: 12 gives "KVQ0012", and 14005
    // gives "KVJ4005".
    const std::string digits = std::to_string(serverEvents + number % serverEvents).substr(1);
    return admElReceiversOf(EventSource::server, sess.id, (isClients ? "KVJ" : "KVQ") + digits);
}

// Whether the event is the sender's latest in the log: after a lost session the sender repeats its last event.
static bool isLogged(const Event& event)
{
    const TmTxn txn(HERE);
    const Date oldest = addDays(event.date, -1);
    TbRc rc = tbOk;
    // Going backwards, the first entry from this sender is its latest and settles the question.
    // The scan stops at entries more than a day old.
    for (const LogEntry& entry : activityLog.scanBackwards(txn, rc)) {
        if (entry.date < oldest) break;
        if (entry.node == event.node && entry.origin == LogOrigin::server)
            return entry.number == event.number && event.text.ends_with(entry.text); // a long text has several entries
    }
    return false;
}

static void handleEventLogVerb(const SmSession& sess, const Verb& verb, bool isFirst)
{
    constexpr std::uint8_t ascii = 21, ebcdic = 22;
    constexpr std::uint16_t mostInserts = 12;
    using namespace vb::EventLog;
    const auto textOf = [&verb](std::string_view field) {
        std::string result(field);
        if (verb[charset] == ebcdic) cvtEbcdicToAscii(result);
        return outElInOneLine(result);
    };
    Event event;
    event.number = verb[vb::EventLog::event];
    const std::optional<ReceiverSet> receivers = getEventReceiverSet(sess, event.number);
    // The event is dropped with a diagnostic, but the session goes on.
    if (!receivers || verb[insertCount] > mostInserts)
        return outDiagf(HERE, "Session %u: an event of server %s (number %u, %u inserts) cannot be read.~",
                        sess.sessNum, sess.id.c_str(), event.number, verb[insertCount]);
    event.severity = static_cast<char>(verb[severity]);
    // An unknown severity letter is replaced by the one this server has for the number.
    if (std::string_view("IWESD").find(event.severity) == std::string_view::npos)
        event.severity = outMsgSeverity(event.number);
    event.origin = EventOrigin::server;
    event.date = localDate();
    event.session = sess.sessNum;
    event.text = textOf(verb[text]);
    event.server = textOf(verb[sourceTrail]);
    event.node = sess.id;
    event.owner = sess.owner;
    event.method = sess.methodName;
    event.address = sess.peer.address;
    event.port = sess.peer.port;
    // Inserts are passed on only from ASCII senders, as their bytes are not converted here.
    if (const auto bytes = verb[inserts]; verb[charset] == ascii && !bytes.empty() && verb[insertCount] > 0) {
        event.insertCount = verb[insertCount];
        event.inserts = bytesAsText(bytes);
    }
    if (!isFirst || !isLogged(event)) outPutEvent(*receivers, event);
}

void peerEventLogSession(SmSession& sess, SignOn&)
{
    for (bool isFirst = true;; isFirst = false) {
        const Verb verb = smRecvVerb(sess);
        if (!verb || verb.code() == VB_SignOff) return;
        if (verb.code() != VB_EventLog) return (void)smOutOfSequence(sess, verb);
        handleEventLogVerb(sess, verb, isFirst);
    }
}

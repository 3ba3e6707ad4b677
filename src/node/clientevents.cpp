// Events that clients report about their work. They go to the receivers that the event rules name.
#include <algorithm>
#include <charconv>
#include <utility>

#include "accounts/eventrules.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/node.h"
#include "node/nodesession.h"
#include "output/outmsg.h"
#include "output/repository.h"
#include "session/signon/smkind.h"

static constexpr std::uint16_t firstEvent = 14000, lastEvent = 14999; // KVJ4000 to KVJ4999

// The subtraction leaves four digits for the numbers that read() accepts: 14005 becomes KVJ4005.
static std::string nameOf(std::uint16_t event) { return "KVJ" + std::to_string(event - 10000); }

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
// One event as read() decodes it from the verb. The inserts are held as readable text, numbers
// included, so that count(), composed() and receiversOf() need not know the form in which they
// were sent.
struct ClientEvent {
    std::uint16_t number = 0;
    char severity = ' ';
    std::string text{};
    std::vector<std::string> inserts{};
};
} // namespace

static std::string inAscii(const Verb& verb, std::string_view text)
{
    constexpr std::uint8_t ebcdic = 22; // fixed: sent
    std::string result(text);
    if (verb[vb::EventLog::charset] == ebcdic) cvtEbcdicToAscii(result);
    return result;
}

// Reads one insert of the message: total length, type, data. False: the insert is malformed.
static bool takeInsert(const Verb& verb, std::string_view& from, std::string& insert)
{
    // The head is two bytes of total length, which include the head itself, and two bytes of type.
    // A 16-bit number thus has the length 6: 4 for the head and 2 for the data. A length below 4
    // or beyond the remaining bytes is malformed.
    enum : std::uint16_t { letter = 1, number16 = 2, number32 = 3, text = 5 }; // fixed: sent
    constexpr std::size_t headSize = 4;
    if (from.size() < headSize) return false;
    const std::size_t size = be16(&from[0]);
    if (size < headSize || size > from.size()) return false;
    const std::string_view data = from.substr(headSize, size - headSize);
    const std::uint16_t type = be16(&from[2]);
    // Moves the caller's view to the next insert, so consecutive calls walk through the whole
    // field. The data was taken as its own view before this step.
    from.remove_prefix(size);
    if (type == number16 && data.size() == 2) insert = std::to_string(be16(&data[0]));
    if (type == number32 && data.size() == 4) insert = std::to_string(static_cast<std::int32_t>(be32(&data[0])));
    if (type == text || (type == letter && data.size() == 1)) insert = inAscii(verb, data);
    // The insert arrives empty. If the type is unknown, or the data has the wrong size for its
    // type, none of the assignments above has run and it is still empty. Text is exempt from this
    // test because an empty text is valid.
    return type == text || !insert.empty();
}

static bool read(const Verb& verb, ClientEvent& event)
{
    constexpr std::uint16_t mostInserts = 12;
    constexpr std::size_t longestInserts = 1400, longestText = 1601; // limits of event receivers
    using namespace vb::EventLog;
    // The number is stored before any check, since nodeDoEventLog names it in its diagnostic when
    // this function returns false.
    event.number = verb[vb::EventLog::event];
    event.severity = static_cast<char>(verb[severity]);
    event.text = inAscii(verb, verb[text]);
    const std::uint16_t count = verb[insertCount];
    // The count comes from the client and sizes the vector below, so it has to be limited before
    // the resize.
    if (event.number < firstEvent || event.number > lastEvent || count > mostInserts) return false;
    if (event.text.size() > longestText || verb[inserts].size() > longestInserts) return false;
    if (std::string_view("IWES").find(event.severity) == std::string_view::npos)
        event.severity = outMsgSeverity(event.number) == ' ' ? 'I' : outMsgSeverity(event.number);
    event.inserts.resize(count);
    std::string_view from = nodeTextOf(verb, inserts);
    // Each call consumes its insert from the shared view, so the inserts must be taken in order.
    // The first malformed one stops the walk and rejects the event. With a count of 0 the result
    // is true.
    return std::all_of(event.inserts.begin(), event.inserts.end(),
                       [&](std::string& insert) { return takeInsert(verb, from, insert); });
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

// Composes the message from the inserts or, if they do not seem to fit, from the client's text.
static std::string composed(const ClientEvent& event)
{
    const std::string identifier = outMsgIdentifier(event.number, event.severity) + ' ';
    std::size_t size = 0;
    for (const std::string& insert : event.inserts) size += insert.size();
    // The inserts are used if their number matches the message and they are together no longer
    // than the client's finished text, which should contain them. Inserts of 10 and 15 bytes
    // against a text of 20 bytes fail this test, and the client's text is used. Without a client's
    // text there is nothing to compare, and the matching number is enough.
    const bool isKnown = outGetMsgInsertCount(event.number) == static_cast<int>(event.inserts.size());
    if (isKnown && (size <= event.text.size() || event.text.empty())) {
        std::vector<Insert> inserts;
        for (const std::string& insert : event.inserts) inserts.push_back(Text(insert));
        return identifier + outComposeMsg(event.number, inserts);
    }
    const std::string_view text = event.text;
    // A client's text may already begin with an identifier: three letters, then four digits at
    // offset 3. "KVW4005E ..." becomes "KVJ4005E ...", and a text with KVJ stays as it is. Other
    // texts get the identifier in front.
    const bool isNumbered = text.size() > 7 && strIsNumeric(text.substr(3, 4));
    if (isNumbered && text.starts_with("KVW")) return "KVJ" + event.text.substr(3);
    return isNumbered && text.starts_with("KVJ") ? event.text : identifier + event.text;
}

// The receivers of an event. Events of applications can have their own rules, by an identifier in their second insert.
static ReceiverSet receiversOf(const SmSession& sess, const ClientEvent& event)
{
    constexpr std::size_t identifierSize = 7;
    const bool isOfApplication = event.number >= APPL_EVENT_SEVERE.number && event.number <= APPL_EVENT_INFO.number;
    if (isOfApplication && event.inserts.size() > 1) {
        const std::string identifier = event.inserts[1].substr(0, identifierSize);
        EventSet known;
        // The parsed set serves as a test of the identifier; the lookup goes by the identifier
        // itself. If either test fails, the rules for the event's number apply.
        if (admElIsOfApplication(identifier) && admElParseEvent(identifier, known))
            return admElReceiversOf(EventSource::node, sess.id, identifier);
    }
    return admElReceiversOf(EventSource::node, sess.id, nameOf(event.number));
}

// The text is composed from the decoded inserts, but the insert field is passed on as the bytes
// that the client sent, without conversion.
static void issue(const NodeSession& session, const Verb& verb, const ClientEvent& client)
{
    const SmSession& sess = session.sess;
    Event event;
    event.number = client.number;
    event.severity = client.severity;
    event.origin = EventOrigin::client;
    event.date = localDate();
    event.session = sess.sessNum;
    event.text = outElInOneLine(composed(client));
    event.node = sess.id;
    event.owner = sess.owner;
    event.method = sess.methodName;
    event.address = sess.peer.address;
    event.port = sess.peer.port;
    event.schedule = sess.schedule;
    event.domain = session.signOn.node.domain;
    event.insertCount = static_cast<std::uint16_t>(client.inserts.size());
    event.inserts = nodeTextOf(verb, vb::EventLog::inserts);
    outPutEvent(receiversOf(sess, client), event);
}

// ---- Counts for the summary ----------------------------------------------------------------------------------------

namespace
{
// Ties an event number to the places it updates. Pointers to members let one loop in count() serve
// all kinds of work.
struct WorkReport {
    std::uint16_t event;
    ObjectReport ClientReports::*report;
    ObjectCounts SmSession::*counts;
    std::uint32_t ObjectCounts::*failed;
};
} // namespace

// Adds the number in an event to the counts of the session's work.
static void count(NodeSession& session, const ClientEvent& event)
{
    // Restores share the session's backup counts and retrieves its archive counts. The direction
    // shows in the last column: failedIn for data sent to the server, failedOut for data fetched
    // from it.
    static constexpr WorkReport kinds[] = {
        {CLIENT_OBJECTS_ARCHIVED.number, &ClientReports::archive, &SmSession::archive, &ObjectCounts::failedIn},
        {CLIENT_OBJECTS_BACKED_UP.number, &ClientReports::backup, &SmSession::backup, &ObjectCounts::failedIn},
        {CLIENT_OBJECTS_RESTORED.number, &ClientReports::restore, &SmSession::backup, &ObjectCounts::failedOut},
        {CLIENT_OBJECTS_RETRIEVED.number, &ClientReports::retrieve, &SmSession::archive, &ObjectCounts::failedOut},
    };
    std::uint32_t objects = 0;
    if (event.inserts.empty()) return;
    std::string digits = event.inserts[0]; // a text for people: "1,234"
    std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
    // If there are no digits, or the number does not fit into 32 bits, from_chars leaves objects
    // at 0 and nothing is added.
    std::from_chars(digits.data(), digits.data() + digits.size(), objects);
    const Locked locked(session.sess.mutex);
    // The order of events matters. An examined count waits in the session until a work event
    // claims it, and a failed count goes to the work reported last. For example, 100 examined, 80
    // backed up and 5 failed give the backup report 100 and 80, and add 5 to backup.failedIn. A
    // failed count without earlier work is dropped.
    if (event.number == CLIENT_OBJECTS_EXAMINED.number) session.examined += objects;
    if (event.number == CLIENT_OBJECTS_FAILED.number && session.failed) *session.failed += objects;
    for (const WorkReport& kind : kinds) {
        if (event.number != kind.event) continue;
        ObjectReport& report = session.sess.reports.*kind.report;
        report.isGiven = true;
        report.affected += objects;
        report.examined += std::exchange(session.examined, 0);
        session.failed = &(session.sess.*kind.counts.*kind.failed);
    }
}

// An event that cannot be read is diagnosed and dropped, but the client still gets nodeOk, so a
// bad event does not fail its session's work.
int nodeDoEventLog(NodeSession& session, const Verb& verb)
{
    ClientEvent event;
    if (read(verb, event)) {
        count(session, event);
        issue(session, verb, event);
    } else {
        outDiagf(HERE, "Session %u: an event of node %s (number %u) cannot be read.~", session.sess.sessNum,
                 session.sess.id.c_str(), event.number);
    }
    return nodeOk;
}

static const NodeVerbs verbs{{VB_EventLog, NodeRule::always, nodeDoEventLog}};

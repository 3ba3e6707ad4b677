// Stores event rules, and finds the events of each receiver by applying all rules in order.
#include "accounts/eventrules.h"

#include "accounts/accounts.h"
#include "accounts/lock.h"
#include "db/datedrows.h"
#include "kernel/pattern.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "output/repository.h"
#include "platform/mutex.h"

// ---- Events --------------------------------------------------------------------------------------------------------

void EventSet::add(const EventSet& others)
{
    server |= others.server;
    client |= others.client;
}

void EventSet::remove(const EventSet& others)
{
    server &= ~others.server;
    client &= ~others.client;
}

// Looks for bits that the others have and this set lacks. An empty set is therefore covered by
// whatever set is asked.
bool EventSet::covers(const EventSet& others) const
{
    return (others.server & ~server).none() && (others.client & ~client).none();
}

namespace
{
struct ClientEvents { // for one type of client
    std::string_view prefix;
    std::size_t first, last;
    std::size_t place; // the first event's bit in ClientEventVector; fixed: sent
};
} // namespace
// The ranges follow each other in the bit vector without gaps: KYP has 150 events from bit 1000,
// so KYH begins at 1150. A changed range would move the places after it, which are sent.
static constexpr ClientEvents clientEvents[] = {{"KVJ", 4000, 4999, 0},    {"KYP", 3500, 3649, 1000},
                                                {"KYH", 5200, 5299, 1150}, {"KYT", 3000, 3999, 1250},
                                                {"KVW", 500, 599, 2250},   {"KVW", 600, 699, 2350}};
static constexpr std::size_t ownClientEvents = 1000;

bool admElIsOfApplication(std::string_view event)
{
    // Only the KVJ range begins at place 0, so this test leaves out the client's own events.
    const auto begins = [event](const ClientEvents& kind) { return kind.place > 0 && event.starts_with(kind.prefix); };
    return std::any_of(std::begin(clientEvents), std::end(clientEvents), begins);
}

std::string admElClientEventName(std::size_t place)
{
    // Adding 10,000 and cutting off the first digit pads the number to four digits. Place 2251
    // lies in the range from 2250, so 10,000 + 500 + 1 becomes 0501 and the name KVW0501.
    for (const ClientEvents& kind : clientEvents)
        if (place >= kind.place && place - kind.place <= kind.last - kind.first)
            return std::string(kind.prefix) + std::to_string(10'000 + kind.first + place - kind.place).substr(1);
    return {};
}

enum Severity { info, warning, error, severe, severityCount };
static constexpr std::string_view severityNames[] = {"INFO", "WARNING", "ERROR", "SEVERE"};

static EventSet findSeverity(char letter)
{
    constexpr std::size_t firstMessage = 14'000; // number of the first message for a client event
    EventSet events{outElSeverityVector({&letter, 1})};
    // Only the first 1000 client bits are looked up, so events of applications belong to no
    // severity.
    for (std::size_t i = 0; i < ownClientEvents; i++)
        events.client[i] = outMsgSeverity(static_cast<std::uint16_t>(firstMessage + i)) == letter;
    return events;
}

static const EventSet& eventsOfSeverity(int severity)
{
    // Built at the first call and kept. The order must be that of Severity, which is the index.
    static const EventSet all[severityCount] = {findSeverity('I'), findSeverity('W'), findSeverity('E'),
                                                findSeverity('S')};
    return all[severity];
}

static EventSet allEvents()
{
    EventSet events;
    events.server.set();
    events.client.set();
    return events;
}

bool admElParseEvent(std::string_view event, EventSet& events)
{
    constexpr std::size_t prefixSize = 3, identifierSize = 7;
    events = {};
    if (event == "ALL") events = allEvents();
    for (int severity = 0; severity < severityCount; severity++)
        if (event == severityNames[severity]) events = eventsOfSeverity(severity);
    // An identifier has seven characters, the last four of them digits. WARNING has seven, too,
    // but NING is not numeric, so it returns here with the events found above.
    if (event.size() != identifierSize || !strIsNumeric(event.substr(prefixSize))) return events.count() > 0;
    const std::uint64_t number = aToInt64(event.substr(prefixSize));
    if (event.starts_with("KVQ")) events.server.set(number);
    // KVW has two ranges, so the loop goes on after a prefix matches. KVW0650 fits the second and
    // sets bit 2350 + 650 - 600 = 2400, while KYH5300 fits none, sets no bit and is invalid.
    for (const ClientEvents& kind : clientEvents)
        if (event.starts_with(kind.prefix) && number >= kind.first && number <= kind.last)
            events.client.set(kind.place + number - kind.first);
    return events.count() > 0;
}

// ---- Rules in memory -----------------------------------------------------------------------------------------------

namespace
{
// A stored rule with its event, receiver and pattern already resolved, so that this work is done
// once for each load and not for each query.
struct KnownRule : EventRule {
    EventSet events{};
    int receiverNumber = receiverAny; // receiverAny: unknown
    std::string pattern{};            // for the name of the other server or the node
    bool isOwn() const { return partner == admElOwnEvents; }
};
using Rules = std::vector<KnownRule>;
using RulesPointer = std::shared_ptr<const Rules>; // replaced as a whole
} // namespace

static PkMutex mutex("event rules");
// A reader copies the pointer under the mutex and then walks the list without it. That works
// because a list is not changed once published: a new one takes its place, and the old one lives
// until its last reader is done.
static RulesPointer serverRules GUARDED_BY(mutex) = std::make_shared<Rules>();
static RulesPointer clientRules GUARDED_BY(mutex) = std::make_shared<Rules>();

// Rules for this server's own events share a table with those for other servers; isOwn tells them
// apart by the partner.
static const Table<EventRule>& tableOf(EventSource source)
{
    return source == EventSource::node ? clientEventRules : serverEventRules;
}

static RulesPointer rulesOf(EventSource source)
{
    // The table's address is the key under which refresh files a list in an AdmOwnView. A list
    // found there goes before the shared one.
    if (const RulesPointer own = admOwnValue<Rules>(&tableOf(source))) return own;
    const Locked lock(mutex);
    return source == EventSource::node ? clientRules : serverRules;
}

static void setRules(EventSource source, const RulesPointer& rules)
{
    const Locked lock(mutex);
    (source == EventSource::node ? clientRules : serverRules) = rules;
}

static KnownRule known(const EventRule& rule)
{
    KnownRule result{rule};
    (void)admElParseEvent(rule.event, result.events); // unknown events have no effect
    // An unknown receiver becomes receiverAny. As eventsFor is called only with numbers of single
    // receivers, such a rule stays listed but has no effect.
    result.receiverNumber = outElLookupReceiver(rule.receiver).value_or(receiverAny);
    result.pattern = encodePattern(rule.partner);
    return result;
}

std::vector<EventRule> admElRules(EventSource source)
{
    std::vector<EventRule> result;
    for (const KnownRule& rule : *rulesOf(source))
        if (rule.isOwn() == (source == EventSource::own)) result.push_back(rule);
    return result;
}

// ---- Events of a receiver ------------------------------------------------------------------------------------------

static EventSet defaultEvents(int receiver, EventSource source)
{
    EventSet errors = eventsOfSeverity(error);
    errors.add(eventsOfSeverity(severe));
    // What a receiver gets before the rules are applied. Receivers without a case start with
    // nothing, so rules alone can give them events.
    switch (receiver) {
    case receiverConsole:
    case receiverAdmin:
        return source == EventSource::own ? allEvents() : EventSet();
    case receiverActlog:
    case receiverEventServer:
        return allEvents();
    case receiverSyslog:
        return errors;
    default:
        return {};
    }
}

static EventSet eventsFor(int receiver, EventSource source, std::string_view partner)
{
    EventSet events = defaultEvents(receiver, source);
    if (source == EventSource::own && isStorageAgent()) return events; // the stored rules are for its server's messages
    // The order counts, as each rule changes the result of those before it. Enabling ALL and then
    // disabling INFO leaves INFO off; the other way round, it ends up on.
    for (const KnownRule& rule : *rulesOf(source)) {
        if (rule.receiverNumber != receiver || rule.isOwn() != (source == EventSource::own)) continue;
        if (!matchPattern(partner, rule.pattern)) continue;
        if (rule.operation)
            events.add(rule.events);
        else
            events.remove(rule.events);
    }
    return events;
}

EventSet admElEventsFor(int receiver, EventSource source, std::string_view partner)
{
    // Rules for own events have this name as their partner, so the pattern match in eventsFor
    // needs it. What the caller passed is ignored.
    if (source == EventSource::own) partner = admElOwnEvents;
    if (receiver != receiverAny) return eventsFor(receiver, source, partner);
    EventSet any;
    for (int one = 0; one < receiverAny; one++) any.add(eventsFor(one, source, partner));
    return any;
}

ReceiverSet admElReceiversOf(EventSource source, std::string_view partner, std::string_view event)
{
    EventSet wanted;
    if (!admElParseEvent(event, wanted)) return 0;
    ReceiverSet receivers = 0;
    // A receiver must get the whole wanted set. For a severity, one disabled event of it is enough
    // to leave the receiver out.
    for (int receiver = 0; receiver < receiverAny; receiver++)
        if (admElEventsFor(receiver, source, partner).covers(wanted)) receivers |= 1u << receiver;
    return receivers;
}

// Sets the bit vectors by which this server's own messages are distributed.
static void setOwnVectors()
{
    for (int receiver = 0; receiver < receiverAny; receiver++) {
        const EventVector events = admElEventsFor(receiver, EventSource::own).server;
        outElEnableVector(receiver, events);
        // The complement is passed as well, so that events which a former list of rules had
        // enabled are switched off.
        outElDisableVector(receiver, ~events);
    }
}

// A node's event vector: one bit for each event that its client must report. Clients must always report KVJ4991 to
// KVJ4994.
static std::vector<std::byte> clientVector(std::string_view node)
{
    (void)admElFollowServer(); // on failure uses the last known rules
    ClientEventVector events = admElEventsFor(receiverAny, EventSource::node, node).client;
    // In this range a place is the event's number less 4000. These bits are set after the rules
    // are applied, so no rule can clear them.
    for (std::size_t place = 991; place <= 994; place++) events.set(place);
    // The 1000 own events fill 125 bytes, with the highest bit of a byte first: place 10 is 0x80
    // shifted right by 2, thus 0x20 in byte 1.
    std::vector<std::byte> bytes(ownClientEvents / 8);
    for (std::size_t i = 0; i < ownClientEvents; i++)
        if (events[i]) bytes[i / 8] |= std::byte{0x80} >> (i % 8);
    return bytes;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

template <EventSource source> static TbRc refresh(TmTxnDesc* txn, const std::string&, AdmPublish& publish)
{
    TbRc rc;
    const auto rules = std::make_shared<Rules>();
    for (const EventRule& rule : tableOf(source).scan(txn, rc)) rules->push_back(known(rule));
    // The closure shares ownership of the list until it is called. Given a view, it files the list
    // only there; given null, it makes the list the shared one.
    publish = [rules](AdmOwnView* own) {
        if (own) {
            (*own)[&tableOf(source)][""] = rules;
            return;
        }
        setRules(source, rules);
        // Rules for own events are in the server table only, so a change of the node rules leaves
        // these vectors as they are.
        if (source == EventSource::server) setOwnVectors();
    };
    return rc;
}

template <EventSource source> static void follow(TmTxnDesc* txn, TbColumns, int)
{
    // What exactly has changed does not matter, as refresh reads the whole table again.
    admRefreshAtCommit(txn, refresh<source>, tableOf(source).name);
}

// Whether the new rule makes the older one ineffective.
static bool replaces(const KnownRule& rule, const KnownRule& older)
{
    // The operation is not compared: a later rule for the same events overrides the older one,
    // whether it enables or disables.
    if (rule.receiver != older.receiver || !rule.events.covers(older.events)) return false;
    if (rule.partner == older.partner) return true;
    // Rules for own events are applied apart from those for other servers. Without this line, a
    // new rule for * would delete them.
    if (older.isOwn()) return false;
    // An older rule with wildcards gives way only to * or to the same text: A* replaces AB, but
    // AB* stays beside it.
    return rule.partner == "*" || (!patternHasWildcards(older.pattern) && matchPattern(older.partner, rule.pattern));
}

AdmAnswer admElAddRule(TmTxnDesc* txn, EventSource source, EventRule rule)
{
    const Table<EventRule>& table = tableOf(source);
    // Held until the transaction ends, so that two new rules for the same table cannot both be
    // compared with the same old rows.
    if (const AdmAnswer answer =
            admLock(txn, source == EventSource::node ? LockType::clientEvents : LockType::serverEvents))
        return answer;
    const KnownRule added = known(rule);
    rule.date = localDate();
    TbRc rc;
    for (const EventRule& older : table.scan(txn, rc)) {
        rule.date = std::max(rule.date, older.date); // the new rule must be the newest, even if the clock was ahead
        if (!replaces(added, known(older))) continue;
        if (const TbRc failed = table.remove(txn, older)) return admAnswerOfTable(failed);
    }
    if (!rc) rc = tbInsertDated(txn, table, rule, &EventRule::date);
    return admAnswerOfTable(rc);
}

static AdmAnswer readRules()
{
    const TmTxn txn(HERE);
    if (!txn) return admServerAway;
    AdmPublish publishServers, publishClients;
    TbRc rc = refresh<EventSource::server>(txn, {}, publishServers);
    if (!rc) rc = refresh<EventSource::node>(txn, {}, publishClients);
    // Both tables are read before either list is published, so a failure leaves the two former
    // lists in use together.
    if (rc) return admAnswerOfTable(rc);
    publishServers(nullptr);
    publishClients(nullptr);
    return admOk;
}

AdmAnswer admElFollowServer() { return isStorageAgent() ? readRules() : admOk; }

int admElStartRules()
{
    // Following begins before the first load, so that a change made in between is not missed.
    tbFollow(serverEventRules.name, follow<EventSource::server>);
    tbFollow(clientEventRules.name, follow<EventSource::node>);
    outElOnClientVector(clientVector);
    return readRules();
}

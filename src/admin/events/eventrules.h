// Event rules: which receivers get which events of this server, of another server that passes its events on, or of a
// client's node. Each rule changes what the ones before it say. They are stored in tables and read from memory.
#pragma once

#include <bitset>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "command/admanswer.h"
#include "command/admtables.h"
#include "output/events.h"

class tmTxnDesc;

// The first 1000 are KVJ4000 to KVJ4999, behind them stand those of clients of applications.
using ClientEventVector = std::bitset<2500>;

struct EventSet {
    EventVector server{};
    ClientEventVector client{};
    void add(const EventSet& others);
    void remove(const EventSet& others);
    bool covers(const EventSet& others) const;
    std::size_t count() const { return server.count() + client.count(); }
};
// "ALL", a severity, or an identifier such as KVQ0984; in capitals. False: it is none of them.
[[nodiscard]] bool admElParseEvent(std::string_view event, EventSet& events);
bool admElIsOfApplication(std::string_view event);   // by its prefix, such as that of KYT3000
std::string admElClientEventName(std::size_t place); // its identifier; empty: no event has this place in a vector

// Whose events they are, and the table of the rules for them.
enum class EventSource { own, server, node };
inline constexpr const char* admElOwnEvents = "$$LOCALSERVER$$"; // stands for the partner in rules for own events

// What a receiver gets of this server or node. Receiver 11: what any of them gets, so what a client must report at all.
[[nodiscard]] EventSet admElEventsFor(int receiver, EventSource source, std::string_view partner = {});
// Those that get one event of a server or a node, by its identifier.
[[nodiscard]] ReceiverSet admElReceiversOf(EventSource source, std::string_view partner, std::string_view event);

std::vector<EventRule> admElRules(EventSource source); // the oldest first

// Stores a rule and removes those that say nothing any more beside it. It counts from the commit on.
[[nodiscard]] AdmAnswer admElAddRule(tmTxnDesc* txn, EventSource source, EventRule rule);

int admElStartRules(); // start step, behind the settings: the stored rules count from here on; 0 or an AdmAnswer
// For whoever needs the rules of this moment on a storage agent, whose server changes them. Elsewhere nothing is done.
[[nodiscard]] AdmAnswer admElFollowServer();

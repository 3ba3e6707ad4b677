// Event rules determine which receivers get which events of this server, of other servers, and of client nodes. Later
// rules change the result of earlier ones.
#pragma once

#include <bitset>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/answer.h"
#include "accounts/tables.h"
#include "output/events.h"

class TmTxnDesc;

// Bits 0 to 999 stand for the events KVJ4000 to KVJ4999, the other bits for events of applications.
using ClientEventVector = std::bitset<2500>;

struct EventSet {
    EventVector server{};
    ClientEventVector client{};
    void add(const EventSet& others);
    void remove(const EventSet& others);
    bool covers(const EventSet& others) const;
    std::size_t count() const { return server.count() + client.count(); }
};
// Reads "ALL", a severity, or an identifier such as KVQ0984, in capitals. False: invalid.
[[nodiscard]] bool admElParseEvent(std::string_view event, EventSet& events);
bool admElIsOfApplication(std::string_view event);   // according to its prefix
std::string admElClientEventName(std::size_t place); // the event of this bit in ClientEventVector; empty: none

enum class EventSource { own, server, node };
inline constexpr const char* admElOwnEvents = "$$LOCALSERVER$$"; // the partner in rules for this server's own events

// The events that a receiver (receiverAny: any of them) gets from the source. `partner`: the other server or the node.
[[nodiscard]] EventSet admElEventsFor(int receiver, EventSource source, std::string_view partner = {});
[[nodiscard]] ReceiverSet admElReceiversOf(EventSource source, std::string_view partner, std::string_view event);

std::vector<EventRule> admElRules(EventSource source); // the oldest first

// Stores a rule, and deletes rules that it makes ineffective. The rule applies after the commit.
[[nodiscard]] AdmAnswer admElAddRule(TmTxnDesc* txn, EventSource source, EventRule rule);

int admElStartRules(); // start step: loads the stored rules; 0 or an AdmAnswer
// On a storage agent, reads the present rules from its server.
[[nodiscard]] AdmAnswer admElFollowServer();

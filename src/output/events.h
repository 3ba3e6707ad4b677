// Event receivers: destinations for the server's messages and for events of clients and other servers.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/date.h"

class OutStreamDesc;

enum EventReceiver : int { // fixed: stored in tables and known to other servers
    receiverConsole = 0,
    receiverAdmin = 1, // consoles of administrators
    receiverActlog = 2,
    receiverFile = 3,
    receiverSnmp = 4,
    receiverUserExit = 7,
    receiverEventServer = 8,
    receiverSyslog = 9,
    receiverFileText = 10,
    receiverAny = 11, // active when any other receiver is
    receiverCount = 12,
};

using ReceiverSet = unsigned; // bit n: receiver n

ReceiverSet outGetEventReceivers(int number);
ReceiverSet outGetActiveReceivers();

enum class EventOrigin : std::uint8_t { client = 0, own = 4, server = 5 }; // fixed, sent to event receivers

struct Event {
    std::uint16_t number = 0;
    char severity = ' ';
    EventOrigin origin = EventOrigin::own;
    Date date;
    std::uint32_t session = 0;
    std::string text; // with the message identifier
    // Only in events of clients and other servers.
    std::string server, node, owner, method, address, port, schedule, domain;
    std::uint16_t insertCount = 0;
    std::string inserts;
};

// Passes the event to the running receivers of the set and to the open streams that catch it. Never waits.
void outPutEvent(ReceiverSet receivers, const Event& event);

// Sets the file of FILE or FILETEXT, or the library of USEREXIT. Empty: the receiver cannot be started.
void outSetEventReceiver(int receiver, const std::string& target);

// Starts a receiver, 3 to 10, which the caller then sets active. 1: no such receiver; -1: it runs already, or cannot be
// started. With `quiet` there is no message when no option defines the receiver.
[[nodiscard]] int outStartEventReceiver(int receiver, bool quiet, OutStreamDesc* out = nullptr);
void outEndEventReceiver(
    int receiver);                 // the receiver writes its remaining events and ends; the caller sets it inactive
bool outElIsRunning(int receiver); // also true while an ended receiver still writes its remaining events
int outEndReceiver(int receiver);  // for a failing receiver: ends it and logs that. 0, or -1: no such receiver

// For the commands that change the rules.
using EventVector = std::bitset<10000>;                        // a bit for each of the server's messages
std::optional<int> outElLookupReceiver(std::string_view name); // in capitals; ADMIN is never found
std::string_view outElReceiverName(int receiver);              // empty: there is no such receiver
EventVector outElSeverityVector(std::string_view letters);     // the messages with one of these severities: "ES"
void outElEnableVector(int receiver, const EventVector& events);
void outElDisableVector(int receiver, const EventVector& events);
void outElSetActive(int receiver, bool active);

// The events that a node's client must report, as a bit vector. The component with the rules for nodes registers the
// routine.
void outElOnClientVector(std::vector<std::byte> (*routine)(std::string_view node));
std::vector<std::byte> outElClientVector(std::string_view node);

// Sets the default rules. The message texts must be loaded.
void outElInit();
void outElStartReceivers();
void outElBeginAtStart(int receiver); // starts a receiver, sets it active, and logs that
// Lets the receivers write their remaining events, and ends them. After two seconds a stuck receiver is left behind.
void outElHalt(ReceiverSet receivers = (1u << receiverCount) - 1);

// Replaces line ends and other control characters in a text of a peer, so that it cannot forge lines in a log.
[[nodiscard]] std::string outElInOneLine(std::string text);

// Event receivers: who gets the server's messages and the events of clients and other servers. Each receiver that
// writes somewhere has a thread of its own: a slow or failing one holds up nobody, and only that one misses events.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/date.h"

class outStreamDesc;

enum EventReceiver : int { // fixed: stored in tables and known to other servers
    receiverConsole = 0,
    receiverAdmin = 1, // consoles of administrators; commands cannot name it
    receiverActlog = 2,
    receiverFile = 3,
    receiverSnmp = 4,
    receiverUserExit = 7,
    receiverEventServer = 8,
    receiverSyslog = 9,
    receiverFileText = 10,
    receiverAny = 11, // active when one of the others is; gets what one of them gets
    receiverCount = 12,
};

using ReceiverSet = unsigned; // bit n: receiver n

// The router asks these for every message. A message number is one of the server's own, 0 to 9999; all others have no
// rules and reach nobody by them. The rules for a client's events are applied by its session: here they only ask
// whether the receiver is active.
bool admIsEventEnabled(int receiver, bool clientEvent, int number);
ReceiverSet admGetEventReceivers(int number);
ReceiverSet admGetActiveReceivers(); // for events that bring their set of receivers along

enum class EventOrigin : std::uint8_t { client = 0, own = 4, server = 5 }; // fixed, sent to event receivers

struct Event {
    std::uint16_t number = 0;
    char severity = ' ';
    EventOrigin origin = EventOrigin::own;
    Date date;
    std::uint32_t session = 0;
    std::string text; // with its identifier
    // Of clients and other servers only.
    std::string server, node, owner, method, address, port, schedule, domain;
    std::uint16_t insertCount = 0;
    std::string inserts; // as the event brought them
};

// To those of the receivers that are begun, be it by a thread here or by an open stream. Never waits.
void admPutEvent(ReceiverSet receivers, const Event& event);

// The file of FILE and FILETEXT, the library of USEREXIT. Empty: the receiver is not set up.
void psSetEventReceiver(int receiver, const std::string& target);

// Begins to log events to one of the receivers 3 to 10. 0; -1: it runs already, cannot begin, which is said, or is not
// set up in the options, which is said unless quiet; 1: no such receiver. The caller marks it as active. What is wrong
// goes to the log, and to the stream if there is one.
[[nodiscard]] int psStartEventReceiver(int receiver, bool quiet, outStreamDesc* out = nullptr);
void psEndEventReceiver(int receiver); // for who marks it as inactive: it writes what it has, and gets no more
bool admElIsRunning(int receiver);     // one that has been ended runs until all of its events are written
int admEndReceiver(int receiver);      // for receivers that stop; says so. 0, or -1: there is no such receiver

// What the commands for events change. Each change is complete for every message that is issued after it.
using EventVector = std::bitset<10000>;                        // a bit for each of the server's messages
std::optional<int> admElLookupReceiver(std::string_view name); // in capitals; ADMIN is never found
std::string_view admElReceiverName(int receiver);              // empty: there is no such receiver
EventVector admElSeverityVector(std::string_view letters);     // the messages with one of these severities: "ES"
void admElEnableVector(int receiver, const EventVector& events);
void admElDisableVector(int receiver, const EventVector& events);
void admElSetActive(int receiver, bool active);

// Which of its events the client of a node shall report: the bits that it gets when it signs on. Empty until somebody
// who keeps rules for nodes gives the routine that knows.
void admElOnClientVector(std::vector<std::byte> (*routine)(std::string_view node));
std::vector<std::byte> admElClientVector(std::string_view node);

// The defaults, as soon as the texts of the messages are loaded. Until then messages reach receivers 0, 1 and 2.
void admElInit();
void admElStartReceivers();           // those that the options set up; what keeps one from it is said
void admElBeginAtStart(int receiver); // one more of them
// Writes what the receivers still hold, and ends them; a stuck one is left behind after a moment.
void admElHalt(ReceiverSet receivers = (1u << receiverCount) - 1);

// What peers say, in one line: nobody shall be able to write lines of his own into a log.
[[nodiscard]] std::string admElInOneLine(std::string text);

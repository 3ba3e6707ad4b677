// The writer of an event receiver, on its own thread, so it may wait.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "output/events.h"

class EventWriter
{
public:
    virtual ~EventWriter() = default;
    virtual std::string write(const Event& event) = 0; // empty, or the reason why the event was not written
};

// Starts the receiver's thread. False: the receiver runs already, or no thread can be started.
[[nodiscard]] bool beginReceiver(int receiver, std::unique_ptr<EventWriter> writer);

// Sleeps before a writer tries again. True: the receiver is to end.
[[nodiscard]] bool sleepUnlessEnded(int receiver, std::uint32_t milliseconds);

// Opens the target that the options name. Null: the options name none, or `reason` has the error.
using OpenReceiver = std::unique_ptr<EventWriter>(const std::string& target, std::string& reason);
OpenReceiver openFileReceiver, openFileTextReceiver, openSyslogReceiver, openUserExitReceiver;

struct ReceiverType {
    std::string_view name;
    OpenReceiver* open; // null: the receiver has no writer
};
extern ReceiverType receiverTypes[receiverCount]; // by receiver number

// Registers how a receiver is opened. To be called before the start.
inline bool serveReceiver(int receiver, OpenReceiver* open)
{
    receiverTypes[receiver].open = open;
    return true;
}

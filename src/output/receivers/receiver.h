// How one event receiver writes its events. Each runs on a thread of its own, so it may wait; what it cannot write is
// counted and told for it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "output/events.h"

class EventWriter
{
public:
    virtual ~EventWriter() = default;
    virtual std::string write(const Event& event) = 0; // empty, or why the event could not be written
};

// Gives a receiver its thread. False: it runs already, or there is no thread for it, which is said.
[[nodiscard]] bool beginReceiver(int receiver, std::unique_ptr<EventWriter> writer);

// For a writer that waits before it tries again. True: at once, because the receiver has been told to end.
[[nodiscard]] bool restUnlessEnded(int receiver, std::uint32_t milliseconds);

// Opens what a receiver writes to, as the options name it. Null: they don't, or the reason tells what is wrong.
using OpenReceiver = std::unique_ptr<EventWriter>(const std::string& target, std::string& reason);
OpenReceiver openFileReceiver, openFileTextReceiver, openSyslogReceiver, openUserExitReceiver;

struct ReceiverType {
    std::string_view name;
    OpenReceiver* open; // none: it is served elsewhere, or nobody can set it up yet
};
extern ReceiverType receiverTypes[receiverCount]; // by the receiver's number

// For receivers that need sessions: their components say before the start how they are opened.
inline bool serveReceiver(int receiver, OpenReceiver* open)
{
    receiverTypes[receiver].open = open;
    return true;
}

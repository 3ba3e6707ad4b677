// The activity log: messages of this server, and events from clients and other servers, as rows of a table. A thread
// that issues a message never waits for the log.
#pragma once

#include <cstdint>

// Opens the log's stream, which keeps messages until the log starts.
void admOpenActivityLog();
int admStartActivityLog(); // start step; 0, or -1 after a message
void admHaltActivityLog(); // stores the remaining messages and ends the log

struct ActivityLogSize {
    bool operator==(const ActivityLogSize&) const = default;
    std::uint64_t entries = 0, bytes = 0;
};
ActivityLogSize admGetActivityLogSize();

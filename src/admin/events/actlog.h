// The activity log: messages of this server, and events from clients and other servers, as rows of a table. A thread
// that issues a message never waits for the log. After a power failure only the last moments are missing.
#pragma once

#include <cstdint>

// Called as early as possible: from here on messages are kept until the log starts.
void admOpenActivityLog();
int admStartActivityLog(); // start step, after the settings; 0 or -1
void admHaltActivityLog(); // returns when all earlier messages are stored

struct ActivityLogSize {
    bool operator==(const ActivityLogSize&) const = default;
    std::uint64_t entries = 0, bytes = 0;
};
ActivityLogSize admGetActivityLogSize();

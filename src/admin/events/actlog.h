// The activity log: what the server has said, and what clients and other servers have told it, as rows of a table.
// Whoever issues a message never waits for it. What comes in the last moment before a power failure can be missing, but
// nothing else is.
#pragma once

#include <cstdint>

// As early as messages can be issued: from here on they are kept for the log, which gets them when it starts.
void admOpenActivityLog();
int admStartActivityLog(); // start step, behind the settings; 0 or -1
void admHaltActivityLog(); // everything that was issued before is in the log when this returns

struct ActivityLogSize {
    bool operator==(const ActivityLogSize&) const = default;
    std::uint64_t entries = 0, bytes = 0;
};
ActivityLogSize admGetActivityLogSize();

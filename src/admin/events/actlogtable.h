// The rows of the activity log, as its own thread changes them, and the figures of its size, which change in the same
// transactions. Whoever else changes rows does not count them: figures that cannot be right are counted anew.
#pragma once

#include <vector>

#include "admin/events/actlog.h"
#include "command/admtables.h"
#include "output/stream.h"

// Makes entries of what a stream holds: one for each line, or for a message. Marks and the server's own events make
// none.
void admAddLogEntries(const StreamRecord& record, std::vector<LogEntry>& entries);

class ActivityLogTable
{
public:
    [[nodiscard]] int open(); // TbRc
    // Gives them their places; all or none. TbRc: tbNoDbSpace also when others need the room that is left.
    [[nodiscard]] int add(std::vector<LogEntry>& entries);
    bool deleteOld(); // a small part of what is older than log and summary are kept; true: there is more

private:
    struct Limits {            // what is kept
        Date log{}, summary{}; // everything from here on
        std::uint64_t megabytes = UINT32_MAX;
        bool operator==(const Limits&) const = default;
    };
    static Limits limitsNow();
    int deleteSome(const Limits& limits, unsigned& count);
    void tellBegin(const Limits& limits, const ActivityLogSize& before) const;
    void use(const ActivityLogSize& changed);

    ActivityLogSize size;
    Date lastDate; // of the last entry, with its sequence
    std::uint16_t lastSequence = 0;

    Limits reached; // by the last complete deletion
    bool isDeleting = false;
    unsigned deleted = 0;           // since it began
    Limits failed;                  // those that could not be reached
    std::uint64_t restsUntilNs = 0; // while they stay the same
};

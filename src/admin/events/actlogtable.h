// The rows of the activity log, and its recorded size, which is changed in the same transactions. If the size is
// found to be wrong, the entries are counted again.
#pragma once

#include <vector>

#include "admin/events/actlog.h"
#include "command/admtables.h"
#include "output/stream.h"

// Makes entries of a record: one per line or message. Marks, and the server's own events, make none.
void admAddLogEntries(const StreamRecord& record, std::vector<LogEntry>& entries);

class ActivityLogTable
{
public:
    [[nodiscard]] int open(); // TbRc
    // Adds all entries or none, and numbers them. TbRc: tbNoDbSpace also if other work needs the remaining space.
    [[nodiscard]] int add(std::vector<LogEntry>& entries);
    bool deleteOld(); // deletes some entries that exceed the limits; true: there may be more

private:
    struct Limits {            // the limits of the log
        Date log{}, summary{}; // the oldest dates to be kept
        std::uint64_t megabytes = UINT32_MAX;
        bool operator==(const Limits&) const = default;
    };
    static Limits limitsNow();
    int deleteSome(const Limits& limits, unsigned& count);
    void tellBegin(const Limits& limits, const ActivityLogSize& before) const;
    void use(const ActivityLogSize& changed);

    ActivityLogSize size;
    Date lastDate; // date of the last entry
    std::uint16_t lastSequence = 0;

    Limits reached; // the limits at the last complete deletion
    bool isDeleting = false;
    unsigned deleted = 0;           // entries deleted since this deletion began
    Limits failed;                  // limits that could not be reached
    std::uint64_t restsUntilNs = 0; // pause after a failure, unless the limits change
};

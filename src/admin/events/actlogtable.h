// The table of the activity log, and the log's size, which is stored with every change.
#pragma once

#include <vector>

#include "accounts/tables.h"
#include "admin/events/actlog.h"
#include "output/stream.h"

// Converts a record of the log's stream, and appends the result to `entries`.
void admAddLogEntries(const StreamRecord& record, std::vector<LogEntry>& entries);

class ActivityLogTable
{
public:
    [[nodiscard]] TbRc open(); // reads the stored size of the log
    // Adds all entries or none. tbNoDbSpace: the remaining space is left for other work.
    [[nodiscard]] TbRc add(std::vector<LogEntry>& entries);
    bool deleteOld(); // deletes some entries that exceed the limits; true: there may be more

private:
    struct Limits {
        Date log{}, summary{}; // log entries and activity summaries from before these dates are deleted
        std::uint64_t megabytes = UINT32_MAX;
        bool operator==(const Limits&) const = default;
    };
    static Limits limitsNow();
    TbRc deleteSome(const Limits& limits, unsigned& count);
    void tellBegin(const Limits& limits, const ActivityLogSize& before) const;
    void use(const ActivityLogSize& changed);

    ActivityLogSize size;
    Date lastDate;
    std::uint16_t lastSequence = 0;

    Limits reached; // the limits at the last complete deletion
    bool isDeleting = false;
    unsigned deleted = 0;           // rows deleted since this deletion began
    Limits failed;                  // limits that could not be reached
    std::uint64_t restsUntilNs = 0; // pause after a failure
};

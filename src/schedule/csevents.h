// Events: what became of the windows of schedules. If no event is stored for a window, the clock tells its status.
#pragma once

#include <map>
#include <set>
#include <tuple>
#include <vector>

#include "accounts/answer.h"
#include "kernel/message.h"
#include "schedule/cstables.h"

inline constexpr std::int32_t csMissed = -99; // the result of missed and severed events

struct EventStatusRow {
    EventStatus status;
    const char* text; // in the SQL table
    Message<> word;
    int code; // the number by which programs know the status
};
const EventStatusRow& csStatusRow(EventStatus status); // an unknown status has a row, too
inline Message<> csStatusWord(EventStatus status) { return csStatusRow(status).word; }
Message<> csReason(const ScheduleEvent& event);

struct EventQuestion {
    std::string domains = "*", schedules = "*"; // from encodePattern
    Date begin{}, end{};                        // a window must start between these dates
    std::set<std::uint32_t> nodes{};            // empty: all
    bool ofClients = true, ofServer = true;
};
struct ShownEvent : ScheduleEvent {
    bool hasRow = false;
    std::string nodeName{};
};

// Gives events one after another: first the events of nodes that no longer have the schedule, then the windows since
// each schedule's last change, by their start.
class CsEventWalk
{
public:
    CsEventWalk(TmTxnDesc* txn, EventQuestion question);
    [[nodiscard]] TbRc next(ShownEvent& event); // tbNotFound: there are no more events

private:
    TbRc readGroup();
    TbRc readSchedules();
    TbRc readWindow();
    void plan(const Schedule& schedule, Date after);
    bool fits(const std::string& domain, const std::string& schedule, std::uint32_t node) const;
    void take(ShownEvent event);

    TmTxnDesc* const txn;
    const EventQuestion question;
    const Date now, deletedBefore;
    enum { others, all, over } phase = others; // others: events of nodes that no longer have the schedule
    ScheduleEvent group{};                     // node and schedule that were read last
    struct Plan {
        Schedule schedule;
        Date deadline; // the end of the next window
    };
    std::map<std::tuple<Date, std::string, std::string>, Plan> plans; // by the begin of the next window
    std::vector<ShownEvent> ready;                                    // events to be given next, in reverse order
};

enum CsEventKinds : unsigned { csClientEvents = 1, csServerEvents = 2, csAllEvents = 3 };
// Deletes the events of past windows begun before the date, in its own transactions. admInternal: a deletion runs.
[[nodiscard]] AdmAnswer csDelEventRecords(Date before, unsigned kinds, std::uint32_t& count);
bool csIsDeletingEvents();

/*
 * Lists the events of schedules, recorded or computed, and deletes old ones. CsEventWalk hands out
 * one event per call of next: first recorded events whose node is no longer associated with the
 * schedule, then the windows of existing schedules in order of time, each joined with its recorded
 * row if there is one. csDelEventRecords goes through the same groups of node and schedule,
 * deletes in small transactions and finally notes the date in the settings. The walk reads that
 * date to tell a missed window from one whose record may have been deleted.
 */
#include "schedule/csevents.h"

#include <atomic>

#include "accounts/accounts.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "schedule/csmanager.h"
#include "schedule/csplan.h"
#include "schedule/cssession.h"
#include "schedule/cssettings.h"
#include "schedule/cswindow.h"

const EventStatusRow& csStatusRow(EventStatus status)
{
    static constexpr EventStatusRow rows[] = {
        {EventStatus::started, "Started", RESP_EVENT_STARTED, 1},
        {EventStatus::restarted, "Restarted", RESP_EVENT_RESTARTED, 2},
        {EventStatus::missed, "Missed", RESP_EVENT_MISSED, 3},
        {EventStatus::severed, "Severed", RESP_EVENT_SEVERED, 4},
        {EventStatus::failed, "Failed", RESP_EVENT_FAILED, 5},
        {EventStatus::completed, "Completed", RESP_EVENT_COMPLETED, 6},
        {EventStatus::failedForGood, "Failed - no restart", RESP_EVENT_FAILED_NORESTART, 5},
        {EventStatus::inProgress, "In Progress", RESP_EVENT_IN_PROGRESS, 10},
        {EventStatus::future, "Future", RESP_EVENT_FUTURE, 7},
        {EventStatus::pending, "Pending", RESP_PENDING, 8},
        {EventStatus::uncertain, "Uncertain", RESP_UNCERTAIN, 9},
        {EventStatus{}, "(?)", RESP_UNKNOWN, -9999},
    };
    // The last row is the end mark: a status that is not in the table stops there and gets "(?)",
    // so it must stay last.
    const auto* row = std::begin(rows);
    while (row->status != status && row->status != EventStatus{}) row++;
    return *row;
}

static Message<> reasonOfCommand(int result)
{
    static constexpr Message<> words[] = {RESP_REASON_OK,
                                          RESP_REASON_1,
                                          RESP_REASON_UNKNOWN,
                                          RESP_REASON_SYNTAX,
                                          RESP_REASON_ERROR,
                                          RESP_REASON_NOMEMORY,
                                          RESP_REASON_NOLOG,
                                          RESP_REASON_NODB,
                                          RESP_REASON_NOSTORAGE,
                                          RESP_REASON_NOAUTH,
                                          RESP_REASON_EXISTS,
                                          RESP_REASON_NOTFOUND,
                                          RESP_REASON_INUSE,
                                          RESP_REASON_ISREFERENCED,
                                          RESP_REASON_NOTAVAILABLE,
                                          RESP_REASON_IOERROR,
                                          RESP_REASON_NOTXN,
                                          RESP_REASON_NOLOCK,
                                          RESP_REASON_18,
                                          RESP_REASON_NOTHREAD,
                                          RESP_REASON_20};
    static constexpr int invalidAdmin = 25;
    // 25 lies beyond the table, whose last index is 20, and so needs its own test.
    if (result == invalidAdmin) return RESP_REASON_NOAUTH;
    // The cast turns a negative result into a very large number, so that -1 as well as 21 gives
    // RESP_REASON_ERROR and does not index the table.
    return static_cast<unsigned>(result) < std::size(words) ? words[result] : RESP_REASON_ERROR;
}

Message<> csReason(const ScheduleEvent& event)
{
    // The number means different things: for the server's own node it is the return code of a
    // command, for a client one of its results 0, 4, 8 or 12.
    if (event.node == csServerNode) return reasonOfCommand(event.result);
    switch (event.result) {
    case 0:
        return RESP_CLIENT_RESULT_0;
    case 4:
        return RESP_CLIENT_RESULT_4;
    case 8:
        return RESP_CLIENT_RESULT_8;
    case 12:
        return RESP_CLIENT_RESULT_12;
    default:
        return RESP_EVENT_FAILED;
    }
}

// ---- Groups: the events of one node and one schedule ---------------------------------------------------------------

static TbRc nextGroup(TmTxnDesc* txn, ScheduleEvent& group) // tbNotFound: there are no more groups
{
    // group is overwritten while the scan is still open, so the key is built from a copy.
    const ScheduleEvent last = group;
    const TbColValue key[] = {last.node, last.domain, last.schedule};
    TbRc rc;
    // The scan starts behind all rows that share the key's three columns, so its first row belongs
    // to the next group. As the position is a key and not an open scan, the caller may delete the
    // group between two calls. An empty group starts at the beginning.
    for (const ScheduleEvent& row : scheduleEvents.scanBetween(txn, rc, {key, {}, true})) {
        group = row;
        return tbOk;
    }
    return rc ? rc : tbNotFound;
}

static TbRc readEvents(TmTxnDesc* txn, const ScheduleEvent& group, std::vector<ScheduleEvent>& events)
{
    TbRc rc;
    for (const ScheduleEvent& row : scheduleEvents.scan(txn, rc, group.node, group.domain, group.schedule))
        events.push_back(row);
    return rc;
}

// ---- The walk ------------------------------------------------------------------------------------------------------

CsEventWalk::CsEventWalk(TmTxnDesc* txn, EventQuestion question)
    : txn(txn), question(std::move(question)), now(localDate()), deletedBefore(csGetSettings().eventsDeletedBefore)
{
}

TbRc CsEventWalk::next(ShownEvent& event)
{
    // A group or window may yield no event that fits, so reading goes on until there is one or the
    // phases are used up.
    while (ready.empty()) {
        if (phase == over) return tbNotFound;
        const TbRc rc = phase == others ? readGroup() : readWindow();
        if (rc == tbNotFound && phase == others) {
            phase = all;
            if (const TbRc failed = readSchedules()) return failed;
        } else if (rc == tbNotFound) {
            phase = over;
        } else if (rc) {
            return rc;
        }
    }
    // Events are taken from the back, which is why readGroup and readWindow fill ready in reverse
    // order.
    event = std::move(ready.back());
    ready.pop_back();
    return tbOk;
}

bool CsEventWalk::fits(const std::string& domain, const std::string& schedule, std::uint32_t node) const
{
    const bool isOfServer = node == csServerNode;
    // An empty set of nodes means no restriction. The set applies to client nodes; the server's
    // own events depend on ofServer.
    if (isOfServer ? !question.ofServer : !question.ofClients) return false;
    if (!isOfServer && !question.nodes.empty() && !question.nodes.contains(node)) return false;
    return matchPattern(domain, question.domains) && matchPattern(schedule, question.schedules);
}

static EventStatus statusOf(const ShownEvent& event, Date now, Date deletedBefore)
{
    if (event.hasRow) {
        if (csIsInterrupted(event)) return EventStatus::severed;
        const bool isLate = event.node != csServerNode && event.isOpen() && now > event.deadline;
        return isLate && !csIsSchedOpRunning(event) ? EventStatus::inProgress : event.status;
    }
    // For a window from 10:00 to 11:00 without a row: future at 09:00, pending at 10:30. At 11:00
    // it is over.
    if (now < event.start) return EventStatus::future;
    if (now < event.deadline) return EventStatus::pending;
    // If the window began before the date of the last deletion, its row may have been deleted, so
    // it cannot be called missed.
    return event.start < deletedBefore ? EventStatus::uncertain : EventStatus::missed;
}

void CsEventWalk::take(ShownEvent event)
{
    const auto node = event.node == csServerNode ? nullptr : nodeDirectory.find(event.node);
    if (!node && event.node != csServerNode) return; // the node has just been removed
    event.nodeName = node ? node->name : csServerNodeName;
    // now was read when the walk was created, so its events are compared with the same moment.
    event.status = statusOf(event, now, deletedBefore);
    ready.push_back(std::move(event));
}

TbRc CsEventWalk::readGroup()
{
    if (const TbRc rc = nextGroup(txn, group)) return rc;
    if (!fits(group.domain, group.schedule, group.node)) return tbOk;
    Association association{group.domain, group.schedule, group.node};
    TbRc rc = associations.fetch(txn, association);
    // With tbOk the association exists, and readWindow will show the events; showing them here as
    // well would double them.
    if (rc != tbNotFound) return rc;
    std::vector<ScheduleEvent> events;
    rc = readEvents(txn, group, events);
    for (auto event = events.rbegin(); event != events.rend(); ++event)
        if (event->start >= question.begin && event->start <= question.end) take({*event, true});
    return rc;
}

// Adds the schedule's next window that closes after the date, if it begins within the time that is asked for.
void CsEventWalk::plan(const Schedule& schedule, Date after)
{
    ScheduleWindow window = csComputeNextExecution(schedule, after);
    // A window that began too early is replaced by the one after it: if the question begins at
    // 12:00 and the window runs from 11:00 to 13:00, the next one that closes after 13:00 is
    // taken.
    if (!window.isNone() && window.start < question.begin) window = csComputeNextExecution(schedule, window.deadline);
    if (!window.isNone() && window.start <= question.end)
        plans.emplace(std::tuple(window.start, schedule.domain, schedule.name), Plan{schedule, window.deadline});
}

// Plans only windows since the last change of each schedule: earlier windows cannot be computed any more.
TbRc CsEventWalk::readSchedules()
{
    TbRc rc;
    for (const Schedule& schedule : schedules.scan(txn, rc)) {
        const bool isWanted = schedule.isServerCommand() ? question.ofServer : question.ofClients;
        if (isWanted && matchPattern(schedule.domain, question.domains) &&
            matchPattern(schedule.name, question.schedules))
            plan(schedule, std::max(question.begin, schedule.changed));
    }
    return rc;
}

TbRc CsEventWalk::readWindow()
{
    // plans holds at most one window for each schedule, sorted by start, so the first entry is the
    // earliest one left.
    if (plans.empty()) return tbNotFound;
    const Date start = std::get<0>(plans.begin()->first);
    // The plan is moved out before erase destroys the entry; the schedule is needed again for its
    // next window.
    const auto [schedule, deadline] = std::move(plans.begin()->second);
    plans.erase(plans.begin());
    std::vector<Association> nodes;
    TbRc rc;
    // A node that was associated only after the window had closed had no part in it.
    for (const Association& one : associations.scanBackwards(txn, rc, schedule.domain, schedule.name))
        if (one.since < deadline && fits(one.domain, one.schedule, one.node)) nodes.push_back(one);
    for (const Association& one : nodes) {
        ShownEvent event{{one.node, one.domain, one.schedule, start}};
        if (rc) return rc;
        // A missing row is normal: the node has not reported, and the deadline comes from the
        // plan, since no row supplies it.
        rc = scheduleEvents.fetch(txn, event);
        event.hasRow = rc == tbOk;
        if (!event.hasRow) event.deadline = deadline;
        if (rc == tbNotFound) rc = tbOk;
        take(std::move(event));
    }
    // Puts the following window of the same schedule in line. A window that never closes has no
    // successor, and plan adds none that begins after the end of the question, so the walk comes
    // to an end.
    if (!deadline.isForever()) plan(schedule, deadline);
    return rc;
}

// ---- Deletion ------------------------------------------------------------------------------------------------------

static std::atomic<bool> isDeleting;
bool csIsDeletingEvents() { return isDeleting; }

// Deletes the old events of one node and schedule. If these are locked, they stay.
static AdmAnswer deleteGroup(const ScheduleEvent& group, Date before, std::uint32_t& count)
{
    const Date now = localDate();
    TmTxn txn(HERE);
    // The lock is not waited for. A group in use counts as done and is left for a later deletion.
    if (csLockWindow(txn, group.domain, group.schedule, group.node, false) != admOk) return admOk;
    std::vector<ScheduleEvent> events;
    TbRc rc = readEvents(txn, group, events);
    std::uint32_t deleted = 0;
    for (const ScheduleEvent& event : events) {
        // Stops at the first event that is too new, which relies on the rows coming in order of
        // start.
        if (rc || event.start >= before) break;
        // An event that began before the date stays while its window is still open: with a
        // deadline tomorrow, it is not deleted today.
        if (event.deadline >= now) continue;
        rc = scheduleEvents.remove(txn, event);
        deleted++;
    }
    if (rc) return admAnswerOfTable(rc);
    if (!deleted) return admOk;
    const AdmAnswer answer = admAnswerOfTxn(txn.end());
    // Counted after the commit, so that the total covers only events that are really gone.
    if (!answer) count += deleted;
    return answer;
}

static AdmAnswer noteDeletion(Date before)
{
    TmTxn txn(HERE);
    SchedulerSettings settings;
    if (const AdmAnswer answer = csGetSettingsForChange(txn, settings)) return answer;
    const Date now = localDate();
    Date& last = settings.eventsDeletedBefore; // a date after now is from a clock that was ahead
    // The date does not go back for an older request: with 1 May noted, a deletion before 1 April
    // leaves 1 May. Only a date that lies after now is reset to now.
    last = last > now ? now : std::max(last, before);
    const TbRc rc = schedulerSettings.update(txn, settings, &SchedulerSettings::eventsDeletedBefore);
    return rc ? admAnswerOfTable(rc) : admAnswerOfTxn(txn.end());
}

static AdmAnswer deleteEvents(Date before, unsigned kinds, std::uint32_t& count)
{
    for (ScheduleEvent group;;) {
        // The temporary transaction ends with this statement, so deleteGroup starts its own with
        // none left open here.
        const TbRc rc = nextGroup(TmTxn(HERE), group);
        // The date is noted only when the groups have been gone through; after an error it stays
        // as it was, though events may already be deleted.
        if (rc == tbNotFound) return noteDeletion(before);
        if (rc) return admAnswerOfTable(rc);
        if (!(kinds & (group.node == csServerNode ? csServerEvents : csClientEvents))) continue;
        if (const AdmAnswer answer = deleteGroup(group, before, count)) return answer;
    }
}

AdmAnswer csDelEventRecords(Date before, unsigned kinds, std::uint32_t& count)
{
    // exchange sets the flag and tells in one step whether it was set before, so of two
    // simultaneous calls one is turned away.
    if (isDeleting.exchange(true)) return admInternal;
    const AdmAnswer answer = deleteEvents(before, kinds, count);
    // deleteEvents reports failures by its return value, so the flag is cleared after those too.
    isDeleting = false;
    return answer;
}

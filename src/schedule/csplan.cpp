// Changes the nodes of schedules, and the plan. A node has at most one entry in the plan for each schedule.
#include "schedule/csplan.h"

#include "accounts/admin.h"
#include "command/scripts.h"
#include "schedule/cs_private.h"
#include "schedule/csmanager.h"
#include "schedule/cswindow.h"

// Keeps three things in step inside the caller's transaction: which nodes a schedule has, the
// window planned for each of them, and the events that show which windows are used up. Giving a
// node a schedule drops its old plan entry, then csAddPendingEntry walks through the windows and
// passes over those whose event is used. Taking a node away removes its plan entry too, and
// deleting a schedule first removes its nodes. Nothing here commits: a failed step returns its
// code and leaves earlier changes to the caller. Any lock result other than granted becomes
// admLockConflict.
AdmAnswer csLock(TmTxnDesc* txn, LockType lock, std::string_view name, LockMode mode, bool waits)
{
    return tmLock(HERE, txn, lock, 0, name, mode, waits) == lockGranted ? admOk : admLockConflict;
}

AdmAnswer csLockSchedule(TmTxnDesc* txn, const std::string& domain, const std::string& schedule)
{
    // Uses the same lock name as csLockWindow, so changes of a schedule and work with its windows
    // meet on one lock.
    return csLock(txn, LockType::schedule, domain + "." + schedule);
}

AdmAnswer csLockWindow(TmTxnDesc* txn, const std::string& domain, const std::string& schedule, std::uint32_t node,
                       bool waits)
{
    // Client nodes share the schedule's lock, so several can begin or report runs at once, and
    // each then locks its own number exclusively. The server takes no second lock, so it needs the
    // schedule's lock exclusively.
    const LockMode mode = node == csServerNode ? LockMode::exclusive : LockMode::shared;
    if (const AdmAnswer answer = csLock(txn, LockType::schedule, domain + "." + schedule, mode, waits)) return answer;
    return node == csServerNode
               ? admOk
               : csLock(txn, LockType::scheduledNode, std::to_string(node), LockMode::exclusive, waits);
}

// ---- The plan ------------------------------------------------------------------------------------------------------

// Whether the window is used up. Interrupted work can begin again, a server command only once.
static bool isUsed(const ScheduleEvent& event)
{
    if (event.node != csServerNode) return event.hasEnded();
    // A server command's window is free again only while its event is interrupted and still says
    // `started`. With any other status, such as `restarted`, a further interruption does not free
    // it.
    return !csIsInterrupted(event) || event.status != EventStatus::started;
}

// Finds the previous window, if its work has not ended and this is not logged yet.
static TbRc findUnreported(TmTxnDesc* txn, const ScheduleEvent& before, std::optional<Date>& unreported)
{
    ScheduleEvent event = before;
    const TbRc rc = scheduleEvents.fetch(txn, event);
    if (rc == tbOk && event.isOpen() && !event.isNoted) unreported = event.start;
    // Without an event for the previous window there is nothing to report, which is no error.
    return rc == tbNotFound ? tbOk : rc;
}

// Whether an event does not count: the clock was ahead, or an hour is repeated in autumn.
static bool isVoid(const Schedule& schedule, const ScheduleEvent& event, Date now)
{
    static constexpr std::int64_t unnoticedSeconds = 2 * 3600;
    if (event.status == EventStatus::missed) return true;
    if (schedule.periodUnits == TimeUnit::once || (event.node != csServerNode && !event.hasEnded())) return false;
    // For a daily schedule at 12:00, an event that starts at 13:30 still counts, and one at 14:30
    // is void. So when the clock goes back from 03:00 to 02:00, a daily run of 02:30 is not
    // repeated, but a schedule that runs several times a day has its 02:30 window again.
    return event.start > (csRunsSeveralTimesADay(schedule) ? now : addSeconds(now, unnoticedSeconds));
}

static TbRc fetchUnlessVoid(TmTxnDesc* txn, const Schedule& schedule, ScheduleEvent& event, Date now)
{
    const TbRc rc = scheduleEvents.fetch(txn, event);
    if (rc || !isVoid(schedule, event, now)) return rc;
    // Once the void event is deleted, tbNotFound makes the window look unused, so that
    // csAddPendingEntry can plan it.
    const TbRc failed = scheduleEvents.remove(txn, event);
    return failed ? failed : tbNotFound;
}

TbRc csAddPendingEntry(TmTxnDesc* txn, const Schedule& schedule, std::uint32_t node, Date last)
{
    const Date now = localDate();
    ScheduleEvent event{node, schedule.domain, schedule.name};
    ScheduleWindow window = now > schedule.expiration ? ScheduleWindow{} : csComputeNextExecution(schedule, now);
    // Each step searches from the deadline of the window just rejected. If the 08:00 window has a
    // completed event and the 09:00 window has none, the loop stops at 09:00 with `last` at 08:00.
    for (; !window.isNone(); window = csComputeNextExecution(schedule, window.deadline)) {
        event.start = window.start;
        const TbRc rc = fetchUnlessVoid(txn, schedule, event, now);
        // Stops at a window without an event, or with one that allows another run. Other table
        // errors end the search in the next line.
        if (rc == tbNotFound || (!rc && !isUsed(event))) break;
        if (rc) return rc;
        last = window.start;
    }
    // A schedule that has expired or has no further window leaves the node without a plan entry;
    // this counts as success.
    if (window.isNone()) return tbOk;
    PendingEntry entry{node, window.start, schedule.domain, schedule.name, schedule.priority, window.deadline};
    // The event is reused as a key for the previous window. If that window's work is still open,
    // its start goes into the new entry as `unreported`.
    event.start = last;
    const TbRc rc = last.isNone() ? tbOk : findUnreported(txn, event, entry.unreported);
    return rc ? rc : pendingEntries.insert(txn, entry);
}

TbRc csRemovePendingEntry(TmTxnDesc* txn, const std::string& domain, const std::string& schedule, std::uint32_t node)
{
    // The caller does not know the start of the planned window, so the entry is found by domain
    // and schedule among the node's entries.
    const auto fits = [&](const PendingEntry& entry) { return entry.domain == domain && entry.schedule == schedule; };
    return pendingEntries.removeIf(txn, fits, node);
}

static TbRc planAnew(TmTxnDesc* txn, const Schedule& schedule, std::uint32_t node)
{
    // The old entry has to go first, because csAddPendingEntry only inserts and would leave the
    // node with two windows for one schedule.
    TbRc rc = csRemovePendingEntry(txn, schedule.domain, schedule.name, node);
    return rc ? rc : csAddPendingEntry(txn, schedule, node);
}

static TbRc readNodes(TmTxnDesc* txn, const Schedule& schedule, std::vector<std::uint32_t>& nodes)
{
    TbRc rc;
    // The nodes are collected before anything is changed, so callers can remove associations and
    // plan entries after the scan is over.
    for (const Association& one : associations.scan(txn, rc, schedule.domain, schedule.name)) nodes.push_back(one.node);
    return rc;
}

TbRc csPlanAnew(TmTxnDesc* txn, const Schedule& schedule)
{
    std::vector<std::uint32_t> nodes;
    TbRc rc = readNodes(txn, schedule, nodes);
    for (const std::uint32_t node : nodes)
        if (!rc) rc = planAnew(txn, schedule, node);
    return rc;
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

TbRc csAddAssociations(TmTxnDesc* txn, const Schedule& schedule, const std::vector<std::uint32_t>& nodes,
                       const std::string& by, std::vector<std::uint32_t>& added)
{
    const Date now = localDate();
    for (const std::uint32_t node : nodes) {
        TbRc rc = associations.insert(txn, {schedule.domain, schedule.name, node, now, by});
        if (rc == tbOk) added.push_back(node);
        // A node that already has the schedule is planned anew as well; it is only left out of
        // `added`.
        if (rc == tbOk || rc == tbExists) rc = planAnew(txn, schedule, node);
        if (rc) return rc;
    }
    return tbOk;
}

TbRc csRemoveAssociations(TmTxnDesc* txn, const Schedule& schedule, const std::vector<std::uint32_t>& nodes,
                          std::vector<std::uint32_t>& removed)
{
    for (const std::uint32_t node : nodes) {
        TbRc rc = associations.remove(txn, {schedule.domain, schedule.name, node});
        // A node without this schedule is passed over and not put into `removed`, so a list may
        // name nodes that do not have it.
        if (rc == tbNotFound) continue;
        if (!rc) rc = csRemovePendingEntry(txn, schedule.domain, schedule.name, node);
        if (rc) return rc;
        removed.push_back(node);
    }
    return tbOk;
}

bool csIsActive(TmTxnDesc* txn, const std::string& schedule)
{
    Association active{csServerDomain, schedule, csServerNode};
    // A server schedule is active when the server's own node is associated with it. A failed read
    // also gives false.
    return associations.fetch(txn, active) == tbOk;
}

AdmAnswer csDeleteNodeAssocs(TmTxnDesc* txn, std::uint32_t node, const std::string& domain)
{
    // This is the node lock that csLockWindow takes, so the node cannot begin or report a run
    // while its associations go.
    if (const AdmAnswer answer = csLock(txn, LockType::scheduledNode, std::to_string(node))) return answer;
    std::vector<Schedule> all;
    std::vector<std::uint32_t> removed;
    TbRc rc = schedules.list(txn, all, domain);
    for (const Schedule& schedule : all)
        if (!rc) rc = csRemoveAssociations(txn, schedule, {node}, removed);
    return admAnswerOfTable(rc);
}

TbRc csForgetNode(TmTxnDesc* txn, std::uint32_t node)
{
    TbRc rc = scheduleEvents.removeAll(txn, node);
    if (!rc) rc = promptAddresses.remove(txn, {node});
    // A node that never stored an address is normal, so tbNotFound is turned into success.
    return rc == tbNotFound ? tbOk : rc;
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

TbRc csDeleteSchedule(TmTxnDesc* txn, const Schedule& schedule)
{
    std::vector<std::uint32_t> nodes, removed;
    TbRc rc = readNodes(txn, schedule, nodes);
    // The nodes go before the schedule's row, so that no association or plan entry is left for a
    // schedule that is gone.
    if (!rc) rc = csRemoveAssociations(txn, schedule, nodes, removed);
    return rc ? rc : schedules.remove(txn, schedule);
}

AdmAnswer csDeleteDomainSchedules(TmTxnDesc* txn, const std::string& domain)
{
    std::vector<Schedule> all;
    TbRc rc = schedules.list(txn, all, domain);
    for (const Schedule& schedule : all) {
        if (const AdmAnswer answer = csLockSchedule(txn, domain, schedule.name)) return answer;
        if (!rc) rc = csDeleteSchedule(txn, schedule);
    }
    return admAnswerOfTable(rc);
}

static void add(std::string& names, const std::string& name) { names += (names.empty() ? "" : ", ") + name; }

TbRc csFindOwned(TmTxnDesc* txn, const std::string& admin, std::string& found)
{
    TbRc rc;
    const bool isTrusted = admAuthSystem(admin) == admOk;
    for (const Schedule& schedule : schedules.scan(txn, rc, csServerDomain)) {
        const auto isOwn = [&](const StoredCommand& row) {
            // A command line counts only if it was changed no earlier than the schedule itself.
            // With a schedule changed at 10:00, a line changed by this administrator at 11:00
            // counts, and one from 09:00 does not.
            return row.changedBy == admin && row.changed >= schedule.changed;
        };
        // Whoever changed the schedule last is found without a look at its commands. Changed lines
        // matter only for an administrator with system authority.
        if (csIsActive(txn, schedule.name) &&
            (schedule.changedBy == admin || (isTrusted && admGivesLine(txn, schedule.objects, isOwn))))
            add(found, schedule.name);
    }
    return rc;
}

TbRc csFindOfNode(TmTxnDesc* txn, std::uint32_t node, const std::string& domain, std::string& found)
{
    TbRc rc;
    for (const Schedule& schedule : schedules.scan(txn, rc, domain)) {
        Association one{domain, schedule.name, node};
        if (associations.fetch(txn, one) == tbOk) add(found, schedule.name);
    }
    return rc;
}

AdmAnswer csRenameOwner(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    std::vector<Schedule> owned;
    TbRc rc;
    // Matching rows are copied first, so no row is updated while the scan still runs.
    for (const Schedule& schedule : schedules.scan(txn, rc, csServerDomain))
        if (schedule.changedBy == name) owned.push_back(schedule);
    for (Schedule& schedule : owned) {
        if (const AdmAnswer answer = csLockSchedule(txn, schedule.domain, schedule.name)) return answer;
        schedule.changedBy = newName;
        // Only this column is named for the update. The schedule's change date stays as it is, so
        // csFindOwned compares command lines with the same date as before.
        if (!rc) rc = schedules.update(txn, schedule, &Schedule::changedBy);
    }
    return admAnswerOfTable(rc);
}

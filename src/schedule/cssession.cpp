// Tells clients their next window, and takes their reports. Each report names its window by the start.
#include "schedule/cssession.h"

#include <atomic>

#include "accounts/accounts.h"
#include "accounts/node.h"
#include "accounts/serverdate.h"
#include "kernel/numbers.h"
#include "kernel/serverstate.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "policy/pmdomain.h"
#include "schedule/csevents.h"
#include "schedule/csmanager.h"
#include "schedule/csplan.h"
#include "schedule/cssettings.h"
#include "session/smunauthenticated.h"
#include "session/smview.h"

// ---- The limit of scheduled sessions -------------------------------------------------------------------------------

static std::atomic<int> sessionsInUse;

int csStartSession()
{
    static constexpr int tooMany = -1, notNow = 13;
    // Storage agents are not counted, and csEndSession makes the same exception, so the count
    // stays balanced.
    if (isStorageAgent()) return 0;
    if (!csIsManagerActive()) {
        smTell(CS_SESS_DENIED_INACTIVE);
        return notNow;
    }
    if (admIsDateBehind()) return tooMany;
    // Adds first and compares the former value, so two sessions cannot both take the last place.
    // With a limit of 10, the former value 9 is accepted as the tenth session, and 10 is refused
    // and taken back.
    if (sessionsInUse.fetch_add(1) < csMostSessions()) return 0;
    sessionsInUse--;
    return tooMany;
}
void csEndSession()
{
    // To be called only for sessions that csStartSession accepted, because refused ones are no
    // longer in the count.
    if (!isStorageAgent()) sessionsInUse--;
}

// Can be negative, for instance after the limit was lowered below the sessions in use; callers
// have to test for more than zero.
int csFreeSessions() { return csMostSessions() - sessionsInUse; }

bool csIsSchedOpRunning(const ScheduleEvent& event)
{
    const std::string node = admNodeNameForId(event.node);
    for (const Session& sess : smSessions()) {
        // Holds the session's mutex while its schedule, date and node are compared, one session at
        // a time.
        const Locked locked(sess->mutex);
        if (!smHasEnded(*sess) && sess->schedule == event.schedule && sess->scheduleDate == event.start &&
            (sess->nodeId == event.node || smGetWho(*sess).client == node)) // it may work for another node
            return true;
    }
    return false;
}

// ---- The next window -----------------------------------------------------------------------------------------------

// The minutes until a client begins: random, spread over this percentage of the window.
static std::uint32_t csRandomStartDelay(Date now, const PendingEntry& entry, std::uint16_t percent)
{
    static constexpr std::int64_t dayMinutes = 1440;
    static std::atomic<std::int32_t> seed{static_cast<std::int32_t>(dateToTime(localDate()))};
    // Zero once the window is open; the delay then spreads over the time that is left until the
    // deadline.
    const std::int64_t toStart = now < entry.start ? secondsBetween(entry.start, now) : 0;
    const std::int64_t toEnd = entry.deadline.isForever() ? INT64_MAX : secondsBetween(entry.deadline, now);
    // A window without an end is treated as one day long, so that the percentage has something to
    // work on.
    const std::int64_t window = entry.deadline.isForever() ? dayMinutes : (toEnd - toStart) / 60;
    std::int32_t random = seed;
    // The added 1 includes the upper limit: 25 percent of a 60-minute window gives 0 to 15
    // minutes.
    const std::int64_t spread = randInt(random) % (percent * window / 100 + 1);
    seed = random;
    // Rounds up so that the client does not come before the window opens: 61 seconds become 2
    // minutes.
    const std::int64_t delay = (toStart + 59) / 60 + spread;
    // A start that would fall on the deadline is moved one minute forward. With 10 minutes to the
    // start, 70 to the end and a spread of 60, the delay of 70 becomes 69.
    return static_cast<std::uint32_t>(delay && delay * 60 >= toEnd ? delay - 1 : delay);
}

TbRc csGetPendingSchedule(std::uint32_t node, PendingSchedule& next)
{
    const Date now = localDate();
    TmTxn txn(HERE);
    PendingEntry first;
    TbRc rc;
    for (const PendingEntry& entry : pendingEntries.scan(txn, rc, node)) {
        // Entries come in the order of their start, so the first one whose deadline is still ahead
        // is the node's next window.
        if (entry.deadline <= now) continue;
        first = entry;
        break;
    }
    if (rc) return rc;
    if (first.schedule.empty()) return tbNotFound;
    next.schedule.domain = first.domain;
    next.schedule.name = first.schedule;
    next.token = first.start;
    // Generated schedules begin at once; only the others get a random delay.
    next.minutesToStart =
        next.schedule.isGenerated() ? 0 : csRandomStartDelay(now, first, csGetSettings().randomizePercent);
    // Whole minutes, rounded down, so the client is not promised more time than there is: 119
    // seconds give 1.
    next.minutesToEnd = first.deadline.isForever()
                            ? csWithoutEnd
                            : static_cast<std::uint32_t>(secondsBetween(first.deadline, now) / 60);
    return schedules.fetch(txn, next.schedule);
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

static TbRc begin(TmTxnDesc* txn, PendingEntry& entry, std::uint16_t affinity)
{
    // The token must name a window that is in the plan. The fetch also supplies the deadline for
    // the event.
    TbRc rc = pendingEntries.fetch(txn, entry);
    if (rc) return rc;
    ScheduleEvent event{entry.node, entry.domain, entry.schedule, entry.start, localDate()};
    event.deadline = entry.deadline;
    rc = scheduleEvents.insert(txn, event);
    // The window already has an event from an earlier run. If that run has not ended, the same
    // event is continued as `restarted` instead of adding a second one.
    if (rc == tbExists) {
        if ((rc = scheduleEvents.fetch(txn, event))) return rc;
        if (event.hasEnded()) return tbExists;
        // csRecordEventResult sets `completed` when a session breaks off, so a run that begins
        // again has to clear it.
        event.completed.reset();
        event.status = EventStatus::restarted;
        rc = scheduleEvents.update(txn, event, &ScheduleEvent::completed, &ScheduleEvent::status);
    }
    entry.affinity = affinity;
    return rc ? rc : pendingEntries.update(txn, entry, &PendingEntry::affinity);
}

TbRc csStartScheduledOp(const SmSession& sess, const std::string& schedule, Date token)
{
    // The domain comes from the node's own registration, so a client names only the schedule and
    // the window.
    const std::string domain = pmDomainNameForNode(sess.nodeId);
    PendingEntry entry{sess.nodeId, token, domain, schedule};
    TmTxn txn(HERE);
    if (csLockWindow(txn, domain, schedule, sess.nodeId) != admOk) return tbNoMemory;
    const TbRc rc = begin(txn, entry, sess.affinityId);
    if (rc == tbExists) outMsgf(CS_PROCESSING_ALREADY_DONE, schedule);
    // Commits only after success. Callers see a lock conflict as tbNoMemory and a failed commit as
    // tbInUse.
    return rc ? rc : txn.end() == tmOk ? tbOk : tbInUse;
}

// Plans the node's next window, if the event's window is still in the plan.
static TbRc planNext(TmTxnDesc* txn, const ScheduleEvent& event)
{
    PendingEntry entry{event.node, event.start, event.domain, event.schedule};
    TbRc rc = pendingEntries.remove(txn, entry);
    // If the window is no longer in the plan, for instance because the node was planned anew
    // meanwhile, there is nothing to replace.
    if (rc) return rc == tbNotFound ? tbOk : rc;
    Schedule schedule{event.domain, event.schedule};
    rc = schedules.fetch(txn, schedule);
    return rc ? rc : csAddPendingEntry(txn, schedule, event.node, event.start);
}

static TbRc end(TmTxnDesc* txn, ScheduleEvent& event, const ScheduleResult& result)
{
    // A report without a recorded begin finds no event and is refused with tbNotFound.
    if (const TbRc rc = scheduleEvents.fetch(txn, event)) return rc;
    if (event.hasEnded()) return tbExists;
    event.completed = localDate();
    event.status = result.isSuccess ? EventStatus::completed : EventStatus::failed;
    event.result = result.rc;
    const TbRc rc =
        scheduleEvents.update(txn, event, &ScheduleEvent::completed, &ScheduleEvent::status, &ScheduleEvent::result);
    // The event must be stored as ended before the next window is planned. Otherwise
    // csAddPendingEntry would read it as unused and plan the same window again.
    return rc ? rc : planNext(txn, event);
}

TbRc csReportResults(const ScheduleResult& result)
{
    const auto node = nodeDirectory.find(result.node);
    if (!node) return tbNotFound;
    ScheduleEvent event{result.node, node->domain, result.schedule, result.token};
    TmTxn txn(HERE);
    if (csLockWindow(txn, event.domain, event.schedule, event.node) != admOk) return tbNoMemory;
    const TbRc rc = end(txn, event, result);
    // A repeated report gets tbOk, so a client that sends it twice sees no error, and the first
    // result stays.
    if (rc == tbExists) {
        outMsgf(CS_PROCESSING_ALREADY_DONE, event.schedule);
        return tbOk;
    }
    if (rc) return rc;
    // The commit comes before the messages, so a result is announced only once it is stored.
    if (txn.end() != tmOk) return tbInUse;
    if (result.isSuccess)
        outMsgf(CS_SCHED_SUCCESS, event.schedule, event.domain, node->name);
    else
        outMsgf(CS_SCHED_FAILED, event.schedule, event.domain, node->name, result.rc);
    return tbOk;
}

// Records that a client's session ended before the client reported the end of its run.
static void csRecordEventResult(SmSession& sess)
{
    if (isStorageAgent() || !smHasEnded(sess) || sess.schedule.empty()) return;
    ScheduleEvent event{sess.nodeId, pmDomainNameForNode(sess.nodeId), sess.schedule, sess.scheduleDate};
    // Another session of the node may still work for this window; the run has broken off only when
    // the last one has ended.
    if (csIsSchedOpRunning(event)) return;
    TmTxn txn(HERE);
    if (csLockWindow(txn, event.domain, event.schedule, event.node) != admOk) return;
    // Read again under the lock, because the client's report may have closed the event in the
    // meantime.
    if (scheduleEvents.fetch(txn, event) != tbOk || !event.isOpen()) return;
    event.completed = localDate();
    // The plan entry is left alone, so the client can ask for this window and begin it again until
    // the deadline.
    event.status = EventStatus::severed;
    event.result = csMissed;
    const TbRc rc =
        scheduleEvents.update(txn, event, &ScheduleEvent::completed, &ScheduleEvent::status, &ScheduleEvent::result);
    if (rc || txn.end() != tmOk) outDiagf(HERE, "Error %d occurred reporting an abnormal termination code.~", rc.code);
}

// The variable exists only for its initialiser, which registers the routine when the program is
// loaded.
static const bool isRecorded = (smAtSessionEnd(csRecordEventResult), true);

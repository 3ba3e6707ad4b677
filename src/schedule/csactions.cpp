/*
 * Supplies names and schedules for actions that client nodes run once, waits for their results and
 * deletes them when they are old. A caller draws a name from csNextActionName and fills in the
 * schedule that csMakeAction returns; csWaitForScheduleEvents then polls the event rows that the
 * nodes' work leaves behind. The setting clientActionDays governs both ends: it is the length of
 * the window and the age at which csDelGenSchedules deletes. At 0 the window stays open
 * indefinitely and nothing is deleted.
 */
#include "schedule/csactions.h"

#include "accounts/node.h"
#include "accounts/serverdate.h"
#include "command/rc.h"
#include "db/tmwaits.h"
#include "kernel/pkthread.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "schedule/csevents.h"
#include "schedule/csplan.h"
#include "schedule/cssession.h"
#include "schedule/cssettings.h"

// The number is read and raised in one transaction: 41 gives the name "@41" and leaves 42 in the
// row. The name may be filled in even if the update fails, so go by the answer.
AdmAnswer csNextActionName(std::string& name)
{
    TmTxn txn(HERE);
    SchedulerSettings settings;
    if (const AdmAnswer answer = csGetSettingsForChange(txn, settings)) return answer;
    name = "@" + std::to_string(settings.nextActionNumber++);
    const TbRc rc = schedulerSettings.update(txn, settings, &SchedulerSettings::nextActionNumber);
    return rc ? admAnswerOfTable(rc) : admAnswerOfTxn(txn.end());
}

Schedule csMakeAction(const std::string& domain)
{
    const std::uint16_t days = csGetSettings().clientActionDays;
    Schedule action{domain};
    action.priority = 1;
    action.start = action.changed = localDate();
    action.period = 0;
    action.periodUnits = TimeUnit::once;
    action.duration = days;
    // With 3 days the window closes three days from now; with 0 it has no end.
    action.durationUnits = days ? TimeUnit::days : TimeUnit::indefinite;
    return action;
}

// The result that the node has reported; none: not yet known.
static std::optional<std::int32_t> resultOf(const AwaitedEvent& awaited, std::uint32_t node, Date& leftSince)
{
    // Counts from the first look that finds an unfinished event without a running operation.
    // leftSince belongs to the caller and lasts from one look to the next; if the operation runs
    // again, the count starts over.
    static constexpr int patienceSeconds = 900;
    TmTxn txn(HERE);
    ScheduleEvent event{node, awaited.domain, awaited.schedule, awaited.start};
    Association association{awaited.domain, awaited.schedule, node};
    const TbRc rc = scheduleEvents.fetch(txn, event);
    if (rc == tbOk && (event.hasEnded() || event.status == EventStatus::missed)) return event.result;
    if (rc || csIsSchedOpRunning(event))
        leftSince = {};
    else if (leftSince.isNone())
        leftSince = localDate();
    else if (addSeconds(leftSince, patienceSeconds) < localDate())
        return csMissed;
    // Without its association the node will not report for this schedule any more, so waiting on
    // would be pointless.
    if (associations.fetch(txn, association) == tbNotFound) return csMissed;
    return {};
}

static void tell(OutStreamDesc* out, const AwaitedEvent& awaited, std::uint32_t id, std::int32_t result)
{
    const std::string name = admNodeNameForId(id);
    if (result == csMissed)
        outTextf(out, CS_SCHED_MISSED, awaited.schedule, awaited.domain, name);
    else
        outTextf(out, CS_WAITSCHED_PROCESSED, name, awaited.domain, awaited.schedule, result);
}

// Whether the server runs on and the administrator is still connected.
static bool isAwaited()
{
    const Session sess = smFindSession(pkGetThreadContext().session);
    // A thread without a session has no administrator who could leave, so it waits on.
    return !tmIsUnwanted() && (!sess || sess->connection->hasPeer());
}

int csWaitForScheduleEvents(const std::vector<AwaitedEvent>& events, OutStreamDesc* out)
{
    static constexpr std::uint32_t oftenMs = 1000;
    std::int32_t highest = 0;
    // The nodes are waited for one after another, so a slow node delays the messages about later
    // ones, not their work.
    for (const AwaitedEvent& awaited : events)
        for (const std::uint32_t node : awaited.nodes) {
            std::optional<std::int32_t> result;
            Date leftSince{};
            while (!(result = resultOf(awaited, node, leftSince)))
                if (pkDelayThread(oftenMs) || !isAwaited()) return highest;
            tell(out, awaited, node, *result);
            // A missed window counts as RC_ERROR in the result, not as the marker csMissed.
            highest = std::max(highest, *result == csMissed ? std::int32_t{RC_ERROR} : *result);
        }
    return highest;
}

static AdmAnswer deleteAction(const Schedule& schedule)
{
    TmTxn txn(HERE);
    if (const AdmAnswer answer = csLockSchedule(txn, schedule.domain, schedule.name)) return answer;
    const TbRc rc = csDeleteSchedule(txn, schedule);
    const AdmAnswer answer = rc ? admAnswerOfTable(rc) : admAnswerOfTxn(txn.end());
    if (!answer) outMsgf(CS_SCHED_DELETED, schedule.name, schedule.domain);
    return answer;
}

AdmAnswer csDelGenSchedules(std::uint32_t& count)
{
    const int days = csGetSettings().clientActionDays;
    std::vector<Schedule> old;
    if (!days) return admOk;
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const Schedule& schedule : schedules.scan(txn, rc))
            if (schedule.isGenerated() && admHavePassed(schedule.start, static_cast<std::uint32_t>(days)))
                old.push_back(schedule);
        // The scan reports an error through rc after the loop, so the list may be trusted to be
        // complete only now.
        if (rc) return admAnswerOfTable(rc);
    }
    // Deletion starts after the scan's transaction has ended, with a lock and a commit for each
    // schedule. An error stops the loop, and count keeps those already deleted.
    for (const Schedule& schedule : old) {
        if (const AdmAnswer answer = deleteAction(schedule)) return answer;
        count++;
    }
    return admOk;
}

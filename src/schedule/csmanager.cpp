// The manager reads the plan without locks. It locks each entry that is due, and reads the entry again.
#include "schedule/csmanager.h"

#include <memory>
#include <set>

#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/serverdate.h"
#include "command/command.h"
#include "command/rc.h"
#include "command/scripts.h"
#include "db/db.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/command.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "process/procoutcome.h"
#include "schedule/cs_private.h"
#include "schedule/csactions.h"
#include "schedule/csevents.h"
#include "schedule/csplan.h"
#include "schedule/csprompter.h"
#include "schedule/cssettings.h"
#include "session/session.h"
#include "session/smruncommand.h"

static PkMutex mutex("schedule manager");
static PkCondition changes;
static bool isActive GUARDED_BY(mutex), halts GUARDED_BY(mutex);
static std::uint64_t changeCount GUARDED_BY(mutex);
static int threads GUARDED_BY(mutex);
static std::set<std::string> running GUARDED_BY(mutex); // schedules whose commands run
// Schedules whose commands have ended, while processes that they began still work.
static std::multiset<std::string> awaited GUARDED_BY(mutex);

bool csIsManagerActive()
{
    const Locked locked(mutex);
    return isActive && !halts;
}

static bool isCommandRunning(const std::string& schedule)
{
    const Locked locked(mutex);
    return running.contains(schedule);
}

bool csIsInterrupted(const ScheduleEvent& event)
{
    if (event.node != csServerNode || !event.isOpen()) return false;
    const Locked locked(mutex);
    return !running.contains(event.schedule) && !awaited.contains(event.schedule);
}

static void lookAgain()
{
    const Locked locked(mutex);
    changeCount++;
    changes.broadcast();
}
static const bool isTold = (csAtChange(lookAgain), true);

namespace
{
struct ThreadPlace { // counts a thread until its routine is gone
    ThreadPlace()
    {
        const Locked locked(mutex);
        threads++;
    }
    ~ThreadPlace()
    {
        const Locked locked(mutex);
        threads--;
        changes.broadcast();
    }
};
struct RunningCommand {
    explicit RunningCommand(std::string schedule) : schedule(std::move(schedule)) {}
    ~RunningCommand()
    {
        {
            const Locked locked(mutex);
            if (isAwaited)
                awaited.erase(awaited.find(schedule));
            else
                running.erase(schedule);
        }
        lookAgain();
    }
    void awaitProcesses() // meanwhile the schedule's next command can begin
    {
        {
            const Locked locked(mutex);
            awaited.insert(schedule);
            running.erase(schedule);
            isAwaited = true;
        }
        lookAgain();
    }
    const std::string schedule;
    bool isAwaited = false;
};
} // namespace

bool csBeginThread(const char* name, std::function<void()> work)
{
    const auto place = std::make_shared<ThreadPlace>();
    return pkCreateThread(name, [place, work = std::move(work)] { return work(), 0; }) == 0;
}

// ---- A full database -----------------------------------------------------------------------------------------------

// While the log or the database is full, every step fails. Then the manager pauses for a minute, except for BACKUP DB.
static constexpr std::uint32_t retrySeconds = 60;
static bool isFull GUARDED_BY(mutex);
static std::uint64_t nextTryNs GUARDED_BY(mutex);

static std::uint64_t retryNs() { return clockMonotonicNs() + retrySeconds * std::uint64_t{1'000'000'000}; }

static bool waitsForRoom()
{
    const Locked locked(mutex);
    return isFull && clockMonotonicNs() < nextTryNs;
}

static void noteFull(Message<Int> message)
{
    {
        const Locked locked(mutex);
        nextTryNs = retryNs();
        if (std::exchange(isFull, true)) return;
    }
    outMsgf(message, retrySeconds);
}

static void noteResult(const std::string& schedule, TbRc rc)
{
    if (rc == tbNoLogSpace) return noteFull(CS_NO_LOG_RETRY);
    if (rc == tbNoDbSpace) return noteFull(CS_NO_DB_RETRY);
    if (rc) outDiagf(HERE, "Schedule %s cannot be planned, result %d.", schedule.c_str(), rc.code);
    const Locked locked(mutex);
    isFull = isFull && clockMonotonicNs() < nextTryNs; // a success does not end the pause early
}

static bool awaitRetry() // false: the server halts
{
    const Locked locked(mutex);
    const std::uint64_t endNs = retryNs();
    while (!halts && changes.waitUntil(mutex, endNs)) {
    }
    return !halts;
}

// ---- Commands of the server ----------------------------------------------------------------------------------------

static TbRc readSchedule(TmTxnDesc* txn, const PendingEntry& entry, Schedule& schedule)
{
    schedule.domain = entry.domain;
    schedule.name = entry.schedule;
    return schedules.fetch(txn, schedule);
}

static TbRc rollForward(TmTxnDesc* txn, const PendingEntry& entry)
{
    Schedule schedule;
    if (const TbRc rc = pendingEntries.remove(txn, entry)) return rc;
    const TbRc rc = readSchedule(txn, entry, schedule);
    if (rc == tbNotFound) return tbOk; // an audit of the database has deleted the schedule
    return rc ? rc : csAddPendingEntry(txn, schedule, entry.node, entry.start);
}

static TbRc noteBegin(TmTxnDesc* txn, const PendingEntry& entry, bool& hasRun)
{
    ScheduleEvent event{entry.node, entry.domain, entry.schedule, entry.start, localDate()};
    event.deadline = entry.deadline;
    TbRc rc = scheduleEvents.insert(txn, event);
    if (rc != tbExists || (rc = scheduleEvents.fetch(txn, event))) return rc;
    hasRun = event.status != EventStatus::started; // the command ended before a clock change, or was interrupted twice
    if (hasRun) return rollForward(txn, entry);
    event.status = EventStatus::restarted;
    event.begun = localDate();
    return scheduleEvents.update(txn, event, &ScheduleEvent::status, &ScheduleEvent::begun);
}

// Whether the command backs up the database: this makes room in the log, so it must begin even when the log is full.
static bool backsUpDatabase(const PendingEntry& entry)
{
    if (entry.domain != csServerDomain) return false;
    const TmTxn txn(HERE);
    Schedule schedule;
    return readSchedule(txn, entry, schedule) == tbOk &&
           admGivesLine(txn, schedule.objects, [](const StoredCommand& line) {
               return admNameOfLine(admReadScriptLine(line.text).text) == "BACKUP DB";
           });
}

// Reads the schedule, and notes that its command begins. False: it must not begin now.
static bool beginCommand(const PendingEntry& entry, Schedule& schedule)
{
    TmTxn txn(HERE);
    PendingEntry still = entry;
    bool hasRun = false;
    if (csLockWindow(txn, entry.domain, entry.schedule, entry.node, false) != admOk) return false;
    if (pendingEntries.fetch(txn, still) != tbOk || readSchedule(txn, entry, schedule) != tbOk) return false;
    const TbRc rc = noteBegin(txn, entry, hasRun);
    noteResult(entry.schedule, rc);
    return rc == tbOk && txn.end() == tmOk && !hasRun;
}

// Notes the command's end, and plans its next window. Without a result the event stays open.
static TbRc endCommand(const PendingEntry& entry, std::optional<int> result, bool hasFailed)
{
    TmTxn txn(HERE);
    if (csLockWindow(txn, entry.domain, entry.schedule, entry.node) != admOk) return tbNoMemory;
    ScheduleEvent event{entry.node, entry.domain, entry.schedule, entry.start};
    event.completed = localDate();
    event.result = result.value_or(RC_OK);
    event.status = hasFailed ? EventStatus::failed : EventStatus::completed;
    TbRc rc = tbOk;
    if (result)
        rc = scheduleEvents.update(txn, event, &ScheduleEvent::completed, &ScheduleEvent::result,
                                   &ScheduleEvent::status);
    if (rc == tbOk || rc == tbNotFound) rc = csRemovePendingEntry(txn, entry.domain, entry.schedule, entry.node);
    Schedule schedule;
    if (!rc && csIsActive(txn, entry.schedule) && readSchedule(txn, entry, schedule) == tbOk)
        rc = csAddPendingEntry(txn, schedule, entry.node);
    return rc ? rc : txn.end() == tmOk ? tbOk : tbInUse;
}

static void keepEnd(const PendingEntry& entry, std::optional<int> result, bool hasFailed = false)
{
    TbRc rc;
    do noteResult(entry.schedule, rc = endCommand(entry, result, hasFailed));
    while (rc && awaitRetry()); // an end that is not noted would count as an interruption
}

static int runCommand(const Schedule& schedule, const std::shared_ptr<BegunWork>& work, bool& hasFailed)
{
    const Scheduled scheduled({schedule.name, schedule.changed, work});
    return smRunSchedCommand({schedule.name, schedule.changedBy, schedule.objects}, hasFailed);
}

static void csRunCmdThread(const PendingEntry& entry, const Schedule& schedule)
{
    RunningCommand runs(entry.schedule);
    const auto work = std::make_shared<BegunWork>();
    int result = RC_INVADMIN;
    bool hasFailed = true;
    if (admAuthSystem(schedule.changedBy) == admNoAdmin)
        outMsgf(ADM_ADMIN_NOT_REGISTERED, schedule.changedBy);
    else
        result = runCommand(schedule, work, hasFailed);
    if (!hasFailed && procAreAtWork(work)) { // the processes can work for days
        keepEnd(entry, {});
        runs.awaitProcesses();
    }
    if (!hasFailed && !procWaitForSuccess(work)) {
        hasFailed = true;
        outMsgf(CS_SCHCMD_COMPLETE_FAILURE, schedule.name);
    }
    if (hasFailed && pkIsHalting() && !work->hasHalted) return; // the command begins again after the next start
    keepEnd(entry, hasFailed && result == RC_OK ? int{RC_ERROR} : result, hasFailed);
}

static bool startCommand(const PendingEntry& entry)
{
    Schedule schedule;
    {
        const Locked locked(mutex);
        if (halts || pkIsHalting() || !running.insert(entry.schedule).second) return true;
    }
    if (beginCommand(entry, schedule)) {
        if (csBeginThread("CsRunCmdThread", [entry, schedule] { csRunCmdThread(entry, schedule); })) return true;
        outDiagf(HERE, "Scheduled command thread not started.~");
    }
    const Locked locked(mutex);
    running.erase(entry.schedule);
    return false;
}

// ---- Windows that have closed --------------------------------------------------------------------------------------

static void tellMissed(const PendingEntry& entry)
{
    if (entry.node == csServerNode)
        outMsgf(CS_SCHED_ADMINCMD_MISSED, entry.schedule);
    else
        outMsgf(CS_SCHED_MISSED, entry.schedule, entry.domain, admNodeNameForId(entry.node));
}

static TbRc noteMissed(TmTxnDesc* txn, const PendingEntry& entry, bool& isMissed)
{
    ScheduleEvent event{entry.node, entry.domain, entry.schedule, entry.start};
    event.deadline = entry.deadline;
    event.status = EventStatus::missed;
    event.result = csMissed;
    const TbRc rc = scheduleEvents.insert(txn, event);
    isMissed = rc == tbOk;
    return rc == tbExists ? tbOk : rc;
}

static void csReportNoResult(const PendingEntry& entry, const ScheduleEvent& event)
{
    const std::string before = fmtDateStr(event.start), now = fmtDateStr(entry.start);
    const std::string status = outGetMsgText(csStatusWord(event.status));
    if (entry.node == csServerNode)
        outMsgf(CS_SCHED_ADMINCMD_NOREPORT, entry.schedule, before, status, now);
    else
        outMsgf(CS_SCHED_NOREPORT, admNodeNameForId(entry.node), entry.domain, entry.schedule, before, status, now);
}

// Logs once that the work of the previous window has begun but not reported its end.
static TbRc csCheckEventIssue(TmTxnDesc* txn, PendingEntry& entry)
{
    ScheduleEvent event{entry.node, entry.domain, entry.schedule, *entry.unreported};
    TbRc rc = scheduleEvents.fetch(txn, event);
    if (rc == tbOk && event.isOpen()) {
        csReportNoResult(entry, event);
        event.isNoted = 1;
        rc = scheduleEvents.update(txn, event, &ScheduleEvent::isNoted);
    }
    entry.unreported.reset();
    return rc && rc != tbNotFound ? rc : pendingEntries.update(txn, entry, &PendingEntry::unreported);
}

// ---- The plan ------------------------------------------------------------------------------------------------------

static Date nextStep(const PendingEntry& entry)
{
    return entry.node == csServerNode || entry.unreported ? entry.start : entry.deadline;
}

// Does the work due for an entry. False: the entry is locked or cannot be handled now.
static bool treat(PendingEntry entry, Date now)
{
    if (entry.node == csServerNode && isCommandRunning(entry.schedule)) return true; // its end plans the next window
    if (entry.node == csServerNode && !entry.unreported && now < entry.deadline) return startCommand(entry);
    TmTxn txn(HERE);
    if (csLockWindow(txn, entry.domain, entry.schedule, entry.node, false) != admOk) return false;
    TbRc rc = pendingEntries.fetch(txn, entry);
    if (rc == tbNotFound) return true;
    if (!rc && entry.unreported) rc = csCheckEventIssue(txn, entry);
    bool isMissed = false;
    if (!rc && entry.deadline <= now) {
        rc = noteMissed(txn, entry, isMissed);
        if (!rc) rc = rollForward(txn, entry);
    }
    noteResult(entry.schedule, rc);
    if (rc || txn.end() != tmOk) return false;
    if (isMissed) tellMissed(entry);
    return true;
}

// Does the work that is due for all entries. Returns the time of the next look.
static Date handleDueEntries()
{
    static constexpr int oftenSeconds = 600, soonSeconds = 1;
    const Date now = localDate();
    Date next = addSeconds(now, oftenSeconds);
    std::vector<PendingEntry> due;
    {
        TmTxn txn(HERE);
        TbRc rc = tbOk;
        for (const PendingEntry& entry : pendingEntries.scan(txn, rc))
            if (const Date step = nextStep(entry); step > now)
                next = std::min(next, step);
            else
                due.push_back(entry);
        if (rc) outDiagf(HERE, "The plan of the schedules cannot be read, result %d.", rc.code);
    }
    for (const PendingEntry& entry : due) {
        std::optional<DbVitalWork> vital;
        if (backsUpDatabase(entry)) vital.emplace();
        if ((waitsForRoom() && !vital) || !treat(entry, now)) next = addSeconds(now, soonSeconds);
    }
    return next;
}

CsPace::~CsPace()
{
    static constexpr std::uint64_t share = 10, nsInMs = 1'000'000, longestMs = 10'000;
    const std::uint64_t restMs = share * (clockMonotonicNs() - beganNs) / nsInMs;
    if (restMs) pkDelayThread(static_cast<std::uint32_t>(std::min(restMs, longestMs)));
}

// Each wait is short, since the clock can be set meanwhile.
bool csWaitUntil(Date next, std::uint64_t& lastChange)
{
    static constexpr std::int64_t longestSeconds = 30;
    const Locked locked(mutex);
    const Date now = localDate();
    if (!halts && changeCount == lastChange && now < next) {
        const std::int64_t seconds =
            next.isForever() ? longestSeconds : std::min(secondsBetween(next, now), longestSeconds);
        (void)changes.waitFor(mutex, static_cast<std::uint32_t>(seconds * 1000));
    }
    lastChange = changeCount;
    return !halts;
}

// ---- Old events ----------------------------------------------------------------------------------------------------

static void csEventDeletionThread(Date before, bool isDone)
{
    std::uint32_t count = 0;
    if (csDelGenSchedules(count) != admOk)
        outMsgf(CS_DELGENSCHED_FAILED);
    else if (count)
        outMsgf(CS_DELGENSCHED_ENDED, count);
    if (isDone) return;
    count = 0;
    outMsgf(CS_DELEVENT_STARTED);
    outMsgf(CS_DELEVENT_DATE, fmtDateStr(before));
    if (const AdmAnswer answer = csDelEventRecords(before, csAllEvents, count))
        outDiagf(HERE, "CsDelEventRecords failed, rc=%d~", answer);
    else
        outMsgf(CS_DELEVENT_ENDED, count);
}

static void deleteOldEvents(Date& lastTry)
{
    const SchedulerSettings settings = csGetSettings();
    const bool isDateRight = admCheckServerDate();
    const Date now = localDate(), deletedBefore = settings.eventsDeletedBefore;
    const Date before = beginOfDay(addDays(now, -int{settings.eventDays}));
    const bool isDone = before <= deletedBefore && deletedBefore <= now; // a date after `now`: the clock was ahead
    if (before == lastTry) return;
    lastTry = before;
    if (!isDateRight) return outMsgf(ADM_BAD_DATE, admBothDates());
    if (!csBeginThread("CsEventDeletionThread", [=] { csEventDeletionThread(before, isDone); }))
        outMsgf(CS_DELEVENT_THREAD);
}

// ---- The thread ----------------------------------------------------------------------------------------------------

static bool csGeneratePendingTable() // false: there is no room, and it must be done again
{
    if (waitsForRoom()) return false;
    (void)handleDueEntries(); // what was missed since the last plan, as while the server was down, is told
    std::vector<Schedule> all;
    (void)schedules.list(TmTxn(HERE), all);
    for (Schedule& schedule : all) {
        std::optional<DbVitalWork> vital; // an interrupted BACKUP DB may be what makes room in the log
        if (backsUpDatabase({csServerNode, {}, schedule.domain, schedule.name})) vital.emplace();
        if (waitsForRoom() && !vital) continue;
        TmTxn txn(HERE);
        if (csLockSchedule(txn, schedule.domain, schedule.name) != admOk || schedules.fetch(txn, schedule) != tbOk)
            continue;
        const TbRc rc = csPlanAnew(txn, schedule);
        noteResult(schedule.name, rc ? rc : txn.end() == tmOk ? tbOk : tbInUse);
    }
    return !waitsForRoom();
}

static void csScheduleManagerThread()
{
    outMsgf(CS_MGR_STARTING);
    if (csStartPrompter()) outMsgf(CS_PROMPT_NOT_STARTED, -1);
    Date lastDeletion{};
    std::uint64_t lastChange = 0;
    Date next, planned = foreverDate; // if the clock was set back since `planned`, the plan is made anew
    do {
        const CsPace pace;
        if (admIsDateBehind()) { // nothing could be stored
            planned = foreverDate;
            next = addSeconds(localDate(), 1);
            continue;
        }
        const Date before = std::exchange(planned, localDate());
        if (planned < before && !csGeneratePendingTable()) planned = foreverDate;
        deleteOldEvents(lastDeletion);
        next = handleDueEntries();
    } while (csWaitUntil(next, lastChange));
}

int csStartManager()
{
    {
        const Locked locked(mutex);
        halts = false;
        isActive = !options.disableSchedules;
    }
    if (options.disableSchedules) {
        outMsgf(CS_MGR_DISABLED);
        return 0;
    }
    return csBeginThread("CsScheduleManagerThread", csScheduleManagerThread) ? 0 : -1;
}

// Commands get 20 seconds to end. Then all sessions are ended each second, as scripts go on with their next command.
void csHalt()
{
    static constexpr std::uint64_t patienceNs = 20'000'000'000, momentNs = 1'000'000'000;
    const Locked locked(mutex);
    halts = true;
    changes.broadcast();
    for (std::uint64_t limitNs = clockMonotonicNs() + patienceNs; threads;) {
        if (changes.waitUntil(mutex, limitNs)) continue;
        limitNs += momentNs;
        const Unlocked unlocked(mutex);
        smAbortAll();
    }
}

// The thread of the activity log. It takes messages from a stream and stores them in batches.
#include "admin/events/actlog.h"

#include <algorithm>
#include <functional>

#include "accounts/settings.h"
#include "admin/events/actlogtable.h"
#include "kernel/atend.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "messages/admin.h"
#include "output/events.h"
#include "output/outmsg.h"
#include "output/output.h"
#include "platform/clock.h"
#include "platform/mutex.h"

static OutStream stream;
static ThreadIndex thread = -1;

static PkMutex mutex("activity log");
static PkCondition halts;
static bool isHalting GUARDED_BY(mutex) = false;

namespace
{
class LogKeeper
{
public:
    int run();

private:
    std::uint32_t putMark();
    bool takeEntries(bool waits);
    void dropWhileOff();
    bool insist(const std::function<int()>& work);
    TbRc store();

    ActivityLogTable table;
    std::vector<LogEntry> entries;
    std::uint32_t lastMark = 0;
    bool isOn = false, hasFailed = false;
};
} // namespace

// ---- Taking entries off the stream ---------------------------------------------------------------------------------

// Puts a mark, an event without a number, behind everything that is in the stream now.
std::uint32_t LogKeeper::putMark()
{
    Event mark;
    mark.origin = EventOrigin::client;
    mark.session = ++lastMark;
    outPutEvent(1 << receiverActlog, mark);
    return lastMark;
}

static bool isMark(const StreamRecord& record, std::uint32_t number)
{
    return record.kind == RecordKind::event && be16(&record.bytes[0]) == 0 && be32(&record.bytes[4]) == number;
}

// Takes the records that are in the stream now, up to a limit. With `waits`, waits for the first record. False: the log
// is halting. A full stream drops the mark that shows where to stop, but has enough records to reach the limit.
bool LogKeeper::takeEntries(bool waits)
{
    static constexpr std::size_t most = 1000;
    entries.clear();
    std::uint32_t mark = waits ? 0 : putMark();
    for (StreamRecord record; entries.size() < most;) {
        if (outReadRecord(*stream, record) != 0 || record.kind == RecordKind::end) return false;
        if (isMark(record, mark)) return true;
        if (mark == 0) mark = putMark();
        admAddLogEntries(record, entries);
    }
    return true;
}

// ---- Storing entries -----------------------------------------------------------------------------------------------

// Reports that the log was switched on or off. While it stays off, all entries except that report are dropped.
void LogKeeper::dropWhileOff()
{
    const bool wasOn = isOn;
    isOn = admGetSettings().activityLogRetention > 0;
    if (isOn != wasOn) outMsgf(isOn ? ACT_LOG_ACTIVE : ACT_LOG_STOPPED);
    if (!isOn && !wasOn)
        std::erase_if(entries, [](const LogEntry& entry) { return entry.number != ACT_LOG_STOPPED.number; });
}

static Message<> reasonFor(int rc)
{
    if (rc == tbNoDbSpace) return ACT_LOG_NO_DB_SPACE;
    return rc == tbNoLogSpace ? ACT_LOG_NO_LOG_SPACE : ACT_LOG_DB_FAILURE;
}

static bool rest(std::uint32_t milliseconds) // false: the log is halting
{
    const std::uint64_t until = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(mutex);
    while (!isHalting && halts.waitUntil(mutex, until)) {
    }
    return !isHalting;
}

// Repeats the work until it succeeds, with growing pauses. False: the log is halting.
bool LogKeeper::insist(const std::function<int()>& work)
{
    static constexpr std::uint32_t firstRestMs = 500, longestRestMs = 2000;
    std::uint32_t restMs = firstRestMs;
    while (const int rc = work()) {
        if (!hasFailed) outMsgf(reasonFor(rc));
        hasFailed = true;
        if (!rest(restMs)) return false;
        restMs = std::min(2 * restMs, longestRestMs);
    }
    if (hasFailed) outMsgf(ACT_LOG_RESTARTED);
    hasFailed = false;
    return true;
}

TbRc LogKeeper::store()
{
    if (entries.empty()) return tbOk;
    TbRc rc = table.add(entries);
    while (rc == tbNoDbSpace && rest(0) && table.deleteOld()) rc = table.add(entries);
    return rc;
}

int LogKeeper::run()
{
    if (!insist([this] { return table.open(); })) return 0;
    dropWhileOff(); // reports that the log is active, if it is
    for (bool goesOn = true, isDeleting = false; goesOn;) {
        goesOn = takeEntries(!isDeleting);
        dropWhileOff();
        (void)insist([this] { return store(); });
        isDeleting = goesOn && table.deleteOld();
    }
    return 0;
}

static int keepLog()
{
    const AtEnd close([] { outCloseStream(stream); });
    return LogKeeper().run();
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

void admOpenActivityLog()
{
    if (!stream)
        stream = outOpenStream(options.language.get(), catchConsole | catchPeerEvents, StreamType::activityLog);
}

int admStartActivityLog()
{
    admOpenActivityLog();
    {
        const Locked lock(mutex);
        isHalting = false;
    }
    if (pkCreateThread("AdmActivityLogThread", keepLog, &thread) == 0) return 0;
    outMsgf(ACT_THREAD_START_ERROR);
    outCloseStream(stream);
    stream.reset();
    return -1;
}

void admHaltActivityLog()
{
    static constexpr std::uint32_t patienceMs = 2000;
    if (!stream) return;
    (void)outFlush(patienceMs); // moves all messages to the stream
    {
        const Locked lock(mutex);
        isHalting = true;
        halts.broadcast();
    }
    outCmdComplete(*stream, 0);
    pkJoinThread(thread);
    stream.reset();
}

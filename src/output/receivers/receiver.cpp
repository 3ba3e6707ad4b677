// The receivers that write somewhere. Each has a thread and a queue, so that adding an event never waits.
#include "output/receivers/receiver.h"

#include <atomic>

#include "kernel/pkthread.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "output/handover.h"
#include "output/outmsg.h"
#include "output/receivers/record.h"
#include "output/streamwriter.h"
#include "platform/clock.h"

// The index is the receiver's number. For an entry without a function, outStartEventReceiver finds
// nothing to open.
constinit ReceiverType receiverTypes[receiverCount] = {
    {"CONSOLE", nullptr},
    {"ADMIN", nullptr},
    {"ACTLOG", nullptr},
    {"FILE", openFileReceiver},
    {"SNMP", nullptr},
    {"ORVANTE", nullptr},
    {"VELTRA", nullptr},
    {"USEREXIT", openUserExitReceiver},
    {"EVENTSERVER", nullptr},
    {"NTEVENTLOG", openSyslogReceiver},
    {"FILETEXT", openFileTextReceiver},
    {},
};

namespace
{
using EventPointer = std::shared_ptr<const Event>;

// Hands events from the issuing threads to one writer. The constructor opens the queue, so events
// are accepted before the thread runs. put counts what finds no room, and run writes the events
// and reports the losses. end only asks the thread to finish; its place in ReceiverThreads stays
// taken until run has returned.
class ReceiverThread
{
public:
    ReceiverThread(int receiver, std::unique_ptr<EventWriter> writer) : receiver(receiver), writer(std::move(writer))
    {
        queue.open();
    }
    void put(EventPointer event);
    void end()
    {
        isEnding = true;
        queue.close();
    }
    void run();

    const int receiver;
    std::atomic<bool> isEnding{false};

private:
    std::string tryToWrite(const Event& event);
    void tellLost();

    HandOver<EventPointer> queue;
    std::atomic<unsigned> lost{0};

    // Used by the receiver's own thread only.
    std::unique_ptr<EventWriter> writer;
    std::string reason; // the last error of the writer; empty: events were lost because the queue was full
    std::uint64_t silentUntilNs = 0;
};

struct ReceiverThreads {
    [[nodiscard]] bool add(const std::shared_ptr<ReceiverThread>& thread);
    void remove(int receiver);

    PkMutex mutex{"threads of event receivers", LockRank::events};
    PkCondition ended; // signalled when a receiver has ended or is to end
    std::shared_ptr<ReceiverThread> threads[receiverCount] GUARDED_BY(mutex);
    std::string targets[receiverCount] GUARDED_BY(mutex); // files and libraries from the options
};
} // namespace

static ReceiverThreads& begun = *new ReceiverThreads; // never destroyed: a stuck receiver can outlive the halt

void ReceiverThread::put(EventPointer event)
{
    static constexpr std::size_t kept = 10'000;
    if (isEnding) return;
    // A slow writer costs events, not the time of the issuing thread: with 10,000 events waiting,
    // the next one is only counted.
    if (queue.size() < kept)
        queue.put(event);
    else
        lost++;
}

std::string ReceiverThread::tryToWrite(const Event& event)
{
    try {
        return writer->write(event);
    } catch (const std::exception& error) {
        return error.what();
    }
}

void ReceiverThread::tellLost()
{
    const unsigned count = lost.exchange(0);
    if (count)
        outMsgf(EVENTLOG_EVENTS_LOST, outElReceiverName(receiver), count, reason.empty() ? "too many waited" : reason);
    reason.clear();
}

void ReceiverThread::run()
{
    static constexpr std::uint64_t silenceNs = 60'000'000'000; // minimum between reports of lost events
    for (EventPointer event; queue.take(event);) {
        if (std::string error = tryToWrite(*event); !error.empty()) {
            reason = std::move(error);
            lost++;
        }
        // The first loss is reported at once. Failures 10 and 20 seconds later are only counted,
        // and the first event taken after the 60 seconds leads to a report of 2. The report is
        // itself an event and can come back to the failing receiver; without the pause, each
        // report could cause the next.
        if (!lost || clockMonotonicNs() < silentUntilNs) continue;
        tellLost();
        silentUntilNs = clockMonotonicNs() + silenceNs;
    }
    // Reports the rest regardless of the pause. The writer is destroyed here, before remove tells
    // outElHalt that this receiver has ended.
    tellLost();
    writer.reset();
}

bool ReceiverThreads::add(const std::shared_ptr<ReceiverThread>& thread)
{
    const Locked lock(mutex);
    if (threads[thread->receiver]) return false;
    threads[thread->receiver] = thread;
    return true;
}

void ReceiverThreads::remove(int receiver)
{
    const Locked lock(mutex);
    threads[receiver].reset();
    ended.broadcast();
}

bool beginReceiver(int receiver, std::unique_ptr<EventWriter> writer)
{
    const auto thread = std::make_shared<ReceiverThread>(receiver, std::move(writer));
    // Entered before the thread exists, so that events are queued from now on. This also decides
    // between two callers that both found the receiver not running.
    if (!begun.add(thread)) return false;
    // The lambda holds a reference of its own, since remove drops the one in the table while the
    // thread is still at work.
    const auto work = [thread] {
        thread->run();
        begun.remove(thread->receiver);
        return 0;
    };
    if (pkCreateThread("Events " + std::string(outElReceiverName(receiver)), work) == 0) return true;
    begun.remove(receiver);
    return false;
}

void outSetEventReceiver(int receiver, const std::string& target)
{
    const Locked lock(begun.mutex);
    begun.targets[receiver] = target;
}

static std::string targetOf(int receiver)
{
    const Locked lock(begun.mutex);
    return begun.targets[receiver];
}

// Returns 1 for a number outside the range that can be started, 0 if the receiver has begun, and
// -1 if it runs already or cannot be started. With no writer and no reason there was nothing to
// open, and quiet suppresses the message about that; a failure with a reason is reported in any
// case.
int outStartEventReceiver(int receiver, bool quiet, OutStreamDesc* out)
{
    if (receiver < receiverFile || receiver > receiverFileText) return 1;
    if (outElIsRunning(receiver)) return -1;
    const ReceiverType& type = receiverTypes[receiver];
    std::string reason;
    std::unique_ptr<EventWriter> writer = type.open ? type.open(targetOf(receiver), reason) : nullptr;
    if (writer) return beginReceiver(receiver, std::move(writer)) ? 0 : -1;
    if (!reason.empty())
        outTextLogf(out, EVENTLOG_RECEIVER_FAILED, type.name, reason);
    else if (!quiet)
        outTextLogf(out, EVENTLOG_RECEIVER_NOT_DEFINED, type.name);
    return -1;
}

void outEndEventReceiver(int receiver)
{
    const Locked lock(begun.mutex);
    if (const auto& thread = begun.threads[receiver]) thread->end();
    begun.ended.broadcast();
}

bool sleepUnlessEnded(int receiver, std::uint32_t milliseconds)
{
    const std::uint64_t until = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(begun.mutex);
    // All receivers share the condition, so a wake-up may concern another one and the state is
    // checked again. The deadline stays the same, so wake-ups do not lengthen the sleep.
    while (begun.threads[receiver] && !begun.threads[receiver]->isEnding)
        if (!begun.ended.waitUntil(begun.mutex, until)) return false;
    return true;
}

bool outElIsRunning(int receiver)
{
    const Locked lock(begun.mutex);
    return receiver >= 0 && receiver < receiverCount && begun.threads[receiver];
}

void outPutEvent(ReceiverSet receivers, const Event& event)
{
    static constexpr ReceiverSet byMessage = 1 << receiverConsole | 1 << receiverAdmin | 1 << receiverActlog;
    receivers &= ~(1u << receiverAny);
    // distributeMessage has already handled these three for the server's own messages; keeping
    // them here would offer the same text twice.
    if (event.origin == EventOrigin::own) receivers &= ~byMessage;
    if (!receivers) return;
    outCatchEvent(receivers, eventStreamRecord(event));
    const auto shared = std::make_shared<const Event>(event);
    const Locked lock(begun.mutex);
    for (const auto& thread : begun.threads)
        if (thread && receivers >> thread->receiver & 1) thread->put(shared);
}

// Asks all chosen receivers to end before it waits for them together, so 2 seconds are the limit
// in total and not for each. One that is still stuck then is left running.
void outElHalt(ReceiverSet receivers)
{
    static constexpr std::uint64_t patienceNs = 2'000'000'000;
    const std::uint64_t until = clockMonotonicNs() + patienceNs;
    const auto runs = [receivers](const auto& thread) { return thread && receivers >> thread->receiver & 1; };
    const Locked lock(begun.mutex);
    for (const auto& thread : begun.threads)
        if (runs(thread)) thread->end();
    begun.ended.broadcast();
    while (std::any_of(std::begin(begun.threads), std::end(begun.threads), runs))
        if (!begun.ended.waitUntil(begun.mutex, until)) return;
}

std::string_view outElReceiverName(int receiver)
{
    return receiver >= 0 && receiver < receiverCount ? receiverTypes[receiver].name : std::string_view();
}

std::optional<int> outElLookupReceiver(std::string_view name)
{
    // ADMIN and receiverAny are not found by name. The comparison is exact, so a name in lower
    // case is not found either.
    for (int receiver = 0; receiver < receiverAny; receiver++)
        if (receiver != receiverAdmin && name == receiverTypes[receiver].name) return receiver;
    return std::nullopt;
}

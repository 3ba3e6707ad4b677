// Latches, and the list of threads that wait for one.
#include "kernel/latch.h"

#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"

namespace
{
// One wait of one thread, listed from construction to destruction. Latch::acquire makes it only
// when it has to wait, so a latch that is free costs no entry.
class LatchWait
{
public:
    LatchWait(const char* mode, SourceLine requester, SourceLine holder);
    ~LatchWait();
    LatchWait(const LatchWait&) = delete;
    LatchWait& operator=(const LatchWait&) = delete;
    static std::vector<std::string> describeAll();

private:
    std::string describe() const;
    static PkMutex mutex; // no other mutex is taken while this is held
    // Points to objects on the stacks of waiting threads. The pointers stay valid because each
    // object removes itself in its destructor and cannot be copied.
    static std::vector<const LatchWait*> all GUARDED_BY(mutex);

    // With its article, "an exclusive" or "a shared", to fit the sentence in describe.
    const char* const mode;
    const SourceLine requester, holder;
    const ThreadIndex thread = pkGetThreadIndex();
    const std::uint64_t startNs = clockMonotonicNs();
};
} // namespace

PkMutex LatchWait::mutex("waits for latches");
std::vector<const LatchWait*> LatchWait::all;

LatchWait::LatchWait(const char* mode, SourceLine requester, SourceLine holder)
    : mode(mode), requester(requester), holder(holder)
{
    const Locked lock(mutex);
    all.push_back(this);
}

LatchWait::~LatchWait()
{
    const Locked lock(mutex);
    std::erase(all, this);
}

std::string LatchWait::describe() const
{
    const auto line = [](SourceLine place) { return std::string(place.file) + "(" + std::to_string(place.line) + ")"; };
    const std::uint64_t seconds = (clockMonotonicNs() - startNs) / 1'000'000'000;
    return "Thread " + std::to_string(thread) + " waits at " + line(requester) + " for " + mode + " latch since " +
           std::to_string(seconds) + " seconds; it was then held by " + line(holder);
}

std::vector<std::string> LatchWait::describeAll()
{
    std::vector<std::string> lines;
    // Held while the entries are described, since a thread whose wait ends would otherwise destroy
    // its entry during the reading.
    const Locked lock(mutex);
    for (const LatchWait* wait : all) lines.push_back(wait->describe());
    return lines;
}

std::string latchShowMonitor()
{
    std::string text;
    for (const std::string& line : LatchWait::describeAll()) text += line + "\n";
    return text.empty() ? "No thread waits for a latch." : text;
}

bool Latch::isFreeFor(LatchMode mode) const
{
    // A waiting exclusive request keeps new sharers out, so a steady flow of sharers cannot delay
    // it forever. That is also why a sharer that asks again for its own latch can block itself.
    return mode == latchExclusive ? count == 0 : count >= 0 && waitingExclusive == 0;
}

void Latch::acquire(LatchMode mode, PkMutex& mutex, SourceLine requester)
{
    const bool exclusive = mode == latchExclusive;
    if (!isFreeFor(mode)) {
        // Copies the holder at the start of the wait; later holders do not change what the monitor
        // shows.
        const LatchWait wait(exclusive ? "an exclusive" : "a shared", requester, holder);
        // Counted before the first wait, because isFreeFor refuses new sharers by this number. It
        // drops only once the latch is free and the mutex is held again.
        waitingExclusive += exclusive;
        while (!isFreeFor(mode)) (exclusive ? exclusiveFree : sharedFree).wait(mutex);
        waitingExclusive -= exclusive;
    }
    count += exclusive ? -1 : 1;
    holder = requester;
}

void Latch::release()
{
    KORB_CHECK(count != 0, "LATCH002");
    // Moves the count towards zero from either side: -1 becomes 0, three sharers become two.
    count += count < 0 ? 1 : -1;
    if (count) return;
    // Only one exclusive waiter can go on, so one is woken; sharers can all go on together. A
    // woken thread tests again in acquire, as another may have come first.
    if (waitingExclusive)
        exclusiveFree.signal();
    else
        sharedFree.broadcast();
}

LatchHeld::~LatchHeld()
{
    const LockedUnlessHeld lock(mutex);
    latch.release();
}

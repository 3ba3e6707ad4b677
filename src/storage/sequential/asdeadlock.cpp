// SHOW VOLDEADLOCK makes a deadlock: each session claims a volume, then waits for the next session's volume.
#include <atomic>

#include "output/stream.h"
#include "storage/sequential/as_private.h"

namespace
{
// Closes a ring of waiting sessions on purpose and reports which of them were refused. Each thread
// runs wait with its own place: it claims one volume, meets the others in takeFirst, then asks for
// its neighbour's volume. The threads share one Circle on the stack of test, so test joins them
// before it returns. asShowVolDeadlock repeats this with two volumes, then three, up to the whole
// list.
struct Circle {
    explicit Circle(std::span<const std::uint32_t> volumes) : volumes(volumes) {}
    int wait(std::size_t place);
    void giveUp();

    const std::span<const std::uint32_t> volumes;
    std::atomic<unsigned> detected{0}; // a bit for each session

private:
    SsRc takeFirst(TmTxnDesc* txn, std::uint32_t volume);

    PkMutex mutex{"circle of waiting users"};
    PkCondition changed;
    std::size_t ready GUARDED_BY(mutex) = 0;
    bool isBroken GUARDED_BY(mutex) = false; // not every session has got its first volume
};
} // namespace

// Raising the count to its target releases the sessions already waiting and keeps later ones from
// waiting. The flag then makes them leave before their second claim.
void Circle::giveUp()
{
    const Locked lock(mutex);
    ready = volumes.size();
    isBroken = true;
    changed.broadcast();
}

SsRc Circle::takeFirst(TmTxnDesc* txn, std::uint32_t volume)
{
    const SsRc rc = asClaim(txn, volume, false);
    const Locked lock(mutex);
    // A session whose claim failed is counted too, or the others would wait for it forever.
    ready++;
    isBroken |= rc != ssOk;
    changed.broadcast();
    while (ready < volumes.size()) changed.wait(mutex);
    return isBroken ? ssVolInUse : ssOk;
}

int Circle::wait(std::size_t place)
{
    TmTxn txn(HERE);
    if (const SsRc rc = takeFirst(txn, volumes[place])) return rc;
    // The remainder closes the ring: of 3 volumes, place 2 asks for (2 + 1) % 3 = 0 and, if
    // refused, sets bit 4.
    if (asClaim(txn, volumes[(place + 1) % volumes.size()], true) == ssVolInUse) detected |= 1U << place;
    return ssOk;
}

static void test(OutStreamDesc* out, std::span<const std::uint32_t> volumes)
{
    const int count = static_cast<int>(volumes.size());
    outPrintf(out, "SHOW VOLDEADLOCK: Performing %d session test.~", count);
    Circle circle(volumes);
    // The value -1 marks a thread that was never started, which the join below skips.
    std::vector<ThreadIndex> threads(volumes.size(), -1);
    int result = ssOk;
    for (std::size_t i = 0; i < volumes.size() && !result; i++)
        if (pkCreateThread(
                "VolDeadlockThread", [&circle, i] { return circle.wait(i); }, &threads[i]))
            result = ssNoThread;
    // This must come before the joins, since threads already started would wait for those that
    // never will be.
    if (result) circle.giveUp();
    for (const ThreadIndex thread : threads)
        if (thread >= 0) result = std::max(result, pkJoinThread(thread));
    for (int i = 0; i < count; i++)
        if (circle.detected >> i & 1)
            outPrintf(out,
                      "SHOW VOLDEADLOCK: Run sequence %d failed to acquire volume due to deadlock - detection "
                      "successful.~",
                      i + 1);
    if (result) outPrintf(out, "SHOW VOLDEADLOCK: The test failed with result %d.~", result);
    outPrintf(out, "SHOW VOLDEADLOCK: Completed %d session test.~", count);
}

void asShowVolDeadlock(OutStreamDesc* out, std::span<const std::uint32_t> volumes)
{
    outPrintf(out, "SHOW VOLDEADLOCK - Starting tests.~");
    for (std::size_t count = 2; count <= volumes.size(); count++) test(out, volumes.first(count));
    outPrintf(out, "SHOW VOLDEADLOCK: Finished - exiting.~");
}

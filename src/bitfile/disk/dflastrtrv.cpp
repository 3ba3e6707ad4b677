// The dates when copies in disk pools were last read, from which MIGDELAY counts. A thread writes them in batches.
#include <set>

#include "bitfile/bf_private.h"
#include "kernel/options.h"
#include "kernel/pkworker.h"
#include "platform/clock.h"

using Retrieved = std::pair<std::uint64_t, std::int32_t>; // a bitfile and its pool
static PkMutex mutex("last retrievals");
static PkCondition wanted;
// Being a set, it keeps one entry for a copy that is read many times before the next batch.
static std::set<Retrieved> queue GUARDED_BY(mutex);
static PkWorker agent(mutex, wanted);

void dfQueueLastRtrv(const BfCopy& copy)
{
    if (options.noRetrieveDate) return;
    const Locked lock(mutex);
    // The agent waits without a time limit only while the queue is empty, so just the first entry
    // has to wake it.
    if (queue.empty()) wanted.signal();
    queue.insert({copy.id, copy.cluster.pool});
}

static BfRc dfUpdateLastRtrv(TmTxnDesc* txn, const Retrieved& one)
{
    DiskBitfile row{one.first, one.second};
    if (const BfRc rc = bfFetch(txn, diskBitfiles, row)) return rc;
    const std::int64_t age = secondsBetween(localDate(), row.lastRetrieve);
    // A date less than an hour old is good enough: after 1800 seconds nothing is written. A date
    // in the future gives a negative age and is replaced.
    if (age >= 0 && age < 3600) return bfOk;
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, row.id, LockMode::exclusive, false)) return rc;
    // The row may have changed before the lock was granted, so it is read again.
    if (const BfRc rc = bfFetch(txn, diskBitfiles, row)) return rc;
    const bool isCached = row.kind == DiskCopy::cached;
    // The rank depends on the date, so the old row must go before the date changes.
    if (isCached)
        if (const BfRc rc = dfForgetCached(txn, row)) return rc;
    row.lastRetrieve = localDate();
    const TbRc failed = diskBitfiles.update(txn, row, &DiskBitfile::lastRetrieve);
    if (const BfRc rc = bfTableRc(HERE, failed)) return rc;
    return isCached ? dfRankCached(txn, row) : bfOk;
}

static void update(const std::set<Retrieved>& batch)
{
    TmTxn txn(HERE);
    for (const Retrieved& one : batch) {
        const BfRc rc = dfUpdateLastRtrv(txn, one);
        // Files that are gone or in use are passed over, so that they do not spoil the batch.
        if (rc && rc != bfNotFound && rc != bfLockConflict) return;
    }
    if (txn.end() != tmOk) outDiagf(HERE, "The dates of %zu retrievals could not be kept.", batch.size());
}

static int dfLastRtrvAgent()
{
    static constexpr std::size_t mostAtOnce = 1000;
    static constexpr std::uint64_t gatherNs = 3'000'000'000;
    const Locked lock(mutex);
    for (;;) {
        while (queue.empty() && !agent.mustEnd()) wanted.wait(mutex);
        // At the end the queue is still emptied, in batches without gathering time.
        if (queue.empty()) return 0;
        const std::uint64_t end = clockMonotonicNs() + gatherNs;
        while (!agent.mustEnd() && queue.size() < mostAtOnce && wanted.waitUntil(mutex, end)) continue;
        std::set<Retrieved> batch;
        while (!queue.empty() && batch.size() < mostAtOnce) batch.insert(queue.extract(queue.begin()));
        // Readers can go on queueing while the batch is written.
        const Unlocked unlocked(mutex);
        update(batch);
    }
}

int dfStartLastRtrv() { return agent.start("DfLastRtrvAgent", dfLastRtrvAgent); }
void dfHaltLastRtrv() { agent.halt(); }

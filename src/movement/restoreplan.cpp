/*
 * Plans a restore once for the processes that share it. make() lets one process collect the
 * bitfiles of the lost volumes and, if asked, the damaged ones; add() puts each under the volume
 * it will be read from, or among the cached or unrestorable ones. next() then hands out one
 * volume's files at a time. The plan is built in a local object and published under the mutex, so
 * the others see either nothing or the finished plan.
 */
#include "movement/restoreplan.h"

#include "messages/bitfile.h"
#include "output/outmsg.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

void bfTellVolume(TmTxnDesc* txn, OutStreamDesc* out, Message<Text> message, std::uint32_t volume)
{
    // A volume whose name cannot be fetched gets no message.
    VolumeName name{volume};
    if (volumeNames.fetch(txn, name) == tbOk) outTextLogf(out, message, name.name);
}

void bfTellSpanningVolumes(OutStreamDesc* out, Message<Text> message, std::uint32_t volume)
{
    BfVolumes others;
    TmTxn txn(HERE);
    if (afGetSpanningVolumes(txn, volume, others) != bfOk) return;
    for (const std::uint32_t other : others) bfTellVolume(txn, out, message, other);
}

bool bfIsVolumeEmpty(std::uint32_t volume)
{
    TmTxn txn(HERE);
    BfContent first;
    return BfContents(txn, volume).next(first) == bfNotFound;
}

// Checks and reports a volume the first time it is seen, and uses the stored answer later. The
// loop goes on after an unreadable volume so that the rest are reported too. An empty set gives
// true, so add() tests for that itself.
bool RestorePlan::canRead(TmTxnDesc* txn, const BfVolumes& volumes, Content& content) const
{
    bool canAll = true;
    for (const std::uint32_t volume : volumes) {
        const auto [source, isNew] = content.sources.emplace(volume, false);
        if (isNew) {
            source->second = bfCanReadVolume(txn, volume);
            bfTellVolume(txn, out, source->second ? messages.required : messages.unavailable, volume);
        }
        canAll = canAll && source->second;
    }
    return canAll;
}

// ---- Bitfiles ------------------------------------------------------------------------------------------------------

BfRc RestorePlan::add(TmTxnDesc* txn, std::uint64_t id, bool isDamaged, Content& content) const
{
    BfRestorable found;
    // A bitfile can turn up on several volumes, or be both lost and damaged; it is planned and
    // counted once.
    if (!content.seen.insert(id).second) return bfOk;
    const BfRc rc = bfFindRestorable(txn, pool, lost, id, found);
    if (rc == bfNotFound) return bfOk;
    if (rc == bfLockConflict) { // tried again at the end
        // Only the id is known, so the file is missing from the totals. Key 0 is the lowest, and
        // next() starts from the highest.
        content.jobs[0].push_back({{}, {id}});
        return bfOk;
    }
    if (rc) return rc;
    if (found.isCached) {
        // Needs no copy from another pool: dropCached() deletes these, and they are not counted as
        // files to restore.
        content.totals.cached.push_back(id);
        return bfOk;
    }
    for (const std::uint32_t volume : found.volumes)
        if (isDamaged && content.damaged.insert(volume).second)
            bfTellVolume(txn, out, BF_VOLUME_DAMAGED_BITFILE, volume);
    MoveFigures& figures = content.totals.figures;
    (void)canRead(txn, found.away, content); // only for its messages about these volumes
    const std::uint64_t cluster = content.clusters->of(txn, found.node, found.group);
    if (!found.sources.empty() && canRead(txn, found.sources, content)) {
        // Planned only if all its source volumes are readable; otherwise all its volumes go to
        // `unrestorable`.
        content.jobs[found.order.volume].push_back({found.order, {id, found.size, cluster}});
        figures.files += found.files;
        figures.bytes += found.size;
    } else {
        content.unrestorable.insert(found.volumes.begin(), found.volumes.end());
        figures.badFiles += found.files;
        figures.badBytes += found.size;
        content.totals.bad.push_back({id, found.size});
    }
    return bfOk;
}

BfRc RestorePlan::fill(const ProcStatus& process, Content& content) const
{
    TmTxn txn(HERE);
    content.clusters.emplace(txn, target);
    for (const std::uint32_t volume : lost.volumes) {
        BfContents contents(txn, volume);
        BfContent bitfile;
        BfRc rc;
        while (!(rc = contents.next(bitfile))) {
            if (process.isCancelled()) return bfCancelled;
            if (const BfRc failed = add(txn, bitfile.id, false, content)) return failed;
        }
        // bfNotFound is the normal end of a volume's contents; anything else ends the planning.
        if (rc != bfNotFound) return rc;
    }
    std::vector<std::uint64_t> damaged;
    if (takesDamaged)
        if (const BfRc rc = bfFindDamaged(txn, pool, damaged)) return rc;
    for (const std::uint64_t id : damaged) {
        if (process.isCancelled()) return bfCancelled;
        if (const BfRc rc = add(txn, id, true, content)) return rc;
    }
    for (auto& [volume, wanted] : content.jobs)
        std::sort(wanted.begin(), wanted.end(), [](const PlannedItem& one, const PlannedItem& other) {
            // Lets the files of a source volume be taken in the order in which they lie on it.
            return one.order.position < other.order.position;
        });
    return bfOk;
}

// ---- Use by the processes ------------------------------------------------------------------------------------------

BfRc RestorePlan::make(const ProcStatus& process)
{
    static constexpr std::uint32_t lookMs = 200;
    {
        // The wait is cut into 200 ms pieces because a cancellation does not signal `changed`.
        const Locked lock(mutex);
        while (isBeingMade && !process.isCancelled()) (void)changed.waitFor(mutex, lookMs);
        if (process.isCancelled()) return bfCancelled;
        if (hasEnded) return bfOk;
        isBeingMade = true;
    }
    Content content;
    // Runs without the mutex, as it can take long. If it fails, `hasEnded` stays false and a
    // waiting process makes the plan itself.
    const BfRc rc = fill(process, content);
    const Locked lock(mutex);
    isBeingMade = false;
    hasEnded = rc == bfOk;
    if (!rc) made = std::move(content);
    changed.broadcast();
    return rc;
}

RestoreTotals RestorePlan::takeTotals()
{
    const Locked lock(mutex);
    return std::exchange(made.totals, {});
}

// Takes the highest volume number first and removes the job, so no two processes get the same one.
// Without jobs, `wanted` is left as it was.
bool RestorePlan::next(std::vector<MoveItem>& wanted)
{
    const Locked lock(mutex);
    if (made.jobs.empty()) return false;
    const auto last = std::prev(made.jobs.end());
    wanted.clear();
    for (const PlannedItem& one : last->second) wanted.push_back(one.item);
    made.jobs.erase(last);
    return true;
}

// Puts files under key 0, to be handed out after the other volumes. An empty list creates no job.
void RestorePlan::giveBack(const std::vector<MoveItem>& items)
{
    const Locked lock(mutex);
    for (const MoveItem& item : items) made.jobs[0].push_back({{}, item});
}

// Returns a copy, so the caller can use it without the mutex.
BfVolumes RestorePlan::unrestorable() const
{
    const Locked lock(mutex);
    return made.unrestorable;
}

BfVolumes RestorePlan::damaged() const
{
    const Locked lock(mutex);
    return made.damaged;
}

// Copies whole partitions while the server runs. A stale copy is filled in steps: between them writes continue, and go
// to this copy, too.
#include <new>

#include "kernel/check.h"
#include "kernel/serverstate.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

// Copies the pages of a partition from one place to another through a buffer of two batches, with
// the mutex released after each step. The same page loop fills a stale copy, where source and
// target are one place, and moves a partition to another copy set. A synchronization is first
// marked in its copy set and logical volume, then runs as a process, and settleCopy removes the
// marks at its end.
static constexpr std::uint32_t stepPages = 2 * lvmMaxBatch;

std::string LvmCopyStatus::text()
{
    return outGetMsgText(LVM_COPY_PROC_STATUS, volume, bytes >> 20, partitions * lvmPartitionMB);
}

// ---- One partition -------------------------------------------------------------------------------------------------

static std::vector<LvmPhysical> pagesAt(const LvmLPEntry& place, std::uint32_t first, std::byte* buffer)
{
    std::vector<LvmPhysical> pages;
    // Entry 3 stands for logical page first + 3 and lies at 3 * lvmPageSize in the buffer. Lists
    // for reading and writing thus differ only in the physical pages.
    for (std::uint32_t i = 0; i < stepPages; i++)
        pages.push_back({first + i, lvmPhysicalPage(place, first + i), buffer + i * lvmPageSize});
    return pages;
}

static LvmRc readPages(LvmCopySet& set, std::span<const LvmPhysical> pages) REQUIRES(LVMV->mutex)
{
    // Needs a multiple of lvmMaxBatch, since first() and subspan() must not reach past the end. A
    // step takes two reads.
    for (; !pages.empty(); pages = pages.subspan(lvmMaxBatch))
        if (const LvmRc rc = lvmNormalRead(set, pages.first(lvmMaxBatch), true)) return rc;
    return lvmOk;
}

static LvmCopySet& setOf(const LvmLPEntry& place) { return *LVMV->copySets[static_cast<std::size_t>(place.copySet)]; }

static LvmRc copyPages(std::uint32_t first, const LvmLPEntry& from, const LvmLPEntry& to, LvmDisk* staleCopy,
                       std::byte* buffer) REQUIRES(LVMV->mutex)
{
    LvmCopySet &source = setOf(from), &target = setOf(to);
    const std::vector<LvmPhysical> read = pagesAt(from, first, buffer), written = pagesAt(to, first, buffer);
    if (staleCopy) {
        // Held over both the read and the write. A write to the set between them would be
        // overwritten on the stale copy with the older page.
        const LatchHeld latch(target.latch, latchExclusive, LVMV->mutex, HERE);
        if (const LvmRc rc = readPages(source, read)) return rc;
        return lvmDiskWrite(*staleCopy, written, true);
    }
    {
        // A move does not hold the latches of both sets at once. The partition latch that
        // movePartition holds covers the gap between read and write.
        const LatchHeld latch(source.latch, latchShared, LVMV->mutex, HERE);
        if (const LvmRc rc = readPages(source, read)) return rc;
    }
    const LatchHeld latch(target.latch, latchShared, LVMV->mutex, HERE);
    return lvmMirrorWrite(target, written, true);
}

static LvmRc copyAllPages(std::uint32_t partition, const LvmLPEntry& from, const LvmLPEntry& to, LvmDisk* staleCopy,
                          LvmCopyStatus& status) REQUIRES(LVMV->mutex)
{
    const CheckedBuffer buffer(HERE, stepPages * lvmPageSize);
    // A cancelled copy ends with lvmOk, so callers must also ask the status. The step has to
    // divide lvmPartitionPages, or the last one would run into the next partition.
    for (std::uint32_t page = 0; page < lvmPartitionPages && !status.isCancelled(); page += stepPages) {
        const std::uint32_t first = partition * lvmPartitionPages + page;
        if (const LvmRc rc = copyPages(first, from, to, staleCopy, buffer.data())) return rc;
        status.bytes += buffer.size();
        const bool mayOthersWait = LVMV->transfers > 0;
        const Unlocked unlocked(LVMV->mutex);
        (void)POINT("lvm.copy.step");
        if (mayOthersWait) pkDelayThread(1); // lets waiting threads go first
    }
    return lvmOk;
}

// Takes the places by value, because the partition table can change while the mutex is released
// between steps.
LvmRc lvmCopyPartition(std::uint32_t partition, LvmLPEntry from, LvmLPEntry to, LvmDisk* staleCopy,
                       LvmCopyStatus& status) REQUIRES(LVMV->mutex)
{
    TRACE(LVM, "Partition %u is copied from place %u of set %d to place %u of set %d.\n", partition, from.partition,
          from.copySet, to.partition, to.copySet);
    try {
        return copyAllPages(partition, from, to, staleCopy, status);
    } catch (const std::bad_alloc&) {
        outMsgf(setOf(from).volume == lvDb ? LVM_DB_NO_MEMORY : LVM_LOG_NO_MEMORY);
        return lvmNoMemory;
    }
}

// ---- Stale copies --------------------------------------------------------------------------------------------------

namespace
{
struct SyncMessages {
    Message<> process;
    Message<Text, Int> started;
    Message<Text> stale, complete, cancelled, failed;
};
} // namespace
static constexpr SyncMessages dbMessages{LVM_DBCOPY_PROC_DESCR, LVM_DB_SYNC_STARTED,   LVM_DB_STALE_SYNC,
                                         LVM_DB_SYNC_COMPLETE,  LVM_DB_SYNC_CANCELLED, LVM_DB_SYNC_FAILED};
static constexpr SyncMessages logMessages{LVM_LOGCOPY_PROC_DESCR, LVM_LOG_SYNC_STARTED,   LVM_LOG_STALE_SYNC,
                                          LVM_LOG_SYNC_COMPLETE,  LVM_LOG_SYNC_CANCELLED, LVM_LOG_SYNC_FAILED};
static const SyncMessages& messagesOf(LvId volume) { return volume == lvDb ? dbMessages : logMessages; }

static void markSync(LvmDisk& disk)
{
    // Both marks are set before the process exists, so that no second synchronization starts for
    // the set and deleteVolume refuses to touch it.
    lvmSetOf(disk).syncRuns = true;
    LVMV->volumes[disk.volume]->syncsRunning++;
}

bool lvmBeginSync(LvmDisk& disk)
{
    // A set without active partitions has nothing to copy, so its new copy is synced at once. True
    // obliges the caller to start the process, since the marks are set.
    const bool hasData = lvmActiveParts(lvmSetOf(disk)) > 0;
    disk.state = hasData ? LvmCopyState::stale : LvmCopyState::synced;
    if (!hasData || lvmSetOf(disk).syncRuns) return false; // the running synchronization starts the next one at its end
    markSync(disk);
    return true;
}

// Ends a synchronization. Under the copy set's latch, held exclusively, and the checkpoint latch.
static void settleCopy(LvmDisk& disk, bool isInStep) REQUIRES(LVMV->mutex)
{
    const bool continuesAfterRestart = !isInStep && pkIsHalting();
    // An unfinished copy stays stale during a halt. One that has left the stale state meanwhile
    // keeps its state, and only the marks are removed.
    if (disk.state == LvmCopyState::stale && !continuesAfterRestart) {
        disk.state = isInStep ? LvmCopyState::synced : LvmCopyState::offline;
        if (lvmCheckpoint(LvmCkpt::disks) != lvmOk) pkException("LVMSYNC233");
        if (!isInStep) lvmCloseDisk(disk);
    }
    lvmSetOf(disk).syncRuns = false;
    LVMV->volumes[disk.volume]->syncsRunning--;
}

static LvmRc copyPartitions(LvmDisk& disk, std::uint32_t& next, LvmCopyStatus& status) REQUIRES(LVMV->mutex)
{
    const LvmLogicalVolume& volume = *LVMV->volumes[disk.volume];
    status.partitions = lvmActiveParts(lvmSetOf(disk));
    for (; next < volume.allocatedPartitions && !status.isCancelled(); next++) {
        const LvmLPEntry place = volume.partitions[next];
        if (place.copySet != disk.copyIndex) continue;
        if (const LvmRc rc = lvmCopyPartition(next, place, place, &disk, status)) return rc;
    }
    // Turns a cancellation into an error, so that fillCopy does not settle the copy as synced.
    return status.isCancelled() ? lvmFailed : lvmOk;
}

static LvmRc fillCopy(LvmDisk& disk, LvmCopyStatus& status) REQUIRES(LVMV->mutex)
{
    // The position survives the rounds: if 10 partitions are done and the volume now has 12, the
    // next round looks only at 10 and 11. The test for growth and settleCopy share one hold of the
    // latches, so both see the same volume.
    for (std::uint32_t next = 0;;) {
        const LvmRc rc = copyPartitions(disk, next, status);
        const LatchHeld latch(lvmSetOf(disk).latch, latchExclusive, LVMV->mutex, HERE);
        const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
        if (!rc && next < LVMV->volumes[disk.volume]->allocatedPartitions) continue; // the volume has grown meanwhile
        settleCopy(disk, !rc);
        // A copy that left the stale state during the copying is not synced now, though each step
        // succeeded.
        return !rc && disk.state != LvmCopyState::synced ? lvmWriteFailed : rc;
    }
}

static LvmRc synchronize(LvmDisk& disk, LvmCopyStatus& status)
{
    OutStreamDesc* const waits = procListener();
    const SyncMessages& messages = messagesOf(disk.volume);
    outTextLogf(waits, messages.started, status.volume, pkGetThreadContext().process);
    LvmRc rc;
    {
        const Locked lock(LVMV->mutex);
        rc = fillCopy(disk, status);
    }
    if (!rc)
        outTextLogf(waits, messages.complete, status.volume);
    else if (!pkIsHalting())
        outTextLogf(waits, status.isCancelled() ? messages.cancelled : messages.failed, status.volume);
    return rc;
}

// Does what the process would have done at its end. Without it syncRuns would stay set, and
// neither a new synchronization nor a deletion could begin.
static LvmRc giveUpSync(LvmDisk& disk)
{
    outMsgf(messagesOf(disk.volume).failed, disk.name);
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(lvmSetOf(disk).latch, latchExclusive, LVMV->mutex, HERE);
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    settleCopy(disk, false);
    return lvmNoThread;
}

LvmRc lvmStartSync(LvmDisk& disk, ProcessNumber& process, OutStreamDesc* waits)
{
    // Shared with the process, which can outlive this call. The disk is captured by reference and
    // stays, since deleteVolume refuses while syncRuns is set.
    const auto status = std::make_shared<LvmCopyStatus>(disk.name);
    const auto result = std::make_shared<LvmRc>(lvmFailed);
    const auto work = [=, &disk](ProcStatus&) {
        *result = synchronize(disk, *status);
        if (!pkIsHalting()) lvmStartStaleSync(); // another copy of the set may wait for this one
        return *result == lvmOk;
    };
    const std::string name = outGetMsgText(messagesOf(disk.volume).process);
    const ProcRc rc = procBeginProcess(name, status, work, &process, waits);
    if (rc == procNoThread) return giveUpSync(disk);
    return rc == procFailed ? *result : lvmOk;
}

// Takes one stale copy of each set.
static std::vector<LvmDisk*> takeStaleCopies()
{
    std::vector<LvmDisk*> copies;
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    for (const auto& disk : LVMV->disks) {
        if (!disk || disk->state != LvmCopyState::stale || lvmSetOf(*disk).syncRuns) continue;
        // Marked within the loop: of two stale copies in one set, the second finds syncRuns set
        // and waits for a later call.
        markSync(*disk);
        copies.push_back(disk.get());
    }
    return copies;
}

// The end of a synchronization calls this again, which chains the stale copies of a set. A copy
// that failed or was cancelled is offline by then and is not taken again.
void lvmStartStaleSync()
{
    for (LvmDisk* const disk : takeStaleCopies()) {
        outMsgf(messagesOf(disk->volume).stale, disk->name);
        ProcessNumber process;
        (void)lvmStartSync(*disk, process, nullptr); // reports its errors
    }
}

// Deletes volumes. If a volume has the only copy of its data, the data is first moved to free partitions of other
// volumes.
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"

namespace
{
struct DeleteMessages {
    Message<> process;
    Message<Text> complete, cancelled, failed;
};
} // namespace
static constexpr DeleteMessages dbMessages{LVM_DBDEL_PROC_DESCR, LVM_DB_DELETE_COMPLETE, LVM_DB_DELETE_CANCELLED,
                                           LVM_DB_DELETE_FAILED};
static constexpr DeleteMessages logMessages{LVM_LOGDEL_PROC_DESCR, LVM_LOG_DELETE_COMPLETE, LVM_LOG_DELETE_CANCELLED,
                                            LVM_LOG_DELETE_FAILED};
static const DeleteMessages& messagesOf(LvId volume) { return volume == lvDb ? dbMessages : logMessages; }

// ---- Removing volumes from the tables ------------------------------------------------------------------------------

static void removeDisk(LvmDisk& disk, LvmCkpt changed, const char* identifier) REQUIRES(LVMV->mutex)
{
    const LvmUnderway underway; // makes the halt wait
    lvmCloseDisk(disk);         // before the tables change, since it releases the mutex
    // The copy set gives up the volume before the table does, and one checkpoint then records both
    // changes. The caller must hold the checkpoint latch.
    lvmRemoveFromCopySet(disk);
    lvmRemoveDisk(disk);
    if (lvmCheckpoint(changed) != lvmOk) pkException(identifier);
}

static void removeCopy(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    // Waits for page transfers that hold the set's latch, as the steps of a copy do.
    const LatchHeld latch(lvmSetOf(disk).latch, latchExclusive, LVMV->mutex, HERE);
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // The partitions are not written, since they stay in this set with its other copy.
    removeDisk(disk, LvmCkpt::disksAndCopies, "LVMDEL782");
}

static void removeVolume(LvmDisk& disk) REQUIRES(LVMV->mutex) // a volume without data
{
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    removeDisk(disk, LvmCkpt::all, "LVMDEL984");
}

// ---- Moving the data -----------------------------------------------------------------------------------------------

static std::uint32_t findFreeTarget(const LvmLogicalVolume& volume, int copySet)
{
    const auto isFree = [=](const LvmLPEntry& entry) { return !entry.allocated && entry.copySet != copySet; };
    const auto found = std::find_if(volume.partitions.begin(), volume.partitions.end(), isFree);
    // Gives the size of the table if no place is free, which the caller must check before it uses
    // the index.
    return static_cast<std::uint32_t>(found - volume.partitions.begin());
}

static void exchangePlaces(LvId volume, LvmLPEntry& from, LvmLPEntry& to) REQUIRES(LVMV->mutex)
{
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // Only the places change hands, while the allocated flags stay. If partition 5 was at place 4
    // of set 1 and a free entry at place 7 of set 2, partition 5 is now at place 7 of set 2, and
    // the free entry has place 4 of set 1. Until then the table leads to the old data, so a failed
    // copy costs nothing.
    std::swap(from.copySet, to.copySet);
    std::swap(from.partition, to.partition);
    if (lvmCheckpoint(LvmCkpt::partitions, volume) != lvmOk) pkException("LVMDEL264");
}

// Moves a partition's data to another copy set. References stay valid, since no volume is added or deleted meanwhile.
static LvmRc movePartition(LvmLogicalVolume& volume, std::uint32_t partition, LvmCopyStatus& status)
    REQUIRES(LVMV->mutex)
{
    LvmLPEntry& from = volume.partitions[partition];
    const std::uint32_t target = findFreeTarget(volume, from.copySet);
    if (target == volume.partitions.size()) return lvmNoRoomToMove;
    LvmLPEntry& to = volume.partitions[target];
    // Held from the first page to the exchange, so that the data does not change between the
    // copying and the new place.
    const LatchHeld latch(volume.latches[partition], latchExclusive, LVMV->mutex, HERE);
    from.moving = to.moving = true;
    const LvmRc rc = lvmCopyPartition(partition, from, to, nullptr, status);
    // A cancelled copy also returns lvmOk, and its half filled target must not be used.
    if (!rc && !status.isCancelled()) exchangePlaces(volume.id, from, to);
    from.moving = to.moving = false;
    return rc;
}

static LvmRc moveData(const LvmDisk& disk, LvmCopyStatus& status) REQUIRES(LVMV->mutex)
{
    LvmLogicalVolume& volume = *LVMV->volumes[disk.volume];
    status.partitions = lvmActiveParts(lvmSetOf(disk));
    // An exchanged partition no longer matches this copy set. After a failure or a cancellation
    // those already moved stay where they are, and a later deletion has only the rest to move.
    for (std::uint32_t i = 0; i < volume.allocatedPartitions && !status.isCancelled(); i++) {
        if (volume.partitions[i].copySet != disk.copyIndex) continue;
        if (const LvmRc rc = movePartition(volume, i, status)) return rc;
    }
    return lvmOk;
}

static bool moveAndDelete(LvmDisk& disk, LvmCopyStatus& status)
{
    const DeleteMessages& messages = messagesOf(disk.volume);
    bool isEmpty;
    {
        const Locked lock(LVMV->mutex);
        LvmLogicalVolume& volume = *LVMV->volumes[disk.volume];
        const LvmRc rc = moveData(disk, status);
        const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
        // The active partitions are counted again, because a cancelled move returns lvmOk with
        // data still in place.
        isEmpty = !rc && lvmActiveParts(lvmSetOf(disk)) == 0;
        if (isEmpty) removeVolume(disk);
        // The mark ends with either outcome; otherwise each later deletion in this logical volume
        // would be refused.
        volume.busy = lvmOk;
    }
    // Uses the name in the status, since the disk has left the tables by now if it was removed.
    outMsgf(isEmpty ? messages.complete : status.isCancelled() ? messages.cancelled : messages.failed, status.volume);
    return isEmpty;
}

static LvmRc startMove(LvmDisk& disk, ProcessNumber& process)
{
    const auto status = std::make_shared<LvmCopyStatus>(disk.name);
    const auto work = [=, &disk](ProcStatus&) { return moveAndDelete(disk, *status); };
    if (procBeginProcess(outGetMsgText(messagesOf(disk.volume).process), status, work, &process) == procOk)
        return lvmOk;
    // Without a process moveAndDelete does not run, so the mark that deleteVolume set is lifted
    // here.
    const Locked lock(LVMV->mutex);
    LVMV->volumes[disk.volume]->busy = lvmOk;
    return lvmNoThread;
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

static bool hasRoomElsewhere(const LvmLogicalVolume& volume, const LvmCopySet& set)
{
    const auto free = std::count_if(volume.partitions.begin(), volume.partitions.end(), [&](const LvmLPEntry& entry) {
        // Free partitions in the set itself do not count: 5 active ones need 5 free ones in other
        // sets.
        return !entry.allocated && entry.copySet != set.copyIndex;
    });
    return free >= lvmActiveParts(set);
}

// Deletes a volume, or sets `toMove` to it if its data must be moved first.
static LvmRc deleteVolume(const std::string& name, LvmDisk*& toMove)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmDisk* const disk = lvmFindDisk(name);
    if (!disk) return lvmFailed;
    LvmLogicalVolume& volume = *LVMV->volumes[disk->volume];
    const LvmCopySet& set = lvmSetOf(*disk);
    if (volume.busy) return volume.busy;
    if (set.syncRuns) return lvmSyncRuns;
    if (const LvmRc rc = lvmWriteDefFile()) return rc; // the next start needs a remaining volume in the file

    if (lvmOtherSyncdCopy(*disk)) {
        removeCopy(*disk);
        return lvmOk;
    }
    if (!lvmCheckTables()) return lvmFailed;
    if (set.diskCount() > 1) return lvmMirrorsNotInSync; // the volume is the only good copy
    if (lvmActiveParts(set) == 0) {
        removeVolume(*disk);
        return lvmOk;
    }
    if (!hasRoomElsewhere(volume, set)) return lvmNoRoomToMove;
    // Asks about the whole logical volume, since the data could land in a set that is being
    // synchronized.
    if (volume.syncsRunning > 0) return lvmSyncRuns;
    // Set while the mutex is held, so that no other deletion slips in before the process starts.
    volume.busy = lvmDeleteRuns;
    toMove = disk;
    return lvmOk;
}

LvmRc lvmDelVol(const std::string& name, ProcessNumber& process)
{
    // Stays 0 if no process was needed and the deletion is finished on return.
    process = 0;
    LvmDisk* toMove = nullptr;
    if (const LvmRc rc = deleteVolume(name, toMove)) return rc;
    return toMove ? startMove(*toMove, process) : lvmOk;
}

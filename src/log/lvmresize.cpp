// Changes how many partitions of a logical volume are allocated. These are always its first ones. A change has two
// calls, so that the caller can work between them.
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "output/trace.h"

// Grows or shrinks the allocated part of a logical volume in two steps, with the volume's busy
// field as the state between them. An extension allocates at once in lvmResize; its commit only
// clears busy, and its abort shrinks back to the old capacity. A reduction only sets busy at first
// and gives up partitions at its commit, so its abort has nothing to restore. Both steps hold the
// configuration latch exclusively, but not between the calls, where busy alone keeps a second
// resize out.
static LvmRc checkCapacity(const LvmLogicalVolume& volume, std::uint32_t capacity)
{
    if (capacity == 0) return lvmBadCapacity;
    return capacity > volume.partitions.size() ? lvmNoSpace : lvmOk;
}

static void allocate(LvmLogicalVolume& volume, std::uint32_t capacity) REQUIRES(LVMV->mutex)
{
    TRACE(LVM, "%s uses %u of %zu partitions; before, %u.\n", lvmLVName(volume.id), capacity, volume.partitions.size(),
          volume.allocatedPartitions);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // Visits all partitions, so the same loop grows and shrinks: with capacity 3 of 5, partitions
    // 0 to 2 become allocated and 3 and 4 do not.
    for (std::uint32_t i = 0; i < volume.partitions.size(); i++) volume.partitions[i].allocated = i < capacity;
    volume.allocatedPartitions = capacity;
    if (lvmCheckpoint(LvmCkpt::partitions, volume.id) != lvmOk) pkException("LVMEXT789");
}

// Allocates all disk space of the volumes, since files from older servers can have holes.
static bool reserveSpace(LvId id) REQUIRES(LVMV->mutex)
{
    for (const auto& disk : LVMV->disks) {
        if (!disk || disk->volume != id) continue;
        // The latch is taken before the mutex is released for the slow disk work, and the mutex is
        // held again before the latch goes.
        const LatchHeld latch(disk->latch, latchShared, LVMV->mutex, HERE);
        const Unlocked unlocked(LVMV->mutex);
        if (disk->isOpen && !lvmReserveSpace(*disk)) return false;
    }
    return true;
}

// Ends the change that `running` names.
static LvmRc finish(LvId id, LvmRc running, std::uint32_t capacity = UINT32_MAX)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    // A commit or abort without its matching first call, or a repeated one, ends here.
    if (!volume || volume->busy != running) return lvmFailed;
    // UINT32_MAX means that the allocation stays as it is. An error below leaves busy set, so the
    // change is still open and can be ended by another call.
    if (capacity != UINT32_MAX) {
        if (const LvmRc rc = checkCapacity(*volume, capacity)) return rc;
        if (capacity > volume->allocatedPartitions) return lvmFailed;
        allocate(*volume, capacity);
    }
    volume->busy = lvmOk;
    return lvmOk;
}

LvmRc lvmResize(LvId id, std::uint32_t newCapacity)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return lvmFailed;
    if (volume->busy) return volume->busy;
    if (const LvmRc rc = checkCapacity(*volume, newCapacity)) return rc;
    if (newCapacity <= volume->allocatedPartitions) return lvmBadCapacity;
    // Comes before any change to the volume, so a lack of space leaves its allocation and busy as
    // they were.
    if (!reserveSpace(id)) return lvmNoSpace;
    volume->busy = lvmExtendRuns;
    allocate(*volume, newCapacity);
    return lvmOk;
}

LvmRc lvmCommitExtend(LvId id) { return finish(id, lvmExtendRuns); }
LvmRc lvmAbortExtend(LvId id, std::uint32_t oldCapacity) { return finish(id, lvmExtendRuns, oldCapacity); }

LvmRc lvmBeginReduce(LvId id, std::uint32_t newCapacity)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return lvmFailed;
    if (volume->busy) return volume->busy;
    if (const LvmRc rc = checkCapacity(*volume, newCapacity)) return rc;
    if (newCapacity > volume->allocatedPartitions) return lvmFailed;
    // The new capacity is checked but not kept; lvmCommitReduce must pass it again.
    volume->busy = lvmReduceRuns;
    return lvmOk;
}

LvmRc lvmCommitReduce(LvId id, std::uint32_t newCapacity) { return finish(id, lvmReduceRuns, newCapacity); }
void lvmAbortReduce(LvId id) { (void)finish(id, lvmReduceRuns); }

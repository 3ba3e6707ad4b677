// Takes single copies offline and brings them back.
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "output/trace.h"

// Changes the state of one copy at a time, under LVMV->mutex and with the latches taken in the
// order configuration, copy set, checkpoint. findIdle starts both operations: it gives lvmFailed
// for an unknown name, otherwise the volume's busy code, which is lvmOk when nothing runs. A
// change of state is followed by a checkpoint, and a failure of that checkpoint raises an
// exception. The filling of a copy is started only after varyOn has released mutex and latches.
static LvmRc findIdle(const std::string& name, LvmDisk*& disk)
{
    disk = lvmFindDisk(name);
    return disk ? LVMV->volumes[disk->volume]->busy : lvmFailed;
}

// Opens an offline volume again. A volume whose size has changed is refused.
static LvmRc reopen(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    if (const LvmRc rc = lvmOpenDisk(disk)) return rc;
    // The capacity kept from earlier must match exactly, as the partition table was built from it.
    LvmRc rc = disk.device.pages == disk.capacity ? lvmClaimDisk(disk) : lvmNotAvailable;
    if (!rc) rc = lvmInitVolumeArea(disk);
    if (!rc) return lvmOk;
    TRACE(LVM, "Volume %s, once with %u pages, is not taken: %d.\n", disk.name.c_str(), disk.capacity, rc);
    lvmCloseDisk(disk);
    return rc;
}

// Brings a copy online. `toFill` gets it if it must be filled.
static LvmRc varyOn(const std::string& name, LvmDisk*& toFill)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmDisk* disk = nullptr;
    if (const LvmRc rc = findIdle(name, disk)) return rc;
    const LatchHeld copies(lvmSetOf(*disk).latch, latchExclusive, LVMV->mutex, HERE);
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    if (disk->state != LvmCopyState::offline) return lvmAlreadyOnline;
    // A returning copy may be out of date, so another synchronized one must exist to fill it from.
    if (!lvmOtherSyncdCopy(*disk) || !lvmCheckTables()) return lvmFailed;
    if (lvmSetOf(*disk).syncRuns) return lvmSyncRuns;
    if (const LvmRc rc = reopen(*disk)) return rc;
    if (lvmBeginSync(*disk)) toFill = disk;
    if (lvmCheckpoint(LvmCkpt::disks) != lvmOk) pkException("LVMVARY456");
    return lvmOk;
}

LvmRc lvmVaryOn(const std::string& name, ProcessNumber& process, OutStreamDesc* waits)
{
    process = 0;
    LvmDisk* toFill = nullptr;
    if (const LvmRc rc = varyOn(name, toFill)) return rc;
    return toFill ? lvmStartSync(*toFill, process, waits) : lvmOk;
}

LvmRc lvmVaryOff(const std::string& name)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmDisk* disk = nullptr;
    if (const LvmRc rc = findIdle(name, disk)) return rc;
    LvmCopySet& set = lvmSetOf(*disk);
    if (set.syncRuns) return lvmSyncRuns;
    const LatchHeld copies(set.latch, latchExclusive, LVMV->mutex, HERE);
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    if (disk->state == LvmCopyState::offline) return lvmAlreadyOffline;
    if (set.diskCount() < 2) return lvmOnlyCopy;
    // Two disks in the set are not enough: the other one must also be synchronized.
    if (!lvmOtherSyncdCopy(*disk)) return lvmNoOtherCopy;
    disk->state = LvmCopyState::offline;
    if (lvmCheckpoint(LvmCkpt::disks) != lvmOk) pkException("LVMVARY824");
    // The device is closed only after the checkpoint has recorded the copy as offline.
    lvmCloseDisk(*disk);
    return lvmOk;
}

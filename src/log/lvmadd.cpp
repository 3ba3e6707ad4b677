// New volumes and copies. A file enters the tables only if it can be written and has no other server's data.
#include <cerrno>

#include "kernel/check.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"

// Takes a file from its name to a working volume or to a further copy of one. lvmClaimDisk locks
// the file, refuses foreign data and reserves the space. addVolume then builds a copy set and
// partition entries around the disk, whereas openCopy joins the disk to an existing set and takes
// over its size. Both ways hold the configuration latch, then the checkpoint latch, remove the
// disk again if a step fails, and end with a checkpoint that records the change. Filling a new
// copy starts only after the latches and the mutex are released.
bool lvmReserveSpace(LvmDisk& disk)
{
    // The capacity is widened first, so that the byte count of a large volume does not wrap in 32
    // bits.
    const int error = disk.device.file.allocate(std::uint64_t{disk.capacity} * lvmPageSize);
    if (error != ENOSPC && error != EDQUOT) return true; // some file systems do not support allocation
    outMsgf(LVM_VOLUME_NO_ROOM, disk.name);
    return false;
}

// Returns with the mutex held, as on entry, but gives it up while it reads the file. On failure
// the caller has to remove or close the disk.
LvmRc lvmClaimDisk(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    if (!disk.device.file.lock()) {
        outMsgf(LVM_VOLUME_IN_USE, disk.name);
        return lvmNotAvailable;
    }
    // Copied before the mutex is released, since checkpoints change the shared record page.
    const std::uint64_t configuration = lvmGetOwnRecord(LVMV->recordPage.get()).configuration;
    const Unlocked unlocked(LVMV->mutex);
    const std::uint64_t found = lvmReadArea(disk.name).own.configuration;
    const bool isKnown = disk.copyIndex >= 0; // the volume comes back online
    // A configuration number in the file must be this server's: 7 is refused by a server with 9,
    // even for a known volume. If none is found (0), a known volume is accepted as it is, and a
    // new one only if it is empty.
    if (found ? found == configuration : isKnown || lvmIsEmpty(disk.device)) {
        (void)disk.device.file.makePrivate(); // fails for another user's file
        return lvmReserveSpace(disk) ? lvmOk : lvmNotAvailable;
    }
    outMsgf(LVM_INST_VOLUME_USED, disk.name);
    return lvmNotAvailable;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

static LvmRc addVolume(LvmLogicalVolume& volume, LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    if (const LvmRc rc = lvmClaimDisk(disk)) return rc;
    // Partition entries name their copy set, so the set has to exist before them.
    lvmAddCopySet(disk);
    LvmRc rc = lvmAddLPEntries(volume.id, disk);
    if (!rc) rc = lvmInitVolumeArea(disk);
    if (rc) {
        lvmCloseDisk(disk); // releases the mutex, and no thread may find a volume without a copy set
        lvmRemoveFromCopySet(disk);
        return rc;
    }
    // Set only after the area is written. The checkpoint in lvmAddVol needs it, because a copy set
    // without a synced copy fails lvmCheckTables.
    disk.state = LvmCopyState::synced;
    return lvmOk;
}

LvmRc lvmAddVol(LvId id, const std::string& name)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return lvmFailed;
    if (volume->busy) return volume->busy;
    if (lvmFindDisk(name)) return lvmAlreadyDefined;

    // Held from the first change of the tables to the checkpoint, so that lvmWriteRestartRecord
    // cannot write a half-added volume in between.
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    LvmDisk* disk = nullptr;
    if (const LvmRc rc = lvmAddDisk(name, disk)) return rc;
    if (const LvmRc rc = addVolume(*volume, *disk)) {
        lvmRemoveDisk(*disk);
        return rc;
    }
    if (lvmCheckpoint(LvmCkpt::all) != lvmOk) pkException("LVMADD234");
    return lvmOk;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

static std::int64_t excessMegabytes(const LvmDisk& disk, const LvmDisk& copied)
{
    if (disk.partitions == copied.partitions) return 0;
    // Signed, because the new file may be the smaller one. Ten partitions and 5 MB of residual
    // against eight and 3 MB give 2 * lvmPartitionMB + 2. Each residual is rounded down to whole
    // megabytes by itself.
    return (std::int64_t{disk.partitions} - copied.partitions) * lvmPartitionMB + disk.residual / lvmPagesPerMB -
           copied.residual / lvmPagesPerMB;
}

static LvmRc fitCopy(LvmDisk& disk, const LvmDisk& copied, bool mayBeLarger)
{
    if (disk.partitions < copied.partitions) return lvmCopyUnsuitable;
    if (disk.partitions > copied.partitions && !mayBeLarger) return lvmCopyLarger;
    // All copies in a set get the same number of partitions, and what a larger file has beyond
    // them becomes residual. If a partition had 100 pages, a capacity of 1,050 cut from 10 to 8
    // partitions would leave 250.
    disk.partitions = copied.partitions;
    disk.residual = disk.capacity - disk.partitions * lvmPartitionPages;
    return lvmOk;
}

static LvmRc openCopy(LvmDisk& disk, const LvmDisk& copied, bool mayBeLarger, std::int64_t& excess)
    REQUIRES(LVMV->mutex)
{
    // Must come before fitCopy, which makes the partition counts equal and the excess 0. The
    // caller gets the value even if the copy is then refused as too large or too small.
    excess = excessMegabytes(disk, copied);
    if (const LvmRc rc = fitCopy(disk, copied, mayBeLarger)) return rc;
    if (const LvmRc rc = lvmClaimDisk(disk)) return rc;
    // Not earlier: lvmClaimDisk takes a copyIndex of 0 or more for a known volume and would then
    // accept a file that has no tables but is not empty.
    disk.volume = copied.volume;
    disk.copyIndex = copied.copyIndex;
    return lvmInitVolumeArea(disk);
}

// Adds a volume to the set. `toFill` gets the new copy if it must be filled.
static LvmRc addCopy(LvmCopySet& set, const std::string& name, const LvmDisk& copied, bool mayBeLarger,
                     std::int64_t& excess, LvmDisk*& toFill) REQUIRES(LVMV->mutex)
{
    // A free slot holds -1. A full set is refused before a file is touched.
    const auto slot = std::find(set.disks.begin(), set.disks.end(), -1);
    if (slot == set.disks.end()) return lvmCopySetFull;
    const LatchHeld latch(set.latch, latchExclusive, LVMV->mutex, HERE);
    const LatchHeld checkpoint(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // The checkpoint below raises an exception for inconsistent tables, so they are checked here,
    // while a return code is still possible.
    if (!lvmCheckTables()) return lvmFailed;

    LvmDisk* disk = nullptr;
    if (const LvmRc rc = lvmAddDisk(name, disk)) return rc;
    if (const LvmRc rc = openCopy(*disk, copied, mayBeLarger, excess)) {
        lvmRemoveDisk(*disk);
        return rc;
    }
    *slot = disk->diskIndex;
    if (lvmBeginSync(*disk)) toFill = disk;
    // The disk must be in its slot by now, since the checkpoint checks that each disk appears
    // exactly once in its set.
    if (lvmCheckpoint(LvmCkpt::disksAndCopies) != lvmOk) pkException("LVMADD294");
    return lvmOk;
}

LvmRc lvmAddCopy(LvId id, const std::string& name, const std::string& copied, bool mayBeLarger, LvmNewCopy& result)
{
    result = {};
    // Carries the disk out of the block, whose end releases the latches and the mutex before
    // lvmStartSync runs. It stays null if there is nothing to fill.
    LvmDisk* toFill = nullptr;
    {
        const Locked lock(LVMV->mutex);
        const LatchHeld latch(LVMV->configuration, latchExclusive, LVMV->mutex, HERE);
        const LvmLogicalVolume* const volume = lvmGetLV(id);
        if (!volume) return lvmFailed;
        if (volume->busy) return volume->busy;
        if (lvmFindDisk(name)) return lvmAlreadyDefined;
        const LvmDisk* const disk = lvmFindDisk(copied);
        if (!disk || disk->volume != id) return lvmNotFound;
        LvmCopySet& set = lvmSetOf(*disk);
        if (const LvmRc rc = addCopy(set, name, *disk, mayBeLarger, result.excessMB, toFill)) return rc;
    }
    return toFill ? lvmStartSync(*toFill, result.process, nullptr) : lvmOk;
}

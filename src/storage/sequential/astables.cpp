// The rows of sequential volumes, and their locks.
#include "device/mms/mms.h"
#include "output/format.h"
#include "storage/sequential/as_private.h"

// Defines the tables of sequential volumes and segments, and keeps the entries derived from a
// volume's row in step with it. Volumes are inserted, removed and replaced by functions that
// change the row, its dates and its assignment together in the caller's transaction. Two separate
// locks guard a volume: one protects its row, the other claims the volume itself for use. Results
// of the device layer are translated here into those of the storage layer.
const Table<SequentialVolume> sequentialVolumes{"AS.Volume.Status",
                                                1,
                                                {&SequentialVolume::id,
                                                 &SequentialVolume::name,
                                                 &SequentialVolume::pool,
                                                 &SequentialVolume::classId,
                                                 &SequentialVolume::written,
                                                 &SequentialVolume::occupancy,
                                                 &SequentialVolume::status,
                                                 &SequentialVolume::hasErrors,
                                                 &SequentialVolume::access,
                                                 &SequentialVolume::position,
                                                 &SequentialVolume::nextSegment,
                                                 &SequentialVolume::lastOfSideA,
                                                 &SequentialVolume::capacity,
                                                 &SequentialVolume::attributes,
                                                 &SequentialVolume::timesBegun,
                                                 &SequentialVolume::isScratch,
                                                 &SequentialVolume::isTwoSided,
                                                 &SequentialVolume::lastWrite,
                                                 &SequentialVolume::lastRead,
                                                 &SequentialVolume::timesMounted,
                                                 &SequentialVolume::writeErrors,
                                                 &SequentialVolume::readErrors,
                                                 &SequentialVolume::pendingSince,
                                                 &SequentialVolume::location,
                                                 &SequentialVolume::mediaDate,
                                                 &SequentialVolume::mediaState,
                                                 &SequentialVolume::logicalOccupancy,
                                                 &SequentialVolume::beginReclaim,
                                                 &SequentialVolume::endReclaim,
                                                 nullptr, // formatted by an agent
                                                 nullptr, // encryption
                                                 nullptr,
                                                 nullptr,
                                                 nullptr,
                                                 nullptr}};

// The variable exists only so that hide() runs during static initialization. It must stay below
// the table, since objects of one source file are initialized in the order of their definitions.
static const bool isHidden = sequentialVolumes.hide(&SequentialVolume::attributes); // it has keys of encrypted tapes

// Pool and status come first, so that a scan can pick the filling volumes of one pool, as
// isAnyFree() does. Because status and written bytes are part of the entry, it must be exchanged
// whenever they change.
const Table<VolumeAssignment> volumeAssignments{"AS.Volume.Assignment",
                                                5,
                                                {&VolumeAssignment::pool, &VolumeAssignment::status,
                                                 &VolumeAssignment::written, &VolumeAssignment::name,
                                                 &VolumeAssignment::id}};

// A segment is found by volume, start and offset; callers set these three before they fetch.
const Table<SequentialSegment> sequentialSegments{"AS.Segments",
                                                  3,
                                                  {&SequentialSegment::volume, &SequentialSegment::start,
                                                   &SequentialSegment::offset, &SequentialSegment::position,
                                                   &SequentialSegment::size, &SequentialSegment::writer},
                                                  1};

// Names the drive that holds the volume at this moment, followed by the current local date. Empty
// if the device class is unknown or not a tape class, or if no drive of its library has the
// volume.
std::optional<std::string> asWriterNow(const SequentialVolume& volume)
{
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    if (!devClass || !asIsTape(*devClass)) return {};
    for (const DriveView& one : mmsListDrives(devClass->library))
        if (one.volume == volume.name) return one.drive->name + " " + dateTimeStr(localDate());
    return {};
}

// A missing row, a failed fetch and a row without a writer all give an empty string, so the result
// cannot tell them apart.
std::string asWriterOf(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t start, std::uint32_t offset)
{
    SequentialSegment row{volume, start, offset};
    return sequentialSegments.fetch(txn, row) == tbOk ? row.writer.value_or("") : std::string();
}

// Used both to add an entry and to find it again for removal. The row passed for a removal must
// therefore have the values with which the entry was made.
VolumeAssignment asAssignmentOf(const SequentialVolume& volume)
{
    return {volume.pool, volume.status, volume.written, volume.name, volume.id};
}

// Stops at the first error and leaves the earlier insertions in the transaction, which must then
// not be committed. The same holds for asRemoveVolume() and asReplaceVolume().
SsRc asInsertVolume(TmTxnDesc* txn, const SequentialVolume& volume)
{
    if (const SsRc rc = ssInsert(txn, sequentialVolumes, volume)) return rc;
    const SsRc rc = asInsertDates(txn, volume);
    return rc ? rc : ssInsert(txn, volumeAssignments, asAssignmentOf(volume));
}

SsRc asRemoveVolume(TmTxnDesc* txn, const SequentialVolume& volume)
{
    if (const SsRc rc = ssRemove(txn, sequentialVolumes, volume)) return rc;
    const SsRc rc = asRemoveDates(txn, volume);
    return rc ? rc : ssRemove(txn, volumeAssignments, asAssignmentOf(volume));
}

// `old` must be the row as stored, since its values locate the dates and the assignment to remove.
// If volume 7 of pool 3 goes from filling with 500 bytes to full with 900, the entry with filling
// and 500 is removed and one with full and 900 is inserted.
SsRc asReplaceVolume(TmTxnDesc* txn, const SequentialVolume& old, const SequentialVolume& changed)
{
    using V = SequentialVolume;
    // Only these columns are stored. Changes of access, hasErrors or the error counts in `changed`
    // have no effect here, and name and pool must be the same in both rows, or the assignment
    // would differ from the row.
    const TbRc failed = sequentialVolumes.update(
        txn, changed, &V::written, &V::occupancy, &V::logicalOccupancy, &V::status, &V::position, &V::nextSegment,
        &V::lastOfSideA, &V::isTwoSided, &V::attributes, &V::capacity, &V::timesBegun, &V::timesMounted,
        &V::pendingSince, &V::lastWrite, &V::lastRead, &V::location, &V::mediaDate, &V::mediaState, &V::beginReclaim,
        &V::endReclaim);
    if (const SsRc rc = ssTableRc(HERE, failed)) return rc;
    if (const SsRc rc = asRemoveDates(txn, old)) return rc;
    if (const SsRc rc = asInsertDates(txn, changed)) return rc;
    // Removed before the insertion, since both entries are equal if neither status nor written
    // bytes changed.
    const SsRc rc = ssRemove(txn, volumeAssignments, asAssignmentOf(old));
    return rc ? rc : ssInsert(txn, volumeAssignments, asAssignmentOf(changed));
}

std::uint64_t asCapacityOf(const SequentialVolume& volume, const DevClass& devClass)
{
    // A capacity of 0 means that the volume has none of its own: with 0 and a class capacity of
    // 100 the result is 100, with 40 it is 40.
    return volume.capacity ? volume.capacity : devClass.capacity;
}

// Several device results share one storage result, so callers that must tell them apart, as
// AsTxn::openChosen() does to note errors, have to look at the PvrRc first.
SsRc asMapRc(PvrRc rc)
{
    switch (rc) {
    case pvrOk:
        return ssOk;
    case pvrCancelled:
        return ssCancelled;
    case pvrNoMountPoint:
        return ssNoMountPoint;
    case pvrNoVolume:
    case pvrFailed:
    case pvrUnreachable:
    case pvrBlank:
        return ssUnavailable;
    // Becomes a read error whatever the operation was; AsTxn::flushOutput() therefore chooses its
    // result for writing itself.
    case pvrIoError:
        return ssReadFailed;
    case pvrWrongBlock:
        return ssDamaged;
    case pvrInUse:
        return ssVolInUse;
    case pvrEndOfVolume:
    case pvrEndOfSide:
        return ssNoSpace;
    }
    // Reached only by a value that the switch does not list.
    return ssInternal;
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

static SsRc lockRow(TmTxnDesc* txn, std::uint32_t volume, LockMode mode)
{
    // Every result but a granted lock counts as a conflict, also an aborted wait, which asClaim()
    // reports separately.
    return tmLock(HERE, txn, LockType::sequentialVolume, volume, {}, mode) != lockGranted ? ssLockConflict : ssOk;
}

// The caller sets `volume.id`. The row is fetched after the lock is granted, so that no other
// holder can change it between the two steps. The lock is not released here, even if the fetch
// fails.
SsRc asLockVolume(TmTxnDesc* txn, SequentialVolume& volume, LockMode mode)
{
    const SsRc rc = lockRow(txn, volume.id, mode);
    return rc ? rc : ssFetch(txn, sequentialVolumes, volume, ssNoVol);
}

// Gives up the lock at once, so the row may be outdated as soon as this returns. That is enough
// for choosing a volume, but a change should start from asLockVolume(), as AsTxn::apply() does.
SsRc asReadVolume(TmTxnDesc* txn, SequentialVolume& volume)
{
    if (const SsRc rc = lockRow(txn, volume.id, LockMode::shared)) return rc;
    const SsRc rc = ssFetch(txn, sequentialVolumes, volume, ssNoVol);
    tmUnlock(txn, LockType::sequentialVolume, volume.id, {});
    return rc;
}

// Claims the volume itself, independently of the lock on its row, so the row can still be read
// while somebody writes to the volume.
SsRc asClaim(TmTxnDesc* txn, std::uint32_t volume, bool waits)
{
    const LockRc rc = tmLock(HERE, txn, LockType::volumeInUse, volume, {}, LockMode::exclusive, waits);
    // The same conflict gives ssLockConflict to a caller that waited, and ssVolInUse to one that
    // did not. asAwaitVolume() relies on this to decide whether to wait again.
    return !rc ? ssOk : rc == lockAborted ? ssCancelled : rc == lockConflict && waits ? ssLockConflict : ssVolInUse;
}

// Must be called once for each successful asClaim(); AsTxn counts its claims per volume for this
// purpose.
void asUnclaim(TmTxnDesc* txn, std::uint32_t volume) { tmUnlock(txn, LockType::volumeInUse, volume, {}); }

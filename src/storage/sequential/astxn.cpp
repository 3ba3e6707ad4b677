// The sequential volumes of a transaction. Before the commit all data is flushed, then the volumes' rows are changed.
#include <algorithm>

#include "device/pvropen.h"
#include "device/pvrretention.h"
#include "kernel/options.h"
#include "messages/storage.h"
#include "storage/sequential/as_private.h"
#include "storage/spcpool.h"

AsTxn* asGetTxn(TmTxnDesc* txn)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return nullptr;
    if (!part->sequential) part->sequential = std::make_unique<AsTxn>(txn);
    return static_cast<AsTxn*>(part->sequential.get());
}

AsTxn& AsTxn::partOf(std::int32_t pool)
{
    if (poolTypeOf(pool) == PoolType::primary) return *this;
    std::unique_ptr<AsTxn>& copy = copies[pool];
    if (!copy) copy.reset(new AsTxn(txn, this));
    return *copy;
}

// ---- The output volume ---------------------------------------------------------------------------------------------

std::uint64_t AsTxn::roomLeft() const { return open ? asRoomOn(written->row, *open->devClass) : 0; }

bool AsTxn::hasVolumes() const
{
    return !volumes.empty() ||
           std::any_of(copies.begin(), copies.end(), [](const auto& copy) { return copy.second->hasVolumes(); });
}

SsRc AsTxn::closeOutput()
{
    const SsRc rc = flushOutput();
    open.reset();
    return rc;
}

SsRc AsTxn::closeOutputs()
{
    SsRc rc = closeOutput();
    for (const auto& [pool, copy] : copies)
        if (!rc) rc = copy->closeOutput();
    return rc;
}

void AsTxn::beginForce()
{
    const bool isNeeded = open && !forced && written->flushed < written->added;
    if (isNeeded) forced = flushing.begin([&volume = *open] { return volume.flush(); });
    for (const auto& [pool, copy] : copies) copy->beginForce();
}

// Waits for the running flush, which must end before any other use of the volume.
void AsTxn::awaitForce()
{
    if (forced && flushing.await(std::exchange(forced, 0)) == pvrOk) written->flushed = written->added;
}

SsRc AsTxn::flushOutput()
{
    awaitForce();
    if (!open || !written->added) return ssOk;
    written->row.position = open->position();
    const PvrRc rc = written->flushed < written->added ? open->flush() : pvrOk;
    if (!rc) written->flushed = written->added;
    if (!rc) return ssOk;
    hasFailed = true;
    if (rc == pvrIoError) asNoteError(written->row.id, VolumeAccess::readOnly);
    return rc == pvrEndOfVolume ? ssNoSpace : ssWriteFailed;
}

// Leaves the volume, to be flushed in the background when the next volume is open.
void AsTxn::flushLater()
{
    written->row.position = open->position();
    kept = std::move(open->mountPoint);
    left[written->row.id] = std::move(open);
}

void AsTxn::beginFlushes()
{
    for (auto& [id, volume] : std::exchange(left, {}))
        flushes[id] = flushing.begin([volume = std::move(volume)] { return volume->flush(); });
}

bool AsTxn::isFlushed()
{
    beginFlushes();
    for (const auto& [volume, transfer] : std::exchange(flushes, {})) {
        const int rc = flushing.await(transfer);
        if (rc == pvrIoError) asNoteError(volume, VolumeAccess::readOnly);
        if (rc) return false;
        volumes.at(volume).flushed = volumes.at(volume).added;
    }
    return true;
}

bool AsTxn::canFlushLater() const
{
    return whole == this && open && written->flushed < written->added && open->flushesUnmounted();
}

SsRc AsTxn::endOutput()
{
    written->row.status = AsStatus::full;
    if (asIsTape(*open->devClass)) asNoteCapacity(written->row.id, written->row.capacity = written->row.written);
    passedOver.insert(written->row.id);
    if (canFlushLater()) {
        flushLater();
        return ssOk;
    }
    const SsRc rc = flushOutput();
    if (!rc) kept = std::move(open->mountPoint);
    open.reset();
    return rc;
}

void AsTxn::failOutput(bool isVolumesFault)
{
    hasFailed = true;
    open.reset();
    if (isVolumesFault) asNoteError(written->row.id, VolumeAccess::readOnly);
}

SsRc AsTxn::openOutput(std::int32_t id)
{
    awaitForce();
    if (open && written->row.pool == id && asFitsCluster(txn, written->row)) return ssOk;
    if (canFlushLater()) {
        flushLater();
        if (written->row.pool != id) kept.release();
    } else if (const SsRc rc = closeOutput()) {
        return rc;
    }
    if (!ssGetTxnDesc(txn)->openStores) // the copies are complete, and may have the only drive
        if (const SsRc rc = closeOutputs()) return rc;
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, id, pool)) return rc;
    const SsRc rc = openNext(pool);
    beginFlushes();
    return rc;
}

// Notes the state for undo(). After undo(), data written since the mark remains on the volumes, but is overwritten by
// the next transaction.
AsTxn::Mark AsTxn::mark()
{
    if (open && written->added) written->row.position = open->position();
    return volumes;
}

// Flushes the data from before the mark, since undo() closes all volumes, and the transaction does not use them again.
bool AsTxn::keepWritten(const Mark& before)
{
    for (const auto& [id, one] : before) {
        AsWritten& now = volumes.at(id);
        if (now.flushed >= one.added || flushes.contains(id)) continue;
        if (!open || written->row.id != id || open->flush() != pvrOk) return false;
        now.flushed = one.added;
    }
    return true;
}

void AsTxn::undo(Mark before)
{
    awaitForce();
    beginFlushes();
    hasFailed = !keepWritten(before);
    open.reset();
    for (auto& [id, one] : volumes) {
        passedOver.insert(id);
        const int claims = one.claims;
        const std::uint64_t flushed = one.flushed;
        const auto old = before.find(id);
        one = old == before.end() ? AsWritten{{id}} : std::move(old->second);
        one.claims = claims;
        one.flushed = flushed;
    }
}

// Whether test options discard the data.
static bool isForTests(TmTxnDesc* txn, std::int32_t pool)
{
    if (options.nullFileDeviceClass) return true;
    const std::string name = options.nullPoolName.get();
    return !name.empty() && name == ssPoolName(txn, pool);
}

void AsTxn::noteNew(const PvrVolume& volume, SequentialVolume& row)
{
    const std::uint64_t bytes = volume.capacity();
    if (bytes || asIsTape(*volume.devClass)) row.capacity = bytes;
    if (std::string kept = volume.attributes(); !kept.empty()) row.attributes = std::move(kept);
    row.isTwoSided = volume.isTwoSided();
}

// Opens the volume. Writing continues where this transaction stopped, or behind the committed data.
SsRc AsTxn::openChosen(PvrMountPoint mountPoint, const SequentialVolume& row)
{
    if (volumes.empty()) ssGetTxnDesc(txn)->atEnd([this](bool) { release(); });
    AsWritten& one = volumes.try_emplace(row.id, AsWritten{row}).first->second;
    one.claims++;
    const bool isBack = left.contains(row.id) || flushes.contains(row.id); // must be closed before reopening
    if (isBack && !isFlushed()) {
        hasFailed = true;
        return ssWriteFailed;
    }
    const std::optional<std::string>& position = one.row.position;
    const DevClassPointer devClass = mountPoint.devClassPointer();
    const std::uint64_t capacity = asCapacityOf(row, *devClass);
    if (row.endReclaim && pvrIsCommittedWORM(row.name)) { // the database was restored, and is older than the file
        passedOver.insert(row.id);
        asNoteError(row.id, VolumeAccess::readOnly);
        return ssUnavailable;
    }
    const PvrMode mode = position ? PvrMode::write : PvrMode::writeEmpty;
    std::unique_ptr<PvrVolume> volume;
    PvrRequest request{
        row.name, row.id, mode, capacity, isForTests(txn, row.pool), asExtentOf(one.row, *devClass).used};
    request.pool = ssPoolName(txn, row.pool);
    request.attributes = one.row.attributes.value_or("");
    request.keptDays = ssGetTxnDesc(txn)->archiveDays;
    PvrRc rc = pvrOpen(std::move(mountPoint), request, volume);
    if (!rc && position) rc = volume->seek(*position);
    if (rc) {
        passedOver.insert(row.id);
        if (rc == pvrNoVolume) asNoteError(row.id, VolumeAccess::unavailable);
        if (rc == pvrIoError) asNoteError(row.id, VolumeAccess::readOnly);
        return asMapRc(rc);
    }
    if (!position) noteNew(*volume, one.row);
    one.mounts += asIsMountedAnew(row);
    written = &one;
    open = std::move(volume);
    return ssOk;
}

// Waits for the claim in order of arrival, but lets waiting users of a higher rank go first. ssLockConflict: the volume
// is still in use after half a minute.
static SsRc claimInTurn(TmTxnDesc* txn, const std::string& name, std::uint32_t volume, PvrMode mode)
{
    for (;;) {
        if (const SsRc rc = asClaim(txn, volume, true)) return rc;
        const std::vector<Media> others = mediaWaitersFor(name);
        if (std::none_of(others.begin(), others.end(), [mode](const Media& one) {
                const PvrMode its = one.state == MediaState::inputAccessWait ? PvrMode::read : PvrMode::write;
                return pvrMayEnd(pvrRankOf(its, one.user), pvrRankOf(mode));
            }))
            return ssOk;
        asUnclaim(txn, volume);
    }
}

// Whether the pool has a volume to write to that nobody uses, or may get a new one.
static bool isAnyFree(TmTxnDesc* txn, std::int32_t pool)
{
    StoragePool row;
    const DevClassPointer devClass = ssFindPool(txn, pool, row) == ssOk ? pvrFindDevClass(row.classId) : nullptr;
    if (!devClass || (asScratchCount(pool) < row.maxScratch && asHasScratch(*devClass))) return true;
    TbRc rc;
    std::set<std::uint32_t> used;
    for (const AsUse& one : asListUses()) used.insert(one.volume);
    for (const VolumeAssignment& one : volumeAssignments.scan(txn, rc, pool, AsStatus::filling)) {
        SequentialVolume volume{one.id};
        if (!used.contains(one.id) && asReadVolume(txn, volume) == ssOk && asIsWritable(volume)) return true;
    }
    return false;
}

// A writer can use another volume, and looks for one after half a minute. Who has laid down volumes does so only if one
// is free, since these are mounted again for each look.
SsRc asAwaitVolume(TmTxnDesc* txn, std::int32_t pool, std::uint32_t volume, PvrMode mode)
{
    VolumeName name{volume};
    if (const SsRc rc = ssFetch(txn, volumeNames, name, ssNoVol); rc && rc != ssNoVol) return rc;
    Media what{mode == PvrMode::read ? MediaState::inputAccessWait : MediaState::outputAccessWait,
               ssPoolName(txn, pool), name.name};
    if (const PvrRc rc = pvrMayWait(what)) return asMapRc(rc);
    for (const AsUse& one : asListUses()) {
        if (one.volume != volume) continue;
        what.holders.push_back(one.user);
        const PvrMode its = one.isOutput ? PvrMode::write : PvrMode::read;
        if (pvrMayEnd(pvrRankOf(mode), pvrRankOf(its, one.user))) (void)pvrEnd(one.user, one.name);
    }
    const PvrWait wait(std::move(what));
    SsRc rc;
    do rc = claimInTurn(txn, name.name, volume, mode);
    while (rc == ssLockConflict && (mode == PvrMode::read || (wait.laysDown() && !isAnyFree(txn, pool))));
    return rc;
}

SsRc asAwaitOutput(TmTxnDesc* txn, std::int32_t pool, std::uint32_t& volume)
{
    const SsRc rc = volume ? asAwaitVolume(txn, pool, volume, PvrMode::write) : asAwaitNew(txn, pool);
    if (rc != ssVolInUse && rc != ssNoSpace && rc != ssLockConflict) return rc;
    volume = 0;
    if (rc == ssLockConflict) return ssOk;
    const SsRc none = spcStgAwaitVolume(txn, pool, 0);
    return none == ssNoSpace ? rc : none;
}

// Chooses and opens the next volume. The mount point is released while waiting for a volume.
SsRc AsTxn::openNext(const StoragePool& pool)
{
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (!devClass) return ssInternal;
    for (std::uint32_t awaited = 0;;) {
        PvrMountPoint mountPoint = std::move(kept);
        if (!mountPoint)
            if (const PvrRc rc = mountPoint.acquire(devClass, pvrRankOf(PvrMode::write), true, {}, pool.name))
                return asMapRc(rc);
        SequentialVolume row;
        std::uint32_t busy = 0;
        SsRc rc = asChooseVolume(txn, pool, *devClass, passedOver, row, busy);
        if (awaited) asUnclaim(txn, std::exchange(awaited, 0)); // the chosen volume was claimed separately
        if (rc == ssVolInUse || rc == ssNoSpace) {
            mountPoint.release();
            claim.end(); // else the volume's user could wait for the reserved space
            if ((rc = asAwaitOutput(txn, pool.id, busy))) return rc;
            awaited = busy;
            continue;
        }
        if (rc) return rc;
        claim.noteGot(pool.id, asRoomOn(row, *devClass));
        rc = openChosen(std::move(mountPoint), row);
        if (!rc || rc == ssCancelled) return rc; // other errors: tries the next volume
    }
}

// ---- The end -------------------------------------------------------------------------------------------------------

// The mount point is released last: the next transaction that gets it then finds the volume free.
void AsTxn::release()
{
    flushing.awaitAll();
    left.clear();
    const PvrMountPoint mountPoint = open ? std::move(open->mountPoint) : PvrMountPoint();
    open.reset();
    for (const auto& [id, one] : volumes) {
        for (int i = 0; i < one.claims; i++) asUnclaim(txn, id);
        if (one.row.name.empty()) asNoteScratch(one.row.pool, -1, false); // the storage agent never mounted it
    }
}

// The volume stays pending for the pool's delay of reuse, since an older database that needs the data may be restored.
// A volume that can be written only once keeps its place: new data goes behind the old, until the volume is full.
SsRc asEmptyVolume(TmTxnDesc* txn, SequentialVolume& row)
{
    StoragePool pool;
    DeviceClass devClass{ssClassName(txn, row.classId)};
    if (const SsRc rc = ssFindPool(txn, row.pool, pool)) return rc;
    row.occupancy = row.logicalOccupancy = 0;
    const bool isWorm = deviceClasses.fetch(txn, devClass) == tbOk && ssNumberOf(devClass.isWorm) == 1;
    if (isWorm && !row.isScratch) return ssOk;
    row.written = 0;
    row.position.reset();
    row.nextSegment = 1;
    row.lastOfSideA = UINT32_MAX;
    const bool waits = row.isScratch || pool.reuseDelayDays;
    row.status = waits ? AsStatus::pending : AsStatus::filling;
    if (waits) row.pendingSince = localDate();
    return ssOk;
}

static void add(const AsWritten& written, SequentialVolume& row)
{
    const SequentialVolume& made = written.row;
    const Date now = latestDate();
    if (!row.position) row.timesBegun++;
    row.written = made.written;
    row.occupancy += written.added;
    row.logicalOccupancy += written.added;
    row.status = made.status;
    row.position = made.position;
    row.nextSegment = made.nextSegment;
    row.lastOfSideA = made.lastOfSideA;
    row.isTwoSided = made.isTwoSided;
    row.attributes = made.attributes;
    row.capacity = made.capacity;
    asCountMounts(row, written.mounts);
    row.pendingSince.reset();
    row.lastWrite = now;
    if (!row.lastRead) row.lastRead = now;
}

const AsWritten* AsTxn::writtenOn(std::uint32_t id) const
{
    if (const auto own = volumes.find(id); own != volumes.end()) return &own->second;
    for (const auto& [pool, copy] : copies)
        if (const AsWritten* const one = copy->writtenOn(id)) return one;
    return nullptr;
}

SsRc AsTxn::apply(std::uint32_t id)
{
    SequentialVolume old{id};
    if (const SsRc rc = asLockVolume(txn, old, LockMode::exclusive)) return rc;
    SequentialVolume row = old;
    const AsWritten* const volume = writtenOn(id);
    if (volume && volume->added)
        add(*volume, row);
    else if (volume && row.written)
        row.status = volume->row.status; // the transaction wrote nothing, but found the volume full
    if (volume && volume->added && row.endReclaim) asKeepVolume(row, ssGetTxnDesc(txn)->archiveDays);
    if (const auto less = freed.find(id); less != freed.end()) { // the freed data may be this transaction's own
        const auto& [bytes, wanted] = less->second;
        const std::int64_t left = static_cast<std::int64_t>(row.logicalOccupancy - bytes) + wanted;
        row.occupancy -= std::min(row.occupancy, bytes);
        row.logicalOccupancy = std::min(static_cast<std::uint64_t>(std::max<std::int64_t>(left, 0)), row.occupancy);
    }
    if (row.written && !row.occupancy)
        if (const SsRc rc = asEmptyVolume(txn, row)) return rc;
    if (row.status == AsStatus::full && !row.occupancy) outMsgf(SS_VOLUME_NOT_REUSABLE, row.name);
    if (row.status == AsStatus::pending) ssGetTxnDesc(txn)->atEnd([id](bool) { asCheckEmpty(id); });
    if (row.endReclaim && row.status != AsStatus::filling)
        ssGetTxnDesc(txn)->atEnd([row](bool aborts) {
            if (!aborts) asProtectVolume(row);
        });
    return asReplaceVolume(txn, old, row);
}

void AsTxn::addChanged(std::set<std::uint32_t>& changed) const
{
    for (const auto& [id, one] : volumes)
        if (one.added || one.row.status == AsStatus::full) changed.insert(id);
    for (const auto& [id, less] : freed) changed.insert(id);
    for (const auto& [pool, copy] : copies) copy->addChanged(changed);
}

bool AsTxn::prepare()
{
    if (hasFailed || flushOutput() != ssOk || !isFlushed()) return false;
    for (const auto& [pool, copy] : copies)
        if (copy->hasFailed || copy->flushOutput() != ssOk) return false;
    std::set<std::uint32_t> changed;
    addChanged(changed);
    for (const std::uint32_t id : changed)
        if (const SsRc rc = apply(id)) {
            outDiagf(HERE, "The row of volume %u cannot be changed, result %d.", id, rc);
            return false;
        }
    return true;
}

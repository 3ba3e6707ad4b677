// Defines, changes and deletes disk volumes. The first megabyte of a file must be empty for it to become a volume.
#include <cerrno>

#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

// Keeps a row for each disk volume in diskVolumes and the free map of its blocks in a bit vector,
// and changes both inside the caller's transaction. The entry in dsOnline and the label in the
// file are not part of that transaction, so functions registered with atEnd adjust them once it is
// known whether it aborted. The label of a new volume is written earlier, and cleared again on an
// abort. dsStrategy offers these functions to the rest of the server, together with storing and
// retrieving.
const Table<DiskVolume> diskVolumes{"DS.Volume.Status",
                                    1,
                                    {&DiskVolume::id, &DiskVolume::name, &DiskVolume::pool, &DiskVolume::access,
                                     &DiskVolume::pages, &DiskVolume::deviceBlocks, &DiskVolume::deviceBlockSize,
                                     &DiskVolume::awaitsShredding}};

// Volume 7 gives DSKV0000000007. Ten digits suffice for the largest 32-bit number, so the names
// are equally long.
std::string dsBitVectorName(std::uint32_t volume) { return strFormat("DSKV%.10u", volume); }

SsRc dsMapRc(SourceLine place, BvRc rc, std::uint32_t volume)
{
    switch (rc) {
    case bvOk:
        return ssOk;
    case bvBadCapacity:
        return ssVolTooLarge;
    case bvNoMemory:
        return ssNoMemory;
    case bvNoDbSpace:
        return ssNoDbSpace;
    case bvNoLogSpace:
        return ssNoLogSpace;
    case bvInUse:
        return ssVolInUse;
    default:
        // Results without a code of their own are logged here, since the caller sees no more than
        // ssInternal.
        outDiagf(place, "The free map of volume %u gives result %d.", volume, rc);
        return ssInternal;
    }
}

SsRc dsOpenMap(TmTxnDesc* txn, std::uint32_t volume, BvHandle*& map)
{
    return dsMapRc(HERE, bvOpen(txn, dsBitVectorName(volume), map), volume);
}

static SsRc mapOf(TmTxnDesc* txn, std::uint32_t volume, BvStatus& status)
{
    BvHandle* map = nullptr;
    if (const SsRc rc = dsOpenMap(txn, volume, map)) return rc;
    status = bvGetStatus(*map);
    return ssOk;
}

// ---- DEFINE --------------------------------------------------------------------------------------------------------

static SsRc openNew(DsVolume& volume, DiskVolume& row)
{
    if (blkDiskOpen(row.name, BlkCache::use, volume.disk)) return ssVolNotAvailable;
    // Locked before the label is read, so that no other holder of the lock can change what is
    // found there.
    if (!volume.disk.file.lock()) return ssVolInUse;
    if (blkDiskOpen(row.name, BlkCache::pass, volume.direct)) return ssVolNotAvailable;
    const DsLabel label = dsCheckLabel(volume.disk, row);
    if (label != DsLabel::blank) return label == DsLabel::unreadable ? ssVolNotAvailable : ssVolInUse;
    return ssOk;
}

static SsRc measure(const std::string& path, DiskVolume& row)
{
    BlkDisk disk;
    const int error = blkDiskOpen(path, BlkCache::use, disk);
    // Page 0 holds no block, so a file needs two pages to store anything, and n pages give n - 1
    // blocks to compare with the capacity of a map.
    if (error == ENXIO || (!error && disk.pages < 2)) return ssVolNoRoom;
    if (error) return ssVolNotAvailable;
    if (disk.pages - 1 > bvMaxCapacity) return ssVolTooLarge;
    row.pages = row.deviceBlocks = static_cast<std::uint32_t>(disk.pages);
    return ssOk;
}

static SsRc defineVolume(TmTxnDesc* txn, const PoolVolume& volume, const VolumeRequest& request)
{
    const VolumeAccess access = request.access;
    DiskVolume row{volume.id, volume.name, volume.pool, access};
    if (const SsRc rc = measure(volume.name, row)) return rc;
    const auto made = std::make_shared<DsVolume>(row);
    made->access = access;
    if (const SsRc rc = openNew(*made, row)) return rc;

    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // Registered before the label is written: if that or a later step fails and the transaction
    // aborts, the label is cleared. The callback shares `made`, which keeps the files open until
    // the transaction ends.
    part->atEnd([made](bool aborts) {
        if (aborts) return void(dsClearLabel(made->disk)); // so that the file can be defined again
        // Volumes with any other access are online from the commit on, without VARY ONLINE.
        if (made->access == VolumeAccess::unavailable) return;
        const Locked lock(dsMutex);
        dsOnline[made->id] = made;
    });
    if (dsWriteLabel(made->disk, row, volume.changedBy)) return ssVolNotAvailable;
    const BvRc failed = bvCreate(txn, dsBitVectorName(row.id), dsBlocksOf(row));
    if (const SsRc rc = dsMapRc(HERE, failed, row.id)) return rc;
    return ssInsert(txn, diskVolumes, row);
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

bool dsIsUsed(std::uint32_t volume)
{
    const Locked lock(dsMutex);
    const DsVolumePointer online = dsFind(volume);
    return online && online->users > 0;
}

static void forget(const DiskVolume& row)
{
    DsVolumePointer online;
    {
        const Locked lock(dsMutex);
        // The pointer outlives the erasing, so the label can be cleared through the file that is
        // already open. An offline volume is opened for this alone.
        online = dsFind(row.id);
        dsOnline.erase(row.id);
    }
    BlkDisk disk;
    const bool isOpen = online || blkDiskOpen(row.name, BlkCache::use, disk) == 0;
    BlkDisk& open = online ? online->disk : disk;
    // The file can have been given another use since, so a label that does not match the row is
    // left alone.
    if (isOpen && dsCheckLabel(open, row) == DsLabel::good) (void)dsClearLabel(open);
    if (online) outMsgf(SS_VARYOFF_COMPLETE, row.name);
}

static SsRc deleteVolume(TmTxnDesc* txn, const PoolVolume& volume)
{
    DiskVolume row{volume.id};
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssInternal)) return rc;
    if (dsIsUsed(row.id)) return ssVolInUse;
    BvStatus map{};
    if (const SsRc rc = mapOf(txn, row.id, map)) return rc;
    // Reserved blocks count too, because a store that is under way may still fill them.
    if (map.allocated || map.reserved) return ssVolHasData;
    if (const SsRc rc = dsMapRc(HERE, bvDestroy(txn, dsBitVectorName(row.id)), row.id)) return rc;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    part->atEnd([row](bool aborts) {
        if (!aborts && row.access != VolumeAccess::destroyed) forget(row); // else a newer database may need the label
    });
    return ssRemove(txn, diskVolumes, row);
}

// ---- Access --------------------------------------------------------------------------------------------------------

static bool isOffline(std::uint32_t volume)
{
    // Arriving and leaving volumes are still in dsOnline and do not count as offline.
    const Locked lock(dsMutex);
    return !dsFind(volume);
}

static SsRc update(TmTxnDesc* txn, const PoolVolume& volume, const VolumeChange& change)
{
    const VolumeAccess access = change.access;
    const bool isOut = access == VolumeAccess::unavailable || access == VolumeAccess::destroyed;
    if (isOut && !isOffline(volume.id)) return ssVolMustBeOffline;
    const DiskVolume row{volume.id, {}, 0, access};
    const TbRc failed = diskVolumes.update(txn, row, &DiskVolume::access);
    if (const SsRc rc = ssTableRc(HERE, failed)) return rc;
    if (access == VolumeAccess::readWrite) // a volume that was to go once it is shredded stays
        if (const SsRc rc = ssTableRc(HERE, diskVolumes.update(txn, row, &DiskVolume::awaitsShredding))) return rc;
    if (access == VolumeAccess::destroyed && volume.pool > 0) {
        BvStatus map{};
        if (const SsRc rc = mapOf(txn, volume.id, map)) return rc;
        // The row already says destroyed, but for an empty volume the caller gets ssVolDeleted in
        // place of ssOk. The callback is not needed, as the volume was found offline above.
        if (!map.allocated && !map.reserved) return ssVolDeleted;
    }
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // Stores go by the access in memory, which changes only with the commit. The values are
    // copied, since `volume` and `change` may be gone by then.
    part->atEnd([id = volume.id, access](bool aborts) {
        if (aborts) return;
        const Locked lock(dsMutex);
        if (const DsVolumePointer online = dsFind(id)) online->access = access;
    });
    return ssOk;
}

SsRc ssSetVolPending(TmTxnDesc* txn, const PoolVolume& volume)
{
    DiskVolume row{volume.id};
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol)) return rc;
    if (row.access != VolumeAccess::destroyed)
        if (const SsRc rc = update(txn, volume, VolumeAccess::readOnly)) return rc;
    row.awaitsShredding = 1;
    // `row` still has the old access, but only the mark is written, so the change made by `update`
    // stays.
    return ssTableRc(HERE, diskVolumes.update(txn, row, &DiskVolume::awaitsShredding));
}

// ---- Questions -----------------------------------------------------------------------------------------------------

static constexpr double pagesInMegabyte = 256;

static SsRc describeVolume(TmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status)
{
    DiskVolume row{volume.id};
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol)) return rc;
    BvStatus map{};
    if (const SsRc rc = mapOf(txn, row.id, map)) return rc;
    const double taken = map.allocated + map.reserved;
    status.access = row.access;
    status.megabytes = row.pages / pagesInMegabyte;
    // Page 0 counts as used as soon as a block is allocated. With 6399 blocks allocated, none
    // reserved and 25600 pages, 6400 of 25600 pages are in use.
    status.usedPct = status.triggerUsedPct = ssPercent(taken + (map.allocated ? 1 : 0), row.pages);
    const bool isPending = row.awaitsShredding && row.access != VolumeAccess::readWrite; // older servers left the mark
    status.state = isPending ? VolumeState::pending : isOffline(volume.id) ? VolumeState::offline : VolumeState::online;
    return ssOk;
}

static SsRc describePool(TmTxnDesc* txn, std::int32_t pool, SpaceStatus& status)
{
    double pages = 0, used = 0, writablePages = 0, writableUsed = 0;
    TbRc rc;
    for (const DiskVolume& row : diskVolumes.scan(txn, rc)) {
        if (row.pool != pool) continue;
        BvHandle* handle = nullptr;
        if (bvOpen(txn, dsBitVectorName(row.id), handle) != bvOk) continue; // the volume is being defined or deleted
        const BvStatus map = bvGetStatus(*handle);
        // Suppose one volume of 2560 pages is online for writing with 255 blocks allocated,
        // another of the same size is read-only with 511, and nothing is reserved. Then 256 + 512
        // of 5120 pages are used in all, and 256 of 2560 in the writable part. A volume with
        // nothing allocated adds nothing to `used`, yet its page 0 counts in the writable part.
        const double taken = 1.0 + map.allocated + map.reserved;
        pages += row.pages;
        if (map.allocated) used += taken;
        if (row.access != VolumeAccess::readWrite || isOffline(row.id)) continue;
        writablePages += row.pages;
        writableUsed += taken;
    }
    status = {pages / pagesInMegabyte, ssPercent(used, pages), ssPercent(writableUsed, writablePages),
              writablePages / pagesInMegabyte};
    // The scan sets `rc`, so it is read after the loop has ended.
    return ssTableRc(HERE, rc);
}

static std::string fullName(const StoragePool&, const std::string& volume) { return psInInstance(volume); }

const StrategyRow dsStrategy{Strategy::disk, fullName,     defineVolume, deleteVolume, update,
                             describeVolume, describePool, dsStore,      dsRetrieve,   dsDeallocSeg};

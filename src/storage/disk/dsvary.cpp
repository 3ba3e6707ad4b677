// Varying disk volumes online and offline. A volume goes offline when its last user has left it.
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

// Keeps the volumes that are online in dsOnline and moves them in and out of it; dsMutex guards
// the map and the state, access and user count of its volumes. A volume enters as arriving,
// becomes online once its unfinished regions have been overwritten, and passes through
// goingOffline before takeOffline erases it. Other code works on a volume through a hold, which
// counts as a user until it is released, and takeOffline waits for the last of them.
PkMutex dsMutex("disk volumes", LockRank::storage);
std::map<std::uint32_t, DsVolumePointer> dsOnline;
// Wakes takeOffline when a hold ends, when VARY ONLINE cancels the move, or when the server halts.
static PkCondition released;
static bool halts GUARDED_BY(dsMutex);

DsVolumePointer dsFind(std::uint32_t volume)
{
    const auto found = dsOnline.find(volume);
    return found == dsOnline.end() ? nullptr : found->second;
}

// Returns a pointer whose deleter gives the hold back, so all copies of it count as one user. The
// deleter owns the original pointer, and the volume therefore outlives its removal from dsOnline.
// It also locks dsMutex, so the last copy must be let go without that mutex.
static DsVolumePointer hold(DsVolumePointer volume) REQUIRES(dsMutex)
{
    DsVolume* const held = volume.get();
    held->users++;
    return {held, [volume = std::move(volume)](DsVolume*) {
                const Locked lock(dsMutex);
                volume->users--;
                released.broadcast();
            }};
}

// An arriving volume can be held here, unlike in dsHoldWritable, which takes only those that are
// fully online. Null means that the volume is not online or is on its way out.
DsVolumePointer dsHold(std::uint32_t id)
{
    const Locked lock(dsMutex);
    const DsVolumePointer volume = dsFind(id);
    return volume && volume->state != DsState::goingOffline ? hold(volume) : nullptr;
}

std::vector<DsVolumePointer> dsHoldWritable(std::int32_t pool)
{
    static std::uint32_t turn GUARDED_BY(dsMutex) = 0;
    std::vector<DsVolumePointer> found;
    const Locked lock(dsMutex);
    for (const auto& [id, volume] : dsOnline)
        if (volume->pool == pool && volume->state == DsState::online && volume->access == VolumeAccess::readWrite &&
            !ssIsLeased(id))
            found.push_back(hold(volume));
    // Each call that finds volumes starts one further, which spreads the stores. With volumes 5, 7
    // and 9 and `turn` at 4, 4 % 3 is 1 and the order becomes 7, 9, 5. Without the test for an
    // empty result the modulus would be zero.
    if (!found.empty())
        std::rotate(found.begin(), found.begin() + static_cast<std::ptrdiff_t>(turn++ % found.size()), found.end());
    return found;
}

// Uses a transaction of its own, since the caller's transaction will be aborted.
void dsStopWriting(const DsVolumePointer& volume)
{
    {
        const Locked lock(dsMutex);
        if (volume->access != VolumeAccess::readWrite) return;
        volume->access = VolumeAccess::readOnly;
    }
    outMsgf(SS_VOL_NOW_READO_ERR, volume->name);
    TmTxn txn(HERE);
    // Only the access column is written, so the empty name and the pool 0 do not reach the table.
    // If this fails, the volume stays read-only in memory until it is opened again with the stored
    // access.
    const DiskVolume row{volume->id, {}, 0, VolumeAccess::readOnly};
    if (diskVolumes.update(txn, row, &DiskVolume::access) != tbOk || txn.end() != tmOk)
        outDiagf(HERE, "That %s may only be read could not be kept.", volume->name.c_str());
}

static void tell(OutStreamDesc* out, Message<Text> message, const std::string& volume)
{
    if (out)
        outTextf(out, message, volume);
    else
        outMsgf(message, volume);
}

// ---- Online --------------------------------------------------------------------------------------------------------

static SsRc checkMap(const DiskVolume& row)
{
    TmTxn txn(HERE);
    BvHandle* map = nullptr;
    return bvOpen(txn, dsBitVectorName(row.id), map) != bvOk || bvGetStatus(*map).capacity != dsBlocksOf(row)
               ? ssInternal
               : ssOk;
}

// Null: the volume cannot go online, which has been reported.
static DsVolumePointer open(const DiskVolume& row, OutStreamDesc* out)
{
    // The file is opened twice: `disk` serves the lock, the size and the label, and `direct` the
    // transfers of data.
    auto volume = std::make_shared<DsVolume>(row);
    volume->access = row.access;
    const auto refuse = [&](Message<Text> message) {
        tell(out, message, row.name);
        return nullptr;
    };
    if (blkDiskOpen(row.name, BlkCache::use, volume->disk) || !volume->disk.file.lock() ||
        blkDiskOpen(row.name, BlkCache::pass, volume->direct))
        return refuse(SS_VARYON_OPEN_ERROR);
    if (volume->disk.pages < row.pages) return refuse(SS_VARYON_REDUCED_CAPACITY);
    const DsLabel label = dsCheckLabel(volume->disk, row);
    if (label != DsLabel::good)
        return refuse(label == DsLabel::unreadable ? SS_VARYON_READ_ERROR : SS_VARYON_BAD_LABEL);
    return checkMap(row) != ssOk ? refuse(SS_VARYON_INTERNAL_ERROR) : volume;
}

static int bringOnline(const DiskVolume& row, OutStreamDesc* out)
{
    const DsVolumePointer volume = open(row, out);
    if (!volume) return ssVolNotAvailable;
    DsVolumePointer arriving;
    {
        const Locked lock(dsMutex);
        // Two VARY ONLINE commands can both get this far, and emplace lets one of them in. Testing
        // `halts` under the same mutex keeps a volume from entering after dsHalt has emptied the
        // map.
        if (halts || !dsOnline.emplace(row.id, volume).second) return ssVolOnline;
        // Until the overwriting is done, dsHoldWritable passes over the volume, and the hold keeps
        // takeOffline waiting.
        volume->state = DsState::arriving;
        arriving = hold(volume);
    }
    dsShredUnfinished(arriving);
    if (pkIsHalting()) return ssVolNotAvailable; // the next start overwrites the rest
    {
        const Locked lock(dsMutex);
        // VARY OFFLINE may have come during the overwriting; its goingOffline must not be
        // replaced.
        if (volume->state == DsState::arriving) volume->state = DsState::online;
    }
    tell(out, row.access == VolumeAccess::readOnly ? SS_VARYON_COMPLETE_READONLY : SS_VARYON_COMPLETE, row.name);
    return ssOk;
}

// With a stream the thread is joined and its result returned. Without one, ssOk says no more than
// that the thread has begun.
static SsRc run(const char* name, OutStreamDesc* waits, std::function<int()> work) // null: does not wait
{
    ThreadIndex thread = 0;
    if (pkCreateThread(name, std::move(work), waits ? &thread : nullptr)) return ssNoThread;
    return waits ? static_cast<SsRc>(pkJoinThread(thread)) : ssOk;
}

// `stays`: the volume was going offline, which has been cancelled.
static bool isOnline(std::uint32_t volume, bool& stays)
{
    const Locked lock(dsMutex);
    const DsVolumePointer online = dsFind(volume);
    if (!online) return false;
    stays = online->state == DsState::goingOffline;
    if (stays) online->state = DsState::online;
    released.broadcast();
    return true;
}

SsRc dsVaryOn(std::uint32_t volume, OutStreamDesc* waits)
{
    DiskVolume row{volume};
    if (const SsRc rc = ssFetch(TmTxn(HERE), diskVolumes, row, ssNoVol)) return rc;
    bool stays = false;
    if (isOnline(volume, stays)) return stays ? ssOk : ssVolOnline;
    if (row.access == VolumeAccess::unavailable) return ssVolUnavailable;
    if (row.access == VolumeAccess::destroyed) return ssVolDestroyed;
    return run("DsVaryOnThread", waits, [row, waits] { return bringOnline(row, waits); });
}

// ---- Offline -------------------------------------------------------------------------------------------------------

static int takeOffline(const DsVolumePointer& volume, OutStreamDesc* out)
{
    {
        const Locked lock(dsMutex);
        while (volume->state == DsState::goingOffline && volume->users > 0 && !halts) released.wait(dsMutex);
        if (volume->state != DsState::goingOffline) return ssVolOnline; // VARY ONLINE came meanwhile
        // If the halt ended the wait, dsHalt has already emptied the map, and DELETE can also have
        // removed the entry. Comparing the pointers spares another object under the same number.
        if (dsFind(volume->id) != volume) return ssVolNotOnline;
        dsOnline.erase(volume->id);
    }
    tell(out, SS_VARYOFF_COMPLETE, volume->name);
    return ssOk;
}

SsRc dsVaryOff(std::uint32_t volume, OutStreamDesc* waits)
{
    DsVolumePointer online;
    {
        const Locked lock(dsMutex);
        online = dsFind(volume);
        if (!online || online->state == DsState::goingOffline) return ssVolNotOnline;
        // Set before the thread starts, so that new holds are refused from here on while the
        // present users finish.
        online->state = DsState::goingOffline;
    }
    const SsRc rc = run("DsVaryOffThread", waits, [online, waits] { return takeOffline(online, waits); });
    if (rc != ssNoThread) return rc;
    const Locked lock(dsMutex);
    online->state = DsState::online;
    return rc;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

static void startVolume(const DiskVolume& row)
{
    switch (row.access) {
    case VolumeAccess::unavailable:
        return outMsgf(SS_VARYON_ACCESS_UNAVAILABLE, row.name);
    case VolumeAccess::destroyed:
        return outMsgf(SS_VARYON_ACCESS_DESTROYED, row.name);
    case VolumeAccess::readOnly:
        outMsgf(SS_VOL_IS_READO, row.name);
        break;
    default:
        break;
    }
    (void)bringOnline(row, nullptr); // errors have been reported
}

static SsRc readVolumes(std::vector<DiskVolume>& rows)
{
    const TmTxn txn(HERE);
    return ssTableRc(HERE, diskVolumes.list(txn, rows));
}

std::vector<std::string> dsVolumeNames()
{
    std::vector<DiskVolume> rows;
    (void)readVolumes(rows); // errors have been reported
    std::vector<std::string> names;
    for (const DiskVolume& row : rows) names.push_back(row.name);
    return names;
}

int dsStart()
{
    {
        const Locked lock(dsMutex);
        halts = false;
    }
    std::vector<DiskVolume> rows;
    if (readVolumes(rows) != ssOk) return -1;
    // The volumes are started one after the other in this thread, overwriting included. One that
    // cannot be opened does not stop the start; only an unreadable table does.
    for (const DiskVolume& row : rows) startVolume(row);
    return 0;
}

void dsHalt()
{
    dsForgetIdleRegions(0);
    std::map<std::uint32_t, DsVolumePointer> closed; // destroyed last, so that files are closed without the mutex
    const Locked lock(dsMutex);
    halts = true;
    dsOnline.swap(closed);
    released.broadcast();
}

// Chooses the next volume to write to: the fullest one that no other transaction is writing to, then an empty one, then
// a new one. Collocated data shares a volume with other data only as a last resort.
#include "device/blame.h"
#include "device/mms/mms.h"
#include "storage/sequential/as_private.h"

// ---- Collocation ---------------------------------------------------------------------------------------------------

void asKeepTogether(TmTxnDesc* txn, std::int32_t pool, AsCluster cluster)
{
    AsTxn* const whole = asGetTxn(txn);
    if (!whole) return;
    AsCluster& now = whole->chosen.clusters[pool];
    if (now.id != cluster.id) (void)ssFinishStores(txn); // new data may need another volume; the commit reports errors
    now = std::move(cluster);
}

void asAvoid(TmTxnDesc* txn, std::set<std::uint32_t> volumes)
{
    if (AsTxn* const whole = asGetTxn(txn)) whole->chosen.avoided = std::move(volumes);
}

bool asFitsCluster(TmTxnDesc* txn, const SequentialVolume& volume)
{
    AsChosen& chosen = asGetTxn(txn)->chosen;
    return chosen.volumes[volume.id].cluster == chosen.clusters[volume.pool].id;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

namespace
{
class Choice
{
public:
    Choice(TmTxnDesc* txn, AsChosen& chosen, const StoragePool& pool, const std::set<std::uint32_t>& passedOver,
           SequentialVolume& volume, std::uint32_t& busy, bool isForAgent)
        : txn(txn), chosen(chosen), cluster(chosen.clusters[pool.id]), pool(pool), passedOver(passedOver),
          volume(volume), busy(busy), isForAgent(isForAgent)
    {
    }
    SsRc choose(const DevClass& devClass);

private:
    // Each of these functions claims a volume. ssNoVol: there is none of this kind.
    SsRc take(std::uint32_t id);
    SsRc takeLast();
    SsRc takeFullest(); // with collocation: only among volumes with data of the cluster
    SsRc takeLeastFilled(bool isEmpty);
    SsRc takeAny();
    SsRc claim(std::uint32_t id);

    TmTxnDesc* const txn;
    AsChosen& chosen;
    const AsCluster& cluster;
    const StoragePool& pool;
    const std::set<std::uint32_t>& passedOver;
    SequentialVolume& volume;
    std::uint32_t& busy;
    const bool isForAgent;
    std::uint32_t doubtful = 0; // a volume that is only used if there is no other
};
} // namespace

bool asIsWritable(const SequentialVolume& volume)
{
    return volume.status == AsStatus::filling && volume.access == VolumeAccess::readWrite && !volume.hasErrors &&
           !ssIsLeased(volume.id);
}

SsRc Choice::claim(std::uint32_t id)
{
    volume = {id};
    SsRc rc = asClaim(txn, id, false);
    if (rc == ssVolInUse && !busy) busy = id;
    if (rc) return rc == ssVolInUse ? ssNoVol : rc;
    rc = asReadVolume(txn, volume);
    if (!rc && volume.pool == pool.id && asIsWritable(volume)) return ssOk;
    asUnclaim(txn, id);
    return rc ? rc : ssNoVol;
}

// Whether people would have to bring the volume back into its library.
static bool isAway(TmTxnDesc* txn, const SequentialVolume& volume)
{
    VolumeAccess access{};
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    const LibraryPointer library = devClass ? mmsFindLibDesc(devClass->library) : nullptr;
    return library && library->type != LibraryType::manual &&
           asDistanceOf(txn, volume.id, access) == AsDistance::outside;
}

SsRc Choice::take(std::uint32_t id)
{
    if (passedOver.count(id)) return ssNoVol;
    const SsRc rc = claim(id);
    if (rc || !(chosen.avoided.contains(id) || pvrIsDoubtful(volume.name) || isAway(txn, volume))) return rc;
    asUnclaim(txn, id);
    if (!doubtful) doubtful = id;
    return ssNoVol;
}

SsRc Choice::takeLast()
{
    for (const auto& [id, one] : chosen.volumes)
        if (one.cluster == cluster.id)
            if (const SsRc rc = take(id); rc != ssNoVol) return rc;
    return cluster.lastVolume ? take(cluster.lastVolume) : ssNoVol;
}

SsRc Choice::takeFullest()
{
    TbRc rc;
    for (const VolumeAssignment& one : volumeAssignments.scanBackwards(txn, rc, pool.id, AsStatus::filling)) {
        if (cluster.isOn && !one.written) return ssNoVol;
        if (cluster.isOn && !cluster.isOn(one.id)) continue;
        if (const SsRc failed = take(one.id); failed != ssNoVol) return failed;
    }
    return rc ? ssTableRc(HERE, rc) : ssNoVol;
}

SsRc Choice::takeLeastFilled(bool isEmpty)
{
    TbRc rc;
    for (const VolumeAssignment& one : volumeAssignments.scan(txn, rc, pool.id, AsStatus::filling)) {
        if (isEmpty && one.written) return ssNoVol;
        if (isEmpty && chosen.volumes.count(one.id)) continue;
        if (const SsRc failed = take(one.id); failed != ssNoVol) return failed;
    }
    return rc ? ssTableRc(HERE, rc) : ssNoVol;
}

// Tries all volumes of the pool, since a scan of the assignments misses a row that is just being replaced.
SsRc Choice::takeAny()
{
    TbRc rc;
    for (const PoolContent& one : poolContents.scan(txn, rc, pool.id))
        if (const SsRc failed = take(one.volume); failed != ssNoVol) return failed;
    return rc ? ssTableRc(HERE, rc) : ssNoVol;
}

SsRc Choice::choose(const DevClass& devClass)
{
    const bool isKeptTogether = cluster.isOn != nullptr;
    SsRc rc = isKeptTogether ? takeLast() : ssNoVol;
    if (rc == ssNoVol) rc = takeFullest();
    if (rc == ssNoVol && isKeptTogether) rc = takeLeastFilled(true);
    if (rc == ssNoVol) rc = asMakeScratch(txn, pool, devClass, volume, isForAgent);
    if (rc == ssNoSpace) rc = ssNoVol;
    if (rc == ssNoVol && isKeptTogether) rc = takeLeastFilled(false);
    if (rc == ssNoVol && !busy) rc = takeAny();
    if (rc == ssNoVol && doubtful) rc = claim(doubtful);
    return rc == ssNoVol ? (busy || asIsMaking(pool.id) ? ssVolInUse : ssNoSpace) : rc;
}

void asTellOutput(TmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume)
{
    asGetTxn(txn)->chosen.volumes[volume.id].use =
        std::make_unique<AsUsed>(AsUse{volume.id, volume.name, pool.id, pool.name, true});
}

SsRc asChooseVolume(TmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass,
                    const std::set<std::uint32_t>& passedOver, SequentialVolume& volume, std::uint32_t& busy,
                    bool isForAgent)
{
    busy = 0;
    AsChosen& chosen = asGetTxn(txn)->chosen;
    if (const SsRc rc = Choice(txn, chosen, pool, passedOver, volume, busy, isForAgent).choose(devClass)) return rc;
    AsChosen::Volume& one = chosen.volumes[volume.id];
    one.cluster = chosen.clusters[pool.id].id;
    if (one.use || volume.name.empty()) return ssOk;
    asTellOutput(txn, pool, volume);
    return !volume.written && volume.timesBegun ? asNoteReuse(volume) : ssOk;
}

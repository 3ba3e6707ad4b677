// The space that a transaction can use in a pool without waiting for other transactions.
#include "device/pvrblock.h"
#include "device/pvropen.h"
#include "storage/sequential/as_private.h"

static constexpr std::uint32_t pauseMs = 50; // enough for other transactions to take the volumes they have chosen

// ---- Room that is kept free ----------------------------------------------------------------------------------------

static PkMutex mutex("claimed room");
namespace
{
struct Claim {
    std::int32_t pool = 0;
    std::uint64_t bytes = 0;
};
} // namespace
static std::map<const AsRoomClaim*, Claim> claims GUARDED_BY(mutex);
static std::map<std::int32_t, std::uint64_t> got GUARDED_BY(mutex); // by pool: bytes on volumes taken so far

std::uint64_t AsRoomClaim::gotFrom(std::int32_t pool)
{
    const Locked lock(mutex);
    return got[pool];
}

void AsRoomClaim::noteGot(std::int32_t pool, std::uint64_t bytes)
{
    const Locked lock(mutex);
    got[pool] += bytes;
    const auto own = claims.find(this);
    if (own == claims.end()) return;
    if (own->second.bytes > bytes)
        own->second.bytes -= bytes;
    else
        claims.erase(own);
}

void AsRoomClaim::end()
{
    const Locked lock(mutex);
    claims.erase(this);
}

bool AsRoomClaim::take(std::int32_t pool, std::uint64_t bytes, std::uint64_t room, std::uint64_t excess,
                       std::uint64_t gotBefore)
{
    const Locked lock(mutex);
    room -= std::min(room, got[pool] - gotBefore);
    for (const auto& [other, claim] : claims)
        if (other != this && claim.pool == pool) room -= std::min(room, claim.bytes + excess);
    if (bytes > room) return false;
    claims.erase(this);
    if (bytes) claims[this] = {pool, bytes};
    return true;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

bool asIsTape(const DevClass& devClass)
{
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    return type && type->readLabel && !type->blocksBefore;
}

// A block occupies at least a page. The unused rest of a block is a hole in the file.
AsExtent asExtentOf(const SequentialVolume& volume, const DevClass& devClass)
{
    static constexpr std::uint64_t page = 4096;
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    if (!type || !type->blocksBefore) return {volume.written};
    const std::uint64_t blocks = type->blocksBefore(volume.position.value_or("")), length = blocks * pvrBlockSize;
    const std::uint64_t used = std::min(length, std::max(volume.written + blocks * pvrBlockHeader, blocks * page));
    return {used, length - used};
}

// The bytes that still fit on the volume. A tape announces its end early and takes no data from there on.
std::uint64_t asRoomOn(const SequentialVolume& volume, const DevClass& devClass)
{
    static constexpr std::uint64_t blockBytes = pvrBlockSize - pvrBlockHeader, leastWarning = 1 << 20, partOfTape = 50;
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    const std::uint64_t capacity = asCapacityOf(volume, devClass);
    const std::uint64_t warning = asIsTape(devClass) ? std::max(leastWarning, capacity / partOfTape) : 0;
    const std::uint64_t left = capacity - std::min(capacity, asExtentOf(volume, devClass).used + warning);
    return type && type->blocksBefore ? left / pvrBlockSize * blockBytes : left;
}

std::uint64_t asGrowthOf(const StoragePool& pool, const DevClass& devClass, std::uint64_t onVolumes)
{
    const std::uint32_t used = asScratchCount(pool.id), more = pool.maxScratch > used ? pool.maxScratch - used : 0;
    std::uint64_t possible = 0;
    const bool isTooMuch = __builtin_mul_overflow(std::uint64_t{more}, devClass.capacity, &possible) ||
                           __builtin_add_overflow(possible, onVolumes, &possible);
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    if (!type || !possible) return 0;
    if (isTooMuch) possible = UINT64_MAX;
    return type->freeBytes ? std::min(possible, type->freeBytes(devClass)) : possible;
}

class AsRoom
{
public:
    AsRoom(const StoragePool& pool, const DevClass& devClass, bool insists)
        : pool(pool), devClass(devClass), insists(insists), isEndUnknown(insists && asIsTape(devClass))
    {
    }
    void addOwn(const SequentialVolume& row) { own += add(row); }
    void addFree(const SequentialVolume& row) { largest = std::max(largest, add(row)); }
    void addUsed(const SequentialVolume& row)
    {
        const std::uint64_t bytes = on(row);
        ofOthers += bytes;
        if (bytes > mostUsed) busy = row.id;
        mostUsed = std::max(mostUsed, bytes);
    }
    std::uint32_t busiest() const { return busy; } // the volume in use that has the most space
    SsRc take(AsRoomClaim& claim, std::uint64_t bytes) const
    {
        const bool grows = insists || asHasScratch(devClass);
        const std::uint64_t growing = grows ? asGrowthOf(pool, devClass, growth) : growth, all = left + growing;
        const std::uint64_t mine = std::min(all, own), needed = bytes - std::min(bytes, mine);
        if (claim.take(pool.id, needed, all - mine, insists ? 0 : mostOnOne(growing), gotBefore)) return ssOk;
        return bytes <= all + ofOthers ? ssVolInUse : ssNoSpace;
    }

private:
    std::uint64_t on(const SequentialVolume& row) const
    {
        static constexpr std::uint64_t perhaps = std::uint64_t{1} << 50;
        return isEndUnknown ? perhaps : asRoomOn(row, devClass);
    }
    // How much another transaction may take beyond its reservation: a whole volume, or nothing if the file systems
    // limit the space.
    std::uint64_t mostOnOne(std::uint64_t growing) const
    {
        const std::uint32_t used = asScratchCount(pool.id);
        if (used >= pool.maxScratch) return largest;
        return growing / (pool.maxScratch - used) < devClass.capacity ? 0 : devClass.capacity;
    }
    std::uint64_t add(const SequentialVolume& row)
    {
        const std::uint64_t bytes = on(row);
        const std::uint64_t grows = row.isScratch ? bytes : std::min(bytes, asExtentOf(row, devClass).holes);
        growth += grows;
        left += bytes - grows;
        return bytes;
    }

    const StoragePool& pool;
    const DevClass& devClass;
    const bool insists, isEndUnknown;
    const std::uint64_t gotBefore = AsRoomClaim::gotFrom(pool.id);
    std::uint64_t left = 0;    // bytes that need no more space on the file systems
    std::uint64_t growth = 0;  // bytes that need more space there
    std::uint64_t own = 0;     // on the transaction's own volumes
    std::uint64_t largest = 0; // the most on one free volume
    std::uint64_t ofOthers = 0, mostUsed = 0;
    std::uint32_t busy = 0;
};

SsRc AsTxn::addRoom(std::uint32_t volume, const std::set<std::uint32_t>& used, AsRoom& room)
{
    SequentialVolume row{volume};
    if (passedOver.count(volume) || whole->writtenOn(volume)) return ssOk;
    if (const SsRc rc = asReadVolume(txn, row)) return rc == ssNoVol ? ssOk : rc;
    if (!asIsWritable(row)) return ssOk;
    if (used.count(volume))
        room.addUsed(row);
    else
        room.addFree(row);
    return ssOk;
}

// Finally looks at all volumes of the pool, since a scan of the assignments misses rows that are just being replaced.
SsRc AsTxn::findRoom(const StoragePool& pool, const DevClass& devClass, std::uint64_t bytes, bool insists)
{
    AsRoom own(pool, devClass, insists);
    for (const auto& [id, one] : volumes)
        if (one.row.pool == pool.id && !passedOver.count(id)) own.addOwn(one.row);
    if (own.take(claim, bytes) == ssOk) return ssOk;
    TbRc rc;
    const std::set<std::uint32_t> used = asListOutputs();
    AsRoom some = own, all = own;
    for (const VolumeAssignment& one : volumeAssignments.scan(txn, rc, pool.id, AsStatus::filling))
        if (const SsRc failed = addRoom(one.id, used, some)) return failed;
    if (rc) return ssTableRc(HERE, rc);
    if (some.take(claim, bytes) == ssOk) return ssOk;
    for (const PoolContent& one : poolContents.scan(txn, rc, pool.id))
        if (const SsRc failed = addRoom(one.volume, used, all)) return failed;
    busyVolume = all.busiest();
    const SsRc found = rc ? ssTableRc(HERE, rc) : all.take(claim, bytes);
    if (found != ssNoSpace || !asIsMaking(pool.id)) return found;
    busyVolume = 0;
    return ssVolInUse;
}

SsRc AsTxn::awaitRoom(std::int32_t pool)
{
    if (busyVolume) {
        if (const SsRc rc = asAwaitOutput(txn, pool, busyVolume)) return rc;
        if (busyVolume) asUnclaim(txn, busyVolume);
        return ssOk;
    }
    if (const SsRc rc = asAwaitNew(txn, pool); rc != ssNoSpace) return rc;
    // Other transactions can use the drives meanwhile.
    const PvrWait others({MediaState::outputAccessWait, ssPoolName(txn, pool)});
    return pkDelayThread(pauseMs) ? ssCancelled : ssOk;
}

SsRc AsTxn::expect(std::int32_t id, std::uint64_t bytes, bool insists)
{
    if (open && written->row.pool == id && bytes <= roomLeft()) {
        claim.end();
        return ssOk;
    }
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, id, pool)) return rc;
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (!devClass) return ssInternal;
    const SsRc rc = findRoom(pool, *devClass, bytes, insists);
    if (rc != ssNoSpace && rc != ssVolInUse) return rc;
    if (insists && pkDelayThread(pauseMs)) return ssCancelled;
    asAwaitCheck();
    return findRoom(pool, *devClass, bytes, insists);
}

// The audit of classes, pools and volumes. Pools and volumes have rows in several tables, so a missing row can usually
// be restored.
#include "storage/ssaudit.h"

#include <set>

#include "accounts/admin.h"
#include "db/audittables.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/asretention.h"
#include "storage/ssrepair.h"

namespace
{
// Builds maps of the classes and pools and checks the tables against them. Strategies are
// corrected downwards: a pool follows its class, and a volume follows its pool.
class CatalogueAudit
{
public:
    explicit CatalogueAudit(AuditControl& control) : control(control) {}
    int run();

private:
    void checkClasses();
    void correctId(StoragePool& pool);
    void restorePools();
    void checkPool(const StoragePool& pool);
    bool correctClass(StoragePool& pool);
    bool correctNext(StoragePool& pool);
    bool correctValues(StoragePool& pool);
    bool correctStamp(StoragePool& pool);
    void checkPoolNames();
    void checkVolume(const PoolVolume& volume);
    void checkVolumeNames();
    void checkGlobals();

    const StoragePool* findPool(std::int32_t id) const
    {
        const auto pool = pools.find(id);
        return pool == pools.end() ? nullptr : &pool->second;
    }

    AuditControl& control;
    AuditTables tables;
    const Date today = localDate();
    std::map<std::uint32_t, DeviceClass> classes;
    std::map<std::int32_t, StoragePool> pools;
    std::map<std::int32_t, Strategy> used; // pools with volumes
};
} // namespace

// The order matters: restorePools() needs the classes, checkPool() needs the other pools for the
// chain of next pools, and checkVolume() relies on corrected pools. checkVolumeNames() removes
// superfluous rows after checkVolume() has put the needed ones right.
int CatalogueAudit::run()
{
    control.tell(SS_AUDIT_BEGIN);
    checkClasses();
    restorePools();
    for (const auto& [id, pool] : pools) checkPool(pool);
    checkPoolNames();
    dsAuditVolumes(control, tables);
    control.tell(SS_AUDIT_SEQ_BEGIN);
    asAuditVolumes(control, tables);
    tables.each(poolVolumes, [this](const PoolVolume& volume) { checkVolume(volume); });
    checkVolumeNames();
    // After a failed table operation some ids may not have been read, and a next id computed
    // without them could be too low.
    if (!tables.hasFailed()) checkGlobals();
    return tables.end();
}

// ---- Classes -------------------------------------------------------------------------------------------------------

static constexpr const char* diskClass = "DISK"; // this class always exists, with the id below
static constexpr std::uint32_t diskClassId = 0;

void CatalogueAudit::checkClasses()
{
    tables.each(deviceClasses, [this](DeviceClass one) {
        const bool isDisk = one.name == diskClass;
        const Strategy right = isDisk ? Strategy::disk : Strategy::sequential;
        // DISK must have the disk strategy and the id 0, and other classes must be sequential. A
        // DISK row with the id 5 is wrong even if its strategy is right.
        if ((one.strategy != right || (isDisk && one.id != diskClassId)) &&
            control.found(SS_AUDIT_INV_DEVCLASS, SS_AUDIT_INV_DEVCLASS_FIX, static_cast<int>(one.strategy), one.name)) {
            one.strategy = right;
            if (isDisk) one.id = diskClassId;
            tables.replace(deviceClasses, one);
        }
        classes[one.id] = one;
    });
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

// A pool with a wrong id gets the one that its volumes have.
void CatalogueAudit::correctId(StoragePool& pool)
{
    PoolName own{pool.id};
    if (used.contains(pool.id) || tables.find(poolNames, own)) return;
    // For example, pool P has the id 7, which is used nowhere else, but there are volumes in pool
    // 3, whose name row says P: P gets the id 3. Without such volumes checkPool() adds a name row
    // for 7.
    for (const auto& [id, strategy] : used) {
        PoolName name{id};
        if (!tables.find(poolNames, name) || name.name != pool.name) continue;
        if (!control.found(SS_AUDIT_BAD_POOLID, SS_AUDIT_BAD_POOLID_FIX, pool.name)) return;
        pool.id = id;
        return tables.replace(storagePools, pool);
    }
}

// Restores missing pools with default values.
void CatalogueAudit::restorePools()
{
    // correctId() compares with these ids, so they must be collected before the pools are read.
    tables.each(poolVolumes, [this](const PoolVolume& volume) { used[volume.pool] = volume.strategy; });
    tables.each(storagePools, [this](StoragePool pool) {
        correctId(pool);
        pools[pool.id] = pool;
    });
    const bool hasOnlyDisks = classes.size() <= 1;
    tables.each(poolNames, [&](const PoolName& name) {
        const auto volume = used.find(name.id);
        const Strategy strategy = volume != used.end() ? volume->second
                                  : hasOnlyDisks       ? Strategy::disk
                                                       : Strategy::sequential;
        // This is an optional, so the disk class's id 0 does not count as missing. The pool is
        // skipped if asClassOf() finds no class for it.
        const auto classId = strategy == Strategy::disk ? diskClassId : asClassOf(tables, name.id);
        if (findPool(name.id) || !classId) return;
        StoragePool pool{name.name, name.id, strategy, *classId};
        if (tables.find(storagePools, pool)) return; // the pool has another id
        const bool isMade = control.found(SS_AUDIT_INV_POOL_ATTS, SS_AUDIT_INV_POOL_ATTS_FIX, name.name);
        pool.changed = today;
        pool.changedBy = serverConsole;
        if (isMade) tables.insert(storagePools, pool);
        // The pool is remembered even if its row is not restored, so that checkVolume() does not
        // also report its volumes as being without a pool.
        pools[pool.id] = pool;
    });
}

// Takes the name in the pool's row as right and adapts the name row. The other checks work on a
// copy, which is written once with all corrections.
void CatalogueAudit::checkPool(const StoragePool& pool)
{
    PoolName name{pool.id};
    if (!tables.find(poolNames, name)) {
        if (control.found(SS_AUDIT_BAD_POOLID, SS_AUDIT_BAD_POOLID_FIX, pool.name))
            tables.insert(poolNames, {pool.id, pool.name});
    } else if (name.name != pool.name && control.found(SS_AUDIT_BAD_POOLID, SS_AUDIT_BAD_POOLID_FIX, pool.name)) {
        tables.replace(poolNames, {pool.id, pool.name});
    }
    StoragePool right = pool;
    bool changed = correctClass(right);
    changed |= correctNext(right);
    if (control.detail) {
        changed |= correctValues(right);
        changed |= correctStamp(right);
    }
    if (!changed) return;
    tables.replace(storagePools, right);
    // Pools checked after this one see the corrected values, for instance a cleared next pool. The
    // id is unchanged, so the loop in run() over this map stays valid.
    pools[right.id] = right;
}

bool CatalogueAudit::correctClass(StoragePool& pool)
{
    // The class row is made for the first pool that needs it; the entry in the map keeps the
    // following pools from making it again.
    if (!classes.contains(diskClassId) && pool.classId == diskClassId && control.fix) {
        control.tell(SS_AUDIT_NO_CLASSID, pool.name);
        std::uint32_t count = 0;
        for (const auto& [id, other] : pools) count += other.classId == diskClassId;
        const DeviceClass disk{diskClass, diskClassId, Strategy::disk, count, 0, 0, today, serverConsole};
        tables.insert(deviceClasses, disk);
        classes[disk.id] = disk;
    }
    // A disk pool can have only the one disk class, so an unknown class can be replaced. For a
    // sequential pool it is only reported below.
    if (!classes.contains(pool.classId) && pool.strategy == Strategy::disk) {
        if (control.found(SS_AUDIT_INV_POOL_ATTS, SS_AUDIT_INV_POOL_ATTS_FIX, pool.name))
            return correct(pool.classId, false, diskClassId);
        return false;
    }
    const auto one = classes.find(pool.classId);
    if (one == classes.end()) {
        control.found(SS_AUDIT_NO_CLASSID, pool.name);
        return false;
    }
    // The class is decisive: a pool marked as sequential becomes a disk pool if its class is the
    // disk class.
    if (one->second.strategy == pool.strategy ||
        !control.found(SS_AUDIT_INV_POOL_STRAT, SS_AUDIT_INV_POOL_STRAT_FIX, pool.name))
        return false;
    pool.strategy = one->second.strategy;
    return true;
}

// Clears the next pool if it does not exist, if the chain leads back to this pool, or if this is
// not a primary pool. Returns whether the pool was changed.
bool CatalogueAudit::correctNext(StoragePool& pool)
{
    if (pool.next == 0) return false;
    const bool isPrimary = poolTypeOf(pool.id) == PoolType::primary;
    const StoragePool* next = findPool(pool.next);
    // With A to B to C to A, the walk from A ends at A. The steps are limited because a loop among
    // later pools, as in A to B to C to B, never reaches A; it is found when B or C is checked.
    for (std::size_t i = 0; next && next->id != pool.id && next->next && i < pools.size(); i++)
        next = findPool(next->next); // the chain must not be circular
    // A chain that breaks off at a missing pool further on is no fault of this pool, which keeps
    // its next pool.
    if (isPrimary && findPool(pool.next) && !(next && next->id == pool.id)) return false;
    if (isPrimary ? !control.found(SS_AUDIT_INV_NEXTPOOL, SS_AUDIT_INV_NEXTPOOL_FIX, pool.name)
                  : !control.found(SS_AUDIT_INV_POOL_ATTS, SS_AUDIT_INV_POOL_ATTS_FIX, pool.name))
        return false;
    pool.next = 0;
    return true;
}

bool CatalogueAudit::correctValues(StoragePool& pool)
{
    static constexpr std::uint64_t largestFile = std::uint64_t{999'999} << 40;
    const bool isPrimary = poolTypeOf(pool.id) == PoolType::primary;
    StoragePool right = pool;
    // Each line replaces a value outside its range with a default, at first only in the copy: a
    // lowMig of 100 becomes 70, while 99 stays.
    bool wrong = correct(right.highMig, right.highMig <= 100, 90);
    wrong |= correct(right.lowMig, right.lowMig <= 99, 70);
    wrong |= correct(right.migrationProcesses, isIn(right.migrationProcesses, 1, 999), 1);
    wrong |= correct(right.reclaimProcesses, isIn(right.reclaimProcesses, 1, 999), 1);
    wrong |= correct(right.offsiteReclaimLimit, right.offsiteReclaimLimit <= ssNoReclaimLimit, ssNoReclaimLimit);
    wrong |= correct(right.access, right.access <= VolumeAccess::unavailable, VolumeAccess::readWrite);
    wrong |= correct(right.maxSize, right.maxSize <= (isPrimary ? largestFile : 0), 0);
    wrong |= correct(right.caches, right.caches <= 1, 0);
    wrong |= correct(right.collocation, right.collocation <= Collocation::group,
                     isPrimary ? Collocation::group : Collocation::none);
    wrong |= correct(right.reclaimPct, isIn(right.reclaimPct, 1, 100), isPrimary ? 60 : 100);
    wrong |= correct(right.maxScratch, right.maxScratch <= 100'000'000, 0);
    wrong |= correct(right.reuseDelayDays, right.reuseDelayDays <= 9999, 0);
    // All these wrong values share one message and are corrected together or not at all.
    const bool isWrong = wrong && control.found(SS_AUDIT_INV_POOL_ATTS, SS_AUDIT_INV_POOL_ATTS_FIX, pool.name);
    if (isWrong) pool = right;
    // The format is corrected after the assignment above, which would otherwise bring back the old
    // format from the copy. `isWrong` stands last so that the format is checked even if it is
    // true.
    return (pool.format > 5 && control.found(SS_AUDIT_INV_POOL_DATAFMT, SS_AUDIT_INV_POOL_DATAFMT_FIX, pool.name) &&
            correct(pool.format, false, 0)) ||
           isWrong;
}

bool CatalogueAudit::correctStamp(StoragePool& pool)
{
    // Either fault replaces both, as name and date describe the same change.
    if ((!pool.changedBy.empty() && isValidDate(pool.changed)) ||
        !control.found(SS_AUDIT_INV_POOLUPDATE, SS_AUDIT_INV_POOLUPDATE_FIX, pool.name))
        return false;
    pool.changed = today;
    pool.changedBy = serverConsole;
    return true;
}

void CatalogueAudit::checkPoolNames()
{
    tables.each(poolNames, [this](const PoolName& name) {
        // The name row of a missing pool stays while volumes are in that pool, since it still
        // tells the pool's name.
        if (!findPool(name.id) && !used.contains(name.id) &&
            control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(poolNames, name);
    });
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

void CatalogueAudit::checkVolume(const PoolVolume& volume)
{
    const auto isCorrected = [&] { return control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, volume.name); };
    VolumeName name{volume.id};
    PoolContent content{volume.pool, volume.id};
    const bool hasName = tables.find(volumeNames, name);
    // The volume's own row is taken as right. This check needs no pool, so it also works for a
    // volume whose pool is missing.
    if ((!hasName || name.name != volume.name) && isCorrected()) tables.replace(volumeNames, {volume.id, volume.name});
    const StoragePool* const pool = findPool(volume.pool);
    if (!pool) return control.found(SS_AUDIT_NO_POOLID, volume.name);
    if (!tables.find(poolContents, content) && isCorrected()) tables.insert(poolContents, content);
    // The pool's strategy has been compared with its class before, so the volume follows the pool.
    if (volume.strategy == pool->strategy ||
        !control.found(SS_AUDIT_INV_VOL_STRAT, SS_AUDIT_INV_VOL_STRAT_FIX, volume.name))
        return;
    PoolVolume right = volume;
    right.strategy = pool->strategy;
    tables.replace(poolVolumes, right);
}

// Checks the opposite direction to checkVolume(): rows that refer to no volume are removed.
void CatalogueAudit::checkVolumeNames()
{
    std::set<std::pair<std::int32_t, std::uint32_t>> known; // pool and volume
    tables.each(poolVolumes, [&](const PoolVolume& volume) { known.emplace(volume.pool, volume.id); });
    tables.each(volumeNames, [&](const VolumeName& name) {
        PoolVolume volume{name.name};
        // The id is compared too: a name row that gives VOL1 the id 12 is superfluous if the
        // volume VOL1 has the id 15.
        if ((!tables.find(poolVolumes, volume) || volume.id != name.id) &&
            control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(volumeNames, name);
    });
    tables.each(poolContents, [&](const PoolContent& row) {
        if (!known.contains({row.pool, row.volume}) &&
            control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(poolContents, row);
    });
}

// ---- Ids -----------------------------------------------------------------------------------------------------------

// Corrects the next ids: an id that is assigned twice would mix up the data of two volumes.
void CatalogueAudit::checkGlobals()
{
    StorageGlobals globals;
    const bool isFound = tables.find(storageGlobals, globals);
    StorageGlobals right;
    // Stored marks are never moved back, even if the ids before them are no longer in use, because
    // ids must not be reused. Ids of copy and active-data pools count downwards, hence the
    // minimum.
    right.nextClass = std::max(right.nextClass, globals.nextClass);
    right.nextPool = std::max(right.nextPool, globals.nextPool);
    right.nextVolume = std::max(right.nextVolume, globals.nextVolume);
    right.nextCopyPool = std::min(right.nextCopyPool, globals.nextCopyPool);
    right.nextActivePool = std::min(right.nextActivePool, globals.nextActivePool);
    for (const auto& [id, one] : classes) right.nextClass = std::max(right.nextClass, id + 1);
    // If the highest primary pool has the id 7 and the stored next id is 5, nextPool becomes 8.
    for (const auto& [id, pool] : pools) switch (poolTypeOf(id)) {
        case PoolType::primary:
            right.nextPool = std::max(right.nextPool, id + 1);
            break;
        case PoolType::copy:
            right.nextCopyPool = std::min(right.nextCopyPool, id - 1);
            break;
        case PoolType::activeData:
            right.nextActivePool = std::min(right.nextActivePool, id - 1);
        }
    tables.each(poolVolumes,
                [&](const PoolVolume& volume) { right.nextVolume = std::max(right.nextVolume, volume.id + 1); });
    if (!isFound) {
        if (control.found(SS_AUDIT_NO_GLOBALS, SS_AUDIT_NO_GLOBALS_FIX)) tables.insert(storageGlobals, right);
        return;
    }
    const auto marks = [](const StorageGlobals& of) {
        return std::tie(of.nextClass, of.nextPool, of.nextVolume, of.nextCopyPool, of.nextActivePool);
    };
    if (marks(right) != marks(globals) && control.found(SS_AUDIT_INV_HWM, SS_AUDIT_INV_HWM_FIX))
        tables.replace(storageGlobals, right);
}

int ssAudit(AuditControl& control) { return CatalogueAudit(control).run(); }

void ssRestoreSegments(AuditControl& control, AuditTables& tables) { dsRestoreRanges(control, tables); }

bool ssAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format,
                    Strategy strategy)
{
    return strategy == Strategy::disk ? dsAuditSegment(control, tables, segment, format)
                                      : asAuditSegment(control, tables, segment);
}

// The caller gives no strategy, so disk segments are searched first, and sequential ones only if
// that finds nothing.
bool ssFindSegment(AuditTables& tables, std::uint32_t volume, std::uint32_t start, std::uint32_t offset,
                   SsKnownSegment& known)
{
    const SsSegment place{0, volume, start, offset};
    return dsFindSegment(tables, place, known) || asFindSegment(tables, place, known);
}

void ssAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned)
{
    asAdoptSegments(control, tables, lost, isOwned);
}

// A sequential volume has further tables, which are checked only after its segments have been
// processed without an error.
SsRc ssRepairVolume(const PoolVolume& volume, const SsIsOwned& isOwned, std::uint32_t& removed)
{
    if (volume.strategy == Strategy::disk) return ssRepairSegments(diskSegments, volume, isOwned, removed);
    if (const SsRc rc = ssRepairSegments(sequentialSegments, volume, isOwned, removed)) return rc;
    bool isRepaired = false;
    const SsRc rc = asCheckVolTables(volume, isRepaired);
    // A repair of these tables counts as one more removal, also if the check returned an error.
    removed += isRepaired;
    return rc;
}

// Ends at the first part that fails, so retention is audited only after both strategies have
// succeeded.
int ssAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget)
{
    if (const int rc = dsAuditSpace(control, isOwned, forget)) return rc;
    const int rc = asAuditSpace(control, isOwned);
    return rc ? rc : asAuditRetention(control);
}

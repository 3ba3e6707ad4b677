// Defines, changes, renames and deletes storage pools.
#include <algorithm>

#include "accounts/admin.h"
#include "device/pvrclass.h"
#include "policy/pmpools.h"
#include "storage/ss_private.h"
#include "storage/ssclass.h"
#include "storage/ssformat.h"

// Turns a keyword into the text that users type. The names stand in the order of PoolKeyword; the
// assertion checks their number but not their order, so a new keyword must go to the same position
// in both. Values from count upwards yield POOLTYPE.
const char* ssKeywordName(PoolKeyword keyword)
{
    static constexpr const char* names[] = {
        "NEXTSTGPOOL",    "RECLAIMSTGPOOL",      "HIGHMIG",      "LOWMIG",      "MIGPROCESS",
        "ACCESS",         "DESCRIPTION",         "MAXSIZE",      "CACHE",       "COLLOCATE",
        "COPYSTGPOOLS",   "ACTIVEDATAPOOLS",     "COPYCONTINUE", "RECLAIM",     "MAXSCRATCH",
        "REUSEDELAY",     "OVFLOCATION",         "MIGDELAY",     "MIGCONTINUE", "CRCDATA",
        "RECLAIMPROCESS", "OFFSITERECLAIMLIMIT", "VERIFYDATA",   "SHRED",       "RECLAMATIONTYPE=SNAPLOCK",
        "DIRECTORY"};
    static_assert(std::size(names) == static_cast<std::size_t>(PoolKeyword::count));
    return keyword < PoolKeyword::count ? names[static_cast<std::size_t>(keyword)] : "POOLTYPE";
}

// ---- Keywords by type of pool --------------------------------------------------------------------------------------

namespace
{
using K = PoolKeyword;
// Applies to copy pools and active-data pools alike. In these tables the order matters slightly:
// refuse reports the first entry that the request contains, not the first keyword the user typed.
constexpr K notForCopies[] = {K::nextPool,    K::reclaimPool,  K::highMig,  K::lowMig,      K::migProcess,
                              K::maxSize,     K::cache,        K::migDelay, K::migContinue, K::copyPools,
                              K::activePools, K::copyContinue, K::shred};
constexpr K notForDisks[] = {K::collocate,   K::reclaim,        K::maxScratch,          K::reuseDelay,
                             K::reclaimPool, K::reclaimProcess, K::offsiteReclaimLimit, K::reclamationType};
constexpr K notForSequential[] = {K::cache, K::shred};
constexpr K onlyForCopies[] = {K::offsiteReclaimLimit};
constexpr K notForCentera[] = {K::nextPool,         K::reclaim,        K::reclaimPool,        K::highMig,
                               K::lowMig,           K::maxSize,        K::migDelay,           K::migContinue,
                               K::overflowLocation, K::copyPools,      K::activePools,        K::copyContinue,
                               K::migProcess,       K::reclaimProcess, K::offsiteReclaimLimit};
constexpr K notForFilers[] = {
    K::nextPool,   K::reclaim,        K::reclaimPool,         K::highMig,   K::lowMig,      K::maxSize,
    K::migDelay,   K::migContinue,    K::overflowLocation,    K::copyPools, K::activePools, K::copyContinue,
    K::migProcess, K::reclaimProcess, K::offsiteReclaimLimit, K::crcData,   K::verifyData};
} // namespace

// Returns rc for the first listed keyword that the request gives, and leaves that keyword in
// request.fault for the message. It looks at which keywords were given, not at their values, so
// even a default value that is spelled out is refused.
static SsRc refuse(PoolRequest& request, std::span<const K> keywords, SsRc rc)
{
    for (const K keyword : keywords)
        if (request.has(keyword)) {
            request.fault = keyword;
            return rc;
        }
    return ssOk;
}

// A class id that the device layer does not know counts as not Centera.
static bool keepsPieces(std::uint32_t classId)
{
    const DevClassPointer devClass = pvrFindDevClass(classId);
    return devClass && devClass->type == DeviceType::centera;
}

// Goes through ssFindTarget, so a name that the pool had before a rename is recognized too. An
// empty name or a failed lookup gives false.
bool ssIsCenteraPoolName(TmTxnDesc* txn, const std::string& name)
{
    StoragePool pool{name};
    return !name.empty() && ssFindTarget(txn, pool) == ssOk && keepsPieces(pool.classId);
}

static SsRc checkPieces(PoolRequest& request, std::uint32_t classId)
{
    if (!keepsPieces(classId)) return ssOk;
    if (request.type != PoolType::primary) return ssBadForClass;
    return refuse(request, notForCentera, ssBadForClass);
}

// Primary sequential pools pass two tables because the results differ: CACHE and SHRED clash with
// the device class, OFFSITERECLAIMLIMIT with the type of pool. Copy and active-data pools need no
// check by strategy, since checkNew refuses them on disk classes.
static SsRc checkKeywords(PoolRequest& request, Strategy strategy)
{
    if (request.type != PoolType::primary) return refuse(request, notForCopies, ssBadForPoolType);
    if (strategy == Strategy::disk) return refuse(request, notForDisks, ssBadForClass);
    const SsRc rc = refuse(request, notForSequential, ssBadForClass);
    return rc ? rc : refuse(request, onlyForCopies, ssBadForPoolType);
}

// A device class for the tapes of file servers needs pools in the format of file servers.
static SsRc checkFormat(PoolRequest& request, const StoragePool& pool, const DeviceClass& one)
{
    // The two sides are equal in exactly the two bad cases: a native pool on file server tapes
    // (true == true), and a pool in a file server's format on another class (false == false).
    if (ssIsNative(pool) == (ssDeviceTypeOf(one) == filerTapes)) return ssBadForFormat;
    return ssIsNative(pool) ? ssOk : refuse(request, notForFilers, ssBadForFormat);
}

// ---- Related pools -------------------------------------------------------------------------------------------------

static SsRc findNextPool(TmTxnDesc* txn, const PoolRequest& request, StoragePool& pool)
{
    // Without the keyword the present link stays. With an empty name the link is cleared, and 0
    // means that there is no next pool.
    if (!request.has(K::nextPool)) return ssOk;
    pool.next = 0;
    if (request.nextPool.empty()) return ssOk;
    // Compared by name, because a pool that is being defined has no row yet and would otherwise be
    // reported as a missing next pool. Longer loops are left to checkChain.
    if (request.nextPool == pool.name) return ssNextPoolLoops;
    StoragePool next{request.nextPool};
    if (const SsRc rc = ssFetch(txn, storagePools, next, ssNoNextPool)) return rc;
    if (poolTypeOf(next.id) != PoolType::primary) return ssNextNotPrimary;
    // A disk pool may be followed by either strategy, a sequential pool only by another sequential
    // one.
    if (pool.strategy == Strategy::sequential && next.strategy != Strategy::sequential) return ssNextNotSequential;
    if (!ssIsNative(next)) return ssNextNotNative;
    pool.next = next.id;
    return ssOk;
}

// Treats a missing keyword and an empty name as findNextPool does. The other pool must be
// sequential whatever this pool is; disk pools do not get this far with a name, as checkKeywords
// refuses RECLAIMSTGPOOL for them.
static SsRc findReclaimPool(TmTxnDesc* txn, const PoolRequest& request, StoragePool& pool)
{
    if (!request.has(K::reclaimPool)) return ssOk;
    pool.reclaimPool = 0;
    if (request.reclaimPool.empty()) return ssOk;
    if (request.reclaimPool == pool.name) return ssReclaimIsSelf;
    StoragePool other{request.reclaimPool};
    if (const SsRc rc = ssFetch(txn, storagePools, other, ssNoReclaimPool)) return rc;
    if (poolTypeOf(other.id) != PoolType::primary) return ssReclaimNotPrimary;
    if (other.strategy != Strategy::sequential) return ssReclaimNotSequential;
    if (!ssIsNative(other)) return ssReclaimNotNative;
    pool.reclaimPool = other.id;
    return ssOk;
}

static SsRc findListed(TmTxnDesc* txn, PoolRequest& request, K keyword, const std::vector<std::string>& names,
                       PoolType type, PoolIds& ids)
{
    for (const std::string& name : names) {
        // Set before the checks, so that each error return below already names the keyword and the
        // pool at fault.
        request.fault = keyword;
        request.faultyPool = name;
        if (name == request.pool.name) return ssListsItself;
        StoragePool listed{name};
        if (const SsRc rc = ssFetch(txn, storagePools, listed, ssNoListedPool)) return rc;
        if (poolTypeOf(listed.id) != type) return ssListedPoolType;
        if (!ssIsNative(listed)) return ssListedNotNative;
        ids.push_back(listed.id);
    }
    return ssOk;
}

// Finds the copy and active-data pools that the request lists. A given list replaces the old list of the same type.
static SsRc findListedPools(TmTxnDesc* txn, PoolRequest& request, StoragePool& pool)
{
    // The limit holds for copy and active-data pools together. With two copy pools and one
    // active-data pool stored, a request that lists three copy pools gives 3 + 1 = 4 ids and is
    // refused, although its own list has just three.
    static constexpr std::size_t most = 3;
    PoolIds ids, old = pmDecodePools(pool.copyPools);
    // Carries over the old ids of a type whose keyword is missing. Both types share one encoded
    // list, so without this a new COPYSTGPOOLS list would drop the active-data pools.
    const auto keep = [&](PoolType type) {
        std::copy_if(old.begin(), old.end(), std::back_inserter(ids),
                     [type](std::int32_t id) { return poolTypeOf(id) == type; });
    };
    if (!request.has(K::copyPools))
        keep(PoolType::copy);
    else if (const SsRc rc = findListed(txn, request, K::copyPools, request.copyPools, PoolType::copy, ids))
        return rc;
    if (!request.has(K::activePools))
        keep(PoolType::activeData);
    else if (const SsRc rc = findListed(txn, request, K::activePools, request.activePools, PoolType::activeData, ids))
        return rc;
    if (ids.size() > most) {
        // If both lists were given, the copy list is named as the fault.
        request.fault = request.has(K::copyPools) ? K::copyPools : K::activePools;
        return ssTooManyListed;
    }
    pool.copyPools = pmEncodePools(ids);
    return ssOk;
}

// Writes the links straight into pool, so an update must merge the old row first: links without a
// keyword keep what pool already holds.
static SsRc findPools(TmTxnDesc* txn, PoolRequest& request, StoragePool& pool)
{
    if (const SsRc rc = findNextPool(txn, request, pool)) return rc;
    if (const SsRc rc = findReclaimPool(txn, request, pool)) return rc;
    return findListedPools(txn, request, pool);
}

// Finds pools that get this pool's data, but lack its shredding or its retention.
static SsRc findLessSafe(TmTxnDesc* txn, PoolRequest& request)
{
    // Only gathers names for the caller and refuses nothing. It reads the ids that findPools has
    // put into the pool, so it must run after it.
    const StoragePool& pool = request.pool;
    if (!pool.shredCount && !pool.reclamationType) return ssOk;
    PoolIds others{pool.next, pool.reclaimPool};
    for (const std::int32_t id : pmDecodePools(pool.copyPools)) others.push_back(id);
    for (const std::int32_t id : others) {
        StoragePool other;
        // An id of 0 is an unset link and is treated like a pool that no longer exists: both are
        // skipped. Other errors end the search.
        const SsRc rc = id ? ssFindPool(txn, id, other) : ssNoPool;
        if (rc && rc != ssNoPool) return rc;
        if (!rc && pool.shredCount && !other.shredCount) request.notShredding.push_back(other.name);
        if (!rc && pool.reclamationType && !other.reclamationType) request.notKeeping.push_back(other.name);
    }
    return ssOk;
}

// Needs the complete row, not just the requested values. If the stored LOWMIG is 70 and a request
// sets HIGHMIG=60 alone, the clash shows only after merge.
static SsRc checkValues(const StoragePool& pool)
{
    if (pool.highMig < pool.lowMig) return ssHighBelowLow;
    return pool.shredCount > 0 && pool.caches ? ssShredsAndCaches : ssOk;
}

// The chain of next pools must not lead back to this pool.
static SsRc checkChain(TmTxnDesc* txn, const StoragePool& pool)
{
    // If A leads to B and B to C, setting C's next pool to A visits A, B and then C, which is the
    // pool itself, and so a loop. A next pool that is gone ends the chain like a link of 0. The
    // walk relies on the other chains having no loops of their own.
    for (StoragePool at = pool; at.next;) {
        if (const SsRc rc = ssFindPool(txn, std::int32_t{at.next}, at)) return rc == ssNoPool ? ssOk : rc;
        if (at.id == pool.id) return ssNextPoolLoops;
    }
    return ssOk;
}

// ---- Device classes ------------------------------------------------------------------------------------------------

static SsRc classById(TmTxnDesc* txn, std::uint32_t id, DeviceClass& found)
{
    TbRc rc;
    for (const DeviceClass& one : deviceClasses.scan(txn, rc))
        if (one.id == id) {
            found = one;
            return ssOk;
        }
    return rc ? ssTableRc(HERE, rc) : ssNoClass;
}

static SsRc countPool(TmTxnDesc* txn, DeviceClass& one, int change)
{
    // A change of -1 becomes 4294967295, and the unsigned sum wraps around: 3 + 4294967295 gives
    // 2. The count must therefore be at least 1 before a pool is taken off.
    one.poolCount += static_cast<std::uint32_t>(change);
    return ssTableRc(HERE, deviceClasses.update(txn, one, &DeviceClass::poolCount));
}

// Made for display: if the class cannot be read, the result is its id in parentheses, such as
// (12), so callers get no error.
std::string ssClassName(TmTxnDesc* txn, std::uint32_t id)
{
    DeviceClass found;
    return classById(txn, id, found) != ssOk ? "(" + std::to_string(id) + ")" : found.name;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static void fillDefaults(const PoolRequest& request, const DeviceClass& one, StoragePool& pool)
{
    const bool isCopy = request.type != PoolType::primary;
    // True where reclamation gains nothing: Centera classes, pools in a file server's format and
    // write-once media. Such pools, like all copies, get a threshold of 100.
    const bool winsNoRoom = keepsPieces(pool.classId) || !ssIsNative(pool) || ssNumberOf(one.isWorm) == 1;
    if (!request.has(K::collocate) && pool.strategy == Strategy::sequential && !isCopy)
        pool.collocation = Collocation::group;
    if (!request.has(K::reclaim) && (isCopy || winsNoRoom)) pool.reclaimPct = 100;
    static constexpr std::uint32_t manyVolumes = 1'000'000;
    if (!request.has(K::maxScratch) && keepsPieces(pool.classId)) pool.maxScratch = manyVolumes;
    // Needs no test of the keyword, because checkFormat has already refused HIGHMIG for these
    // pools.
    if (!ssIsNative(pool)) pool.highMig = 100;
}

static SsRc checkNew(TmTxnDesc* txn, PoolRequest& request, DeviceClass& one)
{
    // Taken before the name is looked up, so that the answer still holds when the row is inserted.
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::sharedIntentExclusive)) return rc;
    StoragePool taken{request.pool.name};
    const SsRc missing = ssFetch(txn, storagePools, taken, ssNoPool);
    // Here ssNoPool is the good result. ssOk means that the name is taken, and other codes are
    // real errors that are passed on.
    if (missing != ssNoPool) return missing ? missing : ssPoolExists;
    one.name = request.className;
    if (const SsRc rc = ssFetch(txn, deviceClasses, one, ssNoClass)) return rc;
    if (request.type != PoolType::primary && one.strategy == Strategy::disk) return ssNeedsSequential;
    if (const SsRc rc = checkKeywords(request, one.strategy)) return rc;
    if (const SsRc rc = checkPieces(request, one.id)) return rc;
    // The user must state MAXSCRATCH for sequential pools. Centera pools are exempt because
    // fillDefaults gives them a value.
    const bool needsLimit = one.strategy == Strategy::sequential && !keepsPieces(one.id);
    return needsLimit && !request.has(K::maxScratch) ? ssNeedsMaxScratch : ssOk;
}

// The steps build on each other: checkNew finds the class, the class gives strategy and class id,
// and the format check, the defaults and the retention check read those. The pool row, its name
// row and the count of the class change in the caller's transaction, so they are kept or undone
// together.
SsRc ssDefinePool(TmTxnDesc* txn, const std::string& administrator, PoolRequest& request)
{
    DeviceClass one;
    if (const SsRc rc = checkNew(txn, request, one)) return rc;
    StoragePool& pool = request.pool;
    pool.strategy = one.strategy;
    pool.classId = one.id;
    if (const SsRc rc = checkFormat(request, pool, one)) return rc;
    fillDefaults(request, one, pool);
    if (const SsRc rc = checkValues(pool)) return rc;
    if (const SsRc rc = ssCheckReclaimType(txn, request)) return rc;
    if (const SsRc rc = findPools(txn, request, pool)) return rc;
    if (const SsRc rc = findLessSafe(txn, request)) return rc;
    // Comes after the checks because the id is committed in its own transaction. A refused request
    // uses up no id, but a failure from here on leaves a gap in the numbers.
    if (const SsRc rc = ssAssignPoolId(request.type, pool.id)) return rc;
    admSign(pool, administrator);
    // No checkChain is needed: the id is new, so no other pool can lead back to it.
    if (const SsRc rc = ssInsert(txn, storagePools, pool)) return rc;
    if (const SsRc rc = ssInsert(txn, poolNames, {pool.id, pool.name})) return rc;
    return countPool(txn, one, 1);
}

// Takes over the values that the request does not change.
static void merge(const StoragePool& old, PoolRequest& request)
{
    struct Field {
        K keyword;
        void (*copy)(const StoragePool& from, StoragePool& to);
    };
// Pairs a keyword with a function that copies one member. The lambda captures nothing, so it
// converts to a plain function pointer and the table can be constexpr.
#define FIELD(keyword, member)                                                                                         \
    {                                                                                                                  \
        K::keyword, [](const StoragePool& from, StoragePool& to) { to.member = from.member; }                          \
    }
    // Holds the keywords whose values are copied as they are. NEXTSTGPOOL, RECLAIMSTGPOOL and the
    // two pool lists are absent because findPools must turn names into ids. A new plain keyword
    // needs an entry here, or an update silently keeps the old value.
    static constexpr Field fields[] = {FIELD(highMig, highMig),
                                       FIELD(lowMig, lowMig),
                                       FIELD(migProcess, migrationProcesses),
                                       FIELD(access, access),
                                       FIELD(description, description),
                                       FIELD(maxSize, maxSize),
                                       FIELD(cache, caches),
                                       FIELD(collocate, collocation),
                                       FIELD(copyContinue, copyContinues),
                                       FIELD(reclaim, reclaimPct),
                                       FIELD(maxScratch, maxScratch),
                                       FIELD(reuseDelay, reuseDelayDays),
                                       FIELD(overflowLocation, overflowLocation),
                                       FIELD(migDelay, migrationDelayDays),
                                       FIELD(migContinue, migrationContinues),
                                       FIELD(crcData, hasCrc),
                                       FIELD(reclaimProcess, reclaimProcesses),
                                       FIELD(offsiteReclaimLimit, offsiteReclaimLimit),
                                       FIELD(verifyData, verifies),
                                       FIELD(shred, shredCount)};
#undef FIELD
    StoragePool merged = old;
    for (const Field& field : fields)
        if (request.has(field.keyword)) field.copy(request.pool, merged);
    // Replaces the whole row in the request, so id, strategy, class and retention come from the
    // stored pool and cannot be changed by an update.
    request.pool = merged;
}

SsRc ssUpdatePool(TmTxnDesc* txn, const std::string& administrator, PoolRequest& request)
{
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::intentExclusive)) return rc;
    const LockMode mode = request.has(K::nextPool) ? LockMode::exclusive : LockMode::sharedIntentExclusive;
    if (const SsRc rc = ssLock(txn, LockType::pool, mode, request.pool.name)) return rc;
    StoragePool old{request.pool.name};
    if (const SsRc rc = ssFetch(txn, storagePools, old, ssNoPool)) return rc;
    // The type and class are taken from the stored pool, as the keyword checks below depend on
    // them.
    request.type = poolTypeOf(old.id);
    request.className = ssClassName(txn, old.classId);
    if (const SsRc rc = checkKeywords(request, old.strategy)) return rc;
    if (const SsRc rc = checkPieces(request, old.classId)) return rc;
    if (const SsRc rc = ssIsNative(old) ? ssOk : refuse(request, notForFilers, ssBadForFormat)) return rc;
    // Must come before findPools, which writes new links into request.pool; merging later would
    // overwrite them with the old ones.
    merge(old, request);
    if (const SsRc rc = findPools(txn, request, request.pool)) return rc;
    if (const SsRc rc = checkValues(request.pool)) return rc;
    if (const SsRc rc = findLessSafe(txn, request)) return rc;
    // findLessSafe compares the pool with others and does not notice that this pool itself stops
    // shredding, so its name is added here.
    if (old.shredCount && !request.pool.shredCount) request.notShredding.push_back(old.name);
    admSign(request.pool, administrator);
    if (const SsRc rc = ssReplace(txn, storagePools, request.pool)) return rc;
    // The new row has been written by now, so the caller must not commit if a loop is reported.
    return checkChain(txn, request.pool);
}

static PkMutex formerNamesMutex("former names of pools");
// Maps an old name to the id of the pool, not to its next name. After renames from A to B and from
// B to C, both A and B lead to the same id without a chain. It is held in memory only and starts
// empty with the process.
static std::map<std::string, std::int32_t, std::less<>> formerNames GUARDED_BY(formerNamesMutex);

// Inserts the new row before the old one is removed, so that the pool is always found.
SsRc ssRenamePool(TmTxnDesc* txn, const std::string& administrator, const std::string& from, const std::string& to)
{
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::exclusive)) return rc;
    StoragePool pool{from}, taken{to};
    if (const SsRc rc = ssFetch(txn, storagePools, pool, ssNoPool)) return rc;
    const SsRc missing = ssFetch(txn, storagePools, taken, ssNoPool);
    // Renaming a pool to its present name ends here too, with ssPoolExists.
    if (missing != ssNoPool) return missing ? missing : ssPoolExists;
    {
        // The block releases the mutex before the table work. If two pools had the same name one
        // after the other, the later rename wins.
        const Locked lock(formerNamesMutex);
        formerNames[from] = pool.id;
    }
    pool.name = to;
    admSign(pool, administrator);
    if (const SsRc rc = ssInsert(txn, storagePools, pool)) return rc;
    if (const SsRc rc = ssReplace(txn, poolNames, {pool.id, to})) return rc;
    return ssRemove(txn, storagePools, {from});
}

// Looks for links from other pools, which would point to nothing after a deletion. The two results
// tell a next or reclaim pool from an entry in a list of copies.
static SsRc checkNotNamed(TmTxnDesc* txn, const StoragePool& pool)
{
    TbRc rc;
    for (const StoragePool& other : storagePools.scan(txn, rc)) {
        if (other.id == pool.id) continue;
        if (other.next == pool.id || other.reclaimPool == pool.id) return ssPoolIsNamed;
        const PoolIds listed = pmDecodePools(other.copyPools);
        if (std::find(listed.begin(), listed.end(), pool.id) != listed.end()) return ssPoolIsListed;
    }
    return ssTableRc(HERE, rc);
}

SsRc ssDeletePool(TmTxnDesc* txn, const std::string& name)
{
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::sharedIntentExclusive)) return rc;
    if (const SsRc rc = ssLock(txn, LockType::pool, LockMode::exclusive, name)) return rc;
    StoragePool pool{name};
    if (const SsRc rc = ssFetch(txn, storagePools, pool, ssNoPool)) return rc;
    if (const SsRc rc = checkNotNamed(txn, pool)) return rc;
    PoolContent content;
    // One row is enough to know that volumes remain. tbNotFound is the result wanted here; 0 means
    // that a volume was found.
    const TbRc missing = poolContents.first(txn, content, pool.id);
    if (missing != tbNotFound) return missing ? ssTableRc(HERE, missing) : ssPoolHasVolumes;
    if (const SsRc rc = ssRemove(txn, storagePools, pool)) return rc;
    if (const SsRc rc = ssRemove(txn, poolNames, {pool.id, name})) return rc;
    DeviceClass one;
    const SsRc rc = classById(txn, pool.classId, one);
    // Balances the count that ssDefinePool raised for this class.
    return rc ? rc : countPool(txn, one, -1);
}

// ---- Questions -----------------------------------------------------------------------------------------------------

SsRc ssFindPool(TmTxnDesc* txn, StoragePool& pool) { return ssFetch(txn, storagePools, pool, ssNoPool); }

SsRc ssFindPool(TmTxnDesc* txn, std::int32_t id, StoragePool& pool)
{
    PoolName name{id};
    // Ids lead to a name and the name to the row. If the row is missing, the name is read again: a
    // changed name means that a rename came in between, so the search is repeated, while the same
    // name twice means that the pool is really gone.
    for (std::string tried;; tried = name.name) { // the pool may be renamed between the two reads
        if (const SsRc rc = ssFetch(txn, poolNames, name, ssNoPool)) return rc;
        pool = {name.name};
        const SsRc rc = ssFindPool(txn, pool);
        if (rc != ssNoPool || name.name == tried) return rc;
    }
}

// Accepts a former name if no pool has that name now, so a new pool that reuses an old name comes
// first. On success through a former name, pool holds the current row, and pool.name may differ
// from what the caller passed.
SsRc ssFindTarget(TmTxnDesc* txn, StoragePool& pool)
{
    const SsRc rc = ssFindPool(txn, pool);
    if (rc != ssNoPool) return rc;
    std::int32_t id = 0;
    {
        const Locked lock(formerNamesMutex);
        const auto known = formerNames.find(pool.name);
        if (known != formerNames.end()) id = known->second;
    }
    return id ? ssFindPool(txn, id, pool) : rc;
}

// Active-data pools have the lowest ids, so the first row is sufficient.
bool ssAreActivePoolsDefined(TmTxnDesc* txn)
{
    PoolName row;
    return poolNames.first(txn, row) == tbOk && poolTypeOf(row.id) == PoolType::activeData;
}

bool ssIsFilePool(const StoragePool& pool)
{
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    return devClass && devClass->type == DeviceType::file;
}

// Never fails: an id without a readable row is shown in parentheses, as in (-3).
std::string ssPoolName(TmTxnDesc* txn, std::int32_t id)
{
    PoolName name{id};
    return ssFetch(txn, poolNames, name, ssNoPool) != ssOk ? "(" + std::to_string(id) + ")" : name.name;
}

SsRc ssGetPoolStatus(TmTxnDesc* txn, const StoragePool& pool, SpaceStatus& status)
{
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    // With an unknown strategy the result is ssOk and status stays as the caller set it.
    return strategy ? strategy->describePool(txn, pool.id, status) : ssOk;
}

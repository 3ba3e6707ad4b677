// DEFINE, UPDATE, RENAME and DELETE STGPOOL.
#include <algorithm>

#include "accounts/drmsettings.h"
#include "accounts/settings.h"
#include "accounts/tables.h"
#include "admin/storage/spacetriggers.h"
#include "admin/storage/storagecommands.h"
#include "drm/drm.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/policy.h"
#include "messages/start.h"
#include "messages/storage.h"
#include "movement/migration.h"
#include "policy/pmpools.h"
#include "policy/pmtables.h"
#include "storage/sequential/as.h"

static constexpr std::size_t longestText = 255;

// ---- Operands ------------------------------------------------------------------------------------------------------

// Reads 500, 20K, 3M, 2G or 1T. NOLIMIT is 0.
static AdmValue aMaxSize(std::uint64_t& to)
{
    return [&to](std::string_view text) {
        static constexpr std::string_view units = "KMGT";
        static constexpr std::uint64_t mostTerabytes = 999'999;
        to = 0;
        if (admFits(text, "NOLIMIT", 3)) return true;
        const std::string typed = strUpper(text);
        const std::size_t unit = typed.empty() ? units.npos : units.find(typed.back());
        const unsigned shift = unit == units.npos ? 0 : 10 * (static_cast<unsigned>(unit) + 1);
        std::uint64_t number = 0;
        const std::string_view digits = std::string_view(typed).substr(0, typed.size() - (shift != 0));
        if (!admTakeNumber(digits, 1, mostTerabytes << 40 >> shift, number)) return false;
        to = number << shift;
        return true;
    };
}

static AdmValue aLimit(std::uint32_t& to)
{
    return [&to](std::string_view text) {
        to = ssNoReclaimLimit;
        return admFits(text, "NOLIMIT", 3) || aNumber(to, 0, ssNoReclaimLimit - 1)(text);
    };
}

static AdmValue aPoolOrNone(std::string& to)
{
    return [&to](std::string_view text) { return text.empty() ? (to.clear(), true) : aName(to, ssLongestName)(text); };
}

static AdmValue poolsOrNone(std::vector<std::string>& to)
{
    return
        [&to](std::string_view text) { return text.empty() ? (to.clear(), true) : aNameList(to, ssLongestName)(text); };
}

static std::vector<AdmKeyword> keywordsOf(PoolRequest& request)
{
    using K = PoolKeyword;
    StoragePool& pool = request.pool;
    std::vector<AdmKeyword> keywords;
    const auto add = [&](K keyword, AdmValue value, const char* otherName = nullptr, AdmRefusal refusal = {}) {
        const auto give = [&request, keyword, value = std::move(value)](std::string_view text) {
            request.give(keyword);
            return value(text);
        };
        keywords.push_back({otherName ? otherName : ssKeywordName(keyword), give, refusal});
    };
    add(K::nextPool, aPoolOrNone(request.nextPool), nullptr, ADM_INV_STGPOOL_NAME);
    add(K::nextPool, aPoolOrNone(request.nextPool), "NEXTPOOL", ADM_INV_STGPOOL_NAME);
    add(K::reclaimPool, aPoolOrNone(request.reclaimPool), nullptr, ADM_INV_STGPOOL_NAME);
    add(K::highMig, aNumber(pool.highMig, 0, 100));
    add(K::lowMig, aNumber(pool.lowMig, 0, 99));
    add(K::migProcess, aNumber(pool.migrationProcesses, 1, 999));
    add(K::access, aWord<VolumeAccess>(pool.access, {{"READWRITE", 5, VolumeAccess::readWrite},
                                                     {"READONLY", 5, VolumeAccess::readOnly},
                                                     {"UNAVAILABLE", 4, VolumeAccess::unavailable}}));
    add(K::description, aText(pool.description, SIZE_MAX));
    add(K::maxSize, aMaxSize(pool.maxSize));
    add(K::cache, aYesNo(pool.caches));
    add(K::collocate, aWord<Collocation>(pool.collocation, {{"NO", 1, Collocation::none},
                                                            {"GROUP", 2, Collocation::group},
                                                            {"NODE", 3, Collocation::node},
                                                            {"YES", 1, Collocation::node},
                                                            {"FILESPACE", 2, Collocation::filespace}}));
    add(K::copyPools, poolsOrNone(request.copyPools), nullptr, ADM_INV_STGPOOL_NAME);
    add(K::activePools, poolsOrNone(request.activePools), nullptr, ADM_INV_STGPOOL_NAME);
    add(K::copyContinue, aYesNo(pool.copyContinues));
    add(K::reclaim, aNumber(pool.reclaimPct, 1, 100));
    add(K::maxScratch, aNumber(pool.maxScratch, 0, 100'000'000));
    add(K::reuseDelay, aNumber(pool.reuseDelayDays, 0, 9999));
    add(K::overflowLocation, aText(pool.overflowLocation, SIZE_MAX));
    add(K::migDelay, aNumber(pool.migrationDelayDays, 0, 9999));
    add(K::migContinue, aYesNo(pool.migrationContinues));
    add(K::crcData, aYesNo(pool.hasCrc));
    add(K::reclaimProcess, aNumber(pool.reclaimProcesses, 1, 999));
    add(K::offsiteReclaimLimit, aLimit(pool.offsiteReclaimLimit));
    add(K::verifyData, aWord<std::uint16_t>(pool.verifies, {{"YES", 1, 1}, {"NEVER", 5, 0}}));
    add(K::shred, aNumber(pool.shredCount, 0, 10));
    return keywords;
}

static Message<> wordOf(PoolType type)
{
    return type == PoolType::activeData ? HD_ACTIVEDATA_POOLTYPE : HD_COPY_POOLTYPE;
}

static AdmRc checkList(const AdmCmdDesc& cmd, PoolKeyword keyword, std::vector<std::string> names)
{
    std::sort(names.begin(), names.end());
    const auto twice = std::adjacent_find(names.begin(), names.end());
    if (twice == names.end()) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADM_COPY_POOL_ALREADY_DEFINED, *twice, ssKeywordName(keyword));
}

static AdmRc checkOperands(const AdmCmdDesc& cmd, const PoolRequest& request)
{
    const StoragePool& pool = request.pool;
    if (!admIsObjectName(pool.name, ssLongestName)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, pool.name);
    if (pool.description.size() > longestText)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_DESCR_TOO_LONG, longestText);
    if (pool.overflowLocation.size() > longestText)
        return admRefuse(cmd, RC_SYNTAX, ADM_LOCATION_TOO_LONG, longestText);
    if (const AdmRc rc = checkList(cmd, PoolKeyword::copyPools, request.copyPools)) return rc;
    return checkList(cmd, PoolKeyword::activePools, request.activePools);
}

// ---- Answers -------------------------------------------------------------------------------------------------------

static AdmRc refuseKeyword(const AdmCmdDesc& cmd, SsRc rc, const PoolRequest& request)
{
    const char* const keyword = ssKeywordName(request.fault);
    if (request.fault == PoolKeyword::reclamationType && !admIsArchRetProt())
        outTextLogf(cmd.out, SS_RECLAIM_SNAPLOCK_REQUIRES_DRP);
    if (rc == ssBadForClass)
        return admRefuse(cmd, RC_SYNTAX, ADM_LEVEL_OPTION_INV_DEVCLASS, keyword, request.className);
    if (request.type == PoolType::primary) return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_OPTION_INV_PRIMARY, keyword);
    return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_OPTION_INV_COPY, keyword, outGetMsgText(wordOf(request.type)));
}

static AdmRc refuseList(const AdmCmdDesc& cmd, SsRc rc, const PoolRequest& request)
{
    const bool isActive = request.fault == PoolKeyword::activePools;
    const std::string kind = outGetMsgText(wordOf(isActive ? PoolType::activeData : PoolType::copy));
    switch (rc) {
    case ssNoListedPool:
        return admRefuse(cmd, RC_NOTFOUND, ADM_COPYPOOL_UNDEFINED, request.faultyPool, kind);
    case ssListedPoolType:
        return admRefuse(cmd, RC_NOTFOUND, ADM_COPYPOOL_INVALID_POOLTYPE, request.faultyPool, kind);
    case ssListsItself:
        return admRefuse(cmd, RC_NOTFOUND, ADM_COPYPOOL_CYCLE, kind, kind);
    default:
        return admRefuse(cmd, RC_SYNTAX, ADM_TOO_MANY_COPYPOOLS, kind, ssKeywordName(request.fault));
    }
}

static AdmRc refuseFormat(const AdmCmdDesc& cmd, SsRc rc, const PoolRequest& request)
{
    if (rc != ssBadForFormat) {
        const std::string& other = rc == ssNextNotNative      ? request.nextPool
                                   : rc == ssReclaimNotNative ? request.reclaimPool
                                                              : request.faultyPool;
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_NATIVE, other);
    }
    if (request.fault == PoolKeyword::count)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_DEVCLASS_INV_DATAFMT, request.className);
    return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_OPTION_INV_DATAFMT, ssKeywordName(request.fault));
}

static AdmRc reply(const AdmCmdDesc& cmd, SsRc rc, const PoolRequest& request)
{
    for (const SsRc each : {ssBadForFormat, ssNextNotNative, ssReclaimNotNative, ssListedNotNative})
        if (rc == each) return refuseFormat(cmd, rc, request);
    switch (rc) {
    case ssBadForClass:
    case ssBadForPoolType:
        return refuseKeyword(cmd, rc, request);
    case ssNoListedPool:
    case ssListedPoolType:
    case ssListsItself:
    case ssTooManyListed:
        return refuseList(cmd, rc, request);
    case ssNoReclaimPool:
    case ssReclaimNotPrimary:
    case ssReclaimNotSequential:
    case ssReclaimIsSelf:
        return admStorageReply(cmd, rc,
                               {{ssNoReclaimPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND},
                                {ssReclaimNotPrimary, ADM_STGPOOL_NOT_PRIMARYPOOL, RC_SYNTAX},
                                {ssReclaimNotSequential, ADM_STGPOOL_NOT_SEQUENTIALPOOL, RC_SYNTAX},
                                {ssReclaimIsSelf, ADM_STGPOOL_NEXT_CYCLE, RC_DENIED}},
                               request.reclaimPool);
    case ssNoClass:
        return admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, request.className);
    case ssNeedsMaxScratch:
        return admNeed(cmd, {{false, "MAXSCRATCH"}});
    case ssOtherReclamation:
        return admRefuse(cmd, RC_SYNTAX, ADM_UNIQUE_CLASS_RECLAMATIONTYPE);
    case ssNoPool:
    case ssPoolExists:
    case ssShredsAndCaches:
        return admStorageReply(cmd, rc,
                               {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND},
                                {ssPoolExists, ADM_STGPOOL_ALREADY_DEFINED, RC_EXISTS},
                                {ssShredsAndCaches, ADM_SHREDDABLE_CACHED_POOL_PROHIBITED, RC_SYNTAX}},
                               request.pool.name);
    default:
        return admStorageReply(cmd, rc,
                               {{ssNeedsSequential, ADM_DEVCLASS_DISK_INVALID, RC_SYNTAX},
                                {ssNoNextPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND},
                                {ssNextPoolLoops, ADM_STGPOOL_NEXT_CYCLE, RC_DENIED},
                                {ssHighBelowLow, ADM_STGPOOL_HIGHM_GT_LOWM, RC_DENIED},
                                {ssNextNotPrimary, ADM_STGPOOL_NOT_PRIMARYPOOL, RC_SYNTAX},
                                {ssNextNotSequential, ADM_STGPOOL_NOT_SEQUENTIALPOOL, RC_SYNTAX}},
                               request.nextPool);
    }
}

static AdmRc checkTargets(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PoolRequest& request)
{
    for (const auto& [name, keyword] : {std::pair(&request.nextPool, PoolKeyword::nextPool),
                                        std::pair(&request.reclaimPool, PoolKeyword::reclaimPool)})
        if (ssIsCenteraPoolName(txn, *name))
            return admRefuse(cmd, RC_SYNTAX, ADM_INVALID_POOL_CENTERA, ssKeywordName(keyword));
    return RC_OK;
}

// ---- DEFINE and UPDATE ---------------------------------------------------------------------------------------------

static void tellNotes(const AdmCmdDesc& cmd, AdmChange& change, const PoolRequest& request)
{
    if (request.has(PoolKeyword::verifyData) && !request.pool.verifies)
        change.tell(OPT_WITHOUT_EFFECT, cmd.name, "VERIFYDATA=NEVER");
    for (const std::string& other : request.notShredding) change.tell(SS_SUBSEQUENT_POOL_NOT_SHREDDABLE, other);
    for (const std::string& other : request.notKeeping) change.tell(SS_SUBSEQUENT_POOL_NOT_SNAPLOCK, other);
    for (const std::string& directory : request.unprotected)
        change.tell(DEVCLASS_INVALID_SNAPLOCK_DEVCLASS_DIR, request.className, directory);
}

static AdmRc definePool(AdmCmdDesc& cmd)
{
    PoolRequest request;
    std::vector<AdmKeyword> keywords = keywordsOf(request);
    keywords.push_back({"POOLTYPE", aWord<PoolType>(request.type, {{"PRIMARY", 2, PoolType::primary},
                                                                   {"COPY", 2, PoolType::copy},
                                                                   {"ACTIVEDATA", 6, PoolType::activeData}})});
    keywords.push_back(
        {"DATAFORMAT",
         aWord<std::uint16_t>(
             request.pool.format,
             {{"NONBLOCK", 3, 2}, {"NATIVE", 3, 0}, {"NETAPPDUMP", 7, 1}, {"CELERRADUMP", 8, 4}, {"NDMPDUMP", 5, 5}})});
    keywords.push_back({"RECLAMATIONTYPE",
                        aWord<std::uint16_t>(request.pool.reclamationType, {{"THRESHOLD", 6, 0}, {"SNAPLOCK", 4, 1}})});
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(request.pool.name), aPattern(request.className)}, keywords))
        return rc;
    if (const AdmRc rc = checkOperands(cmd, request)) return rc;
    if (!admIsObjectName(request.className, ssLongestName))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_DEVCLASS_NAME, request.className);
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (request.pool.reclamationType) request.give(PoolKeyword::reclamationType);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc refused = checkTargets(cmd, change, request)) return refused;
        if (const SsRc rc = ssDefinePool(change, cmd.administrator, request)) return reply(cmd, rc, request);
        change.changesDevices();
        tellNotes(cmd, change, request);
        change.tell(ADM_STGPOOL_DEFINED, request.pool.name, request.className);
        return RC_OK;
    });
}

static AdmRc updatePool(AdmCmdDesc& cmd)
{
    PoolRequest request;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(request.pool.name)}, keywordsOf(request))) return rc;
    if (const AdmRc rc = checkOperands(cmd, request)) return rc;
    if (const AdmRc rc = admDemandStorage(cmd, request.pool.name)) return rc;
    if (!request.given) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc refused = checkTargets(cmd, change, request)) return refused;
        if (const SsRc failed = ssUpdatePool(change, cmd.administrator, request)) return reply(cmd, failed, request);
        tellNotes(cmd, change, request);
        change.tell(ADM_STGPOOL_UPDATED, request.pool.name);
        return RC_OK;
    });
    if (!rc) bfPoolsChanged();
    if (!rc && request.has(PoolKeyword::reuseDelay)) (void)asCheckEmptyVolumes(); // errors have been reported
    return rc;
}

// ---- RENAME and DELETE ---------------------------------------------------------------------------------------------

// Moves the authority over a pool to the pool's new name, or deletes it if `to` is empty.
static AdmAnswer moveRights(TmTxnDesc* txn, const std::string& from, const std::string& to = {})
{
    std::vector<ScopedHolder> holders;
    TbRc rc;
    for (const ScopedHolder& holder : storageAdmins.scan(txn, rc))
        if (holder.scope == from) holders.push_back(holder);
    for (ScopedHolder& holder : holders) {
        if (!rc) rc = storageAdmins.remove(txn, holder);
        holder.scope = to;
        if (!rc && !to.empty()) rc = storageAdmins.insert(txn, holder);
        if (rc) break;
    }
    return admAnswerOfTable(rc);
}

static AdmRc checkName(const AdmCmdDesc& cmd, const std::string& name)
{
    return admIsObjectName(name, ssLongestName) ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, name);
}

static AdmRc renamePool(AdmCmdDesc& cmd)
{
    std::string from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(from), aPattern(to)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    for (const std::string& name : {from, to})
        if (const AdmRc rc = checkName(cmd, name)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        const SsRc failed = ssRenamePool(change, cmd.administrator, from, to);
        if (failed == ssPoolExists) return admRefuse(cmd, RC_EXISTS, ADM_STGPOOL_ALREADY_DEFINED, to);
        if (failed) return admStorageReply(cmd, failed, {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND}}, from);
        change.tell(ADM_STGPOOL_RENAMED, cmd.name, from, to);
        if (const AdmRc rc = admMovePoolTrigger(cmd, change, from, to)) return rc;
        if (const AdmAnswer answer = moveRights(change, from, to)) return admReply(cmd, answer);
        if (const AdmAnswer answer = pmRenamePool(change, from, to)) return admReply(cmd, answer);
        if (drmLockUniverse(change, LockMode::exclusive) != lockGranted) return admReply(cmd, admLockConflict);
        return admReply(cmd, admAnswerOfTable(admRenameDrmPool(change, from, to)));
    });
}

// Warns of active policy that stores files in the pool.
static AdmAnswer warnOfLostDestinations(AdmChange& change, const std::string& pool)
{
    TbRc rc;
    for (const CopyGroup& group : copyGroups.scan(change, rc))
        if (group.set == pmActiveSet && group.pool == pool)
            change.tell(group.type == CopyType::backup ? PM_BACKUP_DEST_NOT_DEFINED : PM_ARCHIVE_DEST_NOT_DEFINED,
                        group.className, pool, group.domain + " " + group.set);
    if (rc) return admAnswerOfTable(rc);
    for (const ManagementClass& one : managementClasses.scan(change, rc))
        if (one.set == pmActiveSet && one.technique != SpaceTechnique::none && one.migrationPool == pool)
            change.tell(PM_MIGDEST_NOT_DEFINED, one.name, pool, one.domain + " " + one.set);
    return admAnswerOfTable(rc);
}

static AdmRc forgetActivePool(const AdmCmdDesc& cmd, TmTxnDesc* txn, const StoragePool& pool)
{
    return poolTypeOf(pool.id) == PoolType::activeData ? admReply(cmd, pmDeleteActiveDataPool(txn, pool.id)) : RC_OK;
}

static AdmRc deletePool(AdmCmdDesc& cmd)
{
    StoragePool pool;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pool.name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = checkName(cmd, pool.name)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        SsRc rc = ssFindPool(change, pool);
        if (!rc) rc = ssDeletePool(change, pool.name);
        if (rc == ssPoolIsListed)
            return admRefuse(cmd, RC_ISREFERENCED, ADM_STGPOOL_CPLIST_REF, pool.name,
                             outGetMsgText(wordOf(poolTypeOf(pool.id))));
        if (rc)
            return admStorageReply(cmd, rc,
                                   {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND},
                                    {ssPoolIsNamed, ADM_STGPOOL_NEXT_REF, RC_ISREFERENCED},
                                    {ssPoolHasVolumes, ADM_STGPOOL_HAS_VOLUME, RC_ISREFERENCED}},
                                   pool.name);
        if (const AdmRc failed = admMovePoolTrigger(cmd, change, pool.name)) return failed;
        change.tell(ADM_STGPOOL_DELETED, pool.name);
        if (const AdmAnswer answer = warnOfLostDestinations(change, pool.name)) return admReply(cmd, answer);
        if (const AdmAnswer answer = moveRights(change, pool.name)) return admReply(cmd, answer);
        return forgetActivePool(cmd, change, pool);
    });
}

static const AdmCommands commands{{"DEFINE STGPOOL", definePool},
                                  {"UPDATE STGPOOL", updatePool},
                                  {"RENAME STGPOOL", renamePool},
                                  {"DELETE STGPOOL", deletePool}};

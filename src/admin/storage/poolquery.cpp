// QUERY STGPOOL and the table STGPOOLS.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/devices/devicecommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfquery.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "messages/session.h"
#include "movement/poolrun.h"
#include "policy/pmpools.h"

namespace
{
struct PoolView : StoragePool {
    std::string className{}, nextName{}, reclaimName{};
    std::vector<std::string> copies{}, actives{};
    SpaceStatus space{};
    double logicalPct = 100;
    PoolActivity activity{};
    double migratablePct() const { return bfMigratablePct(*this, space); }
    double migratedMegabytes() const { return static_cast<double>(activity.migratedBytes >> 10) / 1024; }
    PoolType type() const { return poolTypeOf(id); }
    bool isPrimary() const { return type() == PoolType::primary; }
    bool isDisk() const { return strategy == Strategy::disk; }
};
} // namespace
using Pool = const PoolView&;

static const DataFormatRow* formatOf(Pool p) { return admDataFormat(static_cast<MoverFormat>(p.format)); }

static PoolView view(TmTxnDesc* txn, const StoragePool& pool)
{
    PoolView view{pool};
    view.className = ssClassName(txn, pool.classId);
    if (pool.next) view.nextName = ssPoolName(txn, pool.next);
    if (pool.reclaimPool) view.reclaimName = ssPoolName(txn, pool.reclaimPool);
    for (const std::int32_t id : pmDecodePools(pool.copyPools))
        (poolTypeOf(id) == PoolType::copy ? view.copies : view.actives).push_back(ssPoolName(txn, id));
    std::sort(view.copies.begin(), view.copies.end());
    std::sort(view.actives.begin(), view.actives.end());
    if (ssGetPoolStatus(txn, pool, view.space) != ssOk) view.space = {};
    view.logicalPct = bfQueryLogicalPct(txn, pool.id);
    view.activity = bfGetPoolActivity(pool.id);
    return view;
}

// ---- Cells ---------------------------------------------------------------------------------------------------------

static Cell capacity(Pool pool)
{
    const double megabytes = pool.space.megabytes;
    return megabytes > 1000 ? Cell::list({Cell((megabytes + 500) * 0.001 - 0.5, 0), RESP_GBYTES})
                            : Cell::list({Cell(megabytes, 1), RESP_MBYTES});
}

static Cell typeWord(Pool pool)
{
    return pool.isPrimary() ? RESP_PRIMARY : pool.type() == PoolType::copy ? RESP_COPY : RESP_ACTIVEDATA;
}

namespace
{
struct Scaled { // a size in the largest unit that shows it exactly
    std::uint64_t number;
    int unit;
};
} // namespace
static Scaled scaled(std::uint64_t bytes)
{
    Scaled size{bytes, 0};
    while (size.number >= 1024 && size.number % 1024 == 0 && size.unit < 4) size = {size.number / 1024, size.unit + 1};
    return size;
}

static Cell maxSize(Pool pool)
{
    static constexpr Message<> units[] = {RESP_KBYTES, RESP_MBYTES, RESP_GBYTES, RESP_TBYTES};
    if (!pool.maxSize) return RESP_NOLIMIT;
    const Scaled size = scaled(pool.maxSize);
    return size.unit ? Cell::list({size.number, units[size.unit - 1]}) : Cell(size.number);
}

// Graphical interfaces get the maximum size as a number and a unit.
static constexpr int noLimitCode = -11111;
static Cell maxSizeNumber(Pool pool) { return pool.maxSize ? Cell(scaled(pool.maxSize).number) : Cell(noLimitCode); }
static Cell maxSizeUnit(Pool pool) { return pool.maxSize ? Cell(scaled(pool.maxSize).unit) : Cell(); }
template <unsigned shift> static Cell maxSizeHalf(Pool pool)
{
    return pool.maxSize ? Cell(static_cast<std::uint32_t>(pool.maxSize >> shift)) : Cell();
}

static Cell offsiteLimit(Pool pool)
{
    if (pool.isPrimary()) return {};
    return pool.offsiteReclaimLimit == ssNoReclaimLimit ? Cell(RESP_NOLIMIT) : Cell(pool.offsiteReclaimLimit);
}

static Message<> collocationWord(Pool pool)
{
    static constexpr Message<> words[] = {RESP_NO, RESP_NODE, RESP_FS, RESP_GROUP};
    return words[static_cast<std::size_t>(pool.collocation)];
}

static int collocationCode(Pool pool) // for graphical interfaces, which know no groups
{
    return pool.collocation == Collocation::group ? 1 : static_cast<int>(pool.collocation);
}

static Cell reclamationType(Pool pool)
{
    return pool.reclamationType ? RESP_STGPOOL_RECLAIM_SNAPLOCK : RESP_STGPOOL_RECLAIM_THRES;
}

static Cell days(std::uint32_t count) { return Cell::list({count, RESP_DAYS}); }

static Cell ofPrimary(Pool pool, const Cell& cell) { return pool.isPrimary() ? cell : Cell(); }
static Cell ofDisk(Pool pool, const Cell& cell) { return pool.isDisk() ? cell : Cell(); }
static Cell ofSequential(Pool pool, const Cell& cell) { return pool.isDisk() ? Cell() : cell; }

static constexpr AdmColumn<PoolView> columns[] = {
    {{HD_STGPOOL_NAME, 11, alignLeft, 400}, inAll, [](Pool p) -> Cell { return p.name; }},
    {{HD_STGPOOL_TYPE, 11, alignLeft, 459}, inLong, typeWord},
    {{HD_STGPOOL_TYPE_GUI, 11, alignLeft, 460}, inGui, [](Pool p) -> Cell { return p.isPrimary() ? 0 : 1; }},
    {{HD_DEVICE_CLASS, 10, alignLeft, 406}, inAll, [](Pool p) -> Cell { return p.className; }},
    {{HD_STRATEGY, 10, alignCentre, 425},
     inGui,
     [](Pool p) -> Cell { return p.isDisk() ? RESP_RANDOM : RESP_SEQUENTIAL; }},
    {{HD_STRATEGY_GUI, 10, alignCentre, 457}, inGui, [](Pool p) -> Cell { return p.isDisk() ? 0 : 1; }},
    {{HD_ESTCAP_MB, 10, alignRight, 427}, inAll, capacity},
    {{HD_SPCTRGUTIL_ABBREV, 5, alignRight, 551}, inLong, [](Pool p) { return Cell(p.space.triggerUsedPct, 1); }},
    {{HD_PCTUTIL_ABBREV, 5, alignRight, 1}, inAll, [](Pool p) { return Cell(p.space.usedPct, 1); }},
    {{HD_PCTMIGR_ABBREV, 5, alignRight, 3}, inAll, [](Pool p) { return ofPrimary(p, Cell(p.migratablePct(), 1)); }},
    {{HD_PCTLOGICAL_ABBREV, 5, alignRight, 6}, inLong, [](Pool p) { return Cell(p.logicalPct, 1); }},
    {{HD_HIGHMIG_ABBREV, 3, alignRight, 4}, inAll, [](Pool p) { return ofPrimary(p, int{p.highMig}); }},
    {{HD_LOWMIG_ABBREV, 3, alignRight, 5}, inAll, [](Pool p) { return ofPrimary(p, int{p.lowMig}); }},
    {{HD_MIGDELAY, 8, alignRight, 7}, inLong, [](Pool p) { return ofPrimary(p, p.migrationDelayDays); }},
    {{HD_MIGCONTINUE, 3, alignCentre, 8}, inLong, [](Pool p) { return admYesNo(p.migrationContinues); }},
    {{HD_MIGPROCESS, 4, alignRight, 458}, inLong, [](Pool p) { return ofPrimary(p, p.migrationProcesses); }},
    {{HD_RCLMPROCESS, 4, alignRight}, inLong, [](Pool p) { return ofSequential(p, p.reclaimProcesses); }},
    {{HD_NEXT_STGPOOL, 11, alignLeft, 428}, inAll, [](Pool p) { return admTextOrNone(p.nextName); }},
    {{HD_RECLAIM_STGPOOL, 11, alignLeft, 465}, inLong, [](Pool p) { return admTextOrNone(p.reclaimName); }},
    {{HD_MAXSIZE, 3, alignRight, 429}, inLong, [](Pool p) { return ofPrimary(p, maxSize(p)); }},
    {{HD_MAXSIZE_GUI, 3, alignRight, 445}, inGui, [](Pool p) { return ofPrimary(p, maxSizeNumber(p)); }},
    {{HD_MAXSIZE_UNITS_GUI, 3, alignRight, 454}, inGui, [](Pool p) { return ofPrimary(p, maxSizeUnit(p)); }},
    {{HD_MAXSIZE_HI_GUI, 3, alignRight, 455}, inGui, [](Pool p) { return ofPrimary(p, maxSizeHalf<32>(p)); }},
    {{HD_MAXSIZE_LO_GUI, 3, alignRight, 456}, inGui, [](Pool p) { return ofPrimary(p, maxSizeHalf<0>(p)); }},
    {{HD_ACCESS_STATE, 11, alignCentre, 404}, inLong, [](Pool p) { return ssAccessWord(p.access); }},
    {{HD_ACCESS_STATE_GUI, 11, alignCentre, 446}, inGui, [](Pool p) -> Cell { return static_cast<int>(p.access); }},
    {{HD_DESCR, 24, alignLeft, 506}, inLong, [](Pool p) { return admTextOrNone(p.description); }},
    {{HD_OVERFLOW_LOC, 24, alignLeft, 122}, inLong, [](Pool p) { return admTextOrNone(p.overflowLocation); }},
    {{HD_CACHE_STATE, 3, alignCentre, 424}, inLong, [](Pool p) { return ofDisk(p, admYesNo(p.caches)); }},
    {{HD_CACHE_STATE_GUI, 3, alignCentre, 447}, inGui, [](Pool p) { return ofDisk(p, int{p.caches}); }},
    {{HD_COLLOCATE_STATE, 3, alignCentre, 403}, inLong, [](Pool p) { return ofSequential(p, collocationWord(p)); }},
    {{HD_COLLOCATE_STATE_GUI, 3, alignCentre, 448}, inGui, [](Pool p) { return ofSequential(p, collocationCode(p)); }},
    {{HD_RECLAIM, 3, alignRight, 412}, inLong, [](Pool p) { return ofSequential(p, int{p.reclaimPct}); }},
    {{HD_OFFSITERCLMLIMIT, 8, alignRight}, inLong, offsiteLimit},
    {{HD_MAXSCRVOLS, 8, alignRight, 430}, inLong, [](Pool p) { return ofSequential(p, p.maxScratch); }},
    {{HD_SCRATCH_VOLS_USED, 8, alignRight, 550},
     inLong,
     [](Pool p) { return ofSequential(p, p.space.scratchVolumes); }},
    {{HD_REUSEDELAY, 8, alignRight, 461}, inLong, [](Pool p) { return ofSequential(p, days(p.reuseDelayDays)); }},
    {{HD_REUSEDELAY_GUI, 8, alignRight, 462}, inGui, [](Pool p) { return ofSequential(p, p.reuseDelayDays); }},
    {{HD_MIGINPROG, 3, alignCentre, 431},
     inLong,
     [](Pool p) { return ofPrimary(p, admYesNo(p.activity.isMigrating)); }},
    {{HD_MIGINPROG_GUI, 3, alignCentre, 449}, inGui, [](Pool p) { return ofPrimary(p, int{p.activity.isMigrating}); }},
    {{HD_MIGAMOUNT, 8, alignRight, 432}, inLong, [](Pool p) { return ofPrimary(p, Cell(p.migratedMegabytes(), 2)); }},
    {{HD_MIGELAPSED, 8, alignRight, 433}, inLong, [](Pool p) { return ofPrimary(p, p.activity.migrationSeconds); }},
    {{HD_RCLMINPROG, 3, alignCentre, 434},
     inLong,
     [](Pool p) { return ofSequential(p, admYesNo(p.activity.isReclaiming)); }},
    {{HD_RCLMINPROG_GUI, 3, alignCentre, 450},
     inGui,
     [](Pool p) { return ofSequential(p, int{p.activity.isReclaiming}); }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](Pool p) { return admTextOrNone(p.changedBy); }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](Pool p) -> Cell { return p.changed; }},
    {{HD_STGPOOL_DATA_FORMAT, 10, alignLeft, 467},
     inLong,
     [](Pool p) {
         const DataFormatRow* const format = formatOf(p);
         return format ? Cell(format->word) : Cell();
     }},
    {{HD_STGPOOL_DATAFMT_GUI, 10, alignLeft, 468}, inGui, [](Pool p) -> Cell { return int{p.format}; }},
    {{HD_STGPOOL_COPY_POOL, 11, alignLeft, 469}, inLong, [](Pool p) { return admNameList(p.copies); }},
    {{HD_STGPOOL_ACTIVEDATA_POOL, 11, alignLeft, 561}, inLong, [](Pool p) { return admNameList(p.actives); }},
    {{HD_STGPOOL_COPY_CONT, 3, alignCentre, 560}, inLong, [](Pool p) { return admYesNo(p.copyContinues); }},
    {{HD_CRCDATA, 8, alignLeft, 1264}, inLong, [](Pool p) { return admYesNo(p.hasCrc); }},
    {{HD_CRCDATA_GUI, 8, alignLeft, 1265}, inGui, [](Pool p) -> Cell { return int{p.hasCrc}; }},
    {{HD_RECLAMATIONTYPE, 9, alignLeft, 1280}, inLong, reclamationType},
    {{HD_OVERWRITESHREDCOUNT, 8, alignLeft, 489},
     inLong,
     [](Pool p) {
         return p.shredCount ? Cell::list({p.shredCount, RESP_TIMES}) : Cell();
     }},
};

// ---- QUERY STGPOOL -------------------------------------------------------------------------------------------------

static AdmRc queryPool(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    std::optional<PoolType> type;
    AdmFormat format = AdmFormat::standard;
    const auto aType = [&type](std::string_view text) {
        type.reset();
        return admFits(text, "ANY", 3) || aWord<PoolType>(type, {{"PRIMARY", 2, PoolType::primary},
                                                                 {"COPY", 2, PoolType::copy},
                                                                 {"ACTIVEDATA", 6, PoolType::activeData}})(text);
    };
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"POOLTYPE", aType}, {"FORMAT", aFormat(format)}}))
        return rc;
    if (pattern.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, pattern);
    std::vector<PoolView> found;
    {
        TmTxn txn(HERE);
        const AdmNames names = admNames(pattern);
        TbRc rc;
        for (const StoragePool& pool : storagePools.scan(txn, rc))
            if (names.fits(pool.name) && (!type || poolTypeOf(pool.id) == *type)) found.push_back(view(txn, pool));
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
    }
    return admShowAll(cmd, columns, format, found);
}

static const AdmCommands commands{{"QUERY STGPOOL", queryPool}};

// ---- STGPOOLS ------------------------------------------------------------------------------------------------------

namespace
{
class PoolReader final : public SqlReader<PoolView>
{
public:
    explicit PoolReader(TmTxnDesc* txn) : txn(txn), pools(txn, storagePools) {}
    int reset(const SqlFrom& from) override { return pools.reset(from); }
    int next(const PoolView*& row) override
    {
        const StoragePool* pool = nullptr;
        if (const int rc = pools.next(pool)) return rc;
        current = view(txn, *pool);
        row = &current;
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    SqlTableReader<StoragePool> pools;
    PoolView current;
};

template <typename T> std::optional<T> onlyIf(bool condition, T value)
{
    return condition ? std::optional<T>(value) : std::nullopt;
}
const char* yesNo(bool value) { return value ? "YES" : "NO"; }
} // namespace

static const char* typeName(Pool pool)
{
    return pool.isPrimary() ? "PRIMARY" : pool.type() == PoolType::copy ? "COPY" : "ACTIVEDATA";
}

static const char* collocationName(Pool pool)
{
    static constexpr const char* names[] = {"NO", "NODE", "FILESPACE", "GROUP"};
    return names[static_cast<std::size_t>(pool.collocation)];
}

int sqlDeclareStoragePools(SqlDb& db)
{
    static constexpr std::size_t roomForPools = 41;
    static const SqlRecords<PoolView> pools{
        "STGPOOLS",
        [](TmTxnDesc* txn) { return std::make_unique<PoolReader>(txn); },
        {{"STGPOOL_NAME", [](Pool p) { return p.name; }},
         {"POOLTYPE", typeName},
         {"DEVCLASS", [](Pool p) { return p.className; }},
         {"EST_CAPACITY_MB", [](Pool p) { return sqlRounded(p.space.megabytes, 1); }},
         {"TRIGGER_PCT_UTIL", [](Pool p) { return sqlRounded(p.space.triggerUsedPct, 1); }},
         {"PCT_UTILIZED", [](Pool p) { return sqlRounded(p.space.usedPct, 1); }},
         {"PCT_MIGR", [](Pool p) { return onlyIf(p.isPrimary(), sqlRounded(p.migratablePct(), 1)); }},
         {"PCT_LOGICAL", [](Pool p) { return sqlRounded(p.logicalPct, 1); }},
         {"HIGHMIG", [](Pool p) { return onlyIf(p.isPrimary(), p.highMig); }},
         {"LOWMIG", [](Pool p) { return onlyIf(p.isPrimary(), p.lowMig); }},
         {"MIGPROCESS", [](Pool p) { return onlyIf(p.isPrimary(), p.migrationProcesses); }},
         {"NEXTSTGPOOL", [](Pool p) { return p.nextName; }},
         {"MAXSIZE", [](Pool p) { return onlyIf(p.maxSize != 0, p.maxSize); }},
         {"ACCESS", [](Pool p) { return ssAccessName(p.access); }},
         {"DESCRIPTION", [](Pool p) { return p.description; }},
         {"OVFLOCATION", [](Pool p) { return p.overflowLocation; }},
         {"CACHE", [](Pool p) { return p.isDisk() ? yesNo(p.caches) : ""; }},
         {"COLLOCATE", [](Pool p) { return p.isDisk() ? "" : collocationName(p); }},
         {"RECLAIM", [](Pool p) { return onlyIf(!p.isDisk(), p.reclaimPct); }},
         {"MAXSCRATCH", [](Pool p) { return onlyIf(!p.isDisk(), p.maxScratch); }},
         {"NUMSCRATCHUSED", [](Pool p) { return onlyIf(!p.isDisk(), p.space.scratchVolumes); }},
         {"REUSEDELAY", [](Pool p) { return onlyIf(!p.isDisk(), p.reuseDelayDays); }},
         {"MIGR_RUNNING", [](Pool p) { return p.isPrimary() ? yesNo(p.activity.isMigrating) : ""; }},
         {"MIGR_MB", [](Pool p) { return onlyIf(p.isPrimary(), sqlRounded(p.migratedMegabytes(), 2)); }},
         {"MIGR_SECONDS", [](Pool p) { return onlyIf(p.isPrimary(), p.activity.migrationSeconds); }},
         {"RECL_RUNNING", [](Pool p) { return p.isDisk() ? "" : yesNo(p.activity.isReclaiming); }},
         {"CHG_TIME", [](Pool p) { return p.changed; }},
         {"CHG_ADMIN", [](Pool p) { return p.changedBy; }},
         {"RECLAIMSTGPOOL", [](Pool p) { return p.reclaimName; }},
         {"MIGDELAY", [](Pool p) { return onlyIf(p.isPrimary(), p.migrationDelayDays); }},
         {"MIGCONTINUE", [](Pool p) { return p.isPrimary() ? yesNo(p.migrationContinues) : ""; }},
         {"DATAFORMAT",
          [](Pool p) {
              const DataFormatRow* const format = formatOf(p);
              return format ? format->name : "";
          }},
         {"COPYSTGPOOLS", [](Pool p) { return sqlNameList(p.copies, roomForPools); }},
         {"ACTIVEDATASTGPOOLS", [](Pool p) { return sqlNameList(p.actives, roomForPools); }},
         {"COPYCONTINUE", [](Pool p) { return yesNo(p.copyContinues); }},
         {"CRCDATA", [](Pool p) { return yesNo(p.hasCrc); }},
         {"RECLAIMPROCESS", [](Pool p) { return onlyIf(!p.isDisk(), p.reclaimProcesses); }},
         {"OFFSITERCLMLIMIT",
          [](Pool p) {
              return p.isPrimary()                               ? std::string()
                     : p.offsiteReclaimLimit == ssNoReclaimLimit ? std::string("NOLIMIT")
                                                                 : std::to_string(p.offsiteReclaimLimit);
          }},
         {"RECLAMATIONTYPE", [](Pool p) { return p.reclamationType ? "SNAPLOCK" : "THRESHOLD"; }},
         {"SHRED_COUNT", [](Pool p) { return onlyIf(p.shredCount != 0, p.shredCount); }}}};
    return pools.declare(db);
}

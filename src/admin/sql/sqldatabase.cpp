// The database, the recovery log, their volumes and the volume history as SQL tables.
#include "admin/database/backuptrigger.h"
#include "admin/database/dbcommands.h"
#include "admin/database/dbfigures.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "db/icvolhist.h"
#include "messages/admin.h"

// Declares the tables DB, LOG, DBVOLUMES, LOGVOLUMES and VOLHISTORY, giving for each a function
// that lists the rows and one accessor per column. DB and LOG have a single row, whose default
// constructor has to supply the figures; some columns of DB ask the backup functions directly
// instead. The two volume tables share their columns through volumeRecords(). Sizes are held in
// pages and converted to megabytes when a column is read. sqlDeclareDatabase() registers the
// tables and then the one for the backup trigger.
template <typename Row> static std::vector<Row> oneRow() { return {Row()}; }
// The kind of volume is a template argument so that the result is a plain function without
// parameters, as volumeRecords() expects.
template <LvId volume> static std::vector<LvmVolumeInfo> volumesOf() { return lvmQueryVolumes(volume); }

// ---- Values --------------------------------------------------------------------------------------------------------

static SqlExact percent(double part, double whole) { return sqlRounded(whole > 0 ? part * 100 / whole : 0, 1); }

template <std::size_t copy> static std::string copyName(const LvmVolumeInfo& volume)
{
    // A volume can have fewer copies than the table has columns. With two copies, COPY3_NAME is an
    // empty text, while copyState() gives no value at all for COPY3_STATUS.
    return copy < volume.copies.size() ? volume.copies[copy].name : "";
}
template <std::size_t copy> static std::optional<Message<>> copyState(const LvmVolumeInfo& volume)
{
    if (copy >= volume.copies.size()) return std::nullopt;
    const LvmCopyState state = volume.copies[copy].state;
    // Whatever is neither synced nor stale is shown as offline, so a state added later would
    // appear as offline too.
    return state == LvmCopyState::synced ? RESP_SYNCD_SQL : state == LvmCopyState::stale ? RESP_STALE : RESP_OFFLINE;
}

// Database and log volumes differ just in the table name and the function that lists them. The
// free space is computed from the pages and not from the two megabyte columns, so rounding in
// those does not carry over.
static SqlRecords<LvmVolumeInfo> volumeRecords(const char* name, std::vector<LvmVolumeInfo> (*list)())
{
    using V = const LvmVolumeInfo&;
    return {name,
            list,
            {{"COPY1_NAME", copyName<0>},
             {"COPY1_STATUS", copyState<0>},
             {"COPY2_NAME", copyName<1>},
             {"COPY2_STATUS", copyState<1>},
             {"COPY3_NAME", copyName<2>},
             {"COPY3_STATUS", copyState<2>},
             {"AVAIL_SPACE_MB", [](V v) { return v.definedPages / lvmPagesPerMB; }},
             {"ALLOC_SPACE_MB", [](V v) { return v.allocatedPages / lvmPagesPerMB; }},
             {"FREE_SPACE_MB", [](V v) { return (v.definedPages - v.allocatedPages) / lvmPagesPerMB; }}}};
}

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclareDatabase(SqlDb& db)
{
    using D = const AdmDbFigures&;
    // Built on the first call and kept until the program ends. Use is measured against the
    // allocated pages: 300 of 1200 pages give 25.0, and percent() returns 0 if nothing is
    // allocated. BACKUP_CHG_PCT is different, as it compares the changed pages with those in use.
    // The reorganization columns have no value until there is an estimate.
    static const SqlRecords<AdmDbFigures> database{
        "DB",
        oneRow<AdmDbFigures>,
        {{"AVAIL_SPACE_MB", [](D d) { return d.defined / lvmPagesPerMB; }},
         {"CAPACITY_MB", [](D d) { return d.allocated / lvmPagesPerMB; }},
         {"MAX_EXTENSION_MB", [](D d) { return (d.defined - d.allocated) / lvmPagesPerMB; }},
         {"MAX_REDUCTION_MB", [](D d) { return d.usage.reduciblePages / lvmPagesPerMB; }},
         {"PAGE_SIZE", [](D) { return lvmPageSize; }},
         {"USABLE_PAGES", [](D d) { return d.allocated; }},
         {"USED_PAGES", [](D d) { return d.usage.pagesInUse; }},
         {"PCT_UTILIZED", [](D d) { return percent(d.usage.pagesInUse, d.allocated); }},
         {"MAX_PCT_UTILIZED", [](D d) { return percent(d.usage.maxPagesInUse, d.allocated); }},
         {"PHYSICAL_VOLUMES", [](D d) { return d.volumes; }},
         {"BUFF_POOL_PAGES", [](D d) { return d.buffers.frames; }},
         {"TOTAL_BUFFER_REQ", [](D d) { return d.buffers.requests; }},
         {"CACHE_HIT_PCT", [](D d) { return sqlRounded(d.buffers.hitPercent, 1); }},
         {"CACHE_WAIT_PCT", [](D d) { return sqlRounded(d.buffers.waitPercent, 1); }},
         {"BACKUP_RUNNING", [](D) { return icIsBackupRunning() ? "YES" : "NO"; }},
         {"BACKUP_TYPE", [](D) { return admRunningBackup(); }},
         {"NUM_BACKUP_INCR", [](D) { return icGetIncrementalCount(); }},
         {"BACKUP_CHG_MB", [](D d) { return sqlRounded(static_cast<double>(d.changed) / lvmPagesPerMB, 1); }},
         {"BACKUP_CHG_PCT", [](D d) { return percent(d.changed, d.usage.pagesInUse); }},
         {"LAST_BACKUP_DATE", [](D) { return icGetLastBackupDate(); }},
         {"DB_REORG_EST", [](D d) { return d.reorg ? std::optional(d.reorg->megabytes) : std::nullopt; }},
         {"DB_REORG_EST_TIME", [](D d) { return d.reorg ? std::optional(d.reorg->made) : std::nullopt; }},
         {"USED_PERM_PAGES", [](D d) { return d.usage.pagesInUse; }},
         {"PERM_PAGE_LIMIT", [](D) { return nullptr; }}}}; // there is no limit
    using L = const AdmLogFigures&;
    // Unlike in DB, the percentages refer to the usable pages that the log itself reports, not to
    // the allocated ones. CAPACITY_MB still comes from the allocated pages, so it need not match
    // USABLE_PAGES.
    static const SqlRecords<AdmLogFigures> log{
        "LOG",
        oneRow<AdmLogFigures>,
        {{"AVAIL_SPACE_MB", [](L l) { return l.defined / lvmPagesPerMB; }},
         {"CAPACITY_MB", [](L l) { return l.allocated / lvmPagesPerMB; }},
         {"MAX_EXTENSION_MB", [](L l) { return (l.defined - l.allocated) / lvmPagesPerMB; }},
         {"MAX_REDUCTION_MB", [](L l) { return l.log.reduciblePages / lvmPagesPerMB; }},
         {"PAGE_SIZE", [](L) { return lvmPageSize; }},
         {"USABLE_PAGES", [](L l) { return l.log.usablePages; }},
         {"USED_PAGES", [](L l) { return l.log.pagesInUse; }},
         {"PCT_UTILIZED", [](L l) { return percent(l.log.pagesInUse, l.log.usablePages); }},
         {"MAX_PCT_UTILIZED", [](L l) { return percent(l.log.maxPagesUsed, l.log.usablePages); }},
         {"PHYSICAL_VOLUMES", [](L l) { return l.volumes; }},
         {"LOG_POOL_PAGES", [](L l) { return l.log.poolPages; }},
         {"LOG_POOL_PCT_UTIL", [](L l) { return sqlRounded(l.log.poolUsePercent, 2); }},
         {"LOG_POOL_PCT_WAIT", [](L l) { return sqlRounded(l.log.poolWaitPercent, 2); }},
         {"CONSUMPTION_MB", [](L l) { return sqlRounded(l.log.consumedMB, 2); }},
         {"CONSUMPTION_DATE", [](L l) { return timeToDate(l.log.consumptionReset); }}}};
    using V = const VolHistRow&;
    // The filter accepts each row; it is there for its effect on the declaration. The rows can
    // thus stay in the order in which volumeHistory() returns them.
    static const SqlRecords<VolHistRow> history{"VOLHISTORY",
                                                volumeHistory,
                                                {{"DATE_TIME", [](V v) { return timeToDate(v.time); }},
                                                 {"UNIQUE", &VolHistRow::unique},
                                                 {"TYPE", [](V v) { return icVolHistTypeName(v.type); }},
                                                 {"BACKUP_SERIES", &VolHistRow::series},
                                                 {"BACKUP_OPERATION", &VolHistRow::number},
                                                 {"VOLUME_SEQ", &VolHistRow::sequence},
                                                 {"DEVCLASS", &VolHistRow::deviceClass},
                                                 {"VOLUME_NAME", &VolHistRow::volume},
                                                 {"LOCATION", &VolHistRow::location},
                                                 {"COMMAND", &VolHistRow::command}},
                                                [](V) { return true; }}; // with a filter, declare() checks no order
    static const SqlRecords<LvmVolumeInfo> dbVolumes = volumeRecords("DBVOLUMES", volumesOf<lvDb>);
    static const SqlRecords<LvmVolumeInfo> logVolumes = volumeRecords("LOGVOLUMES", volumesOf<lvLog>);
    // If one of these declarations fails, its code is returned and the table of the backup trigger
    // is not declared.
    const int rc = sqlDeclareAll(db, database, log, dbVolumes, logVolumes, history);
    return rc ? rc : sqlDeclareBackupTrigger(db);
}

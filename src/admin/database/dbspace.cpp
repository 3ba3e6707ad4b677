// Commands on the database and the recovery log: their sizes, their figures, and the log mode.
#include "admin/admquery.h"
#include "admin/database/dbcommands.h"
#include "admin/database/dbfigures.h"
#include "command/change.h"
#include "db/db.h"
#include "db/ic.h"
#include "log/log.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/db.h"
#include "messages/log.h"

// ---- EXTEND, REDUCE ------------------------------------------------------------------------------------------------

static AdmRc readSize(AdmCmdDesc& cmd, std::uint32_t& megabytes, std::initializer_list<AdmKeyword> keywords = {})
{
    static constexpr std::uint32_t mostMegabytes = 16'777'216; // more would exceed the largest page number
    // The size is the one positional operand and must be at least 1, so a zero never reaches the
    // code that changes a size. Options are passed in by the caller, because EXTEND LOG accepts
    // some that the other three commands do not.
    return admOperands(cmd, 1, {aNumber(megabytes, 1, mostMegabytes)}, keywords);
}

// Runs to its end within the command: dbExtend yields no process number, so the success message
// means that the space has been added.
static AdmRc extendDatabase(AdmCmdDesc& cmd)
{
    std::uint32_t megabytes = 0;
    // Return codes here are zero for success, so a nonzero one leaves at once. By then admOperands
    // has dealt with the faulty operand, and `megabytes` must not be used.
    if (const AdmRc rc = readSize(cmd, megabytes)) return rc;
    if (const DbRc rc = dbExtend(megabytes))
        return admReply(cmd, rc,
                        {{dbLogFull, ADM_NO_LOG_SPACE, RC_NOLOG},
                         {dbNoMemory, ADM_NO_MEMORY, RC_NOMEMORY},
                         {dbBusy, ADM_DBOP_IN_PROGRESS, RC_NOTAVAILABLE},
                         {dbNoVolumeSpace, ADM_DBEXTEND_NO_SPACE, RC_NODB},
                         {dbFormatFailed, ADM_DBEXTEND_OUTPUT_ERROR, RC_IOERROR}},
                        {});
    return admTell(cmd, RC_OK, ADM_DB_EXTENDED);
}

static AdmRc reduceDatabase(AdmCmdDesc& cmd)
{
    std::uint32_t megabytes = 0;
    if (const AdmRc rc = readSize(cmd, megabytes)) return rc;
    // Tested after the operands and before dbReduce, so a malformed command gets its syntax answer
    // first, and in roll-forward mode the database is left as it was.
    if (icGetLogMode() == LogMode::rollForward) return admRefuse(cmd, RC_NOTAVAILABLE, ADM_DBREDUCE_MODE_CONFLICT);
    if (const DbRc rc = dbReduce(megabytes))
        return admReply(cmd, rc,
                        {{dbLogFull, ADM_NO_LOG_SPACE, RC_NOLOG},
                         {dbNoMemory, ADM_NO_MEMORY, RC_NOMEMORY},
                         {dbBusy, ADM_DBOP_IN_PROGRESS, RC_NOTAVAILABLE},
                         {dbCannotReduce, ADM_DBREDUCE_NO_SPACE, RC_NODB}},
                        {});
    return admTell(cmd, RC_OK, ADM_DB_REDUCED);
}

static AdmRc extendLog(AdmCmdDesc& cmd)
{
    std::uint32_t megabytes = 0;
    bool waits = false;
    // FOREGROUND and WAIT write to the same variable and are therefore two names for one option.
    // If neither is given, `waits` stays false and the command does not wait.
    if (const AdmRc rc = readSize(cmd, megabytes, {{"FOREGROUND", aYesNo(waits)}, {"WAIT", aYesNo(waits)}})) return rc;
    // Must come before logExtend. A refusal after that call would leave an extension under way
    // that the administrator was told is not allowed.
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    ProcessNumber process = 0;
    // The output goes along only if the command waits; otherwise logExtend gets a null pointer and
    // the caller learns the process number through `process`.
    if (const LogSizeRc rc = logExtend(megabytes, process, waits ? cmd.out : nullptr))
        return admReply(cmd, rc,
                        {{logSizeNoRoom, ADM_LOGEXTEND_NO_SPACE, RC_NOLOG},
                         {logSizeBusy, ADM_LOGOP_IN_PROGRESS, RC_NOTAVAILABLE},
                         {logSizeNoMemory, ADM_NO_MEMORY, RC_NOMEMORY},
                         {logSizeNoThread, ADM_NO_THREAD, RC_NOTHREAD}},
                        {});
    // Without waiting, RC_OK means that the extension has begun, not that it is finished; the
    // process number lets the administrator follow it.
    if (!waits) outTextf(cmd.out, ADM_LOG_EXTEND_INITIATED, process);
    return RC_OK;
}

// Offers no WAIT option, unlike extendLog. Whether the work is already done when the command ends
// can be told from the process number alone.
static AdmRc reduceLog(AdmCmdDesc& cmd)
{
    std::uint32_t megabytes = 0;
    if (const AdmRc rc = readSize(cmd, megabytes)) return rc;
    if (icGetLogMode() == LogMode::rollForward) return admRefuse(cmd, RC_NOTAVAILABLE, ADM_LOGREDUCE_MODE_CONFLICT);
    ProcessNumber process = 0;
    if (const LogSizeRc rc = logReduce(megabytes, process))
        return admReply(cmd, rc,
                        {{logSizeCannotReduce, ADM_LOGREDUCE_NO_SPACE, RC_NOLOG},
                         {logSizeBusy, ADM_LOGOP_IN_PROGRESS, RC_NOTAVAILABLE},
                         {logSizeNoMemory, ADM_NO_MEMORY, RC_NOMEMORY},
                         {logSizeNoThread, ADM_NO_THREAD, RC_NOTHREAD}},
                        {});
    // A nonzero number means that the reduction goes on in that process; zero means that it is
    // complete, and the message must say so.
    if (process)
        outTextf(cmd.out, ADM_LOG_REDUCE_INITIATED, process);
    else
        outTextf(cmd.out, ADM_LOG_REDUCED);
    return RC_OK;
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

static Cell megabytes(std::uint32_t pages) { return pages / lvmPagesPerMB; }
// Calculates in double, so large page counts neither overflow nor lose their fraction: 1 page of 8
// gives 12.5. An empty whole gives 0 instead of a division by zero.
static Cell percent(double part, double whole, int decimals) { return {whole > 0 ? part * 100 / whole : 0, decimals}; }

using D = const AdmDbFigures&;
// Each column turns the same set of figures into one cell. The lambdas capture nothing, which lets
// the table be constexpr; those that ignore their argument take a constant or ask for the current
// state while the row is being made. Subtractions are made on page counts before conversion to
// megabytes, and rely on the allocated pages not exceeding the defined ones.
static constexpr AdmColumn<AdmDbFigures> dbColumns[] = {
    {{HD_AVAIL_SPACE_MB, 8, alignRight, 309}, inAll, [](D d) { return megabytes(d.defined); }},
    {{HD_ASSIGNED_CAPACITY_MB, 8, alignRight, 312}, inAll, [](D d) { return megabytes(d.allocated); }},
    {{HD_MAX_EXTEND_MB, 8, alignRight, 313}, inAll, [](D d) { return megabytes(d.defined - d.allocated); }},
    {{HD_MAX_REDUCE_MB, 8, alignRight, 314}, inAll, [](D d) { return megabytes(d.usage.reduciblePages); }},
    {{HD_PAGE_SIZE, 4, alignRight, 315}, inAll, [](D) -> Cell { return lvmPageSize; }},
    {{HD_TOTAL_PAGES, 9, alignRight, 316}, inAll, [](D d) -> Cell { return d.allocated; }},
    {{HD_USED_PAGES, 9, alignRight, 317}, inAll, [](D d) -> Cell { return d.usage.pagesInUse; }},
    {{HD_PCTUTIL_ABBREV, 5, alignRight, 1}, inAll, [](D d) { return percent(d.usage.pagesInUse, d.allocated, 1); }},
    {{HD_MAX_PCTUTIL_ABBREV, 5, alignRight, 2},
     inAll,
     [](D d) { return percent(d.usage.maxPagesInUse, d.allocated, 1); }},
    {{HD_TOTAL_VOLUMES, 6, alignRight, 325}, inLong, [](D d) -> Cell { return d.volumes; }},
    {{HD_BUFPOOL_PAGES, 6, alignRight, 318}, inLong, [](D d) -> Cell { return d.buffers.frames; }},
    {{HD_BUFREQ_TOTAL, 11, alignRight, 319}, inLong, [](D d) -> Cell { return d.buffers.requests; }},
    {{HD_BUFREQ_PCTHITS, 6, alignRight, 320},
     inLong,
     [](D d) -> Cell {
         // The figure is a percentage already, so it must not go through percent(), which would
         // multiply it by 100 again. The 2 is the number of decimals.
         return {d.buffers.hitPercent, 2};
     }},
    {{HD_BUFREQ_PCTWAIT, 6, alignRight, 321},
     inLong,
     [](D d) -> Cell {
         return {d.buffers.waitPercent, 2};
     }},
    {{HD_BACKUP_IN_PROG, 6, alignRight, 328}, inLong, [](D) { return admYesNo(icIsBackupRunning()); }},
    {{HD_BACKUP_TYPE, 10, alignRight, 329}, inLong, [](D) { return admOrNone(admRunningBackup()); }},
    {{HD_NUM_INCRS, 6, alignRight, 330}, inLong, [](D) -> Cell { return icGetIncrementalCount(); }},
    {{HD_CHANGED_MB, 6, alignRight, 326},
     inLong,
     [](D d) -> Cell {
         // The cast keeps the fraction that megabytes() would drop: half a megabyte of changed
         // pages shows as 0.50, not 0. The percentage in the next column is taken of the pages in
         // use, not of the allocated pages.
         return {static_cast<double>(d.changed) / lvmPagesPerMB, 2};
     }},
    {{HD_CHANGED_PCT, 6, alignRight, 327}, inLong, [](D d) { return percent(d.changed, d.usage.pagesInUse, 2); }},
    {{HD_LAST_COMPLETE_BACKUP, 20, alignRight, 331}, inLong, [](D) -> Cell { return icGetLastBackupDate(); }},
    {{HD_DB_REORG_ESTIMATE, 6, alignRight, 1275},
     inLong,
     [](D d) { return d.reorg ? Cell(d.reorg->megabytes) : Cell(); }},
    {{HD_DB_REORG_ESTIMATE_TIME, 20, alignRight, 1276},
     inLong,
     [](D d) { return d.reorg ? Cell(d.reorg->made) : Cell(); }},
};

using L = const AdmLogFigures&;
// Capacity comes from the allocated pages, but the total and both utilizations are based on the
// usable pages of the log. Total pages can therefore differ from what the assigned capacity
// suggests.
static constexpr AdmColumn<AdmLogFigures> logColumns[] = {
    {{HD_AVAIL_SPACE_MB, 8, alignRight, 309}, inAll, [](L l) { return megabytes(l.defined); }},
    {{HD_ASSIGNED_CAPACITY_MB, 8, alignRight, 312}, inAll, [](L l) { return megabytes(l.allocated); }},
    {{HD_MAX_EXTEND_MB, 8, alignRight, 313}, inAll, [](L l) { return megabytes(l.defined - l.allocated); }},
    {{HD_MAX_REDUCE_MB, 8, alignRight, 314}, inAll, [](L l) { return megabytes(l.log.reduciblePages); }},
    {{HD_PAGE_SIZE, 4, alignRight, 315}, inAll, [](L) -> Cell { return lvmPageSize; }},
    {{HD_TOTAL_PAGES, 9, alignRight, 316}, inAll, [](L l) -> Cell { return l.log.usablePages; }},
    {{HD_USED_PAGES, 9, alignRight, 317}, inAll, [](L l) -> Cell { return l.log.pagesInUse; }},
    {{HD_PCTUTIL_ABBREV, 5, alignRight, 1}, inAll, [](L l) { return percent(l.log.pagesInUse, l.log.usablePages, 1); }},
    {{HD_MAX_PCTUTIL_ABBREV, 5, alignRight, 2},
     inAll,
     [](L l) { return percent(l.log.maxPagesUsed, l.log.usablePages, 1); }},
    {{HD_TOTAL_VOLUMES, 6, alignRight, 325}, inLong, [](L l) -> Cell { return l.volumes; }},
    {{HD_LOGPOOL_PAGES, 6, alignRight, 322}, inLong, [](L l) -> Cell { return l.log.poolPages; }},
    {{HD_LOGPOOL_PCTUTIL, 6, alignRight, 323},
     inLong,
     [](L l) -> Cell {
         return {l.log.poolUsePercent, 2};
     }},
    {{HD_LOGPOOL_PCTWAIT, 6, alignRight, 324},
     inLong,
     [](L l) -> Cell {
         return {l.log.poolWaitPercent, 2};
     }},
    {{HD_CONSUMED_MB, 6, alignRight, 332},
     inLong,
     [](L l) -> Cell {
         // Already in megabytes, so no conversion from pages is applied here.
         return {l.log.consumedMB, 2};
     }},
    {{HD_CONSUMED_LAST_RESET, 20, alignRight, 333},
     inLong,
     [](L l) -> Cell { return timeToDate(l.log.consumptionReset); }},
};

// Serves both QUERY commands. Figures and columns are template arguments, so every instance is a
// plain function of the type that the command table takes.
template <typename Figures, const auto& columns> static AdmRc query(AdmCmdDesc& cmd)
{
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FORMAT", aFormat(format)}})) return rc;
    // Prints exactly one row. Nothing else fills the object in, so its default constructor has to
    // gather the figures; it runs after the operands are accepted, so a refused command gathers
    // none.
    AdmTable<Figures>(cmd, columns, format).put(Figures());
    return RC_OK;
}

// ---- RESET, SET LOGMODE --------------------------------------------------------------------------------------------

template <void (*reset)(), const Message<>& done> static AdmRc resetFigures(AdmCmdDesc& cmd)
{
    // No operands are allowed, and this is checked first so that a mistyped command does not wipe
    // the figures. The reset itself returns nothing, so success is reported unconditionally.
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    reset();
    return admTell(cmd, RC_OK, done);
}

static AdmRc setLogMode(AdmCmdDesc& cmd)
{
    LogMode mode{};
    const AdmValue word =
        aWord<LogMode>(mode, {{"NORMAL", 1, LogMode::normal}, {"ROLLFORWARD", 1, LogMode::rollForward}});
    // The operand is required, so beyond this line `mode` holds one of the two listed modes and
    // not its initial value.
    if (const AdmRc rc = admOperands(cmd, 1, {word})) return rc;
    if (const IcRc rc = icSetLogMode(mode))
        return admReply(
            cmd, rc, {{icNoLogSpace, ADM_NO_LOG_SPACE, RC_NOLOG}, {icBusy, ADM_DBOP_IN_PROGRESS, RC_NOTAVAILABLE}}, {});
    // The word is derived from the mode, so the answer shows it in full however it was typed.
    outTextf(cmd.out, ADM_SETTING_CHANGED, "LOGMODE", mode == LogMode::normal ? "NORMAL" : "ROLLFORWARD");
    // The new mode is already in force here. A missing backup adds a message but does not undo the
    // change or alter the return code.
    if (mode == LogMode::rollForward && !icRollForwardBackupExists()) outTextf(cmd.out, ADM_LOGMODE_NEEDS_BACKUP);
    return RC_OK;
}

// The handlers are static, so this table is the way to reach them. A new command needs a line here
// as well as its handler.
static const AdmCommands commands{
    {"EXTEND DB", extendDatabase},
    {"EXTEND LOG", extendLog},
    {"REDUCE DB", reduceDatabase},
    {"REDUCE LOG", reduceLog},
    {"QUERY DB", query<AdmDbFigures, dbColumns>},
    {"QUERY LOG", query<AdmLogFigures, logColumns>},
    {"RESET BUFPOOL", resetFigures<bufResetStats, RESET_BUFPOOL_SUCCESSFUL>},
    {"RESET DBMAXUTILIZATION", resetFigures<dbResetMaxUtilization, RESET_DBMAXUTIL_SUCCESSFUL>},
    {"RESET LOGMAXUTILIZATION", resetFigures<logResetMaxUtil, RESET_LOGMAXUTIL_SUCCESSFUL>},
    {"RESET LOGCONSUMPTION", resetFigures<logResetConsumption, RESET_LOGCON_SUCCESSFUL>},
    {"SET LOGMODE", setLogMode},
};

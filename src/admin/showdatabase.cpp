// SHOW commands for the database, its transactions and locks, the recovery log and the volumes: for whoever looks for
// the cause of a trouble. They change nothing, RESET, KILL and CANCEL apart.
#include "command/command.h"
#include "command/operands.h"
#include "db/buf.h"
#include "db/bv.h"
#include "db/dbshow.h"
#include "db/tm.h"
#include "log/log.h"
#include "log/lvm.h"

// ---- Kinds of displays ---------------------------------------------------------------------------------------------

template <auto display> static AdmRc show(admCmdDesc& cmd) // without operands
{
    // The number given to admOperands is how many operands must be present; those listed beyond it
    // may be left out. Here none is accepted.
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    display(cmd.out);
    return RC_OK;
}

// The display is a template argument, so each one gets a handler of its own with the plain
// signature that the command table needs. Lambdas without captures serve too, which is how the
// table fixes further arguments of a display.
template <auto display> static AdmRc showPage(admCmdDesc& cmd)
{
    PageAddr page = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(page, 0, UINT32_MAX)})) return rc;
    display(cmd.out, page);
    return RC_OK;
}

// The sequence number is passed on as text, limited to 40 characters; reading its notation is left
// to the display.
template <auto display> static AdmRc showLsn(admCmdDesc& cmd)
{
    std::string lsn;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(lsn, 40)})) return rc;
    display(cmd.out, lsn);
    return RC_OK;
}

// Binds the table to show, so that one function of the volume manager becomes several displays
// that take nothing but the stream, as show expects.
template <LvmTable table> static void volumes(outStreamDesc* out) { lvmShowTable(out, table); }

// ---- Those with a word of their own --------------------------------------------------------------------------------

static AdmRc showBufferPool(admCmdDesc& cmd)
{
    bool resets = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(resets, {{"RESET", 1, true}})})) return rc;
    // Shown before the reset, so that RESET still gives the figures it is about to clear.
    bufShowStats(cmd.out);
    if (resets) bufResetStats();
    return RC_OK;
}

static AdmRc showDeadlocks(admCmdDesc& cmd)
{
    bool ends = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(ends, {{"KILL", 1, true}})})) return rc;
    // Without KILL the flag stays false and the deadlocks are only shown. Finding and ending them
    // is one call, so both concern the same deadlocks.
    tmShowDeadlocks(cmd.out, ends);
    return RC_OK;
}

static AdmRc showLogPinned(admCmdDesc& cmd)
{
    bool cancels = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(cancels, {{"CANCEL", 1, true}})})) return rc;
    dbShowLogPinned(cmd.out, cancels);
    return RC_OK;
}

static AdmRc showPageLsn(admCmdDesc& cmd)
{
    // Optional, because 0 is a valid page address and could not tell "page 0" from "no page".
    std::optional<PageAddr> page;
    bool quiet = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(page, 0, UINT32_MAX), aWord<bool>(quiet, {{"QUIET", 1, true}})}))
        return rc;
    // QUIET has an effect only when all pages are shown; together with a page it is accepted and
    // not used.
    if (page)
        dbShowPageLsn(cmd.out, *page);
    else
        dbShowAllPageLsns(cmd.out, quiet);
    return RC_OK;
}

static AdmRc showSpaceBit(admCmdDesc& cmd)
{
    PageAddr page = 0;
    int bit = 0;
    // Both operands are required. The bit stops at INT32_MAX because it is held in an int, while
    // the page may use all 32 bits.
    if (const AdmRc rc = admOperands(cmd, 2, {aNumber(page, 0, UINT32_MAX), aNumber(bit, 0, INT32_MAX)})) return rc;
    dbShowSmpBit(cmd.out, page, bit);
    return RC_OK;
}

static AdmRc checkTable(admCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 64)})) return rc;
    // The result of the check becomes the return code of the command as it is, so its values must
    // agree with those of AdmRc.
    return static_cast<AdmRc>(dbShowTableCheck(cmd.out, name));
}

static AdmRc checkSpaceMap(admCmdDesc& cmd)
{
    std::string name;
    bool dump = false;
    // Only the name is required; DUMP may follow it.
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 64), aWord<bool>(dump, {{"DUMP", 1, true}})})) return rc;
    // Unlike checkTable, this reduces each result other than bvOk to RC_ERROR; the details are
    // left to the output.
    return bvVerify(cmd.out, name, dump) == bvOk ? RC_OK : RC_ERROR;
}

static AdmRc setLsnFormat(admCmdDesc& cmd)
{
    LsnFormat format{};
    const AdmValue word = aWord<LsnFormat>(
        format, {{"HEX", 1, LsnFormat::hex}, {"OFFSET", 1, LsnFormat::dotted}, {"INTEGER", 1, LsnFormat::decimal}});
    if (const AdmRc rc = admOperands(cmd, 1, {word})) return rc;
    logSetLsnFormat(format);
    return RC_OK;
}

// ---- All of them ---------------------------------------------------------------------------------------------------

static constexpr AdmCommandRow rows[] = {
    {"SHOW BUFDIRTY", show<bufShowDirtyPages>},
    {"SHOW BUFSTATS", showBufferPool},
    {"SHOW BUFVARS", show<bufShowGlobals>},
    {"SHOW BVSCAN", checkSpaceMap},
    {"SHOW DBBACKUPVOLS", show<[](outStreamDesc* out) { icShowVolHistory(out, true); }>},
    {"SHOW DBPAGEHDR", showPage<[](outStreamDesc* out, PageAddr page) { dbShowPage(out, page, true); }>},
    {"SHOW DBPAGELSN", showPageLsn},
    {"SHOW DBSCAN", show<dbShowScan>},
    {"SHOW DBTXNTABLE", show<dbShowTxnTable>},
    {"SHOW DBVARS", show<dbShowGlobals>},
    {"SHOW DEADLOCK", showDeadlocks},
    {"SHOW ICHDR", show<icShowHeaderPage>},
    {"SHOW ICVARS", show<icShowGlobals>},
    {"SHOW LOCKS", show<tmShowLocks>},
    {"SHOW LOCKTABLE", show<tmShowLocks>},
    {"SHOW LOGPAGE", showLsn<logShowPage>},
    {"SHOW LOGPINNED", showLogPinned},
    {"SHOW LOGRESET", show<logShowResetStats>},
    {"SHOW LOGSEGTABLE", show<logShowSegTable>},
    {"SHOW LOGSTATS", show<logShowStats>},
    {"SHOW LOGVARS", show<logShowGlobals>},
    {"SHOW LOGWRITECACHE", show<logShowWriteCache>},
    {"SHOW LSN", showLsn<logShowRecord>},
    {"SHOW LSNFMT", setLsnFormat},
    {"SHOW LSNFORMAT", setLsnFormat},
    {"SHOW LVM", show<volumes<LvmTable::all>>},
    {"SHOW LVMCKPTREC", show<lvmShowCkpt>},
    {"SHOW LVMCOPYTABLE", show<volumes<LvmTable::copies>>},
    {"SHOW LVMCT", show<volumes<LvmTable::copies>>},
    {"SHOW LVMDISKTABLE", show<volumes<LvmTable::disks>>},
    {"SHOW LVMDT", show<volumes<LvmTable::disks>>},
    {"SHOW LVMIOSTATS", show<lvmShowIOStats>},
    {"SHOW LVMLP", show<volumes<LvmTable::partitions>>},
    {"SHOW LVMRESET", show<[](outStreamDesc*) { lvmResetIOStats(); }>},
    {"SHOW LVMVOLS", show<volumes<LvmTable::usage>>},
    {"SHOW NODEHDR", showPage<[](outStreamDesc* out, PageAddr page) { dbShowPage(out, page, true); }>},
    {"SHOW OBJDIR", show<dbShowObjectDirectory>},
    {"SHOW OBJECTS", show<dbShowObjectDirectory>},
    {"SHOW OPENOBJECTS", show<[](outStreamDesc* out) { dbShowObjects(out, true); }>},
    {"SHOW RAWNODE", showPage<dbDumpPage>},
    {"SHOW SMPBIT", showSpaceBit},
    {"SHOW SMPHDR", showPage<[](outStreamDesc* out, PageAddr page) { dbShowSmp(out, page, true); }>},
    {"SHOW TBLSCAN", checkTable},
    {"SHOW TMVARS", show<tmShowGlobals>},
    {"SHOW TXNSTATS", show<tmShowStats>},
    {"SHOW TXNTABLE", show<tmShowTxnTable>},
};
// The call runs while the static objects of the program are initialised; the variable only gives
// it a place to stand, and the comma turns it into a value. The rows are constexpr and therefore
// ready by then, whatever the order of initialisation. Several names may share a handler, as SHOW
// LOCKS and SHOW LOCKTABLE do.
static const bool areRegistered = (admRegisterCommands(rows), true);

// SHOW commands on the database, its transactions and locks, the recovery log, and the volumes of both.
#include "admin/show.h"
#include "command/command.h"
#include "command/operands.h"
#include "db/buf.h"
#include "db/bv.h"
#include "db/dbshow.h"
#include "db/tm.h"
#include "kernel/paths.h"
#include "log/log.h"
#include "log/lvm.h"
#include "output/stream.h"

// ---- Kinds of displays ---------------------------------------------------------------------------------------------

template <auto display> static AdmRc showPage(AdmCmdDesc& cmd)
{
    PageAddr page = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(page, 0, UINT32_MAX)})) return rc;
    display(cmd.out, page);
    return RC_OK;
}

template <auto display> static AdmRc showNamed(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 64)})) return rc;
    display(cmd.out, name);
    return RC_OK;
}

template <LvmTable table> static void volumes(OutStreamDesc* out) { lvmShowTable(out, table); }
template <bool onlyOpen, bool isBrief> static void objects(OutStreamDesc* out)
{
    dbShowObjects(out, onlyOpen, isBrief);
}

// ---- Displays with operands ----------------------------------------------------------------------------------------

static AdmRc showBufferPool(AdmCmdDesc& cmd)
{
    bool resets = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(resets, {{"RESET", 1, true}})})) return rc;
    bufShowStats(cmd.out);
    if (resets) bufResetStats();
    return RC_OK;
}

static AdmRc showDeadlocks(AdmCmdDesc& cmd)
{
    bool ends = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(ends, {{"KILL", 1, true}})})) return rc;
    tmShowDeadlocks(cmd.out, ends);
    return RC_OK;
}

static AdmRc showLogPinned(AdmCmdDesc& cmd)
{
    bool cancels = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(cancels, {{"CANCEL", 1, true}})})) return rc;
    dbShowLogPinned(cmd.out, cancels);
    return RC_OK;
}

static AdmRc showPageLsn(AdmCmdDesc& cmd)
{
    std::optional<PageAddr> page;
    bool quiet = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(page, 0, UINT32_MAX), aWord<bool>(quiet, {{"QUIET", 1, true}})}))
        return rc;
    if (page)
        dbShowPageLsn(cmd.out, *page);
    else
        dbShowAllPageLsns(cmd.out, quiet);
    return RC_OK;
}

static AdmRc showSpaceBit(AdmCmdDesc& cmd)
{
    PageAddr page = 0;
    int bit = 0;
    if (const AdmRc rc = admOperands(cmd, 2, {aNumber(page, 0, UINT32_MAX), aNumber(bit, 0, INT32_MAX)})) return rc;
    dbShowSmpBit(cmd.out, page, bit);
    return RC_OK;
}

static AdmRc showBitVector(AdmCmdDesc& cmd)
{
    std::string name;
    PageAddr page = 0;
    if (const AdmRc rc = admOperands(cmd, 2, {aText(name, 64), aNumber(page, 0, UINT32_MAX)})) return rc;
    dbShowBitVector(cmd.out, name, page);
    return RC_OK;
}

static AdmRc checkTable(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 64)})) return rc;
    return static_cast<AdmRc>(dbShowTableCheck(cmd.out, name));
}

static AdmRc checkSpaceMap(AdmCmdDesc& cmd)
{
    std::string name;
    bool dump = false;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 64), aWord<bool>(dump, {{"DUMP", 1, true}})})) return rc;
    return bvVerify(cmd.out, name, dump) == bvOk ? RC_OK : RC_ERROR;
}

static AdmRc setLsnFormat(AdmCmdDesc& cmd)
{
    LsnFormat format{};
    const AdmValue word = aWord<LsnFormat>(
        format, {{"HEX", 1, LsnFormat::hex}, {"OFFSET", 1, LsnFormat::dotted}, {"INTEGER", 1, LsnFormat::decimal}});
    if (const AdmRc rc = admOperands(cmd, 1, {word})) return rc;
    logSetLsnFormat(format);
    return RC_OK;
}

// ---- Volumes by number ---------------------------------------------------------------------------------------------

static const char* nameOf(LvId volume) { return volume == lvDb ? "DB" : "LOG"; }

static AdmRc volumeFault(const AdmCmdDesc& cmd, LvmRc rc)
{
    if (rc == lvmNotFound) {
        outPrintf(cmd.out, "There is no such volume.~");
        return RC_NOTFOUND;
    }
    outPrintf(cmd.out, "The volumes are being changed. Try it again when that is over.~");
    return RC_NOTAVAILABLE;
}

static AdmRc showVolumeNumber(AdmCmdDesc& cmd)
{
    std::string name;
    LvId volume{};
    int number = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 1024)})) return rc;
    name = psInInstance(name);
    if (const LvmRc rc = lvmDiskNumFromName(name, volume, number)) return volumeFault(cmd, rc);
    outPrintf(cmd.out, "%s is volume %d of %s.~", name.c_str(), number, nameOf(volume));
    return RC_OK;
}

static AdmRc readVolumeNumber(AdmCmdDesc& cmd, LvId& volume, int& number)
{
    return admOperands(cmd, 2, {aWord<LvId>(volume, {{"DB", 1, lvDb}, {"LOG", 1, lvLog}}), aNumber(number, 1, 9999)});
}

static AdmRc showVolumeNames(AdmCmdDesc& cmd)
{
    LvId volume{};
    int number = 0;
    std::vector<std::string> names;
    if (const AdmRc rc = readVolumeNumber(cmd, volume, number)) return rc;
    if (const LvmRc rc = lvmDiskNamesFromNum(volume, number, names)) return volumeFault(cmd, rc);
    outPrintf(cmd.out, "Volume %d of %s:~", number, nameOf(volume));
    for (const std::string& name : names) outPrintf(cmd.out, "  %s~", name.c_str());
    return RC_OK;
}

static AdmRc showPageRange(AdmCmdDesc& cmd)
{
    LvId volume{};
    int number = 0;
    std::uint32_t first = 0, last = 0;
    if (const AdmRc rc = readVolumeNumber(cmd, volume, number)) return rc;
    if (const LvmRc rc = lvmPageRangeForDisk(volume, number, first, last)) return volumeFault(cmd, rc);
    outPrintf(cmd.out, "Volume %d of %s has the pages %u to %u.~", number, nameOf(volume), first, last);
    return RC_OK;
}

// ---- Registration --------------------------------------------------------------------------------------------------

static const AdmCommands commands{
    {"SHOW BUFCLEAN", show<bufShowCleanPages>},
    {"SHOW BUFDIRTY", show<bufShowDirtyPages>},
    {"SHOW BUFSTATS", showBufferPool},
    {"SHOW BUFVARS", show<bufShowGlobals>},
    {"SHOW BVHDR", showBitVector},
    {"SHOW BVSCAN", checkSpaceMap},
    {"SHOW DBBACKUPVOLS", show<icShowVolHistory>},
    {"SHOW DBPAGEHDR", showPage<dbShowPage>},
    {"SHOW DBPAGELSN", showPageLsn},
    {"SHOW DBSCAN", show<dbShowScan>},
    {"SHOW DBTXNSTATS", show<dbShowTxnStats>},
    {"SHOW DBTXNTABLE", show<dbShowTxnTable>},
    {"SHOW DBVARS", show<dbShowGlobals>},
    {"SHOW DEADLOCK", showDeadlocks},
    {"SHOW ICHDR", show<icShowHeaderPage>},
    {"SHOW ICVARS", show<icShowGlobals>},
    {"SHOW LOCKS", show<tmShowLocks>},
    {"SHOW LOCKTABLE", show<tmShowLocks>},
    {"SHOW LOGPAGE", showNamed<logShowPage>},
    {"SHOW LOGPINNED", showLogPinned},
    {"SHOW LOGREADCACHE", show<logShowReadCache>},
    {"SHOW LOGRESET", show<logShowResetStats>},
    {"SHOW LOGSEGTABLE", show<logShowSegTable>},
    {"SHOW LOGSTATS", show<logShowStats>},
    {"SHOW LOGVARS", show<logShowGlobals>},
    {"SHOW LOGWRITECACHE", show<logShowWriteCache>},
    {"SHOW LSN", showNamed<logShowRecord>},
    {"SHOW LSNFMT", setLsnFormat},
    {"SHOW LSNFORMAT", setLsnFormat},
    {"SHOW LVM", show<volumes<LvmTable::all>>},
    {"SHOW LVMCKPTREC", show<lvmShowCkpt>},
    {"SHOW LVMCOPYTABLE", show<volumes<LvmTable::copies>>},
    {"SHOW LVMCT", show<volumes<LvmTable::copies>>},
    {"SHOW LVMDISKNAME", showVolumeNames},
    {"SHOW LVMDISKNUM", showVolumeNumber},
    {"SHOW LVMDISKTABLE", show<volumes<LvmTable::disks>>},
    {"SHOW LVMDNA", showVolumeNames},
    {"SHOW LVMDNU", showVolumeNumber},
    {"SHOW LVMDT", show<volumes<LvmTable::disks>>},
    {"SHOW LVMFA", show<volumes<LvmTable::capacities>>},
    {"SHOW LVMFIXEDAREA", show<volumes<LvmTable::capacities>>},
    {"SHOW LVMIOSTATS", show<lvmShowIOStats>},
    {"SHOW LVMLP", show<volumes<LvmTable::partitions>>},
    {"SHOW LVMPAGERANGE", showPageRange},
    {"SHOW LVMPR", showPageRange},
    {"SHOW LVMRESET", show<[](OutStreamDesc*) { lvmResetIOStats(); }>},
    {"SHOW LVMVOLS", show<volumes<LvmTable::usage>>},
    {"SHOW NODEHDR", showPage<dbShowPage>},
    {"SHOW OBJDIR", show<dbShowObjectDirectory>},
    {"SHOW OBJECTS", show<objects<false, false>>},
    {"SHOW OBJHDR", show<objects<false, true>>},
    {"SHOW OPENHDR", show<objects<true, true>>},
    {"SHOW OPENOBJECTS", show<objects<true, false>>},
    {"SHOW RAWNODE", showPage<dbDumpPage>},
    {"SHOW SMPBIT", showSpaceBit},
    {"SHOW SMPHDR", showPage<dbShowSmp>},
    {"SHOW TBLSCAN", checkTable},
    {"SHOW TMVARS", show<tmShowGlobals>},
    {"SHOW TREESTATS", showNamed<dbShowTreeStats>},
    {"SHOW TXNSTATS", show<tmShowStats>},
    {"SHOW TXNTABLE", show<tmShowTxnTable>},
};

// Creation, start, end and size of the database engine.
#include "db/db.h"

#include "db/db_private.h"
#include "db/dbshow.h"
#include "db/dbsmp.h"
#include "db/ic.h"
#include "db/icvolhist.h"
#include "db/spc.h"
#include "db/tbnode.h"
#include "kernel/check.h"
#include "kernel/options.h"
#include "kernel/pkmem.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/point.h"

// Formats a new database, opens and recovers an existing one, ends it, and changes its size. These
// paths meet in the restart record on the volumes: it holds the capacity, the capacity that a
// resize aims for, the last checkpoint, and a mark for an unfinished restore or load. While the
// engine runs, DBV holds a copy, guarded by restartMutex. Each step that a crash could interrupt
// is noted in the record before the volumes change, so that the next start can settle or refuse
// it. Resizes exclude each other through DbMaintenance and work in whole groups of 4 MB, each
// beginning with its space map.
std::unique_ptr<DbGlobals> DBV;

static std::uint32_t now() { return static_cast<std::uint32_t>(clockSeconds()); }

// ---- A new database ------------------------------------------------------------------------------------------------

static bool writeMap(std::byte* page, std::uint32_t group)
{
    if (lvmWritePage(lvDb, group * dbSmpPages, page) == lvmOk) return true;
    outDiagf(HERE, "The space map of group %u could not be written.", group);
    return false;
}

// Writes a new space map, whose creation is not logged. A restart repeats only changes later than `lsn` on the map.
static bool writeNewMap(std::byte* page, std::uint32_t group, LogLsn lsn)
{
    dbFormatSmp(page, group);
    putLe64(page, lsn);
    DbSmp(page).setChanged(0, true);
    return writeMap(page, group) && !POINT("db.extend.format");
}

// Builds the page in its own memory and writes it directly to the volumes, because no buffer pool
// runs while a database is formatted.
static bool writeDirectoryRoot(std::byte* page)
{
    std::memset(page, 0, lvmPageSize);
    TbNode::format(page, pageRoot, "$Object_Directory$", 0, false);
    TbNode(page).setColumns(3, 1, 0);
    return lvmWritePage(lvDb, dbDirectoryRoot, page) == lvmOk;
}

// The record must be forced before the caller stores its LSN in the restart record. Otherwise, a
// crash could leave a restart record that names a checkpoint the log does not contain.
static LogLsn writeFirstCheckpoint()
{
    const std::byte mark[4] = {std::byte{recBeginCkpt}};
    const LogLsn checkpoint = logWriteRecord(logDb, mark);
    logForce(checkpoint);
    return checkpoint;
}

// The restart record is written last, so a failure in an earlier step never leaves a new record
// that describes a half-made database.
int dbFormat()
{
    const std::uint32_t capacity = lvmGetAllocatedPages(lvDb), groups = capacity / dbSmpPages;
    const PagePointer page = pkNewPage();
    outMsgf(DB_FORMAT_STARTED);
    for (std::uint32_t group = 0; group < groups; group++) {
        dbFormatSmp(page.get(), group);
        if (!writeMap(page.get(), group)) return -1;
        // Reports every 256 groups and at the end, in megabytes. With 300 groups, the messages say
        // 1024 of 1200 and then 1200 of 1200.
        if ((group + 1) % 256 == 0 || group + 1 == groups) outMsgf(DB_FORMAT_PROGRESS, (group + 1) * 4, groups * 4);
    }
    if (icFormat() != 0 || !writeDirectoryRoot(page.get())) return -1;

    DbRestart record; // volumes name their owner by its id, and databases can be formatted in the same second
    if (!randomBytes(std::as_writable_bytes(std::span(&record.installId, 1)))) return -1;
    record.formatDate = record.resizeDate = now();
    record.formatCapacity = record.capacity = record.newCapacity = capacity;
    record.checkpoint = writeFirstCheckpoint();
    dbWriteRestart(record);
    outMsgf(DB_FORMAT_COMPLETE);
    return 0;
}

// Reads the volumes and not DBV, which is null until the engine starts. The id is in bytes 4 to 7
// of the record.
std::uint32_t dbGetInstallId()
{
    std::byte record[8];
    lvmReadRestartRecord(restartDb, record);
    return le32(record + 4);
}

// ---- Restores ------------------------------------------------------------------------------------------------------

static constexpr std::uint8_t accessOfRestore = 2, accessOfLoad = 3;

// The mark must be stored before the first page is overwritten. From then on, open() refuses a
// start without a `restore` routine, until dbEndRestore clears the mark.
bool dbBeginRestore()
{
    DbRestart record;
    if (!dbReadRestart(record)) return false;
    record.access = accessOfRestore;
    dbWriteRestart(record);
    return true;
}

// Both capacities get the same value, so that settleResize finds no interrupted change of size.
// The access mark stays as it was read, since the restore still has to be completed.
void dbFormatRestored(std::uint32_t installId, std::uint32_t pages)
{
    DbRestart record;
    (void)dbReadRestart(record); // the record was valid when the restore began
    record.installId = installId;
    record.capacity = record.newCapacity = pages;
    record.checkpoint = writeFirstCheckpoint();
    dbWriteRestart(record);
}

// The flush comes before the mark is cleared. In the other order, a crash between them would leave
// a database that starts normally although restored pages are missing on the volumes.
void dbEndRestore()
{
    bufFullFlush();
    const Locked lock(DBV->restartMutex);
    DBV->restart.access = 0;
    DBV->restart.loadedDump = 0;
    dbWriteRestart(DBV->restart);
}

std::uint32_t dbDumpBegun()
{
    DbRestart record;
    return dbReadRestart(record) && record.access == accessOfLoad ? record.loadedDump : 0;
}

// The mark, the load's identification and the owner's id go out in one write, so dbDumpBegun never
// sees the mark without its dump.
bool dbBeginLoad(std::uint32_t dump, std::uint32_t installId)
{
    DbRestart record;
    if (!dbReadRestart(record)) return false;
    record.access = accessOfLoad;
    record.loadedDump = dump;
    record.installId = installId;
    dbWriteRestart(record);
    return true;
}

void dbEndLoad() { dbEndRestore(); }

// Rounds `first` up to the next map page. If dbSmpPages is 1024, the range 1500 to 5000 gives the
// maps at 2048, 3072 and 4096. LSN 0 lets the recovery repeat all changes that the log has for
// these maps.
bool dbFormatMaps(std::uint32_t first, std::uint32_t last)
{
    const PagePointer map = pkNewPage();
    const std::uint32_t end = std::min(last, lvmGetAllocatedPages(lvDb) - 1);
    for (std::uint32_t page = (first + dbSmpPages - 1) / dbSmpPages * dbSmpPages; page <= end; page += dbSmpPages)
        if (!writeNewMap(map.get(), page / dbSmpPages, 0)) return false;
    return true;
}

// Lets the caller bring the restored pages to one consistent state.
static bool bringForward(const std::function<bool()>& restore)
{
    DBV->inRecovery = true;
    if (!restore()) return false;
    bufFullFlush();
    return true;
}

// ---- Start and end -------------------------------------------------------------------------------------------------

// Settles a change of size that was interrupted: an extension is undone, a reduction completed.
static bool settleResize(DbRestart& record)
{
    // The smaller size is right in both cases. If 8192 pages were growing to 12288, the result is
    // 8192 and the extension is undone; if 12288 were shrinking to 8192, it is again 8192 and the
    // reduction is completed.
    const std::uint32_t wanted = std::min(record.capacity, record.newCapacity), volumes = lvmGetAllocatedPages(lvDb);
    if (volumes < wanted) {
        outMsgf(DB_VOLUMES_TOO_SMALL, volumes / lvmPagesPerMB, wanted / lvmPagesPerMB);
        return false;
    }
    if (volumes > wanted) {
        LvmRc rc = lvmBeginReduce(lvDb, wanted / dbSmpPages);
        if (rc == lvmOk) rc = lvmCommitReduce(lvDb, wanted / dbSmpPages);
        if (rc != lvmOk) {
            outDiagf(HERE, "Error %d cutting the database's volumes to %u MB.", rc, wanted / lvmPagesPerMB);
            return false;
        }
    }
    if (record.newCapacity == record.capacity) return true;
    const bool wasReduce = record.newCapacity < record.capacity;
    // Stored only after the volumes have been cut, so a crash before this line makes the next
    // start settle the same change again.
    record.capacity = record.newCapacity = wanted;
    dbWriteRestart(record);
    if (wasReduce) outMsgf(ADM_DB_REDUCED);
    return true;
}

// The order matters: the size is settled before anything uses the capacity, and the buffer pool
// and space maps exist before `restore` and the recovery work on pages. The object directory is
// loaded only from recovered pages.
static int open(const std::function<bool()>& restore)
{
    {
        const Locked lock(DBV->restartMutex);
        if (!dbReadRestart(DBV->restart)) return -1;
        if (DBV->restart.access == accessOfRestore && !restore) {
            outMsgf(DB_RESTORE_UNFINISHED);
            return -1;
        }
        if (DBV->restart.access == accessOfLoad && !restore) {
            outMsgf(DB_LOAD_UNFINISHED);
            return -1;
        }
        if (!settleResize(DBV->restart)) return -1;
        DBV->capacity = DBV->restart.capacity;
    }
    if (bufInit(static_cast<std::uint32_t>(options.bufPoolSizeKB / 4)) != 0) return -1;
    if (icInit() != 0 || dbSpaceMapOpen() != 0) return -1;
    if (restore && !bringForward(restore)) return -1;
    dbRestartRecovery();
    // dbBringForward needs only recovered pages, so it stops before the directory, the temporary
    // space and the checkpoints are started.
    if (!DBV->isStarting) return 0;
    lvmSetReadMode(lvDb, options.databaseReadsVerified ? LvmReadMode::verify : LvmReadMode::normal);
    logEndRecovery(options.logReadsVerified ? LvmReadMode::verify : LvmReadMode::normal);
    if (dbLoadObjectDirectory() != 0) return -1;
    spcStart();
    return dbStartCheckpoints();
}

// Looks for the first disk whose last page is not below `page`. The range is valid only after a
// successful call, which is why the result is tested first.
std::string dbVolumesOf(PageAddr page)
{
    std::uint32_t first, last;
    int number = 1;
    while (lvmPageRangeForDisk(lvDb, number, first, last) == lvmOk && page > last) number++;
    std::vector<std::string> names;
    (void)lvmDiskNamesFromNum(lvDb, number, names); // no names while the volumes are being changed
    return strJoin(names, ", ");
}

static void dbReportNeededPage(PageAddr page) { outMsgf(DB_PAGE_NEEDED, page, dbVolumesOf(page)); }

// Turns failures that an operator can act on into a message and -1. A LogicError passes through,
// so the callers do not reach their bufEnd.
static int openWhole(const std::function<bool()>& restore)
{
    try {
        return open(restore);
    } catch (const DbPageLost& lost) {
        dbReportNeededPage(lost.page);
    } catch (const LogLost&) { // reported already
    } catch (const LogicError& error) {
        outMsgf(DB_START_CHECK_FAILED, error.identifier);
        throw; // a page may be half changed, so nothing more is written
    } catch (const DbNoPageLeft& full) {
        outMsgf(DB_START_NEEDS_SPACE, full.megabytes);
    }
    return -1;
}

// A failed start leaves DBV null, and dbEnd then does nothing. The background work begins only
// after the recovery has succeeded.
int dbStart(const std::function<bool()>& restore)
{
    DBV = std::make_unique<DbGlobals>();
    logOnShow(logDb, dbDescribeLogRecord);
    if (const int rc = openWhole(restore)) {
        bufEnd();
        DBV.reset();
        return rc;
    }
    logSetUsers({dbCancelLogPinning, [] { dbShowTxnTable(nullptr); }, dbSetTxnDelay});
    icStart();
    dbRequestCheckpoint();
    dbStartJoining();
    return 0;
}

int dbBringForward()
{
    DBV = std::make_unique<DbGlobals>();
    // Must be set before the open: it also makes dbRecover skip steps whose pages are lost, where
    // a normal start would fail.
    DBV->isStarting = false;
    const int rc = openWhole({});
    bufEnd();
    DBV.reset();
    return rc;
}

void dbEnd()
{
    if (!DBV) return;
    while (DBV->maintenance) pkDelayThread(10);
    icEndHistoryFiles();
    dbStopJoining();
    // The log must stop calling these routines before the state that they work on is destroyed.
    logSetUsers({});
    bufFullFlush();
    // Must come before dbStopCheckpoints, since it waits for a checkpoint to be made.
    dbCheckpointAndWait();
    dbStopCheckpoints();
    tmGiveUpKeptTxns();
    dbForgetJoins();
    bufEnd();
    DBV.reset();
}

// ---- Size ----------------------------------------------------------------------------------------------------------

bool dbBeginMaintenance() { return !DBV->maintenance.exchange(true); }
// Only for the caller whose dbBeginMaintenance returned true; another caller would let two
// operations run at once. dbEnd waits for this flag.
void dbEndMaintenance() { DBV->maintenance = false; }

// The two sizes differ only while a resize is under way, and this is what settleResize looks for.
// The new capacity becomes visible to the engine only after the record is stored.
static void setCapacity(std::uint32_t capacity, std::uint32_t newCapacity)
{
    const Locked lock(DBV->restartMutex);
    DBV->restart.capacity = capacity;
    DBV->restart.newCapacity = newCapacity;
    dbWriteRestart(DBV->restart);
    DBV->capacity = capacity;
}

// The number of groups for a size. The result has 64 bits, since any size can be requested.
static std::uint64_t groupsOf(std::uint32_t megabytes) { return (std::uint64_t{megabytes} + 3) / 4; }

// Busy volumes and lack of space are ordinary results and are not reported here; other codes are
// written to the diagnostics and become dbInternal.
static DbRc answer(LvmRc rc, const char* step)
{
    if (lvmIsBusy(rc)) return dbBusy;
    if (rc == lvmNoSpace) return dbNoVolumeSpace;
    outDiagf(HERE, "Code %d from the volume manager in %s.", rc, step);
    return dbInternal;
}

// Extends the database. The caller has checked the volumes' space, and noted that the next backup must be full.
static DbRc extendBy(std::uint32_t groups)
{
    const std::uint32_t old = DBV->capacity, larger = old + groups * dbSmpPages;
    // Notes the intended size before the volumes grow. If the server stops before the end, the
    // next start cuts them back to `old`.
    setCapacity(old, larger);
    if (const LvmRc rc = lvmResize(lvDb, larger / dbSmpPages)) {
        setCapacity(old, old);
        return answer(rc, "lvmResize");
    }
    const PagePointer page = pkNewPage();
    // Records written from now on have a higher LSN than the new maps, so a restart repeats them.
    // The force keeps the log on disk from lagging behind the LSN in a written page.
    const LogLsn lsn = logGetHeadLsn() - 1;
    logForce(lsn);
    for (std::uint32_t group = old / dbSmpPages; group < larger / dbSmpPages; group++) {
        if (writeNewMap(page.get(), group, lsn)) continue;
        if (const LvmRc rc = lvmAbortExtend(lvDb, old / dbSmpPages)) (void)answer(rc, "lvmAbortExtend");
        setCapacity(old, old);
        return dbFormatFailed;
    }
    if (const LvmRc rc = lvmCommitExtend(lvDb)) return answer(rc, "lvmCommitExtend");
    setCapacity(larger, larger);
    // Offers the groups for allocation only now, when their maps are written and the larger
    // capacity is stored.
    dbAddGroups(groups);
    DBV->changedPages += groups;
    return dbOk;
}

static std::uint64_t groupsLeftOnVolumes() { return (lvmGetDefinedPages(lvDb) - DBV->capacity) / dbSmpPages; }

// Sizes are rounded up to whole groups: 5 MB gives (5 + 3) / 4 = 2 groups, thus 8 MB. The
// comparison in 64 bits comes before the cast, so the cast loses nothing.
DbRc dbExtend(std::uint32_t megabytes)
{
    const DbMaintenance maintenance;
    if (!maintenance) return dbBusy;
    const std::uint64_t groups = groupsOf(megabytes);
    if (groups == 0 || groups > groupsLeftOnVolumes()) return dbNoVolumeSpace;
    if (const IcRc rc = icRequireFullBackup()) return rc == icNoLogSpace ? dbLogFull : dbInternal;
    return extendBy(static_cast<std::uint32_t>(groups));
}

// Adds a single group. It does not wait for other maintenance but returns false. The need for a
// full backup is noted through the caller's transaction, and the extension starts only if that
// succeeded.
bool dbExtendFor(DbTxnDesc& txn)
{
    const DbMaintenance maintenance;
    if (!maintenance || groupsLeftOnVolumes() == 0) return false;
    IcHeader header{};
    header.fullRequired = true;
    if (icUpdateHeader(txn, IcField::fullRequired, header) != icOk || extendBy(1) != dbOk) return false;
    outMsgf(DB_EXTENDED_FOR_UNDO, DBV->capacity / lvmPagesPerMB);
    return true;
}

// Reduces the database. Pages of the removed groups must not be written after the volumes are cut.
DbRc dbReduce(std::uint32_t megabytes)
{
    const DbMaintenance maintenance;
    if (!maintenance) return dbBusy;
    const std::uint32_t old = DBV->capacity;
    // At least one group must remain. With 4 groups, 12 MB removes 3 of them, but 13 MB rounds up
    // to 4 and is refused.
    if (groupsOf(megabytes) == 0 || groupsOf(megabytes) >= old / dbSmpPages) return dbCannotReduce;
    const auto groups = static_cast<std::uint32_t>(groupsOf(megabytes));
    // Takes the groups out of allocation first, so that no page in them can be taken during the
    // steps below. Until the smaller size is recorded, each failure gives them back with
    // dbAddGroups.
    if (!dbRemoveGroups(groups)) return dbCannotReduce;
    const std::uint32_t smaller = old - groups * dbSmpPages;
    if (const IcRc rc = icRequireFullBackup()) {
        dbAddGroups(groups);
        return rc == icNoLogSpace ? dbLogFull : dbInternal;
    }
    bufFullFlush();
    bufDiscardPages(smaller, old - smaller);
    if (const LvmRc rc = lvmBeginReduce(lvDb, smaller / dbSmpPages)) {
        dbAddGroups(groups);
        return answer(rc, "lvmBeginReduce");
    }
    // The point of no return: from here on, a restart completes the reduction instead of undoing
    // it.
    setCapacity(old, smaller);
    if (const LvmRc rc = lvmCommitReduce(lvDb, smaller / dbSmpPages)) {
        (void)answer(rc, "lvmCommitReduce");
        pkException("DBRDU024"); // the next start completes the reduction
    }
    setCapacity(smaller, smaller);
    return dbOk;
}

// Usage is what is not free. With 10240 pages, 4000 free now and 1000 at the lowest, 6240 pages
// are in use and the maximum is 9240.
DbUsage dbGetUsage()
{
    const DbSpace space = dbGetSpace();
    const std::uint32_t capacity = DBV->capacity;
    return {capacity - space.free, capacity - space.leastFree, space.reducible};
}

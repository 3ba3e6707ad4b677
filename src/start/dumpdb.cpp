// The start modes DUMPDB, UNLOADDB and LOADDB, which save and load the rows of a database.
#include "start/dumpdb.h"

#include "admin/admoperand.h"
#include "command/operands.h"
#include "db/db.h"
#include "db/dldump.h"
#include "db/dlload.h"
#include "db/icvolhist.h"
#include "db/tb.h"
#include "kernel/check.h"
#include "kernel/crc.h"
#include "kernel/paths.h"
#include "messages/admin.h"
#include "messages/log.h"
#include "messages/output.h"
#include "messages/storage.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/point.h"
#include "start/engine.h"
#include "start/keptvolumes.h"
#include "start/psio.h"
#include "start/startmode.h"
#include "start/volumeinput.h"

namespace
{
// The operands of all three modes. Each mode sets only its name, and run() fills in the rest.
struct Wanted {
    const char* mode;
    std::string deviceClass{}, table{}; // deviceClass empty: a file; table empty: all tables
    std::vector<std::string> volumes{};
    bool takesScratch = true;
    bool isFile() const { return deviceClass.empty(); }
};
} // namespace

// The common way into the three modes: reads the operands, checks that they go together, and calls
// work inside the instance. Faulty operands give 2, and a device class that is not found gives 1.
static int run(const StartRequest& request, Wanted& wanted, bool isOutput, int (*work)(const Wanted&))
{
    AdmCmdDesc cmd;
    cmd.name = wanted.mode;
    if (readModeCommand(request, cmd) != RC_OK) return 2;
    std::vector<AdmKeyword> keywords{{"DEVCLASS", aName(wanted.deviceClass)},
                                     {"VOLUMENAMES", admVolumeList(wanted.volumes)},
                                     {"TABLE", aText(wanted.table, dbMaxObjectName)},
                                     {"SCRATCH", aYesNo(wanted.takesScratch)}};
    if (admOperands(cmd, 0, {}, keywords) != RC_OK || admReadVolumeList(cmd, wanted.volumes) != RC_OK) return 2;
    // A load must know what to read, and a dump without scratch volumes must know where to write.
    // With scratch volumes allowed, a dump to a file still needs its name: DUMPDB without operands
    // gets past needsVolumes, but is stopped by isFile() and told that DEVCLASS is missing.
    const bool needsVolumes = !isOutput || !wanted.takesScratch;
    if (wanted.volumes.empty() && (needsVolumes || wanted.isFile())) {
        outMsgf(ADM_PARAMETER_MISSING, cmd.name, needsVolumes ? "VOLUMENAMES" : "DEVCLASS");
        return 2;
    }
    // Without a device class the name means one file, so a second name makes sense only with a
    // device class.
    if (wanted.isFile() && wanted.volumes.size() > 1) {
        outMsgf(ADM_PARAMETER_MISSING, cmd.name, "DEVCLASS");
        return 2;
    }
    return workInInstance(request,
                          [&] { return wanted.isFile() || findDevClass(wanted.deviceClass) ? work(wanted) : 1; });
}

// ---- DUMPDB and UNLOADDB -------------------------------------------------------------------------------------------

namespace
{
class DumpFile final : public IcOutput // removed again unless close() succeeds
{
public:
    explicit DumpFile(std::string name) : name(std::move(name)) {}
    ~DumpFile() override
    {
        if (isOpen) (void)fileRemove(name);
    }
    [[nodiscard]] int open() // fails if the file exists
    {
        rc = fileExists(name) ? psioOpenFailed : psioOpenWrite(stream, name);
        // Stays false if the name was already in use, so that the destructor does not delete a
        // file which this object has not made.
        isOpen = rc == psioOk;
        return rc;
    }
    // write() can only say yes or no to DlDump, so the reason is kept in rc for the message in
    // writeToFile().
    bool write(std::span<const std::byte> data) override { return (rc = psioWrite(stream, data)) == psioOk; }
    [[nodiscard]] int close()
    {
        rc = psioCloseWrite(stream);
        // If closing fails, the file still counts as open, and the destructor removes it.
        isOpen = rc != psioOk;
        return rc;
    }
    PsioRc rc = psioOk;

private:
    const std::string name;
    PsioStream stream;
    bool isOpen = false;
};

// The constructor tries a normal start and halt of the engine, after which the pages on the
// volumes are complete. If the start fails, open() makes do with the volumes alone and tries to
// replay the recovery log. The caller reads isUpToDate and hasLog to learn how far this went.
class DatabaseVolumes // brings the volumes up to date, and opens them to read the pages
{
public:
    DatabaseVolumes()
    {
        try {
            isUpToDate = startEngine() == 0;
            if (isUpToDate) haltEngine();
        } catch (const LogicError&) { // already reported
            isBroken = true;
        }
    }
    ~DatabaseVolumes()
    {
        if (isBroken)
            lvmHalt(); // frees nothing that threads of the failed start may still use
        else
            haltVolumes();
    }
    DatabaseVolumes(const DatabaseVolumes&) = delete;
    DatabaseVolumes& operator=(const DatabaseVolumes&) = delete;
    [[nodiscard]] bool open()
    {
        // After a LogicError nothing is started again; the pages are read with what the failed
        // start has left.
        if (isBroken) return true;
        // startVolumesToRead() is the second choice, tried only when the normal start of the
        // volumes fails. open() fails when both do.
        if (startVolumes({}) && startVolumesToRead()) return false;
        if (!isUpToDate) bringForward();
        return true;
    }
    bool isUpToDate = false; // the pages have all changes of the recovery log
    bool hasLog = false;     // the recovery log was replayed

private:
    void bringForward()
    {
        lvmKeepWrites();
        try {
            // Each step needs the one before it, and the first failure skips the rest. The halts
            // below run in either case, in the reverse order of the starts.
            hasLog = startLog({}) == 0 && startTransactions({}) == 0 && dbBringForward() == 0;
            haltTransactions();
            haltLog();
        } catch (const LogicError&) { // already reported
            isBroken = true;
        }
        // lvmUseKept() is told whether the replay succeeded and has the last word on hasLog. It
        // belongs to lvmKeepWrites() above, so it is called after a LogicError too.
        hasLog = lvmUseKept(hasLog);
    }

    bool isBroken = false;
};
} // namespace

// Reports the failure and returns the result for it, so that callers can leave in one statement.
static DumpRc tellStream(const Wanted& wanted, int rc)
{
    outMsgf(DL_WRITE_ERROR, wanted.mode, rc);
    return dumpStreamFailed;
}

static DumpRc tellOpen(const Wanted& wanted, int rc)
{
    outMsgf(DL_OPEN_ERROR, wanted.mode, rc);
    return dumpStreamFailed;
}

static bool hasTable(const Wanted& wanted, const DlDump& dump)
{
    if (!dump.hasTable()) outMsgf(DL_TABLE_NOT_FOUND, wanted.mode, wanted.table);
    return dump.hasTable();
}

static DumpRc writeToFile(const Wanted& wanted, std::span<const std::byte> header, DlDump& dump, DumpFile& file,
                          bool isByKey)
{
    if (const int rc = file.open()) return tellOpen(wanted, rc);
    if (!file.write(header) || !(isByKey ? dump.writeByKey() : dump.writePages())) return tellStream(wanted, file.rc);
    // Asked only after the writing, when the dump has gone through the database. If the table was
    // not found, close() is not reached, and DumpFile removes the file.
    if (!hasTable(wanted, dump)) return dumpFailed;
    return file.close() ? tellStream(wanted, file.rc) : dumpOk;
}

static DumpRc writeToVolumes(const Wanted& wanted, DlDump& dump, VolumeOutput& output, bool isByKey)
{
    if (const SsRc rc = output.stream.open()) return tellOpen(wanted, rc);
    if (!(isByKey ? dump.writeByKey() : dump.writePages())) return tellStream(wanted, output.rc);
    if (!hasTable(wanted, dump)) return dumpFailed;
    if (const SsRc rc = output.stream.close()) return tellStream(wanted, rc);
    // Reached only when all was written and closed; every earlier return leaves the volumes
    // without keep().
    output.stream.keep();
    return dumpOk;
}

static DumpRc write(const Wanted& wanted, bool isUpToDate, bool isByKey)
{
    const std::vector<std::byte> header =
        dlPutVolumeHeader({static_cast<std::uint32_t>(serverSeconds()), dbGetInstallId(),
                           icIsRollForwardLog() ? LogMode::rollForward : LogMode::normal});
    // Just one of the two is filled. Both are declared before the dump, which writes through a
    // reference to one of them, so they outlive it.
    std::optional<DumpFile> file;
    std::optional<VolumeOutput> volumes;
    if (wanted.isFile())
        file.emplace(psInInstance(wanted.volumes[0]));
    else
        volumes.emplace(
            AsSdVolumes{pvrFindDevClass(wanted.deviceClass), wanted.volumes, wanted.takesScratch, ".DMP", false},
            header);
    IcOutput& output = file ? static_cast<IcOutput&>(*file) : *volumes;
    DlDump dump(output, wanted.mode, isUpToDate, wanted.table);
    dump.areBlankLost = !isUpToDate;
    if (const DumpRc rc =
            file ? writeToFile(wanted, header, dump, *file, isByKey) : writeToVolumes(wanted, dump, *volumes, isByKey))
        return rc;
    dlReportDumpCounts(dump);
    int number = 0;
    for (const std::string& volume : file ? wanted.volumes : volumes->stream.volumes())
        outMsgf(DL_DUMP_VOL_USED, wanted.mode, ++number, volume);
    // Volumes that cannot be kept make the dump fail, even though it is completely written by now.
    if (volumes && !keepVolumes(wanted.deviceClass, volumes->stream.volumes())) return dumpFailed;
    // Bad pages do not stop the writing. What could be read is saved and its volumes are kept, but
    // dump() still ends with the error message and 1.
    return dump.badPages > 0 ? dumpIncomplete : dumpOk;
}

static int dump(const Wanted& wanted, bool isByKey)
{
    outMsgf(DL_DBDUMP_STARTED, wanted.mode);
    DumpRc rc = dumpFailed;
    {
        // Lives in a block of its own, so that its destructor has halted the volumes before the
        // final message.
        DatabaseVolumes volumes;
        // UNLOADDB writes by key and gives up here unless the engine could be started. DUMPDB goes
        // on with the pages as they are, and is told when they lack the changes of the log.
        if ((volumes.isUpToDate || !isByKey) && volumes.open()) {
            if (!volumes.isUpToDate && !volumes.hasLog) outMsgf(DL_LOG_NOT_USED, wanted.mode);
            rc = write(wanted, volumes.isUpToDate, isByKey);
        }
    }
    if (rc)
        outMsgf(DL_DBDUMP_ENDED_ERROR, wanted.mode, rc);
    else
        outMsgf(DL_DBDUMP_ENDED, wanted.mode);
    return rc ? 1 : 0;
}

int runDumpDb(StartRequest& request)
{
    Wanted wanted{"DUMPDB"};
    return run(request, wanted, true, [](const Wanted& from) { return dump(from, false); });
}

int runUnloadDb(StartRequest& request)
{
    Wanted wanted{"UNLOADDB"};
    return run(request, wanted, true, [](const Wanted& from) { return dump(from, true); });
}

// ---- LOADDB --------------------------------------------------------------------------------------------------------

namespace
{
// Lets DlReader read a dump in the same way from a file or from volumes. isOpen becomes true only
// when the header is recognized; each early return in the constructor leaves it false, and check()
// and addAll() test it before they read.
class DumpInput final : public VolumeInput
{
public:
    explicit DumpInput(const Wanted& wanted)
        : VolumeInput(wanted.deviceClass, wanted.volumes), isFile(wanted.isFile()), name(wanted.volumes[0])
    {
        // The size is taken from a header with default values, so headers must have the same
        // length whatever they hold.
        std::vector<std::byte> header(dlPutVolumeHeader({}).size());
        if (isFile && (psioOpenRead(file, psInInstance(name)) != psioOk || psioRead(file, header) != psioOk)) return;
        if (!isFile && stream.open() != ssOk) return;
        isOpen = dlGetVolumeHeader(isFile ? header : stream.header(), id);
        if (!isOpen) outMsgf(SS_IMPORT_VOL_INVALID, name);
    }
    bool read(std::span<std::byte> data) override
    {
        return isFile ? psioRead(file, data) == psioOk : VolumeInput::read(data);
    }
    void tellDamaged() override { isFile ? outMsgf(SS_IMPORT_VOL_INVALID, name) : VolumeInput::tellDamaged(); }
    bool isOpen = false;
    DlDumpId id;

private:
    const bool isFile;
    const std::string name;
    PsioStream file;
};

// What check() learns from the dump and loadAll() needs to begin and to report the load.
struct Dump {
    DlDumpId id;
    bool isConsistent = false;
};
} // namespace

// Checks that all of the dump can be read.
static bool check(const Wanted& wanted, Dump& dump)
{
    // The first of two passes. It changes nothing in the database, so a dump that turns out
    // unreadable costs no data; addAll() opens the dump again for the second.
    DumpInput input(wanted);
    DlReader record(input, wanted.mode);
    if (!input.isOpen || !record.next()) return false;
    if (record.type != DlRecordType::header) {
        outMsgf(DL_INV_RECORD_TYPE, wanted.mode, static_cast<int>(record.type));
        return false;
    }
    outMsgf(DL_LOAD_HDR_LIST, wanted.mode, fmtDateStr(record.date), fmtTimeStr(record.date));
    DlCounts found, told;
    bool hasTable = wanted.table.empty();
    while (record.type != DlRecordType::trailer) {
        // A dump that breaks off before its trailer ends here, because no further record can be
        // read.
        if (!record.next()) return false;
        if (record.type == DlRecordType::rows) found.rows += record.rows.records.size();
        hasTable |= record.type == DlRecordType::rows && record.name == wanted.table;
        if (record.type == DlRecordType::bits) found.bitPages++;
        if (record.type == DlRecordType::summary) told = record.counts;
    }
    dump = {input.id, record.isConsistent};
    if (dump.isConsistent) outMsgf(DL_LOADING_CONSISTENT, wanted.mode);
    if (!hasTable) outMsgf(DL_TABLE_NOT_FOUND, wanted.mode, wanted.table);
    // The summary tells how many rows and bit pages were written. If it says 500 rows and 499 were
    // found, the dump is refused although each record could be read.
    if (found == told) return hasTable;
    // Only the message gets 32 bits; the comparison above uses the full counts.
    const auto shown = [](std::uint64_t count) { return static_cast<std::uint32_t>(count); };
    outMsgf(DL_DBLOAD_BADCOUNT, shown(told.rows), shown(told.bitPages), shown(found.rows), shown(found.bitPages));
    return false;
}

// Starts the whole engine to look for content and halts it again, so the caller must start the
// volumes anew afterwards.
static bool isNew(const Wanted& wanted)
{
    if (startEngine()) return false;
    const std::string content = dlFindContent();
    haltEngine();
    if (!content.empty()) outMsgf(DL_DATABASE_NOT_NEW, wanted.mode, content);
    return content.empty();
}

// Begins to load a dump into a new database, or again into one in which a load of the same dump was interrupted.
static bool startToLoad(const Wanted& wanted, const DlDumpId& dump)
{
    if (startVolumes({})) return false;
    // 0 means that no load has begun. Otherwise this is the number that was given to
    // dbBeginLoad(), here the date of the dump, so only a dump of the same date may go on.
    const std::uint32_t begun = dbDumpBegun();
    if (begun != 0 && begun != dump.date) {
        outMsgf(DL_OTHER_DUMP_BEGUN, wanted.mode);
        return false;
    }
    // The volumes are halted because isNew() starts them with the engine. An interrupted load
    // skips this check, since the rows that it has left would count as content.
    if (begun == 0) {
        haltVolumes();
        if (!isNew(wanted) || startVolumesToRestore(true)) return false;
    }
    return dbBeginLoad(dump.date, dump.install) && startUnfinishedDatabase() == 0;
}

// Begins to replace one table. If the load is interrupted, only a load of the same table and dump can be started next.
static bool startToReplace(const Wanted& wanted, DlDumpId& dump)
{
    // The checksum of the table's name starts from the date of the dump, so this number stands for
    // both. startToLoad() uses the bare date, which keeps the two kinds of load apart.
    const std::uint32_t load = crc32Update(dump.date, std::as_bytes(std::span(wanted.table)));
    if (startVolumes({})) return false;
    if (const std::uint32_t begun = dbDumpBegun(); begun != 0 && begun != load) {
        outMsgf(DL_OTHER_DUMP_BEGUN, wanted.mode);
        return false;
    }
    // Must be read before dbBeginLoad(), which enters the new number.
    const bool isNewLoad = dbDumpBegun() == 0;
    if (!dbBeginLoad(load, dbGetInstallId()) || startUnfinishedDatabase()) return false;
    // Replacing one table should not change the log mode of the database, so its own mode takes
    // the place of the dump's, and loadAll() sets it at the end. In a repeated load the current
    // mode may already be the normal one set below, so the mode from the dump is used.
    if (isNewLoad) dump.logMode = icGetLogMode();
    if (icSetLogMode(LogMode::normal) != icOk) return false; // in roll-forward mode only backups make room in the log
    const TbRc rc = tbDeleteAllRows(wanted.table);
    if (rc && rc != tbNoTable) outMsgf(DIAG_TB_DELETE, HERE, rc.code, wanted.table);
    // A table that does not exist yet is as good as an empty one.
    return !rc || rc == tbNoTable;
}

static bool isWanted(const Wanted& wanted, const DlReader& record)
{
    // With one table wanted, the other records are still read, as the dump is a stream, but they
    // are not added.
    return wanted.table.empty() || (record.type == DlRecordType::rows && record.name == wanted.table);
}

static bool addAll(const Wanted& wanted, DlLoad& load)
{
    static constexpr std::uint64_t quietNs = 30'000'000'000;
    std::uint64_t told = clockMonotonicNs();
    DumpInput input(wanted);
    if (!input.isOpen) return false;
    // The loop ends after the trailer has been read. In a load of all tables the trailer is passed
    // to add() too, before end() finishes the load.
    for (DlReader record(input, wanted.mode); record.type != DlRecordType::trailer;) {
        if (!record.next() || (isWanted(wanted, record) && !load.add(record))) return false;
        (void)POINT("load.record");
        // Progress is told at most once in 30 seconds, and only between two records.
        if (clockMonotonicNs() - told < quietNs) continue;
        told = clockMonotonicNs();
        outMsgf(DL_ROWS_LOADED, wanted.mode, load.counts.rows);
    }
    return load.end();
}

static void tell(const Wanted& wanted, const DlLoad& load, bool isConsistent)
{
    outMsgf(DL_BV_READ, load.counts.bitPages);
    if (load.badRecords > 0) outMsgf(DL_BADRECS_READ, load.badRecords);
    if (load.badRows > 0) outMsgf(DL_BADROWS_READ, load.badRows);
    outMsgf(DL_ENTRIES_READ, load.counts.rows);
    // A dump that was consistent does not count as loaded so if even one record or row was bad.
    const bool isWhole = isConsistent && load.badRecords + load.badRows == 0;
    outMsgf(isWhole ? DL_LOADED_CONSISTENT : DL_LOADED_INCONSISTENT, wanted.mode);
}

static bool loadAll(const Wanted& wanted, Dump& dump)
{
    DlLoad load(wanted.mode);
    const bool isAll = wanted.table.empty();
    if (!(isAll ? startToLoad(wanted, dump.id) : startToReplace(wanted, dump.id)) || !addAll(wanted, load))
        return false;
    // Comes before dbEndLoad(), so that a failure here leaves the load marked as begun, and the
    // same load can be started again.
    if (icSetLogMode(dump.id.logMode) != icOk) return false;
    dbEndLoad();
    (void)keepVolumes(readHistory()); // so that volumes which the dump does not know are not overwritten
    if (!wanted.isFile()) (void)keepVolumes(wanted.deviceClass, wanted.volumes);
    tell(wanted, load, dump.isConsistent);
    return true;
}

static int load(const Wanted& from)
{
    // A copy, because the names are replaced by the full names that the device type gives them.
    // check(), addAll() and keepVolumes() then all work with the same names.
    Wanted wanted = from;
    if (const DevClassPointer devClass = pvrFindDevClass(wanted.deviceClass))
        for (std::string& volume : wanted.volumes) volume = pvrTypeOf(*devClass)->fullName(*devClass, volume);
    outMsgf(DL_DBLOAD_STARTED, wanted.mode);
    Dump dump;
    bool isLoaded = false;
    if (check(wanted, dump)) {
        isLoaded = loadAll(wanted, dump);
        // Runs after a failed load too, since loadAll() may have stopped with parts of the engine
        // started.
        haltEngine();
    }
    if (isLoaded)
        outMsgf(DL_DBLOAD_ENDED, wanted.mode);
    else
        outMsgf(DL_DBLOAD_ENDED_ERROR, wanted.mode, dumpFailed);
    return isLoaded ? 0 : 1;
}

int runLoadDb(StartRequest& request)
{
    Wanted wanted{"LOADDB"};
    // With false for isOutput, run() insists on VOLUMENAMES whatever SCRATCH says.
    return run(request, wanted, false, load);
}

// The start modes DUMPDB, UNLOADDB and LOADDB: the rows of a database go to volumes and from there into a new one.
//
// A dump comes from the pages on the volumes, after a start of the database has brought all that its log has to them.
// DUMPDB does without that start when it fails.
#include "start/dumpdb.h"

#include "admin/database/dbcommands.h"
#include "command/operands.h"
#include "db/db.h"
#include "db/dldump.h"
#include "db/dlload.h"
#include "kernel/optionfile.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "output/check.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "start/engine.h"
#include "start/instance.h"
#include "start/startmode.h"
#include "start/volumeinput.h"

enum DumpRc { dumpOk = 0, dumpFailed = -1, dumpStreamFailed = -10, dumpIncomplete = -15 }; // as messages show them

namespace
{
struct Wanted {
    const char* mode;
    std::string deviceClass{};
    std::vector<std::string> volumes{};
    bool takesScratch = true;
};
} // namespace

static int run(const StartRequest& request, Wanted& wanted, bool isOutput, int (*work)(const Wanted&))
{
    admCmdDesc cmd;
    cmd.name = wanted.mode;
    if (readModeCommand(request, cmd)) return 2;
    std::vector<AdmKeyword> keywords{{"DEVCLASS", 3, aName(wanted.deviceClass)},
                                     {"VOLUMENAMES", 3, admVolumeList(wanted.volumes)}};
    if (isOutput) keywords.push_back({"SCRATCH", 1, aYesNo(wanted.takesScratch)});
    if (admOperands(cmd, 0, {}, keywords)) return 2;
    const bool needsVolumes = !isOutput || !wanted.takesScratch;
    if (wanted.deviceClass.empty() || (needsVolumes && wanted.volumes.empty())) {
        outMsgf(ADM_PARAMETER_MISSING, cmd.name, wanted.deviceClass.empty() ? "DEVCLASS" : "VOLUMENAMES");
        return 2;
    }
    if (!takeInstance(request)) return 1;
    const int rc = optReadFile(optFileName()) || !findDevClass(wanted.deviceClass) ? 1 : work(wanted);
    leaveInstance();
    return rc;
}

// ---- DUMPDB and UNLOADDB -------------------------------------------------------------------------------------------

namespace
{
class ToVolumes final : public IcOutput
{
public:
    explicit ToVolumes(AsSdOutput& stream) : stream(stream) {}
    bool write(std::span<const std::byte> data) override { return (rc = stream.write(data)) == ssOk; }
    SsRc rc = ssOk;

private:
    AsSdOutput& stream;
};

class DatabaseVolumes // open while this lives, for whoever reads the pages themselves
{
public:
    DatabaseVolumes()
    {
        try {
            isUpToDate = startEngine() == 0;
            if (isUpToDate) haltEngine();
        } catch (const LogicError&) { // has been told; the volumes are still open
            isBroken = true;
        }
    }
    ~DatabaseVolumes()
    {
        if (isBroken)
            lvmHalt(); // the start's threads may still know them
        else
            haltVolumes();
    }
    DatabaseVolumes(const DatabaseVolumes&) = delete;
    DatabaseVolumes& operator=(const DatabaseVolumes&) = delete;
    [[nodiscard]] bool open() const { return isBroken || startVolumes({}) == 0 || startVolumesToRead() == 0; }
    bool isUpToDate = false; // its log has nothing that its pages lack

private:
    bool isBroken = false;
};
} // namespace

static DumpRc tellStream(const Wanted& wanted, SsRc rc)
{
    outMsgf(DL_WRITE_ERROR, wanted.mode, rc);
    return dumpStreamFailed;
}

static void tell(const DlDump& dump)
{
    outMsgf(DL_PAGES_READ, dump.pagesRead);
    outMsgf(DL_BV_READ, static_cast<std::uint32_t>(dump.written().counts.bitPages));
    if (dump.badPages > 0) outMsgf(DL_BADPAGES_READ, dump.badPages);
    outMsgf(DL_ENTRIES_READ, static_cast<std::uint32_t>(dump.written().counts.rows));
    outMsgf(DL_BYTES_COPIED, std::to_string(dump.written().bytes));
}

static DumpRc write(const Wanted& wanted, bool isUpToDate, bool isByKey)
{
    const DlDumpId id{static_cast<std::uint32_t>(DateToTime(LocalDate())), dbGetInstallId(),
                      icIsRollForwardLog() ? LogMode::rollForward : LogMode::normal};
    AsSdOutput stream({pvrFindDevClass(wanted.deviceClass), wanted.volumes, wanted.takesScratch, ".DMP", false},
                      dlPutVolumeHeader(id));
    if (const SsRc rc = stream.open()) {
        outMsgf(DL_OPEN_ERROR, wanted.mode, rc);
        return dumpStreamFailed;
    }
    ToVolumes output(stream);
    DlDump dump(output, wanted.mode, isUpToDate);
    if (!(isByKey ? dump.writeByKey() : dump.writePages())) return tellStream(wanted, output.rc);
    if (const SsRc rc = stream.close()) return tellStream(wanted, rc);
    stream.keep();
    tell(dump);
    int number = 0;
    for (const std::string& volume : stream.volumes()) outMsgf(DL_DUMP_VOL_USED, wanted.mode, ++number, volume);
    return dump.badPages > 0 ? dumpIncomplete : dumpOk;
}

static int dump(const Wanted& wanted, bool isByKey)
{
    outMsgf(DL_DBDUMP_STARTED, wanted.mode);
    DumpRc rc = dumpFailed;
    {
        const DatabaseVolumes volumes;
        if (!volumes.isUpToDate && !isByKey) outMsgf(DL_LOG_NOT_USED, wanted.mode);
        if ((volumes.isUpToDate || !isByKey) && volumes.open()) rc = write(wanted, volumes.isUpToDate, isByKey);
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
class DumpInput final : public VolumeInput
{
public:
    explicit DumpInput(const Wanted& wanted) : VolumeInput(wanted.deviceClass, wanted.volumes)
    {
        if (stream.open()) return;
        isOpen = dlGetVolumeHeader(stream.header(), id);
        if (!isOpen) outMsgf(SS_IMPORT_VOL_INVALID, wanted.volumes[0]);
    }
    bool isOpen = false;
    DlDumpId id;
};

struct Dump {
    DlDumpId id;
    bool isConsistent = false;
};
} // namespace

// All of it is there, before anything is changed.
static bool check(const Wanted& wanted, Dump& dump)
{
    DumpInput input(wanted);
    DlReader record(input, wanted.mode);
    if (!input.isOpen || !record.next()) return false;
    if (record.type != DlRecordType::header) {
        outMsgf(DL_INV_RECORD_TYPE, wanted.mode, static_cast<int>(record.type));
        return false;
    }
    outMsgf(DL_LOAD_HDR_LIST, wanted.mode, FmtDateStr(record.date), FmtTimeStr(record.date));
    DlCounts found, told;
    while (record.type != DlRecordType::trailer) {
        if (!record.next()) return false;
        if (record.type == DlRecordType::rows) found.rows += record.rows.records.size();
        if (record.type == DlRecordType::bits) found.bitPages++;
        if (record.type == DlRecordType::summary) told = record.counts;
    }
    dump = {input.id, record.isConsistent};
    if (dump.isConsistent) outMsgf(DL_LOADING_CONSISTENT, wanted.mode);
    if (found == told) return true;
    const auto shown = [](std::uint64_t count) { return static_cast<std::uint32_t>(count); };
    outMsgf(DL_DBLOAD_BADCOUNT, shown(told.rows), shown(told.bitPages), shown(found.rows), shown(found.bitPages));
    return false;
}

static bool isNew(const Wanted& wanted)
{
    if (startEngine()) return false;
    const std::string content = dlFindContent();
    haltEngine();
    if (!content.empty()) outMsgf(DL_DATABASE_NOT_NEW, wanted.mode, content);
    return content.empty();
}

// The database is new, or a load of this dump was broken off. The page shadow of a new one knows it by another number.
static bool startToLoad(const Wanted& wanted, const DlDumpId& dump)
{
    if (startVolumes({})) return false;
    const std::uint32_t begun = dbDumpBegun();
    if (begun != 0 && begun != dump.date) {
        outMsgf(DL_OTHER_DUMP_BEGUN, wanted.mode);
        return false;
    }
    if (begun == 0) {
        haltVolumes();
        if (!isNew(wanted) || startVolumesToRestore(true)) return false;
    }
    return dbBeginLoad(dump.date, dump.install) && startUnfinishedDatabase() == 0;
}

static bool addAll(const Wanted& wanted, DlLoad& load)
{
    static constexpr std::uint64_t quietNs = 30'000'000'000;
    std::uint64_t told = clockMonotonicNs();
    DumpInput input(wanted);
    if (!input.isOpen) return false;
    for (DlReader record(input, wanted.mode); record.type != DlRecordType::trailer;) {
        if (!record.next() || !load.add(record)) return false;
        (void)POINT("load.record");
        if (clockMonotonicNs() - told < quietNs) continue;
        told = clockMonotonicNs();
        outMsgf(DL_ROWS_LOADED, wanted.mode, static_cast<std::uint32_t>(load.counts.rows));
    }
    return load.end();
}

static void tell(const Wanted& wanted, const DlLoad& load, bool isConsistent)
{
    outMsgf(DL_BV_READ, static_cast<std::uint32_t>(load.counts.bitPages));
    if (load.badRecords > 0) outMsgf(DL_BADRECS_READ, load.badRecords);
    if (load.badRows > 0) outMsgf(DL_BADROWS_READ, load.badRows);
    outMsgf(DL_ENTRIES_READ, static_cast<std::uint32_t>(load.counts.rows));
    const bool isWhole = isConsistent && load.badRecords + load.badRows == 0;
    outMsgf(isWhole ? DL_LOADED_CONSISTENT : DL_LOADED_INCONSISTENT, wanted.mode);
}

static bool loadAll(const Wanted& wanted, const Dump& dump)
{
    DlLoad load(wanted.mode);
    if (!startToLoad(wanted, dump.id) || !addAll(wanted, load) || icSetLogMode(dump.id.logMode)) return false;
    dbEndLoad();
    tell(wanted, load, dump.isConsistent);
    return true;
}

static int load(const Wanted& from)
{
    Wanted wanted = from;
    const DevClassPointer devClass = pvrFindDevClass(wanted.deviceClass);
    for (std::string& volume : wanted.volumes) volume = pvrTypeOf(*devClass)->fullName(*devClass, volume);
    outMsgf(DL_DBLOAD_STARTED, wanted.mode);
    Dump dump;
    bool isLoaded = false;
    if (check(wanted, dump)) {
        isLoaded = loadAll(wanted, dump);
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
    return run(request, wanted, false, load);
}

// BACKUP DB: backs up the database to volumes of a device class, in a background process.
#include "accounts/actsummary.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "admin/database/dbcommands.h"
#include "admin/deviceconfig/devconfig.h"
#include "admin/storage/storagecommands.h"
#include "command/change.h"
#include "command/outcome.h"
#include "db/icbackup.h"
#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "kernel/atend.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/log.h"
#include "storage/sequential/assdstream.h"

// Runs database backups as background processes and shows what the headers of backup volumes say.
// The trigger enters through admStartBackup and the command through backUpDatabase; both meet in
// work(), which needs an IcBackup whose begin() has succeeded. backUp() then writes the stream,
// closes it and commits, in this order, and its result goes into the BackupStatus that the process
// and its starter share. While the stream is open, written and writer make it known to
// admEndWaitingBackup, which may cancel the process when the log runs full.
static constexpr const char* processName = "DATABASE BACKUP";

// ---- The process ---------------------------------------------------------------------------------------------------

namespace
{
// Shared by the process and the code that starts it. The starter or the process puts the backup
// in, and work() takes it out again.
struct BackupStatus final : ProcStatus {
    explicit BackupStatus(IcBackupType type) : type(type) {}
    std::string text() override
    {
        if (isCancelled()) return outGetMsgText(IC_CANCEL_PENDING);
        const char* const kind = type == IcBackupType::incremental ? "Incremental" : "Full";
        return outGetMsgText(IC_BACKUP_STATUS, kind, progress.done.load(), progress.total.load());
    }

    const IcBackupType type;
    IcProgress progress;
    // Declared after progress, which is handed to the backup's constructor, so that the backup is
    // destroyed first.
    std::unique_ptr<IcBackup> backup;
    // Counts as failed until backUp() has returned, so a process that ends early does not look
    // successful.
    AdmRc result = RC_ERROR;
};

struct Failure {
    int rc;
    Message<> message;
    AdmRc result;
};
} // namespace

// Logs the message of the first row with this code and returns the result of that row. A code
// without a row is logged as an internal error and gives RC_ERROR, so a new code needs a row to
// get a message of its own.
static AdmRc tell(int rc, std::initializer_list<Failure> failures)
{
    for (const Failure& failure : failures) {
        if (failure.rc != rc) continue;
        outTextLogf(procListener(), failure.message);
        return failure.result;
    }
    outTextLogf(procListener(), IC_INTERNAL_ERROR);
    return RC_ERROR;
}

static AdmRc tellBackup(IcRc rc)
{
    return tell(rc, {{icBusy, IC_TRIGGER_DBOP_IN_PROGRESS, RC_INUSE},
                     {icNoLogSpace, IC_NO_LOG_SPACE, RC_NOLOG},
                     {icPageLost, IC_PAGE_LOST, RC_IOERROR}});
}

static AdmRc tellStream(SsRc rc)
{
    return tell(rc, {{ssCancelled, IC_PROCESS_CANCELLED, RC_CANCELED},
                     {ssNoSpace, IC_NO_OUTPUT_SPACE, RC_NOSTORAGE},
                     {ssNoMountPoint, IC_MP_NOT_AVAILABLE, RC_NOTAVAILABLE},
                     {ssUnavailable, IC_MEDIA_INACCESSIBLE, RC_NOTAVAILABLE},
                     {ssVolInUse, IC_VOLUME_IN_USE, RC_INUSE},
                     {ssNoMemory, IC_NO_MEMORY, RC_NOMEMORY},
                     {ssWriteFailed, IC_OUTPUT_ERROR, RC_IOERROR}});
}

// Guards the pointer and the process number together, so that a reader does not get the stream of
// one backup with the number of another.
static PkMutex mutex{"database backup's output"};
static const AsSdOutput* written GUARDED_BY(mutex) = nullptr; // the stream of the running backup
static ProcessNumber writer GUARDED_BY(mutex) = 0;

static void setWritten(const AsSdOutput* stream)
{
    const Locked lock(mutex);
    written = stream;
    // Takes the process of the calling thread, so this must be called from within the backup's own
    // process.
    writer = pkGetThreadContext().process;
}

static ProcessNumber whoAwaitsVolume() // 0: no backup waits
{
    const Locked lock(mutex);
    // The stream is asked while the lock is held. backUp() needs the same lock to withdraw the
    // pointer, so the stream cannot be destroyed during the call.
    return written && written->awaitsVolume() ? writer : 0;
}

// Cancels a backup that waits for its next volume while the recovery log is nearly full. If the log must be kept until
// the next backup, cancelling would free no log space, and the backup goes on.
void admEndWaitingBackup()
{
    static constexpr std::uint32_t nearlyFullPct = 90;
    const LogSpace log = logQuerySpace();
    // The product is formed in 64 bits, because 50 million pages times 100 do not fit into 32. The
    // lower bound of 1 avoids a division by zero.
    const auto percent =
        static_cast<std::uint32_t>(std::uint64_t{log.pagesInUse} * 100 / std::max(log.usablePages, 1U));
    const ProcessNumber process = whoAwaitsVolume();
    if (!process || percent < nearlyFullPct || icRollForwardBackupExists()) return;
    // The backup may have ended since its number was read, so the message depends on the result of
    // the cancel.
    if (procCancelProcess(process) == procOk) outMsgf(IC_BACKUP_GIVES_WAY, process, percent);
}

static AdmRc backUp(BackupStatus& status, IcBackup& backup, const AsSdVolumes& volumes)
{
    // Receives the backup's id for the volume headers, from which DISPLAY DBBACKUPVOLUMES later
    // reads it.
    AsSdOutput stream(volumes, icPutVolumeHeader(backup.id()));
    if (const SsRc rc = stream.open()) return tellStream(rc);
    setWritten(&stream);
    // Declared after the stream and thus run before the stream is destroyed, on each way out.
    // Otherwise admEndWaitingBackup could use a stream that is gone.
    const AtEnd end([] { setWritten(nullptr); });
    AdmProcessOutput output(stream, status);
    IcRc rc = backup.write(output);
    // This code only says that the output failed; the reason is in the output object.
    if (rc == icOutputFailed) return tellStream(output.rc);
    // A cancel can arrive when all pages have been written. This is the last test for it; from
    // here on the backup runs to its end.
    if (!rc && status.isCancelled()) return tellStream(ssCancelled);
    if (!rc)
        if (const SsRc failed = stream.close()) return tellStream(failed);
    // The stream is closed first, so the volumes are complete when the commit records them.
    if (!rc) rc = backup.commit(volumes.devClass->name, stream.volumes(), volumes.devClass->server);
    if (rc) return tellBackup(rc);
    // Reached only after the commit. A backup that fails or is cancelled returns earlier, without
    // keeping its volumes.
    stream.keep();
    return RC_OK;
}

// Writes volume history and device configuration files before the backup is reported as complete.
static void tellEnd(const BackupStatus& status)
{
    OutStreamDesc* const out = procListener();
    // A failure here is logged but does not change the result, because the backup itself has been
    // committed by now.
    if (!icWriteHistoryFiles(TmTxn(HERE))) outTextLogf(out, VOLHIST_OUT_OF_SYNCH);
    if (options.volumeHistoryFiles.get().empty()) outTextLogf(out, IC_VOLHIST_FLUSH_NOFILES);
    (void)ssWriteDevConfig();
    const auto number = static_cast<int>(pkGetThreadContext().process);
    if (status.type == IcBackupType::incremental)
        outTextLogf(out, IC_INCR_BACKUP_COMPLETE, number, status.progress.total.load());
    else
        outTextLogf(out, IC_FULL_BACKUP_COMPLETE, number, status.progress.total.load());
}

static void summarize(const BackupStatus& status, const Date& started)
{
    ActivitySummary row;
    row.start = started;
    row.number = pkGetThreadContext().process;
    row.activity = status.type == IcBackupType::incremental ? "INCR_DBBACKUP" : "FULL_DBBACKUP";
    // Counts the pages done so far, so a failed backup shows how far it came.
    row.examined = row.affected = status.progress.done;
    row.bytes = row.affected * lvmPageSize;
    row.processes = 1;
    // A cancelled backup counts as failed too, since its result is RC_CANCELED.
    row.hasFailed = status.result != RC_OK;
    admInsertActivitySummary(std::move(row));
}

static bool work(BackupStatus& status, const AsSdVolumes& volumes)
{
    const Date started = localDate();
    // Stays in effect until work() returns, and so outlives the backup object declared after it.
    const IcLogRelief relief;
    // Taken out of the status so that the backup ends with this method, even if others still hold
    // the status.
    const std::unique_ptr<IcBackup> backup = std::move(status.backup);
    status.result = backUp(status, *backup, volumes);
    if (status.result == RC_OK) tellEnd(status);
    // Written for failures as well, but not for a backup whose begin() failed, because work() is
    // not called then.
    summarize(status, started);
    return status.result == RC_OK;
}

std::optional<Message<>> admRunningBackup()
{
    static constexpr Message<> words[] = {RESP_FULL, RESP_INCREMENTAL, RESP_ORM_DBSNAPSHOT};
    const std::optional<IcBackupType> running = icGetRunningBackup();
    // The values of the type start at 1, so the words must stand in the order of IcBackupType.
    // Incremental is 2 and picks the word at index 1.
    return running ? std::optional(words[static_cast<int>(*running) - 1]) : std::nullopt;
}

// Unlike the command, this calls begin() inside the new process, so the caller does not wait for
// it and its failures appear in the log. The result is 0 if no process could be started; atEnd is
// not called by this code then.
ProcessNumber admStartBackup(IcBackupType type, const DevClassPointer& devClass, void (*atEnd)())
{
    const auto status = std::make_shared<BackupStatus>(type);
    // Copies the class pointer and the function, because the process goes on after this method has
    // returned.
    const auto run = [devClass, atEnd](ProcStatus& own) {
        auto& mine = static_cast<BackupStatus&>(own);
        mine.backup = std::make_unique<IcBackup>(mine.type, mine.progress);
        IcRc rc;
        // A busy database is tried again after each delay, until begin() gives another answer, the
        // process is cancelled or the delay reports a failure.
        do rc = mine.backup->begin();
        while (rc == icBusy && !mine.isCancelled() && !pkDelayThread(100)); // SET LOGMODE is not quite done
        if (rc)
            tellBackup(rc);
        else
            (void)work(mine, {devClass});
        // If begin() failed, the backup is still here. It must be gone before atEnd, which takes a
        // checkpoint and measures the log.
        mine.backup = nullptr;
        atEnd();
        return !rc && mine.result == RC_OK;
    };
    ProcessNumber process = 0;
    return procBeginProcess(processName, status, run, &process) == procOk ? process : 0;
}

// ---- The command ---------------------------------------------------------------------------------------------------

AdmRc admFindBackupClass(const AdmCmdDesc& cmd, const std::string& name, DevClassPointer& devClass)
{
    if (name.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_PARAMETER_MISSING, "DEVCLASS");
    if (name == "DISK") return admRefuse(cmd, RC_SYNTAX, ADM_DBBKUP_CLASS_CONFLICT);
    // The pointer is set even if the type is refused below, so callers must go by the return code.
    devClass = pvrFindDevClass(name);
    if (devClass && devClass->type == filerTapes) return admRefuse(cmd, RC_SYNTAX, ADM_DEVCLASS_BAD_DEVTYPE, name);
    return devClass ? RC_OK : admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, name);
}

// Begins the backup in the command's own thread, before there is a process, so that a refusal
// reaches the administrator as the reply. On RC_OK, the status holds a backup that has begun.
static AdmRc begin(const AdmCmdDesc& cmd, IcBackupType type, bool waits, std::shared_ptr<BackupStatus>& status)
{
    status = std::make_shared<BackupStatus>(type);
    status->backup = std::make_unique<IcBackup>(status->type, status->progress);
    IcRc rc;
    do rc = status->backup->begin();
    while (rc == icBusy && admAwaitTurn(cmd.out, waits));
    if (rc == icOk) return RC_OK;
    // The failed backup is released before a full one is tried or the command is refused.
    status->backup = nullptr;
    switch (rc) {
    case icFullRequired:
        // An incremental backup that is not possible becomes a full one. The type of a status is
        // constant, so this makes a new status, and the caller must read the type from there.
        return begin(cmd, IcBackupType::full, waits, status);
    case icBusy:
        return admRefuse(cmd, RC_INUSE, ADM_DBOP_IN_PROGRESS);
    case icRecordsMoved:
        return admRefuse(cmd, RC_ISREFERENCED, ADM_DBBKUP_LOG_RECORDS_MOVED);
    case icPageLost:
        return admTell(cmd, RC_IOERROR, IC_PAGE_LOST);
    default:
        return admReply(cmd, admInternal);
    }
}

static AdmRc backUpDatabase(AdmCmdDesc& cmd)
{
    auto type = IcBackupType::incremental;
    AsSdVolumes volumes;
    std::string className;
    bool waits = false, isDouble = true;
    std::uint32_t bufferSize = 0; // without effect
    const AdmValue aType = aWord<IcBackupType>(type, {{"FULL", 1, IcBackupType::full},
                                                      {"INCREMENTAL", 1, IcBackupType::incremental},
                                                      {"DBSNAPSHOT", 3, IcBackupType::snapshot}});
    const AdmValue aMode = aWord<bool>(isDouble, {{"SINGLE", 1, false}, {"DOUBLE", 1, true}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"TYPE", aType},
                                      {"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"VOLUMENAMES", admVolumeList(volumes.names), ADM_INV_VOLUME_NAME},
                                      {"SCRATCH", aYesNo(volumes.takesScratch)},
                                      {"BUFSIZE", aNumber(bufferSize, 4096, 262'144)},
                                      {"BUFMODE", aMode},
                                      {"FOREGROUND", aYesNo(waits)},
                                      {"WAIT", aYesNo(waits)}}))
        return rc;
    // The class comes first, because its type decides how the volume names below are completed.
    if (const AdmRc rc = admFindBackupClass(cmd, className, volumes.devClass)) return rc;
    // A FILE: operand must be replaced by its names before the loop, or the loop would complete
    // the operand itself as a volume name.
    if (const AdmRc rc = admReadVolumeList(cmd, volumes.names)) return rc;
    for (std::string& name : volumes.names) {
        name = pvrTypeOf(*volumes.devClass)->fullName(*volumes.devClass, name);
        // The completed name is checked, not the typed one, since it tells where the volume will
        // be.
        if (const AdmRc rc = admDemandPlace(cmd, name)) return rc;
    }
    // Without scratch volumes and without names, there would be nothing to write to.
    if (!volumes.takesScratch && volumes.names.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NO_VOLUMES_SPECIFIED);
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (type == IcBackupType::snapshot) volumes.ending = ".DBS";

    std::shared_ptr<BackupStatus> status;
    if (const AdmRc rc = begin(cmd, type, waits, status)) return rc;
    // The volumes are copied, because a background process outlives this command and its local
    // variables.
    const auto run = [volumes](ProcStatus& own) { return work(static_cast<BackupStatus&>(own), volumes); };
    ProcessNumber process = 0;
    const ProcRc failed = procBeginProcess(processName, status, run, &process, waits ? cmd.out : nullptr);
    // The process has run and failed, so its own result is the reply. Its messages have already
    // been sent by tell().
    if (failed == procFailed) return status->result;
    // A command that waited is finished here; the message about a started process is meant for the
    // background case.
    if (const AdmRc rc = admReplyProcess(cmd, failed); rc || waits) return rc;
    static constexpr Message<Int> started[] = {ADM_DBBKUP_FULL_STARTED, ADM_DBBKUP_INCR_STARTED,
                                               ADM_DBBKUP_DBS_STARTED};
    // Uses the type in the status: if INCREMENTAL was asked for but a full backup was required,
    // the reply names a full one. The messages stand in the order of IcBackupType, whose values
    // start at 1.
    return admTell(cmd, RC_OK, started[static_cast<int>(status->type) - 1], process);
}

// ---- DISPLAY DBBACKUPVOLUMES ---------------------------------------------------------------------------------------

namespace
{
struct BackupVolume {
    IcBackupId id;
    std::uint32_t sequence = 0;
    std::string deviceClass{}, name{};
};
} // namespace

using V = const BackupVolume&;
// The lambdas capture nothing, so they convert to the plain function pointers that AdmColumn
// holds.
static constexpr AdmColumn<BackupVolume> columns[] = {
    {{HD_IC_DATE, 20, alignLeft, 970}, inAll, [](V v) -> Cell { return timeToDate(v.id.date); }},
    {{HD_IC_VOLTYPE, 14, alignLeft, 971},
     inAll,
     [](V v) -> Cell { return icVolHistTypeName(icVolHistTypeOf(v.id.type)); }},
    {{HD_IC_SERIES, 6, alignRight, 975}, inAll, [](V v) -> Cell { return v.id.series; }},
    {{HD_IC_OPERATION, 6, alignRight, 976}, inAll, [](V v) -> Cell { return v.id.number; }},
    {{HD_IC_VOLSEQ, 6, alignRight, 972}, inAll, [](V v) -> Cell { return v.sequence; }},
    {{HD_IC_DEVCLASS, 12, alignLeft, 973}, inAll, [](V v) -> Cell { return v.deviceClass; }},
    {{HD_IC_VOLNAME, 30, alignLeft, 974}, inAll, [](V v) -> Cell { return v.name; }}};

AdmRc admDisplayBackupVolumes(AdmCmdDesc& cmd, bool (*findClass)(const std::string&))
{
    std::string className;
    std::vector<std::string> names;
    bool isSnapshot = false; // ignored
    const AdmValue aSource = aWord<bool>(isSnapshot, {{"DBSNAPSHOT", 3, true}, {"DBBACKUP", 3, false}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"VOLUMENAMES", admVolumeList(names), ADM_INV_VOLUME_NAME},
                                      {"SOURCE", aSource}}))
        return rc;
    DevClassPointer devClass;
    // The caller may pass a function that looks for the class first; if it finds none, no message
    // is sent here. An empty name is left to the next check, which reports the missing keyword.
    if (findClass && !className.empty() && !findClass(className)) return RC_NOTFOUND;
    if (const AdmRc rc = admFindBackupClass(cmd, className, devClass)) return rc;
    if (const AdmRc rc = admReadVolumeList(cmd, names)) return rc;
    // Tested after the list has been read, since the volumes to show must be named.
    if (const AdmRc rc = admNeed(cmd, {{!names.empty(), "VOLUMENAMES"}})) return rc;
    const PvrTypeRow* const type = pvrTypeOf(*devClass);
    // The heading is written with the first row, so no table appears if none of the volumes can be
    // read.
    AdmTable<BackupVolume> table(cmd, columns, AdmFormat::standard);
    for (const std::string& name : names) {
        BackupVolume volume;
        volume.deviceClass = className;
        volume.name = type->fullName(*devClass, name);
        std::vector<std::byte> header;
        // The header is examined only if it could be read. Either failure is reported for this
        // volume alone, and the loop goes on; the command still ends with RC_OK.
        if (asReadSdHeader(devClass, volume.name, volume.sequence, header) != ssOk ||
            !icGetVolumeHeader(header, volume.id))
            outTextf(cmd.out, ADM_DISP_DBBACKUP_INACCESSIBLE, cmd.name, volume.name);
        else
            table.put(volume);
    }
    return RC_OK;
}

// DISPLAY needs the lambda because the method has a second parameter, and a function pointer does
// not carry its default value.
static const AdmCommands commands{
    {"BACKUP DB", backUpDatabase},
    {"DISPLAY DBBACKUPVOLUMES", [](AdmCmdDesc& cmd) { return admDisplayBackupVolumes(cmd); }},
};

// XDUMP DB: dumps the database while the server is running. A consistent dump has the state of one moment.
#include "admin/admoperand.h"
#include "admin/database/dbcommands.h"
#include "db/buf.h"
#include "db/db.h"
#include "db/dbsnapshot.h"
#include "db/dldump.h"
#include "db/icvolhist.h"
#include "kernel/pkthread.h"
#include "messages/admin.h"
#include "messages/export.h"
#include "messages/log.h"
#include "platform/point.h"

// Checks the command, reserves the database and dumps it in a background process. For a consistent
// dump, changes are held back only while everything is flushed and a snapshot is taken; the pages
// are then dumped with that snapshot while transactions go on. Each write also copies the dump's
// counts to the status of the process. The volumes are recorded and kept only after the stream has
// been closed without an error.
static constexpr const char* commandName = "XDUMP DB";

namespace
{
// The dump stores the counts and a status query may read them from another thread, so they are
// atomic. They are not updated as a group: one text can mix counts of two successive writes.
struct DumpStatus final : ProcStatus {
    std::string text() override
    {
        return outGetMsgText(DL_DUMP_QUERY_STATUS, pages.load(), bitPages.load(), badPages.load(), rows.load(),
                             std::to_string(bytes.load()));
    }
    void take(const DlDump& dump)
    {
        pages = dump.pagesRead;
        badPages = dump.badPages;
        bitPages = static_cast<std::uint32_t>(dump.written().counts.bitPages);
        rows = static_cast<std::uint32_t>(dump.written().counts.rows);
        bytes = dump.written().bytes;
    }
    std::atomic<std::uint32_t> pages{0}, bitPages{0}, badPages{0}, rows{0};
};

// Stands between the dump and the stream. Because data goes through AdmProcessOutput, a cancelled
// process makes the next write fail with ssCancelled, and this is how the dump learns that it must
// stop.
class Output final : public IcOutput
{
public:
    Output(AsSdOutput& stream, DumpStatus& status) : stream(stream, status), status(status) {}
    bool write(std::span<const std::byte> data) override
    {
        // The dump needs this object for its own construction, so the pointer is set only
        // afterwards. A write before that would just leave the counts alone.
        if (dump) status.take(*dump);
        return stream.write(data);
    }
    AdmProcessOutput stream;
    const DlDump* dump = nullptr;

private:
    DumpStatus& status;
};

// The process works on a copy of this, as the command returns while the dump is still running.
struct Request {
    AsSdVolumes volumes{};
    bool isConsistent = true;
};
} // namespace

// ---- The process ---------------------------------------------------------------------------------------------------

static bool holdBack(std::optional<DbHold>& hold, const DumpStatus& status)
{
    outMsgf(DL_QUIESCE_TXN_START, commandName);
    // Each emplace() is a new attempt, and the truth value of the hold tells whether it succeeded.
    // There is no limit to the attempts; only a cancel or an interrupted delay ends the loop, and
    // then no hold is left.
    while (!hold.emplace()) {
        hold.reset(); // ends the hold: some transactions must make further changes before they can end
        if (status.isCancelled() || pkDelayThread(1000)) return false;
        outMsgf(DL_QUIESCE_TXN_RETRY, commandName);
    }
    outMsgf(DL_QUIESCE_TXN_END, commandName);
    return true;
}

// Writes all changes to the volumes. For a consistent dump, new changes wait until a snapshot is taken.
static bool begin(const Request& wanted, const DumpStatus& status, std::optional<DbSnapshot>& moment)
{
    // Local, so that the hold ends on every way out of this function.
    std::optional<DbHold> hold;
    if (wanted.isConsistent && !holdBack(hold, status)) return false;
    outMsgf(DL_DB_CHECKPOINT_START, commandName);
    bufFullFlush();
    outMsgf(DL_DB_CHECKPOINT_END, commandName);
    if (!wanted.isConsistent) return true;
    // The snapshot must be taken between the flush and the end of the hold. If the hold ended
    // first, a change could slip in, and the snapshot would no longer match what was flushed.
    moment.emplace();
    hold.reset();
    outMsgf(DL_RESTART_TXNS, commandName);
    (void)POINT("dump.pages");
    return true;
}

static DumpRc write(const Request& wanted, DumpStatus& status, AsSdOutput& stream)
{
    // Declared before the dump, which has a pointer to it, and therefore destroyed after it.
    std::optional<DbSnapshot> moment;
    if (!begin(wanted, status, moment)) return dumpCancelled;
    Output output(stream, status);
    DlDump dump(output, commandName, wanted.isConsistent, {}, moment ? &*moment : nullptr);
    output.dump = &dump;
    const bool isWritten = dump.writePages();
    dlReportDumpCounts(dump);
    // Tested before the result of the write: a cancel also makes writePages() fail, and would
    // otherwise be reported as a write error.
    if (status.isCancelled()) return dumpCancelled;
    // Without a whole snapshot the pages do not show one moment, so the dump fails even if all of
    // them were written.
    if (moment && !moment->isWhole()) return dumpFailed;
    if (isWritten) return dump.badPages > 0 ? dumpIncomplete : dumpOk;
    outMsgf(DL_WRITE_ERROR, commandName, output.stream.rc);
    return dumpStreamFailed;
}

// Records the volumes in one transaction, with the same time and rising sequence numbers. A
// failure only gives a message, and the caller keeps the volumes all the same.
static void noteVolumes(const std::string& deviceClass, const std::vector<std::string>& volumes)
{
    TmTxn txn(HERE);
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(serverSeconds());
    entry.type = VolHistType::dbDump;
    entry.deviceClass = deviceClass;
    bool areNoted = static_cast<bool>(txn);
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        outMsgf(DL_DUMP_VOL_USED, commandName, entry.sequence, volume);
        // After the first failure nothing more is inserted, but the loop goes on so that each
        // volume is still named in a message.
        areNoted = areNoted && icInsertVolHist(txn, entry) == tbOk;
    }
    if (!areNoted || txn.end() != tmOk) outMsgf(DL_DUMP_VOL_TXN_ERROR, commandName);
}

static DumpRc dump(const Request& wanted, DumpStatus& status)
{
    const DlDumpId id{static_cast<std::uint32_t>(serverSeconds()), dbGetInstallId(), icGetLogMode()};
    AsSdOutput stream(wanted.volumes, dlPutVolumeHeader(id));
    if (const SsRc rc = stream.open()) {
        outMsgf(DL_OPEN_ERROR, commandName, rc);
        return dumpStreamFailed;
    }
    const DumpRc rc = write(wanted, status, stream);
    // An incomplete dump, one with bad pages, goes on and keeps its volumes. The other results
    // leave without keep().
    if (rc != dumpOk && rc != dumpIncomplete) return rc;
    // Closing can still fail after all writes have succeeded, so nothing is recorded before it.
    if (const SsRc failed = stream.close()) {
        outMsgf(DL_WRITE_ERROR, commandName, failed);
        return dumpStreamFailed;
    }
    noteVolumes(wanted.volumes.devClass->name, stream.volumes());
    stream.keep();
    return rc;
}

static bool work(const Request& wanted, DumpStatus& status)
{
    const auto process = static_cast<int>(pkGetThreadContext().process);
    const DumpRc rc = dump(wanted, status);
    if (rc == dumpOk)
        outMsgf(DL_DUMP_ENDED_PROC, commandName, process);
    else if (rc == dumpCancelled)
        outMsgf(DL_DUMP_CANCELLED_PROC, commandName, process);
    else
        outMsgf(DL_DUMP_ERROR_PROC, commandName, process, rc);
    // An incomplete dump counts as a failure of the process, although its volumes are kept.
    return rc == dumpOk;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc dumpDatabase(AdmCmdDesc& cmd)
{
    Request wanted;
    std::string className;
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"CONSISTENT", aYesNo(wanted.isConsistent)},
                                      {"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"VOLUMENAMES", admVolumeList(wanted.volumes.names), ADM_INV_VOLUME_NAME},
                                      {"SCRATCH", aYesNo(wanted.volumes.takesScratch), XI_INV_SCRATCH}}))
        return rc;
    if (className == "DISK") return admRefuse(cmd, RC_SYNTAX, XI_DEVCLASS_DISK);
    if (const AdmRc rc = admFindBackupClass(cmd, className, wanted.volumes.devClass)) return rc;
    if (const AdmRc rc = admReadVolumeList(cmd, wanted.volumes.names)) return rc;
    // Without named volumes and without scratch volumes there would be nothing to write to.
    if (!wanted.volumes.takesScratch && wanted.volumes.names.empty())
        return admRefuse(cmd, RC_SYNTAX, XI_VOLNAME_NOSCRATCH);
    wanted.volumes.ending = ".DMP";
    // Shared with the function of the process, so the reservation lasts beyond this command. If
    // the process cannot be started, the last copies go when this function returns.
    const auto reserved = std::make_shared<DbMaintenance>();
    if (!*reserved) return admRefuse(cmd, RC_SYNTAX, ADM_DBOP_IN_PROGRESS);
    const auto run = [wanted, reserved](ProcStatus& own) { return work(wanted, static_cast<DumpStatus&>(own)); };
    ProcessNumber process = 0;
    if (procBeginProcess(commandName, std::make_shared<DumpStatus>(), run, &process) != procOk)
        return admRefuse(cmd, RC_ERROR, XI_PROCESS_NOT_STARTED);
    return admTell(cmd, RC_OK, XI_PROCESS_STARTED, cmd.name, process);
}

static const AdmCommands commands{{"XDUMP DB", dumpDatabase}};

// Commands on restartable exports to other servers.
#include "accounts/admin.h"
#include "admin/admquery.h"
#include "command/change.h"
#include "command/names.h"
#include "export/xisessions.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/export.h"
#include "messages/output.h"
#include "output/stream.h"

// ---- Selection -----------------------------------------------------------------------------------------------------

static AdmRc readSessions(const AdmCmdDesc& cmd, std::vector<ExportSession>& sessions)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const ExportSession& row : exportSessions.scan(txn, rc))
        if (row.state != XiState::complete && row.state != XiState::deleted) sessions.push_back(row);
    return admReply(cmd, admAnswerOfTable(rc));
}

// Calls `work` for the selected exports that are in the required state.
static AdmRc forEach(AdmCmdDesc& cmd, XiState state, Message<Text, Text> refusal,
                     const std::function<AdmRc(const ExportSession&)>& work)
{
    std::string pattern;
    std::vector<ExportSession> sessions;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pattern)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = readSessions(cmd, sessions)) return rc;
    const AdmNames wanted = admNames(pattern);
    bool isFound = false;
    for (const ExportSession& session : sessions) {
        if (!wanted.fits(session.identifier)) continue;
        const bool isRight = session.state == state;
        if (!isRight && wanted.patterns.empty()) return admRefuse(cmd, RC_INVALIDUSE, refusal, session.identifier);
        if (!isRight) continue;
        isFound = true;
        if (const AdmRc rc = work(session)) return rc;
    }
    return isFound ? RC_OK : admNothingFits(cmd);
}

// ---- SUSPEND, RESTART, CANCEL --------------------------------------------------------------------------------------

static AdmRc suspendExport(AdmCmdDesc& cmd)
{
    return forEach(cmd, XiState::running, XI_EXPORT_NOT_RUNNING, [&cmd](const ExportSession& session) {
        if (procInterruptProcess(session.process) != procOk)
            return admRefuse(cmd, RC_INVALIDUSE, XI_EXPORT_NOT_RUNNING, session.identifier);
        const TbRc rc = xiUpdateExportSession(session.identifier, [&session](ExportSession& row) {
            if (row.process == session.process) row.state = XiState::suspending;
        });
        if (rc && rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
        return admTell(cmd, RC_OK, XI_SUSPEND_REQUESTED, session.identifier, session.process);
    });
}

static AdmRc restartExport(AdmCmdDesc& cmd)
{
    if (cmd.administrator == serverConsole) return admRefuse(cmd, RC_SYNTAX, XI_TOSERVER_NO_CONSOLE);
    return forEach(cmd, XiState::suspended, XI_EXPORT_NOT_SUSPENDED_RESTART, [&cmd](const ExportSession& session) {
        TmTxn txn(HERE);
        ExportSession now{session.identifier};
        if (!xiLockExport(txn, session.identifier)) return admRefuse(cmd, RC_NOLOCK, ADM_CMD_LOCK_CONFLICT);
        if (const TbRc rc = exportSessions.fetch(txn, now)) return admReply(cmd, admAnswerOfTable(rc));
        if (now.state == XiState::suspended) return xiRestartOperation(cmd, txn, now);
        return admRefuse(cmd, RC_INVALIDUSE, XI_EXPORT_NOT_SUSPENDED_RESTART, session.identifier);
    });
}

static AdmRc cancelExport(AdmCmdDesc& cmd)
{
    return forEach(cmd, XiState::suspended, XI_EXPORT_NOT_SUSPENDED_CANCEL, [&cmd](const ExportSession& session) {
        bool isSuspended = false;
        TbRc rc = xiUpdateExportSession(session.identifier, [&isSuspended](ExportSession& row) {
            isSuspended = row.state == XiState::suspended;
            if (isSuspended) row.state = XiState::deleted;
        });
        if (!rc && !isSuspended)
            return admRefuse(cmd, RC_INVALIDUSE, XI_EXPORT_NOT_SUSPENDED_CANCEL, session.identifier);
        if (!rc) rc = xiDeleteExport(session.identifier);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        outTextLogf(cmd.out, XI_EXPORT_CANCELLED, cmd.name, session.identifier);
        return RC_OK;
    });
}

// ---- QUERY EXPORT --------------------------------------------------------------------------------------------------

using View = const ExportSession&;

static Cell stateOf(View session)
{
    switch (session.state) {
    case XiState::running:
        return XI_KW_STATE_RUN;
    case XiState::suspended:
        return XI_KW_STATE_SUSPEND;
    case XiState::suspending:
        return XI_KW_STATE_SUSP_PEND;
    default:
        return XI_KW_STATE_INIT;
    }
}

static Cell phaseOf(View session)
{
    static constexpr Message<> phases[] = {XI_KW_PHASE_DEFS, XI_KW_PHASE_IDENTIFY, XI_KW_PHASE_EXPORT};
    const auto phase = static_cast<std::size_t>(session.phase) - 1;
    return phase < std::size(phases) ? Cell(phases[phase]) : Cell();
}

static Cell runningTime(std::uint32_t minutes)
{
    return Cell::list(
        {Cell(minutes / 1440), RESP_DAYS, Cell(minutes / 60 % 24), RESP_HOURS, Cell(minutes % 60), RESP_MINUTES});
}

static std::uint32_t filesLeft(View session)
{
    const std::uint32_t done = session.archives + session.backups + session.spaceManaged + session.failedArchives +
                               session.failedBackups + session.failedSpaceManaged;
    return session.files > done ? session.files - done : 0;
}

template <std::uint32_t ExportSession::*field> static Cell number(View session) { return session.*field; }

static constexpr AdmColumn<ExportSession> columns[] = {
    {{HD_EXPORT_SESSID, 20}, inAll, [](View v) -> Cell { return v.identifier; }},
    {{HD_START_DATE, 10}, inAll, [](View v) -> Cell { return v.started; }},
    {{HD_STATUS, 13}, inAll, stateOf},
    {{HD_PROCESS_NUMBER, 6, alignRight}, inAll, [](View v) { return v.process ? Cell(v.process) : Cell(); }},
    {{HD_COMMAND, 25}, inAll, [](View v) -> Cell { return v.command; }},
    {{HD_EXPORT_PHASE, 20}, inLong, phaseOf},
    {{HD_EXPORT_TOT_RUNTIME, 9}, inLong, [](View v) { return runningTime(v.totalMinutes); }},
    {{HD_EXPORT_CUR_RUNTIME, 9}, inLong, [](View v) { return runningTime(v.lastMinutes); }},
    {{HD_EXPORT_RESTART_CNT, 5, alignRight}, inLong, [](View v) -> Cell { return int{v.restarts}; }},
    {{HD_EXPORT_RESTART_TIME, 10}, inLong, [](View v) { return v.restarts ? Cell(v.lastStart) : Cell(); }},
    {{HD_EXPORT_SUSPEND_TIME, 10},
     inLong,
     [](View v) { return v.lastSuspend.isNone() ? Cell() : Cell(v.lastSuspend); }},
    {{HD_DOMAINS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::domains>},
    {{HD_SETS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::policySets>},
    {{HD_SCHEDULES_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::schedules>},
    {{HD_CLASSES_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::mgmtClasses>},
    {{HD_COPYGROUPS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::copyGroups>},
    {{HD_ADMINS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::admins>},
    {{HD_OPTIONSETS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::optionSets>},
    {{HD_NODES_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::nodes>},
    {{HD_FS_EXPORTED, 6, alignRight}, inLong, number<&ExportSession::filespaces>},
    {{HD_ARCH_EXPORTED, 12, alignRight}, inLong, number<&ExportSession::archives>},
    {{HD_BACK_EXPORTED, 12, alignRight}, inLong, number<&ExportSession::backups>},
    {{HD_SPMG_EXPORTED, 12, alignRight}, inLong, number<&ExportSession::spaceManaged>},
    {{HD_ARCH_SKIPPED, 12, alignRight}, inLong, number<&ExportSession::failedArchives>},
    {{HD_BACK_SKIPPED, 12, alignRight}, inLong, number<&ExportSession::failedBackups>},
    {{HD_SPMG_SKIPPED, 12, alignRight}, inLong, number<&ExportSession::failedSpaceManaged>},
    {{HD_TOT_BYTES_EXPORTED, 15, alignRight},
     inLong,
     [](View v) { return Cell(static_cast<double>(v.bytes) / (1 << 20), 1); }},
    {{HD_TOT_FILES_IN_EXPORT, 12, alignRight}, inLong, number<&ExportSession::files>},
    {{HD_FILES_REMAIN_IN_EXPORT, 12, alignRight}, inLong, [](View v) -> Cell { return filesLeft(v); }},
};

static AdmRc queryExport(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    XiState state = XiState::complete; // stands for any state
    std::optional<std::uint32_t> process;
    AdmFormat format = AdmFormat::standard;
    std::vector<ExportSession> sessions;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)},
                                     {{"STATE",
                                       aWord<XiState>(state, {{"ALL", 2, XiState::complete},
                                                              {"RUNNING", 2, XiState::running},
                                                              {"SUSPENDED", 2, XiState::suspended}}),
                                       XI_INVALID_STATE},
                                      {"PROCESS", aNumber(process, 1, UINT32_MAX), XI_INVALID_PROCESS_NUM},
                                      {"FORMAT", aFormat(format)}}))
        return rc;
    if (pattern.size() > 64) return admRefuse(cmd, RC_SYNTAX, ADM_INV_EXPORTSESS_NAME, pattern);
    if (process && pattern != "*") return admRefuse(cmd, RC_SYNTAX, XI_QEXPORT_PARM_PROCESS);
    if (process && state == XiState::suspended) return admRefuse(cmd, RC_SYNTAX, XI_QEXPORT_PARM_STATE);
    if (const AdmRc rc = readSessions(cmd, sessions)) return rc;
    const AdmNames wanted = admNames(pattern);
    AdmTable<ExportSession> table(cmd, columns, format);
    for (const ExportSession& session : sessions) {
        const bool isInState = state == XiState::complete || state == session.state ||
                               (state == XiState::running && session.state == XiState::suspending);
        const bool fits = wanted.fits(session.identifier) && (!process || process == session.process);
        if (isInState && fits && !table.put(session)) break;
    }
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- SHOW EXO ------------------------------------------------------------------------------------------------------

static AdmRc showObjects(AdmCmdDesc& cmd)
{
    static constexpr const char* line = "-----------------------------------------------------------------~";
    std::string identifier;
    TbRc rc;
    if (const AdmRc failed = admOperands(cmd, 1, {aPattern(identifier)})) return failed;
    TmTxn txn(HERE);
    outPrintf(cmd.out, "Export IDentifier:  %s~", identifier.c_str());
    outPrintf(cmd.out, line);
    for (const ExportObject& row : exportObjects.scan(txn, rc, identifier)) {
        outPrintf(cmd.out, "Order(HI,LO): %6.6u %6.6u  ObjectID: %6.6u %6.6u~", row.volume, row.position,
                  static_cast<unsigned>(row.id >> 32), static_cast<unsigned>(row.id));
        outPrintf(cmd.out, "Size(Hi,Lo): %4.4u %9.9u  CopyType: %2.2d  Exported? %1d Group Obj? %1d,  Active? %1d~",
                  static_cast<unsigned>(row.size >> 32), static_cast<unsigned>(row.size), row.copyType, row.isExported,
                  row.isGrouped, row.wasActive);
        outPrintf(cmd.out, line);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

static const AdmCommands commands{
    {"QUERY EXPORT", queryExport},   {"SUSPEND EXPORT", suspendExport}, {"RESTART EXPORT", restartExport},
    {"CANCEL EXPORT", cancelExport}, {"SHOW EXO", showObjects},
};

/*
 * Keeps the database rows of restartable exports from registration to deletion. A new export gets
 * a running row under a free identifier, and its phases and the end of each run change that row in
 * locked transactions. A finished run leaves the row suspended for a restart, or marks it deleted
 * before its files, filespaces and the row itself are removed in that order. At the start xiInit
 * goes by the stored states: interrupted exports become suspended and leftovers are deleted by a
 * background process.
 */
#include "export/xisessions.h"

#include <algorithm>

#include "db/tmwaits.h"
#include "kernel/date.h"
#include "kernel/unicode.h"
#include "messages/export.h"
#include "output/outmsg.h"

const Table<ExportSession> exportSessions{
    "Export.Sessions", 1, {&ExportSession::identifier,    &ExportSession::state,
                           &ExportSession::process,       &ExportSession::started,
                           &ExportSession::phase,         &ExportSession::command,
                           &ExportSession::totalMinutes,  &ExportSession::lastMinutes,
                           &ExportSession::restarts,      &ExportSession::lastStart,
                           &ExportSession::lastSuspend,   &ExportSession::domains,
                           &ExportSession::policySets,    &ExportSession::schedules,
                           &ExportSession::mgmtClasses,   &ExportSession::copyGroups,
                           &ExportSession::admins,        &ExportSession::optionSets,
                           &ExportSession::nodes,         &ExportSession::filespaces,
                           &ExportSession::archives,      &ExportSession::backups,
                           &ExportSession::spaceManaged,  &ExportSession::failedArchives,
                           &ExportSession::failedBackups, &ExportSession::failedSpaceManaged,
                           &ExportSession::unused,        &ExportSession::bytes,
                           &ExportSession::files,         &ExportSession::errors,
                           &ExportSession::filespaceMark}};
const Table<ExportFilespace> exportFilespaces{"Export.Filespaces",
                                              3,
                                              {&ExportFilespace::identifier, &ExportFilespace::node,
                                               &ExportFilespace::name, &ExportFilespace::nameOnTarget,
                                               &ExportFilespace::place}};
const Table<ExportObject> exportObjects{"Export.Objects",
                                        4,
                                        {&ExportObject::identifier, &ExportObject::volume, &ExportObject::position,
                                         &ExportObject::id, &ExportObject::isExported, &ExportObject::copyType,
                                         &ExportObject::size, &ExportObject::isGrouped, &ExportObject::wasActive}};
const Table<ExportObjectId> exportObjectIds{"Export.ObjectIds",
                                            2,
                                            {&ExportObjectId::identifier, &ExportObjectId::id, &ExportObjectId::volume,
                                             &ExportObjectId::position, &ExportObjectId::isExported,
                                             &ExportObjectId::isSkipped}};

// ---- Names on the target -------------------------------------------------------------------------------------------

std::string xiNoteName(const std::string& name, const std::string& onTarget)
{
    // Only what follows the common start of both names is stored. For /data1 here and /data2
    // there, gone is 1, and the result is the tag, a byte 1 and the text 2.
    const auto [here, there] = std::mismatch(name.begin(), name.end(), onTarget.begin(), onTarget.end());
    const auto gone = name.end() - here;
    if (name == onTarget) return std::string(unicodeTag);
    // An empty name stays empty, as it marks a refusal. A count above 255 would not fit the single
    // byte.
    if (onTarget.empty() || gone > UINT8_MAX) return onTarget;
    return std::string(unicodeTag) + static_cast<char>(gone) + std::string(there, onTarget.end());
}

std::string xiNotedName(const ExportFilespace& row)
{
    if (!row.nameOnTarget.starts_with(unicodeTag)) return row.nameOnTarget;
    const std::string_view end = std::string_view(row.nameOnTarget).substr(unicodeTag.size());
    if (end.empty()) return row.name;
    // The cast keeps counts above 127 positive where char is signed, and the limit keeps the
    // subtraction below from wrapping around. With /data1 and a count of 1, /data remains before
    // the text.
    const std::size_t gone = std::min<std::size_t>(static_cast<std::uint8_t>(end[0]), row.name.size());
    return row.name.substr(0, row.name.size() - gone).append(end.substr(1));
}

// ---- Changes -------------------------------------------------------------------------------------------------------

bool xiLockExport(TmTxnDesc* txn, const std::string& identifier)
{
    return tmLock(HERE, txn, LockType::exportName, 0, identifier, LockMode::exclusive, true) == lockGranted;
}

// Locks before it reads, so that two updates of the same export cannot overwrite each other. The
// change runs once, or not at all if the lock or fetch fails; as the commit can still fail after
// it, callers must check the result before using what it captured.
TbRc xiUpdateExportSession(const std::string& identifier, const std::function<void(ExportSession&)>& change)
{
    TmTxn txn(HERE);
    ExportSession session;
    session.identifier = identifier;
    if (!xiLockExport(txn, identifier)) return tbInUse;
    if (const TbRc rc = exportSessions.fetch(txn, session)) return rc;
    change(session);
    if (const TbRc rc = exportSessions.replace(txn, session)) return rc;
    return txn.end() == tmOk ? tbOk : tbNotAvailable;
}

// Deletes at most 8192 files in a transaction, to keep each one small. A full piece means there
// may be more: 20000 files take 8192, 8192 and 3616, while 16384 files need a third pass that
// finds none. Pieces already committed stay deleted after a failure.
TbRc xiDelExportObjects(const std::string& identifier, std::uint64_t& count)
{
    constexpr std::size_t piece = 8192;
    count = 0;
    for (std::size_t found = piece; found == piece;) {
        TbRc rc;
        std::vector<ExportObject> rows;
        TmTxn txn(HERE);
        // Collects the rows first, so that the scan is over before the table changes. A failed
        // scan sets rc, and then nothing is removed.
        for (const ExportObject& row : exportObjects.scan(txn, rc, identifier)) {
            rows.push_back(row);
            if (rows.size() == piece) break;
        }
        found = rows.size();
        for (const ExportObject& row : rows) {
            if (!rc) rc = exportObjects.remove(txn, row);
            // A missing row in exportObjectIds is no failure. After the first real failure nothing
            // more is removed and rc keeps its code.
            const TbRc other = rc ? tbOk : exportObjectIds.remove(txn, {row.identifier, row.id});
            if (other != tbNotFound && !rc) rc = other;
        }
        if (rc) return rc;
        if (txn.end() != tmOk) return tbNotAvailable;
        count += found;
    }
    return tbOk;
}

// The session row goes last: if the deletion stops before, a row marked deleted is still there for
// xiInit to find.
TbRc xiDeleteExport(const std::string& identifier)
{
    std::uint64_t count = 0;
    if (const TbRc rc = xiDelExportObjects(identifier, count)) return rc;
    TmTxn txn(HERE);
    if (!xiLockExport(txn, identifier)) return tbInUse;
    TbRc rc = exportFilespaces.removeAll(txn, identifier);
    if (!rc) rc = exportSessions.remove(txn, {identifier});
    if (rc) return rc;
    return txn.end() == tmOk ? tbOk : tbNotAvailable;
}

// ---- The life of an export -----------------------------------------------------------------------------------------

static TbRc insertSession(const XiParms& parms, const std::string& identifier, ProcessNumber process)
{
    ExportSession session;
    session.identifier = identifier;
    session.state = XiState::running;
    session.process = process;
    session.started = session.lastStart = parms.started;
    session.command = parms.commandText;
    TmTxn txn(HERE);
    if (!xiLockExport(txn, identifier)) return tbInUse;
    if (const TbRc rc = exportSessions.insert(txn, session)) return rc;
    return txn.end() == tmOk ? tbOk : tbNotAvailable;
}

// A given identifier is tried once. A generated one that is taken gets endings: process 12 with a
// node export tries EXPORT_NODE_12, then EXPORT_NODE_12_A to EXPORT_NODE_12_9, 37 names at most.
// Any failure but tbExists stops the search. The last name tried stays in parms.identifier.
AdmRc xiRegisterExportSession(XiParms& parms, ProcessNumber process)
{
    static constexpr std::string_view endings = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    const bool isGiven = !parms.identifier.empty();
    const std::string base =
        isGiven ? parms.identifier
                : (parms.kind == XiKind::server ? "EXPORT_SERVER_" : "EXPORT_NODE_") + std::to_string(process);
    parms.identifier = base;
    TbRc rc = insertSession(parms, base, process);
    for (std::size_t i = 0; rc == tbExists && !isGiven && i < endings.size(); i++) {
        parms.identifier = base + '_' + endings[i];
        rc = insertSession(parms, parms.identifier, process);
    }
    return rc == tbOk ? RC_OK : rc == tbExists ? RC_EXISTS : RC_ERROR;
}

static void tellFailure(const char* place, const XiParms& parms, TbRc rc)
{
    if (rc) outDiagf(HERE, "%s for export %s failed: %d.~", place, parms.identifier.c_str(), rc.code);
}

// Runs at each phase and at the end of a run, so it sets values rather than adding, which would
// count the same things repeatedly.
static void addTo(ExportSession& session, const XiParms& parms)
{
    const std::pair<std::uint32_t ExportSession::*, XiCount> columns[] = {
        {&ExportSession::domains, xiDomains},       {&ExportSession::policySets, xiPolicySets},
        {&ExportSession::schedules, xiSchedules},   {&ExportSession::mgmtClasses, xiMgmtClasses},
        {&ExportSession::copyGroups, xiCopyGroups}, {&ExportSession::admins, xiAdmins},
        {&ExportSession::optionSets, xiOptionSets}, {&ExportSession::nodes, xiNodes},
        {&ExportSession::filespaces, xiFilespaces},
    };
    if (!parms.isRestarted) // a restart does not count definitions again
        for (const auto& [column, what] : columns) session.*column = parms.counts[what];
    // The maximum keeps a restarted run with fewer errors from lowering the number.
    session.errors = std::max(session.errors, parms.counts[xiErrors].load());
    session.lastMinutes = static_cast<std::uint32_t>(secondsBetween(latestDate(), parms.started) / 60);
}

XiRc xiNotePhase(const XiParms& parms, XiPhase phase)
{
    const TbRc rc = xiUpdateExportSession(parms.identifier, [&](ExportSession& session) {
        session.phase = std::max(session.phase, phase); // an earlier run may have chosen the files already
        addTo(session, parms);
    });
    tellFailure("Noting the phase", parms, rc);
    return rc ? xiTxnFailed : xiOk;
}

// Suspends the export if it can go on later; else deletes it.
ExportSession xiNoteEnd(const XiParms& parms, XiRc rc)
{
    bool goesOn = false;
    ExportSession totals;
    const TmStep step; // also a process that was cancelled notes its end
    const TbRc failed = xiUpdateExportSession(parms.identifier, [&](ExportSession& session) {
        // Success, cancellation and a first run without authorization finish the export. Any other
        // failure suspends it, even missing authorization once it has been restarted.
        goesOn = rc && rc != xiCancelled && (rc != xiNotAuthorized || session.restarts);
        session.state = goesOn ? XiState::suspended : XiState::deleted;
        session.process = 0;
        session.lastSuspend = localDate();
        addTo(session, parms);
        // Must follow addTo, which sets lastMinutes: 40 earlier minutes and a run of 150 seconds
        // give 42. A second call for the same run would add its minutes again.
        session.totalMinutes += session.lastMinutes;
        totals = session;
    });
    tellFailure("Noting the end", parms, failed);
    // Without a noted end the row keeps its old state, so nothing is deleted. The totals were
    // copied before the row goes; they are defaults if it could not be locked or read.
    if (!failed && !goesOn) tellFailure("Deleting the rest", parms, xiDeleteExport(parms.identifier));
    return totals;
}

// ---- The start -----------------------------------------------------------------------------------------------------

static bool deleteRests(const std::vector<std::string>& identifiers)
{
    // Stops at the first failure; the remaining rows are found again at the next start.
    for (const std::string& identifier : identifiers)
        if (const TbRc rc = xiDeleteExport(identifier)) {
            outMsgf(XI_CLEANUP_FAILED, rc.code, 0);
            return false;
        }
    return true;
}

int xiInit()
{
    TbRc rc;
    std::vector<std::string> interrupted, rests;
    {
        // This block ends the scan's transaction before the updates below open their own.
        TmTxn txn(HERE);
        for (const ExportSession& row : exportSessions.scan(txn, rc))
            if (row.state == XiState::running || row.state == XiState::suspending)
                interrupted.push_back(row.identifier);
            else if (row.state != XiState::suspended)
                rests.push_back(row.identifier);
        if (rc) {
            tbTell(HERE, rc);
            return -1;
        }
    }
    const auto suspend = [](ExportSession& session) {
        session.state = XiState::suspended;
        session.process = 0;
    };
    for (const std::string& identifier : interrupted)
        if (xiUpdateExportSession(identifier, suspend) != tbOk) return -1;
    if (rests.empty()) return 0;
    // Copies the list, because the process may still need it after xiInit has returned.
    const auto work = [rests](ProcStatus&) { return deleteRests(rests); };
    return procBeginProcess("DELETE EXPORT", std::make_shared<ProcStatus>(), work) != procOk ? -1 : 0;
}

// How exports and imports are cancelled, and what they report during their work and at the end.
#include "accounts/actsummary.h"
#include "export/xi_private.h"
#include "export/xisessions.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "messages/log.h"
#include "messages/session.h"
#include "process/procoutcome.h"

// Decides why an export or import must stop, wakes the threads that wait when it does, and turns
// its counters into progress text, closing messages and an activity record. A cancel goes through
// XiParms::cancel() to the registered hooks, while working code asks whyStop(). The threads share
// the atomic counters, and one mutex guards the list of hooks. The reports take the final result
// code apart from the counters, because a run that ended with xiOk can still have left out files
// or definitions.
XiRc XiParms::whyStop() const
{
    if (!isCancelled()) return xiOk;
    return isInterrupted() && isRestartable && !isImport ? xiSuspended : xiCancelled;
}

// Runs the routines while it holds the mutex, so a hook cannot be destroyed in the middle of its
// call. The routines should be short, because creating or removing a hook of the same XiParms
// waits until all of them have returned.
void XiParms::cancel()
{
    const Locked lock(mutex);
    for (const XiCancelHook* const wake : wakes) wake->routine();
}

XiCancelHook::XiCancelHook(XiParms& parms, std::function<void()> routine) : parms(parms), routine(std::move(routine))
{
    // Registration and the check below happen under one lock. A cancel that came before the hook
    // existed did not find it in the list, so the constructor calls the routine itself. A routine
    // must bear more than one call: a cancel() that follows calls it again.
    const Locked lock(parms.mutex);
    parms.wakes.push_back(this);
    // The parameter of the same name was moved from, so only the member holds the routine.
    if (parms.whyStop() != xiOk) this->routine();
}

XiCancelHook::~XiCancelHook()
{
    // Waits for a cancel() that is running. After this the routine is not called again, and what
    // it refers to may go away.
    const Locked lock(parms.mutex);
    std::erase(parms.wakes, this);
}

// ---- Progress ------------------------------------------------------------------------------------------------------

namespace
{
struct Counted {
    XiCount what;
    Message<Int> now;
    // Number 0 means no closing message of its own: xiTellSummary reports filespaces, archives and
    // backups together in one line.
    Message<Text, UInt> inTheEnd{0};
};
constexpr Counted counted[] = {
    {xiDomains, RESP_COUNT_DOMAINS, XI_DOMAINS_MOVED},
    {xiPolicySets, RESP_COUNT_SETS, XI_POLICY_SETS_MOVED},
    {xiMgmtClasses, RESP_COUNT_CLASSES, XI_MGMTCLASSES_MOVED},
    {xiCopyGroups, RESP_COUNT_COPYGROUPS, XI_COPYGROUPS_MOVED},
    {xiSchedules, RESP_COUNT_SCHEDULES, XI_SCHEDULES_MOVED},
    {xiAdmins, RESP_COUNT_ADMINS, XI_ADMINS_MOVED},
    {xiOptionSets, RESP_COUNT_OPTIONSETS, XI_OPTSET_DEFS_MOVED},
    {xiNodes, RESP_COUNT_NODES, XI_NODE_DEFS_MOVED},
    {xiFilespaces, RESP_COUNT_FILESPACES},
    {xiArchives, RESP_COUNT_ARCHIVE},
    {xiBackups, RESP_COUNT_BACKUP},
};
} // namespace

std::string XiParms::text()
{
    // Only an export that can be restarted shows its identifier, and it stays in front even when
    // the rest gives way to the suspended or cancelled status.
    std::string text = isRestartable && !isImport ? outGetMsgText(XI_STATUS_IDENTIFIER, identifier) + " " : "";
    if (const XiRc why = whyStop())
        return text + outGetMsgText(why == xiSuspended ? XI_STATUS_SUSPEND : XI_STATUS_CANCEL);
    text += outGetMsgText(XI_STATUS_HEADER) + " ";
    // Counts of zero are left out to keep the text short, but the number of errors below is given
    // even when it is 0.
    for (const Counted& one : counted)
        if (const auto count = static_cast<int>(counts[one.what])) text += outGetMsgText(one.now, count);
    if (bytes) text += outGetMsgText(RESP_BYTES_MOVED, bytes.load()) + " ";
    return text + outGetMsgText(RESP_COUNT_ERRORS, static_cast<int>(counts[xiErrors]));
}

// ---- Final reports -------------------------------------------------------------------------------------------------

namespace
{
struct Amount { // in the smallest unit in which the number fits into 32 bits
    explicit Amount(std::uint64_t bytes) : number(bytes)
    {
        // 5,000,000,000 bytes exceed 4,294,967,295, so they become 4,882,812 with unit 1,
        // kilobytes; the remainder is dropped. The limit keeps unit within the five messages of
        // the callers' tables. Even the largest 64-bit number fits by then, as about 16.7 million
        // terabytes.
        for (; number > UINT32_MAX && unit < 4; unit++) number /= 1024;
    }
    std::uint64_t number;
    std::size_t unit = 0;
};
} // namespace

static void tellBytes(const XiParms& parms)
{
    // Indexed by Amount::unit, so the order must stay from bytes up to terabytes.
    static constexpr Message<Text, UInt> units[] = {XI_OP_BYTES_DATA, XI_OP_KBYTES_DATA, XI_OP_MBYTES_DATA,
                                                    XI_OP_GBYTES_DATA, XI_OP_TBYTES_DATA};
    const Amount amount(parms.bytes);
    outMsgf(units[amount.unit], parms.command, amount.number);
}

static void tellOutcome(const XiParms& parms, XiRc rc, Message<> outcome)
{
    struct Row {
        XiRc rc;
        Message<Text> preview, real;
    };
    static constexpr Row rows[] = {
        {xiTooNew, XI_OP_PREV_VERSION, XI_OP_VERSION},
        {xiTxnFailed, XI_OP_PREV_TXN_FAILURE, XI_OP_TXN_FAILURE},
        {xiNotAuthorized, XI_OP_PREV_AUTH_FAILURE, XI_OP_AUTH_FAILURE},
        {xiCancelled, XI_OP_PREV_CANCELLED, XI_OP_CANCELLED},
        {xiSessionLost, XI_OP_PREV_ABORTED, XI_OP_ABORTED},
        {xiStreamFailed, XI_OP_PREV_BITFILE_FAILURE, XI_OP_BITFILE_FAILURE},
        {xiProtocol, XI_OP_PREV_PROTOCOL_ERROR, XI_OP_PROTOCOL_ERROR},
        {xiNoMemory, XI_OP_PREV_NO_MEMORY, XI_OP_NO_MEMORY},
        {xiShreddable, XI_OP_PREV_SHREDDABLE_FAILURE, XI_OP_SHREDDABLE_FAILURE},
    };
    if (!rc && parms.preview) return outMsgf(XI_OP_PREV_COMPLETE, parms.command);
    if (!rc) return outMsgf(XI_OP_COMPLETE, parms.command, outcome);
    // A suspension has no row in the table, so it must be handled before the search. whyStop()
    // gives xiSuspended only for exports; for an import this result means that the source was
    // suspended.
    if (rc == xiSuspended && !parms.isImport) return outMsgf(XI_OP_SUSPENDED, parms.command, outcome);
    if (rc == xiSuspended)
        return outMsgf(XI_SOURCE_SUSPENDED, static_cast<int>(pkGetThreadContext().process), parms.command);
    for (const Row& row : rows)
        if (row.rc == rc) return outMsgf(parms.preview ? row.preview : row.real, parms.command);
    // Results without a row end here, such as xiInternal and xiRefused.
    outMsgf(parms.preview ? XI_OP_PREV_INTERNAL_ERROR : XI_OP_INTERNAL_ERROR, parms.command);
}

void xiTellSummary(const XiParms& parms, XiRc rc)
{
    const auto& counts = parms.counts;
    const std::uint32_t failed = counts[xiFailedArchives] + counts[xiFailedBackups] + counts[xiFailedSpaceManaged];
    // With rc xiOk and one failed archive, the message still says that the command has completed,
    // but with the outcome "incomplete". Errors in definitions have the same effect through
    // lacksAny().
    tellOutcome(parms, rc, failed || parms.lacksAny() ? RESP_PROC_INCOMPLETE : RESP_PROC_SUCCESS);
    for (const Counted& one : counted)
        if (one.inTheEnd.number && counts[one.what]) outMsgf(one.inTheEnd, parms.command, counts[one.what].load());
    if (parms.fileData != XiFileData::none) // also when nothing has come
        outMsgf(XI_FILEDATA_MOVED, parms.command, counts[xiFilespaces].load(), counts[xiArchives].load(),
                counts[xiBackups].load(), counts[xiSpaceManaged].load());
    if (failed)
        outMsgf(XI_FILEDATA_SKIPPED, parms.command, counts[xiFailedArchives].load(), counts[xiFailedBackups].load(),
                counts[xiFailedSpaceManaged].load());
    if (!parms.usedVolumes.empty()) outMsgf(XI_VOLUMES_USED, parms.command, strJoin(parms.usedVolumes, ", "));
    if (counts[xiKnown]) outMsgf(XI_FILES_KNOWN, parms.command, counts[xiKnown].load());
    if (!parms.renamed.empty()) outMsgf(XI_FS_RENAMED, parms.command, strJoin(parms.renamed, ", "));
    tellBytes(parms);
    if (counts[xiErrors]) outMsgf(XI_OP_ERRORS, parms.command, counts[xiErrors].load());
}

// Reports the sums kept in the session of a restartable export, next to what xiTellSummary takes
// from the counters in parms.
void xiTellTotals(const XiParms& parms, XiRc rc, const ExportSession& totals)
{
    static constexpr Message<UInt> units[] = {XI_RESTRT_OP_BYTES_DATA, XI_RESTRT_OP_KBYTES_DATA,
                                              XI_RESTRT_OP_MBYTES_DATA, XI_RESTRT_OP_GBYTES_DATA,
                                              XI_RESTRT_OP_TBYTES_DATA};
    const std::uint32_t failed = totals.failedArchives + totals.failedBackups + totals.failedSpaceManaged;
    const Message<> outcome = failed || parms.lacksAny() ? RESP_PROC_INCOMPLETE : RESP_PROC_SUCCESS;
    outMsgf(XI_RESTART_OP_SUMMARY, parms.command, parms.identifier);
    // Results other than success and suspension get no outcome line here, only the summary line
    // and the amounts.
    if (!rc) outMsgf(XI_RESTRT_OP_COMPLETE, parms.identifier, outcome);
    if (rc == xiSuspended) outMsgf(XI_RESTRT_OP_SUSPENDED, parms.identifier, outcome);
    if (totals.filespaces)
        outMsgf(XI_RESTRT_FILEDATA_MOVED, totals.filespaces, totals.archives, totals.backups, totals.spaceManaged);
    if (failed)
        outMsgf(XI_RESTRT_FILEDATA_SKIPPED, totals.failedArchives, totals.failedBackups, totals.failedSpaceManaged);
    const Amount amount(totals.bytes);
    outMsgf(units[amount.unit], amount.number);
    if (totals.errors) outMsgf(XI_RESTRT_OP_ERRORS, totals.errors);
}

bool xiTellOutcome(const XiParms& parms, XiRc rc)
{
    if (rc == xiSuspended) procSetOutcome(outGetMsgText(RESP_PROC_SUSPENDED));
    // Looks at isIncomplete alone: errors in definitions make the answer below false without
    // setting this outcome text.
    if (!rc && parms.isIncomplete) procSetOutcome(outGetMsgText(RESP_PROC_MISSING_FILES));
    // A suspension counts as a good end, since the export can go on later. With xiOk, the answer
    // is true only if no files or definitions are lacking.
    return rc ? rc == xiSuspended : !parms.lacksAny();
}

void xiNoteActivity(const XiParms& parms, XiRc rc)
{
    ActivitySummary summary;
    summary.start = parms.started;
    summary.number = pkGetThreadContext().process;
    summary.activity = parms.isImport ? "IMPORT" : "EXPORT";
    // XiParms::count() adds only the kinds before xiFailedArchives to items, so failed files are
    // not in it. With 10 items and 2 failed files, examined becomes 12.
    summary.affected = parms.items;
    for (const XiCount one : {xiFailedArchives, xiFailedBackups, xiFailedSpaceManaged})
        summary.failed += parms.counts[one];
    summary.examined = summary.affected + summary.failed;
    summary.bytes = parms.bytes;
    summary.processes = 1;
    // The exact opposite of what xiTellOutcome returns for the same parms and rc; change both
    // together.
    summary.hasFailed = rc ? rc != xiSuspended : parms.lacksAny();
    // The record gets one volume, so only the first of those used is noted.
    if (!parms.usedVolumes.empty()) summary.volume = parms.usedVolumes.front();
    admInsertActivitySummary(summary);
}

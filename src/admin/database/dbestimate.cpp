// ESTIMATE DBREORGSTATS reads the leaf pages of the tables. Only one estimate is made at a time.
#include "admin/database/dbestimate.h"

#include "accounts/attributes.h"
#include "command/change.h"
#include "db/buf.h"
#include "db/tbestimate.h"
#include "messages/admin.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "platform/point.h"

// ---- The last estimate ---------------------------------------------------------------------------------------------

static constexpr const char* estimateKey = "DBREORG_ESTIMATE";

// Reads the columns in the order in which keep() writes them: key, megabytes, date. A failed read
// also gives null, just as if there were no estimate.
std::optional<ReorgEstimate> admGetReorgEstimate()
{
    TmTxn txn(HERE);
    TbRow row;
    if (admReadAttribute(txn, estimateKey, row) != tbOk) return std::nullopt;
    return ReorgEstimate{static_cast<std::uint32_t>(row[1].number()), row[2].date()};
}

static bool keep(const ReorgEstimate& estimate)
{
    TmTxn txn(HERE);
    const TbColValue row[] = {estimateKey, estimate.megabytes, estimate.made};
    return admReplaceAttribute(txn, row) == tbOk && txn.end() == tmOk;
}

// ---- The process ---------------------------------------------------------------------------------------------------

static std::atomic<bool> isRunning;

namespace
{
// Holds the claim to be the only estimate. The destructor gives it up too, so a process that could
// not be started does not block later estimates.
struct EstimateStatus : TbEstimateStatus {
    ~EstimateStatus() override { leave(); }
    // The exchange tests and sets in one step: of two commands at the same time, only one sees
    // false and enters.
    bool enter() { return isOnlyOne = !isRunning.exchange(true); }
    void leave()
    {
        // Only the object that has entered clears the flag, and only once. Otherwise a refused
        // command, or the destructor after an earlier leave(), could clear the flag of another
        // estimate.
        if (std::exchange(isOnlyOne, false)) isRunning = false;
    }
    std::string text() override
    {
        if (isCancelled()) return outGetMsgText(DBESTREORG_CANCEL_PENDING);
        return outGetMsgText(DBESTREORG_STATUS, tablesDone.load(), tables.load(), items.load());
    }

private:
    bool isOnlyOne = false;
};
} // namespace

static bool estimate(EstimateStatus& status)
{
    (void)POINT("adm.estimate.begins");
    TbReorgEstimate found;
    const bool isWhole = tbEstimateReorg(status, found);
    bufResetStats(); // reading so many pages has distorted the statistics
    outMsgf(RESET_BUFPOOL_SUCCESSFUL);
    const auto megabytes = static_cast<std::uint32_t>(found.savedMegabytes());
    // A partial result is not stored, so the last completed estimate stays.
    const bool isKept = isWhole && keep({megabytes, localDate()});
    if (isKept)
        outTextLogf(procListener(), DBESTREORG_PROC_ENDED, megabytes);
    else
        outTextLogf(procListener(), DBESTREORG_PROC_ENDED_WITH_FAILURES, pkGetThreadContext().process,
                    status.items.load());
    // Not left to the destructor: the command or others may still share the status, and a new
    // estimate would be refused until then.
    status.leave();
    return isKept;
}

static AdmRc estimateReorganization(AdmCmdDesc& cmd)
{
    bool waits = false;
    // Both names set the same variable.
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FOREGROUND", aYesNo(waits)}, {"WAIT", aYesNo(waits)}})) return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    const auto status = std::make_shared<EstimateStatus>();
    if (!status->enter()) return admTell(cmd, RC_INUSE, DBESTREORG_PROC_ALREADY_RUNNING);
    const auto work = [](ProcStatus& own) { return estimate(static_cast<EstimateStatus&>(own)); };
    ProcessNumber process = 0;
    const ProcRc failed = procBeginProcess("ESTIMATE DBREORG", status, work, &process, waits ? cmd.out : nullptr);
    // After waiting, the reply about the process is the final one. The message that it has started
    // is only for the background.
    if (const AdmRc rc = admReplyProcess(cmd, failed); rc || waits) return rc;
    return admTell(cmd, RC_OK, DBESTREORG_PROC_STARTED, process);
}

static const AdmCommands commands{{"ESTIMATE DBREORGSTATS", estimateReorganization},
                                  {"SHOW DBREORGSTATS", estimateReorganization}};

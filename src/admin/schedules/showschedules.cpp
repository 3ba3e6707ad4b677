// SHOW commands for the scheduler's plan and settings.
#include "accounts/accounts.h"
#include "command/change.h"
#include "output/format.h"
#include "output/stream.h"
#include "schedule/csmanager.h"
#include "schedule/cssettings.h"

// Shows the scheduler's planned windows and its settings without changing them. SHOW PENDING scans
// the planned entries in its own transaction and turns node ids into names through a helper, which
// shows an id missing from the directory in brackets, such as (17). SHOW CSVARS prints from one
// copy of the settings.
static std::string nodeName(std::uint32_t id)
{
    if (id == csServerNode) return csServerNodeName;
    const auto node = nodeDirectory.find(id);
    return node ? node->name : "(" + std::to_string(id) + ")";
}

static AdmRc showPending(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    TmTxn txn(HERE);
    TbRc rc;
    int count = 0;
    // The scan reports through rc, which is read only after the loop. If it fails midway, the
    // windows found so far and their count are already printed, and the reply then carries the
    // error.
    for (const PendingEntry& entry : pendingEntries.scan(txn, rc)) {
        outPrintf(cmd.out, "%s %s, node %s: from %s to %s%s~", entry.domain.c_str(), entry.schedule.c_str(),
                  nodeName(entry.node).c_str(), dateTimeStr(entry.start).c_str(), dateTimeStr(entry.deadline).c_str(),
                  entry.unreported ? ", the one before has not told its end" : "");
        count++;
    }
    outPrintf(cmd.out, "%d windows are planned; the scheduler %s.~", count, csIsManagerActive() ? "runs" : "rests");
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc showScheduler(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const SchedulerSettings settings = csGetSettings();
    outPrintf(cmd.out, "The scheduler %s.~  Mode: %s~  Sessions: at most %d (%d %%)~  Randomize: %d %%~",
              csIsManagerActive() ? "runs" : "rests", csModeText(settings.mode), csMostSessions(),
              settings.sessionsPercent, settings.randomizePercent);
    outPrintf(cmd.out, "  Events are kept for %d days; the older ones were deleted up to %s~", settings.eventDays,
              dateTimeStr(settings.eventsDeletedBefore).c_str());
    return RC_OK;
}

static const AdmCommands commands{{"SHOW PENDING", showPending}, {"SHOW CSVARS", showScheduler}};

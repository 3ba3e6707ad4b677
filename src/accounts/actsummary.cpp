#include "accounts/actsummary.h"

#include "accounts/settings.h"
#include "db/datedrows.h"
#include "messages/command.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "process/scheduled.h"

void admInsertActivitySummary(ActivitySummary summary)
{
    if (admGetSettings().summaryRetentionDays == 0) return;
    if (summary.end.isNone()) summary.end = localDate();
    if (summary.schedule.empty()) summary.schedule = Scheduled::by().schedule;
    TmTxn txn(HERE);
    if (!txn) return outMsgf(DIAG_TXN_FAILED, HERE);
    const TbRc rc = tbInsertDated(txn, activitySummaries, summary, &ActivitySummary::start);
    if (rc == tbNoDbSpace) return outMsgf(ADM_NO_DB_SPACE, activitySummaries.name);
    if (rc == tbNoLogSpace) return outMsgf(ADM_NO_LOG_SPACE, activitySummaries.name);
    if (rc) return tbTell(HERE, rc);
    const std::string number = tmFormatTsn(tmGetTsn(txn));
    if (txn.end() != tmOk) outMsgf(DIAG_TXN_INTERNAL_ERROR, HERE, number);
}

TbRc admGetActivitySummary(std::uint32_t number, Date start, ActivitySummary& summary)
{
    TmTxn txn(HERE);
    TbRc rc;
    for (const ActivitySummary& row : activitySummaries.scan(txn, rc, start)) {
        if (row.number != number) continue;
        summary = row;
        return tbOk;
    }
    return rc ? rc : tbNotFound;
}

// Compares the machine's clock with the counted time. The row DATE_CHECK keeps two dates for the next start: the last
// confirmed date, in GMT, and the date that was noted last, in local time.
#include "accounts/serverdate.h"

#include "accounts/accounts_private.h"
#include "db/table.h"
#include "kernel/serverstate.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

static constexpr const char* notedKey = "DATE_CHECK";
static constexpr int localColumn = 3, gmtColumn = 4;

static constexpr std::int64_t hour = 3600, day = 24 * hour, longestHalt = 27 * day, withoutLimit = INT64_MAX;

namespace
{
struct RightDate {
    PkMutex mutex{"right date"};
    Date gmt GUARDED_BY(mutex) = gmtDate();
    std::int64_t passed GUARDED_BY(mutex) = clockPassedSeconds(); // the machine's uptime at the date `gmt`
    // The limits in seconds by which the clock may be behind or ahead of the counted time.
    std::int64_t mostBehind GUARDED_BY(mutex) = withoutLimit, mostAhead GUARDED_BY(mutex) = withoutLimit;
};
} // namespace

static RightDate right;

static void setRight(Date gmt, std::int64_t mostBehind, std::int64_t mostAhead) REQUIRES(right.mutex)
{
    right.gmt = gmt;
    right.passed = clockPassedSeconds();
    right.mostBehind = mostBehind;
    right.mostAhead = mostAhead;
}

static std::int64_t secondsAhead() REQUIRES(right.mutex)
{
    return secondsFromTo(right.gmt, gmtDate()) - (clockPassedSeconds() - right.passed);
}

bool admCheckServerDate()
{
    if (isStorageAgent()) return true; // its server checks the date
    const Locked lock(right.mutex);
    const std::int64_t ahead = secondsAhead();
    return ahead >= -right.mostBehind && ahead <= right.mostAhead;
}

bool admIsDateBehind()
{
    if (admCheckServerDate()) return false;
    const Locked lock(right.mutex);
    return secondsAhead() < 0;
}

bool admHasCome(Date date) { return admCheckServerDate() && date <= localDate(); }

Date admGetCountedDate()
{
    const Locked lock(right.mutex);
    return addSeconds(localDate(), -secondsAhead());
}

std::string admBothDates()
{
    return outGetMsgText(ADM_BOTH_DATES, dateTimeStr(localDate()), dateTimeStr(admGetCountedDate()));
}

// ---- The row -------------------------------------------------------------------------------------------------------

static AdmAnswer note(int column, Date date)
{
    return admInTxn(HERE,
                    [=](TmTxnDesc* txn) { return admAnswerOfTable(admUpdateAttribute(txn, notedKey, column, date)); });
}

TbRc admLoadServerDate(TmTxnDesc* txn) // limits: confirmed date - 1 day, noted date + 27 days, less than any month
{
    Date local, gmt;
    TbRow row;
    if (const TbRc rc = admReadAttribute(txn, notedKey, row)) return rc;
    tbfield::set(local, row[localColumn]);
    tbfield::set(gmt, row[gmtColumn]);
    const Date latest = addSeconds(local, secondsFromTo(localDate(), gmtDate()));
    const Locked lock(right.mutex);
    setRight(latest, gmt.isNone() ? withoutLimit : secondsFromTo(gmt, latest) + day, longestHalt);
    return tbOk;
}

AdmAnswer admAcceptServerDate()
{
    const Date gmt = gmtDate();
    AdmAnswer answer = note(localColumn, localDate());
    if (!answer) answer = note(gmtColumn, gmt);
    if (answer) return answer;
    const Locked lock(right.mutex);
    setRight(gmt, day, day);
    return admOk;
}

// Notes the halt. Confirms the last right date if it is an hour old, for servers that never run for an hour.
void admNoteHalt()
{
    if (!admCheckServerDate()) return;
    Date last;
    {
        const Locked lock(right.mutex);
        last = right.gmt;
    }
    if (secondsFromTo(last, gmtDate()) >= hour) (void)note(gmtColumn, last);
    (void)note(localColumn, localDate());
}

void admWatchServerDate()
{
    if (isStorageAgent() || !admCheckServerDate()) return;
    {
        const Locked lock(right.mutex);
        if (clockPassedSeconds() - right.passed < hour) return;
    }
    if (const AdmAnswer answer = admAcceptServerDate())
        outDiagf(HERE, "The date could not be noted, result %d.", answer);
}

// A date looks wrong when it does not follow from one that was right: by what has passed since then, with some room for
// clocks that are set, and for a server that did not run. The last right one stands in a row of its own.
#include "command/admdate.h"

#include <atomic>

#include "command/adm_private.h"
#include "db/table.h"
#include "kernel/admavail.h"
#include "kernel/format.h"
#include "messages/command.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

static constexpr const char* notedKey = "DATE_CHECK";
static constexpr int localColumn = 3, gmtColumn = 4;

static constexpr std::int64_t hour = 3600; // as much as the clocks change in autumn
static constexpr int longestHaltDays = 30;

namespace
{
struct Moment {
    Date gmt{}; // none: nothing is known
    std::int64_t passed = 0;

    bool leadsTo(const Moment& later) const
    {
        const Date expected = AddSeconds(gmt, later.passed - passed);
        return gmt.isNone() ||
               (later.gmt >= AddSeconds(expected, -hour) && later.gmt <= AddDays(expected, longestHaltDays));
    }
};

struct KnownDates {
    pkMutex mutex{"known dates"};
    Moment atStart GUARDED_BY(mutex){}; // the server can have begun with a wrong clock
    Moment last GUARDED_BY(mutex){};
    Date noted GUARDED_BY(mutex){}; // in the database, in Greenwich time
};
} // namespace

static KnownDates known;

static Moment thisMoment() { return {GmtDate(), clockPassedSeconds()}; }

static void beginAt(Date gmt) // that is in the database
{
    clockOfProcess().hasRunUntil(SecondsFromTo({70, 1, 1}, gmt) * 1000);
    const Locked lock(known.mutex);
    known.atStart = known.last = {gmt, clockPassedSeconds()};
    known.noted = gmt;
}

// ---- The row -------------------------------------------------------------------------------------------------------

int admNoteServerDate(tmTxnDesc* txn)
{
    const Date local = LocalDate(), gmt = GmtDate();
    const int rc = admUpdateAttribute(txn, notedKey, localColumn, local);
    return rc ? rc : admUpdateAttribute(txn, notedKey, gmtColumn, gmt);
}

int admLoadServerDate(tmTxnDesc* txn)
{
    Date local, gmt;
    tbRow row;
    if (const int rc = admReadAttribute(txn, notedKey, row)) return rc;
    tbfield::set(local, row[localColumn]);
    tbfield::set(gmt, row[gmtColumn]);
    if (gmt.isNone()) gmt = AddSeconds(local, SecondsFromTo(LocalDate(), GmtDate())); // by an older server
    beginAt(gmt);
    return 0;
}

Date admGetNotedDate()
{
    if (isStorageAgent()) return admGetStartDate();
    Date local;
    const AdmAnswer answer = admInTxn(HERE, [&local](tmTxnDesc* txn) {
        tbRow row;
        const int rc = admReadAttribute(txn, notedKey, row);
        if (!rc) tbfield::set(local, row[localColumn]);
        return admAnswerOfTable(rc);
    });
    return answer ? noDate : local;
}

// ---- Is it right? --------------------------------------------------------------------------------------------------

static bool isSound(const Moment& now) REQUIRES(known.mutex)
{
    return known.last.leadsTo(now) || known.atStart.leadsTo(now);
}

bool admCheckServerDate()
{
    if (isStorageAgent()) return true; // it has the clock of its server, which looks itself
    Moment now = thisMoment();
    const Locked lock(known.mutex);
    if (!isSound(now)) {
        const std::int64_t leapt = clockOfProcess().leapMs() / 1000;
        now.gmt = AddSeconds(now.gmt, leapt);
        if (!leapt || !isSound(now)) return false;
        clockOfProcess().follow(); // the machine's clock is right again
    }
    known.last = now;
    return true;
}

AdmAnswer admAcceptServerDate()
{
    clockOfProcess().follow();
    const Date now = GmtDate();
    const AdmAnswer answer = admInTxn(HERE, [](tmTxnDesc* txn) { return admAnswerOfTable(admNoteServerDate(txn)); });
    if (!answer) beginAt(now);
    return answer;
}

bool admHasCome(Date date) { return admCheckServerDate() && date <= LocalDate(); }

// ---- Looking after it ----------------------------------------------------------------------------------------------

static void noteDate(bool halts)
{
    const Date now = GmtDate();
    {
        const Locked lock(known.mutex);
        const bool hasLasted = clockPassedSeconds() - known.atStart.passed >= hour; // else it may be wrong yet
        if (SecondsBetween(now, known.noted) <= hour || (!hasLasted && !halts)) return;
    }
    const AdmAnswer answer = admInTxn(HERE, [](tmTxnDesc* txn) { return admAnswerOfTable(admNoteServerDate(txn)); });
    if (answer) return outDiagf(HERE, "The date could not be noted, result %d.", answer);
    const Locked lock(known.mutex);
    known.noted = now;
}

void admWatchServerDate(bool halts)
{
    static std::atomic<bool> hasLeapt{false};
    const Date own = LocalDate();
    const std::int64_t seconds = clockOfProcess().leapMs() / 1000;
    const bool hadLeapt = hasLeapt.exchange(seconds != 0);
    if (seconds && !hadLeapt) outMsgf(ADM_CLOCK_LEAPT, DateTimeStr(AddSeconds(own, seconds)), DateTimeStr(own));
    if (hadLeapt && !seconds) outMsgf(ADM_CLOCK_AGREES, DateTimeStr(own));
    if (!isStorageAgent() && admCheckServerDate()) noteDate(halts);
}

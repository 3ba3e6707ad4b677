// The date that was seen last stands in a row of its own. A server that runs asks at least once a day, so a sound clock
// never comes near the limits.
#include "command/admdate.h"

#include "command/adm_private.h"
#include "db/table.h"
#include "kernel/admavail.h"
#include "output/outmsg.h"

static constexpr const char* notedKey = "DATE_CHECK";
static constexpr int localColumn = 3, gmtColumn = 4;

namespace
{
struct NotedDate {
    Date local{}, gmt{}; // gmt: none when a server has noted it that knew only the local one
    bool hasGmt() const { return !gmt.isNone(); }
};
} // namespace

static AdmAnswer readNoted(tmTxnDesc* txn, NotedDate& noted)
{
    tbRow row;
    const int rc = admReadAttribute(txn, notedKey, row);
    if (!rc) tbfield::set(noted.local, row[localColumn]);
    if (!rc) tbfield::set(noted.gmt, row[gmtColumn]);
    return admAnswerOfTable(rc);
}

int admNoteServerDate(tmTxnDesc* txn)
{
    const Date local = LocalDate(), gmt = GmtDate();
    const int rc = admUpdateAttribute(txn, notedKey, localColumn, local);
    return rc ? rc : admUpdateAttribute(txn, notedKey, gmtColumn, gmt);
}

bool admCheckServerDate()
{
    static constexpr std::int64_t hour = 3600; // as much as the clocks change in autumn
    static constexpr int longestHaltDays = 30;
    if (isStorageAgent()) return true; // it has the clock of its server, which looks itself
    bool isSound = false;
    const AdmAnswer answer = admInTxn(HERE, [&isSound](tmTxnDesc* txn) {
        NotedDate noted;
        if (const AdmAnswer failed = readNoted(txn, noted)) return failed;
        const Date now = noted.hasGmt() ? GmtDate() : LocalDate(), last = noted.hasGmt() ? noted.gmt : noted.local;
        isSound = now >= AddSeconds(last, -hour) && now <= AddDays(last, longestHaltDays);
        const bool isNews = !noted.hasGmt() || now > AddSeconds(last, hour);
        return isSound && isNews ? admAnswerOfTable(admNoteServerDate(txn)) : admOk;
    });
    if (answer) outDiagf(HERE, "The date could not be checked or noted, result %d.", answer);
    return isSound;
}

AdmAnswer admAcceptServerDate()
{
    return admInTxn(HERE, [](tmTxnDesc* txn) { return admAnswerOfTable(admNoteServerDate(txn)); });
}

Date admGetNotedDate()
{
    if (isStorageAgent()) return admGetStartDate();
    NotedDate noted;
    const AdmAnswer answer = admInTxn(HERE, [&noted](tmTxnDesc* txn) { return readNoted(txn, noted); });
    return answer ? noDate : noted.local;
}

// The date that was seen last stands in a row of its own. A server that runs asks at least once a day, so a sound clock
// never comes near the limits.
#include "command/admdate.h"

#include "command/adm_private.h"
#include "db/table.h"
#include "kernel/admavail.h"
#include "output/outmsg.h"

static constexpr const char* notedKey = "DATE_CHECK";
static constexpr int notedColumn = 3;

static AdmAnswer readNoted(tmTxnDesc* txn, Date& noted)
{
    tbRow row;
    const int rc = admReadAttribute(txn, notedKey, row);
    if (!rc) tbfield::set(noted, row[notedColumn]);
    return admAnswerOfTable(rc);
}

static AdmAnswer note(tmTxnDesc* txn, Date date)
{
    return admAnswerOfTable(admUpdateAttribute(txn, notedKey, notedColumn, tbfield::get(date)));
}

bool admCheckServerDate()
{
    static constexpr std::int64_t hour = 3600; // as much as the clocks change in autumn
    static constexpr int longestHaltDays = 30;
    if (isStorageAgent()) return true; // it has the clock of its server, which looks itself
    bool isSound = false;
    const AdmAnswer answer = admInTxn(HERE, [&isSound](tmTxnDesc* txn) {
        Date noted;
        if (const AdmAnswer failed = readNoted(txn, noted)) return failed;
        const Date now = LocalDate();
        isSound = now >= AddSeconds(noted, -hour) && now <= AddDays(noted, longestHaltDays);
        return isSound && now > AddSeconds(noted, hour) ? note(txn, now) : admOk;
    });
    if (answer) outDiagf(HERE, "The date could not be checked or noted, result %d.", answer);
    return isSound;
}

AdmAnswer admAcceptServerDate()
{
    return admInTxn(HERE, [](tmTxnDesc* txn) { return note(txn, LocalDate()); });
}

Date admGetNotedDate()
{
    if (isStorageAgent()) return admGetStartDate();
    Date noted;
    const AdmAnswer answer = admInTxn(HERE, [&noted](tmTxnDesc* txn) { return readNoted(txn, noted); });
    return answer ? noDate : noted;
}

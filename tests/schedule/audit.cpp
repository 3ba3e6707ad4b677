// Damaged tables of the scheduler and of the configuration manager.
#include "accounts/accountsfixture.h"
#include "profiles/cc.h"
#include "profiles/ccaudit.h"
#include "schedule/csaudit.h"
#include "schedule/cstables.h"

namespace
{
using Damage = std::function<int(TmTxnDesc*)>;
// One step of a table-driven test: damage writes rows and returns 0 on success, and faults is the
// number that an audit without correction must then report. A case with 0 faults holds rows that
// the audit must accept.
struct Case {
    const char* name;
    int faults;
    Damage damage;
};

// Damages tables and audits them in turn. check takes the audit function and its cases, change
// commits one damage, and audit reduces the outcome to one number. The tables are not emptied
// between cases, so a later case can build on rows that an earlier one inserted.
class ScheduleAuditTest : public Administration
{
protected:
    static void change(const Damage& work)
    {
        TmTxn txn(HERE);
        ASSERT_EQ(work(txn), 0);
        ASSERT_EQ(txn.end(), 0);
    }
    static int audit(int (*run)(AuditControl&), bool fix) // number of faults left; -1: the audit failed
    {
        AuditControl control{.name = "AUDIT", .fix = fix, .detail = true};
        // An audit that failed gives -1, which no case expects, so it cannot pass for one that
        // found nothing.
        return run(control) ? -1 : control.faults;
    }
    static void check(int (*run)(AuditControl&), std::span<const Case> cases)
    {
        ASSERT_EQ(audit(run, true), 0); // the fixture has no settings yet
        for (const Case& one : cases) {
            SCOPED_TRACE(one.name);
            change(one.damage);
            // The order matters: the first pass counts without correcting, the second corrects,
            // and the third shows that the correction has reached the tables and not just the
            // counter.
            EXPECT_EQ(audit(run, false), one.faults);
            EXPECT_EQ(audit(run, true), 0);
            EXPECT_EQ(audit(run, false), 0);
        }
    }
};
} // namespace

static DaySet setOf(std::size_t bytes, std::initializer_list<unsigned> bits)
{
    // The length limits the bits: 2 bytes hold 16, enough for the months, and 8 hold 64, with room
    // for the last day as well as for the days by number.
    DaySet set(bytes, '\0');
    for (const unsigned bit : bits) csAdd(set, bit);
    return set;
}

static TbRc insertSets(TmTxnDesc* txn, Schedule schedule)
{
    schedule.period = 0;
    schedule.periodUnits = TimeUnit::bySets;
    schedule.dayOfWeek = csDaysBySets;
    const DaySet february = setOf(2, {2}), weekdays = setOf(2, {csOnWeekdays}), monday = setOf(2, {csSun + 1});
    const DaySet the30th = setOf(8, {csLastDay + 30}), theLast = setOf(8, {csLastDay});
    TbRc rc = tbOk;
    // One row serves for five schedules; each call sets the name and the four sets anew, so
    // nothing is left over from the call before. After a failed insert the later calls do nothing,
    // and insertSets returns that first error.
    const auto add = [&](const char* name, DaySet months, DaySet days, DaySet weeks, DaySet daysOfWeek) {
        schedule.name = name;
        schedule.months = months;
        schedule.daysOfMonth = days;
        schedule.weeksOfMonth = weeks;
        schedule.daysOfWeek = daysOfWeek;
        if (!rc) rc = schedules.insert(txn, schedule);
    };
    add("ENDOFWINTER", february, theLast, csAnyOf(1), csAnyOf(2));
    add("FIRSTWORKDAY", csAnyOf(2), csAnyOf(8), setOf(1, {csFirstWeek}), weekdays);
    // The case that uses these five rows expects three faults. The first two rows have shapes for
    // which cswindow.cpp expects windows; February has no 30th, so this one can have none.
    add("NEVER", february, the30th, csAnyOf(1), csAnyOf(2));
    add("COUNTEDTWICE", csAnyOf(2), theLast, csAnyOf(1), monday);
    add("WHICHWORKDAY", csAnyOf(2), csAnyOf(8), setOf(1, {csFirstWeek, csLastWeek}), weekdays);
    return rc;
}

TEST_F(ScheduleAuditTest, FindsAndCorrectsSchedules)
{
    const Date now = localDate();
    // In order as it stands: the cases copy it and change single fields, and one of the
    // associations below refers to it.
    const Schedule good{.domain = csServerDomain, .name = "GOOD", .start = now, .changed = now, .changedBy = "ANN"};
    const Case cases[] = {{"nothing", 0, [&](TmTxnDesc* txn) { return schedules.insert(txn, good); }},
                          {"a schedule without its domain, which a node has", 1,
                           [&](TmTxnDesc* txn) {
                               Schedule lost = good;
                               lost.domain = "GONE";
                               return schedules.insert(txn, lost);
                           }},
                          {"values that no command takes", 1,
                           [&](TmTxnDesc* txn) {
                               Schedule odd = good;
                               odd.name = "ODD";
                               // Three bad fields in one row are expected to count as one fault.
                               // The cast is needed because 77 has to get past the type of the
                               // field.
                               odd.priority = 11;
                               odd.dayOfWeek = 55;
                               odd.periodUnits = static_cast<TimeUnit>(77);
                               return schedules.insert(txn, odd);
                           }},
                          {"associations of nothing, and of a node with the server's command", 2,
                           [&](TmTxnDesc* txn) {
                               // The first association names a schedule that does not exist. The
                               // second names GOOD, which the first case inserted, so its fault is
                               // that a node is paired with a schedule of the server's own domain.
                               const TbRc rc = associations.insert(txn, {"GONE", "LOST", 1, now, "ANN"});
                               return rc ? rc : associations.insert(txn, {csServerDomain, "GOOD", 5, now, "ANN"});
                           }},
                          {"a window and a period of seconds", 0,
                           [&](TmTxnDesc* txn) {
                               Schedule often = good;
                               often.name = "OFTEN";
                               often.duration = 20;
                               often.period = 30;
                               often.durationUnits = often.periodUnits = TimeUnit::seconds;
                               return schedules.insert(txn, often);
                           }},
                          {"a window that is longer than its period", 1,
                           [&](TmTxnDesc* txn) {
                               Schedule longer = good;
                               longer.name = "LONGER";
                               // The duration of a new Schedule is counted in hours, so this is
                               // one hour more than a day.
                               longer.duration = 25;
                               return schedules.insert(txn, longer);
                           }},
                          {"sets that do not fit", 3, [&](TmTxnDesc* txn) { return insertSets(txn, good); }},
                          {"an address of no node, and an event, which is no damage", 1,
                           [&](TmTxnDesc* txn) {
                               // The event names node 99 too, yet the one fault expected is that
                               // of the address inserted after it.
                               const TbRc rc = scheduleEvents.insert(
                                   txn, {.node = 99, .domain = "D", .schedule = "S", .start = now});
                               return rc ? rc : promptAddresses.insert(txn, {99});
                           }},
                          {"a setting out of its range", 1, [](TmTxnDesc* txn) {
                               SchedulerSettings row;
                               row.queryHours = 0;
                               return schedulerSettings.replace(txn, row);
                           }}};
    check(csAudit, cases);
}

TEST_F(ScheduleAuditTest, FindsAndCorrectsProfiles)
{
    const Case cases[] = {{"a profile of a server that manages none, and has no settings", 2,
                           [](TmTxnDesc* txn) { return profiles.insert(txn, {}); }},
                          {"a profile with an object that does not exist", 1,
                           [](TmTxnDesc* txn) {
                               // The server becomes a manager first, so that the profile itself is
                               // in order and the missing script GONE is the one fault.
                               TbRc rc = ccWriteSettings(txn, [](CcSettings& row) { row.isManager = 1; });
                               if (!rc) rc = profiles.insert(txn, {.name = "P", .version = 3});
                               return rc ? rc : ccAddObject(txn, {ccLocalServer, "P", CcType::script, "GONE", 2});
                           }},
                          {"an object that only one of the two tables has", 1,
                           [](TmTxnDesc* txn) {
                               return objectProfiles.insert(txn, {ccLocalServer, "X", CcType::script, "P"});
                           }},
                          {"a subscription that is newer than its profile", 1, [](TmTxnDesc* txn) {
                               const TbRc rc = profiles.insert(txn, {.manager = "BOSS", .name = "P", .version = 3});
                               // The subscription claims version 4 while the profile of BOSS is at
                               // 3.
                               return rc ? rc : subscriptions.insert(txn, {"BOSS", ccLocalServer, "P", 4});
                           }}};
    check(ccAudit, cases);
}

// Damaged tables of disaster recovery: the audit finds the faults and corrects them.
#include "drm/drmaudit.h"

#include "accounts/accountsfixture.h"
#include "drm/drm.h"

// Seeds the disaster recovery tables with one consistent set of records, damages them case by case
// and checks how many faults the audit counts and corrects. Setup, damage and the last look all go
// through change(), which commits one transaction for each call, so audit() works on committed
// tables. The cases share one database: each starts from what the correction of the case before it
// left.
class RecoveryAuditTest : public Administration
{
protected:
    RecoveryAuditTest()
    {
        change([](TmTxnDesc* txn) {
            Machine mail{.name = "MAIL", .id = 12};
            TbRc rc = machines.insert(txn, mail);
            if (!rc) rc = machineNames.insert(txn, {"MAIL", 12});
            if (!rc) rc = recoveryMedia.insert(txn, {.name = "DISC", .id = 3});
            if (!rc) rc = machineMedia.insert(txn, {12, 3});
            // The next ids lie just above those in use, 13 after machine 12 and 4 after medium 3;
            // a lower machine id would itself count as a fault, as a later case shows.
            if (!rc) rc = drmAttributes.insert(txn, {drmNextMachine, 1, std::uint64_t{13}});
            return rc ? rc : drmAttributes.insert(txn, {drmNextMedia, 1, std::uint64_t{4}});
        });
    }
    template <typename Work> void change(Work work)
    {
        TmTxn txn(HERE);
        // A failed ASSERT returns from change() only, before the commit; the test that called it
        // goes on.
        ASSERT_EQ(work(static_cast<TmTxnDesc*>(txn)), 0);
        ASSERT_EQ(txn.end(), 0);
    }
    static int audit(bool fix) // the number of faults left; -1: the audit failed
    {
        AuditControl control{.name = "AUDIT", .fix = fix, .detail = true};
        return drmAudit(control) ? -1 : control.faults;
    }
};

TEST_F(RecoveryAuditTest, FindsCorrectsAndThenFindsNothing)
{
    using Damage = std::function<int(TmTxnDesc*)>;
    struct {
        const char* name;
        int faults;
        Damage damage;
    } const cases[] = {
        {"nothing", 0, [](TmTxnDesc*) { return 0; }},
        {"a machine that cannot be found by its name", 1,
         [](TmTxnDesc* txn) { return machineNames.remove(txn, {"MAIL"}); }},
        {"a name that leads to another machine", 1,
         [](TmTxnDesc* txn) {
             return machineNames.replace(txn, {"MAIL", 7});
         }},
        {"a name without a machine", 1,
         [](TmTxnDesc* txn) {
             return machineNames.insert(txn, {"GHOST", 5});
         }},
        {"values that no command takes", 2,
         [](TmTxnDesc* txn) {
             // Priority 0 and a building of 17 characters are the two faults. Id 2 stays below the
             // next id 13 and the name is entered properly, so neither adds a third.
             Machine odd{.priority = 0, .building = std::string(17, 'B'), .name = "ODD", .id = 2};
             const TbRc rc = machines.insert(txn, odd);
             return rc ? rc : machineNames.insert(txn, {"ODD", 2});
         }},
        {"texts of no machine", 2,
         [](TmTxnDesc* txn) {
             const TbRc rc = machineCharacteristics.insert(txn, {99, 1, "x"});
             return rc ? rc : machineInstructions.insert(txn, {99, 1, "x"});
         }},
        {"ties to what does not exist", 3,
         [](TmTxnDesc* txn) {
             // Node 9999, medium 99 and machine 99 do not exist, while machine 12 and medium 3 do,
             // so each of the three ties has exactly one end missing.
             TbRc rc = machineNodes.insert(txn, {12, 9999});
             if (!rc) rc = machineMedia.insert(txn, {12, 99});
             return rc ? rc : machineMedia.insert(txn, {99, 3});
         }},
        {"ids that would be given again", 1,
         [](TmTxnDesc* txn) {
             // MAIL has id 12, so counting on from 3 would reach an id in use.
             return drmAttributes.replace(txn, {drmNextMachine, 1, std::uint64_t{3}});
         }},
        {"a setting that nobody knows", 1,
         [](TmTxnDesc* txn) {
             return drmAttributes.insert(txn, {"DRM.COLOUR", 1, std::string("red")});
         }},
    };
    for (const auto& [name, faults, damage] : cases) {
        SCOPED_TRACE(name);
        change(damage);
        EXPECT_EQ(audit(false), faults);
        EXPECT_EQ(audit(false), faults) << "it has changed something";
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(audit(false), 0);
    }
    change([](TmTxnDesc* txn) {
        Machine mail;
        const TbRc rc = drmFindMachine(txn, "MAIL", mail);
        EXPECT_EQ(mail.id, 12u) << "a sound machine stays as it is";
        return rc;
    });
}

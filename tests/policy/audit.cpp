// Damaged policy: the audit finds and repairs it.
#include "policy/pmaudit.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "policy/policy.h"

class PolicyAuditTest : public Administration
{
protected:
    // Changes the tables directly and commits, passing by the policy's own functions, which would
    // keep the rows consistent. The change returns 0 on success.
    template <typename Change> void damage(Change change)
    {
        TmTxn txn(HERE);
        ASSERT_EQ(change(static_cast<TmTxnDesc*>(txn)), 0);
        ASSERT_EQ(txn.end(), 0);
    }
    static int audit(bool fix, bool detail = true) // number of faults left; -1: the audit failed
    {
        AuditControl control{.name = "AUDIT", .fix = fix, .detail = detail};
        return pmAudit(control) ? -1 : control.faults;
    }
    // The row comes with its key filled in and returns with the other columns fetched.
    template <typename Row> static Row read(const Table<Row>& table, Row row)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(table.fetch(txn, row), 0);
        return row;
    }
};

// Each case damages the same server, and the next one starts from what the audit repaired. A fault
// left behind would therefore be counted in the following case too, and the order of the cases
// matters.
TEST_F(PolicyAuditTest, FindsCorrectsAndThenFindsNothing)
{
    const CopyGroup backup{"STANDARD", "STANDARD", "STANDARD"};
    const auto removeClass = [](TmTxnDesc* txn, const char* set) {
        return managementClasses.remove(txn, {"STANDARD", set, "STANDARD"});
    };
    using Damage = std::function<int(TmTxnDesc*)>;
    struct {
        const char* name;
        int faults;
        Damage damage;
    } const cases[] = {
        {"nothing", 0, [](TmTxnDesc*) { return 0; }},
        {"a domain that counts too many nodes", 1,
         [](TmTxnDesc* txn) {
             // Writes the named column alone; the domain has no nodes, so 7 is wrong.
             return policyDomains.update(txn, {.name = "STANDARD", .nodeCount = 7}, &PolicyDomain::nodeCount);
         }},
        {"a member that is no node, and was not counted", 2,
         [](TmTxnDesc* txn) {
             // Counts twice: node 99 does not exist, and the domain's number of nodes does not
             // include this row.
             return domainMembers.insert(txn, {99, "STANDARD"});
         }},
        {"sets and classes without a domain", 2,
         [](TmTxnDesc* txn) {
             return managementClasses.insert(txn, {"LOST", "SET", "STANDARD", 15, "", localDate(), "X"});
         }},
        {"a class that is gone", 1, [&](TmTxnDesc* txn) { return removeClass(txn, "STANDARD"); }},
        {"a copy group of an unknown type", 1,
         [&](TmTxnDesc* txn) {
             CopyGroup group = backup;
             TbRc rc = copyGroups.fetch(txn, group);
             // The type is part of the row's key, so the group is removed and inserted again
             // instead of updated.
             if (!rc) rc = copyGroups.remove(txn, group);
             group.type = static_cast<CopyType>(9);
             return rc ? rc : copyGroups.insert(txn, group);
         }},
        {"values out of range", 1,
         [&](TmTxnDesc* txn) {
             CopyGroup group = backup;
             group.versionsExisting = 0;
             return copyGroups.update(txn, group, &CopyGroup::versionsExisting);
         }},
        {"ids that would be given again", 1,
         [](TmTxnDesc* txn) {
             // Id 15 is in use, so counting on from 3 would reach it again.
             return policyAttributes.update(txn, {.nextClassId = 3}, &PolicyAttributes::nextClassId);
         }},
        {"an activation without a default class", 1,
         [](TmTxnDesc* txn) { return policyDomains.update(txn, {.name = "STANDARD"}, &PolicyDomain::defaultClass); }},
    };
    for (const auto& [name, faults, change] : cases) {
        SCOPED_TRACE(name);
        damage(change);
        // Without fix the audit just counts, and a second run has to find the same number. With
        // fix none may be left, and the last run confirms that the repair was stored.
        EXPECT_EQ(audit(false), faults);
        EXPECT_EQ(audit(false), faults) << "it has changed something";
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(audit(false), 0);
    }
}

// Both the row that ties the class name to its id and the counter for new ids are removed. The id
// 15 can still be found in the class's own row, and the counter follows from the highest id: 15 +
// 1 = 16.
TEST_F(PolicyAuditTest, AClassKeepsItsIdWhenTheListOfIdsIsLost)
{
    damage([](TmTxnDesc* txn) {
        const TbRc rc = classIds.remove(txn, {"STANDARD"});
        return rc ? rc : policyAttributes.remove(txn, {});
    });
    EXPECT_EQ(audit(true, false), 0);
    EXPECT_EQ(read(classIds, {"STANDARD"}).id, 15u);
    EXPECT_EQ(read(policyAttributes, {}).nextClassId, 16u);
    // Makes the server build its policy anew from the repaired tables.
    restart();
    EXPECT_TRUE(pmOpenDomain("STANDARD")->group(15, CopyType::backup));
}

// The policy of a new server, activations, the domains of nodes, and the form in which clients get their policy.
#include "policy/policy.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "kernel/bytes.h"
#include "policy/pmdomain.h"
#include "policy/pmencode.h"
#include "policy/pmset.h"

using PolicyTest = Administration;

// Reads the count stored in the domain's row, not the number of member rows, so it shows whether
// the two are kept in step.
static std::uint32_t nodesOf(const std::string& domain)
{
    PolicyDomain row{domain};
    TmTxn txn(HERE);
    EXPECT_EQ(policyDomains.fetch(txn, row), 0);
    return row.nodeCount;
}

// Inserts the bare row of a domain, with no policy set activated. Nodes cannot move into it until
// that has happened.
static AdmAnswer define(const std::string& domain)
{
    return commit([&](TmTxnDesc* txn) {
        EXPECT_EQ(policyDomains.insert(txn, {domain}), 0);
        return admOk;
    });
}

TEST_F(PolicyTest, ANewServerKeepsBackupsAndArchivesByDefault)
{
    const PolicyPointer policy = pmOpenDomain("STANDARD");
    ASSERT_TRUE(policy);
    EXPECT_EQ(policy->classes.size(), 1u);
    // pmDefaultClass stands for whatever class the domain has as its default, here STANDARD with
    // id 15, so both ids must lead to the same values.
    for (const std::uint32_t id : {pmDefaultClass, 15u}) {
        const CopyGroup* const backup = policy->group(id, CopyType::backup);
        const CopyGroup* const archive = policy->group(id, CopyType::archive);
        ASSERT_TRUE(backup && archive);
        EXPECT_EQ(backup->pool, "BACKUPPOOL");
        EXPECT_EQ(backup->versionsExisting, 2);
        EXPECT_EQ(archive->pool, "ARCHIVEPOOL");
        EXPECT_EQ(policy->backupDays(id)->extra, 30);
        EXPECT_EQ(policy->archiveDays(id)->days, 365);
    }
    // The grace class has periods of its own but no copy groups, so code that asks for its group
    // must expect null. An unknown id such as 99 yields no periods either.
    EXPECT_EQ(policy->backupDays(pmGraceClass)->only, 30);
    EXPECT_EQ(policy->archiveDays(pmGraceClass)->days, 365);
    EXPECT_FALSE(policy->group(pmGraceClass, CopyType::backup));
    EXPECT_FALSE(policy->backupDays(99));
    TmTxn txn(HERE);
    EXPECT_EQ(pmGetMcName(txn, 15), "STANDARD");
    EXPECT_EQ(pmGetMcName(txn, 99), "");
}

TEST_F(PolicyTest, WhoHasAPolicyKeepsItWhileAnotherIsActivated)
{
    const PolicyPointer before = pmOpenDomain("STANDARD");
    // Locks the domain first, which also fills in the row that pmActivate needs. The group is
    // changed in the set STANDARD; clients of the policy see the new value after that set is
    // activated and the transaction committed.
    const auto change = [](TmTxnDesc* txn) {
        PolicyDomain domain;
        PolicySet set{"STANDARD", "STANDARD"};
        CopyGroup group{"STANDARD", "STANDARD", "STANDARD"};
        if (const AdmAnswer answer = pmLockDomain(txn, "STANDARD", domain)) return answer;
        EXPECT_EQ(policySets.fetch(txn, set), 0);
        EXPECT_EQ(copyGroups.fetch(txn, group), 0);
        group.versionsExisting = 7;
        EXPECT_EQ(copyGroups.update(txn, group, &CopyGroup::versionsExisting), 0);
        return pmActivate(txn, domain, set, {"test"});
    };
    const auto versions = [](const PolicyPointer& policy) {
        return policy->group(pmDefaultClass, CopyType::backup)->versionsExisting;
    };
    {
        // The transaction is left without end(), so leaving the block rolls it back. Inside the
        // block others must still get the 2 versions of the committed policy.
        TmTxn txn(HERE);
        ASSERT_EQ(change(txn), admOk);
        EXPECT_EQ(versions(pmOpenDomain("STANDARD")), 2);
    }
    EXPECT_EQ(versions(pmOpenDomain("STANDARD")), 2); // the change was rolled back
    ASSERT_EQ(commit(change), admOk);
    EXPECT_EQ(versions(pmOpenDomain("STANDARD")), 7);
    // Activation puts a new policy in place and leaves the old object as it was, so whoever holds
    // a pointer works on with consistent values.
    EXPECT_EQ(versions(before), 2);
    // Shows that the 7 was stored and not just held in memory.
    restart();
    EXPECT_EQ(versions(pmOpenDomain("STANDARD")), 7);
}

TEST_F(PolicyTest, ADomainKnowsItsNodesThroughAbortsAndRestarts)
{
    // Moves the node within the caller's transaction, so the same steps can be committed by moveTo
    // or left to roll back further down.
    const auto move = [](TmTxnDesc* txn, const char* domain) {
        Node node;
        if (const AdmAnswer answer = admLockNode(txn, "ANN", node)) return answer;
        if (const AdmAnswer answer = admPutDomain(txn, node, domain)) return answer;
        return admOk;
    };
    const auto moveTo = [&move](const char* domain) {
        return commit([&](TmTxnDesc* txn) { return move(txn, domain); });
    };
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN"}); }), admOk);
    const std::uint32_t ann = *admGetNodeId("ANN");
    ASSERT_EQ(define("MOON"), admOk);
    // MOON exists but has no active set, while MARS does not exist at all. Both moves are refused
    // and the node stays counted in STANDARD.
    EXPECT_EQ(moveTo("MOON"), admNoPolicySet);
    EXPECT_EQ(moveTo("MARS"), admNoDomain);
    EXPECT_EQ(nodesOf("STANDARD"), 1u);

    ASSERT_EQ(commit([](TmTxnDesc* txn) {
                  PolicyDomain domain;
                  if (const AdmAnswer answer = pmLockDomain(txn, "MOON", domain)) return answer;
                  PolicySet set{"MOON", "NEW", "", "STANDARD"};
                  EXPECT_EQ(policySets.insert(txn, set), 0);
                  // Fills the new set with the classes of STANDARD's active one. Only then can it
                  // be activated, which opens MOON to nodes.
                  if (const AdmAnswer answer = pmCopyInside(txn, {"STANDARD", "ACTIVE"}, set, {"test"})) return answer;
                  return pmActivate(txn, domain, set, {"test"});
              }),
              admOk);
    {
        // No end() here either: the move is undone, and the domain known for the node must return
        // to STANDARD with it.
        TmTxn txn(HERE);
        ASSERT_EQ(move(txn, "MOON"), admOk);
    }
    EXPECT_EQ(pmDomainNameForNode(ann), "STANDARD");
    ASSERT_EQ(moveTo("MOON"), admOk);
    // The first round checks the state after the commit, the second the state after a restart,
    // when it has to come from the tables.
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(pmDomainNameForNode(ann), "MOON");
        // Compares pointers: asking by node and by name must give the same shared policy, not two
        // equal copies.
        EXPECT_EQ(pmOpenDomain(ann), pmOpenDomain("MOON"));
        EXPECT_EQ(nodesOf("STANDARD"), 0u);
        EXPECT_EQ(nodesOf("MOON"), 1u);
        restart();
    }
    EXPECT_EQ(commit([ann](TmTxnDesc* txn) { return pmRemoveNodeDomain(txn, ann); }), admOk);
    // The second removal finds no membership and must not lower the count again.
    EXPECT_EQ(commit([ann](TmTxnDesc* txn) { return pmRemoveNodeDomain(txn, ann); }), admNoNode);
    EXPECT_EQ(nodesOf("MOON"), 0u);
}

// ---- For clients ---------------------------------------------------------------------------------------------------

using Field = std::pair<unsigned, std::string_view>; // code and value

// Splits bytes into fields: two bytes of size, two of code, then the value. The size includes
// these four bytes, so a field of size 9 has a value of 5. The values are views, so the bytes must
// outlive the result.
static std::vector<Field> fieldsOf(std::string_view bytes)
{
    std::vector<Field> fields;
    while (!bytes.empty()) {
        const std::size_t size = bytes.size() < 4 ? 0 : be16(bytes.data());
        // A size below 4 could not even hold its own header, and a size of 0 would keep the loop
        // from advancing. Fewer than 4 remaining bytes are treated as size 0 and reported here
        // too.
        if (size < 4 || size > bytes.size()) {
            ADD_FAILURE() << "a field of " << size << " bytes, where " << bytes.size() << " are left";
            break;
        }
        fields.emplace_back(be16(bytes.data() + 2), bytes.substr(4, size - 4));
        bytes.remove_prefix(size);
    }
    return fields;
}

TEST(PolicyForClients, GoesInPiecesThatEndBetweenClasses)
{
    Policy policy;
    policy.name = "MOON";
    policy.defaultClassId = 20;
    // Makes 160 classes, ids 20 to 179. Their descriptions alone take 160 * 255 = 40,800 bytes,
    // which forces several pieces.
    for (std::uint32_t id = 20; id < 180; id++) {
        PolicyClass& one = policy.classes[id];
        one.id = id;
        one.name = "CLASS" + std::to_string(id);
        one.description = std::string(255, 'd');
        one.migrationPool = std::string(pmLongestName, 'M');
        one.backup.emplace().pool = one.archive.emplace().pool = "FAR";
        // A newly made group counts as a backup group, so the archive one needs its type set.
        one.archive->type = CopyType::archive;
    }
    // Answers true for the pool FAR, which the copy groups use, and false for the migration pool.
    // The fields 4120 and 3080 are checked below for 1 and 0 accordingly.
    const auto pieces = pmEncodePolicy(policy, [](const std::string& pool) { return PoolPath{pool == "FAR"}; });
    EXPECT_EQ(pieces.size(), 3u);
    std::uint32_t next = 20;
    for (const std::string& piece : pieces) {
        EXPECT_LE(piece.size(), pmLargestPiece);
        // Each piece is split on its own, so a class cut in two at a border would show up as a
        // faulty field.
        for (const auto& [code, value] : fieldsOf(piece)) {
            EXPECT_TRUE(code != 2040 || value == "CLASS20") << value;
            if (code != 3000) continue;
            const auto inside = fieldsOf(value);
            ASSERT_EQ(inside.size(), 12u);
            // next runs on across the pieces: the classes must come in the order of their ids,
            // with none missing or repeated.
            EXPECT_EQ(inside[0], Field(3010, "CLASS" + std::to_string(next++)));
            // The length is given because a view made from "\0" alone would be empty.
            EXPECT_EQ(inside[7], Field(3080, std::string_view("\0", 1)));
            for (const auto& [groupCode, group] : {inside[10], inside[11]})
                for (const auto& [detail, shown] : fieldsOf(group))
                    EXPECT_TRUE(detail != 4120 || shown == "\1") << groupCode;
        }
    }
    // The last class was 179, so none is missing at the end.
    EXPECT_EQ(next, 180u);
}

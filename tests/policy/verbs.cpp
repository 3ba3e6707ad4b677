// Policy on other machines: storage agents, managed servers and clients.
#include "policy/pmverbs.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "node/nodequery.h"
#include "peers/policyload.h"
#include "policy/pmmanaged.h"
#include "session/sessionpair.h"
#include "session/signon/outbound.h"

// Holds both ends of a session in one process. The functions under test write to pair.server, and
// the test reads from pair.client what the other machine would receive.
class PolicyVerbs : public Administration
{
protected:
    // Both ends start at level 5.5.7. A test that plays an older partner lowers the level of
    // pair.server before anything is sent.
    PolicyVerbs() : peer(ServOpen{}) { pair.client.clientLevel = pair.server.clientLevel = {5, 5, 7}; }

    // Flushes the sending end first, so that a verb still held in its buffer can be received.
    // Verbs come in the order they were sent, so a test has to read them all before it asks the
    // next question.
    Verb next()
    {
        EXPECT_TRUE(smFlushVerb(pair.server));
        return smRecvVerb(pair.client);
    }
    // Runs the work in a transaction of its own and expects the commit to succeed. A failure here
    // ends this helper but not the calling test.
    static void change(const std::function<AdmAnswer(TmTxnDesc*)>& work) { ASSERT_EQ(commit(work), admOk); }

    SessionPair pair;
    SmServSess peer; // has no connection
};

static const char* const noSet = "";

// A domain with two classes.
static AdmAnswer defineMoon(TmTxnDesc* txn)
{
    PolicyDomain domain{"MOON", "far away"};
    domain.backupGraceDays = 7;
    // 12000 here and 20000 in the copy group are both above 9999, so that a test with an older
    // server can see what becomes of periods that are too long for it.
    domain.archiveGraceDays = 12000;
    PolicySet set{"MOON", "NIGHT", noSet, "STANDARD"};
    ManagementClass dark{"MOON", "NIGHT", "DARK"};
    CopyGroup group{"MOON", "NIGHT", "DARK", CopyType::archive};
    // EXPECT and not ASSERT, because ASSERT works only in functions that return void.
    EXPECT_EQ(policyDomains.insert(txn, domain), 0);
    EXPECT_EQ(policySets.insert(txn, set), 0);
    // Copies the contents of the STANDARD set into NIGHT, which gives the domain its first class,
    // with a backup and an archive copy group. DARK, added below, is the second.
    if (const AdmAnswer answer = pmCopyInside(txn, PolicySet{"STANDARD", "STANDARD"}, set, {"test"})) return answer;
    // The id has to be known before the rows are written, since the class and its copy group are
    // joined by it.
    if (const AdmAnswer answer = pmGetClassId(txn, dark.name, dark.id)) return answer;
    EXPECT_EQ(managementClasses.insert(txn, dark), 0);
    group.classId = dark.id;
    group.pool = "CAVE";
    group.archiveDays = 20000;
    group.beginsWithEvent = true;
    group.leastDays = 90;
    EXPECT_EQ(copyGroups.insert(txn, group), 0);
    // Until this call the rows are a draft; pmOpenDomain finds the domain only after activation.
    return pmActivate(txn, domain, set, {"test"});
}

// Plays both sides of loading a domain: the server answers for node ANN, the rows are collected in
// `agents`, and the result is compared with the policy the server itself uses.
TEST_F(PolicyVerbs, AStorageAgentWorksWithTheRulesOfItsServer)
{
    change(defineMoon);
    change([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN", .domain = "MOON"}); });
    VerbBuilder question(VB_PmLoadDomain);
    question.set(vb::PmLoadDomain::txnIndex, 5).set(vb::PmLoadDomain::nodeId, *admGetNodeId("ANN"));
    ASSERT_TRUE(doLoadDomain(pair.server, Verb(question.finish())));

    Policy agents;
    // The rows stand between two verbs of the same code. The first response has endOfData 0, and
    // the last one has endOfData 10 and carries the return code.
    Verb verb = next();
    ASSERT_EQ(verb.code(), VB_PmLoadDomainResp);
    EXPECT_EQ(verb[vb::PmLoadDomainResp::endOfData], 0);
    for (verb = next(); verb.code() != VB_PmLoadDomainResp; verb = next())
        ASSERT_TRUE(pmTakePolicy(peer, verb, agents)) << verb.name();
    EXPECT_EQ(verb[vb::PmLoadDomainResp::rc], 0u);
    EXPECT_EQ(verb[vb::PmLoadDomainResp::endOfData], 10);

    const PolicyPointer servers = pmOpenDomain("MOON");
    EXPECT_EQ(agents.name, "MOON");
    EXPECT_EQ(agents.activated, servers->activated);
    // The class copied from STANDARD and DARK.
    EXPECT_EQ(agents.classes.size(), 2u);
    // The grace periods of the domain are read through the same functions as the periods of a
    // class, under the id pmGraceClass.
    EXPECT_EQ(agents.backupDays(pmGraceClass)->only, 7);
    EXPECT_EQ(agents.archiveDays(pmGraceClass)->days, 12000);
    // One class that was copied and one that was made by hand, so that the default values and the
    // unusual ones are both compared.
    for (const std::uint32_t id : {pmDefaultClass, servers->findClass("DARK")->id}) {
        const CopyGroup *const here = servers->group(id, CopyType::archive), *const there =
                                                                                 agents.group(id, CopyType::archive);
        EXPECT_EQ(there->pool, here->pool);
        EXPECT_EQ(there->archiveDays, here->archiveDays);
        EXPECT_EQ(there->beginsWithEvent, here->beginsWithEvent);
        EXPECT_EQ(there->leastDays, here->leastDays);
    }
    EXPECT_EQ(agents.group(pmDefaultClass, CopyType::backup)->versionsExisting, 2);

    // The builder is used again with a node number that is not registered. doLoadDomain returns
    // true here as well, so the failure shows only in the response, which comes first and without
    // rows before it.
    question.set(vb::PmLoadDomain::nodeId, 99);
    ASSERT_TRUE(doLoadDomain(pair.server, Verb(question.finish())));
    EXPECT_EQ(next()[vb::PmLoadDomainResp::rc], 10u);
}

TEST_F(PolicyVerbs, AnAgentRefusesWhatBelongsToNothing)
{
    Policy policy;
    // This copy group refers to class 20, but no class is sent with it. The receiver takes the
    // domain row and then refuses the group, for it has no class to attach it to.
    CopyGroup group{"MOON", "NIGHT", "DARK"};
    group.classId = 20;
    ASSERT_TRUE(pmSendRows(pair.server, {.groups = {group}}));
    EXPECT_TRUE(pmTakePolicy(peer, next(), policy)); // the domain row
    EXPECT_FALSE(pmTakePolicy(peer, next(), policy));
}

// ---- Domains of a configuration manager ----------------------------------------------------------------------------

class ManagedPolicy : public PolicyVerbs
{
protected:
    // Makes the session one of a configuration manager and gives the manager its domain MOON
    // before each test.
    void SetUp() override
    {
        pair.server.kind = SessionKind::configManager;
        change(defineMoon);
    }

    // Sends the domain MOON, and takes it in place of the domain named `as`.
    CcFate distribute(const std::string& as, CcDeletion reason)
    {
        CcFate fate = ccAbsent;
        EXPECT_EQ(pmSendManagedDomain(pair.server, "MOON"), admOk);
        // The test sends this end mark itself; the loop below reads until it arrives.
        EXPECT_TRUE(smSendVerb(pair.server, VerbBuilder(VB_EndAssocObject).finish()));
        // The old domain is deleted and the new one added in one transaction, so that no other
        // transaction finds the domain half replaced.
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      AdmAnswer answer = pmDeleteManagedDomain(txn, as, reason, fate);
                      // Reads on to the end mark even when the old domain stays or an error has
                      // occurred. Otherwise the verbs left over would be taken for part of the
                      // next distribution.
                      for (Verb verb = next(); verb.code() != VB_EndAssocObject; verb = next())
                          if (!answer && !admStays(fate)) answer = take(txn, verb, as);
                      return answer;
                  }),
                  admOk);
        return fate;
    }

private:
    // Stores one received row according to its verb, under the domain name `as`. Whatever is not a
    // set, a class or a copy group is read as the domain itself.
    AdmAnswer take(TmTxnDesc* txn, const Verb& verb, const std::string& as)
    {
        // Takes the row by value, so it can change the domain name and hand the row back for any
        // of the three row types. A domain keeps its name in another field and is renamed
        // separately below.
        const auto renamed = [&as](auto row) {
            row.domain = as;
            return row;
        };
        switch (verb.code()) {
        case VB_PolicySetDef:
            return pmAddManagedPolicySet(txn, renamed(pmReadSet(peer, verb)));
        case VB_MgmtClassDef:
            return pmAddManagedMgmtClass(txn, renamed(pmReadClass(peer, verb)));
        case VB_CopyGroupDef:
        case VB_CopyGroupDefEx:
            return pmAddManagedCopyGroup(txn, renamed(pmReadGroup(peer, verb)));
        default:
            ReceivedDomain received = pmReadDomain(peer, verb);
            received.domain.name = as;
            return pmAddManagedDomain(txn, received);
        }
    }
};

// The caller fills in the key columns and gets the whole row back. With tbNotFound as the expected
// result it checks that a row is absent.
template <typename Row> static Row read(const Table<Row>& table, Row row, TbRc expected = tbOk)
{
    TmTxn txn(HERE);
    EXPECT_EQ(table.fetch(txn, row), expected);
    return row;
}

TEST_F(ManagedPolicy, ADomainArrivesAsADraftAndNodesKeepTheirRules)
{
    // There was no MARS to delete, hence ccAbsent.
    EXPECT_EQ(distribute("MARS", CcDeletion::replacesLocal), ccAbsent);
    const PolicyDomain mars = read(policyDomains, {"MARS"});
    EXPECT_EQ(mars.description, "far away");
    EXPECT_EQ(mars.archiveGraceDays, 12000);
    EXPECT_EQ(mars.changedBy, admConfigManager);
    // The rows have arrived, but nothing is in force before somebody activates a set.
    EXPECT_FALSE(pmOpenDomain("MARS"));
    EXPECT_EQ(read(copyGroups, {"MARS", "NIGHT", "DARK", CopyType::archive}).leastDays, 90);

    // Activates the set on the receiving side, which makes it possible to register a node in the
    // domain.
    change([](TmTxnDesc* txn) {
        PolicyDomain domain;
        PolicySet set{"MARS", "NIGHT"};
        if (const AdmAnswer answer = pmLockDomain(txn, "MARS", domain)) return answer;
        EXPECT_EQ(policySets.fetch(txn, set), 0);
        return pmActivate(txn, domain, set, {"test"});
    });
    change([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN", .domain = "MARS"}); });

    // Deletes DARK at the manager, so the next distribution comes without it.
    change([](TmTxnDesc* txn) { return pmDelete(txn, ManagementClass{"MOON", "NIGHT", "DARK"}); });
    EXPECT_EQ(distribute("MARS", CcDeletion::replacesManaged), ccGone);
    // The domain row was replaced, and the count of its nodes was carried over.
    EXPECT_EQ(read(policyDomains, {"MARS"}).nodeCount, 1u);
    // ANN keeps the activated rules, DARK included, although the draft has lost the class.
    EXPECT_TRUE(pmOpenDomain("MARS")->findClass("DARK"));
    read(managementClasses, {"MARS", "NIGHT", "DARK"}, tbNotFound); // deleted from the draft

    // Starts with another value, so that ccInUse below can only come from the call.
    CcFate fate = ccGone;
    change([&](TmTxnDesc* txn) { return pmDeleteManagedDomain(txn, "MARS", CcDeletion::leftProfile, fate); });
    EXPECT_EQ(fate, ccInUse);
    EXPECT_TRUE(pmOpenDomain("MARS"));
    EXPECT_EQ(distribute("MARS", CcDeletion::replacesLocal), ccInUse); // a local domain with nodes is not replaced
}

TEST_F(ManagedPolicy, OlderServersKeepArchivesForeverRatherThanTooShort)
{
    // A server of level 5.1 gets 9999 in place of the 12000 days of grace, while the 20000 days of
    // the copy group become unlimited.
    pair.server.clientLevel = {5, 1};
    distribute("MARS", CcDeletion::replacesLocal);
    EXPECT_EQ(read(policyDomains, {"MARS"}).archiveGraceDays, 9999);
    EXPECT_EQ(read(copyGroups, {"MARS", "NIGHT", "DARK", CopyType::archive}).archiveDays, pmKeepForever);
}

// Managed rows go into draft sets only. The active set is refused by its name and a set that does
// not exist by its missing row. NIGHT is accepted although it was activated, because the active
// rules are a copy of it.
TEST_F(ManagedPolicy, NothingReachesTheRulesInForce)
{
    const auto add = [](const std::string& set) {
        return commit([&](TmTxnDesc* txn) { return pmAddManagedMgmtClass(txn, {"MOON", set, "NEW"}); });
    };
    EXPECT_EQ(add(pmActiveSet), admBadName);
    EXPECT_EQ(add("MISSING"), admNoRow);
    EXPECT_EQ(add("NIGHT"), admOk);
}

// ---- Clients -------------------------------------------------------------------------------------------------------

TEST_F(PolicyVerbs, AClientLearnsThePolicyOfItsNode)
{
    change([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN"}); });
    const auto ask = [this](const std::string& node) {
        VerbBuilder question(VB_PSQry);
        question.set(vb::PSQry::node, node);
        return nodeSendPSQryResp(pair.server, Verb(question.finish()));
    };
    // BOB is not registered. Nothing is sent for him, so the next verb to be read is the answer
    // for ANN.
    EXPECT_EQ(ask("BOB"), queryNothing);
    ASSERT_EQ(ask("ANN"), queryAnswered);
    const Verb answer = next();
    ASSERT_EQ(answer.code(), VB_PSQryResp);
    const std::span<std::byte> policy = answer[vb::PSQryResp::policySet];
    const std::string_view text(reinterpret_cast<const char*>(policy.data()), policy.size());
    // Four bytes come before the eight letters of the domain name, 12 in all. The length is given
    // because the text begins with a zero byte, at which a plain C string would end.
    EXPECT_EQ(text.substr(0, 12), std::string_view("\0\14\7\332STANDARD", 12));
    EXPECT_NE(text.find("ARCHIVEPOOL"), text.npos);
}

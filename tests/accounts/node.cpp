// Nodes: what a sign-on needs and stores, and when other transactions see changes.
#include "accounts/node.h"

#include <set>

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "accounts/admin.h"
#include "accounts/lock.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/pointcontrol.h"

using Nodes = Administration;

static AdmAnswer enroll(const std::string& name, const std::string& password = "secret")
{
    return commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = name, .password = password}); });
}

static std::string passwordOf(const std::string& name)
{
    NodeOpen open;
    const AdmAnswer answer = admOpenNode(name, "Linux", 1, open);
    if (answer) return "answer " + std::to_string(answer);
    admCloseNode(name, 1);
    return open.password;
}

TEST_F(Nodes, WhatARegisteredNodeLeavesBehindOutlastsARestart)
{
    ASSERT_EQ(enroll("ann"), admOk);
    EXPECT_EQ(enroll("ANN"), admNodeExists);
    NodeOpen open;
    EXPECT_EQ(admOpenNode("BOB", "Linux", 1, open), admNoNode);
    ASSERT_EQ(admOpenNode("ANN", "Linux", 1, open), admOk);
    EXPECT_EQ(open.password, "SECRET");
    EXPECT_EQ(open.domain, "STANDARD");
    EXPECT_FALSE(open.passwordExpired || open.lastSessionCancelled || !open.lastAccess.isNone());
    EXPECT_EQ(nodeDirectory.usesOf("ANN"), 1);
    admCloseNode("ANN", 1);
    EXPECT_EQ(nodeDirectory.usesOf("ANN"), 0);

    const SignOnNote note{.platform = "Linux",
                          .osLevel = std::string(300, '6'),
                          .hostName = "ann.example",
                          .hostAddress = "10.0.0.1",
                          .guid = "g",
                          .level = {6, 1, 2, 3}};
    ASSERT_EQ(admUpdateNodeSignOn("ANN", note, true), admOk);
    ASSERT_EQ(admSetNodeSessCanceled(nullptr, "ANN", ""), admOk);
    ASSERT_EQ(setNodeConv("ANN", 2), admOk);
    EXPECT_EQ(setNodeConv("ANN", 1), admInternal);
    restart();

    ASSERT_EQ(admOpenNode("ANN", "Linux", 1, open), admOk);
    EXPECT_EQ(open.password, "SECRET");
    EXPECT_EQ(open.platform, "Linux");
    EXPECT_FALSE(open.lastAccess.isNone());
    EXPECT_TRUE(open.lastSessionCancelled);
    EXPECT_EQ(admGetNodeId("ANN"), open.id);
    EXPECT_EQ(admNodeNameForId(open.id), "ANN");
    std::uint16_t state = 0;
    EXPECT_EQ(getNodeConv("ANN", state), admOk);
    EXPECT_EQ(state, 2);
    ASSERT_EQ(admUpdateNodeSignOn("ANN", note, true), admOk);
    ASSERT_EQ(admOpenNode("ANN", "Linux", 1, open), admOk);
    EXPECT_FALSE(open.lastSessionCancelled);
}

TEST_F(Nodes, AFullLogKeepsNobodyOutWhoKnowsHisPassword)
{
    ASSERT_EQ(enroll("ann"), admOk);
    ASSERT_EQ(commit([](TmTxnDesc* txn) {
                  ServerSettings settings;
                  if (const AdmAnswer answer = admGetSettingsForChange(txn, settings)) return answer;
                  settings.invalidPasswordLimit = 2;
                  return admChangeSettings(txn, settings);
              }),
              admOk);
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admRegisterAdmin(txn, {.name = "JOE", .password = "joes"}); }), admOk);
    for (unsigned pass = 1; pass <= 1000; pass++) pointFail("db.log.grant", 1, pass);
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetNodePassword(txn, "ANN", "new"); }), admNoLogSpace);
    EXPECT_EQ(admUpdateNodeSignOn("ANN", {}, true), admOk);
    EXPECT_EQ(setNodeConv("ANN", 2), admOk);
    NodeOpen node;
    AdminOpen admin;
    for (const bool isRight : {false, true, false, false}) { // only the last two wrong ones are in a row
        EXPECT_EQ(admOpenNode("ANN", "Linux", 1, node), admOk);
        EXPECT_EQ(admOpenAdmin("JOE", admin), admOk);
        EXPECT_EQ(admUpdateNodeSignOn("ANN", {}, isRight), admOk);
        EXPECT_EQ(admUpdateAdminSignOn("JOE", isRight), admOk);
    }
    EXPECT_EQ(admOpenNode("ANN", "Linux", 1, node), admNodeLocked);
    EXPECT_EQ(admOpenAdmin("JOE", admin), admAdminLocked);
    pointsForget();
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetNodePassword(txn, "ANN", "new"); }), admOk);
    EXPECT_EQ(admOpenNode("ANN", "Linux", 1, node), admOk) << "the row tells again";
}

TEST_F(Nodes, WhoeverCameWithANodeKeepsItsPassword)
{
    ASSERT_EQ(enroll("ann"), admOk);
    const auto hire = [](const char* name, const char* password) {
        return commit([=](TmTxnDesc* txn) {
            return admRegisterAdmin(txn, {.name = name, .password = password, .ownedNode = "ANN"});
        });
    };
    ASSERT_EQ(hire("ANN", "secret"), admOk);
    ASSERT_EQ(hire("JOE", "joesown"), admOk);
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admSetNodePassword(txn, "ANN", "new"); }), admOk);
    AdminOpen ann, joe;
    EXPECT_EQ(admOpenAdmin("ANN", ann), admOk);
    EXPECT_EQ(admOpenAdmin("JOE", joe), admOk);
    EXPECT_EQ(ann.password, "NEW");
    EXPECT_EQ(joe.password, "JOESOWN");
    admCloseAdmin("ANN");
    admCloseAdmin("JOE");
}

TEST_F(Nodes, RegistrationRefusesWhatCannotBeANode)
{
    const struct {
        NodeRegistration node;
        AdmAnswer answer;
    } cases[] = {
        {{.name = ""}, admBadName},
        {{.name = "A B"}, admBadName},
        {{.name = std::string(65, 'A')}, admBadName},
        {{.name = "none"}, admBadName},
        {{.name = "A", .password = "with blank"}, admBadPassword},
        {{.name = "A", .password = std::string(65, 'A')}, admBadPassword},
        {{.name = "A", .domain = "OTHER"}, admNoDomain},
        {{.name = std::string(64, 'A'), .password = std::string(64, 'A'), .contact = std::string(500, 'c')}, admOk},
        {{.name = "WITHOUT"}, admOk},
    };
    for (const auto& row : cases)
        EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, row.node); }), row.answer) << row.node.name;
    EXPECT_EQ(passwordOf(std::string(64, 'A')), std::string(64, 'A'));
    EXPECT_EQ(passwordOf("WITHOUT"), "");
}

TEST_F(Nodes, TooManyWrongPasswordsInARowLockANode)
{
    ASSERT_EQ(enroll("ann"), admOk);
    for (int i = 0; i < 5; i++) ASSERT_EQ(admUpdateNodeSignOn("ANN", {}, false), admOk); // no limit is set yet
    ASSERT_EQ(admUpdateNodeSignOn("ANN", {}, true), admOk);
    set(&ServerSettings::invalidPasswordLimit, 3);
    for (int i = 0; i < 2; i++) ASSERT_EQ(admUpdateNodeSignOn("ANN", {}, false), admOk);
    EXPECT_EQ(passwordOf("ANN"), "SECRET");
    ASSERT_EQ(admUpdateNodeSignOn("ANN", {}, false), admOk);
    restart();
    NodeOpen open;
    EXPECT_EQ(admOpenNode("ANN", "Linux", 1, open), admNodeLocked);
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetNodePassword(txn, "ANN", "new"); }), admOk);
    EXPECT_EQ(admOpenNode("ANN", "Linux", 1, open), admNodeLocked);
    clockJump(601);
    ASSERT_EQ(admUpdateNodeSignOn("ANN", {}, false), admOk); // the lock has ended, and the count begins anew
    EXPECT_EQ(passwordOf("ANN"), "NEW");
    clockJump(-601);
}

TEST_F(Nodes, APasswordExpiresForSessionsOnly)
{
    ASSERT_EQ(enroll("ann"), admOk);
    const auto setAge = [](int days, std::optional<std::uint16_t> period) {
        return commit([&](TmTxnDesc* txn) {
            Node node;
            if (const AdmAnswer answer = admLockNode(txn, "ANN", node)) return answer;
            node.passwordDate = addDays(localDate(), -days);
            node.passwordDays = period;
            return admUpdateNode(txn, node, &Node::passwordDate, &Node::passwordDays);
        });
    };
    const struct {
        int age;
        std::optional<std::uint16_t> period;
        bool hasExpired;
    } cases[] = {{90, {}, false}, {91, {}, true}, {91, 0, false}, {2, 1, true}, {1, 1, false}};
    for (const auto& row : cases) {
        ASSERT_EQ(setAge(row.age, row.period), admOk);
        NodeOpen open;
        ASSERT_EQ(admOpenNode("ANN", "Linux", 1, open), admOk);
        EXPECT_EQ(open.passwordExpired, row.hasExpired) << row.age;
        ASSERT_EQ(admOpenNode("ANN", "??", 0, open), admOk);
        EXPECT_FALSE(open.passwordExpired);
    }
}

TEST_F(Nodes, ARenamedNodeKeepsItsPasswordAndItsId)
{
    ASSERT_EQ(enroll("ann"), admOk);
    const std::optional<std::uint32_t> id = admGetNodeId("ANN");
    const auto rename = [](TmTxnDesc* txn) {
        Node node;
        if (const AdmAnswer answer = admLockNode(txn, "ANN", node)) return answer;
        TbRc rc = nodes.remove(txn, node);
        node.name = "EVE";
        if (!rc) rc = nodes.insert(txn, node);
        EXPECT_EQ(rc, tbOk);
        return admOk;
    };
    {
        TmTxn txn(HERE);
        ASSERT_EQ(rename(txn), admOk);
        EXPECT_EQ(passwordOf("ANN"), "SECRET");
        EXPECT_FALSE(admGetNodeId("EVE"));
    }
    EXPECT_EQ(admNodeNameForId(*id), "ANN");
    ASSERT_EQ(commit(rename), admOk);
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(passwordOf("EVE"), "SECRET");
        EXPECT_EQ(admGetNodeId("EVE"), id);
        EXPECT_EQ(admNodeNameForId(*id), "EVE");
        EXPECT_FALSE(admGetNodeId("ANN"));
        restart();
    }
}

TEST_F(Nodes, OfTwoWhoRegisterOneNameTheSecondSeesTheFirstOnesOutcome)
{
    for (const bool commits : {true, false}) {
        const std::string name = commits ? "ANN" : "BOB";
        TmTxn first(HERE);
        ASSERT_EQ(admRegisterNode(first, {.name = name, .password = "first"}), admOk);
        AdmAnswer answer{};
        ThreadIndex second;
        ASSERT_EQ(pkCreateThread(
                      "second", [&] { return answer = enroll(name, "second"); }, &second),
                  0);
        if (commits)
            EXPECT_EQ(first.end(), tmOk);
        else
            first.abort();
        pkJoinThread(second);
        EXPECT_EQ(answer, commits ? admNodeExists : admOk);
        EXPECT_EQ(passwordOf(name), commits ? "FIRST" : "SECOND");
    }
}

TEST_F(Nodes, IdsAreNeverUsedTwice)
{
    std::set<std::uint32_t> ids;
    PkMutex mutex("ids");
    const auto take = [&] {
        for (int i = 0; i < 21; i++) {
            std::uint32_t id = 0;
            EXPECT_EQ(admGetNextNodeId(id), admOk);
            const Locked lock(mutex);
            EXPECT_TRUE(ids.insert(id).second) << id;
        }
        return 0;
    };
    for (int round = 0; round < 3; round++) {
        std::vector<ThreadIndex> threads(4);
        for (ThreadIndex& thread : threads) ASSERT_EQ(pkCreateThread("ids", take, &thread), 0);
        for (const ThreadIndex thread : threads) pkJoinThread(thread);
        ASSERT_EQ(admInit(), 0); // as after a kill
    }
    EXPECT_FALSE(ids.contains(0));
    EXPECT_LT(*ids.rbegin(), ids.size() + 3 * 8 + 2);
}

// Commands on nodes while other sessions work.
#include <malloc.h>

#include "accounts/accounts.h"
#include "kernel/pkthread.h"
#include "platform/pointcontrol.h"
#include "policy/pmdomain.h"
#include "support/adminclient.h"
#include "support/engine.h"
#include "support/server.h"

// ---- Removal and sign-on -------------------------------------------------------------------------------------------

static AdmAnswer removeNode(TmTxnDesc* txn, bool& isFree)
{
    Node node;
    if (const AdmAnswer answer = admLockNode(txn, "ANN", node)) return answer;
    if (const AdmAnswer answer = admReserveNode(txn, "ANN", isFree)) return answer;
    if (!isFree) return admOk;
    EXPECT_EQ(nodes.remove(txn, node), 0);
    return admOk;
}

TEST(NodesBesideOthers, ASignOnWaitsForARemovalAndLearnsItsOutcome)
{
    TestEngine engine;
    ASSERT_EQ(admInit(), 0);
    ASSERT_EQ(pmInit(), 0);
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "ANN"}); }), admOk);
    bool isFree = false;
    for (const bool commits : {false, true}) {
        TmTxn txn(HERE);
        ASSERT_EQ(removeNode(txn, isFree), admOk);
        ASSERT_TRUE(isFree);
        pointsForget();
        pointHold("adm.use.waits");
        pointRelease("adm.use.waits");
        NodeOpen open;
        int answer = -1;
        ThreadIndex signOn;
        ASSERT_EQ(pkCreateThread(
                      "sign-on", [&] { return answer = admOpenNode("ANN", "Linux", 1, open); }, &signOn),
                  0);
        EXPECT_TRUE(pointAwait("adm.use.waits"));
        if (commits)
            EXPECT_EQ(txn.end(), tmOk);
        else
            txn.abort();
        pkJoinThread(signOn);
        EXPECT_EQ(answer, commits ? admNoNode : admOk);
        if (commits) continue;
        EXPECT_EQ(commit([&](TmTxnDesc* inside) { return removeNode(inside, isFree); }), admOk);
        EXPECT_FALSE(isFree); // the session uses the node now
        admCloseNode("ANN", 1);
    }
    pointsForget();
    pmHalt();
    admHaltSettings();
}

// ---- Many nodes ----------------------------------------------------------------------------------------------------

TEST(NodesBesideOthers, AQueryOverManyNodesAnswersAtOnceAndKeepsNoCopyOfThem)
{
    constexpr unsigned count = 100'000;
    constexpr std::size_t mostBytes = 1 << 19; // a list of all nodes would need more
    TestServer server;
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    for (unsigned i = 0; i < count; i++) {
        Node node;
        node.name = "CARL" + std::to_string(count + i);
        node.id = count + i;
        nodeDirectory.publish(node.name, std::make_shared<const Node>(node));
    }
    for (const char* const question : {"QUERY NODE", "SELECT * FROM NODES"}) {
        AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
        const std::size_t before = mallinfo2().uordblks;
        joe.give(question);
        const Verb first = joe.receive(); // the client reads nothing more, so the query has to wait
        EXPECT_NE(
            std::string(reinterpret_cast<const char*>(first.bytes().data()), first.bytes().size()).find("CARL100000"),
            std::string::npos);
        EXPECT_LT(mallinfo2().uordblks, before + mostBytes) << question;
        joe.leave();
        EXPECT_TRUE(untilTrue([] { return adminDirectory.usesOf("JOE") == 0; }));
    }

    AdminClient again(server.connect(), asAdmin("JOE"), "joes");
    EXPECT_EQ(again.run("QUERY NODE").rows.size(), count + 4);
    EXPECT_EQ(again.run("QUERY NODE CARL19999*,CARL100000").rows.size(), 11u);
}

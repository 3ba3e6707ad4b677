// What a storage agent uses of its server: tables, transactions, locks, ids and policy.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "accounts/tables.h"
#include "command/rc.h"
#include "db/icvolhist.h"
#include "db/table.h"
#include "device/mms/mmsvolumes.h"
#include "kernel/options.h"
#include "lanfree/dbsession.h"
#include "messages/session.h"
#include "policy/policy.h"
#include "session/assignid.h"
#include "session/session.h"
#include "session/smcancel.h"
#include "session/smmonitor.h"
#include "session/smruncommand.h"
#include "session/verbs/verbs.h"
#include "support/agent.h"
#include "support/memoryconnection.h"
#include "support/server.h"

namespace
{
// The table's key is id, as the tests show: a second insert of the same id makes its transaction
// fail, and fetch fills in text for the id that the caller has set.
struct Part {
    std::uint32_t id = 0;
    std::string text{};
};
const Table<Part> parts{"Test.Parts", 1, {&Part::id, &Part::text}};
} // namespace

// Reads in a transaction of its own, so it shows what is left once the transaction under test has
// ended.
static bool hasPart(std::uint32_t id)
{
    TmTxn txn(HERE);
    Part part{id};
    return parts.fetch(txn, part) == tbOk;
}

TEST(Remote, AChangeThatFailsLaterUndoesItsTransactionAndNoOther)
{
    const TestAgent agent;
    TmTxn good(HERE), bad(HERE), worse(HERE);
    EXPECT_EQ(parts.insert(good, {1, "good"}), tbOk);
    EXPECT_EQ(parts.insert(bad, {2, "first"}), tbOk);
    EXPECT_EQ(parts.insert(bad, {2, "second"}), tbOk); // the failure is not known yet
    // There is no part 99, but the call cannot know that yet. As nothing else is asked in this
    // transaction, end() is the first to report it.
    EXPECT_EQ(parts.remove(worse, {99}), tbOk);
    Part part{5};
    // A fetch needs an answer from the server, so it is the first call to learn that the second
    // insert of part 2 failed. The result is not about part 5. From here on the transaction takes
    // no more changes.
    EXPECT_EQ(parts.fetch(bad, part), tbNoSession);
    EXPECT_EQ(parts.insert(bad, {3, "more"}), tbNoSession);
    EXPECT_EQ(bad.end(), tmAborted);
    EXPECT_EQ(worse.end(), tmAborted);
    EXPECT_EQ(good.end(), tmOk);
    EXPECT_TRUE(hasPart(1));
    // The first insert of part 2 was valid by itself, but it is undone together with the one that
    // failed.
    EXPECT_FALSE(hasPart(2) || hasPart(3));
}

TEST(Remote, ManyChangesTravelInSeveralBatches)
{
    const TestAgent agent;
    constexpr std::uint32_t count = 3000; // more than a verb can hold
    TmTxn txn(HERE);
    for (std::uint32_t id = 0; id < count; id++) ASSERT_EQ(parts.insert(txn, {id, std::string(500, 'x')}), tbOk);
    TbRc rc;
    std::uint32_t found = 0;
    // Counts a part only if its id equals the count so far, so ids must come in order and without
    // gaps: 0, 1, 3 would stop the count at 2. The scan also has to see the transaction's own
    // inserts, which are not committed.
    for (const Part& part : parts.scan(txn, rc)) found += part.id == found;
    EXPECT_EQ(rc, tbOk);
    EXPECT_EQ(found, count);
    txn.abort();
    // Part 0 was inserted first, so batches sent long before the abort must be undone too.
    EXPECT_FALSE(hasPart(0));
}

TEST(Remote, WorkFailsWhileTheServerIsAwayAndGoesOnWhenItIsBack)
{
    TestAgent agent;
    testing::internal::CaptureStderr();
    // Both begin before the halt: one has a change to lose, the other has done nothing yet.
    TmTxn before(HERE), idle(HERE);
    EXPECT_EQ(parts.insert(before, {1, "lost"}), tbOk);
    EXPECT_TRUE(mmsIsVolumeUsed("TAPE")); // as far as an agent knows
    agent.haltServer();
    EXPECT_NE(before.end(), tmOk);
    EXPECT_FALSE(TmTxn(HERE));
    // Starts as false, so the true that is expected below must come from the failing call. Without
    // an answer from the server, a volume counts as used.
    bool isUsed = false;
    EXPECT_NE(icIsVolumeUsed(TmTxn(HERE), "TAPE", isUsed), tbOk);
    EXPECT_TRUE(isUsed);
    agent.startServer();
    // This transaction had no work when the server went away, yet it belongs to the server's
    // former run and cannot go on. Only a new transaction can.
    EXPECT_NE(parts.insert(idle, {2, "late"}), tbOk);
    EXPECT_NE(idle.end(), tmOk);
    EXPECT_FALSE(hasPart(1));
    TmTxn after(HERE);
    EXPECT_EQ(parts.insert(after, {3, "new"}), tbOk);
    EXPECT_EQ(after.end(), tmOk);
    EXPECT_TRUE(hasPart(3));
    const std::string told = testing::internal::GetCapturedStderr();
    for (const char* part : {"refused the connection", "KVQ0449E"}) EXPECT_NE(told.find(part), told.npos) << told;
}

// Starts an agent with open work. The test must not have started threads yet.
static pid_t startAgentWithWork(const TestFolder& folder, int port, int ready)
{
    const pid_t agent = fork();
    if (agent != 0) return agent;
    // The child would otherwise wait in pause() for good if the test process died before killing
    // it.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    std::uint16_t number = 0;
    // The fork comes before the server exists, so the port arrives through the pipe. The read
    // blocks until the test has started its server and written the number.
    EXPECT_EQ(read(port, &number, sizeof number), static_cast<ssize_t>(sizeof number));
    TestAgent::connect(std::to_string(number), folder);
    TmTxn txn(HERE);
    Part part{1, "lost"};
    // The insert alone may return tbOk before the server has seen it. The fetch waits for an
    // answer, so hasWork means that the server really holds an open change and a lock.
    const bool hasWork = parts.insert(txn, part) == tbOk && parts.fetch(txn, part) == tbOk &&
                         tmLock(HERE, txn, LockType{1}, 0, "lock", LockMode::exclusive) == lockGranted;
    EXPECT_EQ(write(ready, &hasWork, 1), 1);
    // Never returns, so no destructor ends the transaction in an orderly way before the kill.
    for (;;) pause();
}

TEST(Remote, AnAgentThatIsKilledLeavesNothing)
{
    const TestFolder folder;
    int down[2], up[2];
    // Each call returns 0 or -1, so the sum is 0 only if both pipes exist. The port goes down to
    // the agent, hasWork comes up from it.
    ASSERT_EQ(pipe(down) + pipe(up), 0);
    const pid_t agent = startAgentWithWork(folder, down[0], up[1]);
    TestServer server;
    TestAgent::define(server);
    const auto port = static_cast<std::uint16_t>(server.port);
    ASSERT_EQ(write(down[1], &port, sizeof port), static_cast<ssize_t>(sizeof port));
    bool hasWork = false;
    ASSERT_TRUE(read(up[0], &hasWork, 1) == 1 && hasWork);

    TmTxn txn(HERE);
    // The agent still holds the lock. This call must not wait for it, because the kill that frees
    // the lock comes only afterwards.
    EXPECT_NE(tmLock(HERE, txn, LockType{1}, 0, "lock", LockMode::exclusive, false), lockGranted);
    ASSERT_EQ(kill(agent, SIGKILL), 0);
    // Waits until the server has noticed the loss of the agent and released its locks.
    EXPECT_EQ(tmLock(HERE, txn, LockType{1}, 0, "lock", LockMode::exclusive), lockGranted);
    EXPECT_FALSE(hasPart(1));
    // The test's own transaction must be gone before the check below that no transaction is open.
    txn.abort();
    EXPECT_TRUE(server.says(SESS_TERM_SRVR_SEVERED));
    // The server clears up in its own time after the connection breaks, so the state is polled.
    EXPECT_TRUE(untilTrue([] { return smSessions().empty() && tmGetOldestTsn() == Tsn{}; }));
    EXPECT_EQ(waitpid(agent, nullptr, 0), agent);
}

TEST(Remote, TransactionsOutliveTheSessionsThatNobodyUses)
{
    TestAgent agent;
    TmTxn txn(HERE);
    EXPECT_EQ(parts.insert(txn, {1, "kept"}), tbOk);
    agent.cancelSessionsAtServer();
    Part part{1};
    EXPECT_EQ(parts.fetch(txn, part), tbOk);
    EXPECT_EQ(part.text, "kept");

    const auto pooled = [] { return smSessions().back(); };
    {
        // While the exchange exists it occupies the session, and a cancel is refused. The end of
        // this block gives the session back, after which the same cancel succeeds.
        DbExchange exchange;
        EXPECT_EQ(smCancelSessionPtr(*pooled()), cancelNone) << "somebody would lose his work";
        VerbBuilder ping(VB_Ping);
        EXPECT_TRUE(exchange.ask(ping, VB_Ping));
    }
    EXPECT_EQ(smCancelSessionPtr(*pooled()), cancelDone);
    EXPECT_TRUE(smSessions().empty());
    // The only session was just cancelled, so the commit has to travel over a new one.
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_TRUE(hasPart(1));
}

TEST(Remote, WhoWaitsForALockOfTheServerCanBeCancelled)
{
    const TestAgent agent;
    TmTxn holder(HERE), other(HERE);
    EXPECT_EQ(tmLock(HERE, holder, LockType{1}, 0, "lock", LockMode::exclusive), lockGranted);
    // Static because the lambda below captures nothing. Statics keep their values if the test is
    // repeated in one process, hence the assignments that follow.
    static std::atomic<std::uint32_t> number;
    static TmTxnDesc* waiter;
    number = 0;
    waiter = other;
    const auto work = [] {
        const Session sess = smBeginSession(MemoryConnection::pair().first);
        number = sess->sessNum;
        const LockRc rc = tmLock(HERE, waiter, LockType{1}, 0, "lock", LockMode::exclusive);
        endSession(*sess);
        return rc;
    };
    ThreadIndex thread;
    ASSERT_EQ(pkCreateThread("waiter", work, &thread), 0);
    while (!number) std::this_thread::yield();
    // The thread may not have reached tmLock yet. The lock call has to fail in either case, and
    // the join hands its result back.
    EXPECT_EQ(smCancelSessionByNum(number), cancelDone);
    EXPECT_EQ(pkJoinThread(thread), lockServerFailed);
    other.abort();
    EXPECT_EQ(parts.insert(holder, {1, "kept"}), tbOk);
    EXPECT_EQ(holder.end(), tmOk);
}

TEST(Remote, AHaltDoesNotWaitForWhatTheServerMayNeverAnswer)
{
    const TestAgent agent;
    TmTxn holder(HERE), waiter(HERE);
    EXPECT_EQ(tmLock(HERE, holder, LockType{1}, 0, "lock", LockMode::exclusive), lockGranted);
    // The holder ends only after the waiter's call has returned, so without this limit the wait
    // would have no end.
    lfLimitTbSessWaits();
    EXPECT_EQ(tmLock(HERE, waiter, LockType{1}, 0, "lock", LockMode::exclusive), lockServerFailed);
}

TEST(Remote, ThePoolShrinksToItsLimit)
{
    TestAgent agent;
    options.maxPooledSessions = 2;
    {
        DbExchange first, second, third;
        EXPECT_TRUE(first && second && third);
        // The server's answer ends with its number of sessions. The blank in front matters: " 2"
        // does not match 12.
        EXPECT_TRUE(agent.examineServer().ends_with(" 3"));
    }
    while (!agent.examineServer().ends_with(" 2")) {
    }
    // With the pool at its limit, another check must not close more sessions.
    lfTbCheckSessionPool();
    EXPECT_TRUE(agent.examineServer().ends_with(" 2"));
}

TEST(Remote, ObjectIdsComeFromTheServerOneAfterTheOther)
{
    TestAgent agent;
    std::uint64_t first = 0, id = 0;
    ASSERT_EQ(smAssignId(IdKind::object, first), 0);
    for (std::uint64_t expected = first + 1; expected < first + 70; expected++) {
        ASSERT_EQ(smAssignId(IdKind::object, id), 0);
        EXPECT_EQ(id, expected);
    }
    EXPECT_EQ(smAssignId(IdKind::volume, id), 0); // volumes have ids of their own
    agent.haltServer();
    agent.startServer();
    const TmTxn txn(HERE); // notices that the old sessions are broken
    // Without a loss, these 32 ids would end at first + 101: 69 were taken in the loop above and
    // 32 here. An id beyond first + 1000 therefore shows the jump.
    for (int rest = 0; rest < 32; rest++) ASSERT_EQ(smAssignId(IdKind::object, id), 0);
    EXPECT_GT(id, first + 1000); // ids in the server's memory are lost
}

TEST(Remote, NodesHaveThePolicyOfTheServer)
{
    TestAgent agent;
    Node node{"ANN"};
    {
        TmTxn txn(HERE);
        ASSERT_EQ(nodes.fetch(txn, node), tbOk);
    }
    const PolicyPointer policy = pmOpenDomain(node.id);
    ASSERT_TRUE(policy);
    EXPECT_EQ(policy->name, "STANDARD");
    ASSERT_TRUE(policy->group(pmDefaultClass, CopyType::backup));
    EXPECT_EQ(policy->group(pmDefaultClass, CopyType::backup)->pool, "BACKUPPOOL");
    EXPECT_FALSE(pmOpenDomain(node.id + 1));
    // Compares pointers, not contents: the same object must come back while the policy is
    // unchanged.
    EXPECT_EQ(pmOpenDomain(node.id), policy); // not sent again
    PolicyDomain domain{"STANDARD"};
    {
        TmTxn txn(HERE);
        ASSERT_EQ(policyDomains.fetch(txn, domain), tbOk);
        domain.backupGraceDays = 77;
        ASSERT_EQ(policyDomains.update(txn, domain, &PolicyDomain::backupGraceDays), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // After the commit the agent may not go on using the copy it kept. The test's own pointer
    // still refers to the former policy.
    EXPECT_EQ(pmOpenDomain(node.id)->backupGraceDays, 77);
    EXPECT_TRUE(agent.examineServer().ends_with(" 1")); // all requests used one session
}

TEST(Remote, TheServerNotesWhoseSessionIsCancelled)
{
    const TestAgent agent;
    ASSERT_EQ(smMonitorStart(), 0); // defines the command
    const auto [client, own] = MemoryConnection::pair();
    const Session sess = smBeginSession(own);
    // Nobody signs on over this connection, so the test fills in whose session it is. The id must
    // name a node that the server has, or there is no record to note the owner in.
    sess->clientType = ClientType::node;
    sess->id = "ANN";
    sess->owner = "joe";
    const std::string command = "cancel session " + std::to_string(sess->sessNum);
    EXPECT_EQ(smExecuteCommand({serverConsole, command, 200, [](std::string_view) {}}), RC_OK);
    endSession(*sess);
    smMonitorStop();
    const TmTxn txn(HERE);
    Node node{"ANN"};
    ASSERT_EQ(nodes.fetch(txn, node), tbOk);
    EXPECT_EQ(node.cancelledOwner, "joe");
}

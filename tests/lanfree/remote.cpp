// What only a storage agent knows: changes that fail later, a server that goes and comes back, ids from elsewhere.
#include "db/table.h"
#include "kernel/options.h"
#include "lanfree/dbsession.h"
#include "session/assignid.h"
#include "support/agent.h"

namespace
{
struct Part {
    std::uint32_t id = 0;
    std::string text{};
};
const Table<Part> parts{"Test.Parts", 1, {&Part::id, &Part::text}};
} // namespace

static bool hasPart(std::uint32_t id)
{
    tmTxn txn(HERE);
    Part part{id};
    return parts.fetch(txn, part) == tbOk;
}

TEST(Remote, AChangeThatFailsLaterUndoesItsTransactionAndNoOther)
{
    const TestAgent agent;
    tmTxn good(HERE), bad(HERE), worse(HERE);
    EXPECT_EQ(parts.insert(good, {1, "good"}), tbOk);
    EXPECT_EQ(parts.insert(bad, {2, "first"}), tbOk);
    EXPECT_EQ(parts.insert(bad, {2, "second"}), tbOk); // nobody knows yet
    EXPECT_EQ(parts.remove(worse, {99}), tbOk);
    Part part{5};
    EXPECT_EQ(parts.fetch(bad, part), tbNoSession);
    EXPECT_EQ(parts.insert(bad, {3, "more"}), tbNoSession);
    EXPECT_EQ(bad.end(), tmAborted);
    EXPECT_EQ(worse.end(), tmAborted);
    EXPECT_EQ(good.end(), tmOk);
    EXPECT_TRUE(hasPart(1));
    EXPECT_FALSE(hasPart(2) || hasPart(3));
}

TEST(Remote, ManyChangesTravelInSeveralBatches)
{
    const TestAgent agent;
    constexpr std::uint32_t count = 3000; // more than a verb can hold
    tmTxn txn(HERE);
    for (std::uint32_t id = 0; id < count; id++) ASSERT_EQ(parts.insert(txn, {id, std::string(500, 'x')}), tbOk);
    int rc;
    std::uint32_t found = 0;
    for (const Part& part : parts.scan(txn, rc)) found += part.id == found;
    EXPECT_EQ(rc, tbOk);
    EXPECT_EQ(found, count);
    txn.abort();
    EXPECT_FALSE(hasPart(0));
}

TEST(Remote, WorkFailsWhileTheServerIsAwayAndGoesOnWhenItIsBack)
{
    TestAgent agent;
    testing::internal::CaptureStderr(); // it tells
    tmTxn before(HERE), idle(HERE);
    EXPECT_EQ(parts.insert(before, {1, "lost"}), tbOk);
    agent.haltServer();
    EXPECT_NE(before.end(), tmOk);
    EXPECT_FALSE(tmTxn(HERE));
    agent.startServer();
    EXPECT_NE(parts.insert(idle, {2, "late"}), tbOk);
    EXPECT_NE(idle.end(), tmOk);
    EXPECT_FALSE(hasPart(1));
    tmTxn after(HERE);
    EXPECT_EQ(parts.insert(after, {3, "new"}), tbOk);
    EXPECT_EQ(after.end(), tmOk);
    EXPECT_TRUE(hasPart(3));
    const std::string told = testing::internal::GetCapturedStderr();
    for (const char* part : {"refused the connection", "KVQ3602E"}) EXPECT_NE(told.find(part), told.npos) << told;
}

TEST(Remote, ThePoolShrinksToItsLimit)
{
    TestAgent agent;
    options.maxPooledSessions = 2;
    {
        DbExchange first, second, third;
        EXPECT_TRUE(first && second && third);
        EXPECT_TRUE(agent.examineServer().ends_with(" 3"));
    }
    while (!agent.examineServer().ends_with(" 2")) {
    }
    SmTbCheckSessionPool();
    EXPECT_TRUE(agent.examineServer().ends_with(" 2"));
}

TEST(Remote, ObjectIdsComeFromTheServerOneAfterTheOther)
{
    const TestAgent agent; // whose server counts from 1,000 for objects, and knows no volumes
    std::uint64_t id = 0;
    for (std::uint64_t expected = 1000; expected < 1070; expected++) {
        ASSERT_EQ(smAssignId(IdKind::object, id), 0);
        EXPECT_EQ(id, expected);
    }
    EXPECT_EQ(smAssignId(IdKind::volume, id), idsNotServed);
}

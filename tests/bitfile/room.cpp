// A pool takes all that fits into it. The rest goes to the next pool.
#include "bitfile/bfcopy.h"
#include "bitfile/pools.h"
#include "kernel/pkthread.h"
#include "platform/filefaults.h"
#include "process/process.h"
#include "storage/spcpool.h"

namespace
{
// Fills a pool beyond its size and checks where the rest goes: to the next pool, into new volumes,
// or back to the client as an error. Each test runs once for the disk pool and once for the FILE
// pool. Files are stored by one session or by several threads, each with a session of its own,
// under numbers from a shared counter. Limits, next pools and growth triggers are set by the tests
// as they need them.
struct SmallPool : testing::TestWithParam<const char*>, PoolFixture { // of 18 MB, on two disk or six FILE volumes
    static constexpr std::uint64_t megabyte = 1'000'000;

    SmallPool() : PoolFixture(9, 6) {}
    ~SmallPool() override // no growth outlives the pools
    {
        spcStgHalt(); // begins none from now on
        // This body runs before the destructor of PoolFixture, so processes still at work end
        // before the layers they use are halted.
        EXPECT_TRUE(procHalt(60'000));
    }
    static void update(PoolRequest request)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    static void defineNext(std::uint32_t scratchVolumes)
    {
        PoolRequest next{StoragePool{"NEXT"}, "FILES"}, request{StoragePool{GetParam()}};
        next.pool.maxScratch = scratchVolumes;
        next.give(PoolKeyword::maxScratch);
        TmTxn txn(HERE);
        ASSERT_EQ(ssDefinePool(txn, "ADMIN", next), ssOk);
        // The new pool is committed before update() names it as the next one in another
        // transaction.
        ASSERT_EQ(txn.end(), tmOk);
        request.nextPool = "NEXT";
        request.give(PoolKeyword::nextPool);
        update(std::move(request));
    }
    BfRc store(BfSession& session, int count, std::uint64_t size, std::uint32_t node = 7, const char* pool = GetParam())
    {
        TmTxn txn(HERE);
        // The first failure returns at once, before the transaction is ended, so none of its files
        // is committed.
        for (int i = 0; i < count; i++)
            if (const BfRc rc = storeBitfile(session, txn, ++lastId, size, pool, node, 1)) return rc;
        // Finishes what the session still has open for this transaction, which has to happen
        // before the commit.
        if (const BfRc rc = bfEndObject(session, txn)) return rc;
        return txn.end() == tmOk ? bfOk : bfAborted;
    }
    void storeByAll() // 64 MB, by five clients at once
    {
        std::vector<ThreadIndex> threads;
        for (std::uint32_t node = 1; node <= 5; node++)
            ASSERT_EQ(pkCreateThread(
                          "client",
                          [this, node] {
                              BfSession session;
                              BfRc rc = bfOk;
                              // Odd nodes store 2 MB files and even ones 1 MB files, eight each: 3
                              // * 16 + 2 * 8 = 64 MB.
                              for (int i = 0; i < 4 && !rc; i++)
                                  rc = store(session, 2, megabyte * (1 + node % 2), node);
                              return int{rc};
                          },
                          &threads.emplace_back()),
                      0);
        for (const ThreadIndex thread : threads) EXPECT_EQ(pkJoinThread(thread), bfOk);
    }
    // Atomic because the clients take their numbers at the same time.
    std::atomic<std::uint64_t> lastId{0};
};
INSTANTIATE_TEST_SUITE_P(, SmallPool, testing::Values("BACKUPPOOL", "FILEPOOL"),
                         [](const auto& test) { return std::string(test.param); });
} // namespace

TEST_P(SmallPool, TakesWhatFitsAfterMuchAtOnce)
{
    BfSession session;
    ASSERT_EQ(store(session, 10, megabyte), bfOk);
    for (int i = 0; i < 6; i++) ASSERT_EQ(store(session, 1, megabyte), bfOk) << i;
    // 16 MB are stored, so five more exceed the 18 MB. The small file after it shows that the pool
    // can still be used.
    EXPECT_EQ(store(session, 5, megabyte), bfNoSpace);
    EXPECT_EQ(store(session, 1, 1000), bfOk);
}

TEST_P(SmallPool, ComparesTheLargestSizeWithEachObject)
{
    PoolRequest request{StoragePool{GetParam()}};
    request.pool.maxSize = megabyte / 10;
    request.give(PoolKeyword::maxSize);
    update(std::move(request));
    BfSession session;
    // Together 250'000 bytes, above the limit of 100'000, but each file is well below it.
    ASSERT_EQ(store(session, 50, 5000), bfOk);
    // An announcement of 10 MB is no object. It must not make the pool refuse the files of 90'000
    // bytes that follow.
    bfExpect(session, 10 * megabyte);
    EXPECT_EQ(store(session, 3, 90'000), bfOk);
    EXPECT_EQ(store(session, 1, megabyte / 10 + 1), bfTooLarge);
    // The refusal of one file must not hinder the next.
    EXPECT_EQ(store(session, 1, 10), bfOk);
}

TEST_P(SmallPool, LeavesTheRestToTheNextPoolForAllClients)
{
    defineNext(50);
    storeByAll();
}

TEST_P(SmallPool, LeavesAnAggregateOfSmallFilesToTheNextPoolWhenItHasNoRoomForAll)
{
    const char* const source = GetParam() == std::string("FILEPOOL") ? "BACKUPPOOL" : "FILEPOOL";
    BfSession session;
    ASSERT_EQ(store(session, 6, megabyte, 7, source), bfOk);
    const std::uint64_t aggregate = 1;
    // Stored before there is a next pool, so these 14 MB are surely in this one and leave too
    // little for the 6 MB aggregate.
    ASSERT_EQ(store(session, 14, megabyte), bfOk);
    defineNext(50);
    PoolRequest request{StoragePool{GetParam()}};
    // Each file of 1 MB is within the limit, though the aggregate as a whole is not.
    request.pool.maxSize = 2 * megabyte;
    request.give(PoolKeyword::maxSize);
    update(std::move(request));
    bool has = false;
    BfMoved moved;
    TmTxn txn(HERE);
    BfMover mover(session, txn, {poolOf(source).id, poolOf(GetParam()).id});
    ASSERT_EQ(mover.copy(aggregate), bfOk);
    ASSERT_EQ(mover.finish(moved), bfOk);
    // Asked in the mover's own transaction, which sees the new copy before any commit.
    EXPECT_EQ(bfHasCopy(txn, aggregate, poolOf("NEXT").id, has), bfOk);
    EXPECT_TRUE(has);
}

TEST_P(SmallPool, GrowsForWhatTheNextPoolCannotTakeEither)
{
    // One volume of 3 MB. With the 18 MB here that is too little for 25 MB, so the pool has to
    // grow.
    defineNext(1);
    spcStgRegisterTrigger(GetParam(), {90, 100, engine.folder / "new"});
    BfSession session;
    EXPECT_EQ(store(session, 1, 25 * megabyte), bfOk);
}

TEST_P(SmallPool, LetsAllClientsWaitWhileItGrows)
{
    spcStgRegisterTrigger(GetParam(), {90, 20, engine.folder / "new"});
    // There is no next pool, so the 64 MB fit only if clients that find the pool full wait for new
    // volumes.
    storeByAll();
}

TEST_P(SmallPool, DoesNotGrowForWhatItsDiskCannotHold)
{
    const auto capacity = [] {
        SpaceStatus space;
        TmTxn txn(HERE);
        EXPECT_EQ(ssGetPoolStatus(txn, poolOf(GetParam()), space), ssOk);
        return space.triggerMegabytes;
    };
    const double before = capacity();
    filesSetSpace(60 << 20);
    spcStgRegisterTrigger(GetParam(), {90, 20, engine.folder / "new"});
    BfSession session;
    // 18 MB in the pool and about 63 MB of disk space cannot hold 90 MB. Growing would be in vain,
    // so the capacity must stay as it was.
    EXPECT_EQ(store(session, 1, 90 * megabyte), bfNoSpace);
    EXPECT_EQ(capacity(), before);
    // More than the pool holds now, but within reach of the disk, so this time it grows.
    EXPECT_EQ(store(session, 1, 30 * megabyte), bfOk);
    // Otherwise the limit on disk space would still apply to later tests in this process.
    filesForgetFaults();
}

// Pools to which space triggers add volumes.
#include <gtest/gtest.h>

#include "platform/pointcontrol.h"
#include "process/process.h"
#include "storage/spcpool.h"
#include "storage/ss_private.h"
#include "support/engine.h"

namespace
{
// Tests the background growth of a storage pool that starts with one volume. A test registers a
// trigger, writes until the pool is full enough, and waits at named points in the growth's course:
// holding the first point freezes a growth so that the test can act meanwhile, and counted passes
// of the second tell how many growths have ended. The volume names then show which trigger added
// what.
struct PoolGrowth : testing::Test {
    static constexpr const char *begins = "spc.pool.growth", *ended = "spc.pool.growth.ended";
    TestEngine engine;
    StoragePool pool{"BACKUPPOOL"};
    std::uint64_t nextId = 1;

    PoolGrowth()
    {
        pointRelease(ended); // from now on, passes of this point are counted
        {
            TmTxn txn(HERE);
            EXPECT_EQ(tbCreateDeclared(txn), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(ssInit(), 0);
        VolumeRequest volume{engine.makeVolume("one", 20), pool.name, "ADMIN"};
        TmTxn txn(HERE);
        EXPECT_EQ(ssFindPool(txn, pool), ssOk);
        EXPECT_EQ(ssDefineVolume(txn, volume), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    ~PoolGrowth() override
    {
        ssHalt();
        pointsForget();
    }
    SpcPoolTrigger trigger(const std::string& prefix) const { return {50, 20, engine.folder / prefix}; }

    // Leaves the output open, so that the caller decides when to close it and end the transaction.
    // The room is taken without being filled, as these tests depend on amounts and not on content.
    void write(SsStore& output, TmTxnDesc* txn, int megabytes)
    {
        ASSERT_EQ(output.open(txn, pool.id, {0, nextId++}, 0), ssOk);
        for (std::size_t left = static_cast<std::size_t>(megabytes) << 20; left > 0;) {
            const std::size_t count = std::min(left, output.room().size());
            ASSERT_EQ(output.take(count), ssOk);
            left -= count;
        }
    }
    void store(int megabytes)
    {
        TmTxn txn(HERE);
        SsStore output;
        SsStored stored;
        write(output, txn, megabytes);
        ASSERT_EQ(output.close(stored), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    std::string volumes() const
    {
        TbRc rc;
        std::string names;
        TmTxn txn(HERE);
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
            names += volume.name.substr(volume.name.rfind('/') + 1, 3) + " ";
        return names;
    }
};
} // namespace

TEST_F(PoolGrowth, CanBeCancelledAndIsTriedAgainLater)
{
    // Must be held before the data is stored, or the growth could finish before it is cancelled.
    pointHold(begins);
    spcStgRegisterTrigger("", trigger("new"));
    // 11 of the volume's 20 megabytes are 55 percent, past the trigger's 50.
    store(11);
    ASSERT_TRUE(pointAwait(begins));
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    EXPECT_EQ(procCancelProcess(process.number), procOk);
    pointRelease(begins);
    ASSERT_TRUE(pointAwait(ended, 1));
    EXPECT_EQ(volumes(), "one ");
    store(3);
    // The first pass was the cancelled growth, which added nothing; the two after it added a
    // volume each.
    ASSERT_TRUE(pointAwait(ended, 3));
    EXPECT_EQ(volumes(), "new new one ");
}

TEST_F(PoolGrowth, EndsAsItBeganWhenItsTriggerChanges)
{
    pointHold(begins);
    spcStgRegisterTrigger("", trigger("old"));
    store(11);
    ASSERT_TRUE(pointAwait(begins));
    // The growth is held at its start while its trigger is replaced. It still adds "old", with the
    // prefix it began with, and the next growth follows the new trigger.
    spcStgRemoveTrigger("");
    spcStgRegisterTrigger(pool.name, trigger("new"));
    store(3);
    pointRelease(begins);
    ASSERT_TRUE(pointAwait(ended, 2));
    EXPECT_EQ(volumes(), "new old one ");
}

TEST_F(PoolGrowth, BeginsWhileOneTransactionFillsThePool)
{
    spcStgRegisterTrigger("", trigger("new"));
    SsStore output;
    SsStored stored;
    TmTxn txn(HERE);
    write(output, txn, 11);
    // The transaction is still open and the output not closed, so growth must react to space that
    // is taken but not committed.
    EXPECT_TRUE(pointAwait(ended));
    EXPECT_EQ(output.close(stored), ssOk);
    EXPECT_EQ(volumes(), "new one ");
}

TEST_F(PoolGrowth, HelpsWhoeverHasFoundNoRoomInAnEmptyPool)
{
    spcStgRegisterTrigger("", trigger("new"));
    // Nothing is stored here, so the pool's use alone would not start a growth; the reported lack
    // of room has to.
    spcStgCheckTrigger(pool.name, spcNoRoom);
    EXPECT_TRUE(pointAwait(ended));
    EXPECT_EQ(volumes(), "new one ");
}

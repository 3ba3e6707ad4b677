/*
 * Erases one of two stored files by force, so that its space on the volume belongs to nothing, and
 * has bfRepairVolume find and free that space without harm to the other file.
 */
#include "bitfile/bfaudit.h"
#include "bitfile/pools.h"

// The space of a lost file is freed, and the other file stays.
TEST(VolumeRepair, RemovesWhatBelongsToNoFile)
{
    PoolFixture pools;
    BfSession session;
    for (const std::uint64_t id : {1, 2}) {
        TmTxn txn(HERE);
        ASSERT_EQ(storeBitfile(session, txn, id, 300'000, "FILEPOOL", 1, 1), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    PoolVolume volume;
    {
        TmTxn txn(HERE);
        SequentialVolume row;
        ASSERT_EQ(sequentialVolumes.first(txn, row), tbOk);
        volume.name = row.name;
        ASSERT_EQ(poolVolumes.fetch(txn, volume), tbOk);
        ASSERT_EQ(afLayer.eraseByForce(txn, 1), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The first run removes the one leftover, and the second must find nothing more to do.
    for (const std::uint32_t expected : {1, 0}) {
        std::uint32_t removed = 0;
        EXPECT_EQ(bfRepairVolume(volume, removed), bfOk);
        EXPECT_EQ(removed, expected);
    }
    TmTxn txn(HERE);
    SequentialVolume row{volume.id};
    ASSERT_EQ(sequentialVolumes.fetch(txn, row), tbOk);
    EXPECT_EQ(row.occupancy, occupancy().segments);
    BfRc rc;
    EXPECT_EQ(retrieve(session, 2, {}, rc), 300'000);
}

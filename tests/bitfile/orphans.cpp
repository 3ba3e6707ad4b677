// Copies that no file needs are deleted, and no file loses its last good copy.
#include "bitfile/bfaudit.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bforphans.h"
#include "bitfile/pools.h"
#include "session/assignid.h"

namespace
{
// Searches a copy pool for copies that serve no file and checks which ones are deleted. Files are
// stored in a FILE pool, three to an aggregate, and copied to the copy pool. One test then takes
// away, step by step, the reasons for keeping a copy: the aggregate is rebuilt, an original
// vanishes, and at last the pool's own name is removed. Between these steps the search is reset
// and run again, and the bitfiles left in the copy pool are listed.
struct Orphans : PoolFixture, testing::Test {
    static constexpr std::uint64_t size = 9000;
    BfSession session;
    // Initialised in this order after the PoolFixture base, which has by then defined the device
    // class that the copy pool needs.
    const std::int32_t copies = defineCopyPool(), pool = poolOf("FILEPOOL").id;

    Orphans()
    {
        static std::uint64_t last;
        last = 1000;
        smSetIdSource(IdKind::object, [](std::uint64_t& id) {
            id = ++last;
            return 0;
        });
    }
    static std::int32_t defineCopyPool()
    {
        PoolRequest request{StoragePool{"COPIES"}, "FILES", PoolType::copy};
        request.pool.maxScratch = 50;
        request.give(PoolKeyword::maxScratch);
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
        return poolOf("COPIES").id;
    }
    void storeFrom(std::uint64_t first) // three files in one aggregate
    {
        TmTxn txn(HERE);
        for (std::uint64_t id = first; id < first + 3; id++)
            EXPECT_EQ(storeBitfile(session, txn, id, size, "FILEPOOL", 7, 1), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    void move(std::uint64_t id, const BfMoveOrder& order)
    {
        BfMoved moved;
        TmTxn txn(HERE);
        BfMover mover(session, txn, order);
        EXPECT_EQ(mover.copy(id), bfOk);
        EXPECT_EQ(mover.finish(moved), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The numbers come in the order of the scan, and the test relies on the lowest coming first.
    static std::vector<std::uint64_t> bitfilesIn(std::int32_t pool)
    {
        TbRc rc;
        std::vector<std::uint64_t> found;
        TmTxn txn(HERE);
        for (const SequentialBitfile& row : sequentialBitfiles.scan(txn, rc))
            if (row.pool == pool) found.push_back(row.id);
        return found;
    }
    // Returns how many orphans were found. Without repairs they are counted but stay where they
    // are.
    static std::uint32_t run(bool repairs)
    {
        BfOrphanSearch search;
        search.repairs = repairs;
        EXPECT_EQ(bfRepairOrphans(search), bfOk);
        return search.removed;
    }
};
} // namespace

TEST_F(Orphans, AreDeletedAndOtherCopiesStay)
{
    storeFrom(1);
    storeFrom(11);
    for (const std::uint64_t id : {1, 11}) move(id, {pool, copies, BfOldCopy::stays});
    EXPECT_EQ(run(true), 0u);

    {
        TmTxn txn(HERE);
        ASSERT_EQ(bfDestroy(txn, 2, false), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Files 1 and 3 go into a new aggregate, so the copy with number 1 has lost its original, yet
    // still contains both files.
    move(1, {pool, pool, BfOldCopy::goes, true});
    // New numbers begin at 1001, so the rebuilt aggregate comes after 11.
    const std::uint64_t rebuilt = bitfilesIn(pool).back();
    move(rebuilt, {pool, copies, BfOldCopy::stays});
    ASSERT_EQ(bitfilesIn(copies), (std::vector<std::uint64_t>{1, 11, rebuilt}));
    std::uint64_t last = 0;
    ASSERT_EQ(bfResetOrphans(last), bfOk);
    // At the first search the copy pool held only 1 and 11. The rebuilt aggregate was copied
    // later.
    EXPECT_EQ(last, 11u);
    { // the younger copy would be kept if it were not damaged
        bool hasChanged = false;
        TmTxn txn(HERE);
        ASSERT_EQ(bfSetDamaged(txn, copies, rebuilt, true, hasChanged), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(run(false), 1u);
    EXPECT_EQ(bitfilesIn(copies).size(), 3u);
    EXPECT_EQ(run(true), 1u);
    // Copies 1 and rebuilt hold the same files. The damaged one goes, and the older one stays as
    // the only good copy.
    EXPECT_EQ(bitfilesIn(copies), (std::vector<std::uint64_t>{1, 11}));
    BfRc rc;
    for (const std::uint64_t id : {1, 3, 11, 12, 13}) EXPECT_EQ(retrieve(session, id, {}, rc), size) << id;
    // The session could still hold the last aggregate open, whose row is removed next.
    bfEndRtrv(session);

    { // a copy without its original
        TmTxn txn(HERE);
        ASSERT_EQ(sequentialBitfiles.remove(txn, {11, pool}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    ASSERT_EQ(bfResetOrphans(last), bfOk);
    EXPECT_EQ(run(true), 1u);
    EXPECT_EQ(bitfilesIn(copies), (std::vector<std::uint64_t>{1}));

    {
        TmTxn txn(HERE);
        // Without its name the pool no longer exists, so even copy 1, kept until now, has to go.
        ASSERT_EQ(poolNames.remove(txn, {copies}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    ASSERT_EQ(bfResetOrphans(last), bfOk);
    EXPECT_EQ(run(true), 1u);
    EXPECT_TRUE(bitfilesIn(copies).empty());
    // The original in the FILE pool is untouched and still serves file 1.
    EXPECT_EQ(retrieve(session, 1, {}, rc), size);
}

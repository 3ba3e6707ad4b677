// Bitfiles that move between pools.
#include <random>

#include "bitfile/bfcopy.h"
#include "bitfile/pools.h"
#include "kernel/options.h"
#include "session/assignid.h"

namespace
{
// Moves bitfiles between a disk pool and a FILE pool with BfMover, then reads them back and
// compares the tables and volumes with what should be left. Files stored in one transaction form
// an aggregate that goes by the number of its first file. The helper for moving copies the named
// bitfiles, runs a hook and finishes, all in one transaction, so the hook can change things
// between copying and finishing. Most helpers open and end a transaction of their own, which makes
// their changes final at once. Tests that expect a copy to fail drive the mover themselves.
struct Moves : PoolFixture, testing::Test {
    BfSession session;
    const std::int32_t disks = poolOf("BACKUPPOOL").id, files = poolOf("FILEPOOL").id;

    Moves()
    {
        options.noRetrieveDate = true; // storing the date of a read could lock what is to be moved
        // The lambda captures nothing, so the counter is static. It is set back for each test: the
        // first number given out is 1001, above the file numbers used here, and a test can name a
        // rebuilt aggregate by it.
        static std::uint64_t last;
        last = 1000;
        smSetIdSource(IdKind::object, [](std::uint64_t& id) {
            id = ++last;
            return 0;
        });
    }
    void storeTogether(std::uint64_t first, std::uint64_t count, std::uint64_t size)
    {
        TmTxn txn(HERE);
        for (std::uint64_t id = first; id < first + count; id++)
            ASSERT_EQ(storeBitfile(session, txn, id, size, "BACKUPPOOL", 7, 1), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Commits by itself, so a deletion made from the hook of move() is already final when the
    // mover finishes.
    static void destroy(std::uint64_t id)
    {
        TmTxn txn(HERE);
        ASSERT_EQ(bfDestroy(txn, id, false), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Expects each copy to succeed. The result tells how many files were moved and which bitfiles
    // were left where they were.
    BfMoved move(
        const BfMoveOrder& order, const std::vector<std::uint64_t>& bitfiles,
        const std::function<void()>& beforeEnd = [] {})
    {
        BfMoved moved;
        TmTxn txn(HERE);
        BfMover mover(session, txn, order);
        for (const std::uint64_t id : bitfiles) EXPECT_EQ(mover.copy(id), bfOk) << id;
        // By now the data has been copied, but finish() has not yet decided which copies replace
        // the old ones.
        beforeEnd();
        EXPECT_EQ(mover.finish(moved), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
        return moved;
    }
    static void spoil(std::uint64_t id, std::uint64_t offset = 300'000) // a byte on a disk volume
    {
        // Only the first segment of the first copy is looked at, so the offset has to lie within
        // it.
        const SsSegment at = copiesOf(id).at(0).stored.segments.at(0);
        VolumeName volume{at.volume};
        TmTxn txn(HERE);
        ASSERT_EQ(volumeNames.fetch(txn, volume), tbOk);
        File file;
        // The complement of the byte that was stored differs from it in every bit, so the write
        // surely changes the data.
        const std::byte wrong[] = {~byteAt(id, offset)};
        static constexpr std::uint64_t headers = ssBlockHeader + ssFrameHeader, dataOfFrame = ssLargestFrame - headers;
        // The quotient picks the frame and the remainder the byte behind its headers, since a full
        // frame carries only dataOfFrame bytes of data. The start counts blocks of 4096 bytes,
        // shifted by one: with start 10 the first frame begins at byte 45'056.
        const std::uint64_t frame = (at.start + 1) * 4096ull + offset / dataOfFrame * ssLargestFrame;
        ASSERT_EQ(file.open(volume.name, fileWrite), 0);
        ASSERT_EQ(file.writeAt(frame + headers + offset % dataOfFrame, wrong), 0);
    }
    // Wrong bytes make retrieve() return -1, so this one comparison checks the content as well as
    // the length.
    void expectWhole(std::uint64_t id, std::uint64_t size)
    {
        BfRc rc;
        EXPECT_EQ(retrieve(session, id, {}, rc), static_cast<std::int64_t>(size)) << id << ", result " << rc;
    }
    static std::vector<BfCopy> copiesOf(std::uint64_t id)
    {
        TmTxn txn(HERE);
        std::vector<BfCopy> copies;
        EXPECT_EQ(bfFindCopies(txn, id, copies), bfOk);
        return copies;
    }
};
} // namespace

TEST_F(Moves, WholeAggregatesGoBackAndForth)
{
    storeTogether(1, 5, 300'000);
    storeTogether(6, 1, 2'000'000);
    // Leaves a gap in aggregate 1, which now has the four files 1, 3, 4 and 5.
    destroy(2);
    const Occupancy before = occupancy();
    expectWhole(1, 300'000); // the session keeps the aggregate open
    const BfMoved moved = move({disks, files}, {1, 6});
    // Four files of the aggregate and file 6. The deleted file 2 is not counted.
    EXPECT_EQ(moved.files, 5u);
    EXPECT_EQ(bfMigratableBytes(disks), 0u);
    EXPECT_EQ(copiesOf(1).size(), 1u);
    for (const std::uint64_t id : {1, 3, 4, 5}) expectWhole(id, 300'000);
    expectWhole(6, 2'000'000);
    const Occupancy after = occupancy();
    EXPECT_EQ(after.files, before.files);
    EXPECT_EQ(after.bytes, before.bytes);
    EXPECT_EQ(after.logicalBytes, before.logicalBytes);
    EXPECT_NEAR(static_cast<double>(wantedOnVolumes()), static_cast<double>(after.logicalBytes), 100);

    // A move within one pool has to work too, before everything goes back to disk.
    move({files, files}, {1});
    move({files, disks}, {1, 6});
    EXPECT_EQ(wantedOnVolumes(), 0u);
    EXPECT_EQ(bfMigratableBytes(disks), before.bytes);
    destroy(3);
    for (const std::uint64_t id : {1, 4, 5}) expectWhole(id, 300'000);
    for (const std::uint64_t id : {1, 4, 5, 6}) destroy(id);
    const Occupancy none = occupancy();
    // The numbers are unsigned, so a sum of zero means that each of them is zero.
    EXPECT_EQ(none.files + none.bytes + none.logicalBytes + none.segments, 0u);
}

TEST_F(Moves, AggregatesLeaveTheirDeletedFilesBehind)
{
    storeTogether(1, 6, 300'000);
    move({disks, files}, {1});
    for (const std::uint64_t id : {1, 4, 5}) destroy(id);
    expectWhole(2, 300'000); // the session keeps the old aggregate open
    // With the last value of the order set, the remaining files 2, 3 and 6 are written into a new
    // aggregate without the gaps of 1, 4 and 5.
    EXPECT_EQ(move({files, files, BfOldCopy::goes, true}, {1}).files, 3u);
    // Number 1 stood for the old aggregate, which is gone. The new one is 1001.
    EXPECT_TRUE(copiesOf(1).empty());
    for (const std::uint64_t id : {2, 3, 6}) expectWhole(id, 300'000);
    const Occupancy all = occupancy();
    EXPECT_EQ(all.files, 3u);
    EXPECT_EQ(all.bytes, all.logicalBytes);
    EXPECT_EQ(all.bytes, all.segments);
    // Three files of 300'000 make 900'000 bytes, which leaves less than 10'000 for all that is
    // stored around them.
    EXPECT_LT(all.bytes, 910'000u);
    EXPECT_EQ(wantedOnVolumes(), all.bytes);

    { // a file is deleted while the others are being written
        destroy(2);
        // File 3 is already copied when the hook deletes it, so the new aggregate would contain a
        // deleted file. The mover must leave 1001 as it is.
        const BfMoved moved = move({files, files, BfOldCopy::goes, true}, {1001}, [] { destroy(3); });
        EXPECT_EQ(moved.left, (std::vector<std::uint64_t>{1001}));
    }
    expectWhole(6, 300'000);
    destroy(6);
    EXPECT_EQ(occupancy().segments, 0u);
    TmTxn txn(HERE);
    Aggregate row;
    // The row of an aggregate has to go with its last file.
    EXPECT_EQ(aggregates.first(txn, row), tbNotFound);
}

TEST_F(Moves, AFileWhosePlaceWasLostHasNoDataInARebuiltAggregate)
{
    const auto lose = [](std::uint64_t file, std::uint64_t aggregate) { // as the database audit marks it
        TmTxn txn(HERE);
        // The row stays, so the file still belongs to the aggregate, but zeros stand in the
        // columns that told its place.
        ASSERT_EQ(aggregatedFiles.replace(txn, {file, aggregate, 0, 0}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    };
    storeTogether(1, 5, 300'000);
    move({disks, files}, {1});
    destroy(1);
    lose(4, 1);
    move({files, files, BfOldCopy::goes, true}, {1});
    for (const std::uint64_t id : {2, 3, 5}) expectWhole(id, 300'000);

    storeTogether(11, 5, 600'000); // an aggregate damaged where a deleted file lay, and so read file by file
    // The default offset of 300'000 lies within file 11, which is 600'000 bytes long and is
    // deleted next.
    spoil(11);
    destroy(11);
    lose(14, 11);
    move({disks, files}, {11});
    for (const std::uint64_t id : {12, 13, 15}) expectWhole(id, 600'000);

    storeTogether(21, 5, 600'000);
    // Offset 700'000 is past the 600'000 bytes of file 21 and so hits file 22, the one deleted
    // next.
    spoil(21, 700'000);
    destroy(22);
    lose(21, 21); // the file that has the aggregate's number
    move({disks, files}, {21});
    for (const std::uint64_t id : {23, 24, 25}) expectWhole(id, 600'000);

    storeTogether(31, 3, 300'000); // an aggregate of which only lost files are left
    move({disks, files}, {31});
    destroy(31);
    lose(32, 31);
    lose(33, 31);
    BfMoved moved;
    TmTxn txn(HERE);
    // The mover is used directly because move() expects every copy to succeed.
    BfMover mover(session, txn, {files, files, BfOldCopy::goes, true});
    EXPECT_EQ(mover.copy(31), bfDamaged);
    EXPECT_TRUE(mover.canGoOn());
    ASSERT_EQ(mover.finish(moved), bfOk);
    EXPECT_EQ(txn.end(), tmOk);
    ASSERT_EQ(moved.unread.size(), 2u);
    // Two entries with the sum 65 are accepted in either order.
    EXPECT_EQ(moved.unread[0].id + moved.unread[1].id, 32u + 33u) << "no other file is damaged";
}

TEST_F(Moves, WhatChangesMeanwhileStays)
{
    for (const std::uint64_t id : {1, 10, 20}) storeTogether(id, 3, 50'000);
    // Begun outside the move and still open when it ends, so the deletion of file 11 is undecided
    // while the mover finishes.
    TmTxn other(HERE);
    const BfMoved moved = move({disks, files}, {1, 10, 20}, [&] {
        destroy(1);
        for (const std::uint64_t id : {2, 3}) destroy(id);
        ASSERT_EQ(bfDestroy(other, 11, false), bfOk);
    });
    // Only aggregate 20 with its three files is moved. All files of aggregate 1 are gone, and
    // aggregate 10 has a deletion pending.
    EXPECT_EQ(moved.files, 3u);
    EXPECT_EQ(moved.left, (std::vector<std::uint64_t>{1, 10}));
    // Brings file 11 back. It must be readable with its neighbours from the disk pool, where
    // aggregate 10 was left.
    other.abort();
    for (const std::uint64_t id : {10, 11, 12, 20, 21, 22}) expectWhole(id, 50'000);
    EXPECT_EQ(copiesOf(10).at(0).cluster.pool, disks);
    EXPECT_EQ(copiesOf(20).at(0).cluster.pool, files);
    const Occupancy all = occupancy();
    EXPECT_EQ(all.files, 6u);
    EXPECT_EQ(all.bytes, all.segments);
    // Three files of 50'000 from aggregate 20. What was copied of the other two aggregates must
    // not count.
    EXPECT_NEAR(static_cast<double>(wantedOnVolumes()), 150'000, 1000);
}

TEST_F(Moves, DamagedOnesStayAndAreMarked)
{
    for (const std::uint64_t id : {1, 2, 3, 4}) storeTogether(id, 1, 600'000);
    spoil(2);
    spoil(4, 1000); // at its beginning, which is read while the data of file 3 is still being written
    BfMoved moved;
    TmTxn txn(HERE);
    BfMover mover(session, txn, {disks, files});
    EXPECT_EQ(mover.copy(1), bfOk);
    EXPECT_EQ(mover.copy(2), bfDamaged);
    // A bitfile that cannot be read must not spoil the transaction, or files 1 and 3 would be lost
    // to the move as well.
    ASSERT_TRUE(mover.canGoOn());
    EXPECT_EQ(mover.copy(3), bfOk);
    EXPECT_EQ(mover.copy(4), bfDamaged);
    ASSERT_EQ(mover.finish(moved), bfOk);
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_EQ(moved.files, 2u);
    for (const std::uint64_t id : {2, 4}) EXPECT_TRUE(copiesOf(id).at(0).isDamaged);
    expectWhole(1, 600'000);
    expectWhole(3, 600'000);
    // Twice 600'000 for files 1 and 3. The pieces of 2 and 4 written before the damage was found
    // do not count.
    EXPECT_NEAR(static_cast<double>(wantedOnVolumes()), 1'200'000, 1000);
}

TEST_F(Moves, CachedCopiesServeUntilTheirRoomIsNeeded)
{
    constexpr std::uint64_t size = 10'000'000, count = 11;
    for (std::uint64_t id = 1; id <= count; id++) storeTogether(id, 1, size); // nearly fills the pool
    for (std::uint64_t id = 1; id <= count; id++) move({disks, files, BfOldCopy::isCached}, {id});
    // A cached copy has its successor in the other pool already, so nothing is left to migrate.
    EXPECT_EQ(bfMigratableBytes(disks), 0u);
    EXPECT_EQ(copiesOf(1).size(), 2u);
    // Eight more files, 12 to 19, need 80 MB. Two volumes of 61 MB hold 110 MB already, so cached
    // copies have to give way.
    for (std::uint64_t id = count + 1; id <= 2 * count - 3; id++) {
        storeTogether(id, 1, size);
        EXPECT_EQ(copiesOf(id).at(0).cluster.pool, disks) << id;
    }
    const auto remaining = [&] {
        std::size_t copies = 0;
        for (std::uint64_t id = 1; id <= count; id++) copies += copiesOf(id).size();
        // Each of the eleven files keeps its copy in the FILE pool, so what exceeds eleven are the
        // cached ones: 15 copies would mean 4.
        return copies - count;
    };
    // Only as much is dropped as the new files need, not the whole cache at once.
    EXPECT_GT(remaining(), 0u);
    for (std::uint64_t id = 1; id <= 2 * count - 3; id++) expectWhole(id, size);
    for (std::uint64_t id = 1; id <= 2 * count - 3; id++) destroy(id);
    TmTxn txn(HERE);
    CachedBitfile row;
    EXPECT_EQ(cachedBitfiles.first(txn, row), tbNotFound);
    SpaceStatus status;
    ASSERT_EQ(ssGetPoolStatus(txn, poolOf("BACKUPPOOL"), status), ssOk);
    EXPECT_EQ(status.usedPct, 0);
}

TEST_F(Moves, CopiesInOtherPoolsHelpOut)
{
    PoolRequest request{StoragePool{"COPYPOOL"}, "FILES", PoolType::copy};
    request.pool.maxScratch = 5;
    request.give(PoolKeyword::maxScratch);
    {
        TmTxn txn(HERE);
        ASSERT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const std::int32_t copies = request.pool.id;
    const auto isCopied = [&](std::uint64_t id) {
        bool has = false;
        TmTxn txn(HERE);
        EXPECT_EQ(bfHasCopy(txn, id, copies, has), bfOk);
        return has;
    };
    storeTogether(1, 1, 600'000);
    storeTogether(2, 3, 100'000);
    EXPECT_FALSE(isCopied(1));
    move({disks, copies, BfOldCopy::stays}, {1, 2});
    EXPECT_TRUE(isCopied(1) && isCopied(2));
    spoil(1);
    // The disk copy is damaged now, so the whole data can only come from the copy pool.
    expectWhole(1, 600'000);

    move({disks, files}, {2});
    destroy(3);
    EXPECT_EQ(move({files, files, BfOldCopy::goes, true}, {2}).files, 2u); // into another aggregate
    for (const std::uint64_t id : {2, 4}) {
        std::uint64_t physical;
        TmTxn txn(HERE);
        EXPECT_EQ(bfGetPhysicalBitfile(txn, id, physical), bfOk);
        // The rebuilt aggregate has a new number, so the copy pool is asked for the bitfile in
        // which the file lies now, not for the file.
        EXPECT_TRUE(isCopied(physical));
        expectWhole(id, 100'000);
    }
    for (const std::uint64_t id : {1, 2, 4}) destroy(id);
    EXPECT_EQ(occupancy().segments, 0u);
}

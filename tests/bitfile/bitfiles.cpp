// Bitfiles in disk and sequential pools.
#include <random>
#include <thread>

#include "bitfile/pools.h"
#include "kernel/pkthread.h"

namespace
{
// GoogleTest builds this fixture anew for each test and each pool name, so a test can number its
// files from 1 again. The tests store files inside transactions, end or drop these, and then check
// through retrieve() and occupancy() that just the committed changes count.
struct Bitfiles : PoolFixture, testing::TestWithParam<const char*> { // the parameter is the pool
    // Leaves the transaction open: the caller can put several files into it and decides whether
    // they commit.
    static BfRc store(BfSession& session, TmTxnDesc* txn, std::uint64_t id, std::uint64_t size, std::uint32_t group = 1)
    {
        return storeBitfile(session, txn, id, size, GetParam(), 7, group);
    }
};
// The empty prefix keeps the suite's name short, and the pool's name becomes the end of each
// test's name, as in "/FILEPOOL".
INSTANTIATE_TEST_SUITE_P(, Bitfiles, testing::Values("BACKUPPOOL", "FILEPOOL"),
                         [](const auto& test) { return std::string(test.param); });
} // namespace

TEST_P(Bitfiles, ComeBackWholeAndInPartsAfterAnyMixOfChanges)
{
    // The seed differs from run to run. The trace prints it with a failure, so that the same
    // sequence can be repeated by setting it here.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    BfSession session;
    std::map<std::uint64_t, std::uint64_t> stored; // id and size
    std::uint64_t nextId = 1;
    for (int round = 0; round < 120; round++) {
        // The model takes this round's changes and replaces "stored" only after a commit.
        auto model = stored;
        TmTxn txn(HERE);
        const std::uint32_t group = random() % 3;
        for (int i = random() % 12; i > 0; i--) {
            // About one file in twenty may be large. The size is at least 1, because the reads
            // below draw an offset with "% size".
            const std::uint64_t size = random() % 20 ? 1 + random() % 9000 : 1 + random() % 2'000'000;
            ASSERT_EQ(store(session, txn, nextId, size, group), bfOk);
            // Ids of dropped rounds are not used again, which leaves gaps in "stored".
            model[nextId++] = size;
        }
        for (int i = random() % 10; i > 0 && !stored.empty(); i--) {
            // Takes the first committed id that is not below the number drawn: with ids 2 and 5, a
            // 3 gives 5. There may be none, and erase() returns 0 if this round has already
            // destroyed the file, so no file is destroyed twice.
            auto victim = stored.lower_bound(random() % nextId);
            if (victim == stored.end() || !model.erase(victim->first)) continue;
            ASSERT_EQ(bfDestroy(txn, victim->first, false), bfOk);
        }
        // One round in four leaves without end(). Its stores and deletions must then have no
        // effect, so "stored" stays as it was.
        if (random() % 4 == 0) continue;
        ASSERT_EQ(txn.end(), tmOk);
        stored = model;
    }

    BfRc rc;
    std::uint64_t all = 0;
    for (const auto& [id, size] : stored) {
        ASSERT_EQ(retrieve(session, id, {}, rc), size) << id << ", result " << rc;
        const std::uint64_t offset = random() % size;
        // The part has at least one byte and ends within the file: with size 10 and offset 7, the
        // length is 1 to 3. A length of 0 would mean the rest of the file.
        const std::uint64_t length = 1 + random() % (size - offset);
        ASSERT_EQ(retrieve(session, id, {offset, length}, rc), length) << id << ", result " << rc;
        all += size;
    }
    bfEndRtrv(session);
    const Occupancy full = occupancy();
    EXPECT_EQ(full.files, stored.size());
    EXPECT_EQ(full.bytes, full.segments);
    EXPECT_GE(full.logicalBytes, all);
    EXPECT_LE(full.logicalBytes, full.bytes);
    if (std::string(GetParam()) == "FILEPOOL") {
        const auto wanted = static_cast<double>(wantedOnVolumes()), should = static_cast<double>(full.logicalBytes);
        // Allows a difference of two percent.
        EXPECT_NEAR(wanted, should, should / 50);
    }

    TmTxn txn(HERE);
    // Files from many transactions go in a single one, after which the pool has to count as empty.
    for (const auto& [id, size] : stored) ASSERT_EQ(bfDestroy(txn, id, false), bfOk);
    ASSERT_EQ(txn.end(), tmOk);
    const Occupancy empty = occupancy();
    EXPECT_EQ(empty.files + empty.bytes + empty.logicalBytes + empty.segments, 0);
    SpaceStatus status;
    TmTxn reads(HERE);
    StoragePool pool{GetParam()};
    ASSERT_EQ(ssFindPool(reads, pool), ssOk);
    ASSERT_EQ(ssGetPoolStatus(reads, pool, status), ssOk);
    EXPECT_EQ(status.usedPct, 0);
}

// Readers look for copies without a lock, while a writer adds a copy and aborts.
TEST_P(Bitfiles, NobodyFindsACopyThatLacksAPart)
{
    const StoragePool pool = poolOf(GetParam());
    BfCopy copy{1, {pool.strategy, pool.id, 7, 1}};
    // With twenty segments, a reader that came in the middle of add() could find some of them
    // without the others.
    for (std::uint32_t i = 0; i < 20; i++) copy.stored.segments.push_back({pool.id, 1, i, 0, 100});
    std::atomic<bool> isOver{false};
    std::thread writer([&] {
        for (int i = 0; i < 2000; i++) {
            // The transaction is never ended, so its copy goes away with it and the next turn can
            // add the same id again.
            TmTxn txn(HERE);
            EXPECT_EQ(bfLayerOf(pool.strategy)->add(txn, copy), bfOk);
            if (i % 100 == 0) pkDelayThread(2); // so that readers find the copy complete
        }
        isOver = true;
    });
    TmTxn txn(HERE);
    unsigned damaged = 0, whole = 0;
    while (!isOver) {
        std::vector<BfCopy> copies;
        EXPECT_EQ(bfFindCopies(txn, copy.id, copies), bfOk);
        for (const BfCopy& found : copies) (found.isDamaged ? damaged : whole)++;
    }
    writer.join();
    EXPECT_EQ(damaged, 0u);
    // Without this check the test would also pass if the reader had never met a copy.
    EXPECT_GT(whole, 0u);
}

TEST_P(Bitfiles, SaysWhatCannotBeStoredOrRead)
{
    BfSession session;
    BfRc rc;
    {
        TmTxn txn(HERE);
        ASSERT_EQ(store(session, txn, 1, 1000), bfOk);
        ASSERT_EQ(store(session, txn, 2, 500), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The last byte is at 999, so an offset of 1000 is already beyond the end, whatever the
    // length.
    EXPECT_EQ(retrieve(session, 1, {1000, 0}, rc), 0);
    EXPECT_EQ(rc, bfBeyondEnd);
    // The start is valid but only one byte is left. The request fails as a whole instead of
    // delivering that byte.
    EXPECT_EQ(retrieve(session, 1, {999, 2}, rc), 0);
    EXPECT_EQ(rc, bfPastEnd);
    // Length 0 reads up to the end: 500 - 10 = 490.
    EXPECT_EQ(retrieve(session, 2, {10, 0}, rc), 490);
    EXPECT_EQ(retrieve(session, 3, {}, rc), 0);
    EXPECT_EQ(rc, bfNotFound);

    { // too large for the pool: the transaction can go on
        TmTxn txn(HERE);
        EXPECT_EQ(store(session, txn, 4, 200 << 20), bfNoSpace);
        ASSERT_EQ(store(session, txn, 5, 100), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(retrieve(session, 5, {}, rc), 100);
    { // a source that fails in the middle of an aggregate aborts the transaction
        TmTxn txn(HERE);
        ASSERT_EQ(store(session, txn, 6, 100), bfOk);
        EXPECT_EQ(bfCreate(session, txn, {7, 100, 7, 1, GetParam()}, [](auto, auto&) { return -1; }), bfSourceFailed);
        // end() reports the abort, and file 6 is lost too, although its own store succeeded.
        EXPECT_EQ(txn.end(), tmAborted);
    }
    EXPECT_EQ(retrieve(session, 6, {}, rc), 0);
    EXPECT_EQ(rc, bfNotFound);
}

TEST_P(Bitfiles, AnAggregateOutlivesItsFirstObject)
{
    BfSession session;
    BfRc rc;
    {
        TmTxn txn(HERE);
        for (const std::uint64_t id : {1, 2}) ASSERT_EQ(store(session, txn, id, 1000), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The second turn finds the file gone. That result does not spoil the transaction, which still
    // commits.
    for (const BfRc expected : {bfOk, bfNotFound}) {
        TmTxn txn(HERE);
        EXPECT_EQ(bfDestroy(txn, 1, true), expected);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(retrieve(session, 2, {}, rc), 1000);
    EXPECT_EQ(retrieve(session, 1, {}, rc), 0); // and not the data of the other file
    EXPECT_EQ(rc, bfNotFound);
}

// Files can be deleted even if their pool's counts of files and bytes are too small.
TEST(WrongFigures, AreCountedAgainWhenMoreGoesThanThereIs)
{
    // Declared before the session, so that the session is destroyed first.
    PoolFixture pools;
    BfSession session;
    const auto store = [&session](std::uint64_t id) {
        TmTxn txn(HERE);
        EXPECT_EQ(storeBitfile(session, txn, id, 5000, "FILEPOOL", 7, 1), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    };
    for (const std::uint64_t id : {1, 2, 3}) store(id);
    const Occupancy three = occupancy();
    {
        TmTxn txn(HERE);
        SequentialCluster cluster;
        VolumeCluster onVolume;
        ASSERT_EQ(sequentialClusters.first(txn, cluster), tbOk);
        ASSERT_EQ(volumeClusters.first(txn, onVolume), tbOk);
        // Sets the counts below what a single file takes away, in the same transaction that then
        // destroys one.
        cluster.files = 0;
        cluster.bytes = onVolume.bytes = 1;
        cluster.logicalBytes = 1;
        ASSERT_EQ(sequentialClusters.replace(txn, cluster), tbOk);
        ASSERT_EQ(volumeClusters.replace(txn, onVolume), tbOk);
        ASSERT_EQ(bfDestroy(txn, 1, false), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const Occupancy two = occupancy();
    EXPECT_EQ(two.files, 2);
    EXPECT_EQ(two.bytes, two.segments);
    // The files are equally large, so two thirds of the bytes must be left. Multiplying crosswise
    // avoids a division that could round.
    EXPECT_EQ(two.bytes * 3, three.bytes * 2);
    TmTxn txn(HERE);
    VolumeCluster onVolume;
    ASSERT_EQ(volumeClusters.first(txn, onVolume), tbOk);
    // The volume's own count has been corrected as well, not just the pool's.
    EXPECT_EQ(onVolume.bytes, two.bytes);
    for (const std::uint64_t id : {2, 3}) ASSERT_EQ(bfDestroy(txn, id, false), bfOk);
    EXPECT_EQ(txn.end(), tmOk);
}

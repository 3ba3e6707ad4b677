// Shredding: the tests look for deleted data in the files of the volumes.
#include "bitfile/bfshred.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <random>
#include <set>

#include "bitfile/bfcopy.h"
#include "bitfile/pools.h"
#include "db/bv.h"
#include "output/stream.h"
#include "platform/filefaults.h"
#include "session/assignid.h"
#include "storage/disk/ds_private.h"

namespace
{
// Ids index the arrays below, and objects.next is not set back between the rounds of a test, so no
// test may draw an id above 19,999.
constexpr std::uint32_t mostObjects = 20'000;
enum State : std::uint8_t { unknown, stored, isGoing, gone };

struct Objects { // shared with the process that stores them
    std::atomic<std::uint64_t> next{1};
    std::atomic<std::uint32_t> sizes[mostObjects]{};
    std::atomic<State> states[mostObjects]{};
    std::atomic<std::uint32_t> deleted{0}, shredded{0};
    std::atomic<bool> isDown{false}; // the power has failed
};

// The data of an object is its name, repeated.
struct Name {
    // The name has 8 + 7 + 1 = 16 characters, and text has room for the closing zero. Id 42 gives
    // "<object 0000042>"; at() takes the place modulo 16, so place 16 is '<' again and the zero
    // never gets into the data.
    explicit Name(std::uint64_t id) { std::snprintf(text, sizeof text, "<object %07u>", static_cast<unsigned>(id)); }
    std::byte at(std::uint64_t place) const { return static_cast<std::byte>(text[place % 16]); }
    char text[17];
};

struct ShreddingPool : PoolFixture, testing::Test {
    Objects& objects;
    BfSession session;

    // The mapping is MAP_SHARED so that what a child process writes into objects is still there
    // for the test after the child was killed.
    ShreddingPool()
        : PoolFixture(9),
          objects(*new (mmap(nullptr, sizeof(Objects), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
                      Objects)
    {
        // Assigned on a line of its own: an initializer would run for the first test alone, and
        // later tests would draw ids from memory that ~ShreddingPool has unmapped. The lambda
        // captures nothing and reaches the counter through this pointer.
        static std::atomic<std::uint64_t>* next;
        next = &objects.next;
        // Object ids drawn by the server come from the same counter as those of the tests, so they
        // cannot collide. They leave gaps among the tests' ids, and the state of such an id stays
        // unknown.
        smSetIdSource(IdKind::object, [](std::uint64_t& id) {
            id = (*next)++;
            return 0;
        });
        PoolRequest request{StoragePool{"BACKUPPOOL"}};
        request.pool.shredCount = 2;
        request.give(PoolKeyword::shred);
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    ~ShreddingPool() override { munmap(&objects, sizeof objects); }

    BfRc store(BfSession& by, TmTxnDesc* txn, std::uint64_t id, std::uint32_t size) const
    {
        std::uint64_t at = 0;
        const Name name(id);
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), size - at);
            for (std::byte& byte : buffer.first(received)) byte = name.at(at++);
            return 0;
        };
        objects.sizes[id] = size;
        return bfCreate(by, txn, {id, size, 1, 1, "BACKUPPOOL"}, source);
    }
    std::vector<std::uint64_t> storeTogether(const std::vector<std::uint32_t>& sizes)
    {
        std::vector<std::uint64_t> ids;
        TmTxn txn(HERE);
        for (const std::uint32_t size : sizes) {
            ids.push_back(objects.next++);
            EXPECT_EQ(store(session, txn, ids.back(), size), bfOk);
        }
        EXPECT_EQ(txn.end(), tmOk);
        return ids;
    }
    std::uint64_t storeUntilKilled() // only the database runs afterwards
    {
        const std::uint64_t lost = objects.next++;
        halt();
        killAfter(engine, [&] {
            start();
            BfSession by;
            TmTxn txn(HERE);
            (void)store(by, txn, lost, 5'000'000);
            // SIGKILL runs no destructors, so the open transaction is not undone here and nothing
            // overwrites what it has written.
            kill(getpid(), SIGKILL);
        });
        EXPECT_TRUE(found().contains(lost));
        engine.start();
        return lost;
    }
    static void destroy(std::uint64_t id)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(bfDestroy(txn, id, false), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // False: a byte was wrong.
    static bool read(BfSession& by, std::uint64_t id, std::uint64_t& got, BfRc& rc)
    {
        got = 0;
        bool isGood = true;
        const Name name(id);
        rc = bfRtrv(by, id, {}, {[&](std::span<const std::byte> piece) {
                        // After the first wrong byte the && no longer evaluates got++, so got
                        // stays just behind that byte while the rest of the data is still taken. A
                        // short read of right bytes gives true, so callers must also check got and
                        // rc.
                        for (const std::byte byte : piece) isGood = isGood && byte == name.at(got++);
                        return 0;
                    }});
        return isGood;
    }
    void expectWhole(std::uint64_t id)
    {
        BfRc rc;
        std::uint64_t got;
        EXPECT_TRUE(read(session, id, got, rc)) << id;
        EXPECT_EQ(rc, bfOk) << id;
        EXPECT_EQ(got, objects.sizes[id]) << id;
    }

    std::set<std::uint64_t> found() const { return foundIn({engine.folder / "one", engine.folder / "two"}); }
    static std::set<std::uint64_t> foundIn(const std::vector<std::string>& names)
    {
        std::set<std::uint64_t> ids;
        for (const std::string& name : names) {
            File file;
            // Only the first 9 MiB of each file are searched, and data behind them would go
            // unnoticed. A shorter file leaves zeros at the end, which match no name.
            std::string bytes(9 << 20, 0);
            std::size_t got = 0;
            EXPECT_EQ(file.open(name, fileRead), 0);
            EXPECT_EQ(file.readAt(0, std::as_writable_bytes(std::span(bytes)), got), 0);
            for (std::size_t at = 0; (at = bytes.find("<object ", at)) != std::string::npos; at += 8)
                if (bytes.c_str()[std::min(at + 15, bytes.size())] == '>') // it may be cut in two by the file's end
                    ids.insert(std::strtoull(bytes.c_str() + at + 8, nullptr, 10));
        }
        // No object is lost by this, since objects.next starts at 1.
        ids.erase(0); // from a name that a storage header has cut in two
        return ids;
    }
    static std::uint32_t waiting()
    {
        BfShredStatus status;
        TmTxn txn(HERE);
        EXPECT_EQ(bfQueryShredStatus(txn, status), bfOk);
        return status.files;
    }
    static void shredAll()
    {
        BfSession session;
        BfShredding pass;
        EXPECT_EQ(bfShred(session, pass), bfOk);
        EXPECT_EQ(pass.skippedFiles, 0u);
        EXPECT_EQ(waiting(), 0u);
    }
    static void update(PoolRequest& request)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Each allocated block must belong to exactly one segment.
    static void expectNoBlockLost()
    {
        TbRc rc;
        TmTxn txn(HERE);
        std::set<std::pair<std::uint32_t, std::uint32_t>> blocks;
        std::size_t sum = 0, allocated = 0;
        // sum counts a block each time a row names it, the set only once. Blocks 0 to 3 and 3 to 5
        // of one volume give a sum of 7 and a set of 6, so an overlap shows as a difference.
        const auto take = [&](std::uint32_t volume, std::uint32_t start, std::uint32_t count) {
            sum += count;
            for (std::uint32_t block = start; block < start + count; block++) blocks.insert({volume, block});
        };
        for (const DiskSegment& row : diskSegments.scan(txn, rc))
            take(row.volume, row.start, static_cast<std::uint32_t>(row.blocks));
        for (const DiskRange& row : diskRanges.scan(txn, rc)) take(row.volume, row.start, row.blocks);
        for (const DiskVolume& row : diskVolumes.scan(txn, rc)) {
            BvHandle* map = nullptr;
            ASSERT_EQ(dsOpenMap(txn, row.id, map), ssOk);
            // A block that is allocated in the map but named by neither table makes allocated
            // larger than sum.
            allocated += bvGetStatus(*map).allocated;
        }
        EXPECT_EQ(blocks.size(), sum);
        EXPECT_EQ(allocated, sum);
    }

    void storeAndDelete() const;
    void readMany() const;
    void shredMany() const;
};
} // namespace

TEST_F(ShreddingPool, KeepsNothingOfWhatHasGone)
{
    using Ids = std::set<std::uint64_t>;
    const auto some = storeTogether({700'000, 30'000, 5000, 20'000, 90}), others = storeTogether({400'000, 10'000});
    {
        TmTxn txn(HERE); // an aborted store is overwritten
        const std::uint64_t id = objects.next++;
        EXPECT_EQ(store(session, txn, id, 900'000), bfOk);
    }
    EXPECT_EQ(found(), Ids({some[0], some[1], some[2], some[3], some[4], others[0], others[1]}));

    { // a deletion that may still be undone shreds nothing
        TmTxn txn(HERE);
        for (const std::uint64_t id : others) EXPECT_EQ(bfDestroy(txn, id, false), bfOk);
        // The shredder has a session of its own and meets the locks of the open deletion. The
        // block then ends without end(), so the deletions are undone and both objects must be
        // readable again.
        BfSession shredder;
        BfShredding pass;
        EXPECT_EQ(bfShred(shredder, pass), bfOk);
        EXPECT_EQ(pass.files, 0u);
        EXPECT_TRUE(pass.hadConflicts);
    }
    for (const std::uint64_t id : others) expectWhole(id);

    destroy(some[0]);
    destroy(some[2]);
    for (const std::uint64_t id : others) destroy(id);
    EXPECT_GT(waiting(), 0u);
    // Deleting overwrites nothing by itself: all seven names are still in the volumes, and their
    // blocks must still be accounted for.
    EXPECT_EQ(found().size(), 7u);
    expectNoBlockLost();
    shredAll();
    EXPECT_EQ(found(), Ids({some[1], some[3], some[4]}));
    for (const std::size_t i : {1, 3, 4}) expectWhole(some[i]);
    expectNoBlockLost();

    destroy(some[3]);
    bool isThere = false; // a thread that stores the dates of reads can hold up the move
    // Each attempt needs a fresh transaction; one that met a lock conflict is dropped without
    // end(). The loop ends only when the commit has succeeded and the mover has left nothing
    // behind.
    while (!isThere) {
        std::vector<AggregatedFile> places;
        TmTxn txn(HERE);
        ASSERT_EQ(bfGetSubBitfileInfo(txn, some[1], LockMode::shared, places), bfOk);
        BfMover mover(session, txn, {poolOf("BACKUPPOOL").id, poolOf("FILEPOOL").id});
        BfMoved moved;
        if (mover.copy(places.front().aggregate) == bfLockConflict) continue;
        ASSERT_EQ(mover.finish(moved), bfOk);
        isThere = txn.end() == tmOk && moved.left.empty();
    }
    // The old places of some[1] and some[4] keep their data after the move, like the deleted
    // some[3], until they are shredded.
    EXPECT_EQ(found().size(), 3u);
    std::vector<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator(std::string(engine.folder / "files")))
        files.push_back(file.path());
    EXPECT_EQ(foundIn(files), Ids({some[1], some[4]})); // deleted files are not moved
    shredAll();
    EXPECT_EQ(found(), Ids());
    for (const std::size_t i : {1, 4}) expectWhole(some[i]);
}

// What is left of the aggregate goes to the next pool.
TEST_F(ShreddingPool, ShredsPartsOfAggregatesThoughItIsFull)
{
    PoolRequest request{StoragePool{"BACKUPPOOL"}};
    request.nextPool = "FILEPOOL";
    request.give(PoolKeyword::nextPool);
    update(request);
    // To get rid of some[1], the 7,000,000 bytes stored with it must go elsewhere, and next to the
    // 7,500,000 bytes of the second transaction the pool has no room for them.
    const auto some = storeTogether({3'000'000, 50'000, 4'000'000}), others = storeTogether({7'500'000});
    destroy(some[1]);
    shredAll();
    EXPECT_EQ(found(), std::set({others[0]}));
    expectWhole(some[0]);
    expectWhole(some[2]);
}

TEST_F(ShreddingPool, ShredsPartsOfAllAggregatesWithRoomForOne)
{
    std::set<std::uint64_t> kept;
    // Each turn leaves 3,500,000 bytes to keep and 50,000 to overwrite. shredAll makes a single
    // pass, so the room that one aggregate gives back has to serve the next one within that pass.
    for (int i = 0; i < 3; i++) {
        const auto some = storeTogether({3'500'000, 50'000});
        destroy(some[1]);
        kept.insert(some[0]);
    }
    shredAll();
    EXPECT_EQ(found(), kept);
}

TEST_F(ShreddingPool, OwesWhatWasDeletedWhileItShredded)
{
    const auto some = storeTogether({700'000, 30'000, 5000});
    // The deletion must come before the switch: the pool owes the overwriting from then on,
    // whatever its shredCount says later.
    destroy(some[1]);
    PoolRequest request{StoragePool{"BACKUPPOOL"}}; // switches shredding off
    request.give(PoolKeyword::shred);
    update(request);
    shredAll();
    EXPECT_EQ(found(), std::set({some[0], some[2]}));
    expectNoBlockLost();
}

TEST_F(ShreddingPool, KeepsNothingOfAStoreThatWasKilled)
{
    const std::uint64_t kept = storeTogether({50'000}).front();
    for (const char* const end : {"", ".away"}) { // the second time the volumes come after the start
        storeUntilKilled();
        // In the first round each file is renamed to its own name, which changes nothing; start()
        // finds the volumes, and ssVaryOnVol answers ssVolOnline. In the second round start()
        // finds no volume, so the remains must be overwritten when ssVaryOnVol brings it online.
        std::string names[] = {engine.folder / "one", engine.folder / "two"};
        for (const std::string& name : names) EXPECT_EQ(fileRename(name, name + end), 0);
        start();
        const OutStream out = outOpenStream("", catchNothing, StreamType::command);
        for (std::string& name : names) {
            EXPECT_EQ(fileRename(name + end, name), 0);
            EXPECT_EQ(ssVaryOnVol(name, out.get()), *end ? ssOk : ssVolOnline);
        }
        EXPECT_EQ(found(), std::set({kept}));
        expectWhole(kept);
        bfEndRtrv(session);
        expectNoBlockLost();
    }
}

TEST_F(ShreddingPool, TriesAgainToOverwriteWhatAKilledStoreHasLeft)
{
    const std::uint64_t lost = storeUntilKilled();
    for (const char* const name : {"/one", "/two"}) fileFail({FileOperation::write, name, EIO, 1, true});
    start();
    filesForgetFaults();
    // The 50,000 new bytes can cover only a little of the 5,000,000 lost ones, so both names are
    // found. The next start must overwrite the remains but spare the new object among them.
    const std::uint64_t kept = storeTogether({50'000}).front(); // in the same region
    EXPECT_EQ(found(), std::set({lost, kept}));
    halt();
    start();
    EXPECT_EQ(found(), std::set({kept}));
}

// ---- While the power fails -----------------------------------------------------------------------------------------

void ShreddingPool::storeAndDelete() const
{
    std::mt19937 random(static_cast<unsigned>(objects.next));
    BfSession by;
    std::vector<std::uint64_t> kept;
    while (!objects.isDown) {
        std::vector<std::uint64_t> ids;
        {
            TmTxn txn(HERE);
            BfRc rc = bfOk;
            // Gives 1 to 6 objects. Three out of four have at most 20,000 bytes, the others at
            // most 400,000, and none is empty.
            for (int i = random() % 6; i >= 0 && !rc; i--) {
                ids.push_back(objects.next++);
                rc = store(by, txn, ids.back(), 1 + random() % (random() % 4 ? 20'000 : 400'000));
            }
            if (rc || txn.end() != tmOk) ids.clear(); // no room until more data is shredded
        }
        // With the power gone, the commit may not have lasted. The ids stay unknown, and the test
        // accepts them whether they are there or not.
        if (objects.isDown) return;
        for (const std::uint64_t id : ids) objects.states[id] = stored;
        kept.insert(kept.end(), ids.begin(), ids.end());
        // Deletes until 30 objects are kept. After a failed store one deletion is enough: ids is
        // empty then, and the assignment at the end of the loop fills it, so the next store is
        // tried.
        while (kept.size() > 30 || (ids.empty() && !kept.empty())) {
            std::swap(kept[random() % kept.size()], kept.back());
            const std::uint64_t id = kept.back();
            // Set before bfDestroy, so that a reader whose read fails from here on can see why,
            // and the test does not demand the object if the power fails amid the deletion.
            objects.states[id] = isGoing;
            TmTxn txn(HERE);
            const BfRc rc = bfDestroy(txn, id, false);
            if (rc == bfLockConflict) objects.states[id] = stored;
            if (rc) break;
            const bool isDone = txn.end() == tmOk;
            if (objects.isDown || !isDone) return;
            objects.states[id] = gone;
            objects.deleted++;
            kept.pop_back();
            ids = {id};
        }
    }
}

void ShreddingPool::readMany() const
{
    std::mt19937 random;
    BfSession by;
    while (!objects.isDown) {
        BfRc rc;
        std::uint64_t got;
        // Picks one of the last 60 ids. With next at 10 and a draw of 25, std::min makes the id 0,
        // which no object has, so its state is unknown and it is skipped.
        const std::uint64_t next = objects.next, id = next - std::min<std::uint64_t>(next, 1 + random() % 60);
        if (objects.states[id] != stored) continue;
        const bool isGood = read(by, id, got, rc);
        const bool isWhole = rc == bfOk && got == objects.sizes[id];
        // A wrong byte is never excused. A failed or short read is, if the object is no longer
        // stored or the power is down, which is why the state is looked at again after the read.
        if (isGood && (isWhole || objects.states[id] != stored || objects.isDown)) continue;
        std::fprintf(stderr, "object %u: result %d after %u bytes\n", static_cast<unsigned>(id), rc,
                     static_cast<unsigned>(got));
        _exit(1);
    }
}

void ShreddingPool::shredMany() const
{
    BfSession by;
    while (!objects.isDown) {
        BfShredding pass;
        (void)bfShred(by, pass);
        if (!objects.isDown) objects.shredded += static_cast<std::uint32_t>(pass.files);
    }
}

TEST_F(ShreddingPool, GoesOnAfterThePowerHasFailed)
{
    const std::string journal = engine.folder / "journal";
    // deleted and shredded are not set back, so the limits grow: the second round waits for 300
    // deletions and 120 shredded files in all.
    for (std::uint32_t round = 1; round <= 3 && !HasFailure(); round++) {
        halt();
        killAfter(engine, [&] {
            filesKeepUnsynced(journal);
            start();
            for (const auto work :
                 {&ShreddingPool::storeAndDelete, &ShreddingPool::readMany, &ShreddingPool::shredMany})
                (void)pkCreateThread("worker", [this, work] { return (this->*work)(), 0; });
            while (objects.deleted < round * 150 || objects.shredded < round * 60) pkDelayThread(1);
            // Must come before the cut: a worker that still sees false after its commit knows that
            // the power was on until then, and may record the object as stored or gone.
            objects.isDown = true;
            filesCutPower();
        });
        objects.isDown = false;
        filesLoseUnsynced(journal, round);
        engine.start();
        start();
        expectNoBlockLost();
        shredAll();
        expectNoBlockLost();
        const std::set<std::uint64_t> left = found(); // includes files that were committed just before the power failed
        for (std::uint64_t id = 1; id < objects.next; id++) {
            // Objects whose commit or deletion was under way may be there or not. The state goes
            // back to unknown because the objects are destroyed below, and the next round must not
            // demand them.
            EXPECT_TRUE(objects.states[id] != stored || left.contains(id)) << id;
            objects.states[id] = unknown;
        }
        for (const std::uint64_t id : left) {
            // This also finds deleted objects that were not shredded: their names would be in
            // left, and reading them would fail.
            expectWhole(id);
            destroy(id); // the next round begins with an empty pool
        }
        bfEndRtrv(session);
    }
}

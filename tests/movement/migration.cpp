// A disk pool whose objects are migrated, copied and moved while clients store more.
#include <sys/mman.h>

#include <random>

#include "accounts/settings.h"
#include "bitfile/bfaudit.h"
#include "bitfile/bfcopy.h"
#include "bitfile/pools.h"
#include "messages/bitfile.h"
#include "movement/migration.h"
#include "movement/poolbackup.h"
#include "movement/poolrestore.h"
#include "movement/reclamation.h"
#include "movement/volumemove.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "session/assignid.h"

namespace
{
// Ids index the sizes array without a check, so a test has to stop storing before 10'000 ids are
// given out. The waiting loops below end at 5'000 ids or at round * 500. isGoing can't be taken
// for a size, as the sizes stored here end at 900'000.
constexpr std::uint64_t mostObjects = 10'000, isGoing = UINT64_MAX; // isGoing: size of an object being deleted

// Lies in a shared mapping, so what a forked process writes here is still there when that process
// is gone. The members are atomic because client, reader and mover threads use them at the same
// time.
struct Stored { // shared with the process that stores
    // Starts at 1, so sizes[0] stays 0 and a reader that draws id 0 just skips it.
    std::atomic<std::uint64_t> next{1};
    // 0 means that no committed object is known under this id: it was not stored, not yet
    // recorded, or is deleted.
    std::atomic<std::uint64_t> sizes[mostObjects]{}; // of committed objects, by id
    std::atomic<std::uint64_t> refused{0};
    // Has to be set before the power is cut. A commit that returns while this is still false then
    // ended before the cut and must survive it.
    std::atomic<bool> isDown{false}; // what commits from now on may be lost
};

// Fixture with a disk pool that migrates to FILEPOOL. Clients record what they have committed in
// `stored`, movers shift the data about meanwhile, and expectAll() at the end reads back each
// recorded object. The helpers are const although they count and record, as `stored` is a
// reference.
struct MigratingPool : PoolFixture, testing::Test {
    Stored& stored;
    // Ends the loops of storeMany(), readMany() and moveMany(), which look at it only between two
    // rounds of work. Set it before joining their threads, or the join does not return.
    std::atomic<bool> isEnough = false;
    // A plain bool, so set it before the client threads are created.
    bool deletes = false;
    // These are looked up after the PoolFixture base is built, as the pools must exist by then.
    const std::int32_t disks = poolOf("BACKUPPOOL").id, files = poolOf("FILEPOOL").id;

    MigratingPool()
        : PoolFixture(9, 500),
          stored(*new (mmap(nullptr, sizeof(Stored), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) Stored)
    {
        {
            TmTxn txn(HERE);
            EXPECT_EQ(admInstall(txn), admOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(admInit(), 0);
        // Each value is set in the pool and also named with give(), here and in the other requests
        // that change or define a pool.
        update([](PoolRequest& request) {
            request.nextPool = "FILEPOOL";
            request.pool.highMig = 40;
            request.pool.lowMig = 10;
            request.pool.migrationProcesses = 2;
            request.give(PoolKeyword::nextPool);
            request.give(PoolKeyword::highMig);
            request.give(PoolKeyword::lowMig);
            request.give(PoolKeyword::migProcess);
        });
    }
    // Unmapping without a destructor call is enough, as the atomics own nothing.
    ~MigratingPool() override { munmap(&stored, sizeof stored); }
    // Returns void because the ASSERT macros need that. A failed ASSERT leaves only this function,
    // and the caller goes on.
    static void update(const std::function<void(PoolRequest&)>& change)
    {
        PoolRequest request{StoragePool{"BACKUPPOOL"}};
        change(request);
        TmTxn txn(HERE);
        ASSERT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }

    // Turns an error into the result of a thread. Once isDown is set errors are expected and give
    // 0. Before that the error is counted in shared memory, which also ends the waiting loops of
    // the tests and reaches expectAll() when the failure was in another process.
    int refuse(const char* what, int rc) const
    {
        if (stored.isDown) return 0;
        stored.refused++;
        ADD_FAILURE() << what << " gives " << rc;
        return -1;
    }
    // Body of a client thread: commits small groups of objects until isEnough is set or something
    // fails. The node number seeds the generator, so each client has its own sequence of sizes.
    int storeMany(std::uint32_t node) const
    {
        std::mt19937 random(node);
        BfSession session;
        while (!isEnough) {
            // Sizes wait here until the commit has succeeded, so readers don't look for objects
            // that may still be rolled back.
            std::map<std::uint64_t, std::uint64_t> sizes;
            TmTxn txn(HERE);
            // Counts down to 0 inclusive, so a group has 1 to 8 objects: a draw of 3 stores for i
            // = 3, 2, 1 and 0. The map is therefore not empty after the commit.
            for (int i = random() % 8; i >= 0; i--) {
                // Three draws in four give up to 20'000 bytes, the fourth up to 900'000, which
                // mixes small objects with large ones.
                const std::uint64_t id = stored.next++, size = 1 + random() % (random() % 4 ? 20'000 : 900'000);
                if (const BfRc rc = storeBitfile(session, txn, id, size, "BACKUPPOOL", node, random() % 2))
                    return refuse("storing", rc);
                sizes[id] = size;
            }
            if (const TmRc rc = txn.end()) return refuse("committing", rc);
            // The commit may have returned after the cut, so its objects may be lost and must not
            // be recorded.
            if (stored.isDown) return 0;
            for (const auto& [id, size] : sizes) stored.sizes[id] = size;
            // The map is ordered by id, so this deletes the lowest id of the group just committed.
            if (deletes) destroyOne(sizes.begin()->first);
        }
        return 0;
    }
    // Stores all objects in one transaction with bfCreate() itself. Sizes are recorded before the
    // commit, so use this only while no reader runs.
    void storeApart(std::uint64_t count, std::uint64_t size, const char* pool) const // not in aggregates
    {
        BfSession session;
        TmTxn txn(HERE);
        while (count-- > 0) {
            std::uint64_t left = size;
            // Hands out lengths only and leaves the buffer as it is. With 900'000 bytes and a
            // buffer of 400'000 it gives 400'000, 400'000, 100'000 and then 0. `left` is captured
            // by reference and is new for each object.
            const BfSource source = [&left](std::span<std::byte> buffer, std::size_t& received) {
                left -= received = std::min(buffer.size(), left);
                return 0;
            };
            const std::uint64_t id = stored.next++;
            ASSERT_EQ(bfCreate(session, txn, {id, size, 1, 0, pool, false}, source), bfOk);
            stored.sizes[id] = size;
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Asks for migration down to 0 and waits for it. The result is bfMigrating while another
    // migration of the pool runs, so callers with automatic migration must try again.
    static BfRc migrateAll()
    {
        MigrationRequest request;
        request.pool = "BACKUPPOOL";
        request.command = "MIGRATE STGPOOL";
        request.lowMig = 0;
        request.waits = true;
        return bfBeginStgPoolMigration(request);
    }
    // Deletes an object while others may read or move it. The entry changes before the object
    // does, so a reader that fails can see that the object was going.
    void destroyOne(std::uint64_t id) const
    {
        const std::uint64_t size = stored.sizes[id].exchange(isGoing);
        TmTxn txn(HERE);
        const BfRc rc = bfDestroy(txn, id, false);
        // Something else holds the object, so it stays and its size counts again.
        if (rc == bfLockConflict) return void(stored.sizes[id] = size);
        EXPECT_EQ(rc, bfOk);
        // Without a certain commit the entry stays isGoing: the object may or may not exist, and
        // expectAll() passes over it.
        if (txn.end() == tmOk && !stored.isDown) stored.sizes[id] = 0;
    }
    void storeWithThreads(std::vector<ThreadIndex>& threads) const
    {
        for (std::uint32_t node = 1; node <= 4; node++) {
            ThreadIndex thread = -1;
            // `node` is copied into the thread's function, as the loop changes it while the thread
            // runs.
            ASSERT_EQ(pkCreateThread(
                          "client", [=, this] { return storeMany(node); }, &thread),
                      0);
            threads.push_back(thread);
        }
    }
    // Body of a reader thread: retrieves random objects and compares their length with the
    // recorded size, while clients store and migration moves the data.
    int readMany() const
    {
        std::mt19937 random;
        BfSession session;
        while (!isEnough) {
            BfRc rc;
            // `next` is at least 1, so the remainder is defined. The size is taken before reading,
            // to be compared again afterwards.
            const std::uint64_t id = random() % stored.next, size = stored.sizes[id];
            if (size == 0 || size == isGoing) continue;
            const std::int64_t read = retrieve(session, id, {}, rc);
            // A wrong length counts only if the entry is unchanged. If it has changed, the object
            // was deleted during the read.
            if (read == static_cast<std::int64_t>(size) || stored.sizes[id] != size) continue;
            ADD_FAILURE() << read << " of " << size << " bytes of " << id << ", result " << rc;
            return -1;
        }
        return 0;
    }
    // Sets or clears the damage mark of every twentieth id, each in its own transaction, so ids
    // that are not in the pool don't undo the others. From 3 it takes 3, 23, 43 and so on; with
    // only ids 1 to 3 given out, starting at 2 touches 2 alone.
    void markSome(std::int32_t pool, std::uint64_t first, bool isDamaged) const
    {
        for (std::uint64_t id = first; id < stored.next; id += 20) {
            bool hasChanged = false;
            TmTxn txn(HERE);
            if (bfSetDamaged(txn, pool, id, isDamaged, hasChanged) == bfOk) (void)txn.end();
        }
    }
    // An odd number takes the disk pool, an even one FILEPOOL. Both calls of markSome() start at
    // the same id, so the second covers at least the ids that the first one marked.
    void restoreSome(std::uint32_t number) const
    {
        const bool isDisk = number % 2;
        const std::int32_t pool = isDisk ? disks : files;
        markSome(pool, 1 + number % 20, true);
        PoolRestoreRequest restore;
        restore.pool = isDisk ? "BACKUPPOOL" : "FILEPOOL";
        restore.processes = 2;
        restore.waits = true;
        (void)bfBeginStgPoolRestore(restore);
        markSome(pool, 1 + number % 20, false); // files without a copy are still marked
    }
    // Body of a mover thread: draws one kind of work after another. Results are ignored, because
    // movers, clients and automatic migration may get in each other's way; what counts is that
    // expectAll() finds the data later.
    int moveMany() const
    {
        std::mt19937 random;
        while (!isEnough) {
            // One round in four backs up and restores. The other three are shared evenly by
            // reclamation and moving a volume, so each of these has three in eight.
            if (random() % 4 == 0) {
                PoolBackupRequest backup;
                backup.pool = random() % 2 ? "FILEPOOL" : "BACKUPPOOL";
                backup.copyPool = "COPYPOOL";
                backup.waits = true;
                (void)bfBeginStgPoolBackup(backup);
                restoreSome(random());
            } else if (random() % 2) {
                ReclamationRequest reclamation;
                reclamation.pool = random() % 2 ? "FILEPOOL" : "COPYPOOL";
                reclamation.threshold = 1 + random() % 20;
                reclamation.waits = true;
                (void)bfBeginStgPoolReclamation(reclamation);
            } else {
                VolumeMoveRequest move;
                // Target and volume are drawn separately, so a volume may also be emptied into the
                // pool it already belongs to.
                move.pool = random() % 2 ? "FILEPOOL" : "BACKUPPOOL";
                move.volume = anyVolume(random());
                ProcessNumber process = 0;
                (void)bfMoveData(move, process);
            }
        }
        return 0;
    }
    // Takes the volume at `number` modulo their count, so 0 gives the first of the scan. At least
    // one primary volume must exist, as the remainder by 0 is undefined.
    static std::string anyVolume(std::uint32_t number) // of a primary pool
    {
        TbRc rc;
        std::vector<std::string> names;
        TmTxn txn(HERE);
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
            if (volume.pool > 0) names.push_back(volume.name);
        return names[number % names.size()];
    }
    // Must run before a backup names COPYPOOL or expectCopies() looks for it.
    void defineCopyPool() const
    {
        PoolRequest request{StoragePool{"COPYPOOL"}, "FILES", PoolType::copy};
        request.pool.maxScratch = 500;
        request.give(PoolKeyword::maxScratch);
        TmTxn txn(HERE);
        ASSERT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    static void expectCopies() // of the first two files
    {
        for (const std::uint64_t id : {1, 2}) {
            bool has = false;
            TmTxn txn(HERE);
            EXPECT_EQ(bfHasCopy(txn, id, poolOf("COPYPOOL").id, has), bfOk);
            EXPECT_TRUE(has) << id;
        }
    }
    // Reads each object whose commit is certain and compares its length, then checks the totals.
    // Call it when clients and movers have stopped.
    void expectAll() const
    {
        BfRc rc;
        std::uint64_t count = 0;
        BfSession session;
        for (std::uint64_t id = 1; id < mostObjects; id++) {
            const std::uint64_t size = stored.sizes[id];
            if (size == 0 || size == isGoing) continue;
            ASSERT_EQ(retrieve(session, id, {}, rc), static_cast<std::int64_t>(size)) << id << ", result " << rc;
            count++;
        }
        // Without this the check would also pass if nothing had been recorded.
        EXPECT_GT(count, 0u);
        // Shows failures of clients that ran in another process, whose own test messages don't
        // count here.
        EXPECT_EQ(stored.refused, 0u);
        const Occupancy all = occupancy();
        EXPECT_EQ(all.bytes, all.segments);
        EXPECT_GE(all.files, count); // the last files may have no entry in `sizes`
    }
};
} // namespace

TEST_F(MigratingPool, TakesSeveralTimesItsSizeAlsoWhenMigrationIsCancelled)
{
    constexpr std::uint64_t megabyte = 1 << 20, size = 18 * megabyte;
    std::vector<ThreadIndex> threads;
    ASSERT_EQ(bfStartMigration(), 0);
    storeWithThreads(threads);
    ASSERT_EQ(pkCreateThread(
                  "reader", [this] { return readMany(); }, &threads.emplace_back()),
              0);
    std::map<ProcessNumber, std::uint64_t> moved;
    // Runs until 72 MB, four times 18 MB, have been moved. A refused client or half of the ids
    // used up ends it too, so a fault can't make it run on for ever.
    for (std::uint64_t sum = 0; sum < 4 * size && !stored.refused && stored.next < mostObjects / 2;) {
        pkDelayThread(10);
        // Asks for the next process after the last one found, until there is none.
        for (ProcInfo info; procNextInfo(info.number + 1, info);) {
            // Keeps the last count seen of processes that have ended since, so the sum goes on
            // growing from one migration to the next.
            moved[info.number] = info.bytes;
            // Processes with odd numbers are cancelled after 9 MB; those with even numbers run to
            // their end.
            if (info.bytes > size / 2 && info.number % 2) (void)procCancelProcess(info.number);
        }
        sum = 0;
        for (const auto& [number, bytes] : moved) sum += bytes;
    }
    isEnough = true;
    for (const ThreadIndex thread : threads) EXPECT_EQ(pkJoinThread(thread), 0);
    EXPECT_GT(moved.size(), 2u);
    EXPECT_LT(stored.next, mostObjects / 2);

    // An automatic migration may still be running, so the request is repeated until it is
    // accepted.
    BfRc rc;
    while ((rc = migrateAll()) == bfMigrating) pkDelayThread(10);
    EXPECT_TRUE(rc == bfOk || rc == bfNotRequired || rc == bfNotFound) << rc; // perhaps nothing was left
    EXPECT_EQ(bfMigratableBytes(disks), 0u);
    bfHaltMigration();
    expectAll();
}

TEST_F(MigratingPool, LeavesVolumesWithOnlyDamagedFilesToPeople)
{
    const auto reclaim = [] { // as the server does by itself
        ReclamationRequest request;
        request.pool = "FILEPOOL";
        request.threshold = 10;
        request.waits = true;
        return bfBeginStgPoolReclamation(request);
    };
    // These become ids 1, 2 and 3, so `next` is 4 and each markSome() below touches one file only.
    storeApart(3, 900'000, "FILEPOOL");
    destroyOne(1);
    markSome(files, 2, true);
    markSome(files, 3, true);
    // What is left after the deletion is damaged, so there is nothing that reclamation could move.
    EXPECT_EQ(reclaim(), bfNotFound);
    // One readable file is enough to make the volume worth reclaiming again.
    markSome(files, 3, false);
    EXPECT_EQ(reclaim(), bfOk);
}

TEST_F(MigratingPool, GivesUpCachedCopiesAlthoughManyOthersAreNeeded)
{
    // Stores files and migrates them all at once; with caching on, their copies stay on the disks.
    const auto cache = [this](std::uint64_t count, std::uint64_t size) {
        storeApart(count, size, "BACKUPPOOL");
        EXPECT_EQ(migrateAll(), bfOk);
    };
    update([](PoolRequest& request) {
        request.pool.caches = 1;
        request.give(PoolKeyword::cache);
    });
    cache(1010, 1000);
    TbRc rc;
    std::vector<std::string> lost;
    {
        TmTxn txn(HERE);
        // Names are gathered first and changed afterwards, so the table is not altered during its
        // scan.
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
            if (volume.pool == files) lost.push_back(volume.name);
        for (const std::string& name : lost)
            ASSERT_EQ(ssUpdateVolume(txn, "ADMIN", name, VolumeAccess::unavailable), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // These files go to volumes that can be reached, so their cached copies can be given up,
    // unlike those of the first 1010 files.
    cache(100, 60'000);
    // Each file has its own transaction. Together they need 12'600'000 bytes on the disks, and the
    // check below asks for more than 11'700'000.
    for (int i = 0; i < 14; i++) storeApart(1, 900'000, "BACKUPPOOL");
    EXPECT_GT(bfMigratableBytes(disks), 13 * 900'000u); // at most one file went past the pool
}

static BfRc backUp(bool waits, const char* pool = "BACKUPPOOL")
{
    PoolBackupRequest backup;
    backup.pool = pool;
    backup.copyPool = "COPYPOOL";
    backup.command = "BACKUP STGPOOL";
    backup.waits = waits;
    return bfBeginStgPoolBackup(backup);
}

// Stores 1000 bytes under a given id without recording them, so expectAll() doesn't know these
// files.
static void storeOne(std::uint64_t id, const char* pool = "BACKUPPOOL")
{
    BfSession session;
    TmTxn txn(HERE);
    EXPECT_EQ(storeBitfile(session, txn, id, 1000, pool, 1, 0), bfOk);
    EXPECT_EQ(txn.end(), tmOk);
}

TEST_F(MigratingPool, GetsCopiesOfWhatComesDuringABackupAlsoWhenAnotherOneWasRefused)
{
    defineCopyPool();
    storeOne(1);
    // Set before the backup starts, so the backup stops with its first batch uncommitted. File 2
    // then comes while that run is under way.
    pointHold("movement.beforeCommit");
    ASSERT_EQ(backUp(false), bfOk);
    ASSERT_TRUE(pointAwait("movement.beforeCommit"));
    storeOne(2);
    EXPECT_EQ(backUp(true), bfCopying);
    // Lets the first backup go on. The request after it is repeated until it is no longer refused.
    pointsForget();
    while (backUp(true) == bfCopying) pkDelayThread(10);
    expectCopies();
}

namespace
{
// A run whose process fails before it has chosen anything. Only work() matters; choose() and
// tellDamaged() are there because the base asks for them.
struct FailingRun final : PoolRun {
    explicit FailingRun(std::int32_t pool)
        : PoolRun({.pool = "BACKUPPOOL", .command = "MIGRATE STGPOOL", .waits = true}, pool, bfMigrating)
    {
    }
    struct Process final : PoolProcess {
        explicit Process(std::shared_ptr<PoolRun> run) : PoolProcess(std::move(run)) {}
        BfRc work() override { throw std::bad_alloc(); }
        BfRc choose(MoveBatch&) override { return bfNotFound; }
        void tellDamaged(const ImObjectNames&, std::uint64_t) override {}
    };
    // The process takes over the pointer and so keeps its run alive while it works.
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override
    {
        return std::make_shared<Process>(std::move(self));
    }
    Message<> processName() const override { return BF_MIGR_PROC_DESCR; }
    void ended(BfRc) override {}
};
} // namespace

TEST_F(MigratingPool, IsFreeAgainWhenAProcessHasRunOutOfMemory)
{
    // The second run gets bfInternal too only if the first has given the pool free; otherwise it
    // would be refused.
    for (int i = 0; i < 2; i++) EXPECT_EQ(PoolRun::begin(std::make_shared<FailingRun>(disks), 1), bfInternal);
}

TEST_F(MigratingPool, LosesNothingWhenThePowerFailsWhileEverythingMoves)
{
    // Static, so that the function below can use it without a capture.
    static std::atomic<std::uint64_t>* const next = &stored.next;
    // Ids that the server makes by itself come from the clients' counter, so the two can't meet.
    // As the counter is shared, the second round goes on where the first ended.
    smSetIdSource(IdKind::object, [](std::uint64_t& id) {
        id = (*next)++;
        return 0;
    });
    const std::string journal = engine.folder / "journal";
    defineCopyPool();
    deletes = true;
    // The first round runs until 500 ids are given out, the second until 1000. Sizes stay
    // recorded, so the second round also checks what survived the first.
    for (std::uint32_t round = 1; round <= 2 && !HasFailure(); round++) {
        halt();
        killAfter(engine, [&] {
            // Comes before start(), so that writes are followed from the first one on.
            filesKeepUnsynced(journal);
            start();
            std::vector<ThreadIndex> threads;
            (void)bfStartMigration();
            storeWithThreads(threads);
            for (int i = 0; i < 2; i++)
                (void)pkCreateThread(
                    "mover", [this] { return moveMany(); }, &threads.emplace_back());
            while (stored.next < round * 500 && !stored.refused) pkDelayThread(1);
            // Set before the cut; the other way round, a client could record a commit that is
            // already lost.
            stored.isDown = true;
            filesCutPower();
            pkDelayThread(20); // what is still written now is lost
        });
        // Shared memory keeps the flag, and the clients of the next round would stop at once if it
        // stayed set.
        stored.isDown = false;
        // The files must lose their unsynced writes before the engine opens and recovers them.
        filesLoseUnsynced(journal, round);
        engine.start();
        start();
        expectAll();
    }
}

TEST_F(MigratingPool, FindsFilesWhoseVolumeGoesBeforeTheyAreRead)
{
    defineCopyPool();
    for (const std::uint64_t id : {1, 2}) storeOne(id, "FILEPOOL");
    // Arranges that the next read, just before it opens its volume, finds the files moved to
    // another volume of the pool and the old one deleted. The name is taken when this is called,
    // so call it before each read.
    const auto moveFirst = [] {
        pointDo("as.read.opens", [volume = anyVolume(0)] { // the only one of FILEPOOL
            ProcessNumber process = 0;
            EXPECT_EQ(bfMoveData({volume, "FILEPOOL"}, process), bfOk);
            while (anyVolume(0) == volume) pkDelayThread(10); // until the empty one is deleted
        });
    };
    moveFirst();
    BfRc rc;
    BfSession session;
    EXPECT_EQ(retrieve(session, 1, {}, rc), 1000) << rc;
    // The files lie on another volume now, so the action is set up again, this time for the
    // backup.
    moveFirst();
    EXPECT_EQ(backUp(true, "FILEPOOL"), bfOk);
    expectCopies();
}

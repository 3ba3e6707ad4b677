// Simultaneous write: a copy pool gets either a whole bitfile or nothing of it.
#include <random>

#include "bitfile/pools.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/server.h"

namespace
{
// Gives the primary pool two copy pools, COPYA and COPYB, to which a store writes at the same
// time. The tests disturb the copy pools or the files beneath them, then use poolsWith() to read
// each copy on its own and compare the pools that have the object with everywhere().
struct CopyPools : PoolFixture, testing::TestWithParam<const char*> { // the parameter is the primary pool
    static constexpr std::uint32_t megabyte = 1 << 20;

    // Both pools have to be defined before setCopies() can name them.
    CopyPools()
    {
        defineCopyPool("COPYA");
        defineCopyPool("COPYB");
        setCopies(true);
    }
    // Clears faults and held points even when a test stops early at a failed assertion, so that
    // they do not reach the next one.
    ~CopyPools() override
    {
        filesForgetFaults();
        pointsForget();
    }
    // Class, folder and pool share one name. A fault for the path "/COPYA/" therefore hits that
    // pool alone.
    void defineCopyPool(const std::string& name, PoolType type = PoolType::copy)
    {
        ClassChanges files;
        files.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(DeviceType::file)));
        // Volumes of 2,097,152 bytes, so that larger objects need more than one.
        files.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{2 * megabyte}));
        files.directories = {engine.folder / name};
        EXPECT_EQ(folderMake(files.directories->front()), 0);
        PoolRequest request{StoragePool{name}, name, type};
        request.pool.maxScratch = 50;
        request.give(PoolKeyword::maxScratch);
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineClass(txn, "ADMIN", name, files), ssOk);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    static void update(PoolRequest request)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // With "goesOn" a store succeeds without a copy pool that fails; otherwise the store itself
    // fails. The list of active-data pools is given each time, so a call without it sets an empty
    // list.
    static void setCopies(bool goesOn, std::vector<std::string> active = {})
    {
        PoolRequest request{StoragePool{GetParam()}};
        request.copyPools = {"COPYA", "COPYB"};
        request.activePools = std::move(active);
        request.pool.copyContinues = goesOn;
        request.give(PoolKeyword::copyPools);
        request.give(PoolKeyword::activePools);
        request.give(PoolKeyword::copyContinue);
        update(std::move(request));
    }
    static BfRc store(BfSession& session, TmTxnDesc* txn, std::uint64_t id, std::uint64_t size, std::uint32_t group = 1)
    {
        return storeBitfile(session, txn, id, size, GetParam(), 7, group);
    }
    // A failure can show up in the store, at the end of the object or at the commit, and the first
    // one is returned. On an early return the transaction is not ended, so nothing of the object
    // may remain.
    static BfRc storeAlone(BfSession& session, std::uint64_t id, std::uint64_t size)
    {
        TmTxn txn(HERE);
        if (const BfRc rc = store(session, txn, id, size)) return rc;
        if (const BfRc rc = bfEndObject(session, txn)) return rc;
        return txn.end() == tmOk ? bfOk : bfAborted;
    }
    // The pools that have the object.
    static std::string poolsWith(std::uint64_t id, std::uint64_t size)
    {
        TmTxn txn(HERE);
        std::string pools;
        std::vector<AggregatedFile> places;
        (void)bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
        // Without a place for the object the loop does nothing and the result is empty, which is
        // how the tests see that nothing was stored.
        for (const AggregatedFile& place : places) {
            std::vector<BfCopy> copies;
            EXPECT_EQ(bfFindCopies(txn, place.aggregate, copies), bfOk);
            for (const BfCopy& copy : copies) {
                std::uint64_t at = 0, wrong = 0;
                // Reads this very copy instead of leaving the choice to a retrieval, so that a bad
                // copy cannot hide behind a good one.
                SsReader reader(txn, {0, copy.id}, copy.stored);
                const SsRc rc = reader.read(place.offset, size, [&](std::span<const std::byte> piece) {
                    for (const std::byte byte : piece) wrong += byte != byteAt(id, at++);
                    return 0;
                });
                EXPECT_TRUE(rc == ssOk && !wrong) << id << ", result " << rc << ", wrong bytes: " << wrong;
                // Pools appear in the order in which bfFindCopies() returns the copies, each
                // followed by a blank. The expected strings must match both.
                pools += ssPoolName(txn, copy.cluster.pool) + " ";
            }
        }
        return pools;
    }
    std::string everywhere() const
    {
        return std::string(GetParam()) == "FILEPOOL" ? "COPYB COPYA FILEPOOL " : "BACKUPPOOL COPYB COPYA ";
    }
};
INSTANTIATE_TEST_SUITE_P(, CopyPools, testing::Values("BACKUPPOOL", "FILEPOOL"),
                         [](const auto& test) { return std::string(test.param); });
} // namespace

// Each round restarts the engine, runs a mix of transactions, cuts the power during an open one
// and restarts. Every committed file must then be whole in all three pools.
TEST_P(CopyPools, HaveWhatHasCommittedWhenThePowerFails)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const std::string journal = engine.folder / "journal";
    std::map<std::uint64_t, std::uint64_t> stored; // id and size
    std::uint64_t nextId = 1;
    for (int round = 0; round < 2; round++) {
        // The storage layers stop before the engine and start after it. The journal is set up in
        // between, while the engine is down, so it covers the work from the start on.
        halt();
        engine.halt();
        filesKeepUnsynced(journal);
        engine.start();
        start();
        {
            BfSession session;
            for (int i = 0; i < 8; i++) {
                auto model = stored;
                TmTxn txn(HERE);
                for (int k = 1 + random() % 5; k > 0; k--, nextId++) {
                    // One file in four may have up to a megabyte.
                    const std::uint64_t size = random() % 4 ? 1 + random() % 9000 : 1 + random() % megabyte;
                    // The loop raises nextId only after its body, so this and the model use the
                    // same id. Dropped transactions use up their ids as well.
                    ASSERT_EQ(store(session, txn, nextId, size, random() % 3), bfOk);
                    model[nextId] = size;
                }
                if (!stored.empty() && random() % 2) {
                    ASSERT_EQ(bfDestroy(txn, stored.begin()->first, false), bfOk);
                    model.erase(stored.begin()->first);
                }
                // Leaves some transactions without end(); their changes must not appear after the
                // restart.
                if (random() % 4 == 0) continue;
                ASSERT_EQ(txn.end(), tmOk);
                stored = model;
            }
            // Still open when the power fails, so its file is not entered in "stored".
            TmTxn open(HERE);
            ASSERT_EQ(store(session, open, nextId++, megabyte), bfOk);
            filesCutPower();
            // Comes after the cut, so the restart has to cope with a transaction that was still
            // open when the power went.
            open.abort();
        }
        halt();
        engine.halt();
        // Has to happen while the engine is down: it takes away what was never synced before the
        // engine reads its files again.
        filesLoseUnsynced(journal);
        engine.start();
        start();
        for (const auto& [id, size] : stored) ASSERT_EQ(poolsWith(id, size), everywhere()) << id;
    }
    const Occupancy full = occupancy();
    // Each file counts once in the primary pool and once in each copy pool.
    EXPECT_EQ(full.files, 3 * stored.size());
    EXPECT_EQ(full.bytes, full.segments);
    TmTxn txn(HERE);
    for (const auto& [id, size] : stored) ASSERT_EQ(bfDestroy(txn, id, false), bfOk);
    ASSERT_EQ(txn.end(), tmOk);
    const Occupancy empty = occupancy();
    // Destroying a file has to remove its copies too, since the figures cover all three pools.
    EXPECT_EQ(empty.files + empty.bytes + empty.logicalBytes + empty.segments, 0);
}

// Each case makes COPYA fail in another way. The first half lets stores go on without it, the
// second half demands every copy.
TEST_P(CopyPools, AreLeftOutWhenTheyFail)
{
    struct Case {
        const char* what;
        // "begin" brings the trouble about and "end" removes it. Both run several times in the
        // test's loop, so "end" must restore the pool completely.
        std::function<void()> begin, end;
        BfRc answer = bfCopyFailed; // when the copy is demanded; clients try again after bfWriteFailed
    };
    const auto setAccess = [](VolumeAccess access) {
        PoolRequest request{StoragePool{"COPYA"}};
        request.pool.access = access;
        request.give(PoolKeyword::access);
        update(std::move(request));
    };
    const auto setScratch = [](std::uint32_t most) {
        PoolRequest request{StoragePool{"COPYA"}};
        request.pool.maxScratch = most;
        request.give(PoolKeyword::maxScratch);
        update(std::move(request));
    };
    const Case cases[] = {
        {"no volumes", [&] { setScratch(0); }, [&] { setScratch(50); }},
        {"writing",
         [] {
             fileFail({FileOperation::write, "/COPYA/", EIO, 3});
         },
         filesForgetFaults, bfWriteFailed},
        {"syncing",
         [] {
             fileFail({FileOperation::sync, "/COPYA/", EIO});
         },
         filesForgetFaults, bfWriteFailed},
        {"disk full",
         [] {
             fileFail({FileOperation::write, "/COPYA/", ENOSPC, 2, true});
         },
         filesForgetFaults},
        {"read-only", [&] { setAccess(VolumeAccess::readOnly); }, [&] { setAccess(VolumeAccess::readWrite); }},
    };
    // 2,500,000 bytes against 2,097,152 for a volume, so the copy also has to change volumes.
    constexpr std::uint64_t size = 2'500'000; // larger than a volume
    std::uint64_t id = 1;
    const std::string without = std::string(GetParam()) == "FILEPOOL" ? "COPYB FILEPOOL " : "BACKUPPOOL COPYB ";
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        setCopies(true);
        BfSession session, other;
        TmTxn txn(HERE);
        ASSERT_EQ(store(session, txn, id, 1000), bfOk); // complete before the pool fails
        // Finishes the first object before the trouble begins. Its copy in COPYA must survive
        // although the pool fails later in the same transaction.
        ASSERT_EQ(bfEndObject(session, txn), bfOk);
        one.begin();
        // The store reports success, because copies may be left out; only poolsWith() shows that
        // one is missing.
        ASSERT_EQ(store(session, txn, id + 1, size), bfOk);
        ASSERT_EQ(bfEndObject(session, txn), bfOk);
        one.end();
        ASSERT_EQ(txn.end(), tmOk);
        EXPECT_EQ(poolsWith(id, 1000), everywhere());
        EXPECT_EQ(poolsWith(id + 1, size), without);
        ASSERT_EQ(storeAlone(session, id + 2, 10), bfOk); // only other sessions try the failed pool again
        EXPECT_EQ(poolsWith(id + 2, 10), without);
        // The trouble is over and this session has not met it, so it uses COPYA again.
        ASSERT_EQ(storeAlone(other, id + 3, size), bfOk);
        EXPECT_EQ(poolsWith(id + 3, size), everywhere());

        // From here on a missing copy is an error.
        setCopies(false);
        one.begin();
        EXPECT_EQ(storeAlone(other, id + 4, size), one.answer);
        // The session names the failed pool only with bfCopyFailed. After bfWriteFailed the client
        // simply tries again, and the name is empty.
        EXPECT_EQ(bfFailedCopyPool(other), one.answer == bfCopyFailed ? "COPYA" : "");
        one.end();
        // Not even the primary pool or COPYB may keep the object.
        EXPECT_EQ(poolsWith(id + 4, size), "");
        // The same session and id work once the trouble is over: a refused store leaves nothing
        // behind and does not shut COPYA out for the session.
        EXPECT_EQ(storeAlone(other, id + 4, size), bfOk);
        EXPECT_EQ(poolsWith(id + 4, size), everywhere());
        // Each case uses the five ids from id to id + 4.
        id += 5;
    }
}

// When a copy pool is too far behind, the client has to wait.
TEST_P(CopyPools, GetEverythingThoughTheyAreSlow)
{
    constexpr std::uint64_t size = 4 * megabyte;
    BfSession session;
    // Atomic, because the test reads it while the store runs in another thread.
    std::atomic<std::uint64_t> sent = 0;
    const auto run = [&] {
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), size - sent);
            for (std::size_t i = 0; i < received; i++) buffer[i] = byteAt(1, sent + i);
            sent += received;
            return 0;
        };
        TmTxn txn(HERE);
        EXPECT_EQ(bfCreate(session, txn, {1, size, 7, 1, GetParam()}, source), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
        return 0;
    };
    ThreadIndex thread;
    ASSERT_EQ(storeAlone(session, 2, 10), bfOk); // so that all volumes exist
    pointHold("as.write");
    ASSERT_EQ(pkCreateThread("Source", run, &thread), 0);
    EXPECT_TRUE(pointAwait("as.write"));
    // While writing is held, the source must not have been asked for everything: the store waits
    // instead of leaving the slow pools out.
    EXPECT_LT(sent, size);
    // Must come before the join, since the store cannot finish while the point is held.
    pointRelease("as.write");
    pkJoinThread(thread);
    EXPECT_EQ(poolsWith(1, size), everywhere());
}

TEST_P(CopyPools, AreLeftOutWhenTheyAreTooSlow)
{
    if (std::string(GetParam()) == "FILEPOOL") return; // pointHold() would stop the primary pool, too
    BfSession session, other;
    // exchange() returns the old setting, which is put back below. With 0 minutes the store gives
    // up on a held pool at once instead of waiting.
    const long long minutes = options.resourceTimeoutMinutes.exchange(0);
    pointHold("as.write");
    // Succeeds while the point is still held, so the commit does not depend on the copy pools.
    ASSERT_EQ(storeAlone(session, 1, megabyte), bfOk);
    pointRelease("as.write");
    options.resourceTimeoutMinutes = minutes;
    EXPECT_EQ(poolsWith(1, megabyte), "BACKUPPOOL ");
    // The first session has given the pools up, so a new one shows that they work again.
    EXPECT_EQ(storeAlone(other, 2, megabyte), bfOk);
    EXPECT_EQ(poolsWith(2, megabyte), everywhere());
}

// Each session needs the only mount points of both copy pools. None may hold one while it waits for the other.
TEST_P(CopyPools, WaitForAllTheirMountPointsAtOnce)
{
    for (const char* const name : {"COPYA", "COPYB"}) {
        ClassChanges fewer;
        // One mount point for each class, so the four threads compete for the same two.
        fewer.set(&DeviceClass::mountLimit, ssClassNumber(1U));
        TmTxn txn(HERE);
        ASSERT_EQ(ssUpdateClass(txn, "ADMIN", name, fewer), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    std::vector<ThreadIndex> threads(4);
    for (std::size_t i = 0; i < threads.size(); i++)
        ASSERT_EQ(pkCreateThread(
                      "Store",
                      [i] {
                          // One session for each thread. The ids do not overlap: thread 2 stores
                          // 201 to 210.
                          BfSession session;
                          for (std::uint64_t k = 0; k < 10; k++)
                              EXPECT_EQ(storeAlone(session, 100 * i + k + 1, 500'000), bfOk);
                          return 0;
                      },
                      &threads[i]),
                  0);
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    for (std::size_t i = 0; i < threads.size(); i++)
        for (std::uint64_t k = 0; k < 10; k++) EXPECT_EQ(poolsWith(100 * i + k + 1, 500'000), everywhere());
}

TEST_P(CopyPools, AreReadWhenNothingElseCanBe)
{
    constexpr std::uint64_t size = 700'000;
    defineCopyPool("ACTIVE", PoolType::activeData);
    setCopies(true, {"ACTIVE"});
    BfSession session;
    // An object goes to an active-data pool only if its store lists the pool's id. The list is
    // passed for object 1 and not for object 2.
    const std::int32_t active[] = {poolOf("ACTIVE").id};
    {
        TmTxn txn(HERE);
        std::uint64_t at = 0;
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), size - at);
            for (std::byte& byte : buffer.first(received)) byte = byteAt(1, at++);
            return 0;
        };
        ASSERT_EQ(bfCreate(session, txn, {1, size, 7, 1, GetParam(), true, active}, source), bfOk);
        ASSERT_EQ(store(session, txn, 2, 10), bfOk); // not for the active-data pool
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(poolsWith(2, 10), everywhere());
    BfRc rc;
    fileFail({FileOperation::read, "/ACTIVE/", EIO, 2}); // fails in the middle of the object
    // All 700,000 bytes arrive although the read from ACTIVE breaks off, so the retrieval goes on
    // with another copy.
    EXPECT_EQ(retrieve(session, 1, {}, rc), size);
    bfEndRtrv(session);
    // Each turn checks which copy comes first, reads the object and then makes that pool
    // unavailable, so that the next turn must fall back on the next pool.
    for (const std::string pool : {"ACTIVE", GetParam(), "COPYB", "COPYA"}) { // from the best copy to the last one
        {
            TmTxn txn(HERE);
            std::vector<BfCandidate> candidates;
            ASSERT_EQ(bfFindCandidates(txn, {{1, 1, 0, 0}}, candidates), bfOk);
            EXPECT_EQ(ssPoolName(txn, candidates.front().copy.cluster.pool), pool);
        }
        EXPECT_EQ(retrieve(session, 1, {}, rc), size);
        bfEndRtrv(session);
        PoolRequest request{StoragePool{pool}};
        request.pool.access = VolumeAccess::unavailable;
        request.give(PoolKeyword::access);
        update(std::move(request));
    }
    EXPECT_EQ(retrieve(session, 1, {}, rc), 0);
    // The object still exists, so the answer is not bfNotFound.
    EXPECT_EQ(rc, bfUnavailable);
}

// MIGDELAY counts from the date on which a file was last read.
TEST(DiskCopies, TellWhenTheyWereReadLast)
{
    const PoolFixture pools;
    BfSession session;
    {
        TmTxn txn(HERE);
        ASSERT_EQ(storeBitfile(session, txn, 1, 1000, "BACKUPPOOL", 7, 1), bfOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Opens a new transaction for each look, so that it sees changes committed since the last one.
    const auto readLast = [&] {
        TmTxn txn(HERE);
        DiskBitfile row{1, pools.poolOf("BACKUPPOOL").id};
        EXPECT_EQ(diskBitfiles.fetch(txn, row), tbOk);
        return row.lastRetrieve;
    };
    const Date stored = readLast();
    constexpr std::int64_t daySeconds = 86'400;
    clockJump(2 * daySeconds);
    // The passing of time alone must not move the date.
    EXPECT_EQ(readLast(), stored);
    BfRc rc;
    EXPECT_EQ(retrieve(session, 1, {}, rc), 1000);
    bfEndRtrv(session);
    // Waits for the new date, as it need not be in the table when the retrieval returns.
    EXPECT_TRUE(untilTrue([&] { return daysBetween(readLast(), stored) == 2; }));
    // Takes the jump back, so that later tests in this process find the usual time.
    clockJump(-2 * daySeconds);
}

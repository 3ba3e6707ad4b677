// Collocation in sequential pools.
#include <gtest/gtest.h>

#include <random>

#include "bitfile/bf_private.h"
#include "bitfile/bfcollgrp.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "storage/sequential/as_private.h"
#include "storage/ssclass.h"
#include "support/engine.h"

namespace
{
// Computes the byte that belongs at a place of an object, so that store() and read() agree on the
// data without keeping it. For object 1 and place 1, (2,654,435,761 + 97) >> 13 is 324,027, and
// its lowest eight bits give 187.
std::byte byteAt(std::uint64_t object, std::uint64_t place)
{
    return static_cast<std::byte>((place * 2'654'435'761U + object * 97) >> 13);
}

// Runs the storage layers on a test engine, with a device class whose volumes are files. Each test
// defines its own pool in this class, stores objects for chosen nodes and filespaces, and asks
// volumeOf() where they went.
struct CollocatedPools : testing::Test {
    // As a member, the engine exists before the constructor's body runs and is destroyed only
    // after the destructor's body has halted the layers that use it.
    TestEngine engine{{.megabytes = 33}};

    CollocatedPools()
    {
        {
            // The tables are created and committed before ssInit() and bfInitVars() run.
            TmTxn txn(HERE);
            EXPECT_EQ(tbCreateDeclared(txn), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(ssInit(), 0);
        EXPECT_EQ(bfInitVars(), 0);
        ClassChanges files;
        files.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(DeviceType::file)));
        // 4,194,304 bytes for a volume, so the sizes in the tests decide how many objects share
        // one.
        files.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{4 << 20}));
        files.directories = {engine.folder / "files"};
        EXPECT_EQ(folderMake(files.directories->front()), 0);
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineClass(txn, "ADMIN", "FILES", files), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    ~CollocatedPools() override
    {
        // Halts in the reverse order of the constructor.
        bfHalt();
        ssHalt();
    }
    // Each value set in the request is accompanied by give() with its keyword. A further setting
    // needs both.
    static void definePool(const std::string& name, Collocation how, std::uint32_t maxScratch)
    {
        PoolRequest request{StoragePool{name}, "FILES"};
        request.pool.maxScratch = maxScratch;
        request.pool.collocation = how;
        request.give(PoolKeyword::maxScratch);
        request.give(PoolKeyword::collocate);
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Uses a session of its own for each call, so nothing carries over from one store to the next
    // through the session. The caller ends the transaction.
    static BfRc store(TmTxnDesc* txn, const std::string& pool, std::uint64_t id, std::uint64_t size, std::uint32_t node,
                      std::uint32_t filespace)
    {
        BfSession session;
        std::uint64_t at = 0;
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            // Fills the buffer or whatever the object still needs: a size of 1000 and buffers of
            // 600 bytes give 600, then 400. "at" lives outside the source, so each call goes on
            // where the last one stopped.
            received = std::min<std::uint64_t>(buffer.size(), size - at);
            for (std::byte& byte : buffer.first(received)) byte = byteAt(id, at++);
            return 0;
        };
        return bfCreate(session, txn, {id, size, node, filespace, pool}, source);
    }
    // Returns the number of bytes read; -1: one of them was wrong.
    static std::int64_t read(std::uint64_t id)
    {
        BfSession session;
        std::int64_t count = 0;
        bool isGood = true;
        (void)bfRtrv(session, id, {}, {[&](std::span<const std::byte> piece) {
                         // After the first wrong byte nothing is compared or counted any more,
                         // which does no harm because the result is then -1. A retrieval that
                         // fails shows only as a count that is too small, so callers compare it
                         // with the size.
                         for (const std::byte byte : piece) isGood = isGood && byte == byteAt(id, count++);
                         return 0;
                     }});
        return isGood ? count : -1;
    }
    // Looks in a transaction of its own, so the tests call it after the store has committed.
    static std::uint32_t volumeOf(std::uint64_t id)
    {
        TmTxn txn(HERE);
        BfOrder order;
        EXPECT_EQ(bfGetRtrvOrder(txn, id, order), bfOk);
        return order.volume;
    }
};
} // namespace

TEST_F(CollocatedPools, PutTogetherWhatBelongsTogether)
{
    {
        TmTxn txn(HERE);
        // Puts nodes 2 and 3 into group 7. Membership is written to both tables, once by node and
        // once by group. Node 1 stays without a group.
        for (const std::uint32_t node : {2, 3}) {
            ASSERT_EQ(bfInsert(txn, collocatedNodes, {node, 7}), bfOk);
            ASSERT_EQ(bfInsert(txn, collocationMembers, {7, node}), bfOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    struct Owner {
        std::uint32_t node, filespace;
    };
    // The eight objects in the order of storing. Owners come back after others have stored, which
    // shows whether the pool returns to their volumes.
    static constexpr Owner owners[] = {{1, 1}, {1, 2}, {2, 1}, {3, 1}, {1, 1}, {2, 2}, {3, 1}, {1, 2}};
    // With groups, nodes 2 and 3 share "b" while node 1 has "a" to itself. By node they part into
    // "b" and "c". By filespace, the sixth object is the first of node 2's filespace 2 and gets a
    // new volume, "e".
    static constexpr struct {
        Collocation how;
        const char* volumes; // a letter for the volume of each object
    } cases[] = {{Collocation::none, "aaaaaaaa"},
                 {Collocation::group, "aabbabba"},
                 {Collocation::node, "aabcabca"},
                 {Collocation::filespace, "abcdaedb"}};
    // Runs on through all cases, so ids stay unique and the pools are called POOL1, POOL9, POOL17
    // and so on.
    std::uint64_t next = 1;
    for (const bool isOneTransaction : {false, true})
        for (const auto& [how, expected] : cases) {
            const std::string pool = "POOL" + std::to_string(next);
            definePool(pool, how, 20);
            const std::uint64_t first = next;
            // Holds either one transaction for all eight objects or a new one for each. It is
            // empty after the loop in the second case.
            std::optional<TmTxn> txn;
            for (const Owner& owner : owners) {
                if (!txn) txn.emplace(HERE);
                ASSERT_EQ(store(*txn, pool, next++, 1000, owner.node, owner.filespace), bfOk);
                if (isOneTransaction) continue;
                ASSERT_EQ(txn->end(), tmOk);
                txn.reset();
            }
            ASSERT_TRUE(!txn || txn->end() == tmOk);
            std::string volumes;
            std::map<std::uint32_t, char> letters;
            for (std::uint64_t id = first; id < next; id++) {
                ASSERT_EQ(read(id), 1000);
                // A volume gets the next free letter when it is first seen and keeps it, so
                // volumes 17, 17, 5 give "aab". The comparison thus depends on the pattern and not
                // on the volumes' numbers.
                volumes += letters.try_emplace(volumeOf(id), static_cast<char>('a' + letters.size())).first->second;
            }
            EXPECT_EQ(volumes, expected) << (isOneTransaction ? "in one transaction" : "in several");
        }
}

TEST_F(CollocatedPools, ShareVolumesWhenThereAreNoMore)
{
    // Two volumes at most, so the third node has to share.
    definePool("SMALL", Collocation::node, 2);
    const auto storeAlone = [](std::uint64_t id, std::uint64_t size, std::uint32_t node) {
        TmTxn txn(HERE);
        EXPECT_EQ(store(txn, "SMALL", id, size, node, 1), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
        return volumeOf(id);
    };
    const std::uint32_t fuller = storeAlone(1, 2'000'000, 1), emptier = storeAlone(2, 1000, 2);
    EXPECT_NE(fuller, emptier);
    // Node 3 has no volume yet and no further one is allowed, so it joins the one with less data.
    EXPECT_EQ(storeAlone(3, 1000, 3), emptier);
    EXPECT_EQ(storeAlone(4, 2'500'000, 3), emptier); // goes on where the node already has data
    // The names fit the start only: the "emptier" volume now holds 2,502,000 bytes against
    // 2,000,000, so node 4 goes to the other.
    EXPECT_EQ(storeAlone(5, 1000, 4), fuller);
}

// Sessions of one node that store at the same time use the same volumes again the next time.
TEST_F(CollocatedPools, NeedNoMoreVolumesThanThereAreWriters)
{
    definePool("MANY", Collocation::node, 20);
    std::set<std::uint32_t> volumes;
    for (std::uint64_t id = 1; id < 12; id += 2) {
        // Both transactions are open at once, so the node needs two volumes in each turn.
        TmTxn one(HERE), other(HERE);
        ASSERT_EQ(store(one, "MANY", id, 100'000, 1, 1), bfOk);
        ASSERT_EQ(store(other, "MANY", id + 1, 300'000, 1, 1), bfOk);
        ASSERT_EQ(other.end(), tmOk);
        ASSERT_EQ(one.end(), tmOk);
        volumes.insert({volumeOf(id), volumeOf(id + 1)});
    }
    // All objects together have 2,400,000 bytes, less than one volume holds. A third volume could
    // therefore not be explained by a full one.
    EXPECT_EQ(volumes.size(), 2u);
}

// Four clients store and destroy files while this thread keeps changing the access of random
// volumes. Single transactions may fail, but what has committed must be readable at the end.
TEST_F(CollocatedPools, LoseNothingWhileVolumesChange)
{
    definePool("BUSY", Collocation::filespace, 60);
    static constexpr std::uint32_t clients = 4;
    std::atomic<std::uint32_t> running{clients};
    // Each client changes only its own element, and the main thread reads them after joining the
    // clients, so no lock is needed.
    std::vector<std::map<std::uint64_t, std::uint64_t>> kept(clients); // id and size
    const auto work = [&](std::uint32_t client) {
        std::mt19937 random(client);
        // Keeps the clients' ids apart: client 2 begins with 2,000,001.
        std::uint64_t next = client * 1'000'000 + 1;
        std::map<std::uint64_t, std::uint64_t>& mine = kept[client];
        for (int round = 0; round < 40; round++) {
            auto model = mine;
            TmTxn txn(HERE);
            BfRc rc = bfOk;
            // The limit is drawn again before each turn. One store is certain, and there can be at
            // most four, since 1 + random() % 4 never exceeds 4.
            for (unsigned i = 0; !rc && i < 1 + random() % 4; i++) {
                const std::uint64_t size = 1 + random() % 300'000;
                rc = store(txn, "BUSY", next, size, client + 1, random() % 2);
                model[next++] = size;
            }
            // Destroys the oldest file once there are more than six, so that volumes also lose
            // data.
            if (!rc && mine.size() > 6) {
                const std::uint64_t victim = mine.begin()->first;
                rc = bfDestroy(txn, victim, false);
                model.erase(victim);
            }
            // A failure is expected here when a volume has just become unusable. The client
            // forgets the round and keeps its last committed state.
            if (rc || txn.end() != tmOk) continue;
            mine = model;
            // Only -1, a wrong byte, is an error. "mine" is not empty, because a round that
            // commits has stored at least one file.
            EXPECT_GE(read(mine.begin()->first), 0); // the file's volume may be unavailable
        }
        running--;
        return 0;
    };
    std::vector<ThreadIndex> threads(clients);
    for (std::uint32_t client = 0; client < clients; client++)
        ASSERT_EQ(pkCreateThread(
                      "client", [&work, client] { return work(client); }, &threads[client]),
                  0);
    std::mt19937 random(99);
    while (running) {
        std::vector<std::string> names;
        TbRc rc;
        TmTxn reads(HERE);
        for (const SequentialVolume& one : sequentialVolumes.scan(reads, rc)) names.push_back(one.name);
        // Ends the scan's transaction before another one changes a volume.
        reads.abort();
        if (names.empty()) continue;
        // Read-write stands here twice, so that half of the changes make a volume usable.
        static constexpr VolumeAccess accesses[] = {VolumeAccess::readWrite, VolumeAccess::readOnly,
                                                    VolumeAccess::readWrite, VolumeAccess::unavailable};
        TmTxn txn(HERE);
        const SsRc failed = ssUpdateVolume(txn, "ADMIN", names[random() % names.size()], accesses[random() % 4]);
        // ssVolDeleted is not zero, yet it is a change that has to be committed like a success.
        if (!failed || failed == ssVolDeleted) (void)txn.end();
        pkDelayThread(1);
    }
    for (const ThreadIndex thread : threads) pkJoinThread(thread);

    TbRc rc;
    TmTxn txn(HERE);
    std::vector<SequentialVolume> volumes;
    for (const SequentialVolume& one : sequentialVolumes.scan(txn, rc)) volumes.push_back(one);
    txn.abort();
    std::size_t count = 0;
    for (const SequentialVolume& one : volumes) {
        TmTxn change(HERE);
        // Makes the remaining volumes usable again, since the reads below must find every file.
        const SsRc failed = ssUpdateVolume(change, "ADMIN", one.name, VolumeAccess::readWrite);
        // A volume may be deleted or in use by the time its turn comes.
        EXPECT_TRUE(failed == ssOk || failed == ssVolDeleted || failed == ssNoVol || failed == ssVolInUse) << failed;
        EXPECT_TRUE((failed && failed != ssVolDeleted) || change.end() == tmOk);
    }
    for (const auto& mine : kept)
        for (const auto& [id, size] : mine) {
            EXPECT_EQ(read(id), size) << id;
            count++;
        }
    // Shows that enough rounds committed for the reads above to mean something.
    EXPECT_GT(count, clients * 4);
}

// Pools for tests: a disk pool of two volumes, and a pool of FILE volumes.
#pragma once

#include <gtest/gtest.h>

#include "bitfile/bf_private.h"
#include "platform/file.h"
#include "storage/sequential/as_private.h"
#include "storage/ssclass.h"
#include "support/engine.h"

// Sets up a small storage engine with pools to store into and gives tests the means to fill, read
// and measure them. The content of a bitfile is computed from its number and the place of each
// byte, so storing and reading need no saved data to compare. The fixture creates the tables,
// starts the storage and bitfile layers and then defines the volumes and pools, in that order. The
// sums at the end are taken from the tables, so tests can compare them before and after an
// operation.
inline std::byte byteAt(std::uint64_t object, std::uint64_t place)
{
    // Computed in 64 bits, of which the cast keeps the lowest 8 after the shift: object 1 at place
    // 1 gives 324'027 and so the byte 187.
    return static_cast<std::byte>((place * 2'654'435'761U + object * 97) >> 13);
}

struct PoolFixture {
    TestEngine engine{{.megabytes = 33}};

    explicit PoolFixture(int megabytes = 61, std::uint32_t scratchVolumes = 50) // `megabytes`: of each disk volume
    {
        {
            TmTxn txn(HERE);
            EXPECT_EQ(tbCreateDeclared(txn), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        start();
        define("one", megabytes);
        define("two", megabytes);
        defineFilePool(scratchVolumes);
    }
    // Runs before the members are destroyed, so the engine still exists while the layers stop.
    ~PoolFixture() { halt(); }
    static void start()
    {
        EXPECT_EQ(ssInit(), 0);
        EXPECT_EQ(bfInitVars(), 0);
    }
    static void halt()
    {
        // The layers stop in the reverse order of their start.
        bfHalt();
        ssHalt();
    }
    void define(const char* name, int megabytes)
    {
        VolumeRequest volume{engine.makeVolume(name, megabytes), "BACKUPPOOL", "ADMIN"};
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineVolume(txn, volume), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    void defineFilePool(std::uint32_t scratchVolumes)
    {
        ClassChanges files;
        files.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(DeviceType::file)));
        // A volume takes 3'145'728 bytes, so six of them hold about 18 MB and fifty about 157 MB.
        // Larger bitfiles span several volumes.
        files.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{3 << 20}));
        files.directories = {engine.folder / "files"};
        EXPECT_EQ(folderMake(files.directories->front()), 0);
        PoolRequest request{StoragePool{"FILEPOOL"}, "FILES"};
        request.pool.maxScratch = scratchVolumes;
        request.give(PoolKeyword::maxScratch);
        TmTxn txn(HERE);
        // The class comes first, since the pool names it.
        EXPECT_EQ(ssDefineClass(txn, "ADMIN", "FILES", files), ssOk);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    static StoragePool poolOf(const char* name)
    {
        TmTxn txn(HERE);
        StoragePool pool{name};
        EXPECT_EQ(ssFindPool(txn, pool), ssOk);
        return pool;
    }
};

inline BfRc storeBitfile(BfSession& session, TmTxnDesc* txn, std::uint64_t id, std::uint64_t size, const char* pool,
                         std::uint32_t node, std::uint32_t group, std::span<const std::int32_t> activePools = {})
{
    std::uint64_t at = 0;
    const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
        // Never more than is left, and 0 at the end: 9000 bytes through a buffer of 4096 come as
        // 4096, 4096, 808 and then none.
        received = std::min<std::uint64_t>(buffer.size(), size - at);
        for (std::byte& byte : buffer.first(received)) byte = byteAt(id, at++);
        return 0;
    };
    // The source refers to local variables, so it is valid only during this call.
    return bfCreate(session, txn, {id, size, node, group, pool, true, activePools}, source);
}

// Returns the number of bytes; -1: the bytes or the announced size were wrong.
inline std::int64_t retrieve(BfSession& session, std::uint64_t id, BfRange range, BfRc& rc)
{
    std::uint64_t at = range.offset, announced = 0;
    bool isGood = true;
    rc = bfRtrv(session, id, range,
                {[&](std::span<const std::byte> piece) {
                     // After the first wrong byte the comparison is skipped and the place stands
                     // still, which does no harm because the result is -1 anyway.
                     for (const std::byte byte : piece) isGood = isGood && byte == byteAt(id, at++);
                     return 0;
                 },
                 [&](std::uint64_t size) {
                     announced = size;
                     return 0;
                 }});
    // The announced size counts only after success. When reading fails, the result is the number
    // of good bytes that arrived before.
    if (!isGood || (!rc && announced != at - range.offset)) return -1;
    return static_cast<std::int64_t>(at - range.offset);
}

struct Occupancy {
    std::uint64_t files = 0, bytes = 0, logicalBytes = 0, segments = 0;
};
template <typename Cluster>
void addUp(Occupancy& all, const Table<Cluster>& clusters, const Table<BitfileSegment>& segments)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const Cluster& cluster : clusters.scan(txn, rc)) {
        all.files += cluster.files;
        all.bytes += cluster.bytes;
        // A cluster without a logical size adds nothing here.
        all.logicalBytes += cluster.logicalBytes.value_or(0);
    }
    for (const BitfileSegment& segment : segments.scan(txn, rc)) all.segments += segment.size;
}
inline std::uint64_t wantedOnVolumes() // bytes on sequential volumes, without deleted files
{
    TbRc rc;
    std::uint64_t all = 0;
    TmTxn txn(HERE);
    for (const SequentialVolume& volume : sequentialVolumes.scan(txn, rc)) all += volume.logicalOccupancy;
    return all;
}
inline Occupancy occupancy()
{
    Occupancy all;
    addUp(all, diskClusters, diskFileSegments);
    addUp(all, sequentialClusters, sequentialFileSegments);
    return all;
}

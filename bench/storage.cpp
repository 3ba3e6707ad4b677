// Disk pools and pools of FILE volumes compared with dd, with the same block size on the same disk:
//
//     bench-storage [megabytes]
//
// One object is stored and committed, and then read with all its checksums. dd writes as much with a sync at the end,
// and reads it. Disk pools do not use the system's cache, so dd does not use it either.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

#include "bench.h"
#include "device/pvrclass.h"
#include "platform/file.h"
#include "storage/ss_private.h"
#include "support/engine.h"

// Times how long one object takes to be written to and read from a pool, and sets this against dd
// moving as many bytes. main() starts the engine and its tables, then runs the same measurement
// for the two pools. Each pass frees the object, stores it anew and commits, and the reads use
// what the last pass left in `stored`. Each storage step has a transaction of its own, and a
// failed step ends the program at once through must().
static void must(bool ok, const char* what)
{
    if (ok) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// `korb` and `dd` are seconds, so the ratio is turned round to compare speeds: 1024 MB in 2 s
// against 1 s for dd gives 512 and 1024 MB/s, and 50 %. Above 100 % korb is the faster one.
static void print(const char* pool, const char* what, double megabytes, double korb, double dd)
{
    std::printf("%-4s %-5s korb %6.0f MB/s   dd %6.0f MB/s   %3.0f %%\n", pool, what, megabytes / korb, megabytes / dd,
                dd / korb * 100);
}

static void makeTables()
{
    TmTxn txn(HERE);
    must(tbCreateDeclared(txn) == tbOk && txn.end() == tmOk, "tables");
}

static std::int32_t makeDiskPool(TestEngine& engine, int megabytes)
{
    // The volume is 64 MB larger than the object, so a second copy fits only when the object is
    // smaller than that.
    VolumeRequest volume{engine.makeVolume("pool", megabytes + 64), "BACKUPPOOL", "ADMIN"};
    StoragePool pool{"BACKUPPOOL"};
    TmTxn txn(HERE);
    must(ssDefineVolume(txn, volume) == ssOk && ssFindPool(txn, pool) == ssOk && txn.end() == tmOk, "volume");
    return pool.id;
}

static std::int32_t makeFilePool(const TestEngine& engine)
{
    DevClass files{1, "FILES", DeviceType::file};
    files.capacity = std::uint64_t{1} << 40;
    files.directories = {engine.folder / "files"};
    must(folderMake(files.directories[0]) == 0, "folder");
    pvrPutDevClass(files);
    PoolRequest request{StoragePool{"FILEPOOL"}, files.name};
    request.pool.maxScratch = 10;
    request.give(PoolKeyword::maxScratch);
    TmTxn txn(HERE);
    // The calls stop at the first failure, so the transaction is committed only if both the class
    // and the pool that names it are accepted.
    must(ssInsert(txn, deviceClasses, {files.name, files.id, Strategy::sequential}) == ssOk &&
             ssDefinePool(txn, "ADMIN", request) == ssOk && txn.end() == tmOk,
         "pool");
    return request.pool.id;
}

static void store(std::int32_t pool, std::uint64_t size, SsStored& stored)
{
    static const std::vector<std::byte> data(1 << 20, std::byte{0x37});
    TmTxn txn(HERE);
    SsStore output;
    must(output.open(txn, pool, {1, 1}, size) == ssOk, "open");
    for (std::uint64_t left = size; left > 0;) {
        const std::span<std::byte> room = output.room();
        // A piece is limited by the room offered, the 1 MB pattern and what is left, so the last
        // one can be shorter and `left` never goes below zero.
        const std::size_t more = std::min<std::uint64_t>(std::min(room.size(), data.size()), left);
        std::memcpy(room.data(), data.data(), more);
        must(output.take(more) == ssOk, "write");
        left -= more;
    }
    must(output.close(stored) == ssOk && txn.end() == tmOk, "commit");
}

static void remove(const SsStored& stored)
{
    TmTxn txn(HERE);
    for (const SsSegment& segment : stored.segments) must(ssDealloc(txn, segment) == ssOk, "free");
    must(txn.end() == tmOk, "free");
}

static void retrieve(const SsStored& stored, std::uint64_t size)
{
    TmTxn txn(HERE);
    std::uint64_t bytes = 0;
    // The pieces are only counted: the sum shows that the whole object has arrived.
    const SsRc rc = SsReader(txn, {1, 1}, stored).read(0, 0, [&](std::span<const std::byte> piece) {
        bytes += piece.size();
        return 0;
    });
    must(rc == ssOk && bytes == size, "read");
}

int main(int count, char** arguments)
{
    const int megabytes = count > 1 ? std::atoi(arguments[1]) : 1024;
    TestEngine engine({1, 1, 65, 65});
    makeTables();
    must(ssInit() == 0, "start");
    // Blocks of 256 KB, four to a megabyte: 1024 MB are 4096 blocks.
    const std::string file = engine.makeVolume("dd", megabytes), blocks = std::to_string(megabytes * 4);
    const auto dd = [&](const std::string& operands) {
        must(std::system(("dd status=none bs=256k count=" + blocks + " " + operands).c_str()) == 0, "dd");
    };
    const std::string source = engine.makeVolume("source", megabytes); // not zeros, which some disks write faster
    // A read from a pipe can return less than a block, and dd counts it all the same. Without
    // fullblock the source could come out too short.
    must(std::system(
             ("yes korb | dd status=none iflag=fullblock bs=256k count=" + blocks + " of='" + source + "'").c_str()) ==
             0,
         "dd");
    const auto measure = [&](const char* name, std::int32_t pool, const std::string& ddWrites,
                             const std::string& ddReads) {
        const std::uint64_t size = static_cast<std::uint64_t>(megabytes) << 20;
        SsStored stored;
        const auto again = [&] {
            // The old object goes first, in a committed transaction, so that the pool need not
            // hold two. Its removal is part of the measured time.
            remove(stored);
            store(pool, size, stored);
        };
        // The order matters: the reads need the object that the last write has left.
        const double written = medianSeconds(3, again), read = medianSeconds(3, [&] { retrieve(stored, size); });
        remove(stored);
        const double ddWritten = medianSeconds(3, [&] { dd("if='" + source + "' of='" + file + "' " + ddWrites); });
        const double ddRead = medianSeconds(3, [&] { dd("of=/dev/null if='" + file + "' " + ddReads); });
        print(name, "write", megabytes, written, ddWritten);
        print(name, "read", megabytes, read, ddRead);
    };
    // notrunc lets dd write over the blocks that the file already has, and fdatasync makes it wait
    // until the data is on the disk.
    measure("DISK", makeDiskPool(engine, megabytes), "conv=notrunc,fdatasync", "iflag=direct");
    measure("FILE", makeFilePool(engine), "conv=fdatasync", ""); // dd begins with an empty file, too
    ssHalt();
    return 0;
}

// Disk pools next to dd, with the same blocks, on the same disk:
//
//     bench-storage [megabytes]
//
// One object is stored and committed, then read back, all of it tested by its checksums; dd writes as much with a sync
// at its end, and reads it.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

#include "bench.h"
#include "storage/disk/ds_private.h"
#include "support/engine.h"

static void must(bool ok, const char* what)
{
    if (ok) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

static void print(const char* what, double megabytes, double korb, double dd)
{
    std::printf("%-8s korb %6.0f MB/s   dd %6.0f MB/s   %3.0f %%\n", what, megabytes / korb, megabytes / dd,
                dd / korb * 100);
}

int main(int count, char** arguments)
{
    const int megabytes = count > 1 ? std::atoi(arguments[1]) : 1024;
    TestEngine engine({1, 1, 65, 65});
    {
        tmTxn txn(HERE);
        must(tbCreateDeclared(txn) == tbOk && txn.end() == tmOk, "tables");
    }
    must(ssInit() == 0, "start");
    VolumeRequest volume{engine.makeVolume("pool", megabytes + 64), "BACKUPPOOL", "ADMIN"};
    StoragePool pool{"BACKUPPOOL"};
    {
        tmTxn txn(HERE);
        must(ssDefineVolume(txn, volume) == ssOk && ssFindPool(txn, pool) == ssOk && txn.end() == tmOk, "volume");
    }
    const std::uint64_t size = static_cast<std::uint64_t>(megabytes) << 20;
    const std::vector<std::byte> data(1 << 20, std::byte{0x37});
    SsStored stored;
    const auto store = [&] {
        tmTxn txn(HERE);
        for (const SsSegment& segment : stored.segments) must(ssDealloc(txn, segment) == ssOk, "free");
        must(txn.end() == tmOk, "free");
        tmTxn other(HERE);
        SsStore output;
        must(output.open(other, pool.id, {1, 1}, size) == ssOk, "open");
        for (std::uint64_t left = size; left > 0;) {
            const std::span<std::byte> room = output.room();
            const std::size_t more = std::min<std::uint64_t>(std::min(room.size(), data.size()), left);
            std::memcpy(room.data(), data.data(), more);
            must(output.take(more) == ssOk, "write");
            left -= more;
        }
        must(output.close(stored) == ssOk && other.end() == tmOk, "commit");
    };
    const auto retrieve = [&] {
        tmTxn txn(HERE);
        std::uint64_t bytes = 0;
        const SsRc rc = ssRetrieve(txn, {1, 1}, stored, 0, 0, [&](std::span<const std::byte> piece) {
            bytes += piece.size();
            return 0;
        });
        must(rc == ssOk && bytes == size, "read");
    };
    const std::string file = engine.makeVolume("dd", megabytes), blocks = std::to_string(megabytes * 4);
    const auto run = [&](const std::string& operands) {
        must(std::system(("dd status=none bs=256k count=" + blocks + " " + operands).c_str()) == 0, "dd");
    };
    const double written = medianSeconds(3, store), read = medianSeconds(3, retrieve);
    const double ddWritten = medianSeconds(3, [&] { run("if=/dev/zero conv=notrunc,fdatasync of='" + file + "'"); });
    const double ddRead = medianSeconds(3, [&] { run("of=/dev/null if='" + file + "'"); });
    print("write", megabytes, written, ddWritten);
    print("read", megabytes, read, ddRead);
    ssHalt();
    return 0;
}

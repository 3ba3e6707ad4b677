// Movement of data between pools compared with dd, which copies as much between the same file systems with the same
// block size:
//
//     bench-move [megabytes] [folder] [folder] [megabytes of a volume]
//
// A disk pool in the first folder migrates to FILE volumes in the second folder, and these are copied to volumes in the
// first one. Then half of the files are deleted and the volumes reclaimed. This is done by one process and by four,
// with files of 32 MB and of 10 KB, of four nodes. Small volumes show the fixed cost at the end of each volume.
#include <cstring>
#include <filesystem>

#include "bitfile/bf.h"
#include "buildfolder.h"
#include "commands.h"
#include "db/tm.h"
#include "output/repository.h"
#include "platform/file.h"
#include "session/assignid.h"
#include "support/server.h"

// Files belong to the nodes 1 to 4 in turn.
static constexpr std::uint32_t nodes = 4;

namespace
{
// Both lists get one entry in each turn of measure(), and their medians are compared.
struct Timed { // seconds of each run
    std::vector<double> korb{}, dd{};
};

// setUp() is called once and before measure(). Each measure() deletes all that it has stored, so
// that the next one begins with empty pools.
class Bench
{
public:
    Bench(int megabytes, int volumeMegabytes, const std::string& from, const std::string& to)
        : megabytes(megabytes), volumeMegabytes(volumeMegabytes), from(from), to(to)
    {
    }
    void setUp() const;
    void measure(const char* files, std::uint64_t size, int processes);

private:
    void fill(std::uint64_t size);
    void remove(std::size_t each);
    void copy(const std::string& source, const std::string& target, int count, Timed& timed) const;

    const int megabytes, volumeMegabytes;
    const std::string from, to;
    // In the order of creation, which remove() needs to take the same share from each node.
    std::vector<std::uint64_t> stored{}; // ids
};

template <typename Work> double secondsOf(Work work) { return medianSeconds(1, work); }
} // namespace

void Bench::setUp() const
{
    // Each volume is defined before the space is extended into it, and is a megabyte larger than
    // the extension: 513 for 512.
    for (const char* const line : {"DEFINE LOGVOLUME log2 FORMATSIZE=513 WAIT=YES", "EXTEND LOG 512 WAIT=YES",
                                   "DEFINE DBVOLUME db2 FORMATSIZE=513 WAIT=YES", "EXTEND DB 512"})
        command(line);
    for (const std::string& folder : {from, to}) {
        must(folderMake(folder + "/volumes") == 0, "make " + folder);
        // Makes the input of copy(). A read from a pipe can return less than a block, and dd would
        // count it as a whole one: without fullblock the file could be too short.
        run("yes korb | dd iflag=fullblock bs=1M count=" + std::to_string(megabytes) + " of='" + folder + "/source'");
    }
    // The disk volume has room for all that fill() stores and 129 MB more, for example 1153 MB for
    // 1024.
    command("DEFINE VOLUME BACKUPPOOL " + from + "/disk FORMATSIZE=" + std::to_string(megabytes + 129) + " WAIT=YES");
    const std::string capacity = " DEVTYPE=FILE MOUNTLIMIT=50 MAXCAPACITY=" + std::to_string(volumeMegabytes) + "M";
    command("DEFINE DEVCLASS NEAR DIRECTORY=" + from + "/volumes" + capacity);
    command("DEFINE DEVCLASS FAR DIRECTORY=" + to + "/volumes" + capacity);
    // The thresholds of 100 here and below keep the server from reclaiming or migrating on its
    // own, so that the timed commands find all of the work still to do.
    command("DEFINE STGPOOL FILES FAR MAXSCRATCH=99 RECLAIM=100");
    command("DEFINE STGPOOL COPIES NEAR POOLTYPE=COPY MAXSCRATCH=99 RECLAIM=100");
    // FILES must exist before it can be named as the target of the migration.
    command("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=FILES HIGHMIG=100");
}

void Bench::fill(std::uint64_t size)
{
    static constexpr std::size_t filesOfTxn = 256;
    static const std::vector<std::byte> data(1 << 20, std::byte{0x37});
    // A rest smaller than a file is left out: 1024 MB are 32 files of 32 MB, or 107374 files of
    // 10,000 bytes.
    const std::size_t count = (static_cast<std::uint64_t>(megabytes) << 20) / size;
    BfSession session;
    for (std::size_t done = 0; done < count;) {
        TmTxn txn(HERE);
        // The node changes with each transaction: files 0 to 255 get node 1, files 256 to 511 node
        // 2, and file 1024 begins with node 1 again.
        const auto node = static_cast<std::uint32_t>(1 + done / filesOfTxn % nodes);
        for (std::size_t i = 0; i < filesOfTxn && done < count; i++, done++) {
            std::uint64_t id = 0, left = size;
            // Hands out the file in parts, none larger than the buffer, the megabyte of `data` or
            // what is left. `left` is counted down across the calls and starts anew for each file.
            const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
                received = std::min<std::uint64_t>({buffer.size(), data.size(), left});
                std::memcpy(buffer.data(), data.data(), received);
                left -= received;
                return 0;
            };
            must(smAssignId(IdKind::object, id) == 0, "get an id");
            // Small files of one transaction share a node. Large ones change it from file to file,
            // because 32 of them fit in one transaction and would all belong to node 1.
            const std::uint32_t owner = size < data.size() ? node : static_cast<std::uint32_t>(1 + done % nodes);
            must(bfCreate(session, txn, {id, size, owner, 1, "BACKUPPOOL"}, source) == bfOk, "store");
            stored.push_back(id);
        }
        must(txn.end() == tmOk, "commit");
    }
}

// Deletes one group of four files out of `each`. With 2, files 0 to 3 go and 4 to 7 stay; with 1,
// all go, as any number modulo 1 is 0.
void Bench::remove(std::size_t each)
{
    std::vector<std::uint64_t> left;
    for (std::size_t i = 0; i < stored.size();) {
        TmTxn txn(HERE);
        // `some` counts the kept files too, so a transaction deletes at most 1000.
        for (int some = 0; some < 1000 && i < stored.size(); some++, i++)
            if (i / nodes % each) // each node keeps the same share of its files
                left.push_back(stored[i]);
            else
                must(bfDestroy(txn, stored[i], false) == bfOk, "delete");
        must(txn.end() == tmOk, "delete");
    }
    // The remaining ids keep their order, and after remove(1) the list is empty for the next
    // fill().
    stored = std::move(left);
}

void Bench::copy(const std::string& source, const std::string& target, int count, Timed& timed) const
{
    // Four blocks of 256 KB make a megabyte, so `count` is in megabytes: 1024 gives 4096 blocks.
    const std::string file = " of='" + target + "/copy' ", blocks = " bs=256k count=" + std::to_string(count * 4);
    // An old copy is removed outside the measured time, or dd would also be timed for truncating
    // it.
    run("rm -f '" + target + "/copy'");
    // With fdatasync dd ends only when the data are written to the device, not when they are in
    // the system's cache.
    timed.dd.push_back(secondsOf([&] { run("dd if='" + source + "/source'" + file + "conv=fdatasync" + blocks); }));
    run("rm '" + target + "/copy'");
}

void Bench::measure(const char* files, std::uint64_t size, int processes)
{
    const std::string number = std::to_string(processes);
    Timed migration, backup, reclamation;
    // Migration and reclamation take their number of processes from the pool, while the backup
    // below gets it in its command.
    command("UPDATE STGPOOL BACKUPPOOL MIGPROCESS=" + number);
    command("UPDATE STGPOOL FILES RECLAIMPROCESS=" + number);
    for (int turn = 0; turn < 3; turn++) {
        const auto time = [](Timed& timed, const std::string& text) {
            timed.korb.push_back(secondsOf([&] { command(text); }));
        };
        fill(size);
        // LOWMIG=0 empties the disk pool, and WAIT=YES holds the command until the process has
        // ended; otherwise only its start would be timed.
        time(migration, "MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES");
        // dd runs right after each command and in the same direction, so that both meet similar
        // conditions.
        copy(from, to, megabytes, migration);
        time(backup, "BACKUP STGPOOL FILES COPIES MAXPROCESS=" + number + " WAIT=YES");
        copy(to, from, megabytes, backup);
        // Half of the data in FILES are now deleted. Reclamation moves the other half within the
        // second folder, hence the half amount for dd below.
        remove(2);
        time(reclamation, "RECLAIM STGPOOL FILES THRESHOLD=1 WAIT=YES");
        copy(to, to, megabytes / 2, reclamation);
        // The next turn has to start without files, or its commands would move more than dd
        // copies.
        remove(1);
    }
    std::printf("%s files, %d process%s\n", files, processes, processes > 1 ? "es" : "");
    const auto print = [](const char* what, double moved, Timed& timed) {
        printBesideDd(what, moved, median(timed.korb), median(timed.dd));
    };
    print("migration", megabytes, migration);
    print("backup", megabytes, backup);
    print("reclamation", megabytes / 2.0, reclamation);
}

int main(int count, char** arguments)
{
    const int megabytes = count > 1 ? std::atoi(arguments[1]) : 1024;
    const std::string here = std::filesystem::absolute("bench-move").string();
    // On Linux /dev/shm is in memory, so by default the data move between memory and the file
    // system of the current folder.
    const std::string from = count > 2 ? arguments[2] : "/dev/shm/bench-move", to = count > 3 ? arguments[3] : here;
    // By default the data need two volumes: 1024 MB with volumes of 513 MB.
    const int volumeMegabytes = count > 4 ? std::atoi(arguments[4]) : megabytes / 2 + 1;
    must(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty(), "load the messages");
    {
        // This block ends the server before the folders that hold its volumes are removed.
        TestServer server("BUFPOOLSIZE 65536\n");
        server.addSystemAdmin("JOE", "joes");
        Bench bench(megabytes, volumeMegabytes, from, to);
        for (const std::string& folder : {from, to}) must(folderMake(folder) == 0, "make " + folder);
        bench.setUp();
        for (const int processes : {1, 4}) {
            bench.measure("large", 32 << 20, processes);
            bench.measure("small", 10'000, processes);
        }
    }
    // Deletes the folders with all their contents, also when they were given as arguments.
    for (const std::string& folder : {from, to}) std::filesystem::remove_all(folder);
    return 0;
}

// Backup and restore of the database compared with dd, which copies as much between the same files with the same block
// size; and the speed of clients during a backup and during the work of dd:
//
//     bench-dbbackup [megabytes]
//
// The restore reads and checks the whole backup before it writes. dd writes to the same volume of the database, since
// the place of a file on a disk affects its speed. The clients store ten files in each transaction, as fast as the
// server can. The log has space for all their records.
#include <filesystem>

#include "buildfolder.h"
#include "commands.h"
#include "db/db.h"
#include "inventory/imtables.h"
#include "kernel/pkthread.h"
#include "output/repository.h"
#include "platform/file.h"
#include "support/server.h"

static void store(std::uint32_t node, std::uint64_t first, int count)
{
    TmTxn txn(HERE);
    for (int i = 0; i < count; i++) {
        const std::uint64_t id = first + static_cast<std::uint64_t>(i);
        BackupObject row{
            .node = node, .fs = 1, .high = "/data/projects/of/many/people", .low = "/" + std::to_string(id)};
        row.id = id;
        row.info = std::string(200, 'i');
        must(backupObjects.insert(txn, row) == tbOk, "insert");
    }
    must(txn.end() == tmOk, "commit");
}

static void runTogether(int count, const std::function<void(std::uint32_t)>& work) // `work` gets a number from 1 on
{
    std::vector<ThreadIndex> threads;
    for (int i = 1; i <= count; i++) {
        const auto run = [&work, i] {
            work(static_cast<std::uint32_t>(i));
            return 0;
        };
        must(pkCreateThread("client", run, &threads.emplace_back()) == 0, "thread");
    }
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
}

static void fill(std::uint32_t megabytes)
{
    static constexpr std::uint64_t together = 1000;
    runTogether(8, [megabytes](std::uint32_t node) {
        for (std::uint64_t id = std::uint64_t{node} << 32; dbGetUsage().pagesInUse < megabytes * 256; id += together)
            store(node, id, together);
    });
}

// Returns the transactions per second of several clients.
static double storeForSeconds(double seconds)
{
    static std::atomic<std::uint64_t> next{std::uint64_t{1} << 40};
    static constexpr int clients = 4, together = 10;
    std::atomic<int> done{0};
    const std::uint64_t start = clockMonotonicNs(), end = start + static_cast<std::uint64_t>(seconds * 1e9);
    runTogether(clients, [&](std::uint32_t) {
        for (; clockMonotonicNs() < end; done++) store(1, next.fetch_add(together), together);
    });
    return done * 1e9 / static_cast<double>(clockMonotonicNs() - start);
}

// As storeForSeconds(), while another thread repeats `work`.
static double storeBeside(double seconds, const std::function<void()>& work)
{
    std::atomic<bool> ends{false};
    ThreadIndex thread;
    const auto repeat = [&] {
        while (!ends) work();
        return 0;
    };
    must(pkCreateThread("beside", repeat, &thread) == 0, "thread");
    const double stored = storeForSeconds(seconds);
    ends = true;
    pkJoinThread(thread);
    return stored;
}

// Measures `korb` and `dd` in turns, since the speed of a disk varies.
static void measureBesideDd(const char* what, std::uint64_t bytes, const std::function<void()>& prepare,
                            const std::function<void()>& korb, const std::function<void()>& dd)
{
    std::vector<double> korbSeconds, ddSeconds;
    for (int turn = 0; turn < 5; turn++) {
        prepare();
        korbSeconds.push_back(medianSeconds(1, korb));
        prepare();
        ddSeconds.push_back(medianSeconds(1, dd));
    }
    printBesideDd(what, static_cast<double>(bytes) / 1e6, median(korbSeconds), median(ddSeconds));
}

static void forgetSnapshots() { command("DELETE VOLHISTORY TYPE=DBSNAPSHOT TODATE=TODAY FORCE=YES"); }
static void takeSnapshot() { command("BACKUP DB DEVCLASS=FILES TYPE=DBSNAPSHOT WAIT=YES"); }

static void measureClients(const std::string& database, const std::string& copied)
{
    static constexpr double seconds = 10;
    const auto backUp = [] {
        forgetSnapshots();
        takeSnapshot();
    };
    const auto copy = [&] { run("dd if=" + database + " of=" + copied + " bs=256k count=4000 conv=fdatasync"); };
    const double before = storeForSeconds(seconds / 2), besideBackup = storeBeside(seconds, backUp);
    const double alone = (before + storeForSeconds(seconds / 2)) / 2, besideDd = storeBeside(seconds / 2, copy);
    std::printf("clients  alone %5.0f /s   beside a backup %5.0f /s   %3.0f %%   beside dd %5.0f /s   %3.0f %%\n",
                alone, besideBackup, besideBackup / alone * 100, besideDd, besideDd / alone * 100);
}

int main(int count, char** arguments)
{
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // shows each line at once
    must(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty(), "load the messages");
    const std::uint32_t megabytes = count > 1 ? static_cast<std::uint32_t>(std::atoi(arguments[1])) : 2048;
    const std::uint32_t size = (megabytes + 1536) / 4 * 4;
    TestServer server("DEVCONFIG config\nVOLUMEHISTORY history\nBUFPOOLSIZE 65536\n");
    server.addSystemAdmin("JOE", "joes");
    const std::string volumes = server.folder / "volumes", backup = volumes + "/backup";
    const std::string database = "'" + (server.folder / "home/db2") + "'", copied = "'" + volumes + "/dd'";
    must(folderMake(volumes) == 0, "folder");
    command("DEFINE LOGVOLUME log2 FORMATSIZE=4097 WAIT=YES");
    command("EXTEND LOG 4096 WAIT=YES");
    command("DEFINE DBVOLUME db2 FORMATSIZE=" + std::to_string(size + 1) + " WAIT=YES");
    command("EXTEND DB " + std::to_string(size));
    command("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=100G DIRECTORY=" + volumes);
    fill(megabytes);
    std::printf("database %u MB\n", dbGetUsage().pagesInUse / 256);
    measureClients(database, copied);

    command("BACKUP DB DEVCLASS=FILES TYPE=FULL VOLUMENAMES=backup WAIT=YES");
    const std::uint64_t bytes = std::filesystem::file_size(backup);
    const std::string blocks = " bs=256k count=" + std::to_string(bytes / 262'144);
    const auto clear = [&] { // writes the database to the disk and empties the caches
        forgetSnapshots();
        run("rm -f " + copied + "; dd if=" + database + " iflag=nocache count=0");
    };
    const std::string copy = "dd if=" + database + " of=" + copied + " conv=fdatasync" + blocks;
    measureBesideDd("backup", bytes, clear, takeSnapshot, [&] { run(copy); });
    clear();

    server.halt();
    const std::string restore = "'" KORB_BUILD_FOLDER "/korbserver' -r '" + (server.folder / "registry") +
                                "' RESTORE DB DEVCLASS=FILES VOLUMENAMES=backup COMMIT=YES";
    const std::string overwrite = "dd if='" + backup + "' of=" + database + " seek=4 conv=notrunc,fdatasync" + blocks;
    const auto nothing = [] {};
    measureBesideDd(
        "restore", bytes, nothing, [&] { run(restore); }, [&] { run(overwrite); });
    return 0;
}

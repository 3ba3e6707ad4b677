// Backup and restore of the database next to dd, which copies as much between the same files, with the same blocks; and
// what clients lose while a backup runs, and while dd does:
//
//     bench-dbbackup [megabytes]
//
// The restore reads and checks all of the backup before it begins to write. The clients store ten files in each
// transaction, as many as their server can take. The log is large enough for what they log during a backup, since a
// backup must hurry when it is not.
#include <filesystem>

#include "buildfolder.h"
#include "commands.h"
#include "db/db.h"
#include "inventory/imtables.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "support/server.h"

static void store(std::uint64_t first, int count)
{
    tmTxn txn(HERE);
    for (int i = 0; i < count; i++) {
        const std::uint64_t id = first + static_cast<std::uint64_t>(i);
        BackupObject row{.node = 1, .fs = 1, .high = "/data/projects/of/many/people", .low = "/" + std::to_string(id)};
        row.id = id;
        row.info = std::string(200, 'i');
        must(backupObjects.insert(txn, row) == tbOk, "insert");
    }
    must(txn.end() == tmOk, "commit");
}

static void fill(std::uint32_t megabytes)
{
    for (std::uint64_t id = 1; dbGetUsage().pagesInUse < megabytes * 256; id += 1000) store(id, 1000);
}

// Transactions a second, of several clients at once.
static double storeForSeconds(double seconds)
{
    static std::atomic<std::uint64_t> next{std::uint64_t{1} << 40};
    static constexpr int clients = 4, together = 10;
    std::atomic<int> done{0};
    std::vector<ThreadIndex> threads;
    const std::uint64_t start = clockMonotonicNs(), end = start + static_cast<std::uint64_t>(seconds * 1e9);
    const auto work = [&] {
        for (; clockMonotonicNs() < end; done++) store(next.fetch_add(together), together);
        return 0;
    };
    for (int i = 0; i < clients; i++) must(pkCreateThread("client", work, &threads.emplace_back()) == 0, "thread");
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    return done * 1e9 / static_cast<double>(clockMonotonicNs() - start);
}

// The same while this is done again and again.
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

int main(int count, char** arguments)
{
    const std::uint32_t megabytes = count > 1 ? static_cast<std::uint32_t>(std::atoi(arguments[1])) : 1024;
    static constexpr int seconds = 10;
    const std::string size = std::to_string((megabytes + 1536) / 4 * 4);
    TestServer server("DEVCONFIG config\nVOLUMEHISTORY history\nBUFPOOLSIZE 65536\n");
    server.addSystemAdmin("JOE", "joes");
    const std::string home = server.folder / "home/", volumes = server.folder / "volumes", backup = volumes + "/backup";
    must(folderMake(volumes) == 0, "folder");
    command("DEFINE LOGVOLUME log2 FORMATSIZE=4097 WAIT=YES");
    command("EXTEND LOG 4096 WAIT=YES");
    command("DEFINE DBVOLUME db2 FORMATSIZE=" + std::to_string(std::stoi(size) + 1) + " WAIT=YES");
    command("EXTEND DB " + size);
    command("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=100G DIRECTORY=" + volumes);
    fill(megabytes);

    const auto backUp = [&] {
        command("DELETE VOLHISTORY TYPE=DBSNAPSHOT TODATE=TODAY FORCE=YES");
        command("BACKUP DB DEVCLASS=FILES TYPE=DBSNAPSHOT WAIT=YES");
    };
    const auto copy = [&] { run("dd if='" + home + "db2' of='" + volumes + "/dd' bs=256k count=4000 conv=fdatasync"); };
    const double before = storeForSeconds(seconds / 2.0), besideBackup = storeBeside(seconds, backUp);
    const double alone = (before + storeForSeconds(seconds / 2.0)) / 2, besideDd = storeBeside(seconds / 2.0, copy);
    std::printf("clients  alone %5.0f /s   beside a backup %5.0f /s   %3.0f %%   beside dd %5.0f /s   %3.0f %%\n",
                alone, besideBackup, besideBackup / alone * 100, besideDd, besideDd / alone * 100);

    command("BACKUP DB DEVCLASS=FILES TYPE=FULL VOLUMENAMES=backup WAIT=YES");
    const std::uint64_t bytes = std::filesystem::file_size(backup);
    const double copied = static_cast<double>(bytes) / 1e6;
    const std::string blocks = " bs=256k count=" + std::to_string(bytes / 262'144);
    const double written = medianSeconds(3, backUp);
    const double ddWritten = medianSeconds(3, [&] {
        run("rm -f '" + volumes + "/dd'; dd if='" + home + "db2' of='" + volumes + "/dd' conv=fdatasync" + blocks);
    });
    printBesideDd("backup", copied, written, ddWritten);
    server.halt();
    const std::string restore = "'" KORB_BUILD_FOLDER "/korbserver' -r '" + (server.folder / "registry") +
                                "' RESTORE DB DEVCLASS=FILES VOLUMENAMES=backup COMMIT=YES";
    const double restored = medianSeconds(3, [&] { run(restore); });
    const double ddRestored = medianSeconds(
        3, [&] { run("dd if='" + backup + "' of='" + volumes + "/dd' conv=notrunc,fdatasync" + blocks); });
    printBesideDd("restore", copied, restored, ddRestored);
    return 0;
}

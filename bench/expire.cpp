// Objects that expiration deletes per second:
//
//     bench-expire [thousands of files]
//
// Each file is stored four times, in transactions of 200 as by clients. Policy keeps two versions, so two are deleted,
// and another one 40 days later. The files have no data at first, and then 100 bytes each. First one node has all
// files, then they are spread over four nodes, since each filespace can have its own thread.
#include <cstdlib>

#include "inventory.h"

#include "bitfile/bf.h"
#include "inventory/imchange.h"
#include "inventory/imexpire.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "process/process.h"
#include "storage/ss.h"

static constexpr std::uint32_t filesOfTxn = 200;

// bfCreate() gets the data by calls of `source`: the first gives the whole file, the next gives 0
// bytes, which means the end. The room of the first call must hold the whole file.
static void storeData(BfSession& session, TmTxnDesc* txn, const ImBackupInsert& insert)
{
    bool isSent = false;
    const BfSource source = [&](std::span<std::byte> room, std::size_t& received) {
        received = isSent ? 0 : insert.size;
        std::fill_n(room.begin(), received, std::byte{0x37});
        isSent = true;
        return 0;
    };
    bfExpect(session, insert.size * filesOfTxn);
    const BfNewObject object{insert.id, insert.size, insert.object.node, 1, "BACKUPPOOL"};
    must(bfCreate(session, txn, object, source) == bfOk, "data cannot be stored");
}

static void store(std::uint32_t node, std::uint32_t files, std::uint64_t bytes)
{
    // The inner loop advances `done`. 62,500 files take 313 transactions, the last with 100 files.
    for (std::uint32_t done = 0; done < files;) {
        BfSession session;
        TmTxn txn(HERE);
        ImChanges changes({node, "", pmOpenDomain(node)});
        for (std::uint32_t i = 0; i < filesOfTxn && done < files; i++, done++) {
            // The names depend only on the number, with 100 files in a folder: file 250 is
            // /data/projects/2 and /250. Another call for the same node thus adds versions of the
            // same files.
            ImBackupInsert insert{{node, 1, ImObject::file, "/data/projects/" + std::to_string(done / 100),
                                   "/" + std::to_string(done), 1}};
            // The data is stored under this id, so it must be assigned first.
            must(!imAssignObjId(insert.id), "no id");
            insert.managementClass = pmDefaultClass;
            insert.size = bytes;
            if (bytes) storeData(session, txn, insert);
            changes.add(std::move(insert));
        }
        // The entries of the inventory are committed in the same transaction as the data.
        must(changes.apply(txn) == imOk && txn.end() == tmOk, "files cannot be stored");
    }
}

static std::size_t countExpiring()
{
    TmTxn txn(HERE);
    TbRc rc;
    std::size_t count = 0;
    for ([[maybe_unused]] const ExpiringObject& row : expiringObjects.scan(txn, rc)) count++;
    return count;
}

static void expire(const char* what)
{
    // The deleted objects are counted by the difference in the table, outside of the measured
    // time.
    const std::size_t before = countExpiring();
    const double seconds = medianSeconds(1, [] {
        ProcessNumber process = 0;
        must(imBeginExpiration({.isQuiet = true}, process) == procOk, "expiration does not begin");
        // Expiration runs as a process of its own, so this waits until no process is listed.
        for (ProcInfo info; procNextInfo(1, info);) pkDelayThread(1);
    });
    const std::size_t gone = before - countExpiring();
    std::printf("%-40s %8zu objects, %7.0f a second\n", what, gone, static_cast<double>(gone) / seconds);
    std::fflush(stdout);
}

static std::uint32_t addNode(const std::string& name)
{
    must(commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    Filespace fs{admGetNodeId(name).value_or(0)};
    fs.name = "/home";
    must(commit([&](TmTxnDesc* txn) { return imAddFs(txn, fs) ? admInternal : admOk; }) == admOk, "no filespace");
    return fs.node;
}

static void measure(std::uint32_t count, std::uint32_t files, std::uint64_t bytes)
{
    std::vector<std::uint32_t> nodes;
    // The names differ in each of the four measurements, as in N100.4.3, since all use the same
    // database.
    for (std::uint32_t i = 0; i < count; i++)
        nodes.push_back(addNode("N" + std::to_string(bytes) + "." + std::to_string(count) + "." + std::to_string(i)));
    for (int day = 0; day < 4; day++) {
        // The files are divided among the nodes, so that the total stays the same.
        for (const std::uint32_t node : nodes) store(node, files / count, bytes);
        clockJump(24 * 3600);
    }
    std::printf("%u node%s, files %s data\n", count, count > 1 ? "s" : "", bytes ? "with" : "without");
    expire("versions that are too many");
    // After 20 days no further version is due, so this run shows expiration without deletions. The
    // next 20 days make the 40 after which the other version goes.
    clockJump(20 * 24 * 3600);
    expire("nothing");
    clockJump(20 * 24 * 3600);
    expire("versions that are too old");
}

int main(int count, char** arguments)
{
    const auto files = static_cast<std::uint32_t>(count > 1 ? std::atoi(arguments[1]) : 250) * 1000;
    pkInitThreads();
    TestEngine engine({.megabytes = 2000, .databaseMegabytes = 3000});
    // The engine reads the sizes of its pools when it starts, so it is halted before they are
    // changed.
    engine.halt();
    options.bufPoolSizeKB = 1024 * 1024;
    options.logPoolSizeKB = 16384; // as in a server
    engine.start();
    // Each part is started after those it builds on; the end of main() halts them in the reverse
    // order.
    must(admInit() == 0 && pmInit() == 0 && imInit() == 0 && ssInit() == 0 && bfInitVars() == 0, "no start");
    VolumeRequest volume{engine.makeVolume("pool", 2000), "BACKUPPOOL", "ADMIN"};
    must(commit([&](TmTxnDesc* txn) { return ssDefineVolume(txn, volume) ? admInternal : admOk; }) == admOk, "no pool");
    for (const std::uint64_t bytes : {0, 100})
        for (const std::uint32_t nodes : {1, 4}) measure(nodes, files, bytes);
    bfHalt();
    ssHalt();
    imHalt();
    pmHalt();
    admHaltSettings();
    return 0;
}

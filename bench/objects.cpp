// The cost of an object in a filespace with a thousand of them and in one with ten million: storing, finding, listing
// and deleting should not depend on their number. One in a hundred of the new objects has a long name. Then eight
// sessions store at the same time.
#include <thread>

#include "inventory.h"

#include "inventory/imbackupquery.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"
#include "kernel/pattern.h"

// Files with numbers below mostByClients are stored by store(), the others by fill(). Only the
// former get long names, since fill() writes the name into the rows as it is.
static constexpr std::uint32_t inFolder = 100, mostByClients = 100'000;
// The file's number is added to this, so its id can be computed later. The high start keeps such
// ids apart from those of imAssignObjId().
static constexpr std::uint64_t firstFilledId = std::uint64_t{1} << 40;

// The name follows from the number alone, so later searches can build it again: 12345 becomes the
// folder ".../123" and the name "/12345".
static ImObjectDesc file(std::uint32_t node, std::uint32_t number, std::uint32_t fs = 1)
{
    ImObjectDesc object{node, fs, ImObject::file, "/data/projects/of/many/people/" + std::to_string(number / inFolder)};
    // This is the first file of each folder, number 0, 100, 200 and so on. Its longer path takes
    // it out of the folder that listFolder() asks for.
    if (number % 100 == 0 && number < mostByClients) object.high += "/" + std::string(1100, 'x');
    object.low = "/" + std::to_string(number);
    object.copyGroup = 1;
    return object;
}

// Returns the median time per object. `work` handles a hundred objects in each transaction.
template <typename Work> static double microsecondsEach(std::uint32_t times, Work work)
{
    constexpr std::uint32_t together = 100;
    const auto transaction = [&] {
        TmTxn txn(HERE);
        work(txn, together);
        must(txn.end() == tmOk, "no commit");
    };
    // The commit is part of the time. 20,000 objects make 200 transactions, whose median is
    // divided by 100; `times` must be at least 100.
    return medianSeconds(static_cast<int>(times / together), transaction) * 1e6 / together;
}

// `number` turns the running count into the number of a file: inOrder() gives each file once, and
// anyFile() in measure() picks at random.
template <typename Number> static double store(std::uint32_t node, std::uint32_t files, std::uint32_t fs, Number number)
{
    std::uint32_t done = 0;
    return microsecondsEach(files, [&](TmTxnDesc* txn, std::uint32_t together) {
        // The files of a transaction are collected here and take effect together in apply().
        ImChanges changes({node, "", pmOpenDomain(node)});
        for (std::uint32_t i = 0; i < together; i++) {
            ImBackupInsert insert{file(node, number(done++), fs)};
            must(!imAssignObjId(insert.id), "no id");
            insert.managementClass = pmDefaultClass;
            insert.info = std::string(100, 'i');
            changes.add(std::move(insert));
        }
        must(changes.apply(txn) == imOk, "files cannot be stored");
    });
}
static std::uint32_t inOrder(std::uint32_t number) { return number; }

// Inserts only the rows, in place of the work of many clients.
static void fill(std::uint32_t node, std::uint32_t first, std::uint32_t last)
{
    const Date date = addDays(localDate(), -100);
    // Does nothing if `first` equals `last`, as in the small filespaces, where store() makes all
    // files.
    for (std::uint32_t number = first; number < last;) {
        TmTxn txn(HERE);
        for (int i = 0; i < 1000 && number < last; i++, number++) {
            const ImObjectDesc name = file(node, number);
            BackupObject row{node, 1, ImState::active, name.type, name.high, name.low, 1, firstFilledId + number, date};
            row.info = std::string(100, 'i');
            row.managementClass = pmDefaultClass;
            // Each object needs a row in both tables, with the same id and name.
            must(!backupObjects.insert(txn, row) &&
                     !storedObjects.insert(txn, {row.id, ImCopy::backup, node, 1, row.type, row.high, row.low, 1}),
                 "no room for the rows");
        }
        must(txn.end() == tmOk, "no commit");
    }
}

static std::uint32_t addFs(std::uint32_t node, const std::string& name)
{
    Filespace fs{node};
    fs.name = name;
    // commit() works with answers of administration, so any failure of imAddFs() becomes
    // admInternal. The new id comes back in `fs`.
    must(commit([&](TmTxnDesc* txn) { return imAddFs(txn, fs) ? admInternal : admOk; }) == admOk, "no filespace");
    return fs.id;
}

static void storeTogether(std::uint32_t node)
{
    constexpr std::uint32_t files = 50'000;
    constexpr int sessions = 8;
    std::vector<std::uint32_t> fs;
    // Each session has its own filespace, so no two of them store the same file.
    for (int i = 0; i < sessions; i++) fs.push_back(addFs(node, "/" + std::to_string(i)));
    for (const char* const what : {"new files", "next versions"}) {
        const double seconds = medianSeconds(1, [&] {
            std::vector<std::thread> threads;
            // store() counts from 0 in each call, so the second round meets the names of the first
            // and adds versions to them.
            for (const std::uint32_t one : fs) threads.emplace_back([=] { store(node, files, one, inOrder); });
            for (std::thread& thread : threads) thread.join();
        });
        std::printf("%d sessions store %.0f %s a second\n", sessions, files * sessions / seconds, what);
    }
}

static std::size_t listFolder(TmTxnDesc* txn, std::uint32_t node, std::uint32_t folder)
{
    const std::string any(1, anyCharacters);
    const std::string high = "/data/projects/of/many/people/" + std::to_string(folder);
    // The folder's name is matched exactly and the file's name by a pattern for anything. An error
    // also ends the loop below, and then shows as too small a count.
    ImBackupQuery query(txn, {node}, {.node = node, .fs = 1, .high = high, .low = any, .state = ImState::active});
    std::size_t files = 0;
    while (!query.next()) files++;
    return files;
}

static void measure(const char* name, std::uint32_t count)
{
    must(commit([name](TmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    const std::uint32_t node = admGetNodeId(name).value_or(0), stored = std::min(count, mostByClients);
    addFs(node, "/home");
    // Filling comes first, so that the new files below are stored into a filespace that is already
    // large.
    const double filled = medianSeconds(1, [&] { fill(node, stored, count); });
    if (count > stored) std::printf("%.0f s to fill the tables\n", filled);
    if (count > stored) storeTogether(node);
    std::uint64_t before = 0, gone = 0;
    // store() takes its ids right after this one, and nothing else takes any in between. File
    // number n therefore has the id before + 1 + n; with `before` 40, file 5 has 46.
    must(!imAssignObjId(before), "no id");
    const double storing = store(node, stored, 1, inOrder);

    std::uint64_t random = 1;
    // The unused parameter lets store() take this in place of inOrder().
    const auto anyFile = [&](std::uint32_t) {
        random = random * 6364136223846793005u + 1442695040888963407u;
        return static_cast<std::uint32_t>((random >> 33) % count);
    };
    const auto onAny = [&](std::uint32_t times, const std::function<void(TmTxnDesc*, std::uint32_t)>& work) {
        return microsecondsEach(times, [&](TmTxnDesc* txn, std::uint32_t together) {
            for (std::uint32_t i = 0; i < together; i++) work(txn, anyFile(0));
        });
    };
    // These files exist already, so each gets another version. The first versions are still looked
    // up by their ids below.
    const double again = store(node, std::min(count, 20'000u), 1, anyFile);
    const double byId = onAny(10'000, [&](TmTxnDesc* txn, std::uint32_t number) {
        BackupObject row; // some ids belong to long names
        // Ids are computed in two ways: from `before` for files of store(), and from firstFilledId
        // for rows of fill(), so number 250,000 has 2^40 + 250,000.
        const ImRc rc = imGetBackupRow(txn, number < stored ? before + 1 + number : firstFilledId + number, row);
        must(rc == imOk || number < stored, "an object is not found");
    });
    const double byName = microsecondsEach(20'000, [&](TmTxnDesc* txn, std::uint32_t together) { // folder by folder
        // Rounds down to the first file of a folder, such as 12345 to 12300. All hundred files
        // must exist, so `count` has to be a multiple of inFolder.
        const std::uint32_t first = anyFile(0) / inFolder * inFolder;
        for (std::uint32_t i = 0; i < together; i++) {
            const ImObjectDesc object = file(node, first + i);
            BackupObject row{node, 1, ImState::active, object.type, object.high, object.low, object.copyGroup};
            // Must come before the search: it puts long names into the form in which the table
            // holds them.
            must(!imResolveLongName(txn, row.node, row.fs, row.high, row.low), "a name is not found");
            must(imGetActiveBackupRow(txn, row) == imOk, "an active version is not found");
        }
    });
    const double listed = onAny(1000, [&](TmTxnDesc* txn, std::uint32_t number) {
        // 99 are enough, because the file with the long path is not in this folder.
        must(listFolder(txn, node, number / inFolder) >= inFolder - 1, "a folder is not whole");
    });
    const double deleted = onAny(500, [&](TmTxnDesc* txn, std::uint32_t number) {
        // Only files of store() are deleted. A number can be drawn twice and then finds nothing,
        // so successes are counted instead of required. Deletion is measured last, as the steps
        // above need all files.
        std::uint32_t objects;
        gone += imDeleteObject(txn, {.id = before + 1 + number % stored}, objects) == imOk;
    });
    must(gone > 200, "too few are found");
    std::printf(
        "%8u objects: %5.1f us to store a new file, %5.1f us the next version of any, %5.1f us to find one by its "
        "id, %5.1f us by its name, %6.1f us to list a folder of %u, %5.1f us to delete one\n",
        count, storing, again, byId, byName, listed, inFolder, deleted);
    std::fflush(stdout);
}

// Argument: number of files in the large filespace.
int main(int argc, char** argv)
{
    const std::uint32_t many = argc > 1 ? static_cast<std::uint32_t>(std::atoi(argv[1])) : 10'000'000;
    // Serves as the size of both the database and the buffer pool, so that the pool can hold the
    // tables: 5700 MB for ten million files.
    const int megabytes = 700 + static_cast<int>(many / 2000);
    return measureInventory({.megabytes = 500, .databaseMegabytes = megabytes}, megabytes, measure, many);
}

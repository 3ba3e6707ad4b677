// What a stored object costs in a filespace with a thousand of them and in one with a million: the price of finding and
// deleting one must not grow with their number. Each file has an active and an old version, one in a hundred a long
// name.
#include "inventory.h"

#include "inventory/imdelete.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"

static BackupObject version(std::uint32_t node, std::uint32_t number)
{
    const std::uint32_t file = number / 2;
    BackupObject row{node, 1, number % 2 ? ImState::active : ImState::inactive, ImObject::file};
    row.high = "/data/projects/of/many/people/" + std::to_string(file % 1000);
    if (file % 100 == 0) row.high += "/" + std::string(1100, 'x');
    row.low = "/" + std::to_string(file);
    row.copyGroup = 1;
    row.inserted = LocalDate();
    if (number % 2 == 0) row.deactivated = row.inserted;
    return row;
}

static void insert(tmTxnDesc* txn, BackupObject row)
{
    must(!imAssignObjId(row.id) && !ImInsertLongName(txn, row.node, row.fs, row.high, row.low), "no id or name");
    int rc = storedObjects.insert(txn, {row.id, ImCopy::backup, row.node, row.fs, row.type, row.high, row.low, 1});
    if (!rc) rc = backupObjects.insert(txn, row);
    if (!rc && row.deactivated)
        rc = expiringObjects.insert(txn, {row.node, row.fs, ImCopy::backup, 1, 0, *row.deactivated, row.id});
    must(!rc, "an object cannot be stored");
}

template <typename Work> static double microsecondsEach(std::uint32_t times, Work work)
{
    std::uint64_t random = 1;
    return medianSeconds(1,
                         [&] {
                             for (std::uint32_t done = 0; done < times;) {
                                 tmTxn txn(HERE);
                                 for (int i = 0; i < 100 && done < times; i++, done++) {
                                     random = random * 6364136223846793005u + 1442695040888963407u;
                                     work(txn, random >> 33);
                                 }
                                 must(txn.end() == tmOk, "no commit");
                             }
                         }) *
           1e6 / times;
}

static void measure(const char* name, std::uint32_t count)
{
    must(commit([name](tmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    Filespace fs{admGetNodeId(name).value_or(0)};
    fs.name = "/home";
    must(commit([&](tmTxnDesc* txn) { return imAddFs(txn, fs) ? admInternal : admOk; }) == admOk, "no filespace");
    std::uint64_t before = 0, next = 0;
    must(!imAssignObjId(before), "no id");
    const double stored =
        microsecondsEach(count, [&](tmTxnDesc* txn, std::uint64_t) { insert(txn, version(fs.node, next++)); });

    // Names of the tree have ids, too, so that some of the ids between belong to nothing.
    std::uint64_t after = 0, found = 0, gone = 0;
    must(!imAssignObjId(after), "no id");
    const double byId = microsecondsEach(10'000, [&](tmTxnDesc* txn, std::uint64_t random) {
        BackupObject row;
        found += ImGetBackupRow(txn, before + random % (after - before), row) == imOk;
    });
    const double byName = microsecondsEach(10'000, [&](tmTxnDesc* txn, std::uint64_t random) {
        BackupObject row = version(fs.node, static_cast<std::uint32_t>(random % count));
        must(!ImResolveLongName(txn, row.node, row.fs, row.high, row.low), "a name is not found");
        must(imGetActiveBackupRow(txn, row) == imOk, "an active version is not found");
    });
    const double deleted = microsecondsEach(500, [&](tmTxnDesc* txn, std::uint64_t random) {
        std::uint32_t objects;
        gone +=
            imDeleteObject(txn, {.id = before + random % (after - before), .takesDependents = true}, objects) == imOk;
    });
    must(found > 9'000 && gone > 300, "too few are found");
    std::printf("%8u objects: %6.1f us to store one, %5.1f us to find it by its id, %5.1f us by its name, %6.1f us to "
                "delete it\n",
                count, stored, byId, byName, deleted);
    std::fflush(stdout);
}

int main() { return measureInventory({.megabytes = 200, .databaseMegabytes = 3000}, 1024, measure); }

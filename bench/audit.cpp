// The audit of the inventory, compared with reading its tables: the checks themselves should cost little.
#include "inventory.h"

#include "inventory/imaudit.h"
#include "inventory/imchange.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "policy/policy.h"

// Names depend only on the counter: file 1,234 is "/1234" in "/data/234". A second call for the
// same node therefore names the same objects again.
static void store(std::uint32_t node, std::uint32_t files)
{
    for (std::uint32_t done = 0; done < files;) {
        ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
        // A transaction takes up to 100 files. Only this inner loop advances the counter, so the
        // last transaction may be smaller.
        for (int i = 0; i < 100 && done < files; i++, done++) {
            ImBackupInsert insert{{node, 1, ImObject::file, "/data/" + std::to_string(done % 1000), "/", 1}};
            insert.object.low += std::to_string(done);
            must(!imAssignObjId(insert.id), "no id");
            insert.managementClass = pmDefaultClass;
            changes.add(std::move(insert));
        }
        // The changes are gathered first, and the transaction is open only while they are applied
        // and committed.
        TmTxn txn(HERE);
        must(changes.apply(txn) == imOk && txn.end() == tmOk, "files cannot be stored");
    }
}

template <typename Row> static std::size_t read(const Table<Row>& table)
{
    TmTxn txn(HERE);
    TbRc rc;
    std::size_t rows = 0;
    for ([[maybe_unused]] const Row& row : table.scan(txn, rc)) rows++;
    return rows;
}

static void measure(const char* name, std::uint32_t files)
{
    must(commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, {name, "secret"}); }) == admOk, "no node");
    Filespace fs{admGetNodeId(name).value_or(0)};
    fs.name = "/data";
    must(commit([&](TmTxnDesc* txn) { return imAddFs(txn, fs) ? admInternal : admOk; }) == admOk, "no filespace");
    // The second pass stores each file again under its old name, which gives the tables more than
    // one version of it to hold.
    for (int version = 0; version < 2; version++) store(fs.node, files);
    // Reading the three tables row by row, without checks, is the base for the ratio.
    const double scan = medianSeconds(3, [] { read(backupObjects), read(storedObjects), read(expiringObjects); });
    const double audit = medianSeconds(3, [] {
        // The control is made anew for each run, so faults of one run are not counted in the next.
        AuditControl control{.name = "AUDITDB"};
        must(imAudit(control) == 0 && control.faults == 0, "the audit has found something");
    });
    std::printf("%s: reading takes %.3f s, the audit %.3f s: %.2f times as long\n", name, scan, audit, audit / scan);
}

int main() { return measureInventory({.megabytes = 2000, .databaseMegabytes = 3000}, 1500, measure); }

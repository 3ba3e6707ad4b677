// Audits the inventory. The tables with objects are compared, and objects with differences are checked one by one.
#include "inventory/imaudit.h"

#include "accounts/accounts.h"
#include "accounts/node.h"
#include "bitfile/bfauditdb.h" // restores the rows that say where data is
#include "bitfile/bftables.h"
#include "inventory/audit/imaudit_private.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imresolve.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "storage/ssaudit.h"

// ---- Data ----------------------------------------------------------------------------------------------------------

template <typename Row>
static bool findBitfile(AuditTables& tables, const Table<Row>& table, std::uint64_t id, AuditedData& data)
{
    Row row;
    if (!tables.findFirst(table, row, id)) return false;
    // A size that the caller has already set wins, because for a file in an aggregate the row has
    // the size of the whole aggregate.
    data = {row.node, row.group, data.size ? data.size : row.size};
    return true;
}

// Looks for the file in aggregates first, then for the bitfile that holds it. File 7 with 300
// bytes in aggregate 5 gives the node and group of bitfile 5, but size 300.
bool imFindData(AuditTables& tables, std::uint64_t id, AuditedData& data)
{
    data = {};
    std::uint64_t bitfile = id;
    const std::vector<AggregatedFile> places = tables.all(aggregatedFiles, id);
    for (const AggregatedFile& place : places) {
        // A place without length holds no data and must not decide which aggregate is looked up.
        if (!place.length) continue;
        bitfile = place.aggregate;
        data.size = place.length;
    }
    if (!places.empty() && !data.size) { // a bitfile with this id is an aggregate that begins with the file
        data.size = 1;                   // without a size, the file would pass for one that never had data
        return false;
    }
    // A file with a place in an aggregate counts as found even if the aggregate has no row of its
    // own; node and group then stay 0.
    return findBitfile(tables, diskBitfiles, bitfile, data) || findBitfile(tables, sequentialBitfiles, bitfile, data) ||
           !places.empty();
}

static std::vector<std::uint64_t> findWithoutData(AuditTables& tables, const AuditedObjects& objects)
{
    std::vector<std::uint64_t> found;
    AuditedData data;
    for (const auto& [id, object] : objects) {
        // Objects without a row by id, without a size, or that share the data of another object
        // are not expected to have data here.
        if (!object.stored || !object.stored->size || object.stored->sharesWith) continue;
        // A useless object is listed even if its data exists, so that auditData() deletes it too.
        if (object.isUseless || !imFindData(tables, id, data)) found.push_back(id);
    }
    return found;
}

static void tellName(TmTxnDesc* txn, const StoredObject& object)
{
    ImObjectNames names;
    // The names are just for the report, so an object that can't be resolved is passed over
    // silently.
    if (imResolveObject(txn, object.id, names) != imOk) return;
    outMsgf(IM_REPORT_OBJECT_INFO, HERE, highOf(object.id), lowOf(object.id), names.object, names.node, object.node,
            names.filespace, object.fs);
}

// Deletes in a transaction of its own, apart from the one that `tables` holds.
static void removeObject(AuditTables& tables, std::uint64_t id)
{
    TmTxn txn(HERE);
    std::uint32_t deleted = 0;
    ImRc rc = imDeleteObject(txn, {.id = id, .isForced = true, .ignoresRetention = true}, deleted);
    if (!rc) rc = imCommit(HERE, txn);
    if (!rc) return;
    outDiagf(HERE, "Error %d deleting object %s.", rc, smFormatId(id).c_str());
    // Lack of memory or space would hit the following objects as well, so it ends the audit. After
    // other errors the audit goes on with the next object.
    if (rc == imNoMemory || rc == imNoDbSpace || rc == imNoLogSpace) tables.fail(rc);
}

// Finds the objects without data. A repair first restores the rows that say where data is.
static std::vector<std::uint64_t> findLost(AuditControl& control, AuditTables& tables, const AuditedObjects& objects)
{
    std::vector<std::uint64_t> found = findWithoutData(tables, objects);
    if (found.empty() || !control.fix) return found;
    // The transaction of `tables` ends before the audits of storage and bitfiles change rows. If
    // that fails, the empty list keeps auditData() from deleting.
    if (const int rc = tables.end()) return tables.fail(rc), std::vector<std::uint64_t>();
    int rc = ssAudit(control);
    if (!rc) rc = bfAudit(control);
    if (rc) tables.fail(rc);
    // Searches again, as objects whose rows were restored are no longer lost. This also runs after
    // a failure, but auditData() looks at hasFailed() before it uses an id.
    return findWithoutData(tables, objects);
}

static void auditData(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
{
    // The list is made once, before the loop, so the changes to `objects` below don't disturb it.
    for (const std::uint64_t id : findLost(control, tables, objects)) {
        // Without this, a failed restoration would make objects look lost, and they would be
        // deleted although their data may exist.
        if (tables.hasFailed()) return;
        AuditedObject& object = objects[id];
        // `stored` has a value here: findWithoutData() skips objects without it. The name must be
        // told first, since it can't be resolved after the deletion.
        tellName(tables.txn(), *object.stored);
        if (!control.found(IM_AUDIT_BITFILE_MISSING, IM_AUDIT_BITFILE_MISSING_FIX, highOf(id), lowOf(id))) continue;
        removeObject(tables, id);
        // The later steps must see the object as gone. `leads` stays, because the rows of its
        // members can still name it as leader.
        object = {.leads = object.leads};
    }
}

// Deletes backups that still wait for the rest of their groups after an import.
static void removeUnfinished(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
{
    for (auto& [id, object] : objects) {
        const bool isUnfinished =
            !object.backups.empty() && imGetGroupMap(object.backups.front()) == imWasGrouped && !tables.hasFailed();
        // The order matters: found() is asked just about unfinished objects, so others are not
        // reported.
        if (!isUnfinished || !control.found(IM_AUDIT_UNRESOLVED, IM_AUDIT_UNRESOLVED_FIX, highOf(id), lowOf(id)))
            continue;
        removeObject(tables, id);
        object = {.leads = object.leads};
    }
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

// Marks the nodes that have stored deltas of files.
static void auditNodes(AuditControl& control, AuditTables& tables, const std::set<std::uint32_t>& withDeltas)
{
    for (const std::uint32_t id : withDeltas) {
        const auto node = nodeDirectory.find(id);
        // Nothing to do for nodes that are gone, have the flag already, or are of type nas.
        if (!node || node->hasSubfiles || node->type == NodeType::nas) continue;
        // This finding has no message pair for found(), so it is counted by hand: as a correction
        // in a repair, otherwise as a fault.
        outDiagf(HERE, "Delta-stored flag %s for node %s.", control.fix ? "has been set" : "not set",
                 node->name.c_str());
        (control.fix ? control.corrections : control.faults)++;
        if (control.fix) tables.write([&node](TmTxnDesc* txn) { return admSetDeltaStored(txn, node->name); });
    }
}

// ---- Ids -----------------------------------------------------------------------------------------------------------

static std::uint64_t findHighId(AuditTables& tables)
{
    TbRc rc;
    // The scan starts at the highest id, so the first row is enough. An empty table gives 0, and
    // so does an error, which hasFailed() tells apart.
    for (const StoredObject& row : storedObjects.scanBackwards(tables.txn(), rc)) return row.id;
    if (rc) tables.fail(rc);
    return 0;
}

// Makes sure that the stored high id is not below an id in use. Objects and parts of long names
// are both considered.
static void auditHighId(AuditControl& control, AuditTables& tables, std::uint64_t highNameId)
{
    static constexpr std::uint64_t idsAtOnce = 1024;
    ImAttributes attributes;
    const std::uint64_t highest = std::max(findHighId(tables), highNameId);
    const bool isFound = tables.find(imAttributes, attributes);
    // The failure is tested first, since after an error `highest` may be too low.
    if (tables.hasFailed() || (isFound && attributes.highId >= highest)) return;
    if (!(isFound ? control.found(IM_AUDIT_GLOBAL_HWM, IM_AUDIT_GLOBAL_HWM_FIX)
                  : control.found(IM_AUDIT_GLOBALS_NOT_FOUND, IM_AUDIT_GLOBALS_NOT_FOUND_FIX)))
        return;
    // Rounds up to the next multiple of 1024 that is above `highest`: 5000 gives 5120, and 5120
    // itself gives 6144.
    attributes.highId = (highest / idsAtOnce + 1) * idsAtOnce;
    // Writes the whole row. If one was found, its other columns are kept, as `attributes` was read
    // from it.
    tables.replace(imAttributes, attributes);
}

// ---- The whole audit -----------------------------------------------------------------------------------------------

static void auditObjects(AuditControl& control, AuditTables& tables, AuditFindings& findings)
{
    AuditComparison comparison(control, tables, findings);
    comparison.run();
    // Each round holds a share of the differing ids, which limits the memory for `objects`. If all
    // checksums agree there are 0 rounds.
    for (std::size_t round = 0; round < comparison.rounds() && !tables.hasFailed(); round++) {
        AuditedObjects objects;
        comparison.read(round, objects);
        // Rows that were not read would look like missing rows, and a repair would act on them.
        if (tables.hasFailed()) return;
        imAuditRows(control, tables, objects);
        removeUnfinished(control, tables, objects);
        auditData(control, tables, objects);
        imAuditGroups(control, tables, objects);
        imAuditEntries(control, tables, objects);
        // Runs again on `objects` as the steps in between have left it, so that an object marked
        // useless by then is also removed.
        auditData(control, tables, objects);
    }
    imAuditExternalIds(control, tables, findings);
}

int imAudit(AuditControl& control)
{
    AuditTables tables;
    AuditFindings findings;
    control.tell(IM_AUDIT_BEGIN);
    // Must come first: it fills `findings`, on which the later steps work.
    auditObjects(control, tables, findings);
    auditNodes(control, tables, findings.withDeltas);
    imAuditDescriptions(control, tables);
    // After a failure `used` may lack filespaces that do have objects, and they would pass for
    // empty ones.
    if (!tables.hasFailed()) imAuditFilespaces(control, tables, findings.used);
    auditHighId(control, tables, findings.highNameId);
    if (const int rc = tables.end()) return rc;
    // The names are audited last, after the changes of the other steps have ended without an
    // error.
    for (const FsKey& fs : findings.namesDiffer) imAuditNames(control, tables, fs);
    return tables.end();
}

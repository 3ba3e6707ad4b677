// Adds up the checksums of the rows, table by table. Then reads the rows that differ.
#include "bitfile/bftables.h" // tells which objects have data
#include "inventory/audit/imaudit_private.h"
#include "inventory/imgroups.h"
#include "inventory/imlongname.h"
#include "messages/inventory.h"

namespace
{
// Compares the tables in one pass by adding a checksum for a fact in one table and subtracting it
// for the same fact in another. These tags are mixed into the checksum, so that different facts
// about one id can't cancel each other; both sides must use the same tag and the same order of
// values. run() does the adding and derives the number of rounds, and read() then collects the
// rows whose sums are not 0. The tags live in memory during one audit, so their numbers may
// change.
enum Told {
    aName,
    aKey,
    anEntry,
    aRelation,
    aRole,
    aBase,
    anAttribute,
    anImport,
    anExternalId,
    noData,
    aPart,
    aUse,
    aParent
};

// The id of the file, not of the aggregate, as this is what objects are looked up by.
std::uint64_t idOf(const AggregatedFile& row) { return row.file; }
std::uint64_t idOf(const DiskBitfile& row) { return row.id; }
std::uint64_t idOf(const SequentialBitfile& row) { return row.id; }

// Walks along the table in step with the caller's ids, so that a whole pass over the objects costs
// one scan instead of a lookup per object.
template <typename Row> class DataIds // looks for ids in a table that is sorted by them
{
public:
    DataIds(TmTxnDesc* txn, const Table<Row>& table) : rows(table.scan(txn, rc)), at(rows.begin()) {}
    const Row* find(std::uint64_t id) // the first row with this id; `id` must ascend from call to call
    {
        while (at != rows.end() && idOf(*at) < id) ++at;
        // The position stays on the match, so the same id can be asked for again.
        return at != rows.end() && idOf(*at) == id ? &*at : nullptr;
    }
    // A scan that stops on an error looks like the end of the table to find(), so this must be
    // asked after the last lookup.
    TbRc failed() const { return rc; }

private:
    // Must stay in front of `rows`: members are initialized in this order, and the scan reports
    // its errors here. Placed after it, the initializer would wipe out an early error.
    TbRc rc = tbOk;
    TableScan<Row> rows;
    typename TableScan<Row>::Iterator at;
};

// External ids are texts, so a hash takes the place of the numeric id. Both overloads must hash
// alike, or matching rows would land in different sums.
std::uint64_t numberOf(const ExternalId& row) { return std::hash<std::string>()(row.externalId); }
std::uint64_t numberOf(const SpaceManagedObject& row) { return std::hash<std::string>()(row.externalId); }
} // namespace

// ---- Comparing the rows --------------------------------------------------------------------------------------------

static void countKey(AuditSums& sums, std::uint64_t times, std::uint64_t id, const std::optional<std::string>& key)
{
    // An object without a key adds nothing, so a key that just one of the two tables has leaves a
    // difference.
    if (key) sums.add(times, id, aKey, *key);
}

// Subtracts what the object's own row says, against the row by id that count(StoredObject) adds.
template <typename Row> void AuditComparison::countOwn(const Row& row)
{
    const AuditedName name = imNameOf(row);
    // The -1 becomes 2^64 - 1, and since unsigned arithmetic wraps, the product is the negative
    // checksum: P from one table and -P from the other give 0. The row by id is counted with a
    // valid state, so an invalid one here leaves a difference.
    sums.add(-1, row.id, aName, name.copy, name.node, name.fs, name.type, name.high, name.low, name.copyGroup,
             name.hasState);
    // Takes away one use of the long name. A part with 3 uses adds three times this checksum,
    // which three such rows cancel.
    if (imIsLongNameReference(name.high)) names.add(-1, imNameIdOf(name.low), aUse, name.node, name.fs);
    // Rows of one filespace tend to follow each other, so comparing with the last one spares most
    // insertions into the set.
    if (lastFs == FsKey{row.node, row.fs} || row.fs == imObjectSetFs) return;
    lastFs = {row.node, row.fs};
    findings.used.insert(lastFs);
}

void AuditComparison::count(const StoredObject& row)
{
    // Counts ids for the estimate of the rounds in run().
    objects++;
    sums.add(1, row.id, aName, row.copy, row.node, row.fs, row.type, row.high, row.low, row.copyGroup, true);
    countKey(sums, 1, row.id, row.clientKey);
}

// Called with -1 for the entry that an object needs and with 1 for the one that exists, so
// missing, surplus and different entries all show.
static void countEntry(AuditSums& sums, std::uint64_t times, const ExpiringObject& row)
{
    sums.add(times, row.id, anEntry, row.node, row.fs, row.copy, row.copyGroup, row.managementClass, row.since);
}

void AuditComparison::checkDates(const BackupObject& row)
{
    const bool isActive = row.state == ImState::active;
    // An active version must not have a date of deactivation, and any other must have a valid one.
    const bool isGood = isActive ? !row.deactivated : isValidDate(row.deactivated.value_or(noDate), true);
    // The answer of found() is not used: dates are reported here, but not corrected.
    if (!isGood || !isValidDate(row.inserted)) control.found(IM_AUDIT_BACKUP_DATE, highOf(row.id), lowOf(row.id));
}

void AuditComparison::checkDates(const ArchiveObject& row)
{
    // The retention of object sets is not checked, and a null one is accepted.
    const bool isGood = imIsObjectSet(row.type) || row.retention.isNull() || isValidDate(row.retention.date(), true);
    if (!isGood || !isValidDate(row.inserted, true))
        control.found(IM_AUDIT_ARCHIVE_DATE, highOf(row.id), lowOf(row.id));
}

void AuditComparison::count(const BackupObject& row)
{
    countOwn(row);
    countKey(sums, -1, row.id, row.clientKey);
    checkDates(row);
    if (const auto entry = imEntryOf(row)) countEntry(sums, -1, *entry);
    const std::uint32_t map = imGetGroupMap(row);
    if (!map) return;
    // Nothing adds a counterpart for this tag, so the sum is left with a difference on purpose.
    // Thus read() fetches the object, and removeUnfinished() can deal with it.
    if (map == imWasGrouped) return sums.add(-1, row.id, anImport);
    if (map & imDeltaMember && row.type == ImObject::file) findings.withDeltas.insert(row.node);
    // Subtracts each role on its own; the two group tables add them. Leader roles must be the
    // member roles shifted by 16 bits, as count(GroupMember) computes them that way.
    for (const std::uint32_t role :
         {imDeltaMember, imPeerMember, imAttributeMember, imDeltaLeader, imPeerLeader, imAttributeLeader})
        if (map & role) sums.add(-1, row.id, aRole, role);
    // Compared with the leader that count(GroupLeader) finds for a delta, so a version with the
    // wrong base shows.
    if (map & imDeltaMember) sums.add(-1, row.id, aBase, row.groupId.value_or(0));
    if (map & imAttributeMember) sums.add(-1, row.id, anAttribute, row.type);
}

void AuditComparison::count(const ArchiveObject& row)
{
    countOwn(row);
    countKey(sums, -1, row.id, row.clientKey);
    checkDates(row);
    if (const auto entry = imEntryOf(row)) countEntry(sums, -1, *entry);
}

void AuditComparison::count(const SpaceManagedObject& row)
{
    countOwn(row);
    sums.add(-1, numberOf(row), anExternalId, row.node, row.fs);
}

void AuditComparison::count(const ExternalId& row) { sums.add(1, numberOf(row), anExternalId, row.node, row.fs); }
void AuditComparison::count(const ExpiringObject& row) { countEntry(sums, 1, row); }

// Relies on the table being sorted by leader. The relation is added under the member's id, where
// the row of the other table is subtracted.
void AuditComparison::count(const GroupMember& row)
{
    sums.add(1, row.member, aRelation, row.node, row.fs, row.leader, row.type);
    if (row.type == ImGroup::attribute) sums.add(1, row.member, anAttribute, row.memberType.value_or(ImObject::any));
    // The leader's own row has the role once, however many members there are. With three delta
    // members of leader 9 in a row, just the first adds it.
    if (row.leader != lastLed.leader || row.type != lastLed.type)
        sums.add(1, row.leader, aRole, imMemberRole(row.type) << 16);
    lastLed = row;
}

void AuditComparison::count(const GroupLeader& row)
{
    sums.add(-1, row.member, aRelation, row.node, row.fs, row.leader, row.type);
    if (row.type == ImGroup::delta) sums.add(1, row.member, aBase, row.leader);
    // The table is sorted by member, so an object in several groups of one type adds the role
    // once, as its map has a single bit for it.
    if (row.member != lastMember.member || row.type != lastMember.type)
        sums.add(1, row.member, aRole, imMemberRole(row.type));
    lastMember = row;
}

// Counts a part of a long name. If no name ends with the part, there must be parts below it.
void AuditComparison::count(const NamePart& row)
{
    // Parts also use up ids, which auditHighId() takes into account.
    findings.highNameId = std::max(findings.highNameId, row.id);
    names.add(1, row.id, aPart, row.node, row.fs, row.parent, row.text);
    names.add(row.uses, row.id, aUse, row.node, row.fs);
    if (!row.uses) names.add(-1, row.id, aParent, row.node, row.fs);
    // Parts with the same parent follow each other, so the parent is credited once for all of
    // them. A parent of 0 gets no credit.
    const bool isNext = std::tie(row.node, row.fs, row.parent) != std::tie(lastPart.node, lastPart.fs, lastPart.parent);
    if (row.parent && isNext) names.add(1, row.parent, aParent, row.node, row.fs);
    lastPart = row;
}

void AuditComparison::count(const NamePartById& row)
{
    names.add(-1, row.id, aPart, row.node, row.fs, row.parent, row.text);
}

// ---- All tables ----------------------------------------------------------------------------------------------------

void AuditComparison::run()
{
    // The type of the row selects the overload of count().
    const auto countRow = [this](const auto& row) { count(row); };
    control.tell(IM_AUDIT_BACKUP_BEGIN);
    tables.each(backupObjects, countRow);
    tables.each(groupMembers, countRow);
    tables.each(groupLeaders, countRow);
    control.tell(IM_AUDIT_ARCHIVE_BEGIN);
    tables.each(archiveObjects, countRow);
    control.tell(IM_AUDIT_SPACEMAN_BEGIN);
    tables.each(spaceManagedObjects, countRow);
    tables.each(externalIds, countRow);
    tables.each(expiringObjects, countRow);
    control.tell(IM_AUDIT_NAMES_BEGIN);
    tables.each(nameParts, countRow);
    tables.each(namePartsById, countRow);
    // These three are asked during the scan of the stored objects, which must therefore come in
    // ascending order of ids.
    DataIds inAggregates(tables.txn(), aggregatedFiles);
    DataIds onDisk(tables.txn(), diskBitfiles);
    DataIds onSequential(tables.txn(), sequentialBitfiles);
    tables.each(storedObjects, [&](const StoredObject& row) {
        count(row);
        const AggregatedFile* const place = inAggregates.find(row.id);
        // A place in an aggregate decides by its length; the tables of bitfiles are consulted just
        // for files without one.
        const bool hasData = place ? place->length > 0 : onDisk.find(row.id) || onSequential.find(row.id);
        // Nothing subtracts this tag, so the object is read again and auditData() looks for its
        // data.
        if (row.size && !row.sharesWith && !hasData) sums.add(1, row.id, noData);
    });
    // After a broken scan, objects would seem to lack data. Failing here stops the audit before it
    // acts on that.
    for (const TbRc failed : {inAggregates.failed(), onDisk.failed(), onSequential.failed()})
        if (failed) tables.fail(failed);
    static constexpr std::uint64_t atOnce = 1'000'000;
    const std::size_t faults = sums.faults();
    // Estimates the objects behind the differing sums. With 10,000,000 objects and 262,144 sums
    // there are 38 per sum; 100,000 faults make 3,800,000 objects, hence 3 + 1 = 4 rounds. If just
    // names differ, one round is needed to find their filespaces.
    roundCount = faults ? objects / sums.size() * faults / atOnce + 1 : names.faults() ? 1 : 0;
}

// Collects all rows of this round's ids in one more pass. `round` must be below rounds(), which
// also keeps the modulus from being 0.
void AuditComparison::read(std::size_t round, AuditedObjects& found)
{
    // Rows without a fault can be wanted too: ids 7 and 262151 share a sum, so a fault in one
    // brings both.
    const auto isWanted = [&](std::uint64_t id) { return id % roundCount == round && !sums.agree(id); };
    const auto checkName = [&](const auto& row, std::uint64_t id) {
        // Notes the whole filespace, as imAuditNames() works on one at a time. Repeating this in
        // later rounds does no harm to a set.
        if (!names.agree(id)) findings.namesDiffer.insert({row.node, row.fs});
    };
    const auto keep = [&](const auto& row, auto rows) {
        if (isWanted(row.id)) (found[row.id].*rows).push_back(row);
    };
    const auto keepOwn = [&](const auto& row, auto rows) {
        keep(row, rows);
        if (imIsLongNameReference(row.high)) checkName(row, imNameIdOf(row.low));
    };
    tables.each(backupObjects, [&](const BackupObject& row) { keepOwn(row, &AuditedObject::backups); });
    tables.each(archiveObjects, [&](const ArchiveObject& row) { keepOwn(row, &AuditedObject::archives); });
    tables.each(expiringObjects, [&](const ExpiringObject& row) { keep(row, &AuditedObject::entries); });
    tables.each(spaceManagedObjects, [&](const SpaceManagedObject& row) {
        keep(row, &AuditedObject::migrated);
        // These rows are chosen by the hash of their external id and not by round, so without the
        // test for the first round they would be collected repeatedly.
        if (!round && !sums.agree(numberOf(row))) findings.migrated.push_back(row);
    });
    tables.each(externalIds, [&](const ExternalId& row) {
        if (!round && !sums.agree(numberOf(row))) findings.externalIds.push_back(row);
    });
    tables.each(groupMembers, [&](const GroupMember& row) {
        if (isWanted(row.member)) found[row.member].byLeader.push_back(row);
        // Overwritten by later members: one row is enough to show that the object leads a group.
        if (isWanted(row.leader)) found[row.leader].leads = row;
    });
    tables.each(groupLeaders, [&](const GroupLeader& row) {
        if (isWanted(row.member)) found[row.member].byMember.push_back(row);
    });
    tables.each(nameParts, [&](const NamePart& row) { checkName(row, row.id); });
    tables.each(namePartsById, [&](const NamePartById& row) { checkName(row, row.id); });
    // Objects that have nothing but this row get an entry here too, so a row by id without its own
    // row is noticed.
    tables.each(storedObjects, [&](const StoredObject& row) {
        if (isWanted(row.id)) found[row.id].stored = row;
    });
}

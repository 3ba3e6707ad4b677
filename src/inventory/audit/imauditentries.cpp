// The audit of the entries by which expiration finds objects.
#include "inventory/audit/imaudit_private.h"
#include "messages/inventory.h"
#include "policy/policy.h"

// Checks that each stored object has exactly the entry in expiringObjects that its own row calls
// for. The imEntryOf() functions derive that entry, or none, from a backup or archive row, and
// EntryAudit::check() compares it with the entries found. A difference is settled in one of two
// ways: correctRow() changes the object's row if the entry is more believable, otherwise the right
// entry is inserted and the others are removed. imAuditEntries() applies this to the collected
// objects and stops once the tables have failed.
std::optional<ExpiringObject> imEntryOf(const BackupObject& row)
{
    if (row.state != ImState::inactive || !imHasExpiringEntry(row)) return {};
    return imExpiringEntry(row);
}

std::optional<ExpiringObject> imEntryOf(const ArchiveObject& row)
{
    // An object set always has an entry, dated by its insertion. Another archive has one only if
    // its row has a retention date, and is entered under that date.
    const bool isSet = imIsObjectSet(row.type);
    if (!isSet && row.retention.isNull()) return {};
    return ExpiringObject{row.node,
                          row.fs,
                          isSet ? ImCopy::objectSet : ImCopy::archive,
                          row.copyGroup,
                          row.managementClass,
                          isSet ? row.inserted : row.retention.date(),
                          row.id};
}

namespace
{
class EntryAudit
{
public:
    EntryAudit(AuditControl& control, AuditTables& tables, const std::set<std::uint32_t>& classes)
        : control(control), tables(tables), classes(classes)
    {
    }
    template <typename Row> void check(Row row, const std::vector<ExpiringObject>& entries);
    void removeAll(const std::vector<ExpiringObject>& entries);

private:
    template <typename Row> bool correctRow(Row& row, const ExpiringObject& entry);
    bool hasActiveVersion(const BackupObject& row);
    bool hasActiveVersion(const ArchiveObject&) const { return false; }
    void insert(ExpiringObject entry, bool hasActive);
    bool mayRemove(const ExpiringObject& entry);

    AuditControl& control;
    AuditTables& tables;
    const std::set<std::uint32_t>& classes;
};
} // namespace

// The hasActive value is left out, so an entry that differs only there counts as right and is not
// rewritten.
static bool isSame(const ExpiringObject& a, const ExpiringObject& b)
{
    const auto keyOf = [](const ExpiringObject& entry) {
        return std::tie(entry.node, entry.fs, entry.copy, entry.copyGroup, entry.managementClass, entry.since,
                        entry.id);
    };
    return keyOf(a) == keyOf(b);
}

static const Table<BackupObject>& tableOf(const BackupObject&) { return backupObjects; }
static const Table<ArchiveObject>& tableOf(const ArchiveObject&) { return archiveObjects; }
static void setSince(BackupObject& row, const Date& date) { row.deactivated = date; }
static void setSince(ArchiveObject& row, const Date& date)
{
    // The date of an object set's entry comes from its insertion, which is not changed here.
    // correctRow() then still sees a difference and leaves the matter to the entries.
    if (!imIsObjectSet(row.type)) row.retention = date;
}

// If the object's own row has an unknown management class or an invalid date, the row is corrected according to the
// entry.
template <typename Row> bool EntryAudit::correctRow(Row& row, const ExpiringObject& entry)
{
    Row right = row;
    // The row must call for an entry, or there is nothing to dereference; check() makes sure of
    // that before the call.
    const ExpiringObject now = *imEntryOf(row);
    if (!classes.contains(now.managementClass) && classes.contains(entry.managementClass))
        right.managementClass = entry.managementClass;
    if (!isValidDate(now.since) && isValidDate(entry.since)) setSince(right, entry.since);
    // The row is corrected only if this explains the whole difference. With an unknown class 900
    // in the row and a known class 3 in the entry, the row gets 3, provided that everything else
    // agrees; if the filespace differs too, the answer is false and the entry is replaced instead.
    if (!isSame(*imEntryOf(right), entry)) return false;
    const std::uint32_t high = highOf(row.id), low = lowOf(row.id);
    const bool isBackup = entry.copy == ImCopy::backup;
    if (control.found(isBackup ? IM_AUDIT_FIELDS_BACKUP : IM_AUDIT_FIELDS_ARCHIVE,
                      isBackup ? IM_AUDIT_FIELDS_BACKUP_FIX : IM_AUDIT_FIELDS_ARCHIVE_FIX, high, low))
        tables.replace(tableOf(row), right);
    // True even if the correction was declined: the fault is in the row, so check() must not touch
    // the entry.
    return true;
}

bool EntryAudit::hasActiveVersion(const BackupObject& row)
{
    // Looks for an active version with the same node, filespace, type, name numbers and copy group
    // as this inactive one.
    BackupObject active;
    return tables.findFirst(backupObjects, active, row.node, row.fs, ImState::active, row.type, row.high, row.low,
                            row.copyGroup);
}

void EntryAudit::insert(ExpiringObject entry, bool hasActive)
{
    const bool isBackup = entry.copy == ImCopy::backup;
    if (!control.found(isBackup ? IM_AUDIT_EXPIRING_BACKUP : IM_AUDIT_EXPIRING_ARCHIVE,
                       isBackup ? IM_AUDIT_EXPIRING_BACKUP_FIX : IM_AUDIT_EXPIRING_ARCHIVE_FIX, highOf(entry.id),
                       lowOf(entry.id)))
        return;
    if (hasActive) entry.hasActive = 1;
    tables.insert(expiringObjects, entry);
}

bool EntryAudit::mayRemove(const ExpiringObject& entry)
{
    const std::uint32_t high = highOf(entry.id), low = lowOf(entry.id);
    if (entry.copy == ImCopy::backup)
        return control.found(IM_AUDIT_BACKUP_MISSING, IM_AUDIT_BACKUP_MISSING_FIX, high, low);
    if (entry.copy == ImCopy::archive || entry.copy == ImCopy::objectSet)
        return control.found(IM_AUDIT_ARCHIVE_MISSING, IM_AUDIT_ARCHIVE_MISSING_FIX, high, low);
    // An entry whose copy type is none of the three known ones gets a message of its own.
    return control.found(IM_AUDIT_COPYTYPE, IM_AUDIT_COPYTYPE_FIX, high, low);
}

void EntryAudit::removeAll(const std::vector<ExpiringObject>& entries)
{
    for (const ExpiringObject& entry : entries)
        if (mayRemove(entry)) tables.remove(expiringObjects, entry);
}

template <typename Row> void EntryAudit::check(Row row, const std::vector<ExpiringObject>& entries)
{
    const std::optional<ExpiringObject> right = imEntryOf(row);
    std::vector<ExpiringObject> others = entries;
    if (right) std::erase_if(others, [&right](const ExpiringObject& entry) { return isSame(entry, *right); });
    // If nothing was taken out of the copy, the right entry is missing. A row that calls for no
    // entry is never missing one, and all its entries are surplus.
    const bool isMissing = right && others.size() == entries.size();
    // Only a single differing entry can speak against the row. With two or more it would be
    // unclear which one to follow, so the row wins.
    if (isMissing && others.size() == 1 && correctRow(row, others.front())) return;
    if (isMissing) insert(*right, hasActiveVersion(row));
    removeAll(others);
}

// Whether an archive may have an entry for expiration although its row has no date of retention.
static bool isOlderEntry(AuditTables& tables, const ArchiveObject& row)
{
    RetentionVerified verified;
    // As long as the retentionVerified row is absent, an entry for an archive without a retention
    // date is tolerated. Otherwise check() would expect no entry and remove it.
    return !imEntryOf(row) && !tables.find(retentionVerified, verified);
}

void imAuditEntries(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
{
    // These two classes count as known even if the table of class ids does not list them;
    // otherwise correctRow() could take a row that uses them for damaged.
    std::set<std::uint32_t> classes{pmDefaultClass, pmGraceClass};
    tables.each(classIds, [&classes](const ClassId& row) { classes.insert(row.id); });
    EntryAudit audit(control, tables, classes);
    for (const auto& [id, object] : objects) {
        if (tables.hasFailed()) return;
        if (!object.backups.empty())
            audit.check(object.backups.front(), object.entries);
        else if (object.archives.empty())
            audit.removeAll(object.entries);
        else if (!isOlderEntry(tables, object.archives.front()))
            audit.check(object.archives.front(), object.entries);
    }
}

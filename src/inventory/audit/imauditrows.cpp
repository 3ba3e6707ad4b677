// The audit of the two rows of each object: by id, and by name. Each can be restored from the other.
#include "accounts/accounts.h"
#include "bitfile/bfquery.h" // groups of stored data
#include "inventory/audit/imaudit_private.h"
#include "inventory/imdescription.h"
#include "inventory/imlongtext.h"
#include "inventory/imobjectset.h"
#include "messages/inventory.h"
#include "policy/policy.h"

// ---- Names ---------------------------------------------------------------------------------------------------------

AuditedName imNameOf(const StoredObject& row)
{
    // All versions of imNameOf bring their rows to the same form, so that rows of different tables
    // can be compared and a name can be a key in withoutRow.
    return {row.copy, row.node, row.fs, row.type, row.high, row.low, row.copyGroup};
}

AuditedName imNameOf(const BackupObject& row)
{
    // An invalid state is not part of the name itself but is noted in hasState, which makes
    // isPlausible reject the row.
    const bool hasState = row.state == ImState::active || row.state == ImState::inactive;
    return {ImCopy::backup, row.node, row.fs, row.type, row.high, row.low, row.copyGroup, hasState};
}

AuditedName imNameOf(const ArchiveObject& row)
{
    // The kind of copy follows from the type here, since archives and object sets share one table.
    const ImCopy copy = imIsObjectSet(row.type) ? ImCopy::objectSet : ImCopy::archive;
    return {copy, row.node, row.fs, row.type, row.high, row.low, row.copyGroup};
}

AuditedName imNameOf(const SpaceManagedObject& row)
{
    const bool hasState = row.state == ImState::active;
    // Type and copy group are fixed for these files, and the external id takes the place of the
    // high name. Only the active state is valid.
    return {ImCopy::spaceManaged, row.node, row.fs, ImObject::file, row.externalId, row.name, 0, hasState};
}

// Copies the fields that rows and names have in common. The id, the state and the kind of copy
// stay as they are.
template <typename Row, typename Name> static void rename(Row& row, const Name& name)
{
    row.node = name.node;
    row.fs = name.fs;
    row.type = name.type;
    row.high = name.high;
    row.low = name.low;
    row.copyGroup = name.copyGroup;
}

static void rename(StoredObject& row, const AuditedName& name)
{
    row.copy = name.copy;
    // The template arguments are needed: without them this overload would be preferred again and
    // would call itself without end.
    rename<StoredObject, AuditedName>(row, name);
}

static void rename(SpaceManagedObject& row, const StoredObject& name)
{
    row.node = name.node;
    row.fs = name.fs;
    // The stored row has no state to copy, and active is the only one that imNameOf accepts for
    // these files.
    row.state = ImState::active;
    row.externalId = name.high;
    row.name = name.low;
}

// ---- Messages ------------------------------------------------------------------------------------------------------

namespace
{
using ObjectMessage = Message<Text, UInt, UInt>;
// The noId messages are for a missing row by id, the noRow messages for a missing row by name.
// Each is paired with the one for a correction.
struct KindMessages {
    ObjectMessage noId, noIdFix, noRow, noRowFix;
};
constexpr KindMessages ofBackups = {IM_AUDIT_OBJECT_BACKUP, IM_AUDIT_OBJECT_BACKUP_FIX, IM_AUDIT_PRIMARY_BACKUP,
                                    IM_AUDIT_PRIMARY_BACKUP_FIX};
constexpr KindMessages ofArchives = {IM_AUDIT_OBJECT_ARCHIVE, IM_AUDIT_OBJECT_ARCHIVE_FIX, IM_AUDIT_PRIMARY_ARCHIVE,
                                     IM_AUDIT_PRIMARY_ARCHIVE_FIX};
constexpr KindMessages ofMigrated = {IM_AUDIT_OBJECT_SPACEMAN, IM_AUDIT_OBJECT_SPACEMAN_FIX, IM_AUDIT_PRIMARY_SPACEMAN,
                                     IM_AUDIT_PRIMARY_SPACEMAN_FIX};

const KindMessages& messagesOf(ImCopy copy)
{
    return copy == ImCopy::backup ? ofBackups : copy == ImCopy::spaceManaged ? ofMigrated : ofArchives;
}

// Works in two steps: rows that belong together but have different ids are joined first, then each
// object gets its missing row or has its rows compared. The objects in memory are changed together
// with the tables, so later steps work with the corrected rows.
class RowAudit
{
public:
    RowAudit(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
        : control(control), tables(tables), objects(objects)
    {
    }
    void run();

private:
    // Returns true only if the rows were joined; after false, joinMoved tries the next kind.
    template <typename Row> bool join(std::uint64_t id, std::vector<Row> AuditedObject::*rows);
    void joinMoved();
    void removeTwins(AuditedObject& object);
    template <typename Row> void check(AuditedObject& object, Row& row);
    template <typename Row> void correct(AuditedObject& object, Row& row);
    bool isWrong(const AuditedName& name, std::uint64_t id);
    bool isPlausible(const AuditedName& name, std::uint64_t id);
    void restoreId(AuditedObject& object, const AuditedName& name, std::uint64_t id,
                   const std::optional<std::string>& clientKey);
    void restoreRow(AuditedObject& object);
    BackupObject makeBackup(const AuditedObject& object);
    ArchiveObject makeArchive(const AuditedObject& object);
    void describe(ArchiveObject& row);

    AuditControl& control;
    AuditTables& tables;
    AuditedObjects& objects;
    std::map<AuditedName, std::uint64_t> withoutRow{}; // ids of objects that have lost their row by name
};

// These let the templates choose the table by the type of a row, whose contents are not used.
const Table<BackupObject>& tableOf(const BackupObject&) { return backupObjects; }
const Table<ArchiveObject>& tableOf(const ArchiveObject&) { return archiveObjects; }
const Table<SpaceManagedObject>& tableOf(const SpaceManagedObject&) { return spaceManagedObjects; }
} // namespace

// ---- Rows with another id ------------------------------------------------------------------------------------------

// If one id has only a row by name, and another id with the same name has only a row by id, both rows belong to a
// single object, unless data is stored under both ids.
template <typename Row> bool RowAudit::join(std::uint64_t id, std::vector<Row> AuditedObject::*rows)
{
    AuditedObject& object = objects[id];
    if ((object.*rows).size() != 1) return false;
    Row& row = (object.*rows).front();
    const auto partner = withoutRow.find(imNameOf(row));
    if (partner == withoutRow.end()) return false;
    AuditedObject& other = objects[partner->second];
    AuditedData data;
    StoredObject stored = *other.stored;
    // Stored data decides which id is kept. If there is none under the id of the row by name, the
    // id of the stored row is kept, even if that has no data either. If only the row by name has
    // data, its id is kept. With data under both ids they are two objects, and nothing is joined.
    const bool isStoredRight = !imFindData(tables, id, data);
    const bool areTwo = !isStoredRight && imFindData(tables, stored.id, data);
    if (areTwo || !isWrong(imNameOf(row), id)) return false;
    if (isStoredRight) {
        Row right = row;
        // The row by name moves to the other object, in the table and in memory. That object then
        // has both rows, and this one has none left.
        right.id = stored.id;
        tables.replace(tableOf(row), row, right);
        (other.*rows).push_back(right);
        (object.*rows).clear();
    } else {
        // Here the row by id takes over the id of the row by name. The other object is left
        // without rows, so run has nothing to do for it.
        stored.id = id;
        tables.replace(storedObjects, *other.stored, stored);
        object.stored = stored;
        other.stored.reset();
    }
    // A partner can be used only once, or a second row with the same name could be joined to it as
    // well.
    withoutRow.erase(partner);
    return true;
}

void RowAudit::joinMoved()
{
    // If several objects without a row share a name, emplace keeps the first of them.
    for (const auto& [id, object] : objects)
        if (object.stored && !object.hasOwnRow()) withoutRow.emplace(imNameOf(*object.stored), id);
    if (withoutRow.empty()) return;
    // The ids are listed before the first join, because joining changes the fields that are tested
    // here.
    std::vector<std::uint64_t> withoutId;
    for (const auto& [id, object] : objects)
        if (!object.stored && object.hasOwnRow()) withoutId.push_back(id);
    // The kinds are tried in turn, and the first success ends the search for this id.
    for (const std::uint64_t id : withoutId)
        if (!join(id, &AuditedObject::backups) && !join(id, &AuditedObject::archives))
            (void)join(id, &AuditedObject::migrated);
}

// ---- Two rows ------------------------------------------------------------------------------------------------------

// If a version has an active and an inactive row, the inactive one is deleted.
void RowAudit::removeTwins(AuditedObject& object)
{
    std::vector<BackupObject>& rows = object.backups;
    const auto active =
        std::find_if(rows.begin(), rows.end(), [](const auto& row) { return row.state == ImState::active; });
    // Without an active row there is no choice to make here, and all rows stay.
    if (rows.size() < 2 || active == rows.end()) return;
    const std::uint64_t id = active->id;
    if (!control.found(IM_AUDIT_BACKUP_INACTIVE, IM_AUDIT_BACKUP_INACTIVE_FIX, highOf(id), lowOf(id))) return;
    // The active row goes to the front, so that all rows behind it can be removed from the table
    // and then cut off.
    std::iter_swap(rows.begin(), active);
    for (std::size_t i = 1; i < rows.size(); i++) tables.remove(backupObjects, rows[i]);
    rows.resize(1);
}

static bool isFilespace(AuditTables& tables, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    // The filespace id of object sets is accepted without a row in the table of filespaces.
    return id == imObjectSetFs || tables.find(filespaces, fs);
}

bool RowAudit::isPlausible(const AuditedName& name, std::uint64_t id)
{
    AuditedData data;
    // The id of a default CopyGroup serves as the upper limit for copy groups.
    const bool exists = name.hasState && name.type != ImObject::any && name.type <= ImObject::filespace &&
                        name.copyGroup <= CopyGroup().id && nodeDirectory.find(name.node) &&
                        isFilespace(tables, name.node, name.fs);
    // Where there is no data to compare, the fields alone decide. Otherwise the name must also
    // match the node and group under which the data is stored, so a valid name in another
    // filespace is still rejected.
    if (!exists || name.fs == imObjectSetFs || !imFindData(tables, id, data)) return exists;
    return data.node == name.node && data.group == imGroupOf(name.copy, name.fs);
}

bool RowAudit::isWrong(const AuditedName& name, std::uint64_t id)
{
    if (name.copy == ImCopy::backup)
        return control.found(IM_AUDIT_FIELDS_BACKUP, IM_AUDIT_FIELDS_BACKUP_FIX, highOf(id), lowOf(id));
    // This covers archives as well as object sets.
    if (name.copy != ImCopy::spaceManaged)
        return control.found(IM_AUDIT_FIELDS_ARCHIVE, IM_AUDIT_FIELDS_ARCHIVE_FIX, highOf(id), lowOf(id));
    return control.found(IM_AUDIT_FIELDS_SPACEMAN, IM_AUDIT_FIELDS_SPACEMAN_FIX, highOf(id), lowOf(id), name.node,
                         name.fs);
}

static void correctState(BackupObject& row, const AuditedObject& object)
{
    // An entry among the expiring objects is taken as the sign that the version is inactive. A
    // valid state is never changed.
    if (!imNameOf(row).hasState) row.state = object.entries.empty() ? ImState::active : ImState::inactive;
}
// For other rows nothing is left to do, as rename has already set the state of space-managed
// files. For backups the overload above is preferred to this template.
template <typename Row> static void correctState(Row&, const AuditedObject&) {}

template <typename Row> void RowAudit::correct(AuditedObject& object, Row& row)
{
    // The row by name wins unless it is implausible and the row by id is not. So if both look
    // right, or neither does, the row by id is overwritten.
    if (isPlausible(imNameOf(row), row.id) || !isPlausible(imNameOf(*object.stored), row.id)) {
        rename(*object.stored, imNameOf(row));
        tables.replace(storedObjects, *object.stored);
        return;
    }
    // The fields about to change are part of the row's name in its table, so the old version is
    // kept for replace.
    const Row wrong = row;
    rename(row, *object.stored);
    correctState(row, object);
    tables.replace(tableOf(row), wrong, row);
}

static const std::optional<std::string>& keyOf(const BackupObject& row) { return row.clientKey; }
static const std::optional<std::string>& keyOf(const ArchiveObject& row) { return row.clientKey; }
static const std::optional<std::string>& keyOf(const SpaceManagedObject&)
{
    // The function returns a reference, so the empty value must outlive the call. These files
    // count as having no client key.
    static const std::optional<std::string> none;
    return none;
}

template <typename Row> void RowAudit::check(AuditedObject& object, Row& row)
{
    const AuditedName name = imNameOf(row);
    // Without a row by id there is nothing to compare. The new one takes its name and client key
    // from this row, so the two agree afterwards.
    if (!object.stored) return restoreId(object, name, row.id, keyOf(row));
    if (name != imNameOf(*object.stored) && isWrong(name, row.id)) correct(object, row);
    // Different client keys are looked for only in a detailed audit, and they are only reported:
    // neither row is changed.
    if (control.detail && keyOf(row) != object.stored->clientKey)
        control.found(name.copy == ImCopy::backup ? IM_AUDIT_BACKUP_ENCRKEY_MISMATCH
                                                  : IM_AUDIT_ARCHIVE_ENCRKEY_MISMATCH,
                      highOf(row.id), lowOf(row.id));
}

// ---- Rows that are lost --------------------------------------------------------------------------------------------

void RowAudit::restoreId(AuditedObject& object, const AuditedName& name, std::uint64_t id,
                         const std::optional<std::string>& clientKey)
{
    const KindMessages& messages = messagesOf(name.copy);
    if (!control.found(messages.noId, messages.noIdFix, highOf(id), lowOf(id))) return;
    // The size comes from the stored data. If none is found, data keeps its initial size and the
    // row is restored all the same.
    AuditedData data;
    (void)imFindData(tables, id, data);
    StoredObject stored{id};
    rename(stored, name);
    stored.size = data.size;
    stored.headerSize = 0xFFFF;
    if (name.type == ImObject::imageBaseExtents || name.type == ImObject::imageDeltaExtents) stored.attribute = 1;
    stored.clientKey = clientKey;
    tables.insert(storedObjects, stored);
    // From here on the object has a row by id, so further rows of this object are compared with it
    // instead of restoring it again.
    object.stored = stored;
}

BackupObject RowAudit::makeBackup(const AuditedObject& object)
{
    // The row is put together from three sources: the stored row for the name, another version for
    // the attributes, and the expiring entry for the dates and the class. The stored row must
    // exist.
    BackupObject row, other;
    rename(row, *object.stored);
    row.id = object.stored->id;
    row.inserted = localDate();
    row.clientKey = object.stored->clientKey;
    // Looks for another version with the same name. It runs before this object's own row is
    // inserted.
    const auto findVersion = [&](ImState state) {
        return tables.findFirst(backupObjects, other, row.node, row.fs, state, row.type, row.high, row.low,
                                row.copyGroup);
    };
    row.managementClass = pmDefaultClass;
    const bool hasActive = findVersion(ImState::active);
    // The active version is preferred as a source, and an inactive one is searched for only
    // without it. Afterwards other holds the version that was found.
    if (hasActive || findVersion(ImState::inactive)) {
        row.managementClass = other.managementClass;
        if (!imIsLongObject(other.info)) row.info = other.info; // objects cannot share a long text
        row.owner = other.owner;
        row.attributeSize = other.attributeSize;
    }
    if (!object.entries.empty()) {
        row.deactivated = object.entries.front().since;
        // The date of the backup itself is lost, so the date of its deactivation is used instead.
        // If that is none, the date of today stays.
        if (!row.deactivated->isNone()) row.inserted = *row.deactivated;
        // The entry belongs to this very object, so its class overrides the one taken from another
        // version.
        row.managementClass = object.entries.front().managementClass;
    } else if (hasActive) {
        // Another version is active already, so this one must become inactive, or the name would
        // have two active versions.
        row.deactivated = row.inserted;
    }
    if (row.deactivated) row.state = ImState::inactive;
    return row;
}

void RowAudit::describe(ArchiveObject& row)
{
    // Goes through all descriptions of the node and looks for a link to this archive in either of
    // two tables. If several descriptions match, the last one read wins; if none does, description
    // and owner stay unset.
    tables.each(
        archiveDescriptions,
        [&](const ArchiveDescription& description) {
            const std::uint32_t id = description.id.value_or(0);
            DescribedArchive entry{row.node, id, row.fs, row.id};
            DescribedObject named = imDescribe<DescribedObject>(row, id);
            if (!tables.find(describedArchives, entry) && !tables.find(describedObjects, named)) return;
            row.description = description.text;
            row.owner = description.owner;
        },
        row.node);
}

ArchiveObject RowAudit::makeArchive(const AuditedObject& object)
{
    ArchiveObject row;
    rename(row, *object.stored);
    row.id = object.stored->id;
    row.inserted = localDate();
    row.managementClass = pmDefaultClass;
    row.clientKey = object.stored->clientKey;
    const bool isSet = imIsObjectSet(row.type);
    if (isSet) row.setDays = imKeepSetForever;
    if (!object.entries.empty()) {
        const Date since = object.entries.front().since;
        // The date of the entry serves twice: as the insertion date, unless it is none, and as the
        // retention even then. Object sets get no retention here, because setDays was set for them
        // above.
        if (!since.isNone()) row.inserted = since;
        row.managementClass = object.entries.front().managementClass;
        if (!isSet) row.retention = since;
    }
    describe(row);
    return row;
}

void RowAudit::restoreRow(AuditedObject& object)
{
    const StoredObject& stored = *object.stored;
    const bool hasKind = stored.copy == ImCopy::backup || stored.copy == ImCopy::archive ||
                         stored.copy == ImCopy::spaceManaged || stored.copy == ImCopy::objectSet;
    // The kind decides which table the row belongs to, so an unknown kind can only be reported.
    if (!hasKind) return control.found(IM_AUDIT_COPYTYPE_DEFAULT, highOf(stored.id), lowOf(stored.id));
    const KindMessages& messages = messagesOf(stored.copy);
    AuditedData data;
    // A row is restored only if there is no size to account for, if the object shares the data of
    // another, or if its data is found. The search in the data comes last, so it is skipped when
    // the stored row already gives the answer.
    const bool hasData = !stored.size || stored.sharesWith || imFindData(tables, stored.id, data);
    if (!hasData || !control.found(messages.noRow, messages.noRowFix, highOf(stored.id), lowOf(stored.id))) return;
    if (stored.copy == ImCopy::backup) {
        object.backups.push_back(makeBackup(object));
        tables.insert(backupObjects, object.backups.front());
    } else if (stored.copy == ImCopy::spaceManaged) {
        SpaceManagedObject row;
        rename(row, stored);
        row.id = stored.id;
        row.inserted = localDate();
        row.managementClass = pmDefaultClass;
        object.migrated.push_back(row);
        tables.insert(spaceManagedObjects, row);
        // The external id has a row of its own, which may still exist although the file's row is
        // lost.
        ExternalId external{row.externalId, row.node, row.fs};
        if (!tables.find(externalIds, external)) tables.insert(externalIds, external);
    } else {
        object.archives.push_back(makeArchive(object));
        tables.insert(archiveObjects, object.archives.front());
    }
}

// ---- All objects ---------------------------------------------------------------------------------------------------

void RowAudit::run()
{
    // This must come before the loop. Otherwise each half of a moved object would have its missing
    // row restored, and one object would become two.
    joinMoved();
    for (auto& [id, object] : objects) {
        if (tables.hasFailed()) return;
        // Twins are removed first, so that the deleted rows are not checked below.
        removeTwins(object);
        // A restored row is added to the object and then passes through check like the others.
        if (object.stored && !object.hasOwnRow()) restoreRow(object);
        for (BackupObject& row : object.backups) check(object, row);
        for (ArchiveObject& row : object.archives) check(object, row);
        for (SpaceManagedObject& row : object.migrated) check(object, row);
    }
}

void imAuditRows(AuditControl& control, AuditTables& tables, AuditedObjects& objects)
{
    RowAudit(control, tables, objects).run();
}

// ---- External ids --------------------------------------------------------------------------------------------------

void imAuditExternalIds(AuditControl& control, AuditTables& tables, const AuditFindings& findings)
{
    // The files come first, so that the second loop sees the external ids as corrected here. A row
    // that was given another node or filespace is no longer found there under its old values.
    for (const SpaceManagedObject& before : findings.migrated) {
        SpaceManagedObject file = before;
        // The findings may be out of date by now, so the row is read again and skipped if it is
        // gone.
        if (!tables.find(spaceManagedObjects, file)) continue;
        const auto node = static_cast<int>(file.node), fs = static_cast<int>(file.fs);
        const ExternalId right{file.externalId, file.node, file.fs};
        ExternalId row = right;
        // Searching by the external id alone tells a missing row from one that names another node
        // or filespace. The first is inserted, the second replaced.
        if (!tables.findFirst(externalIds, row, file.externalId)) {
            if (control.found(IM_AUDIT_SPACEMAN_EXTMISSING, IM_AUDIT_SPACEMAN_EXTMISSING_FIX, highOf(file.id),
                              lowOf(file.id), node, fs))
                tables.insert(externalIds, right);
        } else if ((row.node != file.node || row.fs != file.fs) &&
                   control.found(IM_AUDIT_FIELDS_SPACEMANEXT, IM_AUDIT_FIELDS_SPACEMANEXT_FIX, highOf(file.id),
                                 lowOf(file.id), node, fs)) {
            tables.replace(externalIds, row, right);
        }
    }
    for (ExternalId row : findings.externalIds) {
        if (!tables.find(externalIds, row)) continue;
        // An external id is kept only if an active file with the same node and filespace uses it.
        SpaceManagedObject file{row.node, row.fs, ImState::active, row.externalId};
        if (!tables.find(spaceManagedObjects, file) &&
            control.found(IM_AUDIT_EXTSPACEMAN_ERROR, IM_AUDIT_EXTSPACEMAN_ERROR_FIX, row.node, row.fs))
            tables.remove(externalIds, row);
    }
}

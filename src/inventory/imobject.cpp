// Finds objects by id. A row in "Object.Ids" has the key of the object's row.
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "inventory/imlonginfo.h"
#include "output/outmsg.h"

// Leads from an object's id to its rows. imGetObject reads the entry in storedObjects, whose node,
// filespace, type and names make the key for a second fetch from the table for that kind of copy.
// Most functions after that build on these two steps, and the last ones find an archive's row for
// expiration. imGroupOf packs the kind of copy into the filespace number: filespace 3 stays 3 for
// backups, and becomes 1073741827 for archives and 4294967293 for space-managed objects.
std::uint32_t imGroupOf(ImCopy copy, std::uint32_t fs)
{
    static constexpr std::uint32_t archives = 0x4000'0000;
    return copy == ImCopy::archive ? fs | archives : copy == ImCopy::spaceManaged ? 0 - fs : fs;
}

ImRc imGetObject(TmTxnDesc* txn, std::uint64_t id, StoredObject& object)
{
    object.id = id;
    return imTableRc(HERE, storedObjects.fetch(txn, object), imNotFound);
}

// ---- Own rows ------------------------------------------------------------------------------------------------------

ImRc imGetBackupRow(TmTxnDesc* txn, std::uint64_t id, BackupObject& row, StoredObject* object)
{
    StoredObject found;
    if (const ImRc rc = imGetObject(txn, id, found)) return rc;
    if (found.copy != ImCopy::backup) return imNotFound;
    // The object's entry does not tell the state, so the state that the caller left in `row` is
    // tried first and the other one after it. A good guess saves a fetch.
    row = {found.node, found.fs, row.state, found.type, found.high, found.low, found.copyGroup, id};
    ImRc rc = imTableRc(HERE, backupObjects.fetch(txn, row), imNotFound);
    if (rc == imNotFound) {
        row.state = row.state == ImState::active ? ImState::inactive : ImState::active;
        rc = imTableRc(HERE, backupObjects.fetch(txn, row), imNotFound);
    }
    // Moved only after `row` has taken its key from `found`. The caller gets the entry even if the
    // backup's own row is missing.
    if (object) *object = std::move(found);
    return rc;
}

ImRc imGetArchiveRow(TmTxnDesc* txn, std::uint64_t id, ArchiveObject& row, StoredObject* object)
{
    StoredObject found;
    if (const ImRc rc = imGetObject(txn, id, found)) return rc;
    // Object sets are accepted too, since their rows are in the same table as the archives.
    if (found.copy != ImCopy::archive && found.copy != ImCopy::objectSet) {
        outDiagf(HERE, "Object %s is no archive.", smFormatId(id).c_str());
        return imNotFound;
    }
    row = {found.node, found.fs, found.type, found.high, found.low, found.copyGroup, id};
    if (object) *object = std::move(found);
    return imTableRc(HERE, archiveObjects.fetch(txn, row), imNotFound);
}

ImRc imGetSpaceMgRow(TmTxnDesc* txn, std::uint64_t id, SpaceManagedObject& row, StoredObject* object)
{
    StoredObject found;
    if (const ImRc rc = imGetObject(txn, id, found)) return rc;
    if (found.copy != ImCopy::spaceManaged) {
        outDiagf(HERE, "Object %s is not space-managed.", smFormatId(id).c_str());
        return imNotFound;
    }
    // This key has the high-level name but neither the low-level name nor the id, and the state is
    // taken to be active.
    row = {found.node, found.fs, ImState::active, found.high};
    if (object) *object = std::move(found);
    return imTableRc(HERE, spaceManagedObjects.fetch(txn, row), imNotFound);
}

ImRc imGetActiveBackupRow(TmTxnDesc* txn, BackupObject& row)
{
    const ImObject type = row.type == ImObject::fileDelta ? ImObject::file : row.type; // stored under the file's type
    // The id is the one key column that the caller need not know, so the first row with the other
    // columns is taken. It replaces `row`, including the type.
    const TbRc rc =
        backupObjects.first(txn, row, row.node, row.fs, ImState::active, type, row.high, row.low, row.copyGroup);
    return imTableRc(HERE, rc, imNoActive);
}

// ---- Single columns ------------------------------------------------------------------------------------------------

ImRc imSetHeaderSize(TmTxnDesc* txn, std::uint64_t id, std::uint16_t size)
{
    StoredObject object{id};
    object.headerSize = size;
    // Naming the member limits the update to this column. The other fields of `object` have just
    // their defaults.
    return imTableRc(HERE, storedObjects.update(txn, object, &StoredObject::headerSize), imNotFound);
}

ImRc imResolveObjectFs(TmTxnDesc* txn, std::uint64_t id, std::uint32_t& node, std::uint32_t& fs)
{
    // Both numbers must be known to skip the search. If one is missing, both are replaced by those
    // of the object.
    if (node && fs) return imOk;
    if (!id) {
        outDiagf(HERE, "Neither the filespace nor object id are specified.");
        return imInternal;
    }
    StoredObject object;
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    node = object.node;
    fs = object.fs;
    // `node` and `fs` are already set when a hidden filespace gives imNoFs.
    return imIsFsHidden(node, fs) ? imNoFs : imOk;
}

ImRc imGetTocObjectInfo(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& entries)
{
    entries = 0;
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) {
        outDiagf(HERE, "Toc object not found, objId=%s", smFormatId(id).c_str());
        return rc;
    }
    if (row.type != ImObject::tableOfContents) {
        outDiagf(HERE, "Object is not a toc, objId=%s", smFormatId(id).c_str());
        return imInternal;
    }
    // For a table of contents, the external token holds the number of entries.
    entries = row.externalToken.number();
    return imOk;
}

ImRc imTakeDependentAttribs(const std::string& info, std::string& attributes)
{
    // Without the cast, bytes above 127 could become negative numbers.
    const auto byte = [&info](std::size_t at) { return static_cast<unsigned char>(info[at]); };
    if (info.size() < 5) return imInternal;
    // Byte 2 is the offset, and bytes 3 and 4 are the size with the high byte first. The bytes 12,
    // 1, 4 mean 260 bytes from offset 12 on, so `info` must have at least 272.
    const std::size_t offset = byte(2), size = byte(3) * 256u + byte(4);
    if (offset + size > info.size()) return imInternal;
    attributes = info.substr(offset, size);
    return imOk;
}

ImRc imGetDependentAttribs(TmTxnDesc* txn, std::uint64_t id, std::string& attributes)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    const ImRc rc = imFetchInfo(txn, row);
    return rc ? rc : imTakeDependentAttribs(row.info, attributes);
}

ImRc imGetBackupDates(TmTxnDesc* txn, std::uint64_t id, Date& inserted, Date& deactivated)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    inserted = row.inserted;
    deactivated = row.end();
    return imOk;
}

ImRc imGetObjectEncryptionKey(TmTxnDesc* txn, std::uint64_t id, std::string& key)
{
    key.clear();
    StoredObject object;
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    // An object without a key, or with less than 2 bytes of it, is no error: the result is imOk
    // and an empty `key`.
    if (!object.clientKey || object.clientKey->size() < 2) return imOk;
    return imUnwrapEncryptionKey(object.node, *object.clientKey, key) ? imInternal : imOk;
}

// ---- Expiration ----------------------------------------------------------------------------------------------------

static bool hasRetentionDate(const ArchiveObject& archive)
{
    // For object sets the retention column is not considered, even if it has a value.
    return !imIsObjectSet(archive.type) && !archive.retention.isNull();
}

bool imIsArchiveDateNone(const ArchiveObject& archive)
{
    // hasRetentionDate must be asked first, so that no date is read from a null column.
    return archive.inserted.isNone() || (hasRetentionDate(archive) && archive.retention.date().isNone());
}

// Searches the entry by id, since its date may differ from the archive's.
static ImRc findWithoutDate(TmTxnDesc* txn, ExpiringObject& row)
{
    TbRc rc;
    // The date would be the next key column. Without it, all entries of this management class are
    // read until the id fits. `row` brings the key in and is replaced only on success.
    for (const ExpiringObject& each :
         expiringObjects.scan(txn, rc, row.node, row.fs, row.copy, row.copyGroup, row.managementClass))
        if (each.id == row.id) {
            row = each;
            return imOk;
        }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imGetArchExpObjRow(TmTxnDesc* txn, const ArchiveObject& archive, ExpiringObject& row)
{
    const bool isSet = imIsObjectSet(archive.type), hasDate = hasRetentionDate(archive);
    if (!isSet && !hasDate) {
        // The lock covers just the reading of the flag and ends with this block, before any table
        // is read. Once the flag is set, an archive without its own date gets imNotFound without a
        // search.
        const Locked lock(IMV->mutex);
        if (IMV->retentionIsVerified) return imNotFound;
    }
    row = {archive.node,
           archive.fs,
           isSet ? ImCopy::objectSet : ImCopy::archive,
           archive.copyGroup,
           archive.managementClass,
           hasDate ? archive.retention.date() : archive.inserted,
           archive.id};
    const ImRc rc = imTableRc(HERE, expiringObjects.fetch(txn, row), imNotFound);
    // The fetch with the full key is tried first, because findWithoutDate may have to read many
    // rows.
    return rc == imNotFound ? findWithoutDate(txn, row) : rc;
}

// Stores, renames, changes and deletes clients' archives. Deleted archives keep hidden rows until the next expiration.
#include "inventory/imarchive.h"

#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdescription.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imretention.h"
#include "policy/policy.h"

// Stores new archives and changes stored ones, within the caller's transaction. A new archive
// passes admit, which takes the locks and finds the retention, and then store, which writes the
// archive, its stored object and, once retention has begun, an expiring entry. A change locks the
// archive first, reads its row as `before`, and writes an edited copy. Deletion keeps the row and
// sets its retention to noDate, so that expiration finds it. Where a node's archives are sorted by
// descriptions, those entries are updated after the row. `changes` is the lock mode passed to
// imPrepareUpdate.
static constexpr LockMode changes = LockMode::exclusiveIntentExclusive;

// The flag belongs to the node that the transaction's part remembers. A null part or another node
// reads as not sorted, and the callers then leave the description entries alone.
static bool areSorted(TmTxnDesc* txn, std::uint32_t node) // true: sorted by descriptions; valid after imPrepareUpdate
{
    const ImTxn* const part = imParticipate(txn);
    return part && part->archiveNode == node && part->areSorted;
}

// ---- New archives --------------------------------------------------------------------------------------------------

static ImRc wrapKey(TmTxnDesc* txn, const ImArchiveInsert& archive, std::optional<std::string>& wrapped)
{
    // Without a client key `wrapped` stays null, and the filespace is not marked as encrypted.
    if (archive.clientKey.empty()) return imOk;
    Filespace fs{archive.object.node, archive.object.fs};
    if (imWrapEncryptionKey(fs.node, archive.clientKey, wrapped.emplace())) return imInternal;
    fs.encrypted = 1;
    // Names the one column to write, since the other fields of this Filespace hold defaults and
    // not the stored values.
    return imTableRc(HERE, filespaces.update(txn, fs, &Filespace::encrypted));
}

static ExpiringObject expiringEntry(const ArchiveObject& archive, const Date& since)
{
    return {archive.node, archive.fs, ImCopy::archive, archive.copyGroup, archive.managementClass, since, archive.id};
}

// The expiring entry comes last and depends on the retention: an archive that waits for an event
// gets none until beginRetention adds it.
static ImRc insertRows(TmTxnDesc* txn, const ArchiveObject& archive, const StoredObject& object)
{
    if (archive.type == ImObject::file) IMV->archiveChangesIn(archive.node, archive.fs)++;
    if (const TbRc rc = archiveObjects.insert(txn, archive)) return imTableRc(HERE, rc);
    if (const TbRc rc = storedObjects.insert(txn, object)) return imTableRc(HERE, rc);
    if (archive.retention.isNull()) return imOk;
    return imTableRc(HERE, expiringObjects.insert(txn, expiringEntry(archive, archive.retention.date())));
}

// Stores the rows of an archive. `retention`: when its retention begins; null: with an event.
static ImRc store(TmTxnDesc* txn, const ImArchiveInsert& archive, const Date& inserted, std::optional<Date> retention)
{
    const ImObjectDesc& name = archive.object;
    ArchiveObject row{name.node, name.fs, name.type, name.high, name.low, name.copyGroup, archive.id, inserted};
    row.info = archive.info;
    row.owner = archive.owner;
    row.description = archive.description;
    row.managementClass = archive.managementClass;
    if (archive.attribute) row.attribute = archive.attribute;
    if (retention) row.retention = *retention;
    // Gets the row's own names and must run before the StoredObject is built from them, so that
    // both tables hold the same names.
    if (const ImRc rc = imInsertLongName(txn, row.node, row.fs, row.high, row.low)) return rc;
    if (const ImRc rc = wrapKey(txn, archive, row.clientKey)) return rc;
    if (const ImRc rc = imStoreInfo(txn, row)) return rc;
    StoredObject object{row.id, ImCopy::archive, row.node, row.fs, row.type, row.high, row.low, row.copyGroup};
    object.size = archive.size;
    object.headerSize = archive.headerSize;
    // Taken from the row, which holds the wrapped key, and not from the request, which holds the
    // key as the client sent it.
    object.clientKey = row.clientKey;
    if (const ImRc rc = insertRows(txn, row, object)) return rc;
    return areSorted(txn, row.node) ? imUpdateArchDescription(txn, row, inserted) : imOk;
}

// Checks a new archive, and finds its retention.
static ImRc admit(TmTxnDesc* txn, const ImArchiveInsert& archive, std::optional<ArchiveDays>& kept)
{
    const ImObjectDesc& name = archive.object;
    // Object sets are not stored this way, so one that arrives here is an internal error and not a
    // client's mistake.
    if (imIsObjectSet(name.type)) return imInternal;
    // A client's name that looks like a reference to a long name would later be read as one, so it
    // is refused before anything is locked or stored.
    if (imIsLongNameReference(name.high)) return imNameTaken;
    ImTxn* part;
    if (const ImRc rc = imPrepareUpdate(txn, part, ImCopy::archive, name.node, name.fs, archive.id, changes)) return rc;
    const PolicyPointer policy = pmOpenDomain(name.node);
    // A domain that cannot be opened and a class without archive days both leave `kept` empty, and
    // end as imNoRetention.
    if (policy) kept = policy->archiveDays(archive.managementClass);
    return kept ? imOk : imNoRetention;
}

// With beginWithEvent the retention stays null and no expiring entry is written. Otherwise it
// begins on the request's date, which is also the insertion date.
ImRc imInsertArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveInsert& archive)
{
    std::optional<ArchiveDays> kept;
    if (const ImRc rc = admit(txn, archive, kept)) return rc;
    return store(txn, archive, requester.date, kept->beginWithEvent ? std::nullopt : std::optional(requester.date));
}

// The policy is only asked whether the class has a retention. The dates come from the import, so
// an archive inserted on day 100 keeps day 100, and a null retention still waits for its event.
ImRc imImportArchive(TmTxnDesc* txn, const ImRequester&, const ImArchiveImport& change)
{
    std::optional<ArchiveDays> kept;
    const ImRc rc = admit(txn, change.archive, kept);
    return rc ? rc : store(txn, change.archive, change.inserted, change.retention);
}

// ---- Changes of stored archives ------------------------------------------------------------------------------------

ImRc imLockArchive(TmTxnDesc* txn, std::uint64_t id, std::uint32_t node, std::string_view owner, ArchiveObject& archive)
{
    StoredObject object;
    // The stored object is read first because it tells the node and filespace to lock. The archive
    // row is read after the lock, so the caller changes its current state.
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    // Node 0 skips this test, as an empty owner skips the one at the end.
    if (node && object.node != node) return imWrongOwner;
    if (object.copy == ImCopy::objectSet || imIsObjectSet(object.type)) return imIsSet;
    if (object.copy != ImCopy::archive) return imNotFound;
    ImTxn* part;
    if (const ImRc rc = imPrepareUpdate(txn, part, ImCopy::archive, object.node, object.fs, id, changes)) return rc;
    if (const ImRc rc = imGetArchiveRow(txn, id, archive)) return rc;
    return owner.empty() || archive.owner == owner ? imOk : imWrongOwner;
}

// Treats an archive that its client has deleted as not found. imDeleteArchive uses imLockArchive
// instead, so a hidden archive does not stop it here.
static ImRc lockVisible(TmTxnDesc* txn, std::uint64_t id, const ImRequester& requester, ArchiveObject& archive)
{
    const ImRc rc = imLockArchive(txn, id, requester.node, requester.owner, archive);
    return !rc && imIsArchiveDateNone(archive) ? imNotFound : rc;
}

static bool hasFixedNames(ImObject type) { return type != ImObject::file && type != ImObject::directory; }

// Removes and inserts the archive row, because the names belong to the key by which archives are
// scanned. The stored object keeps its id as key, so its names are updated in place.
static ImRc rename(TmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after)
{
    IMV->archiveChangesIn(after.node, after.fs)++;
    if (const TbRc rc = archiveObjects.remove(txn, before)) return imTableRc(HERE, rc);
    if (const TbRc rc = archiveObjects.insert(txn, after)) return imTableRc(HERE, rc);
    // Only the id and the two names are filled in; the update must therefore name just these
    // columns.
    StoredObject object{after.id};
    object.high = after.high;
    object.low = after.low;
    return imTableRc(HERE, storedObjects.update(txn, object, &StoredObject::high, &StoredObject::low));
}

ImRc imRenameArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveRename& change)
{
    ArchiveObject before;
    if (imIsLongNameReference(change.to.high)) return imNameTaken;
    if (const ImRc rc = lockVisible(txn, change.id, requester, before)) return rc;
    // A rename changes the high and low names and nothing else. Another filespace or type is
    // refused, as are objects that are neither files nor directories.
    if (hasFixedNames(before.type) || change.to.fs != before.fs || change.to.type != before.type) return imFixedName;
    ArchiveObject after = before;
    // The info is taken before the names change and stored again under the new ones, before the
    // row is written.
    if (const ImRc rc = imTakeInfo(txn, after)) return rc;
    after.high = change.to.high;
    after.low = change.to.low;
    if (const ImRc rc = imInsertLongName(txn, after.node, after.fs, after.high, after.low)) return rc;
    if (const ImRc rc = imStoreInfo(txn, after)) return rc;
    if (const ImRc rc = rename(txn, before, after)) return rc;
    if (areSorted(txn, before.node))
        if (const ImRc rc = imRenameDescribed(txn, before, after)) return rc;
    // The old long name goes last, when the row and the description entry have stopped using it.
    return imDeleteLongName(txn, before.node, before.fs, before.high, before.low);
}

ImRc imUpdateArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveUpdate& change)
{
    ArchiveObject before;
    if (const ImRc rc = lockVisible(txn, change.id, requester, before)) return rc;
    ArchiveObject after = before;
    if (const ImRc rc = imTakeInfo(txn, after)) return rc;
    after.owner = change.owner.value_or(before.owner);
    // Falls back on `after` and not on `before`, since imTakeInfo has worked on `after` since it
    // was copied.
    after.info = change.info.value_or(after.info);
    after.description = change.description.value_or(before.description);
    if (const ImRc rc = imStoreInfo(txn, after)) return rc;
    IMV->archiveChangesIn(after.node, after.fs)++;
    const TbRc rc =
        archiveObjects.update(txn, after, &ArchiveObject::owner, &ArchiveObject::info, &ArchiveObject::description);
    if (rc) return imTableRc(HERE, rc);
    // Description entries depend on owner and description, so a change of the info alone leaves
    // them where they are.
    const bool moves = after.owner != before.owner || after.description != before.description;
    return moves && areSorted(txn, before.node) ? imMoveDescribed(txn, before, after, requester.date) : imOk;
}

// ---- Retention -----------------------------------------------------------------------------------------------------

// Begins the retention of an archive at this date; noDate: its client has deleted it.
static ImRc beginRetention(TmTxnDesc* txn, ArchiveObject& archive, const Date& since)
{
    ExpiringObject entry;
    // A missing entry is normal for an archive that waits for its event. An existing one is
    // replaced: an entry since day 10 is removed and, on deletion, one with noDate takes its
    // place.
    const ImRc missing = imGetArchExpObjRow(txn, archive, entry);
    if (missing && missing != imNotFound) return missing;
    if (const TbRc rc = missing ? tbOk : expiringObjects.remove(txn, entry)) return imTableRc(HERE, rc);
    if (const TbRc rc = expiringObjects.insert(txn, expiringEntry(archive, since))) return imTableRc(HERE, rc);
    archive.retention = since;
    return imTableRc(HERE, archiveObjects.update(txn, archive, &ArchiveObject::retention));
}

ImRc imDeleteArchive(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id)
{
    ArchiveObject archive;
    if (const ImRc rc = imLockArchive(txn, id, requester.node, requester.owner, archive)) return rc;
    if (hasFixedNames(archive.type)) return imFixedName;
    // A result other than imOk, such as imRetained, stops the deletion before the row or its entry
    // is touched.
    const ImRc rc = imCheckRetention(txn, id);
    return rc ? rc : beginRetention(txn, archive, noDate);
}

ImRc imUpdateArchiveRetInit(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id)
{
    ArchiveObject archive;
    const ImRc rc = lockVisible(txn, id, requester, archive);
    return rc ? rc : beginRetention(txn, archive, requester.date);
}

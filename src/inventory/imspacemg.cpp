// Space-managed files, which were migrated from clients. Clients identify them by external ids.
#include "accounts/settings.h"
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imlonginfo.h"
#include "output/outmsg.h"
#include "policy/policy.h"

// The owner check comes first, so a foreign node is refused before imPrepareUpdate is called:
// requester node 5 with file node 7 gives imWrongOwner. A requester whose node is 0 passes for
// files of every node.
static ImRc lockFs(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgKey& file, std::uint64_t id = 0)
{
    ImTxn* part;
    if (requester.node && requester.node != file.node) return imWrongOwner;
    return imPrepareUpdate(txn, part, ImCopy::spaceManaged, file.node, file.fs, id, LockMode::exclusiveIntentExclusive);
}

// False also when the node's domain cannot be opened or has no such class, so callers answer
// imNoRetention in these cases too.
static bool takesFiles(std::uint32_t node, std::uint32_t managementClass)
{
    const PolicyPointer policy = pmOpenDomain(node);
    const PolicyClass* const found = policy ? policy->findClass(managementClass) : nullptr;
    return found && found->technique != SpaceTechnique::none;
}

static ImRc answerOf(TbRc rc) { return rc == tbExists ? imFileExists : imTableRc(HERE, rc); }

// Adds one file as three rows. If a later insert fails, the earlier ones are not taken back here;
// that is left to the transaction.
static ImRc store(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgInsert& file, const Date& inserted)
{
    if (!file.size) {
        outDiagf(HERE, "A migrated file has no data.");
        return imInternal;
    }
    const ImSpaceMgKey& key = file.file;
    if (const ImRc rc = lockFs(txn, requester, key, file.id)) return rc;
    if (!takesFiles(key.node, file.managementClass)) return imNoRetention;

    SpaceManagedObject row{key.node, key.fs, ImState::active, key.externalId, file.id,
                           inserted, {},     file.info,       file.name,      file.managementClass};
    StoredObject object{file.id, ImCopy::spaceManaged, key.node, key.fs, ImObject::file, key.externalId, file.name};
    object.size = file.size;
    object.headerSize = file.headerSize;
    // Has to precede the insert, because info in a row can be a reference to a text kept
    // elsewhere.
    if (const ImRc rc = imStoreInfo(txn, row)) return rc;
    if (const ImRc rc = answerOf(spaceManagedObjects.insert(txn, row))) return rc;
    // The key is the external id alone, so an id in use in another filespace or by another node
    // also ends in imFileExists.
    if (const ImRc rc = answerOf(externalIds.insert(txn, {key.externalId, key.node, key.fs}))) return rc;
    // Does not go through answerOf: a duplicate here would concern the object id, not the file.
    return imTableRc(HERE, storedObjects.insert(txn, object));
}

ImRc imInsertSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgInsert& file)
{
    return admIsArchRetProt() ? imNoBackups : store(txn, requester, file, requester.date);
}

ImRc imImportSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgImport& change)
{
    const ImRc rc = store(txn, requester, change.file, change.inserted);
    return rc == imFileExists ? imNameHasVersions : rc;
}

// Only the key fields are filled before the fetch, which completes the row. State active is part
// of the key, so an inactive file gives imNotFound.
static ImRc lockFile(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgKey& key, SpaceManagedObject& file)
{
    if (const ImRc rc = lockFs(txn, requester, key)) return rc;
    file = {key.node, key.fs, ImState::active, key.externalId};
    return imTableRc(HERE, spaceManagedObjects.fetch(txn, file), imNotFound);
}

ImRc imUpdateSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgUpdate& change)
{
    SpaceManagedObject file;
    if (const ImRc rc = lockFile(txn, requester, change.file, file)) return rc;
    if (change.managementClass && !takesFiles(file.node, *change.managementClass)) return imNoRetention;
    // Needs the row with its stored info, so it must run before file.info is replaced. The final
    // info, new or unchanged, then goes through imStoreInfo.
    if (const ImRc rc = imTakeInfo(txn, file)) return rc;
    file.managementClass = change.managementClass.value_or(file.managementClass);
    file.info = change.info.value_or(file.info);
    file.name = change.name.value_or(file.name);
    if (const ImRc rc = imStoreInfo(txn, file)) return rc;
    const TbRc rc = spaceManagedObjects.replace(txn, file);
    if (rc || !change.name) return imTableRc(HERE, rc);

    // The name is also kept in the object's row, as low. Only the key and low are set, and only
    // low is updated, so size and the other columns stay.
    StoredObject object{file.id};
    object.low = file.name;
    return imTableRc(HERE, storedObjects.update(txn, object, &StoredObject::low));
}

ImRc imDeleteSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgKey& key)
{
    SpaceManagedObject file;
    if (const ImRc rc = lockFile(txn, requester, key, file)) return rc;
    bool hasData = false;
    const ImRc rc = imDeleteSpaceMgObject(txn, file.id, false, hasData);
    // The bitfile is destroyed only after the rows were deleted without error and hasData was set;
    // otherwise rc is the answer, which is imOk for an object without data.
    return rc || !hasData ? rc : imDestroyBitfile(txn, file.id, false);
}

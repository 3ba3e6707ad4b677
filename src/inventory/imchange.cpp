// Makes a transaction's changes in their order, after locking their filespaces.
#include "inventory/imchange.h"

#include <map>

#include "accounts/serverdate.h"
#include "inventory/im_private.h"
#include "inventory/imlongname.h"
#include "messages/command.h"
#include "output/outmsg.h"
#include "output/trace.h"

template <typename Change> static bool is(const ImChange& change) { return std::holds_alternative<Change>(change); }

// ---- Filespaces of the changes -------------------------------------------------------------------------------------

bool ImChanges::findInsert(std::uint64_t id, std::uint32_t& fs) const
{
    for (const ImChange& change : changes)
        if (const auto* const insert = std::get_if<ImBackupInsert>(&change); insert && insert->id == id) {
            fs = insert->object.fs;
            return true;
        }
    return false;
}

namespace
{
struct ChangePlace {           // the filespace to be locked
    ImCopy kind = ImCopy::any; // any: no lock
    std::uint32_t node = 0, fs = 0;
    std::uint64_t id = 0; // an object in the filespace, if `fs` is 0
    LockMode mode = LockMode::exclusiveIntentExclusive;
};
} // namespace

template <typename Change> static ChangePlace placeOf(const Change& change) // for backups given by name
{
    return {ImCopy::backup, change.object.node, change.object.fs};
}
static ChangePlace placeOf(const ImBackupImport& change) { return placeOf(change.backup); }
static ChangePlace placeOf(const ImBackupMerge& change) { return {ImCopy::backup, change.from.node, change.from.fs}; }
static ChangePlace placeOf(const ImBackupDelete& change) { return {.kind = ImCopy::backup, .id = change.id}; }
static ChangePlace placeOf(const ImGroupAssign& change)
{
    ChangePlace place{.kind = ImCopy::backup, .id = change.leader};
    if (!change.members.empty()) place.mode = LockMode::exclusive; // without members it only reads
    return place;
}
static ChangePlace placeOf(const ImArchiveInsert& file) { return {ImCopy::archive, file.object.node, file.object.fs}; }
static ChangePlace placeOf(const ImArchiveImport& change) { return placeOf(change.archive); }
static ChangePlace placeOf(const ImArchiveRename& change) { return {.kind = ImCopy::archive, .id = change.id}; }
static ChangePlace placeOf(const ImArchiveDelete& change) { return {.kind = ImCopy::archive, .id = change.id}; }
static ChangePlace placeOf(const ImArchiveBeginRetention&) { return {}; }
static ChangePlace placeOf(const ImSpaceMgKey& file) { return {ImCopy::spaceManaged, file.node, file.fs}; }
static ChangePlace placeOf(const ImSpaceMgInsert& change) { return placeOf(change.file); }
static ChangePlace placeOf(const ImSpaceMgImport& change) { return placeOf(change.file); }
static ChangePlace placeOf(const ImSpaceMgUpdate& change) { return placeOf(change.file); }
static ChangePlace placeOf(const ImSpaceMgDelete& change) { return placeOf(change.file); }

static bool leavesGroup(const ImChange& change)
{
    const auto* const group = std::get_if<ImGroupAssign>(&change);
    return group && group->removes;
}

ImRc ImChanges::lockFilespaces(TmTxnDesc* txn) const
{
    std::map<std::pair<FsKey, ImCopy>, LockMode> wanted;
    for (const ImChange& change : changes) {
        ChangePlace place = std::visit([](const auto& one) { return placeOf(one); }, change);
        if (place.kind == ImCopy::any) continue;
        const ImRc rc = place.fs ? imOk : imResolveObjectFs(txn, place.id, place.node, place.fs);
        if (rc && !findInsert(place.id, place.fs)) {
            if (rc == imNotFound && leavesGroup(change)) continue; // the group no longer exists
            return imNotFound;
        }
        if (rc) place.node = requester.node;
        LockMode& mode = wanted[{{place.node, place.fs}, place.kind}];
        mode = std::max(mode, place.mode);
    }
    for (const auto& [place, mode] : wanted) {
        ImTxn* part;
        const auto& [key, kind] = place;
        if (const ImRc rc = imPrepareUpdate(txn, part, kind, key.node, key.fs, 0, mode)) return rc;
    }
    return imOk;
}

// ---- Each kind of change -------------------------------------------------------------------------------------------

namespace
{
struct ChangeMaker {
    TmTxnDesc* const txn;
    const ImRequester& requester;

    ImRc operator()(ImBackupInsert& change) const
    {
        ImObjectDesc& object = change.object;
        if (imIsLongNameReference(object.high)) return imNameTaken;
        if (const ImRc rc = imInsertLongName(txn, object.node, object.fs, object.high, object.low)) return rc;
        return imInsertBackup(txn, requester, std::move(change));
    }
    ImRc operator()(ImBackupImport& change) const { return imImportBackup(txn, requester, std::move(change)); }
    ImRc operator()(ImBackupRebind& change) const
    {
        const ImRc rc = resolve(change.object);
        return rc ? rc : imRebindBackup(txn, requester, change);
    }
    ImRc operator()(ImBackupRename& change) const
    {
        const ImRc rc = resolve(change.object);
        return rc ? rc : imRenameBackupObject(txn, requester, change);
    }
    ImRc operator()(ImBackupMerge& change) const
    {
        const ImRc rc = resolve(change.from);
        return rc ? rc : imRenameBackup(txn, requester, change);
    }
    ImRc operator()(ImBackupUpdate& change) const
    {
        const ImRc rc = resolve(change.object);
        return rc ? rc : imUpdateBackupAttributes(txn, change);
    }
    ImRc operator()(ImBackupDeactivate& change) const
    {
        if (const ImRc rc = resolve(change.object)) return rc;
        if (change.object.type != ImObject::any) return imDeactivateBackup(txn, requester, change.object);
        for (const ImObject type : {ImObject::file, ImObject::directory}) {
            change.object.type = type;
            const ImRc rc = imDeactivateBackup(txn, requester, change.object);
            if (rc && rc != imNoActive) return rc;
        }
        return imOk;
    }
    ImRc operator()(ImBackupDelete& change) const { return imDeleteBackup(txn, requester, change.id); }
    ImRc operator()(ImGroupAssign& change) const
    {
        return (change.removes ? imRemoveGroupMembers : imAssignGroupMembers)(txn, requester, change);
    }

    ImRc operator()(ImArchiveInsert& change) const { return imInsertArchive(txn, requester, change); }
    ImRc operator()(ImArchiveImport& change) const { return imImportArchive(txn, requester, change); }
    ImRc operator()(ImArchiveRename& change) const { return imRenameArchive(txn, requester, change); }
    ImRc operator()(ImArchiveDelete& change) const { return imDeleteArchive(txn, requester, change.id); }
    ImRc operator()(ImArchiveBeginRetention& change) const { return imUpdateArchiveRetInit(txn, requester, change.id); }

    ImRc operator()(ImSpaceMgInsert& change) const { return imInsertSpaceMg(txn, requester, change); }
    ImRc operator()(ImSpaceMgImport& change) const { return imImportSpaceMg(txn, requester, change); }
    ImRc operator()(ImSpaceMgUpdate& change) const { return imUpdateSpaceMg(txn, requester, change); }
    ImRc operator()(ImSpaceMgDelete& change) const { return imDeleteSpaceMg(txn, requester, change.file); }

private:
    ImRc resolve(ImObjectDesc& object) const
    {
        const ImRc rc = imResolveLongName(txn, object.node, object.fs, object.high, object.low);
        if (rc != imNotFound) return rc;
        imMakeReference(0, object.high, object.low); // no name has the id 0
        return imOk;
    }
};
} // namespace

// ---- All changes ---------------------------------------------------------------------------------------------------

// Converts results to those that clients expect.
static ImRc answer(const ImChange& change, ImRc rc)
{
    if (is<ImGroupAssign>(change) && (rc == imIsLeader || rc == imNotEligible)) return imIsGrouped;
    if (rc == imLockConflict && (is<ImBackupInsert>(change) || is<ImArchiveInsert>(change))) return imStoreConflict;
    const bool tellsMore = is<ImBackupRename>(change) || is<ImBackupMerge>(change) || is<ImBackupImport>(change) ||
                           is<ImArchiveImport>(change);
    return rc == imNoFs && !tellsMore ? imNotFound : rc;
}

ImRc imCheckDate()
{
    if (!admIsDateBehind()) return imOk;
    outMsgf(ADM_BAD_DATE, admBothDates());
    return imCancelled;
}

ImRc ImChanges::apply(TmTxnDesc* txn)
{
    if (changes.empty()) return imOk;
    if (const ImRc rc = lockFilespaces(txn)) return rc;
    if (requester.date.isNone()) {
        if (const ImRc rc = imCheckDate()) return rc;
        requester.date = latestDate();
    }
    for (ImChange& change : changes)
        if (const ImRc rc = std::visit(ChangeMaker{txn, requester}, change)) {
            TRACE(BACK, "A change of kind %zu fails: %d.", change.index(), rc);
            return answer(change, rc);
        }
    return imOk;
}

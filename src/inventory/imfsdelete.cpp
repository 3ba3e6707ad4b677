// Deletes filespaces, or a part of their objects. Nothing can be stored in them meanwhile.
#include "inventory/imfsdelete.h"

#include <span>

#include "accounts/accounts.h"
#include "db/table.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "inventory/imrestore.h"
#include "kernel/serverstate.h"
#include "messages/inventory.h"
#include "messages/node.h"
#include "output/outmsg.h"
#include "platform/point.h"
#include "process/process.h"

namespace
{
struct DeletionStatus : ProcStatus {
    explicit DeletionStatus(const ImFsDeletion& deletion) : deletion(deletion) { countsItems = true; }
    std::string text() override
    {
        if (isCancelled()) return outGetMsgText(IMFS_DEL_STATUS_CANCEL);
        const Message<Text, Text, UInt> message = deletion.backups
                                                      ? deletion.archives ? IMFS_DEL_STATUS : IMFS_DELB_STATUS
                                                  : deletion.archives ? IMFS_DELA_STATUS
                                                                      : IMFS_DELS_STATUS;
        return outGetMsgText(message, deletion.shownName, deletion.nodeName, items.load());
    }
    const ImFsDeletion deletion;
};
} // namespace

// ---- The row of a filespace ----------------------------------------------------------------------------------------

static ImRc isReferenced(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& is)
{
    ImRc result = imOk;
    is = false;
    const auto look = [&](const auto& table, auto row) {
        if (result || is) return;
        const TbRc rc = table.first(txn, row, node, id);
        is = rc == tbOk;
        if (rc && rc != tbNotFound) result = imTableRc(HERE, rc);
    };
    look(backupObjects, BackupObject());
    look(archiveObjects, ArchiveObject());
    look(spaceManagedObjects, SpaceManagedObject());
    look(expiringObjects, ExpiringObject());
    return result;
}

ImRc imFsIsEmpty(std::uint32_t node, const std::string& name, bool& isEmpty)
{
    const TmTxn txn(HERE);
    std::uint32_t id = 0;
    bool isUsed = false;
    ImRc rc = imGetFsId(txn, node, name, id);
    if (!rc) rc = isReferenced(txn, node, id, isUsed);
    isEmpty = !isUsed;
    return rc == imNoFs ? imOk : rc;
}

static bool takesRule(const ImFsDeletion& deletion, const AccessRule& rule)
{
    if (!deletion.owner.empty() && rule.owner != deletion.owner) return false;
    if (rule.copy == ImCopy::backup) return deletion.backups;
    if (rule.copy == ImCopy::archive) return deletion.archives;
    return deletion.backups && deletion.archives;
}

static ImRc removeRules(TmTxnDesc* txn, const ImFsDeletion& deletion, std::uint32_t id, bool& isUsed)
{
    TbRc rc;
    for (const AccessRule& rule : accessRules.scan(txn, rc, deletion.node)) {
        if (rule.fs != id) continue;
        const bool goes = takesRule(deletion, rule);
        isUsed = isUsed || !goes;
        if (const ImRc failed = goes ? imRemoveAuthRule(txn, rule) : imOk) return failed;
    }
    return imTableRc(HERE, rc);
}

static bool takesAll(const ImFsDeletion& deletion)
{
    return deletion.backups && deletion.files && deletion.images && deletion.archives && deletion.spaceManaged &&
           deletion.owner.empty();
}

static ImRc removeIfUnreferenced(const ImFsDeletion& deletion, std::uint32_t id)
{
    TmTxn txn(HERE);
    bool isUsed;
    if (imLockFs(txn, deletion.node, id, LockMode::exclusive) != imOk) return imLockConflict;
    ImRc rc = isReferenced(txn, deletion.node, id, isUsed);
    if (!rc && isUsed && takesAll(deletion)) {
        outDiagf(HERE, "nodeId=%u, fsId=%u not deleted: damaged objects are left in it.", deletion.node, id);
        return imInternal;
    }
    if (!rc) rc = removeRules(txn, deletion, id, isUsed);
    if (!rc && !isUsed && deletion.owner.empty()) rc = imRemoveFs(txn, deletion.node, id);
    return rc ? rc : imCommit(HERE, txn);
}

// ---- Unfinished deletions ------------------------------------------------------------------------------------------

namespace
{
struct FsToDelete {
    std::uint32_t node = 0;
    std::string owner{};
    std::uint16_t kinds = 0;
    std::uint32_t fs = 0;
    std::string shownName{};
    auto group() const { return std::tie(node, owner, kinds, shownName); }
};
} // namespace
static const Table<FsToDelete> fsToDelete{
    "Filespace.Deletions",
    4,
    {&FsToDelete::node, &FsToDelete::owner, &FsToDelete::kinds, &FsToDelete::fs, &FsToDelete::shownName}};

// The order is fixed: each kind is stored as a bit.
static constexpr bool ImFsDeletion::*kinds[] = {&ImFsDeletion::backups, &ImFsDeletion::archives,
                                                &ImFsDeletion::spaceManaged, &ImFsDeletion::files,
                                                &ImFsDeletion::images};

static FsToDelete rowOf(const ImFsDeletion& deletion, std::uint32_t id)
{
    std::uint16_t bits = 0;
    for (std::size_t i = 0; i < std::size(kinds); i++)
        if (deletion.*kinds[i]) bits |= static_cast<std::uint16_t>(1 << i);
    return {deletion.node, deletion.owner, bits, id, deletion.shownName};
}

static ImFsDeletion deletionOf(const FsToDelete& row)
{
    ImFsDeletion deletion{row.node, admNodeNameForId(row.node), row.shownName};
    deletion.owner = row.owner;
    for (std::size_t i = 0; i < std::size(kinds); i++) deletion.*kinds[i] = row.kinds >> i & 1;
    return deletion;
}

// Stores the deletion as unfinished. Errors are ignored, since the deletion must be possible in a full database.
static void remember(const ImFsDeletion& deletion)
{
    if (deletion.percent < 100) return; // a random choice of objects cannot be continued
    TmTxn txn(HERE);
    TbRc rc = tbOk;
    for (const std::uint32_t id : deletion.ids) {
        if (rc == tbOk) rc = fsToDelete.insert(txn, rowOf(deletion, id));
        if (rc == tbExists) rc = tbOk;
    }
    if (imTableRc(HERE, rc) == imOk) (void)imCommit(HERE, txn);
}

// Deletes the record of an unfinished deletion.
static void forget(const ImFsDeletion& deletion, std::span<const std::uint32_t> ids)
{
    if (deletion.percent < 100) return;
    TmTxn txn(HERE);
    TbRc rc = tbOk;
    for (const std::uint32_t id : ids) {
        if (rc == tbOk) rc = fsToDelete.remove(txn, rowOf(deletion, id));
        if (rc == tbNotFound) rc = tbOk;
    }
    if (imTableRc(HERE, rc) == imOk && imCommit(HERE, txn) == imOk) return;
    outDiagf(HERE, "%zu filespaces of node %s stay closed until the next start, which deletes them.", ids.size(),
             deletion.nodeName.c_str());
    imCloseFs(deletion.node, ids);
}

// ---- The process ---------------------------------------------------------------------------------------------------

// Waits for changes that began before the filespace was closed, and checks that no restore needs it.
static ImRc awaitOthers(const ImFsDeletion& deletion, std::uint32_t id)
{
    TmTxn txn(HERE);
    if (imLockFs(txn, deletion.node, id, LockMode::exclusive) != imOk) return imLockConflict;
    const ImRc rc = deletion.backups ? imCheckRestores(txn, deletion.node, id) : imOk;
    if (rc == imLockConflict)
        outTextLogf(procListener(), IMFS_DEL_TXNABORT_PENDING_RESTORE, deletion.shownName, deletion.nodeName);
    return rc ? rc : imCommit(HERE, txn);
}

static ImRc deleteFilespace(const ImFsDeletion& deletion, std::uint32_t id, ProcStatus& status)
{
    const bool hides = deletion.owner.empty(); // a user's deletion leaves the files of other users
    if (const ImRc rc = awaitOthers(deletion, id)) return rc;
    if (hides) imHideFs(deletion.node, id);
    (void)POINT("im.fs.delete");
    ImRc rc = imDeleteFsObjects(deletion, id, status);
    if (!rc && deletion.percent == 100 && !status.isCancelled()) rc = removeIfUnreferenced(deletion, id);
    if (hides) imShowFs(deletion.node, id);
    return rc == imNoFs ? imOk : rc; // deleted by another process
}

static ImRc deleteWithRetries(const ImFsDeletion& deletion, std::uint32_t id, ProcStatus& status)
{
    constexpr int attempts = 4;
    ImRc rc = deleteFilespace(deletion, id, status);
    for (int done = 1; rc == imAborted && done < attempts; done++) {
        outMsgf(IMFS_DEL_TXNABORTRETRY, deletion.shownName, deletion.nodeName);
        rc = deleteFilespace(deletion, id, status);
    }
    return rc;
}

static Message<Text, Text> startMessageOf(const ImFsDeletion& deletion)
{
    if (deletion.backups) return deletion.archives ? IMFS_DELP_STARTED : IMFS_DELPB_STARTED;
    return deletion.archives ? IMFS_DELPA_STARTED : IMFS_DELPS_STARTED;
}

// The caller has closed the filespaces. Each is opened when it is done, unless the next start continues the deletion.
static bool deleteAll(const ImFsDeletion& deletion, ProcStatus& status)
{
    OutStreamDesc* const out = procListener();
    outTextLogf(out, startMessageOf(deletion), deletion.shownName, deletion.nodeName);
    ImRc rc = imOk;
    bool isAnyKept = false;
    std::span<const std::uint32_t> left = deletion.ids;
    while (!left.empty() && !rc && !status.isCancelled()) {
        rc = deleteWithRetries(deletion, left.front(), status);
        isAnyKept = isAnyKept || rc == imRetained;
        if (rc == imRetained) rc = imOk;
        if (rc || status.isCancelled()) break;
        forget(deletion, left.first(1));
        imOpenFs(deletion.node, left.first(1));
        left = left.subspan(1);
    }
    if (!pkIsHalting() || (status.isCancelled() && !status.isInterrupted())) {
        if (!left.empty()) forget(deletion, left);
        imOpenFs(deletion.node, left);
    }
    if (rc == imNoLogSpace) outTextLogf(out, IMFS_NO_LOG_SPACE);
    if (rc == imNoDbSpace) outTextLogf(out, IMFS_NO_DB_SPACE);
    const bool isCancelled = status.isCancelled() || rc == imCancelled;
    const Message<Text, Text, UInt> end = isCancelled ? IMFS_DEL_CANCELLED
                                          : rc        ? IMFS_DEL_FAILEDTXN
                                                      : IMFS_DEL_COMPLETE;
    outTextLogf(out, end, deletion.shownName, deletion.nodeName, status.items.load());
    if (isAnyKept) outTextLogf(out, ARCHRETPROT_DELFS_NOT_ALLOWED, deletion.shownName, deletion.nodeName);
    return !rc && !isCancelled && !isAnyKept;
}

ProcRc imBeginFsDeletion(const ImFsDeletion& deletion, OutStreamDesc* out, bool waits)
{
    ProcessNumber number = 0;
    const auto work = [deletion](ProcStatus& status) { return deleteAll(deletion, status); };
    remember(deletion);
    imCloseFs(deletion.node, deletion.ids); // before a client is told that it has begun
    const ProcRc rc = procBeginProcess(outGetMsgText(RESP_DELETE_FILESPACE), std::make_shared<DeletionStatus>(deletion),
                                       work, &number, waits ? out : nullptr);
    if (rc == procNoThread) {
        forget(deletion, deletion.ids);
        imOpenFs(deletion.node, deletion.ids);
        outTextf(out, IMFS_DEL_PROCESS_NOT_STARTED, deletion.nodeName);
    }
    if (number) outTextf(out, IMFS_DEL_PROCESS_STARTED, deletion.shownName, deletion.nodeName, number);
    return rc;
}

// ---- After an interruption -----------------------------------------------------------------------------------------

static ImRc readInterrupted(std::vector<ImFsDeletion>& deletions)
{
    TmTxn txn(HERE);
    FsToDelete last;
    TbRc rc;
    for (const FsToDelete& row : fsToDelete.scan(txn, rc)) {
        if (deletions.empty() || row.group() != last.group()) deletions.push_back(deletionOf(row));
        deletions.back().ids.push_back(row.fs);
        last = row;
    }
    return imTableRc(HERE, rc);
}

int imResumeFsDeletions()
{
    std::vector<ImFsDeletion> deletions;
    if (readInterrupted(deletions) != imOk) return -1;
    for (const ImFsDeletion& deletion : deletions) {
        imCloseFs(deletion.node, deletion.ids);
        outMsgf(IMFS_DEL_TXNABORTRETRY, deletion.shownName, deletion.nodeName);
        const auto work = [deletion](ProcStatus& status) { return deleteAll(deletion, status); };
        if (procBeginProcess(outGetMsgText(RESP_DELETE_FILESPACE), std::make_shared<DeletionStatus>(deletion), work) !=
            procOk)
            outDiagf(HERE, "The filespaces stay closed until the next start, which tries it again.");
    }
    return 0;
}

TbRc imForgetFsDeletions(TmTxnDesc* txn)
{
    FsToDelete row;
    TbRc rc = fsToDelete.first(txn, row);
    if (!rc) outMsgf(IMFS_DEL_FORGOTTEN);
    for (; !rc; rc = fsToDelete.first(txn, row))
        if (const TbRc failed = fsToDelete.remove(txn, row)) return failed;
    return rc == tbNotFound ? tbOk : rc;
}

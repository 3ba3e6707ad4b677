// The deletion of filespaces. While one is being deleted nobody finds it; it goes away itself when nothing refers to it
// any more.
#include "inventory/imfsdelete.h"

#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "kernel/process.h"
#include "messages/inventory.h"
#include "messages/node.h"
#include "output/outmsg.h"

namespace
{
struct DeletionStatus : procStatus {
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

// ---- The filespace itself ------------------------------------------------------------------------------------------

static ImRc isReferenced(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& is)
{
    ImRc result = imOk;
    is = false;
    const auto look = [&](const auto& table, auto row) {
        if (result || is) return;
        const int rc = table.first(txn, row, node, id);
        is = rc == tbOk;
        if (rc && rc != tbNotFound) result = imTableRc(HERE, rc, DIAG_TB_FETCH, table);
    };
    look(backupObjects, BackupObject());
    look(archiveObjects, ArchiveObject());
    look(spaceManagedObjects, SpaceManagedObject());
    look(expiringObjects, ExpiringObject());
    return result;
}

// Rules about objects that are deleted now go with them.
static bool takesRule(const ImFsDeletion& deletion, const AccessRule& rule)
{
    if (!deletion.owner.empty() && rule.owner != deletion.owner) return false;
    if (rule.copy == ImCopy::backup) return deletion.backups;
    if (rule.copy == ImCopy::archive) return deletion.archives;
    return deletion.backups && deletion.archives;
}

static ImRc removeRules(tmTxnDesc* txn, const ImFsDeletion& deletion, std::uint32_t id, bool& isUsed)
{
    int rc;
    for (const AccessRule& rule : accessRules.scan(txn, rc, deletion.node)) {
        if (rule.fs != id) continue;
        const bool goes = takesRule(deletion, rule);
        isUsed = isUsed || !goes;
        if (const ImRc failed = goes ? imRemoveAuthRule(txn, rule) : imOk) return failed;
    }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, accessRules);
}

static bool takesAll(const ImFsDeletion& deletion)
{
    return deletion.backups && deletion.files && deletion.images && deletion.archives && deletion.spaceManaged &&
           deletion.owner.empty();
}

static ImRc removeIfUnreferenced(const ImFsDeletion& deletion, std::uint32_t id)
{
    tmTxn txn(HERE);
    if (!txn) {
        outMsgf(IMFS_TXN_FAILURE);
        return imInternal;
    }
    bool isUsed;
    if (imLockFs(txn, deletion.node, id, LockMode::exclusive)) return imLockConflict;
    ImRc rc = isReferenced(txn, deletion.node, id, isUsed);
    if (!rc && isUsed && takesAll(deletion)) {
        outDiagf(HERE, "nodeId=%u, fsId=%u not deleted: damaged objects are left in it.", deletion.node, id);
        return imInternal;
    }
    if (!rc) rc = removeRules(txn, deletion, id, isUsed);
    if (!rc && !isUsed) rc = imRemoveFs(txn, deletion.node, id);
    return rc ? rc : imCommit(HERE, txn);
}

// ---- The process ---------------------------------------------------------------------------------------------------

static ImRc deleteFilespace(const ImFsDeletion& deletion, std::uint32_t id, procStatus& status)
{
    if (const ImRc rc = ImRegisterFsDeletion(deletion.node, id)) return rc;
    ImRc rc = ImDeleteFsObjects(deletion, id, status);
    if (!rc && deletion.percent == 100 && !status.isCancelled()) rc = removeIfUnreferenced(deletion, id);
    ImUnregisterFsDeletion(deletion.node, id);
    return rc == imNoFs ? imOk : rc; // somebody else was faster
}

static ImRc deleteStubbornly(const ImFsDeletion& deletion, std::uint32_t id, procStatus& status)
{
    constexpr int attempts = 4;
    ImRc rc = deleteFilespace(deletion, id, status);
    for (int done = 1; rc == imAborted && done < attempts; done++) {
        outMsgf(IMFS_DEL_TXNABORTRETRY, deletion.shownName, deletion.nodeName);
        rc = deleteFilespace(deletion, id, status);
    }
    return rc;
}

static bool deleteAll(const ImFsDeletion& deletion, procStatus& status, outStreamDesc* out)
{
    ImRc rc = imOk;
    bool isAnyKept = false;
    for (const std::uint32_t id : deletion.ids) {
        if (rc || status.isCancelled()) break;
        rc = deleteStubbornly(deletion, id, status);
        isAnyKept = isAnyKept || rc == imRetained;
        if (rc == imRetained) rc = imOk; // the others can go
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

bool imBeginFsDeletion(const ImFsDeletion& deletion, outStreamDesc* out, bool waits)
{
    ProcessNumber number = 0;
    outStreamDesc* const foreground = waits ? out : nullptr;
    const auto work = [deletion, foreground](procStatus& status) { return deleteAll(deletion, status, foreground); };
    const ProcRc rc = procBeginProcess(outGetMsgText(RESP_DELETE_FILESPACE), std::make_shared<DeletionStatus>(deletion),
                                       work, &number, foreground);
    if (rc)
        outTextf(out, IMFS_DEL_PROCESS_NOT_STARTED, deletion.nodeName);
    else if (!waits)
        outTextf(out, IMFS_DEL_PROCESS_STARTED, deletion.shownName, deletion.nodeName, number);
    return rc == procOk;
}

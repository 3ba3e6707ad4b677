// The inventory's part of a transaction.
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Keeps the inventory's state of one transaction in an ImTxn, which joins the transaction at the
// first call and is found again through its anchor. Before an object changes, imPrepareUpdate
// resolves its filespace, takes the node or filespace lock and notes it in the ImTxn, so that a
// run of updates in one filespace locks once. At the end, prepare writes the filespace attributes
// gathered on the way and can still abort, while end only reports rules.
ImTxn* imParticipate(TmTxnDesc* txn)
{
    if (TmParticipant* const anchor = tmGetAnchor(tmPartIm, txn)) return static_cast<ImTxn*>(anchor);
    auto part = std::make_unique<ImTxn>(txn);
    ImTxn* const joined = part.get();
    return tmAddParticipant(tmPartIm, txn, std::move(part)) == tmOk ? joined : nullptr;
}

ImTxn* imParticipateNoDeleteDate(TmTxnDesc* txn)
{
    ImTxn* const part = imParticipate(txn);
    if (part) part->recordsDeletions = false;
    return part;
}

// ---- The end -------------------------------------------------------------------------------------------------------

TmVote ImTxn::prepare(TmTxnDesc*)
{
    if (recordsDeletions)
        for (const FsKey& key : deletedFrom) {
            // A filespace that is gone needs no deletion date, so imNoFs passes here. In the two
            // loops below it aborts like any other failure.
            const ImRc rc = imSetFsDeleteOccurred(txn, key.node, key.fs);
            if (rc && rc != imNoFs) return TmVote::abort;
        }
    for (const FsKey& key : longNamesIn)
        if (imSetFsLongNames(txn, key.node, key.fs) != imOk) return TmVote::abort;
    for (const FsKey& key : clientKeysIn)
        if (imSetFsEncrypted(txn, key.node, key.fs) != imOk) return TmVote::abort;
    // Runs after all attributes are written, as the last step that can still turn the commit into
    // an abort.
    if (restoreStep && !restoreStep(*this)) return TmVote::abort;
    return TmVote::commit;
}

static void tell(Message<Text, Text, Text, Text, Text, Text, Text> message, const std::vector<ImAuthInfo>& rules)
{
    for (const ImAuthInfo& rule : rules)
        outMsgf(message, rule.node, rule.copy == ImCopy::backup ? "Backup" : "Archive", rule.fs, rule.high, rule.low,
                rule.accessNode, rule.accessOwner);
}

void ImTxn::end(TmTxnDesc*, bool aborts)
{
    // Rules of an aborted transaction never took effect, so nothing is reported about them.
    if (aborts) return;
    tell(IM_DEFINE_ACCESS, definedRules);
    tell(IM_DELETE_ACCESS, deletedRules);
}

// ---- Updates of objects --------------------------------------------------------------------------------------------

ImRc imReadArchivesSorted(ImTxn& part, std::uint32_t node)
{
    // The answer is kept for one node only. Going back and forth between nodes reads the marker
    // each time.
    if (part.archiveNode == node) return imOk;
    const ImNodeLocked locked(part.txn, node);
    if (!locked) return imLockConflict;
    // The marker's key is the node number negated modulo 2^32: for node 5 it is 4294967291.
    ArchiveDescription marker{0 - node};
    const TbRc rc = archiveDescriptions.fetch(part.txn, marker);
    if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
    part.archiveNode = node;
    part.areSorted = rc == tbOk;
    return imOk;
}

// Whether a change must lock the whole node.
static bool locksNode(const ImTxn& part, ImCopy kind, std::uint32_t node)
{
    return kind == ImCopy::archive && part.archiveNode == node && part.areSorted;
}

// Modes are compared for equality, so even a stronger lock held already does not count and the
// lock is requested again.
static bool hasLocks(const ImTxn& part, ImCopy kind, const FsKey& key, LockMode access)
{
    if (part.locked.node != key.node) return false;
    if (locksNode(part, kind, key.node)) return part.nodeMode == access && part.locked.fs == key.fs;
    return part.fsMode == access && part.locked.fs == key.fs;
}

ImRc imPrepareUpdate(TmTxnDesc* txn, ImTxn*& part, ImCopy kind, std::uint32_t node, std::uint32_t fs, std::uint64_t id,
                     LockMode access)
{
    part = imParticipate(txn);
    if (!part) return imNoMemory;
    if (!node || !fs)
        if (const ImRc rc = imResolveObjectFs(txn, id, node, fs)) return rc;
    // Must come before hasLocks and locksNode, which treat archives as unsorted until
    // part->archiveNode is this node.
    if (kind == ImCopy::archive)
        if (const ImRc rc = imReadArchivesSorted(*part, node)) return rc;
    const FsKey key{node, fs};
    if (hasLocks(*part, kind, key, access)) return imOk;
    const bool nodeOnly = locksNode(*part, kind, node);
    if (imLockNodeOrFs(txn, node, fs, nodeOnly, access) != imOk) {
        TRACE(IMLOCK, "Unable to lock filespace %u for node %u.", fs, node);
        return imLockConflict;
    }
    if (!imIsFsDefined(txn, node, fs)) return imNoFs; // asked under the lock, which a deletion awaits
    // The modes describe one node and filespace. If they survived a move to another, hasLocks
    // would report a lock that was never taken there.
    if (part->locked != key) part->nodeMode = part->fsMode = LockMode::none;
    part->locked = key;
    (nodeOnly ? part->nodeMode : part->fsMode) = access;
    return imOk;
}

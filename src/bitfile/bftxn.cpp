// The bitfile services' part of a transaction. The usage of pools is recorded only at the end of the transaction,
// because this locks the pools' clusters until the commit.
#include "bitfile/bf_private.h"

#include "db/tbanswer.h"
#include "messages/bitfile.h"
#include "session/assignid.h"

// Ties the bitfile code to the transaction services and holds the small helpers that its other
// parts share. bfParticipate() attaches one BfTxn to a transaction, and that object gathers
// changes to clusters, lost copies and data to shred. When the transaction ends, prepare() writes
// what was gathered and votes, and end() then passes the result on, but only after a commit. The
// helpers lock bitfiles and clusters, turn codes of the table and storage services into BfRc, and
// reach the strategies through bfLayers.
int bfInitVars()
{
    ssSetFreeCachedSpace(dfFreeCachedSpace);
    if (const BfRc rc = dfStart()) return rc;
    return dfStartLastRtrv();
}

// Goes back through bfInitVars() in reverse order: the agent that writes the retrieval dates ends
// first, and only then is the routine for cached space taken away.
void bfHalt()
{
    dfHaltLastRtrv();
    ssSetFreeCachedSpace(nullptr);
}

// ---- The transaction -----------------------------------------------------------------------------------------------

static BfRc changeClusters(BfTxn& part)
{
    // Each disk cluster stays locked from its turn here until the transaction ends, so
    // part.clusters must be walked in the order of BfCluster, or two transactions could block each
    // other.
    for (const auto& [cluster, change] : part.clusters) {
        // A strategy without a layer gives bfInternal, so the transaction aborts instead of
        // committing with its usage unrecorded.
        const BfLayer* const layer = bfLayerOf(cluster.strategy);
        if (const BfRc rc = layer ? layer->changeCluster(part.txn, cluster, change) : bfInternal) return rc;
    }
    return bfOk;
}

// The steps run in this order and the first failure ends them. Locking the clusters comes late,
// which keeps the time short in which others must wait for them.
static BfRc finish(BfTxn& part)
{
    if (part.isIncomplete) return bfInternal;
    if (const BfRc rc = bfCloseOpenAggr(part)) return rc;
    if (const BfRc rc = bfUpdateAggrAttributes(part)) return rc;
    if (const BfRc rc = changeClusters(part)) return rc;
    return afResetBackupOptimization(part.txn, part.lessCopiedTo);
}

TmVote BfTxn::prepare(TmTxnDesc*)
{
    // The members are tested after finish() has run, so whatever it adds to them still counts. The
    // vote is readOnly only if all three things that end() acts on are empty.
    if (finish(*this) == bfOk)
        return clusters.empty() && !leavesToShred && lessCopiedTo.empty() ? TmVote::readOnly : TmVote::commit;
    outMsgf(BF_ABORT_TXN, HERE, tmFormatTsn(tmGetTsn(txn)));
    return TmVote::abort;
}

void BfTxn::end(TmTxnDesc*, bool aborts)
{
    // Nothing below can be rolled back with the transaction, so an abort must not reach it.
    if (aborts) return;
    for (const auto& [cluster, change] : clusters)
        if (cluster.strategy == Strategy::disk) dfNoteUsage(cluster.pool, change);
    if (!lessCopiedTo.empty()) dfNoteLostCopies(lessCopiedTo);
    // The shredder is told only now, because before the commit the new entries were still locked
    // or could be undone.
    if (leavesToShred) dfTellShredder();
}

// Returns the transaction's BfTxn and creates it on the first call. The result is null if joining
// fails, which the callers in the disk code report as bfNoMemory.
BfTxn* bfParticipate(TmTxnDesc* txn)
{
    if (TmParticipant* const anchor = tmGetAnchor(tmPartBf, txn)) return static_cast<BfTxn*>(anchor);
    auto part = std::make_unique<BfTxn>(txn);
    // The pointer is taken before the move, since `part` is empty afterwards.
    BfTxn* const joined = part.get();
    return tmAddParticipant(tmPartBf, txn, std::move(part)) == tmOk ? joined : nullptr;
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

BfRc bfLockId(TmTxnDesc* txn, LockType lock, std::uint64_t id, LockMode mode, bool waits)
{
    return tmLock(HERE, txn, lock, 0, smFormatId(id), mode, waits) != lockGranted ? bfLockConflict : bfOk;
}

void bfUnlockId(TmTxnDesc* txn, LockType lock, std::uint64_t id) { tmUnlock(txn, lock, 0, smFormatId(id)); }

// Locks a cluster. Several clusters must be locked in the order of BfCluster.
BfRc bfLockCluster(TmTxnDesc* txn, const BfCluster& in)
{
    const bool isDisk = in.strategy == Strategy::disk;
    const auto pool = static_cast<std::uint32_t>(in.pool);
    // Node 5 and group 2 give the key "0.5.2". The pool is not in the text because it is passed to
    // tmLock() as a number.
    const std::string key = "0." + std::to_string(static_cast<std::int32_t>(in.node)) + "." +
                            std::to_string(static_cast<std::int32_t>(in.group));
    const auto lock = [&](LockType type, std::string_view name, LockMode mode) {
        return tmLock(HERE, txn, type, pool, name, mode) != lockGranted;
    };
    // The pool comes before the cluster. Its intent lock lets others work on different clusters of
    // the pool, but conflicts with an exclusive lock on the whole pool. If it is refused, the
    // cluster is not tried.
    const bool isRefused =
        lock(isDisk ? LockType::diskPool : LockType::sequentialPool, {}, LockMode::intentExclusive) ||
        lock(isDisk ? LockType::diskCluster : LockType::sequentialCluster, key, LockMode::exclusive);
    return isRefused ? bfLockConflict : bfOk;
}

// ---- Answers -------------------------------------------------------------------------------------------------------

BfRc bfTableRc(SourceLine place, TbRc rc)
{
    if (rc == tbNotFound) return bfNotFound;
    return tbAnswer<BfRc>({bfNoMemory, bfNoDbSpace, bfNoLogSpace, bfInternal}, place, rc);
}

// Similar names do not always belong together: ssNoMountPoint becomes bfNoDrive, while
// ssMountRefused becomes bfNoMountPoint. A new storage code needs a line in the table.
BfRc bfStorageRc(SsRc rc)
{
    struct Answer {
        SsRc storage;
        BfRc bitfile;
    };
    static constexpr Answer answers[] = {{ssOk, bfOk},
                                         {ssTooLarge, bfTooLarge},
                                         {ssNoSpace, bfNoSpace},
                                         {ssPoolNotWritable, bfNotWritable},
                                         {ssSegmentMoved, bfMoved},
                                         {ssNoData, bfNoData},
                                         {ssNoMountPoint, bfNoDrive},
                                         {ssCancelled, bfCancelled},
                                         {ssMountRefused, bfNoMountPoint},
                                         {ssVolInUse, bfAborted},
                                         {ssUnavailable, bfUnavailable},
                                         {ssSinkFailed, bfSinkFailed},
                                         {ssReadFailed, bfReadFailed},
                                         {ssWriteFailed, bfWriteFailed},
                                         {ssDamaged, bfDamaged},
                                         {ssBeyondEnd, bfBeyondEnd},
                                         {ssPastEnd, bfPastEnd},
                                         {ssNoPool, bfNoPool},
                                         {ssLockConflict, bfLockConflict},
                                         {ssNoMemory, bfNoMemory},
                                         {ssNoLogSpace, bfNoLogSpace},
                                         {ssNoDbSpace, bfNoDbSpace},
                                         {ssNoThread, bfNoThread},
                                         {ssInternal, bfInternal}};
    for (const Answer& answer : answers)
        if (answer.storage == rc) return answer.bitfile;
    // The number is logged here because the caller sees only bfInternal and could not tell which
    // code it was.
    outDiagf(HERE, "Unexpected result code (%d) of the storage services.", rc);
    return bfInternal;
}

// ---- Strategies ----------------------------------------------------------------------------------------------------

const BfLayer* bfLayerOf(Strategy strategy)
{
    for (const BfLayer* const layer : bfLayers)
        if (layer->strategy == strategy) return layer;
    return nullptr;
}

BfRc bfFindCopies(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies)
{
    // The same vector goes to every layer in turn, so a layer's find() must append and not
    // replace. After a failure it may hold the copies of the earlier layers.
    copies.clear();
    for (const BfLayer* const layer : bfLayers)
        if (const BfRc rc = layer->find(txn, id, copies)) return rc;
    return bfOk;
}

BfRc bfFindCommitted(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies, bool waits)
{
    // The shared lock is refused or delayed while another transaction holds the bitfile
    // exclusively, so uncommitted changes are not read. With `waits` false a busy bitfile gives
    // bfLockConflict.
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::shared, waits)) return rc;
    const BfRc rc = bfFindCopies(txn, id, copies);
    // The lock goes at once, also when the search failed. The copies found may therefore change as
    // soon as this returns.
    bfUnlockId(txn, LockType::bitfile, id);
    return rc;
}

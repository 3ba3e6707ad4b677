// Simultaneous write: data stored in a primary pool is written to its copy pools in the same transaction.
#include "bitfile/bf_private.h"
#include "kernel/pkthread.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/storage.h"
#include "policy/pmpools.h"

const std::string& bfFailedCopyPool(const BfSession& session) { return session.state->copyPools->failed; }

static bool isFaultOfPool(SsRc rc)
{
    static constexpr SsRc faults[] = {ssTooLarge,    ssNoSpace,    ssPoolNotWritable, ssNoMountPoint, ssMountRefused,
                                      ssUnavailable, ssReadFailed, ssWriteFailed,     ssNoPool};
    return std::find(std::begin(faults), std::end(faults), rc) != std::end(faults);
}

static std::string classOf(TmTxnDesc* txn, const std::string& name)
{
    StoragePool pool{name};
    return ssFindPool(txn, pool) != ssOk ? name : ssClassName(txn, pool.classId);
}

static BfRc lose(TmTxnDesc* txn, const BfTxn::Open& open, std::int32_t pool, SsRc rc)
{
    const bool canTryAgain = rc == ssWriteFailed || rc == ssMountRefused; // after bfCopyFailed clients end their work
    if (!isFaultOfPool(rc) || (open.needsCopies && canTryAgain)) return bfStorageRc(rc);
    const Message<> kind = poolTypeOf(pool) == PoolType::activeData ? HD_ACTIVEDATA_POOLTYPE : HD_COPY_POOLTYPE;
    const std::string name = ssPoolName(txn, pool);
    if (rc == ssNoSpace) outMsgf(BFSW_NO_SPACE, name, kind);
    if (rc == ssNoMountPoint) outMsgf(SSSW_MP_NOT_GRANTED, classOf(txn, name));
    if (open.needsCopies) {
        open.copyPools->failed = name;
        return bfCopyFailed;
    }
    open.copyPools->lost.insert({open.cluster.pool, pool});
    outMsgf(BF_REMOVE_COPYPOOL, name, pkGetThreadContext().session, kind);
    return bfOk;
}

static bool isFor(const BfNewObject& object, std::int32_t pool)
{
    const auto& active = object.activePools;
    return poolTypeOf(pool) != PoolType::activeData || std::find(active.begin(), active.end(), pool) != active.end();
}

BfRc bfOpenCopyPools(TmTxnDesc* txn, const BfNewObject& object, std::uint64_t together, BfTxn::Open& open)
{
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, open.cluster.pool, pool)) return bfStorageRc(rc);
    open.needsCopies = !pool.copyContinues;
    PoolIds copyPools = pmDecodePools(pool.copyPools);
    std::sort(copyPools.begin(), copyPools.end()); // so that transactions do not wait for each other in a circle
    if (!copyPools.empty() && pool.name != object.pool && !std::exchange(open.copyPools->toldNextPool, true))
        outMsgf(BFSW_SWITCH_NEXTPOOL, std::string(object.pool), pool.name);
    for (const std::int32_t id : copyPools) {
        if (!isFor(object, id) || open.copyPools->lost.count({pool.id, id})) continue;
        StoragePool copy;
        if (ssFindPool(txn, id, copy) == ssOk) bfCollocate(txn, copy, {copy.strategy, id, object.node, object.group});
        SsRc rc = open.store->addCopy(id, object.size, {together});
        if (rc == ssNoSpace || rc == ssVolInUse) rc = open.store->addCopy(id, object.size, {0, true}); // for it alone
        if (const BfRc failed = rc ? lose(txn, open, id, rc) : bfOk) return failed;
    }
    return bfOk;
}

BfRc removeFailedCopyPools(TmTxnDesc* txn, BfTxn::Open& open)
{
    for (const SsCopied& copied : open.store->copies())
        if (const BfRc rc = copied.rc ? lose(txn, open, copied.pool, copied.rc) : bfOk) return rc;
    return bfOk;
}

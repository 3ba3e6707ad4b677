// Assigns ids of device classes, pools and volumes. Each is committed in a transaction of its own.
#include "storage/ss_private.h"

// Takes the next number of one counter and stores the counter moved by step. With nextPool at 7
// and step 1, the caller gets 7 and the row keeps 8. The lock comes before the read, so two
// callers cannot read the same value. The value last is never handed out.
template <typename Id> static SsRc take(Id StorageGlobals::*next, Id step, Id last, Id& id)
{
    TmTxn txn(HERE);
    if (const SsRc rc = ssLock(txn, LockType::lastStorageIds, LockMode::sharedIntentExclusive)) return rc;
    StorageGlobals globals;
    if (const SsRc rc = ssFetch(txn, storageGlobals, globals, ssInternal)) return rc;
    id = globals.*next;
    if (id == last) return ssNoPoolId;
    globals.*next += step;
    if (const SsRc rc = ssTableRc(HERE, storageGlobals.update(txn, globals, next))) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

SsRc ssAssignClassId(std::uint32_t& id) { return take(&StorageGlobals::nextClass, 1U, UINT32_MAX, id); }

SsRc ssAssignPoolId(PoolType type, std::int32_t& id)
{
    switch (type) {
    case PoolType::primary:
        return take(&StorageGlobals::nextPool, 1, INT32_MAX, id);
    case PoolType::copy:
        // Pool ids also carry the type, which poolTypeOf reads back, so these ranges must not
        // overlap.
        return take(&StorageGlobals::nextCopyPool, -1, -1'000'000, id);
    case PoolType::activeData:
        return take(&StorageGlobals::nextActivePool, -1, INT32_MIN, id);
    }
    return ssInternal;
}

SsRc ssAssignVolId(std::uint32_t& id) { return take(&StorageGlobals::nextVolume, 1U, UINT32_MAX, id); }

// Assigns object ids from memory. The table has their upper limit, which is raised for many ids at once and committed
// before the first of them is used.
#include "inventory/imids.h"

#include "inventory/im_private.h"

static constexpr std::uint64_t idsAtOnce = 1024;

static ImRc raiseMark(std::uint64_t& before)
{
    TmTxn txn(HERE);
    if (imLockGlobalAttributes(txn, LockMode::sharedIntentExclusive) != imOk) return imLockConflict;
    ImAttributes attributes;
    if (const ImRc rc = imTableRc(HERE, imAttributes.fetch(txn, attributes))) return rc;
    before = attributes.highId;
    attributes.highId += idsAtOnce;
    const TbRc rc = imAttributes.update(txn, attributes, &ImAttributes::highId);
    if (const ImRc failed = imTableRc(HERE, rc)) return failed;
    return imCommit(HERE, txn);
}

ImRc imAssignObjId(std::uint64_t& id)
{
    const Locked lock(IMV->mutex);
    const LatchHeld latch(IMV->idLatch, latchExclusive, IMV->mutex, HERE);
    if (IMV->lastId == IMV->highId) {
        std::uint64_t before = 0;
        ImRc rc;
        {
            const Unlocked unlocked(IMV->mutex);
            rc = raiseMark(before);
        }
        if (rc) return rc;
        IMV->lastId = before;
        IMV->highId = before + idsAtOnce;
    }
    id = ++IMV->lastId;
    return imOk;
}

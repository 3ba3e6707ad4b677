/*
 * Deletes the empty volumes first and extends the others only if that succeeded; pools without a
 * reclamation type are left alone.
 */
#include "movement/wormvolumes.h"

#include "messages/bitfile.h"
#include "output/outmsg.h"
#include "storage/sequential/asretention.h"

BfRc bfPrepareWormVolumes(const PoolWork& work, std::uint32_t threshold, std::uint32_t& deleted)
{
    StoragePool pool{work.pool};
    if (ssFindPool(TmTxn(HERE), pool) != ssOk) return bfNoPool;
    if (!pool.reclamationType) return bfOk;
    SsRc rc = asDeleteEmptyWormVols(pool, work.out, deleted);
    // Told even if the deletion failed later on.
    if (deleted) outTextLogf(work.out, BF_RCLMPOOL_WORM_FILE_VOLS_DELETED, deleted, pool.name);
    if (!rc) rc = asExtendWormVols(pool.id, threshold ? threshold : pool.reclaimPct);
    return bfStorageRc(rc);
}

/*
 * Turns a list of offsite volumes into the loss that a restore plan works from, and looks up why a
 * single file cannot be written anew.
 */
#include "movement/offsite.h"

static BfLost lostOn(const std::vector<PoolVolume>& volumes)
{
    BfLost lost;
    lost.isOffsite = true;
    for (const PoolVolume& volume : volumes) lost.volumes.insert(volume.id);
    return lost;
}

// The members are built in the order of the class: volumes takes the list, lost reads volumes, and
// plan reads lost.
OffsiteVolumes::OffsiteVolumes(std::int32_t pool, std::int32_t target, std::vector<PoolVolume> given,
                               PlanMessages messages, OutStreamDesc* out)
    : volumes(std::move(given)), lost(lostOn(volumes)), plan(pool, target, lost, false, messages, out)
{
}

OffsiteLoss bfExplainLoss(std::uint64_t bitfile)
{
    OffsiteLoss loss;
    std::int32_t pool = 0;
    const TmTxn txn(HERE);
    if (bfGetPrimaryPool(txn, bitfile, pool, loss.isDamaged) == bfOk) loss.pool = ssPoolName(txn, pool);
    return loss;
}

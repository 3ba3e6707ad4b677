/*
 * Answers questions about volumes from the tables of pools and volumes, within the caller's
 * transaction. The two single-volume questions turn a failed lookup into a plain answer, while the
 * listing reports table errors.
 */
#include "storage/sslibraries.h"

#include "storage/ss.h"

bool ssIsVolumeUsed(TmTxnDesc* txn, const std::string& volume, bool takes)
{
    return ssCheckVolumeFree(txn, volume, takes) != ssOk;
}

std::string ssLocationOf(TmTxnDesc* txn, const std::string& volume)
{
    PoolVolume row{volume};
    VolumeStatus status;
    const bool isThere = poolVolumes.fetch(txn, row) == tbOk && ssGetVolumeStatus(txn, row, status) == ssOk;
    return isThere && status.sequential ? status.sequential->location : "";
}

// A volume row names its pool but not its library, so the pools are collected first. Names are
// added to what the set already holds.
MmsRc ssListLibraryVolumes(TmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes)
{
    std::set<std::int32_t> pools;
    TbRc rc;
    for (const StoragePool& pool : storagePools.scan(txn, rc))
        if (const DevClassPointer devClass = pvrFindDevClass(pool.classId); devClass && devClass->library == library)
            pools.insert(pool.id);
    if (rc) return mmsTableRc(HERE, rc);
    for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
        if (pools.contains(volume.pool)) volumes.insert(volume.name);
    return mmsTableRc(HERE, rc);
}

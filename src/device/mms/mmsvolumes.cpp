#include "device/mms/mmsvolumes.h"

#include "db/icvolhist.h"
#include "device/mms/mms_private.h"
#include "kernel/admavail.h"
#include "messages/output.h"
#include "storage/ss.h"       // a label can be that of any volume of the server, whoever asks
#include "storage/sstables.h" // these are their rows

bool MmsKnowsVolumes() { return mmsHasTables() || isStorageAgent(); }

bool MmsIsVolumeUsed(const std::string& volume)
{
    if (!MmsKnowsVolumes()) return ssCheckVolumeFree(nullptr, volume, false);
    const tmTxn txn(HERE);
    return !txn || ssCheckVolumeFree(txn, volume, false);
}

std::string MmsLocationOf(const std::string& volume)
{
    if (!mmsHasTables()) return {};
    const tmTxn txn(HERE);
    PoolVolume row{volume};
    VolumeStatus status;
    const bool isThere = txn && !poolVolumes.fetch(txn, row) && !ssGetVolumeStatus(txn, row, status);
    return isThere && status.sequential ? status.sequential->location : "";
}

static MmsRc listPoolVolumes(tmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes)
{
    std::set<std::int32_t> pools;
    int rc;
    for (const StoragePool& pool : storagePools.scan(txn, rc))
        if (const DevClassPointer devClass = pvrFindDevClass(pool.classId); devClass && devClass->library == library)
            pools.insert(pool.id);
    if (rc) return MmsTableRc(HERE, rc, DIAG_TB_FETCH, storagePools);
    for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
        if (pools.contains(volume.pool)) volumes.insert(volume.name);
    return MmsTableRc(HERE, rc, DIAG_TB_FETCH, poolVolumes);
}

MmsRc MmsListUsedVolumes(const std::string& library, std::set<std::string>& volumes)
{
    const tmTxn txn(HERE);
    if (!txn) return mmsNoMemory;
    if (const MmsRc rc = listPoolVolumes(txn, library, volumes)) return rc;
    if (icLockVolHist(txn, LockMode::shared)) return mmsLockConflict;
    int rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
        const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
        if (icHoldsData(entry.type) && entry.type != VolHistType::remote && devClass && devClass->library == library)
            volumes.insert(entry.volume);
    }
    return MmsTableRc(HERE, rc, DIAG_TB_FETCH, volumeHistory);
}

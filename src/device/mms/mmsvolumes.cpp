/*
 * Answers questions about volumes by handing them to the mmsPools routines, each call within a
 * transaction that ends on return, and uses a fixed answer or a routine without database where
 * there are no tables.
 */
#include "device/mms/mmsvolumes.h"

#include "db/icvolhist.h"
#include "kernel/serverstate.h"

bool mmsKnowsVolumes() { return mmsHasTables() || isStorageAgent(); }

bool mmsIsVolumeUsed(const std::string& volume)
{
    if (isStorageAgent()) return true; // only its server knows
    return mmsHasTables() ? mmsPools.isUsed(TmTxn(HERE), volume, false) : mmsPools.isUsedWithoutDatabase(volume);
}

std::string mmsLocationOf(const std::string& volume)
{
    if (!mmsHasTables()) return {};
    const TmTxn txn(HERE);
    return txn ? mmsPools.locationOf(txn, volume) : std::string();
}

MmsRc mmsListUsedVolumes(const std::string& library, std::set<std::string>& volumes)
{
    const TmTxn txn(HERE);
    if (const MmsRc rc = mmsPools.list(txn, library, volumes)) return rc;
    if (icLockVolHist(txn, LockMode::shared) != lockGranted) return mmsLockConflict;
    TbRc rc;
    // The pools list only their own volumes, so the history adds the rest. An entry whose device
    // class is not found is skipped, and the set absorbs volumes that both sources name.
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
        const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
        if (icHoldsData(entry.type) && entry.type != VolHistType::remote && devClass && devClass->library == library)
            volumes.insert(entry.volume);
    }
    return mmsTableRc(HERE, rc);
}

#include "device/mms/mmsvolumes.h"

#include "db/icvolhist.h"
#include "device/mms/mms_private.h"
#include "storage/ss.h" // a label can be that of any volume of the server, whoever asks

bool MmsIsVolumeUsed(const std::string& volume)
{
    const tmTxn txn(HERE);
    if (!txn) return true;
    std::string name = volume;
    bool isInHistory = true;
    return ssResolveVolName(txn, name) != ssNoVol || icIsVolumeUsed(txn, volume, isInHistory) || isInHistory;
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

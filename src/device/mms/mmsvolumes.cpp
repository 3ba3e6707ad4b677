#include "device/mms/mmsvolumes.h"

#include "db/icvolhist.h"
#include "storage/ss.h" // a label can be that of any volume of the server, whoever asks

bool MmsIsVolumeUsed(const std::string& volume)
{
    const tmTxn txn(HERE);
    if (!txn) return true;
    std::string name = volume;
    bool isInHistory = true;
    return ssResolveVolName(txn, name) != ssNoVol || icIsVolumeUsed(txn, volume, isInHistory) || isInHistory;
}

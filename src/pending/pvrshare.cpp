// What a library manager asks its clients for. This server cannot be one yet.
#include "device/pvrshare.h"

#include "pending/pending.h"

PENDING(int, pvrShareGetIdleVol, (const std::string&), pvrShareUnknown)
PENDING(int, pvrSharePreemptMP, (const LibShareClass&, std::uint32_t), pvrShareUnknown)

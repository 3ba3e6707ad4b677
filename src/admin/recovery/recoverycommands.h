// Shared by the commands for disaster recovery.
#pragma once

#include "command/admchange.h"
#include "drm/drm.h"

inline constexpr std::size_t drmLongestMachine = 64, drmLongestMedia = 30;

struct DrmLimit {
    const std::string& text;
    std::size_t most;
    Message<Text, Int> isTooLong;
};
[[nodiscard]] AdmRc drmCheckLimits(const admCmdDesc& cmd, std::initializer_list<DrmLimit> limits);

// Lock the tables of machines and recovery media, then read the row whose name is set. A missing row is reported.
[[nodiscard]] AdmRc drmLockMachine(const admCmdDesc& cmd, tmTxnDesc* txn, Machine& machine);
[[nodiscard]] AdmRc drmLockMedia(const admCmdDesc& cmd, tmTxnDesc* txn, RecoveryMedia& media);
[[nodiscard]] AdmRc drmReply(const admCmdDesc& cmd, int tbRc);
[[nodiscard]] AdmRc drmLock(const admCmdDesc& cmd, tmTxnDesc* txn, LockMode mode = LockMode::exclusive);

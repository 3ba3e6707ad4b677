// Shared by the commands for disaster recovery.
#pragma once

#include "command/change.h"
#include "drm/drm.h"

inline constexpr std::size_t drmLongestMachine = 64, drmLongestMedia = 30;

struct DrmLimit {
    const std::string& text;
    std::size_t most;
    Message<Text, Int> isTooLong;
};
[[nodiscard]] AdmRc drmCheckLimits(const AdmCmdDesc& cmd, std::initializer_list<DrmLimit> limits);

// Lock the tables of machines and recovery media, then read the row whose name is set. A missing row is reported.
[[nodiscard]] AdmRc drmLockMachine(const AdmCmdDesc& cmd, TmTxnDesc* txn, Machine& machine);
[[nodiscard]] AdmRc drmLockMedia(const AdmCmdDesc& cmd, TmTxnDesc* txn, RecoveryMedia& media);
[[nodiscard]] AdmRc drmReply(const AdmCmdDesc& cmd, int tbRc);
[[nodiscard]] AdmRc drmLock(const AdmCmdDesc& cmd, TmTxnDesc* txn, LockMode mode = LockMode::exclusive);

// The backup of a pool: what a copy pool does not have yet is copied there. An active-data pool gets the active backups
// of the nodes that are to have them there.
#pragma once

#include "movement/poolrun.h"

enum class BackupPreview { none, all, onlyVolumes };

struct PoolBackupRequest : PoolWork {
    std::string copyPool{};
    std::uint32_t processes = 1;                 // at most
    BackupPreview preview = BackupPreview::none; // only tells how much would be copied, and which volumes are needed
};
// bfCopying, bfNotFound: the pool holds nothing. With `waits` any other result tells why not all was done, after a
// message.
[[nodiscard]] BfRc bfBeginStgPoolBackup(const PoolBackupRequest& request);

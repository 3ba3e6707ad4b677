// Backup of a pool: bitfiles without a copy in the copy pool are copied there. An active-data pool gets only active
// backups, of the nodes that are assigned to it.
#pragma once

#include "movement/poolrun.h"

enum class BackupPreview { none, all, onlyVolumes };

struct PoolBackupRequest : PoolWork {
    std::string copyPool{};
    std::uint32_t processes = 1;                 // at most
    BackupPreview preview = BackupPreview::none; // only reports what would be copied, and from which volumes
};
// Begins to back up a pool. bfCopying: such a backup is running. bfNotFound: there is nothing to copy. With `waits` any
// other result tells why not all was done, after a message.
[[nodiscard]] BfRc bfBeginStgPoolBackup(const PoolBackupRequest& request);

// Backup of a pool: bitfiles without a copy in the copy pool are copied there. An active-data pool gets only active
// backups, of nodes whose domains list it.
#pragma once

#include "movement/poolrun.h"

enum class BackupPreview { none, all, onlyVolumes };

struct PoolBackupRequest : PoolWork {
    std::string copyPool{};
    std::uint32_t processes = 1;                 // at most
    BackupPreview preview = BackupPreview::none; // what is reported, in place of a backup
};
// Begins to back up a pool. bfCopying: it is being copied to the same copy pool. bfNotFound: there is nothing to
// copy. With `waits` the result also tells why the backup failed, after a message.
[[nodiscard]] BfRc bfBeginStgPoolBackup(const PoolBackupRequest& request);

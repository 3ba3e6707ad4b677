// The stored definition of the trigger for database backups.
#pragma once

#include <cstdint>
#include <string>

#include "db/table.h"

struct BackupTrigger {
    std::string name{"DBBACKUP"};                                                        // the key
    std::uint32_t logFullPct = 50, incrementals = 6, minInterval = 0, minLogFreePct = 0; // minInterval in minutes
    std::string fullClass{}, incrementalClass{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<BackupTrigger> backupTriggers;

// Whether the trigger uses the class; also true if it cannot be read. It stays locked until the transaction ends.
bool admIsTriggerClass(TmTxnDesc* txn, const std::string& deviceClass);

// What is stored of the trigger of database backups.
#pragma once

#include <cstdint>
#include <string>

#include "db/table.h"

struct BackupTrigger {
    std::string name{"DBBACKUP"}; // the key; other triggers have other names
    std::uint32_t logFullPct = 50, incrementals = 6, minInterval = 0, minLogFreePct = 0; // the interval in minutes
    std::string fullClass{}, incrementalClass{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<BackupTrigger> backupTriggers;

// Whether it writes to this device class, or that cannot be found out; it stays so until the transaction ends.
bool admIsTriggerClass(tmTxnDesc* txn, const std::string& deviceClass);

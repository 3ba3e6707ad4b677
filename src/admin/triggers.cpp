#include "admin/triggers.h"

#include "accounts/lock.h"

const Table<BackupTrigger> backupTriggers{"Triggers",
                                          1,
                                          {&BackupTrigger::name, &BackupTrigger::logFullPct,
                                           &BackupTrigger::incrementals, nullptr, nullptr, &BackupTrigger::minInterval,
                                           &BackupTrigger::minLogFreePct, &BackupTrigger::fullClass,
                                           &BackupTrigger::incrementalClass, nullptr, nullptr, nullptr, nullptr,
                                           &BackupTrigger::changed, &BackupTrigger::changedBy}};

bool admIsTriggerClass(TmTxnDesc* txn, const std::string& deviceClass)
{
    BackupTrigger trigger;
    if (admLock(txn, LockType::triggers) != admOk) return true;
    const TbRc rc = backupTriggers.fetch(txn, trigger);
    return rc != tbNotFound && (rc || trigger.fullClass == deviceClass || trigger.incrementalClass == deviceClass);
}

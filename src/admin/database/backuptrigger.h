// Starts database backups before the recovery log is full, for servers that keep the log since the last backup.
#pragma once

#include "kernel/message.h"

class SqlDb;
class tmTxnDesc;

void admStartBackupTrigger(); // called at the start, when tables can be read
void admDeferBackups(); // for a server that only runs a command file: backups that can wait are left to the next start
Message<> admBackupTriggerState(); // whether the trigger is defined and active
int sqlDeclareBackupTrigger(SqlDb& db);

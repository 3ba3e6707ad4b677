// Starts database backups before the recovery log is full.
#pragma once

#include "kernel/message.h"

class SqlDb;

void admStartBackupTrigger(); // called when tables can be read
void admDeferBackups();       // for a server that only runs a command file: no backup starts before the log is full
Message<> admBackupTriggerState();
int sqlDeclareBackupTrigger(SqlDb& db);

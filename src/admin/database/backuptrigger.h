// The trigger by which the database is backed up before a log that keeps everything is full.
#pragma once

#include <string>

#include "kernel/message.h"

class SqlDb;
class tmTxnDesc;

void admStartBackupTrigger(); // at the start, once tables can be read
void admHaltSoon(); // the server runs for a few commands only: no backup begins that can wait for the next start
Message<> admBackupTriggerState(); // whether there is one, and whether it works
int sqlDeclareBackupTrigger(SqlDb& db);

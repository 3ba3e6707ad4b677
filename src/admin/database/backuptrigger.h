// The trigger by which the database is backed up before a log that keeps everything is full.
#pragma once

#include <string>

#include "output/message.h"

class SqlDb;
class tmTxnDesc;

void admStartBackupTrigger(); // at the start, once tables can be read
// Whether it writes to this device class, or that cannot be found out; it stays so until the transaction ends.
bool admIsTriggerClass(tmTxnDesc* txn, const std::string& deviceClass);
void admHaltSoon(); // the server runs for a few commands only: no backup begins that can wait for the next start
Message<> admBackupTriggerState(); // whether there is one, and whether it works
int sqlDeclareBackupTrigger(SqlDb& db);

// The trigger by which the database is backed up before a log that keeps everything is full.
#pragma once

class SqlDb;

void admStartBackupTrigger(); // at the start, once tables can be read
int sqlDeclareBackupTrigger(SqlDb& db);

// The start modes that restore the database from its backups, and that show the backups on volumes.
#pragma once

struct StartRequest;

int runRestoreDb(StartRequest& request); // 0: the database has been restored
int runDisplay(StartRequest& request);

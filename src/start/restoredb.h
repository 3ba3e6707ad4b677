// The start modes that restore the database from its backups, and those that list the backups on a volume.
#pragma once

struct StartRequest;

int runRestoreDb(StartRequest& request);
int runDisplay(StartRequest& request);

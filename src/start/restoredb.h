// The start modes that restore the database from its backups, and that show which backups volumes hold.
#pragma once

struct StartRequest;

int runRestoreDb(StartRequest& request);
int runDisplay(StartRequest& request);

#pragma once

struct StartRequest;

int runRestoreDb(StartRequest& request); // 0: the database is there again
int runDisplay(StartRequest& request);   // which backups volumes hold

// The start modes that bring the database to an upgraded server. An AdmRc, or 1: the database cannot be used.
#pragma once

struct StartRequest;

int runPrepareDb(StartRequest& request); // 0: the database can be upgraded
int runExtractDb(StartRequest& request);

// The start modes that bring the database to an upgraded server. They run only when the program has the name of the
// upgrade utility. Both answer an AdmRc, or 1 when the database cannot be used.
#pragma once

struct StartRequest;

int runPrepareDb(StartRequest& request); // 0: the database can be upgraded
int runExtractDb(StartRequest& request);

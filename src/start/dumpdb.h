// The start modes DUMPDB and UNLOADDB, which save the rows of a database, and LOADDB, which loads them.
#pragma once

struct StartRequest;

// 0: the dump has everything; 1: damaged pages are missing, or there is no dump.
int runDumpDb(StartRequest& request);
int runUnloadDb(StartRequest& request);
int runLoadDb(StartRequest& request); // 0: the dump is loaded, perhaps without some bad rows

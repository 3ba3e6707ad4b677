// The start modes DUMPDB and UNLOADDB, which save the rows of a database, and LOADDB, which loads them.
#pragma once

struct StartRequest;

// 1: the dump failed, or damaged pages are missing in it.
int runDumpDb(StartRequest& request);
int runUnloadDb(StartRequest& request);
int runLoadDb(StartRequest& request); // 0: the dump is loaded, perhaps without some bad rows

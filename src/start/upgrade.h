// The start modes by which a newer server gets the database. They return the exit code of the program.
#pragma once

struct StartRequest;

int runPrepareDb(StartRequest& request); // 0: the database can be upgraded
int runExtractDb(StartRequest& request);

// The instance that this process runs as: its entry in the registry and its folder, which only one process may use.
#pragma once

struct StartRequest;

// Finds the instance and takes its folder for this process; false after a message.
bool takeInstance(const StartRequest& request);
void leaveInstance();

// Closes the instance's files to other users of the machine, in case an older server has left them open. The volumes
// must be known.
void closeFiles();

// The start mode INSTALL: makes the folder, its options file and the entry in the registry. Changes nothing of an
// instance that exists.
int runInstall(StartRequest& request);

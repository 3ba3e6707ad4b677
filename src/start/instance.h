// The instance that this process runs as: its entry in the registry and its folder.
#pragma once

struct StartRequest;

// Finds the instance and takes its folder for this process; false after a message.
bool takeInstance(const StartRequest& request);
void leaveInstance();

// Closes the instance's files to other users. On a server, call it after ssInit().
void closeFiles();

// The start mode INSTALL.
int runInstall(StartRequest& request);

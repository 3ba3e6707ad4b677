// The instance that this process runs as: its entry in the registry and its folder.
#pragma once

struct StartRequest;

// Finds the instance and takes its folder for this process; false after a message.
bool takeInstance(const StartRequest& request);
void leaveInstance();

// Takes away other users' rights to the instance's files. On a server, call it after ssInit().
void makeFilesPrivate();

// The start mode INSTALL.
int runInstall(StartRequest& request);

// The instance that this process runs as: its entry in the registry and its folder, which only one process may use.
#pragma once

struct StartRequest;

// Finds the instance and takes its folder for this process; false after a message.
bool takeInstance(const StartRequest& request);
void leaveInstance();

// Closes the instance's files to other users: older servers left them open. On a server, call it after ssInit().
void closeFiles();

// The start mode INSTALL: makes the folder, options file and registry entry. Changes nothing of an existing instance.
int runInstall(StartRequest& request);

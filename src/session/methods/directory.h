// The directory in which clients find their server, its addresses and its nodes: a folder that other machines can read,
// with one text file a server. ADSETDC names the folder; without it, it is "directory" in the server's own folder.
// Nothing that goes wrong here stops the server or a command. With ADREGISTER NO, nothing happens at all.
#pragma once

#include <string>

int psAdRegister();   // all of these: 0 or the system's error number, after a message
int psAdUnregister(); // the server's entry goes, too

// After the command has committed.
int psAdDefineNode(const std::string& name);
int psAdDeleteNode(const std::string& name);
int psAdRenameNode(const std::string& oldName, const std::string& newName);

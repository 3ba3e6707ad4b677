// The directory in which clients find their server, its addresses and its nodes: a folder that other machines can read,
// with one text file a server. ADSETDC names the folder; without it, it is "directory" in the server's own folder.
// Nothing that goes wrong here stops the server or a command. With ADREGISTER NO, nothing happens at all.
#pragma once

#include <cstdint>
#include <string>

int psAdRegister();   // from now on the entry follows the nodes; 0 or the system's error number, after a message
int psAdUnregister(); // the server's entry goes, too; as above

void psAdFollowNode(const std::string& name, bool exists); // a node was registered, renamed to this name, removed, ...
void psAdFollowPort(std::int64_t port);                    // of clients

// The directory in which clients find their server: a folder that other machines can read, with one text file for each
// server.
#pragma once

#include <cstdint>
#include <string>

int smAdRegister();   // writes this server's entry, and keeps it up to date; 0, or the system's error, after a message
int smAdUnregister(); // removes this server's entry, unless the options keep it; 0, or the system's error

void smAdFollowNode(const std::string& name, bool exists); // a node was registered, renamed to this name, removed, ...
void smAdFollowPort(std::int64_t port);

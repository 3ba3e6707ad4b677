// The start and the halt of all methods by which peers can reach this server.
#pragma once

#include <string>

// Starts the methods that the options name. 0 in any case: a method that cannot be started reports that, and the others
// work.
int psCommInit();
void psCommHalt(); // nobody can connect any more; the sessions go on

// After everything else has started: lets the cluster ask whether this server works, if it belongs to one. 0, or -1
// after a message.
int psCheckClusterStart(const std::string& clusterBase, bool isService);

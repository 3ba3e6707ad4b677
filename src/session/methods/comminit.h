// The start and the halt of all methods by which peers can reach this server.
#pragma once

#include <string>

// Starts the methods that the options want. Always 0: a method that cannot start reports that.
int smCommInit();
void smCommHalt(); // refuses new connections; sessions go on

// Lets the cluster, if there is one, ask whether this server works. 0, or -1 after a message.
int smCheckClusterStart(const std::string& clusterBase, bool isService);

// Tells the software of a cluster whether this server works. The cluster's resource agent connects to a socket
// file in the server's folder, sends the number 123, and gets 125 if the server works:
//
//     test "$(echo 123 | socat - UNIX-CONNECT:/var/lib/korb/server1/NAME.cluster)" = 125
#pragma once

#include <string>

int clusterStartInterface(const std::string& clusterBase); // 0, or -1 after a message
void clusterHaltInterface();

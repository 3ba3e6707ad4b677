// The cluster's question whether this server works. A resource agent connects to a socket file in the server's folder,
// sends a line with a number and gets one back:
//
//     test "$(echo 123 | socat - UNIX-CONNECT:/var/lib/korb/server1/NAME.cluster)" = 125
#pragma once

#include <string>

int clusterStartInterface(const std::string& clusterBase); // 0, or -1 after a message
void clusterHaltInterface();

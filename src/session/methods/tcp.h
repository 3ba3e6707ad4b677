// The network methods: sessions over TCP/IP, and enciphered ones in the same way. Each port has a thread of its own
// that accepts connections, and each connection has one that runs its session.
#pragma once

#include <cstdint>
#include <string_view>

#include "session/methods/comm.h"

// Open the ports that the options name. Ports that cannot be opened are reported.
void tcpInit(); // also allows connections to other servers
void sslTcpInit();
void httpInit(); // for web browsers
void httpsInit();
void tcpHalt(); // closes all ports; the sessions go on

// Takes another port for clients, then lets go of the present one. 0, or -1 after a message: nothing has changed.
int tcpSetNewPort(std::int64_t port);

Connection tcpOpen(const std::string& host, const std::string& port); // CommOpen

// The network methods: TCP/IP, plain and enciphered. Each port and each session has a thread of its own.
#pragma once

#include <cstdint>

#include "session/methods/comm.h"

// Open the ports that the options name. Ports that cannot be opened are reported.
void tcpInit(); // also allows connections to other servers
void sslTcpInit();
void httpInit();
void httpsInit();
void tcpHalt(); // closes all ports; the sessions go on

// Moves the clients' port while TCP/IP runs. -1, after a message: the old port stays.
int tcpSetNewPort(std::int64_t port);

Connection tcpOpen(const std::string& host, const std::string& port);            // the CommOpen of commTcp
Connection tcpTry(const std::string& host, const std::string& port, int& error); // without a message

// Sessions within this machine through shared memory. Several servers are told apart by the option SHMPORT.
#pragma once

#include <cstdint>

#include "session/methods/comm.h"

void shmInit(int (*runSession)(const Connection&) = smExecuteSession); // reports a socket that cannot be opened
void shmHalt();                                                        // refuses new connections; sessions go on

Connection shmOpen(std::int64_t port); // the client's side; null after a message

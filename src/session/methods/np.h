// Named pipes: sessions within this machine, through a socket file. With SECUREPIPES a peer signs on with the name of
// its account, without a password.
#pragma once

#include <string>

#include "session/methods/comm.h"

void npInit(int (*runSession)(const Connection&) = smExecuteSession); // reports a pipe that cannot be opened
void npHalt();                                                        // refuses new connections; sessions go on

std::string npOpenedFile(); // empty: none is open

Connection npOpen(const std::string& file); // the client's side; null after a message

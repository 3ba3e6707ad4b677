// Start steps of a storage agent, which has its identity from files and everything else from its server.
#pragma once

int smStartIdentity();   // the agent's name, and the server for which it works
int smConnectToServer(); // takes over the server's clock, and ends earlier transactions there; 0, or 1 after a message

// Start steps of a storage agent, which has its identity from files and everything else from its server.
#pragma once

int smStartIdentity();   // who this agent is, and which server it works for
int smConnectToServer(); // takes over the server's clock, and ends earlier transactions there; 0, or 1 after a message

// Start steps of a storage agent, which has its identity from files and everything else from its server.
#pragma once

int smStartIdentity();   // reads the agent's name, and the name of its server
int smConnectToServer(); // waits until the server has a path for this agent; 0, or 1 after a message

// Start steps of a storage agent.
#pragma once

int smStartIdentity();   // reads from files who the agent is, and how it reaches its server
int smConnectToServer(); // waits while the server has no path for this agent; 0, or 1 after a message

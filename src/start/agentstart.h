// Start steps of a storage agent.
#pragma once

int startIdentity();   // reads from files who the agent is, and how it reaches its server
int connectToServer(); // waits while the server has no path for this agent; 0, or 1 after a message

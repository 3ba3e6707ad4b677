// Start steps of a storage agent, which has its identity from files and everything else from its server.
#pragma once

int smStartIdentity();   // who this agent is, and which server it works for
int smConnectToServer(); // takes its clock, and has it end what an earlier run has left; 0, or the server is away

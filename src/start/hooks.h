// Connects a storage agent with its server, for services that have the same interfaces on a server: transactions,
// tables, ids, policy, and who may sign on.
#pragma once

void joinServer();
void leaveServer();

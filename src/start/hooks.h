// What a storage agent leaves to its server, under the same interfaces as on a server: transactions, tables, ids,
// policy, and who may sign on.
#pragma once

void joinServer();
void leaveServer();

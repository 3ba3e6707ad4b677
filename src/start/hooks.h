// What a storage agent leaves to its server, under the interfaces that everybody uses: transactions, tables, ids,
// policy, and who may sign on.
#pragma once

void joinServer();
void leaveServer();

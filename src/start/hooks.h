// After joinServer(), a storage agent asks its server for what it does not have itself: transactions, tables, ids,
// policy, and who may sign on.
#pragma once

void joinServer();
void leaveServer();

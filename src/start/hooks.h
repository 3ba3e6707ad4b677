// After joinServer(), a storage agent asks its server for what it does not have itself.
#pragma once

void joinServer();
void leaveServer();

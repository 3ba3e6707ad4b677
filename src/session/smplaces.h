// How many peers there may be at once.
#pragma once

#include <cstdint>

void smShareFiles(std::uint64_t most); // that this process may have open; tells when they do not do for MAXSESSIONS
int smMostClients();                   // MAXSESSIONS, or fewer when there are few open files
int smMostStrangers();

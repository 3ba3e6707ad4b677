// The largest number of peers at the same time.
#pragma once

#include <cstdint>

void smShareFiles(std::uint64_t most); // shares out the `most` files that may be open; logs if MAXSESSIONS needs more
int smMostClients();                   // MAXSESSIONS, or fewer when there are few open files
int smMostStrangers();

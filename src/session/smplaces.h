// The largest number of peers at the same time.
#pragma once

#include <cstdint>

void smShareFiles(std::uint64_t most); // notes how many files may be open; logs if MAXSESSIONS needs more
int smMostClients();                   // MAXSESSIONS, or fewer if too few files may be open
int smMostStrangers();                 // the limit for peers that have not signed on yet

// The largest number of peers at the same time.
#pragma once

#include <cstdint>

void smShareFiles(std::uint64_t most); // `most`: open files of this process; logs if too few for MAXSESSIONS
int smMostClients();                   // MAXSESSIONS, or fewer when there are few open files
int smMostStrangers();

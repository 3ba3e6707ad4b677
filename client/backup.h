// Backup and restore of files. A file that fails is named on stderr and counted.
#pragma once

#include "client/kept.h"

struct Outcome {
    std::size_t files = 0, troubles = 0;
    std::uint64_t bytes = 0;
};

Outcome backUp(ClientSession& session, const std::string& folder);
// Restores a file, or the contents of a folder, into the folder `to`, as it was at the time `at`. noDate: as in the
// last backup.
Outcome restore(ClientSession& session, const std::string& path, const std::string& to, Date at);

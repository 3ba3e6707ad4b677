// Backup and restore of files. A file that fails is named on stderr and counted.
#pragma once

#include "client/kept.h"

struct Outcome {
    std::size_t files = 0, troubles = 0;
    std::uint64_t bytes = 0;
};

// A backup that loses its session goes on in another one, which `reopen` makes in the same place. It fails when the
// folder is no longer on that device.
Outcome backUp(ClientSession& session, const std::string& folder, dev_t device, const std::function<void()>& reopen);
// Restores a file, or the contents of a folder, into the folder `to`, as it was at the time `at`. noDate: as in the
// last backup. Without `at`, as it is in that backup set.
Outcome restore(ClientSession& session, const std::string& path, const std::string& to, std::optional<Date> at,
                const std::string& set);

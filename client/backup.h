// Backup and restore of files. A file that fails is named on stderr and counted.
#pragma once

#include <functional>

#include "client/kept.h"

struct Outcome {
    std::size_t files = 0, troubles = 0;
    std::uint64_t bytes = 0;
};

// Work that can go on in another session, in the same place, when one is lost: it is called again then.
using Work = std::function<Outcome()>;

struct BackupCommand {
    std::vector<std::string> folders;  // each of them gets a backup
    std::vector<std::string> excluded; // patterns: what the server has of these files stays as it is
};
// Backs a folder up, and fails when it is no longer on that device.
Work backUp(ClientSession& session, const std::string& folder, dev_t device, const BackupCommand& command);
// Restores a file, or the contents of a folder, into the folder `to`, as it was at the time `at`. noDate: as in the
// last backup. Without `at`, as it is in that backup set.
Work restore(ClientSession& session, const std::string& path, const std::string& to, std::optional<Date> at,
             const std::string& set);

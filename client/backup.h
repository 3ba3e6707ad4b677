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
struct RestoreCommand {
    std::string path, to;   // a file, or the contents of a folder, comes into the folder `to`
    std::optional<Date> at; // as it was at that time; noDate: as in the last backup
    std::string set;        // without `at`: as it is in that backup set
    bool replacesNewer;     // files in their old place
};
Work restore(ClientSession& session, const RestoreCommand& command);

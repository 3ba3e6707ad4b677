// Backup and restore of files. A file that fails is named on stderr and counted.
#pragma once

#include "client/kept.h"

struct Outcome {
    std::size_t files = 0, troubles = 0;
    std::uint64_t bytes = 0;
    Date lastBackup{}; // of a restore without a date: of the place. What is restored can have an older one
};

struct BackupCommand {
    std::vector<std::string> folders;  // each of them gets a backup
    std::vector<std::string> excluded; // patterns: what the server has of these files stays as it is
};
Outcome backUp(ClientSession& session, const BackupCommand& command);
struct RestoreCommand {
    std::string path, to;   // a file, or the contents of a folder, comes into the folder `to`
    std::optional<Date> at; // as it was at that time; noDate: as in the last backup
    std::string set;        // without `at`: as it is in that backup set
    bool replaces;          // what differs there
};
Outcome restore(ClientSession& session, const RestoreCommand& command);

int runCommand(int argc, char** argv); // does what the command line asks for, and returns the exit code

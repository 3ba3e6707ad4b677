// Backup sets: the backups of some nodes are copied to volumes of their own. A set can be read without the server's
// database.
#pragma once

#include <string>
#include <vector>

#include "inventory/imtables.h"
#include "movement/toc/toc.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

enum class BackupSetData : std::uint8_t { files = 1, images = 2, applications = 3 }; // fixed: stored
struct BackupSetNode {                                                               // a node's data of one kind
    std::uint32_t id = 0;
    std::string name{}, platform{}, domain{};
    std::vector<Filespace> filespaces{}; // at least one
    BackupSetData data = BackupSetData::files;
    std::uint64_t base = 0; // the older set to which this one adds the changes; 0: this set is complete
    Date since{};
    std::optional<TocDestination> contents{}; // where to store a table of contents
    bool needsContents = false;               // without its table the node's part of the set is deleted
};
struct BackupSetRequest {
    std::string name{}, description{};
    std::string command{}, commandText{};
    std::uint64_t id = 0; // identifies the volumes of the set
    AsSdVolumes volumes{};
    std::vector<BackupSetNode> nodes{};
    bool hasBase = false;
    std::uint32_t days = 365;
    Date pointInTime{}; // takes the versions that were active at this date; none: those that are active now
    bool takesShreddable = false;
    std::vector<std::string> missing{}; // names or ids of wanted filespaces that no node has
    OutStreamDesc* out = nullptr;       // of a user who waits for the end
};
[[nodiscard]] ProcRc beginBackupSet(const BackupSetRequest& request, ProcessNumber& process);

struct ImObjectSet;
[[nodiscard]] bool recordBackupSet(const ImObjectSet& set, const std::string& deviceClass,
                                   const std::vector<std::string>& volumes, const std::string& command);

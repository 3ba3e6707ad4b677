// Backup sets are made here: what some nodes have backed up is copied to volumes of its own, where it stays when the
// server deletes its copies. It can be read back without the server's database.
#pragma once

#include <string>
#include <vector>

#include "inventory/imtables.h"
#include "movement/toc/toc.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

enum class BackupSetData : std::uint8_t { files = 1, images = 2, applications = 3 }; // fixed: stored
struct BackupSetNode {                                                               // once for each kind of data
    std::uint32_t id = 0;
    std::string name{}, platform{}, domain{};
    std::vector<Filespace> filespaces{}; // at least one
    BackupSetData data = BackupSetData::files;
    std::uint64_t base = 0; // the node's older set, to which this one adds what has changed since; 0: it is complete
    Date since{};           // when that was made
    std::optional<TocDestination> contents{}; // for a table of them; none: the set does without
    bool needsContents = false;               // without them it is of no use
};
struct BackupSetRequest {
    std::string name{}, description{};
    std::string command{}, commandText{};
    std::uint64_t id = 0; // under which its volumes are known
    AsSdVolumes volumes{};
    std::vector<BackupSetNode> nodes{};
    bool hasBase = false;
    std::uint32_t days = 365;
    Date pointInTime{}; // the versions that were the active ones then; none: those of now
    bool takesShreddable = false;
    outStreamDesc* out = nullptr; // of one who waits
};
[[nodiscard]] ProcRc BeginBackupSet(const BackupSetRequest& request, ProcessNumber& process);

struct ImObjectSet;
// The set and its volumes become known together, or not at all.
[[nodiscard]] bool RecordBackupSet(const ImObjectSet& set, const std::string& deviceClass,
                                   const std::vector<std::string>& volumes, const std::string& command);

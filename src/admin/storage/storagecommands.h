// Shared by the commands on storage pools and volumes.
#pragma once

#include <functional>
#include <memory>

#include "admin/admoperand.h"
#include "admin/storagereply.h"
#include "command/change.h"
#include "output/table.h"
#include "storage/ss.h"
#include "storage/ssformat.h"

struct PoolWork;
class ProcVolumeFormat;

// The answer of a command that starts processes on a pool.
[[nodiscard]] AdmRc bfReplyToRun(const AdmCmdDesc& cmd, BfRc rc, const PoolWork& work);
AdmValue anAccess(VolumeAccess& to);
Cell ssAccessWord(VolumeAccess access);
const char* ssAccessName(VolumeAccess access); // the word that commands use
// Finds the pool by its name, or reports that it is missing.
[[nodiscard]] AdmRc ssFindPool(const AdmCmdDesc& cmd, TmTxnDesc* txn, StoragePool& pool);
// Reports an error if files cannot be moved or copied between the pools.
[[nodiscard]] AdmRc ssCheckFormats(const AdmCmdDesc& cmd, const StoragePool& from, const StoragePool& to);

// ---- Volumes -------------------------------------------------------------------------------------------------------

// A pattern of volume names, as typed. If relative, it also fits names in the server's and device classes' folders.
class VolumeNames
{
public:
    explicit VolumeNames(const std::string& typed);
    bool fits(const std::string& name) const;

private:
    std::vector<std::string> patterns;
};

struct VolumeView : PoolVolume {
    std::string poolName{}, className{};
    VolumeStatus status{};
};
struct VolumeFilter {
    std::string pool = "*", className = "*";
    std::vector<VolumeAccess> accesses{}; // empty: all
    std::vector<VolumeState> states{};
};
AdmValue accessList(std::vector<VolumeAccess>& to);
AdmValue stateList(std::vector<VolumeState>& to);
// Finds the volume by its typed name, or reports that it is missing.
[[nodiscard]] AdmRc ssFindVolume(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string name, PoolVolume& volume);
// Finds the volumes whose names match, sorted by name.
[[nodiscard]] AdmRc ssFindVolumes(const AdmCmdDesc& cmd, std::string name, const VolumeFilter& filter,
                                  std::vector<VolumeView>& found);

// Gives the names of the nodes in a collocation group.
[[nodiscard]] AdmRc ssFindGroupMembers(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name,
                                       std::vector<std::string>& found);

[[nodiscard]] AdmRc ssRefuseUnreadable(const AdmCmdDesc& cmd, const std::string& volume, VolumeAccess access);
[[nodiscard]] AdmRc ssRefuseLeased(const AdmCmdDesc& cmd, const SsLease& lease, const std::string& volume);

// Checks that the administrator may let the server create files at this place.
[[nodiscard]] AdmRc admDemandPlace(const AdmCmdDesc& cmd, const std::string& path);

// Makes a new volume's file and takes it as a volume. Unless the command waits, this is done in the background. `take`
// gets the command as its process sees it, sets the return code, and says whether the file is kept.
using AdmTakeVolume = std::function<bool(const AdmCmdDesc& worker, AdmRc& rc)>;
AdmRc admMakeVolume(const AdmCmdDesc& cmd, const std::shared_ptr<ProcVolumeFormat>& file, bool waits,
                    AdmTakeVolume take);

// Tells how to create the volume's file if it is missing.
void admTellMissingFile(const AdmCmdDesc& cmd, const std::string& volume);

// VARY for storage pool volumes on disk.
AdmRc admVaryDiskVolume(const AdmCmdDesc& cmd, std::string name, bool waits, bool online);

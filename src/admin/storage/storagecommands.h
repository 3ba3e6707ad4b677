// What the commands on storage pools and volumes share.
#pragma once

#include "admin/admoperand.h"
#include "admin/storagereply.h"
#include "command/admchange.h"
#include "output/table.h"
#include "storage/ss.h"
#include "storage/ssformat.h"

struct PoolWork;

// How the processes of a pool have begun or, if the command has waited for them, ended.
[[nodiscard]] AdmRc bfReplyToRun(const admCmdDesc& cmd, BfRc rc, const PoolWork& work);
AdmValue anAccess(VolumeAccess& to); // any; a command that takes fewer says so itself
Cell ssAccessWord(VolumeAccess access);
const char* ssAccessName(VolumeAccess access); // for SELECT
// By its name; says so when there is none.
[[nodiscard]] AdmRc ssFindPool(const admCmdDesc& cmd, tmTxnDesc* txn, StoragePool& pool);
// Files cannot change their format on the way from one to the other; says so when they would have to.
[[nodiscard]] AdmRc ssCheckFormats(const admCmdDesc& cmd, const StoragePool& from, const StoragePool& to);

// ---- Volumes -------------------------------------------------------------------------------------------------------

// A pattern of volume names as somebody types it. What does not say where it begins can lie in the server's folder and
// in each directory of a device class.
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
    std::vector<VolumeAccess> accesses{}; // none: all of them, as with the next
    std::vector<VolumeState> states{};
};
AdmValue accessList(std::vector<VolumeAccess>& to);
AdmValue stateList(std::vector<VolumeState>& to);
// By its name as somebody types it; says so when there is none.
[[nodiscard]] AdmRc ssFindVolume(const admCmdDesc& cmd, tmTxnDesc* txn, std::string name, PoolVolume& volume);
// Those whose name fits, in the order of their names. A whole name that is no volume is told, as that nothing fits.
[[nodiscard]] AdmRc ssFindVolumes(const admCmdDesc& cmd, std::string name, const VolumeFilter& filter,
                                  std::vector<VolumeView>& found);

// The nodes of a collocation group, by name; says so when there is no such group.
[[nodiscard]] AdmRc ssFindGroupMembers(const admCmdDesc& cmd, tmTxnDesc* txn, const std::string& name,
                                       std::vector<std::string>& found);

// Somebody else works through the volume.
[[nodiscard]] AdmRc ssRefuseLeased(const admCmdDesc& cmd, const SsLease& lease, const std::string& volume);

// Before the server makes or takes a volume by its full name, or a folder for some, whose name then ends in "/".
[[nodiscard]] AdmRc admDemandPlace(const admCmdDesc& cmd, const std::string& path);

// Before a volume is refused that cannot be used: when there is no such file, how it gets made.
void admTellMissingFile(const admCmdDesc& cmd, const std::string& volume);

// VARY for a volume that is neither the database's nor the log's.
AdmRc admVaryDiskVolume(const admCmdDesc& cmd, std::string name, bool waits, bool online);

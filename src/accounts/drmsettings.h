// The settings for disaster recovery.
#pragma once

#include <string>
#include <vector>

#include "db/table.h"

struct DrmAttribute { // a setting, or one item of a setting that is a list
    std::string name{};
    std::uint32_t number = 1;
    TableValue value{};
};
extern const Table<DrmAttribute> drmAttributes;
inline constexpr const char *drmNextMachine = "DRM.HWM.MACH.ID", *drmNextMedia = "DRM.HWM.RECOV.MEDIA.ID";

struct DrmSettings {
    std::string planPrefix{}, instructionsPrefix{};
    std::string replacementMark = "@"; // is appended to the name of a volume that replaces a lost one
    std::vector<std::string> primaryPools{}, copyPools{};
    std::string notMountableName = "NOTMOUNTABLE", courierName = "COURIER", vaultName = "VAULT";
    std::uint32_t dbBackupDays = 60, planDays = 60;
    bool checksLabels = true, movesFileVolumes = false;
    std::string commandFile{};
};
[[nodiscard]] TbRc admReadDrmSettings(TmTxnDesc* txn, DrmSettings& settings);

// Replaces the rows of a setting by one row for each value.
[[nodiscard]] TbRc admWriteDrmSetting(TmTxnDesc* txn, const std::string& name, const std::vector<TableValue>& values);
// Renames a storage pool in the lists of pools for the recovery plan.
[[nodiscard]] TbRc admRenameDrmPool(TmTxnDesc* txn, const std::string& from, const std::string& to);
bool admIsDrmSetting(const std::string& name); // whether a setting has this name

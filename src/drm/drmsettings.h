// The settings for disaster recovery. They are read when somebody needs them, which is seldom.
#pragma once

#include "drm/drm.h"

struct DrmSettings { // as a new server has them
    std::string planPrefix{}, instructionsPrefix{};
    std::string replacementMark = "@"; // behind the names of volumes that take the place of lost ones
    std::vector<std::string> primaryPools{}, copyPools{};
    std::string notMountableName = "NOTMOUNTABLE", courierName = "COURIER", vaultName = "VAULT"; // places of volumes
    std::uint32_t dbBackupDays = 60, planDays = 60;
    bool checksLabels = true, movesFileVolumes = false;
    std::string commandFile{};
};
[[nodiscard]] int drmReadSettings(tmTxnDesc* txn, DrmSettings& settings); // TbRc

// By the name of its rows, one for each value. TbRc
[[nodiscard]] int drmWriteSetting(tmTxnDesc* txn, const std::string& name, const std::vector<TableValue>& values);
// In the lists of pools for the plan. TbRc
[[nodiscard]] int drmRenamePool(tmTxnDesc* txn, const std::string& from, const std::string& to);
bool drmIsSetting(const std::string& name); // of rows that somebody uses

// The settings for disaster recovery. They are read when somebody needs them, which is seldom.
#pragma once

#include <string>
#include <vector>

#include "db/table.h"

struct DrmAttribute { // a setting; a list has a row for each item
    std::string name{};
    std::uint32_t number = 1;
    TableValue value{};
};
extern const Table<DrmAttribute> drmAttributes;
inline constexpr const char *drmNextMachine = "DRM.HWM.MACH.ID", *drmNextMedia = "DRM.HWM.RECOV.MEDIA.ID"; // ids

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

// Removes all rows that fit. TbRc
template <typename Row, typename Fits> [[nodiscard]] int drmRemoveIf(tmTxnDesc* txn, const Table<Row>& table, Fits fits)
{
    int rc;
    std::vector<Row> found;
    for (const Row& row : table.scan(txn, rc))
        if (fits(row)) found.push_back(row);
    for (const Row& row : found)
        if (!rc) rc = table.remove(txn, row);
    return rc;
}

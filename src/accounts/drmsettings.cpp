/*
 * Keeps the settings for disaster recovery as rows of name, number and value, and reads them into
 * a DrmSettings. A table pairs each name with the function that puts the value into its field. A
 * setting without a row keeps the default from DrmSettings, and a list takes several rows of one
 * name, numbered from 1.
 */
#include "accounts/drmsettings.h"

const Table<DrmAttribute> drmAttributes{
    "DRM.Attributes",
    2,
    {&DrmAttribute::name, &DrmAttribute::number, &DrmAttribute::value, nullptr, nullptr, nullptr, nullptr}};

namespace
{
struct SettingRow {
    const char* name; // fixed: stored
    void (*read)(DrmSettings& settings, const TableValue& value);
};

template <std::string DrmSettings::*field> void readText(DrmSettings& settings, const TableValue& value)
{
    settings.*field = value.text();
}
// Appends one item for each row, so the lists must be empty before the reading starts, or the old
// items stay in front. A null value adds no item.
template <std::vector<std::string> DrmSettings::*field> void readItem(DrmSettings& settings, const TableValue& value)
{
    if (!value.isNull()) (settings.*field).emplace_back(value.text());
}
// The cast to the field's own type lets one template serve counts of days and flags; for a flag, 0
// is false and another number true.
template <auto field> void readNumber(DrmSettings& settings, const TableValue& value)
{
    settings.*field = static_cast<std::decay_t<decltype(settings.*field)>>(value.number());
}

constexpr const char *primaryPoolRows = "DRM.PSTGP", *copyPoolRows = "DRM.CSTGP";
constexpr SettingRow settingRows[] = {{"DRM.PLNPFX", readText<&DrmSettings::planPrefix>},
                                      {"DRM.INSTRPFX", readText<&DrmSettings::instructionsPrefix>},
                                      {"DRM.REPVPFX", readText<&DrmSettings::replacementMark>},
                                      {primaryPoolRows, readItem<&DrmSettings::primaryPools>},
                                      {copyPoolRows, readItem<&DrmSettings::copyPools>},
                                      {"DRM.NOTMOUNT", readText<&DrmSettings::notMountableName>},
                                      {"DRM.COURIER", readText<&DrmSettings::courierName>},
                                      {"DRM.VAULT", readText<&DrmSettings::vaultName>},
                                      {"DRM.DBBEXPD", readNumber<&DrmSettings::dbBackupDays>},
                                      {"DRM.RPFEXPD", readNumber<&DrmSettings::planDays>},
                                      {"DRM.CHKLABL", readNumber<&DrmSettings::checksLabels>},
                                      {"DRM.FILPROC", readNumber<&DrmSettings::movesFileVolumes>},
                                      {"DRM.CMDFILE", readText<&DrmSettings::commandFile>}};
} // namespace

TbRc admReadDrmSettings(TmTxnDesc* txn, DrmSettings& settings)
{
    TbRc rc;
    for (const DrmAttribute& row : drmAttributes.scan(txn, rc))
        for (const SettingRow& setting : settingRows)
            if (row.name == setting.name) setting.read(settings, row.value);
    return rc;
}

TbRc admWriteDrmSetting(TmTxnDesc* txn, const std::string& name, const std::vector<TableValue>& values)
{
    // Removing the old rows first keeps a shorter list from leaving former items behind. With no
    // values, this is all that happens.
    TbRc rc = drmAttributes.removeAll(txn, name);
    DrmAttribute row{name};
    for (const TableValue& value : values) {
        row.value = value;
        if (!rc) rc = drmAttributes.insert(txn, row);
        row.number++;
    }
    return rc;
}

TbRc admRenameDrmPool(TmTxnDesc* txn, const std::string& from, const std::string& to)
{
    TbRc rc;
    // Matches are collected first and updated after the scan, so the table does not change while
    // it is being read.
    std::vector<DrmAttribute> found;
    for (const DrmAttribute& row : drmAttributes.scan(txn, rc))
        if ((row.name == primaryPoolRows || row.name == copyPoolRows) && row.value.text() == from) found.push_back(row);
    for (DrmAttribute& row : found) {
        row.value = to;
        if (!rc) rc = drmAttributes.update(txn, row, &DrmAttribute::value);
    }
    return rc;
}

bool admIsDrmSetting(const std::string& name)
{
    // These two names have no entry in settingRows, so admReadDrmSettings passes over their rows.
    return name == drmNextMachine || name == drmNextMedia ||
           std::any_of(std::begin(settingRows), std::end(settingRows),
                       [&](const SettingRow& setting) { return name == setting.name; });
}

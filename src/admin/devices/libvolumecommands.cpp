// The volumes that libraries hold: QUERY and UPDATE LIBVOLUME. Moving them in and out, labelling and counting them
// needs a library that does it by itself, which none of the types here is.
#include "admin/admnames.h"
#include "admin/admquery.h"
#include "admin/devices/librarycommands.h"
#include "command/admdirectory.h"
#include "command/admsettings.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/output.h"

static constexpr std::size_t longestName = 1024;

// ---- QUERY LIBVOLUME -----------------------------------------------------------------------------------------------

static Cell status(const LibVolume& volume)
{
    static constexpr std::uint16_t optical = 102, worm = 103;
    const bool isScratch = volume.status == LibVolumeStatus::scratch;
    if (volume.mediaCode == optical) return isScratch ? RESP_VOLSTAT_OPTICAL_SCRATCH : RESP_VOLSTAT_OPTICAL_PRIVATE;
    if (volume.mediaCode == worm) return isScratch ? RESP_VOLSTAT_WORM_SCRATCH : RESP_VOLSTAT_WORM_PRIVATE;
    if (volume.status == LibVolumeStatus::cleaner) return RESP_VOLSTAT_CLEANER;
    return isScratch ? RESP_VOLSTAT_SCRATCH : RESP_VOLSTAT_PRIVATE;
}

// Volumes of a shared library belong to one of its servers.
static Cell owner(const LibVolume& volume)
{
    const LibraryPointer library = MmsFindLibDesc(volume.library);
    if (!library || !library->isShared.value_or(0) || volume.status != LibVolumeStatus::inPrivate) return {};
    return volume.owner.value_or(admGetServerName());
}

static Cell lastUse(const LibVolume& volume)
{
    switch (volume.lastUse) {
    case 0:
        return {};
    case 2:
    case 8:
        return "DbBackup";
    case 4:
        return "Export";
    case 5:
        return "DbDump";
    case 10:
        return "BackupSet";
    default:
        return "Data";
    }
}

static Cell homeElement(const LibVolume& volume)
{
    return volume.libraryData.size() < 2 ? Cell() : Cell(be16(volume.libraryData.data()));
}

static Cell cleaningsLeft(const LibVolume& volume)
{
    return volume.useData.size() < 8 ? Cell() : Cell(be32(volume.useData.data() + 4));
}

static Cell deviceType(const LibVolume& volume)
{
    const PvrTypeRow* const type = pvrTypeOf({.type = static_cast<DeviceType>(volume.deviceType.value_or(0))});
    return type ? Cell(type->name) : Cell();
}

static constexpr AdmColumn<LibVolume> columns[] = {
    {{HD_LIBRARY, 12}, inAll, [](const LibVolume& v) -> Cell { return v.library; }},
    {{HD_LIBVOL_NAME, 12}, inAll, [](const LibVolume& v) -> Cell { return v.name; }},
    {{HD_LIBVOL_STATUS, 16}, inAll, status},
    {{HD_OWNER, 10}, inAll, owner},
    {{HD_LIBVOL_LASTUSE, 9}, inAll, lastUse},
    {{HD_LIBVOL_HOMEELEM, 7, alignRight}, inAll, homeElement},
    {{HD_PVR_DEVTYPE, 9}, inAll, deviceType},
    {{HD_CLEANINGS_LEFT, 9, alignRight}, inLong, cleaningsLeft}};

static AdmRc queryLibVolume(admCmdDesc& cmd)
{
    std::string libraryPattern = "*", pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(libraryPattern), aPattern(pattern)}, {{"FORMAT", 1, aFormat(format)}}))
        return rc;
    return admChange(cmd, [&](AdmChange& change) {
        const AdmNames libraryNames = admNames(libraryPattern), names = admNames(pattern);
        AdmTable<LibVolume> table(cmd, columns, format);
        int rc;
        for (const LibVolume& volume : libVolumes.scan(change, rc))
            if (libraryNames.fits(volume.library) && names.fits(volume.name) && !table.put(volume)) break;
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
    });
}

// ---- UPDATE LIBVOLUME ----------------------------------------------------------------------------------------------

namespace
{
struct Update {
    std::string library{}, volume{}, owner{};
    std::optional<LibVolumeStatus> status{};
    std::optional<std::uint32_t> cleanings{};
};
} // namespace

static AdmRc readUpdate(admCmdDesc& cmd, Update& to)
{
    using Status = LibVolumeStatus;
    const AdmValue aStatus = aWord<Status>(
        to.status,
        {{"PRIVATE", 3, Status::inPrivate}, {"SCRATCH", 3, Status::scratch}, {"CLEANER", 3, Status::cleaner}});
    if (const AdmRc rc = admOperands(
            cmd, 2, {aName(to.library, mmsLongestName), aName(to.volume, longestName)},
            {{"STATUS", 4, aStatus}, {"CLEANINGS", 5, aNumber(to.cleanings, 0, 1000)}, {"OWNER", 3, aName(to.owner)}}))
        return rc;
    if (!to.status) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_STATUS);
    if (to.status == Status::cleaner && !to.cleanings) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_CLEANINGS);
    if (to.status == Status::scratch && !to.owner.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "OWNER");
    return RC_OK;
}

static bool isKnownServer(const std::string& name)
{
    return name.empty() || name == admGetServerName() || serverDirectory.find(name);
}

static MmsRc update(tmTxnDesc* txn, const Update& to)
{
    if (to.status == LibVolumeStatus::scratch && MmsIsVolumeUsed(to.volume)) return mmsWrongStatus;
    if (!isKnownServer(to.owner)) return mmsBadOwner;
    if (const MmsRc rc = MmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{to.library};
    if (const MmsRc rc = MmsFetchLibrary(txn, library)) return rc;
    LibVolume row{to.library, to.volume};
    const int found = libVolumes.fetch(txn, row);
    if (found == tbNotFound) return mmsVolumeIsNotThere;
    if (found) return MmsTableRc(HERE, found, DIAG_TB_FETCH, libVolumes);
    if ((row.status == LibVolumeStatus::cleaner) != (to.status == LibVolumeStatus::cleaner)) return mmsNotForType;
    row.status = *to.status;
    row.lastUse = 0;
    row.owner.reset();
    if (!to.owner.empty() && to.owner != admGetServerName()) row.owner = to.owner;
    if (to.cleanings && row.useData.size() >= 8) putBe32(row.useData.data() + 4, *to.cleanings);
    return MmsTableRc(HERE, libVolumes.replace(txn, row), DIAG_TB_UPDATE, libVolumes);
}

static AdmRc updateLibVolume(admCmdDesc& cmd)
{
    Update to;
    if (const AdmRc rc = readUpdate(cmd, to)) return rc;
    if (const AdmRc rc = admDemandStorage(cmd)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const MmsRc rc = update(change, to))
            return pvrCmdReportRc(cmd, rc, {.library = to.library, .volume = to.volume});
        change.tell(MMS_LIBVOL_UPDATED, to.volume, to.library);
        return RC_OK;
    });
}

// ---- What people do here -------------------------------------------------------------------------------------------

static AdmRc refuse(admCmdDesc& cmd)
{
    static constexpr std::size_t nameAt = 2;
    if (cmd.tokens.size() <= nameAt || cmd.tokens[nameAt].isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (const AdmRc rc = admDemandStorage(cmd)) return rc;
    const std::string library = strUpper(cmd.tokens[nameAt].text);
    return pvrCmdReportRc(cmd, MmsFindLibDesc(library) ? mmsNotForType : mmsNoLibrary, {.library = library});
}

static constexpr AdmCommandRow rows[] = {{"QUERY LIBVOLUME", queryLibVolume}, {"UPDATE LIBVOLUME", updateLibVolume},
                                         {"CHECKIN LIBVOLUME", refuse},       {"CHECKOUT LIBVOLUME", refuse},
                                         {"LABEL LIBVOLUME", refuse},         {"AUDIT LIBRARY", refuse}};
static const bool areRegistered = (admRegisterCommands(rows), true);

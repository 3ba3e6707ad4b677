// The volumes in libraries: QUERY and UPDATE LIBVOLUME, and the table LIBVOLUMES.
#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/devices/inlibraries.h"
#include "admin/devices/librarycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsshared.h"
#include "device/pvr.h"
#include "kernel/bytes.h"
#include "messages/command.h"
#include "messages/device.h"

// Shows the volumes in libraries, as command output and as an SQL table, and changes a volume's
// status, owner or count of cleanings. Both displays draw on the same small functions, which
// return an empty or null result for a value that is missing. An update is first read and checked
// as text, then carried out in one transaction under a lock and a reservation of the volume. Work
// that must wait for the outcome is registered to run when the transaction ends.
static constexpr std::size_t longestName = 1024;

// ---- QUERY LIBVOLUME -----------------------------------------------------------------------------------------------

static Cell status(const LibVolume& volume)
{
    // The medium is tested before the cleaner status, so on optical and WORM media the answer is
    // either scratch or private. The cleaner text is reached for other media.
    const bool isScratch = volume.status == LibVolumeStatus::scratch;
    if (volume.mediaCode == mmsOpticalMedium)
        return isScratch ? RESP_VOLSTAT_OPTICAL_SCRATCH : RESP_VOLSTAT_OPTICAL_PRIVATE;
    if (volume.mediaCode == mmsWormMedium) return isScratch ? RESP_VOLSTAT_WORM_SCRATCH : RESP_VOLSTAT_WORM_PRIVATE;
    if (volume.status == LibVolumeStatus::cleaner) return RESP_VOLSTAT_CLEANER;
    return isScratch ? RESP_VOLSTAT_SCRATCH : RESP_VOLSTAT_PRIVATE;
}

static std::optional<std::string> owner(const LibVolume& volume)
{
    const LibraryPointer library = mmsFindLibDesc(volume.library);
    // Owners are shown for private volumes of shared libraries. If no owner is stored, the volume
    // belongs to this server; update leaves its own name out of the row for that reason.
    if (!library || !library->isShared.value_or(0) || volume.status != LibVolumeStatus::inPrivate) return {};
    return volume.owner.value_or(admGetServerName());
}

static const char* lastUse(const LibVolume& volume)
{
    switch (volume.lastUse) {
    case 0:
        // Null means no recorded use and becomes an empty cell or an SQL null, while codes without
        // a case are shown as data.
        return nullptr;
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

static std::optional<std::uint32_t> homeElement(const LibVolume& volume)
{
    // The element is in the first two bytes, low byte first: 01 10 gives 0x1001, or 4097. Shorter
    // data has no element, and reading it would go past its end.
    if (volume.libraryData.size() < 2) return {};
    return le16(volume.libraryData.data());
}

static std::optional<std::uint32_t> cleaningsLeft(const LibVolume& volume)
{
    // The count fills bytes 4 to 7, low byte first, so 8 bytes must be there. The bytes 32 00 00
    // 00 in hexadecimal mean 50. An update writes to the same place.
    if (volume.useData.size() < 8) return {};
    return le32(volume.useData.data() + 4);
}

static const char* deviceType(const LibVolume& volume)
{
    // The 0 merely lets the lookup run for an unset type; the next line then returns null,
    // whatever was found for 0.
    const PvrTypeRow* const type = pvrTypeOf({.type = static_cast<DeviceType>(volume.deviceType.value_or(0))});
    return volume.deviceType && type ? type->name : nullptr;
}

static std::optional<std::string> mediaType(const LibVolume& volume)
{
    if (!volume.mediaType) return {};
    return mmsGetMediaTypeName(*volume.mediaType);
}

template <auto get> static Cell cell(const LibVolume& volume) { return admOrNone(get(volume)); }
template <auto get> static Cell text(const LibVolume& volume)
{
    // Null is turned into an empty cell here, so no cell is made from a null pointer.
    const char* const value = get(volume);
    return value ? Cell(value) : Cell();
}

static constexpr AdmColumn<LibVolume> columns[] = {
    {{HD_LIBRARY, 12}, inAll, [](const LibVolume& v) -> Cell { return v.library; }},
    {{HD_LIBVOL_NAME, 12}, inAll, [](const LibVolume& v) -> Cell { return v.name; }},
    {{HD_LIBVOL_STATUS, 16}, inAll, status},
    {{HD_OWNER, 10}, inAll, cell<owner>},
    {{HD_LIBVOL_LASTUSE, 9}, inAll, text<lastUse>},
    {{HD_LIBVOL_HOMEELEM, 7, alignRight}, inAll, cell<homeElement>},
    {{HD_PVR_DEVTYPE, 9}, inAll, text<deviceType>},
    {{HD_CLEANINGS_LEFT, 9, alignRight}, inLong, cell<cleaningsLeft>},
    {{HD_KVS_MEDIATYPE, 16}, inLong, cell<mediaType>}};

static AdmRc queryLibVolume(AdmCmdDesc& cmd)
{
    // The columns work on the stored row itself, so the conversion step is the identity.
    return admQueryInLibraries<LibVolume>(cmd, libVolumes, columns, std::identity());
}

// ---- UPDATE LIBVOLUME ----------------------------------------------------------------------------------------------

namespace
{
// An empty optional or string means that the operand was not given. The status has to be given,
// which readUpdate enforces, so update may use it without a test.
struct Update {
    std::string library{}, volume{}, owner{};
    std::optional<LibVolumeStatus> status{};
    std::optional<std::uint32_t> cleanings{};
};
} // namespace

static AdmRc readUpdate(AdmCmdDesc& cmd, Update& to)
{
    using Status = LibVolumeStatus;
    const AdmValue aStatus = aWord<Status>(
        to.status,
        {{"PRIVATE", 3, Status::inPrivate}, {"SCRATCH", 3, Status::scratch}, {"CLEANER", 3, Status::cleaner}});
    if (const AdmRc rc = admOperands(
            cmd, 2, {aName(to.library, mmsLongestName), aName(to.volume, longestName)},
            {{"STATUS", aStatus}, {"CLEANINGS", aNumber(to.cleanings, 0, 1000)}, {"OWNER", aName(to.owner)}}))
        return rc;
    if (!to.status) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_STATUS);
    // A count of 0 is accepted here, whereas a checkin asks for at least 1.
    if (to.status == Status::cleaner && !to.cleanings) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_CLEANINGS);
    // A scratch volume has no owner, so the two operands contradict each other.
    if (to.status == Status::scratch && !to.owner.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "OWNER");
    return RC_OK;
}

// Changes a volume's owner. Refused if a database restore has lost the owner, since another server may use the volume.
static MmsRc changeOwner(TmTxnDesc* txn, const Update& to)
{
    std::string recorded;
    if (const MmsRc rc = mmsFindRemoteOwner(txn, to.volume, recorded)) return rc;
    // A single blank marks the lost owner. It differs from an empty string, which lets the change
    // go on.
    return recorded == " " ? mmsOwnerRefused : mmsChangeOwner(txn, to.volume, to.owner);
}

// Works within the caller's transaction, so the change of owner and the new row belong together.
// The row is read after the lock is taken and replaced while it is held; reading it earlier could
// overwrite a change made in between.
static MmsRc update(TmTxnDesc* txn, const Update& to)
{
    if (!admCanOwnVolumes(to.owner)) return mmsBadOwner;
    if (const MmsRc rc = mmsCheckStatus(txn, to.volume, *to.status, {})) return rc;
    if (!to.owner.empty())
        if (const MmsRc rc = changeOwner(txn, to)) return rc;
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{to.library};
    if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
    LibVolume row{to.library, to.volume};
    const TbRc missing = libVolumes.fetch(txn, row);
    // Kept apart from other table errors, so that a wrong name gets its own answer.
    if (missing == tbNotFound) return mmsVolumeIsNotThere;
    if (missing) return mmsTableRc(HERE, missing);
    // Shared, because the function registered below runs after this one has returned and must
    // still find the reservation. It releases it whether the transaction commits or aborts.
    const auto reservation = std::make_shared<MmsVolReservation>(); // keeps the volume from being moved
    if (const MmsRc rc = reservation->obtain(to.library, to.volume, MmsVolumeUse::update)) return rc;
    if (!mmsAtEnd(txn, [reservation](bool) { reservation->release(); })) return mmsInternal;
    std::string recorded;
    // Read again, since changeOwner may have set a new owner in the meantime.
    if (const MmsRc rc = mmsFindRemoteOwner(txn, to.volume, recorded)) return rc;
    // A cleaner stays a cleaner and a data volume stays one. Private to scratch passes, as does a
    // new count for a cleaner; scratch to cleaner is refused.
    if ((row.status == LibVolumeStatus::cleaner) != (to.status == LibVolumeStatus::cleaner)) return mmsNotForType;
    // Compared before the status in the row is overwritten, or no change could be seen.
    const bool isChanged = row.status != to.status;
    mmsMakeScratch(row);
    row.status = *to.status;
    // The recorded owner goes before the one in the command. This server's name is not stored,
    // since a missing owner already stands for it.
    const std::string& owner = recorded.empty() ? to.owner : recorded;
    if (!owner.empty() && owner != admGetServerName()) row.owner = owner;
    if (to.cleanings && row.useData.size() >= 8) putLe32(row.useData.data() + 4, *to.cleanings);
    // Holds a copy of the finished row, as the local one is gone by the time it runs. After an
    // abort nothing is done, because the new status did not take effect.
    const auto follow = [row](bool aborts) {
        if (!aborts) mmsFollowStatus(row);
    };
    if (isChanged && !mmsAtEnd(txn, follow)) return mmsInternal;
    return mmsTableRc(HERE, libVolumes.replace(txn, row));
}

static AdmRc updateLibVolume(AdmCmdDesc& cmd)
{
    Update to;
    if (const AdmRc rc = readUpdate(cmd, to)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        // The result codes are turned into an answer here, with the names that the message may
        // need.
        const MmsRc rc = update(change, to);
        if (rc) return pvrCmdReportRc(cmd, rc, {.library = to.library, .volume = to.volume, .owner = to.owner});
        change.tell(MMS_LIBVOL_UPDATED, to.volume, to.library);
        return RC_OK;
    });
}

static const AdmCommands commands{{"QUERY LIBVOLUME", queryLibVolume}, {"UPDATE LIBVOLUME", updateLibVolume}};

// ---- LIBVOLUMES ----------------------------------------------------------------------------------------------------

static std::string statusWord(const LibVolume& volume)
{
    // A cleaner starts as "Private" and gets its own word in the last line, so on optical or WORM
    // media it reads "Private(Optical)" or "Private(Worm)".
    const char* const word = volume.status == LibVolumeStatus::scratch ? "Scratch" : "Private";
    if (volume.mediaCode == mmsOpticalMedium) return word + std::string("(Optical)");
    if (volume.mediaCode == mmsWormMedium) return word + std::string("(Worm)");
    return volume.status == LibVolumeStatus::cleaner ? "Cleaner" : word;
}

template <const char* (*get)(const LibVolume&)> static std::optional<std::string> orNull(const LibVolume& volume)
{
    const char* const value = get(volume);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

int sqlDeclareLibVolumes(SqlDb& db)
{
    static const SqlRecords<LibVolume> all{"LIBVOLUMES",
                                           libVolumes,
                                           {{"LIBRARY_NAME", &LibVolume::library},
                                            {"VOLUME_NAME", &LibVolume::name},
                                            {"STATUS", statusWord},
                                            {"OWNER", owner},
                                            {"LAST_USE", orNull<lastUse>},
                                            {"HOME_ELEMENT", homeElement},
                                            {"CLEANINGS_LEFT", cleaningsLeft},
                                            {"DEVTYPE", orNull<deviceType>},
                                            {"MEDIATYPE", mediaType}}};
    return all.declare(db);
}

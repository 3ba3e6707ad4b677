// SCSI libraries and their drives as they are defined. A drive belongs to one element of the changer, which is found by
// the drive's serial number if the library knows that.
#include "device/mms/scsi/scsilibrary.h"
#include "device/scsi/tapeformats.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr const char* libraryKeywords[] = {"SHARED",    "WWN",         "SERIAL",
                                                  "AUTOLABEL", "RESETDRIVES", "RELABELSCRATCH"};
static constexpr const char* driveKeywords[] = {"ELEMENT",         "ONLINE", "CLEANFREQUENCY",
                                                "CLEARDRIVEOWNER", "WWN",    "SERIAL"};

static MmsRc completeLibrary(Library& library, const char*&)
{
    if (!library.autoLabel) library.autoLabel = AutoLabel::no;
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

// ---- Elements of drives --------------------------------------------------------------------------------------------

static bool tellsSerials(const std::vector<Element>& drives)
{
    return std::any_of(drives.begin(), drives.end(), [](const Element& one) { return !one.serial.empty(); });
}

// Without an element it is the only one there is, or the path to the drive will tell.
static MmsRc checkDrive(Drive& drive, const char*& keyword)
{
    ScsiElements elements;
    if (elements.read(drive.library)) return mmsNothingFits;
    const std::vector<Element> all = elements.of(ElementKind::drive);
    keyword = "ELEMENT";
    if (drive.element) {
        const Element* const given = elements.at(*drive.element);
        return given && given->kind == ElementKind::drive ? mmsOk : mmsBadDriveAttribute;
    }
    if (all.size() == 1) drive.element = all.front().address;
    return drive.element || tellsSerials(all) ? mmsOk : mmsBadDriveAttribute;
}

static MmsRc identifyDrive(Drive& drive, const std::string& device)
{
    DeviceIdentity identity;
    if (scsiIdentify(device, identity) || identity.serial.empty()) return mmsOk;
    const std::string known = drive.serial.value_or("");
    if (!known.empty() && known != identity.serial) return mmsOtherDrive;
    if (known.empty()) outMsgf(MMS_DRIVE_SERIAL_NUM_IS_UPDATED, drive.name, known, identity.serial);
    drive.serial = identity.serial;
    if (drive.wwn.value_or("").empty()) drive.wwn = identity.wwn;
    const TapeModel can = tapeModelOf(identity.model);
    drive.readFormats = can.readFormats;
    drive.writeFormats = can.writeFormats;
    ScsiElements elements;
    if (elements.read(drive.library) || !tellsSerials(elements.of(ElementKind::drive))) return mmsOk;
    Drive bySerial = drive;
    bySerial.element.reset();
    const Element* const found = elements.of(bySerial);
    if (!found) return mmsNoElement;
    if (drive.element && *drive.element != found->address) return mmsOtherElement;
    drive.element = found->address;
    return mmsOk;
}

static MmsRc identifyLibrary(Library& library, const std::string& device)
{
    static constexpr int changer = 8;
    DeviceIdentity identity;
    if (scsiIdentify(device.substr(0, device.find(',')), identity) || identity.type != changer)
        return mmsLibraryIoError;
    if (library.wwn.value_or("").empty()) library.wwn = identity.wwn;
    const std::string known = library.serial.value_or("");
    if (identity.serial.empty() || known == identity.serial) return mmsOk;
    if (!known.empty()) return mmsOtherLibrary;
    outMsgf(MMS_LIB_SERIAL_NUM_IS_UPDATED, library.name, known, identity.serial);
    library.serial = identity.serial;
    return mmsOk;
}

// ---- What it consists of -------------------------------------------------------------------------------------------

static const char* useOf(const Element& at, bool isHome)
{
    static constexpr std::uint32_t isBroken = 4, isUnsure = 1, isUnreachable = 0x1000000;
    if (ScsiIsCleaner(at)) return "CLEANR";
    if ((at.abnormal & (isBroken | isUnreachable)) || !at.isAccessible) return "UNAVBL";
    if (at.abnormal & (isUnsure | abnormalUnknown)) return "UNKNWN";
    return isHome ? "ALLOCD" : at.isFull ? "FULL" : "EMPTY";
}

static MmsRc listElements(const std::string& library, std::vector<MmsElement>& elements)
{
    static constexpr MmsElementKind kinds[] = {MmsElementKind::robot, MmsElementKind::robot, MmsElementKind::slot,
                                               MmsElementKind::port, MmsElementKind::drive};
    ScsiElements now;
    std::set<std::uint16_t> homes;
    if (const MmsRc rc = now.read(library)) return rc;
    if (const MmsRc rc = ScsiListHomes(library, homes)) return rc;
    for (const Element& at : now.all) {
        MmsElement one{kinds[static_cast<std::size_t>(at.kind)],
                       at.address,
                       useOf(at, homes.contains(at.address)),
                       at.barcode,
                       at.serial,
                       at.wasPutByOperator,
                       at.isAccessible};
        if (at.mediaType >= 0) one.mediaType = static_cast<std::uint32_t>(at.mediaType);
        elements.push_back(std::move(one));
    }
    return mmsOk;
}

static MmsRc scan(MmsAudit& request)
{
    ScsiActivity activity;
    ScsiElements elements;
    if (const MmsRc rc = activity.begin(request.library, ScsiWork::search, request.isUnwanted)) return rc;
    return elements.read(request.library, ScsiElements::Anew::all);
}

// ---- The start of the server ---------------------------------------------------------------------------------------

static void start(const std::string& library)
{
    static constexpr int most = 2, minutes = 2;
    static constexpr std::uint32_t pauseMs = 1000, pauses = 120;
    for (int i = 1;; i++) {
        ScsiActivity activity; // the first one makes the library ready
        const MmsRc rc = activity.begin(library, ScsiWork::dismount, [] { return pkDelayThread(1); });
        if (!rc) return outMsgf(MMS_SCSI_INIT_DONE, library);
        if (rc == mmsCancelled) return;
        if (i == most || rc == mmsLibraryOffline) return outMsgf(MMS_SCSI_INIT_QUIT, library);
        outMsgf(MMS_SCSI_INIT_FAILURE, library, minutes);
        for (std::uint32_t second = 0; second < pauses; second++)
            if (pkDelayThread(pauseMs)) return;
    }
}

const MmsTypeRow mmsScsiType{.type = LibraryType::scsi,
                             .name = "SCSI",
                             .least = 4,
                             .isBuilt = true,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeLibrary = completeLibrary,
                             .checkDrive = checkDrive,
                             .identifyDrive = identifyDrive,
                             .identifyLibrary = identifyLibrary,
                             .mount = ScsiMountVolume,
                             .dismount = ScsiDismountVolume,
                             .deleteVolume = ScsiDeleteVolume,
                             .isRobotic = true,
                             .checkIn = ScsiCheckinVolumes,
                             .checkOut = ScsiCheckoutVolume,
                             .label = ScsiLabelVolume,
                             .audit = ScsiAuditLibrary,
                             .scan = scan,
                             .listElements = listElements,
                             .clean = ScsiCleanDriveRequest,
                             .start = start};

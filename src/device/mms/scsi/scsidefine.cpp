// SCSI libraries and their drives as they are defined. A drive belongs to one element of the changer, which is found by
// the drive's serial number if the library knows that.
#include "device/mms/scsi/scsilibrary.h"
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
    if (elements.read(drive.library)) return mmsLibraryOffline;
    const std::vector<Element> all = elements.of(ElementKind::drive);
    keyword = "ELEMENT";
    if (drive.element) {
        const Element* const given = elements.at(*drive.element);
        return given && given->kind == ElementKind::drive ? mmsOk : mmsBadDriveAttribute;
    }
    if (all.size() == 1) drive.element = all.front().address;
    return drive.element || tellsSerials(all) ? mmsOk : mmsBadDriveAttribute;
}

static void locateDrive(const std::string& library, MmsDevice& device)
{
    ScsiElements elements;
    const std::string& serial = device.identity.serial;
    if (serial.empty() || elements.read(library) || !tellsSerials(elements.of(ElementKind::drive))) return;
    const Element* const found = elements.of(Drive{.library = library, .serial = serial});
    device.isElsewhere = !found;
    if (found) device.element = found->address;
}

static MmsRc identifyDrive(Drive& drive, const MmsDevice& device)
{
    if (const MmsRc rc = MmsIdentifyTape(drive, device)) return rc == mmsDriveAway ? mmsOk : rc;
    if (device.isElsewhere) return mmsNoElement;
    if (drive.element && device.element && drive.element != device.element) return mmsOtherElement;
    if (device.element) drive.element = device.element;
    return mmsOk;
}

static MmsRc identifyLibrary(Library& library, const MmsDevice& device)
{
    static constexpr int changer = 8;
    const DeviceIdentity& identity = device.identity;
    if (identity.type != changer) return mmsLibraryIoError;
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
    MmsActivity activity;
    ScsiElements elements;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::search, request.isUnwanted)) return rc;
    return elements.read(request.library, ScsiElements::Anew::all);
}

static void start(const std::string& library)
{
    MmsStartLibrary(library, MMS_SCSI_INIT_DONE, MMS_SCSI_INIT_FAILURE, MMS_SCSI_INIT_QUIT);
}

const MmsTypeRow mmsScsiType{.type = LibraryType::scsi,
                             .name = "SCSI",
                             .least = 4,
                             .isBuilt = true,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeLibrary = completeLibrary,
                             .checkDrive = checkDrive,
                             .locateDrive = locateDrive,
                             .identifyDrive = identifyDrive,
                             .identifyLibrary = identifyLibrary,
                             .prepare = ScsiPrepareLibrary,
                             .robot = ScsiMakeRobot,
                             .mount = MmsMountByRobot,
                             .dismount = MmsDismountByRobot,
                             .countMounted = MmsCountMounted,
                             .deleteVolume = MmsGiveUpVolume,
                             .accessSide = MmsTurnByRobot,
                             .relabel = ScsiRelabelScratch,
                             .isRobotic = true,
                             .checkIn = ScsiCheckinVolumes,
                             .checkOut = ScsiCheckoutVolume,
                             .label = ScsiLabelVolume,
                             .audit = ScsiAuditLibrary,
                             .scan = scan,
                             .listElements = listElements,
                             .clean = ScsiCleanDriveRequest,
                             .start = start};

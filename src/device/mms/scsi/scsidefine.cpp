// The definition of SCSI libraries and their drives.
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr const char* libraryKeywords[] = {"SHARED",    "WWN",         "SERIAL",
                                                  "AUTOLABEL", "RESETDRIVES", "RELABELSCRATCH"};
static constexpr const char* driveKeywords[] = {"ELEMENT",         "ONLINE", "CLEANFREQUENCY",
                                                "CLEARDRIVEOWNER", "WWN",    "SERIAL"};

// Fills the attributes that the definition left open and never overrides a given one. This step
// has no failure of its own.
static MmsRc completeLibrary(Library& library, const char*&)
{
    if (!library.autoLabel) library.autoLabel = AutoLabel::no;
    // RESETDRIVES follows SHARED: a shared library without RESETDRIVES gets 1. One where both are
    // missing gets 0, since an unset SHARED counts as 0.
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

// ---- Elements of drives --------------------------------------------------------------------------------------------

static MmsRc listDrives(const std::string& library, std::vector<MmsDriveElement>& drives)
{
    ScsiElements elements;
    // Whatever the reason of the failed read, the caller learns only that the library is offline.
    if (elements.read(library) != mmsOk) return mmsLibraryOffline;
    for (const Element& one : elements.of(ElementKind::drive)) drives.push_back({one.address, one.serial});
    return mmsOk;
}

// One element with a serial number is enough for the answer true. Both checkDrive and
// identifyDrive rely on it to decide whether drives can be told apart without ELEMENT.
static bool tellsSerials(const std::vector<MmsDriveElement>& drives)
{
    return std::any_of(drives.begin(), drives.end(), [](const MmsDriveElement& one) { return !one.serial.empty(); });
}

// Accepts a given ELEMENT only if the library has a drive at that address. Without ELEMENT, the
// drive must be the only one, or serial numbers must be there for identifyDrive to find the
// address later. Two drives without serial numbers and no ELEMENT give mmsBadDriveAttribute.
static MmsRc checkDrive(const Drive& drive, const std::vector<MmsDriveElement>& drives, const char*& keyword)
{
    const auto isGiven = [&drive](const MmsDriveElement& one) { return one.address == drive.element; };
    // Set before the check, so it names ELEMENT even when the result is mmsOk; it has a meaning
    // only with an error.
    keyword = "ELEMENT";
    const bool isKnown =
        drive.element ? std::any_of(drives.begin(), drives.end(), isGiven) : drives.size() == 1 || tellsSerials(drives);
    return isKnown ? mmsOk : mmsBadDriveAttribute;
}

// Finds the element of a drive by comparing the serial number that the device tells with those
// that the library tells.
static MmsRc identifyDrive(Drive& drive, const MmsDevice& device)
{
    // A drive that is away cannot be identified now. It is accepted with its element as defined,
    // or still unset.
    if (const MmsRc rc = mmsIdentifyTape(drive, device)) return rc == mmsDriveAway ? mmsOk : rc;
    // Without serial numbers from the library there is nothing to compare, and the defined element
    // stands as it is.
    if (!tellsSerials(device.drives)) return mmsOk;
    const auto found = std::find_if(device.drives.begin(), device.drives.end(), [&](const MmsDriveElement& one) {
        // Only the end has to match, so the library may put other characters first: a drive that
        // tells 1234 is found at an element that tells AB1234.
        return one.serial.ends_with(device.identity.serial);
    });
    if (found == device.drives.end()) return mmsNoElement;
    // An element that was given explicitly is never replaced here. A contradiction is an error,
    // and only a missing element is filled in.
    if (drive.element && drive.element != found->address) return mmsOtherElement;
    drive.element = found->address;
    return mmsOk;
}

// Checks that the device is a changer and the same library as before. A missing WWN is taken from
// the device, but a known one is neither compared nor replaced.
static MmsRc identifyLibrary(Library& library, const MmsDevice& device)
{
    static constexpr int changer = 8;
    const DeviceIdentity& identity = device.identity;
    if (identity.type != changer) return mmsLibraryIoError;
    if (library.wwn.value_or("").empty()) library.wwn = identity.wwn;
    const std::string known = library.serial.value_or("");
    // A device without a serial number passes, since it cannot contradict the definition.
    if (identity.serial.empty() || known == identity.serial) return mmsOk;
    // From here on, the device has told a number that differs from the row. If the row had one,
    // this is another library; if it had none, the number is adopted and reported.
    if (!known.empty()) return mmsOtherLibrary;
    outMsgf(MMS_LIB_SERIAL_NUM_IS_UPDATED, library.name, identity.serial);
    library.serial = identity.serial;
    return mmsOk;
}

// ---- Elements of libraries -----------------------------------------------------------------------------------------

static const char* useOf(const Element& at, bool isHome)
{
    // The order of the tests below is their priority. If the bits 4 and 1 are both set, the result
    // is UNAVBL, because the broken bit is tested first.
    static constexpr std::uint32_t isBroken = 4, isUnsure = 1, isUnreachable = 0x1000000;
    if (scsiIsCleaner(at)) return "CLEANR";
    if ((at.abnormal & (isBroken | isUnreachable)) || !at.isAccessible) return "UNAVBL";
    if (at.abnormal & (isUnsure | abnormalUnknown)) return "UNKNWN";
    // A home slot is ALLOCD whether it is full or not, so it does not look free while its
    // cartridge is in a drive.
    return isHome ? "ALLOCD" : at.isFull ? "FULL" : "EMPTY";
}

static MmsRc listElements(const std::string& library, std::vector<MmsElement>& elements)
{
    // Indexed by the number of the ElementKind, so the order must follow that enumeration. Its
    // first two kinds are both shown as robots.
    static constexpr MmsElementKind kinds[] = {MmsElementKind::robot, MmsElementKind::robot, MmsElementKind::slot,
                                               MmsElementKind::port, MmsElementKind::drive};
    ScsiElements now;
    std::set<std::uint16_t> homes;
    if (const MmsRc rc = now.read(library)) return rc;
    // The homes come from the rows of volumes and not from the changer; useOf needs them to tell
    // ALLOCD from FULL and EMPTY.
    if (const MmsRc rc = scsiListHomes(library, homes)) return rc;
    for (const Element& at : now.all) {
        MmsElement one{kinds[static_cast<std::size_t>(at.kind)],
                       at.address,
                       useOf(at, homes.contains(at.address)),
                       at.barcode,
                       at.serial,
                       at.wasPutByOperator,
                       at.isAccessible};
        // A negative media type means that none is known. Converting it to unsigned would make a
        // huge number, so the field stays unset.
        if (at.mediaType >= 0) one.mediaType = static_cast<std::uint32_t>(at.mediaType);
        elements.push_back(std::move(one));
    }
    return mmsOk;
}

// The elements that are read here are dropped: the request is done by the reading itself, with
// Anew::all. The activity is a local, so it lasts until the reading is over.
static MmsRc scan(MmsAudit& request)
{
    MmsActivity activity;
    ScsiElements elements;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::search)) return rc;
    return elements.read(request.library, ScsiElements::Anew::all);
}

// The functions that are static in this file are reached only through this row. The initializers
// must stay in the order in which MmsTypeRow declares its members, or the row does not compile.
const MmsTypeRow mmsScsiType{.type = LibraryType::scsi,
                             .name = "SCSI",
                             .least = 4,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeLibrary = completeLibrary,
                             .listDrives = listDrives,
                             .checkDrive = checkDrive,
                             .identifyDrive = identifyDrive,
                             .identifyLibrary = identifyLibrary,
                             .prepare = scsiPrepareLibrary,
                             .robot = scsiMakeRobot,
                             .mount = mmsMountByRobot,
                             .dismount = mmsDismountByRobot,
                             .countMounted = mmsCountMounted,
                             .deleteVolume = mmsGiveUpVolume,
                             .accessSide = mmsTurnByRobot,
                             .relabel = scsiRelabelScratch,
                             .checkIn = scsiCheckinVolumes,
                             .checkOut = scsiCheckoutVolume,
                             .label = scsiLabelVolume,
                             .audit = scsiAuditLibrary,
                             .scan = scan,
                             .listElements = listElements,
                             .clean = scsiCleanDriveRequest,
                             .start = mmsStart<MMS_SCSI_INIT_DONE, MMS_SCSI_INIT_FAILURE, MMS_SCSI_INIT_QUIT>};

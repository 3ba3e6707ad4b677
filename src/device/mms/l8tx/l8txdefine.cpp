// The definition of L8TX libraries, and the meaning of their categories.
#include "device/mms/l8tx/l8txlibrary.h"
#include "device/mms/mmsmounted.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr const char* libraryKeywords[] = {"SCRATCHCATEGORY", "PRIVATECATEGORY", "WORMSCRATCHCATEGORY",
                                                  "SHARED",          "AUTOLABEL",       "RESETDRIVES"};
static constexpr const char* driveKeywords[] = {"ONLINE", "CLEARDRIVEOWNER", "WWN", "SERIAL"};

// Defaults are filled in before the check, so a default can collide with a category that the
// definition names. `keyword` is set only on failure and then names the attribute at fault.
static MmsRc completeLibrary(Library& library, const char*& keyword)
{
    static constexpr std::uint32_t usualScratch = 301, usualPrivate = 300;
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    if (!library.scratchCategory) library.scratchCategory = usualScratch;
    if (!library.privateCategory) library.privateCategory = usualPrivate;
    // Without a word of its own, the library resets its drives exactly when it is shared. A
    // missing SHARED counts as 0.
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    const bool isSame = library.scratchCategory == library.privateCategory;
    // 0 stands for a library without a WORM category and so cannot collide with the others.
    const std::uint32_t worm = library.wormScratchCategory.value_or(0);
    // The category that still has its usual value is not blamed. With SCRATCHCATEGORY=300 alone,
    // both are 300 and SCRATCHCATEGORY is named; with PRIVATECATEGORY=301 alone, both are 301 and
    // PRIVATECATEGORY is named.
    if (isSame) keyword = library.scratchCategory == usualScratch ? "PRIVATECATEGORY" : "SCRATCHCATEGORY";
    const bool isWormSame = worm && (worm == library.scratchCategory || worm == library.privateCategory);
    if (!isSame && isWormSame) keyword = "WORMSCRATCHCATEGORY";
    return isSame || isWormSame ? mmsBadAttribute : mmsOk;
}

// Refuses to change a category that may contain volumes.
static MmsRc checkUpdate(const Library& old, const Library& changed, const char*& keyword)
{
    // The first difference decides which keyword is named. A WORM category may be added where
    // there was none, because flagCategoryOf has not given it to volumes yet. Once set, it can be
    // neither changed nor removed.
    if (old.scratchCategory != changed.scratchCategory)
        keyword = "SCRATCHCATEGORY";
    else if (old.privateCategory != changed.privateCategory)
        keyword = "PRIVATECATEGORY";
    else if (old.wormScratchCategory.value_or(0) && old.wormScratchCategory != changed.wormScratchCategory)
        keyword = "WORMSCRATCHCATEGORY";
    else
        return mmsOk;
    return mmsFixedAttribute;
}

static MmsRc identifyLibrary(Library& library, const MmsDevice& device)
{
    return flagValidateControlPoint(library.name, device.name);
}

static MmsRc identifyDrive(Drive& drive, const MmsDevice& device)
{
    const auto type = static_cast<DeviceType>(drive.deviceType);
    // A type that is still unknown passes. A known one must fit the library, or the device is not
    // even asked.
    if (drive.deviceType != mmsUnknownDevice && type != DeviceType::k7x4 && type != DeviceType::k7x6)
        return mmsWrongDeviceType;
    const MmsRc rc = mmsIdentifyTape(drive, device);
    // A drive that is away at the moment can still be defined, since another system may be using
    // it.
    return rc == mmsDriveAway ? mmsOk : rc;
}

// ---- Categories ----------------------------------------------------------------------------------------------------

std::uint16_t flagCategoryOf(const Library& library, LibVolumeStatus status, bool isWorm)
{
    const std::uint32_t worm = library.wormScratchCategory.value_or(0), scratch = library.scratchCategory.value_or(0);
    // The medium matters only for scratch volumes. With private 300, scratch 301 and WORM 302, a
    // scratch WORM volume gets 302 and a private one 300. Without a WORM category, the scratch
    // WORM volume gets 301 like the others.
    const std::uint32_t category = status != LibVolumeStatus::scratch ? library.privateCategory.value_or(0)
                                   : isWorm && worm                   ? worm
                                                                      : scratch;
    return static_cast<std::uint16_t>(category);
}

bool flagIsOwn(const Library& library, std::uint16_t category)
{
    // The test for 0 comes first because a WORM category of 0 means that there is none; without
    // it, a volume in category 0 would count as the library's own.
    return category && (category == library.scratchCategory || category == library.privateCategory ||
                        category == library.wormScratchCategory);
}

// Sets the volume's category by its status, unless the volume belongs to another system.
static void follow(LibVolume row)
{
    const LibraryPointer library = mmsFindLibDesc(row.library);
    // This runs some time after the change, so library and volume are looked up again. If either
    // is gone, there is nothing left to set.
    if (!library || mmsFindLibVolume(row) != mmsOk) return;
    const std::uint16_t category = flagCategoryOf(*library, row.status, row.mediaCode == mmsWormMedium);
    L8txVolume now{row.name};
    // If the query fails, the volume is not taken for another system's, and the attempt below
    // decides. Categories from 0xFF00 up, such as l8txInserted, name no owner. In a library with
    // 300 and 301, a volume in 400 belongs to others and keeps its category.
    const bool isOthers = flagQueryVolumeData(row.library, now) == mmsOk && now.category < l8txInserted &&
                          !flagIsOwn(*library, now.category);
    // The request does not wait for a busy library. Whatever keeps the two sides apart ends in the
    // message, as no caller is left to take a result.
    if (isOthers || flagSetVolumeCategory(row.library, row.name, category, false) != mmsOk)
        outMsgf(MMS_LIB_AUDIT_NEEDED, row.library);
}

void flagFollowStatus(const LibVolume& row)
{
    // The row is captured by value, because the caller's row may be gone when the work runs.
    mmsDoLater([row] { follow(row); });
}

// ---- The type ------------------------------------------------------------------------------------------------------

const MmsTypeRow mmsL8txType{.type = LibraryType::l8tx,
                             .name = "L8TX",
                             .least = 4,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeLibrary = completeLibrary,
                             .checkUpdate = checkUpdate,
                             .identifyDrive = identifyDrive,
                             .identifyLibrary = identifyLibrary,
                             .prepare = flagInitializeLibrary,
                             .robot = flagRobot,
                             .mount = mmsMountByRobot,
                             .dismount = mmsDismountByRobot,
                             .countMounted = mmsCountMounted,
                             .deleteVolume = mmsGiveUpVolume,
                             .followStatus = flagFollowStatus,
                             .namesVolumes = true,
                             .checkIn = flagCheckinVolumes,
                             .checkOut = flagCheckoutVolume,
                             .label = flagLabelVolume,
                             .audit = flagAuditLibrary,
                             .start = mmsStart<MMS_LIB_INIT_DONE, MMS_LIB_INIT_RETRY, MMS_LIB_INIT_QUIT>,
                             .show = flagShowDrive};

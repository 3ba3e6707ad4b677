// MANUAL libraries: drives that people load by hand.
#include "device/mms/mms.h"

static constexpr const char* libraryKeywords[] = {"AUTOLABEL", "RESETDRIVES"};
static constexpr const char* driveKeywords[] = {"ONLINE", "CLEANFREQUENCY", "WWN", "SERIAL"};

static MmsRc completeLibrary(Library& library, const char*&)
{
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

const MmsTypeRow mmsManualType{.type = LibraryType::manual,
                               .name = "MANUAL",
                               .least = 3,
                               .isBuilt = true,
                               .libraryKeywords = libraryKeywords,
                               .driveKeywords = driveKeywords,
                               .completeLibrary = completeLibrary};

// Libraries of the type L8TX: a manager of their own knows all cartridges and moves them, and the server only names a
// volume. Whose it is, its category tells. The server's rows say in which one each of its volumes should be; where the
// manager says otherwise, the next audit corrects it.
#pragma once

#include "device/mms/mmsmanaged.h"

enum : std::uint16_t {     // fixed: categories that all managers know
    l8txInserted = 0xFF00, // nobody's yet
    l8txEjected = 0xFF10,  // on its way out
    l8txEjectedInBulk = 0xFF11,
};

using L8txVolume = MmsManagedVolume;

// ---- Requests to the manager ---------------------------------------------------------------------------------------

// After a message when they fail, but for mmsVolumeIsNotThere: the manager does not know the volume.
[[nodiscard]] MmsRc FlagValidateControlPoint(const std::string& library, const std::string& device);
[[nodiscard]] MmsRc FlagCheckLibraryState(const std::string& library);
[[nodiscard]] MmsRc FlagQueryVolumeData(const std::string& library, L8txVolume& volume); // by its name
// In the library's own categories, and usually those that were inserted.
[[nodiscard]] MmsRc FlagQueryCategories(const Library& library, bool withMounted, std::vector<L8txVolume>& volumes,
                                        bool withInserted = true);
// What leaves the library has left it when this returns. A busy library is waited for, unless the caller cannot.
[[nodiscard]] MmsRc FlagSetVolumeCategory(const std::string& library, const std::string& volume, std::uint16_t category,
                                          bool waits = true);

bool FlagWaitAWhile(); // until it is worth another try; false: nobody wants the answer any more

// Drives are known to the manager by a number, which they tell themselves. mmsDriveInUse: by another system.
[[nodiscard]] MmsRc FlagGetDeviceNumber(const MmsDrive& drive, std::uint32_t& number);
[[nodiscard]] MmsRc FlagQueryDeviceData(const std::string& library, std::uint32_t drive, L8txVolume& inside,
                                        bool& isAvailable); // without a name: nothing is in it
// From which category it loads volumes by itself, if it does that.
[[nodiscard]] MmsRc FlagSetDeviceCategory(const std::string& library, std::uint32_t drive, std::uint16_t category);
[[nodiscard]] MmsRc FlagMountVolume(const std::string& library, std::uint32_t drive, const std::string& volume);
[[nodiscard]] MmsRc FlagDemount(const std::string& library, std::uint32_t drive); // the drive has ejected it before

// ---- Categories ----------------------------------------------------------------------------------------------------

std::uint16_t FlagCategoryOf(const Library& library, LibVolumeStatus status, bool isWorm);
bool FlagIsOwn(const Library& library, std::uint16_t category); // this server's
void FlagFollowStatus(const LibVolume& row);

// ---- What the library type does ------------------------------------------------------------------------------------

std::unique_ptr<MmsRobot> FlagRobot();
void FlagShowDrive(outStreamDesc* out, const Drive& drive);
[[nodiscard]] MmsRc FlagInitializeLibrary(const std::string& library); // before the first work there
[[nodiscard]] MmsRc FlagCheckinVolumes(MmsCheckin& request);
[[nodiscard]] MmsRc FlagCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc FlagLabelVolume(MmsLabel& request);
[[nodiscard]] MmsRc FlagAuditLibrary(MmsAudit& request);
[[nodiscard]] MmsRc FlagPerformAudit(const std::string& library);

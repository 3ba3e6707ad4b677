// Libraries of the type L8TX, whose own manager knows all cartridges and moves them. A volume's category tells which
// system owns it.
#pragma once

#include "device/mms/mmsmanaged.h"

enum : std::uint16_t {     // fixed: categories that all managers know
    l8txInserted = 0xFF00, // without an owner yet
    l8txEjected = 0xFF10,  // being ejected
    l8txEjectedInBulk = 0xFF11,
};

using L8txVolume = MmsManagedVolume;

// ---- Requests to the manager ---------------------------------------------------------------------------------------

// These routines report most errors. mmsVolumeIsNotThere: the manager does not know the volume.
[[nodiscard]] MmsRc flagValidateControlPoint(const std::string& library, const std::string& device);
[[nodiscard]] MmsRc flagCheckLibraryState(const std::string& library);
[[nodiscard]] MmsRc flagQueryVolumeData(const std::string& library, L8txVolume& volume); // found by its name
// Lists the volumes in the library's own categories. `withInserted` adds volumes that have no owner yet, and
// `withMounted` adds volumes that are in drives.
[[nodiscard]] MmsRc flagQueryCategories(const Library& library, bool withMounted, std::vector<L8txVolume>& volumes,
                                        bool withInserted = true);
// Sets the volume's category. If the category ejects the volume, the routine returns when the volume has left the
// library. `waits`: waits while the library is busy.
[[nodiscard]] MmsRc flagSetVolumeCategory(const std::string& library, const std::string& volume, std::uint16_t category,
                                          bool waits = true);

bool flagWaitAWhile(); // a pause before a retry; false: the work was cancelled

// Asks the drive for the number that the manager has given it. mmsDriveInUse: another system has the drive.
[[nodiscard]] MmsRc flagGetDeviceNumber(const MmsDrive& drive, std::uint32_t& number);
[[nodiscard]] MmsRc flagQueryDeviceData(const std::string& library, std::uint32_t drive, L8txVolume& inside,
                                        bool& isAvailable); // `inside` without a name: the drive is empty
// Sets the category from which the drive can load volumes by itself.
[[nodiscard]] MmsRc flagSetDeviceCategory(const std::string& library, std::uint32_t drive, std::uint16_t category);
[[nodiscard]] MmsRc flagMountVolume(const std::string& library, std::uint32_t drive, const std::string& volume);
[[nodiscard]] MmsRc flagDemount(const std::string& library, std::uint32_t drive); // moves the ejected volume away

// ---- Categories ----------------------------------------------------------------------------------------------------

std::uint16_t flagCategoryOf(const Library& library, LibVolumeStatus status, bool isWorm);
bool flagIsOwn(const Library& library, std::uint16_t category);
void flagFollowStatus(const LibVolume& row);

// ---- Operations of the library type --------------------------------------------------------------------------------

std::unique_ptr<MmsRobot> flagRobot();
void flagShowDrive(OutStreamDesc* out, const Drive& drive);
[[nodiscard]] MmsRc flagInitializeLibrary(const std::string& library);
[[nodiscard]] MmsRc flagCheckinVolumes(MmsCheckin& request);
[[nodiscard]] MmsRc flagCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc flagLabelVolume(MmsLabel& request);
[[nodiscard]] MmsRc flagAuditLibrary(MmsAudit& request);
[[nodiscard]] MmsRc flagPerformAudit(const std::string& library);

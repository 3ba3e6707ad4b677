// Libraries of the type ACSLS: an automated cartridge system that several machines share. A volume belongs to this
// server only if it has a row in the table of volumes.
#pragma once

#include "device/acsls/acsrequest.h"
#include "device/mms/mmsrobot.h"

// ---- Drives --------------------------------------------------------------------------------------------------------

std::optional<AcsDriveId> AcsParseDriveId(const std::string& text); // "0,1,10,2"
AcsDriveId AcsDriveOf(const Drive& drive);
// The present state of the drive, and the volume in it.
[[nodiscard]] bool AcsQueryDrive(const AcsDriveId& drive, AcsItem& item);
// Locks the drive for this server, if ACSLOCKDRIVE asks for that.
[[nodiscard]] bool AcsLockDrive(const Drive& drive);
void AcsUnlockDrive(const Drive& drive);
AcsLockId AcsLockOf(const Drive& drive); // 0: this server has no lock

std::unique_ptr<MmsRobot> AcsMakeRobot();

// ---- Volumes -------------------------------------------------------------------------------------------------------

// Queries the named volumes, or all volumes of the system if `names` is empty. On false, the error was reported.
[[nodiscard]] bool AcsQueryVolumes(const std::vector<std::string>& names, std::vector<AcsItem>& volumes);
[[nodiscard]] bool AcsQueryVolumeLock(const std::string& volume, AcsItem& lock);
bool AcsIsIn(const Library& library, const AcsItem& volume); // in a cell or a drive of the library
[[nodiscard]] bool AcsClearVolumeLocks(const std::vector<std::string>& names);
// Deletes the rows of volumes that are no longer in the library.
[[nodiscard]] MmsRc AcsDropMissing(const Library& library);

[[nodiscard]] MmsRc AcsCheckin(MmsCheckin& request);
[[nodiscard]] MmsRc AcsCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc AcsLabelVolume(MmsLabel& request);
[[nodiscard]] MmsRc AcsAudit(MmsAudit& request);

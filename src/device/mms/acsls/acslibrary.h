// Libraries of the type ACSLS: an automated cartridge system that several machines share. A volume belongs to this
// server only if it has a row in the table of volumes.
#pragma once

#include "device/acsls/acsrequest.h"
#include "device/mms/mmsrobot.h"

// ---- Drives --------------------------------------------------------------------------------------------------------

std::optional<AcsDriveId> acsParseDriveId(const std::string& text); // "0,1,10,2"
AcsDriveId acsDriveOf(const Drive& drive);
// The present state of the drive, and the volume in it.
[[nodiscard]] bool acsQueryDrive(const AcsDriveId& drive, AcsItem& item);
// Locks the drive for this server, if ACSLOCKDRIVE asks for that.
[[nodiscard]] bool acsLockDrive(const Drive& drive);
void acsUnlockDrive(const Drive& drive);
AcsLockId acsLockOf(const Drive& drive); // 0: this server has no lock

std::unique_ptr<MmsRobot> acsMakeRobot();

// ---- Volumes -------------------------------------------------------------------------------------------------------

// Queries the named volumes, or all volumes of the system if `names` is empty. On false, the error was reported.
[[nodiscard]] bool acsQueryVolumes(const std::vector<std::string>& names, std::vector<AcsItem>& volumes);
[[nodiscard]] bool acsQueryVolumeLock(const std::string& volume, AcsItem& lock);
[[nodiscard]] bool acsClearVolumeLocks(const std::vector<std::string>& names);
// Deletes the rows of volumes that are no longer in the library.
[[nodiscard]] MmsRc acsDropMissing(const Library& library);

[[nodiscard]] MmsRc acsCheckin(MmsCheckin& request);
[[nodiscard]] MmsRc acsCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc acsLabelVolume(MmsLabel& request);
[[nodiscard]] MmsRc acsAudit(MmsAudit& request);

// Libraries of the type ACSLS: an automated cartridge system that several machines share. Its own software knows where
// every cartridge is and moves them; the server asks it by its client file and names a volume and a drive. Which
// volumes are the server's, only the rows of the library say.
#pragma once

#include "device/acsls/acsrequest.h"
#include "device/mms/mmsrobot.h"

// ---- Drives --------------------------------------------------------------------------------------------------------

std::optional<AcsDriveId> AcsParseDriveId(const std::string& text); // "0,1,10,2"
AcsDriveId AcsDriveOf(const Drive& drive);
// How the drive is now, and the volume in it. After a message when it cannot be told.
[[nodiscard]] bool AcsQueryDrive(const AcsDriveId& drive, AcsItem& item);
// With ACSLOCKDRIVE other systems cannot use it until it is unlocked. False after a message: somebody else has it.
[[nodiscard]] bool AcsLockDrive(const Drive& drive);
void AcsUnlockDrive(const Drive& drive);
AcsLockId AcsLockOf(const Drive& drive); // 0: this server has none

std::unique_ptr<MmsRobot> AcsMakeRobot();

// ---- Volumes -------------------------------------------------------------------------------------------------------

// Those of these names, or all of the library's system; after a message when it fails.
[[nodiscard]] bool AcsQueryVolumes(const std::vector<std::string>& names, std::vector<AcsItem>& volumes);
[[nodiscard]] bool AcsQueryVolumeLock(const std::string& volume, AcsItem& lock); // after a message when it fails
bool AcsIsIn(const Library& library, const AcsItem& volume);                     // in a cell or a drive of its system
[[nodiscard]] bool AcsClearVolumeLocks(const std::vector<std::string>& names);
// Rows of volumes that the system has no more are deleted, after a message.
[[nodiscard]] MmsRc AcsDropMissing(const Library& library);

[[nodiscard]] MmsRc AcsCheckin(MmsCheckin& request);
[[nodiscard]] MmsRc AcsCheckoutVolume(MmsCheckout& request);
[[nodiscard]] MmsRc AcsLabelVolume(MmsLabel& request);
[[nodiscard]] MmsRc AcsAudit(MmsAudit& request);

// Checks a volume that a library has just put into a drive.
#pragma once

#include <functional>
#include <string>

#include "device/mms/mms.h"

struct MmsLoaded {
    const Library& library;
    const MmsMount& mount;
    const MmsDrive& drive;
    const std::string& volume; // the volume's name in the library
    bool hadLabel = false;     // the volume was mounted before
    // Whether the library itself knows which volume this is, for example by its barcode.
    std::function<bool()> isSure = [] { return true; };
    const bool isScratch = mount.volume.empty();
};
bool mmsIsProtected(const std::string& device); // whether the medium cannot be written; the drive must not be open
// Whether the mount's class can use the medium in the drive. If need be, a new volume's medium is made write-once.
bool mmsFitsClass(const MmsMount& mount, const std::string& device, const std::string& volume);
// Checks the volume in a ready drive, and labels a new one if the library's AUTOLABEL says so. Reports errors. mmsTold:
// this volume cannot be used; mmsOtherKind: other classes can use it; mmsDriveAway: the drive has failed, or does not
// write such volumes.
[[nodiscard]] MmsRc mmsCheckLoaded(const MmsLoaded& one);

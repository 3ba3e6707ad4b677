// Checks a volume that a library has just put into a drive: whether it is the wanted one, and can be used as wanted.
// Nothing is done with a volume before its label has been read.
#pragma once

#include <functional>
#include <string>

#include "device/mms/mms.h"

struct MmsLoaded {
    const Library& library;
    const MmsMount& mount;
    const MmsDrive& drive;
    const std::string& volume; // as the library calls it
    bool isScratch = false;
    bool hadLabel = false; // when it was mounted before
    // Whether the library knows by more than the label that this is the volume. If not, it is never labelled.
    std::function<bool()> isSure = [] { return true; };
};
// Whether the mount's class takes the medium in the drive, which may be converted for a new volume.
bool MmsFitsClass(const MmsMount& mount, const std::string& device, const std::string& volume);
// Checks the volume in a ready drive, and labels a new one if the library's AUTOLABEL says so. Errors are reported:
// mmsTold: this volume cannot be used, but others can; mmsDriveAway: the volume is not to blame; mmsCancelled.
[[nodiscard]] MmsRc MmsCheckLoaded(const MmsLoaded& one);

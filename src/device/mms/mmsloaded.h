// Checks a volume that a library has just put into a drive: whether it is the wanted one, and can be used as wanted.
// Nothing is written to a volume before its label has been read.
#pragma once

#include <functional>
#include <string>

#include "device/mms/mms.h"

struct MmsLoaded {
    const Library& library;
    const MmsMount& mount;
    const MmsDrive& drive;
    const std::string& volume; // the volume's name in the library
    bool isScratch = false;
    bool hadLabel = false; // the volume had a label at an earlier mount
    // Whether the library knows by more than the label which volume this is. If not, the volume is never labelled.
    std::function<bool()> isSure = [] { return true; };
};
// Whether the mount's class can use the medium in the drive. A medium for a new volume may be made write-once for that.
bool MmsFitsClass(const MmsMount& mount, const std::string& device, const std::string& volume);
// Checks the volume in a ready drive, and labels a new one if the library's AUTOLABEL says so. Errors are reported:
// mmsTold: this volume cannot be used, but others can; mmsDriveAway: the volume is not to blame; mmsCancelled.
[[nodiscard]] MmsRc MmsCheckLoaded(const MmsLoaded& one);

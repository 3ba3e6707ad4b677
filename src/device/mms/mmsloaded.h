// A volume that a library has just put into a drive: whether it is the one that is wanted, and can be used for that.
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
    // That it is this volume, the library knows by something else than its label. Without that it is never labelled.
    std::function<bool()> isSure = [] { return true; };
};
// Whether the mount's class takes the medium in the drive, or what has been made of it for this volume.
bool MmsFitsClass(const MmsMount& mount, const std::string& device, const std::string& volume);
// The drive is ready. A new volume gets its label, where the library's AUTOLABEL says so. After messages: mmsTold: this
// volume cannot be used, but others can; mmsDriveAway: it was not the volume's fault; mmsCancelled.
[[nodiscard]] MmsRc MmsCheckLoaded(const MmsLoaded& one);

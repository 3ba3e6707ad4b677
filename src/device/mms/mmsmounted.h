// Volumes that are in drives. One stays there when nobody uses it any more, for as long as its class says, so that the
// next one who wants it need not wait for it. Whoever needs the drive for another volume gets it before that.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "device/mms/mms.h"

// Mounts the volume, if it is not in a drive yet; it can be used by several at once. It stays at least as long as the
// result lives, and not much longer when `staysAfterUse` is false.
[[nodiscard]] MmsRc MmsUseVolume(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive);

struct MmsMounted {
    DevClassPointer devClass{};
    std::string volume{};
    bool writes = false, isIdle = false; // else it is in use, or being moved
};
std::vector<MmsMounted> MmsListMounted();

// Where the volume's drive is reached; empty: it is in none.
std::string MmsDeviceOf(const std::string& library, const std::string& volume);
// Each time that a volume comes into a drive has a number. 0: it is in none.
std::uint64_t MmsMountOf(const std::string& library, const std::string& volume);

// Takes an idle volume out. mmsVolumeIsNotThere, mmsVolumeInUse.
[[nodiscard]] MmsRc MmsDismountIdleVolume(const std::string& library, const std::string& volume);
// The one that has been idle for the longest time, so that a drive of the library comes free, of any
// type if that is none; false: there is none.
bool MmsFreeIdleDrive(const std::string& library, DeviceType type);

// For whoever must not wait: on a thread that may. At the latest while the server halts.
void MmsDoLater(std::function<void()> work);

[[nodiscard]] int MmsStartMounted(); // 0, or not after a message
void MmsHaltMounted();               // takes out all that nobody uses

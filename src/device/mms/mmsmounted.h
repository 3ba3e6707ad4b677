// Volumes in drives. A volume that is not used any more stays in its drive for as long as its class says, unless the
// drive is needed for another volume.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "device/mms/mms.h"

// Mounts the volume, unless it is in a drive already. The volume stays at least as long as `drive` exists, and not much
// longer if `staysAfterUse` is false.
[[nodiscard]] MmsRc mmsUseVolume(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive);

enum class MmsUse { inUse, idle, leaving };
struct MmsMounted {
    DevClassPointer devClass{};
    std::string volume{};
    bool writes = false;
    MmsUse use = MmsUse::inUse;
};
std::vector<MmsMounted> mmsListMounted(); // those that have no mount point

// The device of the drive that has the volume; empty: no drive has it.
std::string mmsDeviceOf(const std::string& library, const std::string& volume);
// Identifies the volume's present mount: each mount has another number. 0: the volume is in no drive.
std::uint64_t mmsMountOf(const std::string& library, const std::string& volume);

// Dismounts an idle volume. mmsVolumeIsNotThere: it is in no drive.
[[nodiscard]] MmsRc mmsDismountIdleVolume(const std::string& library, const std::string& volume);
// Frees a drive by dismounting an idle volume, be it any or one of these.
bool mmsFreeIdleDrive(const std::string& library, const std::set<std::string>* among = nullptr);
// The minutes that an idle volume may stay in a drive there, whatever its class says.
std::uint32_t mmsLongestRetention(const std::string& library);
// Whether an audit waits for the library's drives to be empty, and comes before stores: it does so for five minutes.
bool mmsIsAuditFirst(const std::string& library);
// For a volume that is about to be mounted: dismounts idle ones while more than the class's MOUNTLIMIT are in drives,
// or on their way there. In an EXTERNAL library the volumes of all its classes count, and those that storage agents
// have.
void mmsMakeRoom(const DevClass& devClass);

// Has the work done by another thread, for callers that must not wait.
void mmsDoLater(std::function<void()> work);

[[nodiscard]] int mmsStartMounted(); // 0, or another value after a message
// The same without the database, as for RESTORE DB: starts only the thread that looks again at drives that others have.
[[nodiscard]] int mmsStartWatch();
void mmsHaltMounted(); // dismounts all volumes that are not in use

// The state of libraries and drives in memory.
#pragma once

#include <map>

#include "device/mms/mms.h"
#include "platform/mutex.h"

struct MmsDriveSlot : DriveView {
    std::uint64_t lastTurn = 0;
    std::uint64_t failsSinceNs = 0;
    std::uint64_t stuckUntilNs = 0; // when to try again to take out a cartridge
    bool needsCleaning = false, isCleaningAsked = false;
    std::uint64_t kilobytes = 0; // processed, for the server that has lent the drive
};
struct MmsLibrarySlot {
    LibraryPointer library{}; // null: the library's row is gone
    std::map<std::string, MmsDriveSlot, std::less<>> drives{};
    int uses = 0;
    bool isBeingDeleted = false;
};
extern thread_local bool mmsServesAll; // this thread works for all libraries, and does not wait for people
extern PkMutex mmsMutex;
extern PkCondition mmsChanged; // a library or drive has changed, or the watch halts
extern std::map<std::string, MmsLibrarySlot, std::less<>> mmsSlots GUARDED_BY(mmsMutex);

MmsLibrarySlot* mmsFindSlot(std::string_view library) REQUIRES(mmsMutex);
MmsDriveSlot* mmsFindSlot(std::string_view library, std::string_view drive) REQUIRES(mmsMutex);

// Whether this server can use another drive of the same type that reads these formats.
bool mmsHasOtherDrive(const Drive& drive, std::uint64_t formats = 0) REQUIRES(mmsMutex);
DrivePointer mmsFindDrive(const std::string& device); // the drive that this server reaches by the device

inline bool mmsIsFile(const Drive& drive) { return drive.deviceType == static_cast<std::uint32_t>(DeviceType::file); }
// Asks a drive whether it works. 0: it can be used; EBUSY: another system has it; else the system's error number.
int mmsAsk(const MmsDrive& drive);
// Marks a drive as DriveHealth::silent or taken, so that no mount gets it until it answers and is empty.
void mmsNoteAway(const Drive& drive, DriveHealth health);
void mmsHaltWatch();

const char* mmsEndingOf(std::uint32_t lastUse); // how the names of volumes with this use end, such as ".BFS"

unsigned mmsRun();          // counts the starts of the server in this process
const MmsPaths* mmsPaths(); // null: nothing has a path yet
void mmsConvertDevices(const MmsPaths& paths);

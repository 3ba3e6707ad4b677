// The state of libraries and drives in memory: their rows, and how the drives are used now.
#pragma once

#include <map>

#include "device/mms/mms.h"
#include "platform/mutex.h"

struct MmsDriveSlot : DriveView {
    std::uint64_t lastTurn = 0; // equal drives are used in turn
    std::uint64_t failsSinceNs = 0;
    bool needsCleaning = false, isCleaningAsked = false;
    std::uint64_t kilobytes = 0; // processed, for the server that has lent the drive
    std::string adoptedAs{};     // the device of a lent drive, which is listed only during its use
};
struct MmsLibrarySlot {
    LibraryPointer library{}; // null: the library's row is gone, but it is in use, or has a drive left
    std::map<std::string, MmsDriveSlot, std::less<>> drives{};
    int uses = 0;
    bool isBeingDeleted = false; // by a transaction that has not ended
};
extern thread_local bool mmsServesAll; // this thread works for all libraries, and does not wait for people at one
extern pkMutex mmsMutex;
extern pkCondition mmsChanged; // a drive may have become usable
extern std::map<std::string, MmsLibrarySlot, std::less<>> mmsSlots GUARDED_BY(mmsMutex);

MmsLibrarySlot* mmsFindSlot(std::string_view library) REQUIRES(mmsMutex); // null: there is none
MmsDriveSlot* mmsFindSlot(std::string_view library, std::string_view drive) REQUIRES(mmsMutex);

// Whether this server can use another drive of the same type that reads these formats, now or when its user returns it.
bool mmsHasOtherDrive(const Drive& drive, std::uint64_t formats = 0) REQUIRES(mmsMutex);
DrivePointer mmsFindDrive(const std::string& device); // the drive that this server reaches by the device; null: none

inline bool mmsIsFile(const Drive& drive) // a drive of a FILE library, which needs no path
{
    return drive.deviceType == static_cast<std::uint32_t>(DeviceType::file);
}
// Asks a drive whether it works. 0: it can be used; EBUSY: another system has it; else the system's error number.
int mmsAsk(const MmsDrive& drive);
// Marks a drive as silent or taken: no mount gets it. The watching thread asks it every five seconds. When it answers
// again, its cartridge is put away, and mounts get the drive.
void mmsNoteAway(const Drive& drive, DriveHealth health);
void mmsRetryDriveLater(const Drive& drive); // like mmsNoteAway, for a drive that has not released its cartridge
// The thread that looks after drives that do not answer.
[[nodiscard]] int mmsStartWatch(); // 0, or another value after a message
void mmsHaltWatch();

const char* mmsEndingOf(std::uint32_t lastUse); // how the names of volumes with this use end: ".BFS"

unsigned mmsRun();          // counts the starts of the server in this process
const MmsPaths* mmsPaths(); // null: nothing has a path yet
void mmsConvertDevices(const MmsPaths& paths);

// Until the transaction ends, the drive gets no new work, nor does the library if the transaction removes it.
[[nodiscard]] MmsRc mmsReserveDrive(tmTxnDesc* txn, const Drive& drive, DriveChange change, bool isFreeOnly);
[[nodiscard]] MmsRc mmsReserveLibrary(tmTxnDesc* txn, const std::string& name, bool removes);

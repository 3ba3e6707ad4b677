// What memory knows of libraries and drives: their rows, and how the drives are used now.
#pragma once

#include <map>
#include <set>

#include "device/mms/mms.h"
#include "platform/mutex.h"

struct MmsDriveSlot : DriveView {
    std::uint64_t lastTurn = 0; // so that equal drives are used in turn
    std::uint64_t failsSinceNs = 0;
    bool needsCleaning = false, isCleaningAsked = false;
    std::uint64_t kilobytes = 0; // that somebody else counts
    std::string adoptedAs{};     // by which device; it is here only while somebody uses it
};
struct MmsLibrarySlot {
    LibraryPointer library{}; // null: its row is not there, but somebody uses it, or a drive is left
    std::map<std::string, MmsDriveSlot, std::less<>> drives{};
    int uses = 0;
    bool isBeingDeleted = false; // by a transaction that has not ended
};
extern thread_local bool mmsServesAll; // this thread works for all libraries, and waits for no person at one
extern pkMutex mmsMutex;
extern pkCondition mmsChanged; // a drive may have become usable
extern std::map<std::string, MmsLibrarySlot, std::less<>> mmsSlots GUARDED_BY(mmsMutex);

MmsLibrarySlot* mmsFindSlot(std::string_view library) REQUIRES(mmsMutex); // null: there is none
MmsDriveSlot* mmsFindSlot(std::string_view library, std::string_view drive) REQUIRES(mmsMutex);

// Of the same type, that reads these formats, and that this server can choose, now or when its user gives it back.
bool mmsHasOtherDrive(const Drive& drive, std::uint64_t formats = 0) REQUIRES(mmsMutex);
DrivePointer mmsFindDrive(const std::string& device); // that this server reaches by it; null: there is none

inline bool mmsIsFile(const Drive& drive) // needs no path
{
    return drive.deviceType == static_cast<std::uint32_t>(DeviceType::file);
}
// What the drive answers: 0, EBUSY while another system has it, or the system's error number.
int mmsAsk(const MmsDrive& drive);
// Marks a drive as silent or taken: no mount gets it. The watching thread asks it every five seconds. When it answers
// again, its cartridge is put away, and mounts get the drive.
void mmsNoteAway(const Drive& drive, DriveHealth health);
void mmsLookLater(const Drive& drive); // the same, for one that holds on to its cartridge
// The watching thread.
[[nodiscard]] int mmsStartWatch(); // 0, or not after a message
void mmsHaltWatch();

const char* mmsEndingOf(std::uint32_t lastUse); // of the names of such volumes: ".BFS"

bool mmsHasTables();        // else all comes from the device configuration
unsigned mmsRun();          // counts the starts of the server in this process
const MmsPaths* mmsPaths(); // null: nothing has a path yet
void mmsConvertDevices(const MmsPaths& paths);

// For a transaction that changes or removes the row: the drive gets no new work until it has ended.
[[nodiscard]] MmsRc mmsReserveDrive(tmTxnDesc* txn, const Drive& drive, DriveChange change, bool isFreeOnly);
[[nodiscard]] MmsRc mmsReserveLibrary(tmTxnDesc* txn, const std::string& name, bool removes);

// What memory knows of libraries and drives: their rows, and how the drives are used now.
#pragma once

#include <map>
#include <set>

#include "device/mms/mms.h"
#include "platform/mutex.h"

struct MmsDriveSlot : DriveView {
    std::uint64_t lastTurn = 0;     // so that equal drives are used in turn
    std::uint64_t restsUntilNs = 0; // it did not work, and is tried again then
    std::uint64_t failsSinceNs = 0; // again and again
    bool isTaken = false;           // by another system
    bool isBroken = false;          // until it is set online again
    std::uint64_t suspectUntilNs = 0; // it has failed once: others are tried first
    std::uint64_t looksAgainNs = 0; // whether it answers; 0: nobody asks
    std::uint64_t watchedSinceNs = 0;
    bool needsCleaning = false, isCleaningAsked = false;
    std::uint64_t kilobytes = 0; // that somebody else counts
    std::string adoptedAs{}; // by which device; it is here only while somebody uses it
};
struct MmsLibrarySlot {
    LibraryPointer library{}; // null: its row is not there, but somebody uses it, or a drive is left
    std::map<std::string, MmsDriveSlot, std::less<>> drives{};
    int uses = 0;
    bool isBeingDeleted = false; // by a transaction that has not ended
};
extern pkMutex mmsMutex;
extern pkCondition mmsChanged; // a drive may have become usable
extern std::map<std::string, MmsLibrarySlot, std::less<>> mmsSlots GUARDED_BY(mmsMutex);

MmsLibrarySlot* mmsFindSlot(std::string_view library) REQUIRES(mmsMutex); // null: there is none
MmsDriveSlot* mmsFindSlot(std::string_view library, std::string_view drive) REQUIRES(mmsMutex);

// Of the same type, that this server can choose, now or when its user gives it back.
bool mmsHasOtherDrive(const Drive& drive, const std::set<std::string>& leftOut = {}) REQUIRES(mmsMutex);
// The calling session or process has all drives itself that have not just failed.
bool mmsWaitsForItself(const std::string& library, DeviceType type);
DrivePointer mmsFindDrive(const std::string& device); // that this server reaches by it; null: there is none

inline bool mmsIsFile(const Drive& drive) // needs no path
{
    return drive.deviceType == static_cast<std::uint32_t>(DeviceType::file);
}
// What the drive answers when somebody tries to use it: 0, EBUSY while another system has it, or the system's error
// number. False: another one is to be taken.
bool mmsNoteAnswer(const Drive& drive, int error);
void mmsLookLater(const Drive& drive); // whether what it holds can leave it
// A thread that asks those that rest.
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

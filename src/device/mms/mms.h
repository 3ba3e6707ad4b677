// Libraries and drives: the layer between device classes and devices. A volume of a class with a library needs a drive:
//
//     MmsDrive drive;
//     MmsMount mount{.devClass = devClass, .volume = name, .writes = true};
//     if (MmsRc rc = mmsMountVolume(mount, drive)) return rc;      // mount.volume: the volume that was chosen
//     ... drive.device() ...                                       // the volume leaves the drive when `drive` ends
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "device/mms/mmstables.h"
#include "device/pvrclass.h"
#include "device/scsi/scsidevice.h"
#include "kernel/pkthread.h"

enum MmsRc : int { // fixed: shown by traces
    mmsOk = 0,
    mmsCancelled = 2,
    mmsTold = 3,     // after a message: this volume cannot be used
    mmsFailed = 4,   // after a message
    mmsNoMount = 21, // the library type mounts nothing
    mmsNoMemory = 131,
    mmsInternal = 132,
    mmsNoLogSpace = 140,
    mmsNoDbSpace = 141,
    mmsLockConflict = 142,
    mmsLibraryExists = 143,
    mmsDriveExists = 144,
    mmsNoLibrary = 145,
    mmsNoDrive = 146,
    mmsNothingFits = 147,
    mmsHasDrives = 148,
    mmsDriveInUse = 149,
    mmsNotForType = 150, // the library type does not know the operation
    mmsElementInUse = 152,
    mmsLibraryIoError = 153,
    mmsDriveIoError = 154,
    mmsNoFreeDrive = 155,
    mmsBadOption = 158,
    mmsMissesAttribute = 160,
    mmsBadAttribute = 161,
    mmsNotOfLibrary = 162, // libraries of this type do not have the attribute
    mmsFixedAttribute = 163,
    mmsOtherLibrary = 164, // the device has another serial number than the library
    mmsBadDriveAttribute = 166,
    mmsNotOfDrive = 167,
    mmsOtherDrive = 169, // the device has another serial number than the drive
    mmsOtherElement = 170,
    mmsLibraryFull = 171,
    mmsLibraryInUse = 172,
    mmsLibraryOffline = 173,
    mmsNoDrives = 174,
    mmsNoThread = 177,
    mmsVolumeIsThere = 178,
    mmsVolumeIsNotThere = 179,
    mmsVolumeInUse = 180,
    mmsWrongStatus = 181,
    mmsWrongDeviceType = 182,
    mmsNotInCategory = 187, // the volume is not where its library looks for it
    mmsVolumeMoves = 198,   // the volume is being checked in or out
    mmsOtherKind = 199,     // after a message: the volume is write-once and the class not, or the reverse
    mmsDriveAway = 208,
    mmsNoLabelSource = 210,
    mmsVolumeIsKnown = 211, // a storage pool or the volume history has the volume
    mmsBadOwner = 231,
    mmsNoManager = 232, // the server that controls the shared library is not defined
    mmsNoSecondManager = 233,
    mmsPortsFull = 240,
    mmsHasPaths = 235,
    mmsDriveIsUpdated = 239,
    mmsLibraryIsDeleted = 242,
    mmsOwnerRefused = 244,
    mmsNoPath = 251,
    mmsLibraryHasPaths = 254,
    mmsNoElement = 266, // the library does not know the drive
    mmsSerialExists = 269,
    mmsManagerAway = 274,
};

// ---- Libraries and drives ------------------------------------------------------------------------------------------

using LibraryPointer = std::shared_ptr<const Library>;
using DrivePointer = std::shared_ptr<const Drive>;

LibraryPointer mmsFindLibDesc(std::string_view name);
std::vector<LibraryPointer> mmsAllLibraries(); // in the order of their names

enum class DriveState { unknown = 0, loaded = 1, unloaded = 2, empty = 3, reserved = 4, unavailable = 5 };
const char* mmsGetDriveStateName(DriveState state);
enum class DriveChange { none = 0, update = 1, remove = 2 }; // what an open transaction does to the drive

enum class DriveHealth {
    works,
    suspect, // the drive has failed: mounts choose other drives first
    silent,  // the drive does not answer: no mount gets it until it does
    taken,   // another system uses the drive
    broken,  // the drive is offline until UPDATE DRIVE sets it online
};

struct DriveView {
    DrivePointer drive{};
    DriveState state = DriveState::unknown;
    DriveChange change = DriveChange::none;
    std::string volume{};
    bool isInUse = false;
    ThreadContext user{};
    DriveHealth health = DriveHealth::works;
    std::string adoptedAs{}; // the device of a drive that a library's manager has lent

    bool isAway() const { return health == DriveHealth::silent || health == DriveHealth::taken; }
};
std::vector<DriveView> mmsListDrives(std::string_view library); // in the order of their names
bool mmsFindDriveDesc(std::string_view library, std::string_view drive, DriveView& view);
std::string mmsGetDriveName(const Drive& drive); // as messages name it: "D1 (/mnt/one)"
// Finds the device by which another server reaches the drive. mmsNoPath: that server has no path to the drive.
[[nodiscard]] MmsRc mmsFindPathFrom(const std::string& server, const Drive& drive, std::string& device);

class MmsLibraryUse // while it exists, the library cannot be changed or deleted
{
public:
    MmsLibraryUse() = default;
    ~MmsLibraryUse() { release(); }
    MmsLibraryUse(MmsLibraryUse&& other) noexcept : name(std::exchange(other.name, {})) {}
    MmsLibraryUse& operator=(MmsLibraryUse&& other) noexcept;
    [[nodiscard]] MmsRc take(std::string_view library);
    void release();

private:
    std::string name{};
};

// ---- Using drives --------------------------------------------------------------------------------------------------

struct MmsMount {
    DevClassPointer devClass{};
    std::string volume{}; // empty: any scratch volume
    bool writes = false;
    bool isEmpty = false;                     // all data on the volume may be overwritten
    std::uint32_t lastUse = 1;                // what the volume is used for, as in LibVolume
    std::uint32_t format = 0;                 // of the data on the volume; 0: not known
    std::optional<std::uint32_t> mediaType{}; // of the volume, if its library has told it
    bool mayExchange = false;                 // another scratch volume can be taken, if a drive is free for it
    // For a client of a shared library: the user of the drive, and the owner of the volume. Empty: this server.
    std::string client{}, owner{};
    std::vector<std::string> drives{};   // the client can use any of these; empty: any drive to which it has a path
    std::uint64_t driveUntilNs = 0;      // end of the wait for a drive; 0: as MOUNTWAIT of the class says
    std::multiset<std::string> failed{}; // drives that failed, once per failure
};
// The type of the library's drives that take volumes of this type.
DeviceType mmsDriveTypeFor(std::string_view library, DeviceType type);
// Whether volumes of both types go into the same drives of the library. File servers write volumes of any type.
bool mmsShareDrives(std::string_view library, DeviceType one, DeviceType other);
// Whether the drive reads, or writes, media of this type in this format. An unknown type or format counts as fitting.
bool mmsTakesMedium(const Drive& drive, std::optional<std::uint32_t> mediaType, bool writes, std::uint32_t format = 0);
std::uint32_t mmsFormatFor(const MmsMount& mount); // the format that the drive must know; 0: any

std::uint64_t mmsWaitEnd(const DevClass& devClass);  // until when to wait for a drive, by clockMonotonicNs
std::uint32_t mmsLastUseOf(std::string_view ending); // the use of volumes whose names end like this: ".BFS" or "DBB"

struct MmsDriveElement { // the place of a drive in its library
    std::uint16_t address = 0;
    std::string serial{}; // empty: not told
};
struct MmsDevice { // the device that a path leads to
    std::string name{};
    bool answers = false; // false: the device is away, or another system has it
    DeviceIdentity identity{};
    DeviceType type{};                     // the type of the volumes that the device takes
    std::vector<MmsDriveElement> drives{}; // for a drive: all drives of its library, if the library reports them
};
MmsDevice mmsAskDevice(const std::string& name, bool waits = false); // `waits`: until the device is free
// Asks a drive, then its library. That can take long.
MmsDevice mmsAskDrive(const std::string& library, const std::string& name);

struct PvrTypeRow;
class MmsDrive // the right to use a drive, with a path to it
{
public:
    MmsDrive();
    ~MmsDrive();
    MmsDrive(MmsDrive&& other) noexcept;
    MmsDrive& operator=(MmsDrive&& other) noexcept;

    // Takes a drive of the class's library that fits the volume, if need be after a wait. mmsNoFreeDrive and
    // mmsNoLibrary come after a message. mmsDriveAway: another system has the drives.
    [[nodiscard]] MmsRc acquire(const MmsMount& mount);
    [[nodiscard]] MmsRc acquire(const std::string& library, const std::string& drive); // this drive, without waiting
    // Takes any free drive for work of the library itself.
    [[nodiscard]] MmsRc borrow(const std::string& library, std::optional<std::uint32_t> mediaType = {},
                               bool writes = false, DeviceType type = DeviceType::none);
    // Takes a drive that another server has lent.
    void adopt(Drive definition, std::string device);
    void release();                    // dismounts the volume first
    void giveUp(bool isTaken = false); // for a drive that fails or is taken: no mount gets it until it answers
    // Leaves the drive, and the volume in it, to a client of a shared library. resumeForClient takes them again after
    // the next start; false: no client has the drive.
    void leaveToClient();
    [[nodiscard]] bool resumeForClient(const std::string& library, const std::string& drive);
    void liftReservation() const; // ends a reservation by another system
    explicit operator bool() const { return lease != nullptr; }

    const Drive& definition() const;
    const std::string& device() const; // the drive's device on this server; "FILE": no device
    const PvrTypeRow* type() const;    // null: unknown
    bool works() const;                // false: the drive has failed here, and is to be released
    void tell(DriveState state, const std::string& volume);

private:
    friend MmsRc mmsMountVolume(MmsMount& mount, MmsDrive& drive);
    bool answers(); // false: the drive was given up
    struct Lease;
    std::unique_ptr<Lease> lease;
};
// Mounts a volume. The drive and the library are in use until `drive` is released. mmsVolumeIsNotThere: people must
// check the volume in first.
[[nodiscard]] MmsRc mmsMountVolume(MmsMount& mount, MmsDrive& drive);
[[nodiscard]] MmsRc mmsAwaitCheckin(const MmsMount& mount); // asks people for the volume
[[nodiscard]] MmsRc mmsAcquireVolume(const std::string& library, const std::string& volume);
void mmsDeleteVolume(const std::string& library, const std::string& volume);

enum class MmsSide { none, wrong, right }; // in the drive: nothing, another side or volume, the right side
struct MmsTurn {                           // a volume that may have to be turned over in its drive
    std::string volume{};
    bool isSideB = false, writes = false;
    std::uint32_t minutes = 60; // how long to wait for people
    std::function<MmsSide()> look{};
    std::function<void()> eject{};
};
[[nodiscard]] MmsRc mmsAccessSide(MmsDrive& drive, const MmsTurn& turn);

// ---- Failures and cleaning -----------------------------------------------------------------------------------------

// Notes that a drive has failed. A broken drive goes offline, after a message, if the library has another one for its
// volumes.
void mmsDriveHasFailed(const Drive& drive, bool isBroken);
void mmsDriveHasFailed(const std::string& device, bool isBroken);
bool mmsIsReplaceable(const MmsDrive& drive); // the drive fails, and the library can move the volume to another one
bool mmsFindDriveAt(const std::string& device, DriveView& view);
bool mmsCanReadElsewhere(const std::string& device); // whether another drive reads the formats of this one

void mmsLogBytesProcessed(const std::string& device, std::uint64_t kilobytes);
void mmsDriveWantsCleaning(const std::string& device);
struct MmsDriveUse { // the use of a drive, for the server that has lent it
    std::uint64_t kilobytes = 0;
    bool wantsCleaning = false;
    DriveHealth health = DriveHealth::works;
};
MmsDriveUse mmsTakeDriveUse(const Drive& drive); // since the last call
void mmsAskForCleaning(const Drive& drive);      // the drive is cleaned as soon as no session or process uses it
bool mmsNeedsCleaning(const Drive& drive);       // the drive is to be cleaned, so an idle volume leaves it
void mmsClearBytesProcessed(const Drive& drive); // called when the drive is clean, or cannot be cleaned

// How many volumes of this type the library's drives can hold at once. Drives that do not answer count only while fewer
// than `needed` others do.
std::size_t mmsCountAvailableDrives(std::string_view library, DeviceType type, std::size_t needed = SIZE_MAX);

// ---- Library types -------------------------------------------------------------------------------------------------

struct MmsCheckin;
struct MmsCheckout;
struct MmsLabel;
struct MmsAudit;
struct MmsElement;
class MmsRobot;
class OutStreamDesc;
class MmsBatch;

struct MmsTypeRow { // a library type; a null member: there is nothing to do, or the type cannot do it
    LibraryType type;
    const char* name;
    unsigned least; // length of its name's shortest abbreviation
    // The keywords of DEFINE and UPDATE for such libraries and their drives.
    std::span<const char*const> libraryKeywords{}, driveKeywords{};
    // Sets attributes that the command has left open, and checks the others. `keyword` names a wrong one.
    MmsRc (*completeLibrary)(Library& library, const char*& keyword) = nullptr;
    MmsRc (*checkUpdate)(const Library& old, const Library& changed, const char*& keyword) = nullptr;
    // Checks a new library with the library's own software.
    MmsRc (*checkLibrary)(const Library& library) = nullptr;
    MmsRc (*completeDrive)(Drive& drive, const char*& keyword) = nullptr;
    // The drives that the library knows.
    MmsRc (*listDrives)(const std::string& library, std::vector<MmsDriveElement>& drives) = nullptr;
    MmsRc (*checkDrive)(const Drive& drive, const std::vector<MmsDriveElement>& drives, const char*& keyword) = nullptr;
    MmsRc (*identifyDrive)(Drive& drive, const MmsDevice& device) = nullptr;
    MmsRc (*identifyLibrary)(Library& library, const MmsDevice& device) = nullptr;
    // Called after a drive has become usable, has gone offline, or was deleted.
    void (*followDrive)(const Drive& drive, bool isUsable) = nullptr;

    // For libraries that move their cartridges themselves (mmsrobot.h): what must be done after each start before the
    // first work, and how a volume gets into a drive.
    MmsRc (*prepare)(const std::string& library) = nullptr;
    std::unique_ptr<MmsRobot> (*robot)() = nullptr;

    // Chooses a drive (MmsDrive::acquire) and mounts the volume there. Writes a scratch volume's name into the mount.
    MmsRc (*mount)(const Library& library, MmsMount& mount, MmsDrive& drive) = nullptr;
    void (*dismount)(MmsDrive& drive, const std::string& volume) = nullptr;
    // Makes this server the owner of a volume that is being defined. mmsVolumeInUse: another server has it.
    MmsRc (*acquireVolume)(const std::string& library, const std::string& volume) = nullptr;
    void (*countMounted)(const std::string& library, int more) = nullptr; // counts volumes in drives of clients
    void (*deleteVolume)(const std::string& library, const std::string& volume) = nullptr;
    MmsRc (*accessSide)(MmsDrive& drive, const MmsTurn& turn) = nullptr;
    void (*relabel)(const std::string& library, const std::string& volume) = nullptr;
    // Tells the manager that a volume has become a scratch or a private volume. Must not wait.
    void (*followStatus)(const LibVolume& row) = nullptr;
    bool namesVolumes = false; // its manager knows the volumes
    bool hasDrives = true;     // false: its manager has the drives
    // Whether the library's volumes are ejected before they are dismounted; null: they are.
    bool (*ejects)(const std::string& library) = nullptr;
    // Opens a conversation with the library's manager. Errors are reported.
    MmsRc (*beginBatch)(const std::string& library, std::unique_ptr<MmsBatch>& batch) = nullptr;

    // For libraries whose manager counts mount points: reserves `count` mount points together. Each is released with
    // its pointer in `reserved`.
    MmsRc (*reserve)(const DevClassPointer& devClass, std::size_t count, std::uint32_t rank, bool waits,
                     std::vector<std::shared_ptr<void>>& reserved) = nullptr;
    // Tells the library manager that the volume is idle. True: the manager may now dismount it.
    bool (*rest)(const MmsDrive& drive, const std::string& volume, std::uint32_t retentionMinutes) = nullptr;
    bool (*isReachedBy)(const Library& library, const std::string& agent) = nullptr;

    // The work of commands, as processes. Errors are reported.
    MmsRc (*checkIn)(MmsCheckin& request) = nullptr;
    MmsRc (*checkOut)(MmsCheckout& request) = nullptr;
    MmsRc (*label)(MmsLabel& request) = nullptr;
    MmsRc (*audit)(MmsAudit& request) = nullptr;
    MmsRc (*scan)(MmsAudit& request) = nullptr; // looks into all slots and ports again
    MmsRc (*listElements)(const std::string& library, std::vector<MmsElement>& elements) = nullptr;
    MmsRc (*clean)(const std::string& library, const std::string& drive) = nullptr;
    // Called when the server starts, on a thread of its own.
    void (*start)(const std::string& library) = nullptr;
    void (*show)(OutStreamDesc* out, const Drive& drive) = nullptr; // adds to the output of SHOW LIBRARY
};
const MmsTypeRow& mmsTypeOf(LibraryType type);           // MANUAL for unknown types
const MmsTypeRow& mmsTypeOf(const std::string& library); // without such a library: a row that does nothing
std::span<const MmsTypeRow* const> mmsAllTypes();
extern const MmsTypeRow mmsManualType, mmsScsiType, mmsFileType, mmsL8txType, mmsExternalType, mmsAcslsType,
    mmsSharedType;

// ---- Paths ---------------------------------------------------------------------------------------------------------

struct MmsOldPath { // a path that is taken over from the database of an older server
    std::string library{}, drive{}, device{};
    std::string server{}; // the server that uses the path; empty: this server
    std::string lun{}, directory{};
    std::uint32_t initiator = 0;
};

// Routines of the component that has the paths. An empty drive stands for the library itself.
struct MmsPaths {
    // Takes this server's path, if it is online. Gives its device, and an object that holds the path while it exists.
    MmsRc (*take)(const std::string& library, const std::string& drive, std::string& device,
                  std::shared_ptr<void>& held); // mmsNoPath: no path is online
    // As `take`, for the path from a file server (empty: any).
    MmsRc (*takeFrom)(const std::string& filer, const std::string& library, const std::string& drive,
                      std::string& device, std::shared_ptr<void>& held);
    // As `take`, but does not hold the path. mmsNoPath: `device` may name the device of a path that is offline.
    MmsRc (*find)(const std::string& library, const std::string& drive, std::string& device);
    MmsRc (*findFrom)(const std::string& server, const std::string& library, const std::string& drive,
                      std::string& device) = nullptr; // the path from another server
    // mmsHasPaths: there are paths. Else none can be defined until the transaction ends.
    MmsRc (*checkNone)(TmTxnDesc* txn, const std::string& library, const std::string& drive);
    // Whether this server or a file server has an online path to the drive.
    bool (*isReached)(const std::string& library, const std::string& drive);
    void (*takeOffline)(const std::string& library, const std::string& drive); // this server's path; with a message
    // Defines a path. An existing path is no error. A missing server is reported, but is no error either.
    MmsRc (*define)(TmTxnDesc* txn, const MmsOldPath& path);
};
void mmsSetPaths(const MmsPaths* paths); // set while the component of the paths runs; else null

// ---- Changes -------------------------------------------------------------------------------------------------------

// What one keyword of a command changes in a library or a drive.
template <typename Row> struct MmsChange {
    const char* keyword;
    std::function<void(Row&)> apply;
};
using LibraryChanges = std::vector<MmsChange<Library>>;
using DriveChanges = std::vector<MmsChange<Drive>>;

// The following routines run in the caller's transaction, which then holds the lock of all libraries. The state in
// memory changes when it commits. `keyword` names the keyword that an error is about.
[[nodiscard]] MmsRc mmsDefineLibrary(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                     const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc mmsUpdateLibrary(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                     const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc mmsDeleteLibrary(TmTxnDesc* txn, const std::string& name);
[[nodiscard]] MmsRc mmsDefineDrive(TmTxnDesc* txn, const std::string& administrator, const std::string& library,
                                   const std::string& name, const DriveChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc mmsUpdateDrive(TmTxnDesc* txn, const std::string& administrator, const std::string& library,
                                   const std::string& name, const DriveChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc mmsDeleteDrive(TmTxnDesc* txn, const std::string& library, const std::string& name);
// For the definition of a path: identifies the drive that it leads to, or with an empty name the library. The known
// serial number must match, unless the device may have been replaced.
[[nodiscard]] MmsRc mmsIdentify(TmTxnDesc* txn, const std::string& library, const std::string& drive,
                                const std::vector<MmsDevice>& devices, bool mayBeReplaced = false);
// Clears the drive's serial number, and its element if the library can tell that again.
void mmsForgetIdentity(Drive& drive, const MmsDevice& device);
// Applies the changes to a row that is not stored.
[[nodiscard]] MmsRc mmsDescribeLibrary(Library& library, const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc mmsDescribeDrive(LibraryType type, Drive& drive, const DriveChanges& changes, const char*& keyword);

// Rows as the transaction sees them.
[[nodiscard]] MmsRc mmsFetchLibrary(TmTxnDesc* txn, Library& library); // by its name
[[nodiscard]] MmsRc mmsFetchDrive(TmTxnDesc* txn, Drive& drive);       // by both names

// The lock under which all tables of libraries, drives and their volumes are changed (exclusive) or read (shared).
[[nodiscard]] MmsRc mmsLockUniverse(TmTxnDesc* txn, LockMode mode);
// Runs the work when the outcome of the transaction is known. False: the transaction cannot take the work.
[[nodiscard]] bool mmsAtEnd(TmTxnDesc* txn, std::function<void(bool aborts)> work);
// Reports a failed table operation, and returns the answer for it; mmsOk for 0.
[[nodiscard]] MmsRc mmsTableRc(SourceLine place, TbRc rc);

// ---- Start ---------------------------------------------------------------------------------------------------------

[[nodiscard]] int mmsInit(); // called when the device classes are known; 0, or another value after a message
void mmsHalt();
// Starts the thread that keeps in step with the managers of shared libraries, once sessions can be opened.
[[nodiscard]] int mmsStartPolling();
void mmsHaltPolling(); // call it when no volume is mounted any more
bool mmsHasTables();   // false: libraries and drives are only in memory
// These store rows only in memory.
void mmsPutLibrary(Library library);
void mmsPutDrive(Drive drive);
void mmsDropAll();

// Libraries and their drives: the layer between device classes and devices. A volume of a class with a library is used
// in a drive of it:
//
//     MmsDrive drive;
//     MmsMount mount{.devClass = devClass, .volume = name, .writes = true};
//     if (MmsRc rc = MmsMountVolume(mount, drive)) return rc;      // mount.volume: the one that was chosen
//     ... drive.device() ...                                       // the volume leaves it when the lease ends
//
// What differs from one library type to the other stands in a table with a row for each. Memory follows the tables of
// libraries and drives; what it knows besides is how the drives are used now.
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
#include "kernel/message.h"
#include "kernel/pkthread.h"

enum MmsRc : int { // fixed: shown by traces
    mmsOk = 0,
    mmsCancelled = 2,
    mmsTold = 3,     // a message has told what is wrong with the command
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
    mmsNotOfLibrary = 162, // such a library has no such attribute
    mmsFixedAttribute = 163,
    mmsOtherLibrary = 164, // its serial number is another one
    mmsBadDriveAttribute = 166,
    mmsNotOfDrive = 167,
    mmsFixedDriveAttribute = 168,
    mmsOtherDrive = 169, // its serial number is another one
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
    mmsVolumeMoves = 198,   // it is being checked in or out
    mmsDriveAway = 208,
    mmsNoLabelSource = 210,
    mmsVolumeIsKnown = 211, // a pool or the history has it
    mmsBadOwner = 231,
    mmsNoManager = 232, // a server that controls the library
    mmsNoSecondManager = 233,
    mmsPortsFull = 240,
    mmsHasPaths = 235, // the drive
    mmsDriveIsDeleted = 238,
    mmsDriveIsUpdated = 239,
    mmsLibraryIsDeleted = 242,
    mmsLibraryIsUpdated = 243,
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

LibraryPointer MmsFindLibDesc(std::string_view name); // null: there is none
std::vector<LibraryPointer> MmsAllLibraries();        // by their names

enum class DriveState { unknown = 0, loaded = 1, unloaded = 2, empty = 3, reserved = 4, unavailable = 5 };
const char* MmsGetDriveStateName(DriveState state);          // "LOADED"
enum class DriveChange { none = 0, update = 1, remove = 2 }; // by a transaction that has not ended

enum class DriveHealth {
    works,
    suspect, // the drive has failed: mounts choose other drives first, for five minutes
    silent,  // the drive does not answer, or does not do what it is told: no mount gets it until it does
    taken,   // another system uses the drive: no mount gets it until that system lets it go
    broken,  // the drive is offline until UPDATE DRIVE sets it online
};

struct DriveView { // a drive as it is now
    DrivePointer drive{};
    DriveState state = DriveState::unknown;
    DriveChange change = DriveChange::none;
    std::string volume{}; // in it
    bool isInUse = false;
    ThreadContext user{};
    Date offlineSince{};
    DriveHealth health = DriveHealth::works;

    bool isAway() const { return health == DriveHealth::silent || health == DriveHealth::taken; }
};
std::vector<DriveView> MmsListDrives(std::string_view library); // by their names
bool MmsFindDriveDesc(std::string_view library, std::string_view drive, DriveView& view);
std::string MmsGetDriveName(const Drive& drive); // as messages name it, with its device: "D1 (/mnt/one)"
// By which device another server reaches it. mmsNoPath
[[nodiscard]] MmsRc MmsFindPathFrom(const std::string& server, const Drive& drive, std::string& device);

class MmsLibraryUse // while somebody has it, the library is neither changed nor deleted
{
public:
    MmsLibraryUse() = default;
    ~MmsLibraryUse() { release(); }
    MmsLibraryUse(MmsLibraryUse&& other) noexcept : name(std::exchange(other.name, {})) {}
    MmsLibraryUse& operator=(MmsLibraryUse&& other) noexcept;
    [[nodiscard]] MmsRc take(std::string_view library); // mmsNoLibrary, mmsLibraryIsDeleted, mmsLibraryIsUpdated
    void release();

private:
    std::string name{};
};

// ---- Using drives --------------------------------------------------------------------------------------------------

struct MmsMount {               // a volume that is to be mounted in a drive
    DevClassPointer devClass{}; // its library, its device type, and how long to wait
    std::string volume{};       // empty: any scratch one
    bool writes = false;
    bool isEmpty = false;                     // nothing on the volume counts
    std::uint32_t lastUse = 1;                // what for, as the volume's row tells it
    std::optional<std::uint32_t> mediaType{}; // of the volume, once its library has told it
    // For a client of a shared library: who uses the drive, and whose the volume is. Empty: this server.
    std::string client{}, owner{};
    std::vector<std::string> drives{};   // of which the client can use any; empty: those to which it has a path
    std::uint64_t driveUntilNs = 0;      // end of the wait for a drive; 0: as MOUNTWAIT of the class says
    std::multiset<std::string> failed{}; // drives, once for each failure; after three the mount takes only others
};
// Drives for disks that are written again and again also take those that are written once.
bool MmsIsOfType(DeviceType ofDrive, DeviceType wanted);
// Whether the drive reads, or writes, cartridges of this kind, if need be in this format. True unless both are known.
bool MmsTakesMedium(const Drive& drive, std::optional<std::uint32_t> mediaType, bool writes, std::uint32_t format = 0);
std::uint32_t MmsFormatFor(const MmsMount& mount); // in which its class begins a volume; 0: in any

std::uint64_t MmsWaitEnd(const DevClass& devClass);  // of who begins to wait now; clockMonotonicNs
std::uint32_t MmsLastUseOf(std::string_view ending); // for which volumes get such a name: ".BFS", "DBB"

struct MmsDriveElement { // where a library has a drive
    std::uint16_t address = 0;
    std::string serial{}; // empty: it does not tell this
};
struct MmsDevice { // what answers by the device of a path
    std::string name{};
    bool answers = false; // else it is away, or somebody else has it
    DeviceIdentity identity{};
    DeviceType type{};                     // of the volumes that it takes
    std::vector<MmsDriveElement> drives{}; // of the library of a drive, if that has told them
};
MmsDevice MmsAskDevice(const std::string& name, bool waits = false); // for who has it now
// A drive, and then its library. That can take long, as when its door is open: nobody may wait for who asks.
MmsDevice MmsAskDrive(const std::string& library, const std::string& name);

struct PvrTypeRow;
class MmsDrive // the right to use a drive, with its path from this server
{
public:
    MmsDrive();
    ~MmsDrive();
    MmsDrive(MmsDrive&& other) noexcept;
    MmsDrive& operator=(MmsDrive&& other) noexcept;

    // A free one of the class's library that fits, if need be after the class's mount wait. mmsNoFreeDrive and
    // mmsNoLibrary after a message; mmsCancelled; mmsDriveAway: another system has them.
    [[nodiscard]] MmsRc acquire(const MmsMount& mount);
    [[nodiscard]] MmsRc acquire(const std::string& library, const std::string& drive); // this one, at once
    // Any free one, for work of the library itself; volumes that are idle in drives make room. mmsNoFreeDrive.
    [[nodiscard]] MmsRc borrow(const std::string& library, std::optional<std::uint32_t> mediaType = {},
                               bool writes = false, DeviceType type = DeviceType::none);
    // One that somebody else has given this server: it is known here only as long as this lives.
    void adopt(Drive definition, std::string device);
    void release();                    // what is mounted in it is dismounted first
    void giveUp(bool isTaken = false); // the same; it does not work, or another system has it: others are tried first
    // A client of a shared library goes on using the drive, whether or not this server runs: it is left with the volume
    // in it, and had again after the next start. False: nobody has it.
    void leaveToClient();
    [[nodiscard]] bool resumeForClient(const std::string& library, const std::string& drive);
    void liftReservation() const; // that somebody else has left, if the library's definition allows that
    explicit operator bool() const { return lease != nullptr; }

    const Drive& definition() const;
    const std::string& device() const;                      // by its path; "FILE" of a drive that needs none
    const PvrTypeRow* type() const;                         // null: nobody knows what it is
    bool works() const;                                     // else it has failed here, and is to be released
    void tell(DriveState state, const std::string& volume); // what is in it now

private:
    friend MmsRc MmsMountVolume(MmsMount& mount, MmsDrive& drive);
    bool answers(); // else it has been given up
    struct Lease;
    std::unique_ptr<Lease> lease;
};
// Through the library type. The drive is in use, and the library too, until the lease ends.
[[nodiscard]] MmsRc MmsMountVolume(MmsMount& mount, MmsDrive& drive);
[[nodiscard]] MmsRc MmsAcquireVolume(const std::string& library, const std::string& volume);
void MmsDeleteVolume(const std::string& library, const std::string& volume); // the server needs it no more

enum class MmsSide { none, wrong, right }; // in the drive: nothing, something else than the side that is needed, it
struct MmsTurn { // a volume lies in its drive, which nobody has open, and its other side is needed
    std::string volume{};
    bool isSideB = false, writes = false;
    std::uint32_t minutes = 60; // for which people are waited for
    std::function<MmsSide()> look{};
    std::function<void()> eject{};
};
[[nodiscard]] MmsRc MmsAccessSide(MmsDrive& drive, const MmsTurn& turn);

// ---- Failures and cleaning -----------------------------------------------------------------------------------------

// Notes that a drive has failed. A broken drive goes offline, after a message, unless it is the last one. Otherwise the
// volume may be to blame, and mounts choose the drive last for five minutes.
void MmsDriveHasFailed(const Drive& drive, bool isBroken);
void MmsDriveHasFailed(const std::string& device, bool isBroken);
bool MmsIsReplaceable(const MmsDrive& drive); // it fails, and its library brings the volume to another one
bool MmsFindDriveAt(const std::string& device, DriveView& view); // by which this server reaches it
bool MmsHasOtherDrive(const std::string& device); // besides this one, free or in use, that reads the same volumes

// Likewise, what it has read and written since he told it last, and that it says itself that it is dirty.
void MmsLogBytesProcessed(const std::string& device, std::uint64_t kilobytes);
void MmsDriveWantsCleaning(const std::string& device);
struct MmsDriveUse { // of one that somebody else has given this server, for him
    std::uint64_t kilobytes = 0;
    bool wantsCleaning = false;
    DriveHealth health = DriveHealth::works;
};
MmsDriveUse MmsTakeDriveUse(const Drive& drive); // since it was asked last
void MmsAskForCleaning(const Drive& drive);      // before its next volume, whatever it was defined for
bool MmsNeedsCleaning(const Drive& drive, bool& isAsked);
void MmsClearBytesProcessed(const Drive& drive); // it is clean, or cannot be cleaned

// How many volumes of this type the library's drives can hold at once.
std::size_t MmsCountAvailableDrives(std::string_view library, DeviceType type);

// ---- Library types -------------------------------------------------------------------------------------------------

struct MmsCheckin;
struct MmsCheckout;
struct MmsLabel;
struct MmsAudit;
struct MmsElement;
class MmsRobot;
class outStreamDesc;
class MmsBatch;

struct MmsTypeRow { // a library type. Null: there is nothing to do, or it does not know the operation
    LibraryType type;
    const char* name;
    unsigned least;       // the shortest abbreviation of its name
    bool isBuilt = false; // else it cannot be defined
    // The keywords of DEFINE and UPDATE that say something of such a library (besides LIBTYPE) and its drives.
    std::span<const char*const> libraryKeywords{}, driveKeywords{};
    // What a command has left open, and what is wrong with it: then `keyword` names it.
    MmsRc (*completeLibrary)(Library& library, const char*& keyword) = nullptr;
    // An update of a library that would say this is not allowed.
    MmsRc (*checkUpdate)(const Library& old, const Library& changed, const char*& keyword) = nullptr;
    // A new one, when its own software can be asked.
    MmsRc (*checkLibrary)(const Library& library) = nullptr;
    MmsRc (*completeDrive)(Drive& drive, const char*& keyword) = nullptr;
    // What the library knows of its drives, and whether one that is defined or updated now can be one of them.
    MmsRc (*listDrives)(const std::string& library, std::vector<MmsDriveElement>& drives) = nullptr;
    MmsRc (*checkDrive)(const Drive& drive, const std::vector<MmsDriveElement>& drives, const char*& keyword) = nullptr;
    // A path leads there by this device. Nobody is asked any more, since others wait.
    MmsRc (*identifyDrive)(Drive& drive, const MmsDevice& device) = nullptr;
    MmsRc (*identifyLibrary)(Library& library, const MmsDevice& device) = nullptr;
    // Later, when a drive has become usable, or is offline or deleted.
    void (*followDrive)(const Drive& drive, bool isUsable) = nullptr;

    // Libraries that move their cartridges themselves (mmsrobot.h): what must be done before the first work there after
    // each start, and how a volume gets into a drive. Then they mount and dismount all in the same way.
    MmsRc (*prepare)(const std::string& library) = nullptr;
    std::unique_ptr<MmsRobot> (*robot)() = nullptr;

    // Chooses a drive (MmsDrive::acquire) and brings the volume there; writes the name of a scratch one into the mount.
    MmsRc (*mount)(const Library& library, MmsMount& mount, MmsDrive& drive) = nullptr;
    void (*dismount)(MmsDrive& drive, const std::string& volume) = nullptr;
    // A volume that is defined now becomes this server's. mmsVolumeInUse: it is somebody else's.
    MmsRc (*acquireVolume)(const std::string& library, const std::string& volume) = nullptr;
    void (*countMounted)(const std::string& library, int more) = nullptr; // that neither of these two has moved
    void (*deleteVolume)(const std::string& library, const std::string& volume) = nullptr;
    MmsRc (*accessSide)(MmsDrive& drive, const MmsTurn& turn) = nullptr;
    void (*relabel)(const std::string& library, const std::string& volume) = nullptr; // one that was given up
    // A volume has become a scratch or private one. Who tells it must not wait.
    void (*followStatus)(const LibVolume& row) = nullptr;
    bool isRobotic = false;     // nobody takes volumes out of its drives by hand
    bool namesVolumes = false;  // its manager knows them, so that nobody reads barcodes or looks into ports
    bool hasDrives = true;      // else its manager has them, and the mount adopts one
    bool (*ejects)() = nullptr; // whether volumes are ejected before they are dismounted; null: they are
    // Its manager knows which volumes it has, and takes them out. After a message when it fails.
    MmsRc (*beginBatch)(const std::string& library, std::unique_ptr<MmsBatch>& batch) = nullptr;

    // For libraries whose manager also counts who uses volumes. Mount points that are needed together are asked for
    // together; each ends with what stands for it. mmsNoFreeDrive, mmsCancelled; else after a message.
    MmsRc (*reserve)(const DevClassPointer& devClass, std::size_t count, std::uint32_t rank, bool waits,
                     std::vector<std::shared_ptr<void>>& reserved) = nullptr;
    // Nobody uses the volume now. True: from then on the manager sees to it that it leaves the drive, and it is mounted
    // once more before its next use; the drive that it has is offered for that.
    bool (*rest)(const MmsDrive& drive, const std::string& volume, std::uint32_t retentionMinutes) = nullptr;
    // Whether the manager knows a path from the storage agent to a drive.
    bool (*isReachedBy)(const Library& library, const std::string& agent) = nullptr;

    // What commands ask for, as processes; after messages when it fails.
    MmsRc (*checkIn)(MmsCheckin& request) = nullptr;
    MmsRc (*checkOut)(MmsCheckout& request) = nullptr;
    MmsRc (*label)(MmsLabel& request) = nullptr;
    MmsRc (*audit)(MmsAudit& request) = nullptr;
    MmsRc (*scan)(MmsAudit& request) = nullptr; // looks into all slots and ports again
    MmsRc (*listElements)(const std::string& library, std::vector<MmsElement>& elements) = nullptr;
    MmsRc (*clean)(const std::string& library, const std::string& drive) = nullptr;
    // When the server starts, on a thread of its own.
    void (*start)(const std::string& library) = nullptr;
    void (*show)(outStreamDesc* out, const Drive& drive) = nullptr; // what SHOW LIBRARY tells of its drives besides
};
const MmsTypeRow& MmsTypeOf(LibraryType type); // MANUAL for what nobody knows
std::span<const MmsTypeRow* const> MmsAllTypes();
extern const MmsTypeRow mmsManualType, mmsScsiType, mmsFileType, mmsL8txType, mmsExternalType, mmsAcslsType,
    mmsSharedType;

// ---- Paths ---------------------------------------------------------------------------------------------------------

struct MmsOldPath { // as the databases of older servers have it in other rows
    std::string library{}, drive{}, device{};
    std::string server{}; // that reaches it; empty: this one
    std::string lun{}, directory{};
    std::uint32_t initiator = 0;
};

// What the component with the paths answers. An empty drive stands for the library itself.
struct MmsPaths {
    // From this server, if it is online: its device, and something that holds the path while it exists.
    MmsRc (*take)(const std::string& library, const std::string& drive, std::string& device,
                  std::shared_ptr<void>& held); // mmsNoPath
    // By the path of a file server, or of any if that is empty; the device is one for this server, too.
    MmsRc (*takeFrom)(const std::string& filer, const std::string& library, const std::string& drive,
                      std::string& device, std::shared_ptr<void>& held);
    // As `take` without holding it, for displays. The device of a path that is offline comes with mmsNoPath.
    MmsRc (*find)(const std::string& library, const std::string& drive, std::string& device);
    MmsRc (*findFrom)(const std::string& server, const std::string& library, const std::string& drive,
                      std::string& device) = nullptr; // for another server
    MmsRc (*exists)(tmTxnDesc* txn, const std::string& library, const std::string& drive,
                    bool& exists);                                             // from anywhere
    void (*takeOffline)(const std::string& library, const std::string& drive); // that from this server; with a message
    MmsRc (*removeAll)(tmTxnDesc* txn, const std::string& library, const std::string& drive);
    // That it exists is no failure; nor that the server is gone, after a message.
    MmsRc (*define)(tmTxnDesc* txn, const MmsOldPath& path);
};
void MmsSetPaths(const MmsPaths* paths); // at its start; null: it has ended

// ---- Changes -------------------------------------------------------------------------------------------------------

// What a command says of a library or a drive, keyword by keyword; all else stays.
template <typename Row> struct MmsChange {
    const char* keyword;
    std::function<void(Row&)> apply;
};
using LibraryChanges = std::vector<MmsChange<Library>>;
using DriveChanges = std::vector<MmsChange<Drive>>;

// In the caller's transaction, which then holds the catalogue; memory follows when it has committed. Where the answer
// is about a keyword, `keyword` names it.
[[nodiscard]] MmsRc MmsDefineLibrary(tmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                     const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc MmsUpdateLibrary(tmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                     const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc MmsDeleteLibrary(tmTxnDesc* txn, const std::string& name);
[[nodiscard]] MmsRc MmsDefineDrive(tmTxnDesc* txn, const std::string& administrator, const std::string& library,
                                   const std::string& name, const DriveChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc MmsUpdateDrive(tmTxnDesc* txn, const std::string& administrator, const std::string& library,
                                   const std::string& name, const DriveChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc MmsDeleteDrive(tmTxnDesc* txn, const std::string& library, const std::string& name,
                                   bool withPaths = false);
// For whoever defines a path: what the device is that it leads to. An empty drive stands for the library, which can
// have several. They have been asked before, since nobody else is to wait for one that does not answer. It must have
// the serial number that is known, unless it may have been replaced.
[[nodiscard]] MmsRc MmsIdentify(tmTxnDesc* txn, const std::string& library, const std::string& drive,
                                const std::vector<MmsDevice>& devices, bool mayBeReplaced = false);
// Clears the drive's serial number and, where the library tells it anew, its element. So a replaced drive is accepted:
// MmsIdentify enters what the device tells.
void MmsForgetIdentity(Drive& drive, const MmsDevice& device);
// The same rules for a row that goes into no table.
[[nodiscard]] MmsRc MmsDescribeLibrary(Library& library, const LibraryChanges& changes, const char*& keyword);
[[nodiscard]] MmsRc MmsDescribeDrive(LibraryType type, Drive& drive, const DriveChanges& changes, const char*& keyword);

// Rows as the transaction sees them.
[[nodiscard]] MmsRc MmsFetchLibrary(tmTxnDesc* txn, Library& library); // by its name; mmsNoLibrary
[[nodiscard]] MmsRc MmsFetchDrive(tmTxnDesc* txn, Drive& drive);       // by both names; mmsNoDrive

// The lock under which all tables of libraries, drives and their volumes are changed (exclusive) or read (shared).
[[nodiscard]] MmsRc MmsLockUniverse(tmTxnDesc* txn, LockMode mode);
// Work for the time when the outcome of the transaction is known. False: it takes no more.
[[nodiscard]] bool MmsAtEnd(tmTxnDesc* txn, std::function<void(bool aborts)> work);
// The answer for a failed table operation, which is reported; 0 for 0.
[[nodiscard]] MmsRc MmsTableRc(SourceLine place, int tbRc, Message<Here, Int, Text> message, const TableBase& table);

// ---- Start ---------------------------------------------------------------------------------------------------------

[[nodiscard]] int MmsInit(); // after the device classes are known; 0, or after a message
void MmsHalt();
// Once sessions can be begun: a thread that keeps in step with the managers of shared libraries.
[[nodiscard]] int MmsStartPolling();
void MmsHaltPolling(); // when nothing is mounted any more
bool mmsHasTables();   // else all comes from the device configuration
// In memory only, from the device configuration file: for a server without its database, and for a storage agent.
void MmsPutLibrary(Library library);
void MmsPutDrive(Drive drive);
void MmsDropAll();

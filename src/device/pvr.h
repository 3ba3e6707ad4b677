// Volumes of device classes, for code that has one open. Each occupies a mount point of its class, and their number is
// limited:
//
//     PvrMountPoint mountPoint;
//     if (PvrRc rc = mountPoint.acquire(devClass, PvrRank::store, true)) return rc;
//     std::unique_ptr<PvrVolume> volume;
//     if (PvrRc rc = pvrOpen(std::move(mountPoint), {name, id, PvrMode::write, capacity}, volume)) return rc;
//     if (PvrRc rc = volume->write(block)) return rc;               // pvrEndOfVolume: it belongs on the next one
//     return volume->flush();
//
// What differs between device types is in a table with a row for each.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "device/pvrblock.h"
#include "device/pvrclass.h"
#include "kernel/pkthread.h"
#include "process/media.h"

class MmsDrive;
class PvrBegun;
struct DeviceIdentity;
struct MmsMount;

enum PvrRc : int {
    pvrOk = 0,
    pvrCancelled = 2,
    pvrNoVolume = 3, // the volume does not exist, or cannot be used
    pvrFailed = 4,
    pvrNoMountPoint = 14,
    pvrIoError = 30,
    pvrUnreachable = 32, // for now; the volume itself is not at fault
    pvrWrongBlock = 33,  // the block is not the one that was written there
    pvrInUse = 53,       // the volume holds data that may be needed
    pvrBlank = 77,       // nothing was ever written there
    pvrEndOfVolume = 95,
    pvrEndOfSide = 96, // the other side is up now: the rest is to be written there
};

enum class PvrMode { read, write, writeEmpty }; // writeEmpty: all data on the volume may be overwritten

// The importance of a user: the lower the number, the earlier it gets mount points, and it can end users with higher
// numbers. Fixed: sent.
enum class PvrRank : std::uint32_t { stream = 1, restore = 2, store = 8, process = 9 };
// For a session or process that reads or writes volumes of pools.
PvrRank pvrRankOf(PvrMode mode, const ThreadContext& user = pkGetThreadContext());
// Whether a user that waits for a mount point or a volume may end the session or process that has it.
bool pvrMayEnd(PvrRank wants, PvrRank has);
// Ends a session or process, unless it is ending already: then it gives back what it has. `volume`: the one that is
// needed, if not a mount point.
bool pvrEnd(const ThreadContext& holder, const std::string& volume = {});

struct PvrMount { // a mount point in use
    DevClassPointer devClass;
    PvrRank rank = PvrRank::stream;
    std::string volume{}; // empty: none yet
    PvrMode mode = PvrMode::read;
    ThreadContext user{};
    std::int64_t since = 0;              // seconds since 1970
    std::shared_ptr<void> reservation{}; // at the manager of the class's library, if it counts mount points, too
    std::function<bool()> endUser{};     // ends the client that it is lent to; called without a mutex
    std::uint64_t number = 0;            // of a lent mount point
    bool isAsked = false;                // its user was asked to end
    const void* keeper = nullptr;        // the PvrKeep that keeps it after its return, until it is needed
    std::uint64_t keptUntilNs = 0;       // from then on any user can take it
};
std::vector<PvrMount> pvrListMounts();

struct PvrWaiter { // for a mount point
    std::string className{};
    ThreadContext user{};
    PvrRank rank{};
};
std::vector<PvrWaiter> pvrListWaiters(); // in the order in which they are served

// Called before each wait for a mount point or a volume. pvrOk: wait; pvrNoMountPoint: the caller does not wait for
// this; pvrCancelled.
[[nodiscard]] PvrRc pvrMayWait(const Media& what);
extern PvrRc (*const pvrAskClient)(const Media& what); // asks the client that the calling thread works for, if any

class PvrNoWait // while it exists, the calling thread never waits for mount points or volumes
{
public:
    PvrNoWait();
    ~PvrNoWait();
    PvrNoWait(const PvrNoWait&) = delete;
    PvrNoWait& operator=(const PvrNoWait&) = delete;
    bool hasRefused = false; // a wait was refused
};

// While it exists, the calling thread keeps the drives that it gives back, so that work in many transactions does not
// change tapes after each. They are released when the thread waits for something, when a more important user needs
// them, and after some minutes without use when any user does; with `writesToTheEnd`, those that it has written to are
// kept after that time, too.
class PvrKeep
{
public:
    explicit PvrKeep(bool writesToTheEnd = false);
    ~PvrKeep();
    PvrKeep(const PvrKeep&) = delete;
    PvrKeep& operator=(const PvrKeep&) = delete;
    static void giveUp(); // releases what the calling thread has kept

    const bool writesToTheEnd;

private:
    const PvrKeep* const before;
};
bool pvrIsKept(const DevClass& devClass, const std::string& volume); // whether the volume stays in its drive

class PvrMountPoint // the right to have one volume of a class open
{
public:
    PvrMountPoint() = default;
    ~PvrMountPoint() { release(); }
    PvrMountPoint(PvrMountPoint&& other) noexcept : mount(std::exchange(other.mount, nullptr)) {}
    PvrMountPoint& operator=(PvrMountPoint&& other) noexcept;

    // During a wait, the volumes that the thread has open are laid down (see device/pvropen.h). pvrNoMountPoint: none
    // is free, or there never is one; pvrCancelled. `volume`, `pool`: for the displays, if known.
    [[nodiscard]] PvrRc acquire(const DevClassPointer& devClass, PvrRank rank, bool waits,
                                const std::string& volume = {}, const std::string& pool = {});
    void release();
    explicit operator bool() const { return mount != nullptr; }
    const DevClass& devClass() const { return *mount->devClass; }
    const DevClassPointer& devClassPointer() const { return mount->devClass; }
    PvrRank rank() const { return mount->rank; }
    void tellVolume(const std::string& volume, PvrMode mode); // for the displays
    void lend(std::function<bool()> endUser);                 // to a client, which the routine ends

    // For volumes that are used together: takes all mount points at once, and holds none while it waits. `wait`: shows
    // the wait, and for what volume, in displays.
    [[nodiscard]] static PvrRc acquireAll(const std::vector<DevClassPointer>& classes, PvrRank rank, bool waits,
                                          std::vector<PvrMountPoint>& mountPoints, MediaNote* wait = nullptr);

private:
    bool takeKept(const DevClass& devClass, PvrRank rank, const std::string& volume);

    PvrMount* mount = nullptr;
};
bool pvrMayOpenBoth(std::uint32_t classId, std::uint32_t otherId); // whether volumes of both can be open at once

struct PvrRequest {
    std::string name{};
    std::uint32_t id = 0; // written into each block
    PvrMode mode = PvrMode::read;
    std::uint64_t capacity = 0; // bytes, when it is written
    bool discards = false;      // what is written is discarded, in a test
    std::uint64_t written = 0;  // bytes that are there already, when it is written
    std::string device{};       // of the volume's drive; empty: the class has no library
    MmsDrive* drive = nullptr;  // that drive, as long as the volume is open
    std::string use = "BFS";    // the use of a new volume, with which its name ends; empty: not known
    std::string pool{};         // for the displays
    std::string attributes{};   // kept with the volume, if the caller keeps any
    int keptDays = 0;           // for so many days nobody may delete what is written now
    bool mustBeBlank = false;   // for writing: a medium with anything but its label gives pvrNoVolume
    bool staysOpen = false;     // also while its user waits, since threads read ahead from it
    bool isNamed = false;       // to be written: a user chose the name, so other programs can have made such a file
};

class PvrVolume // an open volume, at its beginning at first; for one thread at a time
{
public:
    virtual ~PvrVolume() = default;
    // The position of the next block, in a form of the device type's own: at most 48 bytes, which callers can store.
    virtual std::string position() const = 0;
    [[nodiscard]] virtual PvrRc seek(std::string_view position) = 0;
    [[nodiscard]] virtual PvrRc skip(std::uint64_t blocks) = 0;
    // Blocks of up to pvrBlockSize bytes with their header, for which the writer leaves room. A block must have exactly
    // the size of the reader's buffer.
    [[nodiscard]] virtual PvrRc write(std::span<std::byte> block) = 0;
    [[nodiscard]] virtual PvrRc read(std::span<std::byte> block) = 0;
    // For code that knows neither the sizes of the blocks nor the volume's id: all blocks must have the id of the first
    // one. pvrEndOfVolume: there are no more blocks.
    [[nodiscard]] virtual PvrRc readNext(std::span<std::byte> block, std::size_t& size) = 0;
    [[nodiscard]] virtual PvrRc flush() = 0;                // returns when written data survive a power failure
    virtual bool flushesUnmounted() const { return false; } // also after another volume has got its mount point
    // Reads the block that lies so many behind the next one, like readNext, and does not move. Any number of threads
    // can call it at once.
    [[nodiscard]] virtual PvrRc readAhead(std::uint64_t, std::span<std::byte>, std::size_t&) { return pvrFailed; }
    virtual bool canReadAhead() const { return false; }
    // For a volume that is to be written from its beginning: the bytes that fit on it (0: see its class), and the
    // attributes to keep with it, if they differ from those of its type.
    virtual std::uint64_t capacity() const { return 0; }
    virtual std::string attributes() const { return {}; }
    virtual bool isTwoSided() const { return false; }
    // Whether each part of an object is stored as a unit. Then the writer ends each part with endPart, which returns
    // its position, and parts are deleted with PvrTypeRow::forget.
    virtual bool keepsParts() const { return false; }
    [[nodiscard]] virtual PvrRc endPart(std::string&) { return pvrOk; }

    virtual void leaveToOthers() {} // the calling thread no longer uses it

    std::string name{};                // from pvrOpen
    DevClassPointer devClass{};        // from pvrOpen
    PvrMountPoint mountPoint;          // from pvrOpen; none: it was lost, which the next call reports
    std::shared_ptr<MmsDrive> drive{}; // from pvrOpen; null: the class has no library
};
bool pvrUsesLibrary(const DevClass& devClass);
// Errors are reported.
[[nodiscard]] PvrRc pvrOpen(PvrMountPoint mountPoint, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);

struct PvrSides { // of media with two sides, which people turn over
    bool (*areTwo)(const std::string& device);
    bool (*isB)(const std::string& device); // whether side B is up
    PvrRc (*labelB)(const std::string& device, const std::string& label);
};

struct PvrTypeRow { // a device type
    DeviceType type;
    const char* name;
    std::string_view (*attributes)(); // describe how its volumes are written; stored with each
    PvrRc (*open)(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);
    // Makes a new volume, if the class has room for it. The seed makes names differ, and their ending (".BFS") tells
    // the volume's use. Until `begun` ends, a volume that is a file is removed after a crash. pvrEndOfVolume: there is
    // no room.
    PvrRc (*makeScratch)(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                         PvrBegun& begun);
    // The size of a volume that is to be defined; pvrInUse, pvrNoVolume.
    PvrRc (*measure)(const DevClass& devClass, const std::string& name, std::uint64_t& bytes);
    // Marks a volume before anything is written, so that no other server can define it, too. Null: no other could.
    void (*claim)(const std::string& name, std::uint32_t id) = nullptr;
    // Gives up the volume's data, so that others can define it again. Called while a transaction ends, so it must not
    // wait.
    void (*remove)(const DevClass& devClass, const std::string& name, bool isScratch);
    std::string (*fullName)(const DevClass& devClass, const std::string& name);
    std::uint64_t (*freeBytes)(const DevClass& devClass); // for new volumes
    // The position so many blocks further on, or back; null: only the device can tell.
    std::string (*move)(std::string_view position, std::int64_t blocks) = nullptr;
    bool isMadeByWriting = false; // a volume that does not exist yet can be defined
    // Reads the label of the volume in a drive, in capitals. pvrNoVolume: there is none; pvrBlank; pvrWrongBlock: it
    // has no label. Volumes of types with this routine stay in their drives after use.
    PvrRc (*readLabel)(const std::string& device, std::string& label) = nullptr;
    // The device's type, if it is a drive of this type or its family.
    DeviceType (*identify)(const std::string& device, const DeviceIdentity& found) = nullptr;

    // The following members are for media that the server labels.
    //
    // Writes a label in place of all data on the medium, which the caller knows to be unneeded. pvrInUse: it is
    // write-protected.
    PvrRc (*writeLabel)(const std::string& device, const std::string& label) = nullptr;
    // Whether the medium in the drive can be used as a new one: it holds only its label, or data of this server that
    // can be overwritten.
    bool (*isForScratch)(const std::string& device) = nullptr;
    bool (*fits)(const DevClass& devClass, const std::string& device) = nullptr; // the medium in the drive
    // Turns the rewritable medium in the drive into a write-once one with this label, if the drive can do that and
    // isForScratch holds.
    bool (*makeWorm)(const std::string& device, const std::string& label) = nullptr;
    // Closes the device, which reading the label has opened. `ejects`: completes the volume and unloads it first.
    void (*endUse)(const std::string& device, bool ejects) = nullptr;
    const PvrSides* sides = nullptr; // null: no medium has two
    // Deletes a part of a volume that keeps parts: it is not needed any more, or was written in vain.
    PvrRc (*forget)(const DevClass& devClass, std::string_view position) = nullptr;
    // The number of blocks before a position, if a short block takes as much room as any other; null: it does not.
    std::uint64_t (*blocksBefore)(std::string_view position) = nullptr;
};
const PvrTypeRow* pvrTypeOf(const DevClass& devClass); // null: not built into this server
// The type of the drive that answers there; none: it is no drive for volumes.
DeviceType pvrFindDeviceType(const std::string& device, const DeviceIdentity& found);
extern const PvrTypeRow pvrFileType, pvrRemovableFileType, pvrServerType;

// Mounts a scratch volume for a class with a library. It stays in the drive until the caller opens it.
[[nodiscard]] PvrRc pvrMountScratch(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                                    PvrBegun& begun);
// Mounts a volume of a class with a library. Errors are reported.
[[nodiscard]] PvrRc pvrMount(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive,
                             const std::string& pool = {});

// The number of objects that the other server must have of a SERVER volume that is written up to here.
std::uint64_t pvrServerObjects(std::string_view position);

// Opens, reads and writes volumes of device classes. Each open volume takes one of its class's limited mount points:
//
//     PvrMountPoint mountPoint;
//     if (PvrRc rc = mountPoint.acquire(devClass, PvrRank::store, true)) return rc;
//     std::unique_ptr<PvrVolume> volume;
//     if (PvrRc rc = pvrOpen(std::move(mountPoint), {name, id, PvrMode::write, capacity}, volume)) return rc;
//     if (PvrRc rc = volume->write(block)) return rc;  // pvrEndOfVolume: the block belongs on the next volume
//     return volume->flush();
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
    pvrUnreachable = 32, // the volume cannot be used for now, but is not at fault
    pvrWrongBlock = 33,  // the block is not the one that was written there
    pvrInUse = 53,       // the volume holds data that may be needed
    pvrBlank = 77,       // nothing was ever written there
    pvrEndOfVolume = 95,
    pvrEndOfSide = 96, // the medium was turned over: the rest belongs on the side that is up now
};

enum class PvrHolds { nothing, ownData, othersData, encryptedData, unknown }; // what a medium holds behind its label
enum class PvrMode { read, write, writeEmpty }; // writeEmpty: all data on the volume may be overwritten

// How important a user of mount points is: lower numbers are served first. Fixed: sent.
enum class PvrRank : std::uint32_t { stream = 1, restore = 2, store = 8, process = 9 };
PvrRank pvrRankOf(PvrMode mode, const ThreadContext& user = pkGetThreadContext());
// Whether a user that waits for a mount point or a volume may end the session or process that has it.
bool pvrMayEnd(PvrRank wants, PvrRank has);
// Ends a session or process. False: it cannot be ended. `volume`: the volume that is needed; empty: a mount point is
// needed.
bool pvrEnd(const ThreadContext& holder, const std::string& volume = {});

struct PvrMount { // a mount point that is taken
    DevClassPointer devClass;
    PvrRank rank = PvrRank::stream;
    std::string volume{}; // empty: no volume yet
    PvrMode mode = PvrMode::read;
    ThreadContext user{};
    std::int64_t since = 0;              // seconds since 1970
    std::shared_ptr<void> reservation{}; // at the manager of a shared library
    std::function<bool()> endUser{};     // ends the client's work; called without a mutex
    std::uint64_t number = 0;            // identifies a mount point that was lent to a library client
    bool isAsked = false;                // the user was asked to end
    const void* keeper = nullptr;        // the PvrKeep that keeps the returned mount point; null: it is in use
    std::uint64_t keptUntilNs = 0;       // until then the volume stays in its drive for this user
};
std::vector<PvrMount> pvrListMounts();

struct PvrWaiter {
    std::string className{};
    ThreadContext user{};
    PvrRank rank{};
};
std::vector<PvrWaiter> pvrListWaiters(); // for each class by rank, then by arrival

// Whether the calling thread may wait for a mount point or a volume: pvrOk, pvrNoMountPoint or pvrCancelled.
[[nodiscard]] PvrRc pvrMayWait(const Media& what);
extern PvrRc (*const pvrAskClient)(const Media& what); // asks the calling thread's client whether it will wait

class PvrNoWait // while it exists, the calling thread never waits for mount points or volumes
{
public:
    PvrNoWait();
    ~PvrNoWait();
    PvrNoWait(const PvrNoWait&) = delete;
    PvrNoWait& operator=(const PvrNoWait&) = delete;
    bool hasRefused = false;
};

// While this object exists, drives that the calling thread gives back are kept for its next use. After two minutes any
// user can take them. With `writesToTheEnd`, drives that the thread has written to are kept until the end. Each process
// has one, and each session of a node.
class PvrKeep
{
public:
    explicit PvrKeep(bool writesToTheEnd = false);
    ~PvrKeep();
    PvrKeep(const PvrKeep&) = delete;
    PvrKeep& operator=(const PvrKeep&) = delete;
    static bool giveUp(); // false: nothing was kept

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

    // Takes a mount point of the class. During a wait, the thread's open volumes are closed (see device/pvropen.h).
    [[nodiscard]] PvrRc acquire(const DevClassPointer& devClass, PvrRank rank, bool waits,
                                const std::string& volume = {}, const std::string& pool = {});
    void release();
    explicit operator bool() const { return mount != nullptr; }
    const DevClass& devClass() const { return *mount->devClass; }
    const DevClassPointer& devClassPointer() const { return mount->devClass; }
    PvrRank rank() const { return mount->rank; }
    const std::function<bool()>& endUser() const { return mount->endUser; }
    void tellVolume(const std::string& volume, PvrMode mode);
    void lend(std::function<bool()> endUser); // to a library client, whose work endUser ends

    // Takes at once all mount points for volumes that are used together. `mustGoOn`: before all others who wait.
    [[nodiscard]] static PvrRc acquireAll(const std::vector<DevClassPointer>& classes, PvrRank rank, bool waits,
                                          std::vector<PvrMountPoint>& mountPoints, MediaNote* wait = nullptr,
                                          bool mustGoOn = false);

private:
    bool takeKept(const DevClass& devClass, PvrRank rank, const std::string& volume);

    PvrMount* mount = nullptr;
};
bool pvrMayOpenBoth(std::uint32_t classId, std::uint32_t otherId);

struct PvrRequest {
    std::string name{};
    std::uint32_t id = 0; // written into each block
    PvrMode mode = PvrMode::read;
    std::uint64_t capacity = 0; // in bytes, for writing
    bool discards = false;      // a test: written data are discarded
    std::uint64_t written = 0;  // bytes that are on the volume already
    std::string device{};       // of the volume's drive; empty: the class has no library
    MmsDrive* drive = nullptr;
    std::string use = "BFS"; // what a new volume is for; its name ends with this. Empty: not known
    std::string pool{};
    std::string attributes{}; // the attributes that were stored with the volume
    int keptDays = 0;         // the data written now cannot be deleted for so many days
    bool mustBeBlank = false; // for writing: a medium with anything but its label gives pvrNoVolume
    bool isNamed = false;     // a user chose the name, so the file can be another program's
};

class PvrVolume // an open volume; for one thread at a time
{
public:
    virtual ~PvrVolume() = default;
    // The position of the next block: at most 48 bytes, which callers can store.
    virtual std::string position() const = 0;
    [[nodiscard]] virtual PvrRc seek(std::string_view position) = 0;
    [[nodiscard]] virtual PvrRc skip(std::uint64_t blocks) = 0;
    // Writes or reads a block of up to pvrBlockSize bytes. It begins with room for a header, which `write` fills. A
    // reader's buffer must have exactly the size of the block.
    [[nodiscard]] virtual PvrRc write(std::span<std::byte> block) = 0;
    [[nodiscard]] virtual PvrRc read(std::span<std::byte> block) = 0;
    // Reads the next block, for code that knows neither the sizes of the blocks nor the volume's id. pvrEndOfVolume:
    // there are no more blocks.
    [[nodiscard]] virtual PvrRc readNext(std::span<std::byte> block, std::size_t& size) = 0;
    [[nodiscard]] virtual PvrRc flush() = 0;                // returns when written data survive a power failure
    virtual bool flushesUnmounted() const { return false; } // flush also works without the mount point
    // Reads the block that lies the given number of blocks behind the next one, like readNext, but leaves the position
    // as it is. Any number of threads can call it at once.
    [[nodiscard]] virtual PvrRc readAhead(std::uint64_t, std::span<std::byte>, std::size_t&) { return pvrFailed; }
    virtual bool canReadAhead() const { return false; }
    // For a volume that is to be written from its beginning: the bytes that fit on it (0: see its class), and the
    // attributes to keep with it, if they differ from its type's attributes.
    virtual std::uint64_t capacity() const { return 0; }
    virtual std::string attributes() const { return {}; }
    virtual bool isTwoSided() const { return false; }
    // Whether each piece of an object is stored as a unit. Then the writer ends each piece with endPiece, which returns
    // its position.
    virtual bool keepsPieces() const { return false; }
    [[nodiscard]] virtual PvrRc endPiece(std::string&) { return pvrOk; }

    virtual void leaveToOthers() {} // the calling thread no longer uses the volume

    // Set by pvrOpen.
    std::string name{};
    DevClassPointer devClass{};
    PvrMountPoint mountPoint;          // empty: the mount point was lost, which the next call reports
    std::shared_ptr<MmsDrive> drive{}; // null: the class has no library
};
bool pvrUsesLibrary(const DevClass& devClass);
// Opens a volume. Errors are reported.
[[nodiscard]] PvrRc pvrOpen(PvrMountPoint mountPoint, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);

struct PvrSides {
    bool (*areTwo)(const std::string& device);
    bool (*isB)(const std::string& device); // whether side B is up
    PvrRc (*labelB)(const std::string& device, const std::string& label);
};

struct PvrTypeRow {
    DeviceType type;
    const char* name;
    std::string_view (*attributes)(); // how volumes of the type are written; stored with each volume
    PvrRc (*open)(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);
    // Makes a new volume. If the server crashes while `begun` exists, its next start removes the volume's file.
    // pvrEndOfVolume: the class has no room.
    PvrRc (*makeScratch)(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                         PvrBegun& begun);
    // Gets a volume's size before it is defined. pvrNoVolume: not known yet; pvrInUse: the volume may hold data.
    PvrRc (*measure)(const DevClass& devClass, const std::string& name, std::uint64_t& bytes);
    // Marks a volume before anything is written, so that no other server defines it.
    void (*claim)(const std::string& name, std::uint32_t id) = nullptr;
    // Gives up the volume's data. Must not wait: ends of transactions call it.
    void (*remove)(const DevClass& devClass, const std::string& name, bool isScratch);
    std::string (*fullName)(const DevClass& devClass, const std::string& name);
    std::uint64_t (*freeBytes)(const DevClass& devClass) = nullptr; // for new volumes; null: no limit is known
    // The position `blocks` blocks behind this one (negative: before it); null: only the device can tell.
    std::string (*move)(std::string_view position, std::int64_t blocks) = nullptr;
    bool isMadeByWriting = false; // a volume that does not exist yet can be defined
    // Reads the label of the volume in a drive. pvrNoVolume: the drive is empty; pvrBlank or pvrWrongBlock: the volume
    // has no label.
    PvrRc (*readLabel)(const std::string& device, std::string& label) = nullptr;
    // The device's type, if it is a drive of this type or its family.
    DeviceType (*identify)(const std::string& device, const DeviceIdentity& found) = nullptr;

    // Writes a label in place of all data. pvrInUse: the medium is write-protected.
    PvrRc (*writeLabel)(const std::string& device, const std::string& label) = nullptr;
    PvrHolds (*whatIsIn)(const std::string& device) = nullptr; // ownData: it can be written over
    bool (*fits)(const DevClass& devClass, const std::string& device) = nullptr;
    // Makes the rewritable medium in the drive write-once, with this label.
    bool (*makeWorm)(const std::string& device, const std::string& label) = nullptr;
    // Closes the device, which reading the label has opened. `ejects`: completes the volume and unloads it first.
    void (*endUse)(const std::string& device, bool ejects) = nullptr;
    const PvrSides* sides = nullptr; // null: the type's media have one side
    // Deletes a part of a volume that keeps parts.
    PvrRc (*forget)(const DevClass& devClass, std::string_view position) = nullptr;
    // The number of blocks before a position, for types whose blocks begin at multiples of pvrBlockSize; else null.
    std::uint64_t (*blocksBefore)(std::string_view position) = nullptr;
};
const PvrTypeRow* pvrTypeOf(const DevClass& devClass); // null: this server has no such type
// The type of the drive with this device name; `none`: it is no drive for volumes.
DeviceType pvrFindDeviceType(const std::string& device, const DeviceIdentity& found);
extern const PvrTypeRow pvrFileType, pvrRemovableFileType, pvrServerType;

// Mounts a scratch volume for a class with a library. It stays in the drive.
[[nodiscard]] PvrRc pvrMountScratch(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                                    PvrBegun& begun);
// Mounts a volume of a class with a library. Errors are reported. While people look for the volume, others can have the
// mount point.
[[nodiscard]] PvrRc pvrMount(PvrMountPoint& on, MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive,
                             const std::string& pool = {});

// The number of objects in which another server stores a SERVER volume that is written up to this position.
std::uint64_t pvrServerObjects(std::string_view position);

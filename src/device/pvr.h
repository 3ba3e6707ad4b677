// Volumes of device classes, for whoever has one open. Each occupies a mount point of its class, and a class has only
// so many:
//
//     PvrMountPoint mountPoint;
//     if (PvrRc rc = mountPoint.acquire(devClass, PvrRank::store, true)) return rc;
//     std::unique_ptr<PvrVolume> volume;
//     if (PvrRc rc = pvrOpen(std::move(mountPoint), {name, id, PvrMode::write, capacity}, volume)) return rc;
//     if (PvrRc rc = volume->write(block)) return rc;               // pvrEndOfVolume: it belongs on the next one
//     return volume->flush();
//
// What differs from one device type to the other stands in a table with a row for each.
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
    pvrNoVolume = 3, // it does not exist, or cannot be used
    pvrFailed = 4,
    pvrNoMountPoint = 14,
    pvrIoError = 30,
    pvrUnreachable = 32, // for now: nothing is wrong with the volume
    pvrWrongBlock = 33,  // not what was written there
    pvrInUse = 53,       // it holds somebody's data
    pvrBlank = 77,       // nothing was ever written there
    pvrEndOfVolume = 95,
    pvrEndOfSide = 96, // its other side is up now: what did not fit is to be written there
};

enum class PvrMode { read, write, writeEmpty }; // the last one: nothing that it holds counts

// Who goes first, for whom others end, and who ends: the lower the number, the more important. Fixed: sent.
enum class PvrRank : std::uint32_t { stream = 1, restore = 2, store = 8, process = 9 };
// Of whoever reads or writes volumes of pools.
PvrRank pvrRankOf(PvrMode mode, const ThreadContext& user = pkGetThreadContext());
// Whether who waits for a mount point or a volume may end the session or process that has it.
bool pvrMayEnd(PvrRank wants, PvrRank has);
// Ends it, unless it does already: then it will give back what it has. `volume`: what it is about, if not a mount
// point.
bool pvrEnd(const ThreadContext& holder, const std::string& volume = {});

struct PvrMount { // a mount point in use
    DevClassPointer devClass;
    PvrRank rank = PvrRank::stream;
    std::string volume{}; // empty: not yet
    PvrMode mode = PvrMode::read;
    ThreadContext user{};
    std::int64_t since = 0;              // seconds since 1970
    std::shared_ptr<void> reservation{}; // at the manager of the class's library, if he counts them, too
    std::function<bool()> endUser{};     // who has it elsewhere; called without a mutex
    std::uint64_t number = 0;            // of one that is lent
    bool isAsked = false;                // to end
    const void* keeper = nullptr;        // has given it back, and still has it until somebody needs it
    std::uint64_t keptUntilNs = 0;       // from then on by anybody
};
std::vector<PvrMount> pvrListMounts();

struct PvrWaiter { // for a mount point
    std::string className{};
    ThreadContext user{};
    PvrRank rank{};
};
std::vector<PvrWaiter> pvrListWaiters(); // in the order in which they are served

// Asked by whoever would wait for a mount point or a volume. pvrOk: he waits; pvrNoMountPoint: not for this;
// pvrCancelled.
[[nodiscard]] PvrRc pvrMayWait(const Media& what);
extern PvrRc (*const pvrAskClient)(const Media& what); // for whom the calling thread works, if for any

class PvrNoWait // as long as it lives, the calling thread waits for none of them
{
public:
    PvrNoWait();
    ~PvrNoWait();
    PvrNoWait(const PvrNoWait&) = delete;
    PvrNoWait& operator=(const PvrNoWait&) = delete;
    bool hasRefused = false; // to wait for one
};

// As long as one lives, the drives that the calling thread gives back stay with it: who works in many transactions does
// not change tapes with others after each. They go when it waits for something, when somebody more important needs
// them, and after some minutes without use when anybody does; with `writesToTheEnd` not those that it has written to.
class PvrKeep
{
public:
    explicit PvrKeep(bool writesToTheEnd = false);
    ~PvrKeep();
    PvrKeep(const PvrKeep&) = delete;
    PvrKeep& operator=(const PvrKeep&) = delete;
    static void giveUp(); // what the calling thread has kept

    const bool writesToTheEnd;

private:
    const PvrKeep* const before;
};
bool pvrIsKept(const DevClass& devClass, const std::string& volume); // the volume stays in its drive

class PvrMountPoint // the right to have one volume of a class open
{
public:
    PvrMountPoint() = default;
    ~PvrMountPoint() { release(); }
    PvrMountPoint(PvrMountPoint&& other) noexcept : mount(std::exchange(other.mount, nullptr)) {}
    PvrMountPoint& operator=(PvrMountPoint&& other) noexcept;

    // Who has to wait lays down what he has open meanwhile (see device/pvropen.h). pvrNoMountPoint: none is free, or
    // there never is one; pvrCancelled. `volume`, `pool`: what it is for, if that is known.
    [[nodiscard]] PvrRc acquire(const DevClassPointer& devClass, PvrRank rank, bool waits,
                                const std::string& volume = {}, const std::string& pool = {});
    void release();
    explicit operator bool() const { return mount != nullptr; }
    const DevClass& devClass() const { return *mount->devClass; }
    const DevClassPointer& devClassPointer() const { return mount->devClass; }
    PvrRank rank() const { return mount->rank; }
    void tellVolume(const std::string& volume, PvrMode mode); // for the displays
    void lend(std::function<bool()> endUser);                 // to somebody elsewhere, whom this ends

    // For volumes that are used together: all of them at once, and none while it waits.
    // `wait`: where it stands that somebody waits, and for whom.
    [[nodiscard]] static PvrRc acquireAll(const std::vector<DevClassPointer>& classes, PvrRank rank, bool waits,
                                          std::vector<PvrMountPoint>& mountPoints, MediaNote* wait = nullptr);

private:
    bool takeKept(const DevClass& devClass, PvrRank rank, const std::string& volume);

    PvrMount* mount = nullptr;
};
bool pvrMayOpenBoth(std::uint32_t classId, std::uint32_t otherId); // volumes of both at once

struct PvrRequest {
    std::string name{};
    std::uint32_t id = 0; // told in each block
    PvrMode mode = PvrMode::read;
    std::uint64_t capacity = 0; // bytes, when it is written
    bool discards = false;      // what is written: a test of all else
    std::uint64_t written = 0;  // bytes that are there already, when it is written
    std::string device{};       // by which its drive is reached; empty: the class has no library
    MmsDrive* drive = nullptr;  // that drive, as long as the volume is open
    std::string use = "BFS";    // what it is for, as the names of new ones end; empty: not known
    std::string pool{};         // for the displays
    std::string attributes{};   // that are kept with it, if somebody keeps them
    int keptDays = 0;           // nobody may delete before that what is written now
    bool mustBeBlank = false;   // to be written: pvrNoVolume for a medium that holds anything but its label
    bool staysOpen = false;     // also while its user waits: threads read ahead from it
    bool isNamed = false;       // to be written: somebody has chosen its name, and others can have made such a file
};

class PvrVolume // one that is open, at its beginning at first; used by one thread at a time
{
public:
    virtual ~PvrVolume() = default;
    // Where the next block lies, in the words of the device type: at most 48 bytes, to be kept.
    virtual std::string position() const = 0;
    [[nodiscard]] virtual PvrRc seek(std::string_view position) = 0;
    [[nodiscard]] virtual PvrRc skip(std::uint64_t blocks) = 0;
    // Blocks of up to pvrBlockSize bytes, their header included. The writer leaves room for it; the reader says by the
    // buffer how many bytes the block must have.
    [[nodiscard]] virtual PvrRc write(std::span<std::byte> block) = 0;
    [[nodiscard]] virtual PvrRc read(std::span<std::byte> block) = 0;
    // For who does not know the sizes, nor the volume's id: then all blocks must have that of the first one.
    // pvrEndOfVolume: none follows.
    [[nodiscard]] virtual PvrRc readNext(std::span<std::byte> block, std::size_t& size) = 0;
    [[nodiscard]] virtual PvrRc flush() = 0;                // what was written will be there after a power failure
    virtual bool flushesUnmounted() const { return false; } // also when another volume has its mount point by then
    // As readNext, of the block so many behind the next one, which stays the next; for any number of threads at once.
    [[nodiscard]] virtual PvrRc readAhead(std::uint64_t, std::span<std::byte>, std::size_t&) { return pvrFailed; }
    virtual bool canReadAhead() const { return false; }
    // Of one that is to be written from its beginning: bytes that fit on it, 0 when only its class tells that, and what
    // is to be kept with it from then on, if that is something else than for all.
    virtual std::uint64_t capacity() const { return 0; }
    virtual std::string attributes() const { return {}; }
    virtual bool isTwoSided() const { return false; }
    // Whether each part of an object is kept as one. Then its writer says where it ends, and learns where it is, which
    // is what `position` tells of others; and who frees it says so by PvrTypeRow::forget.
    virtual bool keepsParts() const { return false; }
    [[nodiscard]] virtual PvrRc endPart(std::string&) { return pvrOk; }

    virtual void leaveToOthers() {} // the calling thread goes on without it

    std::string name{};                // from pvrOpen
    DevClassPointer devClass{};        // the same
    PvrMountPoint mountPoint;          // the same; none: it is lost, and its user hears it with his next call
    std::shared_ptr<MmsDrive> drive{}; // the same; null: the class has no library
};
bool pvrUsesLibrary(const DevClass& devClass);
// After a message when it fails.
[[nodiscard]] PvrRc pvrOpen(PvrMountPoint mountPoint, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);

struct PvrSides { // of media that have to be turned over
    bool (*areTwo)(const std::string& device);
    bool (*isB)(const std::string& device); // the one that is up
    PvrRc (*labelB)(const std::string& device, const std::string& label);
};

struct PvrTypeRow { // a device type
    DeviceType type;
    const char* name;
    std::string_view (*attributes)(); // how its volumes are written, to be kept with each
    PvrRc (*open)(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume);
    // A new volume, where the class has room for it; the seed makes names differ, and their ending (".BFS") tells
    // people what it is for. Until `begun` ends, a volume that is a file goes when the server ends suddenly.
    // pvrEndOfVolume: there is none.
    PvrRc (*makeScratch)(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                         PvrBegun& begun);
    // One that is to be defined; pvrInUse, pvrNoVolume.
    PvrRc (*measure)(const DevClass& devClass, const std::string& name, std::uint64_t& bytes);
    // So that no other server can define it, too; before anybody can write to it. Null: none could.
    void (*claim)(const std::string& name, std::uint32_t id) = nullptr;
    // Its data is given up; others can define it again. Called while a transaction ends: it does not wait for others.
    void (*remove)(const DevClass& devClass, const std::string& name, bool isScratch);
    std::string (*fullName)(const DevClass& devClass, const std::string& name);
    std::uint64_t (*freeBytes)(const DevClass& devClass); // for new volumes
    // The position so many blocks further, or before it; null: only the device can tell.
    std::string (*move)(std::string_view position, std::int64_t blocks) = nullptr;
    bool isMadeByWriting = false; // a volume that does not exist yet can be defined
    // Of the volume in a drive, in capitals. pvrNoVolume: there is none; pvrBlank; pvrWrongBlock: it has no label.
    // Volumes of types that have this stay in their drives after use.
    PvrRc (*readLabel)(const std::string& device, std::string& label) = nullptr;
    // What it is, as a drive of this type or its family.
    DeviceType (*identify)(const std::string& device, const DeviceIdentity& found) = nullptr;

    // The following ones are for media that the server labels.
    //
    // In the place of all that the medium holds; who asks for it knows that nobody needs that. pvrInUse: it is
    // write-protected.
    PvrRc (*writeLabel)(const std::string& device, const std::string& label) = nullptr;
    // Whether the medium in the drive can be taken as a new one: nothing is on it but its label, or data that this
    // server has written and that can be overwritten.
    bool (*isForScratch)(const std::string& device) = nullptr;
    bool (*fits)(const DevClass& devClass, const std::string& device) = nullptr; // the medium in the drive
    // The rewritable medium in the drive becomes one that can be written only once, with this label, if the drive can
    // do that and isForScratch holds.
    bool (*makeWorm)(const std::string& device, const std::string& label) = nullptr;
    // What was begun by reading the label ends: the device is closed. `ejects`: its volume is complete first, and
    // unloaded.
    void (*endUse)(const std::string& device, bool ejects) = nullptr;
    const PvrSides* sides = nullptr; // null: no medium has two
    // Of volumes that keep parts: nobody needs this one any more, or it was written in vain.
    PvrRc (*forget)(const DevClass& devClass, std::string_view position) = nullptr;
    // How many blocks lie in front of a position, if a short one takes as much room there as any; null: it does not.
    std::uint64_t (*blocksBefore)(std::string_view position) = nullptr;
};
const PvrTypeRow* pvrTypeOf(const DevClass& devClass); // null: not built into this server
// By what answers there; none: nothing that a volume could be in.
DeviceType pvrFindDeviceType(const std::string& device, const DeviceIdentity& found);
extern const PvrTypeRow pvrFileType, pvrRemovableFileType, pvrServerType;

// A new volume of a class with a library: a scratch one in a drive, where it stays until whoever makes it opens it.
[[nodiscard]] PvrRc pvrMountScratch(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                                    PvrBegun& begun);
// Brings a volume of a class with a library into a drive; after a message when it fails.
[[nodiscard]] PvrRc pvrMount(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive,
                             const std::string& pool = {});

// How many objects the other server must have of a SERVER volume that is written up to here.
std::uint64_t pvrServerObjects(std::string_view position);

// The rows of sequential volumes and what a transaction does to them.
//
// Whoever writes to a volume has its claim until his transaction ends, and begins behind what is committed there. The
// volume's row, with its place of the next block, changes only at the end: what an aborted transaction has written is
// overwritten by the next one.
#pragma once

#include <map>
#include <memory>
#include <set>

#include "device/pvr.h"
#include "process/media.h"
#include "storage/sequential/as.h"
#include "storage/ss_private.h"
#include "storage/ssbackground.h"

// ---- Tables --------------------------------------------------------------------------------------------------------

enum class AsStatus : std::uint16_t { filling = 0, full = 1, pending = 0xFFFF }; // fixed: stored

struct SequentialVolume {
    std::uint32_t id = 0; // the key
    std::string name{};
    std::int32_t pool = 0;
    std::uint32_t classId = 0;
    std::uint64_t written = 0; // since it was last empty; 0: it is
    std::uint64_t occupancy = 0;
    AsStatus status = AsStatus::filling;
    std::uint16_t hasErrors = 0;
    VolumeAccess access = VolumeAccess::readWrite;
    std::optional<std::string> position{}; // of the next block; null: the beginning
    std::uint32_t nextSegment = 1, lastOfSideA = UINT32_MAX;
    std::uint64_t capacity = 0; // 0: as its device class says
    std::optional<std::string> attributes{};
    std::uint32_t timesBegun = 0; // written from its beginning
    std::uint16_t isScratch = 0;
    std::optional<std::uint16_t> isTwoSided{};
    std::optional<Date> lastWrite{}, lastRead{};
    std::uint32_t timesMounted = 0, writeErrors = 0, readErrors = 0;
    std::optional<Date> pendingSince{};
    std::uint64_t logicalOccupancy = 0;
    std::optional<std::string> location{}; // in the words of whoever keeps it
    std::optional<Date> mediaDate{};       // out of the building and back, with the next one
    std::optional<std::uint16_t> mediaState{};
    std::optional<Date> beginReclaim{}, endReclaim{}; // of a volume under retention, with the next one: its last day
};
extern const Table<SequentialVolume> sequentialVolumes;

struct VolumeAssignment { // the volumes of a pool by status and by what is on them; all of it is the key
    std::int32_t pool = 0;
    AsStatus status = AsStatus::filling;
    std::uint64_t written = 0;
    std::string name{};
    std::uint32_t id = 0;
};
extern const Table<VolumeAssignment> volumeAssignments;
VolumeAssignment asAssignmentOf(const SequentialVolume& volume);

struct SequentialSegment {                           // a part of an object
    std::uint32_t volume = 0, start = 0, offset = 0; // the key: its number on the volume; the offset is always 0
    std::string position{};
    std::uint64_t size = 0;
};
extern const Table<SequentialSegment> sequentialSegments;

// Both rows of a volume. The caller has locked it.
[[nodiscard]] SsRc asInsertVolume(tmTxnDesc* txn, const SequentialVolume& volume);
[[nodiscard]] SsRc asRemoveVolume(tmTxnDesc* txn, const SequentialVolume& volume);
// What using a volume changes. Its own row is there all the time, for those who read it without a lock.
[[nodiscard]] SsRc asReplaceVolume(tmTxnDesc* txn, const SequentialVolume& old, const SequentialVolume& changed);
[[nodiscard]] SsRc asEmptyVolume(tmTxnDesc* txn, SequentialVolume& volume); // its row, of which nothing is left

std::uint64_t asCapacityOf(const SequentialVolume& volume, const DevClass& devClass);
struct AsExtent {            // in bytes
    std::uint64_t used = 0;  // of its capacity
    std::uint64_t holes = 0; // its file reaches so much further
};
AsExtent asExtentOf(const SequentialVolume& volume, const DevClass& devClass);
std::uint64_t asRoomOn(const SequentialVolume& volume, const DevClass& devClass); // for frames, in bytes
bool asIsTape(const DevClass& devClass); // whose volumes end where they end, whatever was expected
bool asIsWritable(const SequentialVolume& volume);
SsRc asMapRc(PvrRc rc);

// ---- Retention -----------------------------------------------------------------------------------------------------

// Volumes under retention by the dates that their rows tell.
struct ReclaimPeriod { // the first three are the key, as in the next one
    std::int32_t pool = 0;
    Date begin{};
    std::uint32_t volume = 0;
    Date end{};
};
struct ReclaimDelete {
    std::int32_t pool = 0;
    Date end{};
    std::uint32_t volume = 0;
    Date begin{};
    std::uint16_t isEmpty = 0;
};
extern const Table<ReclaimPeriod> reclaimPeriods;
extern const Table<ReclaimDelete> reclaimDeletes;

bool asHasDates(const SequentialVolume& volume);
ReclaimPeriod asPeriodOf(const SequentialVolume& volume);
ReclaimDelete asDeleteOf(const SequentialVolume& volume);
[[nodiscard]] SsRc asInsertDates(tmTxnDesc* txn, const SequentialVolume& volume); // if it has any
[[nodiscard]] SsRc asRemoveDates(tmTxnDesc* txn, const SequentialVolume& volume);

void asKeepVolume(SequentialVolume& volume, int days); // at least so long, and its period of reclamation after that
bool asIsKept(const SequentialVolume& volume);         // it must not go
bool asCanReclaim(const SequentialVolume& volume);     // nothing speaks against it, or its period has come
void asProtectVolume(const SequentialVolume& volume);  // the file of one that is full, if it is under retention
// After an error nothing more goes there, so it counts as full.
[[nodiscard]] SsRc asEndWormVolume(tmTxnDesc* txn, SequentialVolume& volume);

// ---- Locks ---------------------------------------------------------------------------------------------------------

void asRegisterLocks();
// The row of a volume, locked until the transaction ends. Those that want several take them in the order of their ids.
[[nodiscard]] SsRc asLockVolume(tmTxnDesc* txn, SequentialVolume& volume, LockMode mode); // ssNoVol
// What is committed of it, without a lock that stays.
[[nodiscard]] SsRc asReadVolume(tmTxnDesc* txn, SequentialVolume& volume);

// The right to write to a volume, or to use one that only one can use, until the transaction ends or it is given back.
// ssVolInUse: others have it, or with `waits`, both would wait for each other; ssCancelled.
[[nodiscard]] SsRc asClaim(tmTxnDesc* txn, std::uint32_t volume, bool waits);
void asUnclaim(tmTxnDesc* txn, std::uint32_t volume);

// It stands in the list of volumes in use as long as this lives.
class AsUsed
{
public:
    explicit AsUsed(AsUse use); // by the calling thread
    ~AsUsed();
    AsUsed(const AsUsed&) = delete;
    AsUsed& operator=(const AsUsed&) = delete;

private:
    const AsUse* use;
    MediaNote note;
};
// For the calling thread, which has it open. Of a library: since somebody has counted it last; else for its session or
// process.
bool asIsMountedAnew(const SequentialVolume& volume);
void asCountMounts(SequentialVolume& row, std::uint32_t count); // it is in its library then, wherever it was before
// Claims it as soon as its user is done: who reads may end him. ssVolInUse: both would wait for each other.
[[nodiscard]] SsRc asAwaitVolume(tmTxnDesc* txn, std::int32_t pool, std::uint32_t volume, PvrMode mode);
void asCountError(std::uint32_t volume, const std::string& name); // of a scratch volume

// ---- Volumes to write to -------------------------------------------------------------------------------------------

// Claims the one of the pool that is to be written next, a new one when there is none. ssNoSpace; ssVolInUse: others
// write to all of them, such as to `busy`. A storage agent mounts a new volume itself, which has no name before that.
[[nodiscard]] SsRc asChooseVolume(tmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass,
                                  const std::set<std::uint32_t>& passedOver, SequentialVolume& volume,
                                  std::uint32_t& busy, bool isForAgent = false);
struct SESSDESC;
// A node may use only so many mount points: one is counted for each pool into which a transaction stores.
class AsMountCount
{
public:
    AsMountCount() = default;
    ~AsMountCount();
    AsMountCount(const AsMountCount&) = delete;
    AsMountCount& operator=(const AsMountCount&) = delete;
    [[nodiscard]] bool take(); // also when it has it already

private:
    std::shared_ptr<SESSDESC> session{};
};

// The volumes that a transaction has chosen.
struct AsChosen {
    std::map<std::int32_t, AsCluster> clusters{}; // by pool: whose data is being stored
    struct Volume {
        std::uint64_t cluster = 0; // whose data goes there
        std::unique_ptr<AsUsed> use{};
    };
    std::map<std::uint32_t, Volume> volumes{};
    std::set<std::uint32_t> avoided{}; // as long as there are others
    AsMountCount mountPoint{};
};
// Whether what is stored now belongs on the volume that the transaction has chosen last.
bool asGoesOn(tmTxnDesc* txn, const SequentialVolume& volume);
void asTellOutput(tmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume); // for the displays
// A new volume of the device class, for this transaction; it is part of the pool already, if it has a name. ssNoSpace.
[[nodiscard]] SsRc asMakeScratch(tmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass,
                                 SequentialVolume& volume, bool isForAgent);
// It has got its name, and becomes part of its pool.
[[nodiscard]] SsRc asAddScratch(tmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume);
std::uint32_t asScratchCount(std::int32_t pool);
bool asHasScratch(const DevClass& devClass);            // its library, as far as is known
bool asCountsAsScratch(const SequentialVolume& volume); // not when it is destroyed: another one can replace it
void asNoteScratch(std::int32_t pool, int change);
// Where an empty scratch volume is away, it stays in its pool, else nobody would learn that it is free: ssVolOffsite,
// ssVolOutside.
[[nodiscard]] SsRc asMayLeave(const SequentialVolume& volume);
// Looks soon whether it is empty: then a scratch volume leaves its pool, and another one can be written again.
void asCheckEmpty(std::uint32_t volume);
void asAwaitCheck(); // before there is no room: volumes that have just become empty make some
// Nothing more goes there; in a transaction of its own. `errors`: which ones are counted.
void asNoteError(std::uint32_t volume, VolumeAccess access,
                 std::uint32_t SequentialVolume::*errors = &SequentialVolume::writeErrors);
void asNoteRead(const SequentialVolume& volume); // each mount, and the day
// Its end has been reached: also when the transaction that has seen it is undone, the next one knows what still fits.
void asNoteCapacity(std::uint32_t volume, std::uint64_t bytes);
// An empty volume that held data before is about to be written: databases of yesterday still know that data. In a
// transaction of its own.
[[nodiscard]] SsRc asNoteReuse(const SequentialVolume& volume);
enum class VolHistType : std::uint16_t;
[[nodiscard]] SsRc asNoteHistory(tmTxnDesc* txn, VolHistType type, const SequentialVolume& volume);

// What new volumes could still take, and scratch volumes that have so much room left.
std::uint64_t asGrowthOf(const StoragePool& pool, const DevClass& devClass, std::uint64_t onVolumes);

// What an object that is being stored needs besides the volumes that its transaction has.
class AsRoomClaim
{
public:
    AsRoomClaim() = default;
    ~AsRoomClaim() { end(); }
    AsRoomClaim(const AsRoomClaim&) = delete;
    AsRoomClaim& operator=(const AsRoomClaim&) = delete;
    // False: others need what there is. Each of them can take a whole volume more than its bytes. In place of what it
    // had before. `gotBefore`: when the room was reckoned up; what others have got since then is not there any more.
    [[nodiscard]] bool take(std::int32_t pool, std::uint64_t bytes, std::uint64_t room, std::uint64_t volume,
                            std::uint64_t gotBefore);
    void noteGot(std::int32_t pool, std::uint64_t bytes); // the transaction has a volume with so much
    static std::uint64_t gotFrom(std::int32_t pool);      // by all transactions so far
    void end();
};

// ---- The part of a transaction -------------------------------------------------------------------------------------

struct AsWritten {
    SequentialVolume row{};               // as it will be
    std::uint64_t added = 0, flushed = 0; // bytes
    int claims = 0;
    std::uint32_t mounts = 0; // for this transaction, and not for the one before
};

class AsRoom;
// Copy pools can be written together with another pool: what belongs to each of them is a part of its own.
class AsTxn final : public SsStrategyTxn
{
public:
    explicit AsTxn(tmTxnDesc* txn) : txn(txn), whole(this) {}
    void beginForce() override;
    bool prepare() override;
    AsTxn& partOf(std::int32_t pool);

    // The volume that this transaction writes to: one of the pool is open afterwards.
    [[nodiscard]] SsRc openOutput(std::int32_t pool);
    [[nodiscard]] SsRc endOutput(); // it is full
    // The transaction will not commit. Nothing more goes there, if it was the volume's fault.
    void failOutput(bool isVolumesFault);
    PvrVolume& output() { return *open; }
    std::unique_ptr<PvrVolume> takeOutput() { return std::move(open); }
    AsWritten& current() { return *written; }
    std::uint64_t roomLeft() const; // on it, if one is open

    // There is room for so much more of an object, which is kept free until endExpected(). ssNoSpace; ssVolInUse: only
    // when others have ended. Who insists also tries media up to their end, wherever that is.
    [[nodiscard]] SsRc expect(std::int32_t pool, std::uint64_t bytes, bool insists = false);
    void endExpected() { claim.end(); }
    [[nodiscard]] SsRc awaitRoom(std::int32_t pool); // after ssVolInUse, until one of them has ended
    bool hasVolumes() const;                         // for which others may wait

    // What has been written since the mark does not count, and no failure since then, either.
    using Mark = std::map<std::uint32_t, AsWritten>;
    Mark mark();
    void undo(Mark before);

    // What a storage agent writes for the transaction is a part of its own. It gets one volume after the other.
    AsTxn& atAgent();
    [[nodiscard]] SsRc lendOutput(const StoragePool& pool, bool waits);
    AsWritten* findLent(std::uint32_t volume); // null: it has not got that one
    const AsWritten* lentNow() const { return written; }
    void endLent(); // it writes no more to the one that it got last

    void noteFreed(std::uint32_t volume, std::uint64_t bytes) { freed[volume].bytes += bytes; }
    void noteWanted(std::uint32_t volume, std::int64_t bytes) { freed[volume].wanted += bytes; }
    AsChosen chosen;

private:
    AsTxn(tmTxnDesc* txn, AsTxn* whole) : txn(txn), whole(whole) {}
    SsRc flushOutput();
    bool keepWritten(const Mark& before);
    SsRc closeOutput();
    SsRc leaveOutput(std::int32_t nextPool);
    void awaitForce();
    bool canFlushLater() const;
    void flushLater();
    void beginFlushes();
    bool isFlushed();
    void release();
    SsRc openNext(const StoragePool& pool);
    SsRc openChosen(PvrMountPoint mountPoint, const SequentialVolume& row);
    void noteNew(const PvrVolume& volume, SequentialVolume& row);
    SsRc addRoom(std::uint32_t volume, const std::set<std::uint32_t>& used, AsRoom& room);
    SsRc findRoom(const StoragePool& pool, const DevClass& devClass, std::uint64_t bytes, bool insists);
    const AsWritten* writtenOn(std::uint32_t volume) const;
    void addChanged(std::set<std::uint32_t>& changed) const;
    SsRc apply(std::uint32_t volume);

    tmTxnDesc* const txn;
    AsTxn* const whole;
    std::map<std::int32_t, std::unique_ptr<AsTxn>> copies; // of the whole, by pool
    std::unique_ptr<PvrVolume> open;
    PvrMountPoint kept;           // for the next volume
    AsWritten* written = nullptr; // what is open
    AsRoomClaim claim;
    std::uint32_t inTheWay = 0;                               // the volume of somebody else on which there is room
    std::map<std::uint32_t, AsWritten> volumes;               // all that it has written to
    std::set<std::uint32_t> passedOver;                       // no longer for this transaction
    std::map<std::uint32_t, std::shared_ptr<PvrVolume>> left; // whose flush has not begun yet, by their ids
    std::map<std::uint32_t, std::uint64_t> flushes;           // the others that it has left
    std::uint64_t forced = 0;                                 // what is open, by this flush; 0: by none
    SsBackground flushing;
    struct Freed {
        std::uint64_t bytes = 0;
        std::int64_t wanted = 0; // more of what stays there, or less
    };
    std::map<std::uint32_t, Freed> freed;
    bool hasFailed = false;
};
AsTxn* asGetTxn(tmTxnDesc* txn); // null: it cannot take part

[[nodiscard]] SsRc asStore(tmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                           std::unique_ptr<SsOutput>& output);
std::unique_ptr<SsInput> asRetrieve(tmTxnDesc* txn);
// Of a volume that keeps parts by themselves.
void asForgetPart(const DevClassPointer& devClass, std::uint32_t volume, const std::string& position);
[[nodiscard]] SsRc asDeallocSeg(tmTxnDesc* txn, const SsSegment& segment);

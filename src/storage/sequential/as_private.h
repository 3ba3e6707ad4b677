// The rows of sequential volumes and what a transaction does to them. The place of the next block is recorded only at
// the commit, so the next transaction overwrites data of an aborted one.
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
    std::uint32_t id = 0;
    std::string name{};
    std::int32_t pool = 0;
    std::uint32_t classId = 0;
    std::uint64_t written = 0; // bytes since the volume was last empty; 0: empty
    std::uint64_t occupancy = 0;
    AsStatus status = AsStatus::filling;
    std::uint16_t hasErrors = 0;
    VolumeAccess access = VolumeAccess::readWrite;
    std::optional<std::string> position{}; // of the next block; null: the beginning
    std::uint32_t nextSegment = 1, lastOfSideA = UINT32_MAX;
    std::uint64_t capacity = 0; // 0: the device class's estimate
    std::optional<std::string> attributes{};
    std::uint32_t timesBegun = 0; // how often the volume was written from its beginning
    std::uint16_t isScratch = 0;
    std::optional<std::uint16_t> isTwoSided{};
    std::optional<Date> lastWrite{}, lastRead{};
    std::uint32_t timesMounted = 0, writeErrors = 0, readErrors = 0;
    std::optional<Date> pendingSince{};
    std::uint64_t logicalOccupancy = 0;
    std::optional<std::string> location{};
    std::optional<Date> mediaDate{}; // since when `mediaState` holds
    std::optional<std::uint16_t> mediaState{};
    std::optional<Date> beginReclaim{}, endReclaim{}; // only under retention
};
extern const Table<SequentialVolume> sequentialVolumes;

struct VolumeAssignment { // a pool's volumes by status and fill level; all fields are the key
    std::int32_t pool = 0;
    AsStatus status = AsStatus::filling;
    std::uint64_t written = 0;
    std::string name{};
    std::uint32_t id = 0;
};
extern const Table<VolumeAssignment> volumeAssignments;
VolumeAssignment asAssignmentOf(const SequentialVolume& volume);

struct SequentialSegment {                           // a part of an object
    std::uint32_t volume = 0, start = 0, offset = 0; // the key; `start`: the segment's number; `offset`: always 0
    std::string position{};
    std::uint64_t size = 0;
    std::optional<std::string> writer{}; // the drive that has written the part, and when
};
extern const Table<SequentialSegment> sequentialSegments;
// What is recorded as the writer of parts that are on the volume now; null: the volume is no tape.
std::optional<std::string> asWriterNow(const SequentialVolume& volume);

// Insert or remove a volume's row, its assignment and its retention dates.
[[nodiscard]] SsRc asInsertVolume(TmTxnDesc* txn, const SequentialVolume& volume);
[[nodiscard]] SsRc asRemoveVolume(TmTxnDesc* txn, const SequentialVolume& volume);
// Updates the same rows. Readers without a lock always find the volume's row, but may miss the assignment.
[[nodiscard]] SsRc asReplaceVolume(TmTxnDesc* txn, const SequentialVolume& old, const SequentialVolume& changed);
[[nodiscard]] SsRc asEmptyVolume(TmTxnDesc* txn, SequentialVolume& volume); // changes `volume`, not its rows

std::uint64_t asCapacityOf(const SequentialVolume& volume, const DevClass& devClass);
struct AsExtent { // bytes of a volume's file
    std::uint64_t used = 0;
    std::uint64_t holes = 0; // take no space on the disk
};
AsExtent asExtentOf(const SequentialVolume& volume, const DevClass& devClass);
std::uint64_t asRoomOn(const SequentialVolume& volume, const DevClass& devClass); // bytes of frames that still fit
bool asIsTape(const DevClass& devClass); // the real capacity of tapes is only known at their end
bool asIsWritable(const SequentialVolume& volume);
SsRc asMapRc(PvrRc rc);

// ---- Retention -----------------------------------------------------------------------------------------------------

struct ReclaimPeriod { // the first three fields are the key, as in ReclaimDelete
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
[[nodiscard]] SsRc asInsertDates(TmTxnDesc* txn, const SequentialVolume& volume); // only if the volume has dates
[[nodiscard]] SsRc asRemoveDates(TmTxnDesc* txn, const SequentialVolume& volume);

void asKeepVolume(SequentialVolume& volume, int days); // for `days` days and the reclamation period after them
bool asIsKept(const SequentialVolume& volume);         // under retention, so it must not be deleted
bool asCanReclaim(const SequentialVolume& volume);     // false: under retention, too early for reclamation
void asProtectVolume(const SequentialVolume& volume);  // write-protects a full volume's file, if under retention
// Treats a volume under retention as full after a write error.
[[nodiscard]] SsRc asEndWormVolume(TmTxnDesc* txn, SequentialVolume& volume);

// ---- Locks ---------------------------------------------------------------------------------------------------------

// Reads a volume's row, which stays locked until the transaction ends. Several volumes must be locked by ascending id.
[[nodiscard]] SsRc asLockVolume(TmTxnDesc* txn, SequentialVolume& volume, LockMode mode); // ssNoVol: it is gone
// Reads the committed row, and keeps no lock.
[[nodiscard]] SsRc asReadVolume(TmTxnDesc* txn, SequentialVolume& volume);

// Takes the exclusive right to write to a volume, or to use a tape, until asUnclaim or the end of the transaction.
// ssVolInUse: another transaction has the claim or, with `waits`, waiting would be a deadlock. ssLockConflict: it still
// has it after half a minute.
[[nodiscard]] SsRc asClaim(TmTxnDesc* txn, std::uint32_t volume, bool waits);
void asUnclaim(TmTxnDesc* txn, std::uint32_t volume);

class AsUsed // an entry in the list of volumes in use
{
public:
    explicit AsUsed(AsUse use);
    ~AsUsed();
    AsUsed(const AsUsed&) = delete;
    AsUsed& operator=(const AsUsed&) = delete;

private:
    const AsUse* use;
    MediaNote note;
};
// Whether the volume is used for the first time since its library has mounted it. Without a library: for the first time
// by this session or process.
bool asIsMountedAnew(const SequentialVolume& volume);
void asCountMounts(SequentialVolume& row, std::uint32_t count); // also notes that a mounted volume is in its library
// Waits for a volume in use and claims it. ssVolInUse: a deadlock.
[[nodiscard]] SsRc asAwaitVolume(TmTxnDesc* txn, std::int32_t pool, std::uint32_t volume, PvrMode mode);
// The same for writing. After half a minute, `volume` becomes 0, and the caller chooses anew, but who has laid down
// volumes only if another one is free. In a deadlock, or if `volume` is 0, waits for new volumes of the pool, and sets
// it to 0.
[[nodiscard]] SsRc asAwaitOutput(TmTxnDesc* txn, std::int32_t pool, std::uint32_t& volume);
void asCountError(std::uint32_t volume, const std::string& name); // for scratch volumes

// ---- Volumes to write to -------------------------------------------------------------------------------------------

// Chooses and claims the pool's next volume to be written, or a new one. ssVolInUse: only volumes in use are left, such
// as `busy`. With `isForAgent` a new volume may have no name until the storage agent has mounted it.
[[nodiscard]] SsRc asChooseVolume(TmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass,
                                  const std::set<std::uint32_t>& passedOver, SequentialVolume& volume,
                                  std::uint32_t& busy, bool isForAgent = false);
struct SmSession;
// Counts mount points against the node's limit MAXNUMMP.
class AsMountCount
{
public:
    AsMountCount() = default;
    ~AsMountCount();
    AsMountCount(const AsMountCount&) = delete;
    AsMountCount& operator=(const AsMountCount&) = delete;
    [[nodiscard]] bool take(); // also true if the mount point is already counted

private:
    std::shared_ptr<SmSession> session{};
};

struct AsChosen {
    std::map<std::int32_t, AsCluster> clusters{}; // whose data is being stored, by pool
    struct Volume {
        std::uint64_t cluster = 0;
        std::unique_ptr<AsUsed> use{};
    };
    std::map<std::uint32_t, Volume> volumes{};
    std::set<std::uint32_t> avoided{}; // only used if no other volume is free
};
// Whether the volume was chosen for the cluster whose data is stored now.
bool asFitsCluster(TmTxnDesc* txn, const SequentialVolume& volume);
// Lists the volume as in use.
void asTellOutput(TmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume);
// Makes a scratch volume, and adds it to the pool if its name is known. ssNoSpace: the pool can have no more volumes.
[[nodiscard]] SsRc asMakeScratch(TmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass,
                                 SequentialVolume& volume, bool isForAgent);
// Adds a scratch volume to its pool after the mount has shown its name.
[[nodiscard]] SsRc asAddScratch(TmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume);
std::uint32_t asScratchCount(std::int32_t pool); // without volumes that are being mounted: their users claim room
void asNoteNoScratch(const DevClass& devClass);
bool asHasScratch(const DevClass& devClass);            // false for up to a minute after the library had none
bool asCountsAsScratch(const SequentialVolume& volume); // false for a destroyed volume: it can be replaced
// Changes the pool's number of scratch volumes. `isReturned`: libraries that had none left may have one now.
void asNoteScratch(std::int32_t pool, int change, bool isReturned = true);
bool asIsOutside(const SequentialVolume& volume); // a tape on the shelf: MOVE MEDIA has taken it out of its library
// Whether an empty scratch volume may be deleted from its pool. Absent volumes stay listed: ssVolOffsite, ssVolOutside.
// For a volume that was taken out, this waits for the answer of its library's manager.
[[nodiscard]] SsRc asMayLeave(const SequentialVolume& volume);
// Lets a thread check the volume soon: an empty scratch volume is deleted.
void asCheckEmpty(std::uint32_t volume);
void asAwaitCheck();                // waits a moment for the check of volumes that were just emptied
bool asIsMaking(std::int32_t pool); // new volumes are being mounted for the pool
// Waits until the pool has got the new volumes that are being mounted for others. ssNoSpace: there are none.
[[nodiscard]] SsRc asAwaitNew(TmTxnDesc* txn, std::int32_t pool);
// Records an error, so that nothing more is written to the volume. Commits at once.
void asNoteError(std::uint32_t volume, VolumeAccess access,
                 std::uint32_t SequentialVolume::*errors = &SequentialVolume::writeErrors);
void asNoteRead(const SequentialVolume& volume); // records the date of the last read, and a new mount
// Records the real capacity of a volume whose end was reached. One that takes nothing is full. Commits at once.
void asNoteCapacity(std::uint32_t volume, std::uint64_t bytes);
// Records in the volume history that an emptied volume is reused. Commits at once.
[[nodiscard]] SsRc asNoteReuse(const SequentialVolume& volume);
enum class VolHistType : std::uint16_t;
[[nodiscard]] SsRc asNoteHistory(TmTxnDesc* txn, VolHistType type, const SequentialVolume& volume);

// The bytes by which a pool can still grow, new scratch volumes included. `onVolumes`: the growth of existing volumes.
std::uint64_t asGrowthOf(const StoragePool& pool, const DevClass& devClass, std::uint64_t onVolumes);

// Space that is reserved for an object, in addition to the volumes that its transaction already has.
class AsRoomClaim
{
public:
    AsRoomClaim() = default;
    ~AsRoomClaim() { end(); }
    AsRoomClaim(const AsRoomClaim&) = delete;
    AsRoomClaim& operator=(const AsRoomClaim&) = delete;
    // Reserves `bytes` in the pool, in place of the earlier reservation. False: there is not enough space. `room` is
    // the pool's free space without the transaction's own volumes, and `gotBefore` what gotFrom() returned before
    // `room` was counted: volumes that were taken since then are subtracted. So is what the other transactions have
    // reserved, and for each of them `excess`, by which it may exceed its reservation.
    [[nodiscard]] bool take(std::int32_t pool, std::uint64_t bytes, std::uint64_t room, std::uint64_t excess,
                            std::uint64_t gotBefore);
    void noteGot(std::int32_t pool, std::uint64_t bytes); // the transaction has got a volume with this much space
    static std::uint64_t gotFrom(std::int32_t pool);      // space on volumes taken by all transactions so far
    void end();
};

// ---- Sequential volumes in a transaction ---------------------------------------------------------------------------

struct AsWritten {
    SequentialVolume row{};               // with changes that the commit will store
    std::uint64_t added = 0, flushed = 0; // bytes
    int claims = 0;
    std::uint32_t mounts = 0;
    std::optional<std::string> writer{}; // of the parts that a storage agent writes there
};

class AsRoom;
// A transaction's use of sequential volumes. Each copy pool has an AsTxn of its own.
class AsTxn final : public SsStrategyTxn
{
public:
    explicit AsTxn(TmTxnDesc* txn) : txn(txn), whole(this) {}
    void beginForce() override;
    bool prepare() override;
    AsTxn& partOf(std::int32_t pool);

    [[nodiscard]] SsRc openOutput(std::int32_t pool);
    [[nodiscard]] SsRc endOutput(); // the volume is full
    // After an error: only undo() lets the transaction commit. `isVolumesFault`: nothing more is written to the volume.
    void failOutput(bool isVolumesFault);
    PvrVolume& output() { return *open; }
    std::unique_ptr<PvrVolume> takeOutput() { return std::move(open); }
    AsWritten& current() { return *written; }
    std::uint64_t roomLeft() const; // on the open volume

    // Reserves space for the rest of an object until endExpected(). ssVolInUse: space only becomes free when other
    // transactions end. `insists`: also uses tapes to their real end.
    [[nodiscard]] SsRc expect(std::int32_t pool, std::uint64_t bytes, bool insists = false);
    void endExpected() { claim.end(); }
    [[nodiscard]] SsRc awaitRoom(std::int32_t pool); // after ssVolInUse, before the next expect()
    bool hasVolumes() const; // whether the transaction has volumes that other transactions may await

    // undo() drops everything written since the mark, and errors that occurred since.
    using Mark = std::map<std::uint32_t, AsWritten>;
    Mark mark();
    void undo(Mark before);

    // The volumes lent to a storage agent have an AsTxn of their own.
    AsTxn& atAgent();
    [[nodiscard]] SsRc lendOutput(const StoragePool& pool, bool waits);
    AsWritten* findLent(std::uint32_t volume); // null: not lent to the agent
    const AsWritten* lentNow() const { return written; }
    void endLent(); // the agent has left its current volume
    void passOver(std::uint32_t volume) { passedOver.insert(volume); }

    void noteFreed(std::uint32_t volume, std::uint64_t bytes) { freed[volume].bytes += bytes; }
    void noteWanted(std::uint32_t volume, std::int64_t bytes) { freed[volume].wanted += bytes; }
    AsChosen chosen;
    AsMountCount mountPoint; // for this transaction and its copy pools

private:
    AsTxn(TmTxnDesc* txn, AsTxn* whole) : txn(txn), whole(whole) {}
    SsRc flushOutput();
    bool keepWritten(const Mark& before);
    SsRc closeOutput();
    SsRc closeOutputs(); // closes the transaction's volumes in all pools, so that others can have their drives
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

    TmTxnDesc* const txn;
    AsTxn* const whole;                                    // the main AsTxn, which has all others in `copies`
    std::map<std::int32_t, std::unique_ptr<AsTxn>> copies; // by copy pool; 0: atAgent()
    std::unique_ptr<PvrVolume> open;
    PvrMountPoint kept; // for the next volume
    AsWritten* written = nullptr;
    AsRoomClaim claim;
    std::uint32_t busyVolume = 0; // a volume with free space that another transaction is using
    std::map<std::uint32_t, AsWritten> volumes;
    std::set<std::uint32_t> passedOver;                       // not used again by this transaction
    std::map<std::uint32_t, std::shared_ptr<PvrVolume>> left; // volumes left before their flush
    std::map<std::uint32_t, std::uint64_t> flushes;           // running flushes of these volumes
    std::uint64_t forced = 0;                                 // running flush of `open`; 0: none
    SsBackground flushing;
    struct Freed {
        std::uint64_t bytes = 0;
        std::int64_t wanted = 0; // change of logicalOccupancy
    };
    std::map<std::uint32_t, Freed> freed;
    bool hasFailed = false;
};
AsTxn* asGetTxn(TmTxnDesc* txn); // null: no memory

[[nodiscard]] SsRc asStore(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
                           std::unique_ptr<SsOutput>& output);
std::unique_ptr<SsInput> asRetrieve(TmTxnDesc* txn);
[[nodiscard]] SsRc asDeallocSeg(TmTxnDesc* txn, const SsSegment& segment);

// Storage pools and their volumes.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "db/tm.h"
#include "storage/sstables.h"

enum SsRc : int { // fixed: storage agents get these numbers
    ssOk = 0,
    ssTooLarge = 1,
    ssNoSpace = 2,
    ssPoolNotWritable = 3,
    ssSegmentMoved = 20, // the caller must read the object's row again
    ssNoData = 21,       // empty objects are not stored
    ssNoMountPoint = 23,
    ssUnavailable = 25,
    ssMountRefused = 26, // the mount limit of the client's node is reached
    ssSinkFailed = 28,
    ssReadFailed = 30,
    ssWriteFailed = 31,
    ssCancelled = 34,
    ssDamaged = 35,
    ssBeyondEnd = 36, // a read begins behind the end of the object
    ssPastEnd = 37,   // a read asks for more than is left of the object or stream
    ssClassExists = 100,
    ssNoClass = 101,
    ssClassIsNeeded = 102,
    ssClassIsFixed = 103,
    ssClassHasPools = 104,
    ssBadForClass = 105,
    ssNeedsSequential = 106,
    ssClassInHistory = 107,
    ssBadVolName = 140,
    ssVolAmbiguous = 141,
    ssVolExists = 142, // the volume is in a pool or in the volume history
    ssVolIsDb = 143,
    ssVolIsLog = 144,
    ssNoVol = 145,
    ssVolNotAvailable = 148,
    ssVolOnline = 150,
    ssVolNotOnline = 151,
    ssVolHasData = 152,
    ssVolMustBeOffline = 153,
    ssVolInUse = 154,
    ssVolUnavailable = 157,
    ssOffsiteNeedsCopy = 160,
    ssDestroyedNeedsPrimary = 161,
    ssVolOffsite = 162, // an empty scratch volume is offsite, and stays in its pool
    ssVolDestroyed = 163,
    ssVolDeleted = 164, // the volume was empty, and was deleted by the change
    ssVolNoRoom = 169,  // the volume is too small for any data
    ssLockConflict = 252,
    ssNoMemory = 253,
    ssNoLogSpace = 254,
    ssNoDbSpace = 255,
    ssNoThread = 256,
    ssInternal = 257,
    ssNoSegment = 275,
    ssVolTooLarge = 276,
    ssPoolKeepsVolumes = 277, // the pool is under retention
    ssPoolExists = 320,
    ssNoPool = 321,
    ssNoNextPool = 322,
    ssNextPoolLoops = 323,
    ssPoolIsNamed = 324,
    ssPoolHasVolumes = 325,
    ssHighBelowLow = 327,
    ssBadForPoolType = 328,
    ssNextNotPrimary = 329,
    ssNoReclaimPool = 330,
    ssReclaimNotPrimary = 331,
    ssReclaimNotSequential = 332,
    ssNeedsMaxScratch = 333,
    ssNextNotSequential = 334,
    ssReclaimIsSelf = 335,
    ssNoListedPool = 338,
    ssListedPoolType = 339,
    ssListsItself = 340,
    ssPoolIsListed = 341,
    ssOtherReclamation = 345, // the class's other pools have another reclamation type
    ssNoPoolId = 346,
    ssTooManyListed = 347,
    ssShredsAndCaches = 349,
};

int ssInit();  // creates the defaults at the first start, and brings volumes online; not 0: failed, with a message
void ssHalt(); // call it after all stores and reads have ended

// ---- Pools ---------------------------------------------------------------------------------------------------------

// The keywords of DEFINE and UPDATE STGPOOL. Without a line in merge(), UPDATE drops a new value.
enum class PoolKeyword : unsigned {
    nextPool,
    reclaimPool,
    highMig,
    lowMig,
    migProcess,
    access,
    description,
    maxSize,
    cache,
    collocate,
    copyPools,
    activePools,
    copyContinue,
    reclaim,
    maxScratch,
    reuseDelay,
    overflowLocation,
    migDelay,
    migContinue,
    crcData,
    reclaimProcess,
    offsiteReclaimLimit,
    verifyData,
    shred,
    reclamationType,
    directory, // of the device class
    count
};
const char* ssKeywordName(PoolKeyword keyword);

struct PoolRequest {
    StoragePool pool{}; // the name and the given values
    std::string className{};
    PoolType type = PoolType::primary;
    std::string nextPool{}, reclaimPool{}; // names; empty: none
    std::vector<std::string> copyPools{}, activePools{};
    std::vector<std::string> notShredding{}; // result: pools that do not shred this one's data
    std::vector<std::string> notKeeping{};   // result: pools without retention that get this one's data
    std::vector<std::string> unprotected{};  // result: directories without write protection by the file system
    unsigned given = 0;                      // bits of PoolKeyword
    bool has(PoolKeyword keyword) const { return given >> static_cast<unsigned>(keyword) & 1; }
    void give(PoolKeyword keyword) { given |= 1U << static_cast<unsigned>(keyword); }

    // After a refusal:
    PoolKeyword fault = PoolKeyword::count;
    std::string faultyPool{}; // the refused pool in a list
};
[[nodiscard]] SsRc ssDefinePool(TmTxnDesc* txn, const std::string& administrator, PoolRequest& request);
// Changes the given values. The request also gets the pool's type and class name.
[[nodiscard]] SsRc ssUpdatePool(TmTxnDesc* txn, const std::string& administrator, PoolRequest& request);
[[nodiscard]] SsRc ssRenamePool(TmTxnDesc* txn, const std::string& administrator, const std::string& from,
                                const std::string& to);
[[nodiscard]] SsRc ssDeletePool(TmTxnDesc* txn, const std::string& name);
[[nodiscard]] SsRc ssFindPool(TmTxnDesc* txn, StoragePool& pool); // by its name
[[nodiscard]] SsRc ssFindPool(TmTxnDesc* txn, std::int32_t id, StoragePool& pool);
// Finds a pool by its name, or a renamed pool by its former name.
[[nodiscard]] SsRc ssFindTarget(TmTxnDesc* txn, StoragePool& pool);
std::string ssPoolName(TmTxnDesc* txn, std::int32_t id); // "(12)" if no pool has the id 12
// Whether the pool is on content-addressed storage.
bool ssIsCenteraPoolName(TmTxnDesc* txn, const std::string& name);
bool ssAreActivePoolsDefined(TmTxnDesc* txn);
bool ssIsFilePool(const StoragePool& pool);
std::string ssClassName(TmTxnDesc* txn, std::uint32_t id);

struct SpaceStatus {
    double megabytes = 0, usedPct = 0;
    double triggerUsedPct = 0, triggerMegabytes = 0; // without future scratch volumes and unwritable disk volumes
    std::uint32_t scratchVolumes = 0;
    std::uint32_t usedVolumes = 0, mostVolumes = 0; // volumes with data; allowed number of volumes in a sequential pool
};
[[nodiscard]] SsRc ssGetPoolStatus(TmTxnDesc* txn, const StoragePool& pool, SpaceStatus& status);

// Frees about this many bytes in a disk pool by deleting cached copies. False: no space was freed.
using SsFreeCachedSpace = bool (*)(std::int32_t pool, std::uint64_t bytes);
void ssSetFreeCachedSpace(SsFreeCachedSpace giveWay); // call it before the first store

// Declares for how many days the transaction's archives must be kept.
void ssKeepArchives(TmTxnDesc* txn, std::uint16_t days);

// ---- Volumes -------------------------------------------------------------------------------------------------------

struct VolumeRequest {
    std::string name{}; // the full name after the definition
    std::string pool{}, administrator{};
    VolumeAccess access = VolumeAccess::readWrite;
    std::string className{}; // result
    std::string location{};  // not for disk volumes
};
[[nodiscard]] SsRc ssDefineVolume(TmTxnDesc* txn, VolumeRequest& volume);
[[nodiscard]] SsRc ssDeleteVolume(TmTxnDesc* txn, const std::string& name);
// Closes a disk volume for new data, and shows it as pending.
[[nodiscard]] SsRc ssSetVolPending(TmTxnDesc* txn, const PoolVolume& volume);
struct VolumeChange {
    VolumeChange(VolumeAccess access, std::optional<std::string> location = {})
        : access(access), location(std::move(location))
    {
    }
    VolumeAccess access;
    std::optional<std::string> location; // null: unchanged
    Date mediaDate{};                    // since when `mediaState` holds; none: unchanged
    std::optional<std::uint16_t> mediaState{};
};
[[nodiscard]] SsRc ssUpdateVolume(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                  const VolumeChange& change);
// The full name of a volume to be defined in the pool. Empty: the pool cannot have volumes.
std::string ssFullVolName(const StoragePool& pool, const std::string& name);
// Checks a volume on which no objects are known. ssVolHasData: the volume's rows say that it has data. If `fixes` is
// set, these rows are corrected; `fixes` becomes false for a disk volume that is not read-only.
[[nodiscard]] SsRc ssAuditEmptyVolume(TmTxnDesc* txn, const PoolVolume& volume, bool& fixes);
// Replaces a volume name that an administrator has given with the full name. Can fail with ssNoVol and ssVolAmbiguous.
[[nodiscard]] SsRc ssResolveVolName(TmTxnDesc* txn, std::string& name);

// Checks that a volume has no data that the server needs; `name` is the full name. Can fail with ssVolIsDb, ssVolIsLog
// and ssVolExists, and with ssVolInUse if the volume is being written or the answer is not certain. The name stays
// locked until the transaction ends, exclusively if `takes`. The call may wait for locks, so it must not be made with
// locked libraries or at the end of a transaction.
[[nodiscard]] SsRc ssCheckVolumeFree(TmTxnDesc* txn, const std::string& name, bool takes);
// Whether a volume has such data, for start modes without the database: as far as a volume history file tells it.
bool ssIsUsedWithoutDatabase(const std::string& name);

// The exclusive right to process a whole volume. Except during an audit, stores do not choose the volume meanwhile.
// Several processes that move data of nodes share the lease.
enum class VolumeWork { none, deletion, audit, move, nodeMove };
class SsLease
{
public:
    explicit SsLease(std::uint32_t volume, VolumeWork work = VolumeWork::deletion);
    ~SsLease();
    SsLease(const SsLease&) = delete;
    SsLease& operator=(const SsLease&) = delete;
    explicit operator bool() const { return other == VolumeWork::none; } // false: another process has the lease
    VolumeWork others() const { return other; }

private:
    const std::uint32_t volume;
    VolumeWork other;
};
std::vector<std::uint32_t> ssListLeases();

enum class VolumeState { online, offline, empty, filling, full, pending };
struct SequentialStatus {
    double reclaimablePct = 0;
    double freedPct = 0; // like reclaimablePct, but without the deleted files in aggregates
    bool isScratch = false, hasErrors = false;
    std::uint32_t timesMounted = 0, timesBegun = 0, writeErrors = 0, readErrors = 0;
    Date lastWrite{}, lastRead{}, pendingSince{}; // each may be missing
    std::string location{};
    Date beginReclaim{}, endReclaim{}; // the reclamation period of a volume under retention
};
struct VolumeStatus : SpaceStatus {
    VolumeAccess access = VolumeAccess::readWrite;
    VolumeState state = VolumeState::offline;
    std::optional<SequentialStatus> sequential{};
};
[[nodiscard]] SsRc ssGetVolumeStatus(TmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status);

// Vary a disk volume online or offline in a thread. With the stream `waits`, they wait for the thread, which reports to
// that stream. `name` becomes the full name.
class OutStreamDesc;
[[nodiscard]] SsRc ssVaryOnVol(std::string& name, OutStreamDesc* waits);
[[nodiscard]] SsRc ssVaryOffVol(std::string& name, OutStreamDesc* waits);

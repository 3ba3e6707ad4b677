// Storage pools and their volumes: what data is stored on. A pool is a row of volumes of one device class; those of the
// class DISK are files or block devices of a fixed size. Everything here works in the caller's transaction and takes
// its locks in one order: the catalogue, a pool, a volume, the volume history.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "db/tm.h"
#include "storage/sstables.h"

enum SsRc : int { // fixed: storage agents get these numbers
    ssOk = 0,
    ssTooLarge = 1, // for the pool
    ssNoSpace = 2,
    ssPoolNotWritable = 3,
    ssSegmentMoved = 20, // read the object's row again
    ssNoData = 21,       // an object without any is not stored
    ssNoMountPoint = 23, // all that its device class allows are in use
    ssUnavailable = 25,
    ssMountRefused = 26, // the client's node uses as many mount points as it may
    ssSinkFailed = 28,
    ssReadFailed = 30,
    ssWriteFailed = 31,
    ssCancelled = 34,
    ssDamaged = 35,
    ssBeyondEnd = 36,
    ssPastEnd = 37,
    ssClassExists = 100,
    ssNoClass = 101,
    ssClassIsNeeded = 102, // by the server itself
    ssClassIsFixed = 103,
    ssClassHasPools = 104,
    ssBadForClass = 105,
    ssNeedsSequential = 106,
    ssClassInHistory = 107,
    ssBadVolName = 140,
    ssVolAmbiguous = 141, // several volumes can be meant
    ssVolExists = 142,    // or its file holds something that the volume history knows
    ssVolIsDb = 143,
    ssVolIsLog = 144,
    ssNoVol = 145,
    ssVolNotAvailable = 148,
    ssVolOnline = 150,
    ssVolNotOnline = 151,
    ssVolHasData = 152,
    ssVolMustBeOffline = 153,
    ssVolInUse = 154, // by somebody else: another server, or other data
    ssVolUnavailable = 157,
    ssOffsiteNeedsCopy = 160,
    ssDestroyedNeedsPrimary = 161,
    ssVolOffsite = 162, // and stays in its pool therefore
    ssVolDestroyed = 163,
    ssVolDeleted = 164, // the change left nothing to keep it for
    ssVolNoRoom = 169,  // its file is empty
    ssLockConflict = 252,
    ssNoMemory = 253,
    ssNoLogSpace = 254,
    ssNoDbSpace = 255,
    ssNoThread = 256,
    ssInternal = 257,
    ssNoSegment = 275,
    ssVolTooLarge = 276,
    ssPoolKeepsVolumes = 277, // under retention: it makes and deletes them itself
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
    ssOtherReclamation = 345, // than that of other pools of the class
    ssNoPoolId = 346,
    ssTooManyListed = 347,
    ssShredsAndCaches = 349,
};

int ssInit();  // at the start: what a new server begins with, and the volumes come online; 0, or not after a message
void ssHalt(); // when nobody stores or reads any more

// ---- Pools ---------------------------------------------------------------------------------------------------------

// Keywords of the commands on pools, for what is given and what is refused.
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
    directory, // of its device class
    count
};
const char* ssKeywordName(PoolKeyword keyword);

struct PoolRequest {
    StoragePool pool{}; // its name, and the values that are given
    std::string className{};
    PoolType type = PoolType::primary;
    std::string nextPool{}, reclaimPool{}; // names; empty: none
    std::vector<std::string> copyPools{}, activePools{};
    std::vector<std::string> notShredding{}; // told: data goes there that its pool shreds, and they do not
    std::vector<std::string> notKeeping{};   // the same with a pool that keeps its volumes under retention
    std::vector<std::string> unprotected{};  // directories of such a pool where only this server keeps to the dates
    unsigned given = 0;                      // bits of PoolKeyword
    bool has(PoolKeyword keyword) const { return given >> static_cast<unsigned>(keyword) & 1; }
    void give(PoolKeyword keyword) { given |= 1U << static_cast<unsigned>(keyword); }

    // When it is refused:
    PoolKeyword fault = PoolKeyword::count; // the keyword that cannot be given
    std::string faultyPool{};               // the one of a list that will not do
};
[[nodiscard]] SsRc ssDefinePool(tmTxnDesc* txn, const std::string& administrator, PoolRequest& request);
// Changes what is given; type and class are told, also of one that is refused.
[[nodiscard]] SsRc ssUpdatePool(tmTxnDesc* txn, const std::string& administrator, PoolRequest& request);
[[nodiscard]] SsRc ssRenamePool(tmTxnDesc* txn, const std::string& administrator, const std::string& from,
                                const std::string& to);
[[nodiscard]] SsRc ssDeletePool(tmTxnDesc* txn, const std::string& name);
[[nodiscard]] SsRc ssFindPool(tmTxnDesc* txn, StoragePool& pool); // by its name
[[nodiscard]] SsRc ssFindPool(tmTxnDesc* txn, std::int32_t id, StoragePool& pool);
// By the name that whoever stores was told, also when the pool has got another one since.
[[nodiscard]] SsRc ssFindTarget(tmTxnDesc* txn, StoragePool& pool);
std::string ssPoolName(tmTxnDesc* txn, std::int32_t id); // "(12)" when there is none
// What lies there never moves on, and nothing moves there.
bool ssIsCenteraPoolName(tmTxnDesc* txn, const std::string& name);
bool ssAreActivePoolsDefined(tmTxnDesc* txn);
bool ssIsFilePool(const StoragePool& pool); // its volumes are files, of which many can be open at once
std::string ssClassName(tmTxnDesc* txn, std::uint32_t id);

struct SpaceStatus {
    double megabytes = 0, usedPct = 0;
    double triggerUsedPct = 0, triggerMegabytes = 0; // of the volumes that can take data
    std::uint32_t scratchVolumes = 0;
    std::uint32_t usedVolumes = 0, mostVolumes = 0; // that hold data, and that a sequential pool may have
};
[[nodiscard]] SsRc ssGetPoolStatus(tmTxnDesc* txn, const StoragePool& pool, SpaceStatus& status);

// Some data lies on disks only for as long as nobody needs the room. Whoever keeps such data frees about so many bytes
// of a pool when he is asked; false: there are none.
using SsGiveWay = bool (*)(std::int32_t pool, std::uint64_t bytes);
void ssOnNoRoom(SsGiveWay giveWay); // said before anybody stores

// What the transaction stores is to be kept for so many days: volumes under retention are kept for as long.
void ssKeepArchives(tmTxnDesc* txn, std::uint16_t days);

// ---- Volumes -------------------------------------------------------------------------------------------------------

struct VolumeRequest {
    std::string name{}; // the full one when it is defined
    std::string pool{}, administrator{};
    VolumeAccess access = VolumeAccess::readWrite;
    std::string className{}; // told, also of one that is refused
    std::string location{};  // where it is kept; not of disks
};
[[nodiscard]] SsRc ssDefineVolume(tmTxnDesc* txn, VolumeRequest& volume);
[[nodiscard]] SsRc ssDeleteVolume(tmTxnDesc* txn, const std::string& name);
// A disk volume that is to go when its deleted data has been shredded: nothing new comes there.
[[nodiscard]] SsRc ssSetVolPending(tmTxnDesc* txn, const PoolVolume& volume);
struct VolumeChange {
    VolumeChange(VolumeAccess access, std::optional<std::string> location = {})
        : access(access), location(std::move(location))
    {
    }
    VolumeAccess access;
    std::optional<std::string> location; // null: as it is, as with the next two
    Date mediaDate{};                    // on its way out of the building or back
    std::optional<std::uint16_t> mediaState{};
};
[[nodiscard]] SsRc ssUpdateVolume(tmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                  const VolumeChange& change);
// Of a volume that is to be defined there. Empty: the pool takes none.
std::string ssFullVolName(const StoragePool& pool, const std::string& name);
// Of a volume on which no objects are known. ssVolHasData: its space is taken all the same. With `fixes` it is free
// now; where that cannot be done yet, because somebody may be storing there, `fixes` becomes false.
[[nodiscard]] SsRc ssAuditEmptyVolume(tmTxnDesc* txn, const PoolVolume& volume, bool& fixes);
// As somebody names it; the full name. ssNoVol, ssVolAmbiguous.
[[nodiscard]] SsRc ssResolveVolName(tmTxnDesc* txn, std::string& name);

// Whether nobody counts on what is on the volume, by its full name. ssVolIsDb, ssVolIsLog; ssVolExists: a pool has it,
// or the volume history, be it for another server; ssVolInUse: a stream is being written there, or it cannot be found
// out. Nobody takes it until the transaction ends; who takes it himself is the only one to know that it is free. Can
// wait for whoever takes it, or deletes its entry: never ask while you hold libraries, or when a transaction ends.
// Without a transaction, in a start mode, the file of the history tells, if there is one.
[[nodiscard]] SsRc ssCheckVolumeFree(tmTxnDesc* txn, const std::string& name, bool takes);

// Whoever works through a whole volume has it for himself. While everything is taken off it, nothing new goes there.
// Moves of nodes have it together: each of them takes what is its own.
enum class VolumeWork { none, deletion, audit, move, nodeMove };
class SsLease
{
public:
    explicit SsLease(std::uint32_t volume, VolumeWork work = VolumeWork::deletion);
    ~SsLease();
    SsLease(const SsLease&) = delete;
    SsLease& operator=(const SsLease&) = delete;
    explicit operator bool() const { return other == VolumeWork::none; } // false: somebody else has it
    VolumeWork others() const { return other; }                          // what he does

private:
    const std::uint32_t volume;
    VolumeWork other;
};
std::vector<std::uint32_t> ssListLeases();

enum class VolumeState { online, offline, empty, filling, full, pending };
struct SequentialStatus { // what is told of sequential volumes alone
    double reclaimablePct = 0;
    double freedPct = 0; // the same without what was deleted from aggregates
    bool isScratch = false, hasErrors = false;
    std::uint32_t timesMounted = 0, timesBegun = 0, writeErrors = 0, readErrors = 0;
    Date lastWrite{}, lastRead{}, pendingSince{}; // or none
    std::string location{};
    Date beginReclaim{}, endReclaim{}; // under retention: the period in which it is reclaimed, and then it goes
};
struct VolumeStatus : SpaceStatus {
    VolumeAccess access = VolumeAccess::readWrite;
    VolumeState state = VolumeState::offline;
    std::optional<SequentialStatus> sequential{};
};
[[nodiscard]] SsRc ssGetVolumeStatus(tmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status);

// Disk volumes come online and go offline on a thread of their own; with a stream this waits for its end and the stream
// is told. `name` becomes the full one.
class outStreamDesc;
[[nodiscard]] SsRc ssVaryOnVol(std::string& name, outStreamDesc* waits);
[[nodiscard]] SsRc ssVaryOffVol(std::string& name, outStreamDesc* waits);

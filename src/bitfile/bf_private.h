// Shared by the files of the bitfile services.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bitfile/bfcopy.h"
#include "bitfile/bftables.h"
#include "output/outmsg.h"
#include "storage/sstransfer.h"

class AsAgentStore;
class BfAgent;
struct BfLost;
struct BfObjectNames;
struct BfReads;      // the bitfile that is open for reading
struct BfCopyPools { // the state of a session's simultaneous writes to copy pools
    std::set<std::pair<std::int32_t, std::int32_t>> lost{}; // a pool, and a copy pool that failed and is left out
    std::string failed{};
    bool toldNextPool = false;
};
struct BfSession::State {
    std::atomic<bool> isCancelled{false};
    std::uint64_t together = 0; // expected bytes of the next group of objects; 0: unknown
    std::shared_ptr<BfReads> reads{};
    const std::shared_ptr<BfCopyPools> copyPools = std::make_shared<BfCopyPools>();
};

// ---- Copies --------------------------------------------------------------------------------------------------------

struct BfCluster { // a node's data of one kind and filespace in a pool
    Strategy strategy = Strategy::disk;
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    friend auto operator<=>(const BfCluster&, const BfCluster&) = default;
};

struct BfCopy { // one copy of a bitfile, in one pool
    std::uint64_t id = 0;
    BfCluster cluster{};
    SsStored stored{};
    bool isCached = false; // kept after a migration
    bool isDamaged = false;
    std::uint64_t takes() const // bytes on the volumes
    {
        std::uint64_t sum = 0;
        for (const SsSegment& segment : stored.segments) sum += segment.size;
        return sum;
    }
};

struct BfUsage { // of a cluster
    std::uint64_t files = 0, bytes = 0;
    std::uint64_t logicalBytes = 0; // without the deleted objects in aggregates
};

// ---- Transactions --------------------------------------------------------------------------------------------------

class DfAddedBitfiles // the bitfiles that a transaction adds to disk pools
{
public:
    DfAddedBitfiles() = default;
    ~DfAddedBitfiles();
    DfAddedBitfiles(const DfAddedBitfiles&) = delete;
    DfAddedBitfiles& operator=(const DfAddedBitfiles&) = delete;
    void add(std::int32_t pool, std::uint64_t id);

private:
    friend class DfBackup;
    std::map<std::int32_t, std::uint64_t> firsts{}; // the lowest id in each pool
};

class BfTxn final : public TmParticipant
{
public:
    explicit BfTxn(TmTxnDesc* txn) : txn(txn) {}
    TmVote prepare(TmTxnDesc*) override;
    void end(TmTxnDesc*, bool aborts) override;
    void beforeAbort(TmTxnDesc*) override { open = {}; }

    TmTxnDesc* const txn;
    bool isIncomplete = false; // a change was made only in part: the transaction must not commit
    bool leavesToShred = false;
    std::uint32_t shredCount = 0;          // least number of times that deleted data is overwritten
    std::set<std::int32_t> lessCopiedTo{}; // pools that lost copies

    struct Open {                         // the bitfile that is being stored
        std::unique_ptr<SsStore> store{}; // null: no bitfile is open, or an agent writes it
        std::shared_ptr<AsAgentStore> byAgent{};
        BfAgent* agent = nullptr;
        explicit operator bool() const { return store || byAgent; }
        std::uint64_t id = 0, size = 0;
        std::string pool{}; // as policy has chosen it
        BfCluster cluster{};
        bool takesMore = false;
        std::vector<AggregatedFile> files{};
        std::shared_ptr<BfCopyPools> copyPools{};
        bool needsCopies = false; // storing fails when a copy pool fails
        bool isActive = false;    // active-data pools may get a copy
    } open;

    std::map<std::uint64_t, BfUsage> deletedFrom{}; // the deleted objects of each aggregate
    struct Change {
        BfUsage more{}, less{};
        std::map<std::uint32_t, std::int64_t> bytesOnVolumes{}; // on sequential volumes
        std::uint32_t lastVolume = 0;
    };
    std::map<BfCluster, Change> clusters{};
    DfAddedBitfiles newOnDisk{};
};
BfTxn* bfParticipate(TmTxnDesc* txn); // null, after a message: callers then return bfNoMemory

[[nodiscard]] BfRc bfCloseOpenAggr(BfTxn& part);
[[nodiscard]] BfRc bfUpdateAggrAttributes(BfTxn& part); // after objects in aggregates were deleted

// Opens copies of the open bitfile in the copy pools of its pool.
[[nodiscard]] BfRc bfOpenCopyPools(TmTxnDesc* txn, const BfNewObject& object, std::uint64_t together,
                                   BfTxn::Open& open);
// Leaves out copy pools that have failed. bfOk: the store may continue without them.
[[nodiscard]] BfRc removeFailedCopyPools(TmTxnDesc* txn, BfTxn::Open& open);

// ---- Locks ---------------------------------------------------------------------------------------------------------

// Locks until the transaction ends or bfUnlockId was called as often as bfLockId.
[[nodiscard]] BfRc bfLockId(TmTxnDesc* txn, LockType lock, std::uint64_t id, LockMode mode, bool waits = true);
void bfUnlockId(TmTxnDesc* txn, LockType lock, std::uint64_t id);
[[nodiscard]] BfRc bfLockCluster(TmTxnDesc* txn, const BfCluster& cluster);

// ---- Collocation ---------------------------------------------------------------------------------------------------

// Makes the pool prefer volumes with data of the same collocation unit. Call it before data of the cluster is stored.
void bfCollocate(TmTxnDesc* txn, const StoragePool& pool, const BfCluster& in);

// ---- Answers -------------------------------------------------------------------------------------------------------

[[nodiscard]] BfRc bfTableRc(SourceLine place, TbRc rc);

template <typename Row> [[nodiscard]] BfRc bfInsert(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return bfTableRc(HERE, table.insert(txn, row));
}
template <typename Row> [[nodiscard]] BfRc bfRemove(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return bfTableRc(HERE, table.remove(txn, row));
}
template <typename Row> [[nodiscard]] BfRc bfFetch(TmTxnDesc* txn, const Table<Row>& table, Row& row)
{
    return bfTableRc(HERE, table.fetch(txn, row));
}

// ---- Objects in aggregates -----------------------------------------------------------------------------------------

// Finds the aggregates that contain an object, and its place in each. bfNotFound: there are none, and `places` has only
// the object's own bitfile. In exclusive mode, the object and its bitfiles stay locked; otherwise no lock remains.
[[nodiscard]] BfRc bfGetSubBitfileInfo(TmTxnDesc* txn, std::uint64_t id, LockMode mode,
                                       std::vector<AggregatedFile>& places);
// The places of an object's data, without locks.
[[nodiscard]] BfRc bfFindPlaces(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places);
// Checks an object that is in no aggregate. bfNotFound: it was deleted, and its id now stands for the aggregate of
// which it was the first object.
[[nodiscard]] BfRc bfCheckAlone(TmTxnDesc* txn, std::uint64_t id);
bool bfAreSamePlaces(const std::vector<AggregatedFile>& some, const std::vector<AggregatedFile>& others);
// The objects that an aggregate still contains, in the order of their places.
[[nodiscard]] BfRc bfReadAggregate(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& files);
[[nodiscard]] BfRc bfRecordAggregate(TmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files);
[[nodiscard]] BfRc bfForgetAggregate(TmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files);
double bfDeadPart(const Aggregate& row); // the deleted objects' part of its data, 0 to 1

// ---- Rows of copies ------------------------------------------------------------------------------------------------

// The rows that record where copies lie in the pools of one strategy.
class BfPlaces
{
public:
    const Table<BitfileSegment>& segments;
    const Table<VolumeContent>& contents;
    const Table<DamagedCopy>& damaged;

    BfRc add(TmTxnDesc* txn, const BfCopy& copy) const;
    // Reads the `count` segments of the copy, and its mark of damage. If a segment is missing, the copy counts as
    // damaged; with `mayChange`, the result is bfNotFound instead.
    BfRc read(TmTxnDesc* txn, std::uint32_t count, BfCopy& copy, bool mayChange = false) const;
    // Adds the copies that have a row in `rows`. Callers need no lock.
    template <typename Row>
    BfRc find(TmTxnDesc* txn, const Table<Row>& rows, std::uint64_t id, std::optional<BfCopy> (*copyOf)(const Row& row),
              std::vector<BfCopy>& copies) const;
    BfRc forget(TmTxnDesc* txn, const BfCopy& copy) const; // deletes the rows; the data keeps its space
    BfRc erase(TmTxnDesc* txn, const BfCopy& copy) const;  // deletes the rows and frees the space
    BfRc setDamaged(TmTxnDesc* txn, const BfCopy& copy, bool isDamaged) const;
    BfRc eraseByForce(TmTxnDesc* txn, std::uint64_t id, bool& found) const;
};

template <typename Row>
BfRc BfPlaces::find(TmTxnDesc* txn, const Table<Row>& rows, std::uint64_t id,
                    std::optional<BfCopy> (*copyOf)(const Row& row), std::vector<BfCopy>& copies) const
{
    static constexpr int mostLooks = 5;
    TbRc rc;
    for (Row row : rows.scan(txn, rc, id)) {
        BfRc missing = bfOk;
        for (int looks = 1; !missing; looks++) {
            std::optional<BfCopy> copy = copyOf(row);
            if (!copy) break;
            missing = read(txn, row.segments, *copy, looks < mostLooks);
            if (!missing) copies.push_back(std::move(*copy));
            if (missing != bfNotFound) break;
            missing = bfFetch(txn, rows, row);
        }
        if (missing && missing != bfNotFound) return missing;
    }
    return bfTableRc(HERE, rc);
}

// Deletes the bitfile's rows by reading the whole table.
template <typename Row> BfRc bfEraseByForce(TmTxnDesc* txn, const Table<Row>& table, std::uint64_t id, bool& found)
{
    TbRc rc;
    std::vector<Row> rows;
    for (const Row& row : table.scan(txn, rc))
        if (row.id == id) rows.push_back(row);
    if (rc) return bfTableRc(HERE, rc);
    for (const Row& row : rows)
        if (const BfRc failed = bfRemove(txn, table, row)) return failed;
    found = found || !rows.empty();
    return bfOk;
}

// Adds a change to a cluster's usage. False: more bytes would be subtracted than are recorded.
bool bfApply(const BfTxn::Change& change, const BfCluster& cluster, BfUsage& usage);

// ---- Dates of the last retrieval -----------------------------------------------------------------------------------

int dfStartLastRtrv(); // 0, or -1 after a message
void dfHaltLastRtrv();
void dfQueueLastRtrv(const BfCopy& copy); // the row is updated later, by another thread

// ---- Strategies ----------------------------------------------------------------------------------------------------

struct BfLayer { // the operations on copies in pools of one strategy
    Strategy strategy;
    // Inserts a copy's rows: first its segments, then the copy itself, so that readers need no lock.
    BfRc (*add)(TmTxnDesc* txn, const BfCopy& copy);
    BfRc (*find)(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies); // adds the strategy's copies
    BfRc (*erase)(TmTxnDesc* txn, const BfCopy& copy, bool keepsData); // `keepsData`: the data keeps its space
    BfRc (*setDamaged)(TmTxnDesc* txn, const BfCopy& copy, bool isDamaged);
    BfRc (*changeCluster)(TmTxnDesc* txn, const BfCluster& cluster, const BfTxn::Change& change);
    BfRc (*eraseByForce)(TmTxnDesc* txn, std::uint64_t id);
    // Notes that the deleted files' part of the copy has changed from `before` to `now`, both 0 to 1.
    BfRc (*changeDeadPart)(TmTxnDesc* txn, const BfCopy& copy, double before, double now);
};
inline constexpr std::int32_t bfAnyActivePool = INT32_MIN;
// Makes the next backup to these pools examine all volumes from their beginning.
[[nodiscard]] BfRc afResetBackupOptimization(TmTxnDesc* txn, const std::set<std::int32_t>& pools);
bool afIsActive(TmTxnDesc* txn, std::uint64_t id); // the object is the active version of a backup
// When a copy comes to an active-data pool or leaves it, updates how much of the data on its volumes is still wanted.
[[nodiscard]] BfRc afNoteInactive(TmTxnDesc* txn, const BfCopy& copy, bool comes);

extern const BfLayer dfLayer, afLayer;
inline constexpr const BfLayer* bfLayers[] = {&dfLayer, &afLayer};
const BfLayer* bfLayerOf(Strategy strategy); // null: the server does not support such pools
// Finds all copies of a bitfile. The caller holds a lock on it, or accepts uncommitted changes.
[[nodiscard]] BfRc bfFindCopies(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies);

struct BfCandidate {
    AggregatedFile place{};
    BfCopy copy{};
};
// Finds all copies that contain an object, in the order in which they should be read.
[[nodiscard]] BfRc bfFindCandidates(TmTxnDesc* txn, const std::vector<AggregatedFile>& places,
                                    std::vector<BfCandidate>& found, bool waits = true);
// The committed copies: waits for a transaction that is changing the bitfile, or answers bfLockConflict.
[[nodiscard]] BfRc bfFindCommitted(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies, bool waits = true);
bool bfMeansDamage(BfRc rc); // the copy is damaged, unless it was moved or deleted meanwhile
// Marks the copy as damaged, in its own transaction. False: the copy may no longer exist.
bool bfMarkDamaged(const BfCopy& copy);
void bfTellDamaged(TmTxnDesc* txn, std::int32_t pool, const BfObjectNames& names);
// The ids of the copy's volumes. With `place`, only the volumes that hold this part of the copy.
std::set<std::uint32_t> bfVolumesOf(const BfCopy& copy, const AggregatedFile& place = {});
bool bfAreVolumesReadable(TmTxnDesc* txn, const BfCopy& copy, const AggregatedFile& place = {});
bool bfCanReadCopy(TmTxnDesc* txn, const BfCopy& copy); // false if the copy is marked as damaged
// Whether primary or copy pools have readable copies of all objects of a bitfile. The caller has locked the bitfile.
[[nodiscard]] BfRc bfHasLastingCopies(TmTxnDesc* txn, std::uint64_t id, bool& is);

// ---- Copies that come and go ---------------------------------------------------------------------------------------

// Adds a copy and updates the usage of its pool. `aggregate`: the bitfile's row if it is an aggregate, else null.
[[nodiscard]] BfRc bfAddCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate);
[[nodiscard]] BfRc bfEraseCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate, bool keepsData = false);
BfUsage bfUsageOf(std::uint64_t bytes, const Aggregate* aggregate);
void bfAdd(BfUsage& sum, const BfUsage& more);

struct BfPlaceWanted {
    std::string_view pool{}; // the first pool to be tried
    std::int32_t source = 0; // the pool that has the bitfile now; 0: none
    std::uint64_t id = 0, size = 0;
    std::uint64_t copied = 0;                        // the bitfile that is copied, if any
    std::uint64_t together = 0;                      // pools with this much free space are preferred
    const std::set<std::int32_t>* without = nullptr; // pools that ran out of space during the transfer
};
// Opens a store in the first pool that takes the bitfile, and sets `cluster`. bfNoSpace, bfTooLarge, bfNotWritable: no
// pool takes it. bfAborted: waiting for a volume would be a deadlock.
[[nodiscard]] BfRc bfOpenStore(TmTxnDesc* txn, const BfPlaceWanted& wanted, BfCluster& cluster,
                               std::unique_ptr<SsStore>& store);
// Call it before a bitfile is copied, so that the copy's volume is kept as long as the archives in the bitfile.
[[nodiscard]] BfRc bfKeepCopied(TmTxnDesc* txn, std::uint64_t bitfile);

// ---- Restoring -----------------------------------------------------------------------------------------------------

using BfUnreadable = std::set<std::pair<std::int32_t, std::uint64_t>>; // a pool, and an unreadable bitfile in it
bool bfIsSource(const BfCopy& copy, const BfLost& lost);               // lost copies may be restored from `copy`
// Finds a readable copy of the whole bitfile. bfLockConflict: it is being changed.
[[nodiscard]] BfRc bfFindWhole(TmTxnDesc* txn, std::uint64_t id, const BfLost& lost, const BfUnreadable& without,
                               BfCopy& good);
bool bfIsLost(const BfCopy& copy, const BfLost& lost);
bool bfLiesOnLost(const BfCopy& copy, const BfLost& lost); // whether the copy is on a lost volume
// The pool's own copy, which is not a cached one. Null: the pool has none.
const BfCopy* bfPrimaryIn(const std::vector<BfCopy>& copies, std::int32_t pool);

// ---- Disk pools ----------------------------------------------------------------------------------------------------

[[nodiscard]] BfRc dfStart();
void dfNoteUsage(std::int32_t pool, const BfTxn::Change& by); // called after the commit; counts what can migrate
void dfTellWatch(std::int32_t pool, std::uint64_t bytes);
[[nodiscard]] BfRc dfKeepCached(TmTxnDesc* txn, const BfCopy& copy); // after a migration: the old copy stays as a cache
// The row that determines the order in which cached copies are deleted.
CachedBitfile dfCachedRowOf(const DiskBitfile& row);
[[nodiscard]] BfRc dfForgetCached(TmTxnDesc* txn, const DiskBitfile& row);
[[nodiscard]] BfRc dfRankCached(TmTxnDesc* txn, const DiskBitfile& row);
bool dfFreeCachedSpace(std::int32_t pool, std::uint64_t bytes); // see ssSetFreeCachedSpace

// ---- Shredding -----------------------------------------------------------------------------------------------------

extern const BfPlaces dfPlaces;
DiskBitfile dfRowOf(const BfCopy& copy);
// How often data that the transaction deletes in the pool must be overwritten; 0: never.
[[nodiscard]] BfRc dfGetShredCount(TmTxnDesc* txn, std::int32_t pool, std::uint32_t& times);
// Puts the copy on the shred list under an id of its own.
[[nodiscard]] BfRc dfLeaveToShred(TmTxnDesc* txn, BfCopy copy, std::uint32_t times);
void dfNoteLostCopies(const std::set<std::int32_t>& pools); // called after a commit
void dfTellShredder();                                      // called when the shred list has new entries
[[nodiscard]] BfRc dfChangeDeadPart(TmTxnDesc* txn, const BfCopy& copy, double before, double now);

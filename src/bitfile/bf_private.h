// What the files of the bitfile services share: the part of a transaction, and what the pools of each strategy do.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "bitfile/bf.h"
#include "bitfile/bftables.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "storage/sstransfer.h"

class AsAgentStore;
class BfAgent;
struct BfLost;
struct BfObjectNames;
struct BfReads;      // what is open for reading
struct BfCopyPools { // how a session gets on with the pools into which it stores copies
    std::set<std::pair<std::int32_t, std::int32_t>> lost{}; // a pool, and the copy pool without which it goes on
    std::string failed{};                                   // the name of the last one without which a store did not
    bool toldNextPool = false;
};
struct BfSession::State {
    explicit State(BfWork work) : work(work) {}
    const BfWork work;
    std::atomic<bool> isCancelled{false};
    std::uint64_t together = 0; // bytes that will probably be stored with the next object; 0: nobody knows
    std::shared_ptr<BfReads> reads{};
    const std::shared_ptr<BfCopyPools> copyPools = std::make_shared<BfCopyPools>();
};

// ---- Copies --------------------------------------------------------------------------------------------------------

struct BfCluster { // what a pool keeps together
    Strategy strategy = Strategy::disk;
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    friend auto operator<=>(const BfCluster&, const BfCluster&) = default;
};

struct BfCopy { // of a bitfile, in one pool
    std::uint64_t id = 0;
    BfCluster cluster{};
    SsStored stored{};
    bool isCached = false; // its bytes count for the pool to which it has migrated
    bool isDamaged = false;
    std::uint64_t takes() const // bytes
    {
        std::uint64_t sum = 0;
        for (const SsSegment& segment : stored.segments) sum += segment.size;
        return sum;
    }
};

struct BfUsage { // of a cluster
    std::uint64_t files = 0, bytes = 0;
    std::uint64_t logicalBytes = 0; // without what has been deleted from aggregates
};

// ---- Transactions --------------------------------------------------------------------------------------------------

class DfNewcomers // of a transaction: what it has put into disk pools; for the backups of these pools
{
public:
    DfNewcomers() = default;
    ~DfNewcomers();
    DfNewcomers(const DfNewcomers&) = delete;
    DfNewcomers& operator=(const DfNewcomers&) = delete;
    void add(std::int32_t pool, std::uint64_t id);

private:
    friend class DfBackup;
    std::map<std::int32_t, std::uint64_t> firsts{}; // the lowest id in each pool
};

class BfTxn final : public tmParticipant
{
public:
    explicit BfTxn(tmTxnDesc* txn) : txn(txn) {}
    TmVote prepare(tmTxnDesc*) override;
    void end(tmTxnDesc*, bool aborts) override;
    void beforeAbort(tmTxnDesc*) override { open = {}; }

    tmTxnDesc* const txn;
    bool hasFailed = false; // half of a change is made: it must not commit
    bool leavesToShred = false;
    std::uint32_t shredCount = 0;          // at least, also in a pool that no longer shreds
    std::set<std::int32_t> lessCopiedTo{}; // pools that have lost copies which the next backup must make again

    struct Open {                                // the bitfile that is being stored
        std::unique_ptr<SsStore> store{};        // null: there is none,
        std::shared_ptr<AsAgentStore> byAgent{}; // or a storage agent writes it
        BfAgent* agent = nullptr;
        explicit operator bool() const { return store || byAgent; }
        std::uint64_t id = 0, size = 0;
        BfCluster cluster{};
        bool takesMore = false;
        std::vector<AggregatedFile> files{};
        std::shared_ptr<BfCopyPools> copyPools{};
        bool needsCopies = false; // without one of them it fails
        bool isActive = false;    // active-data pools have it, too
    } open;

    std::map<std::uint64_t, BfUsage> deletedFrom{}; // aggregates that still have others
    struct Change {
        BfUsage more{}, less{};
        std::map<std::uint32_t, std::int64_t> bytesOnVolumes{}; // sequential ones
        std::uint32_t lastVolume = 0;
    };
    std::map<BfCluster, Change> clusters{};
    DfNewcomers newOnDisk{};
};
BfTxn* BfParticipate(tmTxnDesc* txn); // null: the transaction is at its end already; that is bfNoMemory

[[nodiscard]] BfRc BfCloseOpenAggr(BfTxn& part);
[[nodiscard]] BfRc BfUpdateAggrAttributes(BfTxn& part); // of what was deleted from aggregates

// The open bitfile goes to the copy pools of its pool as well.
[[nodiscard]] BfRc OpenCopyPools(tmTxnDesc* txn, const BfNewObject& object, std::uint64_t together, BfTxn::Open& open);
// After some have failed: bfOk when it goes on without them.
[[nodiscard]] BfRc RemoveFailedCopyPools(tmTxnDesc* txn, BfTxn::Open& open);

// ---- Locks ---------------------------------------------------------------------------------------------------------

enum class BfLock : std::uint32_t { // fixed
    file = 46000,
    bitfile = 46001,
    diskPool = 47001,
    diskCluster = 47002,
    sequentialPool = 48001,
    sequentialCluster = 48002,
};
// Until the transaction ends, or as often unlocked as locked; bfLockConflict.
[[nodiscard]] BfRc bfLockId(tmTxnDesc* txn, BfLock lock, std::uint64_t id, LockMode mode, bool waits = true);
void bfUnlockId(tmTxnDesc* txn, BfLock lock, std::uint64_t id);
[[nodiscard]] BfRc bfLockCluster(tmTxnDesc* txn, const BfCluster& cluster);

// ---- Collocation ---------------------------------------------------------------------------------------------------

// Before data of the cluster is stored in the pool: so it goes where the pool has more of what belongs together.
void bfCollocate(tmTxnDesc* txn, const StoragePool& pool, const BfCluster& in);

// ---- Answers -------------------------------------------------------------------------------------------------------

[[nodiscard]] BfRc bfTableRc(SourceLine place, int tbRc, Message<Here, Int, Text> message, const TableBase& table);
BfRc bfStorageRc(SsRc rc);

template <typename Row> [[nodiscard]] BfRc bfInsert(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return bfTableRc(HERE, table.insert(txn, row), DIAG_TB_INSERT, table);
}
template <typename Row> [[nodiscard]] BfRc bfRemove(tmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return bfTableRc(HERE, table.remove(txn, row), DIAG_TB_DELETE, table); // bfNotFound
}
template <typename Row> [[nodiscard]] BfRc bfFetch(tmTxnDesc* txn, const Table<Row>& table, Row& row)
{
    return bfTableRc(HERE, table.fetch(txn, row), DIAG_TB_FETCH, table); // bfNotFound
}

// ---- Objects in aggregates -----------------------------------------------------------------------------------------

// The aggregates that have an object, with its place in them. bfNotFound: it lies alone, and the place is itself. With
// an exclusive lock they all stay locked, else none.
[[nodiscard]] BfRc bfGetSubBitfileInfo(tmTxnDesc* txn, std::uint64_t id, LockMode mode,
                                       std::vector<AggregatedFile>& places);
// Where its data lies, without a lock: in the aggregates that still have it, or alone.
[[nodiscard]] BfRc bfFindPlaces(tmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places);
// Of an object that lies in none. bfNotFound: it is gone, for the bitfile of that id is an aggregate, which has the id
// of its first object and outlives it.
[[nodiscard]] BfRc BfCheckAlone(tmTxnDesc* txn, std::uint64_t id);
bool bfAreSamePlaces(const std::vector<AggregatedFile>& some, const std::vector<AggregatedFile>& others);
// Those that an aggregate still has, in the order of their places.
[[nodiscard]] BfRc bfReadAggregate(tmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& files);
[[nodiscard]] BfRc bfRecordAggregate(tmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files);
[[nodiscard]] BfRc bfForgetAggregate(tmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files);
double bfDeadPart(const Aggregate& row); // how much of its data belongs to deleted objects, of 1

// ---- Rows of copies ------------------------------------------------------------------------------------------------

// How both strategies record where a copy lies.
class BfPlaces
{
public:
    const Table<BitfileSegment>& segments;
    const Table<VolumeContent>& contents;
    const Table<DamagedCopy>& damaged;

    BfRc add(tmTxnDesc* txn, const BfCopy& copy) const;
    // So many segments, and whether it is damaged: also when one is missing, unless others may change it: bfNotFound.
    BfRc read(tmTxnDesc* txn, std::uint32_t count, BfCopy& copy, bool mayChange = false) const;
    // All copies of the bitfile that have rows there. Whoever has no lock looks again at one that is being replaced.
    template <typename Row>
    BfRc find(tmTxnDesc* txn, const Table<Row>& rows, std::uint64_t id, std::optional<BfCopy> (*copyOf)(const Row& row),
              std::vector<BfCopy>& copies) const;
    BfRc forget(tmTxnDesc* txn, const BfCopy& copy) const; // its data stays where it is
    BfRc erase(tmTxnDesc* txn, const BfCopy& copy) const;  // and what they take
    BfRc setDamaged(tmTxnDesc* txn, const BfCopy& copy, bool isDamaged) const;
    BfRc eraseByForce(tmTxnDesc* txn, std::uint64_t id, bool& found) const;
};

template <typename Row>
BfRc BfPlaces::find(tmTxnDesc* txn, const Table<Row>& rows, std::uint64_t id,
                    std::optional<BfCopy> (*copyOf)(const Row& row), std::vector<BfCopy>& copies) const
{
    static constexpr int mostLooks = 5;
    int rc;
    for (Row row : rows.scan(txn, rc, id)) {
        BfRc found = bfOk;
        for (int looks = 1; !found; looks++) {
            std::optional<BfCopy> copy = copyOf(row);
            if (!copy) break;
            found = read(txn, row.segments, *copy, looks < mostLooks);
            if (!found) copies.push_back(std::move(*copy));
            if (found != bfNotFound) break;
            found = bfFetch(txn, rows, row);
        }
        if (found && found != bfNotFound) return found;
    }
    return bfTableRc(HERE, rc, DIAG_TB_FETCH, rows);
}

// Reads all of a table: for databases that are being repaired.
template <typename Row> BfRc bfEraseByForce(tmTxnDesc* txn, const Table<Row>& table, std::uint64_t id, bool& found)
{
    int rc;
    std::vector<Row> rows;
    for (const Row& row : table.scan(txn, rc))
        if (row.id == id) rows.push_back(row);
    if (rc) return bfTableRc(HERE, rc, DIAG_TB_FETCH, table);
    for (const Row& row : rows)
        if (const BfRc failed = bfRemove(txn, table, row)) return failed;
    found = found || !rows.empty();
    return bfOk;
}

// What a cluster has afterwards. False: more would go than there is.
bool bfApply(const BfTxn::Change& change, const BfCluster& cluster, BfUsage& usage);

// ---- When disk copies were read last -------------------------------------------------------------------------------

int dfStartLastRtrv(); // 0, or -1 after a message
void dfHaltLastRtrv();
void DfQueueLastRtrv(const BfCopy& copy); // soon its row tells

// ---- Strategies ----------------------------------------------------------------------------------------------------

struct BfLayer { // how the pools of a strategy keep their copies
    Strategy strategy;
    // The copy's own row comes last and goes first, for those who look without a lock.
    BfRc (*add)(tmTxnDesc* txn, const BfCopy& copy);
    BfRc (*find)(tmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies); // adds those that it has
    BfRc (*erase)(tmTxnDesc* txn, const BfCopy& copy,
                  bool keepsData); // it stays where it is, for whoever adds it again
    BfRc (*setDamaged)(tmTxnDesc* txn, const BfCopy& copy, bool isDamaged);
    BfRc (*changeCluster)(tmTxnDesc* txn, const BfCluster& cluster, const BfTxn::Change& change);
    BfRc (*eraseByForce)(tmTxnDesc* txn, std::uint64_t id); // every row that names it
    // The part of its data that belongs to deleted files was `before`, and is `now`, of 1.
    BfRc (*changeDeadPart)(tmTxnDesc* txn, const BfCopy& copy, double before, double now);
};
// Volumes of active-data pools want what is active. The copy comes to one, or leaves it.
// Backups of pools into these look at all volumes again. Any active-data pool is one, too.
inline constexpr std::int32_t bfAnyActivePool = INT32_MIN;
[[nodiscard]] BfRc AfResetBackupOptimization(tmTxnDesc* txn, const std::set<std::int32_t>& pools);
bool AfIsActive(tmTxnDesc* txn, std::uint64_t id); // the object is a backup, and the newest one
[[nodiscard]] BfRc AfNoteInactive(tmTxnDesc* txn, const BfCopy& copy, bool comes);

extern const BfLayer dfLayer, afLayer;
inline constexpr const BfLayer* bfLayers[] = {&dfLayer, &afLayer};
const BfLayer* bfLayerOf(Strategy strategy); // null: pools of this kind cannot be used
// For whoever has locked the bitfile, or does not mind changes that are not committed.
[[nodiscard]] BfRc bfFindCopies(tmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies);

struct BfCandidate {
    AggregatedFile place{};
    BfCopy copy{};
};
// All copies that have an object, in the order in which they should be read.
[[nodiscard]] BfRc bfFindCandidates(tmTxnDesc* txn, const std::vector<AggregatedFile>& places,
                                    std::vector<BfCandidate>& found, bool waits = true);
// When nobody changes them at the moment; else it waits for that, or answers bfLockConflict.
[[nodiscard]] BfRc bfFindCommitted(tmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies, bool waits = true);
bool BfMeansDamage(BfRc rc); // of a copy that was read; unless it has moved or was deleted meanwhile:
// With a mark that says so, in a transaction of its own. False: that copy is there no longer.
bool BfMarkDamaged(const BfCopy& copy);
void bfTellDamaged(tmTxnDesc* txn, std::int32_t pool, const BfObjectNames& names); // of an object in that pool
// The volumes that have this part of it; all of them for a length of 0.
std::set<std::uint32_t> BfVolumesOf(const BfCopy& copy, const AggregatedFile& place = {});
bool BfIsThere(tmTxnDesc* txn, const BfCopy& copy, const AggregatedFile& place = {}); // they can be read now
bool bfCanReadCopy(tmTxnDesc* txn, const BfCopy& copy);                               // all of it, and it has no mark
// For who erases a cached or active copy, with the bitfile locked: whether lasting pools give each object in it.
[[nodiscard]] BfRc BfIsSpare(tmTxnDesc* txn, std::uint64_t id, bool& is);

// ---- Copies that come and go ---------------------------------------------------------------------------------------

// With what their pools count. Those of an aggregate have its row.
[[nodiscard]] BfRc BfAddCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate);
[[nodiscard]] BfRc BfEraseCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate, bool keepsData = false);
BfUsage bfUsageOf(const BfCopy& copy, const Aggregate* aggregate);
void bfAdd(BfUsage& sum, const BfUsage& more);

struct BfPlaceWanted {
    std::string_view pool{}; // or the next ones after it
    std::int32_t source = 0; // where it lies already: the last one that is asked. 0: nowhere
    std::uint64_t id = 0, size = 0;
    std::uint64_t copied = 0;                        // the bitfile from which it is made, if any
    std::uint64_t together = 0;                      // a wish: room for so much
    const std::set<std::int32_t>* without = nullptr; // pools that have had no room after all
};
// The cluster gets the pool that takes it. bfNoSpace, bfTooLarge: none does.
[[nodiscard]] BfRc BfOpenStore(tmTxnDesc* txn, const BfPlaceWanted& wanted, BfCluster& cluster,
                               std::unique_ptr<SsStore>& store);
[[nodiscard]] BfRc BfKeepCopied(tmTxnDesc* txn, std::uint64_t bitfile); // where that is for a time

// ---- Restoring -----------------------------------------------------------------------------------------------------

using BfUnreadable = std::set<std::pair<std::int32_t, std::uint64_t>>;   // a pool, and the bitfile that it has
bool BfIsSource(tmTxnDesc* txn, const BfCopy& copy, const BfLost& lost); // what is lost may be read from this one
// A good copy of all of a lost bitfile. bfNotFound: there is none. Nothing waits here: bfLockConflict.
[[nodiscard]] BfRc BfFindWhole(tmTxnDesc* txn, std::uint64_t id, const BfLost& lost, const BfUnreadable& without,
                               BfCopy& good);
// An active-data pool gives back what it is for. Older versions stay behind when their volume is lost.
bool BfMayStayBehind(tmTxnDesc* txn, const BfCopy& copy, const BfLost& lost, const AggregatedFile& file);
bool BfIsLost(const BfCopy& copy, const BfLost& lost);
bool BfLiesOnLost(const BfCopy& copy, const BfLost& lost); // volumes
// The one that counts as the pool's own; null: it has none.
const BfCopy* BfPrimaryIn(const std::vector<BfCopy>& copies, std::int32_t pool);

// ---- Disk pools ----------------------------------------------------------------------------------------------------

[[nodiscard]] BfRc dfStart();
void dfNoteUsage(std::int32_t pool, const BfTxn::Change& by); // that has committed
void dfTellWatch(std::int32_t pool, std::uint64_t bytes);
[[nodiscard]] BfRc dfKeepCached(tmTxnDesc* txn, const BfCopy& copy); // of what has migrated
// The row by which it gives way, which depends on its own.
CachedBitfile dfCachedRowOf(const DiskBitfile& row);
[[nodiscard]] BfRc dfForgetCached(tmTxnDesc* txn, const DiskBitfile& row);
[[nodiscard]] BfRc dfRankCached(tmTxnDesc* txn, const DiskBitfile& row);
bool dfGiveWay(std::int32_t pool, std::uint64_t bytes); // see ssOnNoRoom

// ---- Shredding -----------------------------------------------------------------------------------------------------

extern const BfPlaces dfPlaces;
DiskBitfile dfRowOf(const BfCopy& copy);
// How often a pool overwrites what is deleted from it; 0: it does not.
[[nodiscard]] BfRc dfGetShredCount(tmTxnDesc* txn, std::int32_t pool, std::uint32_t& times);
// The copy is known no longer, but for its places. It waits there under an id of its own, so that the bitfile can come
// back to the pool meanwhile.
[[nodiscard]] BfRc dfLeaveToShred(tmTxnDesc* txn, BfCopy copy, std::uint32_t times);
void dfNoteLostCopies(const std::set<std::int32_t>& pools); // when that has committed
void dfTellShredder();                                      // that something waits
[[nodiscard]] BfRc dfChangeDeadPart(tmTxnDesc* txn, const BfCopy& copy, double before, double now);

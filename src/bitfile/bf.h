// Bitfiles: the data of stored objects, found by the object's id, wherever storage pools keep its copies. Small objects
// that a transaction stores lie together in one bitfile, an aggregate; who stores or reads them need not know.
//
//     BfSession storage(BfWork::client);
//     BfRc rc = bfCreate(storage, txn, {id, size, node, fs, "BACKUPPOOL"}, source);  // for each object
//     ... tmEnd(txn)                                             // now they are stored
//     rc = bfRtrv(storage, id, {}, sink);
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

class tmTxnDesc;

enum BfRc : int { // fixed: storage agents get these numbers
    bfOk = 0,
    bfNotFound = 1,
    bfNoSpace = 2,  // in any pool that could take it
    bfTooLarge = 3, // for all these pools
    bfMoved = 4,    // while it was read
    bfReadFailed = 5,
    bfBadSource = 6,
    bfWriteFailed = 7,
    bfCancelled = 8,
    bfSourceFailed = 9, // whoever sends the data
    bfSinkFailed = 10,  // whoever gets it
    bfDamaged = 11,
    bfNoData = 12,
    bfNotWritable = 13,
    bfNoMountPoint = 14,
    bfUnavailable = 15,
    bfNoDrive = 16,
    bfAggregateFull = 24, // the object is stored, and no further one fits into its aggregate
    bfBeyondEnd = 25,
    bfPastEnd = 26,
    bfCopying = 30,   // the pool into the same other one
    bfRestoring = 31, // somebody restores the pool already
    bfMigrating = 32, // somebody migrates the pool already
    bfReclaiming = 33,
    bfNoPool = 40,
    bfInUse = 43, // a volume, by somebody who works through it
    bfLockConflict = 82,
    bfNoMemory = 83,
    bfNoThread = 84,
    bfNoLogSpace = 85,
    bfNoDbSpace = 86,
    bfInternal = 87,
    bfAborted = 88,
    bfMovingNodes = 120, // somebody moves data of nodes from the pool already
    bfCopyFailed = 130,  // a copy pool without which the pool does not go on: see bfFailedCopyPool
    bfNoNextPool = 213,
    bfNotRequired = 214, // so little is in the pool
    bfTimeOver = 215,
    bfNotReclaimed = 216, // the pool never is
    bfDeleting = 217,     // a filespace
    bfRetained = 250,     // archives that must be kept
};

int bfInitVars(); // start step, after the storage; 0, or the cause has been told
void bfHalt();

// ---- Who stores or reads -------------------------------------------------------------------------------------------

enum class BfWork : std::uint8_t { // fixed: shown, and says who gives way to whom
    exchange = 0,
    databaseDump = 1,
    migration = 2,
    audit = 3,
    moveData = 4,
    volumeDeletion = 5,
    client = 6,
    databaseBackup = 7,
    poolBackup = 8,
    recoveryPlan = 10,
    backupSet = 11,
    moveNodeData = 12,
    activeDataCopy = 13,
    shredding = 14,
};

class BfSession // of one thread; only cancel() may come from others
{
public:
    explicit BfSession(BfWork work);
    ~BfSession();
    BfSession(const BfSession&) = delete;
    BfSession& operator=(const BfSession&) = delete;
    void cancel(); // for good: what is being stored or read ends with bfCancelled

    struct State;
    const std::unique_ptr<State> state;
};

// ---- Storing -------------------------------------------------------------------------------------------------------

struct BfNewObject {
    std::uint64_t id = 0;
    std::uint64_t size = 0;                      // as its client announces it
    std::uint32_t node = 0, group = 0;           // pools keep together what has both of these in common
    std::string_view pool{};                     // or the next ones after it; one for the whole transaction
    bool joinsOthers = true;                     // it may lie in an aggregate
    std::span<const std::int32_t> activePools{}; // the active-data pools that are for it
};
// Fills the buffer; fewer bytes are the object's end. Another answer than 0: it cannot be had.
using BfSource = std::function<int(std::span<std::byte> buffer, std::size_t& received)>;

// It is stored in the copy pools of its pool as well, with the same transaction. One that fails is left out by the
// session from then on, if the pool can go on without it.
// An object without data is not stored: bfNoData. A refusal before the first byte was asked for leaves the transaction
// as it was: bfNoSpace, bfTooLarge, bfNoPool; after any other failure it can only be aborted.
[[nodiscard]] BfRc bfCreate(BfSession& session, tmTxnDesc* txn, const BfNewObject& object, const BfSource& source);
// So much will come together: where there is room for all of it, it goes there. Without that the session expects what
// came before.
void bfExpect(BfSession& session, std::uint64_t bytes);
// What comes next does not belong with the objects before.
[[nodiscard]] BfRc BfEndObject(BfSession& session, tmTxnDesc* txn);
const std::string& bfFailedCopyPool(const BfSession& session); // its name

// ---- Reading -------------------------------------------------------------------------------------------------------

struct BfRange {
    std::uint64_t offset = 0, length = 0; // 0: up to the end
};
struct SsStored;
struct BfPlace { // of data that is wanted, in one copy of the bitfile that has it
    tmTxnDesc* txn = nullptr;
    std::uint64_t bitfile = 0;
    const SsStored& stored;
    std::uint64_t offset = 0, length = 0;
};
struct BfSink {
    std::function<int(std::span<const std::byte> piece)> take; // another answer than 0 ends it: bfSinkFailed
    std::function<int(std::uint64_t size)> begin = nullptr;    // before the first piece: so many bytes will come
    // Who can read volumes by himself gets it from there. He counts how many bytes he got; no answer: he wants them
    // here, too.
    std::function<std::optional<BfRc>(const BfPlace& place, std::uint64_t& taken)> fetch = nullptr;
};
// Every byte once and tested, from as many copies as it takes. In a transaction of its own. What was read last stays
// open, and its volume online, for the objects that lie beside it; until bfEndRtrv.
[[nodiscard]] BfRc bfRtrv(BfSession& session, std::uint64_t id, const BfRange& range, const BfSink& sink);
void bfEndRtrv(BfSession& session);

// ---- Where objects lie ---------------------------------------------------------------------------------------------

struct BfOrder {                            // whoever reads many objects is fastest when he reads them in this order
    std::uint32_t volume = 0;               // 0: on disk
    std::uint64_t position = 0, offset = 0; // on the volume, on disk the bitfile itself; and in the aggregate
};
[[nodiscard]] BfRc bfGetRtrvOrder(tmTxnDesc* txn, std::uint64_t id, BfOrder& order); // bfNotFound

// The bitfile that has an object; for one without data the object's own id.
[[nodiscard]] BfRc bfGetPhysicalBitfile(tmTxnDesc* txn, std::uint64_t id, std::uint64_t& physical);

// ---- Active-data pools ---------------------------------------------------------------------------------------------

// They are for backups that are active. This one is so no longer, also when it is going to be deleted; or it is again.
[[nodiscard]] BfRc AfDecrInactiveLogOcc(tmTxnDesc* txn, std::uint64_t id);
[[nodiscard]] BfRc AfIncrActiveLogOcc(tmTxnDesc* txn, std::uint64_t id);

// ---- Deleting ------------------------------------------------------------------------------------------------------

// With all copies. Forced: it goes on where rows are missing or do not fit; for the audit of a database.
[[nodiscard]] BfRc bfDestroy(tmTxnDesc* txn, std::uint64_t id, bool isForced);

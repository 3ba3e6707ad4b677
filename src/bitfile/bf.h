// Bitfiles: the data of stored objects. An object's data is found by its id in whichever storage pools have copies.
// Small objects of one transaction can share a bitfile, which is called an aggregate; callers need not know of it.
//
//     BfSession storage;
//     BfRc rc = bfCreate(storage, txn, {id, size, node, group, "BACKUPPOOL"}, source);  // for each object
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

class TmTxnDesc;

enum BfRc : int { // fixed: storage agents get these numbers
    bfOk = 0,
    bfNotFound = 1,
    bfNoSpace = 2,
    bfTooLarge = 3,
    bfMoved = 4, // the copy was moved or deleted while it was read
    bfReadFailed = 5,
    bfWriteFailed = 7,
    bfCancelled = 8,
    bfSourceFailed = 9, // the caller's source of the data
    bfSinkFailed = 10,  // the caller's sink for the data
    bfDamaged = 11,
    bfNoData = 12,
    bfNotWritable = 13,
    bfNoMountPoint = 14,
    bfUnavailable = 15,
    bfNoDrive = 16,
    bfBeyondEnd = 25, // the wanted part begins behind the end
    bfPastEnd = 26,   // only the end of the wanted part lies there
    bfCopying = 30,   // the pool is already being copied to the same copy pool
    bfRestoring = 31,
    bfMigrating = 32,
    bfReclaiming = 33,
    bfNoPool = 40,
    bfInUse = 43,
    bfLockConflict = 82,
    bfNoMemory = 83,
    bfNoThread = 84,
    bfNoLogSpace = 85,
    bfNoDbSpace = 86,
    bfInternal = 87,
    bfAborted = 88,
    bfMovingNodes = 120,
    bfCopyFailed = 130, // a copy pool has failed: see bfFailedCopyPool
    bfNoNextPool = 213,
    bfNotRequired = 214,
    bfTimeOver = 215,
    bfNotReclaimed = 216, // reclamation of the pool is switched off
    bfRetained = 250,     // archives that must still be kept
};

int bfInitVars(); // not 0: the server cannot start
void bfHalt();

// ---- Sessions ------------------------------------------------------------------------------------------------------

class BfSession // used by one thread; only cancel() may be called by other threads
{
public:
    BfSession();
    ~BfSession();
    BfSession(const BfSession&) = delete;
    BfSession& operator=(const BfSession&) = delete;
    void cancel(); // permanent: storing and reading end with bfCancelled

    struct State;
    const std::unique_ptr<State> state;
};

// ---- Storing -------------------------------------------------------------------------------------------------------

struct BfNewObject {
    std::uint64_t id = 0;
    std::uint64_t size = 0;                      // as the client announces it
    std::uint32_t node = 0, group = 0;           // the group: see imGroupOf
    std::string_view pool{};                     // the pool to be tried first
    bool joinsOthers = true;                     // may be stored in an aggregate
    std::span<const std::int32_t> activePools{}; // the active-data pools that may get a copy
};
// Fills the buffer; fewer bytes mean the end of the object. An answer other than 0 is a failure of the source.
using BfSource = std::function<int(std::span<std::byte> buffer, std::size_t& received)>;

// Stores an object, and in the same transaction its copies in the pool's copy pools. The caller may go on with the
// transaction after bfNoSpace, bfNotWritable, bfTooLarge and bfNoPool if `source` was not called yet. After any other
// failure, the caller aborts the transaction.
[[nodiscard]] BfRc bfCreate(BfSession& session, TmTxnDesc* txn, const BfNewObject& object, const BfSource& source);
// Announces how many bytes will be stored together, so that a pool with room for all of them is preferred.
void bfExpect(BfSession& session, std::uint64_t bytes);
// Ends a group of objects: the next object is not stored together with the earlier ones.
[[nodiscard]] BfRc bfEndObject(BfSession& session, TmTxnDesc* txn);
const std::string& bfFailedCopyPool(const BfSession& session); // the copy pool that caused bfCopyFailed

// ---- Reading -------------------------------------------------------------------------------------------------------

struct BfRange {
    std::uint64_t offset = 0, length = 0; // length 0: up to the end
};
struct SsStored;
struct BfPlace { // the wanted range, in one copy of its bitfile
    TmTxnDesc* txn = nullptr;
    std::uint64_t bitfile = 0;
    const SsStored& stored;
    std::uint64_t offset = 0, length = 0;
};
struct BfSink {
    std::function<int(std::span<const std::byte> piece)> take; // an answer other than 0 ends reading with bfSinkFailed
    std::function<int(std::uint64_t size)> begin = nullptr;    // called first, with the size of the range
    // For callers that can read the volumes themselves: reads the range from `place` and counts the bytes in `taken`.
    // No value: the data is delivered through `take`.
    std::function<std::optional<BfRc>(const BfPlace& place, std::uint64_t& taken)> fetch = nullptr;
};
// Reads an object and passes its data to `sink`. Runs in its own transaction. The bitfile and its volume stay open;
// bfEndRtrv closes them.
[[nodiscard]] BfRc bfRtrv(BfSession& session, std::uint64_t id, const BfRange& range, const BfSink& sink);
void bfEndRtrv(BfSession& session);

// ---- Places of objects ---------------------------------------------------------------------------------------------

struct BfOrder {              // objects are read fastest in this order
    std::uint32_t volume = 0; // 0: on disk
    std::uint64_t position = 0, offset = 0;
};
[[nodiscard]] BfRc bfGetRtrvOrder(TmTxnDesc* txn, std::uint64_t id, BfOrder& order); // bfNotFound: no copy

// The bitfile from which the object would be read; for an object without data, the object's own id.
[[nodiscard]] BfRc bfGetPhysicalBitfile(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& physical);

// ---- Active-data pools ---------------------------------------------------------------------------------------------

// Call this when a backup version becomes inactive, or active again. Active-data pools need only active versions, and
// delete the others if other pools have them.
[[nodiscard]] BfRc bfNoteActive(TmTxnDesc* txn, std::uint64_t id, bool isActive);

// ---- Deleting ------------------------------------------------------------------------------------------------------

// Deletes an object with all its copies. `isForced`: ignores missing or inconsistent rows.
[[nodiscard]] BfRc bfDestroy(TmTxnDesc* txn, std::uint64_t id, bool isForced);

// Moves or copies bitfiles to other volumes or pools, aggregates usually as a whole. The data is transferred first,
// while the bitfile can still be read and deleted. Then the new copy is recorded, and after a move the old one deleted.
//
//     BfMover mover(session, txn, {pool, nextPool});
//     for (const std::uint64_t id : batch)
//         if (BfRc rc = mover.copy(id); rc && !mover.canGoOn()) return rc;   // the transaction can only be aborted
//     if (BfRc rc = mover.finish(moved)) return rc;
//     ... txn.end()
#pragma once

#include <vector>

#include "bitfile/bfquery.h"
#include "storage/sstables.h"

struct SpaceStatus;
enum SsRc : int;
BfRc bfStorageRc(SsRc rc); // the same result, or bfInternal after a message

struct BfLost {                            // what a pool restores, besides its damaged copies
    BfVolumes volumes{};                   // everything on these volumes
    std::int32_t copyPool = 0;             // the source; 0: any copy pool
    bool isInActivePools = false;          // restores from active-data pools
    std::set<std::int32_t> otherFormats{}; // pools with another data format
    bool isOffsite = false;                // the volumes are not lost, but offsite
};
VolumeAccess bfAccessOf(TmTxnDesc* txn, std::uint32_t volume); // unavailable: also if the volume is offline or gone
bool bfCanReadVolume(TmTxnDesc* txn, std::uint32_t volume);

enum class BfOldCopy { goes, isCached, stays }; // isCached: kept in a disk pool until the space is needed

struct BfMoveOrder {
    std::int32_t from = 0, to = 0; // pools; `to` includes its next pools. If equal, the data goes to other volumes
    BfOldCopy oldCopy = BfOldCopy::goes;
    bool rebuilds = false;        // aggregates are written without their deleted files
    const BfLost* lost = nullptr; // only moves lost copies; must outlive the BfMover
    bool endsEach = false;        // closes each bitfile before the next one
};

struct BfUnread { // an object that could not be read, and its bitfile
    std::uint64_t id = 0, bitfile = 0, bytes = 0;
};
struct BfMoved {
    std::uint64_t files = 0, bytes = 0, bitfiles = 0;
    std::uint64_t rebuilt = 0, rebuiltFiles = 0, bytesBefore = 0, bytesAfter = 0; // of rebuilt aggregates
    std::vector<std::uint64_t> left{}; // bitfiles that other transactions changed meanwhile, or are changing
    std::vector<BfUnread> unread{};    // unreadable objects, which stay in their place
};

class BfMover // used for one transaction
{
public:
    BfMover(BfSession& session, TmTxnDesc* txn, const BfMoveOrder& order);
    ~BfMover();
    BfMover(const BfMover&) = delete;
    BfMover& operator=(const BfMover&) = delete;

    // Transfers a bitfile. bfNotFound: it is no longer in the pool, or is not lost. bfLockConflict: another transaction
    // is changing it. bfDamaged: it could not be read and is now marked as damaged, or a restore found no good copy.
    [[nodiscard]] BfRc copy(std::uint64_t id);
    bool canGoOn() const; // after a failed copy(): whether other bitfiles can be copied
    [[nodiscard]] BfRc finish(BfMoved& moved);

private:
    struct State;
    const std::unique_ptr<State> state;
};

// Whether a pool has an undamaged copy of the bitfile, or of all its objects.
[[nodiscard]] BfRc bfHasCopy(TmTxnDesc* txn, std::uint64_t id, std::int32_t pool, bool& has);
[[nodiscard]] BfRc bfIsCopied(TmTxnDesc* txn, std::uint64_t id, bool& is);       // whether copy pools have it all
[[nodiscard]] BfRc bfIsFileCopied(TmTxnDesc* txn, std::uint64_t file, bool& is); // the same for a file of an aggregate

// Numbers the pool's collocation units: data with the same number is kept together.
class BfClusters
{
public:
    BfClusters(TmTxnDesc* txn, std::int32_t pool);
    std::uint64_t of(TmTxnDesc* txn, std::uint32_t node, std::uint32_t group);
    // A node's unit in processes that divide the work by nodes: the node itself, or its whole collocation group.
    std::uint64_t ofNode(TmTxnDesc* txn, std::uint32_t node) const;

private:
    Collocation how = Collocation::none;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint64_t> known{};
};

struct BfRestorable {
    std::uint32_t node = 0, group = 0; // see BfNewObject
    std::uint64_t size = 0;
    std::uint32_t files = 0;
    bool isCached = false; // a cached copy, which the pool does not need
    BfVolumes volumes{};   // the pool's volumes with the bitfile
    BfVolumes sources{};   // the volumes that a restore reads; none: it cannot be restored
    BfVolumes away{};      // unreadable volumes that have the only copies
    BfOrder order{};       // bitfiles are restored fastest in this order
};
// Finds out from where a lost bitfile can be restored. bfNotFound: it is not lost. bfLockConflict: it is being changed.
[[nodiscard]] BfRc bfFindRestorable(TmTxnDesc* txn, std::int32_t pool, const BfLost& lost, std::uint64_t id,
                                    BfRestorable& found);
[[nodiscard]] BfRc bfFindDamaged(TmTxnDesc* txn, std::int32_t pool, std::vector<std::uint64_t>& bitfiles);

// ---- Disk pools ----------------------------------------------------------------------------------------------------

// The bytes in a disk pool that can migrate, without cached copies.
std::uint64_t bfMigratableBytes(std::int32_t pool);
// The fill level that decides about migration. For tapes it is the share of volumes in use.
double bfMigratablePct(const StoragePool& pool, const SpaceStatus& space);

// Calls `take` with nodes that have data to migrate, until `take` accepts a node. Nodes with the largest filespaces
// come first; a node can come several times. bfNotFound: `take` has accepted none.
[[nodiscard]] BfRc bfFindMigratable(TmTxnDesc* txn, std::int32_t pool, const std::function<bool(std::uint32_t)>& take);

// Reads a node's bitfiles in a disk pool, filespace by filespace, until `take` answers false. Begins behind `last`, and
// sets it for the next call. Ids below `first` are skipped.
[[nodiscard]] BfRc bfReadMigratable(TmTxnDesc* txn, MigrationBitfile& last,
                                    const std::function<bool(const DiskBitfile&)>& take, std::uint64_t first = 0);

// A BfPoolWatch is called, on any thread, when a disk pool has stored data or was full (bfNoRoom). It must not block.
inline constexpr std::uint64_t bfNoRoom = UINT64_MAX;
using BfPoolWatch = void (*)(std::int32_t pool, std::uint64_t bytes);
void bfWatchPools(BfPoolWatch watch);

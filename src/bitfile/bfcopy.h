// Bitfiles that move to another place, mostly each as it is: an aggregate with all its files. The data is written
// first, while everybody can still read and delete the bitfile; then the new copy takes the place of the old one, in
// one transaction.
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

struct BfLost {                            // what a primary pool gets back from copy pools: its damaged copies, and
    BfVolumes volumes{};                   // all that lies on these
    std::int32_t copyPool = 0;             // 0: any of them
    bool isInActivePools = false;          // these are asked instead
    std::set<std::int32_t> otherFormats{}; // pools whose data does not fit there
    bool isOffsite = false; // the volumes are only away: what a copy pool has there is read from any other copy
};
VolumeAccess bfAccessOf(tmTxnDesc* txn, std::uint32_t volume); // unavailable: it can also be offline, or gone
bool bfCanReadVolume(tmTxnDesc* txn, std::uint32_t volume);    // it is there, and nothing forbids it

enum class BfOldCopy { goes, isCached, stays }; // cached: until its room is needed; only of disk pools

struct BfMoveOrder {
    std::int32_t from = 0, to = 0; // pools; from itself: to other volumes of it. Else also a next pool takes it
    BfOldCopy oldCopy = BfOldCopy::goes;
    bool rebuilds = false;        // aggregates from which files were deleted: the others go into a new one. For
                                  // active-data pools always, and without versions that are active no longer
    const BfLost* lost = nullptr; // only that is written anew, from its copies; must outlive the order
    bool endsEach = false;        // before the next one begins: what does not fit then spoils nothing else
};

struct BfUnread { // an object, and where it lies
    std::uint64_t id = 0, bitfile = 0, bytes = 0;
};
struct BfMoved {
    std::uint64_t files = 0, bytes = 0, bitfiles = 0;
    std::uint64_t rebuilt = 0, rebuiltFiles = 0, bytesBefore = 0, bytesAfter = 0; // aggregates without deleted files
    std::vector<std::uint64_t> left{}; // bitfiles that somebody has changed since they were copied, or changes now
    std::vector<BfUnread> unread{};    // that stay where they were, for no copy gives them
};

class BfMover // of one transaction
{
public:
    BfMover(BfSession& session, tmTxnDesc* txn, const BfMoveOrder& order);
    ~BfMover();
    BfMover(const BfMover&) = delete;
    BfMover& operator=(const BfMover&) = delete;

    // bfNotFound: it lies there no longer, or is not lost. bfLockConflict: somebody changes it. bfDamaged: it has a
    // mark now that says so, or no good copy is left of what is lost. Of a damaged aggregate those files go that can
    // be read; the others stay.
    [[nodiscard]] BfRc copy(std::uint64_t id);
    bool canGoOn() const; // with others, after one that was not copied
    [[nodiscard]] BfRc finish(BfMoved& moved);

private:
    struct State;
    const std::unique_ptr<State> state;
};

// Whether a pool has a good copy of the bitfile, or of all objects in it. An active-data pool needs active backups
// only.
[[nodiscard]] BfRc bfHasCopy(tmTxnDesc* txn, std::uint64_t id, std::int32_t pool, bool& has);
[[nodiscard]] BfRc bfIsCopied(tmTxnDesc* txn, std::uint64_t id, bool& is); // to any copy pools

// What a pool keeps together has the same number. It keeps nothing together: all has.
class BfClusters
{
public:
    BfClusters(tmTxnDesc* txn, std::int32_t pool);
    bool areKept() const { return how != Collocation::none; }
    std::uint64_t of(tmTxnDesc* txn, std::uint32_t node, std::uint32_t group);
    // What one process takes at a time: the node, or with it all nodes whose data lies together with its own.
    std::uint64_t ofNode(tmTxnDesc* txn, std::uint32_t node) const;

private:
    Collocation how = Collocation::none;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint64_t> known{}; // by node and group
};

struct BfRestorable {
    std::uint32_t node = 0, group = 0; // see BfNewObject
    std::uint64_t size = 0;
    std::uint32_t files = 0;
    bool isCached = false; // the pool can do without it
    BfVolumes volumes{};   // on which the pool has it
    BfVolumes sources{};   // that must be read for it; none: it cannot be restored
    BfVolumes away{};      // that have what nobody else has, and cannot be read
    BfOrder order{};       // in which that is fastest
};
// bfNotFound: it is not lost. bfLockConflict: somebody changes it.
[[nodiscard]] BfRc bfFindRestorable(tmTxnDesc* txn, std::int32_t pool, const BfLost& lost, std::uint64_t id,
                                    BfRestorable& found);
[[nodiscard]] BfRc bfFindDamaged(tmTxnDesc* txn, std::int32_t pool, std::vector<std::uint64_t>& bitfiles);

// ---- Disk pools ----------------------------------------------------------------------------------------------------

// What could move on, without cached copies.
std::uint64_t bfMigratableBytes(std::int32_t pool);
// How full a pool of any kind is for its migration. Tapes and the like count one by one: what is collocated can use
// all of them long before they are full.
double bfMigratablePct(const StoragePool& pool, const SpaceStatus& space);

// The nodes that have such data, from the one with the largest filespace on; a node can come several times. Until one
// is taken; bfNotFound: none was.
[[nodiscard]] BfRc bfFindMigratable(tmTxnDesc* txn, std::int32_t pool, const std::function<bool(std::uint32_t)>& take);

// What a node has of it, filespace by filespace, from behind `last` on, which follows. Until one is not taken.
// Those in front of `first` are passed over.
[[nodiscard]] BfRc bfReadMigratable(tmTxnDesc* txn, MigrationBitfile& last,
                                    const std::function<bool(const DiskBitfile&)>& take, std::uint64_t first = 0);

// Hears of what has been stored in disk pools, and of what they had no room for; from any thread, which it must not
// hold up.
inline constexpr std::uint64_t bfNoRoom = UINT64_MAX;
using BfPoolWatch = void (*)(std::int32_t pool, std::uint64_t bytes);
void bfWatchPools(BfPoolWatch watch);

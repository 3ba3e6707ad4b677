// Queries on stored data.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "bitfile/bfbackup.h"
#include "bitfile/bftables.h"

// ---- Occupancy -----------------------------------------------------------------------------------------------------

struct BfOccupancy {
    std::int32_t pool = 0;
    std::uint32_t files = 0;
    std::uint64_t bytes = 0, logicalBytes = 0; // logicalBytes: without deleted objects in aggregates
};
using BfOccupancies = std::map<std::uint32_t, std::vector<BfOccupancy>>; // by group, see imGroupOf
// The space that a node's data occupies in the given pools.
[[nodiscard]] BfRc bfQueryOccupancy(TmTxnDesc* txn, std::uint32_t node, const std::vector<std::int32_t>& pools,
                                    BfOccupancies& found);

// How much of a pool's data is still needed, in percent. 100 for an empty pool.
double bfQueryLogicalPct(TmTxnDesc* txn, std::int32_t pool);

// ---- Volumes -------------------------------------------------------------------------------------------------------

using BfVolumes = std::set<std::uint32_t>; // ids
[[nodiscard]] BfRc bfQueryGroupVolumes(TmTxnDesc* txn, std::int32_t pool, std::uint32_t node, std::uint32_t group,
                                       BfVolumes& found);
// The other volumes on which bitfiles of this volume begin or continue.
[[nodiscard]] BfRc afGetSpanningVolumes(TmTxnDesc* txn, std::uint32_t volume, BfVolumes& found);
// The volumes of all copies of an object.
[[nodiscard]] BfRc bfQueryObjectVolumes(TmTxnDesc* txn, std::uint64_t id, BfVolumes& found);

// ---- Contents ------------------------------------------------------------------------------------------------------

struct BfContent {
    std::uint64_t id = 0;
    std::int32_t pool = 0;
    std::uint64_t size = 0;                  // of the whole bitfile
    std::uint32_t segment = 0, segments = 0; // the first segment on this volume, from 0, and the number of segments
    bool isCached = false, isDamaged = false, isOnDisk = false;
    std::uint32_t node = 0, group = 0;
    BfVolumePlace place{};
};
class BfContents // the bitfiles on a volume, each once, in the order of their places
{
public:
    BfContents(TmTxnDesc* txn, std::uint32_t volume, bool backwards = false);
    BfContents(TmTxnDesc* txn, std::uint32_t volume, const BfVolumePlace& from);
    [[nodiscard]] BfRc next(BfContent& content); // bfNotFound: no more

private:
    BfRc look(const VolumeContent& row, BfContent& content, bool& isWanted) const;

    TmTxnDesc* const txn;
    const std::uint32_t volume;
    const Table<VolumeContent>& contents;
    TbRc rc = tbOk;
    TableScan<VolumeContent> scan;
    std::optional<TableScan<VolumeContent>::Iterator> at{};
};

// Finds a primary pool that has the bitfile's first object. bfNotFound: no primary pool has it.
[[nodiscard]] BfRc bfGetPrimaryPool(TmTxnDesc* txn, std::uint64_t id, std::int32_t& pool, bool& isDamaged);
// Lists the objects in an aggregate. bfNotFound: `id` is not an aggregate, and the list has only `id` itself.
[[nodiscard]] BfRc bfResolveSuperBitfile(TmTxnDesc* txn, std::uint64_t id, std::vector<std::uint64_t>& objects);

struct BfObjectState {
    std::uint64_t size = 0; // with its header
    bool isDamaged = false; // in all its copies
};
[[nodiscard]] BfRc bfGetObjectState(TmTxnDesc* txn, std::uint64_t id, BfObjectState& state); // bfNotFound: no copy

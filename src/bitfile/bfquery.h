// Questions about stored data: how much whose data takes, what lies on a volume, and on which volumes an object lies.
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
    std::uint64_t bytes = 0, logicalBytes = 0; // logical: without what has been deleted from aggregates
};
using BfOccupancies = std::map<std::uint32_t, std::vector<BfOccupancy>>; // by group, in the order of the pools
// What a node has in these pools.
[[nodiscard]] BfRc bfQueryOccupancy(tmTxnDesc* txn, std::uint32_t node, const std::vector<std::int32_t>& pools,
                                    BfOccupancies& found);

// How much of what a pool's files take is still wanted; the rest are deleted files in aggregates. 100 for an empty
// pool.
double bfQueryLogicalPct(tmTxnDesc* txn, std::int32_t pool);

// ---- Volumes -------------------------------------------------------------------------------------------------------

using BfVolumes = std::set<std::uint32_t>; // ids
[[nodiscard]] BfRc bfQueryGroupVolumes(tmTxnDesc* txn, std::int32_t pool, std::uint32_t node, std::uint32_t group,
                                       BfVolumes& found);
// The other volumes that have parts of what lies on this one.
[[nodiscard]] BfRc AfGetSpanningVolumes(tmTxnDesc* txn, std::uint32_t volume, BfVolumes& found);
// All of an object's copies; also when it lies in aggregates.
[[nodiscard]] BfRc bfQueryObjectVolumes(tmTxnDesc* txn, std::uint64_t id, BfVolumes& found);

// ---- Contents ------------------------------------------------------------------------------------------------------

struct BfContent {
    std::uint64_t id = 0; // of the bitfile
    std::int32_t pool = 0;
    std::uint64_t size = 0;                  // of all its data
    std::uint32_t segment = 0, segments = 0; // the first one on this volume, from 0, and how many there are
    bool isCached = false, isDamaged = false, isOnDisk = false;
    std::uint32_t node = 0, group = 0; // see BfNewObject
    BfVolumePlace place{};
};
class BfContents // the bitfiles on a volume, each once, in the order of their places
{
public:
    BfContents(tmTxnDesc* txn, std::uint32_t volume, bool backwards = false);
    BfContents(tmTxnDesc* txn, std::uint32_t volume, const BfVolumePlace& from);
    [[nodiscard]] BfRc next(BfContent& content); // bfNotFound: the end

private:
    BfRc look(const VolumeContent& row, BfContent& content, bool& isWanted) const;

    tmTxnDesc* const txn;
    const std::uint32_t volume;
    const Table<VolumeContent>& contents;
    int rc = 0;
    TableScan<VolumeContent> scan;
    std::optional<TableScan<VolumeContent>::Iterator> at{};
};

// The primary pool that has the first object of a bitfile, in this one or in another. bfNotFound.
[[nodiscard]] BfRc bfGetPrimaryPool(tmTxnDesc* txn, std::uint64_t id, std::int32_t& pool, bool& isDamaged);
// The objects in an aggregate, in the order of their ids. bfNotFound: it is none, but the object itself.
[[nodiscard]] BfRc bfResolveSuperBitfile(tmTxnDesc* txn, std::uint64_t id, std::vector<std::uint64_t>& objects);

struct BfObjectState {
    std::uint64_t size = 0; // as it is stored, with its header
    bool isDamaged = false; // in all its copies
};
[[nodiscard]] BfRc bfGetObjectState(tmTxnDesc* txn, std::uint64_t id, BfObjectState& state); // bfNotFound

// Queries on bitfiles.
#include "bitfile/bfquery.h"

#include <array>

#include "bitfile/bf_private.h"

// ---- Occupancy -----------------------------------------------------------------------------------------------------

BfRc bfQueryOccupancy(TmTxnDesc* txn, std::uint32_t node, const std::vector<std::int32_t>& pools, BfOccupancies& found)
{
    // Each pool is looked up in both kinds of table, so its type need not be known. Rows are
    // appended under their group; entries already in `found` stay.
    for (const std::int32_t pool : pools) {
        TbRc rc;
        // Without a recorded logicalBytes, all stored bytes count as logical.
        for (const DiskCluster& row : diskClusters.scan(txn, rc, pool, node))
            found[row.group].push_back({pool, row.files, row.bytes, row.logicalBytes.value_or(row.bytes)});
        if (rc) return bfTableRc(HERE, rc);
        for (const SequentialCluster& row : sequentialClusters.scan(txn, rc, pool, node))
            found[row.group].push_back({pool, row.files, row.bytes, row.logicalBytes.value_or(row.bytes)});
        if (rc) return bfTableRc(HERE, rc);
    }
    return bfOk;
}

template <typename Cluster>
static void addUp(TmTxnDesc* txn, const Table<Cluster>& clusters, std::int32_t pool, BfOccupancy& all)
{
    TbRc rc;
    for (const Cluster& row : clusters.scan(txn, rc, pool)) {
        all.bytes += row.bytes;
        // Capped at the stored bytes so that the percentage cannot exceed 100: with 1000 bytes and
        // 1200 logical bytes, 1000 are added.
        all.logicalBytes += std::min(row.bytes, row.logicalBytes.value_or(row.bytes));
    }
    (void)bfTableRc(HERE, rc);
}

double bfQueryLogicalPct(TmTxnDesc* txn, std::int32_t pool)
{
    BfOccupancy all;
    addUp(txn, diskClusters, pool, all);
    addUp(txn, sequentialClusters, pool, all);
    // 750 logical of 1000 stored bytes give 75. An empty pool gives 100, which also avoids
    // dividing by zero.
    return all.bytes ? static_cast<double>(all.logicalBytes) * 100 / static_cast<double>(all.bytes) : 100;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

BfRc afGetSpanningVolumes(TmTxnDesc* txn, std::uint32_t volume, BfVolumes& found)
{
    TbRc rc;
    for (const VolumeContent& part : partialContents.scan(txn, rc, volume)) {
        // A separate result, so that the inner scan cannot overwrite that of the outer one, which
        // is still running.
        TbRc failed;
        for (const BitfileSegment& segment : sequentialFileSegments.scan(txn, failed, part.pool, part.id))
            found.insert(segment.volume);
        if (failed) return bfTableRc(HERE, failed);
    }
    // The segments on the volume itself were collected as well.
    found.erase(volume);
    return bfTableRc(HERE, rc);
}

static void addVolumes(const BfCopy& copy, BfVolumes& found)
{
    for (const SsSegment& segment : copy.stored.segments) found.insert(segment.volume);
}

static BfRc addSequentialVolumes(TmTxnDesc* txn, std::int32_t pool, std::uint32_t node, std::uint32_t group,
                                 BfVolumes& found)
{
    TbRc rc;
    // The cluster rows are looked up by volume, so each volume of the pool is asked for this node
    // and group.
    for (const PoolContent& volume : poolContents.scan(txn, rc, pool)) {
        VolumeCluster row{volume.volume, node, group};
        const BfRc failed = bfFetch(txn, volumeClusters, row);
        if (!failed) found.insert(volume.volume);
        if (failed && failed != bfNotFound) return failed;
    }
    return bfTableRc(HERE, rc);
}

BfRc bfQueryGroupVolumes(TmTxnDesc* txn, std::int32_t pool, std::uint32_t node, std::uint32_t group, BfVolumes& found)
{
    TbRc rc;
    std::vector<BfCopy> copies;
    // These rows lead to bitfiles, whose segments must be looked up one by one. Sequential volumes
    // are added afterwards by cluster, without visiting bitfiles.
    for (const MigrationBitfile& row : migrationBitfiles.scan(txn, rc, pool, node, group)) {
        if (const BfRc failed = bfFindCopies(txn, row.id, copies)) return failed;
        for (const BfCopy& copy : copies)
            if (copy.cluster.pool == pool) addVolumes(copy, found);
    }
    if (rc) return bfTableRc(HERE, rc);
    return addSequentialVolumes(txn, pool, node, group, found);
}

BfRc bfQueryObjectVolumes(TmTxnDesc* txn, std::uint64_t id, BfVolumes& found)
{
    TbRc rc;
    std::vector<std::uint64_t> bitfiles;
    std::vector<BfCopy> copies;
    for (const AggregatedFile& row : aggregatedFiles.scan(txn, rc, id)) bitfiles.push_back(row.aggregate);
    if (rc) return bfTableRc(HERE, rc);
    // In no aggregate: the object is a bitfile of its own with the same id.
    if (bitfiles.empty()) bitfiles.push_back(id);
    for (const std::uint64_t bitfile : bitfiles) {
        if (const BfRc failed = bfFindCopies(txn, bitfile, copies)) return failed;
        for (const BfCopy& copy : copies) addVolumes(copy, found);
    }
    return bfOk;
}

// ---- Contents ------------------------------------------------------------------------------------------------------

static const Table<VolumeContent>& contentsOf(TmTxnDesc* txn, std::uint32_t volume)
{
    // A single row in sequentialContents decides; a volume without any is treated as a disk
    // volume.
    VolumeContent first;
    return sequentialContents.first(txn, first, volume) == tbOk ? sequentialContents : diskContents;
}

// `scan` uses `contents` and `rc`, so both must be declared before it in the class: members are
// initialised in the order of declaration, not of this list.
BfContents::BfContents(TmTxnDesc* txn, std::uint32_t volume, bool backwards)
    : txn(txn), volume(volume), contents(contentsOf(txn, volume)),
      scan(backwards ? contents.scanBackwards(txn, rc, volume) : contents.scan(txn, rc, volume))
{
}

static TableScan<VolumeContent> scanFrom(const Table<VolumeContent>& contents, TmTxnDesc* txn, TbRc& rc,
                                         std::uint32_t volume, const BfVolumePlace& from)
{
    // The lower bound has three columns, the upper one only the volume. From volume 7, start 3,
    // offset 40, the scan runs through the last row of volume 7.
    const std::array<TbColValue, 3> low{tbfield::get(volume), tbfield::get(from.start), tbfield::get(from.offset)};
    return contents.scanBetween(txn, rc, {low, std::span(low).first(1)});
}

BfContents::BfContents(TmTxnDesc* txn, std::uint32_t volume, const BfVolumePlace& from)
    : txn(txn), volume(volume), contents(contentsOf(txn, volume)), scan(scanFrom(contents, txn, rc, volume, from))
{
}

// Describes a segment's bitfile. `isWanted`: the segment is the first of its bitfile on this volume.
BfRc BfContents::look(const VolumeContent& row, BfContent& content, bool& isWanted) const
{
    std::vector<BfCopy> copies;
    isWanted = false;
    if (const BfRc rc = bfFindCopies(txn, row.id, copies)) return rc;
    for (const BfCopy& copy : copies) {
        if (copy.cluster.pool != row.pool) continue;
        const std::vector<SsSegment>& segments = copy.stored.segments;
        const auto isHere = [this](const SsSegment& segment) { return segment.volume == volume; };
        // Position of the first segment on this volume. With segments on volumes 4, 7, 7 and
        // volume 7 it is 1: row 1 is wanted, row 2 is not, so a bitfile is reported once, in a
        // backward scan too.
        const auto first = std::find_if(segments.begin(), segments.end(), isHere) - segments.begin();
        isWanted = first == row.number;
        content = {row.id,
                   row.pool,
                   copy.stored.bytes,
                   row.number,
                   static_cast<std::uint32_t>(segments.size()),
                   copy.isCached,
                   copy.isDamaged,
                   copy.cluster.strategy == Strategy::disk,
                   copy.cluster.node,
                   copy.cluster.group,
                   {row.start, row.offset}};
    }
    return bfOk;
}

BfRc BfContents::next(BfContent& content)
{
    for (bool isWanted = false; !isWanted;) {
        // The first call starts the scan; later ones step past the row that was read last.
        if (!at)
            at = scan.begin();
        else
            ++*at;
        // The scan also ends when reading fails; `rc` tells this from the end of the volume.
        if (!(*at != scan.end())) return rc ? bfTableRc(HERE, rc) : bfNotFound;
        if (const BfRc failed = look(**at, content, isWanted)) return failed;
    }
    return bfOk;
}

BfRc bfResolveSuperBitfile(TmTxnDesc* txn, std::uint64_t id, std::vector<std::uint64_t>& objects)
{
    TbRc rc;
    objects.clear();
    for (const AggregateMember& row : aggregateMembers.scan(txn, rc, id)) objects.push_back(row.file);
    if (rc) return bfTableRc(HERE, rc);
    // Without members, the id is taken as an object itself. Callers that accept bfNotFound can
    // therefore use `objects` without a further case.
    if (!objects.empty()) return bfOk;
    objects.push_back(id);
    return bfNotFound;
}

BfRc bfGetPrimaryPool(TmTxnDesc* txn, std::uint64_t id, std::int32_t& pool, bool& isDamaged)
{
    std::vector<std::uint64_t> objects;
    std::vector<AggregatedFile> places;
    if (const BfRc rc = bfResolveSuperBitfile(txn, id, objects); rc && rc != bfNotFound) return rc;
    // One member is enough, as its places name the aggregates that hold it. front() is valid
    // because bfResolveSuperBitfile() leaves at least one entry on bfOk and bfNotFound.
    if (const BfRc rc = bfGetSubBitfileInfo(txn, objects.front(), LockMode::shared, places); rc && rc != bfNotFound)
        return rc;
    for (const AggregatedFile& place : places) {
        std::vector<BfCopy> copies;
        if (const BfRc rc = bfFindCopies(txn, place.aggregate, copies)) return rc;
        for (const BfCopy& copy : copies) {
            if (poolTypeOf(copy.cluster.pool) != PoolType::primary || copy.isCached) continue;
            // The first uncached copy in a primary pool decides, damaged or not. On bfNotFound,
            // `pool` and `isDamaged` are unchanged.
            pool = copy.cluster.pool;
            isDamaged = copy.isDamaged;
            return bfOk;
        }
    }
    return bfNotFound;
}

BfRc bfGetObjectState(TmTxnDesc* txn, std::uint64_t id, BfObjectState& state)
{
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
    if (missing && missing != bfNotFound) return missing;
    bool isThere = false;
    // The object counts as damaged only if no copy is intact, so this starts as true and one
    // intact copy clears it. It stays true when no copy exists.
    state.isDamaged = true;
    for (const AggregatedFile& place : places) {
        std::vector<BfCopy> copies;
        // A length of 0 rules out a place in an aggregate, but not an object that is in none: its
        // size comes from the stored copy.
        if (!missing && !place.length) continue;
        if (const BfRc rc = bfFindCopies(txn, place.aggregate, copies)) return rc;
        for (const BfCopy& copy : copies) {
            isThere = true;
            state.size = place.length ? place.length : ssStoredToDataSize(copy.stored);
            state.isDamaged = state.isDamaged && copy.isDamaged;
        }
    }
    return isThere ? bfOk : bfNotFound;
}

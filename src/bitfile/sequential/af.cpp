// The copies in sequential pools. Each cluster's usage (see BfCluster) is recorded for the pool and for each volume.
#include "bitfile/bf_private.h"
#include "bitfile/bfbackup.h"
#include "messages/bitfile.h"
#include "storage/sequential/as.h"

// Keeps the rows of copies in sequential pools and the usage figures that go with them. Adding or
// erasing a copy changes its rows at once, but only notes signed byte counts in the transaction's
// change for the cluster. afChangeCluster takes such a change and brings sequentialClusters and
// volumeClusters up to date. Where a change would subtract more than is recorded, the figure is
// counted anew from the rows of the bitfiles. afLayer hands these functions on as one table.
static constexpr BfPlaces places{sequentialFileSegments, sequentialContents, damagedSequentialCopies};

// ---- Copies --------------------------------------------------------------------------------------------------------

static void noteVolumes(TmTxnDesc* txn, const BfCopy& copy, bool isNew)
{
    BfTxn::Change& change = bfParticipate(txn)->clusters[copy.cluster];
    for (const SsSegment& at : copy.stored.segments) {
        const auto size = static_cast<std::int64_t>(at.size);
        // Segments on the same volume add up, and a copy that is added and erased in one
        // transaction cancels out to 0.
        change.bytesOnVolumes[at.volume] += isNew ? size : -size;
        // The volume of the last segment wins. Erasing leaves this field alone, so that
        // afChangeCluster then keeps the recorded last volume.
        if (isNew) change.lastVolume = at.volume;
    }
}

// Adding and erasing both build the row here, so that afErase removes exactly what afAdd inserted.
// Numbers start at 0.
static VolumeContent partialContent(const BfCopy& copy, std::uint32_t number)
{
    const SsSegment& at = copy.stored.segments[number];
    return {at.volume, at.start, at.offset, copy.cluster.pool, copy.id, number};
}

// Stops at the first failure and does not take back the rows written before it; that is left to
// the transaction.
static BfRc afAdd(TmTxnDesc* txn, const BfCopy& copy)
{
    const BfCluster& in = copy.cluster;
    const auto count = static_cast<std::uint32_t>(copy.stored.segments.size());
    const auto format = static_cast<std::uint32_t>(copy.stored.format);
    const SequentialBitfile row{
        copy.id, in.pool, in.node, in.group, format, copy.stored.bytes, count, localDate(), copy.stored.writtenAs};
    if (const BfRc rc = places.add(txn, copy)) return rc;
    // Only copies in several segments have rows in partialContents: one segment gives none, three
    // give the numbers 0 to 2. The audit in checkReferences relies on the same rule.
    for (std::uint32_t number = 0; count > 1 && number < count; number++)
        if (const BfRc rc = bfInsert(txn, partialContents, partialContent(copy, number))) return rc;
    noteVolumes(txn, copy, true);
    if (const BfRc rc = afNoteInactive(txn, copy, true)) return rc;
    return bfInsert(txn, sequentialBitfiles, row);
}

static std::optional<BfCopy> copyOf(const SequentialBitfile& row)
{
    // The segment list stays empty, because the row knows only how many segments there are.
    return BfCopy{row.id,
                  {Strategy::sequential, row.pool, row.node, row.group},
                  {static_cast<SsFormat>(row.format), {}, row.size, row.writtenAs}};
}

static BfRc afFind(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies)
{
    return places.find(txn, sequentialBitfiles, id, copyOf, copies);
}

// The caller must pass the copy with its complete segment list. Both the rows of partialContents
// and the bytes subtracted from volumes are derived from that list, not from the tables.
static BfRc afErase(TmTxnDesc* txn, const BfCopy& copy, bool keepsData)
{
    const auto count = static_cast<std::uint32_t>(copy.stored.segments.size());
    // Goes first, so that a copy without a row ends in bfNotFound before any usage is noted.
    if (const BfRc rc = bfRemove(txn, sequentialBitfiles, {copy.id, copy.cluster.pool})) return rc;
    for (std::uint32_t number = 0; count > 1 && number < count; number++)
        if (const BfRc rc = bfRemove(txn, partialContents, partialContent(copy, number))) return rc;
    noteVolumes(txn, copy, false);
    if (const BfRc rc = afNoteInactive(txn, copy, false)) return rc;
    return keepsData ? places.forget(txn, copy) : places.erase(txn, copy);
}

static BfRc afEraseByForce(TmTxnDesc* txn, std::uint64_t id)
{
    // Shared by the three calls: a leftover row in just one of the places is enough for bfOk.
    bool found = false;
    if (const BfRc rc = bfEraseByForce(txn, sequentialBitfiles, id, found)) return rc;
    if (const BfRc rc = bfEraseByForce(txn, partialContents, id, found)) return rc;
    if (const BfRc rc = places.eraseByForce(txn, id, found)) return rc;
    return found ? bfOk : bfNotFound;
}

static BfRc afSetDamaged(TmTxnDesc* txn, const BfCopy& copy, bool isDamaged)
{
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    // A damaged copy no longer counts as a backup of the data, so the pool is noted as one that
    // may lack a copy. Primary pools are not noted.
    if (isDamaged && poolTypeOf(copy.cluster.pool) != PoolType::primary) part->lessCopiedTo.insert(copy.cluster.pool);
    return places.setDamaged(txn, copy, isDamaged);
}

// ---- Wrong figures -------------------------------------------------------------------------------------------------

// Counts a cluster's usage anew when the recorded one is wrong. The transaction has already changed the rows of the
// cluster's bitfiles.
static BfRc countCluster(TmTxnDesc* txn, const BfCluster& in, BfUsage& usage)
{
    TbRc rc;
    usage = {};
    // Reads the whole table and picks out the cluster's rows. That is slow, but happens only after
    // apply has found a wrong figure.
    for (const SequentialBitfile& row : sequentialBitfiles.scan(txn, rc)) {
        if (BfCluster{Strategy::sequential, row.pool, row.node, row.group} != in) continue;
        BfCopy copy{row.id, in};
        Aggregate aggregate{row.id};
        // `copy` starts without size or segments, so the usage rests on what is read here and not
        // on row.size.
        if (const BfRc failed = places.read(txn, row.segments, copy)) return failed;
        const BfRc missing = bfFetch(txn, aggregates, aggregate);
        // bfNotFound is normal here: the bitfile is no aggregate and is counted without one.
        if (missing && missing != bfNotFound) return missing;
        bfAdd(usage, bfUsageOf(copy.takes(), missing ? nullptr : &aggregate));
    }
    return bfTableRc(HERE, rc);
}

static BfRc countVolume(TmTxnDesc* txn, VolumeCluster& cluster)
{
    TbRc rc;
    cluster.bytes = 0;
    for (const VolumeContent& place : sequentialContents.scan(txn, rc, cluster.volume)) {
        SequentialBitfile file{place.id, place.pool};
        BitfileSegment segment{place.pool, place.id, place.number};
        // Here bfNotFound is a failure, since each place must belong to a bitfile and a segment.
        // changeVolume turns it into bfInternal.
        if (const BfRc failed = bfFetch(txn, sequentialBitfiles, file)) return failed;
        if (const BfRc failed = bfFetch(txn, sequentialFileSegments, segment)) return failed;
        // Other clusters can have data on the same volume; their segments are left out.
        if (file.node == cluster.node && file.group == cluster.group) cluster.bytes += segment.size;
    }
    return bfTableRc(HERE, rc);
}

static BfRc apply(TmTxnDesc* txn, const BfCluster& in, const BfTxn::Change& by, BfUsage& usage)
{
    struct Figure {
        std::uint64_t BfUsage::*value;
        Message<Text> whenWrong;
    };
    static constexpr Figure figures[] = {{&BfUsage::files, BF_STGPOOL_FILE_COUNT_BAD},
                                         {&BfUsage::bytes, BF_STGPOOL_OCCUPANCY_BAD},
                                         {&BfUsage::logicalBytes, BF_STGPOOL_LOGICAL_OCCUPANCY_BAD}};
    bool isWrong = false;
    for (const auto& [value, whenWrong] : figures) {
        // Adds before it compares, as the figures are unsigned. With 5 recorded, 2 more and 7 less
        // the result is 0; with 10 less the figure must be wrong, since 7 - 10 would wrap around.
        // The loop goes on after a wrong figure so that each one gets its message.
        if (usage.*value + by.more.*value >= by.less.*value) continue;
        outMsgf(whenWrong, ssPoolName(txn, in.pool));
        isWrong = true;
    }
    // The change is not applied on top of the new count, because the counted rows already include
    // it.
    if (isWrong) return countCluster(txn, in, usage);
    return bfApply(by, in, usage) ? bfOk : bfInternal;
}

// ---- Clusters ------------------------------------------------------------------------------------------------------

// Called when a cluster has no data left on a volume. If the volume is empty, forgets how far backups have examined it.
static BfRc leaveVolume(TmTxnDesc* txn, const BfCluster& in, std::uint32_t volume)
{
    VolumeCluster other;
    if (poolTypeOf(in.pool) != PoolType::primary) return bfOk;
    // Looks for a row of any cluster on the volume. The caller must have removed its own row by
    // now, or the volume would never seem empty.
    const TbRc rc = volumeClusters.first(txn, other, volume);
    if (rc != tbNotFound) return bfTableRc(HERE, rc);
    return bfResetBackupOptimization(txn, volume, 0);
}

static BfRc changeVolume(TmTxnDesc* txn, const BfCluster& in, std::uint32_t volume, std::int64_t bytes)
{
    VolumeCluster row{volume, in.node, in.group, in.pool};
    const BfRc missing = bfFetch(txn, volumeClusters, row);
    if (missing && missing != bfNotFound) return missing;
    // The old row goes first in every case: it is inserted again below with the new figure, or
    // stays away if no bytes are left.
    if (!missing)
        if (const BfRc rc = bfRemove(txn, volumeClusters, row)) return rc;
    // With 100 bytes recorded, -100 leaves 0 and is fine, but -150 shows that the record is wrong,
    // and the volume is counted anew.
    if (bytes < 0 && row.bytes < static_cast<std::uint64_t>(-bytes)) {
        VolumeName name{volume};
        if (bfFetch(txn, volumeNames, name) != bfOk) name.name = "(" + std::to_string(volume) + ")";
        outMsgf(BF_VOL_OCCUPANCY_BAD, name.name);
        if (const BfRc rc = countVolume(txn, row)) return rc == bfNotFound ? bfInternal : rc;
    } else {
        // A negative change wraps around when cast, and the unsigned sum wraps back: 100 and -30
        // give 70.
        row.bytes += static_cast<std::uint64_t>(bytes);
    }
    return row.bytes ? bfInsert(txn, volumeClusters, row) : leaveVolume(txn, in, volume);
}

static BfRc afChangeCluster(TmTxnDesc* txn, const BfCluster& in, const BfTxn::Change& by)
{
    // Must come before the row is read, so that two transactions cannot both start from the same
    // old figures.
    if (const BfRc rc = bfLockCluster(txn, in)) return rc;
    SequentialCluster row{in.pool, in.node, in.group};
    const BfRc missing = bfFetch(txn, sequentialClusters, row);
    if (missing && missing != bfNotFound) return missing;
    // A row without logicalBytes counts all its bytes as logical.
    BfUsage usage{row.files, row.bytes, row.logicalBytes.value_or(row.bytes)};
    if (const BfRc rc = apply(txn, in, by, usage)) return rc;
    // Must precede the check of the last volume below, which looks at the rows of volumeClusters
    // that are changed here.
    for (const auto& [volume, bytes] : by.bytesOnVolumes)
        if (const BfRc rc = changeVolume(txn, in, volume, bytes)) return rc;
    if (!missing)
        if (const BfRc rc = bfRemove(txn, sequentialClusters, row)) return rc;
    // A cluster without files keeps no row; the old one has just been removed.
    if (usage.files == 0) return bfOk;
    row.files = static_cast<std::uint32_t>(usage.files);
    row.bytes = usage.bytes;
    row.logicalBytes = usage.logicalBytes;
    if (by.lastVolume) row.lastVolume = by.lastVolume;
    VolumeCluster last{row.lastVolume, in.node, in.group};
    const BfRc rc = row.lastVolume ? bfFetch(txn, volumeClusters, last) : bfOk;
    if (rc && rc != bfNotFound) return rc;
    // The cluster has no data left on its last volume, so the row must not name it any longer.
    if (rc) row.lastVolume = 0;
    return bfInsert(txn, sequentialClusters, row);
}

// ---- Deleted files in aggregates -----------------------------------------------------------------------------------

// Updates how much of each volume is needed. In active-data pools, deleted files were already subtracted when they
// became inactive.
static BfRc afChangeDeadPart(TmTxnDesc* txn, const BfCopy& copy, double before, double now)
{
    if (poolTypeOf(copy.cluster.pool) == PoolType::activeData) return bfOk;
    for (const SsSegment& at : copy.stored.segments) {
        // Each part is rounded on its own, so that successive changes add up without drift. If the
        // dead part of a segment of 1000 bytes grows from 0.25 to 0.5, its volume changes by 250 -
        // 500 = -250.
        const auto dead = [&](double part) { return static_cast<std::int64_t>(static_cast<double>(at.size) * part); };
        if (const SsRc rc = asChangeVolLogOcc(txn, at.volume, dead(before) - dead(now))) return bfStorageRc(rc);
    }
    return bfOk;
}

// The functions are matched by position, so their order must follow that of the members of
// BfLayer.
const BfLayer afLayer{Strategy::sequential, afAdd,           afFind,         afErase,
                      afSetDamaged,         afChangeCluster, afEraseByForce, afChangeDeadPart};

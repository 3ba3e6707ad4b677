// SHOW commands for stored objects, their copies, and volumes on disk.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfcollgrp.h"
#include "bitfile/bfshred.h"
#include "command/names.h"
#include "messages/admin.h"
#include "storage/disk/ds.h"

using Number = unsigned long long; // for outPrintf

// ---- Objects -------------------------------------------------------------------------------------------------------

static TbRc showMembers(OutStreamDesc* out, TmTxnDesc* txn, std::uint64_t id)
{
    // The row starts with just its key, and fetch() fills in the rest. If there is no such
    // aggregate, tbNotFound goes back to showAggregate(), which answers that nothing fits.
    Aggregate row{id};
    if (const TbRc rc = aggregates.fetch(txn, row)) return rc;
    outPrintf(out, "Aggregate %llu: Size=%llu, LogicalSize=%llu, Files=%u~", static_cast<Number>(id),
              static_cast<Number>(row.size), static_cast<Number>(row.logicalSize), row.files);
    // The scan reports its own outcome through this variable, so it is read only after the loop.
    // An empty scan and a failed one look the same inside the loop.
    TbRc rc;
    for (const AggregateMember& member : aggregateMembers.scan(txn, rc, id)) {
        // The member row only names the file. Offset and length are in a second table, whose key
        // is the file together with the aggregate.
        AggregatedFile place{member.file, id};
        if (const TbRc failed = aggregatedFiles.fetch(txn, place)) return failed;
        outPrintf(out, "   File %llu: Offset=%llu, Length=%llu~", static_cast<Number>(place.file),
                  static_cast<Number>(place.offset), static_cast<Number>(place.length));
    }
    return rc;
}

static AdmRc showAggregate(AdmCmdDesc& cmd)
{
    std::uint64_t id = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(id, 1, UINT64_MAX)})) return rc;
    TmTxn txn(HERE);
    const TbRc rc = showMembers(cmd.out, txn, id);
    return rc == tbNotFound ? admNothingFits(cmd) : admReply(cmd, admAnswerOfTable(rc));
}

// Serves disk and sequential storage alike, as only the row type and the two tables differ. The
// count is added to and not reset, so that showObject() can sum it over several calls.
template <typename Bitfile>
static TbRc showCopies(OutStreamDesc* out, TmTxnDesc* txn, const Table<Bitfile>& bitfiles,
                       const Table<BitfileSegment>& segments, std::uint64_t id, unsigned& count)
{
    TbRc rc;
    for (const Bitfile& copy : bitfiles.scan(txn, rc, id)) {
        count++;
        outPrintf(out, "Bitfile %llu: Pool=%s, Node=%u, Size=%llu, Segments=%u~", static_cast<Number>(id),
                  ssPoolName(txn, copy.pool).c_str(), copy.node, static_cast<Number>(copy.size), copy.segments);
        // The inner scan needs its own return code, because the outer scan is still running and
        // reports through rc.
        TbRc failed;
        for (const BitfileSegment& at : segments.scan(txn, failed, copy.pool, id))
            outPrintf(out, "   Segment %u: Volume=%u, Start=%u, Offset=%u, Size=%llu~", at.number, at.volume, at.start,
                      at.offset, static_cast<Number>(at.size));
        if (failed) return failed;
    }
    return rc;
}

static AdmRc showObject(AdmCmdDesc& cmd)
{
    std::uint64_t id = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(id, 1, UINT64_MAX)})) return rc;
    TmTxn txn(HERE);
    TbRc rc;
    unsigned count = 0;
    std::vector<std::uint64_t> bitfiles;
    // One object can lie in several aggregates, and each of them is remembered. The copies in the
    // pools are stored under the id of the aggregate, not under that of the object.
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, id)) {
        outPrintf(cmd.out, "Object %llu: Aggregate=%llu, Offset=%llu, Length=%llu~", static_cast<Number>(id),
                  static_cast<Number>(place.aggregate), static_cast<Number>(place.offset),
                  static_cast<Number>(place.length));
        bitfiles.push_back(place.aggregate);
    }
    // An object outside any aggregate is stored under its own id. If object 70 lies in aggregates
    // 50 and 60, the copies of 50 and 60 are shown; if it lies in none, those of 70 are.
    if (bitfiles.empty()) bitfiles.push_back(id);
    for (const std::uint64_t bitfile : bitfiles) {
        // The first error stops all further output. The test also covers the scan above, whose
        // outcome is still in rc when the loop begins.
        if (!rc) rc = showCopies(cmd.out, txn, diskBitfiles, diskFileSegments, bitfile, count);
        if (!rc) rc = showCopies(cmd.out, txn, sequentialBitfiles, sequentialFileSegments, bitfile, count);
    }
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    // The count includes only copies found in pools. Without one the answer is that nothing fits,
    // even if lines about aggregates have been printed.
    return count ? RC_OK : admNothingFits(cmd);
}

// ---- Damaged copies ------------------------------------------------------------------------------------------------

static AdmRc showDamaged(AdmCmdDesc& cmd)
{
    StoragePool pool;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(pool.name, ssLongestName)})) return rc;
    TmTxn txn(HERE);
    if (const SsRc rc = ssFindPool(txn, pool))
        return admStorageReply(cmd, rc, {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND}}, pool.name);
    TbRc rc;
    unsigned count = 0;
    // Damaged copies are kept in two tables, one for each kind of storage, so the pool's strategy
    // decides which one to read.
    const bool isDisk = pool.strategy == Strategy::disk;
    for (const DamagedCopy& copy : (isDisk ? damagedDiskCopies : damagedSequentialCopies).scan(txn, rc)) {
        // The scan goes through the damaged copies of all pools in that table, so those of other
        // pools must be skipped.
        if (copy.pool != pool.id) continue;
        outPrintf(cmd.out, "Bitfile %llu is marked as damaged.~", static_cast<Number>(copy.id));
        count++;
    }
    outPrintf(cmd.out, "%u damaged files in storage pool %s.~", count, pool.name.c_str());
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- Small files ---------------------------------------------------------------------------------------------------

namespace
{
// showGathered() passes the same object to gather() for disk and then for sequential storage, so
// the sums cover both. The fields files, bytes and wantedBytes cover aggregates only; a file
// outside an aggregate adds to nothing but alone.
struct Gathered { // the data of a node in primary pools
    std::uint64_t alone = 0, aggregates = 0, files = 0, bytes = 0, wantedBytes = 0;
};
} // namespace

template <typename Bitfile>
static TbRc gather(TmTxnDesc* txn, const Table<Bitfile>& bitfiles, std::uint32_t node, Gathered& all)
{
    TbRc rc;
    // Reads the whole table and picks out the node's rows. Copies outside primary pools are left
    // out, as they would count the same data again.
    for (const Bitfile& copy : bitfiles.scan(txn, rc)) {
        if (copy.node != node || poolTypeOf(copy.pool) != PoolType::primary) continue;
        Aggregate row{copy.id};
        // A missing row is the normal case for a file stored by itself, so tbNotFound is counted
        // and not returned. For example, a plain file and an aggregate of 10 files give alone=1,
        // aggregates=1 and files=10.
        const TbRc missing = aggregates.fetch(txn, row);
        if (missing && missing != tbNotFound) return missing;
        if (missing) {
            all.alone++;
            continue;
        }
        all.aggregates++;
        all.files += row.files;
        all.bytes += row.size;
        // The logical size is summed separately from the size, so that the output can show both
        // side by side.
        all.wantedBytes += row.logicalSize;
    }
    return rc;
}

static AdmRc showGathered(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    const auto node = nodeDirectory.find(name);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, name);
    Gathered all;
    TmTxn txn(HERE);
    // The second scan runs only if the first one succeeded. After an error no sums are printed,
    // since they would be incomplete.
    TbRc rc = gather(txn, diskBitfiles, node->id, all);
    if (!rc) rc = gather(txn, sequentialBitfiles, node->id, all);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    // Avoids a division by zero for a node without aggregates. With 25 files in 10 aggregates the
    // output shows 2.5 each.
    const double each = all.aggregates ? static_cast<double>(all.files) / static_cast<double>(all.aggregates) : 0;
    outPrintf(cmd.out, "Node %s: Aggregates=%llu, Files=%llu (%.1f each), Size=%llu, LogicalSize=%llu~", name.c_str(),
              static_cast<Number>(all.aggregates), static_cast<Number>(all.files), each, static_cast<Number>(all.bytes),
              static_cast<Number>(all.wantedBytes));
    outPrintf(cmd.out, "Files that lie alone: %llu~", static_cast<Number>(all.alone));
    return RC_OK;
}

static AdmRc showVariables(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    LastCollocationGroup last;
    BfShredStatus shredding;
    TmTxn txn(HERE);
    const TbRc missing = lastCollocationGroups.fetch(txn, last);
    // The row need not exist, so tbNotFound is no error and the command goes on to print.
    if (missing && missing != tbNotFound) return admReply(cmd, admAnswerOfTable(missing));
    if (const BfRc rc = bfQueryShredStatus(txn, shredding)) return admBitfileReply(cmd, rc);
    outPrintf(cmd.out, "Last collocation group id: %u~Waiting to be shredded: %u files with %llu bytes~", last.id,
              shredding.files, static_cast<Number>(shredding.bytes));
    return RC_OK;
}

// ---- Disk volumes --------------------------------------------------------------------------------------------------

template <auto display> static AdmRc showDisk(AdmCmdDesc& cmd)
{
    std::string name;
    PoolVolume volume;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, ssLongestVolName)})) return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
    // The template argument is the function that prints, so one body serves several commands. It
    // is called only for disk volumes, and its return code becomes the reply.
    if (volume.strategy == Strategy::disk) return admStorageReply(cmd, display(cmd.out, txn, volume.id));
    // A volume of another kind is just explained in a line of text, and the command still ends
    // with RC_OK. SHOW DSBLOCK answers RC_NOTFOUND in the same case.
    outPrintf(cmd.out, "Volume %s is no disk volume.~", volume.name.c_str());
    return RC_OK;
}

static AdmRc showBlocks(AdmCmdDesc& cmd)
{
    std::string name;
    PoolVolume volume;
    DsBlocks blocks;
    // The volume and the first block must be given. Without a third operand, blocks.count keeps
    // the value that DsBlocks starts with. Block numbers start at 0, but a count of 0 is refused.
    if (const AdmRc rc = admOperands(cmd, 2,
                                     {aText(name, ssLongestVolName), aNumber(blocks.first, 0, UINT32_MAX),
                                      aNumber(blocks.count, 1, UINT32_MAX)}))
        return rc;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
    const bool isDisk = volume.strategy == Strategy::disk;
    // A volume that is not on disk is treated like one that does not exist: ssNoVol stands in for
    // the call and selects the first message of the table.
    return admStorageReply(cmd, isDisk ? dsShowBlocks(cmd.out, txn, volume.id, blocks) : ssNoVol,
                           {{ssNoVol, ADM_VOLUME_NOT_DEFINED_DISK, RC_NOTFOUND},
                            {ssVolNotOnline, ADM_VOLUME_NOT_AVAILABLE, RC_NOTAVAILABLE}},
                           volume.name);
}

static AdmRc showOnline(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    // Needs no transaction, unlike the other commands for disk volumes, as no volume has to be
    // looked up by name first.
    dsShowOnline(cmd.out);
    return RC_OK;
}

// SHOW DSFREEMAP and SHOW DSVOL share the body of showDisk() and differ only in the function given
// as template argument. A further display of this kind needs just an entry here, if its function
// takes the same parameters.
static const AdmCommands commands{
    {"SHOW BFSTATS", showGathered}, {"SHOW BFVARS", showVariables},         {"SHOW AGGREGATE", showAggregate},
    {"SHOW BFOBJECT", showObject},  {"SHOW DAMAGED", showDamaged},          {"SHOW DSFREEMAP", showDisk<dsShowFreeMap>},
    {"SHOW DSONLINE", showOnline},  {"SHOW DSVOL", showDisk<dsShowVolume>}, {"SHOW DSBLOCK", showBlocks}};

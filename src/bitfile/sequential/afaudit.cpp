// The audit of sequential pools.

#include "bitfile/bfauditdb_private.h"
#include "messages/bitfile.h"

// Corrects the file's node and group from the inventory. Those in volumeClusters for its first volume count as correct.
template <>
void SequentialFileAudit::correctCluster(SequentialBitfile& row, const std::vector<BitfileSegment>& segments)
{
    // A file without segments is looked up under volume 0.
    VolumeCluster known{segments.empty() ? 0 : segments.front().volume, row.node, row.group};
    if (tables.find(volumeClusters, known)) return;
    std::uint32_t node = 0, group = 0;
    // Without an owner in the inventory, or with the same node and group there, the row stays as
    // it is.
    if (!owners.findCluster(row.id, node, group) || (node == row.node && group == row.group)) return;
    if (!control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) return;
    // Changes only the caller's row; nothing is written to a table here.
    row.node = node;
    row.group = group;
}

// ---- Clusters ------------------------------------------------------------------------------------------------------

namespace
{
using VolumeClusterKey = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>; // volume, node and group
// What the two cluster tables should contain, counted from the bitfiles and their segments. The
// key of onVolumes has no pool; the pool is in the value, so that checkClusters can compare it.
struct Counted {
    std::map<BfCluster, SequentialCluster> clusters{};
    std::map<VolumeClusterKey, VolumeCluster> onVolumes{};
};
} // namespace

static void count(AuditTables& tables, const SequentialBitfile& file, Counted& counted)
{
    Aggregate aggregate{file.id};
    const bool isAggregate = tables.find(aggregates, aggregate);
    // Creates the entry if need be, even for a file without segments, which still counts as a
    // file.
    SequentialCluster& cluster = counted.clusters[{Strategy::sequential, file.pool, file.node, file.group}];
    std::uint64_t bytes = 0;
    for (const BitfileSegment& segment : tables.all(sequentialFileSegments, file.pool, file.id)) {
        VolumeCluster& onVolume = counted.onVolumes[{segment.volume, file.node, file.group}];
        // The old sum is read before the entry is overwritten: segments of 10 and 5 bytes on one
        // volume give 10, then 15.
        onVolume = {segment.volume, file.node, file.group, file.pool, onVolume.bytes + segment.size};
        // The segments do not tell which volume was written last, so the highest number serves.
        // checkClusters uses it only where the recorded volume does not hold.
        cluster.lastVolume = std::max(cluster.lastVolume, segment.volume);
        bytes += segment.size;
    }
    const BfUsage usage = bfUsageOf(bytes, isAggregate ? &aggregate : nullptr);
    cluster.files += usage.files;
    cluster.bytes += usage.bytes;
    // Sets the value with the first file, so that each counted cluster has one to compare.
    cluster.logicalBytes = cluster.logicalBytes.value_or(0) + usage.logicalBytes;
}

template <> void SequentialFileAudit::checkClusters()
{
    Counted counted;
    tables.each(sequentialBitfiles, [&](const SequentialBitfile& file) { count(tables, file, counted); });
    const auto isExtra = [this](const TableBase& table, const auto& row) {
        return control.found(BF_AUDIT_COMPCLUSTER_ERROR, BF_AUDIT_COMPCLUSTER_ERROR_FIX, table.name, row.node,
                             row.group);
    };
    const auto isWrong = [this] { return control.found(BF_AUDIT_BAD_OCCUPANCY_DATA, BF_AUDIT_BAD_OCCUPANCY_DATA_FIX); };
    tables.each(sequentialClusters, [&](const SequentialCluster& row) {
        // The report comes last in the condition, so that only rows without any counted file are
        // reported. The same order is kept in the checks below.
        if (!counted.clusters.contains({Strategy::sequential, row.pool, row.node, row.group}) &&
            isExtra(sequentialClusters, row))
            tables.remove(sequentialClusters, row);
    });
    // Runs before the clusters are compared, so that a last volume whose row is removed here is
    // noticed there.
    tables.each(volumeClusters, [&](const VolumeCluster& row) {
        if (!counted.onVolumes.contains({row.volume, row.node, row.group}) && isExtra(volumeClusters, row))
            tables.remove(volumeClusters, row);
    });
    for (auto& [cluster, right] : counted.clusters) {
        SequentialCluster row{cluster.pool, cluster.node, cluster.group};
        VolumeCluster last{0, row.node, row.group};
        bool isFound = tables.find(sequentialClusters, row);
        last.volume = row.lastVolume;
        // A row whose last volume has no row in volumeClusters is treated like a missing one and
        // gets the counted volume. 0 means that no last volume is known, which is accepted.
        isFound = isFound && (row.lastVolume == 0 || tables.find(volumeClusters, last));
        if (isFound && row.files == right.files && row.bytes == right.bytes &&
            row.logicalBytes.value_or(row.bytes) == right.logicalBytes)
            continue;
        // The recorded volume is better than the counted one, which is merely the highest number.
        if (isFound) right.lastVolume = row.lastVolume;
        // count fills in only the figures and the last volume; the key has to be added before the
        // row is stored.
        right.pool = row.pool;
        right.node = row.node;
        right.group = row.group;
        if (isWrong()) tables.replace(sequentialClusters, right);
    }
    for (const auto& [key, right] : counted.onVolumes) {
        // A copy, since the search overwrites it with the stored row while `right` must keep the
        // counted figures.
        VolumeCluster row = right;
        const bool isSame = tables.find(volumeClusters, row) && row.pool == right.pool && row.bytes == right.bytes;
        if (!isSame && isWrong()) tables.replace(volumeClusters, right);
    }
}

// ---- Rows that are left over ---------------------------------------------------------------------------------------

static bool isSame(const VolumeContent& a, const VolumeContent& b)
{
    // Compares only what lies at the place. Volume, start and offset are the key of the search and
    // so agree already.
    return std::tie(a.pool, a.id, a.number) == std::tie(b.pool, b.id, b.number);
}

template <> void SequentialFileAudit::checkReferences()
{
    const auto isInParts = [this](const VolumeContent& place) {
        SequentialBitfile file{place.id, place.pool};
        // Files in one segment have no rows in partialContents, just as afAdd writes them.
        return tables.find(sequentialBitfiles, file) && file.segments > 1;
    };
    tables.each(sequentialContents, [&](const VolumeContent& place) {
        VolumeContent row = place;
        // A row is written if none exists for the place or if it names another file or segment
        // number.
        if ((!tables.find(partialContents, row) || !isSame(row, place)) && isInParts(place) &&
            control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX))
            tables.replace(partialContents, place);
    });
    const auto isExtra = [this] { return control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX); };
    tables.each(partialContents, [&](const VolumeContent& row) {
        VolumeContent place = row;
        // Three reasons make a row extra: nothing is at the place, something else is there, or the
        // file is not in several segments.
        if ((!tables.find(sequentialContents, place) || !isSame(row, place) || !isInParts(row)) && isExtra())
            tables.remove(partialContents, row);
    });
    tables.each(damagedSequentialCopies, [&](const DamagedCopy& row) {
        SequentialBitfile file{row.id, row.pool};
        if (!tables.find(sequentialBitfiles, file) && isExtra()) tables.remove(damagedSequentialCopies, row);
    });
    afAuditBackupOptimization(control, tables);
}

void afRestoreSegments(AuditControl& control, AuditTables& tables)
{
    std::vector<SsSegment> lost;
    tables.each(sequentialFileSegments, [&](const BitfileSegment& row) {
        // Only serves to receive the result; what matters is whether storage knows the segment at
        // all.
        SsKnownSegment known;
        // Collects segments that bitfiles refer to but storage does not know, with all that is
        // needed to describe them.
        if (!ssFindSegment(tables, row.volume, row.start, row.offset, known))
            lost.push_back({row.pool, row.volume, row.start, row.offset, row.size});
    });
    if (lost.empty()) return;
    // Tells for a place whether sequentialContents has a row there, whichever file that row names.
    ssAdoptSegments(control, tables, lost, [&](std::uint32_t volume, std::uint32_t start, std::uint32_t offset) {
        VolumeContent row{volume, start, offset};
        return tables.find(sequentialContents, row);
    });
}

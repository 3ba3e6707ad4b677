// The audit of disk pools.
#include "bitfile/bfauditdb_private.h"
#include "messages/bitfile.h"

// Compares the tables that are derived from diskBitfiles with its rows and repairs the
// differences. correctCluster() looks at one file and finds missing rows for migration or caching,
// checkClusters() counts all files again and compares the sums, and checkReferences() goes the
// other way and finds rows without a fitting file. A change is made only after control.found() has
// answered true.
template <> void DiskFileAudit::correctCluster(DiskBitfile& row, const std::vector<BitfileSegment>&)
{
    MigrationBitfile candidate{row.pool, row.node, row.group, row.id};
    CachedBitfile cached = dfCachedRowOf(row);
    if (row.kind == DiskCopy::cached && !tables.find(cachedBitfiles, cached) &&
        control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX))
        tables.insert(cachedBitfiles, cached);
    // Only primary copies belong in migrationBitfiles, and a row with the same pool, node, group
    // and id proves that this one is right.
    if (row.kind != DiskCopy::primary || tables.find(migrationBitfiles, candidate)) return;
    if (!control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) return;
    // A second copy of the key is needed, because `candidate` must keep the file's own cluster for
    // the other branch.
    MigrationBitfile right = candidate;
    if (owners.findCluster(row.id, right.node, right.group) && tables.find(migrationBitfiles, right)) {
        // Both the owner and migrationBitfiles name another cluster, so the file's row is the
        // wrong one. If it says node 4 and they say node 7, it becomes 7. The change is made in
        // the caller's row and not stored here.
        row.node = right.node;
        row.group = right.group;
    } else {
        tables.insert(migrationBitfiles, candidate);
    }
}

// ---- Clusters ------------------------------------------------------------------------------------------------------

template <> void DiskFileAudit::checkClusters()
{
    std::map<BfCluster, BfUsage> counted;
    tables.each(diskBitfiles, [&](const DiskBitfile& row) {
        // Cached copies and deleted files are not part of a cluster's sums.
        if (row.kind != DiskCopy::primary || row.deleted == 1) return;
        Aggregate aggregate{row.id};
        const bool isAggregate = tables.find(aggregates, aggregate);
        bfAdd(counted[{Strategy::disk, row.pool, row.node, row.group}],
              bfUsageOf(row.storedSize, isAggregate ? &aggregate : nullptr));
    });
    tables.each(diskClusters, [&](const DiskCluster& row) {
        // No file was counted for this cluster, and dfChangeCluster() keeps no row for an empty
        // one.
        if (!counted.contains({Strategy::disk, row.pool, row.node, row.group}) &&
            control.found(BF_AUDIT_COMPCLUSTER_ERROR, BF_AUDIT_COMPCLUSTER_ERROR_FIX, diskClusters.name, row.node,
                          row.group))
            tables.remove(diskClusters, row);
    });
    tables.each(migrationCandidates, [&](const MigrationCandidate& row) {
        const auto usage = counted.find({Strategy::disk, row.pool, row.node, row.group});
        // The sum belongs to the key, so a wrong row is removed and not corrected. If 700 bytes
        // were counted and the row says 500, it goes here, and the loop below inserts one with
        // 700.
        if ((usage == counted.end() || usage->second.bytes != row.bytes) &&
            control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            tables.remove(migrationCandidates, row);
    });
    for (const auto& [cluster, usage] : counted) {
        const auto files = static_cast<std::uint32_t>(usage.files);
        const DiskCluster right{cluster.pool, cluster.node, cluster.group, files, usage.bytes, usage.logicalBytes};
        // The search needs the key and overwrites the rest, so `right` must stay untouched for the
        // comparison and the repair.
        DiskCluster row = right;
        const bool isGood = tables.find(diskClusters, row) && row.files == files && row.bytes == usage.bytes &&
                            row.logicalBytes.value_or(row.bytes) == usage.logicalBytes;
        if (!isGood && control.found(BF_AUDIT_BAD_OCCUPANCY_DATA, BF_AUDIT_BAD_OCCUPANCY_DATA_FIX))
            tables.replace(diskClusters, right);
        MigrationCandidate candidate{cluster.pool, usage.bytes, cluster.node, cluster.group};
        if (!tables.find(migrationCandidates, candidate) && control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX))
            tables.insert(migrationCandidates, candidate);
    }
}

// ---- Rows that are left over ---------------------------------------------------------------------------------------

template <> void DiskFileAudit::checkReferences()
{
    const auto isExtra = [this] { return control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX); };
    const auto check = [&](const auto& table, auto fits) {
        tables.each(table, [&, fits](const auto& row) {
            DiskBitfile file{row.id, row.pool};
            // `fits` is asked only if the file was found, so it can rely on a complete row.
            if ((!tables.find(diskBitfiles, file) || !fits(row, file)) && isExtra()) tables.remove(table, row);
        });
    };
    check(migrationBitfiles, [](const MigrationBitfile& row, const DiskBitfile& file) {
        return file.kind == DiskCopy::primary && file.node == row.node && file.group == row.group;
    });
    check(cachedBitfiles, [](const CachedBitfile& row, const DiskBitfile& file) {
        // The rank changes when a retrieval date is written, so a row with an older rank is left
        // over too.
        return file.kind == DiskCopy::cached && row.rank == dfCachedRowOf(file).rank;
    });
    check(damagedDiskCopies, [](const auto&, const auto&) { return true; });
}

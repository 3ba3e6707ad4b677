// The columns of bitfiles. Their numbers are fixed: databases and storage agents rely on them.
#include "bitfile/bftables.h"

const Table<AggregatedFile> aggregatedFiles{"BF.Aggregated.Bitfiles",
                                            3,
                                            {&AggregatedFile::server, &AggregatedFile::file, &AggregatedFile::aggregate,
                                             &AggregatedFile::offset, &AggregatedFile::length}};

const Table<AggregateMember> aggregateMembers{
    "BF.Super.Bitfiles", 3, {&AggregateMember::server, &AggregateMember::aggregate, &AggregateMember::file}};

const Table<Aggregate> aggregates{
    "BF.Aggregate.Attributes",
    2,
    {&Aggregate::server, &Aggregate::id, &Aggregate::size, &Aggregate::logicalSize, &Aggregate::files}};

const Table<DiskBitfile> diskBitfiles{"DF.Bitfiles",
                                      3,
                                      {&DiskBitfile::server, &DiskBitfile::id, &DiskBitfile::pool, &DiskBitfile::node,
                                       &DiskBitfile::group, &DiskBitfile::kind, &DiskBitfile::format,
                                       &DiskBitfile::size, &DiskBitfile::storedSize, &DiskBitfile::segments,
                                       &DiskBitfile::lastRetrieve, &DiskBitfile::deleted},
                                      1};

const Table<DiskCluster> diskClusters{"DF.Clusters",
                                      4,
                                      {&DiskCluster::pool, &DiskCluster::server, &DiskCluster::node,
                                       &DiskCluster::group, &DiskCluster::files, &DiskCluster::bytes,
                                       &DiskCluster::logicalBytes},
                                      2};

const Table<MigrationCandidate> migrationCandidates{"DF.MigrCandidates",
                                                    5,
                                                    {&MigrationCandidate::pool, &MigrationCandidate::bytes,
                                                     &MigrationCandidate::server, &MigrationCandidate::node,
                                                     &MigrationCandidate::group},
                                                    1};

const Table<MigrationBitfile> migrationBitfiles{"DF.MigrBitfiles",
                                                5,
                                                {&MigrationBitfile::pool, &MigrationBitfile::server,
                                                 &MigrationBitfile::node, &MigrationBitfile::group,
                                                 &MigrationBitfile::id},
                                                4};

const Table<CachedBitfile> cachedBitfiles{
    "DF.CachedBitfiles",
    4,
    {&CachedBitfile::pool, &CachedBitfile::rank, &CachedBitfile::server, &CachedBitfile::id, &CachedBitfile::size},
    1};

#define SEGMENT_COLUMNS                                                                                                \
    {                                                                                                                  \
        &BitfileSegment::pool, &BitfileSegment::server, &BitfileSegment::id, &BitfileSegment::number,                  \
            &BitfileSegment::volume, &BitfileSegment::start, &BitfileSegment::offset, &BitfileSegment::size            \
    }
const Table<BitfileSegment> diskFileSegments{"DF.Segments", 4, SEGMENT_COLUMNS, 2};
const Table<BitfileSegment> sequentialFileSegments{"AF.Segments", 4, SEGMENT_COLUMNS, 2};

#define CONTENT_COLUMNS                                                                                                \
    {                                                                                                                  \
        &VolumeContent::volume, &VolumeContent::start, &VolumeContent::offset, &VolumeContent::pool,                   \
            &VolumeContent::server, &VolumeContent::id, &VolumeContent::number                                         \
    }
const Table<VolumeContent> diskContents{"DF.Vol.Contents", 3, CONTENT_COLUMNS, 1};
const Table<VolumeContent> sequentialContents{"AF.Vol.Segments", 3, CONTENT_COLUMNS, 1};
const Table<VolumeContent> partialContents{"AF.Vol.Partial.Bitfiles", 3, CONTENT_COLUMNS};

#define DAMAGED_COLUMNS                                                                                                \
    {                                                                                                                  \
        &DamagedCopy::server, &DamagedCopy::id, &DamagedCopy::pool                                                     \
    }
const Table<DamagedCopy> damagedDiskCopies{"DF.Damaged", 3, DAMAGED_COLUMNS};
const Table<DamagedCopy> damagedSequentialCopies{"AF.Damaged", 3, DAMAGED_COLUMNS};

const Table<SequentialBitfile> sequentialBitfiles{
    "AF.Bitfiles",
    3,
    {&SequentialBitfile::server, &SequentialBitfile::id, &SequentialBitfile::pool, &SequentialBitfile::node,
     &SequentialBitfile::group, &SequentialBitfile::format, &SequentialBitfile::size, &SequentialBitfile::segments,
     &SequentialBitfile::created},
    1};

const Table<SequentialCluster> sequentialClusters{"AF.Clusters",
                                                  4,
                                                  {&SequentialCluster::pool, &SequentialCluster::server,
                                                   &SequentialCluster::node, &SequentialCluster::group,
                                                   &SequentialCluster::files, &SequentialCluster::bytes,
                                                   &SequentialCluster::lastVolume, &SequentialCluster::logicalBytes},
                                                  2};

const Table<VolumeCluster> volumeClusters{"AF.Vol.Clusters",
                                          4,
                                          {&VolumeCluster::volume, &VolumeCluster::server, &VolumeCluster::node,
                                           &VolumeCluster::group, &VolumeCluster::pool, &VolumeCluster::bytes}};

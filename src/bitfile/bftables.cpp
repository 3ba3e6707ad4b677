// The tables of bitfiles. The order of their columns is fixed: stored.
#include "bitfile/bftables.h"

static constexpr std::uint32_t thisServer = 0;

const Table<AggregatedFile> aggregatedFiles{
    "BF.Aggregated.Bitfiles",
    3,
    {thisServer, &AggregatedFile::file, &AggregatedFile::aggregate, &AggregatedFile::offset, &AggregatedFile::length}};

const Table<AggregateMember> aggregateMembers{
    "BF.Super.Bitfiles", 3, {thisServer, &AggregateMember::aggregate, &AggregateMember::file}};

const Table<Aggregate> aggregates{
    "BF.Aggregate.Attributes",
    2,
    {thisServer, &Aggregate::id, &Aggregate::size, &Aggregate::logicalSize, &Aggregate::files}};

const Table<DiskBitfile> diskBitfiles{"DF.Bitfiles",
                                      3,
                                      {thisServer, &DiskBitfile::id, &DiskBitfile::pool, &DiskBitfile::node,
                                       &DiskBitfile::group, &DiskBitfile::kind, &DiskBitfile::format,
                                       &DiskBitfile::size, &DiskBitfile::storedSize, &DiskBitfile::segments,
                                       &DiskBitfile::lastRetrieve, &DiskBitfile::deleted, &DiskBitfile::writtenAs},
                                      1};

const Table<DiskCluster> diskClusters{"DF.Clusters",
                                      4,
                                      {&DiskCluster::pool, thisServer, &DiskCluster::node, &DiskCluster::group,
                                       &DiskCluster::files, &DiskCluster::bytes, &DiskCluster::logicalBytes},
                                      2};

const Table<MigrationCandidate> migrationCandidates{"DF.MigrCandidates",
                                                    5,
                                                    {&MigrationCandidate::pool, &MigrationCandidate::bytes, thisServer,
                                                     &MigrationCandidate::node, &MigrationCandidate::group},
                                                    1};

const Table<MigrationBitfile> migrationBitfiles{
    "DF.MigrBitfiles",
    5,
    {&MigrationBitfile::pool, thisServer, &MigrationBitfile::node, &MigrationBitfile::group, &MigrationBitfile::id},
    4};

const Table<CachedBitfile> cachedBitfiles{
    "DF.CachedBitfiles",
    4,
    {&CachedBitfile::pool, &CachedBitfile::rank, thisServer, &CachedBitfile::id, &CachedBitfile::size},
    1};

#define SEGMENT_COLUMNS                                                                                                \
    {                                                                                                                  \
        &BitfileSegment::pool, thisServer, &BitfileSegment::id, &BitfileSegment::number, &BitfileSegment::volume,      \
            &BitfileSegment::start, &BitfileSegment::offset, &BitfileSegment::size                                     \
    }
const Table<BitfileSegment> diskFileSegments{"DF.Segments", 4, SEGMENT_COLUMNS, 2};
const Table<BitfileSegment> sequentialFileSegments{"AF.Segments", 4, SEGMENT_COLUMNS, 2};

#define CONTENT_COLUMNS                                                                                                \
    {                                                                                                                  \
        &VolumeContent::volume, &VolumeContent::start, &VolumeContent::offset, &VolumeContent::pool, thisServer,       \
            &VolumeContent::id, &VolumeContent::number                                                                 \
    }
const Table<VolumeContent> diskContents{"DF.Vol.Contents", 3, CONTENT_COLUMNS, 1};
const Table<VolumeContent> sequentialContents{"AF.Vol.Segments", 3, CONTENT_COLUMNS, 1};
const Table<VolumeContent> partialContents{"AF.Vol.Partial.Bitfiles", 3, CONTENT_COLUMNS};

#define DAMAGED_COLUMNS                                                                                                \
    {                                                                                                                  \
        thisServer, &DamagedCopy::id, &DamagedCopy::pool                                                               \
    }
const Table<DamagedCopy> damagedDiskCopies{"DF.Damaged", 3, DAMAGED_COLUMNS};
const Table<DamagedCopy> damagedSequentialCopies{"AF.Damaged", 3, DAMAGED_COLUMNS};

const Table<SequentialBitfile> sequentialBitfiles{
    "AF.Bitfiles",
    3,
    {thisServer, &SequentialBitfile::id, &SequentialBitfile::pool, &SequentialBitfile::node, &SequentialBitfile::group,
     &SequentialBitfile::format, &SequentialBitfile::size, &SequentialBitfile::segments, &SequentialBitfile::created,
     &SequentialBitfile::writtenAs},
    1};

const Table<SequentialCluster> sequentialClusters{"AF.Clusters",
                                                  4,
                                                  {&SequentialCluster::pool, thisServer, &SequentialCluster::node,
                                                   &SequentialCluster::group, &SequentialCluster::files,
                                                   &SequentialCluster::bytes, &SequentialCluster::lastVolume,
                                                   &SequentialCluster::logicalBytes},
                                                  2};

const Table<VolumeCluster> volumeClusters{"AF.Vol.Clusters",
                                          4,
                                          {&VolumeCluster::volume, thisServer, &VolumeCluster::node,
                                           &VolumeCluster::group, &VolumeCluster::pool, &VolumeCluster::bytes}};

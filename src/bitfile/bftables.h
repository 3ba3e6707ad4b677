// The rows of bitfiles.
#pragma once

#include <cstdint>
#include <optional>

#include "db/table.h"
#include "kernel/date.h"

// ---- Aggregates ----------------------------------------------------------------------------------------------------

struct AggregatedFile {                    // an object's place in an aggregate; an object can be in several
    std::uint64_t file = 0, aggregate = 0; // the key
    std::uint64_t offset = 0, length = 0;  // length 0: the object's data is lost
};
extern const Table<AggregatedFile> aggregatedFiles;

struct AggregateMember { // the same relation, with the aggregate first in the key
    std::uint64_t aggregate = 0, file = 0;
};
extern const Table<AggregateMember> aggregateMembers;

struct Aggregate {
    std::uint64_t id = 0;
    std::uint64_t size = 0, logicalSize = 0; // logicalSize: without deleted objects
    std::uint32_t files = 0;                 // without deleted objects
};
extern const Table<Aggregate> aggregates;

// ---- Copies in all pools --------------------------------------------------------------------------------------------

struct BitfileSegment {    // a part of a copy, on one volume
    std::int32_t pool = 0; // the key: the fields up to `number`
    std::uint64_t id = 0;
    std::uint32_t number = 0;
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0;
};
extern const Table<BitfileSegment> diskFileSegments, sequentialFileSegments;

struct VolumeContent { // a segment, with its place on the volume as the key
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::int32_t pool = 0;
    std::uint64_t id = 0;
    std::uint32_t number = 0;
};
extern const Table<VolumeContent> diskContents, sequentialContents;
extern const Table<VolumeContent> partialContents; // as sequentialContents, only for copies with several segments

struct DamagedCopy {
    std::uint64_t id = 0;
    std::int32_t pool = 0;
};
extern const Table<DamagedCopy> damagedDiskCopies, damagedSequentialCopies;

// ---- Copies in disk pools ------------------------------------------------------------------------------------------

enum class DiskCopy : std::uint16_t { primary = 1, cached = 2 }; // fixed: stored

struct DiskBitfile {
    std::uint64_t id = 0; // the key: the fields up to `pool`
    std::int32_t pool = 0;
    std::uint32_t node = 0;
    std::uint32_t group = 0; // see imGroupOf
    DiskCopy kind = DiskCopy::primary;
    std::uint16_t format = 0;               // SsFormat
    std::uint64_t size = 0, storedSize = 0; // storedSize: space on the volumes
    std::uint32_t segments = 0;
    Date lastRetrieve{};
    std::optional<std::uint32_t> deleted{};   // 1: waits for shredding
    std::optional<std::uint64_t> writtenAs{}; // see SsStored
};
extern const Table<DiskBitfile> diskBitfiles;

struct DiskCluster {       // a pool's data of one node and group
    std::int32_t pool = 0; // the key: the fields up to `group`
    std::uint32_t node = 0, group = 0;
    std::uint32_t files = 0;
    std::uint64_t bytes = 0;
    std::optional<std::uint64_t> logicalBytes{}; // without deleted files; null: the same as `bytes`
};
extern const Table<DiskCluster> diskClusters;

struct MigrationCandidate { // the clusters of disk pools, by size
    std::int32_t pool = 0;
    std::uint64_t bytes = 0;
    std::uint32_t node = 0, group = 0;
};
extern const Table<MigrationCandidate> migrationCandidates;

struct MigrationBitfile { // the primary copies of each cluster
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    std::uint64_t id = 0;
};
extern const Table<MigrationBitfile> migrationBitfiles;

struct CachedBitfile { // cached copies, in the order in which they are deleted
    std::int32_t pool = 0;
    std::uint32_t rank = 0;
    std::uint64_t id = 0;
    std::uint64_t size = 0;
};
extern const Table<CachedBitfile> cachedBitfiles;

// ---- Copies in sequential pools -------------------------------------------------------------------------------------

struct SequentialBitfile {
    std::uint64_t id = 0; // the key: the fields up to `pool`
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    std::uint32_t format = 0; // SsFormat
    std::uint64_t size = 0;
    std::uint32_t segments = 0;
    Date created{};
    std::optional<std::uint64_t> writtenAs{}; // see SsStored
};
extern const Table<SequentialBitfile> sequentialBitfiles;

struct SequentialCluster { // as DiskCluster
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    std::uint32_t files = 0;
    std::uint64_t bytes = 0;
    std::uint32_t lastVolume = 0; // the volume written last for the cluster; 0: the cluster's data on it is gone
    std::optional<std::uint64_t> logicalBytes{};
};
extern const Table<SequentialCluster> sequentialClusters;

struct VolumeCluster { // a cluster's data on one volume
    std::uint32_t volume = 0, node = 0, group = 0;
    std::int32_t pool = 0;
    std::uint64_t bytes = 0;
};
extern const Table<VolumeCluster> volumeClusters;

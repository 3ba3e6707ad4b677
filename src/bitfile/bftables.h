// The rows of bitfiles. Where a table is kept for both strategies, the disk pools' one begins with "DF", the sequential
// pools' one with "AF".
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "kernel/date.h"

// ---- Aggregates ----------------------------------------------------------------------------------------------------

struct AggregatedFile { // where an object lies in an aggregate; after reclamations it can be in several
    std::uint64_t file = 0, aggregate = 0; // the key
    std::uint64_t offset = 0, length = 0;  // a length of 0: this aggregate has it no longer
};
extern const Table<AggregatedFile> aggregatedFiles;

struct AggregateMember { // the same, found by the aggregate
    std::uint64_t aggregate = 0, file = 0;
};
extern const Table<AggregateMember> aggregateMembers;

struct Aggregate {
    std::uint64_t id = 0;
    std::uint64_t size = 0, logicalSize = 0; // of all that was put into it, and of what is not deleted
    std::uint32_t files = 0;                 // that are not deleted
};
extern const Table<Aggregate> aggregates;

// ---- Copies in all pools --------------------------------------------------------------------------------------------

struct BitfileSegment {    // a part of a copy on one volume
    std::int32_t pool = 0; // the key, up to the number
    std::uint64_t id = 0;
    std::uint32_t number = 0; // from 0
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0;
};
extern const Table<BitfileSegment> diskFileSegments, sequentialFileSegments;

struct VolumeContent { // the same, found by its place
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::int32_t pool = 0;
    std::uint64_t id = 0;
    std::uint32_t number = 0;
};
extern const Table<VolumeContent> diskContents, sequentialContents;
extern const Table<VolumeContent> partialContents; // of sequential volumes: the bitfiles that go on elsewhere

struct DamagedCopy { // cannot be read; another one may
    std::uint64_t id = 0;
    std::int32_t pool = 0;
};
extern const Table<DamagedCopy> damagedDiskCopies, damagedSequentialCopies;

// ---- Copies in disk pools ------------------------------------------------------------------------------------------

enum class DiskCopy : std::uint16_t { primary = 1, cached = 2 }; // fixed: stored

struct DiskBitfile {
    std::uint64_t id = 0; // the key, up to the pool
    std::int32_t pool = 0;
    std::uint32_t node = 0;
    std::uint32_t group = 0; // see BfNewObject
    DiskCopy kind = DiskCopy::primary;
    std::uint16_t format = 0;               // SsFormat
    std::uint64_t size = 0, storedSize = 0; // of the data, and of what it takes
    std::uint32_t segments = 0;
    Date lastRetrieve{};
    std::optional<std::uint32_t> deleted{};   // 1: waits for its shredding
    std::optional<std::uint64_t> writtenAs{}; // see SsStored
};
extern const Table<DiskBitfile> diskBitfiles;

struct DiskCluster {       // all that a pool has of one node and group
    std::int32_t pool = 0; // the key, up to the group
    std::uint32_t node = 0, group = 0;
    std::uint32_t files = 0;
    std::uint64_t bytes = 0;
    std::optional<std::uint64_t> logicalBytes{}; // without deleted files; null as `bytes`
};
extern const Table<DiskCluster> diskClusters;

struct MigrationCandidate { // the same clusters, by their size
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

struct CachedBitfile { // in the order in which they give way
    std::int32_t pool = 0;
    std::uint32_t rank = 0;
    std::uint64_t id = 0;
    std::uint64_t size = 0;
};
extern const Table<CachedBitfile> cachedBitfiles;

// ---- Copies in sequential pools -------------------------------------------------------------------------------------

struct SequentialBitfile {
    std::uint64_t id = 0; // the key, up to the pool
    std::int32_t pool = 0;
    std::uint32_t node = 0, group = 0;
    std::uint32_t format = 0; // SsFormat
    std::uint64_t size = 0;   // of the data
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
    std::uint32_t lastVolume = 0; // that was written for it; 0: nothing of it is there any more
    std::optional<std::uint64_t> logicalBytes{};
};
extern const Table<SequentialCluster> sequentialClusters;

struct VolumeCluster { // what a volume has of a cluster
    std::uint32_t volume = 0, node = 0, group = 0;
    std::int32_t pool = 0;
    std::uint64_t bytes = 0;
};
extern const Table<VolumeCluster> volumeClusters;

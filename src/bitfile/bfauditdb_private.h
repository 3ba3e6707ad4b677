// The parts of the audit of stored files, in the order in which they build on each other: see bfAudit.
#pragma once

#include <functional>
#include <unordered_set>

#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "db/audittables.h"
#include "storage/ssaudit.h"

// That an object has no data any more in this pool; nothing when the inventory does not have it.
void bfAuditTellLost(const AuditTables& tables, std::uint64_t id, std::int32_t pool);
void bfAuditServers(AuditControl& control, AuditTables& tables);
using RemoveCopies = std::function<void(std::uint64_t id)>; // of a bitfile, in all pools
void bfAuditAggregates(AuditControl& control, AuditTables& tables, AuditOwners& owners,
                       const RemoveCopies& removeCopies);
void bfAuditCollocation(AuditControl& control, AuditTables& tables);
void dfAuditShredList(AuditControl& control, AuditTables& tables); // whether all that waits for it is on the list

template <typename Row> struct FileTables { // of the pools of one strategy
    Strategy strategy;
    const Table<Row>& files;
    const Table<BitfileSegment>& segments;
    const Table<VolumeContent>& contents;
    const Table<DamagedCopy>& damaged;
};

template <typename Row> class FileAudit
{
public:
    FileAudit(AuditControl& control, AuditTables& tables, AuditOwners& owners, const FileTables<Row>& in)
        : control(control), tables(tables), owners(owners), in(in)
    {
    }
    void restore();       // rows of files and their segments, from each other
    void checkFiles();    // each with its segments
    void checkClusters(); // what the pools say they have, when the aggregates are in order
    void checkReferences();
    void removeRows(const Row& row); // all of a copy's

private:
    struct File {
        Row row;
        std::vector<BitfileSegment> segments;
    };
    void removeSegment(const BitfileSegment& segment);
    bool isExpected(std::int32_t pool, std::uint64_t id, std::uint32_t number);
    bool isThere(const BitfileSegment& segment);
    void checkSegmentRow(const BitfileSegment& segment);
    void checkPlace(const VolumeContent& row);
    void restoreFile(const std::vector<BitfileSegment>& segments);
    void checkFile(const Row& row);
    bool isNeeded(const File& file);
    bool correctFormat(File& file);
    void correctSizes(File& file);
    void checkNumbers(File& file);
    bool checkSegment(const File& file, const BitfileSegment& segment);
    void correctValues(const File& file);
    void correctCluster(Row& row, const std::vector<BitfileSegment>& segments);
    void mark(const File& file);
    void tellObjects(const Row& row);

    AuditControl& control;
    AuditTables& tables;
    AuditOwners& owners;
    const FileTables<Row> in;
};

using DiskFileAudit = FileAudit<DiskBitfile>;
template <> void DiskFileAudit::checkClusters();
template <> void DiskFileAudit::checkReferences();
template <> void DiskFileAudit::correctCluster(DiskBitfile& row, const std::vector<BitfileSegment>& segments);

using SequentialFileAudit = FileAudit<SequentialBitfile>;
template <> void SequentialFileAudit::checkClusters();
template <> void SequentialFileAudit::checkReferences();
template <>
void SequentialFileAudit::correctCluster(SequentialBitfile& row, const std::vector<BitfileSegment>& segments);
// Segments that their volumes do not have where the rows of files say, but in another place.
void afRestoreSegments(AuditControl& control, AuditTables& tables);
// How far volumes have copies, of volumes and pools that are gone.
void afAuditBackupOptimization(AuditControl& control, AuditTables& tables);

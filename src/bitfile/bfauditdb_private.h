// The steps of the audit of stored files.
#pragma once

#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "db/audittables.h"
#include "storage/ssaudit.h"

// Reports that an object has lost its data in this pool, unless the inventory does not have the object.
void bfAuditTellLost(const AuditTables& tables, std::uint64_t id, std::int32_t pool);
void bfAuditServers(AuditControl& control, AuditTables& tables);
void bfAuditCollocation(AuditControl& control, AuditTables& tables);
void dfAuditShredList(AuditControl& control, AuditTables& tables);

// Places of files that their aggregate does not list, by aggregate.
using BfUnlisted = std::map<std::uint64_t, std::vector<AggregatedFile>>;

template <typename Row> struct FileTables { // the tables for either disk pools or sequential pools
    Strategy strategy;
    const Table<Row>& files;
    const Table<BitfileSegment>& segments;
    const Table<VolumeContent>& contents;
    const Table<DamagedCopy>& damaged;
};

template <typename Row> class FileAudit
{
public:
    FileAudit(AuditControl& control, AuditTables& tables, AuditOwners& owners, const BfUnlisted& unlisted,
              const FileTables<Row>& in)
        : control(control), tables(tables), owners(owners), unlisted(unlisted), in(in)
    {
    }
    void restore(); // restores rows of files and of segments from each other
    void checkFiles();
    void checkClusters(); // checks the pools' totals; aggregates must be correct already
    void checkReferences();
    void removeRows(const Row& row);

private:
    struct File {
        Row row;
        std::vector<BitfileSegment> segments;
    };
    bool findCluster(Row& row);
    void removeSegment(const BitfileSegment& segment);
    bool isExpected(std::int32_t pool, std::uint64_t id, std::uint32_t number);
    bool isThere(const BitfileSegment& segment);
    void checkSegmentRow(const BitfileSegment& segment);
    void checkPlace(const VolumeContent& row);
    void restoreFile(const std::vector<BitfileSegment>& segments);
    void checkFile(const Row& row);
    bool isNeeded(const Row& row);
    bool correctFormat(File& file);
    void correctSizes(File& file);
    bool checkNumbers(File& file);
    bool checkSegment(const File& file, const BitfileSegment& segment);
    void correctValues(const File& file);
    void correctCluster(Row& row, const std::vector<BitfileSegment>& segments);
    bool tellDamage(const File& file);

    AuditControl& control;
    AuditTables& tables;
    AuditOwners& owners;
    const BfUnlisted& unlisted;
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
// Restores missing rows of segments on sequential volumes.
void afRestoreSegments(AuditControl& control, AuditTables& tables);
// Audits the rows that note how far each volume is backed up.
void afAuditBackupOptimization(AuditControl& control, AuditTables& tables);

// Logs, repeats and undoes changes of b-trees' nodes.
#pragma once

#include "db/tbtree.h"

// Each routine logs the caller's next change of an exclusively latched node. `txn` is null for a temporary table.
void tbLogRow(DbTxnDesc* txn, DbObjDesc& table, BufPage& page, DbAction action, int index, const TbRecord& row,
              const DbLogRecord* undone);
void tbLogRecords(DbTxnDesc* txn, BufPage& page, DbAction action, int first, std::span<const TbRecord> records,
                  const DbLogRecord* undone = nullptr);
void tbLogPartition(DbTxnDesc* txn, BufPage& page, DbAction action, TbBytes key, const DbLogRecord* undone = nullptr);
void tbLogLevel(DbTxnDesc* txn, BufPage& page, std::uint8_t after, const DbLogRecord* undone = nullptr);
void tbLogSibling(DbTxnDesc* txn, BufPage& page, DbAction action, PageAddr after, const DbLogRecord* undone = nullptr);

struct TbLoggedRow { // the content of a row's log record
    explicit TbLoggedRow(const DbLogRecord& record);
    TbRecord stored() const { return {key.subspan(partition), data}; }

    std::string_view name;
    int index;
    PageAddr root, leaf; // the row may have moved to another leaf since
    std::size_t partition;
    std::uint8_t columns;
    TbBytes key, data; // the whole key, and the columns after it
};
std::shared_ptr<DbObjDesc> tbTableOf(const TbLoggedRow& row);
// Latches a table's leaf by its address. Throws DbPageLost when the page is no longer a leaf of the table.
BufPage tbLatchFormerLeaf(std::string_view table, PageAddr leaf, BufMode mode);

// How logged changes of b-trees are repeated, undone and described.
void tbRedoRow(const DbLogRecord& record, std::byte* page);
void tbRedoRecords(const DbLogRecord& record, std::byte* page);
void tbRedoPartition(const DbLogRecord& record, std::byte* page);
void tbRedoLevel(const DbLogRecord& record, std::byte* page);
void tbRedoSibling(const DbLogRecord& record, std::byte* page);
void tbRedoAddColumns(const DbLogRecord& record, std::byte* page);
void tbUndoRow(DbTxnDesc& txn, const DbLogRecord& record);
void tbUndoRecords(DbTxnDesc& txn, const DbLogRecord& record);
void tbUndoPartition(DbTxnDesc& txn, const DbLogRecord& record);
void tbUndoLevel(DbTxnDesc& txn, const DbLogRecord& record);
void tbUndoSibling(DbTxnDesc& txn, const DbLogRecord& record);
std::string tbDescribeRow(const DbLogRecord& record);
std::string tbDescribeRecords(const DbLogRecord& record);
std::string tbDescribePartition(const DbLogRecord& record);
std::string tbDescribeLevel(const DbLogRecord& record);
std::string tbDescribeSibling(const DbLogRecord& record);
std::string tbDescribeAddColumns(const DbLogRecord& record);

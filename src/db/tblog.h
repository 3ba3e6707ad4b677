// Log records of b-trees: what a change of a node looks like in the log, and how it is done again or taken back.
// Changes of temporary tables go through the same routines and are not logged.
#pragma once

#include "db/tbtree.h"

// Each logs what the caller is about to do to an exclusively latched node; the transaction is null for a temporary
// table.
void tbLogRow(dbTxnDesc* txn, dbObjDesc& table, bufPage& page, DbAction action, int index, const TbRecord& row,
              const DbLogRecord* undone);
void tbLogRecords(dbTxnDesc* txn, bufPage& page, DbAction action, int first, std::span<const TbRecord> records,
                  const DbLogRecord* undone = nullptr);
void tbLogPartition(dbTxnDesc* txn, bufPage& page, DbAction action, TbBytes key, const DbLogRecord* undone = nullptr);
void tbLogLevel(dbTxnDesc* txn, bufPage& page, std::uint8_t after, const DbLogRecord* undone = nullptr);
void tbLogSibling(dbTxnDesc* txn, bufPage& page, DbAction action, PageAddr after, const DbLogRecord* undone = nullptr);

struct TbLoggedRow { // what the record of a row tells
    explicit TbLoggedRow(const DbLogRecord& record);
    TbRecord stored() const { return {key.subspan(partition), data}; }

    std::string_view name;
    int index;
    PageAddr root, leaf; // the leaf may have changed since
    std::size_t partition;
    std::uint8_t columns;
    TbBytes key, data; // the key whole
};
std::shared_ptr<dbObjDesc> tbTableOf(const TbLoggedRow& row); // at a restart from its root
// For a recovery that lacks the way there. Throws DbPageLost when it is none of the table any more.
bufPage tbLatchFormerLeaf(std::string_view table, PageAddr leaf, BufMode mode);

// The rows of the table of actions.
void tbRedoRow(const DbLogRecord& record, std::byte* page);
void tbRedoRecords(const DbLogRecord& record, std::byte* page);
void tbRedoPartition(const DbLogRecord& record, std::byte* page);
void tbRedoLevel(const DbLogRecord& record, std::byte* page);
void tbRedoSibling(const DbLogRecord& record, std::byte* page);
void tbRedoAddColumns(const DbLogRecord& record, std::byte* page);
void tbUndoRow(dbTxnDesc& txn, const DbLogRecord& record);
void tbUndoRecords(dbTxnDesc& txn, const DbLogRecord& record);
void tbUndoPartition(dbTxnDesc& txn, const DbLogRecord& record);
void tbUndoLevel(dbTxnDesc& txn, const DbLogRecord& record);
void tbUndoSibling(dbTxnDesc& txn, const DbLogRecord& record);
std::string tbDescribeRow(const DbLogRecord& record);
std::string tbDescribeRecords(const DbLogRecord& record);
std::string tbDescribePartition(const DbLogRecord& record);
std::string tbDescribeLevel(const DbLogRecord& record);
std::string tbDescribeSibling(const DbLogRecord& record);
std::string tbDescribeAddColumns(const DbLogRecord& record);

// Undoes changes of rows at a restart, in batches. After an interruption the next restart repeats the whole batch.
#pragma once

#include <exception>
#include <map>
#include <memory>
#include <vector>

#include "db/db_private.h"

struct TbLoggedRow;

class TbUndoBatch
{
public:
    void add(DbTxnDesc& txn, const DbLogRecord& record);
    bool isFull() const;
    void close(); // notes where each transaction's undo continues after the batch
    void takeBack();

private:
    struct Row {
        DbTxnDesc* txn;
        DbObjDesc* table;
        PageAddr leaf; // the changed leaf
        bool wasThere;
        std::uint32_t hash, at;
        std::uint16_t keySize, dataSize;
    };
    using Rows = std::span<const Row* const>;
    struct Places {
        LogLsn newest, next;
    };
    std::span<const std::byte> keyOf(const Row& row) const { return std::span(bytes).subspan(row.at, row.keySize); }
    std::span<const std::byte> dataOf(const Row& row) const
    {
        return std::span(bytes).subspan(row.at + row.keySize, row.dataSize);
    }
    DbObjDesc& tableOf(const TbLoggedRow& row);
    void readAhead(PageAddr leaf);
    void keepOldest();
    std::vector<const Row*> byLeaf() const;
    DbLogRecord compensationFor(const Row& row) const;
    BufPage latchLeaf(const Row& row) const;
    std::size_t removeFromLeaf(Rows wanted);
    std::size_t putIntoLeaf(Rows wanted);

    std::map<PageAddr, std::shared_ptr<DbObjDesc>> tables; // by the addresses of their roots
    std::map<DbTxnDesc*, Places> txns;
    std::vector<Row> rows; // newest change first
    std::vector<std::byte> bytes;
    std::vector<PageAddr> leaves; // to be read ahead
    std::size_t leavesRead = 0;
};

class TbUndo
{
public:
    TbUndo() = default;
    ~TbUndo();
    TbUndo(const TbUndo&) = delete;
    TbUndo& operator=(const TbUndo&) = delete;

    // Adds a logged change; the newest must come first. False: this is no change of a row, and the caller must undo it.
    [[nodiscard]] bool add(DbTxnDesc& txn, const DbLogRecord& record);
    void finish(); // returns when all added changes are undone

private:
    void begin();
    void await();

    TbUndoBatch collected, underway;
    int thread = -1;
    std::exception_ptr failure;
};

// Rows that a restart takes back. What counts of each is how it was before all of these changes; so none has to come
// before another, and they are put right leaf by leaf, many with one look. A thread does that while the next ones are
// read from the log.
//
// The log says meanwhile that the newest change of such a batch is still to be taken back. A restart that is cut off
// therefore begins with all of the batch again, and leaves alone what it finds as it must be.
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
    void add(dbTxnDesc& txn, const DbLogRecord& record);
    bool isFull() const;
    void close(); // each transaction goes on with the change that is its newest now
    void takeBack();

private:
    struct Row {
        dbTxnDesc* txn;
        dbObjDesc* table;
        PageAddr leaf; // that was changed; most likely the key still belongs there
        bool wasThere;
        std::uint32_t hash, at;
        std::uint16_t keySize, dataSize;
    };
    using Rows = std::span<const Row* const>;
    struct Places { // in a transaction's log
        logLsn newest, next;
    };
    std::span<const std::byte> keyOf(const Row& row) const { return std::span(bytes).subspan(row.at, row.keySize); }
    std::span<const std::byte> dataOf(const Row& row) const
    {
        return std::span(bytes).subspan(row.at + row.keySize, row.dataSize);
    }
    dbObjDesc& tableOf(const TbLoggedRow& row);
    void readAhead(PageAddr leaf);
    void keepOldest();
    std::vector<const Row*> byLeaf() const;
    DbLogRecord undoneBy(const Row& row) const;
    bufPage latchLeaf(const Row& row) const;
    std::size_t removeFromLeaf(Rows wanted);
    std::size_t putIntoLeaf(Rows wanted);

    std::map<PageAddr, std::shared_ptr<dbObjDesc>> tables; // by their roots
    std::map<dbTxnDesc*, Places> txns;
    std::vector<Row> rows; // the newest change first
    std::vector<std::byte> bytes;
    std::vector<PageAddr> leaves; // that will be needed
    std::size_t leavesRead = 0;   // and were asked for
};

class TbUndo
{
public:
    TbUndo() = default;
    ~TbUndo();
    TbUndo(const TbUndo&) = delete;
    TbUndo& operator=(const TbUndo&) = delete;

    // The newest change comes first. False: it is none of a row, or its turn matters.
    [[nodiscard]] bool add(dbTxnDesc& txn, const DbLogRecord& record);
    void finish(); // all that was added has been taken back

private:
    void begin();
    void await();

    TbUndoBatch collected, underway;
    int thread = -1; // that works on it
    std::exception_ptr failure;
};

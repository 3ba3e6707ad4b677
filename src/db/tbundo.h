// Rows that a restart takes back. What counts of each is how it was before all of these changes; so none has to come
// before another, and they are put right leaf by leaf, many with one look.
//
// The log says meanwhile that the newest of the changes is still to be taken back. A restart that is cut off therefore
// begins with all of them again, and leaves alone what it finds as it must be.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "db/db_private.h"

struct TbLoggedRow;

class TbUndo
{
public:
    // Keeps the change for the next run; the newest comes first. False: it is none of a row, or its turn matters.
    [[nodiscard]] bool add(dbTxnDesc& txn, const DbLogRecord& record);
    bool isFull() const;
    // Takes back what was added. Each transaction's undoNextLsn is the newest change that was not.
    void run();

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
    std::span<const std::byte> keyOf(const Row& row) const { return std::span(bytes).subspan(row.at, row.keySize); }
    std::span<const std::byte> dataOf(const Row& row) const
    {
        return std::span(bytes).subspan(row.at + row.keySize, row.dataSize);
    }
    dbObjDesc& tableOf(const TbLoggedRow& row);
    void keepOldest();
    std::vector<const Row*> byLeaf() const;
    DbLogRecord undoneBy(const Row& row) const;
    std::size_t removeFromLeaf(Rows wanted);
    std::size_t putIntoLeaf(Rows wanted);

    std::map<PageAddr, std::shared_ptr<dbObjDesc>> tables; // by their roots
    std::map<dbTxnDesc*, logLsn> txns;                     // and the newest change of each
    std::vector<Row> rows;
    std::vector<std::byte> bytes;                          // theirs
};

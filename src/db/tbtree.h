// B-trees of rows. A tree's root keeps its page. Many threads insert, delete and read at once: everybody holds the
// object's latch shared and couples page latches from the root down; only the joining of nearly empty nodes takes the
// object alone.
#pragma once

#include <cstdint>
#include <vector>

#include "db/db_private.h"
#include "db/tbnode.h"
#include "output/statistics.h"

enum TbTreeRc { treeOk = 0, treeExists = 1, treeNotFound = 2, treeNoDbSpace = 4, treeNoLogSpace = 5 };

// The transaction is null for temporary tables only. Undone: the log record that this takes back; then only the key's
// state at that time counts, and it cannot fail for want of space.
[[nodiscard]] TbTreeRc tbTreeInsert(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, TbBytes data,
                                    const DbLogRecord* undone = nullptr);
[[nodiscard]] TbTreeRc tbTreeDelete(dbTxnDesc* txn, dbObjDesc& table, TbBytes key,
                                    std::vector<std::byte>* removed = nullptr, const DbLogRecord* undone = nullptr);
// Replaces the row's other columns by what the routine makes of them. It is called while nobody else can change the
// row, perhaps more than once.
using TbReplacement = std::function<void(TbBytes old, std::vector<std::byte>& data)>;
struct TbUndoneUpdate { // its two records
    const DbLogRecord &insertion, &deletion;
};
[[nodiscard]] TbTreeRc tbTreeReplace(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                                     const TbUndoneUpdate* undone = nullptr);

struct TbLimits { // of a column of the rows that a scan's reader wants, encoded; empty: there is no such limit
    int column;
    std::vector<std::byte> low, high;
};
// Where a scan is. It has its own copy of the leaf: while nobody changes that, the next row is the copy's next record,
// and needs no latch; else the key finds the place again.
struct TbPosition {
    std::vector<std::byte> key() const { return TbNode(copy.get()).fullKey(index); } // of the row, whole

    PageAddr leaf = dbNullPage;
    int index = 0;
    bufSeen seen; // when it was copied
    std::unique_ptr<std::byte[]> copy;
    int leavesPassed = 0, leavesAhead = 0; // of a scan whose next leaves are read ahead
    std::vector<TbLimits> limits{};
};
struct TbRow {
    TbBytes key() const { return TbBytes(bytes).first(keySize); }
    TbBytes data() const { return TbBytes(bytes).subspan(keySize); }
    std::vector<std::byte> bytes; // all columns, encoded
    std::size_t keySize = 0;
};
enum class TbSeek { atOrAfter, after, atOrBefore, before };
// The nearest row to a key of which the first columns are given (none: the first or the last row). "After" leaves out
// all rows that begin with these columns. A scan begins here; who wants only this row gives no position.
[[nodiscard]] TbTreeRc tbTreeSeek(dbObjDesc& table, TbBytes key, int columns, TbSeek seek, TbRow& row,
                                  TbPosition* position = nullptr);
[[nodiscard]] TbTreeRc tbTreeNext(dbObjDesc& table, TbPosition& position, TbRow& row);
[[nodiscard]] TbTreeRc tbTreePrev(dbObjDesc& table, TbPosition& position, TbRow& row);
[[nodiscard]] TbTreeRc tbTreeFind(dbObjDesc& table, TbBytes key, TbRow& row); // exactly this key

// Checks the whole tree: order, bounds, links, ownership. What is wrong goes to the stream.
struct TbTreeFigures {
    int levels = 0, faults = 0;
    std::uint64_t innerNodes = 0, emptyLeaves = 0, rows = 0;
    Statistics recordsOfLeaf, recordsOfInner, leafFill, innerFill, rowLength, keyLength; // a fill is between 0 and 1
    std::vector<PageAddr> pages;                                                         // all that belong to it
};
[[nodiscard]] TbTreeFigures tbVerifyTree(outStreamDesc* out, dbObjDesc& table);
// Checks every object, and that a page is taken exactly if it belongs to one of them. How many faults; each is told.
[[nodiscard]] int dbVerify(outStreamDesc* out);
// What that compares, by page: which ones belong to an object, and which ones the space maps call taken. A page whose
// map is lost counts as taken.
std::vector<bool> dbUsedPages(outStreamDesc* out, int& faults);
std::vector<bool> dbTakenPages(outStreamDesc* out, int& faults);
void tbDisplayNode(outStreamDesc* out, PageAddr page, bool headerOnly);

// B-trees of rows. Threads insert, delete and read at once.
#pragma once

#include <cstdint>
#include <vector>

#include "db/db_private.h"
#include "db/tbnode.h"
#include "output/statistics.h"

enum TbTreeRc { treeOk = 0, treeExists = 1, treeNotFound = 2, treeNoDbSpace = 4, treeNoLogSpace = 5 };

// The transaction is null for temporary tables only. `undone` is the log record that the change undoes, if any.
[[nodiscard]] TbTreeRc tbTreeInsert(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, TbBytes data,
                                    const DbLogRecord* undone = nullptr);
[[nodiscard]] TbTreeRc tbTreeDelete(DbTxnDesc* txn, DbObjDesc& table, TbBytes key,
                                    std::vector<std::byte>* removed = nullptr, const DbLogRecord* undone = nullptr);
// Replaces the columns after the key by the routine's result. No other thread can change the row while the routine
// runs; it may be called more than once.
using TbReplacement = std::function<void(TbBytes old, std::vector<std::byte>& data)>;
struct TbUndoneUpdate {
    const DbLogRecord &insertion, &deletion;
};
[[nodiscard]] TbTreeRc tbTreeReplace(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                                     const TbUndoneUpdate* undone = nullptr);

struct TbEncodedLimits { // limits for a column of a scan's rows, encoded; empty: no limit
    int column;
    std::vector<std::byte> low, high;
};
// The position of a scan, with a copy of the leaf.
struct TbPosition {
    std::vector<std::byte> key() const { return TbNode(copy.get()).fullKey(index); }

    PageAddr leaf = dbNullPage;
    int index = 0;
    BufSeen seen; // the leaf's state when it was copied
    std::unique_ptr<std::byte[]> copy;
    int leavesPassed = 0, leavesAhead = 0;
    std::vector<TbEncodedLimits> limits{};
};
struct TbEncodedRow {
    TbBytes key() const { return TbBytes(bytes).first(keySize); }
    TbBytes data() const { return TbBytes(bytes).subspan(keySize); }
    std::vector<std::byte> bytes; // all columns, encoded
    std::size_t keySize = 0;
};
enum class TbSeek { atOrAfter, after, atOrBefore, before };
// Finds the row nearest to a key, of which the first columns are given (none: the first or the last row). `after` and
// `before` skip all rows that begin with these columns. With `position` this begins a scan.
[[nodiscard]] TbTreeRc tbTreeSeek(DbObjDesc& table, TbBytes key, int columns, TbSeek seek, TbEncodedRow& row,
                                  TbPosition* position = nullptr);
[[nodiscard]] TbTreeRc tbTreeNext(DbObjDesc& table, TbPosition& position, TbEncodedRow& row);
[[nodiscard]] TbTreeRc tbTreePrev(DbObjDesc& table, TbPosition& position, TbEncodedRow& row);
[[nodiscard]] TbTreeRc tbTreeFind(DbObjDesc& table, TbBytes key, TbEncodedRow& row);

struct TbTreeFigures {
    int levels = 0, faults = 0;
    std::uint64_t innerNodes = 0, emptyLeaves = 0, rows = 0;
    Statistics recordsOfLeaf, recordsOfInner, leafFill, innerFill, rowLength, keyLength; // fill is between 0 and 1
    std::vector<PageAddr> pages;
};
// Checks a table's tree, and writes its faults to the stream.
[[nodiscard]] TbTreeFigures tbVerifyTree(OutStreamDesc* out, DbObjDesc& table);
// Checks every object and the space maps. Returns the number of faults.
[[nodiscard]] int dbVerify(OutStreamDesc* out);
// The pages in use, and those that the space maps show as taken.
std::vector<bool> dbUsedPages(OutStreamDesc* out, int& faults);
std::vector<bool> dbTakenPages(OutStreamDesc* out, int& faults);
void tbDisplayNode(OutStreamDesc* out, PageAddr page);

// Taking back many rows at once: by their key, wherever they are by now, and at a restart only.
#include "db/tbundo.h"

#include <algorithm>
#include <bit>

#include "db/tbcol.h"
#include "db/tblog.h"
#include "db/tbsplit.h"
#include "output/check.h"
#include "output/outmsg.h"

static constexpr std::size_t mostRows = 256 * 1024, mostBytes = 32 * 1024 * 1024;

bool TbUndo::isFull() const { return rows.size() == mostRows || bytes.size() >= mostBytes; }

// ---- What is to be taken back --------------------------------------------------------------------------------------

dbObjDesc& TbUndo::tableOf(const TbLoggedRow& row)
{
    std::shared_ptr<dbObjDesc>& table = tables[row.root];
    if (!table) table = tbTableOf(row);
    return *table;
}

bool TbUndo::add(dbTxnDesc& txn, const DbLogRecord& record)
{
    if ((record.action != actExtInsert && record.action != actExtDelete) || (record.flags & recTracked)) return false;
    const TbLoggedRow logged(record);
    dbObjDesc& table = tableOf(logged);
    const bool wasThere = record.action == actExtDelete;
    const TbBytes data = wasThere ? logged.data : TbBytes();
    const Row row{&txn,
                  &table,
                  record.page,
                  wasThere,
                  tbHashKey(logged.key, table.keyColumns),
                  static_cast<std::uint32_t>(bytes.size()),
                  static_cast<std::uint16_t>(logged.key.size()),
                  static_cast<std::uint16_t>(data.size())};
    bytes.insert(bytes.end(), logged.key.begin(), logged.key.end());
    bytes.insert(bytes.end(), data.begin(), data.end());
    rows.push_back(row);
    txns.emplace(&txn, record.lsn);
    return true;
}

// Of several changes of one row only the oldest counts. Rows that were not there need no such care: what is gone stays
// gone.
void TbUndo::keepOldest()
{
    if (std::none_of(rows.begin(), rows.end(), [](const Row& row) { return row.wasThere; })) return;
    struct Place {
        std::uint32_t hash, number; // of the row, from 1 on; 0: free
    };
    static constexpr std::size_t ahead = 16; // places to come, which are seldom in the cache
    std::vector<Place> places(std::bit_ceil(2 * rows.size()));
    const std::size_t mask = places.size() - 1;
    std::uint32_t kept = 0;
    const auto isSameRow = [&](const Row& a, const Row& b) {
        return a.table == b.table && tbCompareKeys(keyOf(a), keyOf(b), a.table->keyColumns) == 0;
    };
    for (std::size_t i = 0; i < rows.size(); i++) {
        const Row row = rows[i];
        if (i + ahead < rows.size()) __builtin_prefetch(&places[rows[i + ahead].hash & mask]);
        std::size_t at = row.hash & mask;
        while (places[at].number != 0 && (places[at].hash != row.hash || !isSameRow(rows[places[at].number - 1], row)))
            at = (at + 1) & mask;
        if (places[at].number == 0) places[at] = {row.hash, ++kept};
        rows[places[at].number - 1] = row;
    }
    rows.resize(kept);
}

// ---- Taking it back ------------------------------------------------------------------------------------------------

// After this compensation, the transaction's newest change is the next one to take back.
DbLogRecord TbUndo::undoneBy(const Row& row) const
{
    DbLogRecord undone;
    undone.prevLsn = txns.at(row.txn);
    return undone;
}

static bool areAlike(const auto& a, const auto& b)
{
    return a.txn == b.txn && a.table == b.table && a.leaf == b.leaf && a.wasThere == b.wasThere;
}

// The first one and those after it that are in the same leaf; how many.
std::size_t TbUndo::removeFromLeaf(Rows wanted)
{
    const Row& first = *wanted[0];
    const DbLogRecord undone = undoneBy(first);
    bufPage page = tbLatchLeaf(*first.table, keyOf(first));
    TbNode node(page.data());
    std::vector<int> found;
    std::size_t done = 0;
    for (; done < wanted.size() && areAlike(*wanted[done], first); done++) {
        const TbNode::Found place = node.search(keyOf(*wanted[done]), first.table->keyColumns);
        if (place.equal)
            found.push_back(place.index);
        else if (done > 0)
            break; // it may be in another one
    }
    std::sort(found.begin(), found.end());
    for (std::size_t end = found.size(), begin; end > 0; end = begin) {
        for (begin = end - 1; begin > 0 && found[begin - 1] + 1 == found[begin];) begin--;
        const std::vector<TbRecord> records(end - begin); // nobody needs their content any more
        tbLogRecords(first.txn, page, actIntDelete, found[begin], records, &undone);
        node.remove(found[begin], static_cast<int>(records.size()));
    }
    return done;
}

std::size_t TbUndo::putIntoLeaf(Rows wanted)
{
    const Row& first = *wanted[0];
    dbObjDesc& table = *first.table;
    const DbLogRecord undone = undoneBy(first);
    bufPage page = tbLatchLeaf(table, keyOf(first));
    TbNode node(page.data());
    std::size_t done = 0;
    for (; done < wanted.size() && areAlike(*wanted[done], first); done++) {
        const TbBytes key = keyOf(*wanted[done]), data = dataOf(*wanted[done]);
        const TbNode::Found place = node.search(key, table.keyColumns);
        const bool isInside = place.equal || (place.index > 0 && place.index < node.numRecs());
        if (done > 0 && !isInside) break;
        if (place.equal) {
            const TbRecord there = node.record(place.index);
            if (std::equal(data.begin(), data.end(), there.data.begin(), there.data.end())) continue;
            tbLogRow(first.txn, table, page, actExtDelete, place.index, there, &undone);
            node.remove(place.index);
        }
        if (!tbSharesPartition(node, key, table) || !node.fits(tbStoredKey(node, key).size(), data.size())) {
            page.release();
            KORB_CHECK(tbTreeInsert(first.txn, table, key, data, &undone) == treeOk, "TBUNDO012");
            return done + 1;
        }
        const TbBytes stored = tbStoredKey(node, key);
        if (node.numCols() < table.columns) node.setNumCols(table.columns);
        tbLogRow(first.txn, table, page, actExtInsert, place.index, {stored, data}, &undone);
        node.insert(place.index, stored, data);
    }
    return done;
}

std::vector<const TbUndo::Row*> TbUndo::byLeaf() const
{
    std::vector<std::pair<std::uint64_t, const Row*>> places; // those that leave a leaf make room for the others
    for (const Row& row : rows) places.emplace_back(std::uint64_t{row.leaf} << 1 | row.wasThere, &row);
    std::sort(places.begin(), places.end());
    std::vector<const Row*> sorted;
    for (const auto& [place, row] : places) sorted.push_back(row);
    return sorted;
}

void TbUndo::run()
{
    if (txns.empty()) return;
    keepOldest();
    const std::vector<const Row*> sorted = byLeaf();
    std::vector<PageAddr> leaves;
    for (const Row* const row : sorted)
        if (row->leaf < DBV->capacity && (leaves.empty() || leaves.back() != row->leaf)) leaves.push_back(row->leaf);
    leaves.resize(std::min<std::size_t>(leaves.size(), bufGetStats().frames / 2));
    bufPrefetch(leaves);
    for (Rows left = sorted; !left.empty();)
        left = left.subspan(left[0]->wasThere ? putIntoLeaf(left) : removeFromLeaf(left));
    for (const auto& [txn, newest] : txns)
        if (txn->undoNextLsn != 0) dbLogUndone(*txn, txn->undoNextLsn);
    txns.clear();
    tables.clear();
    rows.clear();
    bytes.clear();
}

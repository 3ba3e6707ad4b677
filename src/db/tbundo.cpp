/*
 * Takes back logged insertions and deletions of rows, collecting one batch while a thread of its
 * own undoes the one before. TbUndo::add() fills `collected`; once that is full, begin() waits for
 * the batch underway, swaps the two and lets takeBack() run. That reduces the batch to one change
 * per row, sorts the changes by leaf and makes as many as it can under one latch. Changes must be
 * added newest first, and batches are undone strictly in turn, since a row can occur in several.
 * finish() handles the last batch.
 */
#include "db/tbundo.h"

#include <algorithm>
#include <bit>

#include "db/tbcol.h"
#include "db/tblog.h"
#include "db/tbsplit.h"
#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "platform/point.h"

// ---- Changes to undo -----------------------------------------------------------------------------------------------

bool TbUndoBatch::isFull() const
{
    // Checked before a row is added, so the bytes can exceed the limit by one row. They still fit
    // the 32-bit offsets in Row::at.
    static constexpr std::size_t mostRows = 128 * 1024, mostBytes = 16 * 1024 * 1024;
    return rows.size() >= mostRows || bytes.size() >= mostBytes || (!rows.empty() && POINT("db.undo.full"));
}

// Opens a table once per batch. The map's shared pointer keeps the descriptor alive for the raw
// pointers in `rows`, until takeBack() clears both.
DbObjDesc& TbUndoBatch::tableOf(const TbLoggedRow& row)
{
    std::shared_ptr<DbObjDesc>& table = tables[row.root];
    if (!table) table = tbTableOf(row);
    return *table;
}

// Reads leaves ahead, up to a quarter of the buffer pool.
void TbUndoBatch::readAhead(PageAddr leaf)
{
    // Only immediate repetitions are dropped here; a leaf that comes back later is listed again.
    if (leaf >= DBV->capacity || (!leaves.empty() && leaves.back() == leaf)) return;
    leaves.push_back(leaf);
    if (leaves.size() < lvmMaxBatch) return;
    // Counts leaves even when they are no longer prefetched, so once the limit is reached,
    // read-ahead stays off until takeBack() resets the count.
    leavesRead += leaves.size();
    if (leavesRead < bufGetStats().frames / 4) bufPrefetch(leaves);
    leaves.clear();
}

void TbUndoBatch::add(DbTxnDesc& txn, const DbLogRecord& record)
{
    const TbLoggedRow logged(record);
    DbObjDesc& table = tableOf(logged);
    const bool wasThere = record.action == actExtDelete;
    // An insertion is undone by its key alone, so its data is not kept.
    const TbBytes data = wasThere ? logged.data : TbBytes();
    rows.push_back({&txn, &table, record.page, wasThere, tbHashKey(logged.key, table.keyColumns),
                    static_cast<std::uint32_t>(bytes.size()), static_cast<std::uint16_t>(logged.key.size()),
                    static_cast<std::uint16_t>(data.size())});
    bytes.insert(bytes.end(), logged.key.begin(), logged.key.end());
    bytes.insert(bytes.end(), data.begin(), data.end());
    // emplace() keeps an existing entry, so `newest` remains the LSN of the transaction's first
    // added record, which is its newest.
    txns.emplace(&txn, Places{record.lsn, 0});
    readAhead(record.page);
}

void TbUndoBatch::close()
{
    for (auto& [txn, places] : txns) places.next = txn->undoNextLsn;
}

// Keeps only the oldest change of each row. Without deletions, no row has more than one.
void TbUndoBatch::keepOldest()
{
    if (std::none_of(rows.begin(), rows.end(), [](const Row& row) { return row.wasThere; })) return;
    struct Place {
        std::uint32_t hash, number; // the row's hash, and its number from 1; 0: free
    };
    static constexpr std::size_t ahead = 16;
    // At least twice as many places as rows, so a free one ends every probe: 5 rows get 16 places,
    // and the mask is 15.
    std::vector<Place> places(std::bit_ceil(2 * rows.size()));
    const std::size_t mask = places.size() - 1;
    const auto isSameRow = [&](const Row& a, const Row& b) {
        return a.table == b.table && tbCompareKeys(keyOf(a), keyOf(b), a.table->keyColumns) == 0;
    };
    std::uint32_t kept = 0;
    for (std::size_t i = 0; i < rows.size(); i++) {
        const Row row = rows[i];
        if (i + ahead < rows.size()) __builtin_prefetch(&places[rows[i + ahead].hash & mask]);
        std::size_t at = row.hash & mask;
        // Linear probing: goes on past places of other rows. The full keys are compared only if
        // the hashes are equal.
        while (places[at].number != 0 && (places[at].hash != row.hash || !isSameRow(rows[places[at].number - 1], row)))
            at = (at + 1) & mask;
        if (places[at].number == 0) places[at] = {row.hash, ++kept};
        // Rows come newest first, so an older change overwrites the newer one in its slot. If a
        // row was inserted, deleted and inserted again, the first insertion remains, and the row
        // is removed. Slots never run ahead of `i`, so no unread row is lost.
        rows[places[at].number - 1] = row;
    }
    rows.resize(kept);
}

// ---- Undoing a batch -----------------------------------------------------------------------------------------------

// Until the batch is complete, each compensation says that the transaction's newest change is still to be undone.
DbLogRecord TbUndoBatch::compensationFor(const Row& row) const
{
    DbLogRecord undone;
    undone.prevLsn = txns.at(row.txn).newest;
    return undone;
}

static bool areAlike(const auto& a, const auto& b)
{
    return a.txn == b.txn && a.table == b.table && a.leaf == b.leaf && a.wasThere == b.wasThere;
}

// Searches by key first, as the row may have moved since it was logged. The second routine uses
// the leaf named in the log record instead.
BufPage TbUndoBatch::latchLeaf(const Row& row) const
{
    return dbRecover([&] { return tbLatchLeaf(*row.table, keyOf(row)); },
                     [&] { return tbLatchFormerLeaf(row.table->name, row.leaf, BufMode::exclusive); });
}

// Removes the first row and the following ones in the same leaf; returns their number.
std::size_t TbUndoBatch::removeFromLeaf(Rows wanted)
{
    const Row& first = *wanted[0];
    const DbLogRecord undone = compensationFor(first);
    BufPage page = latchLeaf(first);
    TbNode node(page.data());
    std::vector<int> found;
    std::size_t done = 0;
    for (; done < wanted.size() && areAlike(*wanted[done], first); done++) {
        // The first row counts as done even if it is absent, as after a repeated batch; this also
        // guarantees progress. A later row that is absent ends the loop and becomes the first of
        // the next call, which searches for its leaf.
        const TbNode::Found place = node.search(keyOf(*wanted[done]), first.table->keyColumns);
        if (place.equal)
            found.push_back(place.index);
        else if (done > 0)
            break; // the row may be in another leaf
    }
    std::sort(found.begin(), found.end());
    // Removes runs of adjacent records from the back, so that the smaller indexes stay valid. With
    // found = {2, 3, 7}, record 7 goes first, then two records from 2. Each run needs only one log
    // record, written before the node changes.
    for (std::size_t end = found.size(), begin; end > 0; end = begin) {
        for (begin = end - 1; begin > 0 && found[begin - 1] + 1 == found[begin];) begin--;
        const std::vector<TbRecord> records(end - begin); // the rows' content is not logged
        tbLogRecords(first.txn, page, actIntDelete, found[begin], records, &undone);
        node.remove(found[begin], static_cast<int>(records.size()));
    }
    if (page.address() != first.table->home && tbIsNearlyEmpty(node))
        dbJoinLater(first.table->name, page.address(), keyOf(first));
    return done;
}

std::size_t TbUndoBatch::putIntoLeaf(Rows wanted)
{
    const Row& first = *wanted[0];
    DbObjDesc& table = *first.table;
    const DbLogRecord undone = compensationFor(first);
    BufPage page = latchLeaf(first);
    TbNode node(page.data());
    std::size_t done = 0;
    for (; done < wanted.size() && areAlike(*wanted[done], first); done++) {
        const TbBytes key = keyOf(*wanted[done]), data = dataOf(*wanted[done]);
        const TbNode::Found place = node.search(key, table.keyColumns);
        // Records on both sides prove that the key belongs to this leaf. At index 0 or at the end,
        // it could belong to a neighbour.
        const bool isInside = place.equal || (place.index > 0 && place.index < node.numRecs());
        if (done > 0 && !isInside) break; // the row may belong to another leaf
        if (place.equal) {
            const TbRecord there = node.record(place.index);
            // The row is already as it was, for example after a repeated batch; nothing is logged.
            if (std::equal(data.begin(), data.end(), there.data.begin(), there.data.end())) continue;
            tbLogRow(first.txn, table, page, actExtDelete, place.index, there, &undone);
            node.remove(place.index);
        }
        if (!tbSharesPartition(node, key) || !node.fits(tbStoredKey(node, key).size(), data.size())) {
            // tbTreeInsert() finds and latches its leaf itself, so this latch must go first. The
            // tree may have changed afterwards, so the call ends here and the next one searches
            // again.
            page.release();
            const TbTreeRc rc = tbTreeInsert(first.txn, table, key, data, &undone);
            if (rc == treeNoDbSpace) throw DbNoPageLeft(dbMegabytesToUndo(*first.txn));
            KORB_CHECK(rc == treeOk, "TBUNDO012");
            return done + 1;
        }
        const TbBytes stored = tbStoredKey(node, key);
        if (node.numCols() < table.columns) node.setNumCols(table.columns);
        tbLogRow(first.txn, table, page, actExtInsert, place.index, {stored, data}, &undone);
        node.insert(place.index, stored, data);
    }
    return done;
}

std::vector<const TbUndoBatch::Row*> TbUndoBatch::byLeaf() const
{
    std::vector<std::pair<std::uint64_t, const Row*>> places; // in each leaf, the rows to remove come first
    places.reserve(rows.size());
    // Leaf 7 gives 14 for rows to remove and 15 for rows to put back. Removing first makes room
    // for the others.
    for (const Row& row : rows) places.emplace_back(std::uint64_t{row.leaf} << 1 | row.wasThere, &row);
    std::sort(places.begin(), places.end());
    std::vector<const Row*> sorted;
    sorted.reserve(rows.size());
    for (const auto& [place, row] : places) sorted.push_back(row);
    return sorted;
}

void TbUndoBatch::takeBack()
{
    keepOldest();
    const std::vector<const Row*> sorted = byLeaf();
    for (Rows left = sorted; !left.empty();) {
        (void)POINT("db.undo.leaf");
        // If the routine ends without a result, one row still counts as done, and the loop
        // advances.
        std::size_t done = 1;
        dbRecover([&] { done = left[0]->wasThere ? putIntoLeaf(left) : removeFromLeaf(left); });
        left = left.subspan(done);
    }
    // Comes after all leaves are done: only now may a restart continue behind the batch.
    for (const auto& [txn, places] : txns)
        if (places.next != 0) dbLogUndone(*txn, places.next);
    txns.clear();
    tables.clear();
    rows.clear();
    bytes.clear();
    leaves.clear();
    leavesRead = 0;
}

// ---- All batches ---------------------------------------------------------------------------------------------------

bool TbUndo::add(DbTxnDesc& txn, const DbLogRecord& record)
{
    if (record.action != actExtInsert && record.action != actExtDelete) return false;
    // The full batch starts before this record is added, which thus belongs to the next one.
    if (collected.isFull()) begin();
    collected.add(txn, record);
    return true;
}

void TbUndo::begin()
{
    // Must precede the swap: the thread works on `underway`, and its failure is thrown here, in
    // the caller's thread.
    await();
    collected.close();
    std::swap(collected, underway);
    const auto work = [this] {
        try {
            underway.takeBack();
        } catch (...) {
            failure = std::current_exception();
        }
        return 0;
    };
    // Without a new thread the batch is undone at once by the caller. A failure is kept in both
    // cases, and thrown by the next await().
    if (pkCreateThread("DbUndo", work, &thread) != 0) work();
}

void TbUndo::await()
{
    // Resets `thread` before anything is thrown, so the destructor does not join it again.
    if (thread >= 0) pkJoinThread(std::exchange(thread, -1));
    if (failure) std::rethrow_exception(std::exchange(failure, nullptr));
}

void TbUndo::finish()
{
    // The batch underway holds newer changes than `collected`, so it must be complete first.
    await();
    collected.close();
    collected.takeBack();
}

TbUndo::~TbUndo()
{
    // The thread uses the members, so they must outlive it. A failure is not thrown from here.
    if (thread >= 0) pkJoinThread(thread);
}

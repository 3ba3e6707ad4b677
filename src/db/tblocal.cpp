// Tables in this server's own database: conversion between columns and encoded rows, scans, creation and removal.
#include <map>
#include <set>

#include "db/db_private.h"
#include "db/tblimits.h"
#include "db/tbshow.h"
#include "db/tbsplit.h"
#include "output/outmsg.h"

// Turns columns into encoded keys and data for the b-tree functions, and turns the rows these find
// back into columns. Opening looks among the transaction's open handles first, then among the
// temporary tables shown in place of stored ones, then in the database. A scan begins with bounds,
// which resets its place, and then moves with next and previous. Function try blocks turn
// DbPageLost into tbNotAvailable, so callers of the handle's methods see a result code. Creation
// and removal of stored tables run under a save point that is released only after the last step.
static constexpr std::size_t longestKey = 1900; // so that two separators always fit into a node

using Buffer = std::vector<std::byte>;

// A negative size from tbEncodeCols means failure; bytes is then empty instead of keeping its
// former content, which encodedLimit relies on.
static bool encode(TbColumns columns, Buffer& bytes)
{
    std::byte encoded[tbMaxRecord]; // not cleared, for speed
    const int size = tbEncodeCols(columns, encoded);
    bytes.assign(encoded, encoded + std::max(size, 0));
    return size >= 0;
}

// Both arrays get their sizes first because tbDecodeCols fills them. Damage is answered with
// tbNotAvailable, so that callers don't take it for a missing row.
static TbRc decode(TbBytes encoded, int columns, TbRow& row)
{
    row.columns.resize(static_cast<std::size_t>(columns));
    row.texts.resize(encoded.size());
    if (tbDecodeCols(encoded, row.columns, row.texts, row.wanted) >= 0) return tbOk;
    outDiagf(HERE, "A row of %zu bytes is damaged.", encoded.size());
    return tbNotAvailable;
}

namespace
{
// A handle has one scan place and one pair of encoding buffers, so calls on it must not overlap,
// and two scans at a time need two handles. The methods that fetch or change by key leave the
// place alone, which lets tbDeleteAllRows remove the row it stands on and go on scanning.
class LocalTable : public TbHandle, public DbOpen
{
public:
    LocalTable(DbTxnDesc* txn, std::shared_ptr<DbObjDesc> object)
        : txn(txn), table(std::move(object)), follower(tbFollowerOf(table->name))
    {
    }
    void close(bool) override
    {
        txn->tables.forget(table->name);
        dbCloseObject(*table);
    }
    const DbObjDesc* object() const override { return table.get(); }

    TbRc bounds(const TbBounds& bounds) override;
    TbRc next(TbRow& row) override;
    TbRc previous(TbRow& row) override;
    TbRc fetch(Match match, TbColumns key, TbRow& row) override;
    TbRc insert(TbColumns row) override;
    TbRc update(TbColumns key, std::span<const TbChange> changes) override;
    TbRc remove(TbColumns key, TbRow* removed) override;
    Counts counts() const override { return {table->columns, table->keyColumns, table->partitionColumns}; }
    std::uint32_t page() const override { return place == Place::atRow ? position.leaf : 0; }

protected:
    DbTxnDesc* const txn; // null: a temporary table
    const std::shared_ptr<DbObjDesc> table;

private:
    friend void ::tbSetScanLimits(TbHandle& table, std::span<const TbLimits> limits);
    // The follower hears only of changes that succeeded. The result is passed through as a TbRc so
    // that callers can return it directly.
    TbRc changed(TbTreeRc rc, TbColumns key, int column = tbWholeRow) const
    {
        if (rc == treeOk && follower) follower(txn->tid, key, column);
        return TbCode(rc);
    }

    // Looked up once at construction, so a later tbFollow reaches only handles opened after it. It
    // must stay declared behind table, because its initializer reads table->name.
    const TbFollower follower;
    // A bound may have fewer columns than the key; it then stands for all rows that begin with its
    // values.
    struct Bound {
        Buffer key;
        int columns = 0;
        bool exclusive = false;
        bool set(TbColumns from, bool leavesOut)
        {
            columns = static_cast<int>(from.size());
            // An empty bound has nothing to compare and counts as equal to each row. If it could
            // be exclusive, it would shut out the whole table.
            exclusive = leavesOut && columns > 0;
            return encode(from, key);
        }
    };
    int side(const Bound& bound) const; // -1, 0 or +1: the row is below, at or above the bound
    TbRc answer(TbTreeRc rc, TbRow& row, bool isInside);

    Bound low, high;
    // Both ends are final in one direction only: behind the last row, next keeps answering
    // tbNotFound, while previous starts again from the high bound.
    enum class Place { outside, atRow, beforeFirst, behindLast } place = Place::outside;
    TbPosition position;
    TbEncodedRow current;
    Buffer keyBytes, dataBytes;
};

class TempTable final : public LocalTable // belongs to its creator
{
public:
    explicit TempTable(std::shared_ptr<DbObjDesc> table) : LocalTable(nullptr, std::move(table)) {}
    // The clone works on the same descriptor, and so on the same rows, but has its own scan place.
    std::unique_ptr<TbHandle> clone() const { return std::make_unique<TempTable>(table); }
    const std::shared_ptr<DbObjDesc>& shared() const { return table; }
};

class ShownTable final : public LocalTable // a temporary table that replaces a stored one in this transaction
{
public:
    ShownTable(DbTxnDesc& reader, std::string_view name, std::shared_ptr<DbObjDesc> table)
        : LocalTable(nullptr, std::move(table)), reader(reader), name(name)
    {
    }
    // The descriptor did not come from dbOpenObject and is held by shared pointers, so only the
    // name is taken out of the reader's list.
    void close(bool) override { reader.tables.forget(name); }

private:
    DbTxnDesc& reader;
    // Views the key in the transaction's shown map, not the caller's string, and so depends on
    // that entry staying there.
    const std::string_view name;
};
} // namespace

// ---- Scans ---------------------------------------------------------------------------------------------------------

TbRc LocalTable::bounds(const TbBounds& bounds)
{
    const auto most = static_cast<std::size_t>(table->keyColumns);
    // Checked before anything is reset, so a refusal for too many columns leaves a running scan as
    // it was.
    if (bounds.low.size() > most || bounds.high.size() > most) return tbBadColumns;
    place = Place::outside;
    // Limits belong to one scan. This line is why tbSetScanLimits has no effect when called before
    // the bounds are set.
    position.limits.clear();
    const bool fits = low.set(bounds.low, bounds.lowExclusive) && high.set(bounds.high, bounds.highExclusive);
    return fits ? tbOk : tbRowTooLong;
}

static Buffer encodedLimit(const TbColValue& limit)
{
    Buffer bytes;
    if (!limit.isNull()) (void)encode({&limit, 1}, bytes); // a value too long for any row is no limit
    return bytes;
}

// A handle of another class is passed over without an error, which is acceptable because limits
// promise nothing about the rows returned. Repeated calls add to the limits until bounds clears
// them.
void tbSetScanLimits(TbHandle& table, std::span<const TbLimits> limits)
{
    auto* const local = dynamic_cast<LocalTable*>(&table);
    for (const TbLimits& its : limits)
        if (local) local->position.limits.push_back({its.column, encodedLimit(its.low), encodedLimit(its.high)});
}

// Only the bound's own columns count: for the bound (5) on a key of two columns, the rows (5,1)
// and (5,9) both give 0.
int LocalTable::side(const Bound& bound) const { return tbCompareKeys(current.key(), bound.key, bound.columns); }

TbRc LocalTable::answer(TbTreeRc rc, TbRow& row, bool isInside)
{
    if (rc != treeOk || !isInside) return tbNotFound;
    // Set before decoding, so that after a damaged row the next move goes on from there instead of
    // starting the scan anew.
    place = Place::atRow;
    return decode(current.bytes, table->columns, row);
}

// Steps on only from a row; from outside or from before the first row it seeks the low bound. The
// low bound needs no further test because the walk goes upwards from there.
TbRc LocalTable::next(TbRow& row)
try {
    if (place == Place::behindLast) return tbNotFound;
    const TbTreeRc rc = place == Place::atRow
                            ? tbTreeNext(*table, position, current)
                            : tbTreeSeek(*table, low.key, low.columns,
                                         low.exclusive ? TbSeek::after : TbSeek::atOrAfter, current, &position);
    // Assumes the end, and answer corrects it to atRow. Thus the end of the table and a row beyond
    // the high bound both finish the scan.
    place = Place::behindLast;
    // An inclusive bound admits -1 and 0, an exclusive one only -1. With an inclusive high bound
    // (5), the row (5,9) is returned and (6,1) ends the scan.
    return answer(rc, row, rc == treeOk && side(high) < (high.exclusive ? 0 : 1));
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

TbRc LocalTable::previous(TbRow& row)
try {
    if (place == Place::beforeFirst) return tbNotFound;
    const TbTreeRc rc = place == Place::atRow
                            ? tbTreePrev(*table, position, current)
                            : tbTreeSeek(*table, high.key, high.columns,
                                         high.exclusive ? TbSeek::before : TbSeek::atOrBefore, current, &position);
    place = Place::beforeFirst;
    // The mirror image of next: an inclusive low bound admits 0 and +1, an exclusive one only +1.
    return answer(rc, row, rc == treeOk && side(low) > (low.exclusive ? 0 : -1));
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

// Works with an encoded row of its own and gives the tree no position, so a scan on the same
// handle keeps its place. A key that can't be encoded can't be stored either, hence tbNotFound for
// it.
TbRc LocalTable::fetch(Match match, TbColumns key, TbRow& row)
try {
    const int columns = static_cast<int>(key.size());
    if (columns > table->keyColumns || (match == Match::exact && columns < table->keyColumns)) return tbBadColumns;
    if (!encode(key, keyBytes)) return tbNotFound;
    TbEncodedRow encoded;
    TbTreeRc rc;
    if (match == Match::exact)
        rc = tbTreeFind(*table, keyBytes, encoded);
    else
        rc = tbTreeSeek(*table, keyBytes, columns, match == Match::floor ? TbSeek::atOrBefore : TbSeek::atOrAfter,
                        encoded);
    if (rc != treeOk) return tbNotFound;
    // The seek may land on a row with other leading values. With the rows (3,1) and (5,2), the
    // abbreviated key (4) reaches (5,2) and is turned down here, while a floor search for (4)
    // answers (3,1).
    if (match == Match::abbreviated && tbCompareKeys(encoded.key(), keyBytes, columns) != 0) return tbNotFound;
    return decode(encoded.bytes, table->columns, row);
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

TbRc LocalTable::insert(TbColumns row)
try {
    const auto keyColumns = static_cast<std::size_t>(table->keyColumns);
    // The key must be complete, but trailing data columns may be left out.
    if (row.size() < keyColumns || row.size() > static_cast<std::size_t>(table->columns)) return tbBadColumns;
    if (!encode(row.first(keyColumns), keyBytes) || !encode(row.subspan(keyColumns), dataBytes)) return tbRowTooLong;
    // Two separate limits: a key of 1901 bytes is refused even without data, and a shorter key
    // still has to share tbMaxRecord with the data.
    if (keyBytes.size() > longestKey || keyBytes.size() + dataBytes.size() > tbMaxRecord) return tbRowTooLong;
    return changed(tbTreeInsert(txn, *table, keyBytes, dataBytes), row.first(keyColumns));
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

TbRc LocalTable::update(TbColumns key, std::span<const TbChange> changes)
try {
    // Key columns can't be changed in place, since the key decides where the row stands in the
    // tree.
    const auto isOutside = [this](const TbChange& one) {
        return one.column < table->keyColumns || one.column >= table->columns;
    };
    if (static_cast<int>(key.size()) != table->keyColumns || std::any_of(changes.begin(), changes.end(), isOutside))
        return tbBadColumns;
    if (!encode(key, keyBytes)) return tbNotFound;
    TbRc refusal = tbOk;
    const auto withChanges = [&](TbBytes old, Buffer& data) {
        TbRow row;
        refusal = decode(old, table->columns - table->keyColumns, row);
        // The data holds only the columns behind the key. With 2 key columns, a change of column 3
        // goes to row.columns[1].
        for (const TbChange& one : changes)
            row.columns[static_cast<std::size_t>(one.column - table->keyColumns)] = one.value;
        if (!refusal && (!encode(row.columns, data) || keyBytes.size() + data.size() > tbMaxRecord))
            refusal = tbRowTooLong;
        // The callback returns nothing to the tree, so on a refusal it hands back the old bytes
        // and the row keeps its content. The reason leaves through refusal, which is therefore
        // tested before rc.
        if (refusal) data.assign(old.begin(), old.end());
    };
    const TbTreeRc rc = tbTreeReplace(txn, *table, keyBytes, withChanges);
    if (refusal) return refusal;
    for (const TbChange& one : changes) (void)changed(rc, key, one.column);
    return TbCode(rc);
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

TbRc LocalTable::remove(TbColumns key, TbRow* removed)
try {
    if (static_cast<int>(key.size()) != table->keyColumns) return tbBadColumns;
    if (!encode(key, keyBytes)) return tbNotFound;
    TbEncodedRow old;
    const TbTreeRc rc = tbTreeDelete(txn, *table, keyBytes, removed ? &old.bytes : nullptr);
    if (changed(rc, key) != tbOk || !removed) return TbCode(rc);
    // The tree delivers the data alone; with the key in front it is a whole row that decode can
    // split into all columns.
    old.bytes.insert(old.bytes.begin(), keyBytes.begin(), keyBytes.end());
    return decode(old.bytes, table->columns, *removed);
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

static TbRemoteOpen remoteOpen = nullptr;
void tbSetRemote(TbRemoteOpen open) { remoteOpen = open; }

// The counts must be read before a handle is made, because the handle checks its keys and rows
// against them.
static TbRc checkTable(DbObjDesc& object)
try {
    if (object.kind != objTable) return tbNoTable;
    dbReadCounts(object);
    return tbOk;
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

static TbRc openHere(DbTxnDesc& txn, std::string_view name, TbUse use, TbHandle*& handle)
{
    const DbWork work(txn);
    if ((handle = txn.tables.find(name, use))) return tbOk;
    // Comes before the search in the database, so that the temporary table hides a stored one of
    // the same name.
    if (const auto shown = txn.shown.find(name); shown != txn.shown.end()) {
        auto opened = std::make_unique<ShownTable>(txn, shown->first, shown->second);
        handle = opened.get();
        txn.tables.add(shown->first, use, *handle);
        dbKeepOpen(txn, std::move(opened));
        return tbOk;
    }
    std::shared_ptr<DbObjDesc> table = dbOpenObject(txn.tsn, std::string(name));
    if (!table) return tbNoTable;
    if (const TbRc rc = checkTable(*table)) {
        // No handle exists yet whose close would do this.
        dbCloseObject(*table);
        return rc;
    }
    auto opened = std::make_unique<LocalTable>(&txn, std::move(table));
    // The plain pointer is taken before dbKeepOpen receives the ownership; after the move, opened
    // is null.
    handle = opened.get();
    txn.tables.add(opened->object()->name, use, *handle);
    dbKeepOpen(txn, std::move(opened));
    return tbOk;
}

static TbRc open(TmTxnDesc* txn, std::string_view name, TbUse use, TbHandle*& handle)
{
    // Null from the start, so that early failures leave no stale pointer; TbScan::open tests for
    // it.
    handle = nullptr;
    if (!txn) return tbNoMemory;
    if (name.size() > dbMaxObjectName) return tbNameTooLong;
    // Once tbSetRemote has set a function, it handles each opening, and the tables here are not
    // consulted.
    if (remoteOpen) return remoteOpen(txn, name, use, handle);
    DbTxnDesc* const participant = dbParticipate(txn);
    return participant ? openHere(*participant, name, use, handle) : tbNoMemory;
}

TbRc tbOpen(TmTxnDesc* txn, std::string_view name, TbHandle*& handle) { return open(txn, name, TbUse::own, handle); }
TbRc tbShare(TmTxnDesc* txn, const char* name, TbHandle*& handle)
{
    return open(txn, name, TbUse::shared, handle).of(DIAG_TB_OPEN, name);
}

TbRc TbScan::open(TmTxnDesc* txn, const char* name)
{
    const TbRc rc = ::open(txn, name, TbUse::scan, table).of(DIAG_TB_OPEN, name);
    if (table) table->scan = this;
    return rc;
}

// ---- Tables themselves ---------------------------------------------------------------------------------------------

static bool areSound(const TbHandle::Counts& counts, int mostColumns)
{
    // At least one key column has to lie outside of the partition: with 3 key columns, 2 partition
    // columns are accepted and 3 are not.
    return counts.columns >= 1 && counts.columns <= mostColumns && counts.keyColumns >= 1 &&
           counts.keyColumns <= counts.columns && counts.partitionColumns >= 0 &&
           counts.partitionColumns < counts.keyColumns;
}

static void setCounts(DbObjDesc& table, const TbHandle::Counts& counts)
{
    table.columns = static_cast<std::uint8_t>(counts.columns);
    table.keyColumns = static_cast<std::uint8_t>(counts.keyColumns);
    table.partitionColumns = static_cast<std::uint8_t>(counts.partitionColumns);
}

// Copies the counts from the descriptor into the page, so setCounts has to run first.
static void formatRoot(std::byte* page, const DbObjDesc& table)
{
    TbNode::format(page, pageRoot, table.name, 0, table.isTemporary());
    TbNode(page).setColumns(table.columns, table.keyColumns, table.partitionColumns);
}

TbRc tbCreate(TmTxnDesc* txn, std::string_view name, TbHandle::Counts counts)
try {
    if (name.size() > dbMaxObjectName) return tbNameTooLong;
    if (!areSound(counts, tbMaxColumns)) return tbBadColumns;
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return tbNoMemory;
    if (!dbLogRoom(*participant, dbStructureBytes)) return tbNoLogSpace;
    DbSavePoint savePoint(*participant);
    PageAddr home;
    if (dbAllocPage(*participant, home) != 0) return tbNoDbSpace;
    std::shared_ptr<DbObjDesc> table;
    if (const DbObjRc rc = dbCreateObject(*participant, std::string(name), objTable, home, table))
        return rc == objExists ? tbTableExists : TbCode(rc);
    setCounts(*table, counts);
    {
        BufPage page = bufLatchPage(home, BufMode::fresh);
        formatRoot(page.data(), *table);
        // The record holds the page as a whole, so it is written after the formatting and while
        // the page is still latched.
        dbLogPageImage(*participant, page, actInitPage);
    }
    savePoint.release();
    return tbOk;
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

static bool hasRows(DbObjDesc& table)
{
    TbEncodedRow row;
    // A seek without key columns stops at the first row of the table, whatever its key.
    return tbTreeSeek(table, {}, 0, TbSeek::atOrAfter, row) == treeOk;
}

TbRc tbDrop(TmTxnDesc* txn, std::string_view name)
try {
    if (name.size() > dbMaxObjectName) return tbNameTooLong;
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return tbNoMemory;
    if (!dbLogRoom(*participant, dbStructureBytes)) return tbNoLogSpace;
    DbSavePoint savePoint(*participant);
    // Otherwise a later open in this transaction could find the old handle in the list.
    participant->tables.forget(name);
    std::shared_ptr<DbObjDesc> table;
    if (const DbObjRc rc = dbDestroyObject(*participant, std::string(name), table)) return TbCode(rc);
    if (hasRows(*table)) return tbNotEmpty;
    {
        const LatchedAlone alone(table->latch); // waits for threads that join leaves; no new ones can begin
    }
    // The root goes last, because the other nodes are reached from it.
    if (const TbTreeRc rc = tbDropNodes(*participant, table->home)) return TbCode(rc);
    BufPage root = bufLatchPage(table->home, BufMode::exclusive);
    dbDeallocPage(*participant, root);
    root.release();
    savePoint.release();
    return tbOk;
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

// Works in several transactions, so after a failure the rows of the finished ones stay deleted. If
// the log limit isn't reached, 5000 rows take three: 2049, 2049 and 902, the last one ending with
// tbNotFound.
TbRc tbDeleteAllRows(std::string_view name)
{
    static constexpr int rowsOfTxn = 2049;
    static constexpr std::uint64_t mostLogKept = 1 << 20; // limit for a rollback's records
    TbRc rc = tbOk;
    while (rc == tbOk) {
        TmTxn txn(HERE);
        TbHandle* table;
        if ((rc = tbOpen(txn, name, table)) != tbOk) return rc;
        if ((rc = tbSearchBounds(*table, {})) != tbOk) return rc;
        const DbTxnDesc* const participant = DBV ? dbParticipate(txn) : nullptr;
        // Without a participant only the number of rows limits a transaction.
        const auto isLarge = [participant] { return participant && participant->grantedBytes > mostLogKept; };
        TbRow row;
        for (int rows = 0; rows < rowsOfTxn && !isLarge() && (rc = tbFetchNext(*table, row)) == tbOk; rows++) {
            rc = tbDelete(*table, TbColumns(row).first(static_cast<std::size_t>(table->counts().keyColumns)));
            if (rc != tbOk) return rc;
        }
        // Comes before the loop looks at rc, so that the last batch, which ends with tbNotFound,
        // is committed too.
        if (txn.end() != tmOk) return tbNotAvailable;
    }
    return rc == tbNotFound ? tbOk : rc;
}

static TbRc addColumns(DbTxnDesc& txn, DbObjDesc& table, int columns)
try {
    const DbWork work(txn);
    if (columns <= 0 || table.columns + columns > tbMaxColumns) return tbBadColumns;
    BufPage root = bufLatchPage(table.home, BufMode::exclusive);
    dbLogChange(txn, root, {actAddColumns, static_cast<std::uint32_t>(columns), false});
    TbNode node(root.data());
    node.setNumCols(static_cast<std::uint8_t>(node.numCols() + columns));
    // Keeps the descriptor in step with the root page, while the latch is still held.
    table.columns = node.numCols();
    return tbOk;
} catch (const DbPageLost&) {
    return tbNotAvailable;
}

TbRc tbExtend(TmTxnDesc* txn, std::string_view name, int columns)
{
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return tbNoMemory;
    if (!dbLogRoom(*participant, 1024)) return tbNoLogSpace;
    const std::shared_ptr<DbObjDesc> table = dbOpenObject(participant->tsn, std::string(name));
    if (!table) return tbNoTable;
    TbRc rc = checkTable(*table);
    if (rc == tbOk) rc = addColumns(*participant, *table, columns);
    // Both steps before it turn DbPageLost into a code, so a lost page doesn't bypass this call.
    dbCloseObject(*table);
    return rc;
}

// ---- Temporary tables ----------------------------------------------------------------------------------------------

TbRc tbCreateTempTable(TbHandle::Counts counts, std::unique_ptr<TbHandle>& handle)
{
    static constexpr int mostColumns = 100;
    if (!areSound(counts, mostColumns)) return tbBadColumns;
    auto pages = std::make_unique<DbTempPages>();
    if (!pages->reserve(1)) return tbNoDbSpace;
    auto table = std::make_shared<DbObjDesc>("TempTable", objTable, pages->take());
    // The descriptor owns the pages, so they last until the last handle, clone or shown entry lets
    // go of it.
    table->temporaryPages = std::move(pages);
    setCounts(*table, counts);
    {
        BufPage page = bufLatchPage(table->home, BufMode::temporaryFresh);
        formatRoot(page.data(), *table);
        page.changedTemporary();
    }
    handle = std::make_unique<TempTable>(std::move(table));
    return tbOk;
}

TbRc tbOpenTempClone(TbHandle& table, std::unique_ptr<TbHandle>& clone)
{
    const auto* const temporary = dynamic_cast<TempTable*>(&table);
    if (!temporary) return tbBadHandle;
    clone = temporary->clone();
    return tbOk;
}

TbRc tbShowInstead(TmTxnDesc* txn, const char* name, TbHandle& temporary)
{
    const auto* const table = dynamic_cast<TempTable*>(&temporary);
    if (!table) return tbBadHandle;
    DbTxnDesc* const reader = dbParticipate(txn);
    if (!reader) return tbNoMemory;
    const DbWork work(*reader);
    // openHere asks the open handles before the shown tables, so a handle left in the list would
    // still lead to the former table.
    reader->tables.forget(name);
    reader->shown[name] = table->shared();
    return tbOk;
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static std::map<std::string, int, std::less<>>& tableNames()
{
    // Built at the first call, so registrations work in whatever order static objects are
    // initialized.
    static std::map<std::string, int, std::less<>> names; // filled at the start
    return names;
}

void tbRegisterTableName(const char* name, int columns) { tableNames()[name] = columns; }

int tbLookupTableName(std::string_view name)
{
    const auto found = tableNames().find(name);
    // 0 means that the name was never registered.
    return found == tableNames().end() ? 0 : found->second;
}

// Components start one after the other, while threads of those before them open tables.
static PkMutex followersMutex("followers of tables");
static std::map<std::string, TbFollower, std::less<>> followers GUARDED_BY(followersMutex);

void tbFollow(const char* table, TbFollower follower)
{
    const Locked lock(followersMutex);
    // A table has one follower; a second call replaces the first.
    followers[table] = follower;
}

TbFollower tbFollowerOf(std::string_view table)
{
    const Locked lock(followersMutex);
    const auto found = followers.find(table);
    return found == followers.end() ? nullptr : found->second;
}

static std::set<std::pair<std::string, int>>& hiddenColumns()
{
    static std::set<std::pair<std::string, int>> columns; // filled at the start
    return columns;
}

void tbHideColumn(const char* table, int column) { hiddenColumns().emplace(table, column); }
bool tbIsHidden(std::string_view table, int column) { return hiddenColumns().contains({std::string(table), column}); }

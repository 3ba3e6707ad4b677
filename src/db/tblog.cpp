// The bodies of b-tree log records, after the database's record header: offsets, and sizes in brackets. Fixed:
//
//     a row        0 table (30), 30 index (2), 32 root (4), 36 length of the partition's key (2), 38 of the rest of the
//                  key (2), 40 of the data (2), 42 columns (1), 44 the bytes
//     records      0 first index (2), 2 columns (1), 4 for each record the lengths of its key and data (2, 2); then
//                  the keys and data
//     a link       0 new value (4), 4 old value (4)        a level   0 new value (1), 1 old value (1)
//     a partition  its key
//
// Changes of rows are undone by key. All other changes are undone in their place, and only at a restart.
#include "db/tblog.h"

#include "db/tbcol.h"
#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/strings.h"
#include "output/outmsg.h"

// Packs changes of b-tree pages into log records, and replays or takes back such records. The
// writing functions and the parsing types must agree on the offsets, since nothing but the lengths
// is checked when reading. Redo trusts the logged index and works directly on the page handed in,
// so it needs the page as it was just before the change. Undo logs its own change as well and
// passes the record it takes back along with it. Without a transaction the page belongs to a
// temporary table and is only marked as changed.
static constexpr std::size_t rowFixed = 44, recordsFixed = 4;

static void logChange(DbTxnDesc* txn, BufPage& page, const DbChange& change, LogPieces body)
{
    if (txn)
        dbLogChange(*txn, page, change, body);
    else
        page.changedTemporary();
}

// ---- Writing -------------------------------------------------------------------------------------------------------

void tbLogRow(DbTxnDesc* txn, DbObjDesc& table, BufPage& page, DbAction action, int index, const TbRecord& row,
              const DbLogRecord* undone)
{
    if (!txn) return page.changedTemporary();
    const TbNode node(page.data());
    const TbBytes partition = node.partitionKey();
    // Cleared, so that the unused byte 43 is always logged as zero.
    std::byte fixed[rowFixed] = {};
    // Copies the table's name straight from the page header, including the fill bytes behind it.
    std::memcpy(fixed, page.data() + 10, 30);
    putLe16(fixed + 30, static_cast<std::uint16_t>(index));
    putLe32(fixed + 32, table.home);
    putLe16(fixed + 36, static_cast<std::uint16_t>(partition.size()));
    putLe16(fixed + 38, static_cast<std::uint16_t>(row.key.size()));
    putLe16(fixed + 40, static_cast<std::uint16_t>(row.data.size()));
    fixed[42] = std::byte{node.numCols()};
    // The leaf keeps the partition's key apart from its rows. Putting it before the rest of the
    // key makes the record hold the full key, which the undo needs to search the tree.
    const std::span<const std::byte> pieces[] = {fixed, partition, row.key, row.data};
    // A record that takes back another one carries it in undone, and the flag before it is then
    // false. The other writing functions do the same.
    dbLogChange(*txn, page, {action, 1, undone == nullptr, undone}, pieces);
}

void tbLogRecords(DbTxnDesc* txn, BufPage& page, DbAction action, int first, std::span<const TbRecord> records,
                  const DbLogRecord* undone)
{
    if (!txn) return page.changedTemporary();
    // The lengths come first as a table, then all bytes. Two records with key and data of 10+20
    // and 12+20 bytes need 4 + 8 = 12 bytes up front and 74 in total.
    std::vector<std::byte> body(recordsFixed + 4 * records.size());
    putLe16(body.data(), static_cast<std::uint16_t>(first));
    body[2] = std::byte{TbNode(page.data()).numCols()};
    for (std::size_t i = 0; i < records.size(); i++) {
        putLe16(&body[recordsFixed + 4 * i], static_cast<std::uint16_t>(records[i].key.size()));
        putLe16(&body[recordsFixed + 4 * i + 2], static_cast<std::uint16_t>(records[i].data.size()));
    }
    for (const TbRecord& record : records) {
        body.insert(body.end(), record.key.begin(), record.key.end());
        body.insert(body.end(), record.data.begin(), record.data.end());
    }
    const std::span<const std::byte> pieces[] = {body};
    // The number of records is kept only in the change's value, not in the body; LoggedRecords
    // reads it from there.
    dbLogChange(*txn, page, {action, static_cast<std::uint32_t>(records.size()), undone == nullptr, undone}, pieces);
}

void tbLogPartition(DbTxnDesc* txn, BufPage& page, DbAction action, TbBytes key, const DbLogRecord* undone)
{
    const std::span<const std::byte> pieces[] = {key};
    logChange(txn, page, {action, static_cast<std::uint32_t>(key.size()), undone == nullptr, undone}, pieces);
}

void tbLogLevel(DbTxnDesc* txn, BufPage& page, std::uint8_t after, const DbLogRecord* undone)
{
    // The old level is read from the page, so this must run before the level is changed.
    const std::byte body[4] = {std::byte{after}, std::byte{TbNode(page.data()).level()}};
    const std::span<const std::byte> pieces[] = {body};
    logChange(txn, page, {actUpdLevel, 0, undone == nullptr, undone}, pieces);
}

void tbLogSibling(DbTxnDesc* txn, BufPage& page, DbAction action, PageAddr after, const DbLogRecord* undone)
{
    const TbNode node(page.data());
    std::byte body[8];
    putLe32(body, after);
    // The old link also comes from the page, so the call has to precede the change. An action
    // other than actUpdLeftSib is taken as the right link.
    putLe32(body + 4, action == actUpdLeftSib ? node.leftSib() : node.rightSib());
    const std::span<const std::byte> pieces[] = {body};
    logChange(txn, page, {action, 0, undone == nullptr, undone}, pieces);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

TbLoggedRow::TbLoggedRow(const DbLogRecord& record)
{
    KORB_CHECK(record.body.size() >= rowFixed, "TBLOG061");
    const std::byte* const at = record.body.data();
    // A name of full length has no terminator, hence the bounded search for its end.
    name = {reinterpret_cast<const char*>(at), strnlen(reinterpret_cast<const char*>(at), dbMaxObjectName)};
    index = le16(at + 30);
    root = le32(at + 32);
    leaf = record.page;
    partition = le16(at + 36);
    const std::size_t rest = le16(at + 38), dataSize = le16(at + 40);
    // The length must match exactly. With a partition of 6, a rest of 10 and 20 bytes of data, the
    // body has 80 bytes: the key fills 44 to 59 and the data 60 to 79.
    KORB_CHECK(record.body.size() == rowFixed + partition + rest + dataSize, "TBLOG062");
    columns = std::uint8_t(at[42]);
    key = record.body.subspan(rowFixed, partition + rest);
    data = record.body.subspan(rowFixed + partition + rest);
}

namespace
{
// Splits a body of several records into views, which stay valid only as long as the body does.
struct LoggedRecords {
    explicit LoggedRecords(const DbLogRecord& record) : first(0)
    {
        const std::size_t fixed = recordsFixed + std::size_t{4} * record.value;
        // The table of lengths must lie inside the body before the loop reads from it.
        KORB_CHECK(record.body.size() >= fixed, "TBLOG071");
        first = le16(record.body.data());
        columns = std::uint8_t(record.body[2]);
        std::size_t at = fixed;
        for (std::uint32_t i = 0; i < record.value; i++) {
            const std::byte* const lengths = &record.body[recordsFixed + std::size_t{4} * i];
            const std::size_t key = le16(lengths), data = le16(lengths + 2);
            KORB_CHECK(at + key + data <= record.body.size(), "TBLOG072");
            records.push_back({record.body.subspan(at, key), record.body.subspan(at + key, data)});
            // With records of 10+20 and 12+20 bytes, at runs from 12 to 42 to 74, the end of the
            // body.
            at += key + data;
        }
    }
    int first;
    std::uint8_t columns;
    std::vector<TbRecord> records;
};
} // namespace

// A leaf may hold fewer columns than a row logged later, as tables can be extended. The count only
// grows: a row logged with 5 columns doesn't lower a leaf that has 7.
static void raiseColumns(TbNode& node, std::uint8_t columns)
{
    if (node.isLeaf() && node.numCols() < columns) node.setNumCols(columns);
}

// ---- Redo ----------------------------------------------------------------------------------------------------------

void tbRedoRow(const DbLogRecord& record, std::byte* page)
{
    const TbLoggedRow row(record);
    TbNode node(page);
    // A deletion needs only the index; the key and data in the record serve the undo.
    if (record.action == actExtDelete) return node.remove(row.index);
    raiseColumns(node, row.columns);
    node.insert(row.index, row.stored().key, row.stored().data);
}

static void insertRecords(TbNode& node, const LoggedRecords& logged)
{
    raiseColumns(node, logged.columns);
    int index = logged.first;
    // The index moves on with each insertion, so records logged from index 3 land at 3, 4 and so
    // on in their old order.
    for (const TbRecord& record : logged.records) node.insert(index++, record.key, record.data);
}

void tbRedoRecords(const DbLogRecord& record, std::byte* page)
{
    const LoggedRecords logged(record);
    TbNode node(page);
    if (record.action == actIntInsert)
        insertRecords(node, logged);
    else
        node.remove(logged.first, static_cast<int>(logged.records.size()));
}

void tbRedoPartition(const DbLogRecord& record, std::byte* page)
{
    TbNode node(page);
    // Rows are stored without the partition's key. Changing it under existing rows would give them
    // other full keys.
    KORB_CHECK(node.numRecs() == 0, "TBREDO074");
    node.setPartitionKey(record.action == actPartInsert ? record.body.first(record.value) : TbBytes());
}

void tbRedoLevel(const DbLogRecord& record, std::byte* page) { TbNode(page).setLevel(std::uint8_t(record.body[0])); }

void tbRedoSibling(const DbLogRecord& record, std::byte* page)
{
    TbNode node(page);
    const PageAddr after = le32(record.body.data());
    if (record.action == actUpdLeftSib)
        node.setLeftSib(after);
    else
        node.setRightSib(after);
}

void tbRedoAddColumns(const DbLogRecord& record, std::byte* page)
{
    TbNode node(page);
    // Adds the logged number instead of setting a total, so replaying the same record twice on a
    // page would count the columns twice.
    node.setNumCols(static_cast<std::uint8_t>(node.numCols() + record.value));
}

// ---- Undo ----------------------------------------------------------------------------------------------------------

BufPage tbLatchFormerLeaf(std::string_view table, PageAddr leaf, BufMode mode)
{
    BufPage page = bufLatchPage(leaf, mode);
    // The address comes from an earlier moment, and the page may since have gone to another table
    // or another use. Such a page is treated like a lost one.
    if (dbObjName(page.data()) != table || !TbNode(page.data()).isLeaf()) throw DbPageLost(leaf);
    return page;
}

// In normal operation the table must be known. During recovery a descriptor is built from the
// record: the root's address is logged, and the column counts are read from the root, with the
// row's former leaf as the other source.
std::shared_ptr<DbObjDesc> tbTableOf(const TbLoggedRow& row)
{
    if (!dbInRecovery()) {
        std::shared_ptr<DbObjDesc> table = dbFindObject(std::string(row.name));
        KORB_CHECK(table, "TBUNDO089");
        return table;
    }
    auto table = std::make_shared<DbObjDesc>(std::string(row.name), objTable, row.root);
    const BufPage page = dbRecover([&] { return bufLatchPage(row.root, BufMode::shared); },
                                   [&] { return tbLatchFormerLeaf(row.name, row.leaf, BufMode::shared); });
    const TbNode node(page.data());
    table->columns = node.numCols();
    table->keyColumns = node.keyCols();
    table->partitionColumns = node.partCols();
    return table;
}

// An update is logged as a deletion and an insertion. Concurrent readers must always find the row, so both are undone
// in one step. False: only the insertion is to be undone.
static bool undoUpdate(DbTxnDesc& txn, DbObjDesc& table, const DbLogRecord& insertion)
{
    // The deletion must be the record directly before the insertion and lie behind the latest save
    // point. With a save point at 500, a deletion at 480 and an insertion at 520, only the
    // insertion is taken back, as the deletion is older than the save point.
    const bool isAlone = insertion.updtLsn != insertion.prevLsn || insertion.prevLsn == 0 ||
                         (!txn.savePoints.empty() && insertion.prevLsn <= txn.savePoints.back());
    if (isAlone || txn.tid->resurrected) return false; // a restart has no concurrent readers
    LogRecord logged;
    std::vector<std::byte> converted;
    DbLogRecord deletion;
    if (dbReadLogRecord(txn, insertion.prevLsn, logged) != 0 || !deletion.parse(logged, converted)) return false;
    if (deletion.type != recUpdate || deletion.action != actExtDelete) return false;
    const TbLoggedRow before(deletion), after(insertion);
    // A deletion and an insertion with different keys concern two rows and can't be joined into
    // one replacement.
    if (!std::equal(before.key.begin(), before.key.end(), after.key.begin(), after.key.end())) return false;
    // The current data is ignored; the logged data of the deletion takes its place.
    const auto asBefore = [&](TbBytes, std::vector<std::byte>& data) {
        data.assign(before.data.begin(), before.data.end());
    };
    const TbUndoneUpdate update{insertion, deletion};
    const TbTreeRc rc = tbTreeReplace(&txn, table, after.key, asBefore, &update);
    if (rc == treeNoDbSpace) throw DbNoPageLeft(dbMegabytesToUndo(txn));
    if (rc != treeOk) return false;
    // The deletion comes next in the rollback; this mark makes tbUndoRow pass over it. Without it,
    // the row would be inserted a second time.
    txn.takenBackLsn = deletion.lsn;
    return true;
}

void tbUndoRow(DbTxnDesc& txn, const DbLogRecord& record)
{
    if (record.lsn == txn.takenBackLsn) return;
    const TbLoggedRow row(record);
    const std::shared_ptr<DbObjDesc> table = tbTableOf(row);
    const bool wasInsert = record.action == actExtInsert;
    if (wasInsert && undoUpdate(txn, *table, record)) return;
    const TbTreeRc rc = wasInsert ? tbTreeDelete(&txn, *table, row.key, nullptr, &record)
                                  : tbTreeInsert(&txn, *table, row.key, row.data, &record);
    // An inserted row that is already gone needs no undo. For a deletion there is no such
    // exception: the row must go back in.
    if (rc == treeOk || (wasInsert && rc == treeNotFound)) return;
    // Lack of space is told apart from other failures and carries the number of megabytes that the
    // undo needs.
    if (rc == treeNoDbSpace) throw DbNoPageLeft(dbMegabytesToUndo(txn));
    outDiagf(HERE, "Taking back a change of table %s failed with code %d.", table->name.c_str(), rc);
    if (dbInRecovery()) throw LogicError("TBUNDO012");
    pkException("TBUNDO012"); // the table would be inconsistent
}

void tbUndoRecords(DbTxnDesc& txn, const DbLogRecord& record)
{
    // The undo below uses the logged index on the logged page, which fits only while no other
    // changes have moved the records.
    KORB_CHECK(dbInRecovery(), "TBUNDO016");
    const LoggedRecords logged(record);
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    TbNode node(page.data());
    const bool wasInsert = record.action == actIntInsert;
    // Logs the opposite action with the same index and records, before the page is changed.
    tbLogRecords(&txn, page, wasInsert ? actIntDelete : actIntInsert, logged.first, logged.records, &record);
    if (wasInsert)
        node.remove(logged.first, static_cast<int>(logged.records.size()));
    else
        insertRecords(node, logged);
}

void tbUndoPartition(DbTxnDesc& txn, const DbLogRecord& record)
{
    KORB_CHECK(dbInRecovery(), "TBUNDO021");
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    TbNode node(page.data());
    const bool wasInsert = record.action == actPartInsert;
    const TbBytes key = record.body.first(record.value);
    // The key is logged for the removal too, since a record without it could not be reversed.
    tbLogPartition(&txn, page, wasInsert ? actPartDelete : actPartInsert, key, &record);
    node.setPartitionKey(wasInsert ? TbBytes() : key);
}

void tbUndoLevel(DbTxnDesc& txn, const DbLogRecord& record)
{
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    const auto before = std::uint8_t(record.body[1]);
    // Has to come before setLevel, because tbLogLevel takes the page's present level as the old
    // value.
    tbLogLevel(&txn, page, before, &record);
    TbNode(page.data()).setLevel(before);
}

void tbUndoSibling(DbTxnDesc& txn, const DbLogRecord& record)
{
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    const PageAddr before = le32(&record.body[4]);
    // A link change is reversed by another of the same kind. If the right link went from 12 to 40,
    // the body holds 40 and 12; this writes 12 as the new value, and then the page gets it.
    tbLogSibling(&txn, page, DbAction(record.action), before, &record);
    TbNode node(page.data());
    if (record.action == actUpdLeftSib)
        node.setLeftSib(before);
    else
        node.setRightSib(before);
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

std::string tbDescribeRow(const DbLogRecord& record)
{
    const TbLoggedRow row(record);
    // The name is printed with its length because it may lack a terminator. The key's length is
    // split again into the partition and the rest.
    return strFormat("ObjName=%.*s, Index=%d, RootAddr=%u, PartKeyLen=%zu, NonPartKeyLen=%zu, DataLen=%zu",
                     static_cast<int>(row.name.size()), row.name.data(), row.index, row.root, row.partition,
                     row.key.size() - row.partition, row.data.size());
}

std::string tbDescribeRecords(const DbLogRecord& record)
{
    // Parses the whole body to get the first index, so the length checks of LoggedRecords apply
    // here as well.
    return strFormat("StartIndex=%d, RecordCount=%u", LoggedRecords(record).first, record.value);
}

std::string tbDescribePartition(const DbLogRecord& record) { return strFormat("PartKeyLen=%u", record.value); }

std::string tbDescribeLevel(const DbLogRecord& record)
{
    // The body holds the new level first, so the two bytes are read in reverse order for the text.
    return strFormat("BeforeLevel=%u, AfterLevel=%u", unsigned(record.body[1]), unsigned(record.body[0]));
}

std::string tbDescribeSibling(const DbLogRecord& record)
{
    // Addresses are printed as signed numbers, so one with all bits set appears as -1.
    return strFormat("BeforeAddr=%d, AfterAddr=%d", static_cast<int>(le32(&record.body[4])),
                     static_cast<int>(le32(record.body.data())));
}

std::string tbDescribeAddColumns(const DbLogRecord& record) { return strFormat("IncrCols=%u", record.value); }

// Loads dumps. A bit vector is created with all bits set, and the dump's records clear bits.
#include "db/dlload.h"

#include <algorithm>

#include "db/bv.h"
#include "db/db.h"
#include "db/tb.h"
#include "db/tbtree.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Turns the records of a dump into tables, rows and bit vectors. add() opens a transaction if
// there is none and hands the record on by its type; rows gather in one transaction until it has
// logged 1 MiB, while a page of bits commits at once. The transaction stays open between records,
// so end() must follow the last one. Rows that do not fit are counted and skipped, but an error
// drops the transaction through fail().
static constexpr std::size_t logBytesOfTxn = 1 << 20;

// ---- Transactions --------------------------------------------------------------------------------------------------

bool DlLoad::begin()
{
    if (txn) return true;
    txn.emplace(HERE);
    participant = dbParticipate(*txn);
    if (participant) return true;
    outMsgf(DIAG_TXN_FAILED, HERE);
    return false;
}

// Runs between transactions. Once half of the usable log pages are in use, it flushes the buffers
// and waits for a checkpoint, so that the log can give up space: with 1000 usable pages this
// starts at 500.
static void emptyLog()
{
    const LogSpace log = logQuerySpace();
    if (log.pagesInUse < log.usablePages / 2) return;
    bufFullFlush();
    dbCheckpointAndWait();
}

bool DlLoad::commit()
{
    if (!txn) return true;
    const TmRc rc = txn->end();
    txn.reset();
    if (rc != tmOk) outMsgf(DIAG_TXN_FAILED, HERE);
    emptyLog();
    return rc == tmOk;
}

bool DlLoad::end() { return commit(); }

bool DlLoad::fail(int rc, const std::string& name)
{
    txn.reset();
    if (rc == tbNoDbSpace)
        outMsgf(DL_FAILED_NO_DB_SPACE, command);
    else if (rc == tbNoLogSpace)
        outMsgf(DL_FAILED_NO_LOG_SPACE, command);
    else
        outMsgf(DIAG_TB_INSERT, HERE, rc, name);
    return false;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

// Finds or creates the record's table. Null: `rc` has an error, or the record does not fit a table.
std::shared_ptr<DbObjDesc> DlLoad::openTable(const DlReader& record, int& rc)
{
    const TbHandle::Counts counts{record.rows.columns, record.rows.keyColumns, record.rows.partitionColumns};
    std::shared_ptr<DbObjDesc> table = dbFindObject(record.name);
    if (!table) {
        rc = tbCreate(*txn, record.name, counts);
        // Impossible column counts are not an error of the load: `rc` is cleared, the lookup finds
        // no table, and addRows() counts the rows as bad.
        if (rc == tbBadColumns) rc = tbOk;
        return dbFindObject(record.name);
    }
    if (table->kind != objTable) return nullptr;
    dbReadCounts(*table);
    if (table->keyColumns != counts.keyColumns || table->partitionColumns != counts.partitionColumns) return nullptr;
    if (table->columns < counts.columns) rc = tbExtend(*txn, record.name, counts.columns - table->columns);
    return rc ? nullptr : table;
}

// Inserts a row. It may exist already, since a dump can contain a row twice.
int DlLoad::addRow(DbObjDesc& table, TbBytes data)
{
    const int keyColumns = tbCheckEncodedRow(key), others = data.empty() ? 0 : tbCheckEncodedRow(data);
    // An invalid encoding gives a negative count, which cannot equal the table's key columns. With
    // 5 columns, 2 of them in the key, `data` may have at most 3; fewer are accepted.
    if (keyColumns != table.keyColumns || others < 0 || others > table.columns - keyColumns ||
        key.size() + data.size() > tbMaxRecord) {
        badRows++;
        return tbOk;
    }
    const TbTreeRc rc = tbTreeInsert(participant, table, key, data);
    if (rc != treeExists) return rc;
    TbEncodedRow existing;
    // The same key with the same data is a repeat and is not counted. With other data, the row in
    // the table stays and badRecords goes up.
    const bool isSame = tbTreeFind(table, key, existing) == treeOk &&
                        std::equal(data.begin(), data.end(), existing.data().begin(), existing.data().end());
    badRecords += !isSame;
    return tbOk;
}

bool DlLoad::addRows(const DlReader& record)
{
    int rc = tbOk;
    const std::shared_ptr<DbObjDesc> table = openTable(record, rc);
    if (rc) return fail(rc, record.name);
    counts.rows += record.rows.records.size();
    if (!table) {
        badRows += static_cast<std::uint32_t>(record.rows.records.size());
        return true;
    }
    for (const TbRecord& row : record.rows.records) {
        key.assign(record.rows.partitionKey.begin(), record.rows.partitionKey.end());
        key.insert(key.end(), row.key.begin(), row.key.end());
        if ((rc = addRow(*table, row.data))) return fail(rc, record.name);
    }
    return participant->logBytes < logBytesOfTxn || commit();
}

// ---- Bits ----------------------------------------------------------------------------------------------------------

static BvRc openVector(TmTxnDesc* txn, const DlReader& record, BvHandle*& vector)
{
    // Asked before bvCreate(), since only a new vector gets all its bits set. A later record of
    // the same vector must not set them, or it would undo what earlier records cleared.
    const bool isNew = !dbFindObject(record.name);
    if (isNew)
        if (const BvRc rc = bvCreate(txn, record.name, record.bits.capacity)) return rc;
    const BvRc rc = bvOpen(txn, record.name, vector);
    return rc || !isNew ? rc : bvSetBits(*vector, {0, record.bits.capacity});
}

static BvRc clearBits(BvHandle& vector, const DlReader::Bits& bits)
{
    const auto isSet = [&](std::uint32_t bit) {
        return (bits.map[bit / 8] & std::byte(0x80 >> bit % 8)) != std::byte{};
    };
    // Resets each run of zero bits with one call. If the map begins with 11100111, `bit` moves
    // from 3 to 5 and {first + 3, 2} is reset; the loop's own step then passes bit 5, which is
    // known to be set.
    for (std::uint32_t bit = 0; bit < bits.count; bit++) {
        const std::uint32_t start = bit;
        while (bit < bits.count && !isSet(bit)) bit++;
        if (bit == start) continue;
        if (const BvRc rc = bvResetBits(vector, {bits.first + start, bit - start})) return rc;
    }
    return bvOk;
}

bool DlLoad::addBits(const DlReader& record)
{
    BvHandle* vector = nullptr;
    BvRc rc = openVector(*txn, record, vector);
    if (!rc) rc = clearBits(*vector, record.bits);
    counts.bitPages++;
    if (!rc) return commit();
    return fail(rc == bvNoDbSpace ? int{tbNoDbSpace} : rc == bvNoLogSpace ? int{tbNoLogSpace} : int{rc}, record.name);
}

// ---- Records of a dump ---------------------------------------------------------------------------------------------

bool DlLoad::add(const DlReader& record)
try {
    if (record.type != DlRecordType::rows && record.type != DlRecordType::bits) return true;
    if (!begin()) return false;
    return record.type == DlRecordType::rows ? addRows(record) : addBits(record);
} catch (const DbPageLost&) {
    return fail(tbNotAvailable, record.name);
}

std::string dlFindContent()
try {
    std::vector<std::string> names;
    dbForEachObject([&](const DbObjDesc& object) { names.push_back(object.name); });
    for (const std::string& name : names) {
        const std::shared_ptr<DbObjDesc> object = dbFindObject(name);
        TbEncodedRow row;
        // An empty table does not count as content, but an object of another kind does, whatever
        // it holds.
        if (object->kind != objTable || tbTreeSeek(*object, {}, 0, TbSeek::atOrAfter, row) == treeOk) return name;
    }
    return {};
} catch (const DbPageLost& lost) {
    return "of page " + std::to_string(lost.page);
}

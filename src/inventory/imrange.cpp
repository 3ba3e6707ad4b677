// Finds the lowest and the highest id of the objects that were stored in a time span.
#include "inventory/imrange.h"

#include "inventory/im_private.h"

// Reads all rows: the ids do not follow the dates, since imported objects keep the dates of their first storing.
template <typename Row>
static ImRc widen(TmTxnDesc* txn, const Table<Row>& table, const Date& begin, const Date& end, ImObjectSpan& span)
{
    TbRc rc;
    TableScan<Row> rows = table.scan(txn, rc);
    rows.readOnly(table.bitsOf(&Row::id, &Row::inserted));
    for (const Row& row : rows) {
        if (row.inserted < begin || end < row.inserted) continue;
        if (!span.first.id || row.id < span.first.id) span.first = {row.id, row.inserted};
        if (row.id > span.last.id) span.last = {row.id, row.inserted};
    }
    return imTableRc(HERE, rc);
}

static ImRc findSpan(TmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& span)
{
    span = {};
    ImRc rc = widen(txn, backupObjects, begin, end, span);
    if (!rc) rc = widen(txn, archiveObjects, begin, end, span);
    return rc ? rc : widen(txn, spaceManagedObjects, begin, end, span);
}

static ImRc writeRange(const ObjectRange& range)
{
    TmTxn txn(HERE);
    if (imLockGlobalAttributes(txn, LockMode::sharedIntentExclusive) != imOk) return imLockConflict;
    if (const ImRc rc = imTableRc(HERE, objectRanges.remove(txn, range), imOk)) return rc;
    if (const ImRc rc = imTableRc(HERE, objectRanges.insert(txn, range))) return rc;
    return imCommit(HERE, txn);
}

ImRc imSetObjectRange(TmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found)
{
    ImRc rc = findSpan(txn, begin, end, found);
    if (!rc && !found.first.id) { // the next object
        rc = findSpan(txn, end, foreverDate, found);
        found.last = found.first;
    }
    if (!rc && !found.first.id) { // the last one
        rc = findSpan(txn, noDate, begin, found);
        found.first = found.last;
    }
    if (rc || !found.first.id) return rc ? rc : imNotFound;
    ObjectRange range;
    range.begin = begin;
    range.end = end;
    range.low = found.first.id;
    range.high = found.last.id + 1;
    rc = writeRange(range);
    if (rc) return rc;
    const Locked lock(IMV->mutex);
    IMV->range = range;
    return imOk;
}

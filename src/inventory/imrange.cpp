// Finds the first and the last object that were stored in a time span.
#include "inventory/imrange.h"

#include "inventory/im_private.h"
#include "output/outmsg.h"
#include "output/trace.h"

static ImRc readDate(tmTxnDesc* txn, const StoredObject& object, Date& inserted)
{
    BackupObject backup;
    ArchiveObject archive;
    SpaceManagedObject spaceManaged;
    ImRc rc = imNotFound;
    if (object.copy == ImCopy::backup) rc = ImGetBackupRow(txn, object.id, backup);
    if (object.copy == ImCopy::archive) rc = ImGetArchiveRow(txn, object.id, archive);
    if (object.copy == ImCopy::spaceManaged) rc = ImGetSpaceMgRow(txn, object.id, spaceManaged);
    inserted = std::max({backup.inserted, archive.inserted, spaceManaged.inserted}); // only one row was found
    return rc == imNotFound ? imOk : rc;
}

namespace
{
class DateSearch
{
public:
    explicit DateSearch(tmTxnDesc* txn) : txn(txn) {}

    ImRc open()
    {
        if (const ImRc rc = imTableRc(HERE, tbOpen(txn, storedObjects.name, table), DIAG_TB_OPEN, storedObjects))
            return rc;
        for (const bool backwards : {false, true}) {
            int rc;
            for (const StoredObject& object : storedObjects.scanBetween(*table, rc, {}, backwards)) {
                (backwards ? lastId : firstId) = object.id;
                break;
            }
            if (rc) return imTableRc(HERE, rc, DIAG_TB_FETCH, storedObjects);
        }
        return firstId ? imOk : imNotFound;
    }

    ImRc find(const Date& begin, const Date& end, ImObjectSpan& found)
    {
        if (const ImRc rc = findEnd(true, begin, found.first)) return rc;
        firstId = found.first.id; // a span without objects yields the next object after it
        return findEnd(false, end, found.last);
    }

private:
    // Finds the first object since `date` or, without `first`, the last one until `date`. If none: the nearest one.
    ImRc findEnd(bool first, const Date& date, ImDatedObject& result)
    {
        std::uint64_t low = firstId, high = lastId;
        if (const ImRc rc = next(first ? high : low, first ? low : high, first, result)) return rc;
        while (low <= high) {
            const std::uint64_t middle = low + (high - low) / 2;
            ImDatedObject found;
            if (const ImRc rc = next(middle, first ? high : low, !first, found)) return rc;
            const bool isInside = !found.id || (first ? found.inserted >= date : found.inserted <= date);
            if (isInside && found.id) result = found;
            const std::uint64_t border = isInside ? middle : found.id;
            if (first == isInside)
                high = border - 1;
            else
                low = border + 1;
        }
        if (!result.id) result.id = first ? firstId : lastId; // no object has a date
        TRACE(SETOBJRANGE, "Found object %s.", imFormatId(result.id).c_str());
        return imOk;
    }

    // Finds the next object that has a date. Gives up after 1000 objects without a date; `found.id` is 0 then.
    ImRc next(std::uint64_t from, std::uint64_t to, bool backwards, ImDatedObject& found)
    {
        int mostPassed = 1000, rc;
        const tbColValue start = from, end = to;
        const tbColumns startKey(&start, 1), endKey(&end, 1);
        found = {};
        for (const StoredObject& object : storedObjects.scanBetween(
                 *table, rc, backwards ? tbBounds{endKey, startKey} : tbBounds{startKey, endKey}, backwards)) {
            Date inserted{};
            if (object.headerSize.value_or(0))
                if (const ImRc failed = readDate(txn, object, inserted)) return failed;
            if (!inserted.isNone()) found = {object.id, inserted};
            if (found.id || !--mostPassed) break;
        }
        return imTableRc(HERE, rc, DIAG_TB_FETCH, storedObjects);
    }

    tmTxnDesc* const txn;
    tbHandle* table = nullptr;
    std::uint64_t firstId = 0, lastId = 0;
};
} // namespace

static ImRc writeRange(const ObjectRange& range)
{
    tmTxn txn(HERE);
    if (!txn) {
        outMsgf(DIAG_TXN_FAILED, HERE);
        return imInternal;
    }
    if (ImLockGlobalAttributes(txn, LockMode::sharedIntentExclusive)) return imLockConflict;
    const int gone = objectRanges.remove(txn, range);
    if (gone && gone != tbNotFound) return imTableRc(HERE, gone, DIAG_TB_DELETE, objectRanges);
    if (const ImRc rc = imTableRc(HERE, objectRanges.insert(txn, range), DIAG_TB_INSERT, objectRanges)) return rc;
    return imCommit(HERE, txn);
}

ImRc imSetObjectRange(tmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found)
{
    DateSearch search(txn);
    if (const ImRc rc = search.open()) return rc;
    if (const ImRc rc = search.find(begin, end, found)) return rc;
    ObjectRange range;
    range.begin = begin;
    range.end = end;
    range.low = found.first.id;
    range.high = found.last.id + 1;
    if (const ImRc rc = writeRange(range)) return rc;
    const Locked lock(IMV->mutex);
    IMV->range = range;
    return imOk;
}

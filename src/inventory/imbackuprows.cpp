// Merges two streams: the table's rows except references to long names, and the backups with long names.
#include "inventory/imbackuprows.h"

#include "inventory/im_private.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongtext.h"

static constexpr std::size_t highColumn = 4;
static constexpr std::uint64_t theHigh = 1 << highColumn, wholeKey = 0xFF; // bits of columns

static bool hasLongHigh(TbColumns bound) { return bound.size() > highColumn && imIsLongName(bound[highColumn].text()); }

static TbColumns shorten(TbColumns bound, std::vector<TbColValue>& room)
{
    if (!hasLongHigh(bound)) return bound;
    room.assign(bound.begin(), bound.begin() + highColumn);
    room.emplace_back(bound[highColumn].text().substr(0, imLongestHighName));
    return room;
}

ImRc ImBackupRows::open(TmTxnDesc* reader, const TbBounds& bounds, std::span<const TbLimits> limits)
{
    txn = reader;
    if (!table.get())
        if (const ImRc failed = imTableRc(HERE, table.open(txn, backupObjects.name))) return failed;
    std::vector<TbColValue> low, high;
    // A short name that equals the beginning of a long one comes before it.
    const TbBounds ofTable{shorten(bounds.low, low), shorten(bounds.high, high),
                           bounds.lowExclusive || hasLongHigh(bounds.low),
                           bounds.highExclusive && !hasLongHigh(bounds.high)};
    at.reset();
    rows.emplace(backupObjects.scanBetween(*table.get(), rc, ofTable, backwards));
    if (rc) return imTableRc(HERE, rc);
    tbSetScanLimits(*table.get(), limits);
    last = Source::both;
    const ImRc failed = openNames(bounds);
    rows->readOnly(fields | (names ? wholeKey : theHigh)); // merging compares the keys
    return failed;
}

static bool isOneShortName(const TbBounds& bounds)
{
    return bounds.low.size() > highColumn && bounds.high.size() > highColumn && !hasLongHigh(bounds.low) &&
           bounds.low[highColumn].text() == bounds.high[highColumn].text();
}

ImRc ImBackupRows::openNames(const TbBounds& bounds)
{
    names.reset();
    if (isOneShortName(bounds)) return imOk;
    if (!hasLongNames) {
        ImNameTree tree;
        const auto node = static_cast<std::uint32_t>(bounds.low[0].number()),
                   fs = static_cast<std::uint32_t>(bounds.low[1].number());
        if (const ImRc failed = imOpenNameTree(txn, node, fs, tree)) return failed;
        if (const ImRc failed = imHasLongNames(tree, hasLongNames.emplace())) return failed;
    }
    return *hasLongNames ? names.emplace().open(txn, bounds, backwards) : imOk;
}

ImRc ImBackupRows::readTable()
{
    do {
        if (!at)
            at = rows->begin();
        else if (*at != rows->end())
            ++*at;
        shortRow = *at != rows->end() ? &**at : nullptr;
    } while (shortRow && imIsLongNameReference(shortRow->high));
    return imTableRc(HERE, rc);
}

ImRc ImBackupRows::readNames()
{
    const ImRc failed = names->next(longRow);
    if (failed == imEnd) names.reset();
    return failed == imEnd ? imOk : failed;
}

ImRc ImBackupRows::next(const BackupObject*& row)
{
    if (last != Source::names)
        if (const ImRc failed = readTable()) return failed;
    if (last != Source::table && names)
        if (const ImRc failed = readNames()) return failed;
    const bool takesLong = names && (!shortRow || (imCompareBkNameKeys(longRow, *shortRow) < 0) != backwards);
    last = takesLong ? Source::names : Source::table;
    row = takesLong ? &longRow : shortRow;
    if (!row) return imEnd;
    if (!imIsLongObject(row->info)) return imOk;
    whole = *row;
    row = &whole;
    return imFetchInfo(txn, whole);
}

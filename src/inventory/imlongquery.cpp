// Walks through the tree of long names, and reads the backups with these names.
#include "inventory/imlongquery.h"

#include "inventory/im_private.h"
#include "output/outmsg.h"

// ---- Names ---------------------------------------------------------------------------------------------------------

void ImNameQuery::from(std::string_view high, const std::optional<std::string_view>& low)
{
    // The directory parts come first and the low-level name last, as `path` will hold them, so
    // that begin can match them level by level. Without `low`, the query starts at the directory
    // itself and goes on below it.
    start = imPartsOfName(high);
    if (low) start.emplace_back(*low);
}

// No separator is put between the parts, so they have to bring their delimiters along. The test is
// `i + 1` because `size() - 1` would wrap for an empty path.
std::string ImNameQuery::high() const
{
    std::string name;
    for (std::size_t i = 0; i + 1 < path.size(); i++) name += path[i].text;
    return name;
}

// Goes down to the first part below the current one. With `text`, skips the parts before this text.
ImRc ImNameQuery::enter(const std::string* text, bool exclusive)
{
    const std::uint64_t parent = path.empty() ? 0 : path.back().id;
    const std::array<TbColValue, 3> all{node, fs, parent};
    std::vector<TbColValue> first(all.begin(), all.end());
    if (text) first.emplace_back(*text);
    TbRc rc;
    // `all` has no text and so reaches to the last child of this parent, while `first` is where
    // the scan begins. A backward scan begins at the high end, so the two change places and
    // `exclusive` moves along with the text.
    const TbBounds bounds = backwards ? TbBounds{all, first, false, exclusive} : TbBounds{first, all, exclusive, false};
    for (const NamePart& part : nameParts.scanBetween(parts, rc, bounds, backwards)) {
        path.push_back(part);
        return imOk;
    }
    return rc ? imTableRc(HERE, rc) : imEnd;
}

// Goes to the next part behind the current one, or behind one of its parents.
ImRc ImNameQuery::goOn()
{
    ImRc rc = imEnd;
    while (rc == imEnd && !path.empty()) {
        // The text must outlive its part, because enter looks for the next sibling behind it. With
        // the path A, B, C and nothing behind C, the second round removes B and looks behind B
        // under A.
        const std::string text = std::move(path.back().text);
        path.pop_back();
        rc = enter(&text, true);
    }
    return rc;
}

// Follows `start` down as long as the tree has the same parts. If a level has nothing at or behind
// the wanted text, goOn continues behind the parent. If it has a different part, that part is
// already beyond the start, and the remaining texts must not be applied below it.
ImRc ImNameQuery::begin()
{
    if (start.empty()) return enter(nullptr, false);
    for (const std::string& text : start) {
        if (const ImRc rc = enter(&text, false)) return rc == imEnd ? goOn() : rc;
        if (path.back().text != text) break;
    }
    return imOk;
}

// Stops at a part with `uses`. Other parts are passed on the way down, or left through goOn if
// they have no children. A later call goes on beside the last name and not below it, so a part
// with uses counts as the end of a name.
ImRc ImNameQuery::next()
{
    ImRc rc = hasBegun ? goOn() : begin();
    hasBegun = true;
    while (!rc && !path.back().uses) {
        rc = enter(nullptr, false);
        if (rc == imEnd) rc = goOn();
    }
    return rc;
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

using BackupKey = std::array<TbColValue, 8>;

// Callers cut this key by position: the first 4 columns end with the type, the first 6 with the
// low-level name.
static BackupKey keyOf(const BackupObject& row)
{
    return {tbfield::get(row.node), tbfield::get(row.fs),  tbfield::get(row.state),     tbfield::get(row.type),
            tbfield::get(row.high), tbfield::get(row.low), tbfield::get(row.copyGroup), tbfield::get(row.id)};
}

// Bounds and rows are compared in this encoded form, to follow the order of the table. A negative
// size from tbEncodeCols leaves an empty key.
static std::vector<std::byte> encode(TbColumns columns)
{
    std::size_t room = 0;
    for (const TbColValue& column : columns) room += column.text().size() + 16;
    std::vector<std::byte> encoded(room);
    const int size = tbEncodeCols(columns, encoded);
    encoded.resize(size < 0 ? 0 : static_cast<std::size_t>(size));
    return encoded;
}

int imCompareBkNameKeys(const BackupObject& a, const BackupObject& b)
{
    return tbCompareKeys(encode(keyOf(a)), encode(keyOf(b)), 8);
}

ImBkNameQuery::Bound ImBkNameQuery::boundOf(TbColumns columns, bool isExclusive)
{
    return {encode(columns), static_cast<int>(columns.size()), isExclusive};
}

// 0 means equal in the columns that both have: a bound of 3 columns and a row of 6 are compared by
// 3.
int ImBkNameQuery::Bound::compare(TbColumns row) const
{
    return tbCompareKeys(encode(row), key, std::min(columns, static_cast<int>(row.size())));
}

// Where rows with these first columns lie in the query's direction: -1 before, 0 perhaps inside, 1 behind the bounds.
int ImBkNameQuery::sideOf(TbColumns row) const
{
    const int count = static_cast<int>(row.size()), direction = backwards ? -1 : 1;
    const int begin = direction * nearBound.compare(row), end = direction * farBound.compare(row);
    // An exclusive bound shuts out a row only when all columns of the bound were compared. If it
    // has 6 columns and `row` has 4 equal ones, the answer is 0, because other names of this type
    // may still lie inside.
    if (begin < 0 || (begin == 0 && nearBound.isExclusive && count >= nearBound.columns)) return -1;
    return end > 0 || (end == 0 && farBound.isExclusive && count >= farBound.columns);
}

// ---- Backups -------------------------------------------------------------------------------------------------------

ImRc ImBkNameQuery::open(TmTxnDesc* txn, const TbBounds& bounds, bool goesBackwards)
{
    if (bounds.low.size() < 2 || bounds.high.size() < 2 || tbCompareKeys(encode(bounds.low), encode(bounds.high), 2)) {
        outDiagf(HERE, "Bk Name query must have nodeId and FsId specified for lower and upper bounds.");
        return imInternal;
    }
    backwards = goesBackwards;
    nearBound = boundOf(bounds.low, bounds.lowExclusive);
    farBound = boundOf(bounds.high, bounds.highExclusive);
    if (backwards) std::swap(nearBound, farBound);
    const TbColumns first = backwards ? bounds.high : bounds.low;
    // Columns 4 and 5 of the key are the high-level and low-level names. They are kept as text
    // because the start is looked up in the tree of names, not among the references.
    if (first.size() > 4) startHigh = first[4].text();
    if (first.size() > 5) startLow = first[5].text();
    group.node = static_cast<std::uint32_t>(first[0].number());
    group.fs = static_cast<std::uint32_t>(first[1].number());

    if (const ImRc rc = imTableRc(HERE, parts.open(txn, nameParts.name))) return rc;
    return imTableRc(HERE, backups.open(txn, backupObjects.name));
}

// The filespace's first row from these columns on. `exclusive`: rows that begin with them are skipped.
template <typename... Column>
std::optional<BackupObject> ImBkNameQuery::firstBeyond(TbRc& rc, bool exclusive, Column... column)
{
    const std::array<TbColValue, 2> all{group.node, group.fs};
    const std::array<TbColValue, 2 + sizeof...(Column)> first{group.node, group.fs, column...};
    const TbBounds bounds = backwards ? TbBounds{all, first, false, exclusive} : TbBounds{first, all, exclusive, false};
    // One row is enough. An empty result means either the end or an error, and `rc` tells which.
    for (const BackupObject& row : backupObjects.scanBetween(*backups.get(), rc, bounds, backwards)) return row;
    return {};
}

// Goes to the next state and type that has backups with long names.
ImRc ImBkNameQuery::nextGroup()
{
    // The mark alone sorts before the references that begin with it. A backward search has to
    // start behind them, hence the added byte.
    const std::string references = std::string(imLongNameMark) + (backwards ? "\xFF" : "");
    for (;;) {
        TbRc rc;
        const TbColValue state = tbfield::get(group.state), type = tbfield::get(group.type);
        // The exclusive search by state and type jumps over all remaining rows of the group just
        // done.
        const auto next = hasGroup ? firstBeyond(rc, true, state, type) : firstBeyond(rc, false);
        if (!next) return rc ? imTableRc(HERE, rc) : imEnd;
        hasGroup = true;
        group.state = next->state;
        group.type = next->type;
        const int side = sideOf(TbColumns(keyOf(group)).first(4));
        if (side > 0) return imEnd;
        if (side < 0) continue;
        // This search is not limited to the group. Without a reference here it may find an
        // ordinary name or a row of another type, hence both checks below.
        const auto reference =
            firstBeyond(rc, false, tbfield::get(group.state), tbfield::get(group.type), TbColValue(references));
        if (rc) return imTableRc(HERE, rc);
        const bool isInGroup = reference && reference->state == group.state && reference->type == group.type;
        if (isInGroup && imIsLongNameReference(reference->high)) return imOk;
    }
}

ImRc ImBkNameQuery::readVersions()
{
    // The reference goes into a copy, because `group` must keep the full names that the rows get
    // back below.
    BackupObject key = group;
    imMakeReference(names->id(), key.high, key.low);
    const BackupKey columns = keyOf(key);
    const TbColumns name = TbColumns(columns).first(6);
    TbRc rc;
    for (const BackupObject& row : backupObjects.scanBetween(*backups.get(), rc, {name, name}, backwards)) {
        versions.push_back(row);
        versions.back().high = group.high;
        versions.back().low = group.low;
    }
    return imTableRc(HERE, rc);
}

// imOk does not promise any versions: the names may be used up for this group, or the name may lie
// before the bounds or have no backups in this group. next then asks again.
ImRc ImBkNameQuery::nextName()
{
    if (!names) {
        if (const ImRc rc = nextGroup()) return rc;
        names.emplace(*parts.get(), group.node, group.fs, backwards);
        // The starting name applies only to the group in which the near bound lies. Later groups
        // begin with the filespace's first name.
        if (startHigh && nearBound.compare(TbColumns(keyOf(group)).first(4)) == 0) names->from(*startHigh, startLow);
    }
    const ImRc rc = names->next();
    if (rc == imEnd) names.reset();
    if (rc) return rc == imEnd ? imOk : rc;
    group.high = names->high();
    group.low = names->low();
    const int side = sideOf(TbColumns(keyOf(group)).first(6));
    return side > 0 ? imEnd : side < 0 ? imOk : readVersions();
}

// Rows come out in key order, since nextGroup advances state and type, and nextName walks through
// the names again for each group. `names` moves on only when `versions` is used up, so nameId
// still fits the row returned.
ImRc ImBkNameQuery::next(BackupObject& row)
{
    for (;;) {
        while (read < versions.size()) {
            row = std::move(versions[read++]);
            const int side = sideOf(keyOf(row));
            if (side == 0) return imOk;
            if (side > 0) return imEnd;
        }
        versions.clear();
        read = 0;
        if (const ImRc rc = nextName()) return rc;
    }
}

// Queries on archives, which are read in portions. The filespace is locked while a portion is read.
#include "inventory/imarchivequery.h"

#include <algorithm>

#include "accounts/node.h"
#include "accounts/settings.h"
#include "inventory/imaccess.h"
#include "inventory/imdescription.h"
#include "inventory/imfs.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imscan.h"
#include "kernel/pattern.h"
#include "output/outmsg.h"
#include "policy/policy.h"

// Finds the archives that fit a query and that its reader may see, and hands them out one by one.
// ImArchiveQuery::next empties a piece and has readPiece fill another under a shared lock. The
// first piece chooses a source of rows, by names or by description, which merely narrows the
// search; take then tests the row fully and has ImArchiveView judge access and expiry. A piece
// ends at 100 results or 5000 rows read, so a query with few matches also releases the lock
// regularly. A single archive is tested through the same view.
static constexpr std::size_t pieceSize = 100, mostReadAtOnce = 5000;

// ---- The reader's view ---------------------------------------------------------------------------------------------

struct ImArchiveView::State {
    TmTxnDesc* const txn;
    const ImReader reader;
    const std::string readerName;
    // Null if the domain cannot be opened. The constructor cannot report that, so look does.
    const PolicyPointer policy; // of the archives' node
    // Taken once, so that a query that runs past midnight judges its archives by the same date.
    const Date now;
    const bool hidesExpired;
    std::optional<AccessRule> granted;
};

ImArchiveView::ImArchiveView(TmTxnDesc* txn, const ImReader& reader, std::uint32_t node, bool hidesExpired)
    : state(new State{txn, reader, admNodeNameForId(reader.node), pmOpenDomain(node), localDate(), hidesExpired, {}})
{
}
// Defaulted here because State is complete only in this file.
ImArchiveView::~ImArchiveView() = default;

// On its own node a reader without an owner sees everything, and a user sees its own archives,
// directories and object sets. Another user's file needs a rule even on the same node. Rules do
// not open object sets, so those of other nodes are refused without a search.
ImRc ImArchiveView::mayRead(const ArchiveObject& archive)
{
    const ImReader& reader = state->reader;
    const bool isOwner = reader.owner.empty() || reader.owner == archive.owner;
    const bool isOpen = archive.type == ImObject::directory || imIsObjectSet(archive.type);
    if (archive.node == reader.node && (isOwner || isOpen)) return imOk;
    if (imIsObjectSet(archive.type)) return imNotAuthorized;
    return imCheckAuthorization(state->txn,
                                {archive.node, archive.fs, archive.owner, archive.high, archive.low, ImCopy::archive,
                                 state->readerName, reader.owner},
                                state->granted);
}

static Date endOf(const ArchiveObject& archive, const Policy& policy, const std::optional<Date>& since)
{
    std::optional<ArchiveDays> kept;
    // Takes the first class that still has archive days: the archive's own, then the default
    // class, then the grace class.
    for (const std::uint32_t managementClass : {archive.managementClass, pmDefaultClass, pmGraceClass})
        if (!kept) kept = policy.archiveDays(managementClass);
    // A set brings its own number of days, which replaces what a class may have given.
    if (imIsObjectSet(archive.type)) kept = ArchiveDays{static_cast<std::uint16_t>(archive.setDays.value_or(0))};
    // Retention that has not begun has no end yet, and is treated like one that is kept forever.
    if (!since || !kept || kept->days == pmKeepForever) return foreverDate;
    const Date end = addDays(*since, kept->days);
    // The later of two dates counts. Inserted on day 100, with an event on day 110, 30 days and a
    // least of 60, an archive would end on day 140 but is kept until day 160.
    return kept->least ? std::max(end, addDays(archive.inserted, *kept->least)) : end;
}

// Tries the sources in order: the insertion date for sets, the row's own retention, then its
// expiring entry. If none has a date, `since` stays null with imOk, which means that the retention
// waits for its event.
static ImRc findBegin(TmTxnDesc* txn, const ArchiveObject& archive, std::optional<Date>& since)
{
    if (imIsObjectSet(archive.type)) since = archive.inserted;
    if (!since && !archive.retention.isNull()) since = archive.retention.date();
    if (since) return imOk;
    ExpiringObject entry;
    const ImRc rc = imGetArchExpObjRow(txn, archive, entry);
    if (!rc) since = entry.since;
    return rc == imNotFound ? imOk : rc;
}

ImRc ImArchiveView::look(ImFoundArchive& archive)
{
    if (!state->policy) {
        outDiagf(HERE, "The policy domain of node %u cannot be opened.", archive.node);
        return imInternal;
    }
    if (imIsArchiveDateNone(archive)) return imNotFound;
    // An archive that the reader may not see gives the same result as one that does not exist.
    if (const ImRc rc = mayRead(archive)) return rc == imNotAuthorized ? imNotFound : rc;
    std::optional<Date> since;
    if (const ImRc rc = findBegin(state->txn, archive, since)) return rc;
    archive.hasBegun = since.has_value();
    archive.expires = endOf(archive, *state->policy, since);
    // Directories and held archives stay visible after their end. For others the end date itself
    // already counts as expired.
    const bool isHidden = state->hidesExpired && archive.type != ImObject::directory && !archive.isHeld() &&
                          archive.expires <= state->now;
    return isHidden ? imNotFound : imOk;
}

// ---- The rows that can fit -----------------------------------------------------------------------------------------

namespace
{
struct Names { // bounds of the names that can match; empty: all names
    std::vector<std::string> from{}, to{};
    bool hasReferences = true; // false: references to long names are read separately
};
} // namespace

// The names follow each other in the key, so a high name without a usable prefix ends the search
// for bounds: the low name could not narrow the scan. The bounds may admit too much, as take
// compares the full names later.
static Names shortNames(const ImArchiveWanted& wanted)
{
    Names names;
    const std::pair<const std::string&, std::size_t> columns[] = {{wanted.high, imLongestHighName},
                                                                  {wanted.low, imLongestLowName}};
    for (const auto& [pattern, longest] : columns) {
        std::string low, high;
        if (patternPrefix(pattern, longest, low, high) == PATTERN_ANY) break;
        names.from.push_back(std::move(low));
        names.to.push_back(std::move(high));
        // Set once the high name is bounded, since references then lie outside the pattern's range
        // or are there by chance. With an unbounded high name the scan meets them anyway.
        names.hasReferences = false;
    }
    return names;
}

static ImRc longNames(TmTxnDesc* txn, const ImArchiveWanted& wanted, std::vector<Names>& names)
{
    std::string high = wanted.high, low = wanted.low;
    // References do not show the full name, so a pattern with wildcards must read the whole range
    // of them and leave the comparison to take.
    if (patternHasWildcards(high) || patternHasWildcards(low)) {
        names.push_back({{imLongNameMark}, {imLongNameMark + std::string("\xFF")}}); // including names in Unicode
        return imOk;
    }
    const ImRc rc = imResolveLongName(txn, wanted.node, wanted.fs, high, low);
    // An exact name resolves to one reference, which serves as both bounds. If the long name is
    // unknown, no range is added and the query simply finds nothing there.
    if (!rc) names.push_back({{high, low}, {high, low}});
    return rc == imNotFound ? imOk : rc;
}

static ImRc findNames(TmTxnDesc* txn, const ImArchiveWanted& wanted, std::vector<Names>& names)
{
    const Names bounds = shortNames(wanted);
    // A first bound that is already a long name cannot match a name stored in the row itself.
    const bool canBeShort = bounds.from.empty() || !imIsLongName(bounds.from[0]);
    if (canBeShort) names.push_back(bounds);
    const bool canBeLong = patternHasWildcards(wanted.high) || imIsLongName(wanted.high);
    return bounds.hasReferences || !canBeLong ? imOk : longNames(txn, wanted, names);
}

// Gives rows as they are stored, so names can still be references. The end is reported as imEnd.
class ImArchiveRows
{
public:
    virtual ~ImArchiveRows() = default;
    virtual ImRc next(ArchiveObject& row) = 0;
};

namespace
{
// Scans one key range after another, for each pair of wanted type and name bounds.
class NamedRows final : public ImArchiveRows
{
public:
    NamedRows(TmTxnDesc* txn, const ImArchiveWanted& wanted, std::vector<Names> names)
        : wanted(wanted), names(std::move(names)), scan(txn, archiveObjects)
    {
    }

    ImRc next(ArchiveObject& row) override
    {
        for (;;) {
            // Before the first range `current` is null, which is handled like the end of a range.
            const ImRc rc = current ? scan.next(row) : imEnd;
            if (rc == imEnd && !beginNext()) return imEnd;
            if (rc && rc != imEnd) return rc;
            // Drops references that happen to fall within the bounds of short names. They have a
            // range of their own, and would otherwise be found twice.
            if (!rc && (current->hasReferences || !imIsLongNameReference(row.high))) return imOk;
        }
    }

private:
    // Bounds can end before the names, and then cover the whole filespace and type.
    std::vector<TbColValue> boundOf(const std::vector<std::string>& columns) const
    {
        std::vector<TbColValue> bound{wanted.node, wanted.fs, tbfield::get(wanted.types[type])};
        bound.insert(bound.end(), columns.begin(), columns.end());
        return bound;
    }

    bool beginNext()
    {
        // Goes through the names first and then to the next type. Two types and two bounds give
        // the order (0,0), (0,1), (1,0), (1,1), and then the type number reaches the size.
        current = current ? current + 1 : names.data();
        if (current == names.data() + names.size()) {
            type++;
            current = names.data();
        }
        // Must stand before `current` is read: with no names at all it points to nothing.
        if (names.empty() || type == wanted.types.size()) return false;
        const std::vector<TbColValue> from = boundOf(current->from), to = boundOf(current->to);
        scan.begin({from, to});
        return true;
    }

    const ImArchiveWanted& wanted;
    // Constant, because `current` points into it.
    const std::vector<Names> names;
    ImScan<ArchiveObject> scan;
    const Names* current = nullptr;
    std::size_t type = 0;
};

// Reads the entries under each description found, and fetches the archive for each entry by its
// id. The entry type selects between the two tables of entries.
template <typename Entry> class DescribedRows final : public ImArchiveRows
{
public:
    DescribedRows(TmTxnDesc* txn, const Table<Entry>& table, const ImArchiveWanted& wanted,
                  std::vector<std::uint32_t> descriptions)
        : txn(txn), wanted(wanted), descriptions(std::move(descriptions)), scan(txn, table)
    {
    }

    ImRc next(ArchiveObject& row) override
    {
        Entry entry;
        ImRc rc = hasBegun ? scan.next(entry) : imEnd;
        // A loop, as a description can have no entries in this filespace. Descriptions are used up
        // from the back.
        while (rc == imEnd && !descriptions.empty()) {
            const TbColValue key[] = {wanted.node, descriptions.back(), wanted.fs};
            descriptions.pop_back();
            scan.begin({key, key});
            hasBegun = true;
            rc = scan.next(entry);
        }
        if (!rc) rc = imGetArchiveRow(txn, entry.id, row);
        // An entry whose archive is missing means that the tables disagree, which must not pass
        // for an ordinary miss.
        return rc == imNotFound ? imInternal : rc;
    }

private:
    TmTxnDesc* const txn;
    const ImArchiveWanted& wanted;
    std::vector<std::uint32_t> descriptions;
    ImScan<Entry> scan;
    bool hasBegun = false;
};
} // namespace

// The same description can exist for several owners, so the result can hold several ids. Rows
// without an id are passed over.
static ImRc findDescriptions(TmTxnDesc* txn, const ImArchiveWanted& wanted, std::vector<std::uint32_t>& ids)
{
    TbRc rc;
    for (const ArchiveDescription& each : archiveDescriptions.scan(txn, rc, wanted.node, wanted.description))
        if (each.id && matchPattern(each.owner, wanted.owner)) ids.push_back(*each.id);
    return imTableRc(HERE, rc);
}

static ImRc isFoundByDescription(TmTxnDesc* txn, const ImArchiveWanted& wanted, bool& is)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    // Must run before areSorted is read from the part below.
    const ImRc rc = imReadArchivesSorted(*part, wanted.node);
    // A query for object sets alone can use the descriptions even if the node's archives are not
    // sorted by them. In both cases the description must be given exactly, since it is looked up
    // as a key.
    const bool areSorted = part->areSorted || std::all_of(wanted.types.begin(), wanted.types.end(), imIsObjectSet);
    is = areSorted && !wanted.description.empty() && !patternHasWildcards(wanted.description);
    return rc;
}

ImRc ImArchiveQuery::open()
{
    bool isDescribed, haveNames;
    if (const ImRc rc = isFoundByDescription(txn, wanted, isDescribed)) return rc;
    if (!isDescribed) {
        std::vector<Names> names;
        const ImRc rc = findNames(txn, wanted, names);
        if (!rc) rows = std::make_unique<NamedRows>(txn, wanted, std::move(names));
        return rc;
    }
    std::vector<std::uint32_t> ids;
    if (const ImRc rc = findDescriptions(txn, wanted, ids)) return rc;
    // Tells which of the two tables holds the node's entries; reading the other would miss them.
    if (const ImRc rc = imHaveEntriesNames(txn, wanted.node, haveNames)) return rc;
    if (haveNames)
        rows = std::make_unique<DescribedRows<DescribedObject>>(txn, describedObjects, wanted, std::move(ids));
    else
        rows = std::make_unique<DescribedRows<DescribedArchive>>(txn, describedArchives, wanted, std::move(ids));
    return imOk;
}

// ---- The query -----------------------------------------------------------------------------------------------------

ImArchiveQuery::ImArchiveQuery(TmTxnDesc* txn, const ImReader& reader, ImArchiveWanted wanted)
    : txn(txn), wanted(std::move(wanted)), view(txn, reader, this->wanted.node, admIsArchRetProt())
{
}
ImArchiveQuery::~ImArchiveQuery() = default;

static bool isBetween(const Date& date, const Date& from, const Date& to) { return from <= date && date <= to; }

// Tests what the stored row shows by itself, before costlier reads. Names are left to take, as
// they can be references here. A copy group or management class of 0 fits all.
static bool fits(const ArchiveObject& row, const ImArchiveWanted& wanted)
{
    return std::find(wanted.types.begin(), wanted.types.end(), row.type) != wanted.types.end() &&
           (!wanted.copyGroup || row.copyGroup == wanted.copyGroup) &&
           (!wanted.managementClass || row.managementClass == wanted.managementClass) &&
           isBetween(row.inserted, wanted.insertedFrom, wanted.insertedTo) && matchPattern(row.owner, wanted.owner) &&
           matchPattern(row.description, wanted.description);
}

ImRc ImArchiveQuery::take(const ArchiveObject& row)
{
    if (!fits(row, wanted)) return imOk;
    ImFoundArchive found{row};
    // The full names are needed for the patterns below and for the access rules in look. A
    // reference without its long name is an internal error.
    ImRc rc = imFetchLongName(txn, row.node, row.fs, found.high, found.low);
    if (rc) return rc == imNotFound ? imInternal : rc;
    if (!matchPattern(found.high, wanted.high) || !matchPattern(found.low, wanted.low)) return imOk;
    rc = view.look(found);
    // Hidden, expired or forbidden archives are passed over and do not end the query.
    if (rc) return rc == imNotFound ? imOk : rc;
    if (!isBetween(found.expires, wanted.expiresFrom, wanted.expiresTo)) return imOk;
    piece.push_back(std::move(found));
    // The info is fetched last, for archives that are really handed out, and goes straight into
    // the piece.
    return imFetchInfo<ArchiveObject>(txn, piece.back());
}

ImRc ImArchiveQuery::readPiece()
{
    piece.clear();
    given = 0;
    if (imIsFsHidden(wanted.node, wanted.fs)) return imNoFs;
    // Held until this function returns, so the filespace is free while the caller works through
    // the piece.
    const ImFsLocked locked(txn, wanted.node, wanted.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    // Opened once, under the lock. Later pieces continue the same rows where the last one stopped.
    if (!rows)
        if (const ImRc rc = open()) return rc;
    ArchiveObject row;
    // If 5000 rows yield 40 results, the piece ends with 40 and the next one reads on.
    for (std::size_t read = 0; piece.size() < pieceSize && read < mostReadAtOnce; read++) {
        ImRc rc = rows->next(row);
        isAtEnd = rc == imEnd;
        if (isAtEnd) break;
        if (!rc) rc = take(row);
        if (rc) return rc;
    }
    return imOk;
}

ImRc ImArchiveQuery::next(ImFoundArchive& archive)
{
    // A loop, since a piece can come back empty before the end is reached. Results already read
    // are given out before imEnd.
    while (given == piece.size()) {
        if (isAtEnd) return imEnd;
        if (const ImRc rc = readPiece()) return rc;
    }
    archive = std::move(piece[given++]);
    return imOk;
}

// ---- One archive ---------------------------------------------------------------------------------------------------

ImRc imTestArchiveObject(TmTxnDesc* txn, const ImReader& reader, std::uint64_t id, ImFoundArchive& archive)
{
    StoredObject object;
    // Read before the lock, because it tells which filespace to lock.
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    if (object.copy != ImCopy::archive && object.copy != ImCopy::objectSet) return imNotFound;
    const ImFsLocked locked(txn, object.node, object.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    if (const ImRc rc = imGetArchiveRow(txn, id, archive)) return rc;
    // Must precede look, whose access rules compare full names.
    if (const ImRc rc = imFetchLongName(txn, object.node, object.fs, archive.high, archive.low))
        return rc == imNotFound ? imInternal : rc;
    if (const ImRc rc = imFetchInfo<ArchiveObject>(txn, archive)) return rc;
    return ImArchiveView(txn, reader, object.node).look(archive);
}

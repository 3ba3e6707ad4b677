// The audit of aggregates. Each file in an aggregate has rows in two tables.
#include "bitfile/bfauditdb.h"

#include "bitfile/bfauditdb_private.h"
#include "bitfile/bfinventory.h"
#include "kernel/bytes.h"
#include "messages/bitfile.h"

// Compares the rows of aggregates with those of the files inside them, corrects or deletes what
// does not match, and runs the audit of stored files from start to end. bfAudit first has two
// FileAudit objects restore and check the rows of files, because an aggregate is judged by a
// stored copy of it. Then auditAggregates gives each aggregate to an AggregateAudit, along with
// the places that findUnlisted collected. Changes go through one AuditTables, which also remembers
// failures. The space on volumes is compared last, through a second AuditTables, once the first
// has ended without an error.
void bfAuditTellLost(const AuditTables& tables, std::uint64_t id, std::int32_t pool)
{
    BfObjectNames names;
    if (bfInventory().describe(tables.txn(), id, names) == bfOk) bfTellDamaged(tables.txn(), pool, names);
}

// ---- Aggregates ----------------------------------------------------------------------------------------------------

namespace
{
using Places = std::vector<AggregatedFile>;

// Audits one aggregate, in a single call of run: a second call would add the same files to the
// lists again.
class AggregateAudit
{
public:
    AggregateAudit(AuditControl& control, AuditTables& tables, AuditOwners& owners, std::uint64_t id)
        : control(control), tables(tables), owners(owners), id(id)
    {
    }
    // `members`: files that the aggregate lists. `strangers`: places in the aggregate for files that it does not list.
    void run(const std::vector<AggregateMember>& members, const Places& strangers);

private:
    // Like isBad, reports a fault and returns whether rows may be changed. Callers ask it last,
    // after their own conditions, so that nothing is reported without a fault.
    bool isExtra() { return control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX); }
    bool isBad() { return control.found(BF_AUDIT_BAD_AGGR_INFO, BF_AUDIT_BAD_AGGR_INFO_FIX, highOf(id), lowOf(id)); }
    void readPlaces(const std::vector<AggregateMember>& members);
    void sort();
    bool findCopy(std::uint64_t bitfile, BfCopy& found);
    bool isElsewhere(std::uint64_t file, std::uint64_t length);
    bool exchange(const AggregatedFile& stranger);
    bool admit(const Places& strangers);
    bool adopt(std::uint64_t file);
    void restorePlace();
    void removeUnknown();
    void remove();
    bool isWhole() const;
    bool checkPlaces();
    bool correctPlace();
    void checkAttributes();

    AuditControl& control;
    AuditTables& tables;
    AuditOwners& owners;
    const std::uint64_t id;
    Aggregate attributes{};
    // Without this row there are no totals to compare with: admit then takes in strangers without
    // a limit, and isWhole is false.
    bool hasAttributes = false;
    BfCopy copy{};                       // a copy of the aggregate, in any pool
    // exchange and admit append without sorting, so run sorts again before findGap and
    // checkPlaces, which need the order.
    Places places{};                     // by offset
    std::vector<AggregateMember> lost{}; // files without a place
};
} // namespace

void AggregateAudit::sort()
{
    std::sort(places.begin(), places.end(), [](const auto& one, const auto& next) { return one.offset < next.offset; });
}

void AggregateAudit::readPlaces(const std::vector<AggregateMember>& members)
{
    for (const AggregateMember& member : members) {
        AggregatedFile place{member.file, id};
        if (tables.find(aggregatedFiles, place))
            places.push_back(place);
        else
            lost.push_back(member);
    }
    sort();
}

// ---- Files with one row instead of two -----------------------------------------------------------------------------

bool AggregateAudit::findCopy(std::uint64_t bitfile, BfCopy& found)
{
    std::vector<BfCopy> copies;
    // A failed search also gives false, as if there were no copy. The error is kept in `tables`,
    // so run can stop before it deletes rows for that reason.
    if (const BfRc rc = bfFindCopies(tables.txn(), bitfile, copies)) tables.fail(rc);
    if (!copies.empty()) found = copies.front();
    return !copies.empty();
}

// Whether the file does not exist, or has data outside of this aggregate. Copies there have the same length as here.
bool AggregateAudit::isElsewhere(std::uint64_t file, std::uint64_t length)
{
    BfCopy alone;
    if (!owners.has(file, copy.cluster.node, copy.cluster.group)) return true;
    // An aggregate has the same id as its first file. For that file, the search would find the
    // aggregate and not a copy of the file alone.
    if (file != id && findCopy(file, alone)) return true;
    const Places all = tables.all(aggregatedFiles, file);
    return std::any_of(all.begin(), all.end(),
                       [&](const AggregatedFile& place) { return place.aggregate != id && place.length != length; });
}

// Corrects a wrong file id, when one file of the aggregate has no place and one place belongs to a file that the
// aggregate does not list.
bool AggregateAudit::exchange(const AggregatedFile& stranger)
{
    // Both ids are tested with the stranger's length, since the lost file has no place to take a
    // length from. Example: file 12 is listed without a place, and file 21 has an unlisted place
    // of length 500. If 12 has a place of length 300 in another aggregate and nothing shows 21 to
    // be elsewhere, 12 is the wrong id, and its member row is changed to 21.
    const AggregateMember member = lost.front();
    const bool isMemberWrong = isElsewhere(member.file, stranger.length);
    // If both ids look wrong or both look right, nothing tells which to change, and run leaves the
    // aggregate as it is.
    if (isMemberWrong == isElsewhere(stranger.file, stranger.length)) {
        control.found(BF_AUDIT_AGGR_INCONSIST_CANTFIX, highOf(id), lowOf(id));
        return false;
    }
    if (!isBad()) return false;
    AggregatedFile right = stranger;
    if (isMemberWrong) {
        tables.replace(aggregateMembers, member, {id, stranger.file});
    } else {
        right.file = member.file;
        tables.replace(aggregatedFiles, stranger, right);
    }
    places.push_back(right);
    lost.clear();
    return true;
}

bool AggregateAudit::admit(const Places& strangers)
{
    // With fewer files than there should be, no id is wrong, but two files have lost a row each.
    const bool lacksFile = hasAttributes && places.size() + lost.size() < attributes.files;
    // Example: with 4 places, 1 lost file and 1 stranger, an aggregate of 5 files is complete, so
    // one id must be wrong. If it should have 6 files, the lost file and the stranger are two
    // different files, and the loop below takes in the stranger.
    if (strangers.size() == 1 && lost.size() == 1 && !lacksFile) return exchange(strangers.front());
    for (const AggregatedFile& stranger : strangers) {
        // The sum grows with each stranger taken in, so only those beyond the expected number of
        // files lose their rows.
        if (hasAttributes && places.size() + lost.size() >= attributes.files) {
            if (isExtra()) tables.remove(aggregatedFiles, stranger);
        } else if (isBad()) {
            tables.insert(aggregateMembers, {id, stranger.file});
            places.push_back(stranger);
        }
    }
    return true;
}

// Finds the gap between the places. False: there is no gap or more than one, or places overlap.
static bool findGap(const Places& places, std::uint64_t size, AggregatedFile& gap)
{
    // The places must be sorted by offset; `end` is where the last one looked at ends. Only the
    // offset and the length of `gap` are written, so the ids that the caller put there remain.
    std::uint64_t end = 0;
    gap.length = 0;
    // Example with size 1000: places from 0 to 300 and from 500 to 1000 leave a gap at 300 of
    // length 200. If the second place ended at 900, the look at `size` would meet a second gap and
    // fail.
    const auto look = [&](std::uint64_t next) {
        if (next < end || (next > end && gap.length)) return false;
        if (next == end) return true;
        gap.offset = end;
        gap.length = next - end;
        return true;
    };
    for (const AggregatedFile& place : places) {
        if (!look(place.offset)) return false;
        end = place.offset + place.length;
    }
    return look(size) && gap.length;
}

// Whether no file was deleted from the aggregate.
bool AggregateAudit::isWhole() const
{
    // The logical size is the sum of the files' lengths, so it equals the copy's size only while
    // no space is unused. Lost files count, as the attributes include them. A length of 0 marks a
    // file whose place could not be restored.
    return hasAttributes && attributes.logicalSize == copy.stored.bytes &&
           attributes.files == places.size() + lost.size() &&
           std::all_of(places.begin(), places.end(), [](const AggregatedFile& place) { return place.length > 0; });
}

// Assigns a file's place to this aggregate if the place names an aggregate that has no copy.
bool AggregateAudit::adopt(std::uint64_t file)
{
    for (const AggregatedFile& place : tables.all(aggregatedFiles, file)) {
        BfCopy other;
        if (place.aggregate == id || findCopy(place.aggregate, other)) continue;
        // Checks only the end of the place. An overlap with other places is left to checkPlaces.
        if (place.offset + place.length > copy.stored.bytes || !isBad()) continue;
        const AggregatedFile right{file, id, place.offset, place.length};
        tables.replace(aggregatedFiles, place, right);
        places.push_back(right);
        sort();
        return true;
    }
    return false;
}

void AggregateAudit::restorePlace()
{
    AggregatedFile place{lost.empty() ? 0 : lost.front().file, id};
    // In a whole aggregate, the single gap must be the place of the single lost file. Two lost
    // files could not share out a gap between them, so they take the loop below.
    if (lost.size() == 1 && isWhole() && findGap(places, copy.stored.bytes, place)) {
        if (!isBad()) return;
        tables.insert(aggregatedFiles, place);
        places.push_back(place);
        sort();
        return lost.clear();
    }
    for (const AggregateMember& member : lost) {
        if (adopt(member.file)) continue;
        place = {member.file, id, 0, 0}; // length 0: the file can be deleted, but not read
        bfAuditTellLost(tables, member.file, copy.cluster.pool);
        if (!isBad()) continue;
        tables.insert(aggregatedFiles, place);
        places.insert(places.begin(), place);
    }
    if (control.fix) lost.clear();
}

// ---- Files without an object ---------------------------------------------------------------------------------------

void AggregateAudit::removeUnknown()
{
    // The predicate deletes rows while it runs. If corrections are not allowed, the place also
    // stays in `places`, so that the later checks see what the tables hold.
    const auto isUnknown = [this](const AggregatedFile& place) {
        if (owners.has(place.file, copy.cluster.node, copy.cluster.group) || !isExtra()) return false;
        tables.remove(aggregatedFiles, place);
        tables.remove(aggregateMembers, {id, place.file});
        return true;
    };
    std::erase_if(places, isUnknown);
}

void AggregateAudit::remove()
{
    for (const AggregatedFile& place : places) {
        tables.remove(aggregatedFiles, place);
        tables.remove(aggregateMembers, {id, place.file});
    }
    for (const AggregateMember& member : lost) tables.remove(aggregateMembers, member);
    if (hasAttributes) tables.remove(aggregates, attributes);
}

// ---- Places of files in aggregates ---------------------------------------------------------------------------------

// If exactly one place has the offset or the length of the single gap that the others leave, moves it to this gap.
bool AggregateAudit::correctPlace()
{
    // Leaves out one place at a time and looks at the gap among the others. Example with size
    // 1000: places from 0 to 300, 350 to 550 and 500 to 1000. Without the second, the gap is at
    // 300 with length 200, which is the second's length, so it moves to 300. Without the first or
    // the third, findGap fails.
    std::vector<std::pair<std::size_t, AggregatedFile>> candidates;
    for (std::size_t i = 0; i < places.size(); i++) {
        Places others = places;
        others.erase(others.begin() + static_cast<std::ptrdiff_t>(i));
        AggregatedFile right = places[i];
        if (findGap(others, copy.stored.bytes, right) &&
            (right.offset == places[i].offset || right.length == places[i].length))
            candidates.emplace_back(i, right);
    }
    if (candidates.size() != 1 || !isBad()) return false;
    const auto& [wrong, right] = candidates.front();
    tables.replace(aggregatedFiles, right);
    // This can break the order by offset, which no longer matters: only checkAttributes follows,
    // and it just adds up lengths.
    places[wrong] = right;
    return true;
}

// Checks that the files' places do not overlap and lie within the aggregate.
bool AggregateAudit::checkPlaces()
{
    std::uint64_t end = 0;
    bool isGood = true, hasGaps = false;
    for (const AggregatedFile& place : places) {
        isGood = isGood && (!place.length || place.offset >= end);
        hasGaps = hasGaps || place.offset != end;
        end = std::max(end, place.offset + place.length);
    }
    isGood = isGood && end <= copy.stored.bytes;
    // Deleted files leave gaps, so gaps are a fault only in a whole aggregate.
    if (isGood && !(isWhole() && (hasGaps || end != copy.stored.bytes))) return true;
    if (isWhole() && correctPlace()) return true;
    control.found(BF_AUDIT_AGGR_INCONSIST_CANTFIX, highOf(id), lowOf(id));
    return false;
}

void AggregateAudit::checkAttributes()
{
    // Example: places of length 300 and 200 in a copy of 1000 bytes give size 1000, logical size
    // 500 and 2 files. A place of length 0 still counts as a file.
    Aggregate right{id, copy.stored.bytes};
    for (const AggregatedFile& place : places) {
        right.logicalSize += place.length;
        right.files++;
    }
    const bool isSame = hasAttributes && right.size == attributes.size && right.logicalSize == attributes.logicalSize &&
                        right.files == attributes.files;
    if (!isSame && isBad()) tables.replace(aggregates, right);
}

void AggregateAudit::run(const std::vector<AggregateMember>& members, const Places& strangers)
{
    attributes = {id};
    hasAttributes = tables.find(aggregates, attributes);
    readPlaces(members);
    const bool isStored = findCopy(id, copy);
    // Must come before the test of isStored: after a failed search, an aggregate that is stored
    // would lose its rows.
    if (tables.hasFailed()) return;
    if (!isStored) {
        places.insert(places.end(), strangers.begin(), strangers.end());
        control.tell(BF_AUDIT_INTEG_CANTFIX_UNKNOWN, highOf(id), lowOf(id));
        if (isExtra()) remove();
        return;
    }
    if (!admit(strangers)) return;
    sort();
    restorePlace();
    removeUnknown();
    if (!places.empty() && checkPlaces()) checkAttributes();
}

// Runs before the files are audited, because FileAudit uses the result to keep or restore rows of
// aggregates that have lost their member rows.
static BfUnlisted findUnlisted(AuditTables& tables)
{
    BfUnlisted found;
    tables.each(aggregatedFiles, [&](const AggregatedFile& place) {
        AggregateMember member{place.aggregate, place.file};
        if (!tables.find(aggregateMembers, member)) found[place.aggregate].push_back(place);
    });
    return found;
}

// `removeCopies` removes a bitfile's copies in all pools.
static void auditAggregates(AuditControl& control, AuditTables& tables, AuditOwners& owners, BfUnlisted strangers,
                            const std::function<void(std::uint64_t id)>& removeCopies)
{
    std::vector<AggregateMember> members;
    // Takes the id by value, since both sources of it, `members` and the map, are cleared here.
    // Erasing the entry, even one that strangers[id] has just made, lets the loop over the
    // strangers end.
    const auto check = [&](std::uint64_t id) {
        if (tables.hasFailed()) return;
        AggregateAudit(control, tables, owners, id).run(members, strangers[id]);
        strangers.erase(id);
        members.clear();
    };
    // Relies on the rows coming aggregate by aggregate. A group is checked when the next one
    // begins, and the last group after the scan.
    tables.each(aggregateMembers, [&](const AggregateMember& member) {
        if (!members.empty() && members.front().aggregate != member.aggregate) check(members.front().aggregate);
        members.push_back(member);
    });
    if (!members.empty()) check(members.front().aggregate);
    while (!strangers.empty() && !tables.hasFailed()) check(strangers.begin()->first);
    // Comes after the checks above, because admit may have given an aggregate its member rows
    // back.
    tables.each(aggregates, [&](const Aggregate& row) {
        AggregateMember member;
        if (tables.findFirst(aggregateMembers, member, row.id) ||
            !control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            return;
        removeCopies(row.id); // before the row: else what is left would pass for the first file, which has the same id
        tables.remove(aggregates, row);
    });
}

// ---- The whole audit -----------------------------------------------------------------------------------------------

template <typename Row>
static void removeCopies(AuditTables& tables, FileAudit<Row>& files, const Table<Row>& table, std::uint64_t id)
{
    for (const Row& row : tables.all(table, id)) files.removeRows(row);
}

int bfAudit(AuditControl& control)
{
    AuditTables tables;
    const std::unique_ptr<AuditOwners> objects = bfInventory().auditOwners(tables);
    AuditOwners& owners = *objects;
    // Declared before the two audits, which keep a reference to it and so see what findUnlisted
    // puts in later.
    BfUnlisted unlisted;
    DiskFileAudit onDisk(control, tables, owners, unlisted,
                         {Strategy::disk, diskBitfiles, diskFileSegments, diskContents, damagedDiskCopies});
    SequentialFileAudit onSequential(control, tables, owners, unlisted,
                                     {Strategy::sequential, sequentialBitfiles, sequentialFileSegments,
                                      sequentialContents, damagedSequentialCopies});
    control.tell(BF_AUDIT_BEGIN);
    bfAuditCollocation(control, tables);
    bfAuditServers(control, tables);
    unlisted = findUnlisted(tables);
    control.tell(BF_AUDIT_DISK_BEGIN);
    ssRestoreSegments(control, tables);
    onDisk.restore();
    control.tell(BF_AUDIT_ARCHIVAL_BEGIN);
    onSequential.restore();
    afRestoreSegments(control, tables);
    // Needs both restorations first, because the check of a file counts its copies in the tables
    // of both strategies.
    onDisk.checkFiles();
    onSequential.checkFiles();
    auditAggregates(control, tables, owners, unlisted, [&](std::uint64_t id) {
        removeCopies(tables, onDisk, diskBitfiles, id);
        removeCopies(tables, onSequential, sequentialBitfiles, id);
    });
    onDisk.checkClusters();
    onSequential.checkClusters();
    onDisk.checkReferences();
    onSequential.checkReferences();
    dfAuditShredList(control, tables);
    if (const int rc = tables.end()) return rc;

    AuditTables places;
    // A failed search counts as owned, so that an error cannot make stored data look like unused
    // space.
    const auto isOwned = [&](std::uint32_t volume, std::uint32_t start, std::uint32_t offset) {
        VolumeContent row{volume, start, offset};
        return places.find(diskContents, row) || places.find(sequentialContents, row) || places.hasFailed();
    };
    const auto forget = [&](std::uint32_t volume, std::uint32_t start, std::uint32_t offset) {
        VolumeContent row{volume, start, offset};
        // Fills in pool, id and number, which are the key of the segment's row, so it must precede
        // both deletions.
        if (!places.find(diskContents, row)) return;
        places.remove(diskFileSegments, {row.pool, row.id, row.number});
        places.remove(diskContents, row);
    };
    const int rc = ssAuditSpace(control, isOwned, forget);
    return rc ? rc : places.end();
}

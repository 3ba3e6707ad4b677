// The audit of files in storage pools. A file has a row of its own, one per segment, and one per segment's place on a
// volume.
#include <set>

#include "bitfile/bfauditdb_private.h"
#include "bitfile/bfshred.h"
#include "kernel/bytes.h"
#include "messages/bitfile.h"

// Makes the three kinds of rows of a stored file agree with each other, with the volumes and with
// the inventory. The same template serves disk and sequential pools; small overloads for the two
// row types hold the differences. restore comes first and rebuilds rows of segments, places and
// files from one another, so that checkFiles then finds each file with the segments that could be
// recovered. checkFile corrects one file's values step by step in a File object, and marks the
// copy as damaged if data is missing. bfAuditServers has to run before both, since it corrects the
// server number in the rows.
static bool isSame(const VolumeContent& row, const BitfileSegment& segment)
{
    return row.pool == segment.pool && row.id == segment.id && row.number == segment.number;
}

// Volume, start and offset are the key of the place; the rest says whose it is. After a find, the
// rest is what the table holds, which is why callers compare it with isSame.
static VolumeContent placeOf(const BitfileSegment& segment)
{
    return {segment.volume, segment.start, segment.offset, segment.pool, segment.id, segment.number};
}

using Segments = std::vector<BitfileSegment>;

// The size of a file's data, by its segments.
template <typename Row> static std::uint64_t dataSizeOf(const Row& row, const Segments& segments)
{
    // The format decides how much of the stored space is data, so row.format must be right before
    // this is called.
    SsStored stored{static_cast<SsFormat>(row.format)};
    for (const BitfileSegment& segment : segments)
        stored.segments.push_back({segment.pool, segment.volume, segment.start, segment.offset, segment.size});
    return ssStoredToDataSize(stored);
}

// The space that the segments take.
static std::uint64_t sizeOf(const Segments& segments)
{
    std::uint64_t size = 0;
    for (const BitfileSegment& segment : segments) size += segment.size;
    return size;
}

// The place may name another segment by now. Its row is deleted only if it names this one, or the
// other segment would lose its place.
template <typename Row> void FileAudit<Row>::removeSegment(const BitfileSegment& segment)
{
    if (isThere(segment)) tables.remove(in.contents, placeOf(segment));
    tables.remove(in.segments, segment);
}

// Only files in disk pools have such a row, so the overload for sequential files does nothing.
static void removeCandidate(AuditTables& tables, const DiskBitfile& row)
{
    tables.remove(migrationBitfiles, {row.pool, row.node, row.group, row.id});
}
static void removeCandidate(AuditTables&, const SequentialBitfile&) {}

template <typename Row> void FileAudit<Row>::removeRows(const Row& row)
{
    removeCandidate(tables, row);
    for (const BitfileSegment& segment : tables.all(in.segments, row.pool, row.id)) removeSegment(segment);
    tables.remove(in.damaged, {row.id, row.pool});
    tables.remove(in.files, row);
}

// ---- Differences between the rows of both strategies ---------------------------------------------------------------

template <typename Row> static constexpr bool hasStoredSize = std::is_same_v<Row, DiskBitfile>;

// Without segments there is nothing to calculate the data size from, so the old size stays, while
// the stored size and the number of segments become 0.
template <typename Row> static void setSizes(Row& row, const Segments& segments)
{
    if (!segments.empty()) row.size = dataSizeOf(row, segments);
    if constexpr (hasStoredSize<Row>) row.storedSize = sizeOf(segments);
    row.segments = static_cast<std::uint32_t>(segments.size());
}

// A disk file's row has the stored size, which is compared directly. A sequential file's row has
// only the data size, so that is calculated from the segments.
static bool isWhole(const DiskBitfile& row, const Segments& segments) { return sizeOf(segments) == row.storedSize; }
static bool isWhole(const SequentialBitfile& row, const Segments& segments)
{
    return dataSizeOf(row, segments) == row.size;
}

template <typename Row> static bool hasSameSizes(const Row& a, const Row& b)
{
    if constexpr (hasStoredSize<Row>)
        if (a.storedSize != b.storedSize) return false;
    return a.size == b.size && a.segments == b.segments;
}

static bool hasKind(const DiskBitfile& row) { return row.kind == DiskCopy::primary || row.kind == DiskCopy::cached; }
static bool hasKind(const SequentialBitfile&) { return true; }
static void setKind(DiskBitfile& row) { row.kind = DiskCopy::primary; }
static void setKind(SequentialBitfile&) {}
// A disk row with an invalid kind counts as primary, which is also what correctValues turns it
// into.
static bool isPrimary(const DiskBitfile& row) { return row.kind != DiskCopy::cached; }
static bool isPrimary(const SequentialBitfile& row) { return poolTypeOf(row.pool) == PoolType::primary; }

// An empty value and 0 both mean that the file is not deleted.
static bool isDeleted(const DiskBitfile& row) { return row.deleted.value_or(0) != 0; }
static bool isDeleted(const SequentialBitfile&) { return false; }
// checkFile leaves such a row alone even if nothing needs the file any more.
static bool awaitsShredding(const DiskBitfile& row) { return row.deleted == 1; }
static bool awaitsShredding(const SequentialBitfile&) { return false; }

// From now on, the file counts as newly stored.
static void renew(DiskBitfile& row)
{
    row.lastRetrieve = localDate();
    row.deleted = 0;
}
static void renew(SequentialBitfile& row) { row.created = localDate(); }

// ---- Rows of other servers -----------------------------------------------------------------------------------------

// Every row has a server number, which must be 0. A row with another number is corrected, or deleted if the correct row
// exists already.
static TbRc correctServer(TmTxnDesc* txn, const TableBase& table, TbRow& row, std::size_t column)
{
    TbHandle* handle;
    if (const TbRc rc = tbShare(txn, table.name, handle)) return rc;
    // Deletes by the key as it was read, so this must happen before the server number in `row` is
    // changed. Changing it first would look for a different row if the number is part of the key.
    if (const TbRc rc = tbDelete(*handle, std::span(row.columns).first(handle->counts().keyColumns))) return rc;
    row.columns[column] = std::uint32_t{0};
    const TbRc rc = tbInsert(*handle, row);
    return rc == tbExists ? tbOk : rc;
}

static void checkServer(AuditControl& control, AuditTables& tables, const TableBase& table, std::size_t column)
{
    TbScan scan;
    TbRow row;
    if (tables.hasFailed()) return;
    TbRc rc = scan.open(tables.txn(), table.name);
    if (!rc) rc = tbSearchBounds(*scan.get(), {});
    // The loop ends with the first result other than success; tbNotFound is the normal end of the
    // table and no failure.
    while (!rc && !(rc = tbFetchNext(*scan.get(), row)))
        if (row[column].number() && control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            tables.write([&](TmTxnDesc* txn) { return correctServer(txn, table, row, column); });
    if (rc != tbNotFound) tables.fail(rc);
}

void bfAuditServers(AuditControl& control, AuditTables& tables)
{
    // Each table comes with the position of its server number, counted from 0. The positions must
    // follow the tables' columns: a wrong one would set another column to 0.
    static constexpr std::pair<const TableBase*, std::size_t> servers[] = {
        {&aggregatedFiles, 0},        {&aggregateMembers, 0},       {&aggregates, 0},
        {&diskBitfiles, 0},           {&diskFileSegments, 1},       {&diskContents, 4},
        {&diskClusters, 1},           {&migrationCandidates, 2},    {&migrationBitfiles, 1},
        {&cachedBitfiles, 2},         {&damagedDiskCopies, 0},      {&shredList, 0},
        {&sequentialBitfiles, 0},     {&sequentialFileSegments, 1}, {&sequentialContents, 4},
        {&partialContents, 4},        {&sequentialClusters, 1},     {&volumeClusters, 1},
        {&damagedSequentialCopies, 0}};
    for (const auto& [table, column] : servers) checkServer(control, tables, *table, column);
}

// ---- Restoring lost rows -------------------------------------------------------------------------------------------

// Finds the node and the group of a file, or of an aggregate by any file that has a place there.
template <typename Row> bool FileAudit<Row>::findCluster(Row& row)
{
    // An aggregate that is not in the inventory under its own id gets the cluster of the first of
    // its unlisted files that the inventory knows.
    if (owners.findCluster(row.id, row.node, row.group)) return true;
    const auto places = unlisted.find(row.id);
    return places != unlisted.end() &&
           std::any_of(places->second.begin(), places->second.end(), [&](const AggregatedFile& place) {
               return owners.findCluster(place.file, row.node, row.group);
           });
}

template <typename Row> bool FileAudit<Row>::isExpected(std::int32_t pool, std::uint64_t id, std::uint32_t number)
{
    // The key of a file starts with the id, that of a segment with the pool. Numbers count from 0,
    // so a file of 3 segments expects 0, 1 and 2, but not 3.
    Row file{id, pool};
    return tables.find(in.files, file) && number < file.segments;
}

// Whether the row of the segment's place on the volume names this segment.
template <typename Row> bool FileAudit<Row>::isThere(const BitfileSegment& segment)
{
    VolumeContent place = placeOf(segment);
    return tables.find(in.contents, place) && isSame(place, segment);
}

// Compares a segment's row with the row of its place on the volume, and corrects the place's row if it is the wrong
// one.
template <typename Row> void FileAudit<Row>::checkSegmentRow(const BitfileSegment& segment)
{
    SsKnownSegment known;
    VolumeContent place = placeOf(segment);
    const bool isFound = tables.find(in.contents, place);
    if (isFound && isSame(place, segment)) return;
    // Nothing names this place yet. The row is made only if the volume really has a segment there;
    // otherwise the segment's own row is the doubtful one and is left for checkFiles.
    if (!isFound) {
        if (!ssFindSegment(tables, segment.volume, segment.start, segment.offset, known)) return;
    } else {
        BitfileSegment other{place.pool, place.id, place.number};
        // A segment that its file's row does not count cannot claim a place that names another
        // one.
        if (!isExpected(segment.pool, segment.id, segment.number)) return;
        const bool needsPlace = isExpected(place.pool, place.id, place.number);
        if (needsPlace && !(tables.find(in.segments, other) && isThere(other))) return; // it is the other one's place
    }
    if (control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) tables.replace(in.contents, placeOf(segment));
}

template <typename Row> void FileAudit<Row>::checkPlace(const VolumeContent& row)
{
    SsKnownSegment known;
    BitfileSegment segment{row.pool, row.id, row.number};
    const bool hasRow = tables.find(in.segments, segment);
    // The search has filled in the address from the segment's row. If it is this place, both rows
    // agree.
    if (hasRow &&
        std::tie(row.volume, row.start, row.offset) == std::tie(segment.volume, segment.start, segment.offset))
        return;
    const bool isStored = ssFindSegment(tables, row.volume, row.start, row.offset, known);
    // The pool must still exist and an owner must be found, as restoreFile needs the owner to make
    // the file's row again.
    const auto hasLostFile = [&] { // an object still has the file, whose own row is missing
        Row file{row.id, row.pool};
        PoolName pool{row.pool};
        return !tables.find(in.files, file) && tables.find(poolNames, pool) && findCluster(file);
    };
    // A segment whose row points elsewhere is lost only if that other place does not name it.
    // Without a row, it is lost if its file expects it. Example: a file of 3 segments has rows for
    // 0 and 2, and this place names number 1. As 1 is less than 3, the row is made again, with the
    // size found on the volume.
    const bool isLost = hasRow ? !isThere(segment) : isExpected(row.pool, row.id, row.number) || hasLostFile();
    if (!isStored || !isLost) {
        if (control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX)) tables.remove(in.contents, row);
    } else if (control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) {
        tables.replace(in.segments, {row.pool, row.id, row.number, row.volume, row.start, row.offset, known.size});
    }
}

template <typename Row> void FileAudit<Row>::restoreFile(const std::vector<BitfileSegment>& segments)
{
    if (segments.empty() || tables.hasFailed()) return;
    const BitfileSegment& first = segments.front();
    Row row{first.id, first.pool};
    if (tables.find(in.files, row)) return;
    // Without a node and a group no row can be made for the file, so its segments are treated as
    // belonging to nobody.
    if (!findCluster(row)) {
        if (control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            for (const BitfileSegment& segment : segments) removeSegment(segment);
        return;
    }
    if (!control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) return;
    // The format stays at this value if the volume cannot tell the format of the first segment.
    SsKnownSegment known{0, SsFormat::blocks256K};
    (void)ssFindSegment(tables, first.volume, first.start, first.offset, known);
    row.format = static_cast<decltype(row.format)>(known.format);
    // Uses row.format, so it has to follow the line above.
    setSizes(row, segments);
    renew(row);
    tables.insert(in.files, row);
}

template <typename Row> void FileAudit<Row>::restore()
{
    // The order of the passes matters. The first corrects places by segments, the second segments
    // by places. Only then can the third delete segments whose place names another one: earlier,
    // it would delete rows that checkPlace can still point to the right place. The last pass makes
    // rows for files from the segments that remain.
    tables.each(in.segments, [this](const BitfileSegment& segment) { checkSegmentRow(segment); });
    tables.each(in.contents, [this](const VolumeContent& row) { checkPlace(row); });
    tables.each(in.segments, [this](const BitfileSegment& segment) {
        VolumeContent place = placeOf(segment);
        if (tables.find(in.contents, place) && !isSame(place, segment) &&
            control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            tables.remove(in.segments, segment);
    });
    std::vector<BitfileSegment> segments; // of one file
    // Collects neighbouring rows of the same file and pool, so it relies on the order of the scan.
    // The last file is handled after it.
    tables.each(in.segments, [&](const BitfileSegment& segment) {
        if (!segments.empty() && (segments.front().id != segment.id || segments.front().pool != segment.pool)) {
            restoreFile(segments);
            segments.clear();
        }
        segments.push_back(segment);
    });
    restoreFile(segments);
}

// ---- Files ---------------------------------------------------------------------------------------------------------

// Reports that the file has lost data in this pool; true: the caller must correct its rows.
template <typename Row> bool FileAudit<Row>::tellDamage(const File& file)
{
    // If the id is that of an aggregate, the files in it are reported one by one, since these are
    // what the inventory can describe.
    const std::vector<AggregateMember> members = tables.all(aggregateMembers, file.row.id);
    for (const AggregateMember& member : members) bfAuditTellLost(tables, member.file, file.row.pool);
    if (members.empty()) bfAuditTellLost(tables, file.row.id, file.row.pool);
    VolumeName volume{file.segments.empty() ? 0 : file.segments.front().volume};
    if (tables.find(volumeNames, volume))
        return control.found(BF_AUDIT_INTEG_CANTFIX, BF_AUDIT_INTEG_CANTFIX, volume.name);
    return control.found(BF_AUDIT_INTEG_CANTFIX_UNKNOWN, BF_AUDIT_INTEG_CANTFIX_UNKNOWN, highOf(file.row.id),
                         lowOf(file.row.id));
}

template <typename Row> bool FileAudit<Row>::checkSegment(const File& file, const BitfileSegment& segment)
{
    VolumeName volume{segment.volume};
    if (!tables.find(volumeNames, volume)) {
        control.found(BF_AUDIT_NO_VOLID_CANTFIX);
        return false;
    }
    // A segment that the volume does not confirm must not get a new row for its place below.
    if (!ssAuditSegment(control, tables, {segment.pool, segment.volume, segment.start, segment.offset, segment.size},
                        static_cast<SsFormat>(file.row.format), in.strategy))
        return false;
    VolumeContent place = placeOf(segment);
    if (!tables.find(in.contents, place) && control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX))
        tables.insert(in.contents, place);
    return true;
}

// Whether no segment is missing. The segments behind a missing one are removed.
template <typename Row> bool FileAudit<Row>::checkNumbers(File& file)
{
    // Counts the unbroken run of numbers from 0. Example: the file's row says 4 segments, and
    // there are 0, 1 and 3. The run is 2 long, so number 1 is the last segment kept, and 3 is
    // deleted because the data before it is missing.
    std::size_t good = 0;
    while (good < file.segments.size() && file.segments[good].number == good) good++;
    // The number of segments in the file's row may itself be wrong, so matching sizes also prove
    // that nothing is missing. At least one segment is needed in either case.
    const bool hasAll = good && (good >= file.row.segments || isWhole(file.row, file.segments));
    const bool isGood = hasAll && good == file.segments.size();
    if (isGood || !control.fix) return isGood;
    for (std::size_t i = good; i < file.segments.size(); i++) removeSegment(file.segments[i]);
    file.segments.resize(good);
    return false;
}

template <typename Row> void FileAudit<Row>::correctValues(const File& file)
{
    Row right = file.row;
    setSizes(right, file.segments);
    // If the sizes may not be corrected, they return to the old ones, so that a correction of the
    // kind or the cluster does not write them as well.
    if (!hasSameSizes(right, file.row) && !control.found(BF_AUDIT_BAD_FILE_INFO, BF_AUDIT_BAD_FILE_INFO_FIX))
        right = file.row;
    if (!hasKind(right) && control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) setKind(right);
    correctCluster(right, file.segments);
    const bool isSame = hasSameSizes(right, file.row) && hasKind(file.row) &&
                        std::tie(right.node, right.group) == std::tie(file.row.node, file.row.group);
    // Writes the row once for the three corrections. control.fix is tested again because
    // correctCluster works on `right` directly.
    if (control.fix && !isSame) tables.replace(in.files, right);
}

// Corrects the segments' sizes when the volumes and the file's own row agree on them.
template <typename Row> void FileAudit<Row>::correctSizes(File& file)
{
    std::vector<BitfileSegment> right = file.segments;
    for (BitfileSegment& segment : right) {
        SsKnownSegment known;
        // A single segment that the volume does not know makes the comparison useless, so no size
        // is changed.
        if (!ssFindSegment(tables, segment.volume, segment.start, segment.offset, known)) return;
        segment.size = known.size;
    }
    // Example for a disk file with stored size 300: the rows say 100 and 100, the volumes 100 and
    // 200. The volumes' sizes add up to 300 and those of the rows do not, so the second row gets
    // 200.
    if (!isWhole(file.row, right) || isWhole(file.row, file.segments)) return;
    if (!control.found(BF_AUDIT_BAD_FILE_INFO, BF_AUDIT_BAD_FILE_INFO_FIX)) return;
    for (const BitfileSegment& segment : right) tables.replace(in.segments, segment);
    // checkNumbers and correctValues calculate with these sizes next.
    file.segments = right;
}

template <typename Row> bool FileAudit<Row>::correctFormat(File& file)
{
    // No frame size means that the format is invalid. The sizes cannot be calculated then, so
    // checkFile stops unless the first segment on the volume gives the right format.
    if (ssGetFrameSize(static_cast<SsFormat>(file.row.format))) return true;
    SsKnownSegment known;
    const BitfileSegment first = file.segments.empty() ? BitfileSegment() : file.segments.front();
    if (!ssFindSegment(tables, first.volume, first.start, first.offset, known)) {
        control.found(BF_AUDIT_BAD_DATA_CANTFIX);
        return false;
    }
    if (!control.found(BF_AUDIT_BAD_FILE_INFO, BF_AUDIT_BAD_FILE_INFO_FIX)) return false;
    file.row.format = static_cast<decltype(file.row.format)>(known.format);
    tables.replace(in.files, file.row);
    return true;
}

template <typename Row> bool FileAudit<Row>::isNeeded(const Row& row)
{
    // The id may be that of an aggregate, which the inventory need not know. Any trace of an
    // aggregate keeps the copy, so that it is still there when the aggregates are audited.
    AggregateMember member;
    Aggregate aggregate{row.id};
    return tables.findFirst(aggregateMembers, member, row.id) || tables.find(aggregates, aggregate) ||
           unlisted.contains(row.id) || owners.has(row.id, row.node, row.group);
}

// Whether RESTORE STGPOOL can replace the copy: the pool exists, and there are other copies. After a reclamation, a
// pool has the files of an aggregate in another aggregate.
template <typename Row> static bool canReplace(AuditTables& tables, const Row& row)
{
    // Example: aggregate 50 has file 7, which also has a place in aggregate 80. The set is then 50
    // and 80, and a copy of 80 in another pool counts as a source for 50. The set keeps an id that
    // several files share from being counted twice.
    std::size_t copies = 0;
    std::set<std::uint64_t> bitfiles{row.id};
    for (const AggregateMember& member : tables.all(aggregateMembers, row.id))
        for (const AggregatedFile& place : tables.all(aggregatedFiles, member.file)) bitfiles.insert(place.aggregate);
    for (const std::uint64_t id : bitfiles)
        copies += tables.all(diskBitfiles, id).size() + tables.all(sequentialBitfiles, id).size();
    PoolName pool{row.pool};
    // The copy's own row is in the count, so more than 1 is needed.
    return isPrimary(row) && copies > 1 && tables.find(poolNames, pool);
}

template <typename Row> void FileAudit<Row>::checkFile(const Row& row)
{
    File file{row, tables.all(in.segments, row.pool, row.id)};
    if (!isNeeded(row)) {
        if (!awaitsShredding(row) && control.found(BF_AUDIT_EXTRA_FILE_REF, BF_AUDIT_EXTRA_FILE_REF_FIX))
            removeRows(row);
        return;
    }
    // Something still needs the file, so the mark of deletion must be wrong.
    if (isDeleted(row) && control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) {
        renew(file.row);
        tables.replace(in.files, file.row);
    }
    if (!correctFormat(file)) return;
    correctSizes(file);
    bool isWhole = checkNumbers(file);
    // Nothing is left of the data. If another copy can replace it, the row stays and is marked as
    // damaged below; otherwise the row would only promise data that does not exist.
    if (file.segments.empty() && !canReplace(tables, row)) {
        if (tellDamage(file)) removeRows(row);
        return;
    }
    PoolName pool{row.pool};
    if (!tables.find(poolNames, pool)) control.found(BF_AUDIT_NO_POOLID_CANTFIX);
    // checkSegment stands first so that it runs for each segment, even after a bad one.
    for (const BitfileSegment& segment : file.segments) isWhole = checkSegment(file, segment) && isWhole;
    DamagedCopy damage{row.id, row.pool};
    // A copy that is already marked as damaged is not reported again.
    if (!isWhole && !tables.find(in.damaged, damage) && tellDamage(file)) tables.insert(in.damaged, damage);
    // Comes last, because the steps above may have changed or removed segments, and the file's
    // totals are calculated from those that remain.
    correctValues(file);
}

template <typename Row> void FileAudit<Row>::checkFiles()
{
    tables.each(in.files, [this](const Row& row) { checkFile(row); });
}

// The members defined here are compiled for these two row types only. checkClusters,
// checkReferences and correctCluster are explicit specializations, which the header has to declare
// before these lines.
template class FileAudit<DiskBitfile>;
template class FileAudit<SequentialBitfile>;

// The audit of the rows of sequential volumes and their segments.
#include "accounts/admin.h"
#include "db/audittables.h"
#include "messages/storage.h"
#include "storage/sequential/as_private.h"
#include "storage/ssrepair.h"

// ---- A volume's row and its segments -------------------------------------------------------------------------------

namespace
{
// Totals of the segments found on one volume. The defaults, 0 bytes and next segment 1, describe a
// volume without segments, and correctRow treats 0 bytes as "empty this row".
struct OnVolume {
    std::uint64_t bytes = 0;
    std::uint32_t nextSegment = 1;
    void add(const SequentialSegment& segment)
    {
        bytes += segment.size;
        // Takes the number after the segment added last, not after the highest one, so segments
        // must be added by ascending `start`: 1, 2, 5 gives 6.
        nextSegment = segment.start + 1;
    }
};
} // namespace

// Makes the missing row of a volume. The volume is read-only until an administrator has checked it.
static SequentialVolume makeLostRow(const PoolVolume& volume, const StoragePool& pool, const OnVolume& found)
{
    // Status full keeps new data off the volume, whose `position` stays null because the end of
    // its data is unknown. `written` and `occupancy` both start as the bytes found, so space freed
    // earlier does not show.
    SequentialVolume row{volume.id, volume.name, volume.pool, pool.classId, found.bytes, found.bytes, AsStatus::full};
    row.access = VolumeAccess::readOnly;
    row.logicalOccupancy = found.bytes;
    row.nextSegment = found.nextSegment;
    return row;
}

// The fields by which two rows are compared when a volume's space is checked. The tuple holds
// references, so the row must outlive it.
static auto stateOf(const SequentialVolume& row)
{
    return std::tie(row.occupancy, row.written, row.logicalOccupancy, row.nextSegment, row.lastOfSideA, row.status,
                    row.position);
}

// Whether the row already looks like that of an empty volume. Filling and pending both qualify,
// since the status is copied before the comparison; a full volume never does, so correctRow
// empties it.
static bool isEmpty(const SequentialVolume& row)
{
    SequentialVolume empty;
    empty.status = row.status;
    return row.status != AsStatus::full && stateOf(row) == stateOf(empty);
}

// Calculates what the row should be, without storing it. If emptying fails, the row comes back
// unchanged, and callers that compare the two see no difference.
static SequentialVolume correctRow(TmTxnDesc* txn, const SequentialVolume& row, const OnVolume& found)
{
    SequentialVolume right = row;
    if (!found.bytes) return isEmpty(row) || asEmptyVolume(txn, right) != ssOk ? row : right;
    right.occupancy = found.bytes;
    // Space freed on the volume still counts as written, so a larger recorded value stays. With
    // 350 bytes found, a recorded 500 stays 500, but 200 becomes 350.
    right.written = std::max(row.written, found.bytes);
    right.logicalOccupancy = std::min(row.logicalOccupancy, found.bytes);
    // Never lowered: the last segments may have been deleted, and their numbers stay used up.
    right.nextSegment = std::max(row.nextSegment, found.nextSegment);
    return right;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

namespace
{
class VolumeAudit
{
public:
    VolumeAudit(AuditControl& control, AuditTables& tables) : control(control), tables(tables) {}
    void checkRow(const SequentialVolume& row);
    void checkVolume(const PoolVolume& volume);
    void checkAssignment(const SequentialVolume& row);
    void checkLeftOver(const VolumeAssignment& row);

private:
    // Reports a wrong row. True: the caller is to correct it; after false the rows stay as they
    // are.
    bool isWrong(const std::string& name)
    {
        return control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, name);
    }
    bool hasSegments(std::uint32_t volume)
    {
        SequentialSegment segment;
        return tables.findFirst(sequentialSegments, segment, volume);
    }
    // Pools are stored by name, so the id is first turned into a name. False if either row is
    // missing.
    bool findPool(std::int32_t id, StoragePool& pool)
    {
        PoolName name{id};
        if (!tables.find(poolNames, name)) return false;
        pool.name = name.name;
        return tables.find(storagePools, pool);
    }
    void addToCatalogue(const SequentialVolume& row);
    bool correctName(SequentialVolume& row);
    bool correctId(SequentialVolume& row, PoolVolume& volume);
    bool correctPool(SequentialVolume& row, PoolVolume& volume);
    bool correctState(SequentialVolume& row);

    AuditControl& control;
    AuditTables& tables;
};
} // namespace

// Handles a row whose name is not in the catalogue. If its pool exists, the catalogue entry is
// made from the row. Without a pool, a row that still has segments is only reported, as they
// belong to it; one without segments is removed.
void VolumeAudit::addToCatalogue(const SequentialVolume& row)
{
    StoragePool pool;
    if (findPool(row.pool, pool)) {
        if (isWrong(row.name))
            tables.insert(poolVolumes, {row.name, row.id, row.pool, Strategy::sequential, localDate(),
                                        row.isScratch ? "" : serverConsole}); // scratch volumes have no administrator
    } else if (hasSegments(row.id)) {
        control.found(SS_AUDIT_NO_POOLID, row.name);
    } else if (control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX)) {
        tables.remove(sequentialVolumes, row);
    }
}

// The row takes another name only if two tables agree against it: volumeNames gives that name for
// the id, and the catalogue lists the name with the same id.
bool VolumeAudit::correctName(SequentialVolume& row)
{
    VolumeName name{row.id};
    if (!tables.find(volumeNames, name) || name.name == row.name) return false;
    PoolVolume volume{name.name};
    if (!tables.find(poolVolumes, volume) || volume.id != row.id || !isWrong(name.name)) return false;
    row.name = name.name;
    return true;
}

// The correct id is the one whose name matches, or else the one with segments. False: the caller must not check the
// sequential volume's row any further.
bool VolumeAudit::correctId(SequentialVolume& row, PoolVolume& volume)
{
    const auto isNamed = [&](std::uint32_t id) {
        VolumeName name{id};
        return tables.find(volumeNames, name) && name.name == row.name;
    };
    if (!isWrong(row.name)) return false;
    // Keeps the row's id if it has the matching name, or if neither id has it and the row's id has
    // segments. Then only the catalogue entry changes.
    if (isNamed(row.id) || (!isNamed(volume.id) && hasSegments(row.id))) {
        volume.id = row.id;
        tables.replace(poolVolumes, volume);
        return true;
    }
    // The id is the row's key, so the row is removed and inserted again under the catalogue's id.
    // If that id already has a row, that one stays and this one is dropped.
    tables.remove(sequentialVolumes, row);
    SequentialVolume other{volume.id};
    row.id = volume.id;
    if (!tables.find(sequentialVolumes, other)) tables.insert(sequentialVolumes, row);
    return false;
}

bool VolumeAudit::correctPool(SequentialVolume& row, PoolVolume& volume)
{
    PoolContent ofRow{row.pool, row.id}, ofVolume{volume.pool, row.id};
    if (volume.pool == row.pool || !isWrong(row.name)) return false;
    // The entry in poolContents decides. The catalogue's pool wins if both pools list the volume
    // or neither does; the row's pool wins only if it alone lists it.
    if (!tables.find(poolContents, ofRow) || tables.find(poolContents, ofVolume))
        return correct(row.pool, false, volume.pool);
    volume.pool = row.pool;
    tables.replace(poolVolumes, volume);
    // Only the catalogue was changed, so the caller need not store the row for this.
    return false;
}

bool VolumeAudit::correctState(SequentialVolume& row)
{
    SequentialVolume right = row;
    // Pending is only believed for a volume without data and with a date. Any other status except
    // filling becomes full, even an unknown number, so that nothing more is written: pending with
    // 4096 bytes occupied ends as full.
    const bool isPending = row.status == AsStatus::pending && !row.occupancy && row.pendingSince;
    if (!isPending && row.status != AsStatus::filling) right.status = AsStatus::full;
    StoragePool pool;
    if (findPool(row.pool, pool)) right.classId = pool.classId;
    bool changed = false;
    if (row.access > VolumeAccess::destroyed && control.found(SS_AUDIT_INV_VOL_ACC, SS_AUDIT_INV_VOL_ACC_FIX, row.name))
        changed = correct(row.access, false, VolumeAccess::readWrite);
    const auto state = [](const SequentialVolume& of) { return std::tie(of.status, of.classId); };
    if (state(right) == state(row) || !isWrong(row.name)) return changed;
    // `right` was copied before the access was corrected; without this line the invalid access
    // would come back.
    right.access = row.access;
    row = right;
    return true;
}

// The steps build on each other: the name finds the catalogue entry, and the pool is looked up
// with the id that correctId has settled. The corrections collect in `row` and are stored once at
// the end.
void VolumeAudit::checkRow(const SequentialVolume& found)
{
    SequentialVolume row = found;
    bool changed = correctName(row);
    PoolVolume volume{row.name};
    // A name changed by correctName is not lost here, since it was only accepted after being found
    // in the catalogue.
    if (!tables.find(poolVolumes, volume)) return addToCatalogue(row);
    if (volume.id != row.id && !correctId(row, volume)) return;
    changed |= correctPool(row, volume);
    changed |= correctState(row);
    if (changed) tables.replace(sequentialVolumes, row);
}

// The opposite direction to checkRow: a catalogue entry without a row gets one, built from its
// segments. Without its pool the device class is unknown, and nothing is made.
void VolumeAudit::checkVolume(const PoolVolume& volume)
{
    SequentialVolume row{volume.id};
    if (volume.strategy != Strategy::sequential || tables.find(sequentialVolumes, row)) return;
    StoragePool pool;
    if (!findPool(volume.pool, pool)) return;
    OnVolume found;
    for (const SequentialSegment& segment : tables.all(sequentialSegments, volume.id)) found.add(segment);
    row = makeLostRow(volume, pool, found);
    if (control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_VOL_ERROR, volume.name)) tables.insert(sequentialVolumes, row);
}

void VolumeAudit::checkAssignment(const SequentialVolume& row)
{
    VolumeAssignment assignment = asAssignmentOf(row);
    // All fields are the key, so an assignment with an old status or fill level counts as missing.
    // The right one is added here; checkLeftOver removes the old one.
    if (!tables.find(volumeAssignments, assignment) && isWrong(row.name))
        tables.insert(volumeAssignments, asAssignmentOf(row));
}

void VolumeAudit::checkLeftOver(const VolumeAssignment& row)
{
    SequentialVolume volume{row.id};
    const auto keyOf = [](const VolumeAssignment& of) {
        return std::tie(of.pool, of.status, of.written, of.name, of.id);
    };
    // Finding the volume is not enough: the assignment must equal the one that its row gives now.
    const bool isRight = tables.find(sequentialVolumes, volume) && keyOf(asAssignmentOf(volume)) == keyOf(row);
    if (!isRight && control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
        tables.remove(volumeAssignments, row);
}

// The order matters. checkRow may correct ids in the catalogue; if checkVolume ran first, an entry
// with a wrong id would get a second row. Assignments are derived from the rows, so they come
// after both, and left-over ones last.
void asAuditVolumes(AuditControl& control, AuditTables& tables)
{
    VolumeAudit audit(control, tables);
    tables.each(sequentialVolumes, [&](const SequentialVolume& row) { audit.checkRow(row); });
    tables.each(poolVolumes, [&](const PoolVolume& volume) { audit.checkVolume(volume); });
    tables.each(sequentialVolumes, [&](const SequentialVolume& row) { audit.checkAssignment(row); });
    tables.each(volumeAssignments, [&](const VolumeAssignment& row) { audit.checkLeftOver(row); });
}

// Reads the class from the volumes' rows, not from the pool's own. The last matching row decides;
// a pool without sequential volumes gives no value.
std::optional<std::uint32_t> asClassOf(AuditTables& tables, std::int32_t pool)
{
    std::optional<std::uint32_t> found;
    tables.each(sequentialVolumes, [&](const SequentialVolume& row) {
        if (row.pool == pool) found = row.classId;
    });
    return found;
}

// ---- Segments ------------------------------------------------------------------------------------------------------

bool asFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known)
{
    SequentialSegment row{place.volume, place.start, place.offset};
    if (!tables.find(sequentialSegments, row)) return false;
    known = {row.size, SsFormat::blocks256K};
    return true;
}

bool asAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment)
{
    SequentialSegment row{segment.volume, segment.start, segment.offset};
    if (!tables.find(sequentialSegments, row)) return false;
    if (row.size == segment.size) return true;
    // The caller's size is taken as right, not the stored one. The result is true even if nothing
    // is corrected, since the place itself is known.
    if (control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX)) {
        row.size = segment.size;
        tables.replace(sequentialSegments, row);
    }
    return true;
}

// Whether a row could be the lost segment with one damaged key field: exactly two of the three
// must match, and the size too. For a lost segment 5/3/0, rows 5/8/0 and 6/3/0 of the same size
// fit, but 6/8/0 does not.
static bool fits(const SequentialSegment& row, const SsSegment& lost)
{
    const int same = (row.volume == lost.volume) + (row.start == lost.start) + (row.offset == lost.offset);
    return same == 2 && row.size == lost.size;
}

static const PvrTypeRow* typeOf(AuditTables& tables, std::uint32_t classId)
{
    DeviceClass row{ssClassName(tables.txn(), classId)};
    if (!tables.find(deviceClasses, row)) return nullptr;
    return pvrTypeOf({row.id, row.name, static_cast<DeviceType>(ssNumberOf(row.deviceType).value_or(0))});
}

// Rounds up, as a partly filled block takes a whole one: if a block held 1000 bytes of data, 1001
// bytes would take 2. The result is signed so that findPosition can move backwards.
static std::int64_t blocksOf(std::uint64_t size)
{
    static constexpr std::uint64_t inBlock = pvrBlockSize - pvrBlockHeader;
    return static_cast<std::int64_t>((size + inBlock - 1) / inBlock);
}

// The place of a lost segment, calculated from the segment before or behind it, since there are no gaps.
static std::optional<std::string> findPosition(AuditTables& tables, const SsSegment& lost)
{
    SequentialVolume volume{lost.volume};
    const PvrTypeRow* const type = tables.find(sequentialVolumes, volume) ? typeOf(tables, volume.classId) : nullptr;
    // Without `move`, places on this type of device cannot be calculated.
    if (!type || !type->move) return {};
    SequentialSegment before{lost.volume, lost.start - 1}, behind{lost.volume, lost.start + 1};
    // Moves forward by the length of the segment before, but in the other cases back by the length
    // of the lost one: if 3 blocks are lost and the next segment begins at block 10, the place is
    // 7.
    if (tables.find(sequentialSegments, before)) return type->move(before.position, blocksOf(before.size));
    if (tables.find(sequentialSegments, behind)) return type->move(behind.position, -blocksOf(lost.size));
    // With no neighbour, the volume's end can serve, but only if the lost segment was the last one
    // written.
    const bool isLast = volume.nextSegment == lost.start + 1 && volume.position;
    return isLast ? std::optional(type->move(*volume.position, -blocksOf(lost.size))) : std::nullopt;
}

void asAdoptSegments(AuditControl& control, AuditTables& tables, const std::vector<SsSegment>& lost,
                     const SsIsOwned& isOwned)
{
    // Rows that no object owns are the candidates. asAuditSpace removes such rows, so it must not
    // run before this.
    std::vector<SequentialSegment> free;
    tables.each(sequentialSegments, [&](const SequentialSegment& row) {
        if (!isOwned(row.volume, row.start, row.offset)) free.push_back(row);
    });
    const auto isWrong = [&] { return control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX); };
    for (const SsSegment& segment : lost) {
        SequentialSegment right{segment.volume, segment.start, segment.offset, {}, segment.size};
        const auto isOf = [&segment](const SequentialSegment& row) { return fits(row, segment); };
        const auto found = std::find_if(free.begin(), free.end(), isOf);
        // The row is only used if it is the only one that fits. With several candidates the place
        // is calculated instead, as a guess could attach another object's data.
        if (found != free.end() && std::count_if(found, free.end(), isOf) == 1) {
            if (!isWrong()) continue;
            right.position = found->position;
            tables.replace(sequentialSegments, *found, right);
            // A row can replace only one lost segment.
            free.erase(found);
        } else if (const auto position = findPosition(tables, segment); position && isWrong()) {
            right.position = *position;
            tables.insert(sequentialSegments, right);
        }
    }
}

// ---- Space ---------------------------------------------------------------------------------------------------------

static void checkSpace(AuditControl& control, AuditTables& tables, const SequentialVolume& row, const OnVolume& found)
{
    const SequentialVolume right = correctRow(tables.txn(), row, found);
    if (stateOf(right) == stateOf(row) || !control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, row.name))
        return;
    // Status and fill level are part of the assignment's key, so the old one is removed, not
    // updated.
    tables.remove(volumeAssignments, asAssignmentOf(row));
    tables.insert(volumeAssignments, asAssignmentOf(right));
    tables.replace(sequentialVolumes, right);
}

// First counts the owned segments of each volume and removes the others, then compares the
// volumes' rows with these sums. Segments without an owner are not counted, even if they are not
// removed.
int asAuditSpace(AuditControl& control, const SsIsOwned& isOwned)
{
    AuditTables tables;
    std::map<std::uint32_t, OnVolume> volumes;
    tables.each(sequentialSegments, [&](const SequentialSegment& row) {
        if (isOwned(row.volume, row.start, row.offset))
            volumes[row.volume].add(row);
        else if (control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(sequentialSegments, row);
    });
    tables.each(sequentialVolumes,
                [&](const SequentialVolume& row) { checkSpace(control, tables, row, volumes[row.id]); });
    return tables.end();
}

// ---- One volume, while the server is running -----------------------------------------------------------------------

static SsRc dropAssignment(TmTxnDesc* txn, const SequentialVolume& row)
{
    const TbRc rc = volumeAssignments.remove(txn, asAssignmentOf(row));
    // A missing assignment is no error, since the callers repair exactly that.
    return rc == tbNotFound ? ssOk : ssTableRc(HERE, rc);
}

static SsRc findSegments(TmTxnDesc* txn, std::uint32_t volume, OnVolume& found)
{
    TbRc rc;
    for (const SequentialSegment& segment : sequentialSegments.scan(txn, rc, volume)) found.add(segment);
    return ssTableRc(HERE, rc);
}

// Claims the volume and its segments.
static bool hasNoWriter(TmTxnDesc* txn, std::uint32_t volume)
{
    // Does not wait for another transaction's claim. On false, both callers leave the volume
    // unchecked and return ssOk.
    return asClaim(txn, volume, false) == ssOk && ssLockAllSegments(txn, volume);
}

static SsRc replaceRows(TmTxnDesc* txn, const SequentialVolume& row, const SequentialVolume& right)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // The correction may have emptied a scratch volume. The check has to wait for the end of this
    // transaction, which holds the volume's locks until then.
    part->atEnd([id = row.id](bool) { asCheckEmpty(id); });
    // Either assignment may exist, or neither. Both are dropped and the old one is inserted again,
    // so that asReplaceVolume finds the state it expects.
    for (const SequentialVolume* const one : {&row, &right})
        if (const SsRc rc = dropAssignment(txn, *one)) return rc;
    const SsRc rc = ssInsert(txn, volumeAssignments, asAssignmentOf(row));
    return rc ? rc : asReplaceVolume(txn, row, right);
}

static SsRc correctRows(TmTxnDesc* txn, const SequentialVolume& row, const OnVolume& found, bool fixes, bool& isWrong)
{
    VolumeAssignment assignment = asAssignmentOf(row);
    const SsRc missing = ssFetch(txn, volumeAssignments, assignment, ssNoVol);
    if (missing && missing != ssNoVol) return missing;
    const SequentialVolume right = correctRow(txn, row, found);
    // Keeps what the caller has already found wrong, so the rows are then replaced even if their
    // state is right.
    isWrong = isWrong || missing || stateOf(right) != stateOf(row);
    return isWrong && fixes ? replaceRows(txn, row, right) : ssOk;
}

SsRc asAuditVol(TmTxnDesc* txn, std::uint32_t volume, bool& fixes)
{
    SequentialVolume row{volume};
    OnVolume lost;
    if (!hasNoWriter(txn, volume)) return ssOk;
    if (const SsRc rc = asLockVolume(txn, row, LockMode::exclusive)) return rc;
    if (const SsRc rc = findSegments(txn, volume, lost)) return rc;
    // No object is known on this volume, so any segment is a left-over.
    bool isWrong = lost.bytes > 0;
    if (isWrong && fixes)
        if (const SsRc rc = ssRemoveAll(txn, sequentialSegments, volume)) return rc;
    // Compares with an empty OnVolume, not with `lost`: after the correction the volume has to be
    // empty.
    const SsRc rc = correctRows(txn, row, {}, fixes, isWrong);
    return rc || !isWrong ? rc : ssVolHasData;
}

SsRc asCheckVolTables(const PoolVolume& volume, bool& isRepaired)
{
    TmTxn txn(HERE);
    if (!hasNoWriter(txn, volume.id)) return ssOk;
    SequentialVolume row{volume.id};
    OnVolume found;
    const SsRc missing = asLockVolume(txn, row, LockMode::exclusive);
    if (missing && missing != ssNoVol) return missing;
    PoolVolume known{volume.name};
    const SsRc gone = ssFetch(txn, poolVolumes, known, ssNoVol); // deleted since it was listed
    // The name may have been given to a new volume meanwhile, so the id is compared too. In both
    // cases there is nothing to repair.
    if (gone || known.id != volume.id) return gone == ssNoVol ? ssOk : gone;
    if (const SsRc rc = findSegments(txn, volume.id, found)) return rc;
    isRepaired = missing;
    if (missing) {
        StoragePool pool;
        if (const SsRc rc = ssFindPool(txn, volume.pool, pool)) return rc;
        row = makeLostRow(volume, pool, found);
        // The row must exist before correctRows, which replaces rows and adds the missing
        // assignment.
        if (const SsRc rc = ssInsert(txn, sequentialVolumes, row)) return rc;
    }
    if (const SsRc rc = correctRows(txn, row, found, true, isRepaired)) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

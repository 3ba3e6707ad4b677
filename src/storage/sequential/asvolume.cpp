// Defines, deletes, changes and shows sequential volumes.
#include <algorithm>

#include "db/icvolhist.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsmounted.h"
#include "device/pvrblock.h"
#include "device/pvrfile.h"
#include "device/tape/tapekey.h"
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "messages/storage.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/asshared.h"
#include "storage/ssmedia.h"

// Keeps the table rows of sequential volumes in step with their media, and answers questions about
// their state and space. Defining, deleting, changing and describing are reached through the
// strategy row at the end and work in the caller's transaction; whatever depends on its outcome is
// handed to atEnd and runs when the transaction is over. The functions that note errors, capacity
// or reuse open and end a transaction of their own instead. Code that changes an existing row
// first locks it exclusively with asLockVolume and then works on the row so obtained. The space
// figures for one volume and for a whole pool both rest on capacityOf.
SsRc asNoteHistory(TmTxnDesc* txn, VolHistType type, const SequentialVolume& volume)
{
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(serverSeconds());
    entry.type = type;
    entry.volume = volume.name;
    entry.deviceClass = ssClassName(txn, volume.classId);
    return ssTableRc(HERE, icInsertVolHist(txn, entry));
}

// Hands back the device class as well, because the functions of the type row need it. The result
// can be null although devClass is set, namely when the class has no known type, so callers test
// the result and not devClass.
static const PvrTypeRow* typeOf(std::uint32_t classId, DevClassPointer& devClass)
{
    devClass = pvrFindDevClass(classId);
    return devClass ? pvrTypeOf(*devClass) : nullptr;
}

// Without a known device type there is no naming rule to apply, so the name is resolved by
// psInInstance instead.
static std::string fullName(const StoragePool& pool, const std::string& volume)
{
    DevClassPointer devClass;
    const PvrTypeRow* const type = typeOf(pool.classId, devClass);
    return type ? type->fullName(*devClass, volume) : psInInstance(volume);
}

// ---- DEFINE and DELETE ---------------------------------------------------------------------------------------------

static SsRc defineVolume(TmTxnDesc* txn, const PoolVolume& volume, const VolumeRequest& request)
{
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, volume.pool, pool)) return rc;
    DevClassPointer devClass;
    const PvrTypeRow* const type = typeOf(pool.classId, devClass);
    if (!type) return ssBadVolName;
    SequentialVolume row{volume.id, volume.name, pool.id, pool.classId};
    const PvrRc rc = type->measure(*devClass, volume.name, row.capacity);
    // A missing volume is acceptable only for types whose volumes come into being by writing. The
    // row is then inserted before there is a medium, and the size check below is waived, as there
    // is nothing to measure yet.
    const bool isNew = rc == pvrNoVolume && type->isMadeByWriting;
    if (rc == pvrFailed) return ssBadVolName; // the name does not fit the device type
    if (rc && !isNew) return rc == pvrNoVolume || rc == pvrUnreachable ? ssVolNotAvailable : asMapRc(rc);
    // A volume that exists must hold at least one block, or nothing could ever be written to it.
    if (row.capacity < pvrBlockSize && !isNew) return ssVolNoRoom;
    row.access = request.access;
    row.attributes = type->attributes();
    if (!request.location.empty()) row.location = request.location;
    if (const SsRc failed = asInsertVolume(txn, row)) return failed;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // Registered only after the row is inserted, so a failed insertion never leads to the removal
    // of a file. The lambda holds copies, since row is gone by the time the transaction ends.
    part->atEnd([type, devClass, name = row.name](bool aborts) {
        // After an abort the file can be defined again. A cartridge is left alone: it may have data.
        if (aborts && !type->readLabel) type->remove(*devClass, name, false);
    });
    // Not every type has a claim function. It runs only when the row is inserted and the clean-up
    // for an abort is in place.
    if (type->claim) type->claim(row.name, row.id);
    return asNoteHistory(txn, VolHistType::stgNew, row);
}

// Gives up the volume's file, or returns its medium to the library. Called before the commit and, with `hasLasted`,
// after it. Only scratch files are given up before the commit, so that a crash leaves none behind; after an abort, the
// next write creates them again.
static void releaseMedium(const SequentialVolume& row, bool hasLasted)
{
    DevClassPointer devClass;
    const PvrTypeRow* const type = typeOf(row.classId, devClass);
    // A WORM medium that has been written to is neither cut nor removed; only its row goes.
    if (!type || (devClass->isWorm && row.timesBegun)) return;
    const bool goesAtOnce = row.isScratch && !type->readLabel;
    // Lets exactly one of the two calls through. For a scratch file goesAtOnce is true, so the
    // call with hasLasted false goes on and the one with true returns here. For a cartridge or a
    // defined file it is the other way round, so these stay untouched until the deletion is
    // committed.
    if (goesAtOnce == hasLasted) return;
    if (type == &pvrFileType && !row.isScratch) pvrCutFile(row.name, row.capacity); // its length is the capacity again
    type->remove(*devClass, row.name, row.isScratch);
}

// Runs after the commit of a deletion. Only scratch volumes are reported and taken off the pool's
// scratch count, and the count drops only if the volume was part of it, or it would drift.
static void forget(const SequentialVolume& row, const std::string& pool)
{
    releaseMedium(row, true);
    if (!row.isScratch) return;
    if (asCountsAsScratch(row)) asNoteScratch(row.pool, -1);
    outMsgf(SS_SCRATCH_VOL_DELETED, row.name, pool);
}

bool asIsOutside(const SequentialVolume& row)
{
    // An unset media state compares unequal, so a volume without one is taken to be inside.
    return row.mediaState == static_cast<std::uint16_t>(SsMediaPlace::outside);
}

// Asks the library about a volume that was taken out: it may have come back without a mount.
SsRc asMayLeave(const SequentialVolume& row)
{
    // Defined volumes and destroyed ones may go wherever their medium is, so the library is not
    // asked about them.
    if (!row.isScratch || row.access == VolumeAccess::destroyed) return ssOk;
    if (row.access == VolumeAccess::offsite) return ssVolOffsite;
    if (!asIsOutside(row)) return ssOk;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    MmsBatches managers;
    bool isThere = false;
    TmTxn txn(HERE);
    // isThere starts as false, so a volume whose device class no longer exists is reported as
    // outside. The transaction is a separate one, as callers such as isToGo have none to pass.
    if (devClass) (void)mmsCheckLibVolume(txn, devClass->library, row.name, managers, isThere);
    return isThere ? ssOk : ssVolOutside;
}

// Changes only the row in memory; storing it is up to the caller. A mount proves that the medium
// is back: with count 2 on a volume marked outside, timesMounted goes from 3 to 5, the state
// becomes inLibrary with today's date, and the old location is dropped. With count 0 nothing
// changes.
void asCountMounts(SequentialVolume& row, std::uint32_t count)
{
    row.timesMounted += count;
    if (!count || !asIsOutside(row)) return;
    row.mediaState = static_cast<std::uint16_t>(SsMediaPlace::inLibrary);
    row.mediaDate = localDate();
    row.location.reset();
}

static SsRc checkEmpty(TmTxnDesc* txn, std::uint32_t volume)
{
    SequentialSegment segment;
    // One segment is enough to refuse, so only the first is looked up. Here tbNotFound is the good
    // outcome; any other table error is passed on and not mistaken for an empty volume.
    const TbRc rc = sequentialSegments.first(txn, segment, volume);
    if (rc == tbNotFound) return ssOk;
    return rc ? ssTableRc(HERE, rc) : ssVolHasData;
}

static SsRc deleteVolume(TmTxnDesc* txn, const PoolVolume& volume)
{
    if (const SsRc rc = asClaim(txn, volume.id, false)) return rc;
    SequentialVolume row{volume.id};
    // The caller has already identified the volume, so a missing row is an internal error here and
    // not a wrong name.
    if (const SsRc rc = asLockVolume(txn, row, LockMode::exclusive)) return rc == ssNoVol ? ssInternal : rc;
    // The occupancy in the row is the quick test. checkEmpty below also consults the segment
    // table, so that no segment is left pointing to a deleted volume.
    if (row.occupancy) return ssVolHasData;
    if (asIsKept(row)) return ssPoolKeepsVolumes;
    if (const SsRc rc = asMayLeave(row)) return rc;
    if (const SsRc rc = checkEmpty(txn, volume.id)) return rc;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // Copies the row and looks up the pool's name now, because the row is no longer in the table
    // when the lambda runs. After an abort the volume still exists, so nothing is forgotten.
    part->atEnd([row, pool = ssPoolName(txn, row.pool)](bool aborts) {
        if (!aborts) forget(row, pool);
    });
    if (const SsRc rc = asRemoveVolume(txn, row)) return rc;
    if (const SsRc rc = asNoteHistory(txn, VolHistType::stgDelete, row)) return rc;
    // Stands after all steps that can fail, since an abort does not bring a removed file back.
    releaseMedium(row, false);
    return ssOk;
}

// ---- Access --------------------------------------------------------------------------------------------------------

static bool isToGo(const SequentialVolume& old, const SequentialVolume& now)
{
    // Decides whether a change of access or place makes an unwritten volume superfluous. Volumes
    // with data and those the pool keeps stay in any case.
    if (old.written || asIsKept(old)) return false;
    if (now.access == VolumeAccess::destroyed) return true;
    // From here on only scratch volumes qualify, and only if they are within reach after the
    // change.
    if (!old.isScratch || old.status != AsStatus::filling || asMayLeave(now) != ssOk) return false;
    // The volume has come back. Example: from offsite to readWrite, asMayLeave gives ssVolOffsite
    // for the old row and ssOk for the new one, so the volume goes.
    if (asMayLeave(old) != ssOk) return true;
    // The other case is a volume that was set to read-only by an error and is now released. The
    // flag has to come from the old row, as update() clears it in the new one.
    return old.access == VolumeAccess::readOnly && now.access == VolumeAccess::readWrite && old.hasErrors;
}

static SsRc update(TmTxnDesc* txn, const PoolVolume& volume, const VolumeChange& change)
{
    VolumeAccess before{};
    // The distance matters only if the change gives a media state, so it is not worked out
    // otherwise. For a volume found outside, both the claim and the in-use refusal are skipped.
    const bool hasMoved = change.mediaState && asDistanceOf(txn, volume.id, before) == AsDistance::outside;
    if (const SsRc rc = hasMoved ? ssOk : asClaim(txn, volume.id, false)) return rc;
    const std::vector<std::uint32_t> leased = ssListLeases();
    const bool isUsed = asIsUsed(volume.id) || std::count(leased.begin(), leased.end(), volume.id);
    if (isUsed && !hasMoved) return ssVolInUse; // who uses a volume that has left its library only waits for it
    SequentialVolume row{volume.id};
    if (const SsRc rc = asLockVolume(txn, row, LockMode::exclusive)) return rc;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    const bool isElsewhere = devClass && devClass->type == DeviceType::server; // on another server: cannot be moved
    if (change.access == VolumeAccess::offsite && isElsewhere) return ssOffsiteNeedsCopy;
    // The copy must be taken before the first assignment: isToGo and the scratch count compare
    // both states.
    const SequentialVolume old = row;
    row.access = change.access;
    // Clears only the flag; the counts of read and write errors are kept.
    if (row.access == VolumeAccess::readWrite) row.hasErrors = 0;
    // Three cases: no location given leaves the old one, an empty one clears it, and any other
    // replaces it.
    if (change.location) row.location = change.location->empty() ? std::nullopt : change.location;
    if (!change.mediaDate.isNone()) row.mediaDate = change.mediaDate;
    if (change.mediaState) row.mediaState = change.mediaState;
    const TbRc failed = sequentialVolumes.update(txn, row, &SequentialVolume::access, &SequentialVolume::hasErrors,
                                                 &SequentialVolume::location, &SequentialVolume::mediaDate,
                                                 &SequentialVolume::mediaState);
    if (const SsRc rc = ssTableRc(HERE, failed)) return rc;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    const bool goes = isToGo(old, row);
    // The change to the scratch count: -1 if the volume stops counting (0 - 1), 1 if it begins to
    // (1 - 0), otherwise 0.
    const int more = int{asCountsAsScratch(row)} - int{asCountsAsScratch(old)};
    // The count is kept outside the transaction, so it may change only after a commit. The check
    // for emptiness also runs after an abort.
    part->atEnd([row, goes, more](bool aborts) {
        if (more && !aborts) asNoteScratch(row.pool, more);
        if (goes || row.timesBegun) asCheckEmpty(row.id);
    });
    // ssVolDeleted does not mean that a step failed: the row has been updated by this point.
    return goes ? ssVolDeleted : ssOk;
}

// Commits at once, since the transaction with the error may be aborted.
void asNoteError(std::uint32_t volume, VolumeAccess access, std::uint32_t SequentialVolume::*errors)
{
    TmTxn txn(HERE);
    SequentialVolume row{volume};
    if (asLockVolume(txn, row, LockMode::exclusive) != ssOk) return;
    // The greater of the two values wins, so a later, milder error does not loosen the access that
    // an earlier one has set.
    row.access = std::max(row.access, access);
    row.hasErrors = 1;
    (row.*errors)++;
    if (asEndWormVolume(txn, row) != ssOk) return;
    // The member pointer serves twice: it picks the counter raised above and names the column to
    // be stored here.
    const TbRc rc = sequentialVolumes.update(txn, row, &SequentialVolume::access, &SequentialVolume::hasErrors, errors);
    if (rc || txn.end() != tmOk) return outDiagf(HERE, "That %s has errors could not be kept.", row.name.c_str());
    // Reached only after the commit, so neither the error count nor the message speaks of a change
    // that was not kept.
    if (row.isScratch) asCountError(row.id, row.name);
    outMsgf(access == VolumeAccess::readOnly ? SS_VOL_NOW_READO_ERR : SS_VOL_IS_UNAV, row.name);
}

// Unlike asNoteError, this only raises a counter: access and the error flag stay as they are, and
// no message goes out on success. If the row cannot be locked, the error goes uncounted.
void asNoteReadError(std::uint32_t volume)
{
    TmTxn txn(HERE);
    SequentialVolume row{volume};
    if (asLockVolume(txn, row, LockMode::exclusive) != ssOk) return;
    row.readErrors++;
    if (sequentialVolumes.update(txn, row, &SequentialVolume::readErrors) != tbOk || txn.end() != tmOk)
        outDiagf(HERE, "A read error of volume %s could not be kept.", row.name.c_str());
}

void asNoteCapacity(std::uint32_t volume, std::uint64_t bytes)
{
    TmTxn txn(HERE);
    SequentialVolume old{volume};
    if (asLockVolume(txn, old, LockMode::exclusive) != ssOk) return;
    // asReplaceVolume takes the row as it was and as it is to be, so the change is made on a copy.
    SequentialVolume row = old;
    row.capacity = bytes;
    // A capacity of 0 means that no more can be written. As the volume is then full, capacityOf
    // goes by the bytes written and no longer by this value.
    if (!bytes) row.status = AsStatus::full;
    if (asReplaceVolume(txn, old, row) != ssOk || txn.end() != tmOk)
        outDiagf(HERE, "The capacity of volume %s could not be kept.", row.name.c_str());
}

SsRc asNoteReuse(const SequentialVolume& volume)
{
    TmTxn txn(HERE);
    const SsRc rc = asNoteHistory(txn, VolHistType::stgReuse, volume);
    // Read as (rc || ended well) ? rc : ssInternal. If the history row fails, its code is returned
    // and the transaction is not committed; if only the commit fails, the result is ssInternal.
    return rc || txn.end() == tmOk ? rc : ssInternal;
}

// ---- Questions -----------------------------------------------------------------------------------------------------

AsDistance asDistanceOf(TmTxnDesc* txn, std::uint32_t volume, VolumeAccess& access)
{
    SequentialVolume row{volume};
    // The access is set in every case: a volume whose row cannot be read counts as destroyed.
    access = ssFetch(txn, sequentialVolumes, row, ssNoVol) != ssOk ? VolumeAccess::destroyed : row.access;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    if (!devClass) return AsDistance::outside;
    if (devClass->type == DeviceType::file) return AsDistance::file;
    const LibraryPointer library = mmsFindLibDesc(devClass->library);
    // A mounted volume is surely within reach, so neither its row nor the library's table is
    // consulted.
    if (!library || mmsMountOf(library->name, row.name)) return AsDistance::library; // or a volume on another server
    LibVolume listed{library->name, row.name};
    const bool hasManager = mmsTypeOf(library->type).beginBatch;
    // Where the library type works with batches of a manager, the media state in the row decides.
    // For other libraries, the volume must be listed in the library's own table.
    const bool isInside = hasManager ? !asIsOutside(row) : libVolumes.fetch(txn, listed) == tbOk;
    // A volume on its way in or out cannot be mounted yet or any more, so it counts as outside
    // even if it is still listed.
    return isInside && !mmsIsVolumeCheckingInOut(library->name, row.name) ? AsDistance::library : AsDistance::outside;
}

// Volumes being written are determined first, so that the rows of all other volumes are final.
SsRc asListContents(std::uint32_t classId, std::vector<AsVolumeContent>& volumes)
{
    const std::set<std::uint32_t> used = asListOutputs();
    TmTxn txn(HERE);
    TbRc rc;
    // Rows are appended to what the caller passes in. If the scan breaks off, the list holds the
    // volumes read so far, so the result code must be checked before it is used.
    for (const SequentialVolume& row : sequentialVolumes.scan(txn, rc))
        if (row.classId == classId)
            volumes.push_back({row.id, row.name, row.position.value_or(""), row.written, used.count(row.id) != 0,
                               row.status == AsStatus::pending, row.lastWrite.value_or(noDate)});
    return ssTableRc(HERE, rc);
}

static constexpr double bytesInMegabyte = 1 << 20;

static VolumeState stateOf(const SequentialVolume& row)
{
    switch (row.status) {
    case AsStatus::full:
        return VolumeState::full;
    case AsStatus::pending:
        return VolumeState::pending;
    case AsStatus::filling:
        break;
    }
    // The status filling also covers volumes without any data; only the bytes written tell the two
    // apart.
    return row.written ? VolumeState::filling : VolumeState::empty;
}

static std::uint64_t capacityOf(const SequentialVolume& row)
{
    // A full or pending volume takes no more data, so what was written is its whole capacity,
    // whatever the device class says.
    if (row.status != AsStatus::filling) return row.occupancy ? row.written : 0; // 0: nothing can be written any more
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    // The capacity of a filling volume is an estimate that compression can exceed. With 120
    // written and an estimate of 100 the result is 120, so it is never below written; add() relies
    // on this when it subtracts.
    return std::max(row.written, devClass ? asCapacityOf(row, *devClass) : row.capacity);
}

// The reclaimable part of a volume. Space that was never used counts if the volume is offsite or under retention.
static double reclaimablePct(const SequentialVolume& row, double capacity, std::uint64_t wanted)
{
    if (!row.occupancy || !asCanReclaim(row)) return 0;
    const bool isLost = row.status == AsStatus::filling && (row.access == VolumeAccess::offsite || row.endReclaim);
    // Capped at the occupancy, so the wanted bytes cannot exceed what the volume holds.
    const double used = static_cast<double>(std::min(wanted, row.occupancy));
    // Example with capacity 1000, written 600 and used 300: a filling volume at hand has 600 - 300
    // = 300 to reclaim, or 30 percent. If it is offsite, the 400 never written count too: 1000 -
    // 300 = 700, or 70 percent.
    return ssPercent((isLost ? capacity : static_cast<double>(row.written)) - used, capacity);
}

static SsRc describeVolume(TmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status)
{
    SequentialVolume row{volume.id};
    if (const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssNoVol)) return rc;
    const auto capacity = static_cast<double>(capacityOf(row));
    status.access = row.access;
    status.state = stateOf(row);
    status.megabytes = capacity / bytesInMegabyte;
    status.usedPct = status.triggerUsedPct = ssPercent(static_cast<double>(row.occupancy), capacity);
    // Filled by position, so the order must match the fields of the structure. The first two
    // values differ only in what counts as used: the logical occupancy, then the full one.
    status.sequential = {reclaimablePct(row, capacity, row.logicalOccupancy),
                         reclaimablePct(row, capacity, row.occupancy),
                         row.isScratch != 0,
                         row.hasErrors != 0,
                         row.timesMounted,
                         row.timesBegun,
                         row.writeErrors,
                         row.readErrors,
                         row.lastWrite.value_or(noDate),
                         row.lastRead.value_or(noDate),
                         row.pendingSince.value_or(noDate),
                         row.location.value_or(""),
                         row.beginReclaim.value_or(noDate),
                         row.endReclaim.value_or(noDate)};
    return ssOk;
}

// Gives a default row if the volume cannot be read, so the two questions below get an answer in
// that case too, but no sign of the failure.
static SequentialVolume find(std::uint32_t volume)
{
    TmTxn txn(HERE);
    SequentialVolume row{volume};
    return ssFetch(txn, sequentialVolumes, row, ssNoVol) == ssOk ? row : SequentialVolume();
}

int asSidesOf(std::uint32_t volume) { return find(volume).isTwoSided.value_or(0) ? 2 : 1; }
bool asHasKey(std::uint32_t volume)
{
    const std::string attributes = find(volume).attributes.value_or("");
    // The key part follows the fixed attributes. Attributes of exactly pvrAttributesSize bytes
    // have none, hence the strict comparison, which also keeps substr within the string.
    return attributes.size() > pvrAttributesSize &&
           tapeKeyMethodOf(attributes.substr(pvrAttributesSize)) == TapeKeyMethod::own;
}

// Returns true only if the stored format was changed and committed. False therefore also covers a
// format that was already right, attributes that are too short, and a row that could not be
// locked.
bool asCorrectFormat(std::uint32_t volume, std::uint32_t format)
{
    static constexpr std::size_t formatAt = 4;
    TmTxn txn(HERE);
    SequentialVolume row{volume};
    if (asLockVolume(txn, row, LockMode::exclusive) != ssOk) return false;
    std::string known = row.attributes.value_or("");
    if (known.size() < pvrAttributesSize || be32(&known[formatAt]) == format) return false;
    // Overwrites four bytes in place, big-endian like the read above; all other attributes,
    // including a key part, stay as they were.
    putBe32(&known[formatAt], format);
    row.attributes = known;
    return sequentialVolumes.update(txn, row, &SequentialVolume::attributes) == tbOk && txn.end() == tmOk;
}

SsRc ssGetMedia(TmTxnDesc* txn, std::uint32_t volume, SsMedia& media)
{
    SequentialVolume row{volume};
    const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssNoVol);
    // Filled even if the row was not found, so media is meaningful only if the result is ssOk.
    media = {row.mediaState.value_or(0), row.mediaDate.value_or(noDate)};
    return rc;
}

namespace
{
struct Sums {
    std::uint64_t capacity = 0, occupancy = 0; // of all volumes
    std::uint64_t whole = 0;                   // capacity with the possible growth of scratch volumes
    std::uint64_t growth = 0;                  // of writable scratch volumes, if the file systems have the space
    std::uint32_t used = 0, defined = 0;       // volumes with data; volumes that are not scratch
};
} // namespace

static void add(Sums& sums, const SequentialVolume& row)
{
    const std::uint64_t capacity = capacityOf(row);
    sums.occupancy += row.occupancy;
    // A scratch volume counts here only with what is written, as its growth is added separately.
    // Example: a scratch volume with 30 of 100 written and an empty defined one of 200, both
    // filling, give capacity 230, whole 300 and, if the first is writable, growth 70.
    sums.capacity += row.isScratch ? row.written : capacity;
    sums.whole += capacity;
    sums.used += row.occupancy > 0;
    sums.defined += !row.isScratch;
    if (row.isScratch && row.status == AsStatus::filling && row.access == VolumeAccess::readWrite)
        sums.growth += capacity - row.written;
}

// The average capacity of full tapes. 0: no tape is full.
static SsRc measureTapes(TmTxnDesc* txn, std::int32_t pool, std::uint64_t& bytes)
{
    TbRc rc;
    std::uint64_t sum = 0, count = 0;
    // The scan is limited to full volumes, whose written bytes show what a tape really holds.
    // Tapes with 900, 1000 and 1100 give 1000.
    for (const VolumeAssignment& one : volumeAssignments.scan(txn, rc, pool, AsStatus::full)) {
        sum += one.written;
        count++;
    }
    bytes = count ? sum / count : 0;
    return ssTableRc(HERE, rc);
}

// Adds up the space of the pool's volumes. `each`: the assumed capacity of a volume that is not full; 0: its own.
static SsRc addUp(TmTxnDesc* txn, std::int32_t pool, std::uint64_t each, Sums& sums)
{
    TbRc rc;
    for (const VolumeAssignment& one : volumeAssignments.scan(txn, rc, pool)) {
        SequentialVolume row{one.id};
        if (ssFetch(txn, sequentialVolumes, row, ssNoVol) != ssOk) continue; // the volume was just deleted
        // Changed only in memory, for this sum. It has no effect on full and pending volumes, for
        // which capacityOf does not look at the row's capacity.
        if (each) row.capacity = each;
        add(sums, row);
    }
    return ssTableRc(HERE, rc);
}

static SsRc describePool(TmTxnDesc* txn, std::int32_t id, SpaceStatus& status)
{
    Sums sums;
    StoragePool pool;
    std::uint64_t each = 0;
    if (const SsRc rc = ssFindPool(txn, id, pool)) return rc;
    const DevClassPointer found = pvrFindDevClass(pool.classId);
    // A copy, because the capacity is replaced below for this report only and the class itself
    // must keep its own.
    DevClass devClass = found ? *found : DevClass();
    if (asIsTape(devClass))
        if (const SsRc rc = measureTapes(txn, id, each)) return rc;
    // Stays 0 for pools that are not on tape and for tape pools without a full tape; the capacity
    // of the class then applies.
    if (each) devClass.capacity = each;
    if (const SsRc rc = addUp(txn, id, each, sums)) return rc;
    // What exists now plus the growth that asGrowthOf grants, whereas whole counts the unwritten
    // part of scratch volumes without that step.
    const double capacity =
        static_cast<double>(sums.capacity) + static_cast<double>(asGrowthOf(pool, devClass, sums.growth));
    const double used = ssPercent(static_cast<double>(sums.occupancy), capacity);
    const double whole = static_cast<double>(sums.whole);
    // Also filled by position. The two percentages set the same occupancy against different
    // capacities: 50 occupied of 100 and of a whole of 200 gives 50 and 25.
    status = {capacity / bytesInMegabyte,
              used,
              ssPercent(static_cast<double>(sums.occupancy), whole),
              whole / bytesInMegabyte,
              asScratchCount(id),
              sums.used,
              sums.defined + pool.maxScratch};
    return ssOk;
}

// The entries are matched by position, so a function added or moved here must follow the order of
// StrategyRow. The static functions above are reached from elsewhere only through this row.
const StrategyRow asStrategy{Strategy::sequential, fullName,     defineVolume, deleteVolume, update,
                             describeVolume,       describePool, asStore,      asRetrieve,   asDeallocSeg};

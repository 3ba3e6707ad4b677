// Deleted data in shredding disk pools. An aggregate with some deleted files is rebuilt without them, and the old copy
// is overwritten.
#include "bitfile/bfauditdb_private.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfdelvol.h"
#include "bitfile/bfshred.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "session/assignid.h"

// Overwrites the deleted data of disk pools, guided by the rows of shredList. The transaction that
// deletes something also adds the entry, for a whole bitfile, for the dead part of an aggregate or
// for a volume that is to go, and after its commit dfTellShredder() calls the listener. bfShred()
// then works through the list by kind. Aggregates come first, because rebuilding them leaves their
// old copies as deleted bitfiles for the second pass, and volumes come last, when their data may
// be gone.
static constexpr std::uint32_t thisServer = 0, deletesCopy = 2;

const Table<ShredEntry> shredList{"BF.Shred.Bitfiles",
                                  7,
                                  {thisServer, &ShredEntry::seconds, &ShredEntry::file, &ShredEntry::id,
                                   &ShredEntry::strategy, &ShredEntry::pool, &ShredEntry::volume, &ShredEntry::offset,
                                   &ShredEntry::length, nullptr, &ShredEntry::times, nullptr, &ShredEntry::action,
                                   &ShredEntry::segments}};

enum class Kind { parts, bitfile, volume };
// The field `file` carries the kind: 0 stands for a whole bitfile, UINT64_MAX for a volume, and
// any other value for the dead part of an aggregate.
static Kind kindOf(const ShredEntry& entry)
{
    return entry.file == 0 ? Kind::bitfile : entry.file == UINT64_MAX ? Kind::volume : Kind::parts;
}

static std::atomic<void (*)()> listener = nullptr;
void bfOnShreddable(void (*routine)()) { listener = routine; }
void dfTellShredder()
{
    // The pointer is read once, so that it cannot change between the test and the call.
    if (void (*const routine)() = listener) routine();
}

// ---- Data that waits for shredding ---------------------------------------------------------------------------------

BfRc dfGetShredCount(TmTxnDesc* txn, std::int32_t id, std::uint32_t& times)
{
    StoragePool pool;
    const BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    if (const SsRc rc = ssFindPool(txn, id, pool)) return bfStorageRc(rc);
    // The greater count wins. With 0 for the pool and 3 for the transaction the result is 3, which
    // is how rebuildIn() gets an old copy overwritten whatever the pool says now.
    times = std::max<std::uint32_t>(pool.shredCount, part->shredCount);
    return bfOk;
}

static void stamp(ShredEntry& entry)
{
    // The time stands near the front of the key, so the list is read from the oldest entry on. It
    // must not be 0, which readSome() takes for "nothing read yet".
    entry.seconds = static_cast<std::uint32_t>(clockSeconds());
    entry.strategy = static_cast<std::uint32_t>(Strategy::disk);
}

static ShredEntry entryOf(const DiskBitfile& row, std::uint32_t times)
{
    return {.id = row.id, .pool = row.pool, .times = times, .action = deletesCopy, .segments = row.segments};
}

static BfRc enlist(TmTxnDesc* txn, ShredEntry entry)
{
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    // Makes BfTxn::end() call the shredder after the commit.
    part->leavesToShred = true;
    stamp(entry);
    const TbRc rc = shredList.insert(txn, entry);
    // An entry with the same key already asks for this work, for example when two files of an
    // aggregate are deleted within one second.
    return rc == tbExists ? bfOk : bfTableRc(HERE, rc);
}

BfRc dfLeaveToShred(TmTxnDesc* txn, BfCopy copy, std::uint32_t times)
{
    if (const BfRc rc = dfPlaces.forget(txn, copy)) return rc;
    // The data gets an id of its own, so the old id is free for another copy in the pool, as when
    // an aggregate is rebuilt. `copy` is passed by value, and the caller keeps the old id.
    if (smAssignId(IdKind::object, copy.id)) return bfInternal;
    // The lock keeps the shredder away until this transaction has committed.
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, copy.id, LockMode::exclusive)) return rc;
    DiskBitfile row = dfRowOf(copy);
    // This hides the copy from dfFind() and marks it for find(), which overwrites only deleted
    // files.
    row.deleted = 1;
    if (const BfRc rc = bfInsert(txn, diskBitfiles, row)) return rc;
    if (const BfRc rc = dfPlaces.add(txn, copy)) return rc;
    return enlist(txn, entryOf(row, times));
}

BfRc dfChangeDeadPart(TmTxnDesc* txn, const BfCopy& copy, double before, double now)
{
    std::uint32_t times = 0;
    // Only a growing dead part leaves new data to overwrite.
    if (now <= before) return bfOk;
    if (const BfRc rc = dfGetShredCount(txn, copy.cluster.pool, times)) return rc;
    if (times == 0) return bfOk;
    // When the dead share of an aggregate of 8000 bytes grows from 0.25 to 0.5, the entry gets
    // 2000 bytes.
    const auto length = static_cast<std::uint64_t>((now - before) * static_cast<double>(copy.takes()));
    return enlist(txn, {.file = copy.id, .id = copy.id, .pool = copy.cluster.pool, .length = length, .times = times});
}

bool bfAwaitsShredding(TmTxnDesc* txn, std::uint32_t volume)
{
    TbRc rc;
    for (const VolumeContent& place : diskContents.scan(txn, rc, volume)) {
        DiskBitfile row{place.id, place.pool};
        if (diskBitfiles.fetch(txn, row) == tbOk && row.deleted == 1) return true;
    }
    return false;
}

bool bfLeaveToShredder(const PoolVolume& volume, OutStreamDesc* out)
{
    TmTxn txn(HERE);
    // The steps depend on each other: the volume is set pending and listed only if deleted data is
    // on it, and true is returned only after the commit. On false the caller must not count on the
    // shredder.
    if (!bfAwaitsShredding(txn, volume.id) || ssSetVolPending(txn, volume) != ssOk ||
        enlist(txn, {.file = UINT64_MAX, .id = UINT64_MAX, .pool = volume.pool, .volume = volume.id}) != bfOk ||
        txn.end() != tmOk)
        return false;
    if (out) outPrintf(out, "Volume %s goes when its deleted data has been shredded.~", volume.name.c_str());
    return true;
}

static BfRc sizeOf(TmTxnDesc* txn, const ShredEntry& entry, std::uint64_t& bytes)
{
    DiskBitfile row{entry.id, entry.pool};
    // Only an entry for a whole bitfile needs the file's row, since the others carry their length.
    // A row that is gone is no failure and adds no bytes.
    const BfRc rc = kindOf(entry) != Kind::bitfile ? bfOk : bfFetch(txn, diskBitfiles, row);
    bytes = entry.file ? entry.length : row.storedSize;
    return rc == bfNotFound ? bfOk : rc;
}

BfRc bfQueryShredStatus(TmTxnDesc* txn, BfShredStatus& status)
{
    TbRc rc;
    status = {};
    for (const ShredEntry& entry : shredList.scan(txn, rc)) {
        std::uint64_t bytes = 0;
        if (kindOf(entry) == Kind::volume) continue;
        if (const BfRc failed = sizeOf(txn, entry, bytes)) return failed;
        status.files++;
        status.bytes += bytes;
        // Each overwriting counts: 1000 bytes with a count of 3 are 3000 bytes to write.
        status.bytesToWrite += bytes * entry.times;
    }
    // The scan reports its own failure only through `rc`, which is therefore read after the loop.
    return bfTableRc(HERE, rc);
}

// Checks that all deleted copies are in the shred list.
void dfAuditShredList(AuditControl& control, AuditTables& tables)
{
    std::set<std::pair<std::int32_t, std::uint64_t>> listed;
    tables.each(shredList, [&](const ShredEntry& entry) {
        if (kindOf(entry) == Kind::bitfile) listed.emplace(entry.pool, entry.id);
    });
    tables.each(diskBitfiles, [&](const DiskBitfile& row) {
        if (row.deleted != 1 || listed.contains({row.pool, row.id})) return;
        if (!control.found(BF_AUDIT_INTEG, BF_AUDIT_INTEG_FIX)) return;
        std::uint32_t times = 0;
        (void)dfGetShredCount(tables.txn(), row.pool, times);
        // The pool may have stopped shredding since the file was deleted. At least one overwriting
        // is asked for, because a deleted row is otherwise never picked up.
        ShredEntry entry = entryOf(row, std::max(times, 1U));
        stamp(entry);
        tables.insert(shredList, entry);
    });
}

// ---- Overwriting ---------------------------------------------------------------------------------------------------

namespace
{
struct Waiting {
    ShredEntry entry{};
    BfCopy copy{};
};
using Step = std::vector<ShredEntry>; // entries of one pool with the same shred count

// Works through the entries of one kind. makeRoom() may be called many times during a pass, so its
// place in the list is kept between the calls, apart from the place of run().
class Pass
{
public:
    Pass(BfSession& session, BfShredding& figures) : session(session), figures(figures) {}
    BfRc run(Kind wanted);

private:
    BfRc readSome(Kind wanted, ShredEntry& last, Step& step);
    BfRc find(TmTxnDesc* txn, const ShredEntry& entry, std::vector<Waiting>& found) const;
    BfRc shred(const Step& step);
    void makeRoom();
    BfRc rebuild(const ShredEntry& entry);
    BfRc rebuildIn(const ShredEntry& entry, std::int32_t pool);
    void note(const ShredEntry& entry, BfRc rc);
    bool mustEnd() const { return figures.mustEnd && figures.mustEnd(); }

    BfSession& session;
    BfShredding& figures;
    ShredEntry lastForRoom{}; // the last entry that makeRoom() has read
    bool canMakeRoom = true;  // entries that would free space may be waiting
};
} // namespace

// Reads the next entries after `last` that can be processed together, and sets `last` to the last of them.
BfRc Pass::readSome(Kind wanted, ShredEntry& last, Step& step)
{
    static constexpr std::uint64_t mostFiles = 64, mostBytes = 64 << 20;
    std::uint64_t sum = 0;
    const bool hasLast = last.seconds != 0;
    const std::vector<TbColValue> after =
        shredList.keyOf(last.seconds, last.file, last.id, last.strategy, last.pool, last.volume);
    // Reading goes on behind the key of `last`, so an entry that failed is not met again in the
    // same pass.
    const TbBounds bounds{hasLast ? TbColumns(after) : TbColumns(), {}, hasLast};
    TbRc rc;
    TmTxn txn(HERE);
    for (const ShredEntry& entry : shredList.scanBetween(txn, rc, bounds)) {
        if (kindOf(entry) != wanted) continue;
        std::uint64_t bytes = 0;
        const bool isAlike = step.empty() || (step.front().pool == entry.pool && step.front().times == entry.times);
        if (const BfRc failed = sizeOf(txn, entry, bytes)) return failed;
        // A step ends at another pool or count, after 64 files, or before it would exceed 64 MiB.
        // After 40 MiB an entry of 30 MiB is left for the next step. An entry of 100 MiB is still
        // taken if it is the first, or it would never be processed.
        if (!isAlike || step.size() == mostFiles || (sum += bytes) > mostBytes) {
            if (!step.empty()) break;
        }
        step.push_back(entry);
        // Moves only with an accepted entry, so the one that ended the step is read again next
        // time.
        last = entry;
    }
    return bfTableRc(HERE, rc);
}

// Locks an entry's bitfile and reads the entry again, since the transaction that made the entry may have been undone.
BfRc Pass::find(TmTxnDesc* txn, const ShredEntry& listed, std::vector<Waiting>& found) const
{
    Waiting one{listed};
    // Does not wait: a bitfile in use gives a conflict, and its entry stays for a later run.
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, listed.id, LockMode::exclusive, false)) return rc;
    // An entry that is gone leaves nothing to do and is not a failure.
    if (const BfRc rc = bfFetch(txn, shredList, one.entry)) return rc == bfNotFound ? bfOk : rc;
    DiskBitfile row{listed.id, listed.pool};
    const BfRc rc = bfFetch(txn, diskBitfiles, row);
    if (rc && rc != bfNotFound) return rc;
    if (!rc && row.deleted != 1) {
        outDiagf(HERE, "File %llu is to be shredded, but it is not deleted. It stays.",
                 static_cast<unsigned long long>(row.id));
        // The copy stays empty, so shred() gets no segments of this file to overwrite and just
        // drops the entry.
        found.push_back(std::move(one));
        return bfOk;
    }
    // Filled in even if the file's row is missing, so that shred() can still remove the entry.
    one.copy = {row.id, {Strategy::disk, row.pool, row.node, row.group}};
    if (!rc)
        if (const BfRc failed = dfPlaces.read(txn, row.segments, one.copy)) return failed;
    found.push_back(std::move(one));
    return bfOk;
}

// Handles the whole step in one transaction. A single locked or unreadable bitfile fails all of
// it, and the callers then try the entries one by one.
BfRc Pass::shred(const Step& step)
{
    std::vector<Waiting> found;
    std::vector<SsSegment> segments;
    std::uint64_t bytes = 0;
    TmTxn txn(HERE);
    for (const ShredEntry& entry : step)
        if (const BfRc rc = find(txn, entry, found)) return rc;
    for (const Waiting& one : found) {
        segments.insert(segments.end(), one.copy.stored.segments.begin(), one.copy.stored.segments.end());
        bytes += one.copy.takes();
    }
    // One count serves all segments, because readSome() puts only entries of the same pool and
    // count into a step. The step must not be empty. Overwriting comes before the rows are
    // removed, so a failure leaves the data listed.
    if (const SsRc rc = ssShred(txn, segments, step.front().times, figures.ignoresErrors, true)) return bfStorageRc(rc);
    for (const Waiting& one : found) {
        const BfRc gone = bfRemove(txn, diskBitfiles, {one.copy.id, one.copy.cluster.pool});
        if (gone && gone != bfNotFound) return gone;
        if (const BfRc rc = dfPlaces.erase(txn, one.copy)) return rc;
        if (const BfRc rc = bfRemove(txn, shredList, one.entry)) return rc;
    }
    if (txn.end() != tmOk) return bfAborted;
    // Counted only after the commit, since a failed step is tried again.
    figures.files += found.size();
    figures.bytes += bytes;
    return bfOk;
}

void Pass::makeRoom()
{
    // Goes on where the last call stopped. Failures are ignored here, because the later pass for
    // bitfiles starts from the beginning and meets these entries again. readSome() appends, so the
    // step must be cleared each time.
    for (Step step; readSome(Kind::bitfile, lastForRoom, step) == bfOk && !step.empty() && !mustEnd(); step.clear())
        if (shred(step) != bfOk)
            for (const ShredEntry& one : step) (void)shred({one});
}

// Rebuilds an aggregate without its deleted files.
BfRc Pass::rebuildIn(const ShredEntry& entry, std::int32_t pool)
{
    TmTxn txn(HERE);
    // The shared lock only makes sure that no other transaction is changing the aggregate while
    // its row is read. It is released before the mover starts.
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, entry.id, LockMode::shared, false)) return rc;
    Aggregate row{entry.id};
    const BfRc missing = bfFetch(txn, aggregates, row);
    bfUnlockId(txn, LockType::bitfile, entry.id);
    if (missing && missing != bfNotFound) return missing;
    // A logical size below the size means that deleted files are still inside. Otherwise the entry
    // has nothing left to do and is just removed.
    if (!missing && row.logicalSize < row.size) {
        BfTxn* const part = bfParticipate(txn);
        if (!part) return bfNoMemory;
        // Must be set before the mover runs, so that the old copy goes to the shred list with this
        // entry's count.
        part->shredCount = entry.times;
        BfMoved moved;
        BfMover mover(session, txn, {entry.pool, pool, BfOldCopy::goes, true});
        const BfRc rc = mover.copy(entry.id);
        if (rc && rc != bfNotFound) return rc;
        if (!rc)
            if (const BfRc failed = mover.finish(moved)) return failed;
        // Returning without a commit keeps the entry when something could not be moved.
        if (!moved.left.empty()) return bfLockConflict;
        if (!moved.unread.empty()) return bfDamaged;
        canMakeRoom = true; // the old copy can be overwritten
    }
    // The entry goes in the same transaction as the move, so it cannot be lost while the old copy
    // is still in use.
    const BfRc rc = bfRemove(txn, shredList, entry);
    if (rc && rc != bfNotFound) return rc;
    return txn.end() == tmOk ? bfOk : bfAborted;
}

// Tries the aggregate's own pool first, then again after makeRoom(), and at last the next pool.
// Only a lack of space leads from one attempt to the next.
BfRc Pass::rebuild(const ShredEntry& entry)
{
    BfRc rc = rebuildIn(entry, entry.pool);
    // The flag is cleared before room is made, so later aggregates do not go through the list for
    // nothing. A successful rebuild sets it again.
    if (rc == bfNoSpace && std::exchange(canMakeRoom, false)) {
        makeRoom();
        rc = rebuildIn(entry, entry.pool);
    }
    if (rc != bfNoSpace) return rc;
    StoragePool pool;
    // Without a next pool the answer remains bfNoSpace, and run() counts the entry as skipped.
    if (ssFindPool(TmTxn(HERE), entry.pool, pool) != ssOk || !pool.next) return rc;
    return rebuildIn(entry, pool.next);
}

static BfRc deleteVolume(const ShredEntry& entry)
{
    VolumeName volume{entry.volume};
    VolumeStatus status;
    TmTxn txn(HERE);
    const std::string pool = ssPoolName(txn, entry.pool);
    const BfRc missing = bfFetch(txn, volumeNames, volume);
    if (missing && missing != bfNotFound) return missing;
    // Not if UPDATE VOLUME has made it usable again. The question's locks must be gone when the volume is deleted.
    const bool goes = !missing && ssGetVolumeStatus(TmTxn(HERE), {volume.name, volume.id}, status) == ssOk &&
                      status.state == VolumeState::pending;
    const SsRc failed = goes ? bfDeleteEmptyVolume({volume.name, volume.id}) : ssOk;
    // A volume that still has data or is in use keeps its entry for a later run and is not counted
    // as skipped.
    if (failed) return failed == ssVolHasData || failed == ssVolInUse ? bfOk : bfStorageRc(failed);
    // Also reached if the volume is gone or no longer pending: then only the entry is removed.
    if (const BfRc rc = bfRemove(txn, shredList, entry)) return rc;
    if (txn.end() != tmOk) return bfAborted;
    if (goes) outMsgf(ADM_DELVOL_ENDED, volume.name, pool);
    return bfOk;
}

// Adds a failed entry to the figures of what was skipped. Conflicts are marked separately, since
// those entries may succeed once the locks are gone.
void Pass::note(const ShredEntry& entry, BfRc rc)
{
    if (!rc) return;
    if (rc == bfLockConflict) figures.hadConflicts = true;
    TmTxn txn(HERE);
    std::uint64_t bytes = 0;
    (void)sizeOf(txn, entry, bytes);
    figures.skippedFiles++;
    figures.skippedBytes += bytes;
}

BfRc Pass::run(Kind wanted)
{
    ShredEntry last;
    for (;;) {
        Step step;
        if (const BfRc rc = readSome(wanted, last, step)) return rc;
        if (step.empty()) return bfOk;
        // Tested after the search, so a pass with nothing left ends with bfOk even if it was told
        // to stop.
        if (mustEnd()) return bfCancelled;
        // Bitfiles are tried as a whole step first. If that fails, each goes alone below, so that
        // one bad entry does not hold up the others.
        if (wanted == Kind::bitfile && shred(step) == bfOk) continue;
        for (const ShredEntry& entry : step) {
            if (mustEnd()) return bfCancelled;
            note(entry, wanted == Kind::parts     ? rebuild(entry)
                        : wanted == Kind::bitfile ? shred({entry})
                                                  : deleteVolume(entry));
        }
    }
}

BfRc bfShred(BfSession& session, BfShredding& pass)
{
    // Each kind gets a new Pass and reads the list from the start, which lets the second pass see
    // the copies that the first one left. Entries that fail show only in the figures. What ends
    // the loop early is a list that cannot be read or a request to stop.
    for (const Kind kind : {Kind::parts, Kind::bitfile, Kind::volume})
        if (const BfRc rc = Pass(session, pass).run(kind)) return rc;
    return bfOk;
}

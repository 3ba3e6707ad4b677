/*
 * Manages the dates between which a sequential volume is to be reclaimed, and deletes empty
 * scratch volumes once the later date is over. The dates belong to the volume's row; two tables
 * repeat them, ordered by begin and by end, so that a run reads only the rows that are due.
 * asKeepVolume calculates the dates, and asEndWormVolume closes a filling volume and protects its
 * file after the commit. The two runs, asExtendWormVols and asDeleteEmptyWormVols, first collect
 * volume numbers in one transaction and then handle each volume in its own, checking its state
 * again.
 */
#include "storage/sequential/asretention.h"

#include "accounts/serverdate.h"
#include "device/pvrretention.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "storage/sequential/as_private.h"

// ---- Dates ---------------------------------------------------------------------------------------------------------

const Table<ReclaimPeriod> reclaimPeriods{
    "AS.Reclaim.Period",
    3,
    {&ReclaimPeriod::pool, &ReclaimPeriod::begin, &ReclaimPeriod::volume, &ReclaimPeriod::end, nullptr, nullptr},
    1};
// The end date follows the pool, so findOver can stop at the first row whose end has not come.
const Table<ReclaimDelete> reclaimDeletes{"AS.Reclaim.Delete",
                                          3,
                                          {&ReclaimDelete::pool, &ReclaimDelete::end, &ReclaimDelete::volume,
                                           &ReclaimDelete::begin, &ReclaimDelete::isEmpty, nullptr, nullptr},
                                          1};

bool asHasDates(const SequentialVolume& volume) { return volume.beginReclaim && volume.endReclaim; }

ReclaimPeriod asPeriodOf(const SequentialVolume& volume)
{
    return {volume.pool, volume.beginReclaim.value_or(noDate), volume.id, volume.endReclaim.value_or(noDate)};
}

// The row holds whether the volume was empty when the row was built, which lets findOver decide
// without reading the volume.
ReclaimDelete asDeleteOf(const SequentialVolume& volume)
{
    return {volume.pool, volume.endReclaim.value_or(noDate), volume.id, volume.beginReclaim.value_or(noDate),
            std::uint16_t{volume.written == 0}};
}

SsRc asInsertDates(TmTxnDesc* txn, const SequentialVolume& volume)
{
    if (!asHasDates(volume)) return ssOk;
    const SsRc rc = ssInsert(txn, reclaimPeriods, asPeriodOf(volume));
    return rc ? rc : ssInsert(txn, reclaimDeletes, asDeleteOf(volume));
}

// The rows are rebuilt from the volume passed here, so it must still have the dates with which
// they were inserted.
SsRc asRemoveDates(TmTxnDesc* txn, const SequentialVolume& volume)
{
    if (!asHasDates(volume)) return ssOk;
    const SsRc rc = ssRemove(txn, reclaimPeriods, asPeriodOf(volume));
    return rc ? rc : ssRemove(txn, reclaimDeletes, asDeleteOf(volume));
}

static Date today() { return beginOfDay(localDate()); }

// Never shortens a volume's retention. Some file systems cannot hold dates after 2037.
void asKeepVolume(SequentialVolume& volume, int days)
{
    static constexpr Date latest{137, 10, 1, 0, 0, 0};
    const int period = static_cast<int>(options.reclaimPeriodDays);
    // With 30 days and a period of 10, the end is 40 days from today and the beginning 30 days
    // from today. The limit is applied only while it leaves the beginning after today.
    Date end = addDays(today(), days + period);
    if (latest < end && addDays(today(), period) < latest) end = latest;
    if (volume.endReclaim && end <= *volume.endReclaim) return;
    volume.endReclaim = end;
    volume.beginReclaim = addDays(end, -period);
}

bool asIsKept(const SequentialVolume& volume)
{
    // A volume without an end date, or whose timesBegun is 0, does not count as kept.
    return volume.endReclaim && volume.timesBegun && !admHasCome(*volume.endReclaim);
}

// With a delay of 2 days, a date on the 10th counts as come on the 12th.
static bool hasCome(const Date& date) { return admHasCome(addDays(date, static_cast<int>(options.reclaimDelayDays))); }

bool asCanReclaim(const SequentialVolume& volume) { return !volume.beginReclaim || hasCome(*volume.beginReclaim); }

// ---- Files ---------------------------------------------------------------------------------------------------------

static bool isHere(const SequentialVolume& volume) { return volume.access <= VolumeAccess::readOnly; }

void asProtectVolume(const SequentialVolume& volume)
{
    Date held;
    if (!volume.endReclaim || volume.status == AsStatus::filling || !isHere(volume)) return;
    // A file still within its retention gets the end date; if that fails, or if the retention is
    // over, the file is committed without a date.
    if (!asIsKept(volume) || pvrSetArchiveRetention(volume.name, *volume.endReclaim, held))
        (void)pvrCommitWORM(volume.name); // errors have been reported
}

SsRc asEndWormVolume(TmTxnDesc* txn, SequentialVolume& volume)
{
    if (!volume.endReclaim || !volume.written || volume.status != AsStatus::filling || !isHere(volume)) return ssOk;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    const SequentialVolume old = volume;
    volume.status = AsStatus::full;
    // The copy is taken after the status became full, since asProtectVolume ignores filling
    // volumes. Waiting for the end keeps an aborted transaction from protecting the file.
    part->atEnd([volume](bool aborts) {
        if (!aborts) asProtectVolume(volume);
    });
    return asReplaceVolume(txn, old, volume);
}

// ---- The period of reclamation -------------------------------------------------------------------------------------

static SsRc findDue(std::int32_t pool, std::vector<std::uint32_t>& due)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const ReclaimPeriod& row : reclaimPeriods.scan(txn, rc, pool)) {
        // Rows come in the order of their begin dates, so all later ones are not due either.
        if (!hasCome(row.begin)) break;
        due.push_back(row.volume);
    }
    return ssTableRc(HERE, rc);
}

// Extends a volume's retention. If the database and the volume's file have different dates, the later one counts.
static SsRc extend(TmTxnDesc* txn, const SequentialVolume& volume)
{
    SequentialVolume kept = volume;
    Date held;
    asKeepVolume(kept, static_cast<int>(options.retentionExtensionDays));
    // asKeepVolume leaves the dates alone if the present end is at least as late.
    if (kept.endReclaim == volume.endReclaim) return ssOk;
    if (isHere(volume) && !pvrSetArchiveRetention(volume.name, *kept.endReclaim, held)) return ssOk;
    if (*kept.endReclaim < held) {
        kept.endReclaim = held;
        kept.beginReclaim = addDays(held, -static_cast<int>(options.reclaimPeriodDays));
    }
    return asReplaceVolume(txn, volume, kept);
}

// Extends a volume's retention if little of the volume can be reclaimed. Volumes in use are left to the next run.
static SsRc extendWhereWorth(std::uint32_t id, std::uint32_t threshold)
{
    TmTxn txn(HERE);
    SequentialVolume row{id};
    VolumeStatus status;
    // The number comes from an earlier transaction, so the volume may be in use by now, or gone,
    // which the lock below reports as ssNoVol.
    if (ssIsLeased(id) || asClaim(txn, id, false) != ssOk) return ssOk;
    if (const SsRc rc = asLockVolume(txn, row, LockMode::exclusive)) return rc == ssNoVol ? ssOk : rc;
    if (const SsRc rc = ssGetVolumeStatus(txn, {row.name, id, row.pool, Strategy::sequential}, status)) return rc;
    const bool isLost = row.access == VolumeAccess::unavailable || row.access == VolumeAccess::destroyed;
    if (!row.written || isLost || status.sequential->reclaimablePct >= threshold) return ssOk;
    if (const SsRc rc = extend(txn, row)) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

SsRc asExtendWormVols(std::int32_t pool, std::uint32_t threshold)
{
    std::vector<std::uint32_t> due;
    SsRc rc = findDue(pool, due);
    for (std::size_t i = 0; !rc && i < due.size(); i++) rc = extendWhereWorth(due[i], threshold);
    return rc;
}

// ---- Volumes whose retention is over -------------------------------------------------------------------------------

static SsRc findOver(std::int32_t pool, OutStreamDesc* out, std::vector<std::uint32_t>& over)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const ReclaimDelete& row : reclaimDeletes.scan(txn, rc, pool)) {
        if (!admHasCome(row.end)) break;
        VolumeName name{row.volume};
        // With a delay of 3 days and an end on the 10th, a volume with data is reported from the
        // 10th, but an empty one is listed only from the 13th.
        if (row.isEmpty && hasCome(row.end)) over.push_back(row.volume);
        if (!row.isEmpty && volumeNames.fetch(txn, name) == tbOk)
            outTextLogf(out, BF_EXPIRED_WORM_FILE_VOL_NOT_EMPTY, name.name);
    }
    return ssTableRc(HERE, rc);
}

static SsRc deleteVolume(const StoragePool& pool, std::uint32_t id, OutStreamDesc* out, std::uint32_t& deleted)
{
    // Declared before the transaction, so the lease is given back only after the transaction is
    // over.
    const SsLease lease(id);
    TmTxn txn(HERE);
    SequentialVolume row{id};
    if (!lease || asReadVolume(txn, row) != ssOk || !isHere(row) || !row.isScratch) return ssOk;
    if (row.pendingSince && !admHavePassed(*row.pendingSince, pool.reuseDelayDays)) return ssOk;
    const SsRc rc = ssDeleteVolume(txn, row.name);
    // These errors would probably hit the next volumes too, so they stop the whole run; others
    // only skip this volume.
    if (rc == ssNoMemory || rc == ssNoLogSpace || rc == ssNoDbSpace || rc == ssInternal) return rc;
    if (rc || txn.end() != tmOk) return ssOk; // the volume is tried again at the next run
    outTextLogf(out, ADM_VOL_STORAGE_DELETED, row.name, pool.name);
    deleted++;
    return ssOk;
}

// Adds to the caller's count without resetting it; after an error, it still includes the volumes
// already deleted.
SsRc asDeleteEmptyWormVols(const StoragePool& pool, OutStreamDesc* out, std::uint32_t& deleted)
{
    std::vector<std::uint32_t> over;
    SsRc rc = findOver(pool.id, out, over);
    for (std::size_t i = 0; !rc && i < over.size(); i++) rc = deleteVolume(pool, over[i], out, deleted);
    return rc;
}

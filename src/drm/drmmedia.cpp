/*
 * Lists the volumes that travel between this site and a vault, and moves them from state to state.
 * Search takes database backups from the volume history and volumes from copy pools, derives the
 * state of each from its stored state, the library and its age, and keeps those that match the
 * request. drmNextMediaState names the step that may follow, drmMediaPlace the location that
 * belongs to it, and drmMoveMedia stores both without checking the step again. DrmCheckout takes
 * volumes out of libraries and provides text about its progress.
 */
#include "drm/drmmedia.h"

#include <algorithm>

#include "accounts/serverdate.h"
#include "command/names.h"
#include "command/txn.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "output/outmsg.h"
#include "storage/sequential/assdstream.h"
#include "storage/ssmedia.h"

const char* drmMediaStateName(DrmMediaState state)
{
    // The index is the number of the state, so the order must follow DrmMediaState. The remote
    // state is handled apart from the table, and an unknown stored number gives an empty name.
    static constexpr const char* names[] = {"",      "MOUNTABLE",     "NOTMOUNTABLE",    "COURIER",
                                            "VAULT", "VAULTRETRIEVE", "COURIERRETRIEVE", "ONSITERETRIEVE"};
    if (state == DrmMediaState::remote) return "REMOTE";
    const auto number = static_cast<std::size_t>(state);
    return number < std::size(names) ? names[number] : "";
}

// An empty library with a true result means that the volume is in no library that can be asked.
// The result is false only when the library could not answer for a volume that should be here.
bool drmLibraryWith(TmTxnDesc* txn, const DevClass& devClass, const std::string& volume, MmsBatches& batches,
                    std::string& library, bool isAway)
{
    library.clear();
    const LibraryPointer its = devClass.library.empty() ? nullptr : mmsFindLibDesc(devClass.library);
    if (!its || its->type == LibraryType::manual || its->type == LibraryType::file) return true;
    bool isThere = false;
    if (mmsCheckLibVolume(txn, its->name, volume, batches, isThere) != mmsOk) {
        // A volume that is away is not expected in the library, so a library that does not answer
        // is no reason to drop it from the list.
        if (isAway) return true;
        outTextLogf(batches.out, QUERY_VOL_IN_LIB_FAILED, volume, its->name);
        // Remembers the failure for the whole list, because Search leaves this volume out and goes
        // on without an error.
        batches.hasFailed = true;
        return false;
    }
    if (isThere) library = its->name;
    return true;
}

// ---- Out of libraries ----------------------------------------------------------------------------------------------

void DrmCheckout::tell(const std::string& ofLibrary, const std::string& name)
{
    // Both names change under one lock, so text() cannot pair the library of one volume with the
    // name of another.
    const Locked lock(mutex);
    library = ofLibrary;
    volume = name;
}

std::string DrmCheckout::text(std::uint64_t count, Message<Int> between, Message<Int, Text, Text> leaves)
{
    const Locked lock(mutex);
    const auto number = static_cast<int>(count);
    // No volume name means that no checkout is running at the moment.
    return volume.empty() ? outGetMsgText(between, number) : outGetMsgText(leaves, number, volume, library);
}

MmsRc DrmCheckout::drmCheckOut(OutStreamDesc* out, const std::string& command, const std::string& ofLibrary,
                               const std::string& name, const std::string& location)
{
    static constexpr const char* operation = "CHECKOUT LIBVOLUME";
    // A copy, so that what is set for this volume does not carry over to the next one.
    MmsCheckout request = how;
    request.library = ofLibrary;
    request.volume = name;
    const LibraryPointer its = mmsFindLibDesc(ofLibrary);
    // In a shared library the checkout is refused while the history reports a newer volume, since
    // it is then unsure who owns this one.
    if (its && its->isShared.value_or(0) && icIsNewerVolume()) {
        outTextLogf(out, DRM_VOLUME_OWNER_UNSURE, command, name, ofLibrary);
        return mmsFailed;
    }
    request.removes |= its && its->type == LibraryType::l8tx; // other users of the library could take the volume
    request.location = location;
    outTextLogf(out, DRM_ORM_BEGIN_CHECKOUT_LIBVOL, command, operation, name, ofLibrary);
    // The lock is held only within tell(), so text() can answer during the checkout, which may
    // take long. The second call empties the names whatever the result.
    tell(ofLibrary, name);
    const MmsRc rc = mmsCheckOut(request);
    tell({}, {});
    if (!rc) admTellDeviceChange();
    // A cancelled checkout is passed on to the caller but not logged as a failure.
    if (rc && rc != mmsCancelled) outTextLogf(out, DRM_ORM_CHECKOUT_LIBVOL_FAILED, command, operation, name, ofLibrary);
    return rc;
}

// ---- States --------------------------------------------------------------------------------------------------------

using State = DrmMediaState;

// A pending volume counts as empty only when its reuse delay has passed. Until then its data may
// still be needed, for instance by an older copy of the database.
static bool isEmpty(const VolumeStatus& status, std::uint32_t reuseDelayDays)
{
    if (status.state != VolumeState::pending) return status.usedPct <= 0; // also a write-once volume that stays full
    return admHavePassed(status.sequential->pendingSince, reuseDelayDays);
}

// Combines the access mode, which others can change, with the state stored at the last move.
// State::none means that the volume takes no part in the movement, and add() leaves it out.
static State stateOfPool(const VolumeStatus& status, State stored, bool isEmpty, bool isInLibrary)
{
    switch (status.access) {
    case VolumeAccess::readWrite:
    case VolumeAccess::readOnly:
        return isEmpty ? State::none : State::mountable;
    case VolumeAccess::unavailable:
        // Volumes also become unavailable for other reasons. Only a stored notMountable shows that
        // the volume was taken out of the library on purpose.
        if (stored != State::notMountable) return State::none;
        return !isInLibrary ? stored : isEmpty ? State::none : State::mountable;
    case VolumeAccess::offsite:
        if (isInLibrary && !isEmpty) return State::mountable; // it was fetched
        // A volume on its way out stays with the courier even if it has become empty. One on its
        // way back must be empty; if it holds data, the next line puts it in the vault.
        if (stored == State::courier || (isEmpty && stored == State::courierRetrieve)) return stored;
        // For example, a volume stored as vault becomes vaultRetrieve once it is empty, without
        // anybody moving it.
        return isEmpty ? State::vaultRetrieve : State::vault;
    default:
        return State::none;
    }
}

namespace
{
class Series // the last volume's backup series; follow() must get all backups of one kind, the newest first
{
public:
    explicit Series(std::uint32_t days) : days(days) {}
    void follow(const VolHistRow& entry)
    {
        // Further volumes of the same series change nothing, so the date and the state come from
        // its last volume.
        if (number == entry.series) return;
        // Only the first series that is followed finds no number, and as the newest comes first,
        // that is the one to keep.
        isNewest = !number;
        number = entry.series;
        last = timeToDate(entry.time);
        const auto stored = static_cast<State>(entry.mediaState);
        isAway = stored == State::vault || stored == State::courierRetrieve;
    }
    // Whether the volumes of the series can come back from the vault.
    bool isOver() const { return !isNewest && isAway && admHavePassed(last, days); }

private:
    const std::uint32_t days;
    std::optional<std::uint32_t> number{};
    bool isNewest = false, isAway = false;
    Date last{};
};
} // namespace

// The age comes from the series and not from the entry, so the volumes of a chain in the vault
// become ready for their return together. A volume found in a library is mountable again, unless
// it is stored as courierRetrieve.
static State stateOfBackup(const VolHistRow& entry, const Series& series, bool isInLibrary)
{
    const auto stored = static_cast<State>(entry.mediaState);
    if (stored == State::vault && series.isOver()) return State::vaultRetrieve;
    if (stored == State::courierRetrieve) return stored;
    return isInLibrary || stored == State::none ? State::mountable : stored;
}

// ---- Choosing volumes ----------------------------------------------------------------------------------------------

namespace
{
class Search
{
public:
    // Keeps references to the request and to the result, so both must outlive the search. Without
    // a pool in the request, the names of the pools match everything.
    Search(TmTxnDesc* txn, const DrmMediaWanted& wanted, std::vector<DrmMedia>& found)
        : txn(txn), wanted(wanted), found(found), volumes(admNames(strUpper(wanted.volume))), asTyped(wanted.volume),
          pools(admNames(wanted.copyPool.value_or("*")))
    {
    }
    TbRc run();

private:
    TbRc addPool(const StoragePool& pool);
    TbRc addVolume(const StoragePool& pool, const DevClass& devClass, const PoolVolume& volume);
    TbRc addBackups();
    void add(DrmMedia media);
    bool isForMedia(const DevClass* devClass) const;
    // Compares without regard to case, or takes a name that is exactly what was typed.
    bool isNamed(const std::string& name) const { return name == asTyped || volumes.fits(strUpper(name)); }

    TmTxnDesc* const txn;
    const DrmMediaWanted& wanted;
    std::vector<DrmMedia>& found;
    const AdmNames volumes;
    const std::string asTyped;
    const AdmNames pools;
    // Filled at the start of run(), because the other methods use the days, the pools and the
    // choice about file volumes.
    DrmSettings settings;
};
} // namespace

bool Search::isForMedia(const DevClass* devClass) const
{
    // Rejecting a missing class here is what lets addPool and addBackups dereference the pointer
    // afterwards.
    if (!devClass || devClass->isTwoSided) return false;
    if (devClass->type == DeviceType::server) return wanted.withRemote;
    return devClass->type != DeviceType::file || settings.movesFileVolumes;
}

void Search::add(DrmMedia media)
{
    if (media.state == State::none || (wanted.state && media.state != *wanted.state)) return;
    if (wanted.location && strUpper(media.location) != strUpper(*wanted.location)) return;
    // Both limits are inclusive, and an until that is not set puts no end to the period.
    if (media.since < wanted.from || (!wanted.until.isNone() && media.since > wanted.until)) return;
    found.push_back(std::move(media));
}

TbRc Search::addVolume(const StoragePool& pool, const DevClass& devClass, const PoolVolume& volume)
{
    VolumeStatus status;
    DrmMedia media{.name = volume.name, .pool = pool.name, .deviceClass = devClass.name};
    // A volume that has vanished since the pool was read is passed over, while any other failure
    // ends the search.
    if (const SsRc rc = ssGetVolumeStatus(txn, volume, status)) return rc == ssNoVol ? tbOk : tbNotAvailable;
    const bool isAway = status.access == VolumeAccess::offsite;
    if (!drmLibraryWith(txn, devClass, volume.name, *wanted.batches, media.library, isAway)) return tbOk;
    SsMedia journey;
    if (const SsRc rc = ssGetMedia(txn, volume.id, journey)) return rc == ssNoVol ? tbOk : tbNotAvailable;
    const SequentialStatus& stored = *status.sequential;
    const bool isRemote = devClass.type == DeviceType::server, empty = isEmpty(status, pool.reuseDelayDays);
    media.location = stored.location;
    // Remote volumes do not travel: they are listed while they hold data and left out when empty.
    media.state = isRemote ? (empty ? State::none : State::remote)
                           : stateOfPool(status, static_cast<State>(journey.state), empty, !media.library.empty());
    const bool isHome = media.state == State::mountable;
    // At home the date of the last write counts. Elsewhere it is the date of the last move, or the
    // last write if no move was recorded.
    media.since = isHome || journey.since.isNone() ? stored.lastWrite : journey.since;
    const AdmNames chosen = admNames(settings.copyPools);
    // If the request names no pool, the settings limit which volumes can start the journey.
    // Volumes already away are listed from any copy pool, so that they can still return after the
    // settings change.
    if (isHome && !wanted.copyPool && !chosen.fits(pool.name)) return tbOk;
    add(std::move(media));
    return tbOk;
}

TbRc Search::addPool(const StoragePool& pool)
{
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (poolTypeOf(pool.id) != PoolType::copy || !pools.fits(pool.name) || !isForMedia(devClass.get())) return tbOk;
    std::vector<PoolVolume> all;
    TbRc rc;
    // Gathers the ids first and reads the other tables after the scan. A failed scan is noticed at
    // the first volume, or at the end if there was none.
    for (const PoolContent& row : poolContents.scan(txn, rc, pool.id)) all.push_back({.id = row.volume});
    for (PoolVolume& volume : all) {
        VolumeName name{volume.id};
        if (!rc) rc = volumeNames.fetch(txn, name);
        if (rc) return rc;
        volume.name = name.name;
        // The name is tested before the rest of the volume is read and the library is asked, which
        // spares that work for unwanted volumes.
        if (!isNamed(volume.name)) continue;
        if ((rc = poolVolumes.fetch(txn, volume)) || (rc = addVolume(pool, *devClass, volume))) return rc;
    }
    return rc;
}

TbRc Search::addBackups()
{
    // Snapshots and other backups can alternate in the history, so each kind needs its own Series
    // to recognize its newest one.
    Series full(settings.dbBackupDays), snapshots(settings.dbBackupDays);
    std::vector<VolHistRow> backups;
    const TbRc rc = icReadBackups(txn, backups);
    // Series needs the newest entries first, and the history gives the oldest first.
    std::reverse(backups.begin(), backups.end());
    for (const VolHistRow& entry : backups) {
        const bool isSnapshot = entry.type == VolHistType::dbSnapshot;
        const DrmMediaKind kind = isSnapshot ? DrmMediaKind::dbSnapshot : DrmMediaKind::dbBackup;
        Series& series = isSnapshot ? snapshots : full;
        series.follow(entry); // also called for entries that are not wanted
        const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
        if (!wanted.withAllBackups && wanted.backups != kind) continue;
        if (!isNamed(entry.volume) || !isForMedia(devClass.get())) continue;
        DrmMedia media{kind, entry.volume, "", entry.deviceClass, entry.location.value_or("")};
        // Relies on the order of the states: from courier on, the volume has left the site, while
        // a notMountable one is still here.
        const bool isAway = static_cast<State>(entry.mediaState) >= State::courier;
        if (!drmLibraryWith(txn, *devClass, entry.volume, *wanted.batches, media.library, isAway)) continue;
        media.state =
            devClass->type == DeviceType::server ? State::remote : stateOfBackup(entry, series, !media.library.empty());
        const bool isHome = media.state == State::mountable || media.state == State::remote;
        // A volume away without a recorded date falls back to the time of the backup.
        media.since = isHome ? timeToDate(entry.time) : entry.mediaDate.value_or(timeToDate(entry.time));
        // moveBackup changes this very row, so the entry travels with the result.
        media.entry = entry;
        add(std::move(media));
    }
    return rc;
}

TbRc Search::run()
{
    if (const TbRc failed = admReadDrmSettings(txn, settings)) return failed;
    if (const TbRc failed = addBackups()) return failed;
    std::vector<StoragePool> all;
    TbRc rc = storagePools.list(txn, all);
    for (const StoragePool& pool : all)
        if (!rc) rc = addPool(pool);
    return rc;
}

TbRc drmListMedia(TmTxnDesc* txn, const DrmMediaWanted& wanted, std::vector<DrmMedia>& found)
{
    return Search(txn, wanted, found).run();
}

// ---- Moving --------------------------------------------------------------------------------------------------------

State drmNextMediaState(State now, std::optional<State> to)
{
    // Without a target, value_or(way.to) makes the comparison true, and the first way from the
    // state wins: mountable then gives notMountable. With a target the way must exist, so courier
    // to mountable gives none. No way leads out of the vault, because vaultRetrieve is derived
    // from age or emptiness and not reached by a move.
    static constexpr struct {
        State from, to;
    } ways[] = {{State::mountable, State::notMountable}, // the first way from a state is the usual one
                {State::mountable, State::courier},
                {State::mountable, State::vault},
                {State::notMountable, State::courier},
                {State::notMountable, State::vault},
                {State::courier, State::vault},
                {State::vaultRetrieve, State::courierRetrieve},
                {State::vaultRetrieve, State::onsiteRetrieve},
                {State::courierRetrieve, State::onsiteRetrieve}};
    for (const auto& way : ways)
        if (way.from == now && way.to == to.value_or(way.to)) return way.to;
    return State::none;
}

// The courier has one name for both directions. States without a place of their own give an empty
// string, which moveBackup stores as no location.
std::string drmMediaPlace(const DrmSettings& settings, State state)
{
    switch (state) {
    case State::notMountable:
        return settings.notMountableName;
    case State::courier:
    case State::courierRetrieve:
        return settings.courierName;
    case State::vault:
        return settings.vaultName;
    default:
        return "";
    }
}

static SsRc moveBackup(TmTxnDesc* txn, const DrmMedia& media, State to, const std::string& place)
{
    VolHistRow entry = media.entry;
    // The lock must be held before the row changes, so that nobody else works on the history in
    // the meantime.
    if (icLockVolHist(txn) != lockGranted) return ssLockConflict;
    icNoteHistoryChange(txn);
    // The return ends the life of a backup volume: its row goes and the volume is given up.
    // Success is then ssVolDeleted and not ssOk, so callers must not take that value for a
    // failure.
    if (to == State::onsiteRetrieve) {
        if (const TbRc rc = volumeHistory.remove(txn, entry)) return rc == tbNotFound ? ssNoVol : ssInternal;
        const SsRc rc = asGiveUpSdVolume(txn, entry.deviceClass, entry.volume);
        return rc ? rc : ssVolDeleted;
    }
    entry.mediaState = static_cast<std::uint16_t>(to);
    entry.mediaDate = localDate();
    entry.location = place.empty() ? std::nullopt : std::optional(place);
    const TbRc rc =
        volumeHistory.update(txn, entry, &VolHistRow::mediaState, &VolHistRow::mediaDate, &VolHistRow::location);
    // If somebody removed the row after it was listed, the caller learns that the volume is gone.
    return rc == tbNotFound ? ssNoVol : rc ? ssInternal : ssOk;
}

SsRc drmMoveMedia(TmTxnDesc* txn, const std::string& administrator, const DrmMedia& media, State to,
                  const std::string& place)
{
    if (media.kind != DrmMediaKind::copyPool) return moveBackup(txn, media, to, place);
    const bool isBack = to == State::onsiteRetrieve;
    // The access mode must suit what stateOfPool expects when it reads the volume again:
    // unavailable for notMountable, offsite for courier, vault and courierRetrieve, and readWrite
    // for a volume that is back.
    VolumeChange change(isBack                      ? VolumeAccess::readWrite
                        : to == State::notMountable ? VolumeAccess::unavailable
                                                    : VolumeAccess::offsite,
                        place);
    // A volume that is back has no stored state any more, so its next state follows from its
    // access and content alone.
    change.mediaState = isBack ? 0 : static_cast<std::uint16_t>(to);
    change.mediaDate = localDate();
    return ssUpdateVolume(txn, administrator, media.name, change);
}

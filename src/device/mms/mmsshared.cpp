// The owners of volumes in shared libraries. Changes hold the lock of all library tables until they are committed.
#include "device/mms/mmsshared.h"

#include <set>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "db/icvolhist.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvrbegun.h"
#include "device/pvrfile.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// Decides which server may use a volume of a shared library and records the answer in two places:
// the volume's row in the library table and, if the owner is another server, a remote entry in the
// volume history. Acquiring a volume checks the history and the pools first, then writes the row
// and the entry in one transaction. Releasing it removes the entry in a transaction and deletes
// the volume after that. An empty server name stands for this server, whose ownership is stored as
// a missing owner in the row and as no entry in the history.
static std::string nameOf(const std::string& server) { return server.empty() ? admGetServerName() : server; }
static bool isThisServer(const std::string& server) { return nameOf(server) == admGetServerName(); }

// Whether the server was renamed or removed.
static bool isUnknownServer(const std::string& server)
{
    // This server is tested first, so it counts as known even if the directory has no entry for
    // it.
    return !isThisServer(server) && !serverDirectory.find(server);
}

// Two names mean the same server if both are in the directory with equal addresses; the case of
// the high address does not matter. If either name is missing there, the answer is false.
static bool isRenamedServer(const std::string& before, const std::string& server)
{
    const auto was = serverDirectory.find(before), is = serverDirectory.find(server);
    return was && is && strUpper(was->highAddress) == strUpper(is->highAddress) && was->lowAddress == is->lowAddress;
}

static bool isShared(const std::string& library)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    return found && found->isShared.value_or(0);
}

// ---- Entries of the history ----------------------------------------------------------------------------------------

// Finds another server's volume in the volume history. If it is not there, `found.volume` is empty.
static MmsRc findRemoteVolume(TmTxnDesc* txn, const std::string& volume, VolHistRow& found)
{
    TbRc rc;
    // Clearing the result first lets callers tell "not recorded" from "found": both return mmsOk,
    // and only the volume name differs.
    found = {};
    // The scan runs backwards, so the entry nearest the end of the history counts if a volume has
    // several.
    for (const VolHistRow& entry : volumeHistory.scanBackwards(txn, rc)) {
        if (entry.type != VolHistType::remote || entry.volume != volume) continue;
        found = entry;
        return mmsOk;
    }
    return mmsTableRc(HERE, rc);
}

MmsRc mmsFindRemoteOwner(TmTxnDesc* txn, const std::string& volume, std::string& owner)
{
    VolHistRow entry;
    const MmsRc rc = findRemoteVolume(txn, volume, entry);
    // An entry without a location gives an empty owner, just like a missing entry.
    owner = entry.location.value_or("");
    return rc;
}

// Gives the first device class that uses the library, or an empty name if there is none. The
// history entry holds this class instead of the library, and listHistory finds the library again
// through it.
static std::string classOf(const std::string& library)
{
    for (const DevClassPointer& one : pvrAllDevClasses())
        if (one->library == library) return one->name;
    return {};
}

static MmsRc addRemoteVolume(TmTxnDesc* txn, const std::string& library, const std::string& volume,
                             const std::string& server)
{
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(clockSeconds());
    entry.type = VolHistType::remote;
    entry.volume = volume;
    entry.deviceClass = classOf(library);
    entry.location = server;
    return mmsTableRc(HERE, icInsertVolHist(txn, entry));
}

static MmsRc removeRemoteVolume(TmTxnDesc* txn, const VolHistRow& entry)
{
    const TbRc rc = volumeHistory.remove(txn, entry);
    // The change is noted even if the removal failed; the result of the removal is still what the
    // caller gets.
    icNoteHistoryChange(txn);
    return mmsTableRc(HERE, rc);
}

// ---- Owners of volumes ---------------------------------------------------------------------------------------------

// Checks in the volume history and the pools whether a server (empty: this server) may use the volume. mmsOwnerRefused:
// another server uses it. Call this before the libraries are locked: it waits for transactions that take the volume.
static MmsRc checkOwner(TmTxnDesc* txn, const std::string& volume, const std::string& server)
{
    std::string recorded;
    if (const MmsRc rc = mmsFindRemoteOwner(txn, volume, recorded)) return rc;
    // A recorded owner settles the matter without a look at the pools. If A is recorded and B
    // asks, B is refused while A is in the server directory, and gets the volume once A is gone
    // from it.
    if (!recorded.empty()) return recorded == nameOf(server) || isUnknownServer(recorded) ? mmsOk : mmsOwnerRefused;
    // Without an entry, only this server's own pools can stand against another server. This server
    // itself always passes here.
    return isThisServer(server) || !mmsPools.isUsed(txn, volume, true) ? mmsOk : mmsOwnerRefused;
}

MmsRc mmsChangeOwner(TmTxnDesc* txn, const std::string& volume, const std::string& server)
{
    VolHistRow entry;
    // The history is locked before the entry is read, so that the entry that is checked is still
    // the one that is changed or removed below.
    if (icLockVolHist(txn) != lockGranted) return mmsLockConflict;
    if (const MmsRc rc = findRemoteVolume(txn, volume, entry)) return rc;
    // A client that was only renamed keeps its volume. checkOwner would refuse it while the old
    // name is still in the directory, so the check is skipped.
    if (!isRenamedServer(entry.location.value_or(""), server))
        if (const MmsRc rc = checkOwner(txn, volume, server)) return rc;
    if (entry.volume.empty()) return mmsOk;
    // The history lists only volumes of other servers, so a volume that comes back to this server
    // loses its entry instead of getting a new location.
    if (isThisServer(server)) return removeRemoteVolume(txn, entry);
    entry.location = server;
    icNoteHistoryChange(txn);
    return mmsTableRc(HERE, volumeHistory.update(txn, entry, &VolHistRow::location));
}

MmsRc mmsCheckStatus(TmTxnDesc* txn, const std::string& volume, LibVolumeStatus status, const std::string& owner)
{
    // For scratch the owner is ignored: what counts is that no pool uses the volume. For other
    // statuses an empty owner passes without any check.
    if (status == LibVolumeStatus::scratch) return mmsPools.isUsed(txn, volume, true) ? mmsWrongStatus : mmsOk;
    return owner.empty() ? mmsOk : checkOwner(txn, volume, owner);
}

bool mmsMayCheckIn(const MmsCheckin& request, const std::string& volume)
{
    // The transaction is a temporary object and ends with this statement, before the messages are
    // written. Errors other than the two below refuse the volume without a message here.
    const MmsRc rc = mmsCheckStatus(TmTxn(HERE), volume, request.status, request.owner);
    if (rc == mmsWrongStatus) outMountMsgf(MMS_ILLEGAL_VOLSTAT, "CHECKIN LIBVOLUME", volume, request.library);
    if (rc == mmsOwnerRefused) outMountMsgf(MMS_WRONG_OWNER_NAME, volume, request.owner);
    return !rc;
}

// Reads the volume's row. Refuses the volume if it belongs to another server that still exists.
static MmsRc fetchFor(TmTxnDesc* txn, const std::string& server, LibVolume& row)
{
    if (const MmsRc rc = mmsFetchLibVolume(txn, row)) return rc;
    if (row.status == LibVolumeStatus::cleaner) return mmsNotForType;
    // The server must be a full name here, not empty, because it is compared with the stored
    // owner. A row without an owner belongs to this server but passes for any server; checkOwner,
    // which looks in the pools, has to catch that case.
    const bool isOthers = row.status != LibVolumeStatus::scratch && row.owner && row.owner != server;
    return isOthers && !isUnknownServer(*row.owner) ? mmsOwnerRefused : mmsOk;
}

MmsRc mmsCheckSharedLibVolOwner(const std::string& library, const std::string& volume, const std::string& server)
{
    const auto check = [&](TmTxnDesc* txn) {
        LibVolume row{library, volume};
        return fetchFor(txn, nameOf(server), row);
    };
    // The check of history and pools is handed over separately from the check of the row, because
    // it may wait for other transactions and must come before the library lock.
    return mmsInTxn(LockMode::shared, check, [&](TmTxnDesc* txn) { return checkOwner(txn, volume, server); });
}

static MmsRc setOwner(TmTxnDesc* txn, LibVolume& row, const std::string& server)
{
    // A row without an owner whose earlier status was scratch is treated like a scratch volume, so
    // that its next change of owner is not reported.
    const bool isNew = !row.owner && row.statusBefore == static_cast<std::uint32_t>(LibVolumeStatus::scratch);
    const bool wasScratch = isNew || row.status == LibVolumeStatus::scratch;
    const std::string before = row.owner.value_or(admGetServerName());
    row.owner = isThisServer(server) ? std::nullopt : std::optional(server);
    // The earlier status is kept only once. A scratch row taken by client A gets 0 here and still
    // has 0 after later changes of owner; a private row of this server that goes to A gets 1.
    if (!row.statusBefore && (wasScratch || row.owner)) row.statusBefore = static_cast<std::uint32_t>(row.status);
    row.status = LibVolumeStatus::inPrivate;
    // Must come after the lines that read the old status and owner. The server is a full name here
    // as well, or the comparison would report a change that did not happen.
    if (before != server && !wasScratch) outMsgf(MMS_OWNER_CHANGED, row.name, row.library, before, server);
    return mmsTableRc(HERE, libVolumes.replace(txn, row));
}

static bool isOfFiles(const std::string& library)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    return found && found->type == LibraryType::file;
}

static MmsRc findFile(const std::string& library, const std::string& volume)
{
    // For "/pool/a/01.bfs" the directory is "/pool/a". It must match a directory of one of the
    // library's device classes exactly, so a file in a subdirectory is not accepted.
    const std::string directory = volume.substr(0, volume.rfind('/'));
    const std::vector<DevClassPointer> classes = pvrAllDevClasses();
    const bool isThere = std::any_of(classes.begin(), classes.end(), [&](const DevClassPointer& one) {
        const auto& known = one->directories;
        return one->library == library && std::find(known.begin(), known.end(), directory) != known.end();
    });
    return isThere && pvrIsFileVolume(volume) ? mmsOk : mmsVolumeIsNotThere;
}

static MmsRc takeRow(TmTxnDesc* txn, const std::string& library, const std::string& volume, const std::string& owner)
{
    LibVolume row{library, volume};
    const MmsRc rc = fetchFor(txn, owner, row);
    return rc ? rc : setOwner(txn, row, owner);
}

MmsRc mmsAcquireSharedLibVol(const std::string& library, const std::string& volume, const std::string& server)
{
    if (!mmsTypeOf(library).hasDrives) return mmsOk; // its manager knows the volumes
    const std::string owner = nameOf(server);
    // In a library that is not of files, another server may own a volume that has no row at the
    // moment. The history entry alone then records the owner.
    const bool isFile = isOfFiles(library), mayBeAway = !isFile && !isThisServer(server); // in the client's vault
    const auto acquire = [&](TmTxnDesc* txn) {
        std::string recorded;
        const MmsRc missing = isFile ? findFile(library, volume) : takeRow(txn, library, volume, owner);
        if (missing && !(missing == mmsVolumeIsNotThere && mayBeAway)) return missing;
        if (const MmsRc rc = mmsFindRemoteOwner(txn, volume, recorded)) return rc;
        // An entry that exists already names the right owner, because the step before the lock has
        // changed it if needed. This server gets no entry.
        return isThisServer(server) || !recorded.empty() ? mmsOk : addRemoteVolume(txn, library, volume, owner);
    };
    return mmsInTxn(LockMode::exclusive, acquire, [&](TmTxnDesc* txn) {
        std::string before;
        if (const MmsRc rc = checkOwner(txn, volume, owner)) return rc;
        if (const MmsRc rc = mmsFindRemoteOwner(txn, volume, before)) return rc;
        // A different name gets this far only if checkOwner found that server unknown. The entry
        // is then moved to the new owner, or removed if that is this server.
        return before.empty() || before == owner ? mmsOk : mmsChangeOwner(txn, volume, owner);
    });
}

MmsRc mmsReleaseSharedLibVol(const std::string& library, const std::string& volume, const std::string& server)
{
    const std::string owner = nameOf(server);
    // Declared outside the transaction so that it lasts until the deletion at the end of the
    // function.
    std::optional<PvrBegun> ends; // if the server stops before it deletes the file, its next start deletes the file
    const auto release = [&](TmTxnDesc* txn) {
        LibVolume row{library, volume};
        VolHistRow entry;
        const MmsRc rc = mmsFetchLibVolume(txn, row);
        if (rc && rc != mmsVolumeIsNotThere) return rc;
        if (const MmsRc failed = findRemoteVolume(txn, volume, entry)) return failed;
        // The history goes before the row. If both are missing, the volume counts as this
        // server's, so another server gets mmsOwnerRefused rather than mmsVolumeIsNotThere.
        const std::string recorded =
            entry.volume.empty() ? row.owner.value_or(admGetServerName()) : entry.location.value_or("");
        if (recorded != owner) return mmsOwnerRefused;
        // Without an entry there is nothing to remove. A library with drives still reports a
        // missing row through rc.
        if (entry.volume.empty()) return mmsTypeOf(library).hasDrives ? rc : mmsOk;
        if (isOfFiles(library)) ends.emplace(DevClass{.type = DeviceType::file}, volume);
        return removeRemoteVolume(txn, entry);
    };
    const auto lock = [](TmTxnDesc* txn) { return icLockVolHist(txn) != lockGranted ? mmsLockConflict : mmsOk; };
    // The history is locked in the first step, before the libraries, as in mmsChangeOwner.
    if (const MmsRc rc = mmsInTxn(LockMode::exclusive, release, lock)) return rc;
    // The entry is already removed at this point; this result only keeps a volume that is in use
    // from being deleted.
    if (mmsIsVolumeUsed(volume)) return mmsVolumeIsKnown; // a storage agent may release a volume that is still used
    mmsDeleteVolume(library, volume);
    return mmsOk;
}

// ---- Lists ---------------------------------------------------------------------------------------------------------

static std::string shownOwner(const LibVolume& row)
{
    return row.status == LibVolumeStatus::scratch ? " " : row.owner.value_or(admGetServerName());
}

static MmsRc listHistory(TmTxnDesc* txn, const std::string& library, const std::string& volume,
                         std::vector<MmsSharedVolume>& volumes)
{
    std::set<std::string> known;
    // Names listed from the library's rows are entered first, so a volume that has both a row and
    // an entry is shown once, with the owner from its row.
    for (const MmsSharedVolume& one : volumes) known.insert(one.name);
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
        const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
        if (entry.type != VolHistType::remote || !devClass || devClass->library != library) continue;
        // The filter must come before the insertion, which both tests for a duplicate and
        // remembers the name.
        if ((volume.empty() || volume == entry.volume) && known.insert(entry.volume).second)
            volumes.push_back({entry.volume, entry.location.value_or(" ")});
    }
    return mmsTableRc(HERE, rc);
}

MmsRc mmsQuerySharedLibVols(const std::string& library, const std::string& volume, bool withHistory,
                            std::vector<MmsSharedVolume>& volumes)
{
    volumes.clear();
    if (!mmsFindLibDesc(library)) return mmsNoLibrary;
    // A library that is not shared is no error: the caller gets a message, an empty list and
    // mmsOk.
    if (!isShared(library)) {
        outMsgf(MMS_LIB_NOT_SHARED2, library);
        return mmsOk;
    }
    return mmsInTxn(LockMode::shared, [&](TmTxnDesc* txn) {
        TbRc rc;
        for (const LibVolume& row : libVolumes.scan(txn, rc, library))
            if (row.status != LibVolumeStatus::cleaner && (volume.empty() || volume == row.name))
                volumes.push_back({row.name, shownOwner(row)});
        // The scan stops without a row on an error as well, so rc has to be read after the loop.
        if (rc) return mmsTableRc(HERE, rc);
        return withHistory ? listHistory(txn, library, volume, volumes) : mmsOk;
    });
}

// ---- Drives --------------------------------------------------------------------------------------------------------

static MmsRc syncOwner(const std::string& library, const std::string& volume, bool isOwn)
{
    return mmsInTxn(LockMode::exclusive, [&](TmTxnDesc* txn) {
        LibVolume row{library, volume};
        std::string owner = isOwn ? admGetServerName() : "";
        // The row may have gone since the list was made, which is no error.
        if (const MmsRc rc = mmsFetchLibVolume(txn, row)) return rc == mmsVolumeIsNotThere ? mmsOk : rc;
        // Use by this server goes before the history, which is read only for volumes this server
        // does not use.
        if (const MmsRc rc = isOwn ? mmsOk : mmsFindRemoteOwner(txn, volume, owner)) return rc;
        const bool isRight = row.status == LibVolumeStatus::inPrivate && nameOf(row.owner.value_or("")) == owner;
        // An empty owner means that nobody is known to use the volume, and the row stays as it is.
        return owner.empty() || isRight ? mmsOk : setOwner(txn, row, owner);
    });
}

MmsRc mmsSyncLibOwnership(const std::string& library)
{
    std::set<std::string> own;
    std::vector<LibVolume> all;
    if (!isShared(library)) return mmsOk;
    if (const MmsRc rc = mmsListUsedVolumes(library, own)) return rc;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    // Each volume has its own transaction, so an error ends the run but leaves the rows corrected
    // before it.
    for (const LibVolume& row : all)
        if (const MmsRc rc = syncOwner(library, row.name, own.contains(row.name))) return rc;
    return mmsOk;
}

MmsRc mmsRecordDriveOwner(const Drive& drive, const std::string& client, const std::string& volume)
{
    if (!mmsTypeOf(drive.library).hasDrives) return mmsOk;
    return mmsInTxn(LockMode::exclusive, [&](TmTxnDesc* txn) {
        // The row is read again from the table, so that replacing it does not write back other
        // values from the caller's copy.
        Drive row{drive.library, drive.name};
        if (const MmsRc rc = mmsFetchDrive(txn, row)) return rc;
        // Owner and volume are set and cleared together; an empty client means that the drive is
        // free.
        row.owner = client.empty() ? std::nullopt : std::optional(client);
        row.volume = client.empty() ? std::nullopt : std::optional(volume);
        return mmsTableRc(HERE, drives.replace(txn, row));
    });
}

// The drives of ACSLS libraries.
#include <cstdio>
#include <cstring>
#include <map>

#include "device/mms/acsls/acslibrary.h"
#include "device/mms/mms_private.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/mutex.h"

std::optional<AcsDriveId> acsParseDriveId(const std::string& text)
{
    static constexpr unsigned lastAcs = 126, lastModule = 23, lastPanel = 19, lastDrive = 19;
    unsigned acs = 0, module = 0, panel = 0, drive = 0;
    // All four numbers must be there. "0,1,10,3" is accepted and "0,1,10" is not. The limits are
    // tested before the casts, so no number is cut to a byte: "0,24,0,0" fails at the module, and
    // a negative number turns into a huge unsigned one and fails as well.
    if (std::sscanf(text.c_str(), "%3u,%3u,%3u,%3u", &acs, &module, &panel, &drive) != 4) return {};
    if (acs > lastAcs || module > lastModule || panel > lastPanel || drive > lastDrive) return {};
    return AcsDriveId{static_cast<std::uint8_t>(acs), static_cast<std::uint8_t>(module),
                      static_cast<std::uint8_t>(panel), static_cast<std::uint8_t>(drive)};
}

AcsDriveId acsDriveOf(const Drive& drive)
{
    // A missing or malformed id becomes acsAny in all four places, so callers need no test of
    // their own.
    return acsParseDriveId(drive.acsDriveId.value_or("")).value_or(AcsDriveId{acsAny, acsAny, acsAny, acsAny});
}

bool acsQueryDrive(const AcsDriveId& drive, AcsItem& item)
{
    AcsReply reply;
    if (!acsAsk(AcsAction::queryDrive, reply,
                [&](const AcsApi& api, AcsSequence sequence) { return api.queryDrive(sequence, &drive, 1); }) ||
        reply.items.size() != 1)
        return false;
    // `item` is filled even if the check below then fails, so callers must look at the result
    // first. The answer has to be about a drive, and about the very one asked for.
    item = reply.items.front();
    return item.kind == AcsPlace::drive && !std::memcmp(item.place, &drive, sizeof drive);
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

using Key = std::pair<std::string, std::string>; // library and drive
static PkMutex mutex("&configP->acslib_mutex");
// A drive without an entry has no lock. The locks are kept in memory only, so after a restart
// acsLockDrive has to learn them from the ACSLS server.
static std::map<Key, AcsLockId> locks GUARDED_BY(mutex);

AcsLockId acsLockOf(const Drive& drive)
{
    const Locked lock(mutex);
    const auto found = locks.find({drive.library, drive.name});
    return found == locks.end() ? 0 : found->second;
}

// Id 0 removes the entry, so the map holds no zeros and acsLockOf gives 0 for both an unlocked and
// an unknown drive.
static void noteLock(const Drive& drive, AcsLockId id)
{
    const Locked lock(mutex);
    if (id)
        locks[{drive.library, drive.name}] = id;
    else
        locks.erase({drive.library, drive.name});
}

static void tellLocked(const AcsDriveId& drive, int status)
{
    outMsgf(ACS_DRIVE_NOT_LOCKED, int{drive.acs}, int{drive.module}, int{drive.panel}, int{drive.drive},
            acsStatusText(status));
}

// Locks a drive, or takes over the lock of an earlier run of this server.
bool acsLockDrive(const Drive& drive)
{
    // With locking switched off this counts as success, so AcsRobot::prepare can go on, and mounts
    // are sent with lock 0.
    if (!platformOptions.acsLockDrive) return true;
    const AcsDriveId id = acsDriveOf(drive);
    const AcsLockId known = acsLockOf(drive);
    const AcsUserId user = acsUser();
    AcsReply reply;
    if (!acsAsk(AcsAction::queryDriveLock, reply,
                [&](const AcsApi& api, AcsSequence sequence) { return api.queryLockDrive(sequence, &id, known, 1); }) ||
        reply.items.empty())
        return false;
    // This is a copy because `reply` is used again for the lock request below.
    const AcsItem now = reply.items.front();
    // The lock belongs to this server if the user name matches. After a restart `known` is 0, but
    // if the answer shows lock 7 under our user, 7 is noted and no new lock is asked for.
    if (now.lock && !std::strncmp(now.user.name, user.name, sizeof user.name)) {
        noteLock(drive, now.lock);
        return true;
    }
    // Whatever was noted before is no longer valid, so it is dropped before a new lock is tried.
    // If that fails, later mounts do not use an old id.
    noteLock(drive, 0);
    if (now.lock || now.status != acsDriveIsFree) {
        tellLocked(id, now.status);
        return false;
    }
    const bool isLocked = acsAsk(AcsAction::lockDrive, reply, [&](const AcsApi& api, AcsSequence sequence) {
        return api.lockDrive(sequence, 0, user, &id, 0, 1);
    });
    // An accepted request without an item brings no lock id, and so counts as a failure.
    if (!isLocked || reply.items.empty()) {
        tellLocked(id, reply.status);
        return false;
    }
    noteLock(drive, reply.items.front().lock);
    TRACE(MMSACSLS, "Assigning new lock %d to drive %s.", reply.items.front().lock, drive.name.c_str());
    return true;
}

// The lock is forgotten only when the server confirms its release. After a failure the id stays
// noted, and a later call can try again. For a drive without a lock nothing is sent.
void acsUnlockDrive(const Drive& drive)
{
    const AcsLockId lock = acsLockOf(drive);
    const AcsDriveId id = acsDriveOf(drive);
    AcsReply reply;
    if (lock && acsAsk(AcsAction::unlockDrive, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.unlockDrive(sequence, lock, &id, 1);
        }))
        noteLock(drive, 0);
}

// ---- Mounting ------------------------------------------------------------------------------------------------------

namespace
{
class AcsRobot final : public MmsRobot
{
public:
    MmsRc prepare(MmsDrive& drive) override;
    MmsRc load(MmsDrive& drive, const std::string& volume) override;
    MmsRc unload(MmsDrive& drive, const std::string& volume) override;
    bool isTaken(const MmsDrive& drive) override;
    bool fetchBack(const LibVolume& row) override;
};
} // namespace

std::unique_ptr<MmsRobot> acsMakeRobot() { return std::make_unique<AcsRobot>(); }

// Whether the drive is online, and free but for a volume of this server.
static bool isOurs(const std::string& library, const AcsItem& drive)
{
    LibVolume inside{library, drive.volume.name};
    if (drive.state != acsIsOnline) return false;
    if (drive.status != acsDriveInUse) return drive.status == acsDriveIsFree;
    // A drive in use is ours only if its volume is listed in this library. Without the database
    // that cannot be told, and the drive counts as another system's.
    return mmsHasTables() && mmsFindLibVolume(inside) == mmsOk;
}

bool AcsRobot::isTaken(const MmsDrive& drive)
{
    AcsItem now;
    // If the drive cannot be queried it does not count as taken.
    return acsQueryDrive(acsDriveOf(drive.definition()), now) && !isOurs(drive.definition().library, now);
}

// Empties a drive. A cartridge of another system stays in it.
MmsRc AcsRobot::prepare(MmsDrive& drive)
{
    const Drive definition = drive.definition();
    AcsItem now;
    if (!acsQueryDrive(acsDriveOf(definition), now) || !isOurs(definition.library, now)) return mmsDriveIoError;
    if (now.status == acsDriveInUse) {
        // The server's use of the drive is ended before the cartridge is moved out.
        mmsEndDriveUse(drive, true);
        if (const MmsRc rc = unload(drive, now.volume.name)) return rc;
    }
    drive.tell(DriveState::reserved, {});
    // The lock comes last because acsLockDrive gets a new one only for a free drive, so the old
    // cartridge must be gone by then.
    return acsLockDrive(definition) ? mmsOk : mmsDriveIoError;
}

// Clears a lock on the volume, unless all locks of the library were already cleared once.
static void clearLock(const std::string& library, const std::string& volume)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    // After unlockVolumes has set its mark, a lock on a volume was set on purpose and is left
    // alone.
    if (found && !found->leavesUnlocked.value_or(0)) (void)acsClearVolumeLocks({volume});
}

MmsRc AcsRobot::load(MmsDrive& drive, const std::string& volume)
{
    const Drive& definition = drive.definition();
    const AcsDriveId id = acsDriveOf(definition);
    const AcsLockId lock = acsLockOf(definition);
    AcsReply reply;
    clearLock(definition.library, volume);
    if (acsAsk(AcsAction::mount, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.mount(sequence, lock, acsVolume(volume), id, 0, 0);
        }))
        return mmsOk;
    // Only these two answers concern the volume. Any other failure is laid on the drive, and
    // nothing is told here.
    if (reply.status != acsNotInLibrary && reply.status != acsIsBusy) return mmsDriveAway;
    outMountMsgf(MMS_LIBVOL_MISSING, volume, definition.library);
    if (reply.status == acsNotInLibrary) outMountMsgf(MMS_LIB_AUDIT_NEEDED, definition.library);
    // The operators already know: a volume not in the library gives both messages, a busy one only
    // the first. mmsTold passes that on.
    return mmsTold;
}

// Tries up to five times with a pause of a second after each refusal, so a drive that keeps
// refusing holds the caller for about five seconds or more. A broken connection ends the attempts
// at once.
MmsRc AcsRobot::unload(MmsDrive& drive, const std::string& volume)
{
    static constexpr int most = 5;
    static constexpr std::uint32_t pauseMs = 1000;
    const Drive& definition = drive.definition();
    const AcsDriveId id = acsDriveOf(definition);
    const AcsLockId lock = acsLockOf(definition);
    clearLock(definition.library, volume);
    for (int i = 0; i < most; i++) {
        AcsReply reply;
        if (acsAsk(AcsAction::dismount, reply, [&](const AcsApi& api, AcsSequence sequence) {
                return api.dismount(sequence, lock, acsVolume(volume), id, 1);
            }))
            return mmsOk;
        if (reply.status == acsBroken) break; // the cartridge system did not answer
        (void)pkDelayThread(pauseMs);
    }
    return mmsFailed;
}

// Fetches a volume that a crash or a failed dismount has left in a drive.
bool AcsRobot::fetchBack(const LibVolume& row)
{
    std::vector<AcsItem> found;
    // If the query fails, or the volume is unknown or not in a drive, there is nothing to fetch
    // and the answer is true. False means only that a dismount was tried and failed.
    if (!acsQueryVolumes({row.name}, found) || found.empty() || found.front().kind != AcsPlace::drive) return true;
    for (const DriveView& view : mmsListDrives(row.library)) {
        const AcsDriveId id = acsDriveOf(*view.drive);
        MmsDrive drive;
        // The place is compared first, so only the drive that holds the volume is acquired and the
        // others are left alone.
        if (std::memcmp(found.front().place, &id, sizeof id) || drive.acquire(row.library, view.drive->name) != mmsOk)
            continue;
        mmsEndDriveUse(drive, true);
        return unload(drive, row.name) == mmsOk;
    }
    return true;
}

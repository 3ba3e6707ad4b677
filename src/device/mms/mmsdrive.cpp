// Drives in use. Each is acquired together with its path.
#include <algorithm>
#include <cerrno>
#include <set>

#include "accounts/actsummary.h"
#include "db/tmwaits.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsshared.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "device/pvropen.h"
#include "device/scsi/scsidevice.h"
#include "device/scsi/tapeformats.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"

// ---- Choosing ------------------------------------------------------------------------------------------------------

bool mmsTakesMedium(const Drive& drive, std::optional<std::uint32_t> mediaType, bool writes, std::uint32_t format)
{
    // Reading and writing have separate sets of formats, since a drive may read media that it
    // cannot write.
    const std::uint64_t formats = writes ? drive.writeFormats : drive.readFormats;
    // An open media type gives all bits, so it does not narrow the choice.
    const std::uint32_t ofMedium =
        mediaType ? mmsFindDstEntry(drive.deviceType, static_cast<int>(*mediaType)) : UINT32_MAX;
    // The table knows no formats of this medium for this type of drive. Then only a drive whose
    // own formats are unknown, too, is taken.
    if (!ofMedium) return !formats;
    // With medium bits 6 and format 2, 2 is wanted: a drive with formats 4 is refused, one with 2
    // or 6 is taken. A drive with formats 0 has told none and is taken as well. If medium and
    // format have no bit in common, no drive fits.
    const std::uint32_t wanted = format ? ofMedium & format : ofMedium;
    return wanted && (!formats || (formats & wanted));
}

// An empty volume will be written in the format of its device class, while one with data keeps the
// format it has.
std::uint32_t mmsFormatFor(const MmsMount& mount) { return mount.isEmpty ? mount.devClass->format : mount.format; }

// Until when to wait for drives that other systems have.
static std::uint64_t endOfReservedDriveWait()
{
    static constexpr std::uint64_t pauseSeconds = 15;
    const std::int64_t tries = options.driveAcquireRetries; // 0: any number; -1: none
    std::uint64_t seconds = static_cast<std::uint64_t>(options.mountPointTimeoutSeconds);
    // With a limit of 100 seconds, 4 tries give min(100, 60) = 60 and -1 gives 0. With 0 tries the
    // whole 100 seconds stay. The time for busy devices is added in each case.
    if (tries) seconds = std::min(seconds, pauseSeconds * static_cast<std::uint64_t>(std::max<std::int64_t>(tries, 0)));
    seconds += static_cast<std::uint64_t>(options.busyOpenTimeoutSeconds);
    return clockMonotonicNs() + seconds * nsPerSecond;
}

namespace
{
struct Wanted {
    std::string library;
    DeviceType type = DeviceType::none;
    std::optional<std::uint32_t> mediaType{};
    bool writes = false;
    std::uint32_t format = 0;
    std::string volume{}; // empty: any scratch volume
    // Set when the request is made, so that the rounds of reserveFree do not put it off.
    std::uint64_t takenUntilNs = endOfReservedDriveWait();
};
} // namespace

// The type whose volumes go into the same drives; `type` itself if there is none.
static DeviceType twinOf(DeviceType type)
{
    static constexpr DeviceType twins[][2] = {{DeviceType::optical, DeviceType::worm},
                                              {DeviceType::ecartridge, DeviceType::volsafe},
                                              {DeviceType::lto, DeviceType::genericTape}};
    // Works in both directions: lto gives genericTape, and genericTape gives lto.
    for (const auto& [one, other] : twins)
        if (type == one || type == other) return type == one ? other : one;
    return type;
}

// The type of the drives that take volumes of this type: that of its twin, if the library has none of its own.
static DeviceType driveTypeFor(const MmsLibrarySlot& library, DeviceType type)
{
    const DeviceType twin = twinOf(type);
    bool hasTwin = false;
    for (const auto& [name, slot] : library.drives) {
        const auto one = static_cast<DeviceType>(slot.drive->deviceType);
        // A drive of the exact type settles it, wherever it stands in the list. A library with
        // only lto drives takes genericTape volumes in them; with both types, each goes to its
        // own.
        if (one == type) return type;
        hasTwin |= one == twin;
    }
    return hasTwin ? twin : type;
}

DeviceType mmsDriveTypeFor(std::string_view library, DeviceType type)
{
    const Locked locked(mmsMutex);
    const MmsLibrarySlot* const slot = mmsFindSlot(library);
    return slot ? driveTypeFor(*slot, type) : type;
}

bool mmsShareDrives(std::string_view library, DeviceType one, DeviceType other)
{
    // Filer tapes go into drives of any type, as in fits, so they compete with each other type.
    return other == filerTapes || mmsDriveTypeFor(library, one) == mmsDriveTypeFor(library, other);
}

// Whether the drive can be used, and is of this type. DeviceType::none stands for any type.
static bool fits(const DriveView& slot, DeviceType type)
{
    // A drive of unknown type passes here. Its real type is checked by isOfType once its path has
    // been taken and the device can be asked.
    const std::uint32_t known = slot.drive->deviceType;
    const bool isOfType = type == DeviceType::none || type == filerTapes || known == mmsUnknownDevice ||
                          static_cast<DeviceType>(known) == type;
    return isOfType && slot.drive->isOnline && slot.health != DriveHealth::broken;
}

// Whether the drive has failed in the last five minutes.
static bool isSuspect(const MmsDriveSlot& slot)
{
    static constexpr std::uint64_t longestNs = 300 * nsPerSecond;
    // When the time is over the drive ranks like the others again, although its health still reads
    // suspect.
    return slot.health == DriveHealth::suspect && clockMonotonicNs() < slot.failsSinceNs + longestNs;
}

namespace
{
// What a look at the library's drives has found. If `drive` is set it can be reserved under the
// same hold of the mutex; if not, the other members tell whether waiting makes sense.
struct Choice {
    MmsDriveSlot* drive = nullptr;
    bool mayComeFree = false, isTaken = false;
    std::set<std::string> inUse{}; // the volumes in the drives that may come free
};
} // namespace

// Chooses the drive in which people have left the volume, else that with the lowest format bits, so that drives for
// newer media stay free. Suspect drives come last.
static Choice choose(MmsLibrarySlot& library, const Wanted& wanted, const std::set<std::string>& unreachable)
    REQUIRES(mmsMutex)
{
    // Tuples compare from left to right, with false before true. The last member prefers the drive
    // whose last reservation is longest ago, which spreads the work. For a scratch mount the
    // wanted volume is empty, so drives without a volume come first.
    const auto rank = [&wanted](const MmsDriveSlot& slot) {
        return std::tuple(isSuspect(slot), slot.volume != wanted.volume, wanted.writes ? slot.drive->writeFormats : 0,
                          slot.drive->readFormats, slot.lastTurn);
    };
    const DeviceType type = driveTypeFor(library, wanted.type);
    Choice choice;
    for (auto& [name, slot] : library.drives) {
        if (unreachable.contains(name)) continue;
        if (!mmsTakesMedium(*slot.drive, wanted.mediaType, wanted.writes, wanted.format)) continue;
        // While a drive is being changed, its type and online state are not final, so it is not
        // ruled out by them. It falls into the next branch as one to wait for.
        if (slot.change == DriveChange::none && !fits(slot, type)) continue;
        if (slot.isInUse || slot.change != DriveChange::none || slot.isAway()) { // a change may be rolled back
            const bool isTaken = slot.health == DriveHealth::taken;
            // A drive in use here will be given back some day. One that another system has taken
            // counts only until the time for such drives is over.
            choice.mayComeFree |= !isTaken || clockMonotonicNs() < wanted.takenUntilNs;
            choice.isTaken |= isTaken;
            // The caller uses these names to dismount idle volumes and to see whether it would
            // wait for a volume of its own.
            choice.inUse.insert(slot.volume);
        } else if (!choice.drive || rank(slot) < rank(*choice.drive)) {
            choice.drive = &slot;
        }
    }
    return choice;
}

// The caller must have found the drive free under the same hold of the mutex, since nothing is
// checked here.
static DrivePointer reserve(MmsDriveSlot& slot) REQUIRES(mmsMutex)
{
    static std::uint64_t turn GUARDED_BY(mmsMutex) = 0;
    slot.isInUse = true;
    // The new use is a new chance: if the drive fails again, it has to be noted again.
    if (slot.health == DriveHealth::suspect) slot.health = DriveHealth::works;
    slot.lastTurn = ++turn;
    slot.user = pkGetThreadContext();
    slot.state = DriveState::reserved;
    return slot.drive;
}

static bool isReached(const Drive& drive)
{
    const MmsPaths* const paths = mmsPaths();
    return mmsIsFile(drive) || (paths && paths->isReached(drive.library, drive.name));
}

std::size_t mmsCountAvailableDrives(std::string_view library, DeviceType type, std::size_t needed)
{
    const LibraryPointer known = mmsFindLibDesc(library);
    if (!known) return 0;
    // Without drives there is nothing that could run out, so the count sets no limit.
    if (!mmsTypeOf(known->type).hasDrives) return SIZE_MAX;
    type = mmsDriveTypeFor(library, type);
    std::size_t there = 0, away = 0;
    // Drives in use count as well, since fits does not look at that.
    for (const DriveView& view : mmsListDrives(library))
        if (fits(view, type) && isReached(*view.drive)) (view.isAway() ? away : there)++;
    // Drives that are away are added only if the others do not suffice. With 2 there and 2 away, 2
    // needed give 2, but 3 needed give 4.
    return there < needed ? there + away : there;
}

bool mmsHasOtherDrive(const Drive& drive, std::uint64_t formats)
{
    // Takes no lock itself, so the caller must hold mmsMutex while the slots are read.
    const MmsLibrarySlot* const slot = mmsFindSlot(drive.library);
    return slot && std::any_of(slot->drives.begin(), slot->drives.end(), [&](const auto& one) {
               if (!one.second.adoptedAs.empty()) return true; // lent by a library manager, which may have other drives
               // Each wanted format must be readable. With formats 6 and a drive that reads 4, bit
               // 2 is left over and the drive does not count.
               return one.first != drive.name && !one.second.isAway() && !(formats & ~one.second.drive->readFormats) &&
                      fits(one.second, static_cast<DeviceType>(drive.deviceType));
           });
}

// ---- Leases --------------------------------------------------------------------------------------------------------

struct MmsDrive::Lease {
    // Gives the drive back, whichever way its holder lets go of it. Volumes must have been
    // dismounted before, which is the task of MmsDrive::release.
    ~Lease()
    {
        path.reset(); // released before the drive is free
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive->library, drive->name);
        if (!slot) return;
        if (!slot->adoptedAs.empty()) {
            // The slot of an adopted drive exists only for its loan and goes with it. If the drive
            // was lent again meanwhile, the slot holds another definition and belongs to the new
            // lease.
            if (slot->drive == drive) mmsSlots.find(drive->library)->second.drives.erase(drive->name);
            return;
        }
        // No volume was loaded since the reservation. Other states stay, but a drive that is away
        // is unavailable in any case.
        if (slot->state == DriveState::reserved) slot->state = DriveState::empty;
        if (slot->isAway()) slot->state = DriveState::unavailable;
        slot->isInUse = false;
        // Wakes the threads in reserveFree that wait for a drive.
        mmsChanged.broadcast();
    }

    // Must stay before deviceType, whose default value reads it: members are initialized in the
    // order of their declaration.
    DrivePointer drive;
    MmsLibraryUse use{};
    DeviceType deviceType = static_cast<DeviceType>(drive->deviceType);
    std::string device{};
    std::shared_ptr<void> path{};
    const MmsTypeRow* type = nullptr; // of the library; null: no volume was mounted
    std::string mounted{};
    Date since{};
    std::uint32_t lastUse = 1;
};

MmsDrive::MmsDrive() = default;
MmsDrive::~MmsDrive() { release(); }
MmsDrive::MmsDrive(MmsDrive&& other) noexcept = default;
MmsDrive& MmsDrive::operator=(MmsDrive&& other) noexcept
{
    if (this == &other) return *this;
    // The drive held so far needs the full release with its dismount. Moving the lease alone would
    // only run the lease's destructor.
    release();
    lease = std::move(other.lease);
    return *this;
}

// This and the other members that read the lease need an acquired drive; they do not test for one.
const Drive& MmsDrive::definition() const { return *lease->drive; }
const std::string& MmsDrive::device() const { return lease->device; }
const PvrTypeRow* MmsDrive::type() const { return pvrTypeOf({.type = lease->deviceType}); }

bool MmsDrive::works() const
{
    DriveView view;
    return mmsFindDriveDesc(lease->drive->library, lease->drive->name, view) && view.health == DriveHealth::works;
}

void MmsDrive::tell(DriveState state, const std::string& volume)
{
    TRACE(MMSDRIVE, "Drive %s of library %s: %s %s", lease->drive->name.c_str(), lease->drive->library.c_str(),
          mmsGetDriveStateName(state), volume.c_str());
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(lease->drive->library, lease->drive->name);
    // The slot can be gone, for instance if the loan of an adopted drive has ended. Then there is
    // no state to note.
    if (!slot) return;
    slot->state = state;
    slot->volume = volume;
}

static const char* nameOfUse(std::uint32_t lastUse)
{
    static constexpr std::pair<std::uint32_t, const char*> names[] = {
        {2, "DbBackup"}, {8, "DbBackup"}, {4, "Export"}, {5, "DbDump"}, {10, "Backupset"}};
    // Codes 2 and 8 share a name. A code that is not listed, such as 1, is ordinary data.
    for (const auto& [use, name] : names)
        if (use == lastUse) return name;
    return "Data";
}

static void summarize(const Drive& drive, const std::string& volume, const Date& since, std::uint32_t lastUse)
{
    ActivitySummary row;
    row.start = since;
    row.activity = "TAPE MOUNT";
    row.volume = volume;
    row.library = drive.library;
    row.drive = mmsGetDriveName(drive);
    row.lastUse = nameOfUse(lastUse);
    row.hasFailed = 0;
    admInsertActivitySummary(std::move(row));
}

void MmsDrive::giveUp(bool isTaken)
{
    // The health is noted first, because release drops the lease that names the drive.
    if (lease) mmsNoteAway(*lease->drive, isTaken ? DriveHealth::taken : DriveHealth::silent);
    release();
}

// Whether the library's manager has taken the drive back and lent it again. Then its device is another volume's.
static bool isLentAnew(const DrivePointer& drive)
{
    DriveView now;
    // Compares the pointers, not the contents: each loan makes its own definition object, even for
    // the same drive.
    return mmsFindDriveDesc(drive->library, drive->name, now) && !now.adoptedAs.empty() && now.drive != drive;
}

// Ends the use of the device first, while its path is still held, then has the library dismount
// the volume, and frees path and drive last. Without a lease it does nothing, so it may be called
// repeatedly.
void MmsDrive::release()
{
    const PvrTypeRow* const deviceType = lease && !isLentAnew(lease->drive) ? type() : nullptr;
    // `type` is set whenever a volume is mounted, so it can be read here. A library type without
    // an answer of its own counts as ejecting.
    const bool ejects =
        lease && !lease->mounted.empty() && (!lease->type->ejects || lease->type->ejects(lease->drive->library));
    if (deviceType && deviceType->endUse) deviceType->endUse(lease->device, ejects);
    if (lease && !lease->mounted.empty()) {
        // The name is taken out before the dismount, so that a release within the dismount would
        // not start a second one.
        const std::string volume = std::exchange(lease->mounted, {});
        if (lease->type->dismount) lease->type->dismount(*this, volume);
        if (!mmsIsFile(*lease->drive) && lease->type->hasDrives && mmsHasTables())
            summarize(*lease->drive, volume, lease->since, lease->lastUse);
    }
    lease.reset();
}

// ---- Acquiring -----------------------------------------------------------------------------------------------------

static MmsRc takePath(const Drive& drive, std::string& device, std::shared_ptr<void>& path)
{
    // Files need no path; the name of the file type stands for the device.
    if (mmsIsFile(drive)) {
        device = mmsFileType.name;
        return mmsOk;
    }
    const MmsPaths* const paths = mmsPaths();
    return paths ? paths->take(drive.library, drive.name, device, path) : mmsNoPath;
}

static MmsRc takeFileServerPath(const std::string& filer, const Drive& drive, std::string& device,
                                std::shared_ptr<void>& path)
{
    const MmsPaths* const paths = mmsPaths();
    return paths && paths->takeFrom ? paths->takeFrom(filer, drive.library, drive.name, device, path) : mmsNoPath;
}

// Takes this server's path to the drive, else that of any file server.
static MmsRc takeAnyPath(const Drive& drive, std::string& device, std::shared_ptr<void>& path)
{
    const MmsRc rc = takePath(drive, device, path);
    // Only a missing path leads to the file servers. Other failures of this server's own path are
    // the result.
    return rc == mmsNoPath ? takeFileServerPath({}, drive, device, path) : rc;
}

static bool isOfType(const MmsMount& mount, const Drive& drive, const std::string& device)
{
    const DeviceType wanted = mount.devClass->type, known = static_cast<DeviceType>(drive.deviceType);
    const DeviceType type = drive.deviceType == mmsUnknownDevice ? mmsAskDevice(device).type : known;
    // The twin type is accepted because driveTypeFor may have chosen such drives on purpose.
    return wanted == filerTapes || type == wanted || type == twinOf(wanted);
}

// Identifies a drive that is still unknown.
static DrivePointer identified(const DrivePointer& drive, const std::string& device)
{
    const MmsPaths* const paths = mmsPaths();
    std::string own;
    if (drive->deviceType != mmsUnknownDevice || !mmsHasTables()) return drive;
    // Only a drive to which this server has its own path is identified here. The name itself is
    // not needed.
    if (!paths || paths->find(drive->library, drive->name, own) != mmsOk) return drive;
    // The device is asked before the transaction begins, so that the lock of all libraries is not
    // held while it answers.
    const MmsDevice found = mmsAskDrive(drive->library, device);
    TmTxn txn(HERE);
    if (found.type == DeviceType::none || !txn) return drive;
    // If this fails the drive is still usable, but remains unknown, and the next acquisition tries
    // again.
    if (mmsIdentify(txn, drive->library, drive->name, {found}) != mmsOk || txn.end() != tmOk) return drive;
    DriveView now;
    // The commit has changed the definition, so the caller gets the new one in place of the one it
    // had.
    return mmsFindDriveDesc(drive->library, drive->name, now) ? now.drive : drive;
}

MmsRc mmsFindPathFrom(const std::string& server, const Drive& drive, std::string& device)
{
    const MmsPaths* const paths = mmsPaths();
    const std::string name = mmsTypeOf(drive.library).hasDrives ? drive.name : std::string(); // else only the library
    return paths ? paths->findFrom(server, drive.library, name, device) : mmsNoPath;
}

bool mmsIsReached(const MmsMount& mount, const Drive& drive)
{
    std::string device;
    if (mmsIsFile(drive)) return true;
    const auto& known = mount.drives;
    // If the mount already names the drives it can reach, only these count and no path is looked
    // up.
    if (!known.empty()) return std::find(known.begin(), known.end(), drive.name) != known.end();
    // Without a client the mount is for this server, whose path is tested when it is taken.
    return mount.client.empty() || mmsFindPathFrom(mount.client, drive, device) == mmsOk;
}

// Reserves a free drive, if need be after a wait.
static MmsRc reserveFree(const Wanted& wanted, const std::set<std::string>& unreachable, std::uint64_t end,
                         DrivePointer& drive)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    for (bool takesAny = false;;) {
        Choice choice;
        {
            const Locked locked(mmsMutex);
            MmsLibrarySlot* const library = mmsFindSlot(wanted.library);
            if (!library) return mmsNoLibrary;
            choice = choose(*library, wanted, unreachable);
            if (choice.drive && (takesAny || !isSuspect(*choice.drive))) {
                drive = reserve(*choice.drive);
                return mmsOk;
            }
            // If only a suspect drive is free, an idle one is sought first and the next round
            // takes what there is. Example: drive A is suspect and B holds an idle volume; if B
            // can be freed it wins by its rank, else A is taken.
            takesAny = choice.drive;
            // Reached without a free drive. mmsDriveAway tells that another system has at least
            // one of the drives.
            if (!takesAny && (!choice.mayComeFree || clockMonotonicNs() > end))
                return choice.isTaken ? mmsDriveAway : mmsNoFreeDrive;
        }
        if (mmsFreeIdleDrive(wanted.library, &choice.inUse) || takesAny) continue;
        if (PvrKeep::giveUp()) continue;                     // last, since this thread needs these volumes again
        if (pvrHasOpen(choice.inUse)) return mmsNoFreeDrive; // it would wait for itself
        {
            // A returned drive wakes this thread at once. The short limit is for what passes
            // without a broadcast, such as a volume that becomes idle or a deadline.
            const Locked locked(mmsMutex);
            (void)mmsChanged.waitFor(mmsMutex, lookAgainMs);
        }
        if (tmIsUnwanted()) return mmsCancelled;
    }
}

static MmsRc tellFailure(const MmsMount& mount, MmsRc rc)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (rc == mmsNoLibrary) outMsgf(MMS_MOUNT_NO_LIB, mount.devClass->library);
    // Names each drive that the mount cannot reach, before the general message. Other results than
    // mmsNoFreeDrive print nothing here.
    for (const DriveView& view : mmsListDrives(mount.devClass->library))
        if (rc == mmsNoFreeDrive && !mmsIsReached(mount, *view.drive))
            outMsgf(PVR_PATH_NOT_DEFINED, mount.client, view.drive->name, view.drive->library);
    if (rc == mmsNoFreeDrive)
        outMsgf(MMS_NO_PROPER_DRIVES_AVAILABLE_FORMAT, mount.writes ? "R/W" : "R/O", type ? type->name : "?",
                mount.devClass->library);
    return rc;
}

std::uint64_t mmsWaitEnd(const DevClass& devClass)
{
    return clockMonotonicNs() + devClass.mountWaitMinutes * nsPerMinute;
}

bool MmsDrive::answers()
{
    // Keeps the definition for the messages, since giveUp drops the lease.
    const DrivePointer drive = lease->drive;
    const int error = mmsAsk(*this);
    if (!error) return true;
    // A busy device is in the hands of another system, so the drive is taken; after any other
    // error it is silent. On false the drive has been given back and the caller has to choose
    // again.
    giveUp(error == EBUSY);
    if (error != EBUSY) outMsgf(PVR_UNABLE_TO_OPEN_DRIVE, mmsGetDriveName(*drive), error);
    outMsgf(PVR_DRIVE_INACCESSIBLE, drive->name, drive->library);
    return false;
}

MmsRc MmsDrive::acquire(const MmsMount& mount)
{
    release();
    // A deadline set by the caller goes before the one of the device class, so that several
    // attempts can share one wait.
    const std::uint64_t end = mount.driveUntilNs ? mount.driveUntilNs : mmsWaitEnd(*mount.devClass);
    // If the volume may be exchanged for another, its media type does not limit the choice.
    const Wanted wanted{.library = mount.devClass->library,
                        .type = mount.devClass->type,
                        .mediaType = mount.mayExchange ? std::nullopt : mount.mediaType,
                        .writes = mount.writes,
                        .format = mmsFormatFor(mount),
                        .volume = mount.volume};
    static constexpr std::size_t mostTries = 3;
    std::set<std::string> unreachable;
    for (const std::string& name : mount.failed)
        if (mount.failed.count(name) >= mostTries) unreachable.insert(name);
    for (;;) {
        DrivePointer drive;
        if (const MmsRc rc = reserveFree(wanted, unreachable, end, drive)) return tellFailure(mount, rc);
        // From here on the drive is freed by the lease, whatever way the round ends.
        lease.reset(new Lease{drive});
        lease->deviceType = mount.devClass->type;
        const bool isOfFiler = mount.devClass->type == filerTapes;
        // Stays the result if the drive is not reached, so that the round ends like one without a
        // path.
        MmsRc rc = mmsNoPath;
        if (mmsIsReached(mount, *drive))
            rc = isOfFiler ? takeFileServerPath(mount.devClass->server, *drive, lease->device, lease->path)
                           : takePath(*drive, lease->device, lease->path);
        // The drive is not added to the unreachable ones: giveUp has noted it as away, and choose
        // takes that into account in the next round.
        if (!rc && !isOfFiler && !answers()) continue;
        if (!rc) lease->drive = identified(drive, lease->device);
        if (!rc && isOfType(mount, *lease->drive, lease->device)) return mmsOk;
        lease.reset();
        // Without this the same drive could be chosen again and again. When no drive is left,
        // reserveFree ends the loop.
        unreachable.insert(drive->name);
    }
}

MmsRc MmsDrive::borrow(const std::string& library, std::optional<std::uint32_t> mediaType, bool writes, DeviceType type)
{
    // The whole wait for a drive, over all rounds, and independent of any device class.
    static constexpr std::uint64_t longestNs = 40 * nsPerSecond;
    release();
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    for (std::set<std::string> unreachable;;) {
        DrivePointer drive;
        if (const MmsRc rc = reserveFree({library, type, mediaType, writes}, unreachable, end, drive)) return rc;
        lease.reset(new Lease{drive});
        if (takeAnyPath(*drive, lease->device, lease->path) == mmsOk) {
            if (!answers()) continue;
            lease->drive = identified(drive, lease->device);
            // There is no device class here, so the type comes from the definition or, if that is
            // unknown, from the device.
            lease->deviceType = lease->drive->deviceType == mmsUnknownDevice
                                    ? mmsAskDevice(lease->device).type
                                    : static_cast<DeviceType>(lease->drive->deviceType);
            return mmsOk;
        }
        lease.reset();
        unreachable.insert(drive->name);
    }
}

// Takes one certain drive, without waiting. Online state and health are not checked, so a drive
// that choose would pass over can still be reached by name.
MmsRc MmsDrive::acquire(const std::string& library, const std::string& name)
{
    release();
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(library, name);
        if (!slot) return mmsNoDrive;
        if (slot->change != DriveChange::none) return mmsDriveIsUpdated;
        if (slot->isInUse) return mmsDriveInUse;
        lease.reset(new Lease{reserve(*slot)});
    }
    const MmsRc rc = takeAnyPath(*lease->drive, lease->device, lease->path);
    if (rc) lease.reset();
    return rc;
}

void MmsDrive::adopt(Drive definition, std::string device)
{
    release();
    // The pointer identifies this loan: ~Lease and isLentAnew compare it with that of the slot.
    const auto drive = std::make_shared<const Drive>(std::move(definition));
    {
        const Locked locked(mmsMutex);
        // Creates the slots of the library and the drive if there are none yet. A slot left from
        // an earlier loan gets the new definition.
        MmsDriveSlot& slot = mmsSlots[drive->library].drives[drive->name];
        slot.drive = drive;
        slot.adoptedAs = device;
        reserve(slot);
    }
    lease.reset(new Lease{drive});
    lease->device = std::move(device);
}

// ---- Drives of library clients -------------------------------------------------------------------------------------

void MmsDrive::leaveToClient()
{
    if (!lease) return;
    // With the name taken out, nothing is dismounted: the volume stays in the drive for the
    // client, and only this server's lease ends.
    const std::string volume = std::exchange(lease->mounted, {}), library = lease->drive->library;
    if (lease->type && lease->type->countMounted) lease->type->countMounted(library, -1);
    // Ends the reservation that resumeForClient may have kept beyond its own call.
    MmsVolReservation::endKept(library, volume);
    lease.reset();
}

bool MmsDrive::resumeForClient(const std::string& library, const std::string& name)
{
    release();
    MmsVolReservation reservation;
    const LibraryPointer of = mmsFindLibDesc(library);
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(library, name);
        // The drive's row must name a volume, for that is what the client still has mounted.
        if (!of || !slot || slot->isInUse || slot->drive->volume.value_or("").empty()) return false;
        lease.reset(new Lease{reserve(*slot)});
        lease->mounted = slot->volume = *slot->drive->volume;
        slot->state = DriveState::loaded;
    }
    const MmsPaths* const paths = mmsPaths();
    // The path is only looked up and not taken, so `path` stays empty. A missing one leaves the
    // device name empty.
    if (paths) (void)paths->find(library, name, lease->device);
    lease->type = &mmsTypeOf(of->type);
    lease->since = localDate();
    if (lease->type->countMounted) lease->type->countMounted(library, 1);
    // keep lets the reservation outlast this object, until leaveToClient ends it. If it cannot be
    // had, the drive is resumed all the same.
    if (reservation.obtain(library, lease->mounted, MmsVolumeUse::mount) == mmsOk) reservation.keep();
    return true;
}

void MmsDrive::liftReservation() const
{
    const LibraryPointer library = mmsFindLibDesc(lease->drive->library);
    // Only libraries that are defined to reset their drives do so; a missing value means no.
    if (!library || !library->resetsDrives.value_or(0) || mmsIsFile(*lease->drive)) return;
    if (pvrLunReset(lease->device)) outMsgf(MMS_DEVICE_RESET_FAILED, lease->drive->name, lease->device);
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

// Checks that the volume does not belong to another server than the one that wants the mount.
static MmsRc checkOwner(const MmsMount& mount)
{
    const std::string& library = mount.devClass->library;
    if (mount.volume.empty()) return mmsOk;
    const MmsRc rc = mmsCheckSharedLibVolOwner(library, mount.volume, mount.owner);
    // A volume that is not recorded has no other owner, so the mount itself will show whether it
    // exists.
    if (!rc || rc == mmsVolumeIsNotThere) return mmsOk;
    if (rc == mmsOwnerRefused) outMountMsgf(MMS_VOLUME_IN_OTHER_CATEGORY, mount.volume, library);
    // mmsTold means that the message is already out and the caller need not add one.
    return rc == mmsOwnerRefused ? mmsTold : mmsFailed;
}

MmsRc mmsMountVolume(MmsMount& mount, MmsDrive& drive)
{
    MmsLibraryUse use; // only of libraries without drives, since those with drives cannot be deleted
    const LibraryPointer library = mmsFindLibDesc(mount.devClass->library);
    if (!library || !mmsTypeOf(library->type).rest) drive.release(); // else the volume may still be in the drive
    if (!library || (!mmsTypeOf(library->type).hasDrives && use.take(library->name) != mmsOk)) {
        outMsgf(MMS_INVALID_LIB_NAME, mount.devClass->library);
        return mmsFailed;
    }
    const MmsTypeRow& type = mmsTypeOf(library->type);
    if (!type.mount) return mmsNoMount;
    // Ownership matters only where several servers share the volumes, and can be checked only
    // where their table is known.
    if (library->isShared.value_or(0) && library->type != LibraryType::file && mmsKnowsVolumes())
        if (const MmsRc rc = checkOwner(mount)) return rc;
    mmsMakeRoom(*mount.devClass);
    // Making room may take a while, and the mount may have become pointless in the meantime.
    if (tmIsUnwanted()) return mmsCancelled;
    if (const MmsRc rc = type.mount(*library, mount, drive)) return rc == mmsOtherKind ? mmsTold : rc;
    // The mount may have chosen the volume, if any scratch volume was wanted, so its name is read
    // only now.
    drive.tell(DriveState::loaded, mount.volume);
    drive.lease->use = std::move(use);
    // Type and volume are noted after success only. release dismounts what stands in `mounted`, so
    // a failed mount must leave it empty.
    drive.lease->type = &type;
    drive.lease->mounted = mount.volume;
    drive.lease->since = localDate();
    drive.lease->lastUse = mount.lastUse;
    return mmsOk;
}

MmsRc mmsAccessSide(MmsDrive& drive, const MmsTurn& turn)
{
    const auto work = mmsTypeOf(drive.definition().library).accessSide;
    return work ? work(drive, turn) : mmsNotForType;
}

MmsRc mmsAcquireVolume(const std::string& library, const std::string& volume)
{
    const auto work = mmsTypeOf(library).acquireVolume;
    // A library type without this function needs no preparation, so this is a success, unlike a
    // missing accessSide.
    return work ? work(library, volume) : mmsOk;
}

void mmsDeleteVolume(const std::string& library, const std::string& volume)
{
    const auto work = mmsTypeOf(library).deleteVolume;
    if (work) work(library, volume);
}

// Pairs of file endings and use codes, searched in both directions. The first pair is the answer
// for unknown values.
static constexpr std::pair<const char*, std::uint32_t> uses[] = {{".BFS", 1}, {".DBB", 2}, {".DBS", 8},
                                                                 {".EXP", 4}, {".DMP", 5}, {".OST", 10}};

std::uint32_t mmsLastUseOf(std::string_view ending)
{
    // The dot is skipped, so that "0001.DBB" and "DBB" both give 2. An ending that is not listed
    // gives 1.
    for (const auto& [name, code] : uses)
        if (ending.ends_with(name + 1)) return code;
    return uses->second;
}

const char* mmsEndingOf(std::uint32_t lastUse)
{
    // Code 8 gives ".DBS"; a code without an entry, such as 3, gives ".BFS".
    for (const auto& [name, code] : uses)
        if (lastUse == code) return name;
    return uses->first;
}

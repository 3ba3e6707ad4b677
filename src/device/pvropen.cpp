// Open volumes, and what happens to them while their user has to wait.
#include "device/pvropen.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <map>

#include "db/tmwaits.h"
#include "device/blame.h"
#include "device/mms/mmsmounted.h"
#include "device/pvrblock.h"
#include "device/tapetypes.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "process/process.h"

// ---- In drives -----------------------------------------------------------------------------------------------------

// Reports a mount, but only the first one for a user that opens the volume again in each transaction.
static void tellMounted(const PvrTypeRow& type, const std::string& volume, const MmsDrive* drive)
{
    using User = std::pair<std::uint32_t, std::uint32_t>; // session and process
    static constexpr std::size_t most = 10'000;
    static PkMutex mutex("told mounts");
    // Maps a volume to the user last told of its mount. For mounts by users A, A, B, A the message
    // comes at the first, third and fourth.
    static std::map<std::string, User> lastUsers GUARDED_BY(mutex);
    const ThreadContext context = pkGetThreadContext();
    {
        const Locked lock(mutex);
        // Entries are not removed singly, so the map is emptied once it holds more than 10,000.
        // The cost is that a user may get a message again.
        if (lastUsers.size() > most) lastUsers.clear();
        const User user(context.session, context.process);
        const auto [last, isFirst] = lastUsers.emplace(volume, user);
        if (!isFirst && std::exchange(last->second, user) == user) return;
    }
    if (drive)
        outMsgf(FILE_VOLUME_MOUNTED, type.name, volume, drive->definition().name, drive->definition().library);
    else
        outMsgf(MOUNT_COMPLETE, type.name, volume);
}

// Reports why a mount failed and translates the code for pvrMount. An empty name means that a
// scratch volume was wanted. Codes not listed here become pvrFailed.
static PvrRc tellDenied(const std::string& volume, MmsRc rc)
{
    struct Denial {
        PvrRc rc;
        Message<Text> message;
        Message<> ofScratch;
    };
    const Denial denial =
        rc == mmsCancelled   ? Denial{pvrCancelled, SS_MOUNT_DENIED_CANCELLED, SS_SCRATCH_DENIED_CANCELLED}
        : rc == mmsDriveAway ? Denial{pvrUnreachable, SS_MOUNT_DENIED_FAILED, SS_SCRATCH_DENIED_FAILED}
        : rc == mmsTold      ? Denial{pvrNoVolume, SS_MOUNT_DENIED_VOL_UNAV, SS_SCRATCH_DENIED_VOL_UNAV}
                             : Denial{pvrFailed, SS_MOUNT_DENIED_FAILED, SS_SCRATCH_DENIED_FAILED};
    if (volume.empty())
        outTextLogf(procListener(), denial.ofScratch);
    else
        outTextLogf(procListener(), denial.message, volume);
    return denial.rc;
}

// Repeats `mount` until it ends with anything but mmsVolumeIsNotThere. In that case it gives up
// the mount point and, through PvrWait, closes the thread's other open volumes, waits for the
// check-in, gets all mount points back and tries again. If the wait fails, `on` stays released,
// and the destructor of PvrWait tries to reopen the other volumes.
MmsRc pvrMountOrFetch(PvrMountPoint& on, const MmsMount& wanted, const std::string& pool,
                      const std::function<MmsRc()>& mount)
{
    const Media what{wanted.writes ? MediaState::outputMountWait : MediaState::inputMountWait, pool, wanted.volume};
    for (;;) {
        {
            const MediaNote note(what);
            if (const MmsRc rc = mount(); rc != mmsVolumeIsNotThere) return rc;
        }
        // Both are read before the release, because they belong to the mount point that is given
        // up. The rank serves to get the new one, which is then lent to the same end user.
        const PvrRank rank = on.rank();
        const std::function<bool()> endUser = on.endUser();
        on.release();
        PvrWait others(what);
        if (const MmsRc rc = mmsAwaitCheckin(wanted)) return rc;
        // Success also reopens the volumes that PvrWait closed. A failure other than a
        // cancellation becomes mmsNoFreeDrive, which pvrMount returns as pvrNoMountPoint without a
        // denial message.
        if (const PvrRc rc = others.takeUp(wanted.devClass, rank, on, true))
            return rc == pvrCancelled ? mmsCancelled : mmsNoFreeDrive;
        if (endUser) on.lend(endUser);
    }
}

PvrRc pvrMount(PvrMountPoint& on, MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive,
               const std::string& pool)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    const MmsRc rc = pvrMountOrFetch(on, mount, pool, [&] {
        // Only types with readLabel pass on whether the volume stays after use. The others get a
        // new drive object at each attempt.
        if (type && type->readLabel) return mmsUseVolume(mount, staysAfterUse, drive);
        drive = std::make_shared<MmsDrive>();
        return mmsMountVolume(mount, *drive);
    });
    if (!rc) return pvrOk;
    drive = nullptr;
    // mmsNoFreeDrive is tested first and is not reported here. For other errors, tmIsUnwanted
    // turns the result into a cancellation, whatever the mount returned.
    return rc == mmsNoFreeDrive ? pvrNoMountPoint : tellDenied(mount.volume, tmIsUnwanted() ? mmsCancelled : rc);
}

PvrRc pvrMountScratch(const DevClass& devClass, std::uint32_t, const char* ending, std::string& name, PvrBegun&)
{
    MmsMount mount{.devClass = std::make_shared<const DevClass>(devClass)};
    mount.writes = mount.isEmpty = true;
    mount.lastUse = mmsLastUseOf(ending);
    std::shared_ptr<MmsDrive> drive;
    PvrMountPoint none; // its user has it, and keeps it
    // The mount has no volume name yet, so a denial uses the scratch messages. `name` is
    // overwritten even after an error, so the caller has to look at the result first.
    const PvrRc rc = pvrMount(none, mount, true, drive);
    name = mount.volume;
    return rc;
}

// Mounts the volume and enters the drive in `request`. This is a copy made by PvrOpenVolume::open,
// so the device of one mount does not get into the request kept for the next. The copy has a bare
// pointer, so `drive` must outlive what is opened with it.
static PvrRc mountInLibrary(PvrMountPoint& on, PvrRequest& request, std::shared_ptr<MmsDrive>& drive)
{
    const DevClassPointer devClass = on.devClassPointer();
    MmsMount mount{.devClass = devClass, .volume = request.name};
    mount.writes = request.mode != PvrMode::read;
    mount.isEmpty = request.mode == PvrMode::writeEmpty;
    if (!isOpticalType(devClass->type)) mount.format = pvrFormatOf(request.attributes); // a disk's is only estimated
    mount.lastUse = mmsLastUseOf(request.use);
    const bool isOfPool = request.use == PvrRequest().use;
    if (const PvrRc rc = pvrMount(on, mount, isOfPool, drive, request.pool)) return rc;
    request.device = drive->device();
    request.drive = drive.get();
    return pvrOk;
}

// ---- Open volumes --------------------------------------------------------------------------------------------------

class PvrOpenVolume final : public PvrVolume
{
public:
    explicit PvrOpenVolume(PvrRequest wanted);
    ~PvrOpenVolume() override;
    PvrRc open(PvrMountPoint on);
    // The thread is compared first, so a volume of another thread is passed over without a look at
    // its mount point or medium.
    bool canLieDown() const { return user == pkGetThreadIndex() && mountPoint && !keepsPieces(); }
    void layDown();
    void takeUp(PvrMountPoint on, PvrRc rc);

    std::string position() const override
    {
        const Use held(*this);
        return medium ? medium->position() : place;
    }
    PvrRc seek(std::string_view to) override
    {
        return use([to](PvrVolume& on) { return on.seek(to); });
    }
    PvrRc skip(std::uint64_t blocks) override
    {
        return use([blocks](PvrVolume& on) { return on.skip(blocks); });
    }
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override
    {
        return useAnyDrive([block](PvrVolume& on) { return on.read(block); });
    }
    PvrRc readNext(std::span<std::byte> block, std::size_t& size) override
    {
        return useAnyDrive([&](PvrVolume& on) { return on.readNext(block, size); });
    }
    PvrRc flush() override
    {
        return use([this](PvrVolume& on) { return noted(on.flush()); });
    }
    PvrRc endPiece(std::string& position) override
    {
        return use([&position](PvrVolume& on) { return on.endPiece(position); });
    }
    PvrRc readAhead(std::uint64_t blocks, std::span<std::byte> block, std::size_t& size) override
    {
        std::shared_ptr<PvrVolume> on; // stays open for this block when the volume is closed for a wait
        // The lock covers only the copying of the pointer. The read runs without it and so does
        // not hold up layDown or other calls.
        const PvrRc rc = use([&](PvrVolume&) { return on = medium, pvrOk; });
        return rc ? rc : on->readAhead(blocks, block, size);
    }
    bool canReadAhead() const override { return medium && medium->canReadAhead(); }
    bool flushesUnmounted() const override { return medium && !drive && medium->flushesUnmounted(); }
    std::uint64_t capacity() const override { return medium ? medium->capacity() : 0; }
    std::string attributes() const override { return medium ? medium->attributes() : ""; }
    bool isTwoSided() const override { return medium && medium->isTwoSided(); }
    bool keepsPieces() const override { return medium && medium->keepsPieces(); }
    // canLieDown is then false for the thread that opened the volume, so its waits leave the
    // volume open.
    void leaveToOthers() override { user = -1; }

private:
    struct Use { // while this exists, the volume is not closed for a wait
        explicit Use(const PvrOpenVolume& on) : lock(on.mutex)
        {
            while (on.isDown) on.changed.wait(on.mutex);
        }
        const Locked lock;
    };
    template <typename Work> PvrRc use(Work work)
    {
        const Use held(*this);
        const PvrRc rc = medium ? work(*medium) : lost;
        // This can only clear the flag. After open it is false, a good seek leaves it false, a
        // good read sets it through `noted`, and a failed skip clears it again.
        worksWell &= !rc; // a successful seek proves little
        return rc;
    }
    PvrRc noted(PvrRc rc)
    {
        worksWell = !rc;
        return rc;
    }
    // Like `use`, but if the drive fails, the work continues in another drive.
    template <typename Work> PvrRc useAnyDrive(Work work)
    {
        const Use held(*this);
        if (!medium) return lost;
        const PvrRc rc = noted(work(*medium));
        // There is one retry at most, and its result is final. `medium` is dereferenced again
        // because changeDrive has replaced it.
        return rc == pvrUnreachable && changeDrive() ? noted(work(*medium)) : rc;
    }
    bool changeDrive();
    // The medium goes first, because it was opened with a bare pointer to the drive.
    void close()
    {
        medium.reset();
        drive.reset();
        mountPoint.release();
    }

    std::atomic<ThreadIndex> user = pkGetThreadIndex(); // the thread that closes the volume before it waits
    PvrRequest request;
    std::shared_ptr<PvrVolume> medium{}; // null: the volume is closed for a wait, or is lost
    std::string place{};                 // the position at which the volume was closed
    // The error that left the volume without a medium. Outside a wait, an opened volume with a
    // null medium must have an error here, or `use` would return pvrOk without doing the work.
    PvrRc lost = pvrOk;
    mutable PkMutex mutex{"open volume"};
    mutable PkCondition changed;
    bool isDown = false;
    bool worksWell = false; // the last work has succeeded
};

static PkMutex openMutex("open volumes");
static std::list<PvrOpenVolume*> allOpen GUARDED_BY(openMutex);

PvrOpenVolume::PvrOpenVolume(PvrRequest wanted) : request(std::move(wanted))
{
    name = request.name;
    const Locked lock(openMutex);
    allOpen.push_back(this);
}

PvrOpenVolume::~PvrOpenVolume()
{
    const PvrWork work = request.mode == PvrMode::read ? PvrWork::read : PvrWork::write;
    // A drive is credited only if the last work succeeded, not for a mere open. Mode writeEmpty
    // counts as writing.
    if (drive && worksWell) pvrHasWorked(drive->device(), name, work);
    const Locked lock(openMutex);
    allOpen.remove(this);
}

// Serves the first open, changeDrive and takeUp. If type->open fails, `drive` is already set, so
// the latter two call close after an error.
PvrRc PvrOpenVolume::open(PvrMountPoint on)
{
    devClass = on.devClassPointer();
    worksWell = false;
    const PvrTypeRow* const type = pvrTypeOf(on.devClass());
    if (!type) return pvrFailed;
    PvrRequest mounted = request;
    if (pvrUsesLibrary(on.devClass()))
        if (const PvrRc rc = mountInLibrary(on, mounted, drive)) return rc;
    std::unique_ptr<PvrVolume> opened;
    if (const PvrRc rc = type->open(on.devClass(), mounted, opened)) return rc;
    medium = std::move(opened);
    tellMounted(*type, request.name, drive.get());
    // The member gets the mount point only now. Until then canLieDown is false, so a wait during
    // the mount does not try to lay down this half-open volume.
    mountPoint = std::move(on);
    mountPoint.tellVolume(request.name, request.mode);
    return pvrOk;
}

// Writes a block, and notes in the request how to reopen the volume.
PvrRc PvrOpenVolume::write(std::span<std::byte> block)
{
    return useAnyDrive([&](PvrVolume& on) {
        const PvrRc rc = on.write(block);
        if (rc) return rc;
        if (std::string kept = on.attributes(); !kept.empty()) request.attributes = std::move(kept);
        // After the first good block a remount must not ask for an empty volume, and layDown has
        // to flush and note the position. A failed block does not get here, so it can be written
        // again in another drive.
        request.mode = PvrMode::write;
        request.written += block.size();
        return rc;
    });
}

// The caller holds the lock through Use. The early returns leave the volume as it was. Once the
// medium is closed, a failure leaves the volume lost, and later calls return that error.
bool PvrOpenVolume::changeDrive()
{
    const DevClassPointer devClass = mountPoint ? mountPoint.devClassPointer() : nullptr;
    const PvrTypeRow* const type = drive ? pvrTypeOf(*devClass) : nullptr;
    const bool isStream = request.use != PvrRequest().use && request.mode != PvrMode::write; // streams have no copies
    if (!type || drive->works()) return false;
    // A stream that is read, or has no block yet, is moved regardless of the option. Other volumes
    // need both the option and a replaceable drive.
    if (!isStream && !(platformOptions.driveRecovery && mmsIsReplaceable(*drive))) return false;
    if (!mmsCountAvailableDrives(devClass->library, devClass->type)) {
        outMsgf(MMS_DDR_NO_MOUNTPOINTS, type->name, request.name);
        return false;
    }
    outMsgf(MMS_DDR_REMOUNT, type->name, request.name);
    // In mode writeEmpty no block has been written, so there is no place to return to. Otherwise
    // the position must be read before the medium is closed.
    const std::string at = request.mode == PvrMode::writeEmpty ? "" : medium->position();
    medium.reset();
    drive.reset();
    lost = open(std::move(mountPoint));
    if (!lost && !at.empty()) lost = medium->seek(at);
    if (lost) close();
    if (lost)
        outMsgf(MMS_DDR_REMOUNT_FAILED, type->name, request.name);
    else
        outMsgf(MMS_DDR_REMOUNTED, type->name, request.name, mmsGetDriveName(drive->definition()));
    return !lost;
}

void PvrOpenVolume::layDown()
{
    // Waits for a call in progress to end. The lock ends with this method, but isDown then holds
    // back later calls until takeUp.
    const Use held(*this);
    isDown = true;
    place = request.mode == PvrMode::writeEmpty ? "" : medium->position();
    // A failed flush is not returned here. It stays in `lost`, and takeUp then does not reopen the
    // volume.
    lost = request.mode == PvrMode::write ? medium->flush() : pvrOk;
    close();
}

// Reopens without the mutex, as isDown already keeps other calls out. The first error counts, so
// one from the flush in layDown goes before `rc`. isDown is cleared after a failure too, or the
// waiting calls would hang.
void PvrOpenVolume::takeUp(PvrMountPoint on, PvrRc rc)
{
    if (!lost) lost = rc;
    if (!lost) lost = open(std::move(on));
    if (!lost && !place.empty()) lost = medium->seek(place);
    if (lost) close();
    const Locked lock(mutex);
    isDown = false;
    changed.broadcast();
}

PvrRc pvrOpen(PvrMountPoint mountPoint, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    auto opened = std::make_unique<PvrOpenVolume>(request);
    if (const PvrRc rc = opened->open(std::move(mountPoint))) return rc;
    volume = std::move(opened);
    return pvrOk;
}

// ---- Waits ---------------------------------------------------------------------------------------------------------

PvrWait::PvrWait(Media what)
{
    {
        const Locked lock(openMutex);
        // The volumes are only collected under openMutex. layDown may wait for a call in progress,
        // which must not keep other threads from opening or closing volumes.
        std::copy_if(allOpen.begin(), allOpen.end(), std::back_inserter(volumes),
                     [](const PvrOpenVolume* one) { return one->canLieDown(); });
    }
    for (PvrOpenVolume* const one : volumes) {
        // Class and rank must be read before layDown releases the mount point. classes[i] belongs
        // to volumes[i], and openAgain relies on this order.
        classes.push_back(one->mountPoint.devClassPointer());
        rank = std::min(rank, one->mountPoint.rank());
        one->layDown();
    }
    PvrKeep::giveUp();
    if (what.state == MediaState::mountPointWait && !classes.empty()) what.other = classes.front()->name;
    note.emplace(std::move(what));
}

void PvrWait::openAgain(PvrRc rc, std::vector<PvrMountPoint> on)
{
    // Gives each volume an element, even if none were acquired. After takeUp for two volumes there
    // are three, the last already moved out, and this cuts them to two.
    on.resize(volumes.size());
    for (std::size_t i = 0; i < volumes.size(); i++) volumes[i]->takeUp(std::move(on[i]), rc);
    volumes.clear();
}

// Reopens the volumes unless takeUp has done so, which empties the list. If no mount points can be
// had, the volumes get the error, and their later calls return it.
PvrWait::~PvrWait()
{
    note.reset();
    if (volumes.empty()) return;
    note.emplace(Media{MediaState::mountPointWait, {}, classes.front()->name});
    std::vector<PvrMountPoint> mountPoints;
    const PvrRc rc = PvrMountPoint::acquireAll(classes, rank, true, mountPoints, &*note);
    openAgain(rc, std::move(mountPoints));
}

// Asks in one call for the caller's mount point and those of the closed volumes. The caller's
// class is added last, so its mount point is at the back. After an error the volumes stay closed,
// and the destructor tries again for them alone.
PvrRc PvrWait::takeUp(const DevClassPointer& more, PvrRank itsRank, PvrMountPoint& mountPoint, bool mustGoOn)
{
    std::vector<PvrMountPoint> mountPoints;
    std::vector<DevClassPointer> all = classes;
    all.push_back(more);
    if (const PvrRc rc = PvrMountPoint::acquireAll(all, itsRank, true, mountPoints, &*note, mustGoOn)) return rc;
    mountPoint = std::move(mountPoints.back());
    openAgain(pvrOk, std::move(mountPoints));
    return pvrOk;
}

/*
 * Checks in and labels volumes in libraries whose manager finds and moves the cartridges. Both
 * requests pass through takeIn(), which begins an activity and a visit to the drives, and then
 * either waits for one named volume or searches for all new ones. Each volume goes to the take()
 * for its kind of request, which reads or writes the label in a drive; add() then claims the
 * volume from the manager and writes its row. In a search, mmsFailed and mmsTold concern one
 * volume, while other errors end the work. Audits only share the activity: they begin once the
 * library's mounts are out of the way.
 */
#include "device/mms/mmsmanaged.h"

#include <map>
#include <set>

#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrequest.h"
#include "device/mms/mmsshared.h"
#include "device/pvropen.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "process/media.h"

static constexpr const char *checkinName = "CHECKIN LIBVOLUME", *labelName = "LABEL LIBVOLUME";

// ---- New volumes ---------------------------------------------------------------------------------------------------

static bool fitsDrives(const std::string& library, const MmsManagedVolume& volume)
{
    // mmsAnyDevice on either side fits everything; only two definite types that differ are
    // refused.
    const std::uint32_t type = mmsDeviceTypeOf(library).value_or(mmsAnyDevice);
    return type == mmsAnyDevice || volume.deviceType == mmsAnyDevice || type == volume.deviceType;
}

// Finds the volume in the library, if need be after asking people to put it in.
static MmsRc awaitVolume(const MmsNewVolumes& request, MmsManager& manager, MmsManagedVolume& volume)
{
    std::optional<OpRequest> asked;
    for (;;) {
        const MmsRc rc = manager.find(volume);
        if (!rc) break;
        if (rc != mmsVolumeIsNotThere) return rc;
        // The request is made at the first miss, so a volume that is already there bothers nobody.
        // The same request then serves all later rounds.
        if (!asked)
            asked.emplace(OpQuestion{.what = OpAsk::insertIntoLibrary,
                                     .volume = volume.name,
                                     .library = request.library,
                                     .minutes = request.waitMinutes});
        if (const MmsRc failed = asked->await()) return failed;
        // A reply lets the manager take in what was inserted. With or without one, the next round
        // asks find() again.
        if (asked->reply()) manager.takeIn();
    }
    if (fitsDrives(request.library, volume)) return mmsOk;
    const PvrTypeRow* const type = pvrTypeOf({.type = static_cast<DeviceType>(volume.deviceType)});
    outMountMsgf(MMS_NO_DEVTYPE_DRIVES_AVAILABLE, type ? type->name : "?", request.library);
    return mmsTold;
}

// Finds the new cartridges that are wanted. Tells which ones cannot be taken in now, or are not in the library.
static MmsRc findNew(const MmsNewVolumes& request, const char* operation, MmsManager& manager,
                     std::vector<MmsManagedVolume>& volumes)
{
    std::vector<LibVolume> rows;
    if (const MmsRc rc = manager.list(volumes)) return rc;
    if (const MmsRc rc = mmsListLibVolumes(request.library, rows)) return rc;
    // `missing` starts with all listed names and loses those that have a row or that the manager
    // lists. If A, B and C are wanted, A has a row and the manager lists B, only C is left to ask
    // for.
    std::set<std::string> known, missing(request.wanted.names.begin(), request.wanted.names.end());
    for (const LibVolume& row : rows) known.insert(row.name);
    std::erase_if(missing, [&known](const std::string& name) { return known.contains(name); });
    std::erase_if(volumes, [&](const MmsManagedVolume& one) {
        // Must come before the tests below: a volume that is dropped for its drive type is still
        // in the library and must not be reported as absent.
        missing.erase(one.name);
        if (known.contains(one.name) || !fitsDrives(request.library, one) || !request.wanted.contains(one.name))
            return true;
        // Only wanted volumes get this far, so obstacles of others are not reported.
        if (one.obstacle) outMsgf(ACS_VOLUME_SKIPPED, one.name, operation, *one.obstacle);
        return one.obstacle.has_value();
    });
    for (const std::string& name : missing)
        if (MmsManagedVolume one{name}; manager.find(one) == mmsVolumeIsNotThere)
            outMountMsgf(MMS_LIBVOL_NOT_PRESENT, operation, name, request.library);
    return mmsOk;
}

static MmsRc add(const char* operation, const std::string& library, MmsManager& manager, const MmsManagedVolume& volume,
                 LibVolumeStatus status, const std::string& owner)
{
    LibVolume row{library, volume.name, status};
    row.mediaCode = volume.isWorm ? mmsWormMedium : mmsOrdinaryMedium;
    row.deviceType = mmsAnyDevice;
    if (!owner.empty()) row.owner = owner;
    // The claim comes before the row, so that no row exists for a volume that the manager refused.
    // If the row cannot be written, the claim is given back below.
    if (const MmsRc rc = manager.claim(volume, status)) return rc;
    const MmsRc rc = mmsInsertInvEntry(row);
    if (rc == mmsVolumeIsThere) outMountMsgf(MMS_LIBVOL_ALREADY_PRESENT, operation, volume.name, library);
    if (rc) manager.giveBack(volume);
    return rc;
}

// ---- Check-in ------------------------------------------------------------------------------------------------------

// Checks the volume's label; if the drive fails, again in another drive. mmsTold: the label is wrong or unreadable.
static MmsRc checkLabel(MmsVisit& visit, const std::string& library, const std::string& volume, bool isAgain = false)
{
    std::string label;
    if (const MmsRc rc = visit.begin(volume)) return rc;
    const PvrRc rc = visit.readLabel(label);
    // Taken while the volume is still in the drive, for the message after end().
    const std::string drive = visit.driveName();
    // The visit ends before the result is judged, so that a bad label or a failed read also gets
    // the volume out of the drive.
    if (const MmsRc failed = visit.end()) return failed;
    if (rc) outMountMsgf(LABEL_IO_ERROR, volume, drive);
    // One more try, in another drive. A second drive failure gives mmsFailed and not mmsTold,
    // because it says nothing about the label, and take() then leaves the volume in the library.
    if (rc && visit.hasFailed()) return isAgain ? mmsFailed : checkLabel(visit, library, volume, true);
    if (!rc && label != volume) outMountMsgf(WRONG_VOLUME_IN_LIBRARY, label, volume, library);
    return rc || label != volume ? mmsTold : mmsOk;
}

// Checks one volume in. mmsFailed, mmsTold: this volume is not taken, but other volumes may be.
static MmsRc take(MmsCheckin& request, MmsManager& manager, MmsVisit& visit, const MmsManagedVolume& volume)
{
    MmsVolReservation reservation;
    // A volume named in the request is already reserved by the caller, and a second reservation
    // would be refused. Only volumes found by a search are reserved here.
    if (!mmsMayCheckIn(request, volume.name) ||
        (request.volume.empty() &&
         !reservation.obtainFor(checkinName, request.library, volume.name, MmsVolumeUse::checkin)))
        return mmsFailed;
    if (request.identifiedBy == MmsIdentity::label)
        if (const MmsRc rc = checkLabel(visit, request.library, volume.name)) {
            // Only a wrong or unreadable label sends the volume out. The result of putOut() is
            // ignored, as the label error matters more.
            if (rc == mmsTold) (void)manager.putOut(volume);
            return rc;
        }
    if (const MmsRc rc = add(checkinName, request.library, manager, volume, request.status, request.owner)) return rc;
    request.count++;
    if (request.volume.empty()) outMountMsgf(MMS_AUTO_CHECKIN_FOUND_VOLUME, volume.name, request.library);
    return mmsOk;
}

// ---- Labels --------------------------------------------------------------------------------------------------------

static MmsRc take(MmsLabel& request, MmsManager& manager, MmsVisit& visit, const MmsManagedVolume& volume,
                  bool isAgain = false)
{
    MmsVolReservation reservation;
    // Tested before the volume goes to a drive, since a new label must not be written over a
    // volume that is in use.
    if (mmsIsVolumeUsed(volume.name)) {
        outMountMsgf(MMS_VOLUME_EXISTS, labelName, volume.name, request.library);
        return mmsFailed;
    }
    if (request.volume.empty() && !reservation.obtainFor(labelName, request.library, volume.name, MmsVolumeUse::label))
        return mmsFailed;
    if (const MmsRc rc = visit.begin(volume.name)) return rc;
    const bool isWritten = mmsLabelInDrive(request, visit.where(), volume.name);
    if (const MmsRc rc = visit.end()) return rc;
    if (!isWritten && !isAgain && visit.hasFailed()) {
        // The second try reserves the volume again, which would fail while this reservation still
        // exists.
        reservation.release();
        return take(request, manager, visit, volume, true);
    }
    // A volume goes out if it got no label, or if a person put it in just to be labelled. One that
    // a search found stays in the library when no check-in was asked for.
    if (!isWritten || (!request.checksInAs && !request.volume.empty())) {
        const MmsRc rc = manager.putOut(volume);
        // A failed putOut() counts first; otherwise the result tells whether the label was
        // written.
        return rc ? rc : isWritten ? mmsOk : mmsFailed;
    }
    if (!request.checksInAs) return mmsOk;
    if (const MmsRc rc = add(labelName, request.library, manager, volume, *request.checksInAs, {})) return rc;
    request.checkedIn++;
    return mmsOk;
}

// ---- The wanted volume, or all new ones ----------------------------------------------------------------------------

template <typename Request> static MmsRc search(Request& request, MmsManager& manager, MmsVisit& visit, bool writes)
{
    std::vector<MmsManagedVolume> volumes;
    bool hasFailed = false;
    if (const MmsRc rc = findNew(request, writes ? labelName : checkinName, manager, volumes)) return rc;
    for (const MmsManagedVolume& one : volumes) {
        // Cancellation is noticed between volumes, so a volume that was begun is finished.
        const MmsRc rc = tmIsUnwanted() ? mmsCancelled : take(request, manager, visit, one);
        if (rc && rc != mmsFailed && rc != mmsTold) return rc;
        hasFailed |= rc != mmsOk;
    }
    // If the second of three volumes gives mmsTold, the third is still tried. Labelling then
    // returns mmsFailed, while a check-in returns mmsOk.
    return hasFailed && writes ? mmsFailed : mmsOk;
}

template <typename Request> static MmsRc takeIn(Request& request, MmsManager& manager, bool writes)
{
    const bool isOne = !request.volume.empty();
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, isOne ? MmsWork::checkin : MmsWork::search)) return rc;
    // Declared after the activity, so the visit is destroyed first and never outlasts it.
    MmsVisit visit(request.library, writes, request.deviceType);
    // An empty name means all new volumes; a given one is awaited and taken alone.
    if (!isOne) return search(request, manager, visit, writes);
    MmsManagedVolume volume{request.volume};
    if (const MmsRc rc = awaitVolume(request, manager, volume)) return rc;
    return take(request, manager, visit, volume);
}

MmsRc mmsCheckinManaged(MmsCheckin& request, MmsManager& manager) { return takeIn(request, manager, false); }
MmsRc mmsLabelManaged(MmsLabel& request, MmsManager& manager) { return takeIn(request, manager, true); }

// ---- Audit ---------------------------------------------------------------------------------------------------------

MmsRc mmsBeginAudit(MmsActivity& activity, const MmsAudit& request)
{
    // Lives outside the function below, so that notes last from one call of it to the next, and
    // all vanish when begin() has returned.
    std::map<std::string, MediaNote> awaited; // volumes, for QUERY PROCESS
    return activity.begin(request.library, MmsWork::audit, [&] {
        // Each call frees one idle drive; the loop runs until there is none left.
        while (mmsFreeIdleDrive(request.library)) {
        }
        std::map<std::string, MediaNote> now;
        for (const PvrMount& one : pvrListMounts()) {
            if (one.devClass->library != request.library || one.volume.empty()) continue;
            // A mount that was only kept for its user and could be released now needs no waiting.
            if (one.keeper && pvrReleaseKept(one.user, one.devClass->name)) continue;
            // Moves the note of a volume that was already awaited, so that it stays the same note;
            // try_emplace() then adds one only for a new volume. Extracting an unknown name
            // inserts nothing.
            now.insert(awaited.extract(one.volume));
            now.try_emplace(one.volume, Media{MediaState::inputAccessWait, {}, one.volume, {}, {one.user}});
        }
        // Notes of volumes that are no longer mounted stay behind in `now` and end with it.
        awaited.swap(now);
    });
}

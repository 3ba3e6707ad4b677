// LABEL LIBVOLUME: labels cartridges, and checks them in if wanted.
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "device/mms/mmsrequest.h"
#include "device/mms/scsi/scsilibrary.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "process/process.h"

static constexpr const char* operation = "LABEL LIBVOLUME";

namespace
{
// The state that is shared by all cartridges of one request. `request` must stay the first member:
// members are initialized in the order of their declaration, and the ports and the visit are made
// from it.
struct Labelling {
    explicit Labelling(MmsLabel& request) : request(request), visit(request.library, true, request.deviceType) {}

    MmsLabel& request;
    ScsiPorts ports{request.library};
    ScsiVisit visit;
    // Index of the first name in the list that is not used up. It moves past names that are taken,
    // and past a name once its label is written.
    std::uint64_t nextName = 0;
    bool lacksNames = false; // the list of names was too short
    // Remembers a failure that did not stop the run, so that scsiLabelVolume can still return
    // mmsFailed at the end.
    bool hasFailed = false;
    // Tells a single unreadable barcode from a library that shows none at all; the latter ends the
    // run.
    bool hasBarcodes = false;
};
} // namespace

// ---- Names ---------------------------------------------------------------------------------------------------------

static MmsRc askName(const Labelling& work, std::uint16_t address, std::string& name)
{
    OpRequest asked({.what = OpAsk::nameVolume, .library = work.request.library, .slot = address});
    for (;;) {
        if (const MmsRc rc = asked.await()) return rc == mmsTold ? mmsCancelled : rc;
        // The wait can end without a reply, and then simply starts again. An empty reply is no
        // name, so the operator is reminded.
        if (!asked.reply()) continue;
        if (!asked.reply()->empty()) break;
        asked.remindNow();
    }
    name = *asked.reply();
    return mmsOk;
}

// A name that is used for data is refused in any case. A row in the library's inventory matters
// only if the cartridge is to be checked in, because only then is a new row added.
static bool isFree(const Labelling& work, const std::string& name)
{
    const MmsLabel& request = work.request;
    LibVolume row{request.library, name};
    if (mmsIsVolumeUsed(name)) {
        outMountMsgf(MMS_VOLUME_EXISTS, operation, name, request.library);
        return false;
    }
    if (!request.checksInAs || mmsFindLibVolume(row) != mmsOk) return true;
    outMountMsgf(MMS_LIBVOL_ALREADY_PRESENT, operation, name, request.library);
    return false;
}

// Finds the name for the cartridge's label. mmsFailed: there is no name for this cartridge.
static MmsRc findName(Labelling& work, const Element& at, std::string& name)
{
    MmsLabel& request = work.request;
    // A name in the request comes before any source of names.
    if (!request.volume.empty()) {
        name = request.volume;
        return mmsOk;
    }
    switch (request.source) {
    case MmsLabelSource::prompt:
        return askName(work, at.address, name);
    case MmsLabelSource::list:
        // isFree reports each name that is passed over. If the process is to end, the loop may
        // stop at a name that is taken, which is why label checks the name again.
        while (work.nextName < request.wanted.count() && !tmIsUnwanted() &&
               !isFree(work, request.wanted.nameAt(work.nextName)))
            work.nextName++;
        if (work.nextName == request.wanted.count()) {
            work.lacksNames = true;
            return mmsFailed;
        }
        // The index is not advanced here. If labelling fails, the next cartridge gets the same
        // name.
        name = request.wanted.nameAt(work.nextName);
        return mmsOk;
    case MmsLabelSource::barcode:
        name = at.barcode;
        if (strIsValidName(name)) return mmsOk;
        if (!name.empty()) return outMountMsgf(PVR_BAD_VOLUME_NAME, name), mmsFailed;
        if (work.hasBarcodes) {
            outMountMsgf(MMS_NO_BARCODE_READ, int{at.address}, request.library);
            return mmsFailed;
        }
        outMountMsgf(MMS_SCSI_LABEL_NO_BARCODES, request.library);
        // Unlike mmsFailed, this ends the whole run: without any barcodes, the other cartridges
        // would fail in the same way.
        return mmsNoLabelSource;
    }
    return mmsInternal;
}

// ---- Writing a label -----------------------------------------------------------------------------------------------

static MmsRc add(Labelling& work, const std::string& name, const Element& from, std::uint16_t home,
                 std::optional<std::uint16_t> mediaCode)
{
    MmsLabel& request = work.request;
    // Needs checksInAs to be set; label calls this function only in that case.
    LibVolume row{request.library, name, *request.checksInAs};
    row.deviceType = request.typeOfNew();
    row.mediaCode = mediaCode;
    if (scsiAddLibVolume(operation, row, from, home)) {
        request.checkedIn++;
        return mmsOk;
    }
    // The row could not be added, so a cartridge from a port goes back there instead of staying in
    // a slot without a row. One that was labelled in its own slot has home equal to from.address
    // and needs no move.
    if (home != from.address && scsiMoveMedium(request.library, home, from.address)) {
        scsiReportStuckVolume(name, home, from.address);
        return mmsLibraryIoError;
    }
    return mmsFailed;
}

static void tellToRemove(const Labelling& work, const std::string& name, const Element& at)
{
    // A cartridge in a slot is mentioned only if a single volume was asked for. When many are
    // labelled in their slots, they stay there without a message.
    if (at.kind == ElementKind::port)
        outMountMsgf(MMS_REMOVE_VOLS_AT_CONVENIENCE, int{at.address}, work.request.library);
    else if (!work.request.volume.empty())
        outMountMsgf(OPER_REMOVE_VOLUME_FROM_SLOT_NOWAIT, name, int{at.address}, work.request.library);
}

// Labels a cartridge. `home`: the slot that the cartridge gets if it is checked in.
static MmsRc label(Labelling& work, const Element& at, std::uint16_t home, bool isAgain = false)
{
    const MmsLabel& request = work.request;
    // Tested before a name is looked up, so a cleaning cartridge costs neither a name from the
    // list nor a question to the operator.
    if (scsiIsCleaner(at)) {
        outMountMsgf(MMS_ILLEGAL_CLEANER_STATUS, int{at.address}, request.library);
        return mmsFailed;
    }
    std::string name;
    if (const MmsRc rc = findName(work, at, name)) return rc;
    MmsVolReservation reservation;
    // The reservation is tried last and only for names that were found here; for a volume named in
    // the request, none is made at this point.
    if (!request.wanted.contains(name) || !isFree(work, name) ||
        (request.volume.empty() && !reservation.obtainFor(operation, request.library, name, MmsVolumeUse::label)))
        return mmsFailed;
    if (const MmsRc rc = work.visit.begin(at.address, name)) {
        work.hasFailed |= rc == mmsDriveIoError;
        // A missing cartridge or a failing drive concerns this cartridge alone and becomes
        // mmsFailed. Other errors are passed on and stop labelAll.
        return rc == mmsVolumeIsNotThere || rc == mmsDriveIoError ? mmsFailed : rc;
    }
    const bool isWritten = mmsLabelInDrive(work.request, work.visit.where(), name, at.address),
               isChecked = isWritten && request.checksInAs;
    // Must be asked before the visit ends, while the cartridge is still in the drive.
    const std::optional<std::uint16_t> mediaCode = mmsMediumIn(work.visit.where());
    // A cartridge that is checked in goes to its home slot, any other one back to where it came
    // from.
    if (const MmsRc rc = work.visit.end(isChecked ? home : at.address)) return rc;
    if (!isWritten && !isAgain && work.visit.hasFailed()) {
        // The second try reserves the same name, so it has to be free again. That try gets another
        // drive, since findDrive releases one that has failed, and isAgain prevents a third.
        reservation.release();
        return label(work, at, home, true);
    }
    work.hasFailed |= !isWritten;
    // Only a written label uses up a name of the list.
    if (isWritten && request.source == MmsLabelSource::list) work.nextName++;
    if (isChecked) return add(work, name, at, home, mediaCode);
    tellToRemove(work, name, at);
    return isWritten ? mmsOk : mmsFailed;
}

// ---- All cartridges, and a single one ------------------------------------------------------------------------------

static MmsRc labelAll(Labelling& work)
{
    MmsLabel& request = work.request;
    const bool byBarcode = request.source == MmsLabelSource::barcode;
    ScsiElements elements;
    std::set<std::uint16_t> homes;
    using Anew = ScsiElements::Anew;
    // Ports are always read anew, as their contents have just changed. For slots, new barcodes are
    // needed only if they give the names.
    const Anew barcodes = request.fromPorts ? Anew::ports : byBarcode ? Anew::all : Anew::nothing;
    if (const MmsRc rc = elements.read(request.library, barcodes)) return rc;
    if (const MmsRc rc = scsiListHomes(request.library, homes)) return rc;
    for (const Element& one : elements.all) work.hasBarcodes |= !one.barcode.empty();
    const std::vector<Element> places = elements.of(request.fromPorts ? ElementKind::port : ElementKind::slot);
    const int missed = scsiTellInaccessible(request.library, places, homes);
    for (const Element& at : places) {
        if (tmIsUnwanted()) return mmsCancelled;
        // A slot that is the home of a volume holds a cartridge that is already checked in, and
        // must not be labelled again.
        if (!at.isFull || !at.isAccessible || homes.contains(at.address)) continue;
        ScsiSlot slot;
        if (request.fromPorts && request.checksInAs)
            if (const MmsRc none = slot.allocate(request.library)) {
                // A full library is a normal end once at least one cartridge was checked in. If it
                // was full from the beginning, the request fails.
                if (none != mmsLibraryFull || !request.checkedIn) return none;
                outMountMsgf(MMS_EE_FILLED_LIB, request.library);
                return mmsOk;
            }
        // Without a check-in from ports, the slot was not allocated; its address is then not used,
        // since label sends the cartridge back to the port.
        const MmsRc rc = label(work, at, request.fromPorts ? slot.address : at.address);
        if (rc && rc != mmsFailed) return rc; // after mmsFailed, the other cartridges are labelled
    }
    // Cartridges that could not be reached make the request fail only if none was labelled.
    return missed && !request.labelled ? mmsFailed : mmsOk;
}

static void tellNames(const Labelling& work)
{
    if (work.request.source != MmsLabelSource::list) return;
    // Names were left over. The other message means the opposite: there were more cartridges than
    // usable names.
    if (work.nextName < work.request.wanted.count()) outMsgf(MMS_VOLLIST_UNDERFLOW);
    if (work.lacksNames) outMsgf(MMS_VOLLIST_OVERFLOW);
}

static MmsRc labelOne(Labelling& work)
{
    ScsiSlot slot;
    // A slot is needed as the new home, or, in a library without ports, as the place where the
    // user inserts the cartridge.
    if (work.request.checksInAs || !scsiHasPorts(work.request.library))
        if (const MmsRc rc = slot.allocate(work.request.library)) return rc;
    Element found;
    if (const MmsRc rc = scsiRequestUserAction(work.request, work.ports, slot.address, found)) return rc;
    return label(work, found, slot.address);
}

MmsRc scsiLabelVolume(MmsLabel& request)
{
    Labelling work(request);
    const bool isOne = !request.volume.empty();
    MmsActivity activity;
    if (const MmsRc rc =
            activity.begin(request.library, isOne || request.fromPorts ? MmsWork::checkin : MmsWork::search))
        return rc;
    if (isOne) return labelOne(work);
    if (request.fromPorts)
        if (const MmsRc rc = scsiRequestPorts(request, work.ports)) return rc;
    const MmsRc rc = labelAll(work);
    tellNames(work);
    // An error of the run itself has priority; failures of single cartridges only turn a success
    // into mmsFailed.
    return !rc && work.hasFailed ? mmsFailed : rc;
}

// ---- RELABELSCRATCH ------------------------------------------------------------------------------------------------

// Labels a scratch volume again, so that none of its old data can be read any more. A restored database does not know
// who has used the volume since its backup, and leaves it as it is.
static MmsRc relabel(const std::string& library, const std::string& volume)
{
    MmsVolReservation reservation;
    if (const MmsRc rc = reservation.obtain(library, volume, MmsVolumeUse::checkout)) return rc; // ends an idle mount
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(library, MmsWork::search)) return rc;
    LibVolume row{library, volume};
    if (const MmsRc rc = mmsFindLibVolume(row)) return rc;
    // Checked after the reservation, because the volume may have been used since the request was
    // made. Nothing is left to do then, and the result is mmsOk.
    if (row.status != LibVolumeStatus::scratch || icIsNewerVolume() || mmsIsVolumeUsed(volume)) return mmsOk;
    ScsiVisit visit(library, true);
    std::string label;
    if (const MmsRc rc = visit.begin(scsiPlaceOf(row).home, volume)) return rc;
    // The old label must carry the expected name before it is overwritten, so a wrong cartridge in
    // the slot keeps its data.
    const bool isWritten =
        visit.readLabel(label) == pvrOk && label == volume && mmsWriteLabel(visit.where(), volume) == pvrOk;
    // The cartridge is returned whether the label was written or not. If it was not, mmsFailed
    // replaces the result of the move.
    const MmsRc rc = visit.end();
    return isWritten ? rc : mmsFailed;
}

// Waits for ten minutes. False: the process is to end.
static bool waitForNextTry()
{
    // Waits in 600 steps of a second instead of one long delay, so that the end of the process is
    // noticed soon.
    for (int seconds = 600; seconds > 0; seconds--)
        if (tmIsUnwanted() || pkDelayThread(1000)) return false;
    return true;
}

// Works in a process of its own, so the caller does not wait for a drive. The names are captured
// as copies, since the caller's strings may be gone before it is done.
void scsiRelabelScratch(const std::string& library, const std::string& volume)
{
    (void)procBeginProcess("RELABEL", std::make_shared<ProcStatus>(), [library, volume](ProcStatus&) {
        MmsRc rc;
        // Only a lack of free drives is worth another try. Each try reserves and checks the volume
        // again, so one that was used during the wait is left alone.
        do rc = relabel(library, volume);
        while (rc == mmsNoFreeDrive && waitForNextTry());
        if (rc) outMsgf(MMS_RELABEL_FAILIURE, library, volume);
        return !rc;
    });
}

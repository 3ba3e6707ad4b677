// Check-in: unknown cartridges become volumes of the library.
#include "device/mms/mmsshared.h"
#include "device/mms/scsi/scsilibrary.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Turns cartridges that the library does not list yet into volumes, taken from its slots, from its
// ports, or as one named volume that a person is asked for. scsiCheckinVolumes picks the source
// from the request, and each route hands a cartridge to take, which names it by request, barcode
// or label and ends in add. In the loops over slots and ports mmsFailed skips one cartridge, while
// other errors stop the run. One Checkin carries the request, the ports and the drive visit
// through these steps, and request.count grows with each volume added by add.
static constexpr const char* operation = "CHECKIN LIBVOLUME";

namespace
{
struct Checkin {
    explicit Checkin(MmsCheckin& request) : request(request), visit(request.library, false, request.deviceType) {}

    MmsCheckin& request;
    // Built from the member request, so request must stay declared above it.
    ScsiPorts ports{request.library};
    ScsiVisit visit;

    bool isManual() const { return !request.volume.empty(); }
    // The sources exclude each other: a volume name wins over fromPorts, so a request with both
    // waits for that one volume.
    bool isSearch() const { return !isManual() && !request.fromPorts; }
    bool isForCleaners() const { return request.status == LibVolumeStatus::cleaner; }
};
} // namespace

// ---- Whether a volume is taken -------------------------------------------------------------------------------------

static bool isRightKind(const Checkin& work, const Element& at)
{
    const bool isCleaner = scsiIsCleaner(at);
    // With status cleaner, a cartridge of unknown type is let through because it cannot be ruled
    // out; with another status, whatever is not a cleaner passes.
    if (work.isForCleaners() ? isCleaner || at.mediaType < 0 : !isCleaner) return true; // below 0: unknown type
    if (isCleaner) outMountMsgf(MMS_ILLEGAL_CLEANER_STATUS, int{at.address}, work.request.library);
    // A search for cleaners walks past the data cartridges in the slots, so it stays silent about
    // them; a cartridge from a port or from a person is reported.
    if (!isCleaner && !work.isSearch()) outMountMsgf(MMS_NOT_A_CLEANER, int{at.address}, work.request.library);
    return false;
}

static bool isWanted(const Checkin& work, const std::string& name)
{
    const MmsCheckin& request = work.request;
    if (work.isManual() && name != request.volume) {
        outMountMsgf(WRONG_VOLUME_IN_LIBRARY, name, request.volume, request.library);
        return false;
    }
    // A name outside the request is passed over without a message. This comes before the check of
    // its spelling, so a bad name is reported only if the request covers it.
    if (!request.wanted.contains(name)) return false;
    if (!strIsValidName(name)) {
        outMountMsgf(PVR_BAD_VOLUME_NAME, name);
        return false;
    }
    return mmsMayCheckIn(request, name);
}

// A manual check-in goes on without a reservation. The object belongs to the caller, so that it
// spans both the move and the new row.
static bool reserve(const Checkin& work, const std::string& name, MmsVolReservation& reservation)
{
    return work.isManual() || reservation.obtainFor(operation, work.request.library, name, MmsVolumeUse::checkin);
}

// ---- Checking in a volume ------------------------------------------------------------------------------------------

static LibVolume rowOf(const Checkin& work, const std::string& name)
{
    const MmsCheckin& request = work.request;
    LibVolume row{request.library, name, request.status};
    // Eight bytes: four zeros, then the number of cleanings as a little-endian value at offset 4,
    // where scsiCleaningsLeft reads it. With 50 cleanings they are 0 0 0 0 50 0 0 0.
    row.useData.assign(8, '\0');
    putLe32(row.useData.data() + 4, request.cleanings);
    if (!request.owner.empty()) row.owner = request.owner;
    row.deviceType = request.typeOfNew();
    return row;
}

// Expects the cartridge to lie in home already; from is where it was found. If the row cannot be
// added, the cartridge goes back to from, so that it does not stay in a slot without a row. That
// ends in mmsFailed and the loops go on, but a failed move back is an mmsLibraryIoError and stops
// them.
static MmsRc add(Checkin& work, const std::string& name, const Element& from, std::uint16_t home,
                 std::optional<std::uint16_t> mediaCode = {})
{
    const std::string& library = work.request.library;
    LibVolume row = rowOf(work, name);
    row.mediaCode = mediaCode;
    if (scsiAddLibVolume(operation, row, from, home)) {
        work.request.count++;
        if (!work.isManual()) outMountMsgf(MMS_AUTO_CHECKIN_FOUND_VOLUME, name, library);
        return mmsOk;
    }
    if (home != from.address && scsiMoveMedium(library, home, from.address)) {
        scsiReportStuckVolume(name, home, from.address);
        return mmsLibraryIoError;
    }
    if (home != from.address) outMountMsgf(MMS_REMOVE_VOLS_AT_CONVENIENCE, int{from.address}, library);
    return mmsFailed;
}

// Takes the name as given and does not mount the cartridge. The name is accepted and reserved
// before the move, so a refused cartridge stays where it was. In a slot search home equals
// at.address and nothing moves.
static MmsRc takeByName(Checkin& work, const std::string& name, const Element& at, std::uint16_t home)
{
    MmsVolReservation reservation;
    if (!isWanted(work, name) || !reserve(work, name, reservation)) return mmsFailed;
    if (home != at.address && scsiMoveMedium(work.request.library, at.address, home)) {
        scsiReportStuckVolume(name, at.address, home);
        return mmsLibraryIoError;
    }
    return add(work, name, at, home);
}

// Mounts the cartridge to learn its name, then unloads it straight to its final place: home if it
// is taken, otherwise back to where it came from.
static MmsRc takeByLabel(Checkin& work, const Element& at, std::uint16_t home, bool isAgain = false)
{
    const std::string& library = work.request.library;
    if (const MmsRc rc = work.visit.begin(at.address, work.request.volume))
        return rc == mmsVolumeIsNotThere || rc == mmsDriveIoError ? mmsFailed : rc;
    std::string label;
    const PvrRc failed = work.visit.readLabel(label);
    if (failed) outMountMsgf(MMS_CHECKIN_NO_LABEL, int{at.address}, library, work.visit.driveName());
    // Declared at this level so that it is still held when add writes the row.
    MmsVolReservation reservation;
    const bool isTaken = !failed && isWanted(work, label) && reserve(work, label, reservation);
    // Asked before visit.end, while the cartridge is still in the drive.
    const std::optional<std::uint16_t> mediaCode = mmsMediumIn(work.visit.where());
    if (const MmsRc rc = work.visit.end(isTaken ? home : at.address)) return rc;
    // The cartridge is back at its old place here, because a failed read never counts as taken, so
    // the second try starts from the same state. isAgain limits it to one repeat.
    if (failed && !isAgain && work.visit.hasFailed()) return takeByLabel(work, at, home, true);
    return isTaken ? add(work, label, at, home, mediaCode) : mmsFailed;
}

// Checks in the cartridge in a slot or port. mmsFailed: this cartridge is skipped.
static MmsRc take(Checkin& work, const Element& at, std::uint16_t home)
{
    const std::string& library = work.request.library;
    if (!isRightKind(work, at)) return mmsFailed;
    switch (work.request.identifiedBy) {
    case MmsIdentity::none:
        return takeByName(work, work.request.volume, at, home);
    case MmsIdentity::barcode:
        if (!at.barcode.empty()) return takeByName(work, at.barcode, at, home);
        // A cleaner check-in has no label to fall back on, so a missing barcode skips the
        // cartridge; others go on to read the label.
        if (work.isForCleaners()) {
            outMountMsgf(MMS_SCSI_NO_BARCODE_ON_CLEANER, int{at.address}, library);
            return mmsFailed;
        }
        outMountMsgf(MMS_SCSI_NO_BARCODE_READ, int{at.address}, library);
        [[fallthrough]];
    case MmsIdentity::label:
        return takeByLabel(work, at, home);
    }
    return mmsInternal;
}

// The slot is allocated first because take moves the cartridge straight into it. If that fails,
// the code is returned before the cartridge is touched.
static MmsRc takeFromPort(Checkin& work, const Element& port)
{
    ScsiSlot slot;
    if (const MmsRc rc = slot.allocate(work.request.library)) return rc;
    const MmsRc rc = take(work, port, slot.address);
    if (rc == mmsFailed) outMountMsgf(MMS_REMOVE_VOLS_AT_CONVENIENCE, int{port.address}, work.request.library);
    return rc;
}

// ---- From slots, from ports, and on request ------------------------------------------------------------------------

static bool isToGoOn(MmsRc rc) { return !rc || rc == mmsFailed; }

static MmsRc searchSlots(Checkin& work)
{
    const std::string& library = work.request.library;
    ScsiElements elements;
    std::set<std::uint16_t> homes;
    const bool areAsked = work.request.identifiedBy == MmsIdentity::barcode;
    // Barcodes are read anew only if they are to name the cartridges.
    const auto barcodes = areAsked ? ScsiElements::Anew::all : ScsiElements::Anew::nothing;
    if (const MmsRc rc = elements.read(library, barcodes)) return rc;
    if (const MmsRc rc = scsiListHomes(library, homes)) return rc;
    const std::vector<Element> slots = elements.of(ElementKind::slot);
    const int missed = scsiTellInaccessible(library, slots, homes);
    for (const Element& slot : slots) {
        if (tmIsUnwanted()) return mmsCancelled;
        // A slot in homes already belongs to a volume, so its cartridge is not offered again.
        if (!slot.isFull || !slot.isAccessible || homes.contains(slot.address)) continue;
        if (const MmsRc rc = take(work, slot, slot.address); !isToGoOn(rc)) return rc;
    }
    // Inaccessible slots spoil the result only if nothing was checked in: with missed 2 and count
    // 0 it is mmsFailed, with count 1 it is mmsOk.
    return missed && !work.request.count ? mmsFailed : mmsOk;
}

static MmsRc emptyPorts(Checkin& work)
{
    const std::string& library = work.request.library;
    if (const MmsRc rc = scsiRequestPorts(work.request, work.ports)) return rc;
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library, ScsiElements::Anew::ports)) return rc;
    bool isAnyFull = false;
    for (const Element& port : elements.of(ElementKind::port)) {
        if (tmIsUnwanted()) return mmsCancelled;
        if (!port.isAccessible) outMountMsgf(MMS_WARN_SLOT_INACCESSIBLE, int{port.address}, library);
        if (!port.isFull || !port.isAccessible) continue;
        // Set before the cartridge is judged, so a port with a refused cartridge does not lead to
        // the message that no volumes were found.
        isAnyFull = true;
        const MmsRc rc = takeFromPort(work, port);
        // A library that fills up after at least one check-in counts as success; with count 0 the
        // code goes back as an error.
        if (rc == mmsLibraryFull && work.request.count) {
            outMountMsgf(MMS_EE_FILLED_LIB, library);
            return mmsOk;
        }
        if (!isToGoOn(rc)) return rc;
    }
    if (!isAnyFull) outMountMsgf(LBLMSG_NO_VOLUMES_FOUND);
    return mmsOk;
}

// Chooses a volume that is not in use: a scratch volume, or else the one with the lowest swap priority.
static MmsRc chooseVolumeToSwap(const std::string& library, LibVolume& chosen, MmsVolReservation& reservation)
{
    std::vector<LibVolume> all;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    std::erase_if(all, [](const LibVolume& row) { return row.status == LibVolumeStatus::cleaner; });
    // Pairs compare the first part first, and false sorts before true: a scratch volume with
    // priority 9 ranks ahead of any other volume with priority 0. A missing priority counts as 0.
    const auto rank = [](const LibVolume& row) {
        return std::pair(row.status != LibVolumeStatus::scratch, row.swapPriority.value_or(0));
    };
    std::stable_sort(all.begin(), all.end(),
                     [&](const LibVolume& left, const LibVolume& right) { return rank(left) < rank(right); });
    for (const LibVolume& one : all) {
        // A volume that cannot be reserved is passed over for the next in rank; if none is left,
        // the library still counts as full.
        if (reservation.obtain(library, one.name, MmsVolumeUse::checkout) != mmsOk) continue;
        chosen = one;
        return mmsFindLibVolume(chosen); // reads the row again: the volume may just have left a drive
    }
    return mmsLibraryFull;
}

// Takes a volume out of a full library.
static MmsRc swapOut(const MmsCheckin& request, LibVolume& old, std::optional<Element>& leaving)
{
    ScsiElements now;
    if (const MmsRc rc = now.read(request.library, ScsiElements::Anew::ports)) return rc;
    const std::vector<Element> ports = now.of(ElementKind::port);
    const auto isFull = [](const Element& port) { return port.isFull; };
    // Without waitMinutes the new volume must already lie in a port, so this gives up before an
    // old one leaves. none_of is true for an empty list, so a library without ports ends here too.
    if (!request.waitMinutes && std::none_of(ports.begin(), ports.end(), isFull)) {
        outMountMsgf(MMS_EE_PORT_EMPTY, request.library);
        return mmsVolumeIsNotThere;
    }
    MmsVolReservation reservation;
    if (const MmsRc rc = chooseVolumeToSwap(request.library, old, reservation)) return rc;
    outMountMsgf(MMS_WILL_TRY_SWAP, request.library);
    MmsCheckout checkout{{request.library}, old.name};
    checkout.checksLabel = request.identifiedBy == MmsIdentity::label;
    checkout.waitsForPort = !ports.empty();
    checkout.waitMinutes = request.waitMinutes;
    // Without a time to wait, full ports make the checkout fail with mmsPortsFull instead of
    // asking for one to be emptied.
    checkout.failsWhenFull = !request.waitMinutes;
    const MmsRc rc = scsiTakeOut(checkout);
    if (rc == mmsPortsFull) outMountMsgf(MMS_CHECKOUT_EE_FULL, request.library);
    if (rc) return rc;
    if (const MmsRc failed = now.read(request.library, ScsiElements::Anew::ports)) return failed;
    // A port of 0 means that the volume did not go to a port, so its home slot is looked up
    // instead. The elements were read again after the checkout to show what lies there now.
    const Element* const at = now.at(checkout.port ? checkout.port : scsiPlaceOf(old).home);
    if (at) leaving = *at;
    return mmsOk;
}

// Puts the old volume back if the operator has not removed it.
static void putBack(Checkin& work, const LibVolume& old, const Element& leaving)
{
    const std::string& library = work.request.library;
    const std::uint16_t home = scsiPlaceOf(old).home;
    ScsiElements now;
    work.ports.close();
    // The barcode is the only evidence that the cartridge lying there is still the old volume;
    // without one nothing is moved.
    if (leaving.barcode.empty() || now.read(library, ScsiElements::Anew::ports) != mmsOk) return;
    const Element* const at = now.at(leaving.address);
    if (!at || at->barcode != leaving.barcode) return;
    if (at->address != home && scsiMoveMedium(library, at->address, home)) return;
    // Inserts the row as it was before the checkout, and only once the cartridge is home.
    if (mmsInsertInvEntry(old) == mmsOk) outMountMsgf(MMS_AUTO_CHECKIN_FOUND_VOLUME, old.name, library);
}

static MmsRc awaitOne(Checkin& work, const std::optional<Element>& leaving = {})
{
    // Allocated before anyone is asked, since the request to the user carries its address and a
    // full library should show up first.
    ScsiSlot slot;
    if (const MmsRc rc = slot.allocate(work.request.library)) return rc;
    Element found;
    if (const MmsRc rc = scsiRequestUserAction(work.request, work.ports, slot.address, found, leaving)) return rc;
    return take(work, found, slot.address);
}

MmsRc scsiCheckinVolumes(MmsCheckin& request)
{
    Checkin work(request);
    const MmsWork kind = work.isSearch() ? MmsWork::search : MmsWork::checkin;
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, kind)) return rc;
    if (!work.isManual()) return request.fromPorts ? emptyPorts(work) : searchSlots(work);
    const MmsRc rc = awaitOne(work);
    // Only a manual check-in gets here. A full library leads to one swap and one more attempt, not
    // to a loop.
    if (rc != mmsLibraryFull || !request.swaps) return rc;
    LibVolume old;
    std::optional<Element> leaving;
    if (const MmsRc failed = swapOut(request, old, leaving)) return failed;
    const MmsRc failed = awaitOne(work, leaving);
    // Any failure of the second attempt, a refused cartridge included, tries to bring the old
    // volume back.
    if (failed && leaving) putBack(work, old, *leaving);
    return failed;
}

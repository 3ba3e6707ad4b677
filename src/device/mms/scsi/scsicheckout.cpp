// Check-out: a volume leaves the library.
#include "device/mms/mmsrequest.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

namespace
{
// Takes one volume out of its library: compares its label if asked, moves it to a free port, tells
// people where it lies and deletes its inventory entry. scsiTakeOut runs the steps in order and
// stops at the first failure; scsiCheckoutVolume calls it inside an activity of its own, while a
// check-in that swaps calls it directly. The steps are linked by request.port, which moveToPort
// sets and where 0 stands for no port: it decides whether people are told before or after the
// entry is deleted.
struct Checkout {
    MmsCheckout& request;
    std::uint16_t home = 0;
    bool isCleaner = false;
    ScsiPorts ports{request.library};
};
} // namespace

// ---- The volume's label --------------------------------------------------------------------------------------------

static MmsRc verify(const Checkout& work)
{
    const MmsCheckout& request = work.request;
    if (!request.checksLabel || work.isCleaner) return mmsOk;
    ScsiVisit visit(request.library);
    const MmsRc failed = visit.begin(work.home, request.volume);
    // The inventory places the volume in a slot where it is not, so an audit is asked for as well.
    if (failed == mmsVolumeIsNotThere) {
        outMountMsgf(MMS_LIBVOL_MISSING, request.volume, request.library);
        outMountMsgf(MMS_LIB_AUDIT_NEEDED, request.library);
        return mmsFailed;
    }
    if (failed) return failed;
    std::string label;
    const bool isUnreadable = visit.readLabel(label) != pvrOk, isOther = !isUnreadable && label != request.volume;
    if (isUnreadable) outMountMsgf(LABEL_IO_ERROR, request.volume, visit.driveName());
    if (isOther) outMountMsgf(WRONG_VOLUME_IN_LIBRARY, label, request.volume, request.library);
    // Ends the visit before the verdict, because moveOut expects the cartridge in its home slot.
    if (const MmsRc notEnded = visit.end()) return notEnded;
    // forces excuses a label that cannot be read, but not one that names another volume.
    return isOther || (isUnreadable && !request.forces) ? mmsFailed : mmsOk;
}

// ---- Moving the volume out -----------------------------------------------------------------------------------------

// Moves the volume to a free port. mmsPortsFull: no port is free.
static MmsRc moveToPort(Checkout& work, const std::vector<Element>& ports)
{
    const std::string& library = work.request.library;
    for (const Element& port : ports) {
        if (port.isFull || !port.isAccessible) continue;
        work.ports.close();
        const int code = scsiMoveMedium(library, work.home, port.address, nullptr, true);
        if (!code) {
            work.request.port = port.address;
            return mmsOk;
        }
        // The port was filled after the elements were read, so the next one is tried; other codes
        // leave the cartridge's place in doubt and end the checkout.
        if (code == compDestinationFull) continue;
        scsiReportStuckVolume(work.request.volume, work.home, port.address);
        return mmsLibraryIoError;
    }
    return mmsPortsFull;
}

static MmsRc awaitPort(Checkout& work)
{
    OpRequest asked({.what = OpAsk::emptyPorts,
                     .deviceType = scsiMediaType(work.request.library),
                     .volume = work.request.volume,
                     .library = work.request.library,
                     .minutes = work.request.waitMinutes.value_or(mmsNoTimeLimit)});
    // The elements are read again in each round, because people empty the ports between rounds.
    // The ports are opened only after an attempt found none free, and moveToPort closes them
    // before it moves anything.
    for (;;) {
        ScsiElements elements;
        if (const MmsRc rc = elements.read(work.request.library)) return rc;
        const MmsRc rc = moveToPort(work, elements.of(ElementKind::port));
        if (rc != mmsPortsFull) return rc;
        work.ports.open();
        if (const MmsRc failed = asked.await()) return failed;
        if (asked.reply()) work.ports.close();
    }
}

static MmsRc moveOut(Checkout& work)
{
    const MmsCheckout& request = work.request;
    if (!request.removes) return mmsOk;
    work.ports.close();
    ScsiElements elements;
    if (const MmsRc rc = elements.read(request.library)) return rc;
    const std::vector<Element> ports = elements.of(ElementKind::port);
    // Success with request.port still 0 makes tellWhere send people to the home slot. The same
    // happens below when the ports are full and the request neither fails nor waits.
    if (ports.empty()) return mmsOk;
    const MmsRc rc = moveToPort(work, ports);
    // failsWhenFull is looked at before waitsForPort, so it wins if both are set.
    if (rc != mmsPortsFull || request.failsWhenFull) return rc;
    if (request.waitsForPort) return awaitPort(work);
    outMountMsgf(MMS_CHECKOUT_EE_FULL, request.library);
    return mmsOk;
}

static MmsRc forget(Checkout& work)
{
    const MmsCheckout& request = work.request;
    const MmsRc rc = mmsDeleteInvEntry(request.library, request.volume);
    // If the entry could not be deleted, a volume already in a port is moved back to its home
    // slot, so that the inventory stays true. The result is still the error of the deletion.
    if (!rc || !request.port) return rc;
    if (scsiMoveMedium(request.library, request.port, work.home))
        scsiReportStuckVolume(request.volume, request.port, work.home);
    work.request.port = 0;
    return rc;
}

// Tells people where the volume lies. With REMOVE=YES, waits for their reply.
static MmsRc tellWhere(Checkout& work)
{
    const MmsCheckout& request = work.request;
    const int at = request.port ? request.port : work.home;
    if (request.removes) work.ports.open();
    // A message is enough if the volume stays in the library, or if the caller deals with full
    // ports by waiting or failing; otherwise a person must confirm the removal.
    if (!request.removes || request.waitsForPort || request.failsWhenFull) {
        outMountMsgf(MMS_REMOVE_VOL_AT_CONVENIENCE, request.volume, at, request.library);
        return mmsOk;
    }
    OpRequest asked({.what = request.port ? OpAsk::removeFromPort : OpAsk::removeFromSlot,
                     .deviceType = scsiMediaType(request.library),
                     .volume = request.volume,
                     .library = request.library,
                     .slot = static_cast<unsigned>(at),
                     .minutes = mmsNoTimeLimit});
    // await may return without an error and without a reply, so the wait goes on until there is
    // one; an error ends it.
    while (!asked.reply())
        if (const MmsRc rc = asked.await()) return rc;
    if (!request.port) work.ports.close();
    return mmsOk;
}

MmsRc scsiCheckoutVolume(MmsCheckout& request)
{
    MmsActivity activity;
    const MmsRc rc = activity.begin(request.library, MmsWork::checkout);
    return rc ? rc : scsiTakeOut(request);
}

MmsRc scsiTakeOut(MmsCheckout& request)
{
    LibVolume row{request.library, request.volume};
    if (const MmsRc rc = mmsFindLibVolume(row)) return rc;
    Checkout work{request, scsiPlaceOf(row).home, row.status == LibVolumeStatus::cleaner};
    MmsRc rc = verify(work);
    // Cancelling is honoured here, after the label check and before the move, while the cartridge
    // lies in its home slot.
    if (!rc && tmIsUnwanted()) rc = mmsCancelled;
    if (!rc) rc = moveOut(work);
    if (!rc && !request.port) rc = tellWhere(work); // it stays in the library until people have taken it out
    if (!rc) rc = forget(work);
    // The entry is gone by now, so a failed notice must not turn the checkout into an error.
    if (!rc && request.port) (void)tellWhere(work);
    return rc;
}

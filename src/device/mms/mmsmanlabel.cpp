// LABEL LIBVOLUME for libraries that people load.
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsrequest.h"
#include "device/mms/mmsrobot.h"
#include "device/pvr.h"
#include "messages/device.h"
#include "output/outmsg.h"

namespace
{
// Labels one cartridge that people put into a borrowed drive, and then the other side if the
// medium has two. The entry point asks for the cartridge again until a label read finds one there,
// and ends the use of the drive before it asks for side B. Two results travel separately: the
// drive's code tells whether a cartridge was there, and the outcome whether labelling succeeded.
// The places passed around mostly hold references, so they must not outlive the entry point's
// locals.
struct InDrive {
    const MmsLabel& wanted;
    const PvrTypeRow& type;
    const MmsDrive& drive;
    const std::string &device, name; // of the drive
};
} // namespace

// Labels the cartridge in the drive. pvrNoVolume: there is no cartridge to label yet.
static PvrRc labelOne(const InDrive& drive, MmsRc& outcome)
{
    std::string old;
    const std::string& volume = drive.wanted.volume;
    PvrRc rc = drive.type.readLabel(drive.device, old);
    // An unreachable drive counts as an empty one, so the caller asks again.
    if (rc == pvrNoVolume || rc == pvrUnreachable) return pvrNoVolume;
    outcome = mmsMayLabel(drive.wanted, drive.drive, volume, rc, old) ? mmsOk : mmsTold;
    // A refusal also returns pvrOk, since a cartridge was there and asking again would not help.
    if (outcome) return pvrOk;
    if ((rc = drive.type.writeLabel(drive.device, volume))) outcome = mmsTold;
    if (rc == pvrInUse) outMsgf(PVR_WRITE_PROTECT_ERROR, drive.type.name, volume);
    return pvrOk;
}

// Asks people to turn the disk over, and labels side B.
static MmsRc labelSideB(const InDrive& drive)
{
    const MmsLabel& wanted = drive.wanted;
    OpRequest request({.what = OpAsk::mountSide,
                       .deviceType = drive.type.name,
                       .volume = wanted.volume,
                       .writes = true,
                       .isSideB = true,
                       .drive = drive.name,
                       .library = wanted.library,
                       .minutes = wanted.waitMinutes});
    for (;;) {
        std::string old;
        if (const MmsRc rc = request.await()) return rc;
        const PvrRc rc = drive.type.readLabel(drive.device, old);
        if (rc == pvrNoVolume || rc == pvrUnreachable) continue;
        // Side A already bears the wanted name. Reading that name while isB() is false therefore
        // means that the disk was not turned; a failed read, another name or side B goes on to the
        // permission check.
        if (rc || old != wanted.volume || drive.type.sides->isB(drive.device)) {
            if (!mmsMayLabel(wanted, drive.drive, wanted.volume, rc, old)) return mmsTold;
            return drive.type.sides->labelB(drive.device, wanted.volume) != pvrOk ? mmsTold : mmsOk;
        }
        drive.type.endUse(drive.device, true);
        outMountMsgf(OPER_WRONG_SIDE, request.number, "A", wanted.volume, drive.name);
        request.remindNow();
    }
}

MmsRc mmsLabelByHand(MmsLabel& label)
{
    MmsDrive drive;
    if (drive.borrow(label.library) != mmsOk) {
        outMsgf(MMS_NO_DRIVES_AVAILABLE, label.library);
        return mmsTold;
    }
    const PvrTypeRow* const type = drive.type();
    if (!type || !type->writeLabel) return mmsNotForType;
    OpRequest request({.what = OpAsk::mount,
                       .deviceType = type->name,
                       .volume = label.volume,
                       .writes = true,
                       .drive = mmsGetDriveName(drive.definition()),
                       .library = label.library,
                       .minutes = label.waitMinutes});
    const InDrive place{label, *type, drive, drive.device(), request.question.drive};
    MmsRc outcome = mmsOk;
    do {
        // Checked before each request, so that nobody is asked to load a drive that has failed.
        if (!drive.works()) return mmsFailed;
        if (const MmsRc rc = request.await()) return rc;
    } while (labelOne(place, outcome) == pvrNoVolume);
    // Asked before endUse(), while the disk is still in use in the drive.
    const bool hasSideB = !outcome && type->sides && type->sides->areTwo(drive.device());
    type->endUse(drive.device(), true);
    if (hasSideB) {
        outcome = labelSideB(place);
        type->endUse(drive.device(), true);
    }
    if (outcome) return outcome;
    // Reached only when each side there is has its label; a disk with two sides counts once.
    label.labelled++;
    outMountMsgf(OPER_LABEL_WRITTEN, request.number, type->name, label.volume, place.name);
    return mmsOk;
}

/*
 * Brings the optical disks of a library into a drive one after the other, to label a side that
 * lacks its label or to find out the recording format. Both entry points take the rows of the
 * inventory, drop those that do not qualify, and pass the rest to visitAll with the work as a
 * callback. visitAll keeps one activity and one ScsiVisit for the whole run, and reserves each
 * volume before its cartridge moves. The callback may use the drive only between the visit's begin
 * and end. Failures are reported as text on the output stream, not as return codes.
 */
#include "device/mms/scsi/scsidisks.h"

#include "device/mms/scsi/scsilibrary.h"
#include "device/optical/loadeddisk.h"
#include "output/stream.h"

// Loads one volume after the other into a drive, and does the work on it.
static void visitAll(OutStreamDesc* out, const std::string& library, const std::vector<LibVolume>& volumes,
                     const std::function<void(ScsiVisit& visit, const std::string& volume)>& work)
{
    MmsActivity activity;
    if (activity.begin(library, MmsWork::search) != mmsOk) return;
    // One visit serves all volumes, so a drive that was borrowed for one disk can be used again
    // for the next if it takes the medium.
    ScsiVisit visit(library, true);
    for (const LibVolume& volume : volumes) {
        const char* const name = volume.name.c_str();
        const std::uint16_t slot = scsiPlaceOf(volume).home;
        // Belongs to a single round of the loop, so no volume stays reserved while the following
        // ones are handled.
        MmsVolReservation reservation;
        if (reservation.obtain(library, volume.name, MmsVolumeUse::label) != mmsOk) {
            outPrintf(out, "Could not reserve volume %s from slot %d of library %s.  Continuing with next volume.~",
                      name, slot, library.c_str());
            // A volume that cannot be reserved concerns only itself, and the run goes on. A failed
            // move, below, ends the run.
            continue;
        }
        if (visit.begin(slot, volume.name) != mmsOk) {
            outPrintf(out, "Could not move volume %s from slot %d.~", name, slot);
            return;
        }
        work(visit, volume.name);
        // The cartridge must have left the drive before the next round loads another one.
        if (visit.end() == mmsOk) continue;
        outPrintf(out, "Could not move volume %s to slot %d.~", name, slot);
        return;
    }
}

// ---- Labels --------------------------------------------------------------------------------------------------------

namespace
{
// Only `unreadable` makes fixLabels turn the disk in search of a label, or write one. A side with
// the label of another volume is never overwritten.
enum class Label { unreadable, ofOther, expected };
}

static Label readLabel(OutStreamDesc* out, ScsiVisit& visit, const std::string& volume)
{
    std::string label;
    if (visit.readLabel(label) != pvrOk) return Label::unreadable;
    if (label == volume) return Label::expected;
    outPrintf(out, "Signature %s does not match expected volume name %s -- skipping volume.~", label.c_str(),
              volume.c_str());
    return Label::ofOther;
}

// False also for drives whose type has no sides.
static bool isSideB(const MmsDrive& drive)
{
    const PvrTypeRow* const type = drive.type();
    return type && type->sides && type->sides->isB(drive.device());
}

// Writes a label only if the other side proves which disk this is. Example: side A is unreadable,
// so the disk is turned and side B shows the expected name. isOtherSideB is then false, the disk
// is turned back, A is still unreadable, and it gets its label as side 0.
static void fixLabels(OutStreamDesc* out, ScsiVisit& visit, const std::string& volume)
{
    const char* const name = volume.c_str();
    const auto turn = [&] {
        // The use of the drive is ended before the robot takes the disk out to turn it.
        mmsEndDriveUse(visit.where(), true);
        const bool isTurned = mmsTurnVolume(visit.where()) == mmsOk;
        if (!isTurned) outPrintf(out, "Could not flip volume  %s.~", name);
        return isTurned;
    };
    Label label = readLabel(out, visit, volume);
    if (label == Label::unreadable && turn()) label = readLabel(out, visit, volume);
    if (label == Label::unreadable) outPrintf(out, "Cannot read signature of volume %s -- skipping volume.~", name);
    // If neither side has the expected label, nothing proves the identity of the disk, and it
    // stays unchanged.
    if (label != Label::expected) return;

    // Must be computed before the turn, while the side with the good label is still the one in
    // use.
    const bool isOtherSideB = !isSideB(visit.where());
    if (!turn()) return;
    label = readLabel(out, visit, volume);
    if (label == Label::expected)
        outPrintf(out, "Signature %s matches expected volume name %s on both sides -- skipping volume.~", name, name);
    // Another volume's label on this side ends the work too; readLabel has already reported it.
    if (label != Label::unreadable) return;
    const bool isWritten = mmsWriteSide(visit.where(), volume, isOtherSideB) == pvrOk;
    outPrintf(out, isWritten ? "Labeled side %d of volume %s.~" : "Could not label side %d of volume %s.~",
              int{isOtherSideB}, name);
}

void scsiFixWormLabels(OutStreamDesc* out, const std::string& library)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    if (!found) return outPrintf(out, "Library %s does not exist.~", library.c_str());
    if (found->type != LibraryType::scsi)
        return outPrintf(out, "Library %s is not a supported library type.~", library.c_str());
    std::vector<LibVolume> volumes;
    if (mmsListLibVolumes(library, volumes) != mmsOk) return outPrintf(out, "Unable to open inventory table.~");
    std::erase_if(volumes, [out](const LibVolume& one) {
        // A row without a medium code differs from both codes, so it is skipped as a tape as well.
        const bool isTape = one.mediaCode != mmsOpticalMedium && one.mediaCode != mmsWormMedium;
        if (isTape) outPrintf(out, "Skipping volume %s -- tape cartridge~", one.name.c_str());
        return isTape;
    });
    if (volumes.empty()) return outPrintf(out, "No volumes to check.~");
    visitAll(out, library, volumes,
             [out](ScsiVisit& visit, const std::string& volume) { fixLabels(out, visit, volume); });
}

// ---- Formats -------------------------------------------------------------------------------------------------------

void scsiFixOpticalInfo(OutStreamDesc* out, const std::string& library, const std::vector<std::string>& volumes,
                        const std::function<void(const std::string&, std::uint32_t)>& tell)
{
    if (volumes.empty()) return outPrintf(out, "No list of volumes passed in...Done.~");
    std::vector<LibVolume> known;
    if (mmsListLibVolumes(library, known) != mmsOk) return outPrintf(out, "Unable to open inventory table.~");
    // Names that the inventory does not know are dropped without a message. The disks are visited
    // in the order of the inventory, and a name that was passed twice is visited once.
    std::erase_if(known, [&](const LibVolume& one) {
        return std::find(volumes.begin(), volumes.end(), one.name) == volumes.end();
    });
    visitAll(out, library, known, [&tell](ScsiVisit& visit, const std::string& volume) {
        std::string label;
        // A format is told only for a disk that proves its name, so it cannot be noted for the
        // wrong volume.
        if (visit.readLabel(label) != pvrOk || label != volume) return;
        const std::shared_ptr<LoadedDisk> disk = LoadedDisk::all().in(visit.where().device());
        // Held until the end of the callback, so `tell` runs under the disk's mutex as well.
        const Locked lock(disk->mutex);
        // A format of 0 is not passed on.
        if (const std::uint32_t format = disk->medium().format) tell(volume, format);
    });
}

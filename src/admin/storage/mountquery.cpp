// QUERY MOUNT and DISMOUNT VOLUME.
#include <set>

#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "device/mms/mmsmounted.h"
#include "device/pvr.h"
#include "messages/device.h"

// By MmsUse; the second one names the drive.
static constexpr std::pair<Message<Text, Text, Text>, Message<Text, Text, Text, Text>> messages[] = {
    {OPER_MOUNTED_IN_USE, OPER_MOUNTED_DEVICE_IN_USE},
    {OPER_MOUNTED_IDLE, OPER_MOUNTED_DEVICE_IDLE},
    {OPER_MP_DISMOUNTING, OPER_MOUNTED_DEVICE_DISMOUNT}};

// Falls back to "?" when the type has no driver row, so the result can go straight into a message.
static const char* nameOf(DeviceType type)
{
    const PvrTypeRow* const row = pvrTypeOf({.type = type});
    return row ? row->name : "?";
}

// Ends at the first drive in use that holds the volume and names that drive; if no drive
// qualifies, the shorter message goes out.
static void tell(OutStreamDesc* out, const MmsMounted& one)
{
    const char *const type = nameOf(one.devClass->type), *const mode = one.writes ? "R/W" : "R/O";
    // The numeric value of MmsUse is the row index, so the table must keep the enum's order.
    const auto& [message, withDrive] = messages[static_cast<int>(one.use)];
    for (const DriveView& view : mmsListDrives(one.devClass->library))
        if (view.isInUse && view.volume == one.volume)
            return outTextf(out, withDrive, type, one.volume, mode, mmsGetDriveName(*view.drive));
    outTextf(out, message, type, one.volume, mode);
}

static AdmRc queryMount(AdmCmdDesc& cmd)
{
    std::string name = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aText(name, SIZE_MAX)})) return rc;
    const VolumeNames names(name);
    int count = 0;
    std::set<std::string> told; // a mount point can still name a volume that has become idle
    // Has side effects: a wanted name is remembered and counted, so each caller must ask once and
    // last. A volume seen in two lists is told and counted once, while two mounts with an empty
    // name count as two.
    const auto isWanted = [&](const std::string& volume) {
        const bool isOne = (name == "*" || names.fits(volume)) && (volume.empty() || told.insert(volume).second);
        if (isOne) count++;
        return isOne;
    };
    // The first list to name a volume decides its message, so the order of the three passes
    // matters.
    for (const MmsMounted& one : mmsListMounted())
        if (isWanted(one.volume)) tell(cmd.out, one);
    for (const PvrMount& mount : pvrListMounts()) {
        if (!isWanted(mount.volume)) continue;
        // A mount point without a volume can only be reported by its device class.
        if (mount.volume.empty())
            outTextf(cmd.out, OPER_MP_RESERVED, mount.devClass->name);
        else
            tell(cmd.out, {mount.devClass, mount.volume, mount.mode != PvrMode::read});
    }
    for (const LibraryPointer& library : mmsAllLibraries())
        for (const DriveView& view : mmsListDrives(library->name)) {
            // Catches a drive that is neither in use nor at rest but still names a volume. The
            // call to isWanted stands last because it counts.
            const bool isAtRest = view.state == DriveState::loaded || view.state == DriveState::empty;
            if (!view.isInUse && !isAtRest && !view.volume.empty() && isWanted(view.volume))
                outTextf(cmd.out, MMS_DISMOUNT_FAILED, nameOf(static_cast<DeviceType>(view.drive->deviceType)),
                         view.volume, mmsGetDriveName(*view.drive), library->name);
        }
    if (count == 0) return admNothingFits(cmd);
    return admTell(cmd, RC_OK, OPER_NUM_VOLS_MOUNTED, count);
}

static AdmRc dismountVolume(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    const VolumeNames names(name);
    // Tries the fitting idle volumes in turn. One that can't be dismounted is passed over, and the
    // first success ends the command.
    for (const MmsMounted& one : mmsListMounted()) {
        if (one.use != MmsUse::idle || !names.fits(one.volume) ||
            mmsDismountIdleVolume(one.devClass->library, one.volume) != mmsOk)
            continue;
        return admTell(cmd, RC_OK, OPER_CMD_ACCEPTED);
    }
    // Reached only when nothing was dismounted; a fitting mount point tells "not idle" from "not
    // found".
    for (const PvrMount& mount : pvrListMounts())
        if (names.fits(mount.volume)) return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_IDLE, mount.volume);
    return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_FOUND, name);
}

static const AdmCommands commands{{"QUERY MOUNT", queryMount}, {"DISMOUNT VOLUME", dismountVolume}};

// SHOW commands for libraries and drives. The data is copied first, so that no lock is held if the output pauses.
#include "command/names.h"
#include "command/operands.h"
#include "device/acsls/acsrequest.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsrequest.h"
#include "kernel/convert.h"
#include "output/stream.h"

static void showDrive(OutStreamDesc* out, const DriveView& view)
{
    static constexpr const char* changes[] = {"NO PENDING CHANGES", "PENDING DRIVE UPDATE CHANGES",
                                              "PENDING DRIVE DELETE CHANGES"};
    const Drive& drive = *view.drive;
    outPrintf(out, "    %s:~      Device Type = %u, model = %u,~", mmsGetDriveName(drive).c_str(), drive.deviceType,
              drive.model);
    outPrintf(out, "      Drive state: %s, Drive Descriptor state = %s,~", mmsGetDriveStateName(view.state),
              changes[static_cast<int>(view.change)]);
    outPrintf(out, "      online = %u, polled = %d, in use = %d, Session=%u, Process=%u,~", drive.isOnline,
              view.isAway(), view.isInUse, view.isInUse ? view.user.session : 0, view.isInUse ? view.user.process : 0);
    outPrintf(out, "      volume = <%s>, Serial Number: (%s)~", view.volume.c_str(), drive.serial.value_or("").c_str());
    const auto show = mmsTypeOf(drive.library).show;
    if (show) show(out, drive);
}

static void showLibrary(OutStreamDesc* out, const Library& library)
{
    const std::vector<DriveView> all = mmsListDrives(library.name);
    outPrintf(out, "~Library %s (type %s):~", library.name.c_str(), mmsTypeOf(library.type).name);
    if (library.isShared.value_or(0)) outPrintf(out, "  Library is shared.~");
    if (library.autoLabel.value_or(AutoLabel::no) != AutoLabel::no)
        outPrintf(out, "  Library is autolabeling%s.~",
                  *library.autoLabel == AutoLabel::overwrite ? " and overwriting existing" : "");
    outPrintf(out, "  Serial Number: (%s)~", library.serial.value_or("").c_str());
    outPrintf(out, "~  drive list:~");
    for (const DriveView& view : all) showDrive(out, view);
    if (all.empty()) outPrintf(out, "    *NONE*~");
}

static AdmRc showLibraries(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(name)})) return rc;
    bool isEmpty = true;
    for (const LibraryPointer& library : mmsAllLibraries()) {
        if (!name.empty() && library->name != name) continue;
        isEmpty = false;
        showLibrary(cmd.out, *library);
    }
    acsShowRequests(cmd.out);
    if (isEmpty && !name.empty()) outPrintf(cmd.out, "  Library %s was not found.~", name.c_str());
    if (isEmpty && name.empty()) outPrintf(cmd.out, "  No libraries were found.~");
    return RC_OK;
}

static AdmRc showGlobals(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    std::size_t driveCount = 0, inUse = 0;
    const std::vector<LibraryPointer> all = mmsAllLibraries();
    for (const LibraryPointer& library : all)
        for (const DriveView& view : mmsListDrives(library->name)) {
            driveCount++;
            if (view.isInUse) inUse++;
        }
    outPrintf(cmd.out, "MMS Global Variables:~  libraries=%zu, drives=%zu, in use=%zu~", all.size(), driveCount, inUse);
    return RC_OK;
}

static AdmRc showRequests(AdmCmdDesc& cmd)
{
    std::uint32_t number = 0;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(number, 0, 999)})) return rc;
    if (mmsShowOpRequests(cmd.out, static_cast<int>(number))) return RC_OK;
    if (number)
        outPrintf(cmd.out, "  Mount request %03u not found.~", number);
    else
        outPrintf(cmd.out, "  No mount requests are outstanding.~");
    return RC_OK;
}

// ---- Volumes and elements ------------------------------------------------------------------------------------------

static void showVolume(OutStreamDesc* out, const LibVolume& row)
{
    static constexpr int none = -1;
    const auto number = [](const auto& value, int otherwise) { return value ? static_cast<int>(*value) : otherwise; };
    outPrintf(out,
              "lib=%s, vol=%s, stat=%u, use=%u, mounts=%d, swap=%d, mediaDevType=%d, specMediaType=%d, medInfo=%d~",
              row.library.c_str(), row.name.c_str(), static_cast<unsigned>(row.status), row.lastUse,
              number(row.mountCount, none), number(row.swapPriority, none), number(row.deviceType, mmsAnyDevice),
              number(row.mediaType, none), number(row.mediaCode, mmsOrdinaryMedium));
    outPrintf(out, "         data=%s~        data2=%s~", strToHex(row.libraryData, "", ".").c_str(),
              strToHex(row.useData, "", ".").c_str());
}

static AdmRc showInventory(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(name)})) return rc;
    bool isEmpty = true;
    for (const LibraryPointer& library : mmsAllLibraries()) {
        std::vector<LibVolume> all;
        if ((name.empty() || library->name == name) && mmsListLibVolumes(library->name, all) == mmsOk)
            for (const LibVolume& row : all) showVolume(cmd.out, row);
        isEmpty &= all.empty();
    }
    if (isEmpty) outPrintf(cmd.out, "No inventory entries were found.~");
    return RC_OK;
}

static AdmRc showSlots(AdmCmdDesc& cmd)
{
    static constexpr const char* kinds[] = {"Element", "ImpExp", "Slot", "Drive", "Changer"};
    std::string name;
    std::vector<MmsElement> all;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    const LibraryPointer library = mmsFindLibDesc(name);
    const auto list = library ? mmsTypeOf(library->type).listElements : nullptr;
    outPrintf(cmd.out, "PVR slot information for library %s.~", name.c_str());
    if (!library) outPrintf(cmd.out, "Invalid library name %s ~", name.c_str());
    if (library && !list) outPrintf(cmd.out, "Library not SCSI.~");
    if (list && list(name, all) != mmsOk) outPrintf(cmd.out, "Library %s does not answer.~", name.c_str());
    for (const MmsElement& one : all)
        outPrintf(cmd.out, "%s, status %s, element number %u, barcode %s, barcode value <%s>, mediaT=%d~",
                  kinds[static_cast<std::size_t>(one.kind)], one.use, unsigned{one.address},
                  one.barcode.empty() ? "not present" : "present", one.barcode.c_str(),
                  one.mediaType ? static_cast<int>(*one.mediaType) : -1);
    return RC_OK;
}

static AdmRc cleanDrive(AdmCmdDesc& cmd)
{
    std::string library, drive;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(library), aPattern(drive)})) return rc;
    DriveView view;
    if (!mmsFindDriveDesc(library, drive, view)) return admNothingFits(cmd);
    mmsAskForCleaning(*view.drive);
    outPrintf(cmd.out, "  Drive %s in Library %s now needs to be Cleaned.~", drive.c_str(), library.c_str());
    return RC_OK;
}

static const AdmCommands commands{{"SHOW LIBRARY", showLibraries}, {"SHOW MMSV", showGlobals},
                                  {"SHOW REQUEST", showRequests},  {"SHOW POLL", showRequests},
                                  {"SHOW REMINDER", showRequests}, {"SHOW LIBINVENTORY", showInventory},
                                  {"SHOW SLOTS", showSlots},       {"SHOW CLEANDRIVE", cleanDrive}};

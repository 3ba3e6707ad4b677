// SHOW commands for libraries and drives. All is copied first: whoever pauses the listing holds up nobody.
#include "command/operands.h"
#include "device/acsls/acsrequest.h"
#include "device/mms/mms.h"
#include "output/stream.h"

static void showDrive(outStreamDesc* out, const DriveView& view)
{
    static constexpr const char* changes[] = {"NO PENDING CHANGES", "PENDING DRIVE UPDATE CHANGES",
                                              "PENDING DRIVE DELETE CHANGES"};
    const Drive& drive = *view.drive;
    outPrintf(out, "    %s:~      Device Type = %u, model = %u,~", MmsGetDriveName(drive).c_str(), drive.deviceType,
              drive.model);
    outPrintf(out, "      Drive state: %s, Drive Descriptor state = %s,~", MmsGetDriveStateName(view.state),
              changes[static_cast<int>(view.change)]);
    outPrintf(out, "      online = %u, in use = %d, Session=%u, Process=%u,~", drive.isOnline, view.isInUse,
              view.isInUse ? view.user.session : 0, view.isInUse ? view.user.process : 0);
    outPrintf(out, "      volume = <%s>, Serial Number: (%s)~", view.volume.c_str(), drive.serial.value_or("").c_str());
    const LibraryPointer library = MmsFindLibDesc(drive.library);
    const auto show = library ? MmsTypeOf(library->type).show : nullptr;
    if (show) show(out, drive);
}

static void showLibrary(outStreamDesc* out, const Library& library)
{
    const std::vector<DriveView> all = MmsListDrives(library.name);
    outPrintf(out, "~Library %s (type %s):~", library.name.c_str(), MmsTypeOf(library.type).name);
    if (library.isShared.value_or(0)) outPrintf(out, "  Library is shared.~");
    if (library.autoLabel.value_or(AutoLabel::no) != AutoLabel::no)
        outPrintf(out, "  Library is autolabeling%s.~",
                  *library.autoLabel == AutoLabel::overwrite ? " and overwriting existing" : "");
    outPrintf(out, "  Serial Number: (%s)~", library.serial.value_or("").c_str());
    outPrintf(out, "~  drive list:~");
    for (const DriveView& view : all) showDrive(out, view);
    if (all.empty()) outPrintf(out, "    *NONE*~");
}

static AdmRc showLibraries(admCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(name)})) return rc;
    bool isEmpty = true;
    for (const LibraryPointer& library : MmsAllLibraries()) {
        if (!name.empty() && library->name != name) continue;
        isEmpty = false;
        showLibrary(cmd.out, *library);
    }
    AcsShowRequests(cmd.out);
    if (isEmpty && !name.empty()) outPrintf(cmd.out, "  Library %s was not found.~", name.c_str());
    if (isEmpty && name.empty()) outPrintf(cmd.out, "  No libraries were found.~");
    return RC_OK;
}

static AdmRc showGlobals(admCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    std::size_t driveCount = 0, inUse = 0;
    const std::vector<LibraryPointer> all = MmsAllLibraries();
    for (const LibraryPointer& library : all)
        for (const DriveView& view : MmsListDrives(library->name)) {
            driveCount++;
            if (view.isInUse) inUse++;
        }
    outPrintf(cmd.out, "MMS Global Variables:~  libraries=%zu, drives=%zu, in use=%zu~", all.size(), driveCount, inUse);
    return RC_OK;
}

static constexpr AdmCommandRow rows[] = {{"SHOW LIBRARY", showLibraries}, {"SHOW MMSV", showGlobals}};
static const bool areRegistered = (admRegisterCommands(rows), true);

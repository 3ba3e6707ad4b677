// SHOW commands for device classes and mount points.
#include "admin/show.h"
#include "device/pvr.h"
#include "kernel/strings.h"
#include "output/stream.h"
#include "platform/clock.h"

// Prints device classes, mount points and PVR totals as text to the stream of a SHOW command. The
// handlers in the table at the end take fresh lists from the PVR calls and keep nothing between
// commands. showClasses hands a class to showClass, which gets its mount figures from countMounts,
// and showMounts hands a mount to showMount. A mount with an empty volume name counts as reserved
// in both places, so that test has to stay the same in countMounts and showMount.
static const char* typeName(const DevClass& one)
{
    const PvrTypeRow* const type = pvrTypeOf(one);
    return type ? type->name : "";
}

// ---- Device classes ------------------------------------------------------------------------------------------------

namespace
{
struct MountCounts {
    int all = 0, open = 0, waiting = 0;
};
} // namespace

// Mounts are matched by class id, but waiters by class name, since a waiter carries the name. With
// three mounts of the class, two of them with a volume, showClass prints mpAlloc=3, mpReserved=1,
// mpOpen=2.
static MountCounts countMounts(const DevClass& one)
{
    MountCounts counts;
    for (const PvrMount& mount : pvrListMounts()) {
        if (mount.devClass->id != one.id) continue;
        counts.all++;
        if (!mount.volume.empty()) counts.open++;
    }
    for (const PvrWaiter& waiter : pvrListWaiters())
        if (waiter.className == one.name) counts.waiting++;
    return counts;
}

static void showClass(OutStreamDesc* out, const DevClass& one)
{
    const MountCounts counts = countMounts(one);
    outPrintf(out, "~Device Class %s (%u):~", one.name.c_str(), one.id);
    outPrintf(out, "  mpAlloc=%d, mpReserved=%d, mpOpen=%d, waiting=%d,~", counts.all, counts.all - counts.open,
              counts.open, counts.waiting);
    outPrintf(out, "  capacity=%llu,~", static_cast<unsigned long long>(one.capacity));
    outPrintf(out, "  mountRet=%u, mountLimit=%u, mountWait=%u,~", one.mountRetentionMinutes, one.mountLimit,
              one.mountWaitMinutes);
    outPrintf(out, "  devType=%s, library=<%s>, shared=%d,~", typeName(one), one.library.c_str(), one.isShared);
    outPrintf(out, "  dir=<%s>~", strJoin(one.directories, ",").c_str());
}

static void showClasses(OutStreamDesc* out)
{
    bool isEmpty = true;
    for (const DevClassPointer& one : pvrAllDevClasses()) {
        // Classes of type none are skipped before isEmpty is cleared, so a server with nothing
        // else still gets the closing message.
        if (one->type == DeviceType::none) continue;
        isEmpty = false;
        showClass(out, *one);
    }
    if (isEmpty) outPrintf(out, "No PVR device classes are defined.~");
}

// ---- Mount points --------------------------------------------------------------------------------------------------

static void showMount(OutStreamDesc* out, int index, const PvrMount& mount)
{
    const bool isOpen = !mount.volume.empty();
    // Held at zero or above, so a start time ahead of the clock prints 00:00:00.
    const auto seconds = static_cast<int>(std::max<std::int64_t>(clockSeconds() - mount.since, 0));
    outPrintf(out, "~Mount Point %d in device class %s:~", index, mount.devClass->name.c_str());
    // 3725 seconds print as 01:02:05. The hours are not wrapped into days: 90000 seconds give
    // 25:00:00.
    outPrintf(out, "  status=%s, Session=%u, Process=%u, elapsed time=%.2d:%.2d:%.2d~", isOpen ? "Open" : "Reserved",
              mount.user.session, mount.user.process, seconds / 3600, seconds / 60 % 60, seconds % 60);
    if (isOpen)
        outPrintf(out, "  mode=%s, volName=<%s>~", mount.mode == PvrMode::read ? "R/O" : "R/W", mount.volume.c_str());
}

static void showMounts(OutStreamDesc* out)
{
    int index = 0;
    for (const PvrMount& mount : pvrListMounts()) showMount(out, index++, mount);
    // The running index doubles as the number of mounts printed.
    if (index == 0) outPrintf(out, "No mount points are allocated.~");
}

// The class total also counts classes of type none, so it can exceed the number that SHOW DEVCLASS
// lists.
static void showVariables(OutStreamDesc* out)
{
    outPrintf(out, "PVR Global Variables:~  device classes=%zu, mount points=%zu, waiting=%zu~",
              pvrAllDevClasses().size(), pvrListMounts().size(), pvrListWaiters().size());
    for (const PvrWaiter& waiter : pvrListWaiters())
        outPrintf(out, "  Session=%u, Process=%u waits for device class %s~", waiter.user.session, waiter.user.process,
                  waiter.className.c_str());
}

static const AdmCommands commands{
    {"SHOW DEVCLASS", show<showClasses>}, {"SHOW MP", show<showMounts>}, {"SHOW PVRV", show<showVariables>}};

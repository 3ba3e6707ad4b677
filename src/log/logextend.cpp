// Extends the log: the volume grows, new segments are formatted in the background, and then the restart record gets the
// new size. If the server ends earlier, its next start gives the space back.
#include <memory>

#include "kernel/atend.h"
#include "kernel/check.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"

// logExtend enters the larger newCapacity in the restart record, grows the volume and starts a
// background process, in which extend formats the added slots, commits the volume change and
// enters the new capacity. Until then newCapacity above capacity marks the extension as
// unfinished, and a failure or cancellation takes volume and record back to the old size.
// LOGV->resizing, set under the mutex, keeps a second change of size out. After an interruption,
// logRecoverExtend compares the record with the volume and undoes the extension.
LogSizeRc logBeginResize()
{
    if (LOGV->resizing) return logSizeBusy;
    const LogRestart& restart = LOGV->restart;
    const std::uint32_t onVolume = lvmGetAllocatedPages(lvLog) / logSegmentPages;
    if (restart.capacity != restart.newCapacity || restart.capacity != onVolume) {
        outDiagf(HERE, "The recovery log has %u segments and was to get %u, but its volumes have %u.", restart.capacity,
                 restart.newCapacity, onVolume);
        return logSizeInternal;
    }
    LOGV->resizing = true;
    return logSizeOk;
}

// Takes the mutex itself. logExtend already holds it when it refuses a size, so it clears resizing
// directly instead.
void logEndResize()
{
    const Locked lock(LOGV->mutex);
    if (LOGV->restart.newCapacity != LOGV->restart.capacity)
        logChangeRestart([](LogRestart& restart) { restart.newCapacity = restart.capacity; });
    LOGV->resizing = false;
}

namespace
{
struct ExtendStatus : ProcStatus {
    ExtendStatus(std::uint32_t oldCapacity, std::uint32_t newCapacity)
        : oldCapacity(oldCapacity), newCapacity(newCapacity)
    {
        countsBytes = true;
    }
    std::string text() override
    {
        return outGetMsgText(LOG_EXTEND_STATUS, formatted.load(), newCapacity - oldCapacity);
    }

    const std::uint32_t oldCapacity, newCapacity; // in segments
    std::atomic<std::uint32_t> formatted{0};
};
} // namespace

static void giveSpaceBack(std::uint32_t oldCapacity)
{
    // The volume shrinks before the record forgets the new size. If the server ends in between,
    // logRecoverExtend finds the old size on the volume and only corrects the record. In the other
    // order, the volume would stay too large and logBeginResize would refuse further changes.
    if (const LvmRc rc = lvmAbortExtend(lvLog, oldCapacity / logPartitionSegments)) {
        outDiagf(HERE, "Error %d from lvmAbortExtend.", rc);
        pkException("LOGEXT112");
    }
    logEndResize();
}

static LogSizeRc growVolume(std::uint32_t newCapacity)
{
    {
        const Locked lock(LOGV->mutex);
        // Entered before the volume grows, so that the next start can recognise a volume with the
        // larger size.
        logChangeRestart([=](LogRestart& restart) { restart.newCapacity = newCapacity; });
    }
    (void)POINT("log.extend.beforeVolume");
    const LvmRc rc = lvmResize(lvLog, newCapacity / logPartitionSegments);
    if (rc == lvmOk) return logSizeOk;
    logEndResize();
    if (rc == lvmNoSpace) return logSizeNoRoom;
    if (lvmIsBusy(rc)) return logSizeBusy;
    outDiagf(HERE, "Error %d from lvmResize.", rc);
    return logSizeInternal;
}

static bool formatSegments(ExtendStatus& status)
{
    for (std::uint32_t slot = status.oldCapacity; slot < status.newCapacity; slot++) {
        if (status.isCancelled()) {
            outTextLogf(procListener(), LOG_EXTEND_CANCELLED);
            return false;
        }
        // A cancellation is noticed only between segments. Slot n begins at page n *
        // logSegmentPages.
        if (POINT("log.extend.format") || logFormatPages(slot * logSegmentPages, logSegmentPages) != 0) return false;
        status.bytes += std::uint64_t{logSegmentPages} * lvmPageSize;
        if (++status.formatted % 64 == 0)
            outTextLogf(procListener(), LOG_EXTEND_PROGRESS, status.formatted.load(),
                        status.newCapacity - status.oldCapacity);
    }
    return true;
}

// Begins to use the new segments. The restart record must have them first.
static void useSegments(std::uint32_t newCapacity)
{
    (void)POINT("log.extend.beforeRestartRecord");
    const Locked lock(LOGV->mutex);
    logChangeRestart([=](LogRestart& restart) {
        restart.capacity = newCapacity;
        restart.resizeDate = static_cast<std::uint32_t>(clockSeconds());
    });
    // Must come before the resize, as it needs the old number of slots: from 16 to 24 slots,
    // emptySlots grows by 8.
    LOGV->emptySlots += newCapacity - static_cast<std::uint32_t>(LOGV->slots.size());
    LOGV->slots.resize(newCapacity);
    LOGV->maxPagesUsed = LOGV->pagesInUse;
    LOGV->resizing = false;
}

static bool extend(ExtendStatus& status)
{
    bool isComplete = false;
    // Covers each early return below, so formatSegments need not undo anything itself.
    const AtEnd end([&] {
        if (!isComplete) giveSpaceBack(status.oldCapacity);
    });
    if (!formatSegments(status)) return false;
    if (const LvmRc rc = lvmCommitExtend(lvLog)) {
        outDiagf(HERE, "Error %d from lvmCommitExtend.", rc);
        return false;
    }
    // From here the space is not given back by this process, since useSegments is about to count
    // on it.
    isComplete = true;
    useSegments(status.newCapacity);
    outTextLogf(procListener(), ADM_LOG_EXTENDED);
    return true;
}

LogSizeRc logExtend(std::uint32_t megabytes, ProcessNumber& process, OutStreamDesc* waits)
{
    process = 0;
    std::uint32_t oldCapacity, newCapacity;
    {
        const Locked lock(LOGV->mutex);
        if (const LogSizeRc rc = logBeginResize()) return rc;
        oldCapacity = LOGV->restart.capacity;
        // Rounds up to whole partitions, one segment per megabyte. If a partition had 8 segments,
        // 10 megabytes would become 2 partitions, or 16 segments.
        const std::uint64_t partitions = (std::uint64_t{megabytes} + logPartitionSegments - 1) / logPartitionSegments;
        const std::uint64_t wanted = oldCapacity + partitions * logPartitionSegments;
        // A request for 0 megabytes also ends here, since wanted then equals oldCapacity.
        if (wanted == oldCapacity || wanted > lvmGetDefinedPages(lvLog) / logSegmentPages) {
            LOGV->resizing = false;
            return logSizeNoRoom;
        }
        newCapacity = static_cast<std::uint32_t>(wanted);
    }
    if (const LogSizeRc rc = growVolume(newCapacity)) return rc;
    // Shared with the work, which can still run after logExtend has returned.
    const auto status = std::make_shared<ExtendStatus>(oldCapacity, newCapacity);
    const auto work = [=](ProcStatus&) { return extend(*status); };
    const ProcRc rc = procBeginProcess("Extend Log", status, work, &process, waits);
    // Without a thread extend never runs, so its cleanup has to happen here.
    if (rc == procNoThread) {
        giveSpaceBack(oldCapacity);
        return logSizeNoThread;
    }
    return rc ? logSizeInternal : logSizeOk;
}

// With a stream, logExtend returns after the extension is complete.
LogSizeRc logExtendAndWait(std::uint32_t megabytes)
{
    const OutStream stream = outOpenStream({}, catchNothing, StreamType::command);
    outCancelStream(*stream);
    ProcessNumber process;
    const LogSizeRc rc = logExtend(megabytes, process, stream.get());
    outCloseStream(stream);
    return rc;
}

// ---- After an interruption -----------------------------------------------------------------------------------------

int logRecoverExtend()
{
    LogRestart& restart = LOGV->restart;
    const std::uint32_t onVolume = lvmGetAllocatedPages(lvLog) / logSegmentPages;
    TRACE(LOGRESIZE, "Undoing an extension from %u to %u segments, the volumes have %u.\n", restart.capacity,
          restart.newCapacity, onVolume);
    // With a capacity of 16 and a newCapacity of 24, a volume of 16 needs only the record
    // corrected, one of 24 is cut first, and one of 20 stops the start.
    if (onVolume != restart.capacity && onVolume != restart.newCapacity) {
        outDiagf(HERE, "The recovery log's volumes have %u segments, not %u or %u.", onVolume, restart.capacity,
                 restart.newCapacity);
        return -1;
    }
    if (onVolume != restart.capacity && logCutVolume(restart.capacity) != 0) return -1;
    restart.newCapacity = restart.capacity;
    logWriteRestart(restart);
    return 0;
}

// Reduces the log: segments move one by one out of the slots behind the new end, and then the volume is cut. While a
// segment has two copies, the restart record says which is valid.
#include <algorithm>
#include <memory>

#include "kernel/check.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"

// Shrinks the log to fewer segments, and finishes or drops a reduce that was interrupted.
// logReduce reserves slots, begins the reduce of the volume and notes the new capacity in the
// restart record; reduce then runs moveSegments and commit, or giveUp when either fails. Each move
// is bracketed by phases in the restart record: during moveCopies the target slot is invalid, from
// moveDone on the source slot. logRecoverReduce decides by that phase and the volume's actual
// size. LOGV->mutex guards the slots but is released while a segment's pages are copied.
enum MovePhase : std::uint32_t { moveNone = 0, moveCopies = 1, moveDone = 2 }; // fixed: stored in the restart record
static constexpr std::uint32_t fewestSegments = 4;

namespace
{
struct ReduceStatus : ProcStatus {
    explicit ReduceStatus(std::uint32_t toMove) : toMove(toMove) { countsBytes = true; }
    std::string text() override { return outGetMsgText(LOG_REDUCE_STATUS, moved.load(), toMove); }

    const std::uint32_t toMove; // in segments
    std::atomic<std::uint32_t> moved{0};
};
} // namespace

// ---- Slots during a reduce. Under the mutex. -----------------------------------------------------------------------

// Reserves the empty slots behind the new end, and a slot before the new end for each segment that must move. Returns
// the number of these segments.
static std::uint32_t holdBackSlots(std::uint32_t newCapacity)
{
    std::vector<LogSlot>& slots = LOGV->slots;
    LOGV->remainingSlots = newCapacity;
    const auto holdBack = [](LogSlot& slot) {
        slot.state = LogSlotState::reserved;
        LOGV->emptySlots--;
    };
    std::uint32_t toMove = 0;
    for (std::size_t i = newCapacity; i < slots.size(); i++) {
        if (slots[i].state == LogSlotState::empty)
            holdBack(slots[i]);
        else
            toMove++;
    }
    // The loop has no bound of its own and relies on logReduce, which has checked logHasRoom under
    // the same hold of the mutex. With ten slots and a new capacity of 8, slot 8 in use and slot 9
    // empty, it reserves the first empty slot before 8, while slot 9 is reserved above.
    for (std::uint32_t i = 0, found = 0; found < toMove; i++) {
        if (slots[i].state != LogSlotState::empty) continue;
        holdBack(slots[i]);
        found++;
    }
    return toMove;
}

static void releaseSlots()
{
    LOGV->remainingSlots = ~0u;
    for (LogSlot& slot : LOGV->slots) {
        // After a commit this frees targets that went unused because their segment was truncated;
        // after giveUp also the slots behind the new end.
        if (slot.state != LogSlotState::reserved) continue;
        slot = {};
        LOGV->emptySlots++;
    }
}

static void giveUp()
{
    // The volume drops the reduce before the slots behind the new end can be used again.
    lvmAbortReduce(lvLog);
    {
        const Locked lock(LOGV->mutex);
        releaseSlots();
    }
    logEndResize();
}

// ---- Moving segments -----------------------------------------------------------------------------------------------

static void setMove(MovePhase phase, int source = -1, int target = -1)
{
    logChangeRestart([=](LogRestart& restart) {
        restart.movePhase = phase;
        restart.sourceSlot = source;
        restart.targetSlot = target;
    });
}

static void clearFirstPage(int slot)
{
    if (logFormatPages(static_cast<std::uint32_t>(slot) * logSegmentPages, 1) != 0) pkException("LOGRDU263");
}

// The number of pages of a segment that have records on the volume.
static std::uint32_t pagesOnVolume(LogLsn base)
{
    const LogLsn end = logEndOnVolume();
    // Gives at least one page and keeps the subtraction below from wrapping. An end just behind
    // the second page's header still gives 1, one byte further gives 2.
    if (end <= base + logPageHeader) return 1;
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>((end - base - logPageHeader + lvmPageSize - 1) / lvmPageSize, logSegmentPages));
}

static bool copyPages(int source, int target, std::uint32_t count, const ProcStatus& status)
{
    const std::vector<PagePointer> buffers = logNewPages(lvmMaxBatch);
    const auto from = static_cast<std::uint32_t>(source) * logSegmentPages;
    const auto to = static_cast<std::uint32_t>(target) * logSegmentPages;
    for (std::uint32_t done = 0; done < count && !status.isCancelled();) {
        std::vector<LvmPage> pages;
        for (; done < count && pages.size() < buffers.size(); done++)
            pages.push_back({from + done, buffers[pages.size()].get()});
        LvmRc rc = POINT("log.reduce.copy") ? lvmReadFailed : lvmBatchRead(lvLog, pages);
        for (LvmPage& page : pages) {
            page.page += to - from;
            lvmToggleStamp(page.buffer); // the write changes the stamp back, as the page in memory expects
        }
        if (rc == lvmOk) rc = lvmBatchWrite(lvLog, pages);
        if (rc == lvmOk) continue;
        outDiagf(HERE, "Error %d moving a segment of the recovery log.", rc);
        return false;
    }
    // A cancel after the last batch still counts. Pages that were not copied are formatted, so
    // that the target does not keep what the slot held before.
    return !status.isCancelled() &&
           (count == logSegmentPages || logFormatPages(to + count, logSegmentPages - count) == 0);
}

// Moves a segment to a reserved slot. False: cancelled or failed.
static bool moveSegment(int source, const ProcStatus& status) REQUIRES(LOGV->mutex)
{
    std::vector<LogSlot>& slots = LOGV->slots;
    const auto isReserved = [](const LogSlot& slot) { return slot.state == LogSlotState::reserved; };
    // Reserved slots before the new end come first in the list, so they are found ahead of those
    // behind it.
    const int target = static_cast<int>(std::find_if(slots.begin(), slots.end(), isReserved) - slots.begin());
    {
        // Waits for readers with the shared latch, since they use the segment's old slot without
        // the mutex, and holds new ones off until the table names the target.
        const LatchHeld latch(LOGV->segmentLatch, latchExclusive, LOGV->mutex, HERE);
        if (slots[source].state != LogSlotState::inUse) return true; // the segment was truncated meanwhile
        KORB_CHECK(target < static_cast<int>(LOGV->remainingSlots), "LOGRDU201");
        // Noted before the first write to the target, so that a restart knows the copy there is
        // unfinished.
        setMove(moveCopies, source, target);
        const std::uint32_t count = pagesOnVolume(slots[source].base);
        bool isCopied;
        {
            const Unlocked unlocked(LOGV->mutex);
            isCopied = copyPages(source, target, count, status);
            (void)POINT("log.reduce.copied");
            // Cleared before the phase goes back to moveNone; otherwise an interruption between
            // the two could leave a second copy that the restart record does not mention.
            if (!isCopied) clearFirstPage(target);
        }
        if (!isCopied) {
            setMove(moveNone);
            return false;
        }
        setMove(moveDone, source, target);
        slots[target] = slots[source];
        // Reserved, not empty, so that no new segment is put behind the new end.
        slots[source] = {0, LogSlotState::reserved};
    }
    {
        const Unlocked unlocked(LOGV->mutex);
        (void)POINT("log.reduce.beforeClear");
        clearFirstPage(source);
    }
    setMove(moveNone);
    return true;
}

static bool moveSegments(ReduceStatus& status)
{
    const Locked lock(LOGV->mutex);
    for (std::size_t slot = LOGV->remainingSlots; slot < LOGV->slots.size(); slot++) {
        if (LOGV->slots[slot].state != LogSlotState::inUse) continue;
        if (status.isCancelled() || !moveSegment(static_cast<int>(slot), status)) return false;
        status.bytes += std::uint64_t{logSegmentPages} * lvmPageSize;
        if (++status.moved % 64 != 0) continue;
        const Unlocked unlocked(LOGV->mutex);
        outMsgf(LOG_REDUCE_PROGRESS, status.moved.load(), status.toMove);
    }
    return true;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static bool commit()
{
    const std::uint32_t newCapacity = LOGV->remainingSlots;
    // The volume is cut before the restart record gets the new capacity. After an interruption in
    // between, logRecoverReduce sees the smaller volume and brings the record up to date.
    if (const LvmRc rc = lvmCommitReduce(lvLog, newCapacity / logPartitionSegments)) {
        outDiagf(HERE, "Error %d from lvmCommitReduce.", rc);
        return false;
    }
    (void)POINT("log.reduce.beforeRestartRecord");
    const Locked lock(LOGV->mutex);
    LOGV->slots.resize(newCapacity);
    // Runs after the resize, so slots that were cut off are not counted as empty.
    releaseSlots();
    LOGV->maxPagesUsed = LOGV->pagesInUse;
    logChangeRestart([=](LogRestart& restart) {
        restart.capacity = newCapacity;
        restart.resizeDate = static_cast<std::uint32_t>(clockSeconds());
    });
    LOGV->resizing = false;
    return true;
}

static bool reduce(ReduceStatus& status)
{
    if (moveSegments(status) && commit()) {
        outMsgf(ADM_LOG_REDUCED);
        return true;
    }
    if (status.isCancelled()) outMsgf(LOG_REDUCE_CANCELLED);
    giveUp();
    return false;
}

static LogSizeRc beginVolume(std::uint32_t newCapacity)
{
    const LvmRc rc = lvmBeginReduce(lvLog, newCapacity / logPartitionSegments);
    if (rc == lvmOk) return logSizeOk;
    {
        const Locked lock(LOGV->mutex);
        // The volume has not begun a reduce that giveUp could abort, so just the slots and the
        // flag are put back.
        releaseSlots();
        LOGV->resizing = false;
    }
    if (lvmIsBusy(rc)) return logSizeBusy;
    outDiagf(HERE, "Error %d from lvmBeginReduce.", rc);
    return logSizeInternal;
}

LogSizeRc logReduce(std::uint32_t megabytes, ProcessNumber& process)
{
    process = 0;
    // A megabyte counts as one segment, and the number is rounded up to whole partitions: with 8
    // segments in each, 10 would become 16.
    const std::uint32_t fewer = (megabytes + logPartitionSegments - 1) / logPartitionSegments * logPartitionSegments;
    std::uint32_t newCapacity, toMove;
    {
        const Locked lock(LOGV->mutex);
        if (const LogSizeRc rc = logBeginResize()) return rc;
        // At least fewestSegments must remain: with a capacity of 64, 60 fewer passes this test
        // and 61 does not. The check and the reservation below share one hold of the mutex, so the
        // room found here is still there.
        if (fewer == 0 || fewer + fewestSegments > LOGV->restart.capacity || !logHasRoom(LOGV->pagesReserved, fewer)) {
            LOGV->resizing = false;
            return logSizeCannotReduce;
        }
        newCapacity = LOGV->restart.capacity - fewer;
        toMove = holdBackSlots(newCapacity);
    }
    if (const LogSizeRc rc = beginVolume(newCapacity)) return rc;
    {
        const Locked lock(LOGV->mutex);
        // Stored before the first segment moves, as logRecoverReduce compares the volume's size
        // with it.
        logChangeRestart([=](LogRestart& restart) { restart.newCapacity = newCapacity; });
    }
    const auto status = std::make_shared<ReduceStatus>(toMove);
    // With nothing to move, the caller's own thread does the cut and process stays 0.
    if (toMove == 0) return reduce(*status) ? logSizeOk : logSizeInternal;
    const auto work = [=](ProcStatus&) { return reduce(*status); };
    if (procBeginProcess("Reduce Log", status, work, &process) == procOk) return logSizeOk;
    giveUp();
    return logSizeNoThread;
}

// ---- After an interruption -----------------------------------------------------------------------------------------

int logCutVolume(std::uint32_t segments)
{
    LvmRc rc = lvmBeginReduce(lvLog, segments / logPartitionSegments);
    if (rc == lvmOk) rc = lvmCommitReduce(lvLog, segments / logPartitionSegments);
    if (rc == lvmOk) return 0;
    outDiagf(HERE, "Error %d cutting the recovery log's volumes to %u segments.", rc, segments);
    return -1;
}

// When a segment has two slots, clears the invalid one.
static void settleMove(LogRestart& restart)
{
    if (restart.movePhase == moveNone) return;
    TRACE(LOGRESIZE, "A segment was being moved from slot %d to %d, phase %u.\n", restart.sourceSlot,
          restart.targetSlot, restart.movePhase);
    // Clearing comes before the record is rewritten: if this is interrupted, the next start finds
    // the phase again and repeats it.
    clearFirstPage(restart.movePhase == moveCopies ? restart.targetSlot : restart.sourceSlot);
    restart.movePhase = moveNone;
    restart.sourceSlot = restart.targetSlot = -1;
    logWriteRestart(restart);
}

int logRecoverReduce()
{
    LogRestart& restart = LOGV->restart;
    const std::uint32_t onVolume = lvmGetAllocatedPages(lvLog) / logSegmentPages;
    if (onVolume != restart.capacity && onVolume != restart.newCapacity) {
        outDiagf(HERE, "The recovery log's volumes have %u segments, not %u or %u.", onVolume, restart.capacity,
                 restart.newCapacity);
        return -1;
    }
    settleMove(restart);
    const bool isCut = onVolume == restart.newCapacity;
    // Segments still lie behind the new end, so the reduce is dropped. With a capacity of 64 and a
    // new one of 48, a volume of 64 stays as it is if slots 48 to 63 hold a segment, and is cut
    // otherwise. A volume of 48 just needs its record brought up to date.
    if (!isCut && logHoldsSegment(restart.newCapacity, restart.capacity)) {
        restart.newCapacity = restart.capacity;
        logWriteRestart(restart);
        return 0;
    }
    if (!isCut && logCutVolume(restart.newCapacity) != 0) return -1;
    restart.capacity = restart.newCapacity;
    restart.resizeDate = static_cast<std::uint32_t>(clockSeconds());
    logWriteRestart(restart);
    outMsgf(ADM_LOG_REDUCED);
    return 0;
}

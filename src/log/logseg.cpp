// Segments: each megabyte of the log has a slot on the volume. A slot is reused only after the new truncation point is
// on the volumes.
#include <algorithm>

#include "kernel/check.h"
#include "kernel/pipeline.h"
#include "log/log_private.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Keeps the table that maps each megabyte segment of the log to a slot on the log volume. At the
// start, logLoadSegTable rebuilds it from the first pages of the slots, read in groups by a
// pipeline. Later the writing of pages looks a segment up and assigns an empty slot when it has
// none, and logTruncate gives slots back. The table, the counts and the restart record are shared
// in LOGV under its mutex. The restart record must reach the volume before a slot is freed.
std::uint32_t logVolumePage(int slot, LogLsn lsn)
{
    return static_cast<std::uint32_t>(slot) * logSegmentPages + (logPageNumber(lsn) & (logSegmentPages - 1));
}

std::vector<PagePointer> logNewPages(std::size_t count)
{
    std::vector<PagePointer> pages(count);
    for (PagePointer& page : pages) page = pkNewPage();
    return pages;
}

// The caller holds the mutex, but it is released during the write, so whatever the caller read
// before may be outdated afterwards. The latch is held until the write has ended, so that records
// reach the volume in the order of their changes.
void logChangeRestart(const std::function<void(LogRestart&)>& change) NO_THREAD_SAFETY_ANALYSIS
{
    const LatchHeld latch(LOGV->restartLatch, latchExclusive, LOGV->mutex, HERE);
    change(LOGV->restart);
    // The copy lets the write go on without the mutex.
    const LogRestart record = LOGV->restart;
    const Unlocked unlocked(LOGV->mutex);
    logWriteRestart(record);
}

// ---- The table -----------------------------------------------------------------------------------------------------

int logFindSegment(LogLsn lsn)
{
    const std::vector<LogSlot>& slots = LOGV->slots;
    const auto holdsIt = [base = logSegBaseLsn(lsn)](const LogSlot& slot) {
        return slot.base == base && slot.state == LogSlotState::inUse;
    };
    // A hint remembers where a segment with this remainder was last found. It may be outdated, so
    // its range, base and state are checked before use, and a miss falls back to the full search.
    int& hint = LOGV->foundSlots[logSegmentOf(lsn) % LOGV->foundSlots.size()];
    if (static_cast<std::size_t>(hint) < slots.size() && holdsIt(slots[hint])) return hint;
    const auto found = std::find_if(slots.begin(), slots.end(), holdsIt);
    return found == slots.end() ? -1 : hint = static_cast<int>(found - slots.begin());
}

// Takes the first empty slot; reserved ones are passed over. With no empty slot it raises an
// exception, which ends the server when it comes from writePages.
int logAssignSegment(LogLsn lsn)
{
    std::vector<LogSlot>& slots = LOGV->slots;
    const auto found =
        std::find_if(slots.begin(), slots.end(), [](const LogSlot& slot) { return slot.state == LogSlotState::empty; });
    if (found == slots.end()) {
        outDiagf(HERE, "The recovery log has no empty segment left for LSN %s.", logLsnToString(lsn).c_str());
        pkException("LOGSEG871");
    }
    *found = {logSegBaseLsn(lsn), LogSlotState::inUse};
    LOGV->emptySlots--;
    LOGV->newestSegment = std::max(LOGV->newestSegment, logSegmentOf(lsn));
    TRACE(LOGSEG, "Segment %llu has slot %d, %u are empty.\n", static_cast<unsigned long long>(logSegmentOf(lsn)),
          static_cast<int>(found - slots.begin()), LOGV->emptySlots);
    return static_cast<int>(found - slots.begin());
}

// The head can be in segments that have no slot yet, since slots are assigned only when pages are
// written. With the head in segment 12, the newest assigned segment 10 and 5 empty slots, 3 are
// left. The minimum keeps the result from wrapping below 0.
std::uint32_t logEmptySlots()
{
    const std::uint64_t head = logSegmentOf(LOGV->head.lsn);
    const std::uint64_t waiting = head > LOGV->newestSegment ? head - LOGV->newestSegment : 0;
    return static_cast<std::uint32_t>(LOGV->emptySlots - std::min<std::uint64_t>(waiting, LOGV->emptySlots));
}

LogLsn logEndOnVolume() { return std::max(LOGV->writtenLsn, LOGV->stableLsn.load()); }

// Counts from the start of the oldest kept segment, not from truncLsn. The 1 stands for the head
// page.
void logCountPages()
{
    LOGV->pagesInUse = logPagesBetween(LOGV->head.lsn, LOGV->restart.truncBase) + LOGV->pagesReserved + 1;
    LOGV->maxPagesUsed = std::max(LOGV->maxPagesUsed, LOGV->pagesInUse);
}

// ---- Loading -------------------------------------------------------------------------------------------------------

// The segment in a slot whose first page cannot be read.
static LogLsn baseOfDamaged(std::uint32_t slot)
{
    const std::uint32_t first = slot * logSegmentPages;
    // A copy of the first page counts only if its LSN is the start of a segment and it can be
    // salvaged for that LSN.
    for (LvmImage& image : lvmReadImages(lvLog, first)) {
        LogPage page(image.bytes);
        const LogLsn base = logPageLsn(page.pageLsn());
        if (base == logSegBaseLsn(base) && page.salvage(base)) return base;
    }
    const PagePointer next = pkNewPage();
    // Otherwise the first readable later page decides. Page i of the slot must also be page i of
    // its segment, else the slot is taken to hold none.
    for (std::uint32_t i = 1; i < logSegmentPages; i++) {
        if (lvmReadPage(lvLog, first + i, next.get()) != lvmOk) continue;
        const LogLsn lsn = LogPage(next.get()).pageLsn();
        return logPageNumber(lsn) % logSegmentPages == i ? logSegBaseLsn(lsn) : 0;
    }
    return 0;
}

namespace
{
struct Slots { // slots whose first pages are read together
    const std::vector<PagePointer> buffers = logNewPages(8);
    // The range excludes `end` and spans at most as many slots as there are buffers.
    std::uint32_t from = 0, end = 0;
    std::vector<LogLsn> bases;
    std::vector<bool> damaged;
};
} // namespace

static void readFirstPages(Slots& slots)
{
    std::vector<LvmPage> pages;
    for (std::uint32_t slot = slots.from; slot < slots.end; slot++)
        pages.push_back({slot * logSegmentPages, slots.buffers[pages.size()].get()});
    // If the batch fails, each page is read again alone, so that one bad page does not make its
    // neighbours count as damaged.
    const bool areGood = lvmBatchRead(lvLog, pages) == lvmOk;
    slots.bases.clear();
    slots.damaged.clear();
    for (const LvmPage& page : pages) {
        const bool isGood = areGood || lvmReadPage(lvLog, page.page, page.buffer) == lvmOk;
        slots.bases.push_back(isGood ? logSegBaseLsn(LogPage(page.buffer).pageLsn())
                                     : baseOfDamaged(page.page / logSegmentPages));
        slots.damaged.push_back(!isGood);
    }
}

// The segments in these slots, by their first pages; 0: none.
static std::vector<LogLsn> readBases(std::uint32_t firstSlot, std::uint32_t endSlot, std::vector<bool>* damaged)
{
    std::vector<LogLsn> bases;
    const auto take = [&](const Slots& slots) {
        bases.insert(bases.end(), slots.bases.begin(), slots.bases.end());
        if (damaged) damaged->insert(damaged->end(), slots.damaged.begin(), slots.damaged.end());
    };
    Pipeline<Slots> line("LogReadSlots", 8, 16, readFirstPages);
    // An object from next() may carry the results of an earlier read, so they are taken before it
    // is refilled; a new one adds nothing. Slots 0 to 19 are read as 0-7, 8-15 and 16-19. Callers
    // use the position in the result as the slot number, so the order matters.
    while (firstSlot < endSlot) {
        Slots& slots = line.next();
        take(slots);
        slots.from = firstSlot;
        slots.end = firstSlot = std::min(endSlot, firstSlot + static_cast<std::uint32_t>(slots.buffers.size()));
        line.give();
    }
    while (const Slots* const slots = line.left()) take(*slots);
    return bases;
}

// Asks the volume, not the table in memory. Segments below truncBase do not count.
bool logHoldsSegment(std::uint32_t firstSlot, std::uint32_t endSlot)
{
    const std::vector<LogLsn> bases = readBases(firstSlot, endSlot, nullptr);
    return std::any_of(bases.begin(), bases.end(), [](LogLsn base) { return base >= LOGV->restart.truncBase; });
}

int logLoadSegTable()
{
    const LogRestart& restart = LOGV->restart;
    if (restart.newCapacity != restart.capacity || restart.movePhase != 0) {
        outDiagf(HERE, "A change of the recovery log's size from %u to %u segments is not finished.", restart.capacity,
                 restart.newCapacity);
        return -1;
    }
    std::vector<bool> damaged;
    const std::vector<LogLsn> bases = readBases(0, restart.capacity, &damaged);
    LOGV->slots.assign(restart.capacity, {});
    LOGV->emptySlots = restart.capacity;
    for (std::size_t i = 0; i < bases.size(); i++) {
        // A slot with a damaged first page may be the old place of a segment that was moved.
        const bool isElsewhere = damaged[i] && std::count(bases.begin(), bases.end(), bases[i]) > 1;
        // Skipped slots stay empty. If slots 2 and 5 both yield the same base and only slot 2 is
        // damaged, slot 5 gets the segment.
        if (bases[i] < restart.truncBase || isElsewhere) continue;
        LOGV->slots[i] = {bases[i], LogSlotState::inUse};
        LOGV->emptySlots--;
        LOGV->newestSegment = std::max(LOGV->newestSegment, logSegmentOf(bases[i]));
    }
    return 0;
}

// ---- Truncation ----------------------------------------------------------------------------------------------------

static void freeSlotsBelow(LogLsn base)
{
    for (std::size_t i = 0; i < LOGV->slots.size(); i++) {
        LogSlot& slot = LOGV->slots[i];
        if (slot.state != LogSlotState::inUse || slot.base >= base) continue;
        // Slots from remainingSlots on become reserved, not empty, so logAssignSegment cannot take
        // them and they are not counted.
        const bool lasts = i < LOGV->remainingSlots;
        slot = {0, lasts ? LogSlotState::empty : LogSlotState::reserved};
        LOGV->emptySlots += lasts;
    }
}

void logTruncate(LogLsn lsn)
{
    const Locked lock(LOGV->mutex);
    // A scan still needs the log from its LSN on, so the lowest scan limits the truncation.
    for (const LogLsn scan : LOGV->scans) lsn = std::min(lsn, scan);
    if (lsn <= LOGV->truncLsn) return;
    KORB_CHECK(lsn <= LOGV->head.lsn, "LOGSEG014");
    LOGV->truncLsn = lsn;
    // The next start looks for the log's end from this segment on, so the log on the volume must not end before it.
    const LogLsn base = logSegBaseLsn(std::min(lsn, logEndOnVolume() - logPageHeader - 1));
    // Within one segment only truncLsn moves, and no write is needed. If the log on the volume
    // ends right behind the header of a segment's first page, the subtraction above leads back to
    // the segment before.
    if (base <= LOGV->restart.truncBase) return;
    // This comes before the slots are freed: if one were overwritten first, a restart would look
    // for a segment that is gone. The maximum keeps an overlapping truncation from moving
    // truncBase back.
    logChangeRestart([base](LogRestart& restart) { restart.truncBase = std::max(restart.truncBase, base); });
    // writePages holds this latch shared from choosing its slots until its batch is written, so no
    // slot changes under a running write.
    const LatchHeld latch(LOGV->segmentLatch, latchExclusive, LOGV->mutex, HERE);
    freeSlotsBelow(base);
    LOGV->keptFrom = std::max(LOGV->keptFrom, base);
    logCountPages();
}

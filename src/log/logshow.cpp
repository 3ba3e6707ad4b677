// Displays of the log for service. Figures are copied under the mutex and printed without it.
#include <algorithm>

#include "log/log_private.h"
#include "output/stream.h"

using Describe = std::string (*)(const LogRecord&);
// An entry is null until logOnShow sets it. The entries are atomic because they are set and read
// without the mutex.
static std::atomic<Describe> describers[3]; // by owner

void logOnShow(LogOwner owner, Describe describe) { describers[owner] = describe; }

static const char* ownerName(LogOwner owner) { return owner == logTm ? "TM" : owner == logDb ? "DB" : "Unknown"; }
static std::string text(LogLsn lsn) { return logLsnToString(lsn); }
// Gives the figures the exact type that %llu expects, whatever type std::uint64_t is on the
// platform.
static unsigned long long number(std::uint64_t value) { return value; }

namespace
{
// Copies everything under one hold of the mutex, so that the values guarded by it belong together
// and the slow output does not hold up the log. The head is the exception: a record that fits into
// the head page moves it under the head's latch alone, so it may already have advanced when the
// display appears.
struct Snapshot {
    Snapshot()
    {
        const Locked lock(LOGV->mutex);
        const LogGlobals& log = *LOGV;
        head = log.head.lsn;
        truncation = log.truncLsn;
        stable = log.stableLsn;
        written = log.writtenLsn;
        slots = log.slots;
        scans = log.scans;
        restart = log.restart;
        isResizing = log.resizing;
        emptySlots = log.emptySlots;
        pagesReserved = log.pagesReserved;
        pagesInUse = log.pagesInUse;
        maxPagesUsed = log.maxPagesUsed;
        reportedFull = log.lastReportedFull;
        delay = log.delay;
        // Copies just the LogFigures part of the globals.
        figures = log;
    }
    LogLsn head, truncation, stable, written;
    std::vector<LogSlot> slots;
    std::vector<LogLsn> scans;
    LogRestart restart;
    bool isResizing;
    std::uint32_t emptySlots;
    std::uint64_t pagesReserved, pagesInUse, maxPagesUsed;
    int reportedFull;
    LogGlobals::Delay delay;
    LogFigures figures;
};
} // namespace

std::string logShowLsns()
{
    const Snapshot log;
    return "headLsn=" + text(log.head) + ", truncLsn=" + text(log.truncation) +
           ", truncBaseLsn=" + text(log.restart.truncBase) + ", stableLsn=" + text(log.stable);
}

// ---- Records and pages ---------------------------------------------------------------------------------------------

static bool findLsn(OutStreamDesc* out, std::string_view typed, LogLsn& lsn)
{
    if (logParseLsn(out, typed, lsn) != 0) return false;
    // The truncation point itself is accepted, but the head is not, as no record has been written
    // there yet. With truncLsn 1000 and headLsn 5000, the LSNs 1000 to 4999 pass. The log can be
    // truncated after this check, so the callers still handle a read that fails.
    const LogLsn head = logGetHeadLsn(), truncation = logGetTruncLsn();
    if (lsn >= head) outPrintf(out, "Lsn %s is not less than the headLsn~", text(lsn).c_str());
    if (lsn < truncation) outPrintf(out, "Lsn %s is less than the truncLsn~", text(lsn).c_str());
    return lsn < head && lsn >= truncation;
}

static void showRecord(OutStreamDesc* out, LogLsn lsn)
{
    LogRecord record;
    if (logReadRecord(lsn, record) != 0) {
        outPrintf(out, "Log record at LSN %s is invalid.~", text(lsn).c_str());
        return;
    }
    outPrintf(out, "~Lsn=%s, Owner=%s, Length=%zu~", text(lsn).c_str(), ownerName(record.owner), record.body.size());
    // The pointer is loaded once, so that the test and the call see the same function. The owner
    // comes from the record and may lie outside the table; it is then reported as unknown, like an
    // owner without a function.
    const Describe describe = record.owner < std::size(describers) ? describers[record.owner].load() : nullptr;
    if (describe)
        outWriteText(out, describe(record) + "\n");
    else
        outPrintf(out, "Unknown log record owner '%d'~", record.owner);
}

void logShowRecord(OutStreamDesc* out, std::string_view typed)
{
    LogLsn lsn = 0;
    if (findLsn(out, typed, lsn)) showRecord(out, lsn);
}

void logShowPage(OutStreamDesc* out, std::string_view typed)
{
    LogLsn lsn = 0;
    if (!findLsn(out, typed, lsn)) return;
    // The page is copied into a buffer of its own, so the loop below does not depend on the ring
    // or the read cache.
    const PagePointer buffer = pkNewPage();
    if (!logCopyPage(lsn, buffer.get())) {
        outPrintf(out, "The page of LSN %s cannot be read.~", text(lsn).c_str());
        return;
    }
    const LogPage page(buffer.get());
    // FirstRec and LastRec count from the end of the page header, as beginRecord stores them. A
    // FirstRec of 40 therefore means the page's LSN plus the header's length plus 40.
    const LogLsn first = logPageLsn(lsn) + logPageHeader;
    // A page can be filled entirely by the middle of a long record, and then has no record to
    // start from.
    if (page.firstRec() == logNoRecord) {
        outPrintf(out, "No log record begins in page with lsn %s~", text(lsn).c_str());
        return;
    }
    outPrintf(out, "~PageLsn:      Lsn=%s~", text(page.pageLsn()).c_str());
    outPrintf(out, "LogDataInfo:  FirstRec=%d (Lsn %s), LastRec=%d (Lsn %s)~", page.firstRec(),
              text(first + page.firstRec()).c_str(), page.lastRec(), text(first + page.lastRec()).c_str());
    outPrintf(out, "              Status=%.2X, Mount=%u~", page.status(), page.mount());
    // Here the offset counts from the start of the page, so the header's length is added to both
    // bounds. The record at lastRec is still shown; the step behind it leads past the bound and
    // ends the loop.
    for (std::size_t offset = page.firstRec() + logPageHeader; offset <= page.lastRec() + logPageHeader;) {
        std::byte bytes[LogRecordHeader::size];
        LogRecordHeader header{};
        // The header can be taken from this page alone, because takeRoomOverPages starts a new
        // page when a header no longer fits.
        const std::size_t body = page.copyOut(offset, bytes);
        // The record is read again by its LSN, since its body may continue on later pages that are
        // not in the buffer.
        showRecord(out, logPageLsn(lsn) + offset);
        // Without a valid header the length is unknown, and the next record cannot be found.
        if (!header.load(bytes)) return;
        offset = page.skip(body, header.length);
    }
}

// ---- Tables and variables ------------------------------------------------------------------------------------------

static const char* stateName(LogSlotState state)
{
    // The state's value is the index, so the names must keep the order of LogSlotState.
    static constexpr const char* names[] = {"Empty", "INUSE", "Rsrvd"};
    return names[static_cast<std::size_t>(state)];
}

static std::string pageInSegment(LogLsn lsn) { return std::to_string(logPageNumber(lsn) % logSegmentPages); }

static std::size_t slotOf(const Snapshot& log, LogLsn lsn) // returns the number of slots when none has it
{
    // The state must be tested too: a freed slot has base 0, which would also match an LSN in the
    // first segment. Unlike logFindSegment, this searches the copied table and needs no mutex.
    const auto holdsIt = [=](const LogSlot& slot) {
        return slot.state == LogSlotState::inUse && slot.base == logSegBaseLsn(lsn);
    };
    return static_cast<std::size_t>(std::find_if(log.slots.begin(), log.slots.end(), holdsIt) - log.slots.begin());
}

void logShowSegTable(OutStreamDesc* out)
{
    const Snapshot log;
    // If the head's segment has no slot yet, this is the number of slots, and no row is marked.
    const std::size_t headSlot = slotOf(log, log.head);
    outPrintf(out, "~Log Segment Table:~~");
    for (std::size_t i = 0; i < log.slots.size(); i++) {
        outPrintf(out, "  %.2zu: %s  BaseLsn=%s", i, stateName(log.slots[i].state), text(log.slots[i].base).c_str());
        if (i == headSlot)
            outPrintf(out, "  <-- Head (Page %s, Lsn %s)", pageInSegment(log.head).c_str(), text(log.head).c_str());
        outPrintf(out, "~");
    }
}

static void showPlace(OutStreamDesc* out, const Snapshot& log, const char* name, LogLsn lsn)
{
    // An LSN can lack a slot because its segment gets one only when its first pages are written.
    // It is then shown without a number.
    const std::size_t slot = slotOf(log, lsn);
    const std::string slotText = slot < log.slots.size() ? std::to_string(slot) : "none yet";
    outPrintf(out, "  %-13s %s  (segment %s, page %s)~", name, text(lsn).c_str(), slotText.c_str(),
              pageInSegment(lsn).c_str());
}

void logShowGlobals(OutStreamDesc* out)
{
    // All parts of this display come from the same copy, so the LSNs, the slots and the restart
    // record can be compared with each other.
    const Snapshot log;
    outPrintf(out, "~Log Global Variables:~~");
    outPrintf(out,
              "SegTableSize=%zu, ResizeLocked=%s, EmptySegs=%u, PagesReserved=%llu, MaxPagesUsed=%llu, "
              "PagesInUse=%llu, LastReportedFull=%d~",
              log.slots.size(), log.isResizing ? "True" : "False", log.emptySlots, number(log.pagesReserved),
              number(log.maxPagesUsed), number(log.pagesInUse), log.reportedFull);
    outPrintf(out, "~");
    showPlace(out, log, "HeadLsn:", log.head);
    showPlace(out, log, "StableLsn:", log.stable);
    showPlace(out, log, "TruncLsn:", log.truncation);
    // The lowest of these LSNs is the limit beyond which logTruncate does not go.
    for (const LogLsn scan : log.scans) showPlace(out, log, "ScanLsn:", scan);

    const LogRestart& restart = log.restart;
    outPrintf(out, "~Log Restart Record:~~");
    outPrintf(out,
              "InstallId=%.8X, FmtCapacity=%u, Capacity=%u, NewCapacity=%u, FmtDate=%u, ResizeDate=%u, MovePhase=%u, "
              "SourceSeg=%d, TargetSeg=%d, consumedLsn=%s, consumedReset=%u~",
              restart.installId, restart.formatCapacity, restart.capacity, restart.newCapacity, restart.formatDate,
              restart.resizeDate, restart.movePhase, restart.sourceSlot, restart.targetSlot,
              text(restart.consumed).c_str(), restart.consumedReset);
    outPrintf(out, "~");
    showPlace(out, log, "TruncBaseLsn:", restart.truncBase);
    outPrintf(out, "~txnDelay: off=%d%%, low=%d%%, med=%d%%, high=%d%%, time=%dms~", log.delay.off, log.delay.low,
              log.delay.medium, log.delay.high, log.delay.currentMs);
}

void logShowWriteCache(OutStreamDesc* out)
{
    const Snapshot log;
    // The pages from the written LSN to the head are those still to be written. With written in
    // page 10 and the head in page 13, pages 10 to 12 are shown as full and 13 as not full, and
    // the count is 4. If both are in one page, the count is 1.
    const std::uint64_t first = logPageNumber(log.written), last = logPageNumber(log.head);
    outPrintf(out, "~Log Write Cache:~~");
    for (std::uint64_t page = first; page <= last; page++) {
        // An LSN is a byte position, so the page number times the page size is the LSN of the
        // page's start.
        const LogLsn lsn = page * lvmPageSize;
        outPrintf(out, "Page Lsn %s, Full=%s~", text(lsn).c_str(), page < last ? "True" : "False");
    }
    outPrintf(out, "~Write Cache Page Count: %llu~", number(last - first + 1));
}

void logShowReadCache(OutStreamDesc* out)
{
    std::vector<LogLsn> pages;
    {
        const Locked lock(LOGV->mutex);
        // Entries can be null. Just the LSNs are collected under the mutex; sorting and printing
        // follow without it.
        for (const PagePointer& page : LOGV->pagesRead)
            if (page) pages.push_back(logPageLsn(LogPage(page.get()).pageLsn()));
    }
    std::sort(pages.begin(), pages.end());
    outPrintf(out, "~Log Read Cache:~~");
    for (const LogLsn page : pages) outPrintf(out, "Page Lsn %s~", text(page).c_str());
    outPrintf(out, "~Read Cache Page Count: %zu~", pages.size());
}

// ---- Figures -------------------------------------------------------------------------------------------------------

static void showSamples(OutStreamDesc* out, const char* what, const Statistics& samples)
{
    outPrintf(out, "  Sampled %s:~  ", what);
    outShowStats(out, samples);
    outPrintf(out, "~");
}

static void showHits(OutStreamDesc* out, const char* requestName, std::uint64_t requests, const char* missName,
                     std::uint64_t misses)
{
    // With 200 requests and 50 misses the rate is 75%. The comparison comes first because the
    // unsigned difference would wrap if there were more misses than requests; that case and zero
    // requests give 0.
    const double hits = requests > misses ? static_cast<double>(requests - misses) / static_cast<double>(requests) : 0;
    outPrintf(out, "  %s=%llu, %s=%llu (Hit %.2f%%)~", requestName, number(requests), missName, number(misses),
              hits * 100);
}

// The caller holds the mutex, as logShowResetStats and logResetMaxUtil do.
void logResetFigures()
{
    // The cast limits the assignment to the figures, so the table, the LSNs and the reservation
    // stay as they are.
    static_cast<LogFigures&>(*LOGV) = {};
    // This must follow the clearing, which also resets countedFrom. Both byte counts then start at
    // the present head.
    LOGV->countedFrom = LOGV->lastForce = LOGV->head.lsn;
}

void logShowStats(OutStreamDesc* out)
{
    const Snapshot log;
    const LogFigures& figures = log.figures;
    // Bytes by which the log has grown since the last reset, page headers included.
    const std::uint64_t written = log.head - figures.countedFrom;
    outPrintf(out, "~Log status information:~~  HeadLsn:        %s~  TruncLsn:       %s~", text(log.head).c_str(),
              text(log.truncation).c_str());

    outPrintf(out, "~Log record read statistics:~~");
    showHits(out, "NumRandReq", figures.randomRequests, "NumRandRead", figures.randomReads);
    outPrintf(out, "~");
    showSamples(out, "batch read time (ms)", figures.scanTime);
    showSamples(out, "read batch size (#pages)", figures.scanSize);
    showSamples(out, "random read time (ms)", figures.readTime);

    outPrintf(out, "Log record write statistics:~~");
    // A force counts only if its record was not yet stable when logForce was called, and as a wait
    // if a batch was being written at that moment.
    showHits(out, "NumForces", figures.forces, "NumForceWait", figures.forceWaits);
    showHits(out, "NumPushes", figures.pushes, "NumPushWait", figures.pushWaits);
    outPrintf(out, "~");
    // The samples from here to the batch size are collected only while the trace class INSTR is
    // on, so they can be empty although the counters above are not.
    showSamples(out, "append time (ms)", figures.appendTime);
    showSamples(out, "push time (ms)", figures.pushTime);
    showSamples(out, "force time (ms)", figures.forceTime);
    showSamples(out, "log bytes between forces", figures.bytesBetweenForces);
    showSamples(out, "batch write time (ms)", figures.batchTime);
    showSamples(out, "batch size (#pages)", figures.batchSize);

    outPrintf(out, "Total Bytes Written : %llu~", number(written));
    outPrintf(out, "Ckpt  Bytes Written : %llu~", number(figures.checkpointBytes));
    // In whole percent, rounded down: 300 of 1250 bytes give 24. Directly after a reset nothing
    // has been written, and 0 is shown instead of dividing by it.
    outPrintf(out, "Percent of Log used for Checkpoints: %llu~",
              number(written ? figures.checkpointBytes * 100 / written : 0));
}

void logShowResetStats(OutStreamDesc* out)
{
    {
        // The block ends the hold on the mutex before the message is printed.
        const Locked lock(LOGV->mutex);
        logResetFigures();
    }
    outPrintf(out, "Logging service statistical variables reset.~");
}

// Appending and forcing. A record gets its place in the ring under the head's latch, but is copied without this latch.
// One thread at a time writes the oldest pages, when all their records have been copied.
#include <algorithm>
#include <cstring>

#include "kernel/check.h"
#include "log/log_private.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "platform/relax.h"
#include "platform/thread.h"

std::unique_ptr<LogGlobals> LOGV;

static constexpr std::size_t fewestRingPages = 32; // there must be room for the longest record

// Allocates pages, zeroed.
static MemPiece newPages(std::size_t count) { return memTake(std::max(count * lvmPageSize, memFromSystem)); }

LogGlobals::LogGlobals(std::uint32_t pages, LvmWriteMode writes)
    : ringPages(std::max<std::uint32_t>(pages, fewestRingPages)), ring(newPages(ringPages)),
      batch(newPages(lvmMaxBatch))
{
    lvmSetReadMode(lvLog, LvmReadMode::verify);
    lvmSetWriteMode(lvLog, writes);
}

namespace
{
class Timed
{
public:
    explicit Timed(Statistics& samples)
        : samples(samples), startNs(isTraced(TraceClass::INSTR) ? clockMonotonicNs() : 0)
    {
    }
    ~Timed()
    {
        if (startNs) [[unlikely]]
            statAddSample(static_cast<double>(clockMonotonicNs() - startNs) / 1e6, samples);
    }
    Timed(const Timed&) = delete;
    Timed& operator=(const Timed&) = delete;

private:
    Statistics& samples;
    const std::uint64_t startNs;
};

// Makes the calling thread the writer of a batch. If threads wait for the next batch, logWriterThread writes it.
class Writing
{
public:
    Writing()
    {
        LOGV->writing = true;
        LOGV->isLeftToWriter = false;
        LOGV->batches++;
        LOGV->batchStableLsn = ~LogLsn{0}; // until its pages are chosen, the batch can get any record
    }
    ~Writing()
    {
        LogBatchEnd &done = LOGV->ends[LOGV->batches % 2], &next = LOGV->ends[(LOGV->batches + 1) % 2];
        done.isAwaited = false;
        LOGV->writing = LOGV->isLeftToWriter = next.isAwaited;
        if (next.isAwaited) LOGV->work.signal();
        done.written++;
        const Unlocked unlocked(LOGV->mutex); // the waking threads need the mutex
        done.written.notify_all();
    }
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;
};

struct Batch {
    std::uint64_t firstPage = 0;
    std::size_t count = 0;
    bool withHead = false;
    LogLsn writtenLsn = 0, stableLsn = 0; // values after the batch
};
} // namespace

// ---- The head ------------------------------------------------------------------------------------------------------

static constexpr unsigned looksBeforeYield = 1000; // afterwards the awaited thread has probably lost its processor

void LogHeadLatch::await()
{
    for (unsigned looks = 0; held.load(std::memory_order_relaxed) || held.exchange(true, std::memory_order_acquire);
         looks++)
        looks < looksBeforeYield ? relaxThread() : threadYield();
}

namespace
{
class SCOPED_CAPABILITY HeadLatched
{
public:
    HeadLatched() ACQUIRE(LOGV->head.latch) { LOGV->head.latch.acquire(); }
    ~HeadLatched() RELEASE() { LOGV->head.latch.release(); }
    HeadLatched(const HeadLatched&) = delete;
    HeadLatched& operator=(const HeadLatched&) = delete;
};
} // namespace

static LogCopier& beginCopy(LogLsn lsn) REQUIRES(LOGV->head.latch)
{
    for (unsigned i = threadOrdinal();; i++) {
        LogCopier& copier = LOGV->copiers[i % LOGV->copiers.size()];
        if (copier.lsn.load(std::memory_order_acquire) != LogCopier::idle) continue;
        copier.lsn.store(lsn, std::memory_order_release);
        return copier;
    }
}

static void endCopy(LogCopier& copier) { copier.lsn.store(LogCopier::idle, std::memory_order_release); }

// Waits until all records that begin before this LSN are copied. The LSN must not be beyond the head.
static void awaitCopies(LogLsn end)
{
    for (const LogCopier& copier : LOGV->copiers)
        for (unsigned looks = 0; copier.lsn.load(std::memory_order_acquire) < end; looks++)
            looks < looksBeforeYield ? relaxThread() : threadYield();
}

static LogPage headPage(LogLsn end) REQUIRES(LOGV->mutex, LOGV->head.latch)
{
    LogPage page(LOGV->ringPage(logPageNumber(end)));
    page.setPageLsn(end);
    page.setFirstRec(LOGV->head.firstRec);
    page.setLastRec(LOGV->head.lastRec);
    return page;
}

// Updates the head page's header, and returns the head's LSN.
static LogLsn settleHeadPage() REQUIRES(LOGV->mutex)
{
    const HeadLatched latched;
    const LogLsn head = LOGV->head.lsn;
    (void)headPage(head);
    return head;
}

void logSettleRing() REQUIRES(LOGV->mutex) { awaitCopies(settleHeadPage()); }

// ---- Writing -------------------------------------------------------------------------------------------------------

static std::uint64_t fullPages() { return logPagesBetween(LOGV->head.lsn, LOGV->writtenLsn); }

// The start of the first record that is not complete before the given page.
static LogLsn wholeRecordsEnd(std::uint64_t page)
{
    const std::uint64_t firstPage = logPageNumber(LOGV->writtenLsn);
    for (std::uint64_t last = page; last-- > firstPage;) {
        const LogPage before(LOGV->ringPage(last));
        if ((before.status() & logContinues) == 0) return (last + 1) * lvmPageSize + logPageHeader;
        if (before.lastRec() != logNoRecord) return last * lvmPageSize + logPageHeader + before.lastRec();
    }
    return LOGV->stableLsn;
}

static Batch chooseBatch(bool withHead) REQUIRES(LOGV->mutex)
{
    Batch batch;
    batch.firstPage = logPageNumber(LOGV->writtenLsn);
    batch.count = std::min<std::uint64_t>(fullPages(), lvmMaxBatch);
    const std::uint64_t end = batch.firstPage + batch.count;
    if (!withHead || batch.count == lvmMaxBatch) {
        batch.writtenLsn = end * lvmPageSize + logPageHeader;
        batch.stableLsn = wholeRecordsEnd(end);
        return batch;
    }
    batch.writtenLsn = batch.stableLsn = settleHeadPage();
    const LogLsn begun = std::max(LOGV->writtenLsn, end * lvmPageSize + logPageHeader);
    if (batch.writtenLsn == begun) return batch; // no new records in the head page
    batch.withHead = true;
    std::byte *const page = LOGV->ringPage(end), *const copy = LOGV->batchPage(batch.count++);
    std::memcpy(copy, page, logPageHeader);
    std::memcpy(copy + lvmTrailerAt, page + lvmTrailerAt, lvmPageSize - lvmTrailerAt);
    lvmToggleStamp(page);
    return batch;
}

static void findPlaces(const Batch& batch, LvmPage* pages) REQUIRES(LOGV->mutex)
{
    int slot = -1;
    for (std::size_t i = 0; i < batch.count; i++) {
        const LogLsn lsn = (batch.firstPage + i) * lvmPageSize;
        if (slot < 0 || lsn == logSegBaseLsn(lsn)) slot = logFindSegment(lsn);
        if (slot < 0) slot = logAssignSegment(lsn);
        pages[i] = {logVolumePage(slot, lsn), LOGV->batchPage(i)};
    }
}

// Copies the head page as it was when the batch was chosen.
static void copyHeadPage(const std::byte* page, std::byte* copy)
{
    const std::size_t end = LogPage(copy).pageLsn() % lvmPageSize;
    std::memcpy(copy + logPageHeader, page + logPageHeader, end - logPageHeader);
    std::memset(copy + end, 0, lvmTrailerAt - end);
}

static void transfer(const Batch& batch, std::span<const LvmPage> pages)
{
    awaitCopies(batch.writtenLsn);
    for (std::size_t i = 0; i < batch.count; i++) {
        const std::byte* const page = LOGV->ringPage(batch.firstPage + i);
        if (batch.withHead && i + 1 == batch.count)
            copyHeadPage(page, pages[i].buffer);
        else
            std::memcpy(pages[i].buffer, page, lvmPageSize);
        LogPage(pages[i].buffer).setPlaceInBatch(i);
        LogPage(pages[i].buffer).stampMarkers();
    }
    const int rc = POINT("log.write") ? lvmWriteFailed : lvmBatchWrite(lvLog, pages);
    if (rc == lvmOk) return;
    outDiagf(HERE, "The recovery log cannot be written, error %d.~", rc);
    pkException("LOGWRITE899");
}

// Writes the oldest pages that are not on the volume yet, at most one batch. An exception ends the server.
static void writePages(bool withHead) noexcept REQUIRES(LOGV->mutex)
{
    const Writing writing;
    const LatchHeld latch(LOGV->segmentLatch, latchShared, LOGV->mutex, HERE);
    const Batch batch = chooseBatch(withHead);
    LOGV->batchStableLsn = batch.stableLsn;
    if (batch.count > 0) {
        const Timed timed(LOGV->batchTime);
        std::array<LvmPage, lvmMaxBatch> pages;
        findPlaces(batch, pages.data());
        const Unlocked unlocked(LOGV->mutex);
        transfer(batch, {pages.data(), batch.count});
    }
    if (batch.count > 0 && isTraced(TraceClass::INSTR))
        statAddSample(static_cast<double>(batch.count), LOGV->batchSize);
    LOGV->writtenLsn = batch.writtenLsn;
    LOGV->stableLsn = batch.stableLsn;
}

// Writes a batch, or waits until another thread has written one. The caller must then check its condition again.
//
// A waiting thread waits for the batch that brings its record to the volume: the one that is being written if the
// record begins below `batchStableLsn`, else the next one. `ends` has an entry for each of these two batches. The
// writer thread writes the next batch as soon as the present one ends, if any thread waits for it.
static void writeOrWait(bool withHead, LogLsn wantedLsn = 0) REQUIRES(LOGV->mutex)
{
    if (!LOGV->writing) return writePages(withHead);
    const bool isNext = LOGV->isLeftToWriter || wantedLsn > LOGV->batchStableLsn;
    LogBatchEnd& end = LOGV->ends[(LOGV->batches + isNext) % 2];
    end.isAwaited = true;
    const std::uint32_t before = end.written;
    const Unlocked unlocked(LOGV->mutex);
    end.written.wait(before);
}

void logForce(LogLsn lsn)
{
    if (lsn < LOGV->stableLsn) return;
    const Locked lock(LOGV->mutex);
    const Timed timed(LOGV->forceTime);
    const LogLsn head = LOGV->head.lsn;
    if (isTraced(TraceClass::INSTR))
        statAddSample(static_cast<double>(head - LOGV->lastForce), LOGV->bytesBetweenForces);
    LOGV->lastForce = head;
    LOGV->forces++;
    LOGV->forceWaits += LOGV->writing;
    const LogLsn wanted = std::min(lsn, head - 1) + 1;
    while (LOGV->stableLsn < wanted) writeOrWait(true, wanted);
}

// ---- The writer thread ---------------------------------------------------------------------------------------------

static bool isWorthWriting() { return fullPages() >= std::min<std::uint64_t>(lvmMaxBatch, LOGV->ringPages / 4); }

int logWriterThread()
{
    const Locked lock(LOGV->mutex);
    while (!LOGV->ending) {
        if (LOGV->isLeftToWriter)
            writePages(true);
        else if (isWorthWriting())
            writeOrWait(false);
        else
            LOGV->work.wait(LOGV->mutex);
    }
    return 0;
}

// ---- Appending -----------------------------------------------------------------------------------------------------

static LogCopier& beginRecord(LogLsn lsn) REQUIRES(LOGV->head.latch)
{
    LogHead& head = LOGV->head;
    head.lastRec = static_cast<std::uint16_t>(lsn % lvmPageSize - logPageHeader);
    if (head.firstRec == logNoRecord) head.firstRec = head.lastRec;
    return beginCopy(lsn);
}

// Takes room for a record in the head page. Null: the page has too little room.
static LogCopier* takeRoomInPage(std::size_t size, LogLsn& lsn)
{
    const HeadLatched latched;
    lsn = LOGV->head.lsn.load(std::memory_order_relaxed);
    const std::size_t offset = lsn % lvmPageSize;
    if (LogPage::roomFrom(offset) < size + LogRecordHeader::size) return nullptr;
    LogCopier& copier = beginRecord(lsn);
    LOGV->head.lsn.store(logPageLsn(lsn) + LogPage::skip(offset, size), std::memory_order_release);
    return &copier;
}

// Waits for room in the ring. This must happen before the record begins.
static void awaitRingRoom(std::size_t size) REQUIRES(LOGV->mutex)
{
    const std::uint64_t mostPages = size / logPageRoom + 2;
    const auto hasRoom = [=] { return fullPages() + mostPages < LOGV->ringPages; };
    if (hasRoom()) return;
    const Timed timed(LOGV->pushTime);
    LOGV->pushWaits++;
    while (!hasRoom()) writeOrWait(false);
}

// Ends the head page at this LSN, and returns the LSN behind the next page's header.
static LogLsn pushHeadPage(LogLsn end, std::uint8_t status) REQUIRES(LOGV->mutex, LOGV->head.latch)
{
    LogPage full = headPage(end);
    full.setStatus(full.status() | status);
    std::memset(full.bytes + end % lvmPageSize, 0, lvmTrailerAt - end % lvmPageSize);
    LOGV->head.firstRec = LOGV->head.lastRec = logNoRecord;
    LOGV->pushes++;
    const LogLsn next = logPageLsn(end) + lvmPageSize;
    LogPage(LOGV->ringPage(logPageNumber(next))).beginHeader(next, 0, LOGV->mount);
    return next + logPageHeader;
}

static LogCopier& takeRoomOverPages(std::size_t size, LogLsn& lsn) REQUIRES(LOGV->mutex)
{
    const HeadLatched latched;
    lsn = LOGV->head.lsn;
    LogCopier& copier = beginRecord(lsn);
    LogLsn end = lsn;
    while (size > 0) {
        const std::size_t offset = end % lvmPageSize, taken = std::min(LogPage::roomFrom(offset), size);
        end = taken ? logPageLsn(end) + LogPage::skip(offset, taken) : pushHeadPage(end, logContinues);
        size -= taken;
    }
    if (LogPage::roomFrom(end % lvmPageSize) < LogRecordHeader::size) end = pushHeadPage(end, 0);
    LOGV->head.lsn = end;
    return copier;
}

static LogCopier& takeRoom(std::size_t size, LogLsn& lsn)
{
    if (LogCopier* const copier = takeRoomInPage(size, lsn)) return *copier;
    const Locked lock(LOGV->mutex);
    awaitRingRoom(size);
    LogCopier& copier = takeRoomOverPages(size, lsn);
    logCountPages();
    if (isWorthWriting()) LOGV->work.signal();
    return copier;
}

// Copies the bytes to their place in the ring, and returns the LSN behind them.
static LogLsn copyIn(LogLsn lsn, std::span<const std::byte> bytes)
{
    while (!bytes.empty()) {
        LogPage page(LOGV->ringPage(logPageNumber(lsn)));
        const std::size_t offset = lsn % lvmPageSize, taken = std::min(LogPage::roomFrom(offset), bytes.size());
        const std::size_t end = taken ? page.copyIn(offset, bytes.first(taken)) : lvmPageSize + logPageHeader;
        lsn = logPageLsn(lsn) + end;
        bytes = bytes.subspan(taken);
    }
    return lsn;
}

static thread_local bool isCheckpoint = false;
void logSetCkptThread() { isCheckpoint = true; }

static void countAppend(std::uint64_t startNs, std::size_t size)
{
    const Locked lock(LOGV->mutex);
    if (startNs) statAddSample(static_cast<double>(clockMonotonicNs() - startNs) / 1e6, LOGV->appendTime);
    if (isCheckpoint) LOGV->checkpointBytes += size;
}

LogLsn logWriteRecord(LogOwner owner, LogPieces pieces)
{
    std::size_t length = 0;
    for (const std::span<const std::byte> piece : pieces) length += piece.size();
    KORB_CHECK(length <= logMaxRecord, "LOGWRITE211");

    const std::uint64_t startNs = isTraced(TraceClass::INSTR) ? clockMonotonicNs() : 0;
    const std::size_t size = LogRecordHeader::size + length;
    LogLsn lsn;
    LogCopier& copier = takeRoom(size, lsn);
    std::byte header[LogRecordHeader::size];
    LogRecordHeader{static_cast<std::uint16_t>(length), owner, lsn}.store(header);
    LogLsn end = copyIn(lsn, header);
    for (const std::span<const std::byte> piece : pieces) end = copyIn(end, piece);
    endCopy(copier);
    if (startNs || isCheckpoint) [[unlikely]]
        countAppend(startNs, size);
    return lsn;
}

LogLsn logWriteRecord(LogOwner owner, std::span<const std::byte> body) { return logWriteRecord(owner, {&body, 1}); }

LogLsn logGetHeadLsn() { return LOGV->head.lsn; }

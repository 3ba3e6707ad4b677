// Appending and forcing. Appenders fill the head page; a page that is full waits in the ring until it is on the volume,
// and only then its place is used again. One thread at a time writes, the oldest pages first: at any moment all that is
// on the volume for certain lies in front of writtenLsn.
#include <algorithm>
#include <cstring>
#include <new>

#include "log/log_private.h"
#include "output/check.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "platform/relax.h"
#ifndef SPINS
#define SPINS 4000
#endif

std::unique_ptr<LogGlobals> LOGV;

static constexpr std::size_t fewestRingPages = 16;

// Cleared: a place of the ring that was never used holds no page.
static std::unique_ptr<std::byte[], void (*)(std::byte*)> newPages(std::size_t count)
{
    static constexpr std::align_val_t aligned{lvmPageSize};
    auto* const pages = static_cast<std::byte*>(operator new[](count* lvmPageSize, aligned));
    std::memset(pages, 0, count * lvmPageSize);
    return {pages, [](std::byte* memory) { operator delete[](memory, aligned); }};
}

LogGlobals::LogGlobals(std::uint32_t pages, LvmWriteMode writes)
    : ringPages(std::max<std::uint32_t>(pages, fewestRingPages)), ring(newPages(ringPages)),
      batch(newPages(lvmMaxBatch))
{
    lvmSetReadMode(lvLog, LvmReadMode::verify);
    lvmSetWriteMode(lvLog, writes);
}

namespace
{
class Timed // while the instruments are read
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

// Makes the calling thread the one that writes. At the end all wake who waited for this batch, and one of those that
// wait for the next one, to write it for all of them.
class Writing
{
public:
    Writing()
    {
        LOGV->writing = true;
        LOGV->batches++;
        LOGV->batchStableLsn = ~logLsn{0}; // until it is chosen, all that is appended comes with it
    }
    ~Writing()
    {
        LOGV->writing = false;
        LOGV->written[LOGV->batches % 2].broadcast();
        LOGV->written[(LOGV->batches + 1) % 2].signal();
    }
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;
};

struct Batch {
    std::uint64_t firstPage = 0;
    std::size_t count = 0;
    bool withHead = false;                // its last page
    logLsn writtenLsn = 0, stableLsn = 0; // when it is on the volume
};
} // namespace

// ---- Writing -------------------------------------------------------------------------------------------------------

static std::uint64_t fullPages() { return logPagesBetween(LOGV->headLsn, LOGV->writtenLsn); }

// Where the first record begins that is not whole in front of a page.
static logLsn wholeRecordsEnd(std::uint64_t page)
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
    batch.writtenLsn = LOGV->headLsn;
    batch.stableLsn = LOGV->headSeen;
    const logLsn begun = std::max(LOGV->writtenLsn, end * lvmPageSize + logPageHeader);
    if (LOGV->headLsn == begun) return batch; // nothing new in it
    batch.withHead = true;
    std::memcpy(LOGV->batch.get() + batch.count++ * lvmPageSize, LOGV->ringPage(end), lvmPageSize);
    lvmToggleStamp(LOGV->ringPage(end));
    return batch;
}

static void findPlaces(const Batch& batch, lvmPage* pages) REQUIRES(LOGV->mutex)
{
    int slot = -1;
    for (std::size_t i = 0; i < batch.count; i++) {
        const logLsn lsn = (batch.firstPage + i) * lvmPageSize;
        if (slot < 0 || lsn == logSegBaseLsn(lsn)) slot = logFindSegment(lsn);
        if (slot < 0) slot = logAssignSegment(lsn);
        pages[i] = {logVolumePage(slot, lsn), LOGV->batch.get() + i * lvmPageSize};
    }
}

// Full pages do not change any more, so they are copied without the mutex.
static void transfer(const Batch& batch, std::span<const lvmPage> pages)
{
    for (std::size_t i = 0; i < batch.count; i++) {
        if (i + 1 < batch.count || !batch.withHead)
            std::memcpy(pages[i].buffer, LOGV->ringPage(batch.firstPage + i), lvmPageSize);
        LogPage(pages[i].buffer).stampMarkers();
    }
    const int rc = POINT("log.write") ? lvmWriteFailed : lvmBatchWrite(lvLog, pages);
    if (rc == lvmOk) return;
    outDiagf(HERE, "The recovery log cannot be written, error %d.~", rc);
    pkException("LOGWRITE899");
}

// The oldest pages that are not on the volume yet, as many as go into one batch. An exception ends the server: it would
// leave a record half appended, or a commit neither confirmed nor undone.
static void writePages(bool withHead) noexcept REQUIRES(LOGV->mutex)
{
    const Writing writing;
    const LatchHeld latch(LOGV->segmentLatch, latchShared, LOGV->mutex, HERE);
    const Batch batch = chooseBatch(withHead);
    LOGV->batchStableLsn = batch.stableLsn;
    if (batch.count > 0) {
        const Timed timed(LOGV->batchTime);
        std::array<lvmPage, lvmMaxBatch> pages;
        findPlaces(batch, pages.data());
        const Unlocked unlocked(LOGV->mutex);
        transfer(batch, {pages.data(), batch.count});
    }
    if (batch.count > 0 && isTraced(TraceClass::INSTR))
        statAddSample(static_cast<double>(batch.count), LOGV->batchSize);
    LOGV->writtenLsn = batch.writtenLsn;
    LOGV->stableLsn = batch.stableLsn;
}

// Whoever calls this looks again afterwards.
static void writeOrWait(bool withHead, logLsn wantedLsn = 0) REQUIRES(LOGV->mutex)
{
    if (!LOGV->writing) return writePages(withHead);
    const std::uint64_t awaited = LOGV->batches + (wantedLsn > LOGV->batchStableLsn);
    LOGV->written[awaited % 2].wait(LOGV->mutex);
}

void logForce(logLsn lsn)
{
    if (lsn < LOGV->stableLsn) return;
    const Locked lock(LOGV->mutex);
    const Timed timed(LOGV->forceTime);
    if (isTraced(TraceClass::INSTR))
        statAddSample(static_cast<double>(LOGV->bytesSinceForce), LOGV->bytesBetweenForces);
    LOGV->bytesSinceForce = 0;
    LOGV->forces++;
    LOGV->forceWaits += LOGV->writing;
    const logLsn wanted = std::min(lsn, LOGV->headSeen - 1) + 1;
    for (int tries = 0; LOGV->stableLsn < wanted;) {
        if (!LOGV->writing || ++tries > 3) {
            writeOrWait(true, wanted);
            continue;
        }
        const Unlocked unlocked(LOGV->mutex);
        for (int i = 0; i < SPINS && LOGV->writing && LOGV->stableLsn < wanted; i++) relaxThread();
    }
}

// ---- The writer thread ---------------------------------------------------------------------------------------------

static bool isWorthWriting() { return fullPages() >= std::min<std::uint64_t>(lvmMaxBatch, LOGV->ringPages / 4); }

int LogWriterThread()
{
    const Locked lock(LOGV->mutex);
    while (!LOGV->ending) {
        if (isWorthWriting())
            writeOrWait(false);
        else
            LOGV->work.wait(LOGV->mutex);
    }
    return 0;
}

// ---- Appending -----------------------------------------------------------------------------------------------------

static bool hasRingRoom() { return fullPages() < LOGV->ringPages; }

// The head page is full. Gives the mutex back while the ring has no room for another one; nobody else appends then.
static void pushHeadPage() REQUIRES(LOGV->mutex)
{
    const Timed timed(LOGV->pushTime);
    LOGV->pushes++;
    LOGV->headLsn = LogPageLsn(LOGV->headLsn) + lvmPageSize + logPageHeader;
    if (isWorthWriting()) LOGV->work.signal();
    if (!hasRingRoom()) {
        LOGV->pushWaits++;
        LOGV->appending = true;
        while (!hasRingRoom()) writeOrWait(false);
        LOGV->appending = false;
        LOGV->appended.broadcast();
    }
    LogPage(LOGV->ringPage(logPageNumber(LOGV->headLsn))).begin(LogPageLsn(LOGV->headLsn), 0, LOGV->mount);
    logCountPages();
}

static std::size_t headOffset() { return LOGV->headLsn % lvmPageSize; }

static void append(std::span<const std::byte> bytes) REQUIRES(LOGV->mutex)
{
    while (!bytes.empty()) {
        LogPage page(LOGV->ringPage(logPageNumber(LOGV->headLsn)));
        const std::size_t room = page.roomFrom(headOffset());
        if (room == 0) {
            page.setStatus(page.status() | logContinues);
            pushHeadPage();
            continue;
        }
        const std::size_t taken = std::min(room, bytes.size());
        LOGV->headLsn = LogPageLsn(LOGV->headLsn) + page.copyIn(headOffset(), bytes.first(taken));
        page.setPageLsn(LOGV->headLsn);
        bytes = bytes.subspan(taken);
    }
}

static void beginRecord(LogOwner owner, std::size_t length) REQUIRES(LOGV->mutex)
{
    LogPage page(LOGV->ringPage(logPageNumber(LOGV->headLsn)));
    const auto place = static_cast<std::uint16_t>(headOffset() - logPageHeader);
    if (page.firstRec() == logNoRecord) page.setFirstRec(place);
    page.setLastRec(place);
    std::byte header[LogRecordHeader::size];
    LogRecordHeader{static_cast<std::uint16_t>(length), owner, LOGV->headLsn}.store(header);
    append(header);
}

static void endRecord() REQUIRES(LOGV->mutex)
{
    const LogPage page(LOGV->ringPage(logPageNumber(LOGV->headLsn)));
    if (page.roomFrom(headOffset()) < LogRecordHeader::size) pushHeadPage();
    LOGV->headSeen = LOGV->headLsn;
}

static void countBytes(std::size_t bytes) REQUIRES(LOGV->mutex)
{
    LOGV->bytesSinceForce += bytes;
    LOGV->totalBytes += bytes;
    if (LOGV->checkpointThread >= 0 && LOGV->checkpointThread == pkGetThreadIndex()) LOGV->checkpointBytes += bytes;
}

logLsn logWriteRecord(LogOwner owner, LogPieces pieces)
{
    std::size_t length = 0;
    for (const std::span<const std::byte> piece : pieces) length += piece.size();
    KORB_CHECK(length <= logMaxRecord, "LOGWRITE211");

    const Locked lock(LOGV->mutex);
    if (LOGV->noLogging) return LOGV->headSeen;
    const Timed timed(LOGV->appendTime);
    while (LOGV->appending) LOGV->appended.wait(LOGV->mutex);
    const logLsn lsn = LOGV->headLsn;
    beginRecord(owner, length);
    for (const std::span<const std::byte> piece : pieces) append(piece);
    endRecord();
    countBytes(length + LogRecordHeader::size);
    return lsn;
}

logLsn logWriteRecord(LogOwner owner, std::span<const std::byte> body) { return logWriteRecord(owner, {&body, 1}); }

logLsn logGetHeadLsn() { return LOGV->headSeen; }

void logSetCkptThread()
{
    const Locked lock(LOGV->mutex);
    LOGV->checkpointThread = pkGetThreadIndex();
}

void logSetNoLogging(bool off)
{
    const Locked lock(LOGV->mutex);
    LOGV->noLogging = off;
}

bool logIsNoLogging()
{
    const Locked lock(LOGV->mutex);
    return LOGV->noLogging;
}

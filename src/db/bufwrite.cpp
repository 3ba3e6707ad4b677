// Writes changed pages. The writer works in rounds, which do not overlap, so each page is in one batch at a time. A
// page is copied under its latch and written without it.
#include <algorithm>
#include <cstring>
#include <tuple>

#include "db/buf_private.h"
#include "db/db_private.h"
#include "db/dbsnapshot.h"
#include "kernel/check.h"
#include "kernel/pkmem.h"
#include "kernel/pkthread.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

namespace
{
struct Candidate {
    bool isYoung; // false: the page keeps the log from being truncated, and is written first
    PageAddr page;
    BufDesc* desc;
};

struct Work { // the pages to write in a round
    bool everything = false;
    bool logged = false;    // for a flush: all pages with logged changes; the writer waits for their latches
    LogLsn before = 0;      // pages whose oldest unwritten change is before this LSN
    bool leftovers = false; // no request, but too many pages are dirty, or there are surplus frames

    explicit operator bool() const { return everything || logged || before != 0 || leftovers; }
};

struct Writer {
    PkMutex mutex{"page writers"};
    PkCondition wanted, helpWanted, progress;

    bool framesWanted GUARDED_BY(mutex) = false;
    bool ends GUARDED_BY(mutex) = false;
    std::uint64_t flushesAsked GUARDED_BY(mutex) = 0, flushesDone GUARDED_BY(mutex) = 0;
    LogLsn writeBefore GUARDED_BY(mutex) = 0, lastCheckpoint GUARDED_BY(mutex) = 0;

    std::vector<Candidate> round GUARDED_BY(mutex);
    std::size_t next GUARDED_BY(mutex) = 0;
    unsigned underway GUARDED_BY(mutex) = 0;
    bool isFlush GUARDED_BY(mutex) = false;

    std::uint64_t pagesWritten GUARDED_BY(mutex) = 0, emptyRounds GUARDED_BY(mutex) = 0;
    std::atomic<int> latchWaits{0};
    std::vector<ThreadIndex> threads; // used only by the thread that starts and ends the pool
};
Writer writer;

class Batch // the buffers of one thread
{
public:
    Batch()
    {
        for (PagePointer& buffer : buffers) buffer = pkNewPage();
    }
    std::size_t write(std::span<const Candidate> candidates, bool isFlush); // number of pages written

private:
    void copy(const Candidate& candidate, LogLsn head, bool isFlush);
    void forceLog() const;

    std::array<PagePointer, lvmMaxBatch> buffers;
    std::array<LvmPage, lvmMaxBatch> pages;
    std::array<BufDesc*, lvmMaxBatch> descs;
    std::size_t count = 0;
};
} // namespace

// ---- One batch -----------------------------------------------------------------------------------------------------

// Latches the page, even if that takes long. False: the page has left the frame.
static bool awaitLatch(const Candidate& candidate) NO_THREAD_SAFETY_ANALYSIS
{
    (void)POINT("buf.copy.latch");
    writer.latchWaits++;
    BufDesc* const latched = bufLatchIfInPool(candidate.page);
    writer.latchWaits--;
    if (latched && latched != candidate.desc) latched->latch.release();
    return latched == candidate.desc;
}

// Copies a page into the batch, unless it is being changed and neither a flush nor the log's truncation needs it now.
void Batch::copy(const Candidate& candidate, LogLsn head, bool isFlush) NO_THREAD_SAFETY_ANALYSIS
{
    BufDesc& desc = *candidate.desc;
    const bool isShared = desc.latch.tryAcquireShared();
    if (!isShared && ((!isFlush && candidate.isYoung) || !awaitLatch(candidate))) return;
    bufSettle(desc);
    if (desc.page == candidate.page && desc.isDirty) {
        std::byte* const buffer = buffers[count].get();
        std::memcpy(buffer, desc.frame, lvmPageSize);
        lvmToggleStamp(desc.frame);
        desc.nextRecLsn = desc.isTemporary ? 0 : head;
        desc.copy = BufCopy::underway;
        desc.isDirty = false;
        BUFV->dirtyPages--;
        pages[count] = {candidate.page, buffer};
        descs[count++] = &desc;
    }
    isShared ? desc.latch.releaseShared() : desc.latch.release();
}

void Batch::forceLog() const
{
    LogLsn newest = 0;
    for (std::size_t i = 0; i < count; i++) newest = std::max(newest, dbPageLsn(pages[i].buffer));
    logForce(newest);
}

std::size_t Batch::write(std::span<const Candidate> candidates, bool isFlush) NO_THREAD_SAFETY_ANALYSIS
{
    count = 0;
    const LogLsn head = logGetHeadLsn();
    for (const Candidate& candidate : candidates) copy(candidate, head, isFlush);
    if (count == 0) return 0;
    forceLog();
    TRACE(BUFWRITE, "Writing %zu pages from page %u on\n", count, pages[0].page);
    (void)POINT("buf.write");
    DbSnapshot::keep({pages.data(), count});
    if (const LvmRc rc = lvmBatchWrite(lvDb, {pages.data(), count})) {
        outDiagf(HERE, "Code %d from the volume manager: pages of the database cannot be written.~", rc);
        pkException("BUF087");
    }
    for (std::size_t i = 0; i < count; i++) {
        BufDesc& desc = *descs[i];
        desc.copy = BufCopy::written;
        if (!desc.latch.tryAcquireShared()) continue; // the latch's holder, or the next one, calls bufSettle
        bufSettle(desc);
        desc.latch.releaseShared();
    }
    return count;
}

// ---- Rounds --------------------------------------------------------------------------------------------------------

static std::vector<Candidate> findCandidates(const Work& work)
{
    std::vector<Candidate> found;
    const std::uint32_t count = BUFV->count, size = BUFV->size;
    for (std::uint32_t i = 0; i < count; i++) {
        BufDesc& desc = BUFV->desc(i);
        const LogLsn recLsn = desc.recLsn;
        const bool isOld = recLsn != 0 && recLsn < work.before;
        const bool isInTheWay = (work.everything || i >= size) && (desc.isDirty || desc.copy == BufCopy::written);
        if (isOld || isInTheWay || (work.logged && recLsn != 0)) found.push_back({!isOld, desc.page, &desc});
    }
    std::sort(found.begin(), found.end(), [](const Candidate& a, const Candidate& b) {
        return std::tie(a.isYoung, a.page) < std::tie(b.isYoung, b.page);
    });
    return found;
}

static void writeNextBatch(Batch& batch) REQUIRES(writer.mutex)
{
    const std::size_t first = writer.next, size = std::min(lvmMaxBatch, writer.round.size() - first);
    const bool isFlush = writer.isFlush;
    const std::span<const Candidate> candidates{&writer.round[first], size};
    writer.next += size;
    writer.underway++;
    std::size_t written;
    {
        const Unlocked unlocked(writer.mutex);
        written = batch.write(candidates, isFlush);
    }
    writer.underway--;
    writer.pagesWritten += written;
    writer.progress.broadcast();
}

static void writeRound(const Work& work, Batch& batch) REQUIRES(writer.mutex)
{
    std::vector<Candidate> found;
    {
        const Unlocked unlocked(writer.mutex);
        found = findCandidates(work);
    }
    writer.round = std::move(found);
    writer.next = 0;
    writer.isFlush = work.logged;
    if (writer.round.size() > lvmMaxBatch) writer.helpWanted.broadcast();
    while (writer.next < writer.round.size()) writeNextBatch(batch);
    while (writer.underway > 0) writer.progress.wait(writer.mutex);
}

// Waits for work. The result is empty only when the pool ends.
static Work awaitWork(bool isFruitful) REQUIRES(writer.mutex)
{
    static constexpr std::uint32_t restMs = 100;
    for (;;) {
        const bool isManyDirty = BUFV->dirtyPages >= BUFV->dirtyLimit;
        Work work;
        work.everything = std::exchange(writer.framesWanted, false) || (isManyDirty && isFruitful);
        work.logged = writer.flushesAsked > writer.flushesDone;
        work.before = std::exchange(writer.writeBefore, 0);
        if (work || writer.ends) return work;
        if (!isManyDirty && BUFV->count <= BUFV->size)
            writer.wanted.wait(writer.mutex);
        else if (!writer.wanted.waitFor(writer.mutex, restMs))
            return {isManyDirty, false, 0, true};
    }
}

static int writerThread()
{
    Batch batch;
    const Locked lock(writer.mutex);
    bool isFruitful = true;
    while (const Work work = awaitWork(isFruitful)) {
        const std::uint64_t flushes = writer.flushesAsked, before = writer.pagesWritten;
        writeRound(work, batch);
        isFruitful = writer.pagesWritten > before;
        if (!isFruitful && work.everything) writer.emptyRounds++;
        if (work.logged) writer.flushesDone = flushes;
        writer.progress.broadcast();
        const Unlocked unlocked(writer.mutex);
        bufGiveFramesBack();
    }
    return 0;
}

static int helperThread()
{
    Batch batch;
    const Locked lock(writer.mutex);
    while (!writer.ends) {
        if (writer.next < writer.round.size())
            writeNextBatch(batch);
        else
            writer.helpWanted.wait(writer.mutex);
    }
    return 0;
}

int bufStartWriter()
{
    static constexpr int helpers = 3;
    {
        const Locked lock(writer.mutex);
        writer.ends = writer.framesWanted = false;
        writer.writeBefore = writer.lastCheckpoint = 0;
        writer.round.clear();
        writer.next = 0;
    }
    for (int i = 0; i <= helpers; i++) {
        ThreadIndex thread;
        if (pkCreateThread("DbBufferWriter", i == 0 ? writerThread : helperThread, &thread) != 0) return -1;
        writer.threads.push_back(thread);
    }
    return 0;
}

void bufStopWriter()
{
    {
        const Locked lock(writer.mutex);
        writer.ends = true;
        writer.wanted.broadcast();
        writer.helpWanted.broadcast();
    }
    for (const ThreadIndex thread : writer.threads) pkJoinThread(thread);
    writer.threads.clear();
}

// ---- Requests ------------------------------------------------------------------------------------------------------

void bufWakeWriter()
{
    const Locked lock(writer.mutex);
    writer.wanted.signal();
}

// Asks the writer for free frames and waits, but not long if the writer waits for a latch.
bool bufAwaitFrames()
{
    static constexpr std::uint32_t latchIsSoonFreeMs = 5;
    const Locked lock(writer.mutex);
    writer.framesWanted = true;
    writer.wanted.signal();
    const std::uint64_t written = writer.pagesWritten, rounds = writer.emptyRounds;
    while (writer.pagesWritten == written && writer.emptyRounds == rounds)
        if (!writer.progress.waitFor(writer.mutex, latchIsSoonFreeMs) && writer.latchWaits > 0) return false;
    return writer.pagesWritten != written;
}

void bufFullFlush()
{
    const Locked lock(writer.mutex);
    const std::uint64_t mine = ++writer.flushesAsked;
    writer.wanted.signal();
    while (writer.flushesDone < mine) writer.progress.wait(writer.mutex);
}

static void writeDirtyPage(PageAddr page, LogLsn recLsn)
{
    std::byte record[16] = {std::byte{recDirtyPage}};
    putLe32(record + 4, page);
    putLe64(record + 8, recLsn);
    logWriteRecord(logDb, record);
}

// Logs the list of changed pages. A page that is read in after the checkpoint's begin need not be listed.
void bufCheckpoint()
{
    const std::uint32_t count = BUFV->count;
    for (std::uint32_t i = 0; i < count; i++) {
        const BufDesc& desc = BUFV->desc(i);
        const PageAddr page = desc.page;
        const LogLsn recLsn = desc.recLsn;
        if (recLsn != 0 && page != dbNullPage) writeDirtyPage(page, recLsn);
    }
    const Locked lock(writer.mutex);
    writer.writeBefore = std::exchange(writer.lastCheckpoint, logGetHeadLsn());
    writer.wanted.signal();
}

// The log's head is read first, since pages that are changed later need no older record.
LogLsn bufMinRecLsn()
{
    LogLsn oldest = logGetHeadLsn();
    const std::uint32_t count = BUFV->count;
    for (std::uint32_t i = 0; i < count; i++)
        if (const LogLsn recLsn = BUFV->desc(i).recLsn) oldest = std::min(oldest, recLsn);
    return oldest;
}

// ---- Pages that are no longer needed -------------------------------------------------------------------------------

// Whether a temporary page still has logged changes from before it became temporary.
static bool hasUnwrittenLoggedChanges(const BufDesc& desc) { return desc.isTemporary && desc.recLsn != 0; }

// Discards a page, unless it must be written. Not null: the page is still being written; call this again afterwards.
static BufDesc* discard(PageAddr page) NO_THREAD_SAFETY_ANALYSIS
{
    BufDesc* const desc = bufLatchIfInPool(page);
    if (!desc) return nullptr;
    bufSettle(*desc);
    const bool isKept = hasUnwrittenLoggedChanges(*desc), isUnderway = desc->copy == BufCopy::underway;
    if (!isKept) {
        if (desc->isDirty.exchange(false)) BUFV->dirtyPages--;
        bufSettle(*desc);
        if (!isUnderway) bufForgetPage(*desc);
    }
    desc->latch.release();
    return isKept || !isUnderway ? nullptr : desc;
}

void bufDiscardPages(PageAddr first, std::uint32_t count)
{
    for (PageAddr page = first; page < first + count; page++) {
        while (const BufDesc* const desc = discard(page)) {
            (void)POINT("buf.discard.wait");
            const Locked lock(writer.mutex);
            while (desc->copy == BufCopy::underway) writer.progress.wait(writer.mutex);
        }
    }
}

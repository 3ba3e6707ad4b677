// Changed pages on their way to the volumes. The writer works in rounds: it looks through the whole pool for what
// should be written, sorts it by address, and its threads write that in batches. A page is in one batch at a time,
// since a round begins when the last one is over.
//
// A page is copied under its latch and written without it. Whatever is logged after the log's head was read for a batch
// may be missing in its copies, and nothing older is.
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
    bool isYoung; // the others hold back the end of the log
    PageAddr page;
    bufDesc* desc;
};

struct Work { // of a round
    bool everything = false;
    bool logged = false;    // a flush: waits for latches
    logLsn before = 0;      // pages that lack an older record
    bool leftovers = false; // what is in the way and nobody asks for

    explicit operator bool() const { return everything || logged || before != 0 || leftovers; }
};

struct Writer {
    pkMutex mutex{"page writers"};
    pkCondition wanted, helpWanted, progress;

    // What is asked of it.
    bool framesWanted GUARDED_BY(mutex) = false;
    bool ends GUARDED_BY(mutex) = false;
    std::uint64_t flushesAsked GUARDED_BY(mutex) = 0, flushesDone GUARDED_BY(mutex) = 0;
    logLsn writeBefore GUARDED_BY(mutex) = 0, lastCheckpoint GUARDED_BY(mutex) = 0;

    // The round.
    std::vector<Candidate> round GUARDED_BY(mutex);
    std::size_t next GUARDED_BY(mutex) = 0;
    unsigned underway GUARDED_BY(mutex) = 0; // batches
    bool isFlush GUARDED_BY(mutex) = false;

    std::uint64_t pagesWritten GUARDED_BY(mutex) = 0, emptyRounds GUARDED_BY(mutex) = 0;
    std::atomic<int> latchWaits{0};   // of its threads
    std::vector<ThreadIndex> threads; // of whoever starts and ends the pool
};
Writer writer;

class Batch // buffers of one thread
{
public:
    Batch()
    {
        for (PagePointer& buffer : buffers) buffer = pkNewPage();
    }
    std::size_t write(std::span<const Candidate> candidates, bool isFlush); // how many pages

private:
    void copy(const Candidate& candidate, logLsn head, bool isFlush);
    void forceLog() const;

    std::array<PagePointer, lvmMaxBatch> buffers;
    std::array<lvmPage, lvmMaxBatch> pages;
    std::array<bufDesc*, lvmMaxBatch> descs;
    std::size_t count = 0;
};
} // namespace

// ---- One batch -----------------------------------------------------------------------------------------------------

// False: the page has left the frame, which may be no part of the pool any more; then it is on the volume.
static bool awaitLatch(const Candidate& candidate) NO_THREAD_SAFETY_ANALYSIS
{
    (void)POINT("buf.copy.latch");
    writer.latchWaits++;
    bufDesc* const latched = bufLatchIfInPool(candidate.page);
    writer.latchWaits--;
    if (latched && latched != candidate.desc) latched->latch.release();
    return latched == candidate.desc;
}

// A page that somebody changes right now is left to the next round, unless a flush needs it or the log's end.
void Batch::copy(const Candidate& candidate, logLsn head, bool isFlush) NO_THREAD_SAFETY_ANALYSIS
{
    bufDesc& desc = *candidate.desc;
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
    logLsn newest = 0;
    for (std::size_t i = 0; i < count; i++) newest = std::max(newest, dbPageLsn(pages[i].buffer));
    logForce(newest);
}

std::size_t Batch::write(std::span<const Candidate> candidates, bool isFlush) NO_THREAD_SAFETY_ANALYSIS
{
    count = 0;
    const logLsn head = logGetHeadLsn();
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
        bufDesc& desc = *descs[i];
        desc.copy = BufCopy::written;
        if (!desc.latch.tryAcquireShared()) continue; // whoever has it settles it, or the next one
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
        bufDesc& desc = BUFV->desc(i);
        const logLsn recLsn = desc.recLsn;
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

// Nothing: the pool ends. While nobody asks, what the last round could not write is tried again now and then.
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
    static constexpr int helpers = 3; // a disk does several writes at once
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

// ---- What others ask for -------------------------------------------------------------------------------------------

void bufWakeWriter()
{
    const Locked lock(writer.mutex);
    writer.wanted.signal();
}

// The caller may hold the very latch that the writer waits for.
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

static void writeDirtyPage(PageAddr page, logLsn recLsn)
{
    std::byte record[16] = {std::byte{recDirtyPage}};
    putLe32(record + 4, page);
    putLe64(record + 8, recLsn);
    logWriteRecord(logDb, record);
}

// A frame that changes its page while this looks at it holds one that was brought in after the checkpoint's begin.
void bufCheckpoint()
{
    const std::uint32_t count = BUFV->count;
    for (std::uint32_t i = 0; i < count; i++) {
        const bufDesc& desc = BUFV->desc(i);
        const PageAddr page = desc.page;
        const logLsn recLsn = desc.recLsn;
        if (recLsn != 0 && page != dbNullPage) writeDirtyPage(page, recLsn);
    }
    const Locked lock(writer.mutex);
    writer.writeBefore = std::exchange(writer.lastCheckpoint, logGetHeadLsn());
    writer.wanted.signal();
}

// The head is read first: whoever begins to change a page after it was looked at, logs behind that.
logLsn bufMinRecLsn()
{
    logLsn oldest = logGetHeadLsn();
    const std::uint32_t count = BUFV->count;
    for (std::uint32_t i = 0; i < count; i++)
        if (const logLsn recLsn = BUFV->desc(i).recLsn) oldest = std::min(oldest, recLsn);
    return oldest;
}

// ---- Pages that nobody needs any more ------------------------------------------------------------------------------

// What a temporary page's former life had logged is still missing on the volume; then it is written all the same.
static bool isOwedToLog(const bufDesc& desc) { return desc.isTemporary && desc.recLsn != 0; }

// Null: it is done; else the page is being written now and must stay until then.
static bufDesc* discard(PageAddr page) NO_THREAD_SAFETY_ANALYSIS
{
    bufDesc* const desc = bufLatchIfInPool(page);
    if (!desc) return nullptr;
    bufSettle(*desc);
    const bool isKept = isOwedToLog(*desc), isUnderway = desc->copy == BufCopy::underway;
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
        while (const bufDesc* const desc = discard(page)) {
            (void)POINT("buf.discard.wait");
            const Locked lock(writer.mutex);
            while (desc->copy == BufCopy::underway) writer.progress.wait(writer.mutex);
        }
    }
}

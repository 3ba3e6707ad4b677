// The buffer pool over a real log and real volumes.
#include <random>
#include <thread>

#include "db/buf_private.h"
#include "log/logfixture.h"
#include "platform/thread.h"

// Fixture for a pool of a chosen size. A test calls start first; the helpers then change pages the
// way the database does, with a log record for the change, and look at the result in the pool or
// directly on the volume.
struct Buf : LogTest {
    static constexpr std::uint32_t databasePages = 2048;

    void start(std::uint32_t frames)
    {
        ASSERT_EQ(lvmInstall(std::vector{makeVolume("log", 33)}, std::vector{makeVolume("db", 9)}), lvmOk);
        ASSERT_EQ(logFormat(), 0);
        lvmEnd();
        ASSERT_EQ(LogTest::start(), 0);
        ASSERT_EQ(bufInit(frames), 0);
    }
    ~Buf() override
    {
        // Points still held by a test that broke off are dropped before the pool shuts down.
        pointsForget();
        bufEnd();
    }

    // Supplies a real LSN for a change. The owner is logTm, so listedPages, which picks the
    // records of logDb, does not mistake these for checkpoint entries.
    static LogLsn log(PageAddr page)
    {
        std::byte body[100] = {};
        putLe32(body, page);
        return logWriteRecord(logTm, body);
    }
    // Leaves the bytes outside the logged range alone, because the pool keeps its own data there,
    // such as the stamp at byte 4092.
    static void fill(const BufPage& page, std::uint64_t value)
    {
        for (std::size_t at = dbLoggedFrom; at < dbLoggedTo; at += 8) putLe64(page.data() + at, value);
    }
    static bool holds(const std::byte* page, std::uint64_t value)
    {
        for (std::size_t at = dbLoggedFrom; at < dbLoggedTo; at += 8)
            if (le64(page + at) != value) return false;
        return true;
    }
    // The record is logged and the page marked with its LSN under one latch, which ends when page
    // goes out of scope. A temporary page must not go through here, since it has no log record.
    static LogLsn change(PageAddr address, std::uint64_t value, BufMode mode = BufMode::exclusive)
    {
        BufPage page = bufLatchPage(address, mode);
        fill(page, value);
        const LogLsn lsn = log(address);
        page.changed(lsn);
        return lsn;
    }
    // Reads past the pool into a private buffer, so a change that has not been written yet does
    // not show.
    static bool isOnVolume(PageAddr page, std::uint64_t value)
    {
        const PagePointer buffer = pkNewPage();
        EXPECT_EQ(lvmReadPage(lvDb, page, buffer.get()), lvmOk);
        return holds(buffer.get(), value);
    }
    // Gives up after 1000 rounds, so surplus frames that stay show up as a wrong count instead of
    // a hanging test.
    static std::uint32_t framesGivenBack() // waits until surplus frames are freed
    {
        for (int i = 0; i < 1000 && BUFV->count > BUFV->size; i++) threadSleep(10);
        return BUFV->count;
    }
};

// Each thread latches up to four pages at a time, in the order of their addresses. The latch of a page also guards its
// entry in the model, which has the page's expected content.
TEST_F(Buf, RandomWorkInASmallPoolMatchesAModel)
{
    // Eight threads with up to four latches each can hold 32 pages, twice the 16 frames. Temporary
    // pages start behind the modelled ones, ten to a thread: thread 3 uses 330 to 339.
    static constexpr int threadCount = 8, rounds = 1000;
    static constexpr PageAddr pages = 300, temporaryFrom = 300, temporaryPages = 10;
    start(16);
    std::vector<std::uint64_t> model(pages);
    for (PageAddr page = 0; page < pages; page++) change(page, model[page] = page, BufMode::fresh);

    const unsigned seed = std::random_device{}();
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    std::atomic<int> faults{0};
    // Temporary pages are changed without a log record and dropped at the end, so the thread can
    // make the same addresses afresh later. No model is needed, because no other thread touches
    // them.
    const auto useTemporaryPages = [&](PageAddr first, std::uint64_t value) {
        for (PageAddr page = first; page < first + temporaryPages; page++) {
            BufPage made = bufLatchPage(page, BufMode::temporaryFresh);
            fill(made, value + page);
            made.changedTemporary();
        }
        for (PageAddr page = first; page < first + temporaryPages; page++)
            faults += !holds(bufLatchPage(page, BufMode::temporary).data(), value + page);
        bufDiscardPages(first, temporaryPages);
    };
    const auto work = [&](unsigned number) {
        std::mt19937 random(seed + number);
        for (int round = 0; round < rounds; round++) {
            std::vector<PageAddr> wanted(1 + random() % 4);
            // Half of the picks fall on the first ten pages, which makes the threads meet at the
            // same latches.
            for (PageAddr& page : wanted) page = random() % 2 ? random() % 10 : random() % pages;
            // With a common order two threads cannot wait for each other in a circle. Duplicates
            // go, since a thread that latches a page a second time could wait for itself.
            std::sort(wanted.begin(), wanted.end());
            wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
            std::vector<BufPage> latched;
            for (const PageAddr address : wanted) {
                const bool changes = random() % 2;
                latched.push_back(bufLatchPage(address, changes ? BufMode::exclusive : BufMode::shared));
                BufPage& page = latched.back();
                faults += page.address() != address || !holds(page.data(), model[address]);
                // One in four pages latched exclusively stays unchanged, so the pool must also
                // cope with a latch that brings no change.
                if (!changes || random() % 4 == 0) continue;
                fill(page, model[address] = random());
                page.changed(log(address));
            }
            // The latches are dropped before the thread asks for further pages, so it waits for
            // nothing while others wait for it.
            latched.clear();
            if (random() % 50 == 0) bufPrefetch(wanted);
            if (random() % 200 == 0) useTemporaryPages(temporaryFrom + number * temporaryPages, random());
        }
    };
    std::atomic<unsigned> working{threadCount};
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < threadCount; i++)
        threads.emplace_back([&, i] {
            work(i);
            working--;
        });
    while (working > 0)
        for (std::uint32_t size : {400, 40, 1600, 64}) {
            bufCheckpoint();
            EXPECT_NE(bufChangeEmptyList(size), 3);
            bufFullFlush();
            EXPECT_LE(bufMinRecLsn(), logGetHeadLsn());
        }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(faults, 0);
    EXPECT_EQ(framesGivenBack(), 16u);

    bufFullFlush();
    // With no changed page left, nothing in the log is needed any more and the minimum is the head
    // of the log.
    EXPECT_EQ(bufMinRecLsn(), logGetHeadLsn());
    EXPECT_EQ(BUFV->dirtyPages, 0);
    for (PageAddr page = 0; page < pages; page++) EXPECT_TRUE(isOnVolume(page, model[page])) << "page " << page;
}

TEST_F(Buf, APageIsWrittenAfterItsLogRecords)
{
    start(64);
    change(7, 1, BufMode::fresh);
    bufFullFlush();
    // Returns the low bit of byte 4092 as it is on the volume. It flips with a write, so an equal
    // value would mean that the page was not written again.
    const auto stamp = [] {
        const PagePointer page = pkNewPage();
        EXPECT_EQ(lvmReadPage(lvDb, 7, page.get()), lvmOk);
        return std::to_integer<int>(page[4092]) & 1;
    };
    const int before = stamp();
    change(7, 2);
    pointHold("log.write");
    std::thread flush(bufFullFlush);
    EXPECT_TRUE(pointAwait("log.write"));
    // While the log write is held, the volume must still have the old content; otherwise a crash
    // here would leave a change without its log record.
    EXPECT_TRUE(isOnVolume(7, 1));
    pointRelease("log.write");
    flush.join();
    EXPECT_TRUE(isOnVolume(7, 2));
    EXPECT_NE(stamp(), before); // a new stamp for each write
}

TEST_F(Buf, AFullFlushWaitsForPagesThatAreBeingChanged)
{
    start(64);
    change(7, 1, BufMode::fresh);
    BufPage page = bufLatchPage(7, BufMode::exclusive);
    fill(page, 2);
    const LogLsn lsn = log(7); // the change is logged, but the page is not marked as changed yet
    pointHold("buf.copy.latch");
    std::thread flush(bufFullFlush);
    EXPECT_TRUE(pointAwait("buf.copy.latch"));
    // The flush goes on to a latch that this thread still has. It has to wait there, because
    // skipping the page as unchanged would miss a change that is already in the log.
    pointRelease("buf.copy.latch");
    page.changed(lsn);
    page.release();
    flush.join();
    EXPECT_TRUE(isOnVolume(7, 2));
}

TEST_F(Buf, AFlushPassesByFramesThatAreGivenBackMeanwhile)
{
    start(64);
    for (PageAddr page = 0; page < 64; page++) change(page, page, BufMode::fresh);
    bufFullFlush();
    // The latch on page 63 stops the flush at a frame it has already chosen.
    BufPage last = bufLatchPage(63, BufMode::exclusive);
    pointHold("buf.copy.latch");
    std::thread flush(bufFullFlush);
    EXPECT_TRUE(pointAwait("buf.copy.latch"));
    last.release();
    // Shrinks the pool from 64 to 32 frames while the flush is stopped, so frames it meant to
    // visit can be gone when it continues.
    EXPECT_EQ(bufChangeEmptyList(32 * 4), 0);
    pointRelease("buf.copy.latch");
    flush.join();
    EXPECT_EQ(BUFV->count, 32u);
}

// Collects the pages that checkpoints between from and the head of the log have listed, with the
// address at byte 4 and the LSN at byte 8 of a record. If a page is listed twice, the later entry
// wins.
static std::map<PageAddr, LogLsn> listedPages(LogLsn from)
{
    std::map<PageAddr, LogLsn> pages;
    LogScan scan(from, logGetHeadLsn());
    for (LogRecord record; scan.next(record);)
        if (record.owner == logDb) pages[le32(&record.body[4])] = le64(&record.body[8]);
    return pages;
}

TEST_F(Buf, CheckpointsListWhatTheVolumesLack)
{
    start(64);
    const LogLsn begin = logGetHeadLsn(), seven = change(7, 1, BufMode::fresh);
    change(8, 1, BufMode::fresh);
    bufFullFlush();
    EXPECT_EQ(bufMinRecLsn(), logGetHeadLsn());

    // A page that is latched exclusively is listed, since it can change.
    {
        const BufPage latched = bufLatchPage(7, BufMode::exclusive), read = bufLatchPage(8, BufMode::shared);
        const LogLsn head = logGetHeadLsn();
        bufCheckpoint();
        // Page 7 is unchanged so far, so it is listed with the head of the log: a change still to
        // come cannot have an older LSN. Page 8 is latched for reading and does not appear.
        EXPECT_EQ(listedPages(begin), (std::map<PageAddr, LogLsn>{{7, head}}));
        EXPECT_EQ(bufMinRecLsn(), head);
    }
    EXPECT_EQ(bufMinRecLsn(), logGetHeadLsn());

    // For a page that changes while it is written, the log is needed only from that change on.
    const LogLsn written = change(8, 2);
    pointHold("buf.write");
    std::thread flush(bufFullFlush);
    EXPECT_TRUE(pointAwait("buf.write"));
    // Until the write is complete, the volume may lack the change, so its log record must still be
    // counted.
    EXPECT_LE(bufMinRecLsn(), written);
    const LogLsn missing = change(8, 3);
    pointRelease("buf.write");
    flush.join();
    EXPECT_GT(bufMinRecLsn(), written);
    EXPECT_LE(bufMinRecLsn(), missing);

    // At a restart a page is changed by an old log record.
    bufLatchPage(7, BufMode::exclusive).changed(seven);
    EXPECT_EQ(bufMinRecLsn(), seven);
}

TEST_F(Buf, NoOldImageComesBackByReadingAhead)
{
    start(16);
    for (PageAddr page = 0; page < 100; page++) change(page, page, BufMode::fresh);
    bufFullFlush();
    // A hundred pages went through 16 frames, so page 7 has to be read again. Without this the
    // prefetch would have nothing to do.
    ASSERT_FALSE(bufIsInPool(7));
    pointHold("buf.prefetch");
    const PageAddr wanted[] = {7, 8};
    bufPrefetch(wanted);
    EXPECT_TRUE(pointAwait("buf.prefetch"));
    // The change competes with a read of the same page that is under way. Whichever comes first,
    // the image from the volume must not replace the 1000.
    std::thread changer([] { change(7, 1000); });
    pointRelease("buf.prefetch");
    changer.join();
    EXPECT_TRUE(holds(bufLatchPage(7, BufMode::shared).data(), 1000));
    EXPECT_TRUE(holds(bufLatchPage(8, BufMode::shared).data(), 8));
}

TEST_F(Buf, DiscardedPagesAreNotWritten)
{
    start(64);
    for (const PageAddr page : {7, 8, 9}) change(page, 1, BufMode::fresh);
    bufFullFlush();
    change(9, 2); // this page is written in spite of the discard
    for (const PageAddr page : {7, 8, 9}) {
        BufPage made = bufLatchPage(page, BufMode::temporaryFresh);
        fill(made, 3);
        made.changedTemporary();
    }
    bufDiscardPages(7, 3);
    bufFullFlush();
    // Pages 7 and 8 had nothing left to write, so their temporary content vanishes and the volume
    // keeps 1. Page 9 still owed a logged change and is written with what it holds now, 3.
    EXPECT_TRUE(isOnVolume(7, 1));
    EXPECT_TRUE(isOnVolume(8, 1));
    EXPECT_TRUE(isOnVolume(9, 3));
    EXPECT_TRUE(holds(bufLatchPage(7, BufMode::shared).data(), 1));

    // A page must not be written after it was discarded.
    change(8, 4);
    pointHold("buf.write");
    std::thread flush(bufFullFlush);
    EXPECT_TRUE(pointAwait("buf.write"));
    // The second point proves that the discard really waits for the write in progress. Only then
    // is the write let go, and the page must be out of the pool afterwards.
    pointHold("buf.discard.wait");
    std::thread discard([] { bufDiscardPages(8, 1); });
    EXPECT_TRUE(pointAwait("buf.discard.wait"));
    pointRelease("buf.discard.wait");
    pointRelease("buf.write");
    discard.join();
    flush.join();
    EXPECT_FALSE(bufIsInPool(8));
}

TEST_F(Buf, MoreFramesAreHeldThanThereAre)
{
    start(16);
    std::vector<BufPage> held;
    std::thread flush;
    for (PageAddr page = 0; page < 24; page++) {
        held.push_back(bufLatchPage(page, BufMode::fresh));
        fill(held.back(), page);
        held.back().changed(log(page));
        // The flush starts while 20 pages are latched and can finish only after held.clear(), so
        // the join has to come after that.
        if (page == 19) flush = std::thread(bufFullFlush);
    }
    EXPECT_EQ(BUFV->count, 24u);
    held.clear();
    flush.join();
    EXPECT_EQ(framesGivenBack(), 16u);
    for (PageAddr page = 0; page < 24; page++) EXPECT_TRUE(holds(bufLatchPage(page, BufMode::shared).data(), page));
}

TEST_F(Buf, TheSizeChangesWhileItRuns)
{
    start(100);
    EXPECT_EQ(bufChangeEmptyList(100 * 4), 0);
    // A size that cannot be had is refused with 3, and the pool keeps its 100 frames.
    EXPECT_EQ(bufChangeEmptyList(UINT32_MAX), 3);
    EXPECT_EQ(bufGetStats().frames, 100u);
    EXPECT_EQ(bufChangeEmptyList(9999 * 4), 0); // more than one block of frames
    for (PageAddr page = 0; page < 2000; page++) change(page, page, BufMode::fresh);
    {
        std::vector<BufPage> held;
        for (PageAddr page = 0; page < 60; page++) held.push_back(bufLatchPage(page, BufMode::shared));
        // 197 KB is rounded up to 50 frames. Sixty pages are latched, so the target cannot be
        // reached yet and the answer is 97; the rest is given back once the latches are gone.
        EXPECT_EQ(bufChangeEmptyList(50 * 4 - 3), 97);
        for (const BufPage& page : held) EXPECT_TRUE(holds(page.data(), page.address()));
    }
    EXPECT_EQ(framesGivenBack(), 50u);
    for (PageAddr page = 0; page < 2000; page++)
        EXPECT_TRUE(holds(bufLatchPage(page, BufMode::shared).data(), page)) << "page " << page;
}

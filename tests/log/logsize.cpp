// Room in the log, truncation, and changes of the log's size.
#include <sys/wait.h>

#include <thread>

#include "log/logrecords.h"
#include "output/stream.h"

// Tests how much the log can take, when it is truncated, and how it grows and shrinks while in
// use. logReduce and logExtend may leave the work to a process; reduce() and extend() wait for its
// end, and segments() then checks that slots, volume and restart data agree. Sizes change in steps
// of 4 segments of a megabyte each. Most tests of such changes begin with fillLastPages(), which
// leaves the needed records where a reduction has to move them.
struct LogSize : LogRecords {
    static void await(ProcessNumber process)
    {
        // The process has ended when the search from its number on finds nothing or a different
        // number.
        for (ProcInfo info; procNextInfo(process, info) && info.number == process;) std::this_thread::yield();
    }
    static void reduce(std::uint32_t megabytes)
    {
        ProcessNumber process = 0;
        // logSizeOk does not mean that the log has shrunk: the process can still fail. It is 0 if
        // none was started, and then there is nothing to wait for.
        ASSERT_EQ(logReduce(megabytes, process), logSizeOk);
        if (process) await(process);
    }
    static void extend(std::uint32_t megabytes)
    {
        ProcessNumber process = 0;
        ASSERT_EQ(logExtend(megabytes, process), logSizeOk);
        await(process);
    }
    // Returns the number of segments. Checks that no change of size has left anything behind.
    static std::size_t segments()
    {
        const Locked lock(LOGV->mutex);
        // The slots, the volume's pages and both capacities in the restart data must tell the same
        // size, or a change was left half done.
        EXPECT_EQ(LOGV->slots.size() * logSegmentPages, lvmGetAllocatedPages(lvLog));
        EXPECT_TRUE(LOGV->restart.capacity == LOGV->slots.size() && LOGV->restart.newCapacity == LOGV->slots.size());
        EXPECT_FALSE(LOGV->resizing);
        std::size_t empty = 0;
        for (const LogSlot& slot : LOGV->slots) {
            EXPECT_NE(slot.state, LogSlotState::reserved);
            empty += slot.state == LogSlotState::empty;
        }
        EXPECT_EQ(empty, LOGV->emptySlots);
        return LOGV->slots.size();
    }

    // Eight segments are filled and then given up, so that the needed records lie in slots near
    // the end of the twelve. Shrinking to four must copy them first.
    void fillLastPages()
    {
        begin(12);
        writeSegments(8);
        first = lsns.size();
        write(1200);
        logForce(lsns.back()); // a segment gets its slot when it is written
        logTruncate(lsns[first]);
    }
    std::size_t first = 0; // the first record that is still needed

    // Runs `work` in a process that kills itself when it reaches `point` for the `pass`th time.
    template <typename Work> void endAt(const char* point, unsigned pass, Work work)
    {
        SCOPED_TRACE(std::string(point) + " " + std::to_string(pass));
        // Stopped before the fork: a child has only the thread that forked, so it must start the
        // log itself. The parent starts it again when the child is dead.
        stop();
        const pid_t child = fork();
        if (child == 0) {
            pointEnd(point, pass);
            // `work` must not log records: the parent's `lsns` would not know them, and
            // expectAll() would fail.
            if (start() == 0) work();
            // Reached when the point was not. The parent sees a normal exit instead of a signal
            // and fails. _exit leaves out the exit handlers that the child got from the parent.
            _exit(1);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFSIGNALED(status)) << "it has not come there";
        ASSERT_EQ(start(), 0);
        segments();
        expectAll(first);
    }
};

// ---- Room -----------------------------------------------------------------------------------------------------------

// Promised space can always be used, whatever else was logged.
TEST_F(LogSize, promisesAreKept)
{
    static constexpr std::uint64_t promised = 700'000;
    for (const std::uint32_t pages : {16u, 4096u}) {
        ringPages = pages;
        begin(4);
        for (int round = 0; round < 5; round++) {
            // Each round logs until the promise can no longer be given on top, then uses up what
            // was promised. The last truncation keeps one record, so the next round has nearly the
            // whole log again.
            const std::uint64_t before = logGetHeadLsn();
            while (logReserve(1000, promised)) write(1);
            EXPECT_GT(logGetHeadLsn() - before, 1u << 20) << "so small a log can be used, too";
            // Only bodies are counted, so the headers come on top of the 700,000 bytes. The step
            // looks at the record that was just written.
            for (std::uint64_t written = 0; written < promised; written += body(lsns.size() - 1).size()) write(1);
            logForce(logGetHeadLsn());
            expectAll(first);
            EXPECT_FALSE(logReserve(1000, promised));
            first = lsns.size() - 1;
            logTruncate(lsns[first]);
            EXPECT_TRUE(logReserve(0, 0));
        }
        stop();
        lsns.clear();
        first = 0;
        ASSERT_EQ(fileRemove(folder / "log"), 0);
        ASSERT_EQ(fileRemove(folder / "db"), 0);
    }
}

TEST_F(LogSize, isNotTruncatedPastAScan)
{
    begin(4);
    writeSegments(2);
    {
        // While the scan lives, truncation stops at its first record. The block ends it, and the
        // same call then goes through.
        LogScan scan(lsns[10], logGetHeadLsn());
        logTruncate(lsns.back());
        EXPECT_EQ(logGetTruncLsn(), lsns[10]);
        LogRecord record;
        for (std::size_t i = 10; i < lsns.size(); i++) ASSERT_TRUE(scan.next(record)) << i;
    }
    logTruncate(lsns.back());
    EXPECT_EQ(logGetTruncLsn(), lsns.back());
    restart();
    // The exact LSN does not outlast a restart: the log comes back truncated at the start of that
    // segment.
    EXPECT_EQ(logGetTruncLsn(), logSegBaseLsn(lsns.back()));
}

TEST_F(LogSize, transactionsAreSlowedDownAsItFills)
{
    // Static, so that the lambdas below can use them without a capture.
    static int delay, pinning, cancelled;
    delay = pinning = cancelled = 0;
    begin(16);
    logSetUsers(
        {[](LogLsn) { return pinning > 0 && ++cancelled; }, nullptr, [](int milliseconds) { delay = milliseconds; }});
    const auto fillTo = [&](std::uint64_t percent) {
        EXPECT_TRUE(logReserve(0, 0));
        const LogSpace space = logQuerySpace();
        // The log is filled by a promise, not by records. With 4000 usable pages and 100 in use,
        // 80 percent takes 3200 + 8 - 100 = 3108 pages. The earlier promise is taken back first.
        const std::uint64_t pages = space.usablePages * percent / 100 + 8 - space.pagesInUse;
        EXPECT_TRUE(logReserve(0, pages * 3993));
        logCheckTxnDelay();
        return delay;
    };
    EXPECT_EQ(fillTo(80), 0);
    EXPECT_EQ(fillTo(82), 3);
    // 78 keeps the delay although 80 had none before: once set, it goes only when the log is
    // clearly emptier. At 90, too, the 300 stays, and at 70 it is gone.
    EXPECT_EQ(fillTo(78), 3);
    EXPECT_EQ(fillTo(92), 30);
    EXPECT_EQ(fillTo(96), 300);
    pinning = 1;
    EXPECT_EQ(fillTo(90), 300);
    EXPECT_EQ(cancelled, 1);
    EXPECT_EQ(fillTo(70), 0);
    logSetUsers({});
}

// ---- Changes of size ------------------------------------------------------------------------------------------------

TEST_F(LogSize, growsAndShrinks)
{
    fillLastPages();
    // 5 megabytes are rounded up to 8, which leaves 4 of the 12 segments. In the same way
    // extend(1) adds 4.
    reduce(5);
    EXPECT_EQ(segments(), 4u);
    expectAll(first);
    while (logReserve(0, 0)) write(1);
    expectAll(first);
    extend(1);
    EXPECT_EQ(segments(), 8u);
    EXPECT_TRUE(logReserve(0, 0));
    writeSegments(3);
    restart();
    EXPECT_EQ(segments(), 8u);
    expectAll(first);
    ProcessNumber process = 0;
    const OutStream out = outOpenStream({}, catchNothing, StreamType::command);
    // With a stream, the call returns only when the change is done, so no await() is needed.
    EXPECT_EQ(logExtend(4, process, out.get()), logSizeOk);
    EXPECT_EQ(segments(), 12u) << "it has waited for the end";
    outCloseStream(out);

    // With 12 segments the volumes are full: even 1 megabyte would need 4 more.
    for (const std::uint32_t megabytes : {1U, UINT32_MAX}) EXPECT_EQ(logExtend(megabytes, process), logSizeNoRoom);
    EXPECT_EQ(logReduce(8, process), logSizeCannotReduce) << "too much is in use";
    // This would leave no segment at all.
    EXPECT_EQ(logReduce(12, process), logSizeCannotReduce);
    EXPECT_EQ(segments(), 12u);
}

TEST_F(LogSize, isUsedWhileSegmentsMove)
{
    fillLastPages();
    std::atomic<bool> isOver{false};
    std::thread user([&] {
        while (!isOver && logReserve(0, 0)) {
            write(1);
            logForce(lsns.back());
            // The index runs from `first` to the newest record, as older ones have been truncated.
            expectRead(first + lsns.size() * 7919 % (lsns.size() - first));
        }
    });
    reduce(4);
    extend(4);
    isOver = true;
    // Only the user thread touches `lsns` until here, so it must be joined before expectAll()
    // reads them.
    user.join();
    expectAll(first);
    restart();
    EXPECT_EQ(segments(), 12u);
    expectAll(first);
}

TEST_F(LogSize, aChangeThatAPowerFailureStopsIsFinishedOrUndone)
{
    fillLastPages();
    const auto toFour = [] { reduce(8); };
    endAt("log.reduce.copy", 3, toFour);
    endAt("log.reduce.copied", 1, toFour);
    endAt("log.reduce.beforeClear", 1, toFour);
    endAt("log.reduce.copied", 1, toFour);
    // The four changes above were undone. Had one been finished, the next reduce(8) would have
    // been refused, and its point not reached.
    EXPECT_EQ(segments(), 12u);
    // From this point on the start finishes the reduction instead of undoing it.
    endAt("log.reduce.beforeRestartRecord", 1, toFour);
    EXPECT_EQ(segments(), 4u);

    const auto toEight = [] { extend(4); };
    endAt("log.extend.beforeVolume", 1, toEight);
    endAt("log.extend.format", 1, toEight);
    endAt("log.extend.format", 3, toEight);
    endAt("log.extend.beforeRestartRecord", 1, toEight);
    EXPECT_EQ(segments(), 4u);
    extend(4);
    EXPECT_EQ(segments(), 8u);
}

TEST_F(LogSize, aChangeThatFailsLeavesNothingBehind)
{
    fillLastPages();
    pointFail("log.reduce.copy", 5, 5); // in the second segment
    reduce(8);
    EXPECT_EQ(segments(), 12u);
    restart();
    expectAll(first);

    pointsForget();
    pointHold("log.reduce.copy");
    ProcessNumber process = 0;
    ASSERT_EQ(logReduce(8, process), logSizeOk);
    ASSERT_TRUE(pointAwait("log.reduce.copy"));
    ProcessNumber second = 0;
    EXPECT_EQ(logExtend(4, second), logSizeBusy);
    // The process is cancelled while the point holds it, so that it finds this out in the middle
    // of copying.
    EXPECT_EQ(procCancelProcess(process), procOk);
    pointRelease("log.reduce.copy");
    await(process);
    EXPECT_EQ(segments(), 12u);
    restart();
    expectAll(first);

    reduce(8);
    pointFail("log.extend.format", 5, 2);
    extend(4);
    EXPECT_EQ(segments(), 4u);
}

// A truncation must not free slots that are about to be removed.
TEST_F(LogSize, isTruncatedAndWrittenWhileSegmentsMove)
{
    fillLastPages();
    pointHold("log.reduce.beforeClear");
    ProcessNumber process = 0;
    ASSERT_EQ(logReduce(8, process), logSizeOk);
    ASSERT_TRUE(pointAwait("log.reduce.beforeClear"));
    // The segments have been copied, but their old slots are not yet gone. What is written now
    // must get slots among the four that stay, or expectAll() would miss it.
    writeSegments(1);
    first = lsns.size() - 1;
    logTruncate(lsns[first]);
    writeSegments(1);
    logForce(logGetHeadLsn());
    pointRelease("log.reduce.beforeClear");
    await(process);
    EXPECT_EQ(segments(), 4u);
    expectAll(first);
    restart();
    expectAll(first);
}

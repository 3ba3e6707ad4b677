// Appending and forcing: by many threads, over many pages, and with a small ring.
#include <thread>

#include "log/logfixture.h"
#include "platform/thread.h"

using Body = std::vector<std::byte>;

// Reads a record back and checks that it carries the LSN it was asked for. A failed read is noted,
// but the test goes on.
static Body readBody(LogLsn lsn)
{
    LogRecord record;
    EXPECT_EQ(logReadRecord(lsn, record), 0);
    EXPECT_EQ(record.lsn, lsn);
    return record.body;
}

TEST_F(LogTest, RecordsLieOneBehindTheOther)
{
    format(4);
    ASSERT_EQ(start(), 0);
    LogLsn expected = logGetHeadLsn();
    // Segment 1, page 1, behind the page header of 16 bytes.
    EXPECT_EQ(expected, 0x101010u) << "behind the page that formatting wrote";
    // A page has room for 4008 bytes.
    const std::vector<std::size_t> sizes{3992, 3977, 3976, 0, 3992 - 16, 0, 4010, 65535, 1, 0};
    std::vector<LogLsn> lsns;
    for (const std::size_t size : sizes) {
        const Body body = logTestBody(size, size);
        const std::span<const std::byte> all = body;
        // A record can be given in pieces, and an empty piece must change nothing. For size 0 all
        // three are empty.
        const std::span<const std::byte> pieces[] = {all.first(size / 3), {}, all.subspan(size / 3)};
        lsns.push_back(logWriteRecord(logTm, pieces));
    }
    EXPECT_EQ(lsns[0], 0x101010u);
    EXPECT_EQ(lsns[1], 0x102010u);
    EXPECT_EQ(lsns[2], 0x103010u) << "no header begins in 15 bytes";
    EXPECT_EQ(lsns[3], 0x103000u + 4080 - 16);
    EXPECT_EQ(lsns[4], 0x104010u);
    // Read once before the force and once after it, when everything is on the volume.
    for (const bool isForced : {false, true}) {
        for (std::size_t i = 0; i < sizes.size(); i++)
            EXPECT_TRUE(readBody(lsns[i]) == logTestBody(sizes[i], sizes[i]));
        if (!isForced) logForce(lsns.back());
    }
    EXPECT_EQ(LOGV->stableLsn, logGetHeadLsn());
}

TEST_F(LogTest, ForcedRecordsAreStable)
{
    format(4);
    ASSERT_EQ(start(), 0);
    const LogLsn first = logWriteRecord(logDb, logTestBody(100, 1));
    logForce(first);
    const LogLsn second = logWriteRecord(logDb, logTestBody(100, 2));
    // The first record is stable up to its end, which is where the second begins. The second
    // itself was not forced.
    EXPECT_EQ(LOGV->stableLsn, second);
    const std::uint64_t forces = LOGV->forces;
    logForce(first);
    EXPECT_EQ(LOGV->forces, forces) << "nothing was to be done";
    // An LSN behind the head is allowed and means all that has been logged.
    logForce(~LogLsn{0}); // up to the last record
    EXPECT_EQ(LOGV->stableLsn, logGetHeadLsn());
}

TEST_F(LogTest, OneWriteServesAllThatWait)
{
    format(4);
    ASSERT_EQ(start(), 0);
    pointHold("log.write");
    std::vector<std::thread> threads;
    threads.emplace_back([] { logForce(logWriteRecord(logDb, logTestBody(10, 0))); });
    // The first write now stands still, so the other threads are sure to append during it.
    ASSERT_TRUE(pointAwait("log.write"));
    std::atomic<int> appended{0};
    for (std::uint64_t i = 1; i <= 20; i++)
        threads.emplace_back([&, i] {
            const LogLsn lsn = logWriteRecord(logDb, logTestBody(10, i)); // while the first record is written
            // Counted before the force, which cannot return while the write is held. Otherwise the
            // loop below would wait forever.
            appended++;
            logForce(lsn);
        });
    while (appended < 20) std::this_thread::yield();
    const std::uint64_t before = LVMV->volumes[lvLog]->pagesWritten;
    pointRelease("log.write");
    for (std::thread& thread : threads) thread.join();
    // The 21 records take 21 * 26 = 546 bytes and share one page. It is written by the held write
    // and once more for the 20 others.
    EXPECT_EQ(LVMV->volumes[lvLog]->pagesWritten - before, 2u);
}

// Eight threads fill a ring faster than it is written, while the log is truncated behind them.
TEST_F(LogTest, RingAndSegmentsAreUsedAgain)
{
    static constexpr int writers = 8;
    static constexpr std::uint64_t megabytes = 24;
    format(8);
    // So small a ring makes the writers wait for room, as `pushWaits` shows at the end. 24
    // megabytes in 8 segments also mean that slots are used again.
    ringPages = 1;
    ASSERT_EQ(start(), 0);
    std::atomic<int> ended{0}, faults{0};
    std::atomic<LogLsn> read{logGetHeadLsn()};
    std::array<std::atomic<LogLsn>, writers> needed; // the first LSN that each writer still needs
    for (auto& from : needed) from = read.load();
    const LogLsn end = read + (megabytes << 20);
    std::vector<std::thread> threads;
    for (unsigned t = 0; t < writers; t++)
        threads.emplace_back([&, t] {
            std::uint32_t random = t + 1;
            for (std::uint64_t i = 0; logGetHeadLsn() < end; i++) {
                // Wraps at 32 bits. Each thread has its own start value, so its sizes are the same
                // in each run.
                random = random * 1664525 + 1013904223;
                // One record in about 16 can have up to 65535 bytes; the others stay below 400.
                const std::size_t size = random >> 28 ? random % 400 : random % 65536;
                // Taken before the append, so it is not above the LSN that the record gets.
                // Without it the record could be truncated before it is read back.
                needed[t] = logGetHeadLsn();
                const LogLsn lsn = logWriteRecord(logDb, logTestBody(size, i));
                if (random >> 24 & 1) logForce(lsn);
                LogRecord record;
                if (logReadRecord(lsn, record) != 0 || record.body != logTestBody(size, i)) faults++;
                // The writer needs nothing more, so it holds no truncation back while it waits
                // below. The wait keeps the writers about 5 megabytes from the truncation, within
                // the 8 segments.
                needed[t] = end;
                while (lsn > read + (5 << 20)) threadSleep(1);
            }
            ended++;
        });
    for (; ended < writers; threadSleep(1)) {
        const LogLsn stable = LOGV->stableLsn;
        LogRecord record;
        // stableLsn must lie where a record begins: as soon as more has been logged, one can be
        // read there.
        if (stable < logGetHeadLsn() && logReadRecord(stable, record) != 0) faults++;
        // Stays a megabyte behind the stable records and before all that a writer still needs. The
        // log is then truncated in steps of at least a megabyte.
        const LogLsn unneeded = std::min<LogLsn>(stable - (1 << 20), *std::min_element(needed.begin(), needed.end()));
        if (unneeded < read + (1 << 20)) continue;
        read = unneeded;
        logTruncate(read);
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(faults, 0);
    EXPECT_GT(LOGV->pushWaits, 0u);
}

// The log after a power failure: all confirmed records are there.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>
#include <thread>

#include "log/logfixture.h"

// Checks what the log still holds when writes were cut off, lost or damaged. Some tests copy the
// whole volume at two moments, build a page from sectors of both copies, put the result back while
// the log is stopped and start it again. The power failure test instead kills a child process that
// writes and lets its unsynced writes get lost. In both cases the records read after the start are
// compared with bodies that can be computed again.
struct LogMount : LogTest {
    void restart()
    {
        stop();
        ASSERT_EQ(start(), 0);
    }
    static std::vector<LogRecord> readAll(LogLsn from)
    {
        std::vector<LogRecord> records;
        LogScan scan(from, logGetHeadLsn());
        for (LogRecord record; scan.next(record);) records.push_back(record);
        return records;
    }

    std::string volume() const
    {
        std::string bytes;
        EXPECT_EQ(fileReadAll(folder / "log", bytes), 0);
        return bytes;
    }
    void setVolume(const std::string& bytes) const
    {
        File file;
        ASSERT_EQ(file.open(folder / "log", fileWrite), 0);
        ASSERT_EQ(file.writeAt(0, std::as_bytes(std::span(bytes))), 0);
    }
    // Byte offset of a log page in the volume, behind the 256 pages in front of the log: page 3
    // begins at 259 * 4096 = 1060864.
    static std::size_t placeOf(std::uint64_t page) { return (256 + page) * lvmPageSize; }
    // Takes those sectors of the page from `others` that have a bit in `sectors`.
    static std::string mixed(std::string bytes, const std::string& others, std::uint64_t page, unsigned sectors)
    {
        // Bit 0 stands for the first 512 bytes: 5, binary 101, takes bytes 0 to 511 and 1024 to
        // 1535 from the others.
        for (std::size_t i = 0; i < 8; i++)
            if (sectors >> i & 1) bytes.replace(placeOf(page) + i * 512, 512, others, placeOf(page) + i * 512, 512);
        return bytes;
    }
};

// Eight threads write numbered records.
struct Writers {
    static constexpr unsigned count = 8;
    // Lies in memory shared with the child. The child's threads set confirmed and lsn; the parent
    // sets found while no child runs, and the next child continues from it.
    struct One {
        std::atomic<std::uint64_t> confirmed; // all records up to this one are on the volume
        std::atomic<LogLsn> lsn;              // the LSN of that record
        std::uint64_t found;                  // the last record after the restart
    };
    std::array<One, count> all;
};

// The seed differs for each writer and number, such as 5 * 8 + 3 = 43, so the body can be rebuilt
// from the two values in its first 16 bytes. Most bodies have 16 to 515 bytes; about one in a
// hundred may be as long as logMaxRecord.
static std::vector<std::byte> bodyOf(unsigned writer, std::uint64_t number)
{
    std::mt19937 random(static_cast<unsigned>(number * Writers::count + writer));
    std::vector<std::byte> body =
        logTestBody(16 + (random() % 100 ? random() % 500 : random() % (logMaxRecord - 15)), number);
    putLe64(body.data(), writer);
    putLe64(&body[8], number);
    return body;
}

static void write(unsigned writer, Writers::One& told)
{
    for (std::uint64_t number = told.found + 1;; number++) {
        const LogLsn lsn = logWriteRecord(logDb, bodyOf(writer, number));
        // Only each 37th record is forced. Those after it may be lost, and their numbers are then
        // used again in the next round.
        if (number % 37) continue;
        logForce(lsn);
        // Both are set only after the force has returned. A kill between the two lines leaves
        // confirmed too low, so the check asks for less than is there, but never for more.
        told.lsn = lsn;
        told.confirmed = number;
    }
}

[[noreturn]] static void writeUntilKilled(Writers& writers, std::uint64_t bytes)
{
    const LogLsn end = logGetHeadLsn() + bytes;
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < Writers::count; i++) threads.emplace_back([&, i] { write(i, writers.all[i]); });
    while (logGetHeadLsn() < end) {
    }
    // The kill comes while the other threads are still writing, and nothing gets flushed or
    // destroyed.
    for (;;) kill(getpid(), SIGKILL);
}

// The records of each writer must be complete up to the last confirmed one.
static void expectPromised(Writers& writers, const std::vector<LogRecord>& records)
{
    for (const LogRecord& record : records) {
        const auto writer = static_cast<unsigned>(le64(record.body.data()));
        const std::uint64_t number = le64(&record.body[8]);
        ASSERT_LT(writer, Writers::count);
        ASSERT_TRUE(record.body == bodyOf(writer, number)) << logLsnToString(record.lsn);
        std::uint64_t& found = writers.all[writer].found;
        // Records read in an earlier round can turn up again and are skipped. A new one must
        // follow without a gap: after 40, number 41 is accepted and 43 fails.
        if (number <= found) continue;
        ASSERT_EQ(number, ++found) << logLsnToString(record.lsn);
    }
    for (const Writers::One& writer : writers.all) ASSERT_GE(writer.found, writer.confirmed);
}

TEST_F(LogMount, ConfirmedRecordsOutliveThePower)
{
    format(12);
    // A shared mapping, because what the child stores in ordinary memory would be gone with it.
    void* const shared = mmap(nullptr, sizeof(Writers), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Writers& writers = *new (shared) Writers{};
    // The trace shows the seed with a failure. It repeats the sizes of the rounds, but not how the
    // threads interleave.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    LogLsn from = 0x101010;
    for (unsigned round = 0; round < 40; round++) {
        // Odd rounds may write up to 3 MB and cross segments, even ones at most 30 KB, so that
        // starts with little work in between are covered too.
        const std::uint64_t bytes = random() % (round % 2 ? 3'000'000 : 30'000);
        const pid_t child = fork();
        if (child == 0) {
            filesKeepUnsynced(folder / "journal");
            // A failed start ends the child with an exit code, which the parent tells from the
            // expected kill by WIFSIGNALED.
            if (start() != 0) _exit(1);
            writeUntilKilled(writers, bytes);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFSIGNALED(status)) << status;
        // Passes 0 in rounds 0, 4, 8 and so on. The | 1 keeps the random values of the other
        // rounds from being 0 as well.
        filesLoseUnsynced(folder / "journal", round % 4 ? random() | 1 : 0);

        ASSERT_EQ(start(), 0) << round;
        ASSERT_NO_FATAL_FAILURE(expectPromised(writers, readAll(from))) << round;
        // Moves up only after the records have been checked. The truncation frees the space behind
        // it, without which 40 rounds could fill the 12 segments.
        for (const Writers::One& writer : writers.all) from = std::max<LogLsn>(from, writer.lsn);
        logTruncate(from);
        // The next child must start the log by itself, so the parent may not have it open at the
        // fork.
        stop();
    }
    munmap(shared, sizeof(Writers));
}

TEST_F(LogMount, StartsWithoutWorkChangeNothing)
{
    format(4);
    ASSERT_EQ(start(), 0);
    const LogLsn first = logGetHeadLsn();
    restart();
    EXPECT_EQ(logGetHeadLsn(), first);
    const LogLsn record = logWriteRecord(logDb, logTestBody(10, 1));
    restart();
    const LogLsn head = logGetHeadLsn();
    EXPECT_EQ(head, logPageLsn(record) + 0x1010) << "a page of an earlier start is never appended to";
    // No record was written since the last start, so the empty page is used again and the head
    // stays.
    restart();
    EXPECT_EQ(logGetHeadLsn(), head);
    EXPECT_EQ(readAll(record).size(), 1u);
}

// Forces write the last page again and again. The last write is interrupted: some sectors are old, some new.
TEST_F(LogMount, AHalfWrittenPageLosesNothingConfirmed)
{
    format(4);
    ASSERT_EQ(start(), 0);
    while (logGetHeadLsn() < 0x200010) logWriteRecord(logDb, logTestBody(3992, 0)); // up to the first page of a segment
    const LogLsn first = logGetHeadLsn();
    for (std::uint64_t i = 0; i < 5; i++) logWriteRecord(logDb, logTestBody(211, i));
    logForce(logGetHeadLsn());
    // Taken while the log runs: the page holds five forced records. The 35 that follow are not
    // forced, and the same page is written again with more in it.
    const std::string older = volume();
    for (std::uint64_t i = 5; i < 40; i++) logWriteRecord(logDb, logTestBody(211, i));
    stop();
    const std::string newer = volume();

    // Runs through 1, 12, 23 up to 254. It never reaches 0 or 255, so the page has sectors of both
    // writes each time.
    for (unsigned sectors = 1; sectors < 255; sectors += 11) {
        std::string found = mixed(newer, older, logSegmentPages, sectors);
        // The write that repairs the page is interrupted twice.
        for (unsigned again = 0; again < 4; again++) {
            setVolume(found);
            testing::internal::CaptureStderr();
            ASSERT_EQ(start(), 0) << sectors << ", " << again;
            const bool isTold = testing::internal::GetCapturedStderr().find("KVQ0316I") != std::string::npos;
            // The first start must report the repair and the last must not. In between both are
            // allowed, as the interrupted repair may already have left a whole page.
            EXPECT_TRUE(isTold ? again < 3 : again > 0) << sectors << ", " << again;
            const std::vector<LogRecord> records = readAll(first);
            ASSERT_EQ(records.size(), 5u) << sectors;
            for (std::uint64_t i = 0; i < 5; i++) ASSERT_TRUE(records[i].body == logTestBody(211, i)) << sectors;
            EXPECT_EQ(logGetHeadLsn(), logPageLsn(first) + 0x1010);
            stop();
            // Sectors of the repaired page that reach the volume. For sectors = 12 these are 243,
            // then 36, then all, so the fourth start finds a finished repair.
            const unsigned written[] = {255 - sectors, sectors * 3 % 256, 255, 0};
            found = mixed(found, volume(), logSegmentPages, written[again]);
        }
    }
}

// When a page is written twice with the same records, only the stamp changes.
TEST_F(LogMount, APageIsWholeBetweenTwoWritesOfTheSame)
{
    format(4);
    ASSERT_EQ(start(), 0);
    const LogLsn first = logGetHeadLsn();
    for (std::uint64_t i = 0; i < 5; i++) logWriteRecord(logDb, logTestBody(211, i));
    stop();
    const std::string older = volume();
    std::string newer = older;
    // The first record is at 0x101010, which is page 0x101, so this is page 1 of the segment.
    const auto number = static_cast<std::uint32_t>(logPageLsn(first) / lvmPageSize % logSegmentPages);
    alignas(8) std::byte page[lvmPageSize];
    std::memcpy(page, &older[placeOf(number)], lvmPageSize);
    ASSERT_EQ(lvmCheckPage(page, number), LvmPageFault::none);
    lvmSealPage(page, number);
    std::memcpy(&newer[placeOf(number)], page, lvmPageSize);
    // Sectors 2 to 4 come from the older write. The five bodies alone take 1055 bytes behind the
    // page's first 16, so the records reach from the newer sectors into an older one.
    setVolume(mixed(newer, older, number, 0x1C));
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(readAll(first).size(), 5u);
    stop();
}

// The third page was written without the first two. Its old records must not return.
TEST_F(LogMount, PagesThatCameAloneNeverReturn)
{
    static constexpr std::uint64_t third = 3;
    format(4);
    const std::string empty = volume();
    const auto write = [&](std::uint64_t content) {
        ASSERT_EQ(start(), 0);
        while (logPageNumber(logGetHeadLsn()) % logSegmentPages < third)
            logWriteRecord(logDb, logTestBody(200, content));
        for (int i = 0; i < 9; i++) logWriteRecord(logDb, logTestBody(200, content));
        stop();
    };
    write(1);
    // Only page 3 of the first run reaches the volume; pages 1 and 2 stay as they were after the
    // format.
    setVolume(mixed(empty, volume(), third, 255));
    ASSERT_EQ(start(), 0);
    const LogLsn first = logGetHeadLsn();
    // The head is where an empty log has it, so the page that came alone does not count.
    EXPECT_EQ(first, 0x101010u);
    stop();
    const std::string before = volume();
    // Writes other bodies over the same range. Any record with the content 1 that is read below
    // would come from the first run.
    write(1000);
    const std::string after = volume();
    for (const unsigned sectors : {0b00000010, 0b00000101, 0b11111110}) {
        setVolume(mixed(after, before, third, sectors));
        ASSERT_EQ(start(), 0);
        const std::vector<LogRecord> records = readAll(first);
        // Only a lower bound, as the torn third page may lose its new records. What matters is
        // that no old one appears.
        EXPECT_GT(records.size(), 30u);
        for (const LogRecord& record : records) ASSERT_TRUE(record.body == logTestBody(200, 1000)) << sectors;
        stop();
    }
}

TEST_F(LogMount, DamageIsNotTheEnd)
{
    format(8);
    ASSERT_EQ(start(), 0);
    const LogLsn first = logGetHeadLsn();
    while (logGetHeadLsn() < first + (290 << 12)) logWriteRecord(logDb, logTestBody(2000, 0));
    while (logGetHeadLsn() < first + (300 << 12)) logForce(logWriteRecord(logDb, logTestBody(2000, 0)));
    stop();
    const std::string whole = volume();
    // All of these lie before the last written page, 301, so an interrupted last write cannot
    // explain the damage and the start must refuse.
    for (const std::uint64_t page : {100, 256, 291, 298, 300}) {
        std::string damaged = whole;
        if (page == 300)
            damaged[placeOf(page) + 1000] ^= 4;
        else
            damaged.replace(placeOf(page), lvmPageSize, lvmPageSize, '\0');
        setVolume(damaged);
        testing::internal::CaptureStderr();
        EXPECT_NE(start(), 0) << page;
        EXPECT_NE(testing::internal::GetCapturedStderr().find("KVQ0315S"), std::string::npos);
        stop();
    }
    setVolume(whole);
    // Here the volume is whole but reading it fails. That start must change nothing: once the
    // faults are gone, the log starts with its head where it belongs.
    fileFail({.operation = FileOperation::read, .name = "/log", .pass = 20, .lasts = true});
    testing::internal::CaptureStderr();
    EXPECT_NE(start(), 0);
    testing::internal::GetCapturedStderr();
    stop();
    filesForgetFaults();
    ASSERT_EQ(start(), 0);
    // The first record is on page 0x101. 301 pages further is 0x22E, so the head is 0x22E010, one
    // page behind the last written one.
    EXPECT_EQ(logGetHeadLsn(), logPageLsn(first) + (301 << 12) + 16);
}

// Old records that are still on the volume must not be taken for new ones.
TEST_F(LogMount, ANewLogBeginsBehindTheOneThatWasThere)
{
    format(4);
    // Writes 300 * 30000 = 9 million bytes, more than twice the 4 MB of the log, so its pages are
    // used over again. Truncating after each record makes room for that.
    const auto fill = [] {
        for (int i = 0; i < 300; i++) {
            const LogLsn lsn = logWriteRecord(logDb, logTestBody(30'000, 1));
            logForce(lsn);
            logTruncate(lsn);
        }
    };
    const auto replace = [](LogLsn behind) {
        ASSERT_EQ(lvmInit(LvmMode::format, LvmMode::format, LvmMode::normal), lvmOk);
        ASSERT_EQ(logFormat(behind), 0);
        lvmEnd();
    };
    ASSERT_EQ(start(), 0);
    for (const bool isDamaged : {false, true}) {
        fill();
        const LogLsn oldHead = logGetHeadLsn();
        stop();
        std::string before = volume();
        if (isDamaged) before.replace(placeOf(logSegmentPages), lvmPageSize, lvmPageSize, 'x');
        setVolume(before);
        // Asks for a start behind 1 MB only, far below the old head. The log has to find the old
        // head on the volume by itself.
        replace(1 << 20);
        const std::string after = volume();
        EXPECT_EQ(after.substr(placeOf(5)) == before.substr(placeOf(5)), !isDamaged); // a damaged log is cleared
        ASSERT_EQ(start(), 0);
        // With the old log readable, the new one must begin behind its head. With a damaged one
        // only the requested bound is left, which is why the old pages are cleared.
        EXPECT_GT(logGetHeadLsn(), isDamaged ? 1 << 20 : oldHead);
        const LogLsn first = logWriteRecord(logDb, logTestBody(100, 2));
        logForce(first);
        // Leaves the log running, as fill() needs it in the next pass.
        restart();
        EXPECT_EQ(readAll(first).size(), 1u);
    }
}

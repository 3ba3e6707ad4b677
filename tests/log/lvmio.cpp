// Reads and writes of logical pages on one to three copies, also while volumes fail.
#include <atomic>
#include <thread>
#include <unistd.h>

#include "buildfolder.h"
#include "kernel/bytes.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/testfolder.h"

// Writes and reads log pages through the volume manager, then goes behind its back to damage the
// volume files or let file operations fail, and checks which copy is used, what is reported and
// what gets repaired. There is no installed database: the constructor sets up the globals and
// addSet builds copy sets by hand, which extend the log in the order they are added. Pages carry a
// version in a pattern that read() verifies. changeFile and fileBytes work on the files directly,
// so they show what is really stored on a copy.
struct LvmIo : testing::Test {
    static constexpr std::uint32_t partitions = 3;

    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    LvmIo()
    {
        pkInitThreads();
        // lvmInit is not called, so the globals are allocated and the two fields below are set
        // directly. The log has no partitions until addSet is called.
        lvmAllocGlobals(LvmMode::normal, LvmMode::normal, LvmMode::normal);
        LVMV->updateAllowed = true;
        LVMV->recordPage = pkNewPage();
        std::fill_n(LVMV->recordPage.get(), lvmPageSize, std::byte{});
    }
    ~LvmIo() override
    {
        // The faults must be gone before lvmEnd, which would otherwise meet them while it closes
        // the volumes.
        filesForgetFaults();
        pointsForget();
        lvmEnd();
    }

    // Gives the log a copy set with a volume for each letter of `names`.
    void addSet(const std::string& names)
    {
        const Locked lock(LVMV->mutex);
        LvmCopySet* set = nullptr;
        for (const char name : names) {
            LvmDisk* const disk = addDisk(folder / std::string(1, name));
            ASSERT_NE(disk, nullptr);
            // The first disk creates the set and gives the log its partitions. Further disks join
            // as copies and add no space: "a" and "bc" together make six partitions, not nine.
            if (!set) {
                set = &lvmAddCopySet(*disk);
                ASSERT_EQ(lvmAddLPEntries(lvLog, *disk), lvmOk);
            }
            disk->copyIndex = set->copyIndex;
            disk->volume = lvLog;
            // The set already has its first disk in slot 0. The others take the first slot that
            // holds -1, so `names` may not have more letters than the set has slots.
            if (set->disks[0] != disk->diskIndex)
                *std::find(set->disks.begin(), set->disks.end(), -1) = disk->diskIndex;
        }
        LvmLogicalVolume& log = *LVMV->volumes[lvLog];
        // Without this the partitions would be defined but not in use. The counter has to agree
        // with the flags.
        for (LvmLPEntry& entry : log.partitions) entry.allocated = true;
        log.allocatedPartitions = static_cast<std::uint32_t>(log.partitions.size());
    }
    static LvmDisk* addDisk(const std::string& path)
    {
        File file;
        EXPECT_EQ(file.open(path, fileWrite | fileCreate), 0);
        // 3 * 4 + 1 = 13 MB: the tables' megabyte and three partitions of 4 MB.
        EXPECT_EQ(file.resize((partitions * 4 + 1) << 20), 0);
        LvmDisk* disk = nullptr;
        EXPECT_EQ(lvmAddDisk(path, disk), lvmOk);
        // The volumes of a set begin with the same content, so they can count as synced at once
        // and take part in reads.
        if (disk) disk->state = LvmCopyState::synced;
        return disk;
    }

    // Returns the page's own buffer, which keeps the trailer from one write to the next.
    PagePointer& buffer(std::uint32_t page)
    {
        // References into a std::map stay valid when other pages are added, so callers can keep
        // the returned buffer while they ask for more.
        PagePointer& buffer = buffers[page];
        if (!buffer) {
            buffer = pkNewPage();
            std::fill_n(buffer.get(), lvmPageSize, std::byte{});
        }
        return buffer;
    }
    // Fills the words up to the trailer with version + offset * page: version 2 of page 7 gives 2,
    // 58, 114 and so on. The trailer is left as the last write made it.
    LvmRc write(std::uint32_t page, std::uint64_t version)
    {
        std::byte* const bytes = buffer(page).get();
        for (std::size_t at = 0; at < lvmTrailerAt; at += 8) putLe64(bytes + at, version + at * page);
        putLe64(bytes, version);
        return lvmWritePage(lvLog, page, bytes);
    }
    // Takes the version from the first word and checks the others against it. Since 0 stands for a
    // failed read, tests number their versions from 1; a wrong pattern gives the largest number,
    // which no test expects.
    static std::uint64_t read(std::uint32_t page) // the version; 0: no good copy
    {
        const PagePointer bytes = pkNewPage();
        if (lvmReadPage(lvLog, page, bytes.get()) != lvmOk) return 0;
        const std::uint64_t version = le64(bytes.get());
        for (std::size_t at = 8; at < lvmTrailerAt; at += 8)
            if (le64(&bytes[at]) != version + at * page) return ~std::uint64_t{0};
        return version;
    }

    // `page` counts within the volume, not within the log. With the sets "a" and "bc", page 3077
    // of the log is page 5 of both b and c.
    void changeFile(const std::string& name, std::uint32_t page, std::size_t at,
                    const std::vector<std::byte>& bytes) const
    {
        File file;
        ASSERT_EQ(file.open(folder / name, fileWrite), 0);
        ASSERT_EQ(file.writeAt(positionOf(page) + at, bytes), 0);
    }
    // Returns the raw page with its trailer, so comparing two copies covers that too. If the file
    // ends within the page, the result is shorter.
    std::vector<std::byte> fileBytes(const std::string& name, std::uint32_t page) const
    {
        File file;
        std::vector<std::byte> bytes(lvmPageSize);
        std::size_t got = 0;
        EXPECT_EQ(file.open(folder / name, fileRead), 0);
        EXPECT_EQ(file.readAt(positionOf(page), bytes, got), 0);
        bytes.resize(got);
        return bytes;
    }
    // The first 256 pages of 4 KB are the megabyte before the partitions, so page 3 begins at 259
    // * 4096.
    static std::uint64_t positionOf(std::uint32_t page) { return std::uint64_t{256 + page} * lvmPageSize; }

    // Takes the mutex itself, so it is called without it. The volume must be known, as the result
    // of lvmFindDisk is used directly.
    LvmCopyState stateOf(const std::string& name) const
    {
        const Locked lock(LVMV->mutex);
        return lvmFindDisk(folder / name)->state;
    }

    const TestFolder folder;
    std::map<std::uint32_t, PagePointer> buffers;
};

// Returns what `work` wrote to stderr; an empty result shows that nothing was reported.
static std::string told(const std::function<void()>& work)
{
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}

// ---- Good volumes -----------------------------------------------------------------------------------------------

TEST_F(LvmIo, EveryCopyHoldsWhatWasWritten)
{
    addSet("a");
    addSet("bc");
    addSet("def");
    // The sets cover the pages 0 to 3071, 3072 to 6143 and 6144 to 9215. The list has both ends of
    // each, neighbours that can be written together, and a page out of order at the front.
    const std::vector<std::uint32_t> numbers{5000, 0, 1, 3071, 3072, 6143, 6144, 9215, 4096, 4097};
    std::uint64_t version = 0;
    for (const LvmWriteMode writeMode : {LvmWriteMode::parallel, LvmWriteMode::sequential}) {
        lvmSetWriteMode(lvLog, writeMode);
        version++;
        std::vector<LvmPage> pages;
        for (const std::uint32_t page : numbers) {
            std::byte* const bytes = buffer(page).get();
            for (std::size_t at = 0; at < lvmTrailerAt; at += 8) putLe64(bytes + at, version + at * page);
            pages.push_back({page, bytes});
        }
        ASSERT_EQ(lvmBatchWrite(lvLog, pages), lvmOk);
        // Writing must leave the caller's buffer as it was, even if the pages go out in another
        // form. This word lies at offset 3592 of page 5000.
        EXPECT_EQ(le64(pages[0].buffer + 512 * 7 + 8), version + (512 * 7 + 8) * 5000) << "the caller's bytes";
        // Verifying reads look at all copies of a page, normal ones at a single copy, so both are
        // needed to see that the batch arrived everywhere.
        for (const LvmReadMode mode : {LvmReadMode::verify, LvmReadMode::normal}) {
            lvmSetReadMode(lvLog, mode);
            for (const std::uint32_t page : numbers) EXPECT_EQ(read(page), version) << page;
        }
        lvmSetReadMode(lvLog, LvmReadMode::verify);
    }
    // Page 0 of b is page 3072 of the log, and page 3071 of d is page 9215. The copies agree to
    // the last byte, trailers included.
    EXPECT_EQ(fileBytes("b", 0), fileBytes("c", 0));
    EXPECT_EQ(fileBytes("d", 3071), fileBytes("f", 3071));
    EXPECT_EQ(lvmReadImages(lvLog, 6144).size(), 3u);
    // Nine partitions end at page 9215, so 9216 is the first page outside.
    EXPECT_NE(told([&] { EXPECT_EQ(lvmWritePage(lvLog, 9216, buffer(0).get()), lvmFailed); }), "");
    EXPECT_NE(told([&] { EXPECT_EQ(read(lvmNullPage), 0u); }), "");
}

TEST_F(LvmIo, ReadModesChooseTheCopy)
{
    addSet("ab");
    ASSERT_EQ(write(1, 1), lvmOk);
    const auto readsOf = [&](LvmReadMode mode) {
        lvmSetReadMode(lvLog, mode);
        LvmDisk &a = *LVMV->disks[0], &b = *LVMV->disks[1];
        // The counters also contain earlier reads, so differences are compared. Four verifying
        // reads count four on both disks; four normal reads take turns and count two on each.
        const std::uint32_t before[] = {a.pagesRead, b.pagesRead};
        for (int i = 0; i < 4; i++) read(1);
        return std::pair(a.pagesRead - before[0], b.pagesRead - before[1]);
    };
    EXPECT_EQ(readsOf(LvmReadMode::verify), std::pair(4u, 4u));
    EXPECT_EQ(readsOf(LvmReadMode::normal), std::pair(2u, 2u));
}

TEST_F(LvmIo, EightThreadsUseTheVolumesAtOnce)
{
    addSet("ab");
    addSet("c");
    std::atomic<int> failures = 0;
    std::vector<std::thread> threads;
    for (std::uint32_t thread = 0; thread < 8; thread++)
        threads.emplace_back([&, thread] {
            const PagePointer bytes = pkNewPage();
            std::fill_n(bytes.get(), lvmPageSize, std::byte{});
            for (std::uint32_t i = 1; i <= 60; i++) {
                // `thread` is below 8 and the rest is a multiple of 800, so no two threads share a
                // page and each must read back what it has just written. The pages reach up to
                // 4807 and so into both sets.
                const std::uint32_t page = thread + 8 * (i % 7) * 100; // all threads share the partitions
                for (std::size_t at = 0; at < lvmTrailerAt; at += 8) putLe64(&bytes[at], i + at * page);
                failures += lvmWritePage(lvLog, page, bytes.get()) != lvmOk;
                failures += read(page) != i;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(failures, 0);
    // Each started transfer has to be counted out again; a remainder would keep a halt waiting.
    EXPECT_EQ(LVMV->transfers, 0);
}

// ---- Bad pages --------------------------------------------------------------------------------------------------

TEST_F(LvmIo, AGoodCopyIsWrittenOverABadOne)
{
    addSet("ab");
    lvmSetReadMode(lvLog, LvmReadMode::normal);
    ASSERT_EQ(write(7, 1), lvmOk);
    // Keeps version 1 as it was stored, with its trailer, to build a half-written page from it
    // later.
    const std::vector<std::byte> old = fileBytes("a", 7);
    ASSERT_EQ(write(8, 1), lvmOk);
    ASSERT_EQ(write(7, 2), lvmOk);
    const std::vector<std::byte> good = fileBytes("a", 7), other = fileBytes("a", 8);

    // The first damage joins the first 2048 bytes of version 2 with the rest of version 1. The
    // third puts page 8, which is intact in itself, where page 7 belongs, so a check of the bytes
    // alone would not find it.
    const struct {
        const char* what;
        std::size_t at;
        std::vector<std::byte> bytes;
        const char* message;
    } cases[] = {
        {"half written", 2048, {old.begin() + 2048, old.end()}, "half-written"},
        {"damaged", 1000, {std::byte{77}}, "could not be read from volume"},
        {"another page", 0, other, "holds page 8 where page 7"},
        {"zeros", 0, std::vector<std::byte>(lvmPageSize), "could not be read from volume"},
    };
    for (const char* const bad : {"a", "b"})
        for (const auto& damage : cases) {
            changeFile(bad, 7, damage.at, damage.bytes);
            // Normal reads alternate between the two copies, so one of the two reads meets the bad
            // copy. Both must return version 2, hence 4. Afterwards the file must equal the good
            // page byte for byte.
            const std::string messages = told([&] { EXPECT_EQ(read(7) + read(7), 4u) << damage.what; });
            EXPECT_NE(messages.find(damage.message), messages.npos) << damage.what << messages;
            EXPECT_NE(messages.find(folder / bad), messages.npos) << messages;
            EXPECT_NE(messages.find("has been restored"), messages.npos) << messages;
            EXPECT_EQ(fileBytes(bad, 7), good) << damage.what;
        }
    // Eight damaged pages were repaired in place; bad content alone does not take a volume
    // offline.
    EXPECT_EQ(stateOf("a"), LvmCopyState::synced);
}

TEST_F(LvmIo, VerifyingReadsTakeTheNewestCopy)
{
    addSet("abc");
    ASSERT_EQ(write(7, 1), lvmOk);
    const std::vector<std::byte> old = fileBytes("a", 7);
    ASSERT_EQ(write(7, 2), lvmOk);
    const std::vector<std::byte> good = fileBytes("a", 7);
    changeFile("a", 7, 0, old); // as if the power had failed when only "b" was written
    changeFile("c", 7, 0, old);
    // The old pages are intact, so nothing is reported. Their age shows only when the copies are
    // compared, which is what the verifying mode in use here does; the outdated copies are then
    // overwritten.
    EXPECT_EQ(told([&] { EXPECT_EQ(read(7), 2u); }), "");
    EXPECT_EQ(fileBytes("a", 7), good);
    EXPECT_EQ(fileBytes("c", 7), good);
}

TEST_F(LvmIo, APageWithoutAGoodCopyIsNotGiven)
{
    addSet("a");
    addSet("bc");
    // Page 5 has a single copy on a; page 3077 is page 5 on both b and c. That is why the same
    // place is damaged on the three volumes.
    for (const std::uint32_t page : {5u, 3072u + 5}) {
        ASSERT_EQ(write(page, 1), lvmOk);
        for (const char* const name : {"a", "b", "c"}) changeFile(name, 5, 100, {std::byte{77}});
        const std::string messages = told([&] { EXPECT_EQ(read(page), 0u); });
        EXPECT_NE(messages.find(folder / (page == 5 ? "a" : "b")), messages.npos) << messages;
        EXPECT_NE(messages.find("page " + std::to_string(page) + " could not be read: no volume"), messages.npos)
            << messages;
        EXPECT_EQ(told([&] { EXPECT_EQ(read(page), 0u); }), "") << "it is told once";
        // Gives the stored bytes of each copy even if they are bad. The damage at offset 100
        // leaves the first word alone, so version 1 can still be seen.
        const std::vector<LvmImage> images = lvmReadImages(lvLog, page);
        ASSERT_EQ(images.size(), page == 5 ? 1u : 2u);
        EXPECT_FALSE(images[0].isGood);
        EXPECT_EQ(le64(images[0].bytes), 1u);
        ASSERT_EQ(write(page, 2), lvmOk) << "a new write heals it";
        EXPECT_EQ(read(page), 2u);
    }
}

// Each page has only one good copy.
TEST_F(LvmIo, ABatchIsPutTogetherFromAllCopies)
{
    addSet("abc");
    lvmSetReadMode(lvLog, LvmReadMode::normal);
    std::vector<LvmPage> pages;
    for (std::uint32_t page = 0; page < 30; page++) {
        ASSERT_EQ(write(page, page + 1), lvmOk);
        // Leaves one good copy per page, in turn: page 3 is good on a, page 4 on b, page 5 on c.
        // No volume could deliver the batch alone.
        for (std::uint32_t copy = 0; copy < 3; copy++)
            if (copy != page % 3) changeFile(std::string(1, static_cast<char>('a' + copy)), page, 600, {std::byte{77}});
        // Clears the buffers, which still hold the written data, so that the comparison below sees
        // what the batch read delivers.
        std::fill_n(buffer(page).get(), lvmPageSize, std::byte{});
        pages.push_back({page, buffer(page).get()});
    }
    (void)told([&] { EXPECT_EQ(lvmBatchRead(lvLog, pages), lvmOk); });
    for (const LvmPage& page : pages) EXPECT_EQ(le64(page.buffer), page.page + 1);
    EXPECT_EQ(fileBytes("a", 1), fileBytes("c", 1));
}

// ---- Bad volumes ------------------------------------------------------------------------------------------------

TEST_F(LvmIo, WorkGoesOnWithoutAVolumeThatFails)
{
    const struct {
        const char* what;
        std::function<void(const std::string&)> fail;
        bool whileWriting;
    } cases[] = {
        {"no reads",
         [](const std::string& path) {
             fileFail({FileOperation::read, path, EIO, 1, true});
         },
         false},
        {"no reads, no writes",
         [](const std::string& path) {
             fileFail({FileOperation::read, path, ENODEV, 1, true});
             fileFail({FileOperation::write, path, ENODEV, 1, true});
         },
         false},
        {"no writes",
         [](const std::string& path) {
             fileFail({FileOperation::write, path, EIO, 1, true});
         },
         true},
        {"half a write",
         [](const std::string& path) {
             fileFail({FileOperation::write, path, EIO, 1, true, 1000});
         },
         true},
        {"no sync",
         [](const std::string& path) {
             fileFail({FileOperation::sync, path, EIO, 1, true});
         },
         true},
    };
    // Each fault gets its own pair of volumes, a and b, then c and d, because the failed one stays
    // offline. `first` moves on by 3072 pages to the pair's part of the log.
    char name = 'a';
    std::uint32_t first = 0;
    for (const auto& fault : cases) {
        SCOPED_TRACE(fault.what);
        const std::string bad(1, name), good(1, static_cast<char>(name + 1));
        addSet(bad + good);
        lvmSetReadMode(lvLog, LvmReadMode::normal);
        for (std::uint32_t page = first; page < first + 20; page++) ASSERT_EQ(write(page, 1), lvmOk);
        fault.fail(folder / bad);
        const std::string messages = told([&] {
            // A volume that cannot be written or synced shows this only at a write. The cases that
            // fail at reading are found by the loop below.
            if (fault.whileWriting) {
                ASSERT_EQ(write(first, 2), lvmOk);
            }
            // Forty normal reads pass over the twenty pages twice, enough for the failing volume
            // to get its turn.
            for (std::uint32_t i = 0; i < 40; i++) ASSERT_NE(read(first + i % 20), 0u);
        });
        EXPECT_EQ(read(first), fault.whileWriting ? 2u : 1u);
        EXPECT_NE(messages.find((folder / bad) + " is taken offline"), messages.npos) << messages;
        // A volume that is given up is no longer asked, so far fewer messages appear than reads
        // were made.
        EXPECT_LT(std::count(messages.begin(), messages.end(), '\n'), 20) << messages;
        EXPECT_EQ(stateOf(bad), LvmCopyState::offline);
        EXPECT_EQ(stateOf(good), LvmCopyState::synced);
        // The surviving volume must have the table of the disks in its own area, since the failed
        // one cannot be relied on to store it.
        EXPECT_NE(lvmReadArea(folder / good).disks.size(), 0u) << "the next start knows it";
        filesForgetFaults();
        name = static_cast<char>(name + 2);
        first += partitions * lvmPartitionPages;
    }
}

TEST_F(LvmIo, OneUnreadablePageDoesNotCostTheVolume)
{
    addSet("ab");
    lvmSetReadMode(lvLog, LvmReadMode::normal);
    ASSERT_EQ(write(7, 1), lvmOk);
    // One read fails and the next succeeds. The page comes from b, and a must not go offline for a
    // single error; only lasting faults cost a volume.
    fileFail({FileOperation::read, folder / "a", EIO, 1, false});
    const std::string messages = told([&] { EXPECT_EQ(read(7) + read(7), 2u); });
    EXPECT_NE(messages.find("page 7 could not be read from volume " + (folder / "a")), messages.npos) << messages;
    EXPECT_EQ(stateOf("a"), LvmCopyState::synced);
}

TEST_F(LvmIo, AVolumeCutShortIsFilledAgain)
{
    addSet("ab");
    lvmSetReadMode(lvLog, LvmReadMode::normal);
    for (std::uint32_t page = 0; page < 8; page++) ASSERT_EQ(write(page, page + 1), lvmOk);
    // Pages 0 to 2 stay whole, page 3 keeps 100 bytes, and pages 4 to 7 are gone. A read beyond
    // the end brings no error but too few bytes, which has to count as a bad page.
    ASSERT_EQ(truncate((folder / "b").c_str(), static_cast<off_t>(positionOf(3) + 100)), 0);
    const std::string messages = told([&] {
        // Reads each page twice, so that both copies get their turn and b is filled again page by
        // page.
        for (int i = 0; i < 16; i++) EXPECT_EQ(read(static_cast<std::uint32_t>(i / 2)), i / 2 + 1u);
    });
    EXPECT_NE(messages.find(folder / "b"), messages.npos) << messages;
    EXPECT_EQ(stateOf("b"), LvmCopyState::synced);
    EXPECT_EQ(fileBytes("a", 7), fileBytes("b", 7));
}

TEST_F(LvmIo, AWriteFailsOnlyWithTheLastCopy)
{
    addSet("ab");
    ASSERT_EQ(write(7, 1), lvmOk);
    // The folder's path matches both volumes, so no copy takes the write. The call fails, but
    // taking both offline would leave the log without a copy, so they keep their state and version
    // 1 stays readable.
    fileFail({FileOperation::write, folder.path(), EIO, 1, true});
    const std::string messages = told([&] { EXPECT_EQ(write(7, 2), lvmWriteFailed); });
    for (const std::string& text : {folder / "a", folder / "b", std::string("could not be written to any volume")})
        EXPECT_NE(messages.find(text), messages.npos) << text << messages;
    EXPECT_EQ(stateOf("a"), LvmCopyState::synced);
    EXPECT_EQ(stateOf("b"), LvmCopyState::synced) << "none is better than the other";
    filesForgetFaults();
    EXPECT_EQ(read(7), 1u);
    EXPECT_EQ(write(7, 3), lvmOk);
    EXPECT_EQ(read(7), 3u);
}

TEST_F(LvmIo, AStaleCopyGetsWritesAndIsNotRead)
{
    addSet("ab");
    ASSERT_EQ(write(7, 1), lvmOk);
    LVMV->disks[0]->state = LvmCopyState::stale;
    // Had a been read, the damage would cause a message. The empty result shows that reads pass it
    // by.
    changeFile("a", 7, 100, {std::byte{77}});
    EXPECT_EQ(told([&] { EXPECT_EQ(read(7), 1u); }), "");
    ASSERT_EQ(write(7, 2), lvmOk);
    EXPECT_EQ(fileBytes("a", 7), fileBytes("b", 7));
    // Now only the stale copy can take the write. As it is not read, success there would promise a
    // page that nobody gets, so the write has to fail.
    fileFail({FileOperation::write, folder / "b", EIO, 1, true});
    (void)told([&] { EXPECT_EQ(write(7, 3), lvmWriteFailed) << "the stale copy does not count"; });
}

// ---- Moves and the halt -----------------------------------------------------------------------------------------

TEST_F(LvmIo, PagesAreCopiedAsTheyAre)
{
    addSet("ab");
    addSet("c");
    for (std::uint32_t page = 0; page < 4; page++) ASSERT_EQ(write(page, 5), lvmOk);
    changeFile("a", 1, 100, {std::byte{77}});
    const std::vector<std::byte> good = fileBytes("b", 1);
    std::vector<PagePointer> bytes;
    // Pages 4 to 7 have no content to verify. A move takes whole partitions, so such pages must be
    // copied without counting as errors.
    std::vector<LvmPhysical> pages; // the last four were never written
    for (std::uint32_t page = 0; page < 8; page++) {
        bytes.push_back(pkNewPage());
        pages.push_back({page, lvmAreaPages + page, bytes.back().get()});
    }
    const Locked lock(LVMV->mutex);
    // Two normal reads give both copies a turn as the first choice, and the third compares them.
    // Page 1 is damaged on a and must come from b.
    for (const LvmReadMode mode : {LvmReadMode::normal, LvmReadMode::normal, LvmReadMode::verify}) {
        LVMV->volumes[lvLog]->readMode = mode;
        (void)told([&] { EXPECT_EQ(lvmNormalRead(*LVMV->copySets[0], pages, true), lvmOk); });
        EXPECT_TRUE(std::equal(good.begin(), good.end(), bytes[1].get()));
    }
    // Writes the pages with the trailers they were read with, so that c equals b to the last byte,
    // also for the pages without content.
    ASSERT_EQ(lvmDiskWrite(*LVMV->disks[2], pages, true), lvmOk);
    for (std::uint32_t page = 0; page < 8; page++) EXPECT_EQ(fileBytes("c", page), fileBytes("b", page)) << page;
}

TEST_F(LvmIo, TheHaltWaitsForWhatWasLetThrough)
{
    addSet("ab");
    std::atomic<bool> stop = false;
    std::atomic<int> ended = 0;
    const auto work = [&](std::uint32_t page) {
        const PagePointer bytes = pkNewPage();
        std::fill_n(bytes.get(), lvmPageSize, std::byte{});
        while (!stop) EXPECT_EQ(lvmWritePage(lvLog, page, bytes.get()), lvmOk);
        ended++;
    };
    std::vector<std::thread> threads;
    // The pages are 0, 1024, 2048 and 0 again, so two threads also compete for the same page.
    for (std::uint32_t i = 0; i < 4; i++) threads.emplace_back(work, i * 1024 % 3072);
    const auto pagesWritten = [] {
        const Locked lock(LVMV->mutex);
        return LVMV->volumes[lvLog]->pagesWritten;
    };
    while (pagesWritten() < 20) std::this_thread::yield();
    // At least twenty pages were written, so the threads are busy when the halt comes. It must let
    // running writes end before it closes the disks and hold back new ones. A message would mean
    // that a write met a closed disk.
    const std::string messages = told([] { lvmHalt(); });
    EXPECT_EQ(messages, "");
    EXPECT_FALSE(LVMV->disks[0]->isOpen);
    EXPECT_EQ(stateOf("a"), LvmCopyState::synced);
    // Set before the threads are woken, so that each ends after the write it was held in.
    stop = true;
    {
        // The disks are open again before the broadcast, and the mutex is kept throughout, so a
        // woken thread finds them usable.
        const Locked lock(LVMV->mutex); // a real process would end here
        LVMV->halting = false;
        EXPECT_EQ(lvmOpenDisk(*LVMV->disks[0]), lvmOk);
        EXPECT_EQ(lvmOpenDisk(*LVMV->disks[1]), lvmOk);
        LVMV->haltCond.broadcast();
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(ended, 4);
}

// ---- Tables -----------------------------------------------------------------------------------------------------

TEST_F(LvmIo, VolumesAreMeasured)
{
    const std::uint64_t megabyte = 1 << 20;
    // One megabyte and at least one partition of 4 MB are needed, so 5 MB is the limit and one
    // byte less is too small. What does not fill a partition is ignored: 13 MB and 9000 bytes give
    // three. The largest volume has 65535 partitions.
    const struct {
        std::uint64_t bytes;
        LvmRc rc;
        std::uint32_t partitions;
    } cases[] = {{5 * megabyte, lvmOk, 1},
                 {5 * megabyte - 1, lvmTooSmall, 0},
                 {100'000, lvmTooSmall, 0},
                 {0, lvmNotAvailable, 0},
                 {13 * megabyte + 9000, lvmOk, 3},
                 {(65535 * 4 + 1) * megabyte, lvmOk, 65535},
                 {(65536 * 4 + 1) * megabyte, lvmTooLarge, 0}};
    const Locked lock(LVMV->mutex);
    LvmDisk* disk = nullptr;
    EXPECT_EQ(lvmAddDisk(folder / "missing", disk), lvmNotAvailable);
    for (const auto& test : cases) {
        File file;
        ASSERT_EQ(file.open(folder / "x", fileWrite | fileCreate), 0);
        ASSERT_EQ(file.resize(test.bytes), 0);
        EXPECT_EQ(lvmAddDisk(folder / "x", disk), test.rc) << test.bytes;
        // Relies on lvmAddDisk setting `disk` to null when it fails, because the pointer from the
        // round before refers to a removed disk.
        EXPECT_EQ(disk ? disk->partitions : 0, test.partitions);
        if (disk) lvmRemoveDisk(*disk);
        EXPECT_EQ(lvmFindDisk(folder / "x"), nullptr);
    }
}

// As many volumes as are accepted must fit into the pages of the table.
TEST_F(LvmIo, TheTablesTakeWhatFits)
{
    for (const std::size_t length : {1u, 50u, 255u, 1000u, 4000u}) {
        LVMV->disks.clear();
        // The limit is asked for again after each disk, as it can depend on the names entered so
        // far. Lengths alternate between `length` and one more, so the entries differ in size.
        while (LVMV->disks.size() < lvmDiskTableFit()) {
            LVMV->disks.push_back(std::make_unique<LvmDisk>(std::string(length + LVMV->disks.size() % 2, 'x')));
            LVMV->disks.back()->diskIndex = static_cast<int>(LVMV->disks.size()) - 1;
        }
        LvmAreaPages pages;
        lvmEncodeDisks(pages); // would end the process if they did not fit
        // The lower bound shows that the limit is not too cautious: the accepted disks must fill
        // at least 13 pages, or 14 with longer names.
        EXPECT_GE(pages.size(), length == 1 ? 13u : 14u) << length;
    }
    // These disks have no files behind them, so they are removed before the destructor calls
    // lvmEnd.
    LVMV->disks.clear();
}

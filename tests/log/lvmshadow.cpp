// The page shadow: database pages that a power failure left half written are complete after the next start.
#include <atomic>
#include <thread>

#include "buildfolder.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "platform/filefaults.h"
#include "support/testfolder.h"

// The option gets the bare name, and the file is then found in the server's folder.
static constexpr const char* shadowName = "dbpgshdw.bdt";

// A server with one database volume and the shadow switched on. A test writes numbered versions of
// one batch, cuts a write short with a file fault, restarts and asks which version the volume has.
// The shadow goes into use only when validate() is called, which is also where an interrupted
// batch is repaired, so the order is start, validate, write.
struct PageShadow : testing::Test {
    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    PageShadow()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        options.databasePageShadow = true;
        options.databasePageShadowFile.set(shadowName);
        const std::vector<std::string> log{make("log")}, db{make("volume")};
        EXPECT_EQ(lvmInstall(log, db), lvmOk);
        for (std::uint32_t i = 0; i < std::size(buffers); i++) {
            buffers[i] = pkNewPage();
            std::fill_n(buffers[i].get(), lvmPageSize, std::byte{});
            // The pages are 0 to 4 and 505 to 509. Two separate runs allow a write to stop between
            // them as well as inside one.
            batch.push_back({i < 5 ? i : 500 + i, buffers[i].get()});
        }
    }
    ~PageShadow() override
    {
        // Faults go first, so that they can't hit the writes of lvmEnd. The options are global and
        // would otherwise reach the tests that follow.
        filesForgetFaults();
        lvmEnd();
        options.databasePageShadow = false;
    }

    std::string make(const std::string& name) const
    {
        File file;
        EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate), 0);
        EXPECT_EQ(file.resize(5 << 20), 0);
        return folder / name;
    }
    std::string contentOf(const std::string& name) const
    {
        std::string content;
        EXPECT_EQ(fileReadAll(folder / name, content), 0);
        return content;
    }

    // Captures stderr while the work runs. It must not be nested, since there can be one capture
    // of stderr at a time.
    static std::string told(const std::function<void()>& work)
    {
        testing::internal::CaptureStderr();
        work();
        return testing::internal::GetCapturedStderr();
    }
    // The key stands for the identity of the database: a shadow written under key 7 is refused
    // under another one.
    static std::string validate(std::uint32_t key = 7)
    {
        return told([=] { lvmValidateDBPageShadowFile(key, 8); });
    }
    // Returns only the messages of the validation, not those of the start before it.
    static std::string restart(std::uint32_t key = 7)
    {
        lvmEnd();
        EXPECT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk);
        return validate(key);
    }

    // Each eight bytes before the trailer depend on version, page and offset, so a sector that is
    // old or in the wrong place is noticed. In version 2, page 3 has 2 + 16 * 3 = 50 at offset 16.
    // The first word is the version itself.
    LvmRc write(std::uint64_t version)
    {
        for (const LvmPage& page : batch)
            for (std::size_t at = 0; at < lvmTrailerAt; at += 8) putLe64(page.buffer + at, version + at * page.page);
        return lvmBatchWrite(lvDb, batch);
    }
    // Lets the given number of bytes reach the volume and then fails the write, as a power failure
    // would leave it. With 4096 + 512 bytes, page 0 is new and page 1 has one new sector. The
    // shadow file isn't affected.
    void writePart(std::uint64_t version, std::size_t bytes)
    {
        fileFail({FileOperation::write, folder / "volume", EIO, 1, true, bytes});
        (void)told([&] { EXPECT_EQ(write(version), lvmWriteFailed); });
        filesForgetFaults();
    }
    std::uint64_t read() const // the version that all pages of the batch have; 0: none
    {
        // Because 0 means that no common version was found, tests number their versions from 1.
        std::uint64_t version = 0;
        const PagePointer bytes = pkNewPage();
        for (const LvmPage& page : batch) {
            LvmRc rc = lvmOk;
            (void)told([&] { rc = lvmReadPage(lvDb, page.page, bytes.get()); });
            if (rc) return 0;
            // The first page decides which version the rest of the batch must have.
            if (!version) version = le64(bytes.get());
            for (std::size_t at = 0; at < lvmTrailerAt; at += 8)
                if (le64(&bytes[at]) != version + at * page.page) return 0;
        }
        return version;
    }

    const TestFolder folder;
    PagePointer buffers[10];
    std::vector<LvmPage> batch; // two runs of five neighbouring pages
};

static bool tells(const std::string& messages, const char* number) { return messages.find(number) != messages.npos; }

TEST_F(PageShadow, AnInterruptedWriteIsCompleted)
{
    EXPECT_TRUE(tells(validate(), "0285"));
    std::uint64_t version = 1;
    ASSERT_EQ(write(version), lvmOk);
    // The write stops before the first byte, after one sector, before the sector with the trailer,
    // between two pages, inside the third page and between the two runs.
    for (const std::size_t bytes : {0, 512, 3584, 4096, 2 * 4096 + 1024, 5 * 4096}) {
        SCOPED_TRACE(bytes);
        writePart(++version, bytes);
        lvmEnd();
        // Start and validation are separate here, so that the fault set in between hits the repair
        // and not the writes of the start.
        ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk);
        fileFail({FileOperation::write, folder / "volume", EIO, 1, true, 4096 + 512}); // the repair is interrupted
        EXPECT_TRUE(tells(validate(), "0290"));
        filesForgetFaults();

        const std::string messages = restart();
        EXPECT_TRUE(tells(messages, "0289")) << messages;
        // The new version is expected although the write was reported as failed: the shadow had
        // the whole batch before the volume was touched.
        EXPECT_EQ(read(), version);
        // After a successful repair, the next start must find nothing left to do or to complain
        // about.
        const std::string again = restart();
        EXPECT_FALSE(tells(again, "0288") || tells(again, "0287")) << again;
        ASSERT_EQ(write(++version), lvmOk);
        EXPECT_EQ(read(), version);
    }
}

TEST_F(PageShadow, OnlyAWholeBatchOfThisDatabaseIsUsed)
{
    validate();
    ASSERT_EQ(write(1), lvmOk);
    // The volume now has a mixture of versions 1 and 2, and the shadow has the whole of version 2.
    // Each case starts from copies of this state.
    writePart(2, 4096 + 512);
    lvmEnd();
    const std::vector<std::string> names{"volume", "log", "zoruzev.dsk", shadowName};
    std::vector<std::string> contents;
    for (const std::string& name : names) contents.push_back(contentOf(name));
    const std::string &definition = contents[2], &shadow = contents[3];

    const auto with = [](std::string content, std::size_t at, const std::string& bytes) {
        return content.replace(at, bytes.size(), bytes);
    };
    // Page 0 of the shadow is its head, the ten pages of the batch follow, and page 11 is the end.
    // The older layout has its end at page 65 whatever the size of the batch.
    const std::size_t last = 11 * lvmPageSize, oldLast = 65 * lvmPageSize;
    // The mark begins with the number 2 for the older layout. Its other four bytes tell the batch,
    // and head and end must agree in them.
    const std::string oldMark = std::string("\2\0\0\0", 4) + shadow.substr(4, 4);
    const struct {
        const char* what;
        std::string shadow, definition;
        std::uint32_t key;
        const char* message;
    } cases[] = {
        {"its end is that of another batch", with(shadow, last + 4, "x"), definition, 7, "0287"},
        {"a page is missing", with(shadow, 3 * lvmPageSize + 700, "x"), definition, 7, "0287"},
        {"too many pages", with(shadow, 8, "x"), definition, 7, "0287"},
        {"cut short", shadow.substr(0, last), definition, 7, "0287"},
        {"another database", shadow, definition, 6, "0287"},
        {"another token", shadow, with(definition, definition.find("token:") + 6, "0"), 7, "0287"},
        {"no token", shadow, definition.substr(definition.find('\n') + 1), 7, "0287"},
        {"nothing wrong", shadow, definition, 7, "0289"},
        {"an older layout", with(with(with(shadow, 0, oldMark), last, "x"), oldLast, oldMark), definition, 7, "0289"},
    };
    for (const auto& one : cases) {
        // A successful repair changes these files, so each case puts back the whole set before its
        // own shadow and definition replace two of them.
        for (std::size_t i = 0; i < names.size(); i++) ASSERT_EQ(fileReplace(folder / names[i], contents[i]), 0);
        ASSERT_EQ(fileReplace(folder / shadowName, one.shadow), 0);
        ASSERT_EQ(fileReplace(folder / "zoruzev.dsk", one.definition), 0);
        const std::string messages = restart(one.key);
        EXPECT_TRUE(tells(messages, one.message)) << one.what << messages;
        // A refused shadow leaves the mixture as it is, which reads as 0 and not as version 1.
        EXPECT_EQ(read(), std::string("0289") == one.message ? 2u : 0u) << one.what;
        lvmEnd();
    }
    ASSERT_EQ(fileRemove(folder / shadowName), 0);
    EXPECT_TRUE(tells(restart(), "0292"));
}

// A shadow that has failed lacks the last batch.
TEST_F(PageShadow, AFailingShadowStopsNobody)
{
    const struct {
        const char* what;
        FileFault fault;
        bool atStart;
    } cases[] = {
        {"it cannot be opened", {FileOperation::open, shadowName, EACCES, 1, true}, true},
        {"it cannot be written", {FileOperation::write, shadowName, ENOSPC, 1, true, 8192}, true},
        {"nothing is written any more", {FileOperation::write, shadowName, EIO, 1, true}, false},
        {"half a write", {FileOperation::write, shadowName, EIO, 1, true, 6 * 4096}, false},
        {"it cannot be synced", {FileOperation::sync, shadowName, EIO, 1, true}, false},
    };
    std::uint64_t version = 0;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        EXPECT_TRUE(tells(restart(), "0285"));
        ASSERT_EQ(write(++version), lvmOk);
        lvmEnd();
        ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk);
        // Faults of the first two cases must be there when the shadow file is opened and prepared.
        // The others come after a batch was shadowed, so an outdated batch is in the file.
        if (one.atStart) fileFail(one.fault);
        std::string messages = validate();
        if (!one.atStart) {
            ASSERT_EQ(write(++version), lvmOk);
            fileFail(one.fault);
        }
        messages += told([&] {
            for (int i = 0; i < 3; i++) EXPECT_EQ(write(++version), lvmOk);
        });
        EXPECT_TRUE(tells(messages, "0291")) << messages;
        EXPECT_EQ(messages.find("0291"), messages.rfind("0291")) << "told once: " << messages;
        EXPECT_EQ(read(), version);

        filesForgetFaults();
        // The faults are gone, but the shadow stays out of use until the next start. This
        // interrupted write therefore has no shadow, and the batch of an earlier version in the
        // file must not be taken for it.
        writePart(++version, 4096 + 512);
        EXPECT_FALSE(tells(restart(), "0289"));
        EXPECT_EQ(read(), 0u) << "not an older version";
        ASSERT_EQ(write(++version), lvmOk);
        EXPECT_EQ(read(), version);
    }
}

TEST_F(PageShadow, AFullDiskStopsNobody)
{
    filesSetSpace(0);
    EXPECT_TRUE(tells(validate(), "0291"));
    ASSERT_EQ(write(1), lvmOk);
    filesForgetFaults();
    EXPECT_FALSE(tells(restart(), "0291"));
    EXPECT_EQ(read(), 1u);
    filesSetSpace(0); // the file already has its space
    EXPECT_EQ(told([&] { EXPECT_EQ(write(2), lvmOk); }), "");
}

// Makes a second copy that counts as good at once. No database page has been written yet, so there
// is nothing to copy. The checkpoint makes the new copy known to later starts.
static void addMirror(const std::string& name)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    LvmCopySet& set = *LVMV->copySets[static_cast<std::size_t>(LVMV->volumes[lvDb]->partitions[0].copySet)];
    LvmDisk* disk = nullptr;
    ASSERT_EQ(lvmAddDisk(name, disk), lvmOk);
    disk->copyIndex = set.copyIndex;
    disk->volume = lvDb;
    disk->state = LvmCopyState::synced;
    set.disks[1] = disk->diskIndex;
    ASSERT_EQ(lvmCheckpoint(LvmCkpt::disksAndCopies), lvmOk);
}

TEST_F(PageShadow, ItServesAsLongAsThereAreNoTwoGoodCopies)
{
    addMirror(make("mirror"));
    EXPECT_FALSE(tells(validate(), "0285"));
    ASSERT_EQ(write(1), lvmOk);
    EXPECT_FALSE(fileExists(folder / shadowName));

    fileFail({FileOperation::write, "mirror", EIO, 1, true});
    (void)told([&] { EXPECT_EQ(write(2), lvmOk); });
    // The write that lost the mirror began with two good copies and had no shadow. This one is the
    // first to find a single copy, so it brings the shadow into use.
    EXPECT_TRUE(tells(told([&] { EXPECT_EQ(write(3), lvmOk); }), "0285"));
    writePart(4, 4096 + 512);
    EXPECT_TRUE(tells(restart(), "0289"));
    EXPECT_EQ(read(), 4u);
}

TEST_F(PageShadow, ItHoldsABatchUntilThatIsOnTheVolumes)
{
    validate();
    std::atomic<bool> isOnVolumes{false};
    // An optional lets the test end the first holder at a chosen moment.
    std::optional<LvmShadowed> first(batch);
    std::thread other([&] {
        const LvmShadowed second(batch);
        EXPECT_TRUE(isOnVolumes);
    });
    // Gives the other thread time to reach its constructor. If that did not wait for the first
    // holder, it would find the flag still false.
    pkDelayThread(50);
    // The flag must be set before the first holder goes, because the second may continue right
    // after that.
    isOnVolumes = true;
    first.reset();
    other.join();
}

// Information about volumes.
#include "buildfolder.h"
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "log/log.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "support/testfolder.h"

using Names = std::vector<std::string>;

// A server with one log volume and three database volumes. A partition has 4 MB, or 1024 pages,
// and a volume needs some space besides, so 9, 5 and 13 MB give 2, 1 and 3 partitions. The page
// numbers expected in the tests follow from these six partitions.
struct LvmQuery : testing::Test {
    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    LvmQuery()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        const Names log{make("log", 5)}, db{make("first", 9), make("second", 5), make("third", 13)};
        EXPECT_EQ(lvmInstall(log, db), lvmOk);
    }
    ~LvmQuery() override { lvmEnd(); }

    // Makes a file of zeros, which is what lvmInstall and lvmAddDisk are given as a new volume.
    std::string make(const std::string& name, std::uint64_t megabytes) const
    {
        File file;
        EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate), 0);
        EXPECT_EQ(file.resize(megabytes << 20), 0);
        return folder / name;
    }
    // Gives "second" another copy by changing the tables in memory, so the mutex is held
    // throughout.
    void addMirror(LvmCopyState state) const
    {
        const Locked lock(LVMV->mutex);
        LvmDisk* disk = nullptr;
        ASSERT_EQ(lvmAddDisk(make("mirror", 5), disk), lvmOk);
        disk->copyIndex = lvmFindDisk(folder / "second")->copyIndex;
        disk->volume = lvDb;
        disk->state = state;
        // Slot 1 of the copy set stays empty, so queries must skip a gap and still report two
        // copies.
        LVMV->copySets[static_cast<std::size_t>(disk->copyIndex)]->disks[2] = disk->diskIndex;
    }

    const TestFolder folder;
};

// Returns what was written to stdout followed by what was written to stderr, whatever the order in
// time was. Calls can't be nested, as each stream has one capture at a time.
static std::string shown(const std::function<void()>& show)
{
    testing::internal::CaptureStderr();
    testing::internal::CaptureStdout();
    show();
    return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
}

TEST_F(LvmQuery, VolumesWithTheirCopiesAndSizes)
{
    addMirror(LvmCopyState::stale);
    // Partition 5 is the last one of "third". The flag and the counter are separate and must be
    // changed together: 2 * 1024 pages remain allocated in this volume and 5 * 1024 in the
    // database.
    LVMV->volumes[lvDb]->partitions[5].allocated = false;
    LVMV->volumes[lvDb]->allocatedPartitions = 5;

    const std::vector<LvmVolumeInfo> volumes = lvmQueryVolumes(lvDb);
    ASSERT_EQ(volumes.size(), 3u);
    ASSERT_EQ(volumes[1].copies.size(), 2u);
    EXPECT_EQ(volumes[1].copies[0].name, folder / "second");
    EXPECT_EQ(volumes[1].copies[1].name, folder / "mirror");
    EXPECT_EQ(volumes[1].copies[1].state, LvmCopyState::stale);
    EXPECT_EQ(volumes[2].definedPages, 3 * 1024u);
    EXPECT_EQ(volumes[2].allocatedPages, 2 * 1024u);
    EXPECT_EQ(lvmGetDefinedPages(lvDb), 6 * 1024u);
    EXPECT_EQ(lvmGetAllocatedPages(lvDb), 5 * 1024u);
    EXPECT_TRUE(lvmQueryVolumes(lvLog2).empty());

    EXPECT_EQ(lvmGetVolumeLV(folder / "mirror"), lvDb);
    EXPECT_EQ(lvmGetVolumeLV(folder / "log"), lvLog);
    // Volumes are known by their full path, so the bare file name finds nothing.
    EXPECT_EQ(lvmGetVolumeLV("log"), lvNone);
}

TEST_F(LvmQuery, VolumesAreNumberedInTheOrderOfTheirPages)
{
    addMirror(LvmCopyState::synced);
    std::vector<LvmLPEntry>& partitions = LVMV->volumes[lvDb]->partitions;
    // The order first, first, second, third, third, third becomes second, third, third, third,
    // first, first. Numbers follow the pages and not the order of installation, and a mirror
    // shares the number of its partner.
    std::rotate(partitions.begin(), partitions.begin() + 2, partitions.end()); // partitions of "first" come last
    const struct {
        Names names;
        std::uint32_t first, last;
    } volumes[] = {{{folder / "second", folder / "mirror"}, 0, 1023},
                   {{folder / "third"}, 1024, 4095},
                   {{folder / "first"}, 4096, 6143}};
    int expected = 0, number = 0;
    std::uint32_t first = 0, last = 0;
    for (const auto& volume : volumes) {
        expected++;
        for (const std::string& name : volume.names) {
            LvId id = lvNone;
            EXPECT_EQ(lvmDiskNumFromName(name, id, number), lvmOk);
            EXPECT_EQ(id, lvDb);
            EXPECT_EQ(number, expected);
        }
        Names names;
        EXPECT_EQ(lvmDiskNamesFromNum(lvDb, expected, names), lvmOk);
        EXPECT_EQ(names, volume.names);
        EXPECT_EQ(lvmPageRangeForDisk(lvDb, expected, first, last), lvmOk);
        EXPECT_EQ(first, volume.first);
        EXPECT_EQ(last, volume.last);
    }

    LvId id = lvNone;
    EXPECT_EQ(lvmDiskNumFromName("log", id, number), lvmNotFound);
    // Numbers run from 1 to 3 here. A failed call still sets the range, to lvmNullPage.
    for (const int none : {-1, 0, 4}) EXPECT_EQ(lvmPageRangeForDisk(lvDb, none, first, last), lvmNotFound);
    EXPECT_EQ(first, lvmNullPage);
    // While the volume is busy, the query returns the reason instead of a number that may be about
    // to change.
    LVMV->volumes[lvDb]->busy = lvmReduceRuns;
    EXPECT_EQ(lvmDiskNumFromName(folder / "first", id, number), lvmReduceRuns);
}

TEST_F(LvmQuery, Displays)
{
    addMirror(LvmCopyState::stale);
    const std::string all = shown([] { lvmShowTable(nullptr, LvmTable::all); });
    // The 13 MB of "third" count as 12 MB in 3 partitions. Disks are numbered from 0 in the order
    // they were added, the log first, so "second" is 2 and the mirror 4. Partition 5 of the
    // database is number 2 on disk 3.
    for (const std::string& text :
         {folder / "third" + "      12       3       3       0  100.0%", "Stal   0 " + folder / "mirror",
          folder / "second" + "(2) " + folder / "mirror" + "(4)", std::string("    5      3      2  Allocated\n"),
          std::string("LVM version Id:             90\n")})
        EXPECT_NE(all.find(text), all.npos) << text << "\n" << all;

    const PagePointer page = pkNewPage();
    std::fill_n(page.get(), lvmPageSize, std::byte{});
    for (const std::uint32_t number : {3u, 2000u}) {
        // The LSN is in the first eight bytes of a page. The two pages written are the only ones
        // with an LSN other than zero, so the list below must consist of just them.
        putLe64(page.get(), 0x500010 + number);
        ASSERT_EQ(lvmWritePage(lvDb, number, page.get()), lvmOk);
    }
    const std::string lsns = shown([] { lvmShowPageLsns(nullptr, ""); });
    EXPECT_EQ(lsns, "Pages with lsn 0.0.0 will not be displayed.\n"
                    "DB Page 3 last updated with LSN " +
                        logLsnToString(0x500013) + ".\nDB Page 2000 last updated with LSN " +
                        logLsnToString(0x500010 + 2000) + ".\n");
    const std::string found = shown([] { lvmShowPageLsns(nullptr, logLsnToString(0x500013)); });
    EXPECT_EQ(found, "Search LSN " + logLsnToString(0x500013) + " found on page 3.\n");
    // The dump shows the bytes as stored: 0x500013 in little endian is 13 00 50 00.
    EXPECT_NE(shown([] { EXPECT_EQ(lvmShowPage(nullptr, lvDb, 3), lvmOk); }).find("13005000"), std::string::npos);
    // The database has the pages 0 to 6143, so this is the first number past its end.
    EXPECT_NE(shown([] { EXPECT_EQ(lvmShowPage(nullptr, lvDb, 6 * 1024), lvmDataInvalid); }), "");

    const std::string statistics = shown([] { lvmShowIOStats(nullptr); });
    // Pages 3 and 2000 are both among the first 2048, so "first" must have counted writes.
    EXPECT_NE(statistics.find("Disk '" + folder / "first" + "' write"), statistics.npos) << statistics;
    lvmResetIOStats();
    EXPECT_EQ(shown([] { lvmShowIOStats(nullptr); }), "");
}

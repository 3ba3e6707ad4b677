// Space triggers, with the whole engine.
#include "db/spc.h"

#include <filesystem>
#include <regex>
#include <thread>

#include "db/db.h"
#include "db/tb.h"
#include "log/log.h"
#include "messages/db.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/pointcontrol.h"
#include "support/engine.h"

namespace
{
// Googletest builds a new object for each test, so a test starts with its own engine and with
// growths at zero.
class SpaceTriggers : public testing::Test
{
protected:
    // The 200 rows hold about 300 KB of text and are committed here, because a transaction that
    // leaves its scope without end() is rolled back.
    void SetUp() override
    {
        pointRelease(ended); // from here on the ends of growths are counted
        TmTxn txn(HERE);
        ASSERT_EQ(tbCreate(txn, "Test.Rows", {2, 1, 0}), tbOk);
        TbHandle* table;
        ASSERT_EQ(tbOpen(txn, "Test.Rows", table), tbOk);
        const std::string text(1500, 'x');
        for (std::uint32_t i = 0; i < 200; i++) {
            const TbColValue row[] = {i, text};
            ASSERT_EQ(tbInsert(*table, row), tbOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Runs before the members are destroyed, so the engine still exists at this moment.
    void TearDown() override { pointsForget(); }

    // Waits for one more ended growth than the call before, up to the given limit. A growth that
    // ends early is not lost, since the count decides. A test must call this once for each growth
    // it causes, failed ones included, or later waits return too soon.
    void awaitGrowth() { ASSERT_TRUE(pointAwait(ended, ++growths, 60'000)); }
    // Returns the messages up to the next check of the triggers.
    std::string growAndListen(LvId volume, const SpcTrigger& trigger)
    {
        // Capturing starts before the trigger is registered, as the growth may write its messages
        // at once.
        testing::internal::CaptureStderr();
        spcRegisterTrigger(volume, trigger);
        awaitGrowth();
        dbCheckpointAndWait();
        return testing::internal::GetCapturedStderr();
    }
    std::vector<std::string> newFiles() const
    {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(engine.folder.path()))
            if (const std::string name = entry.path().filename(); name.starts_with("new")) names.push_back(name);
        std::sort(names.begin(), names.end());
        return names;
    }
    // Both numbers in front are the same for all tests here; only the maximum varies. The prefix
    // gives new files names that newFiles() can tell from those of makeVolume, such as more or
    // copy1.
    SpcTrigger trigger(std::uint32_t maxMegabytes) const { return {1, 20, engine.folder / "new", {}, maxMegabytes}; }

    static constexpr const char* ended = "spc.growth.ended";
    unsigned growths = 0;
    TestEngine engine;
};
} // namespace

// A megabyte has 256 pages of 4 KB.
static std::uint32_t megabytesOf(LvId volume) { return lvmGetAllocatedPages(volume) / 256; }

TEST_F(SpaceTriggers, FreeSpaceOfTheVolumesIsTakenFirst)
{
    for (const LvId volume : {lvLog, lvDb}) {
        ASSERT_EQ(lvmAddVol(volume, engine.makeVolume("more" + std::to_string(volume), 13)), lvmOk);
        const std::string said = growAndListen(volume, trigger(20));
        // 4.8 MB are rounded up to two partitions, so 12 + 8 gives 20, which is also the maximum
        // and brings the message below.
        EXPECT_EQ(megabytesOf(volume), 20u) << said; // 12 + 20% of 24, in partitions of 4 MB
        const Message<> reached = volume == lvDb ? DB_MAXSIZE_REACHED : LOG_MAXSIZE_REACHED;
        EXPECT_NE(said.find(outGetMsgText(reached)), said.npos) << said;
        // Without this, the checkpoint of the next round would check this trigger too and mix its
        // messages into the captured text.
        spcRemoveTrigger(volume);
    }
    // The added volume had room for the growth, so no file was needed.
    EXPECT_TRUE(newFiles().empty());
}

TEST_F(SpaceTriggers, ANewVolumeGetsAsManyCopiesAsTheOthers)
{
    for (const char* const name : {"copy1", "copy2"}) {
        LvmNewCopy copy;
        ASSERT_EQ(lvmAddCopy(lvDb, engine.makeVolume(name, 13), engine.folder / "db0", false, copy), lvmOk);
        while (procIsActive(copy.process)) std::this_thread::yield();
    }
    // Nothing is free in the present volumes, so growing from 12 to 16 MB takes a new one.
    SpcTrigger wanted = trigger(16);
    // Only the first copy prefix is set; the names below show that the second further copy uses it
    // as well.
    wanted.copyPrefixes[0] = engine.folder / "newFirst";
    std::string said = growAndListen(lvDb, wanted);
    EXPECT_EQ(megabytesOf(lvDb), 16u) << said;
    said = growAndListen(lvLog, trigger(16));
    EXPECT_EQ(megabytesOf(lvLog), 16u) << said;

    // The newest volume comes last. Its three copies are followed by the single one of the log, in
    // the order of the names below.
    std::vector<LvmVolumeInfo::Copy> made = lvmQueryVolumes(lvDb).back().copies;
    ASSERT_EQ(made.size(), 3u);
    made.push_back(lvmQueryVolumes(lvLog).back().copies[0]);
    static constexpr const char* names[] = {"newD\\d{7}[.]DBV", "newFirstC\\d{7}[.]DBV", "newFirstC\\d{7}[.]DBV",
                                            "newL\\d{7}[.]LOG"};
    for (std::size_t i = 0; i < std::size(names); i++) {
        EXPECT_TRUE(std::regex_match(made[i].name, std::regex(".*/" + std::string(names[i])))) << made[i].name;
        EXPECT_EQ(made[i].state, LvmCopyState::synced);
    }
    EXPECT_EQ(newFiles().size(), std::size(names));
}

TEST_F(SpaceTriggers, NoVolumeIsMadeWhileFreeSpaceCannotBeTaken)
{
    ASSERT_EQ(lvmAddVol(lvDb, engine.makeVolume("more", 13)), lvmOk);
    ASSERT_TRUE(dbBeginMaintenance());
    // Holds the growth of the database at this point until the trigger of the log is registered
    // too.
    pointHold("spc.growth");
    spcRegisterTrigger(lvDb, trigger(20));
    ASSERT_TRUE(pointAwait("spc.growth"));
    spcRegisterTrigger(lvLog, trigger(16)); // is checked when the growth of the database has failed
    dbCheckpointAndWait();
    pointRelease("spc.growth");
    // One wait is for the failed growth of the database, the other for that of the log.
    awaitGrowth();
    awaitGrowth();
    EXPECT_EQ(megabytesOf(lvDb), 12u);
    EXPECT_EQ(megabytesOf(lvLog), 16u);
    EXPECT_EQ(newFiles().size(), 1u) << "of the log";

    dbEndMaintenance();
    // The failed growth is tried again at a checkpoint, now that maintenance is over.
    dbRequestCheckpoint();
    awaitGrowth();
    dbCheckpointAndWait();
    EXPECT_EQ(megabytesOf(lvDb), 20u);
    EXPECT_EQ(newFiles().size(), 1u);
}

TEST_F(SpaceTriggers, NothingIsLeftOfAVolumeThatCannotBeMade)
{
    SpcTrigger wrong = trigger(16);
    wrong.prefix = engine.folder / "db0" + "/new"; // a file in the place of the folder
    testing::internal::CaptureStderr();
    spcRegisterTrigger(lvDb, wrong);
    // A growth that fails counts as ended too.
    awaitGrowth();
    const std::string said = testing::internal::GetCapturedStderr();
    EXPECT_NE(said.find("could not be made"), said.npos) << said;
    EXPECT_EQ(lvmQueryVolumes(lvDb).size(), 1u);
    EXPECT_TRUE(newFiles().empty());
    // Removed first, so that the checkpoint does not start the same growth again.
    spcRemoveTrigger(lvDb);
    dbCheckpointAndWait();
}

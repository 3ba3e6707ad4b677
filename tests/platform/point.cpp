/*
 * Exercises named points at which a test can hold a thread, run an action, inject a result or end
 * the process. A point is armed first, then code passes it with POINT, which gives 0 unless told
 * otherwise. The fixture forgets the points after each test, so one test's settings do not reach
 * the next. Ending and setting from outside need processes of their own.
 */
#include "platform/point.h"

#include <signal.h>

#include <thread>

#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "support/testfolder.h"

struct Points : testing::Test {
    ~Points() override { pointsForget(); }
};

TEST_F(Points, holdOneThreadUntilItIsReleased)
{
    std::atomic<int> passed{0};
    pointHold("test.point");
    std::thread thread([&] { passed = 1 + POINT("test.point"); });
    EXPECT_TRUE(pointAwait("test.point"));
    EXPECT_EQ(POINT("test.other"), 0) << "nobody else is held";
    EXPECT_EQ(passed, 0);
    pointRelease("test.point");
    thread.join();
    EXPECT_EQ(passed, 1);
    EXPECT_FALSE(pointAwait("test.point", 2, 1));
}

TEST_F(Points, haveOneThreadDoWhatTheTestWants)
{
    int done = 0;
    // The action passes the same point itself; done ends at 1 + 0 = 1 because that inner pass
    // neither fails nor runs the action again.
    pointDo("test.point", [&] { done += 1 + POINT("test.point"); });
    EXPECT_EQ(POINT("test.point"), 0);
    EXPECT_EQ(POINT("test.point"), 0);
    EXPECT_EQ(done, 1);
}

TEST_F(Points, failAtTheGivenPass)
{
    pointFail("test.point", 5, 2);
    EXPECT_EQ(POINT("test.point"), 0);
    EXPECT_EQ(POINT("test.point"), 5);
    EXPECT_EQ(POINT("test.point"), 0);
}

TEST_F(Points, endTheProcessWithoutDestructors)
{
    struct Loud {
        // Should a destructor run, the process would exit with status 1 instead of dying by
        // SIGKILL.
        ~Loud() { std::_Exit(1); }
    };
    const auto passTwice = [] {
        const Loud loud;
        pointEnd("test.point", 2);
        if (POINT("test.point")) return;
        (void)POINT("test.point");
    };
    EXPECT_EXIT(passTwice(), testing::KilledBySignal(SIGKILL), "");
}

// The environment is read when a process starts, so the test starts new ones. What the first one has not synced is lost
// when the second one begins.
TEST_F(Points, areSetFromOutsideAsFileFaultsAre)
{
    if (const char* const path = std::getenv("KORB_TESTFILE")) {
        File file;
        // The span includes the closing null, so five bytes go over "synced" and leave "lost", a
        // null and "d"; hence the parent compares four characters.
        const bool written = file.open(path, fileWrite) == 0 && file.writeAt(0, std::as_bytes(std::span("lost"))) == 0;
        if (written && POINT("test.outside") == 7 && POINT("test.outside") == 0) (void)POINT("test.end");
        std::_Exit(3);
    }
    const TestFolder folder;
    ASSERT_EQ(fileReplace(folder / "file", "synced"), 0);
    const std::string faults = "KORB_FAULTS='unsynced " + folder / "journal" + "; fail test.outside 7; end test.end' ",
                      self = "/proc/" + std::to_string(getpid()) + "/exe --gtest_filter=Points.areSetFromOutside* 2>&1";
    // With exec the program replaces the shell, so the status shows the signal itself and not a
    // shell's exit code for it.
    const int status = std::system(("exec env KORB_TESTFILE=" + folder / "file " + faults + self).c_str());
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) << status;
    std::string content;
    ASSERT_EQ(fileReadAll(folder / "file", content), 0);
    EXPECT_EQ(content.substr(0, 4), "lost");
    EXPECT_EQ(std::system((faults + self + " --gtest_list_tests >/dev/null").c_str()), 0);
    ASSERT_EQ(fileReadAll(folder / "file", content), 0);
    EXPECT_EQ(content, "synced");
    EXPECT_EQ(WEXITSTATUS(std::system(("KORB_FAULTS=nonsense " + self + " >/dev/null").c_str())), 2);
}

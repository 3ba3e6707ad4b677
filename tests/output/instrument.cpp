/*
 * Checks that work is measured per thread between instrStart and instrStop and can be reported
 * afterwards. Measurements outlive their threads and stay until instrClear, which each test calls
 * so that the next one starts empty.
 */
#include "output/instrument.h"

#include <thread>

#include "platform/file.h"
#include "support/testfolder.h"

static std::string reportText()
{
    const TestFolder folder;
    const std::string path = folder / "report";
    std::string text;
    EXPECT_EQ(instrReportFile(path, nullptr), 0);
    EXPECT_EQ(fileReadAll(path, text), 0);
    return text;
}

static void work(const char* detail)
{
    instrSetThreadDetail(detail);
    for (int i = 0; i < 3; i++) {
        // The timing covers one pass of the loop and ends with its scope, which gives the count of
        // 3 in the report.
        Instrumented timing(instrNetworkSend);
        timing.bytes = 1 << 20;
    }
}

// Joins before returning, so the thread has surely ended before the next step.
static void workOnThread(const char* detail) { std::thread(work, detail).join(); }

TEST(Instrumentation, ReportsWhatEachThreadDidSinceTheStart)
{
    workOnThread("too early");
    ASSERT_EQ(instrStart(nullptr), 0);
    EXPECT_EQ(instrStart(nullptr), -1) << "it is active";
    workOnThread("has ended");
    work("still runs");
    // A thread that measures nothing is left out of the report, even though it has set a detail.
    std::thread([] { instrSetThreadDetail("idle"); }).join();
    instrStop();
    workOnThread("too late");

    const std::string report = reportText();
    EXPECT_NE(report.find(", has ended: "), report.npos) << report;
    EXPECT_NE(report.find(", still runs: "), report.npos) << report;
    EXPECT_NE(report.find("  Network send                  3 "), report.npos) << report;
    for (const char* absent : {"too early", "idle", "too late", "CRC"}) EXPECT_EQ(report.find(absent), report.npos);

    instrClear();
    EXPECT_EQ(reportText().find("Network send"), report.npos);
}

TEST(Instrumentation, LeavesThreadsBeyondTheMaximumOut)
{
    EXPECT_EQ(instrStart(nullptr, instrFewestThreads - 1), -1);
    ASSERT_EQ(instrStart(nullptr, instrFewestThreads), 0);
    // The threads run one after the other, but ended ones keep their places, so the last two find
    // none.
    for (unsigned i = 0; i < instrFewestThreads + 2; i++) workOnThread("");
    instrStop();
    EXPECT_NE(reportText().find("\n2 more threads were left out."), std::string::npos);
    instrClear();
}

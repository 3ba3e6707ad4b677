/*
 * Checks the trace by writing real trace lines and reading them back from the file. The fixture
 * opens an output stream, switches trace classes on and offers a path in a folder of its own;
 * begin() starts a trace there, TRACE writes to it, and lines() reads it, which also works while
 * the trace is still active. Tests tell their lines apart by a number in the text, which
 * numberAfter() extracts; the first line of a trace file is not one of theirs. Trace, classes and
 * focus live outside the fixture, so its destructor has to reset them for the next test.
 */
#include "output/trace.h"

#include <atomic>
#include <sstream>
#include <thread>

#include "kernel/pkthread.h"
#include "output/stream.h"
#include "output/tracecontrol.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "support/testfolder.h"

class TraceTest : public testing::Test
{
protected:
    TraceTest() { trEnableClasses(out(), "*"); }
    // The stream is closed last because the calls before it still take it as an argument. A test
    // may have ended its trace already, hence the question before trEndTrace.
    ~TraceTest() override
    {
        if (trIsActive()) trEndTrace(out());
        trDisableClasses(out());
        trFocusClear();
        outCloseStream(stream);
    }
    OutStreamDesc* out() { return stream.get(); }

    int begin(unsigned maxMegabytes = 0, TraceForm form = TraceForm::plain)
    {
        return trBeginTrace(out(), path, maxMegabytes, form);
    }
    std::vector<std::string> lines()
    {
        std::string content;
        EXPECT_EQ(fileReadAll(path, content), 0);
        std::istringstream input(content);
        std::vector<std::string> result;
        for (std::string line; std::getline(input, line);) result.push_back(line);
        return result;
    }

    const OutStream stream = outOpenStream("AMENG", catchNothing, StreamType::command);
    const TestFolder folder;
    const std::string path = folder / "trace";
};

// Gives -1 when the word is missing, which lets callers skip foreign lines. std::stoi stops at the
// first character that is no digit, so "after=5 number=6" gives 5 for "after=".
static int numberAfter(const std::string& line, const std::string& word)
{
    const std::size_t place = line.find(word);
    return place == std::string::npos ? -1 : std::stoi(line.substr(place + word.size()));
}

// In each line `after` is the number of a line that was written earlier, or 0.
TEST_F(TraceTest, NoLineOfManyThreadsIsLostOrOutOfOrder)
{
    static constexpr int threadCount = 8, linesPerThread = 2000;
    ASSERT_EQ(begin(), 0);
    std::atomic<int> next{1}, written{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < threadCount; i++)
        threads.emplace_back([&] {
            for (int line = 0; line < linesPerThread; line++) {
                const int number = next++;
                // `written` is read before the line is traced and set after TRACE has returned. So
                // the line that `after` names must already stand further up in the file, whichever
                // thread wrote it.
                TRACE(SESSION, "after=%d number=%d", written.load(), number);
                written = number;
            }
        });
    for (std::thread& thread : threads) thread.join();

    std::vector<bool> seen(threadCount * linesPerThread + 1);
    // The first lines can carry after=0, which has no line of its own.
    seen[0] = true;
    for (const std::string& line : lines()) {
        const int number = numberAfter(line, "number=");
        if (number < 0) continue;
        EXPECT_TRUE(seen[static_cast<std::size_t>(numberAfter(line, "after="))]) << line;
        seen[static_cast<std::size_t>(number)] = true;
    }
    EXPECT_EQ(std::count(seen.begin(), seen.end(), false), 0);
}

TEST_F(TraceTest, WhatWasTracedBeforeACrashIsInTheFile)
{
    // The death test runs its statement in a child process that aborts without trEndTrace or the
    // fixture's destructor. The parent then reads what the child had written to the same path.
    EXPECT_DEATH(
        {
            (void)begin();
            for (int i = 0; i < 100; i++) TRACE(SESSION, "number=%d", i);
            std::abort();
        },
        "");
    EXPECT_EQ(numberAfter(lines().back(), "number="), 99);
}

TEST_F(TraceTest, AFullFileKeepsItsStartAndTheNewestLines)
{
    static constexpr int count = 40'000; // more than fits
    ASSERT_EQ(begin(1), 0);
    for (int i = 0; i < count; i++) TRACE(SESSION, "number=%d and so on, to make the line a little longer", i);
    const std::vector<std::string> all = lines();
    EXPECT_EQ(numberAfter(all[1], "number="), 0);

    const auto find = [&](const char* text) {
        return std::find_if(all.begin(), all.end(),
                            [&](const std::string& line) { return line.find(text) != line.npos; });
    };
    const auto continues = find("continues here"), ends = find("ends here");
    ASSERT_LT(continues, ends);
    ASSERT_NE(ends, all.end());
    EXPECT_EQ(numberAfter(ends[-1], "number="), count - 1);
    // The lines between the two markers are the newest ones without a gap. If the markers are 100
    // lines apart, 99 lines lie between them, and the first has number 40000 - 100 + 1 = 39901.
    EXPECT_EQ(numberAfter(continues[1], "number="), count - (ends - continues) + 1);
    std::size_t bytes = 0;
    for (const std::string& line : all) bytes += line.size() + 1;
    EXPECT_LT(bytes, (1u << 20) + 100);
    EXPECT_GT(bytes, 1000u << 10);
}

TEST_F(TraceTest, TellsWhatADiskThatWasFullHasCost)
{
    ASSERT_EQ(begin(), 0);
    filesSetSpace(10'000);
    testing::internal::CaptureStderr();
    for (int i = 0; i < 1000; i++) TRACE(SESSION, "number=%d", i);
    const std::string said = testing::internal::GetCapturedStderr();
    filesForgetFaults();
    TRACE(SESSION, "number=1000");

    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << said;
    const std::vector<std::string> all = lines();
    // The file ends with the last line that still fitted, a line with the count of lost ones, and
    // number 1000. If 250 was the last to fit, 251 to 999 are lost, which is 999 - 250 = 749.
    const int lastBefore = numberAfter(all[all.size() - 3], "number=");
    EXPECT_EQ(numberAfter(all[all.size() - 2], "---- "), 999 - lastBefore);
    EXPECT_EQ(numberAfter(all.back(), "number="), 1000);
}

TEST_F(TraceTest, GoesToTheConsoleWithoutAFile)
{
    testing::internal::CaptureStderr();
    ASSERT_EQ(trBeginTrace(out(), "", 0, TraceForm::plain), 0);
    TRACE(SESSION, "on the console");
    EXPECT_NE(testing::internal::GetCapturedStderr().find(") on the console\n"), std::string::npos);
}

TEST_F(TraceTest, ReplacesOnlyTraces)
{
    ASSERT_EQ(begin(), 0);
    EXPECT_EQ(begin(), -1) << "one trace at a time";
    trEndTrace(out());
    EXPECT_EQ(begin(), 0);
    trEndTrace(out());

    File file;
    ASSERT_EQ(file.open(path, fileWrite | fileTruncate), 0);
    // The length 8 leaves out the literal's terminating zero.
    ASSERT_EQ(file.write(std::as_bytes(std::span("precious", 8))), 0);
    EXPECT_EQ(begin(), -1);
    EXPECT_EQ(lines(), std::vector<std::string>{"precious"});
    EXPECT_FALSE(trIsActive());
}

TEST_F(TraceTest, RecordsComeOutWhole)
{
    ASSERT_EQ(begin(0, TraceForm::tagged), 0);
    {
        // The record is written when it goes out of scope, so the line traced in between comes
        // first and does not split it.
        TraceRecord record(HERE);
        record.printf("key ");
        TRACE(SESSION, "between");
        record.printf("01AB");
    }
    const std::vector<std::string> all = lines();
    ASSERT_EQ(all.size(), 3u);
    EXPECT_TRUE(all[1].starts_with("<trstar>") && all[1].ends_with(") between<trstop>")) << all[1];
    EXPECT_TRUE(all[2].ends_with(") key 01AB<trstop>")) << all[2];
}

TEST_F(TraceTest, WritesWhatClassesAndFocusAskFor)
{
    ASSERT_EQ(begin(), 0);
    trDisableClasses(out());
    TRACE(SESSION, "class is off");
    trEnableClasses(out(), "sessions");
    TRACE(DRM, "other group");
    TRACE(VERBDUMP, "1");
    trEnableClasses(out(), "SESS");
    EXPECT_FALSE(isTraced(TraceClass::SSSESS));

    trFocusAdd(TraceFocus::node, "alice");
    trFocusAdd(TraceFocus::process, "Migration");
    trFocusAdd(TraceFocus::session, "17");
    TRACE(SESSION, "nobody");
    trSetThreadNode("ALICE");
    TRACE(SESSION, "2");
    trSetThreadNode("BOB");
    TRACE(SESSION, "other node");
    trSetThreadProcess("MIGRATION");
    // The thread's node is still BOB here: one matching focus of any kind is enough.
    TRACE(SESSION, "3");
    trSetThreadProcess({});
    trSetThreadNode({});
    pkSetThreadSession(17);
    TRACE(SESSION, "4");
    trFocusEnd(TraceFocus::session, "17");
    TRACE(SESSION, "focus has ended");
    pkSetThreadSession(0);

    std::string texts;
    // Keeps the last word of each line. The first word collected comes from the file's opening
    // line and is cut off below.
    for (const std::string& line : lines()) texts += line.substr(line.rfind(' ') + 1) + ' ';
    EXPECT_EQ(texts.substr(texts.find(' ') + 1), "1 2 3 4 ");
}

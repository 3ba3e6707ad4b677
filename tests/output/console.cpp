/*
 * Runs the output service against a pipe, or a small terminal, in place of standard output and
 * compares what arrives there with the log file and the message streams. The fixture starts the
 * service with descriptor 1 redirected; a test that wants the console text starts a reader thread,
 * sends its messages and stops the service before it looks at the text. Tests without a reader use
 * the pipe itself, either to fill it or to read it once. The last test sets up its own terminal
 * and needs no fixture.
 */
#include "output/console.h"

#include <fcntl.h>
#include <signal.h>

#include <regex>
#include <sstream>
#include <thread>

#include "buildfolder.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "messages/kernel.h"
#include "messages/output.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "output/output.h"
#include "output/repository.h"
#include "output/stream.h"
#include "output/table.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "support/screen.h"
#include "support/standardfile.h"
#include "support/testfolder.h"

// The output service with its standard output in a pipe.
class OutputService : public testing::Test
{
protected:
    void SetUp() override
    {
        // Writing to a pipe whose reading end is closed would otherwise end the whole test
        // program.
        signal(SIGPIPE, SIG_IGN);
        ASSERT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), "");
        unlink(logName.c_str());
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        pipeEnd = ends[0];
        output.emplace(1, ends[1]);
        // Descriptor 1 is now the writing end. This second copy must go, or the reader would never
        // see the end of the pipe.
        close(ends[1]);
        ASSERT_EQ(outStart(logName), 0);
    }
    // Collects the console text until the pipe ends. The string has no lock, so a test may look at
    // it only after stop() has joined the thread.
    void beginReading()
    {
        reader = std::thread([this] {
            char bytes[4096];
            for (ssize_t count; (count = read(pipeEnd, bytes, sizeof bytes)) > 0;)
                shown.append(bytes, static_cast<std::size_t>(count));
        });
    }
    // The order matters. The service writes what it still has, then putting back the old standard
    // output closes the writing end, and only that lets the reader finish and be joined. A second
    // call finds no output and returns, so a test may stop early and TearDown() can still call
    // this.
    void stop()
    {
        if (!output) return;
        outStop();
        output.reset();
        if (reader.joinable()) reader.join();
        close(pipeEnd);
    }
    void TearDown() override { stop(); }

    const TestFolder folder;
    // Built from the folder, which must therefore be declared first.
    const std::string logName = folder / "console.log";
    int pipeEnd = -1;
    std::optional<StandardFile> output;
    std::thread reader;
    std::string shown;
};

// Each writer sends its even lines as a message and its odd lines as printed text. Every row names
// its thread and line, so the test can check that the lines of a thread are complete and in order
// however the threads mix.
TEST_F(OutputService, AThousandThreadsLoseNoLineAndMixNone)
{
    static constexpr int threads = 1000, lines = 20;
    beginReading();
    std::vector<std::thread> writers;
    for (int thread = 0; thread < threads; thread++)
        writers.emplace_back([thread] {
            const std::string name = "writer" + std::to_string(thread);
            for (int line = 0; line < lines; line += 2) {
                outMsgf(PROC_STARTED, line, name, "ground", "time");
                // Without a tilde at its end this is only half a line. The service must hold it
                // until the same thread sends the rest, or rows of other threads would come
                // between.
                outPrintf(nullptr, "Process %d (", line + 1);
                outPrintf(nullptr, "%s) started~", name.c_str());
            }
        });
    for (std::thread& writer : writers) writer.join();
    stop();

    std::vector<int> next(threads);
    std::istringstream text(shown);
    for (std::string row; std::getline(text, row);) {
        int line = -1, thread = -1;
        const std::size_t start = row.find("Process ");
        ASSERT_NE(start, std::string::npos) << row;
        ASSERT_EQ(std::sscanf(row.c_str() + start, "Process %d (writer%d) started", &line, &thread), 2) << row;
        ASSERT_EQ(line, next[static_cast<std::size_t>(thread)]++) << row;
        // The identifier and its blank, as in "KVQ8010I ", take 9 characters; printed text has
        // none.
        ASSERT_EQ(start, line % 2 ? 0u : 9u) << row; // messages begin with an identifier
    }
    EXPECT_EQ(next, std::vector<int>(threads, lines));
    std::string logged;
    EXPECT_EQ(fileReadAll(logName, logged), 0);
    EXPECT_EQ(std::count(logged.begin(), logged.end(), '\n'), threads * lines);
}

TEST_F(OutputService, NoMessageWaitsForAFullPipe)
{
    const OutStream log = outOpenStream("", catchConsole, StreamType::activityLog);
    // Nobody reads the pipe in this test. More than 500,000 bytes are sent, far more than a pipe
    // usually holds, so writing to the console gets stuck while the callers and the log must go
    // on.
    for (int i = 0; i < 5000; i++) outMsgf(START_READY, std::string(100, 'x'));
    StreamRecord record;
    for (int i = 0; i < 5000; i++) ASSERT_EQ(outReadRecord(*log, record), 0) << "the log has them all";
    outCloseStream(log);
    stop(); // must not wait
}

// Returns what has arrived in the stream, and closes it.
static std::string heard(const OutStream& stream)
{
    // Puts an end record behind the messages, at which the loop stops instead of waiting for more.
    outCmdComplete(*stream, 0);
    std::string lines;
    for (StreamRecord record; outReadRecord(*stream, record) == 0 && record.kind != RecordKind::end;) {
        // Session and process are shown if either is set, as 17/3, and number and severity only
        // for a record that has a number.
        if (record.session || record.process)
            lines += std::to_string(record.session) + '/' + std::to_string(record.process) + ' ';
        if (record.number) lines += std::to_string(record.number) + record.severity + ' ';
        lines += record.text + '\n';
    }
    outCloseStream(stream);
    return lines;
}

// The two streams for the console hear one, two, four and five, and the operators hear only the
// mount message. The command stream catches nothing and gets just what is addressed to it: three,
// and four, which also goes to the log.
TEST_F(OutputService, EachStreamHearsWhatItCatches)
{
    beginReading();
    const OutStream log = outOpenStream("", catchConsole | catchPeerEvents, StreamType::activityLog);
    const OutStream console = outOpenStream("", catchConsole, StreamType::console);
    const OutStream operators = outOpenStream("", catchMounts, StreamType::command);
    const OutStream command = outOpenStream("", catchNothing, StreamType::command);
    ThreadIndex session = 0;
    // The numbers belong to the thread that sets them. A thread of its own keeps them away from
    // the later messages of the test.
    const auto work = [] {
        pkSetThreadSession(17);
        pkSetThreadProcess(3);
        outMsgf(START_READY, "one");
        return 0;
    };
    ASSERT_EQ(pkCreateThread("session", work, &session), 0);
    pkJoinThread(session);
    outMountMsgf(START_READY, "two");
    outTextf(command.get(), START_READY, "three");
    outTextLogf(command.get(), START_READY, "four");
    outWriteText(nullptr, "five");
    // The messages must have reached the streams before heard() adds its end records.
    EXPECT_TRUE(outFlush(5000));

    EXPECT_EQ(heard(log), "17/3 8010I KVQ8010I Server one is ready.\n8010I KVQ8010I Server two is ready.\n"
                          "8010I KVQ8010I Server four is ready.\nfive\n");
    EXPECT_EQ(heard(console), "8010I KVQ8010I Server one is ready.\n8010I KVQ8010I Server two is ready.\n"
                              "8010I KVQ8010I Server four is ready.\nfive\n");
    EXPECT_EQ(heard(operators), "8010I KVQ8010I Server two is ready.\n");
    EXPECT_EQ(heard(command), "KVQ8010I Server three is ready.\nKVQ8010I Server four is ready.\n");
}

TEST_F(OutputService, MessagesComeOutUnderEveryLockAndInOrder)
{
    {
        PkMutex mutex("&mutex", LockRank::memory);
        const Locked lock(mutex);
        outMsgf(START_READY, "one");
        // A tilde ends the line in the format, a backslash before it makes it an ordinary
        // character, and one in an argument stays as it is.
        outDiagf({"file.cpp", 7}, "two \\~ %s~", "a~b");
        outConsolef("three~  four~"); // returns after all messages are written
    }
    char bytes[1000];
    // One read is enough: the last call returned after everything was written, and the text is
    // short.
    const ssize_t count = read(pipeEnd, bytes, sizeof bytes);
    EXPECT_EQ(std::string(bytes, static_cast<std::size_t>(count)), "KVQ8010I Server one is ready.\n"
                                                                   "KVQ9999D file.cpp(7): two ~ a~b\n"
                                                                   "KVQ9999D three\n  four\n");
}

TEST_F(OutputService, ConsoleAndLogTellTheTime)
{
    beginReading();
    options.consoleMessageTime = true;
    outMsgf(START_READY, "one");
    // The first message has to be written before the option changes, or it could come out without
    // its time.
    outFlush(5000);
    options.consoleMessageTime = false;
    outMsgf(START_READY, "two");
    outFlush(5000); // else the answer could overtake the message
    outConsolePuts("answer");
    stop();
    std::string logged;
    EXPECT_EQ(fileReadAll(logName, logged), 0);
    // Takes everything from a digit at the start of a line to the identifier as the time, whatever
    // its format. The option concerns the console only; the log has the time on both messages.
    const std::regex time("^[0-9][^K]*[0-9] KVQ8010I", std::regex::multiline);
    EXPECT_EQ(std::regex_replace(shown, time, "TIME"),
              "TIME Server one is ready.\nKVQ8010I Server two is ready.\nanswer\n");
    EXPECT_EQ(std::regex_replace(logged, time, "TIME"),
              "TIME Server one is ready.\nTIME Server two is ready.\nanswer\n");
}

TEST_F(OutputService, WithoutTheServiceMessagesAreErrorOutput)
{
    // After this the message texts are still loaded, so the number and wording stay the same and
    // only the destination changes. Even plain console text then gets an identifier.
    stop();
    testing::internal::CaptureStderr();
    outMsgf(START_READY, "late");
    outDiagf({"file.cpp", 7}, "later~");
    outConsolef("last~");
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "KVQ8010I Server late is ready.\nKVQ9999D file.cpp(7): later\nKVQ9999D last\n");

    testing::internal::CaptureStderr();
    outTellContext(true);
    outDiagf({"file.cpp", 7}, "with context~");
    outTellContext(false);
    // The line break in front shows that the context follows the message on a line of its own.
    EXPECT_NE(testing::internal::GetCapturedStderr().find("\nKVQ9999D That was thread "), std::string::npos);
}

TEST_F(OutputService, ChosenMessagesBringTheirStack)
{
    beginReading();
    outMsgStackTraceEnable(START_READY.number);
    outMsgf(START_READY, "one");
    outMsgStackTraceDisable(START_READY.number);
    outMsgf(START_READY, "two");
    stop();
    // The stack contains this test's own function, so its name must appear. The second message
    // comes after the switch is off and ends the output without a stack.
    EXPECT_NE(shown.find("ChosenMessagesBringTheirStack"), std::string::npos) << shown;
    EXPECT_TRUE(shown.ends_with("\nKVQ8010I Server two is ready.\n"));
}

TEST_F(OutputService, ATableWithoutAStreamIsShownInItsPlace)
{
    beginReading();
    outPrintf(nullptr, "before~");
    {
        static constexpr Column columns[] = {{HD_NODE_NAME, 10}, {HD_STATUS, 8}};
        // The table is written when it goes out of scope. Text printed during its life therefore
        // comes before its heading, and text printed after the block comes below its rows.
        OutputTable table(nullptr, columns);
        outPrintf(nullptr, "meanwhile~");
        table.row("KIRA", "ready");
    }
    outPrintf(nullptr, "after~");
    stop();
    std::istringstream text(shown);
    std::vector<std::string> firstWords;
    // Blank lines have no first word and are left out.
    for (std::string line, word; std::getline(text, line);)
        if (std::istringstream(line) >> word) firstWords.push_back(word);
    EXPECT_EQ(firstWords, (std::vector<std::string>{"before", "meanwhile", "Node", "----------", "KIRA", "after"}))
        << shown;
}

TEST(Console, LinesAreAsLongAsTheTerminalIsWide)
{
    ASSERT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), "");
    Screen screen(30);
    // The results are kept until standard output is back in its place, so that a failure is not
    // reported to the test's own screen.
    bool ok[2] = {};
    {
        const StandardFile output(1, screen.slave);
        if (outStart("") == 0) {
            // The text would be exactly 30 characters in one line, yet it is broken, so the last
            // column stays free. The rest goes on after a dash and three blanks.
            const std::string narrow = "KVQ8010I Server of the\n-   [2Jmoon is ready.\n";
            // Both control characters are dropped. What is left of the sequence is ordinary text
            // and cannot clear the screen.
            outMsgf(START_READY, "of the \x1b\xC2\x9B[2Jmoon");
            ok[0] = screen.shows(narrow + "|");
            // The service must notice the new width while it runs: the next message fits in one
            // line.
            screen.setWidth(80);
            outMsgf(START_READY, "of the sun");
            ok[1] = screen.shows(narrow + "KVQ8010I Server of the sun is ready.\n|");
        }
        outStop();
    }
    EXPECT_TRUE(ok[0] && ok[1]) << screen.picture();
}

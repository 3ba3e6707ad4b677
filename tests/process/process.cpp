/*
 * Starts processes, shows them, cancels them and halts them. Most tests use a work function that
 * waits until it is cancelled, so a process stays as long as the test needs it. A process that is
 * given an output stream does its work before procBeginProcess returns; the others run on a thread
 * of their own and have to be waited for.
 */
#include "process/process.h"

#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "output/stream.h"
#include "platform/mutex.h"

namespace
{
struct WaitingStatus : ProcStatus {
    std::string text() override { return "waits"; }
    // Broadcasts under the mutex that wait() holds while it looks at isCancelled(). So the wake-up
    // cannot fall between that look and the start of waiting, where it would be lost.
    void cancel() override
    {
        const Locked lock(mutex);
        changed.broadcast();
    }
    bool wait()
    {
        const Locked lock(mutex);
        while (!isCancelled()) changed.wait(mutex);
        return false;
    }
    PkMutex mutex{"&status->mutex"};
    PkCondition changed;
};

// The cast is unchecked: a process with this work must have been given a WaitingStatus.
bool waitsInStatus(ProcStatus& status) { return static_cast<WaitingStatus&>(status).wait(); }

// procNextInfo can return a later process once this one is gone, so the number is compared too.
void waitForEnd(ProcessNumber number)
{
    for (ProcInfo info; procNextInfo(number, info) && info.number == number;) pkDelayThread(1);
}

std::string outputOf(const std::function<void(OutStreamDesc*)>& write)
{
    const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
    write(out.get());
    // Completes the command, so that the loop below meets a record that is not text and stops.
    outCmdComplete(*out, 0);
    std::string text;
    for (StreamRecord record; outReadRecord(*out, record) == 0 && record.kind == RecordKind::text;)
        text += record.text + '\n';
    outCloseStream(out);
    return text;
}
} // namespace

TEST(Processes, AreShownCancelledAndGone)
{
    ProcessNumber number = 0;
    ASSERT_EQ(procBeginProcess("MIGRATION", std::make_shared<WaitingStatus>(), waitsInStatus, &number), procOk);
    ProcInfo info;
    ASSERT_TRUE(procNextInfo(number, info));
    EXPECT_EQ(info.text, "waits");
    EXPECT_TRUE(procIsRunning("MIGRATION"));
    EXPECT_EQ(procCancelProcess(number), procOk);
    // A cancelled process no longer counts as active, although it may still be listed until its
    // thread ends.
    EXPECT_FALSE(procIsActive(number));
    waitForEnd(number);
    EXPECT_EQ(procCancelProcess(number), procNotFound);
    EXPECT_FALSE(procIsRunning("MIGRATION"));
}

TEST(Processes, TellTheirCountsAndTheirFailures)
{
    const auto status = std::make_shared<ProcStatus>();
    status->countsItems = true;
    const auto output = [&](const ProcWork& work, ProcRc rc = procOk) {
        return outputOf([&](OutStreamDesc* out) {
            // The stream is the listener while the work runs, and afterwards there is none. The
            // work's result comes back as the return code: false becomes procFailed.
            const auto heard = [&](ProcStatus& own) { return procListener() == out && work(own); };
            EXPECT_EQ(procBeginProcess("TEST", status, heard, nullptr, out), rc);
            EXPECT_EQ(procListener(), nullptr);
        });
    };
    EXPECT_NE(output([](ProcStatus& counted) {
                  counted.items = 1234;
                  return true;
              }).find("handled 1234 items"),
              std::string::npos);
    EXPECT_NE(output([](ProcStatus&) { return false; }, procFailed).find("failure"), std::string::npos);
}

TEST(Processes, AreShownByTheirNumber)
{
    const std::string shown = outputOf([](OutStreamDesc* out) {
        const auto work = [out](ProcStatus&) {
            procShowProcess(out, pkGetThreadContext().process);
            return true;
        };
        (void)procBeginProcess("INNER", std::make_shared<WaitingStatus>(), work, nullptr, out);
        // The work has ended, so this thread has no process number and nothing is added. That is
        // why the text is found once below.
        procShowProcess(out, pkGetThreadContext().process); // there is none any more
    });
    const std::size_t first = shown.find("(INNER): waits");
    ASSERT_NE(first, std::string::npos);
    EXPECT_EQ(shown.find("(INNER): waits", first + 1), std::string::npos);
}

TEST(Processes, TheHaltEndsThemAll)
{
    for (int i = 0; i < 5; i++)
        ASSERT_EQ(procBeginProcess("TEST", std::make_shared<WaitingStatus>(), waitsInStatus), procOk);
    // The five would wait forever, so this succeeds only if the halt cancels them.
    EXPECT_TRUE(procHalt(10'000));
    ProcInfo info;
    EXPECT_FALSE(procNextInfo(0, info));
}

TEST(Processes, TheHaltKnowsOfOneThatDoesNotEnd)
{
    std::atomic<bool> mayEnd{false};
    // Ignores the cancellation until mayEnd is set. It refers to variables of this test, so the
    // second halt must see it end before the test returns.
    const auto work = [&](ProcStatus& status) {
        while (!mayEnd) pkDelayThread(1);
        return !status.isCancelled();
    };
    ASSERT_EQ(procBeginProcess("STUBBORN", std::make_shared<ProcStatus>(), work), procOk);
    EXPECT_FALSE(procHalt(10));
    mayEnd = true;
    EXPECT_TRUE(procHalt(10'000));
}

TEST(Processes, WhatBeginsDuringTheHaltEndsToo)
{
    ASSERT_TRUE(pkBeginHalt());
    EXPECT_TRUE(procHalt(10'000));
    // The process can still be started during a halt, but it is cancelled although no further call
    // asks for it.
    ASSERT_EQ(procBeginProcess("LATE", std::make_shared<WaitingStatus>(), waitsInStatus), procOk);
    EXPECT_FALSE(procIsRunning("LATE"));
    // Ends the halt again, because this state belongs to the whole test program.
    pkEndHalt();
    EXPECT_TRUE(procHalt(10'000));
}

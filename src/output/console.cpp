// The console. A thread of its own writes to the terminal, so that messages do not wait for a slow terminal.
#include "output/console.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "kernel/controls.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "messages/output.h"
#include "output/format.h"
#include "output/handover.h"
#include "output/logfile.h"
#include "output/out_private.h"
#include "output/outmsg.h"
#include "output/output.h"
#include "output/tableformat.h"
#include "platform/mutex.h"
#include "platform/terminal.h"

// A queue of whole lines. Never destroyed: threads may write until the process is gone.
static HandOver<std::string>& queue = *new HandOver<std::string>("lines for the console");
static ThreadIndex writer;            // started and ended by the main thread only
static std::atomic<unsigned> missing; // messages that were dropped

namespace
{
// The threads that show text write the log themselves, so it does not depend on the writer thread
// or on the state of the queue. The mutex guards the file together with the failure flag.
struct ConsoleLog {
    PkMutex mutex{"console log"};
    LogFile file GUARDED_BY(mutex);
    bool hasFailed GUARDED_BY(mutex) = false;

    int open(const std::string& name);
    int write(const std::string& lines); // the error, but only for the first of several failures in a row
    void close();
};
} // namespace
static ConsoleLog& consoleLog = *new ConsoleLog;

int ConsoleLog::open(const std::string& name)
{
    const Locked lock(mutex);
    // A new file starts with a clean record, so its first failure is reported again.
    hasFailed = false;
    return file.open(name, fileWrite | fileCreate | fileAppend);
}

int ConsoleLog::write(const std::string& lines)
{
    const Locked lock(mutex);
    if (!file.isOpen()) return 0;
    const int error = file.current().write(std::as_bytes(std::span(lines)));
    // The exchange stores the new state and yields the old one. Errors 5, 5, 0, 5 in successive
    // writes give 5, 0, 0, 5: a success in between makes the next failure count as new.
    return std::exchange(hasFailed, error != 0) ? 0 : error;
}

void ConsoleLog::close()
{
    const Locked lock(mutex);
    file = {};
}

static void writeLog(const std::string& lines)
{
    // The mutex of the log is free again here, so the message may itself be written to the log. If
    // that fails too, write() returns 0 and the chain ends.
    if (const int error = consoleLog.write(lines)) outMsgf(OUT_CONSOLE_LOG_FAILED, fileErrorText(error));
}

static std::string layOut(std::string_view text)
{
    // Control characters go before the wrapping, so that they do not count towards the width. A
    // width of 0 leaves the lines unwrapped.
    std::string lines = strWithoutControls(text, true);
    const int width = terminalWidth();
    if (width == 0) return lines;
    std::string wrapped;
    for (const std::string& line : formatWrapText(lines, width)) wrapped += line + '\n';
    return wrapped;
}

static int writeAll()
{
    // take() returns false only when the queue is closed and empty, so lines left at the stop are
    // still written.
    for (std::string lines; queue.take(lines);) {
        // Reading and clearing is one step, so a message dropped by another thread meanwhile is
        // counted for the next notice. The notice follows the lines just taken.
        if (const unsigned count = missing.exchange(0))
            lines += outMakeMessage(OUT_MESSAGES_MISSING.number, {UInt(count)}).text + '\n';
        terminalWrite(layOut(lines));
    }
    return 0;
}

int consoleStart(const std::string& logFileName)
{
    // A log that cannot be opened is reported, but the console starts without it.
    if (!logFileName.empty())
        if (const int error = consoleLog.open(logFileName)) outMsgf(OUT_CONSOLE_LOG_FAILED, fileErrorText(error));
    // Must come before the thread starts: on a closed, empty queue the first take() would end the
    // writer at once.
    queue.open();
    if (pkCreateThread("Console", writeAll, &writer) == 0) return 0;
    // Without a writer, closing makes put() fail, so later lines go straight to the terminal.
    // writeAll() then writes on this thread what was queued meanwhile; with an open queue it would
    // wait without end.
    queue.close();
    writeAll();
    return -1;
}

void consoleStop()
{
    static constexpr std::uint32_t patience = 2000; // milliseconds
    terminalSetPatience(patience);
    // Wakes the writer, which takes the remaining lines and then returns. Without this the join
    // would not end.
    queue.close();
    pkJoinThread(std::exchange(writer, 0));
    terminalClose();
    consoleLog.close();
}

void consoleShow(const ServerMessage& message)
{
    static constexpr std::size_t keptForSlowTerminal = 100'000;
    std::string lines = message.text + '\n';
    const std::string withTime = dateTimeStr(message.date) + ' ' + lines;
    // The log gets the time in any case, the terminal only by option. This also comes before the
    // check for room, so a message dropped for the terminal is still offered to the log.
    writeLog(withTime);
    if (options.consoleMessageTime) lines = withTime;
    // Never waits for room, unlike outConsolePuts. The size is read without the queue's mutex, so
    // several threads at once can pass the limit slightly.
    if (queue.size() >= keptForSlowTerminal)
        missing++;
    else if (!queue.put(lines))
        terminalWriteError(lines);
}

bool consoleFlush(std::uint64_t untilMonotonicNs) { return queue.waitUntilDone(untilMonotonicNs); }

void outConsolePuts(std::string_view text)
{
    static constexpr std::size_t fullAt = 1000;
    std::string lines(text);
    if (!lines.ends_with('\n')) lines += '\n';
    writeLog(lines);
    // Holds the caller back at 1000 waiting items instead of dropping text. It also returns when
    // the queue is closed; put() then fails and the text is written directly.
    queue.waitForRoom(fullAt);
    if (!queue.put(lines)) terminalWrite(lines);
}

int outConsoleWidth()
{
    static constexpr int least = 50, withoutTerminal = 132;
    const int width = terminalWidth();
    // A width of 40 gives 50, 200 stays 200, and 0 gives 132.
    return width ? std::max(width, least) : withoutTerminal;
}

static bool getLine(std::string_view prompt, std::string& line, bool isSecret)
{
    static constexpr int look = 250; // milliseconds between checks for a halt
    static constexpr std::uint32_t answerTime = 1000;
    outFlush(answerTime); // the answer to the last line comes before the prompt
    while (!pkIsHalting()) {
        // Returns after 250 ms without input, so that a halt is noticed even if nobody types. Any
        // result other than a line or nothing ends the wait with false.
        const TerminalInput input = terminalReadLine(prompt, line, look, isSecret);
        if (input != TerminalInput::nothing) return input == TerminalInput::line;
    }
    return false;
}

bool outConsoleGetLine(std::string_view prompt, std::string& line) { return getLine(prompt, line, false); }

bool outConsoleGetSecret(std::string_view prompt, std::string& line)
{
    const bool isThere = getLine(prompt, line, true);
    terminalClose(); // restores the terminal's settings
    return isThere;
}

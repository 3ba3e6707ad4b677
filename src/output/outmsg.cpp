// Messages. The issuing thread puts a message into a queue; one thread passes all messages on, in order. So a message
// can be issued under any mutex.
#include "output/outmsg.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <new>
#include <utility>

#include "kernel/report.h"
#include "kernel/strings.h"
#include "output/events.h"
#include "output/handover.h"
#include "output/out_private.h"
#include "output/output.h"
#include "output/repository.h"
#include "output/stream.h"
#include "output/streamerror.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/core.h"
#include "platform/stack.h"
#include "platform/terminal.h"
#include "platform/thread.h"

static constexpr std::uint16_t diagnosticNumber = 9999;
static constexpr char diagnosticSeverity = 'D';

// Never destroyed: threads may issue messages until the process is gone.
static HandOver<ServerMessage>& queue = *new HandOver<ServerMessage>("lines for the console");
static ThreadIndex messenger; // the thread that passes messages on
static thread_local bool isMessenger;

// Writes a message to standard error, or requested output to standard output.
static void writeWithoutQueue(const ServerMessage& message)
{
    if (message.number)
        terminalWriteError(message.text + '\n');
    else
        terminalWrite(message.text + '\n');
}

static void say(ServerMessage message)
{
    static constexpr std::size_t many = 10'000;
    static constexpr std::uint32_t restMilliseconds = 10;
    if (!queue.put(message)) return writeWithoutQueue(message);
    // Slows down threads that issue messages faster than they are passed on: beyond 10,000 waiting
    // messages, each new one costs its issuer 10 ms. The messenger must not sleep here, as it is
    // the one that empties the queue.
    if (queue.size() > many && !isMessenger) threadSleep(restMilliseconds);
}

// Only events with a number below 10,000 follow the rules for their number. Diagnostics, requested
// output and higher numbers go to the three fixed receivers.
static ReceiverSet receiversOf(const ServerMessage& message)
{
    static constexpr unsigned numbersWithRules = 10'000;
    static constexpr ReceiverSet always = 1 << receiverConsole | 1 << receiverAdmin | 1 << receiverActlog;
    return message.isEvent && message.number < numbersWithRules ? outGetEventReceivers(message.number) : always;
}

static void distributeMessage(const ServerMessage& message)
{
    const ReceiverSet receivers = receiversOf(message);
    if (receivers & 1 << receiverConsole && !message.isShown) consoleShow(message);
    outCatchMessage(message, receivers);
    if (!message.isEvent) return;
    Event event;
    event.number = message.number;
    event.severity = message.severity;
    event.date = message.date;
    event.session = message.context.session;
    event.text = message.text;
    outPutEvent(receivers, event);
}

static int distributeMessages()
{
    isMessenger = true;
    for (ServerMessage message; queue.take(message);) {
        try {
            distributeMessage(message);
        } catch (const std::exception&) {
            // Caught for each message, so that one failure neither ends the loop nor holds back
            // the messages behind it.
            writeWithoutQueue(message);
        }
    }
    // Matters when outStart runs this loop in its own thread, which lives on and must then count
    // as an ordinary issuer again.
    isMessenger = false;
    return 0;
}

int outStart(const std::string& consoleLogFile)
{
    terminalSetPatience(0);
    if (consoleStart(consoleLogFile)) return -1;
    queue.open();
    if (pkCreateThread("Messages", distributeMessages, &messenger) == 0) return 0;
    // Without a messenger, the starting thread itself passes on what was queued since the queue
    // was opened. Closing it first lets the loop come to an end.
    queue.close();
    distributeMessages();
    consoleStop();
    return -1;
}

// The order matters: closing the queue lets the messenger finish, joining it makes sure that it
// has handed its last lines to the console, and only then may the console stop.
void outStop()
{
    queue.close();
    pkJoinThread(std::exchange(messenger, 0));
    consoleStop();
}

// Both waits share one deadline. The messenger skips the wait for the queue, since it would be
// waiting for the very message that it is working on.
bool outFlush(std::uint32_t milliseconds)
{
    // Calculated in 64 bits: 5000 ms are 5,000,000,000 ns, more than 32 bits can hold.
    const std::uint64_t until = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    return (isMessenger || queue.waitUntilDone(until)) && consoleFlush(until);
}

// Works on the format before the arguments are inserted, so a ~ in an inserted file name stays as
// it is. The format a~b\~c becomes a, a line end, and then b~c.
static std::string withLineEnds(const char* format, char lineEnd)
{
    std::string lines;
    for (; *format; format++) {
        const bool isItself = format[0] == '\\' && format[1] == '~';
        if (isItself) format++;
        lines += *format == '\n' || (*format == '~' && !isItself) ? lineEnd : *format;
    }
    return lines;
}

std::string outFormat(const char* format, std::va_list arguments, char lineEnd)
{
    if (!format) return {};
    return strFormatList(withLineEnds(format, lineEnd).c_str(), arguments);
}

// Date and context are taken here, in the issuing thread; the messenger would find its own context
// and a later time. One line end is removed, because writeWithoutQueue adds one.
static ServerMessage makeText(std::string text)
{
    if (text.ends_with('\n')) text.pop_back();
    ServerMessage message;
    message.text = std::move(text);
    message.date = localDate();
    message.context = pkGetThreadContext();
    return message;
}

ServerMessage outMakeMessage(std::uint16_t number, std::initializer_list<Insert> inserts)
{
    std::string identifier = outMsgIdentifier(number);
    if (!identifier.empty()) identifier += ' ';
    ServerMessage message = makeText(identifier + outComposeMsg(number, inserts));
    message.number = number;
    message.severity = outMsgSeverity(number);
    return message;
}

// Formats into a buffer on the stack and bypasses the queue, since it runs when memory for a
// message could not be had.
static void complain(int number)
{
    char text[80];
    std::snprintf(text, sizeof text, "Memory constrained! Error issuing message %d.\n", number);
    terminalWriteError(text);
}

// Stack traces and core files for selected messages.

enum Report : std::uint8_t { reportStack = 1, reportCore = 2 };
// There is an entry for every 16-bit number, so issue can use the number as an index without a
// check. The bits combine: with both on the value is 3, and switching the stack trace off leaves
// 2.
static std::array<std::atomic<std::uint8_t>, 65536> reports; // by message number

static void setReport(std::uint32_t number, Report report, bool on)
{
    if (number >= reports.size()) return;
    if (on)
        reports[number] |= report;
    else
        reports[number] &= static_cast<std::uint8_t>(~report);
}

void outMsgStackTraceEnable(std::uint32_t number) { setReport(number, reportStack, true); }
void outMsgStackTraceDisable(std::uint32_t number) { setReport(number, reportStack, false); }
void outMsgCoreEnable(std::uint32_t number) { setReport(number, reportCore, true); }
void outMsgCoreDisable(std::uint32_t number) { setReport(number, reportCore, false); }

// outDiagf does not go through issue, so the lines written here cannot cause another report.
static void report(std::uint16_t number)
{
    if (reports[number] & reportStack) {
        std::string stack;
        for (const std::string& line : stackLines()) stack += "\n  " + line;
        outDiagf(HERE, "Message %d was issued here:%s~", number, stack.c_str());
    }
    if (reports[number] & reportCore) {
        const int error = coreWrite();
        outDiagf(HERE, "Message %d: %s~", number,
                 error ? "this machine allows no core files." : "a core file was written.");
    }
}

static void issue(std::uint16_t number, std::initializer_list<Insert> inserts, bool forOperators, bool isShown = false)
{
    try {
        ServerMessage message = outMakeMessage(number, inserts);
        message.forOperators = forOperators;
        message.isShown = isShown;
        message.isEvent = !isMessenger; // otherwise a report about a failing receiver would cause the next one
        say(std::move(message));
        if (reports[number]) [[unlikely]]
            report(number);
    } catch (const std::bad_alloc&) {
        complain(number);
    }
}

void outPutMsg(std::uint16_t number, std::initializer_list<Insert> inserts) { issue(number, inserts, false); }

void outPutMountMsg(std::uint16_t number, std::initializer_list<Insert> inserts) { issue(number, inserts, true); }

static void show(OutStreamDesc& reader, OutStreamDesc& stream, const ServerMessage& message)
{
    if (message.severity == 'E' || message.severity == 'S') outNoteError(stream);
    outWriteText(&reader, message.text);
}

// Without a stream the text is queued directly and not through issue, so it is no event and
// triggers no stack trace or core file.
void outPutText(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts)
{
    ServerMessage message = outMakeMessage(number, inserts);
    if (stream) return show(*stream, *stream, message);
    say(std::move(message));
}

void outPutTextLog(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts)
{
    // If outReaderAtConsole finds a reader, the text is shown there at once and the copy for the
    // log is marked isShown, so that the messenger does not show it a second time.
    OutStreamDesc* const console = stream ? outReaderAtConsole(*stream) : nullptr;
    if (stream) show(console ? *console : *stream, *stream, outMakeMessage(number, inserts));
    issue(number, inserts, false, console);
}

void outPutConfirm(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts)
{
    ServerMessage message = outMakeMessage(number, inserts);
    if (stream)
        outWriteQuestion(*stream, message.text);
    else
        say(std::move(message));
}

static std::atomic<bool> tellsContext;
void outTellContext(bool on) { tellsContext = on; }

static void sayDiagnostic(const std::string& text)
{
    ServerMessage message = makeText(outMsgIdentifier(diagnosticNumber, diagnosticSeverity) + ' ' + text);
    message.number = diagnosticNumber;
    message.severity = diagnosticSeverity;
    say(std::move(message));
}

static std::string ownContext()
{
    const ThreadContext context = pkGetThreadContext();
    return "That was thread " + std::to_string(threadNumber()) + ", session " + std::to_string(context.session) +
           ", process " + std::to_string(context.process) + ".";
}

void outDiagf(SourceLine place, const char* format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    try {
        sayDiagnostic(place.file + ('(' + std::to_string(place.line)) + "): " + outFormat(format, arguments));
        if (tellsContext) sayDiagnostic(ownContext());
    } catch (const std::bad_alloc&) {
        complain(diagnosticNumber);
    }
    va_end(arguments);
}

// Waits until the line is written, since it can be the last one before the process ends.
void outConsolef(const char* format, ...)
{
    static std::atomic<bool> isStuck;
    static constexpr std::uint32_t patience = 500; // milliseconds
    std::va_list arguments;
    va_start(arguments, format);
    try {
        const ServerMessage message =
            makeText(outMsgIdentifier(diagnosticNumber, diagnosticSeverity) + ' ' + outFormat(format, arguments));
        // Earlier messages are flushed first, so that this line comes after them; then it goes to
        // the console past the queue. A flush that fails costs up to 500 ms once. After that,
        // calls wait 0 ms until a flush succeeds again.
        isStuck = !outFlush(isStuck ? 0 : patience);
        consoleShow(message);
        isStuck = !outFlush(isStuck ? 0 : patience);
    } catch (const std::bad_alloc&) {
        complain(diagnosticNumber);
    }
    va_end(arguments);
}

// The variable exists for its initializer, which registers the functions while static objects are
// set up. The finished texts are passed as arguments of %s, so that a percent sign or a ~ in them
// is not interpreted.
static const bool isReporter =
    (pkSetReporter({outPutMsg, [](SourceLine place, const std::string& text) { outDiagf(place, "%s", text.c_str()); },
                    [](const std::string& text) { outConsolef("%s", text.c_str()); },
                    [](SourceLine place, const std::string& text) {
                        if (isTraced(TraceClass::THREADS)) trPrintf(place, "%s", text.c_str());
                    }}),
     true);

namespace
{
// Used as a thread_local object, so the destructor runs when the thread ends and issues a last
// line that never got its line end.
struct UnfinishedLine {
    ~UnfinishedLine()
    {
        if (!text.empty()) say(makeText(std::move(text)));
    }
    std::string text;
};
} // namespace

void outDefaultOutput(std::string_view text)
{
    static thread_local UnfinishedLine unfinished;
    unfinished.text += text;
    // Without a line end rfind gives npos, and adding 1 makes that 0. For "ab", a line end and
    // "cd" the result is 3: "ab" is issued and "cd" waits for the next call. Several complete
    // lines go out as one message.
    const std::size_t complete = unfinished.text.rfind('\n') + 1;
    if (complete == 0) return;
    say(makeText(unfinished.text.substr(0, complete)));
    unfinished.text.erase(0, complete);
}

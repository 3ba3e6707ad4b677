// The terminal. To edit a line, keys are read at once and not echoed. The process must undo these settings at its end.
#include "platform/terminal.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "platform/lineeditor.h"
#include "platform/mutex.h"
#include "platform/thread.h"

namespace
{
struct Terminal {
    PkMutex mutex{"terminal"};
    LineEditor editor GUARDED_BY(mutex);
    std::string prompt GUARDED_BY(mutex);
    bool isTyping GUARDED_BY(mutex) = false; // prompt and line are in the cursor's row
    bool isSecret GUARDED_BY(mutex) = false; // only the prompt is shown

    std::string typed; // input that was not read as a line yet; for the reading thread only
};
} // namespace

static Terminal& terminal = *new Terminal;      // never destroyed: threads may write until the process is gone
static std::atomic<std::uint64_t> patienceEnds; // end of all waits, in monotonic nanoseconds; 0: no end

static std::atomic<bool> isEditing; // the terminal's settings are changed
static termios settingsFound;

// Opens missing standard files before any other file. Otherwise the next opened file would get the number of a standard
// file.
[[maybe_unused]] static const bool standardFilesAreOpen = [] {
    int file = open("/dev/null", O_RDWR);
    while (file >= 0 && file <= STDERR_FILENO) file = dup(file);
    if (file > STDERR_FILENO) close(file);
    return true;
}();

static bool isReady(int file, short event, int milliseconds)
{
    pollfd waited{file, event, 0};
    return poll(&waited, 1, milliseconds) > 0;
}

static bool patienceIsOver()
{
    const std::uint64_t end = patienceEnds;
    return end && clockMonotonicNs() >= end;
}

namespace
{
// A terminal's output can be stopped, and a write would then block. So the terminal is opened again in non-blocking
// mode.
struct OutputFile {
    explicit OutputFile(int standardFile) : number(standardFile)
    {
        if (!isatty(standardFile)) return;
        const std::string path = "/proc/self/fd/" + std::to_string(standardFile);
        const int opened = open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
        if (opened >= 0) number = opened;
    }
    ~OutputFile()
    {
        if (number > STDERR_FILENO) close(number);
    }
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;
    int number;
};
} // namespace

// False: the reader is gone, or does not read within the time limit.
static bool writeAll(int standardFile, std::string_view text)
{
    static constexpr std::size_t longestPiece = 4096; // a ready pipe takes this without waiting
    const OutputFile file(standardFile);
    while (!text.empty()) {
        const bool isLast = patienceIsOver();
        if (!isReady(file.number, POLLOUT, isLast ? 0 : 100)) {
            if (isLast) return false;
            continue;
        }
        const ssize_t written = write(file.number, text.data(), std::min(text.size(), longestPiece));
        if (written < 0 && errno != EINTR && errno != EAGAIN) return false;
        if (written > 0) text.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

void terminalSetPatience(std::uint32_t milliseconds)
{
    patienceEnds = milliseconds ? clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000} : 0;
}

int terminalWidth()
{
    winsize size;
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0) return 0;
    return size.ws_col ? size.ws_col : 80;
}

static std::string drawLine() REQUIRES(terminal.mutex)
{
    const LineEditor empty;
    const LineEditor& shown = terminal.isSecret ? empty : terminal.editor;
    return shown.show(terminal.prompt, static_cast<std::size_t>(terminalWidth()));
}

bool terminalWrite(std::string_view lines)
{
    const Locked lock(terminal.mutex);
    if (!terminal.isTyping) return writeAll(STDOUT_FILENO, lines);
    return writeAll(STDOUT_FILENO, "\r\x1b[K" + std::string(lines) + drawLine());
}

void terminalWriteError(std::string_view lines) { writeAll(STDERR_FILENO, lines); }

static void restoreSettings()
{
    if (isEditing.exchange(false)) tcsetattr(STDIN_FILENO, TCSANOW, &settingsFound);
}

static void restoreAndDie(int signal) // the signal's default action is already restored
{
    restoreSettings();
    raise(signal);
}

static void restoreAtTheEnd()
{
    static bool prepared = false;
    if (std::exchange(prepared, true)) return;
    std::atexit(restoreSettings);
    struct sigaction action = {};
    action.sa_handler = restoreAndDie;
    action.sa_flags = static_cast<int>(SA_RESETHAND | SA_NODEFER);
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGQUIT}) sigaction(signal, &action, nullptr);
}

static void beginEditing()
{
    if (isEditing || tcgetattr(STDIN_FILENO, &settingsFound) != 0) return;
    restoreAtTheEnd();
    termios settings = settingsFound;
    settings.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | IEXTEN);
    settings.c_cc[VMIN] = 1;
    settings.c_cc[VTIME] = 0;
    settings.c_cc[VSUSP] = _POSIX_VDISABLE;
    isEditing = true;
    tcsetattr(STDIN_FILENO, TCSADRAIN, &settings);
}

// Whether this program may use the terminal. False: a shell runs it in the background.
static bool isForeground()
{
    const pid_t group = tcgetpgrp(STDIN_FILENO);
    return group == -1 || group == getpgrp();
}

// `line`: something was typed, perhaps only a part of a line.
static TerminalInput readMore(int milliseconds)
{
    if (!isReady(STDIN_FILENO, POLLIN, milliseconds)) return TerminalInput::nothing;
    char bytes[1024];
    const ssize_t count = read(STDIN_FILENO, bytes, sizeof bytes);
    if (count < 0 && (errno == EINTR || errno == EAGAIN)) return TerminalInput::nothing;
    if (count <= 0) return TerminalInput::ended;
    terminal.typed.append(bytes, static_cast<std::size_t>(count));
    return TerminalInput::line;
}

// Edits the line by the typed keys, and shows it. True: the line is complete.
static bool typeLine(std::string_view prompt, std::string& line, bool isSecret)
{
    const Locked lock(terminal.mutex);
    const bool hasBegun = std::exchange(terminal.isTyping, true);
    if (hasBegun && terminal.typed.empty()) return false;
    terminal.prompt = prompt;
    terminal.isSecret = isSecret;
    terminal.isTyping = !terminal.editor.type(terminal.typed, line);
    const std::string shown = terminal.prompt + (isSecret ? "" : line);
    writeAll(STDOUT_FILENO, terminal.isTyping ? drawLine() : "\r" + shown + "\x1b[K\n");
    if (isSecret && !terminal.isTyping) terminal.editor = {}; // secrets are not kept in the history
    return !terminal.isTyping;
}

static TerminalInput readTypedLine(std::string_view prompt, std::string& line, int milliseconds, bool isSecret)
{
    if (!isForeground()) {
        threadSleep(static_cast<std::uint32_t>(milliseconds));
        return TerminalInput::nothing;
    }
    beginEditing();
    if (typeLine(prompt, line, isSecret)) return TerminalInput::line;
    const TerminalInput more = readMore(milliseconds);
    if (more != TerminalInput::line) return more;
    return typeLine(prompt, line, isSecret) ? TerminalInput::line : TerminalInput::nothing;
}

static bool takeLine(std::string& line)
{
    const std::size_t end = terminal.typed.find('\n');
    if (end == std::string::npos) return false;
    line = terminal.typed.substr(0, end);
    terminal.typed.erase(0, end + 1);
    return true;
}

static TerminalInput readPlainLine(std::string& line, int milliseconds)
{
    if (takeLine(line)) return TerminalInput::line;
    const TerminalInput more = readMore(milliseconds);
    if (more == TerminalInput::ended && !terminal.typed.empty()) terminal.typed += '\n'; // a last line may lack its end
    if (takeLine(line)) return TerminalInput::line;
    return more == TerminalInput::ended ? more : TerminalInput::nothing;
}

TerminalInput terminalReadLine(std::string_view prompt, std::string& line, int milliseconds, bool isSecret)
{
    const bool isPerson = isatty(STDIN_FILENO) && (isatty(STDOUT_FILENO) || isSecret);
    return isPerson ? readTypedLine(prompt, line, milliseconds, isSecret) : readPlainLine(line, milliseconds);
}

void terminalClose()
{
    const Locked lock(terminal.mutex);
    if (std::exchange(terminal.isTyping, false)) writeAll(STDOUT_FILENO, "\r\x1b[K");
    restoreSettings();
}

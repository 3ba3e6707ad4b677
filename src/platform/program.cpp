/*
 * Runs another program with its standard input and output on two pipes and exchanges text with it,
 * one line of answer at a time. `start` makes the pipes and the process, `write` sends text and
 * drops what is left of earlier output, and `readLine` gathers the answer in `said`. `end` closes
 * the pipes and clears `process`. If the program still runs then, its number goes to the list
 * `ending`, which all objects share under `mutex`; each later `start` collects those that have
 * ended meanwhile.
 */
#include "platform/program.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <utility>
#include <vector>

#include "platform/mutex.h"
#include "platform/thread.h"

extern char** environ;

// Programs that were given up but still run.
static PkMutex mutex("ending programs");
static std::vector<int> ending GUARDED_BY(mutex);

// `waitpid` gives 0 while the process runs. Its number, or -1 for an error, counts as ended. A
// process is collected by this call, so its number must not be asked for again.
static bool hasEnded(int process) { return waitpid(process, nullptr, WNOHANG) != 0; }

static void forgetEnded()
{
    const Locked lock(mutex);
    std::erase_if(ending, hasEnded);
}

namespace
{
// Closes the ends that nobody has taken, so an early return from `start` leaks no handles.
struct Pipe {
    int ends[2] = {-1, -1};
    ~Pipe()
    {
        for (const int end : ends)
            if (end >= 0) close(end);
    }
    int open() { return pipe2(ends, O_CLOEXEC) ? errno : 0; }
    int take(int which) { return std::exchange(ends[which], -1); }
};

struct Attributes { // of the new process: default signals, and a process group that the console's signals do not reach
    posix_spawnattr_t value{};
    posix_spawn_file_actions_t files{};
    Attributes(int input, int output)
    {
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_init(&value);
        posix_spawnattr_setsigmask(&value, &none);
        // Ignored signals would stay ignored in the new program, and the mask is inherited, too.
        posix_spawnattr_setsigdefault(&value, &all);
        posix_spawnattr_setpgroup(&value, 0);
        posix_spawnattr_setflags(&value, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
        // This must follow the two copies, since it closes the pipe ends from which they are made.
        // Standard error stays shared.
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    }
    ~Attributes()
    {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&value);
    }
    Attributes(const Attributes&) = delete;
    Attributes& operator=(const Attributes&) = delete;
};
} // namespace

int Program::start(const std::string& path)
{
    end(0);
    forgetEnded();
    Pipe toProgram, fromProgram;
    if (const int error = toProgram.open()) return error;
    if (const int error = fromProgram.open()) return error;
    const Attributes attributes(toProgram.ends[0], fromProgram.ends[1]);
    std::string name = path;
    char* const arguments[] = {name.data(), nullptr};
    if (const int error =
            posix_spawn(&process, path.c_str(), &attributes.files, &attributes.value, arguments, environ)) {
        // After a failure the value of `process` is not defined, and `isRunning` relies on it.
        process = 0;
        return error;
    }
    // The program's own ends close with the two pipes on return. If this process kept the writing
    // end, `readLine` would never see the end of the output.
    input = toProgram.take(1);
    output = fromProgram.take(0);
    return 0;
}

int Program::write(std::string_view text)
{
    said.clear();
    while (!text.empty()) {
        const ssize_t count = ::write(input, text.data(), text.size());
        if (count < 0 && errno != EINTR) return errno;
        if (count > 0) text.remove_prefix(static_cast<std::size_t>(count));
    }
    return 0;
}

int Program::readLine(std::string& line, std::size_t longest, std::uint32_t milliseconds)
{
    char more[1024];
    // The time limit holds for each wait, not for the whole line.
    while (said.find('\n') == said.npos && said.size() < longest) {
        pollfd wanted{output, POLLIN, 0};
        const int ready = poll(&wanted, 1, static_cast<int>(milliseconds));
        if (ready < 0 && errno != EINTR) return errno;
        if (ready < 0) continue;
        const ssize_t count = ready ? read(output, more, sizeof more) : 0;
        if (count < 0) return errno;
        if (!count && said.empty()) return ready ? EPIPE : ETIMEDOUT;
        // Text without a line end still counts as a line when the time is over or the output has
        // ended.
        if (!count) break;
        said.append(more, static_cast<std::size_t>(count));
    }
    line = said.substr(0, std::min(said.find('\n'), longest));
    said.clear();
    return 0;
}

void Program::end(std::uint32_t milliseconds)
{
    static constexpr std::uint32_t pauseMs = 10;
    if (!isRunning()) return;
    close(std::exchange(input, -1));
    bool isOver = hasEnded(process);
    for (std::uint32_t waited = 0; !isOver && waited < milliseconds; waited += pauseMs) {
        threadSleep(pauseMs);
        isOver = hasEnded(process);
    }
    // The output stays open during the wait, so that the program can still write while it ends.
    close(std::exchange(output, -1));
    const int last = std::exchange(process, 0);
    if (isOver) return;
    const Locked lock(mutex);
    ending.push_back(last);
}

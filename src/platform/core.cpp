// Writes a core file while the process goes on: a copy of the process is ended by a signal that dumps it.
#include "platform/core.h"

#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

// Ends the copied process with a dump. It must take no lock.
[[noreturn]] static void endWithCore()
{
    rlimit limit{};
    getrlimit(RLIMIT_CORE, &limit);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_CORE, &limit);
    signal(SIGABRT, SIG_DFL);
    raise(SIGABRT);
    _exit(1);
}

int coreWrite()
{
    const pid_t copy = fork();
    if (copy < 0) return errno;
    if (copy == 0) endWithCore();
    int status = 0;
    while (waitpid(copy, &status, 0) < 0)
        if (errno != EINTR) return errno;
    return WIFSIGNALED(status) && WCOREDUMP(status) ? 0 : ENOTSUP;
}

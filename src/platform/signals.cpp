// All threads block the signals that ask the process to end, and one thread waits for them. SIGPIPE is ignored.
#include "platform/signals.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>

static constexpr int releaseSignal = SIGUSR2;
static std::atomic<bool> released;
static std::atomic<void (*)()> hangup;

static sigset_t requestSet()
{
    sigset_t set;
    sigemptyset(&set);
    // The release signal is held back as well: it stays pending until sigwait takes it, whereas
    // its default action would end the process.
    for (int signal : {SIGINT, SIGTERM, SIGHUP, releaseSignal}) sigaddset(&set, signal);
    return set;
}

void signalsHold()
{
    const sigset_t set = requestSet();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
    signal(SIGPIPE, SIG_IGN);
    released = false;
}

void signalsServe(const std::function<void()>& onRequest)
{
    const sigset_t set = requestSet();
    while (!released) {
        int signal = 0;
        if (sigwait(&set, &signal) || signal == releaseSignal) continue;
        if (void (*const work)() = signal == SIGHUP ? hangup.load() : nullptr)
            work();
        else
            onRequest();
    }
}

void signalsOnHangup(void (*work)()) { hangup = work; }

void signalsRelease()
{
    // The flag comes before the signal, which only wakes sigwait. In the other order the waiting
    // thread could take the signal, still find the flag false and wait again with nothing left to
    // wake it.
    released = true;
    kill(getpid(), releaseSignal);
}

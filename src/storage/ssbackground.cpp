#include "storage/ssbackground.h"

SsBackground::~SsBackground()
{
    if (thread < 0) return;
    {
        const Locked lock(mutex);
        isEnding = true;
        changed.broadcast();
    }
    pkJoinThread(thread);
}

// Those that are waiting are still done when it ends: whoever wants that has waited for them.
int SsBackground::run()
{
    const Locked lock(mutex);
    for (;;) {
        while (waiting.empty() && !isEnding) changed.wait(mutex);
        if (waiting.empty()) return 0;
        const Work& work = waiting.front(); // stays where it is until it is taken off
        int answer;
        {
            const Unlocked open(mutex);
            answer = work();
        }
        waiting.pop_front();
        note(answer);
    }
}

void SsBackground::note(int answer)
{
    done++;
    if (answer) answers[done] = answer;
    changed.broadcast();
}

std::uint64_t SsBackground::begin(Work work)
{
    const bool isFirst = begun++ == 0 && !mayBeLeft;
    if (!isFirst && thread < 0 &&
        pkCreateThread(
            "StorageTransfer", [this] { return run(); }, &thread) != 0)
        thread = -1;
    if (thread < 0) {
        const int answer = work();
        const Locked lock(mutex);
        note(answer);
        return begun;
    }
    const Locked lock(mutex);
    waiting.push_back(std::move(work));
    changed.broadcast();
    return begun;
}

int SsBackground::answerOf(std::uint64_t number) const
{
    const auto found = answers.find(number);
    return found == answers.end() ? 0 : found->second;
}

int SsBackground::await(std::uint64_t number)
{
    const Locked lock(mutex);
    while (done < number) changed.wait(mutex);
    return answerOf(number);
}

std::optional<int> SsBackground::awaitFor(std::uint64_t number, std::uint64_t monotonicNs)
{
    const Locked lock(mutex);
    while (done < number)
        if (!changed.waitUntil(mutex, monotonicNs) && done < number) return std::nullopt;
    return answerOf(number);
}

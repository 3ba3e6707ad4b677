/*
 * Runs an owner's transfers in order on a helper thread that can serve several owners, one after
 * another. begin() queues work under the next number, serve() runs it on the helper, and note()
 * raises `done`, which await() and awaitFor() compare with the number they want. When its owner
 * ends, a helper rests in a shared list until callHelper() gives it a new owner, its patience runs
 * out or halt() ends it. If no thread can be had, begin() does the work itself.
 */
#include "storage/ssbackground.h"

#include <utility>
#include <vector>

#include "output/instrument.h"
#include "platform/clock.h"

// ---- Threads -------------------------------------------------------------------------------------------------------

struct SsHelper {
    SsBackground* owner = nullptr;
    bool isOver = false;
    PkCondition called;

    void rest(); // becomes available for another owner
    SsBackground* next();
};

static PkMutex helpersMutex("resting helpers");
static std::vector<SsHelper*> resting GUARDED_BY(helpersMutex);

void SsHelper::rest()
{
    const Locked lock(helpersMutex);
    owner = nullptr;
    resting.push_back(this);
}

SsBackground* SsHelper::next()
{
    static constexpr std::uint64_t patienceNs = 1'000'000'000;
    const std::uint64_t until = clockMonotonicNs() + patienceNs;
    const Locked lock(helpersMutex);
    while (!owner && !isOver && called.waitUntil(helpersMutex, until)) {
    }
    // Still under the lock: the helper lives on its thread's stack, so a pointer left in the list
    // would dangle. With a new owner, callHelper() has already taken it out.
    if (!owner) std::erase(resting, this);
    return owner;
}

static bool callHelper(SsBackground* owner)
{
    const Locked lock(helpersMutex);
    if (resting.empty()) return false;
    SsHelper* const last = resting.back();
    resting.pop_back();
    last->owner = owner;
    last->called.signal();
    return true;
}

void SsBackground::halt()
{
    const Locked lock(helpersMutex);
    for (SsHelper* const one : std::exchange(resting, {})) {
        one->isOver = true;
        one->called.signal();
    }
}

// Does the owner's transfers. Transfers that are still waiting when the owner ends are done, too.
void SsBackground::serve(SsHelper& helper)
{
    pkSetThreadSession(user.session);
    pkSetThreadProcess(user.process);
    instrSetThreadDetail(user.process ? "Process ID " + std::to_string(user.process)
                                      : "Session ID " + std::to_string(user.session));
    const Locked lock(mutex);
    for (;;) {
        while (waiting.empty() && !isEnding) changed.wait(mutex);
        if (waiting.empty()) break;
        const Work& work = waiting.front();
        int answer;
        {
            // begin() can add work meanwhile. `work` stays valid, since push_back() on a deque
            // keeps references and this thread alone removes entries.
            const Unlocked open(mutex);
            answer = work();
        }
        waiting.pop_front();
        note(answer);
    }
    // Must come before `isServed` is cleared: once the destructor returns, halt() has to find this
    // helper in the list.
    helper.rest();
    isServed = false;
    changed.broadcast();
}

bool SsBackground::findHelper()
{
    const auto help = [this] {
        SsHelper helper;
        for (SsBackground* owner = this; owner; owner = helper.next()) owner->serve(helper);
        return 0;
    };
    {
        const Locked lock(mutex);
        // Set before a helper can start, or the destructor could miss it, and a late store could
        // overwrite the false from serve().
        isServed = true;
    }
    if (callHelper(this) || pkCreateThread("StorageTransfer", help) == 0) return true;
    const Locked lock(mutex);
    return isServed = false;
}

// ---- Transfers -----------------------------------------------------------------------------------------------------

SsBackground::~SsBackground()
{
    const Locked lock(mutex);
    isEnding = true;
    changed.broadcast();
    while (isServed) changed.wait(mutex);
}

void SsBackground::note(int answer)
{
    done++;
    // If the third transfer answers 5, answers[3] is 5; a finished number without an entry means
    // 0.
    if (answer) answers[done] = answer;
    changed.broadcast();
}

std::uint64_t SsBackground::begin(Work work)
{
    begun++;
    if (!hasHelper) hasHelper = findHelper();
    if (!hasHelper) {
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
    const Instrumented timing(instrThreadWait);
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

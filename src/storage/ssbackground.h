// Transfers that are done one after the other, while their owner does something else. What two of them share needs no
// lock: only one runs at a time, and whoever has awaited it sees what it has done. Most owners live for one object
// only, so that a thread which has served one waits a moment for the next.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "kernel/pkthread.h"
#include "platform/mutex.h"

class SsBackground
{
public:
    using Work = std::function<int()>;
    SsBackground() = default;
    ~SsBackground(); // when all are done
    SsBackground(const SsBackground&) = delete;
    SsBackground& operator=(const SsBackground&) = delete;
    std::uint64_t begin(Work work);                                               // its number
    int await(std::uint64_t number);                                              // what the work has answered
    std::optional<int> awaitFor(std::uint64_t number, std::uint64_t monotonicNs); // none: it is not done by then
    std::uint64_t last() const { return begun; }
    void awaitAll() { (void)await(begun); }
    static void halt(); // all owners are gone: the threads end

private:
    bool findHelper();
    void serve(struct SsHelper& helper);
    void note(int answer) REQUIRES(mutex);
    int answerOf(std::uint64_t number) const REQUIRES(mutex);

    const ThreadContext user = pkGetThreadContext(); // for whom its thread works, too
    std::uint64_t begun = 0;                         // of the owner's thread, as the next one
    bool hasHelper = false;                          // else none has been needed

    pkMutex mutex{"background work"};
    pkCondition changed;
    std::deque<Work> waiting GUARDED_BY(mutex); // the first one is being done
    std::uint64_t done GUARDED_BY(mutex) = 0;
    std::map<std::uint64_t, int> answers GUARDED_BY(mutex); // other than 0
    bool isEnding GUARDED_BY(mutex) = false;
    bool isServed GUARDED_BY(mutex) = false; // the helper has not left yet
};

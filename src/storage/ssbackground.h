// Transfers that are done one after the other, while their owner does something else. What two of them share needs no
// lock: only one runs at a time, and whoever has awaited it sees what it has done.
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
    // Most owners transfer little, and need no thread: it begins with the second transfer. Unless they may leave.
    explicit SsBackground(bool mayBeLeft = false) : mayBeLeft(mayBeLeft) {}
    ~SsBackground(); // when all are done
    SsBackground(const SsBackground&) = delete;
    SsBackground& operator=(const SsBackground&) = delete;
    std::uint64_t begin(Work work);                                               // its number
    int await(std::uint64_t number);                                              // what the work has answered
    std::optional<int> awaitFor(std::uint64_t number, std::uint64_t monotonicNs); // none: it is not done by then
    std::uint64_t last() const { return begun; }
    void awaitAll() { (void)await(begun); }

private:
    int run();
    void note(int answer) REQUIRES(mutex);
    int answerOf(std::uint64_t number) const REQUIRES(mutex);

    const bool mayBeLeft;
    std::uint64_t begun = 0; // of the owner's thread
    ThreadIndex thread = -1; // -1: none has been needed

    pkMutex mutex{"&backgroundP->mutex"};
    pkCondition changed{"&backgroundP->changed"};
    std::deque<Work> waiting GUARDED_BY(mutex); // the first one is being done
    std::uint64_t done GUARDED_BY(mutex) = 0;
    std::map<std::uint64_t, int> answers GUARDED_BY(mutex); // other than 0
    bool isEnding GUARDED_BY(mutex) = false;
};

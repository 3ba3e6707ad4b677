// Transfers done one after the other by a thread. Data shared between transfers needs no lock.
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
    ~SsBackground(); // waits for all transfers
    SsBackground(const SsBackground&) = delete;
    SsBackground& operator=(const SsBackground&) = delete;
    std::uint64_t begin(Work work);                                               // gives the transfer's number
    int await(std::uint64_t number);                                              // the answer of the work
    std::optional<int> awaitFor(std::uint64_t number, std::uint64_t monotonicNs); // null: not finished in time
    std::uint64_t last() const { return begun; }
    void awaitAll() { (void)await(begun); }
    static void halt(); // ends the threads; all owners must be gone

private:
    bool findHelper();
    void serve(struct SsHelper& helper);
    void note(int answer) REQUIRES(mutex);
    int answerOf(std::uint64_t number) const REQUIRES(mutex);

    const ThreadContext user = pkGetThreadContext();
    std::uint64_t begun = 0; // only used by the owner's thread, like hasHelper
    bool hasHelper = false;

    PkMutex mutex{"background work"};
    PkCondition changed;
    std::deque<Work> waiting GUARDED_BY(mutex); // the first one stays here while it runs
    std::uint64_t done GUARDED_BY(mutex) = 0;
    std::map<std::uint64_t, int> answers GUARDED_BY(mutex); // only answers other than 0
    bool isEnding GUARDED_BY(mutex) = false;
    bool isServed GUARDED_BY(mutex) = false; // a helper is using this object
};

// Transactions that wait, or let others wait, and what the floors above do about them: they show who waits for a lock,
// end waits that last too long or whose session is over, and end transactions that are in the way of all others.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "db/tm.h"
#include "kernel/pkthread.h"

struct TmLockWaiter {
    Tsn txn;
    std::uint32_t type, nameSpace;
    std::string_view key;
};
struct TmUsers { // all is called without a mutex
    // Looks after a wait for a lock as long as the result lives, and can end it by tmLockAbort.
    std::shared_ptr<void> (*watchWait)(const TmLockWaiter& waiter);
    bool (*isAbandoned)();    // nobody wants the calling thread's work any more, so that its waits end
    void (*hurryOwnersOut)(); // there are new ones in the way
};
extern const TmUsers tmUsers;
// Whoever waits for a lock of this type for more than some seconds lets it tell who has the lock.
void tmOnLongWait(std::uint32_t type, void (*tell)(const ThreadContext& owner));
bool tmIsUnwanted(); // whoever waits asks this now and then, without a mutex: the calling thread's work has to end

// While one lives, the calling thread finishes a step that must not stay half done, such as the way of a cartridge.
class TmStep
{
public:
    TmStep();
    ~TmStep();
    TmStep(const TmStep&) = delete;
    TmStep& operator=(const TmStep&) = delete;
};
bool tmCanLeave(); // it is unwanted, and in no such step

bool tmIsInTheWay(const tmTxnDesc* txn); // keeps the recovery log from being emptied, so that its end will abort it
std::vector<ThreadContext> tmOwnersInTheWay(); // the sessions and processes that have such transactions open

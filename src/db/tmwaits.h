// Waiting and blocking transactions, for the components above: they display waits for locks, end waits that take too
// long or whose session has ended, and end transactions that block all others.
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
struct TmUsers { // all called without a mutex
    // Watches a wait for a lock while the result exists, and can end the wait by tmLockAbort.
    std::shared_ptr<void> (*watchWait)(const TmLockWaiter& waiter);
    bool (*isAbandoned)();       // the calling thread's work is no longer wanted, so its waits must end
    void (*endBlockingOwners)(); // ends the owners of transactions that block others; called when there are new ones
};
extern const TmUsers tmUsers;
// Registers a routine that reports the owner of a lock of this type after a wait of some seconds.
void tmOnLongWait(std::uint32_t type, void (*tell)(const ThreadContext& owner));
bool tmIsUnwanted(); // the calling thread's work must end. Waiting threads call this periodically, without a mutex

// While this object exists, the calling thread is in a step that must not be interrupted, such as moving a cartridge.
class TmStep
{
public:
    TmStep();
    ~TmStep();
    TmStep(const TmStep&) = delete;
    TmStep& operator=(const TmStep&) = delete;
};
bool tmCanLeave(); // the work is unwanted, and the thread is in no TmStep

bool tmBlocksLogTruncation(const tmTxnDesc* txn);    // blocks the recovery log's truncation, so its end will abort it
std::vector<ThreadContext> tmOwnersOfBlockingTxns(); // the sessions and processes with such transactions

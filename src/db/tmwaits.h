// Callbacks for lock waits: other components watch the waits, and end abandoned work.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "db/tm.h"
#include "kernel/pkthread.h"

struct TmLockWaiter {
    Tsn txn;
    LockType type;
    std::uint32_t nameSpace;
    std::string_view key;
};
struct TmUsers { // all called without tmMutex
    // Called when a wait for a lock begins, if it has a time limit. The result is released when the wait ends.
    std::shared_ptr<void> (*watchWait)(const TmLockWaiter& waiter);
    bool (*isAbandoned)();       // the calling thread's work is no longer wanted
    void (*endBlockingOwners)(); // called when tmOwnersOfBlockingTxns returns new owners
};
extern const TmUsers tmUsers;
// Registers a routine that reports who holds a lock of this type, once a wait for the lock has lasted some seconds.
void tmOnLongWait(LockType type, void (*tell)(const ThreadContext& owner));
bool tmIsUnwanted(); // the calling thread's work must end

// While this object exists, the calling thread is in a step that must not be interrupted.
class TmStep
{
public:
    TmStep();
    ~TmStep();
    TmStep(const TmStep&) = delete;
    TmStep& operator=(const TmStep&) = delete;
};
bool tmCanLeave(); // the work is unwanted, and the thread is in no TmStep

bool tmBlocksLogTruncation(const TmTxnDesc* txn);
std::vector<ThreadContext> tmOwnersOfBlockingTxns();

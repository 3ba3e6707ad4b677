// Limits waits for something that may never come. A wait that lasts too long is ended:
//
//     const ResourceWait wait({.kind = WaitKind::lock, .txn = tmGetTsn(txn), .abort = [tsn] { tmLockAbort(tsn); }});
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "db/tm.h"
#include "platform/clock.h"

enum class WaitKind { resource, lock, session, condition, agentTxn };

struct ResourceWaiter {
    WaitKind kind{};
    std::uint32_t session = 0; // the waiting session; 0: none
    std::string agent{};       // the storage agent whose next step is awaited
    Tsn txn{};
    LockType lockType{};
    std::uint32_t nameSpace = 0; // the lock that is awaited, when known
    std::string resource{};
    std::uint32_t timeoutMinutes = 0; // 0: RESOURCETIMEOUT
    // Ends the wait. Called by another thread, without any lock. The wait can end by itself during the call, so the
    // routine must own the data that it uses.
    std::function<void()> abort{};
};

class ResourceWait // one wait, while this object exists
{
public:
    explicit ResourceWait(const ResourceWaiter& waiter);
    ~ResourceWait(); // also restarts the time of other waits for the same lock
    ResourceWait(const ResourceWait&) = delete;
    ResourceWait& operator=(const ResourceWait&) = delete;
    void restart(); // after progress: the time begins anew
    void pause();   // stops the time until restart()

private:
    const std::uint64_t number;
};

// Restarts the time of a session's waits after a sign of life. With `agent`, also restarts the time of all waits for
// this storage agent's next steps. False: there are no such waits.
bool smResUpdateSess(std::uint32_t session, std::string_view agent = {});
void smResCheckStatus(std::uint64_t nowNs = clockMonotonicNs()); // ends waits that last too long
void smResShowWaiters(OutStreamDesc* out);

// Work done for a peer can wait for something that never comes: a reply, a lock, the next verb of a transaction that a
// storage agent has begun. Whoever waits so stands in this list, and a wait that lasts longer than RESOURCETIMEOUT is
// ended:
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
    std::uint32_t session = 0; // that waits; 0: none
    std::string agent{};       // whose next step is waited for
    Tsn txn{};
    std::uint32_t lockType = 0, nameSpace = 0; // of what it waits for, when that is known
    std::string resource{};
    std::uint32_t timeoutMinutes = 0; // 0: RESOURCETIMEOUT
    // Called once, without any lock and from another thread, which can still be at it when the wait has ended: it must
    // hold what it needs.
    std::function<void()> abort{};
};

class ResourceWait // stands in the list as long as it lives
{
public:
    explicit ResourceWait(const ResourceWaiter& waiter);
    ~ResourceWait(); // who waits for the same thing has come nearer, so its time begins anew
    ResourceWait(const ResourceWait&) = delete;
    ResourceWait& operator=(const ResourceWait&) = delete;
    void restart(); // there is progress
    void pause();   // nothing is waited for until the next restart

private:
    const std::uint64_t number;
};

// A sign of life from a session: its waits begin anew, and if it is one of a storage agent, those for the agent's next
// steps, whatever session they will come from. False: there are none.
bool admResUpdateSess(std::uint32_t session, std::string_view agent = {});
bool admResAbortByTsn(Tsn txn);                                   // ends its waits now; false: there are none
void admResCheckStatus(std::uint64_t nowNs = clockMonotonicNs()); // ends those that last too long; asked once a minute
void admResShowWaiters(outStreamDesc* out);

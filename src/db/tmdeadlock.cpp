// Most deadlocks are resolved as they arise: a transaction that begins to wait searches for a cycle through itself. A
// thread searches periodically for cycles that close in another way.
#include <algorithm>

#include "db/tm_private.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"

// ---- Cycles --------------------------------------------------------------------------------------------------------

static Deadlock cycleBackFrom(LockWait& last, const TmTxnDesc& first) REQUIRES(tmMutex)
{
    // The search noted for each reached transaction the wait that led to it, so the cycle is
    // collected from its end. If T1 waits in w1 for T2, and T2 in w2 for T1, a search through T1
    // ends with w2 and collects w2, w1.
    Deadlock cycle{&last};
    while (cycle.back()->txn != &first) cycle.push_back(cycle.back()->txn->reachedBy);
    // Afterwards each wait is blocked by the transaction of the next one, and the last by the
    // first. describeDeadlock relies on this order.
    std::reverse(cycle.begin(), cycle.end());
    return cycle;
}

static std::vector<TmTxnDesc*> withInner(std::vector<TmTxnDesc*> txns) REQUIRES(tmMutex)
{
    // An outer transaction cannot go on before its inner ones end, so they block too. The loop
    // uses an index because the vector grows, which also brings in deeper levels.
    for (std::size_t i = 0; i < txns.size(); i++) {
        const std::vector<TmTxnDesc*>& inner = txns[i]->inner;
        txns.insert(txns.end(), inner.begin(), inner.end());
    }
    return txns;
}

Deadlock tmFindDeadlock(TmTxnDesc& through)
{
    // Numbering the searches saves clearing old marks. The first search is 1, so the initial
    // reachedIn of 0 matches none.
    static std::uint64_t searches GUARDED_BY(tmMutex) = 0;
    const std::uint64_t search = ++searches;
    std::vector<TmTxnDesc*> reached{&through};
    // Breadth first, so the first way back to the start is a shortest cycle.
    for (std::size_t i = 0; i < reached.size(); i++) {
        for (LockWait* const wait : reached[i]->waits) {
            for (TmTxnDesc* const blocker : withInner(tmBlockersOf(*wait))) {
                if (blocker == &through) return cycleBackFrom(*wait, through);
                // A transaction without waits can go on and closes no cycle; its inner ones are in
                // the list themselves.
                if (blocker->waits.empty() || blocker->reachedIn == search) continue;
                blocker->reachedIn = search;
                blocker->reachedBy = wait;
                reached.push_back(blocker);
            }
        }
    }
    return {};
}

Deadlock tmFindDeadlock()
{
    for (const auto& [tsn, txn] : TMV->txns) {
        Deadlock deadlock = tmFindDeadlock(*txn);
        if (!deadlock.empty()) return deadlock;
    }
    return {};
}

// Ends the wait of the oldest transaction.
void tmResolveDeadlock(const Deadlock& deadlock)
{
    static constexpr std::size_t shownBytes = 32;
    LockWait& victim = **std::min_element(deadlock.begin(), deadlock.end(), [](const LockWait* a, const LockWait* b) {
        return a->txn->tsn < b->txn->tsn;
    });
    // A copy, because failing the wait can delete the lock together with its name.
    const LockName name = *victim.lock->name;
    TRACE(DEADLOCK, "Deadlock Fail lock: Tsn=%s, %s, Key='%s', Mode=%s\n", tmFormatTsn(victim.txn->tsn).c_str(),
          tmTypeText(name).c_str(), tmKeyText(name.key).c_str(), tmLockModeName(victim.mode));
    tmFailWait(victim, lockDeadlock);
    // From here on the waits in the cycle may be gone, since they live on the stacks of threads
    // that can now run.
    const Unlocked unlocked(tmMutex);
    outMsgf(TM_DEADLOCK_FOUND_INFO, tmLockTypeName(name.type), tmKeyText(name.key.substr(0, shownBytes)));
}

// Pauses the thread. False: the transaction manager ends.
static bool rest(std::uint32_t milliseconds)
{
    // A fixed end keeps early wake-ups from prolonging the pause. The product needs 64 bits:
    // 300,000 ms are 3e11 ns.
    const std::uint64_t end = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(tmMutex);
    while (!TMV->detector.mustEnd() && TMV->detectorWakes.waitUntil(tmMutex, end)) {
    }
    return !TMV->detector.mustEnd();
}

// ---- The thread ----------------------------------------------------------------------------------------------------

static bool resolveAnyDeadlock()
{
    // Search and resolution share one hold of the mutex, because the cycle consists of pointers to
    // other threads' waits.
    const Locked lock(tmMutex);
    const Deadlock deadlock = tmFindDeadlock();
    if (!deadlock.empty()) tmResolveDeadlock(deadlock);
    return !deadlock.empty();
}

// Searches only when the oldest transaction has not changed for a whole round.
static int detect()
{
    // The first look cannot find a stuck transaction, as there is nothing to compare with. With
    // the default times the first search comes after two rounds, 600 seconds, at the earliest.
    Tsn before;
    for (std::uint32_t pause = TMV->times.round; rest(pause);) {
        pause = TMV->times.round;
        const Tsn oldest = tmGetOldestTsn();
        const bool isStuck = oldest != Tsn{} && oldest == before;
        before = oldest;
        if (!isStuck) continue;
        if (resolveAnyDeadlock()) pause = TMV->times.afterDeadlock;
    }
    return 0;
}

void tmStartDetector() { (void)TMV->detector.start("TmDeadlockDetector", detect); }

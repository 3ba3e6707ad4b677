// Transactions that wait for each other for ever. Whoever begins to wait for a lock looks for a cycle through itself,
// so the one who must give way learns it in the moment in which the cycle closes.
//
// A thread looks for what that cannot see: cycles that close in another way, and transactions of two servers that wait
// for each other over volumes that the one keeps for the other.
#include <algorithm>

#include "db/tm_private.h"
#include "kernel/pkthread.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"

// ---- Cycles --------------------------------------------------------------------------------------------------------

static Deadlock cycleBackFrom(LockWait& last, const tmTxnDesc& first) REQUIRES(tmMutex)
{
    Deadlock cycle{&last};
    while (cycle.back()->txn != &first) cycle.push_back(cycle.back()->txn->reachedBy);
    std::reverse(cycle.begin(), cycle.end());
    return cycle;
}

// Who waits for a transaction also waits for those whose end that one needs.
static std::vector<tmTxnDesc*> withInner(std::vector<tmTxnDesc*> txns) REQUIRES(tmMutex)
{
    for (std::size_t i = 0; i < txns.size(); i++) {
        const std::vector<tmTxnDesc*>& inner = txns[i]->inner;
        txns.insert(txns.end(), inner.begin(), inner.end());
    }
    return txns;
}

// The shortest cycle: everybody in it is really in the way, and nobody gives way for nothing.
Deadlock tmFindDeadlock(tmTxnDesc& through)
{
    static std::uint64_t searches GUARDED_BY(tmMutex) = 0;
    const std::uint64_t search = ++searches;
    std::vector<tmTxnDesc*> reached{&through};
    for (std::size_t i = 0; i < reached.size(); i++) {
        for (LockWait* const wait : reached[i]->waits) {
            for (tmTxnDesc* const blocker : withInner(tmBlockersOf(*wait))) {
                if (blocker == &through) return cycleBackFrom(*wait, through);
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

// The oldest transaction gives way.
void tmResolveDeadlock(const Deadlock& deadlock)
{
    static constexpr std::size_t shownBytes = 32;
    LockWait& victim = **std::min_element(deadlock.begin(), deadlock.end(), [](const LockWait* a, const LockWait* b) {
        return a->txn->tsn < b->txn->tsn;
    });
    const LockName name = *victim.lock->name;
    TRACE(DEADLOCK, "Deadlock Fail lock: Tsn=%s, Type=%u(%s), NameSpace=%u, Key='%s', Mode=%s\n",
          tmFormatTsn(victim.txn->tsn).c_str(), name.type, tmLockTypeName(name.type), name.nameSpace,
          tmKeyText(name.key).c_str(), tmLockModeName(victim.mode));
    tmFailWait(victim, lockDeadlock);
    const Unlocked unlocked(tmMutex);
    outMsgf(TM_DEADLOCK_FOUND_INFO, tmLockTypeName(name.type), tmKeyText(name.key.substr(0, shownBytes)));
}

// ---- Virtual volumes -----------------------------------------------------------------------------------------------

static std::atomic<bool (*)(std::uint32_t)> cancelSession{nullptr};

void tmOnHungSession(bool (*cancel)(std::uint32_t session)) { cancelSession = cancel; }

static tmTxnDesc* findByVolume(std::string_view volume) REQUIRES(tmMutex)
{
    for (const auto& [tsn, txn] : TMV->txns)
        if (txn->virtualVolume && txn->virtualVolume->name == volume) return txn.get();
    return nullptr;
}

void tmSetTxnVirtualVolume(tmTxnDesc* txn, std::uint32_t session, std::string_view volume,
                           std::uint32_t sessionToCancel)
{
    if (volume.empty()) return;
    const Locked lock(tmMutex);
    if (!txn) txn = findByVolume(volume);
    if (!txn) return;
    if (!txn->virtualVolume) txn->virtualVolume.emplace();
    txn->virtualVolume->session = session;
    txn->virtualVolume->name = volume;
    if (sessionToCancel) txn->virtualVolume->sessionToCancel = sessionToCancel;
}

static bool isIntent(LockMode mode) { return mode == LockMode::intentShared || mode == LockMode::intentExclusive; }

// Each server holds the lock with an intent for the other's volume, and a request in between, from this server itself,
// keeps the next intent from being granted.
static LockWait* findHang(const tmLockDesc& lock) REQUIRES(tmMutex)
{
    static constexpr std::uint32_t types[] = {48051, 47051, 34000}; // bitfile roots and the storage universe
    if (std::find(std::begin(types), std::end(types), lock.name->type) == std::end(types)) return nullptr;
    bool isHeld = false, isBarred = false;
    for (const LockHolder& holder : lock.holders) isHeld |= holder.txn->virtualVolume && isIntent(holder.mode);
    for (LockWait* const wait : lock.waits) {
        if (isHeld && isBarred && wait->txn->virtualVolume && isIntent(wait->mode)) return wait;
        isBarred |= !wait->txn->virtualVolume && wait->mode == LockMode::shared;
    }
    return nullptr;
}

static LockWait* findHang() REQUIRES(tmMutex)
{
    for (const auto& [name, lock] : TMV->locks)
        if (LockWait* const wait = findHang(lock)) return wait;
    return nullptr;
}

// The transaction that hangs for longer than can be by chance; all 0: there is none.
static Tsn findLongHang()
{
    const Locked lock(tmMutex);
    const LockWait* const wait = findHang();
    if (!wait) return {};
    tmVirtualVolume& volume = *wait->txn->virtualVolume;
    const std::uint64_t now = clockMonotonicNs();
    if (volume.hangsSinceNs == 0) volume.hangsSinceNs = now;
    const bool isLong = now - volume.hangsSinceNs >= TMV->times.hang * std::uint64_t{1'000'000};
    return isLong ? wait->txn->tsn : Tsn{};
}

// Rests; false: the service ends.
static bool rest(std::uint32_t milliseconds)
{
    const std::uint64_t end = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(tmMutex);
    while (!TMV->isEnding)
        if (!TMV->detectorWakes.waitUntil(tmMutex, end)) return !TMV->isEnding;
    return false;
}

// The other server may see the same and resolve it: each waits for a time of its own, and looks again.
static void resolveHungVolumes()
{
    const Tsn hung = findLongHang();
    if (hung == Tsn{} || !rest(static_cast<std::uint32_t>(clockMonotonicNs() % (TMV->times.longestDelay + 1)))) return;
    std::uint32_t session;
    {
        const Locked lock(tmMutex);
        LockWait* const wait = findHang();
        if (!wait || wait->txn->tsn != hung) return;
        session = wait->txn->virtualVolume->sessionToCancel;
        tmFailWait(*wait, lockDeadlock);
    }
    const auto cancel = cancelSession.load();
    const bool isCancelled = session != 0 && cancel && cancel(session);
    TRACE(LOCK,
          isCancelled ? "Hung virtual volume session %u cancelled.\n"
                      : "unable to cancel hung virtual volume session %u.\n",
          session);
}

// ---- The thread ----------------------------------------------------------------------------------------------------

static bool resolveAnyDeadlock()
{
    const Locked lock(tmMutex);
    const Deadlock deadlock = tmFindDeadlock();
    if (!deadlock.empty()) tmResolveDeadlock(deadlock);
    return !deadlock.empty();
}

// As long as the oldest transaction is another one each time, nobody waits for ever.
static int detect()
{
    Tsn before;
    for (std::uint32_t pause = TMV->times.round; rest(pause);) {
        pause = TMV->times.round;
        const Tsn oldest = tmGetOldestTsn();
        const bool isStuck = oldest != Tsn{} && oldest == before;
        before = oldest;
        if (!isStuck) continue;
        if (resolveAnyDeadlock())
            pause = TMV->times.afterDeadlock;
        else
            resolveHungVolumes();
    }
    return 0;
}

void tmStartDetector()
{
    {
        const Locked lock(tmMutex);
        TMV->isEnding = false;
    }
    if (pkCreateThread("TmDeadlockDetector", detect, &TMV->detector) != 0) TMV->detector = -1;
}

void tmStopDetector()
{
    {
        const Locked lock(tmMutex);
        TMV->isEnding = true;
        TMV->detectorWakes.broadcast();
    }
    if (TMV->detector >= 0) pkJoinThread(std::exchange(TMV->detector, -1));
}

// Locks of transactions on anything with a type, a name space and a key. Requests are served in their order, except
// that a transaction which holds the lock and wants a stronger mode is served first.
#include <algorithm>

#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"

// ---- Modes ---------------------------------------------------------------------------------------------------------

static constexpr int modeCount = 7;

// Whether different transactions can hold a lock in these modes at the same time.
static constexpr bool compatible[modeCount][modeCount] = {
    {1, 1, 1, 1, 1, 1, 1}, // none
    {1, 1, 1, 1, 1, 1, 0}, // intentShared
    {1, 1, 1, 0, 1, 0, 0}, // intentExclusive
    {1, 1, 0, 1, 0, 0, 0}, // shared
    {1, 1, 1, 0, 0, 0, 0}, // exclusiveIntentExclusive
    {1, 1, 0, 0, 0, 0, 0}, // sharedIntentExclusive
    {1, 0, 0, 0, 0, 0, 0}, // exclusive
};

// The modes serve as row and column numbers, so the table must keep the order of the enumerators.
// It is symmetric, so the order of the arguments does not matter.
static bool isCompatible(LockMode a, LockMode b) { return compatible[static_cast<int>(a)][static_cast<int>(b)]; }

// The weakest mode that covers both.
static LockMode covering(LockMode a, LockMode b)
{
    // Relies on the modes being declared in ascending order. The higher mode covers the lower one
    // except when shared meets intentExclusive or exclusiveIntentExclusive; then
    // sharedIntentExclusive is needed.
    const LockMode lower = std::min(a, b), higher = std::max(a, b);
    const bool isBoth = (lower == LockMode::intentExclusive && higher == LockMode::shared) ||
                        (lower == LockMode::shared && higher == LockMode::exclusiveIntentExclusive);
    return isBoth ? LockMode::sharedIntentExclusive : higher;
}

LockMode tmSummaryMode(const TmLockDesc& lock)
{
    // Starting with none makes it the result for a lock without holders. Holders in
    // intentExclusive and exclusiveIntentExclusive give exclusiveIntentExclusive.
    LockMode summary = LockMode::none;
    for (const LockHolder& holder : lock.holders) summary = covering(summary, holder.mode);
    return summary;
}

// ---- Holders -------------------------------------------------------------------------------------------------------

std::size_t LockNameHash::operator()(const LockName& name) const
{
    // The type fills the upper 32 bits and the name space the lower ones, so different pairs give
    // different numbers. The multiplication below wraps and is done before the exclusive or.
    const std::uint64_t numbers = std::uint64_t{static_cast<std::uint32_t>(name.type)} << 32 | name.nameSpace;
    return std::hash<std::string_view>()(name.key) ^ (numbers + 1) * 0x9E3779B97F4A7C15u;
}

static LockHolder* holderOf(TmLockDesc& lock, const TmTxnDesc& txn)
{
    // At most one entry can match, because grant merges repeated requests. The pointer holds until
    // the list of holders changes.
    for (LockHolder& holder : lock.holders)
        if (holder.txn == &txn) return &holder;
    return nullptr;
}

// The mode that the transaction would hold after this request.
static LockMode modeWith(TmLockDesc& lock, const TmTxnDesc& txn, LockMode mode)
{
    const LockHolder* const holder = holderOf(lock, txn);
    return holder ? covering(holder->mode, mode) : mode;
}

static bool othersAllow(TmLockDesc& lock, const TmTxnDesc& txn, LockMode mode)
{
    // The combined mode is tested, and the transaction's own entry does not stand in its way. If
    // it holds shared and asks for intentExclusive, it needs sharedIntentExclusive: another holder
    // in intentShared allows that, one in shared does not.
    const LockMode wanted = modeWith(lock, txn, mode);
    return std::all_of(lock.holders.begin(), lock.holders.end(), [&](const LockHolder& holder) {
        return holder.txn == &txn || isCompatible(holder.mode, wanted);
    });
}

static void grant(TmLockDesc& lock, TmTxnDesc& txn, LockMode mode, SourceLine requester) REQUIRES(tmMutex)
{
    if (LockHolder* const holder = holderOf(lock, txn)) {
        // The entry keeps the requester and time of the first request. Its mode is not lowered by
        // a later unlock: shared, then intentExclusive, stays sharedIntentExclusive until the
        // count is 0.
        holder->mode = covering(holder->mode, mode);
        holder->count++;
    } else {
        lock.holders.push_back({&txn, mode, 1, requester, clockMonotonicNs()});
        // The address stays valid while other locks come and go, since an unordered_map does not
        // move its elements.
        txn.locks.insert(&lock);
    }
    TRACE(LOCK, "Granted lock: Tsn=%s, %s, Key='%s', Mode=%s\n", tmFormatTsn(txn.tsn).c_str(),
          tmTypeText(*lock.name).c_str(), tmKeyText(lock.name->key).c_str(), tmLockModeName(mode));
}

// ---- Waiting -------------------------------------------------------------------------------------------------------

LockWait::LockWait(TmLockDesc& lock, TmTxnDesc& txn, LockMode mode, SourceLine requester)
    : lock(&lock), txn(&txn), mode(mode), requester(requester), sinceNs(clockMonotonicNs())
{
    // A holder goes behind the waits of other holders but before those of the rest, which may be
    // waiting for its own lock to be given back. With A a holder and the queue A, B, C, a further
    // holder D makes it A, D, B, C.
    auto place = lock.waits.end();
    if (holderOf(lock, txn))
        place = std::find_if(lock.waits.begin(), lock.waits.end(),
                             [&](const LockWait* other) { return !holderOf(lock, *other->txn); });
    lock.waits.insert(place, this);
    txn.waits.push_back(this);
}

LockWait::~LockWait()
{
    // Both lists point to this object on the stack, so it must not go away while it is still in
    // them. With a result, endWait has already removed it.
    if (!result) tmFailWait(*this, lockAborted);
}

static void endWait(LockWait& wait, LockRc result) REQUIRES(tmMutex)
{
    // The waiting thread may destroy the wait as soon as it gets the mutex, so the lists must be
    // free of it before the caller releases that.
    std::erase(wait.lock->waits, &wait);
    std::erase(wait.txn->waits, &wait);
    wait.result = result;
    wait.ended.signal();
}

// Grants the lock to the next requests. A lock without holders and waits is deleted.
static void serve(TmLockDesc& lock) REQUIRES(tmMutex)
{
    // Once a request must stay, later ones may not overtake it unless their transaction holds the
    // lock. If A holds shared and B (exclusive) and C (shared) wait, C stays behind B although A
    // would allow it.
    bool mustQueue = false;
    for (std::size_t i = 0; i < lock.waits.size();) {
        LockWait& wait = *lock.waits[i];
        if ((mustQueue && !holderOf(lock, *wait.txn)) || !othersAllow(lock, *wait.txn, wait.mode)) {
            mustQueue = true;
            i++;
            continue;
        }
        grant(lock, *wait.txn, wait.mode, wait.requester);
        endWait(wait, lockGranted); // removes it from lock.waits
    }
    // Without holders the queue is empty too, since its first request would have been granted. The
    // lock and its name may be gone after this call, so callers must not use them again.
    if (lock.holders.empty()) TMV->locks.erase(TMV->locks.find(*lock.name));
}

void tmFailWait(LockWait& wait, LockRc result)
{
    TmLockDesc& lock = *wait.lock;
    // The wait must leave the queue first, or serve could grant it. Serving is needed because the
    // failed request may have held up those behind it.
    endWait(wait, result);
    serve(lock);
}

std::vector<TmTxnDesc*> tmBlockersOf(const LockWait& wait)
{
    std::vector<TmTxnDesc*> blockers;
    TmLockDesc& lock = *wait.lock;
    const LockMode wanted = modeWith(lock, *wait.txn, wait.mode);
    for (const LockHolder& holder : lock.holders)
        if (holder.txn != wait.txn && !isCompatible(holder.mode, wanted)) blockers.push_back(holder.txn);
    // A holder's request is not held up by the queue, so other holders alone can block it.
    if (holderOf(lock, *wait.txn)) return blockers;
    // Requests that came before block this one even if the modes are compatible. A transaction can
    // appear twice in the result, which the deadlock search tolerates through its marks.
    for (const LockWait* before : lock.waits) {
        if (before == &wait) break;
        if (before->txn != wait.txn) blockers.push_back(before->txn);
    }
    return blockers;
}

namespace
{
class WatchedWait // tells tmUsers about a wait, without tmMutex
{
public:
    explicit WatchedWait(const TmLockWaiter& waiter) REQUIRES(tmMutex)
    {
        const Unlocked unlocked(tmMutex);
        if (tmUsers.watchWait) watch = tmUsers.watchWait(waiter);
    }
    ~WatchedWait() REQUIRES(tmMutex)
    {
        // The reset happens here and not in the member's own destructor, which would run after the
        // mutex is taken again.
        const Unlocked unlocked(tmMutex);
        watch.reset();
    }
    WatchedWait(const WatchedWait&) = delete;
    WatchedWait& operator=(const WatchedWait&) = delete;

private:
    std::shared_ptr<void> watch;
};
} // namespace

static bool canLeave() REQUIRES(tmMutex)
{
    // The mutex is taken back after tmCanLeave has returned, so the caller must look at its wait
    // again.
    const Unlocked unlocked(tmMutex);
    return tmCanLeave();
}

static void tellHolder(const TmLockDesc& lock) REQUIRES(tmMutex);

static LockRc waitFor(TmLockDesc& lock, TmTxnDesc& txn, LockMode mode, SourceLine requester) REQUIRES(tmMutex)
{
    // Counted in looks of 500 ms: the holder is told at look 10, after about 5 seconds, and a wait
    // for a volume gives up from look 60, after about 30.
    static constexpr int looksUntilTold = 5000 / tmLookAgainMs, mostForVolume = 30'000 / tmLookAgainMs;
    const LockName name = *lock.name; // a copy, since the lock can be deleted while the mutex is released
    LockWait wait(lock, txn, mode, requester);
    // One new wait can close several cycles, and each resolution ends a single wait, perhaps that
    // of another transaction. So the search is repeated until no cycle is left or this wait has
    // ended.
    while (!wait.result) {
        const Deadlock deadlock = tmFindDeadlock(txn);
        if (deadlock.empty()) break;
        tmResolveDeadlock(deadlock);
    }
    if (wait.result) return *wait.result;
    // Declared after the wait, so it is destroyed first, while the wait still exists. Creating it
    // releases the mutex, so the loop below must test the result before sleeping.
    std::optional<WatchedWait> watched;
    const bool lasts = name.type == LockType::volumeInUse;
    if (!lasts) watched.emplace(TmLockWaiter{txn.tsn, name.type, name.nameSpace, name.key});
    for (int looks = 1; !wait.result; looks++) {
        if (wait.ended.waitFor(tmMutex, tmLookAgainMs) || wait.result) continue;
        // The lock still exists here because an unfinished wait keeps it. This call and canLeave
        // can release the mutex, which is why the result is tested again before the wait is
        // failed.
        if (looks == looksUntilTold) tellHolder(lock);
        if (canLeave() && !wait.result) tmFailWait(wait, lockAborted);
        if (lasts && looks >= mostForVolume && !wait.result) tmFailWait(wait, lockConflict); // there may be others now
    }
    return *wait.result;
}

void tmLockAbort(Tsn tsn)
{
    TRACE(LOCK, "tmLockAbort: Called to abort lock request for txnSeqNo %s.\n", tmFormatTsn(tsn).c_str());
    const Locked lock(tmMutex);
    // If there is no such transaction, nothing happens. The loop takes the last wait each time
    // because failing a wait removes it from the vector.
    TmTxnDesc* const txn = tmFindTxn(tsn);
    while (txn && !txn->waits.empty()) tmFailWait(*txn->waits.back(), lockAborted);
}

// ---- Locking and unlocking -----------------------------------------------------------------------------------------

LockRc tmLock(SourceLine requester, TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key,
              LockMode mode, bool waits)
{
    // Also keeps the mode within the compatibility table.
    KORB_CHECK(mode > LockMode::none && mode <= LockMode::exclusive, "TMLOCK001");
    if (!txn) return lockServerFailed;
    if (TMV->remote) return TMV->remote->lock(txn, type, nameSpace, key, mode, waits);

    const LockName name{type, nameSpace, std::string(key)};
    const Locked locked(tmMutex);
    // A new entry has neither holders nor waits, so the request below is granted at once and no
    // empty lock stays in the table.
    const auto at = TMV->locks.try_emplace(name).first;
    TmLockDesc& lock = at->second;
    lock.name = &at->first;
    // A newcomer queues behind existing waits even if the holders would allow its mode; a holder
    // may go ahead.
    const bool mustQueue = !lock.waits.empty() && !holderOf(lock, *txn);
    if (!mustQueue && othersAllow(lock, *txn, mode)) {
        grant(lock, *txn, mode, requester);
        return lockGranted;
    }
    return waits ? waitFor(lock, *txn, mode, requester) : lockConflict;
}

static void dropHolder(TmLockDesc& lock, const TmTxnDesc& txn) REQUIRES(tmMutex)
{
    std::erase_if(lock.holders, [&](const LockHolder& holder) { return holder.txn == &txn; });
    serve(lock);
}

static bool unlock(TmTxnDesc& txn, const LockName& name) REQUIRES(tmMutex)
{
    const auto at = TMV->locks.find(name);
    if (at == TMV->locks.end()) return false;
    LockHolder* const holder = holderOf(at->second, txn);
    if (!holder) return false;
    if (--holder->count > 0) return true;
    // The set must be updated first, because dropHolder can delete the lock and make the iterator
    // invalid.
    txn.locks.erase(&at->second);
    dropHolder(at->second, txn);
    return true;
}

void tmUnlock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key)
{
    if (TMV->remote) return TMV->remote->unlock(txn, type, nameSpace, key);

    const LockName name{type, nameSpace, std::string(key)};
    bool wasHeld;
    {
        const Locked locked(tmMutex);
        wasHeld = unlock(*txn, name);
    }
    if (!wasHeld)
        outDiagf(HERE, "Transaction %s gives back a lock that it does not hold: %s, Key='%s'.",
                 tmFormatTsn(txn->tsn).c_str(), tmTypeText(name).c_str(), tmKeyText(key).c_str());
}

// The waits must end before the locks are dropped. Otherwise serve could grant one of them and
// insert into the set of locks while the loop below runs through it. The set is cleared at the end
// because its pointers may then refer to deleted locks.
void tmReleaseTxnLocks(TmTxnDesc& txn)
{
    while (!txn.waits.empty()) tmFailWait(*txn.waits.back(), lockAborted);
    for (TmLockDesc* lock : txn.locks) dropHolder(*lock, txn);
    txn.locks.clear();
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static PkMutex typesMutex("lock types"); // no other mutex is taken while this is held
static std::map<LockType, void (*)(const ThreadContext& owner)> holderTellers GUARDED_BY(typesMutex);

void tmOnLongWait(LockType type, void (*tell)(const ThreadContext& owner))
{
    const Locked lock(typesMutex);
    holderTellers[type] = tell;
}

static void tellHolder(const TmLockDesc& lock)
{
    // The function is copied out so that it runs with neither mutex held.
    void (*tell)(const ThreadContext& owner) = nullptr;
    {
        const Locked locked(typesMutex);
        if (const auto at = holderTellers.find(lock.name->type); at != holderTellers.end()) tell = at->second;
    }
    if (!tell || lock.holders.empty()) return;
    // A copy, since the transaction can end once tmMutex is released. Of several holders, the
    // first is told.
    const ThreadContext owner = lock.holders.front().txn->owner;
    const Unlocked unlocked(tmMutex);
    tell(owner);
}

const char* tmLockTypeName(LockType type)
{
    switch (type) {
#define LOCK_TYPE(name, number, shown)                                                                                 \
    case LockType::name:                                                                                               \
        return shown;
#include "db/locktypes.def"
#undef LOCK_TYPE
    }
    return "unknown";
}

const char* tmLockModeName(LockMode mode)
{
    static constexpr const char* names[] = {"noLock", "isLock", "ixLock", "sLock", "xixLock", "sixLock", "xLock"};
    // The names follow the order of the enumerators; a number beyond exclusive would read past the
    // table.
    return mode <= LockMode::exclusive ? names[static_cast<int>(mode)] : "Unknown";
}

// Shared by the transaction manager's files. tmMutex is not held during calls to participants or to a storage agent's
// server, nor while restart records or messages are written.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "db/tmwaits.h"
#include "kernel/date.h"
#include "kernel/pkworker.h"
#include "output/statistics.h"
#include "platform/mutex.h"

extern PkMutex tmMutex;

struct LogRecord;
struct TmLockDesc;
struct LockWait;

// ---- Transactions --------------------------------------------------------------------------------------------------

enum class TxnState { open, ending };

struct TxnPart {
    std::atomic<TmParticipant*> record{nullptr}; // set once
    std::atomic<bool> isAsked{false};
    std::atomic<TmVote> vote{TmVote::readOnly}; // valid when isAsked is true
};

class TmTxnDesc
{
public:
    explicit TmTxnDesc(SourceLine creator);

    // Not changed once the transaction is in the table.
    const SourceLine creator;
    const Date started;
    const std::uint64_t startedNs;
    const int threadId;
    const ThreadContext owner;
    Tsn tsn;
    std::uint64_t tmidx = 0;
    bool resurrected = false;

    std::array<TxnPart, tmPartCount> parts;
    std::atomic<bool> mustAbort{false};
    std::atomic<bool> isInTheWay{false}; // it keeps the recovery log from being emptied
    std::atomic<bool> isKept{false};     // see tmKeepTxn

    TxnState state GUARDED_BY(tmMutex) = TxnState::open;
    int endThreadId GUARDED_BY(tmMutex) = -1;
    std::unordered_set<TmLockDesc*> locks GUARDED_BY(tmMutex);
    std::vector<LockWait*> waits GUARDED_BY(tmMutex); // several if several threads work for the transaction
    TmTxnDesc* outer GUARDED_BY(tmMutex) = nullptr;   // the transaction that waits for this one's end
    std::vector<TmTxnDesc*> inner GUARDED_BY(tmMutex);

    // The last search for deadlocks that has reached this transaction, and the wait that led to it.
    std::uint64_t reachedIn GUARDED_BY(tmMutex) = 0;
    LockWait* reachedBy GUARDED_BY(tmMutex) = nullptr;
};

TmTxnDesc* tmFindTxn(Tsn tsn) REQUIRES(tmMutex);
bool tmIsOfThread(const TmTxnDesc& txn);       // begun by the calling thread, or for the same session
std::string tmOwnerText(const TmTxnDesc& txn); // such as "Session 3"

// Marks a transaction for rollback because it keeps the recovery log from being emptied. False: it was marked before.
bool tmEvict(TmTxnDesc& txn);

inline constexpr std::uint32_t tmLookAgainMs = 500;

// ---- Locks ---------------------------------------------------------------------------------------------------------

struct LockName {
    LockType type;
    std::uint32_t nameSpace;
    std::string key;
    bool operator==(const LockName&) const = default;
};
struct LockNameHash {
    std::size_t operator()(const LockName& name) const;
};

struct LockHolder { // one entry per transaction
    TmTxnDesc* txn;
    LockMode mode; // the weakest mode that covers all its requests
    int count;     // requests that are not unlocked yet
    SourceLine requester;
    std::uint64_t sinceNs;
};

struct TmLockDesc { // exists as long as a transaction holds the lock or waits for it
    const LockName* name = nullptr;
    std::vector<LockHolder> holders;
    std::vector<LockWait*> waits; // in the order of service
};

struct LockWait { // on the stack of the waiting thread
    LockWait(TmLockDesc& lock, TmTxnDesc& txn, LockMode mode, SourceLine requester) REQUIRES(tmMutex);
    ~LockWait() REQUIRES(tmMutex);
    LockWait(const LockWait&) = delete;
    LockWait& operator=(const LockWait&) = delete;

    TmLockDesc* const lock;
    TmTxnDesc* const txn;
    const LockMode mode;
    const SourceLine requester;
    const std::uint64_t sinceNs;
    std::optional<LockRc> result;
    PkCondition ended;
};

void tmFailWait(LockWait& wait, LockRc result) REQUIRES(tmMutex);
std::vector<TmTxnDesc*> tmBlockersOf(const LockWait& wait) REQUIRES(tmMutex);
void tmReleaseTxnLocks(TmTxnDesc& txn) REQUIRES(tmMutex); // releases the transaction's locks and ends its waits
LockMode tmSummaryMode(const TmLockDesc& lock) REQUIRES(tmMutex);

// ---- Transactions that wait for each other -------------------------------------------------------------------------

using Deadlock = std::vector<LockWait*>;                            // a cycle of waits
Deadlock tmFindDeadlock(TmTxnDesc& through) REQUIRES(tmMutex);      // the shortest cycle; empty: no deadlock
Deadlock tmFindDeadlock() REQUIRES(tmMutex);                        // any cycle
void tmResolveDeadlock(const Deadlock& deadlock) REQUIRES(tmMutex); // releases the mutex for a message

struct DetectorTimes { // in milliseconds
    std::uint32_t round = 300'000, afterDeadlock = 5'000;
};

// ---- Shared state --------------------------------------------------------------------------------------------------

struct TmGlobals {
    explicit TmGlobals(TmRemote* remote) : remote(remote) {}
    TmRemote* const remote;

    std::map<Tsn, std::unique_ptr<TmTxnDesc>> txns GUARDED_BY(tmMutex); // in the order of their begin
    std::unordered_map<LockName, TmLockDesc, LockNameHash> locks GUARDED_BY(tmMutex);
    Statistics durations GUARDED_BY(tmMutex); // of transactions, in milliseconds

    // Transactions get numbers up to coveredNumber, which the restart record has, and after a restart higher ones.
    std::uint64_t lastNumber GUARDED_BY(tmMutex) = 0, coveredNumber GUARDED_BY(tmMutex) = 0;
    bool restartLatched GUARDED_BY(tmMutex) = false; // a thread is writing the restart record
    PkCondition restartNotLatched;

    DetectorTimes times;
    PkCondition detectorWakes;
    PkWorker detector{tmMutex, detectorWakes}; // searches for deadlocks
};
extern std::unique_ptr<TmGlobals> TMV;

Tsn tmNextTsn() REQUIRES(tmMutex);       // can release the mutex while the restart record is written
[[nodiscard]] int tmReadRestartRecord(); // 0, or -1 after a message
std::string tmFormatLogRecord(const LogRecord& record);
const char* tmParticipantName(int part);
std::string tmTypeText(const LockName& lock);
std::string tmKeyText(std::string_view key);

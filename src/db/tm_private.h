// What the files of the transaction manager share: the table of transactions, the lock table, the numbers.
//
// One mutex guards all of it. It is given back around everything that belongs to others: participants, the server of a
// storage agent, writing, messages.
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
#include "output/statistics.h"
#include "platform/mutex.h"

extern pkMutex tmMutex;

struct LogRecord;
struct tmLockDesc;
struct LockWait;

// ---- Transactions --------------------------------------------------------------------------------------------------

enum class TxnState { open, ending };

struct TxnPart {
    std::atomic<tmParticipant*> record{nullptr}; // set once
    std::atomic<bool> isAsked{false};
    std::atomic<TmVote> vote{TmVote::readOnly}; // once it was asked
};

class tmTxnDesc
{
public:
    explicit tmTxnDesc(SourceLine creator);

    // Fixed once it stands in the table.
    const SourceLine creator;
    const Date started;
    const std::uint64_t startedNs;
    const int threadId;
    const ThreadContext owner; // for whom it was begun
    Tsn tsn;
    std::uint64_t tmidx = 0;
    bool joined = false; // a transaction of the server that somebody else owns: takes no locks there, ends nothing
    bool resurrected = false;

    std::array<TxnPart, tmPartCount> parts;
    std::atomic<bool> mustAbort{false};
    std::atomic<bool> isInTheWay{false}; // of others, so that its owner must end it
    std::atomic<bool> isKept{false};     // after its end

    TxnState state GUARDED_BY(tmMutex) = TxnState::open;
    int endThreadId GUARDED_BY(tmMutex) = -1;
    std::unordered_set<tmLockDesc*> locks GUARDED_BY(tmMutex); // that it holds
    std::vector<LockWait*> waits GUARDED_BY(tmMutex);          // several when several threads work for it
    tmTxnDesc* outer GUARDED_BY(tmMutex) = nullptr;            // that waits for this one's end
    std::vector<tmTxnDesc*> inner GUARDED_BY(tmMutex);         // for whose end it waits

    // Of the search for transactions that wait for each other.
    std::uint64_t reachedIn GUARDED_BY(tmMutex) = 0;
    LockWait* reachedBy GUARDED_BY(tmMutex) = nullptr;
};

tmTxnDesc* TmFindTxn(Tsn tsn) REQUIRES(tmMutex);
bool tmIsOfThread(const tmTxnDesc& txn); // begun by the calling thread, or for the same session

// Condemns the transaction because it is in the way of others; whoever has it open must end it soon. False: it was
// asked to go before.
bool tmEvict(tmTxnDesc& txn);

inline constexpr std::uint32_t tmLookAgainMs = 500;

// ---- Locks ---------------------------------------------------------------------------------------------------------

struct LockName {
    std::uint32_t type, nameSpace;
    std::string key;
    bool operator==(const LockName&) const = default;
};
struct LockNameHash {
    std::size_t operator()(const LockName& name) const;
};

struct LockHolder { // one for each transaction
    tmTxnDesc* txn;
    LockMode mode; // the weakest that covers all its requests
    int count;     // of requests
    SourceLine requester;
    int threadId;
    std::uint64_t sinceNs;
};

struct tmLockDesc { // there is one as long as somebody holds it or waits for it
    const LockName* name = nullptr;
    std::vector<LockHolder> holders;
    std::vector<LockWait*> waits; // as they are served: first those of transactions that hold it in a weaker mode
};

struct LockWait { // stands on the stack of the thread that waits
    LockWait(tmLockDesc& lock, tmTxnDesc& txn, LockMode mode, SourceLine requester) REQUIRES(tmMutex);
    ~LockWait() REQUIRES(tmMutex);
    LockWait(const LockWait&) = delete;
    LockWait& operator=(const LockWait&) = delete;

    tmLockDesc* const lock;
    tmTxnDesc* const txn;
    const LockMode mode;
    const SourceLine requester;
    const int threadId;
    const std::uint64_t sinceNs;
    std::optional<LockRc> result; // set by whoever ends the wait
    pkCondition ended;
};

void tmFailWait(LockWait& wait, LockRc result) REQUIRES(tmMutex);
std::vector<tmTxnDesc*> tmBlockersOf(const LockWait& wait) REQUIRES(tmMutex); // whom it must wait for
void tmReleaseTxnLocks(tmTxnDesc& txn) REQUIRES(tmMutex);                     // and ends its waits
LockMode tmSummaryMode(const tmLockDesc& lock) REQUIRES(tmMutex);

// ---- Transactions that wait for each other -------------------------------------------------------------------------

using Deadlock = std::vector<LockWait*>; // each waits for the transaction of the next, the last for that of the first
Deadlock tmFindDeadlock(tmTxnDesc& through) REQUIRES(tmMutex);      // the shortest one; empty: there is none
Deadlock tmFindDeadlock() REQUIRES(tmMutex);                        // any
void tmResolveDeadlock(const Deadlock& deadlock) REQUIRES(tmMutex); // gives the mutex back for a message

struct DetectorTimes { // milliseconds; tests shorten them before it starts
    std::uint32_t round = 300'000, afterDeadlock = 5'000;
};
void tmStopDetector();

// ---- The whole -----------------------------------------------------------------------------------------------------

struct TmGlobals {
    explicit TmGlobals(tmRemote* remote) : remote(remote) {}
    tmRemote* const remote;

    std::map<Tsn, std::unique_ptr<tmTxnDesc>> txns GUARDED_BY(tmMutex); // the oldest first
    std::unordered_map<LockName, tmLockDesc, LockNameHash> locks GUARDED_BY(tmMutex);
    Statistics durations GUARDED_BY(tmMutex); // of transactions, in milliseconds

    // Numbers up to the covered one can be given out: a restart begins behind it.
    std::uint64_t lastNumber GUARDED_BY(tmMutex) = 0, coveredNumber GUARDED_BY(tmMutex) = 0;
    bool restartLatched GUARDED_BY(tmMutex) = false; // somebody writes the restart record
    pkCondition restartNotLatched;

    DetectorTimes times;
    int detector = -1; // its thread
    bool isEnding GUARDED_BY(tmMutex) = false;
    pkCondition detectorWakes;
};
extern std::unique_ptr<TmGlobals> TMV;

Tsn tmNextTsn() REQUIRES(tmMutex);        // can give the mutex back while the restart record is written
[[nodiscard]] int tmReadRestartRecord();  // 0, or -1 after a message
void tmContextReport(outStreamDesc* out); // the transactions of the calling thread and of its session
std::string tmFormatLogRecord(const LogRecord& record);
const char* tmParticipantName(int part);
std::string tmKeyText(std::string_view key); // bytes that are no text in hexadecimal digits

// Transactions and their locks. Changes that belong together are made in one transaction:
//
//     TmTxn txn(HERE);
//     if (int rc = ... txn ...) return rc;  // the transaction aborts by itself
//     return txn.end();
//
// A transaction does not begin without a database, as in some start modes, or on a storage agent whose server is away.
// It then gets no tables and no locks, so `if (!txn)` is only needed for an answer of its own, and before a component
// takes part (`mmsAtEnd`, `asGetTxn`): that would end the thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "kernel/here.h"

class OutStreamDesc;
class TmTxnDesc; // a transaction; valid until its end or abort

struct Tsn { // the number of a transaction; all 0: none
    std::uint32_t node = 0;
    std::uint64_t number = 0;
    friend auto operator<=>(const Tsn&, const Tsn&) = default;
};
std::string tmFormatTsn(Tsn tsn); // "0:17"

enum TmRc {
    tmOk = 0,
    tmAborted = 2, // the transaction was aborted instead of committed
    tmNoTxn = 3,
    tmProtocol = 4,    // the transaction's state does not allow the call
    tmUnconfirmed = 5, // aborted, since a storage agent's server has not confirmed its end
};

[[nodiscard]] TmRc tmBegin(SourceLine creator, TmTxnDesc*& txn);
[[nodiscard]] TmRc tmEnd(TmTxnDesc* txn); // commits; can wait for the recovery log
void tmAbort(TmTxnDesc* txn);

class TmTxn // a transaction for a scope; the destructor aborts it
{
public:
    explicit TmTxn(SourceLine creator)
    {
        if (tmBegin(creator, txn) != tmOk) txn = nullptr;
    }
    ~TmTxn() { abort(); }
    TmTxn(const TmTxn&) = delete;
    TmTxn& operator=(const TmTxn&) = delete;

    explicit operator bool() const { return txn != nullptr; }
    operator TmTxnDesc*() const { return txn; }
    [[nodiscard]] TmRc end() { return tmEnd(std::exchange(txn, nullptr)); }
    void abort()
    {
        if (txn) tmAbort(std::exchange(txn, nullptr));
    }

private:
    TmTxnDesc* txn = nullptr;
};

// While this object exists, transactions that the thread begins belong to an outer transaction, which waits for their
// work. If one of them waits for a lock of the outer transaction, that is a deadlock.
class TmWithin
{
public:
    explicit TmWithin(Tsn outer); // no effect if `outer` is all 0
    ~TmWithin();
    TmWithin(const TmWithin&) = delete;
    TmWithin& operator=(const TmWithin&) = delete;
    static Tsn outer(); // of the calling thread

private:
    const Tsn before;
};

// ---- Participants --------------------------------------------------------------------------------------------------

enum TmPart { // the database votes last
    tmPartDb = 0,
    tmPartIm = 1,
    tmPartBf = 2,
    tmPartSs = 3,
    tmPartAdm = 4,
    tmPartCs = 5,
    tmPartMms = 6,
    tmPartDrm = 8,
    tmPartCc = 9,
    tmPartNa = 10,
    tmPartCount = 11
};
enum class TmVote { commit = 0, abort = 1, readOnly = 2 }; // readOnly: it has finished, and is not told the outcome

class TmParticipant // a component's data for one transaction
{
public:
    virtual ~TmParticipant() = default; // called at the transaction's end
    virtual TmVote prepare(TmTxnDesc*) { return TmVote::readOnly; }
    virtual void end(TmTxnDesc*, bool /*aborts*/) {}
    virtual void beforeAbort(TmTxnDesc*) {} // ends all work for the transaction: its changes are undone next
};
[[nodiscard]] TmRc tmAddParticipant(TmPart part, TmTxnDesc* txn, std::unique_ptr<TmParticipant> participant);
TmParticipant* tmGetAnchor(TmPart part, const TmTxnDesc* txn); // null: the component does not take part

// ---- One transaction -----------------------------------------------------------------------------------------------

Tsn tmGetTsn(const TmTxnDesc* txn);
std::uint64_t tmGetTmIndex(const TmTxnDesc* txn); // its number; on a storage agent, that of the server's transaction
void tmCondemn(TmTxnDesc* txn);                   // the transaction's end will abort it
bool tmIsCondemned(const TmTxnDesc* txn);
// For a participant whose changes cannot be undone now. The transaction keeps its locks until the database ends; the
// next start undoes it.
void tmKeepTxn(TmTxnDesc* txn);
void tmGiveUpKeptTxns();

Tsn tmGetOldestTsn();

// ---- Locks ---------------------------------------------------------------------------------------------------------

enum class LockType : std::uint32_t {
#define LOCK_TYPE(name, number, shown) name = number,
#include "db/locktypes.def"
#undef LOCK_TYPE
};
enum class LockMode : std::uint8_t { // fixed: sent
    none = 0,
    intentShared = 1,
    intentExclusive = 2,
    shared = 3,
    exclusiveIntentExclusive = 4,
    sharedIntentExclusive = 5,
    exclusive = 6
};
enum LockRc {
    lockGranted = 0,
    lockConflict = 1, // another transaction holds the lock, and the caller does not wait, or no longer
    lockDeadlock = 2,
    lockAborted = 3,       // the wait was cancelled, or took too long
    lockServerRefused = 4, // a storage agent's request is not valid
    lockServerFailed = 7,
};
// A lock ends with its transaction, or after as many unlocks as locks. Locks of one transaction never conflict.
[[nodiscard]] LockRc tmLock(SourceLine requester, TmTxnDesc* txn, LockType type, std::uint32_t nameSpace,
                            std::string_view key, LockMode mode, bool waits = true);
void tmUnlock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key);
void tmLockAbort(Tsn tsn); // ends the transaction's waits for locks

const char* tmLockTypeName(LockType type);
const char* tmLockModeName(LockMode mode);

// ---- Start and displays --------------------------------------------------------------------------------------------

// Represents the server's side of a storage agent's transactions.
class TmRemote
{
public:
    virtual ~TmRemote() = default;
    virtual bool begin(std::uint64_t& index) = 0;
    virtual bool flush(TmTxnDesc* txn) = 0; // sends queued table operations
    virtual bool end(TmTxnDesc* txn, bool commits) = 0;
    virtual LockRc lock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key, LockMode mode,
                        bool waits) = 0;
    virtual void unlock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key) = 0;
};

void tmFormat();               // writes the first restart record of a new database
[[nodiscard]] int tmInit();    // for this server's own transactions and locks; 0, or -1 after a message
void tmInit(TmRemote* remote); // for a storage agent
void tmStartDetector();        // searches for deadlocks periodically
void tmEndService();           // call it after the last transaction

// For a recovery: restores a transaction that had not ended.
[[nodiscard]] TmRc tmResurrectTxn(Tsn tsn, TmTxnDesc*& txn);

void tmShowTxnTable(OutStreamDesc* out);
void tmShowStats(OutStreamDesc* out);
void tmShowGlobals(OutStreamDesc* out);
void tmShowLocks(OutStreamDesc* out);
void tmShowDeadlocks(OutStreamDesc* out, bool resolve);

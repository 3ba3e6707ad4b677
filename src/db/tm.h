// Transactions and their locks. Whoever changes several things that belong together does it in one transaction:
//
//     tmTxn txn(HERE);
//     if (!txn) return ...;                 // none can be begun
//     if (int rc = ... txn ...) return rc;  // the transaction aborts by itself
//     return txn.end();
//
// Components take part with a record of their own, are asked before the end whether they agree, and are told the
// outcome. On a storage agent every transaction stands for one of its server; nobody above notices.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "kernel/here.h"

class outStreamDesc;
class tmTxnDesc; // a transaction; valid until its end or abort

struct Tsn { // the number of a transaction; all 0: none
    std::uint32_t node = 0;
    std::uint64_t number = 0;
    friend auto operator<=>(const Tsn&, const Tsn&) = default;
};
std::string tmFormatTsn(Tsn tsn); // "0:17"

enum TmRc {
    tmOk = 0,
    tmAborted = 2,  // a participant did not agree, or the transaction was condemned
    tmNoTxn = 3,    // none could be begun
    tmProtocol = 4, // not in a state for this
};

// With the index of a transaction of the server that somebody else owns, the new one joins it.
[[nodiscard]] TmRc tmBegin(SourceLine creator, tmTxnDesc*& txn, std::uint64_t serverIndex = 0);
[[nodiscard]] TmRc tmEnd(tmTxnDesc* txn); // commits; can wait for the recovery log
void tmAbort(tmTxnDesc* txn);

class tmTxn // a transaction for a scope
{
public:
    explicit tmTxn(SourceLine creator)
    {
        if (tmBegin(creator, txn) != tmOk) txn = nullptr;
    }
    ~tmTxn() { abort(); }
    tmTxn(const tmTxn&) = delete;
    tmTxn& operator=(const tmTxn&) = delete;

    explicit operator bool() const { return txn != nullptr; }
    operator tmTxnDesc*() const { return txn; }
    [[nodiscard]] TmRc end() { return tmEnd(std::exchange(txn, nullptr)); }
    void abort()
    {
        if (txn) tmAbort(std::exchange(txn, nullptr));
    }

private:
    tmTxnDesc* txn = nullptr;
};

// For the scope of work that a transaction waits for: what its thread begins meanwhile ends before that one can. If it
// waited for a lock of that one, both would wait for ever, so it gives way.
class tmWithin
{
public:
    explicit tmWithin(Tsn outer); // none: changes nothing
    ~tmWithin();
    tmWithin(const tmWithin&) = delete;
    tmWithin& operator=(const tmWithin&) = delete;
    static Tsn outer(); // for a thread that helps this one

private:
    const Tsn before;
};

// ---- Participants --------------------------------------------------------------------------------------------------

enum TmPart { // the database is asked last: when it agrees, the outcome is decided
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
enum class TmVote { commit = 0, abort = 1, readOnly = 2 }; // read-only: finished, and not told the outcome

class tmParticipant // what a component keeps for one transaction
{
public:
    virtual ~tmParticipant() = default; // at the transaction's end, whatever it was
    virtual TmVote prepare(tmTxnDesc*) { return TmVote::readOnly; }
    virtual void end(tmTxnDesc*, bool /*aborts*/) {}
    virtual void beforeAbort(tmTxnDesc*) {} // nobody may work for the transaction any more: its changes go next
};
// tmProtocol when the component takes part already, or the transaction was found in the log at a restart.
[[nodiscard]] TmRc tmAddParticipant(TmPart part, tmTxnDesc* txn, std::unique_ptr<tmParticipant> participant);
tmParticipant* tmGetAnchor(TmPart part, const tmTxnDesc* txn); // null: does not take part

// ---- One transaction -----------------------------------------------------------------------------------------------

Tsn tmGetTsn(const tmTxnDesc* txn);
std::uint64_t tmGetTmIndex(const tmTxnDesc* txn); // of the server's transaction; on a server its own number
void tmCondemn(tmTxnDesc* txn);                   // its end will abort it
bool tmIsCondemned(const tmTxnDesc* txn);
// From a participant's end: its changes cannot be undone now. The transaction keeps its locks, so that nobody takes
// them for committed, until it is given up when the database ends; the next start undoes them.
void tmKeepTxn(tmTxnDesc* txn);
void tmGiveUpKeptTxns();

// Found by number: null when there is none any more. The caller must know that nobody ends it meanwhile.
tmTxnDesc* tmLookupTxn(Tsn tsn);
Tsn tmGetOldestTsn(); // all 0: there is none

// ---- Locks ---------------------------------------------------------------------------------------------------------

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
    lockConflict = 1, // somebody else holds it, and the caller does not wait
    lockDeadlock = 2, // this transaction was chosen to give way
    lockAborted = 3,  // the wait was ended from outside
    lockServerRefused = 4,
    lockServerFailed = 7, // of a storage agent's server
};
// Held until the transaction ends, or as often unlocked as locked. A transaction is never in its own way.
[[nodiscard]] LockRc tmLock(SourceLine requester, tmTxnDesc* txn, std::uint32_t type, std::uint32_t nameSpace,
                            std::string_view key, LockMode mode, bool waits = true);
void tmUnlock(tmTxnDesc* txn, std::uint32_t type, std::uint32_t nameSpace, std::string_view key);
void tmLockAbort(Tsn tsn); // ends the transaction's wait for a lock

struct LockType {
    std::uint32_t type;
    const char* name;
    bool lasts = false; // as long as its holder works: waits for it have no limit
};
void tmRegisterLockTypes(std::span<const LockType> types); // by each component at its start; the first name counts
const char* tmLockTypeName(std::uint32_t type);            // "unknown"
const char* tmLockModeName(LockMode mode);

// ---- Start and displays --------------------------------------------------------------------------------------------

// What stands for the server's part of a transaction on a storage agent.
class tmRemote
{
public:
    virtual ~tmRemote() = default;
    virtual bool begin(std::uint64_t& index) = 0;
    virtual bool flush(tmTxnDesc* txn) = 0; // table operations that are still queued
    virtual bool end(tmTxnDesc* txn, bool commits) = 0;
    virtual LockRc lock(tmTxnDesc* txn, std::uint32_t type, std::uint32_t nameSpace, std::string_view key,
                        LockMode mode, bool waits) = 0;
    virtual void unlock(tmTxnDesc* txn, std::uint32_t type, std::uint32_t nameSpace, std::string_view key) = 0;
};

void tmFormat();               // the first restart record of a new database
[[nodiscard]] int tmInit();    // with this server's own transactions and locks; 0, or -1 after a message
void tmInit(tmRemote* remote); // with those of the server that a storage agent works for
void tmStartDetector();        // looks for transactions that wait for each other, besides each wait's own look
void tmEndService();           // when no transaction is left; the process can start it again

// At a restart: a transaction found in the recovery log lives on until it is ended.
[[nodiscard]] TmRc tmResurrectTxn(Tsn tsn, tmTxnDesc*& txn);

void tmShowTxnTable(outStreamDesc* out);
void tmShowStats(outStreamDesc* out);
void tmShowGlobals(outStreamDesc* out);
void tmShowLocks(outStreamDesc* out);
void tmShowDeadlocks(outStreamDesc* out, bool resolve);

// How transactions begin and end. For a commit the participants vote one after the other, and the vote of the database,
// the last one, decides.
#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "log/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "process/process.h"

// Keeps the table of transactions in TMV and takes a transaction from tmBegin to its removal in
// forget. tmEnd claims the end with beginEnd, collects the votes in prepare, has a remote server
// confirm the result if there is one, and lets finish tell the participants and delete the
// descriptor; tmAbort takes the same way without the votes. tmMutex guards the table, the state
// and the links between outer and inner transactions, but is not held while participants or the
// remote are called. One of the two tmInit routines must come first, since many routines here use
// TMV without a test.
PkMutex tmMutex("&TMV->mutex", LockRank::txns);
std::unique_ptr<TmGlobals> TMV;

int tmInit()
{
    TMV = std::make_unique<TmGlobals>(nullptr);
    logOnShow(logTm, tmFormatLogRecord);
    const int rc = tmReadRestartRecord();
    // With TMV empty again, tmBegin answers tmNoTxn and tmEndService has nothing to do.
    if (rc) TMV.reset();
    return rc;
}

bool tmIsUnwanted()
{
    const ProcessNumber process = pkGetThreadContext().process;
    // A thread whose context has process number 0 skips the procIsActive test; only a halt or
    // isAbandoned makes its work unwanted.
    if (pkIsHalting() || (process && !procIsActive(process))) return true;
    return tmUsers.isAbandoned();
}

// A count and not a flag, so that steps can nest: when the inner one of two ends, steps is still 1
// and tmCanLeave stays false.
static thread_local int steps = 0;
TmStep::TmStep() { steps++; }
TmStep::~TmStep() { steps--; }
bool tmCanLeave() { return !steps && tmIsUnwanted(); }

void tmInit(TmRemote* remote)
{
    TMV = std::make_unique<TmGlobals>(remote);
    const Locked lock(tmMutex);
    TMV->coveredNumber = UINT64_MAX; // an agent has no restart record that limits the numbers
}

void tmEndService()
{
    if (!TMV) return;
    TMV->detector.halt();
    {
        const Locked lock(tmMutex);
        // If transactions are left, TMV stays, because it owns the descriptors to which callers of
        // tmBegin hold plain pointers.
        if (const std::size_t left = TMV->txns.size()) {
            const Unlocked unlocked(tmMutex);
            outDiagf(HERE, "%zu transactions are still open at the end of the transaction manager.", left);
            return;
        }
    }
    TMV.reset();
}

// ---- Beginning -----------------------------------------------------------------------------------------------------

TmTxnDesc::TmTxnDesc(SourceLine creator)
    : creator(creator), started(localDate()), startedNs(clockMonotonicNs()), threadId(pkGetThreadIndex()),
      owner(pkGetThreadContext())
{
}

static thread_local Tsn around;

TmWithin::TmWithin(Tsn outer) : before(around)
{
    // An empty number leaves the present outer transaction in force. The destructor restores what
    // was there before, so nested objects must end in the reverse order of their creation.
    if (outer != Tsn{}) around = outer;
}

TmWithin::~TmWithin() { around = before; }

Tsn TmWithin::outer() { return around; }

// Makes the transaction an inner one of the thread's outer transaction (see TmWithin).
static void joinOuter(TmTxnDesc& txn) REQUIRES(tmMutex)
{
    // The outer transaction can already be gone from the table; tmFindTxn then gives null, and the
    // new one starts without an outer one.
    txn.outer = around == Tsn{} ? nullptr : tmFindTxn(around);
    if (txn.outer) txn.outer->inner.push_back(&txn);
}

static void leaveOuter(TmTxnDesc& txn) REQUIRES(tmMutex)
{
    if (txn.outer) std::erase(txn.outer->inner, &txn);
    // Inner transactions can outlive the outer one and go on alone. A pointer left here would lead
    // to a deleted descriptor.
    for (TmTxnDesc* const inner : txn.inner) inner->outer = nullptr;
}

static void enter(std::unique_ptr<TmTxnDesc> txn) REQUIRES(tmMutex)
{
    const Tsn tsn = txn->tsn;
    // The end is only a hint, and a lower number is still sorted in. For a number that exists,
    // nothing would be inserted, so tmResurrectTxn checks for that first.
    TMV->txns.emplace_hint(TMV->txns.end(), tsn, std::move(txn));
}

TmRc tmBegin(SourceLine creator, TmTxnDesc*& txn)
{
    if (!TMV) return tmNoTxn; // in a start mode without a database
    auto begun = std::make_unique<TmTxnDesc>(creator);
    // The remote is asked before the transaction has a number or an entry, so a refusal leaves
    // nothing to undo.
    if (TMV->remote && !TMV->remote->begin(begun->tmidx)) return tmNoTxn;
    txn = begun.get();
    {
        const Locked lock(tmMutex);
        // The number is given and entered under one lock; otherwise tmGetOldestTsn could miss a
        // transaction that already has its number.
        begun->tsn = tmNextTsn();
        if (!begun->tmidx) begun->tmidx = begun->tsn.number;
        joinOuter(*begun);
        enter(std::move(begun));
    }
    TRACE(TXN, "Transaction %s is starting.\n", tmFormatTsn(txn->tsn).c_str());
    return tmOk;
}

// Enters a transaction under the number it had before. With coveredNumber at 1000, number 1500
// raises coveredNumber and lastNumber to 1500, while 900 changes neither.
TmRc tmResurrectTxn(Tsn tsn, TmTxnDesc*& txn)
{
    auto found = std::make_unique<TmTxnDesc>(HERE);
    found->tsn = tsn;
    found->tmidx = tsn.number;
    found->resurrected = true;
    txn = found.get();
    const Locked lock(tmMutex);
    KORB_CHECK(!tmFindTxn(tsn), "TMTXN8933");
    enter(std::move(found));
    // Log records from a backup can have higher numbers than the restart record covers.
    if (tsn.number > TMV->coveredNumber) TMV->lastNumber = TMV->coveredNumber = tsn.number;
    TRACE(TXN, "Transaction %s has been resurrected.\n", tmFormatTsn(tsn).c_str());
    return tmOk;
}

TmRc tmAddParticipant(TmPart part, TmTxnDesc* txn, std::unique_ptr<TmParticipant> participant)
{
    const bool isRefused = txn->resurrected || tmGetAnchor(part, txn);
    TmParticipant* none = nullptr;
    // If two threads add the same part at once, the exchange lets one of them win. The loser still
    // owns its participant, which is deleted on return.
    if (isRefused || !txn->parts[part].record.compare_exchange_strong(none, participant.get())) {
        outDiagf(HERE, "\"%s\" cannot take part in transaction %s: %s.", tmParticipantName(part),
                 tmFormatTsn(txn->tsn).c_str(),
                 txn->resurrected ? "it is left from before the restart" : "it does already");
        return tmProtocol;
    }
    (void)participant.release(); // forget() deletes it
    TRACE(TXN, "Adding participant \"%s\" to transaction %s.\n", tmParticipantName(part),
          tmFormatTsn(txn->tsn).c_str());
    return tmOk;
}

// ---- Steps of an end -----------------------------------------------------------------------------------------------

static bool beginEnd(TmTxnDesc& txn)
{
    const Locked lock(tmMutex);
    // The change from open to ending happens once, under the mutex, so only one thread can run the
    // end. For a second one, tmEnd returns tmProtocol and tmAbort does nothing.
    if (txn.state == TxnState::open) {
        txn.state = TxnState::ending;
        txn.endThreadId = pkGetThreadIndex();
        return true;
    }
    TRACE(TXN, "Error ending tsn=%s - end processing already in flight.\n", tmFormatTsn(txn.tsn).c_str());
    return false;
}

// Asks a participant for its vote. If the database throws, the server ends.
static TmVote ask(TmTxnDesc& txn, int part)
{
    TmParticipant* const participant = txn.parts[part].record;
    // Needed for the database above all: nextToAsk returns tmPartDb even if it has no record.
    if (!participant) return TmVote::readOnly;
    // Stays in force if prepare throws, so a participant that fails votes for an abort.
    TmVote vote = TmVote::abort;
    try {
        vote = participant->prepare(&txn);
    } catch (const std::exception& error) {
        outDiagf(HERE, "\"%s\" failed to prepare the end of transaction %s: %s.", tmParticipantName(part),
                 tmFormatTsn(txn.tsn).c_str(), error.what());
        if (part == tmPartDb) pkException("TMTXN010");
    }
    txn.parts[part].vote = vote;
    txn.parts[part].isAsked = true;
    if (vote == TmVote::abort)
        TRACE(TXN, "Tsn=%s, Participant=%s, Vote=Abort.\n", tmFormatTsn(txn.tsn).c_str(), tmParticipantName(part));
    return vote;
}

// The participant that votes next. Participants can join while others vote.
static int nextToAsk(const TmTxnDesc& txn)
{
    // The search starts at 0 for each question, so a part that joined during the last vote is
    // found even if its index is lower.
    for (int part = 0; part < tmPartCount; part++)
        if (part != tmPartDb && txn.parts[part].record && !txn.parts[part].isAsked) return part;
    return tmPartDb;
}

static TmVote prepare(TmTxnDesc& txn)
{
    TmVote summary = TmVote::readOnly;
    int part;
    do {
        // Tested before each question, so that tmCondemn takes effect between two votes. Without
        // an abort, a single commit vote makes the summary commit: readOnly, commit, readOnly
        // gives commit.
        if (txn.mustAbort) return TmVote::abort;
        part = nextToAsk(txn);
        const TmVote vote = ask(txn, part);
        if (vote == TmVote::abort) return vote;
        if (vote == TmVote::commit) summary = vote;
    } while (part != tmPartDb);
    if (TMV->remote && !TMV->remote->flush(&txn)) return TmVote::abort;
    return summary;
}

static bool endAtServer(TmTxnDesc& txn, bool commits)
{
    if (!TMV->remote || TMV->remote->end(&txn, commits)) return true;
    TRACE(TXN, "Tsn=%s remote cannot be closed.\n", tmFormatTsn(txn.tsn).c_str());
    return false;
}

static bool isTold(const TxnPart& part, bool aborts)
{
    if (!part.record) return false;
    // Whoever voted readOnly hears nothing more, and whoever was not asked hears only of an abort.
    // If A votes readOnly, B votes abort and C was not reached, end goes to B and C.
    return part.isAsked ? part.vote != TmVote::readOnly : aborts;
}

static void tellParticipants(TmTxnDesc& txn, bool aborts)
{
    if (aborts) TRACE(TXN, "Transaction %s is Aborting.\n", tmFormatTsn(txn.tsn).c_str());
    try {
        // A pass of its own: every participant, even one that voted readOnly, gets beforeAbort
        // before the first end is called.
        for (const TxnPart& part : txn.parts)
            if (aborts && part.record) part.record.load()->beforeAbort(&txn);
        for (const TxnPart& part : txn.parts)
            if (isTold(part, aborts)) part.record.load()->end(&txn, aborts);
    } catch (const std::exception& error) {
        outDiagf(HERE, "Transaction %s cannot be ended: %s.", tmFormatTsn(txn.tsn).c_str(), error.what());
        pkException("TMTXN011");
    }
}

static void forget(TmTxnDesc& txn)
{
    for (TxnPart& part : txn.parts) delete part.record.exchange(nullptr);
    // Declared before the lock and therefore destroyed after it. The caller must not use the
    // descriptor once forget returns.
    std::unique_ptr<TmTxnDesc> ended; // deleted without the mutex
    const Locked lock(tmMutex);
    tmReleaseTxnLocks(txn);
    leaveOuter(txn);
    // The samples are in milliseconds: 2500000 ns gives 2.5.
    statAddSample(static_cast<double>(clockMonotonicNs() - txn.startedNs) / 1e6, TMV->durations);
    const auto at = TMV->txns.find(txn.tsn);
    KORB_CHECK(at != TMV->txns.end(), "TMUTIL004");
    ended = std::move(at->second);
    TMV->txns.erase(at);
}

static void finish(TmTxnDesc& txn, bool aborts)
{
    tellParticipants(txn, aborts);
    // A kept transaction has told its participants, but its locks and its entry stay until
    // tmGiveUpKeptTxns. The flag is read after the participants' end calls, so they can still set
    // it there.
    if (!txn.isKept) forget(txn);
}

void tmKeepTxn(TmTxnDesc* txn) { txn->isKept = true; }

void tmGiveUpKeptTxns()
{
    std::vector<TmTxnDesc*> kept;
    {
        const Locked lock(tmMutex);
        // The transactions are collected first, because forget takes tmMutex itself and erases
        // from the table that this loop walks through.
        for (const auto& [tsn, txn] : TMV->txns)
            if (txn->isKept) kept.push_back(txn.get());
    }
    for (TmTxnDesc* const txn : kept) forget(*txn);
}

// ---- Ends of transactions ------------------------------------------------------------------------------------------

TmRc tmEnd(TmTxnDesc* txn)
{
    if (!txn) return tmNoTxn;
    if (!beginEnd(*txn)) return tmProtocol;
    // Copied to a local value, since finish can delete the descriptor. A summary of readOnly
    // counts as a commit.
    const bool commits = prepare(*txn) != TmVote::abort;
    const bool isEndedAtServer = endAtServer(*txn, commits);
    finish(*txn, !commits || !isEndedAtServer); // without the server's confirmation, it counts as undone
    // Comes before the other results: without confirmation the caller gets tmUnconfirmed whatever
    // the votes were.
    if (!isEndedAtServer) return tmUnconfirmed;
    return commits ? tmOk : tmAborted;
}

void tmAbort(TmTxnDesc* txn)
{
    // As nobody has been asked at this point, isTold selects every participant for the abort.
    if (!beginEnd(*txn)) return;
    (void)endAtServer(*txn, false); // a server that does not answer aborts the transaction, too
    finish(*txn, true);
}

// ---- One transaction -----------------------------------------------------------------------------------------------

TmParticipant* tmGetAnchor(TmPart part, const TmTxnDesc* txn)
{
    KORB_CHECK(txn, "TMTXN012"); // it has not begun
    return txn->parts[part].record;
}
Tsn tmGetTsn(const TmTxnDesc* txn) { return txn->tsn; }
std::uint64_t tmGetTmIndex(const TmTxnDesc* txn) { return txn->tmidx; }
// Only sets a flag; the abort itself happens when the transaction is ended and prepare reads it.
void tmCondemn(TmTxnDesc* txn) { txn->mustAbort = true; }
bool tmIsCondemned(const TmTxnDesc* txn) { return txn->mustAbort; }

bool tmEvict(TmTxnDesc& txn)
{
    tmCondemn(&txn);
    // True for the first call only, because exchange returns the old value; a repeated call
    // returns false.
    return !txn.isInTheWay.exchange(true);
}

bool tmBlocksLogTruncation(const TmTxnDesc* txn) { return txn->isInTheWay; }

std::vector<ThreadContext> tmOwnersOfBlockingTxns()
{
    std::vector<ThreadContext> owners;
    if (!TMV) return owners;
    const Locked lock(tmMutex);
    // Transactions that are already ending are left out. The contexts are copied, as a descriptor
    // can be deleted once the lock is released.
    for (const auto& [tsn, txn] : TMV->txns)
        if (txn->isInTheWay && txn->state == TxnState::open) owners.push_back(txn->owner);
    return owners;
}

bool tmIsOfThread(const TmTxnDesc& txn)
{
    const std::uint32_t session = pkGetThreadContext().session;
    // Session 0 means no session, so two threads without one do not match by it.
    return txn.threadId == pkGetThreadIndex() || (session && txn.owner.session == session);
}

// ---- Numbers -------------------------------------------------------------------------------------------------------

TmTxnDesc* tmFindTxn(Tsn tsn)
{
    // Takes no lock, so the caller must hold tmMutex while it searches, as joinOuter and
    // tmResurrectTxn do.
    const auto at = TMV->txns.find(tsn);
    return at == TMV->txns.end() ? nullptr : at->second.get();
}

Tsn tmGetOldestTsn()
{
    const Locked lock(tmMutex);
    return TMV->txns.empty() ? Tsn{} : TMV->txns.begin()->first;
}

std::string tmFormatTsn(Tsn tsn)
{
    // The upper half is shown only if it is not 0: for node 0, number 5 becomes "0:5" and
    // 4294967301 becomes "0:1.5".
    const auto high = static_cast<std::uint32_t>(tsn.number >> 32), low = static_cast<std::uint32_t>(tsn.number);
    return std::to_string(tsn.node) + ":" + (high ? std::to_string(high) + "." : "") + std::to_string(low);
}

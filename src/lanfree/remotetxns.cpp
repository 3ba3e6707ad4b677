// The server's transactions and locks, as its storage agent uses them.
#include "lanfree/dbsession.h"
#include "lanfree/remote_private.h"
#include "output/trace.h"
#include "session/resourcewait.h"
#include "session/verbs/verbs.h"

namespace
{
// Holds no data of its own: what is queued for a transaction is in its RemoteTxn, which is absent
// until something joins the transaction to the server.
class ServerTxns final : public TmRemote
{
public:
    bool begin(std::uint64_t& index) override;
    bool flush(TmTxnDesc* txn) override;
    bool end(TmTxnDesc* txn, bool commits) override;
    LockRc lock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key, LockMode mode,
                bool waits) override;
    void unlock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key) override;
};
} // namespace

// An index of 0 counts as a failure even if the result is 0. index is overwritten in either case,
// so it is of use only after true.
static bool takeIndex(const Verb& answer, std::uint64_t& index)
{
    using namespace vb::BeginTxnResp;
    index = answer[txnIndex];
    TRACE(DBNETDB, "smTmBegin: Received BeginTxnResp with rc %u\n", answer[rc]);
    return answer[rc] == 0 && index != 0;
}

// Begins a transaction on the server. Tries again after a lost session.
bool ServerTxns::begin(std::uint64_t& index)
{
    VerbBuilder verb(VB_BeginTxn);
    {
        // The block ends this exchange before the session pool is checked. A refusal is an answer
        // too and is returned at once; only a missing answer leads to the second attempt.
        DbExchange exchange;
        if (!exchange) return false;
        if (const Verb answer = exchange.tryToAsk(verb, VB_BeginTxnResp)) return takeIndex(answer, index);
    }
    lfTbCheckSessionPool();
    DbExchange exchange;
    const Verb answer = exchange.ask(verb, VB_BeginTxnResp);
    return answer && takeIndex(answer, index);
}

// Sends the queued changes and waits until the server has answered them. Without a record nothing
// was queued, which counts as success.
bool ServerTxns::flush(TmTxnDesc* txn)
{
    RemoteTxn* const remote = lfRemoteTxn(txn);
    if (!remote) return true;
    const LatchedAlone work(remote->latch);
    return remote->flush() == tbOk;
}

bool ServerTxns::end(TmTxnDesc* txn, bool commits)
{
    constexpr std::uint8_t committed = 1;
    // When the transaction is undone, queued changes are dropped instead of sent. Before a commit
    // they must already have gone out, because nothing is sent from the queue here.
    if (RemoteTxn* const remote = lfRemoteTxn(txn); remote && !commits) {
        const LatchedAlone work(remote->latch);
        remote->discard();
    }
    VerbBuilder verb(VB_TmEnd);
    verb.set(vb::TmEnd::txnIndex, tmGetTmIndex(txn)).set(vb::TmEnd::abort, commits ? 0 : 1);
    DbExchange exchange;
    const Verb answer = exchange.ask(verb, VB_EndTxn);
    if (!answer) return false;
    TRACE(DBNETDB, "smTmEnd: Received EndTxn with status %d, reason %d\n", answer[vb::EndTxn::vote],
          answer[vb::EndTxn::reason]);
    // Any answer will do for an undo, but a commit succeeded only if the server voted 1.
    return !commits || answer[vb::EndTxn::vote] == committed;
}

static constexpr std::size_t longestLockKey = 1996;

LockRc ServerTxns::lock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key, LockMode mode,
                        bool waits)
{
    // A key of 1996 bytes is still sent; one of 1997 is refused without asking the server.
    if (key.size() > longestLockKey) return lockServerRefused;
    lfForgetReadAhead(); // rows that were read before the lock may have changed
    DbExchange exchange;
    if (!exchange) return lockServerFailed;
    VerbBuilder verb(VB_TmLock);
    verb.set(vb::TmLock::hasSessNum, 1)
        .set(vb::TmLock::txnIndex, tmGetTmIndex(txn))
        .set(vb::TmLock::lockType, static_cast<std::uint32_t>(type))
        .set(vb::TmLock::nameSpace, nameSpace)
        .set(vb::TmLock::key, std::as_bytes(std::span(key)))
        .set(vb::TmLock::mode, static_cast<std::uint8_t>(mode))
        .set(vb::TmLock::wait, waits)
        .set(vb::TmLock::sessNum, exchange.session().sess->sessNum);
    // The answer to a waiting request may come only when another owner releases the lock.
    if (waits) exchange.endWithSession();
    const Verb answer = exchange.ask(verb, VB_RC);
    // The server's number is taken over as a LockRc unchanged, so both sides must number the
    // results alike.
    return answer ? static_cast<LockRc>(answer[vb::RC::rc]) : lockServerFailed;
}

// Releases a lock, after sending the queued changes: the lock's next owner must find them.
void ServerTxns::unlock(TmTxnDesc* txn, LockType type, std::uint32_t nameSpace, std::string_view key)
{
    // flush returns after the server has answered the changes, so they are made before the release
    // goes out on another exchange.
    if (!flush(txn)) return; // the lock is released at the transaction's end
    VerbBuilder verb(VB_TmUnLock);
    verb.set(vb::TmUnLock::txnIndex, tmGetTmIndex(txn))
        .set(vb::TmUnLock::lockType, static_cast<std::uint32_t>(type))
        .set(vb::TmUnLock::nameSpace, nameSpace)
        .set(vb::TmUnLock::key, std::as_bytes(std::span(key)));
    // The answer is awaited but not judged, as the caller gets no result.
    DbExchange exchange;
    (void)exchange.ask(verb, VB_TmUnLock);
}

TmRemote& lfServersTxns()
{
    static ServerTxns txns;
    return txns;
}

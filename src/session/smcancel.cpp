// Cancels sessions. No mutex is held while a session's waits are ended.
#include "session/smcancel.h"

#include "accounts/node.h"
#include "accounts/settings.h"
#include "db/tmwaits.h"
#include "messages/schedule.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "process/media.h"
#include "session/resourcewait.h"
#include "session/signon/outbound.h"
#include "session/sm_private.h"
#include "session/smview.h"
#include "session/verbs/verbs.h"

// ---- Cancelling ----------------------------------------------------------------------------------------------------

static PoolCancel poolCancel = nullptr;
void smSetPoolCancel(PoolCancel cancel) { poolCancel = cancel; }

static int cancelPooled(SmSession& sess, OutStreamDesc* out)
{
    const int number = static_cast<int>(sess.sessNum);
    const SessionWho who = smGetWho(sess);
    const bool isCancelled = poolCancel && poolCancel(sess);
    outTextf(out, isCancelled ? SESS_CANCELLING_SESSION : SESS_CANCEL_IN_USE, number, who.name, who.platform);
    return isCancelled ? cancelDone : cancelNone;
}

static int cancel(SmSession& sess, OutStreamDesc* out)
{
    const int number = static_cast<int>(sess.sessNum);
    const SessionWho who = smGetWho(sess);
    if (who.isExport()) {
        outTextf(out, SESS_CANCEL_XI_NOT_ALLOWED, number);
        return cancelNone;
    }
    if (sess.isPooled) return cancelPooled(sess, out);
    outTextf(out, SESS_CANCELLING_SESSION, number, who.name, who.platform);
    if (smHasEnded(sess)) return cancelEndsAlready;
    smAbortSession(sess, TermReason::cancelled);
    return cancelDone;
}

int smCancelSessionByNum(std::uint32_t sessNum)
{
    const Session sess = smFindSession(sessNum);
    return sess ? cancel(*sess, nullptr) : cancelNone;
}

int smCancelSessionPtr(SmSession& sess) { return cancel(sess, nullptr); }

static CancelNote remoteNote = nullptr;
void smSetCancelNote(CancelNote note) { remoteNote = note; }

// Marks a node whose session a person has ended. Its client is told at the next sign-on.
static void markNode(const SessionWho& who)
{
    if (remoteNote) return remoteNote(who.client, who.owner);
    TmTxn txn(HERE);
    if (txn && admSetNodeSessCanceled(txn, who.client, who.owner) == admOk) (void)txn.end();
}

bool smCancelByCommand(std::uint32_t sessNum, OutStreamDesc* out)
{
    bool isFound = false;
    for (const Session& sess : smSessions()) {
        const SessionWho who = smGetWho(*sess);
        const bool isNode = who.clientType == ClientType::node;
        if (sessNum ? sess->sessNum != sessNum : !isNode) continue;
        isFound = true;
        if (cancel(*sess, out) == cancelDone && isNode) markNode(who);
    }
    return isFound;
}

// ---- Preemption ----------------------------------------------------------------------------------------------------

// Has a storage agent end its session with this number. 0, a ServRc, or another reason of the agent.
static int endOnAgent(const SessionWho& who, std::uint32_t number, const std::string& forVolume)
{
    constexpr std::size_t longestName = 64;
    const auto fits = [](const std::string& name) { return !name.empty() && name.size() <= longestName; };
    if (!fits(who.agentName) || !fits(who.id)) return servFailed;

    ServerSession agent;
    if (const int rc = smServOpenSession({.server = who.agentName, .mode = OpenMode::librarySharing}, agent)) return rc;
    using namespace vb::SrvCancelSess;
    VerbBuilder verb(VB_SrvCancelSess);
    verb.set(reqName, agent->toTarget(admGetServerName()))
        .set(sessId, agent->toTarget(who.id))
        .set(sessNum, number)
        .set(preempt, 1);
    if (!forVolume.empty()) verb.set(volume, agent->toTarget(forVolume));
    const Verb answer = agent->send(verb) ? agent->receive(VB_SrvCancelSessResp) : Verb();
    if (answer) return answer[vb::SrvCancelSessResp::rc];
    outMsgf(CC_COMM_ERROR, who.agentName);
    return servUnreachable;
}

// Ends a client's session on its storage agent first. Until the agent answers, nothing else may end the session here.
static bool preemptOnAgent(SmSession& sess, const SessionWho& who, const std::string& volume)
{
    const std::uint32_t number = sess.agentSessNum;
    sess.preemptInFlight = true;
    const int rc = endOnAgent(who, number, volume);
    if (rc)
        TRACE(SESSION, "session %u: storage agent %s did not end its session %u: %d", sess.sessNum,
              who.agentName.c_str(), number, rc);
    else
        sess.reasonToEndNext = TermReason::preempted;
    smEndPreemption(sess);
    return !rc;
}

int smPreemptSession(SmSession& sess, const std::string& volume)
{
    constexpr int notPreempted = 11;
    if (sess.termReason == TermReason::cancelled || sess.termReason == TermReason::preempted ||
        sess.state == SessState::end)
        return 0;
    const int number = static_cast<int>(sess.sessNum);
    const SessionWho who = smGetWho(sess);
    if (volume.empty())
        outMsgf(SESS_MOUNTPOINT_PREEMPT, number, who.name, who.platform);
    else
        outMsgf(SESS_VOLUME_PREEMPT, volume, number, who.name, who.platform);
    if (!who.agentName.empty() && sess.agentSessNum) return preemptOnAgent(sess, who, volume) ? 0 : notPreempted;
    smAbortSession(sess, TermReason::preempted);
    return 0;
}

// ---- Waits in the database -----------------------------------------------------------------------------------------

std::shared_ptr<void> smWatchLockWait(const TmLockWaiter& waiter)
{
    return std::make_shared<ResourceWait>(ResourceWaiter{.kind = WaitKind::lock,
                                                         .session = pkGetThreadContext().session,
                                                         .txn = waiter.txn,
                                                         .lockType = waiter.type,
                                                         .nameSpace = waiter.nameSpace,
                                                         .resource = std::string(waiter.key),
                                                         .abort = [txn = waiter.txn] { tmLockAbort(txn); }});
}

// A session that waits for media neither sends nor receives, so its connection is asked whether the client has gone.
bool smIsSessionOver()
{
    const std::uint32_t number = pkGetThreadContext().session;
    const Session sess = number ? smFindSession(number) : nullptr;
    if (!sess) return false;
    // An import waits as a process. So does a command with WAIT=YES, which goes on when its administrator has gone.
    const bool isImport = sess->kind == SessionKind::serverExport;
    if (!smHasEnded(*sess) && mediaIsAwaited(isImport ? pkGetThreadContext() : ThreadContext{.session = number})) {
        const bool isItsThread = sess->threadIndex == pkGetThreadIndex();
        if (isItsThread ? !sess->connection->awaitsPeer() : !sess->connection->hasPeer())
            smAbortSession(*sess, TermReason::severed);
    }
    return smHasEnded(*sess);
}

// A client requests the backup or the restore of a file server:
//
//     RemoteOpInit; a transaction with the details; RemoteOpEndDef, which begins a process; then RemoteOpProgress,
//     until the process has ended
//
// The process goes on when the session has ended, and other sessions can ask for its progress.
#include <algorithm>

#include "accounts/actsummary.h"
#include "messages/kernel.h"
#include "messages/session.h"
#include "node/fileservers.h"
#include "output/outmsg.h"

namespace
{
enum RemoteStatus : std::uint8_t {
    isMoving = 1,
    hasSucceeded = 2,
    wasCancelled = 3,
    isCancelling = 4,
    hasFailed = 6,
    isUnknown = 7
};
constexpr std::uint8_t backupKind = 1, restoreKind = 3, fileServer = 1; // as clients number them
constexpr std::size_t tokenSize = 11;                                   // the process's number and when it began
} // namespace

// ---- The description -----------------------------------------------------------------------------------------------

namespace
{
struct Kind { // a kind of backup, as clients number it
    std::uint8_t number;
    NasToc toc;
};
} // namespace
static constexpr Kind backups[] = {{1, NasToc::no},  {2, NasToc::no},        {5, NasToc::yes},
                                   {7, NasToc::yes}, {6, NasToc::preferred}, {8, NasToc::preferred}};

static int beginDescription(NodeSession& session, const Verb& verb)
{
    using namespace vb::RemoteOpInit;
    const std::string name(verb[vb::RemoteOpInit::node]);
    MoverPointer mover;
    if (verb[moverType] != fileServer) return nodeWrongMover;
    if (const int reason = nodeDemandOwner(session, name)) return reason;
    const std::optional<std::uint32_t> id = admGetNodeId(name);
    if (!id) return nodeOtherNode;
    if (naObtainDmAttr(name, mover) != naOk) return nodeNoMover;
    session.filerWork = std::make_shared<NodeFilerWork>();
    NodeFilerWork& work = *session.filerWork;
    work.node = *id;
    work.nodeName = name;
    work.pool = verb[pool];
    for (const Kind& kind : backups)
        if (kind.number == verb[opType]) {
            work.isBackup = true;
            work.toc = kind.toc;
        }
    return nodeOk;
}

static int doRemoteOpInit(NodeSession& session, const Verb& verb)
{
    session.filerWork.reset();
    const int reason = beginDescription(session, verb);
    VerbBuilder answer(VB_RemoteOpInitResp);
    answer.set(vb::RemoteOpInitResp::version, 2).set(vb::RemoteOpInitResp::rc, static_cast<std::uint16_t>(reason));
    return nodeSend(session, answer);
}

// ---- The process ---------------------------------------------------------------------------------------------------

static std::string tokenOf(ProcessNumber process, const Date& started)
{
    std::string token(tokenSize, '\0');
    putBe32(token.data(), process);
    smDateToVerb(started, reinterpret_cast<std::byte*>(&token[4]));
    return token;
}

static std::optional<NasRunning> findRunning(std::span<const std::byte> token)
{
    const std::vector<NasRunning> all = nasListRunning();
    const auto found = std::find_if(all.begin(), all.end(), [token](const NasRunning& one) {
        return one.number == be32(&token[0]) && one.started == smVerbToDate(&token[4]);
    });
    return found == all.end() ? std::nullopt : std::optional(*found);
}

static int beginProcess(NodeSession& session, const Verb& verb, NasRunning& running)
{
    const std::shared_ptr<NodeFilerWork> work = std::move(session.filerWork);
    NasProcessPointer process;
    if (verb[vb::RemoteOpEndDef::node] != work->nodeName) return nodeOtherNode;
    const BfRc rc = work->backup ? nasBegin(*work->backup, process) : nasBegin(work->restore, process);
    if (rc == bfLockConflict) {
        nodeTell(session, SESS_OP_FAILED_SEE_PREV);
        return nodePlaceInUse;
    }
    if (rc) return nodeReasonOf(session, imInternal);
    running = nasDescribe(*process);
    return nodeOk;
}

static int doRemoteOpEndDef(NodeSession& session, const Verb& verb)
{
    using namespace vb::RemoteOpEndDefResp;
    if (!session.filerWork || !session.filerWork->isComplete) return nodeRefuse(session, verb);
    NasRunning running;
    const int reason = beginProcess(session, verb, running);
    VerbBuilder answer(VB_RemoteOpEndDefResp);
    answer.set(version, 1).set(rc, static_cast<std::uint8_t>(reason)).set(status, reason ? hasFailed : isMoving);
    if (reason) return nodeSend(session, answer);
    const std::string name = tokenOf(running.number, running.started);
    answer.set(processId, running.number)
        .set(start, running.started)
        .set(token, std::as_bytes(std::span(name)))
        .set(opType, running.restores ? restoreKind : backupKind)
        .set(srcFilespace, running.filespace)
        .set(dstFilespace, running.place)
        .set(vb::RemoteOpEndDefResp::node, running.nodeName)
        .set(admin, running.administrator);
    return nodeSend(session, answer);
}

static int reasonOf(BfRc result)
{
    static constexpr std::pair<BfRc, int> reasons[] = {// fixed: sent
                                                       {bfOk, nodeOk},
                                                       {bfNoSpace, nodeNotWritable},
                                                       {bfNotWritable, nodeNotWritable},
                                                       {bfWriteFailed, nodeImageNotWritten},
                                                       {bfNoPool, nodeNoPool},
                                                       {bfNoMountPoint, nodeNoMountPoint},
                                                       {bfLockConflict, nodeFsLocked},
                                                       {bfNoDrive, nodeUnavailable},
                                                       {bfUnavailable, nodeUnavailable},
                                                       {bfNoMemory, nodeNoMemory}};
    for (const auto& [rc, reason] : reasons)
        if (rc == result) return reason;
    return nodeInternal;
}

static int doRemoteOpProgress(NodeSession& session, const Verb& verb)
{
    using namespace vb::RemoteOpProgressResp;
    const std::span<std::byte> token = verb[vb::RemoteOpProgress::token];
    if (token.size() != tokenSize) return nodeRefuse(session, verb);
    const ProcessNumber process = be32(&token[0]);
    const Date started = smVerbToDate(&token[4]);
    const std::optional<NasRunning> running = findRunning(token);
    ActivitySummary ended;
    VerbBuilder answer(VB_RemoteOpProgressResp);
    answer.set(version, 1).set(processId, process).set(date, started);
    if (running)
        answer.set(counter2, running->bytes).set(status, running->isCancelled ? isCancelling : isMoving);
    else if (admGetActivitySummary(process, started, ended) != tbOk)
        answer.set(status, isUnknown).set(rc, nodeNotFound);
    else {
        const BfRc result = nasResultOf(process, started).value_or(ended.hasFailed.value_or(0) ? bfInternal : bfOk);
        answer.set(counter2, ended.bytes)
            .set(status, result == bfCancelled ? wasCancelled
                         : result              ? hasFailed
                                               : hasSucceeded)
            .set(rc, result == bfCancelled ? nodeOk : reasonOf(result));
    }
    return nodeSend(session, answer);
}

static int doRemoteOpCancel(NodeSession& session, const Verb& verb)
{
    const std::span<std::byte> token = verb[vb::RemoteOpCancel::token];
    if (token.size() != tokenSize) return nodeInvalidVerb;
    const std::optional<NasRunning> running = findRunning(token);
    if (!running) return nodeNotFound;
    if (const int reason = nodeDemandOwner(session, running->nodeName)) return reason;
    if (procCancelProcess(running->number) == procNotFound) return nodeNotFound;
    outMsgf(PROC_CANCEL_ACCEPTED, running->number);
    return nodeOk;
}

static int doRemoteOpQry(NodeSession& session, const Verb& verb)
{
    using namespace vb::RemoteOpQryResp;
    const std::uint8_t wanted = verb[vb::RemoteOpQry::opType];
    for (const NasRunning& running : nasListRunning()) {
        const std::uint8_t kind = running.restores ? restoreKind : backupKind;
        if (!nodeIsOwner(session, running.nodeName) || (wanted && (wanted == restoreKind) != running.restores))
            continue;
        const std::string name = tokenOf(running.number, running.started);
        VerbBuilder answer(VB_RemoteOpQryResp);
        answer.set(version, 1)
            .set(token, std::as_bytes(std::span(name)))
            .set(processId, running.number)
            .set(start, running.started)
            .set(opType, kind)
            .set(srcFilespace, running.filespace)
            .set(dstFilespace, running.place)
            .set(counter2, running.bytes)
            .set(vb::RemoteOpQryResp::node, running.nodeName)
            .set(status, running.isCancelled ? isCancelling : isMoving)
            .set(admin, running.administrator);
        if (const int rc = nodeSend(session, answer)) return rc;
    }
    return nodeOk;
}

static const NodeVerbs verbs{{VB_RemoteOpInit, NodeRule::idle, doRemoteOpInit, VB_RemoteOpInitResp},
                             {VB_RemoteOpQry, NodeRule::query, doRemoteOpQry},
                             {VB_RemoteOpEndDef, NodeRule::idle, doRemoteOpEndDef, VB_RemoteOpEndDefResp},
                             {VB_RemoteOpProgress, NodeRule::idle, doRemoteOpProgress, VB_RemoteOpProgressResp},
                             {VB_RemoteOpCancel, NodeRule::query, doRemoteOpCancel}};

/*
 * Decides whether a thread may wait for a drive or a volume. nodeMayWaitForMedia turns away
 * sessions that do not wait for mounts, then leaves the decision to the thread's NodeMediaWait, if
 * there is one. NodeMediaQuestion puts it to the client: ask finds the device class and keeps the
 * answer, send exchanges the verbs. pvrNoMountPoint leaves the object out, while pvrCancelled
 * gives up.
 */
#include "node/mediamount.h"

#include "kernel/options.h"
#include "session/session.h"
#include "storage/ss.h"

static thread_local const NodeMediaWait* current = nullptr;
NodeMediaWait::NodeMediaWait(MayWait mayWait) : mayWait(std::move(mayWait)) { current = this; }
NodeMediaWait::~NodeMediaWait() { current = nullptr; }

PvrRc nodeMayWaitForMedia(const Media& what)
{
    const ThreadContext user = pkGetThreadContext();
    // A thread that works for a process is not held to the session's setting; it goes straight on
    // to `mayWait`.
    const Session session = user.session && !user.process ? smFindSession(user.session) : nullptr;
    if (session && !session->waitsForMounts) return pvrNoMountPoint;
    return current ? current->mayWait(what) : pvrOk;
}

PvrRc NodeMediaQuestion::ask(const Media& what)
{
    // An answer from send, even a refusal, holds for the object's later waits. The pvrOk below is
    // not kept, so a later volume can still raise the question.
    if (answer) return *answer;
    StoragePool pool;
    pool.name = what.pool;
    const bool isForMountPoint = what.state == MediaState::mountPointWait;
    // A wait for a mount point names the device class itself; a wait for a volume leads to it
    // through the pool.
    const DevClassPointer devClass = isForMountPoint                          ? pvrFindDevClass(what.name)
                                     : ssFindPool(*session.txn, pool) != ssOk ? nullptr
                                                                              : pvrFindDevClass(pool.classId);
    if (!devClass || (devClass->type == DeviceType::file && !options.fileTapePrompt)) return pvrOk;
    answer = send(what, *devClass);
    return *answer;
}

enum Answer : std::uint8_t { wait = 1, stop = 2, leaveOut = 3 }; // fixed: sent by clients

bool nodeAnswersNextMount(const Verb& reply)
{
    const std::uint8_t said = reply[vb::MediaMountResp::answer];
    return said >= wait && said <= leaveOut;
}

PvrRc NodeMediaQuestion::send(const Media& what, const DevClass& devClass)
{
    VerbBuilder verb(VB_MediaMount);
    verb.set(vb::MediaMount::devClass, devClass.name)
        .set(vb::MediaMount::volume, what.state == MediaState::mountPointWait ? what.volume : what.name)
        .set(vb::MediaMount::hl, object.high)
        .set(vb::MediaMount::ll, object.low)
        .set(vb::MediaMount::objId, id);
    if (nodeSend(session, verb) < 0) return pvrCancelled;
    // Such a client sends no reply, so waiting for one here would block the restore.
    if (session.getsMountNotesOnly) return smFlushVerb(session.sess) ? pvrOk : pvrCancelled;
    const bool before = session.sess.inTxn.exchange(false); // the session counts as idle while the user decides
    const Verb reply = smRecvVerb(session.sess);
    // Put back before the reply is judged, so that each return below leaves the flag as it was.
    session.sess.inTxn = before;
    if (!reply) return pvrCancelled;
    if (reply.code() != VB_MediaMountResp) {
        (void)nodeRefuse(session, reply);
        return pvrCancelled;
    }
    const std::uint8_t said = reply[vb::MediaMountResp::answer];
    if (said == stop) return pvrCancelled;
    if (said == leaveOut) return pvrNoMountPoint;
    // Any other value, such as 0 or 4, also means to wait, but from then on the client is only
    // notified.
    session.getsMountNotesOnly = !nodeAnswersNextMount(reply);
    return pvrOk;
}

// What sessions wait for, as their displays and the accounting tell it. Only those that really wait are told of.
#include "kernel/pkthread.h"
#include "messages/kernel.h"
#include "messages/session.h"
#include "platform/clock.h"
#include "session/session.h"
#include "session/smmedia.h"
#include "session/smmounts.h"
#include "storage/sequential/as_private.h"

// Tells a session's displays when its thread begins and ends a wait, and when a volume comes into
// or goes out of use. An AsWait object covers one wait: its constructor sends the begin event, and
// its destructor adds the elapsed time to this thread's total and sends the end event. The total
// is per thread and is not reset here. AsMountCount in turn holds one mount of a node session's
// allowance for as long as the object lives.
static thread_local std::uint64_t waitedNs = 0;
std::uint64_t asWaitedNs() { return waitedNs; }

AsWait::AsWait(tmTxnDesc* txn, std::int32_t pool, AsAwaited what, std::string name)
    : pool(pool), poolName(ssPoolName(txn, pool)), name(std::move(name)), what(what), beganNs(clockMonotonicNs())
{
    tell(true);
}

// Must run on the thread that began the wait, since both the total and the session number belong
// to the thread. The time counts even if there is no session to tell.
AsWait::~AsWait()
{
    waitedNs += clockMonotonicNs() - beganNs;
    tell(false);
}

void AsWait::tell(bool begins) const
{
    const std::uint32_t number = pkGetThreadContext().session;
    const Session session = number ? smFindSession(number) : nullptr;
    if (!session) return;
    MediaRecord record{.pool = static_cast<std::uint32_t>(pool), .poolName = poolName};
    if (what == AsAwaited::outputVolume) {
        record.volume = name;
        return SmMediaEvent(*session, begins ? MediaEvent::beginOutputAccess : MediaEvent::endOutputAccess, record);
    }
    // Every value other than the input mount point and the output volume is shown as a wait for
    // output.
    const bool isInput = what == AsAwaited::inputMountPoint;
    (isInput ? record.forInput : record.forOutput) = true;
    (isInput ? record.inputClass : record.outputClass) = name;
    SmMediaEvent(*session, begins ? MediaEvent::beginMountPointWait : MediaEvent::endMountPointWait, record);
}

// Threads without a session, or whose session is no longer found, may wait; otherwise the
// session's own setting decides.
bool asMayWait()
{
    const std::uint32_t number = pkGetThreadContext().session;
    const Session session = number ? smFindSession(number) : nullptr;
    return !session || smGetMediaWaits(*session).waitsForMounts;
}

PvrRc asMountPoint(tmTxnDesc* txn, std::int32_t pool, const DevClassPointer& devClass, AsAwaited what, bool waits,
                   PvrMountPoint& mountPoint)
{
    const PvrRc rc = mountPoint.acquire(devClass, false);
    if (rc != pvrNoMountPoint || !waits || !asMayWait()) return rc;
    // Built only after the attempt without waiting has failed, so an immediate mount is not shown
    // as a wait. It lives until the second acquire has returned.
    const AsWait wait(txn, pool, what, devClass->name);
    return mountPoint.acquire(devClass, true);
}

// Once for all transactions in a row that use the volume for the same session or process.
static void tellBegin(const AsUse& use)
{
    static pkMutex mutex("&ASV->toldMutex");
    static std::map<std::pair<std::uint32_t, bool>, std::pair<std::uint32_t, std::uint32_t>> told GUARDED_BY(mutex);
    const auto [session, process] = use.user;
    {
        const Locked lock(mutex);
        if (told.size() > 10'000) told.clear(); // volumes come and go: some are told once more
        // The session is dropped for a process: process 5 is {0, 5} whichever session began it.
        const std::pair user(process ? 0 : session, process);
        // The exchange stores the new user even if a message follows. Sessions 3, 3, 4, 3 on one
        // volume give three messages, as the second is silent.
        if (std::exchange(told[{use.volume, use.isOutput}], user) == user) return;
    }
    if (process) return outMsgf(use.isOutput ? PROC_USING_OUTPUT_VOL : PROC_USING_INPUT_VOL, int(process), use.name);
    if (session) outMsgf(use.isOutput ? SESS_USING_OUTPUT_VOL : SESS_USING_INPUT_VOL, int(session), use.name);
}

// A process has no such displays, also when a session has begun it.
void asTellUse(const AsUse& use, bool begins)
{
    if (begins) tellBegin(use);
    const Session session = use.user.session && !use.user.process ? smFindSession(use.user.session) : nullptr;
    if (!session) return;
    const MediaEvent event = use.isOutput ? (begins ? MediaEvent::useOutput : MediaEvent::releaseOutput)
                                          : (begins ? MediaEvent::useInput : MediaEvent::releaseInput);
    SmMediaEvent(*session, event,
                 {.pool = static_cast<std::uint32_t>(use.pool), .poolName = use.poolName, .volume = use.name});
}

// ---- What a node may use -------------------------------------------------------------------------------------------

static bool isOfNode(const SESSDESC& session)
{
    const Locked lock(session.mutex);
    return session.clientType == ClientType::node;
}

// Calling it again is harmless: once a session is held, nothing more is counted. False means that
// the session's count could not be raised.
bool AsMountCount::take()
{
    const ThreadContext user = pkGetThreadContext();
    if (session || user.process || !user.session) return true;
    const Session found = smFindSession(user.session);
    if (!found || !isOfNode(*found)) return true;
    if (!smIncrementMountCount(*found)) return false;
    // Set only after the count was raised, so the destructor gives back exactly what was taken.
    session = found;
    return true;
}

AsMountCount::~AsMountCount()
{
    if (session) smDecrementMountCount(*session);
}

// What sessions wait for, as their displays and the accounting tell it. Only those that really wait are told of.
#include "kernel/pkthread.h"
#include "session/session.h"
#include "session/smmedia.h"
#include "session/smmounts.h"
#include "storage/sequential/as_private.h"

AsWait::AsWait(tmTxnDesc* txn, std::int32_t pool, AsAwaited what, std::string name)
    : pool(pool), poolName(ssPoolName(txn, pool)), name(std::move(name)), what(what)
{
    tell(true);
}

AsWait::~AsWait() { tell(false); }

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
    const bool isInput = what == AsAwaited::inputMountPoint;
    (isInput ? record.forInput : record.forOutput) = true;
    (isInput ? record.inputClass : record.outputClass) = name;
    SmMediaEvent(*session, begins ? MediaEvent::beginMountPointWait : MediaEvent::endMountPointWait, record);
}

PvrRc asMountPoint(tmTxnDesc* txn, std::int32_t pool, const DevClassPointer& devClass, AsAwaited what, bool waits,
                   PvrMountPoint& mountPoint)
{
    const PvrRc rc = mountPoint.acquire(devClass, false);
    if (rc != pvrNoMountPoint || !waits) return rc;
    const AsWait wait(txn, pool, what, devClass->name);
    return mountPoint.acquire(devClass, true);
}

// ---- What a node may use -------------------------------------------------------------------------------------------

static bool isOfNode(const SESSDESC& session)
{
    const Locked lock(session.mutex);
    return session.clientType == ClientType::node;
}

bool AsMountCount::take()
{
    const ThreadContext user = pkGetThreadContext();
    if (session || user.process || !user.session) return true;
    const Session found = smFindSession(user.session);
    if (!found || !isOfNode(*found)) return true;
    if (!smIncrementMountCount(*found)) return false;
    session = found;
    return true;
}

AsMountCount::~AsMountCount()
{
    if (session) smDecrementMountCount(*session);
}

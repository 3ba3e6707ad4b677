// Clients can say that they do not wait for mount points and volumes that others have.
#include "device/pvr.h"
#include "session/session.h"

static PvrRc ask(const Media&)
{
    const ThreadContext user = pkGetThreadContext();
    const Session session = user.session && !user.process ? smFindSession(user.session) : nullptr;
    return !session || session->waitsForMounts ? pvrOk : pvrNoMountPoint;
}

static const bool isAsked = (pvrSetMayWait(ask), true);

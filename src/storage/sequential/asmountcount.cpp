// Counts the mount points that a node uses at the same time.
#include "kernel/pkthread.h"
#include "session/session.h"
#include "session/smmounts.h"
#include "storage/sequential/as_private.h"

static bool isOfNode(const SmSession& session)
{
    const Locked lock(session.mutex);
    return session.clientType == ClientType::node;
}

// Returns true without counting when a session is already held, the thread works for a process, or
// no node session is found.
bool AsMountCount::take()
{
    const ThreadContext user = pkGetThreadContext();
    if (session || user.process || !user.session) return true;
    const Session found = smFindSession(user.session);
    if (!found || !isOfNode(*found)) return true;
    // The session is kept only after a successful increment, so the destructor never decrements a
    // refused one.
    if (!smIncrementMountCount(*found)) return false;
    session = found;
    return true;
}

AsMountCount::~AsMountCount()
{
    if (session) smDecrementMountCount(*session);
}

// Keeps sessions with library managers open, since each volume needs several requests.
#include <list>

#include "device/mms/share/sharelibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "process/process.h"

static PkMutex mutex("sessions with library managers");
// Holds only sessions that nobody uses at the moment, keyed by manager name. Taking one moves it
// out of the map, so two users do not get the same session.
static std::multimap<std::string, ServerSession> idle GUARDED_BY(mutex);

// ---- Taking and giving back ----------------------------------------------------------------------------------------

static bool hasDied(const SmServSess& session)
{
    return smHasEnded(*session.sess) || session.sess->connection->isClosed();
}

// Marks the libraries that have this manager as primary or secondary, so one lost manager can
// affect several. Call it without the mutex, since shareNoteManagerLost takes the polling mutex.
static void loseManager(const std::string& manager)
{
    for (const LibraryPointer& library : mmsAllLibraries())
        if (library->primaryManager == manager || library->secondaryManager == manager)
            shareNoteManagerLost(library->name);
}

void shareNoticeRestarts()
{
    std::vector<ServerSession> dead; // closed after the mutex is released
    {
        const Locked lock(mutex);
        for (auto at = idle.begin(); at != idle.end();) {
            // Steps on before a possible erase, which invalidates only the iterator to the erased
            // entry.
            const auto one = at++;
            if (!hasDied(*one->second)) continue;
            dead.push_back(std::move(one->second));
            idle.erase(one);
        }
    }
    for (const ServerSession& session : dead) {
        session->isLost = true;
        loseManager(session->request.server);
    }
}

static ServerSession takeIdle(const std::string& manager)
{
    const Locked lock(mutex);
    const auto at = idle.find(manager);
    if (at == idle.end()) return nullptr;
    ServerSession session = std::move(at->second);
    idle.erase(at);
    return session;
}

static ServerSession open(const std::string& manager)
{
    if (manager.empty()) return nullptr;
    ServerSession session = takeIdle(manager);
    if (session) return session;
    if (smServOpenSession({.server = manager, .mode = OpenMode::librarySharing}, session) != servOk) return nullptr;
    smPoolSession(*session->sess);
    return session;
}

// Dead idle sessions are dropped first, so that open() does not hand one out. The secondary
// manager is tried only when the primary gives no session. If both fail, the session stays null
// and the library is no longer ready.
ShareManager::ShareManager(const Library& library) : library(library.name)
{
    shareNoticeRestarts();
    session = open(library.primaryManager.value_or(""));
    if (!session) session = open(library.secondaryManager.value_or(""));
    if (session) return;
    outMsgf(SHARE_OPEN_SESS_FAILED);
    shareNoteManagerLost(library.name);
}

ShareManager::~ShareManager()
{
    static constexpr std::size_t most = 4;
    if (!session) return;
    const std::string manager = session->request.server;
    const bool isCancelled = session->sess->termReason == TermReason::cancelled;
    if (!session->isLost) {
        const Locked lock(mutex);
        // With four idle sessions already kept for this manager, the fifth stays in the member and
        // goes away with this object, after the lock is released.
        if (idle.count(manager) < most) idle.emplace(manager, std::move(session));
    } else if (isCancelled) {
        // This is the reason that shareEndUnwantedWaits gives. Only this library is marked then,
        // and its next poll becomes due at once. Any other loss marks all libraries of the manager
        // and leaves the poll time alone.
        shareSynchronizeSoon(library);
    } else {
        loseManager(manager);
    }
}

void shareEndIdleSessions()
{
    std::multimap<std::string, ServerSession> ended; // closed after the mutex is released
    // Must be declared after the map: locals are destroyed in reverse order, so the lock goes
    // first.
    const Locked lock(mutex);
    ended.swap(idle);
}

// ---- Long waits ----------------------------------------------------------------------------------------------------

namespace
{
struct LongWait {
    ThreadContext user;
    Session session;
};
} // namespace
static std::list<LongWait> waits GUARDED_BY(mutex);

ShareManager::Wait::Wait(ShareManager& manager) : session((*manager).sess)
{
    const Locked lock(mutex);
    waits.push_back({pkGetThreadContext(), session});
    // Wakes the polling thread, which may be sleeping for up to 30 seconds, so that it starts
    // looking every half second. The polling mutex is taken inside this one here, so nobody may
    // take them the other way round.
    shareWakePolling();
}

ShareManager::Wait::~Wait()
{
    const Locked lock(mutex);
    waits.remove_if([this](const LongWait& one) { return one.session == session; });
}

// A process decides alone if there is one. Otherwise the user's session must still exist, be
// running and have a peer. A user with neither is not unwanted.
static bool isUnwanted(const ThreadContext& user)
{
    if (user.process) return !procIsActive(user.process);
    const Session session = user.session ? smFindSession(user.session) : nullptr;
    return user.session && (!session || smHasEnded(*session) || !session->connection->hasPeer());
}

bool shareEndUnwantedWaits()
{
    // Works on a copy, so that sessions are aborted without holding the mutex.
    std::list<LongWait> all;
    {
        const Locked lock(mutex);
        all = waits;
    }
    for (const LongWait& one : all)
        if (isUnwanted(one.user)) smAbortSession(*one.session, TermReason::cancelled);
    // Also true when the waits were just aborted, which keeps the polling thread on its short
    // interval until they are gone from the list.
    return !all.empty();
}

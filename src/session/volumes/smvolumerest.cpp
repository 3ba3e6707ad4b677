// Sessions for this server's volumes on other servers. An idle session is kept for a while.
#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "db/tmwaits.h"
#include "kernel/latch.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "session/smmonitor.h"
#include "session/smview.h"
#include "session/volumes/volumesession.h"

namespace
{
// Keeps sessions to other servers between uses, so that a request can take up an idle one instead
// of signing on again. Under one mutex, a session moves between two lists: taking it puts it in
// inUse with its user, and giving it back puts it in resting with a time limit or closes it. Hooks
// for aborts and monitor passes remove expired sessions and cancel those whose user has gone.
// Opening and aborting happen with the mutex released, as openNew and the abort hook lock it
// themselves.
struct Resting {
    VolumeSessionPointer session;
    std::uint64_t untilNs = 0;
};
struct Used {
    Session session;
    ThreadContext user{};
};
} // namespace

static PkMutex mutex("sessions with virtual volumes");
static std::vector<Resting>& resting GUARDED_BY(mutex) = *new std::vector<Resting>; // never destroyed
// An entry shares ownership of the session, but not of the VolumeSession around it. Once the entry
// is the last owner, the use count is 1 and openNew drops it.
static std::vector<Used> inUse GUARDED_BY(mutex);
static std::map<std::string, std::uint64_t> refusedUntilNs GUARDED_BY(mutex); // by server
static std::map<std::string, Latch> signOns GUARDED_BY(mutex);                // by server

// ---- Closing idle sessions -----------------------------------------------------------------------------------------

template <typename Condition> static std::vector<Resting> takeOut(const Condition& goes) REQUIRES(mutex)
{
    // Those that stay keep their order, which takeResting needs to find the latest. Those that go
    // are moved out, so that the caller can destroy them after releasing the mutex.
    const auto first =
        std::stable_partition(resting.begin(), resting.end(), [&](const Resting& one) { return !goes(one); });
    std::vector<Resting> out(std::make_move_iterator(first), std::make_move_iterator(resting.end()));
    resting.erase(first, resting.end());
    return out;
}

// The volume sessions that have not signed on to the other server yet.
static std::vector<Session> beginning()
{
    std::vector<Session> found;
    for (const Session& one : smSessions())
        if (one->isOutbound && !one->isSignedOn && smGetWho(*one).kind == SessionKind::serverNode) found.push_back(one);
    return found;
}

static void endSessionsOf(SmSession& ended)
{
    std::vector<Resting> over;
    std::vector<Session> users;
    // A session still being opened is not in inUse yet, as openNew enters it only after
    // smServOpenSession returns. It is found by the thread it shares with the ended session.
    if (!ended.isOutbound)
        for (const Session& one : beginning())
            if (one->threadIndex == ended.threadIndex) users.push_back(one);
    {
        const Locked lock(mutex);
        over = takeOut([&](const Resting& one) { return one.session->server->sess.get() == &ended; });
        for (const Used& one : inUse)
            if (one.user.session == ended.sessNum && one.session.get() != &ended) users.push_back(one.session);
    }
    for (const Session& one : users) smAbortSession(*one, TermReason::cancelled);
}

static void closeExpiredSessions()
{
    const std::uint64_t now = clockMonotonicNs();
    std::vector<Resting> over;
    const Locked lock(mutex);
    over = takeOut([now](const Resting& one) { return now > one.untilNs; });
    const Unlocked unlocked(mutex);
    over.clear();
}

// Ends sessions of cancelled processes if the other server has not answered for COMMTIMEOUT seconds.
static void abortSilentSessions()
{
    const std::uint64_t patienceNs = static_cast<std::uint64_t>(options.commTimeoutSeconds) * nsPerSecond;
    std::vector<Session> impatient;
    {
        const Locked lock(mutex);
        for (const Used& one : inUse)
            if (one.user.process && !procIsActive(one.user.process)) impatient.push_back(one.session);
    }
    // The copies keep the sessions alive without the mutex, which must be free here: endSessionsOf
    // is registered for aborts and locks it.
    for (const Session& one : impatient) {
        const SessState state = one->state;
        const bool waits = state == SessState::idleWait || state == SessState::sendWait;
        // With a timeout of 60 seconds, a session that has been waiting since 100 s is aborted by
        // the first pass after 160 s.
        if (waits && clockMonotonicNs() > one->stateNs + patienceNs) smAbortSession(*one, TermReason::commTimeout);
    }
}

static const bool isWatched =
    (smAtAbort(endSessionsOf), smAtMonitorPass(closeExpiredSessions), smAtMonitorPass(abortSilentSessions), true);

bool smIsVolumeWorkUnwanted(const ThreadContext& user)
{
    const Session sess = user.session ? smFindSession(user.session) : nullptr;
    return pkIsHalting() || tmIsUnwanted() || (sess && smHasEnded(*sess)) ||
           (user.process && !procIsActive(user.process));
}

// ---- Taking an idle session ----------------------------------------------------------------------------------------

static void forget(const SmSession& session) REQUIRES(mutex)
{
    std::erase_if(inUse, [&](const Used& one) { return one.session.get() == &session; });
}

static VolumeSessionPointer takeResting(const std::string& server, const ThreadContext& user)
{
    const Locked lock(mutex);
    // Searches from the back, so the session given back last is taken first. The time limit is not
    // tested: an expired session can be taken until a monitor pass removes it.
    const auto found = std::find_if(resting.rbegin(), resting.rend(),
                                    [&](const Resting& one) { return one.session->name() == server; });
    if (found == resting.rend()) return nullptr;
    VolumeSessionPointer session = std::move(found->session);
    // The base of a reverse iterator is one past its element. For index 1 of 3, found.base() is
    // index 2 and std::next(found).base() is index 1, the one to erase.
    resting.erase(std::next(found).base());
    inUse.push_back({session->server->sess, user});
    return session;
}

static ServRc openNew(const std::string& name, const ThreadContext& user, bool renewsPassword,
                      VolumeSessionPointer& session)
{
    const ServOpen request{.server = name, .mode = OpenMode::virtualVolumes, .renewsPassword = renewsPassword};
    ServerSession server;
    if (const ServRc rc = smServOpenSession(request, server)) return rc;
    {
        const Locked lock(mutex);
        std::erase_if(inUse, [](const Used& one) { return one.session.use_count() == 1; }); // lost sessions
        // Entered before start() asks its questions, so that the session can be aborted if its
        // user ends meanwhile.
        inUse.push_back({server->sess, user});
    }
    smForgetVolumes(name);
    session = std::make_unique<VolumeSession>(std::move(server));
    const ServRc rc = session->start();
    if (rc) session.reset();
    return rc;
}

// Whether opening a session has failed in the last seconds.
static bool isRefused(const std::string& server)
{
    const Locked lock(mutex);
    return clockMonotonicNs() < refusedUntilNs[server];
}

static void note(const std::string& server, ServRc rc)
{
    static constexpr std::uint64_t quietNs = 5 * nsPerSecond;
    const Locked lock(mutex);
    refusedUntilNs[server] = rc ? clockMonotonicNs() + quietNs : 0;
}

// Whether a new session would be the same. One that is to make a new key would not.
static bool isAsDefined(const ServerDefinition& definition)
{
    const auto now = serverDirectory.find(definition.name);
    // A server that is no longer defined does not match. Grace days that are not set there match
    // whatever the session has.
    return now && !(now->info.resets & resetNodeKey) && now->highAddress == definition.highAddress &&
           now->lowAddress == definition.lowAddress && now->info.nodeName == definition.nodeName &&
           now->info.graceDays.value_or(definition.graceDays) == definition.graceDays;
}

ServRc smTakeVolumeSession(const std::string& server, const ThreadContext& user, VolumeSessionPointer& session,
                           bool waits)
{
    bool hasRested = false;
    // Each turn removes one session from resting, so the loop ends. One that no longer fits is
    // destroyed when the next result is assigned.
    while ((session = takeResting(server, user))) {
        if (isAsDefined(session->server->definition) && session->server->ping() == servOk) return servOk;
        hasRested = true;
    }
    // Sessions begin side by side. When the password has expired, they try again one by one: the first one renews it,
    // and the others sign on with the new one.
    for (const LatchMode how : {latchShared, latchExclusive}) {
        const Locked lock(mutex);
        // References into a std::map stay valid when other servers are added, so the latch can be
        // held while the mutex is released.
        const LatchHeld latch(signOns[server], how, mutex, HERE);
        const Unlocked unlocked(mutex);
        // Tested after the wait for the latch, as things may have changed by then. A recent
        // failure does not count if the caller waits or an idle session has just proved unusable.
        if (smIsVolumeWorkUnwanted(user) || (!waits && !hasRested && isRefused(server))) return servUnreachable;
        const ServRc rc = openNew(server, user, how == latchExclusive, session);
        if (rc == servPasswordExpired) continue;
        note(server, rc);
        return rc && hasRested ? servLost : rc;
    }
    return servPasswordExpired;
}

void smRestVolumeSession(VolumeSessionPointer session, std::uint32_t minutes)
{
    const Locked lock(mutex);
    // Has to come before the move below, which leaves session empty.
    forget(*session->server->sess);
    if (minutes && !smHasEnded(*session->server->sess)) {
        resting.push_back({std::move(session), clockMonotonicNs() + minutes * nsPerMinute});
        return;
    }
    const Unlocked unlocked(mutex);
    session.reset();
}

// The pool of sessions to the server's database. The mutex is never held during an exchange.
#include <deque>
#include <utility>

#include "device/pvrshare.h"
#include "kernel/options.h"
#include "lanfree/dbsession.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "session/resourcewait.h"
#include "session/smcancel.h"
#include "session/smmonitor.h"
#include "session/verbs/verbs.h"

static PkMutex mutex{"table sessions"};
static std::deque<ServerSession> idle GUARDED_BY(mutex);
static int busy GUARDED_BY(mutex) = 0;
static bool isClosed GUARDED_BY(mutex) = true;
static PkCondition changed;

// ---- Taking and giving back ----------------------------------------------------------------------------------------

static bool isUsable(const SmServSess& server)
{
    return !smHasEnded(*server.sess) && !server.sess->connection->isClosed();
}

static bool takeIdle(ServerSession& server) // false: the pool is closed
{
    std::deque<ServerSession> dead; // closed after the mutex is released
    const Locked locked(mutex);
    if (isClosed) return false;
    busy++;
    while (!idle.empty() && !server) {
        ServerSession& last = idle.back();
        if (isUsable(*last)) {
            server = std::move(last);
        } else {
            last->isLost = true;
            dead.push_back(std::move(last));
        }
        idle.pop_back();
    }
    return true;
}

static void noteReturned()
{
    const Locked locked(mutex);
    busy--;
    if (isClosed) changed.broadcast();
}

static ServerSession smTbAcquireSession()
{
    ServerSession server;
    if (!takeIdle(server) || server) return server;
    const std::string name = options.agentServerName.get();
    if (smServOpenSession({.server = name, .mode = OpenMode::agentDatabase}, server) != servOk) {
        TRACE(DBNETDB, "SmTbAcquireSession: Cannot communicate with dbserver to open a new session.\n");
        pvrShareForgetIdle(); // without its server the agent knows no library manager that could ask for them
        noteReturned();
        return nullptr;
    }
    smPoolSession(*server->sess);
    return server;
}

static bool keep(ServerSession& server)
{
    const Locked locked(mutex);
    if (isClosed || static_cast<std::int64_t>(idle.size()) + busy > options.maxPooledSessions) return false;
    idle.push_back(std::move(server));
    return true;
}

static void smTbReleaseSession(ServerSession server, bool isClean)
{
    if (!isClean) server->isLost = true; // no sign-off: the server may be in the middle of an answer
    if (server->isLost || !keep(server)) server = nullptr;
    noteReturned();
}

// ---- Ending sessions of other threads ------------------------------------------------------------------------------

// Signs off an idle session. If the last session ends without a sign-off, the server undoes the agent's work.
static bool endIdle(const SmSession& sess) // false: the session is in use
{
    ServerSession ended; // closed after the mutex is released
    const Locked locked(mutex);
    const auto at = std::find_if(idle.begin(), idle.end(),
                                 [&](const ServerSession& server) { return server->sess.get() == &sess; });
    if (at == idle.end()) return false;
    ended = std::move(*at);
    idle.erase(at);
    return true;
}

static bool isIdle(const SmSession& sess)
{
    const Locked locked(mutex);
    return std::any_of(idle.begin(), idle.end(),
                       [&](const ServerSession& server) { return server->sess.get() == &sess; });
}

static void abortBusy()
{
    for (const Session& sess : smSessions())
        if (sess->isPooled && !isIdle(*sess)) smAbortSession(*sess, TermReason::cancelled);
}

namespace
{
struct LongWait {
    std::uint32_t user; // number of the client's session that waits
    Session server;
};
} // namespace
static std::vector<LongWait> longWaits GUARDED_BY(mutex);

static void forgetLongWait(const Session& server)
{
    const Locked locked(mutex);
    std::erase_if(longWaits, [&](const LongWait& wait) { return wait.server == server; });
}

// Shows the server that the agent lives.
static void pingServer()
{
    VerbBuilder ping(VB_Ping);
    (void)DbExchange().tryToAsk(ping, VB_Ping);
}

static void endLongWaits(SmSession& user)
{
    std::vector<Session> ended;
    {
        const Locked locked(mutex);
        for (const LongWait& wait : longWaits)
            if (wait.user == user.sessNum) ended.push_back(wait.server);
    }
    if (!ended.empty()) pingServer(); // keeps a session open: without any, the server undoes the agent's work
    for (const Session& sess : ended) smAbortSession(*sess, TermReason::cancelled);
}

void DbExchange::endWithSession()
{
    const std::uint32_t number = pkGetThreadContext().session;
    const Session user = number ? smFindSession(number) : nullptr;
    if (!user) return;
    endsWithSession = true;
    {
        const Locked locked(mutex);
        longWaits.push_back({number, server->sess});
    }
    if (smHasEnded(*user)) endLongWaits(*user); // the session had ended before the entry was made
}

// ---- Exchanges -----------------------------------------------------------------------------------------------------

DbExchange::DbExchange() : server(smTbAcquireSession()) {}

// Receives the answers that are still to come: if this were the agent's last session and broke off, the server would
// undo all that the agent has begun.
DbExchange::~DbExchange()
{
    if (!server) return;
    if (endsWithSession) forgetLongWait(server->sess);
    if (!resume()) {
        server->isLost = true;
        return;
    }
    while (isClean && awaited > 0 && !server->isLost)
        if (receiveMore()) awaited--;
    smTbReleaseSession(std::move(server), isClean && awaited == 0);
}

// The wait for an answer, limited by RESOURCETIMEOUT.
static ResourceWaiter waitOf(const SmSession& sess)
{
    const auto cancel = [number = sess.sessNum] {
        if (const Session waiting = smFindSession(number)) smAbortSession(*waiting, TermReason::cancelled);
    };
    return {.kind = WaitKind::session, .session = sess.sessNum, .abort = cancel};
}

bool DbExchange::send(VerbBuilder& question)
{
    awaited++;
    return server && server->send(question);
}

bool DbExchange::flush() { return server && smFlushVerb(*server->sess); }

void DbExchange::rest()
{
    isResting = true;
    noteReturned();
}

bool DbExchange::resume()
{
    if (!isResting) return true;
    const Locked locked(mutex);
    if (isClosed) return false;
    isResting = false;
    busy++;
    return true;
}

Verb DbExchange::receive(VerbCode expected)
{
    if (!server || !resume()) return {};
    const ResourceWait wait(waitOf(*server->sess));
    const Verb answer = server->receive(expected);
    if (answer) awaited--;
    return answer;
}

Verb DbExchange::receiveMore()
{
    const ResourceWait wait(waitOf(*server->sess));
    return server->receiveAny();
}

Verb DbExchange::tryToAsk(VerbBuilder& question, VerbCode expected)
{
    return send(question) ? receive(expected) : Verb();
}

Verb DbExchange::ask(VerbBuilder& question, VerbCode expected)
{
    const Verb answer = tryToAsk(question, expected);
    if (server && !answer) outMsgf(DBCLIENT_COMM_FAILURE);
    return answer;
}

bool DbExchange::tell(VerbBuilder& verb)
{
    if (!server) return false;
    if (server->send(verb) && flush()) return true;
    spoil();
    outMsgf(DBCLIENT_COMM_FAILURE);
    return false;
}

// ---- Checking idle sessions ----------------------------------------------------------------------------------------

static ServerSession takeOldest()
{
    const Locked locked(mutex);
    if (isClosed || idle.empty()) return nullptr;
    ServerSession server = std::move(idle.front());
    idle.pop_front();
    busy++;
    return server;
}

// Pings the server. The session counts as in a transaction, so that COMMTIMEOUT ends it if the server is gone.
static bool isAlive(SmServSess& server)
{
    server.sess->inTxn = true;
    if (server.ping() != servOk) return false;
    server.sess->inTxn = false;
    return true;
}

void lfTbCheckSessionPool()
{
    std::size_t count;
    {
        const Locked locked(mutex);
        count = idle.size();
    }
    while (count-- > 0) {
        ServerSession server = takeOldest();
        if (!server) return;
        const bool works = isAlive(*server);
        smTbReleaseSession(std::move(server), works);
    }
}

static ThreadIndex keeper = -1; // only used by the main thread

static bool isAnyIdle()
{
    const Locked locked(mutex);
    return !idle.empty();
}

static void showLife()
{
    lfTbCheckSessionPool();
    if (!isAnyIdle() && tmGetOldestTsn() != Tsn{}) pingServer();
}

static void followClock()
{
    static constexpr std::uint64_t hour = 3600 * nsPerSecond;
    static std::uint64_t followedNs = clockMonotonicNs(); // only used by the thread that looks after the pool
    if (!isAnyIdle() || clockMonotonicNs() - followedNs < hour) return;
    followedNs = clockMonotonicNs();
    DbExchange exchange;
    if (exchange && smSyncServerTime(exchange.session()) != servOk) exchange.spoil();
}

static int lookAfterPool()
{
    const Locked locked(mutex);
    while (!isClosed) {
        const std::uint64_t next = clockMonotonicNs() + smMonitorPeriodSeconds() * nsPerSecond;
        while (!isClosed && changed.waitUntil(mutex, next)) {
        }
        const Unlocked unlocked(mutex);
        showLife();
        followClock();
    }
    return 0;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

int lfStartTbSessPool()
{
    {
        const Locked locked(mutex);
        isClosed = false;
    }
    smSetPoolCancel(endIdle);
    smAtAbort(endLongWaits);
    return pkCreateThread("SmTbPoolThread", lookAfterPool, &keeper);
}

static ThreadIndex hurry = -1; // only used by the main thread

// In a halt, ends all exchanges in progress from the fifth second on.
static int abortSlowExchanges()
{
    std::uint64_t next = clockMonotonicNs() + 5 * nsPerSecond;
    const Locked locked(mutex);
    while (!isClosed) {
        while (!isClosed && changed.waitUntil(mutex, next)) {
        }
        next += nsPerSecond;
        const Unlocked unlocked(mutex);
        abortBusy();
    }
    return 0;
}

void lfLimitTbSessWaits()
{
    if (pkCreateThread("SmTbHaltThread", abortSlowExchanges, &hurry) != 0) hurry = -1;
}

static void close()
{
    const Locked locked(mutex);
    isClosed = true;
    changed.broadcast();
}

static std::deque<ServerSession> takeAll()
{
    std::deque<ServerSession> ended;
    const Locked locked(mutex);
    while (busy > 0) changed.wait(mutex);
    ended.swap(idle);
    return ended;
}

void lfHaltTbSessPool()
{
    close();
    abortBusy();
    const std::deque<ServerSession> ended = takeAll();
    for (ThreadIndex* const thread : {&keeper, &hurry})
        if (*thread >= 0) pkJoinThread(std::exchange(*thread, -1));
    const bool leavesTxns = tmGetOldestTsn() != Tsn{};
    for (const ServerSession& server : ended)
        if (leavesTxns) server->isLost = true; // without a sign-off the server undoes the agent's transactions
}

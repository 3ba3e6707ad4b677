// The pool of sessions to the server's database. Idle ones lie in the list, and the one that was used last is taken
// first; a session that somebody uses is his alone. The mutex is never held during an exchange.
#include <deque>
#include <utility>

#include "command/admres.h"
#include "kernel/admavail.h"
#include "kernel/options.h"
#include "lanfree/dbsession.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "session/smmonitor.h"
#include "session/verbs/verbs.h"

static pkMutex mutex{"&SMV->tbSessPool"};
static std::deque<ServerSession> idle GUARDED_BY(mutex);
static int busy GUARDED_BY(mutex) = 0;
static bool isClosed GUARDED_BY(mutex) = true;
static pkCondition changed{"&SMV->poolChanged"}; // while it closes

// ---- Taking and giving back ----------------------------------------------------------------------------------------

static bool takeIdle(ServerSession& server) // false: the pool is closed
{
    const Locked locked(mutex);
    if (isClosed) return false;
    busy++;
    if (idle.empty()) return true;
    server = std::move(idle.back());
    idle.pop_back();
    return true;
}

static void noteReturned()
{
    const Locked locked(mutex);
    busy--;
    if (isClosed) changed.broadcast();
}

static ServerSession SmTbAcquireSession()
{
    ServerSession server;
    if (!takeIdle(server) || server) return server;
    const std::string name = options.agentServerName.get();
    if (smServOpenSession({.server = name, .mode = OpenMode::agentDatabase}, server) != servOk) {
        TRACE(DBNETDB, "SmTbAcquireSession: Cannot communicate with dbserver to open a new session.\n");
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

static void SmTbReleaseSession(ServerSession server, bool isClean)
{
    if (!isClean) server->isLost = true; // no sign-off: the server may be in the middle of an answer
    if (server->isLost || !keep(server)) server = nullptr;
    noteReturned();
}

// ---- Exchanges -----------------------------------------------------------------------------------------------------

DbExchange::DbExchange() : server(SmTbAcquireSession()) {}

// Answers that nobody wants any more are taken all the same: a session that breaks off can be the agent's last one, and
// then the server undoes all that the agent has begun.
DbExchange::~DbExchange()
{
    if (!server) return;
    if (!resume()) {
        server->isLost = true;
        return;
    }
    while (isClean && awaited > 0 && !server->isLost)
        if (receiveMore()) awaited--;
    SmTbReleaseSession(std::move(server), isClean && awaited == 0);
}

// The server answers when it can: a lock may be free after an hour. RESOURCETIMEOUT ends a wait that has no end.
static ResourceWaiter waitOf(const SESSDESC& sess)
{
    const auto cancel = [number = sess.sessNum] {
        if (const Session waiting = smFindSession(number)) SmAbortSession(*waiting, TermReason::cancelled);
    };
    return {.kind = WaitKind::session, .session = sess.sessNum, .abort = cancel};
}

bool DbExchange::send(VerbBuilder& question)
{
    awaited++;
    return server && server->send(question);
}

bool DbExchange::flush() { return server && SmFlushVerb(*server->sess) == 0; }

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

// ---- Looking after the idle ones -----------------------------------------------------------------------------------

static ServerSession takeOldest()
{
    const Locked locked(mutex);
    if (isClosed || idle.empty()) return nullptr;
    ServerSession server = std::move(idle.front());
    idle.pop_front();
    busy++;
    return server;
}

// A server that does not answer a ping within COMMTIMEOUT is gone, which is told.
static bool isAlive(SmServSess& server)
{
    smSetSessInTxn(*server.sess);
    if (server.ping() != servOk) return false;
    smClearSessInTxn(*server.sess);
    return true;
}

void SmTbCheckSessionPool()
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
        SmTbReleaseSession(std::move(server), works);
    }
}

static ThreadIndex keeper = -1; // of the main thread, which starts and halts

static int lookAfterPool()
{
    constexpr std::uint64_t second = 1'000'000'000;
    const Locked locked(mutex);
    while (!isClosed) {
        const std::uint64_t next = clockMonotonicNs() + smMonitorPeriodSeconds() * second;
        while (!isClosed && changed.waitUntil(mutex, next)) {
        }
        const Unlocked unlocked(mutex);
        SmTbCheckSessionPool();
    }
    return 0;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

int smStartTbSessPool()
{
    {
        const Locked locked(mutex);
        isClosed = false;
    }
    return pkCreateThread("SmTbPoolThread", lookAfterPool, &keeper);
}

static std::deque<ServerSession> close()
{
    std::deque<ServerSession> ended;
    const Locked locked(mutex);
    isClosed = true;
    changed.broadcast();
    ended.swap(idle);
    return ended;
}

// Nobody waits any more for what the server may never answer.
static void endBusy(const std::deque<ServerSession>& others)
{
    const auto isOther = [&](const Session& sess) {
        return std::any_of(others.begin(), others.end(), [&](const auto& server) { return server->sess == sess; });
    };
    for (const Session& sess : smSessions())
        if (sess->isPooled && !isOther(sess)) SmAbortSession(*sess, TermReason::cancelled);
    const Locked locked(mutex);
    while (busy > 0) changed.wait(mutex);
}

void smHaltTbSessPool()
{
    const std::deque<ServerSession> ended = close();
    endBusy(ended);
    if (keeper >= 0) pkJoinThread(std::exchange(keeper, -1));
    const bool leavesTxns = tmGetOldestTsn() != Tsn{};
    for (const ServerSession& server : ended)
        if (leavesTxns) server->isLost = true; // an agent that breaks off is gone, and its transactions with it
}

// The table of all sessions, and the begin and end of each.
#include <utility>

#include "accounts/settings.h"
#include "kernel/crypt.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "process/media.h"
#include "session/sm_private.h"
#include "session/smplaces.h"
#include "session/smunauthenticated.h"

// Keeps the table of sessions from smBeginSession to endSession and lets other threads end a
// session early. The table, the count of client sessions and the halting flag are guarded by the
// mutex in SMV, and each change to the table is broadcast so that smHalt can wait for it. An abort
// stores a reason, breaks the connection and wakes the session where it may be waiting; the table
// entry stays until endSession removes it. smInit must run before a session begins. Components
// enter their routines for aborts and session ends while they start.
SmGlobals* SMV;

// ---- Functions of this server --------------------------------------------------------------------------------------

// Bits that every server sets in its function map.
static constexpr std::uint8_t usualFunctions[] = {0,  1,  2,  3,  5,  6,  7,  9,  10, 12, 14, 15, 18, 19, 20, 21,
                                                  23, 25, 26, 28, 29, 30, 32, 33, 35, 37, 38, 40, 45, 54, 126};

static FunctionMap functionsOfThisServer()
{
    FunctionMap map;
    for (const std::uint8_t bit : usualFunctions) map.set(static_cast<Capability>(bit));
    map.set(isDatabaseServer, !isStorageAgent());
    map.set(canServerAes, isAesAvailable());
    map.set(hasSharedObjects, options.sharedObjects);
    return map;
}

FunctionMap smServerFunctions()
{
    // Works on a copy of the map built at the start. Retention is asked for at each call, so a
    // change shows without a restart.
    FunctionMap map = SMV->serverFuncBitmap;
    map.set(hasRetention, admIsArchRetProt());
    return map;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

SmGlobals::SmGlobals(bool refuseSessions) : refuseSessions(refuseSessions), serverFuncBitmap(functionsOfThisServer()) {}

int smInit(bool refuseSessions)
{
    static std::unique_ptr<SmGlobals>
        globals; // kept after the halt: the last session's thread may still hold the mutex
    globals = std::make_unique<SmGlobals>(refuseSessions);
    SMV = globals.get();
    return 0;
}

void smAbortAll()
{
    // smSessions returns a copy, so the table's mutex is not held during the aborts and sessions
    // may leave the table meanwhile.
    for (const Session& sess : smSessions())
        if (!sess->isPooled) smAbortSession(*sess, TermReason::cancelled);
}

void smHalt()
{
    {
        const Locked locked(SMV->mutex);
        // Set before the aborts. smBeginSession checks it under the same mutex, so no session can
        // enter the table after smAbortAll has taken its copy and then keep the wait below from
        // ending.
        SMV->isHalting = true;
    }
    smAbortAll();
    const auto isPooled = [](const Session& sess) { return sess->isPooled.load(); };
    const Locked locked(SMV->mutex);
    while (!std::all_of(SMV->sessTable.begin(), SMV->sessTable.end(), isPooled)) SMV->changed.wait(SMV->mutex);
}

void smPoolSession(SmSession& sess)
{
    const Locked locked(SMV->mutex);
    sess.isPooled = true;
    // smHalt does not wait for pooled sessions, so it has to look at the table again.
    SMV->changed.broadcast();
}

bool smRefusesSessions() { return SMV->refuseSessions; }

// ---- The table -----------------------------------------------------------------------------------------------------

std::vector<Session> smSessions()
{
    // Before smInit there is no table, and callers get an empty list.
    if (!SMV) return {};
    const Locked locked(SMV->mutex);
    // The copied pointers keep each session alive for the caller even after endSession has taken
    // it out of the table.
    return SMV->sessTable;
}

Session smFindSession(std::uint32_t sessNum)
{
    if (!SMV) return nullptr;
    const Locked locked(SMV->mutex);
    for (const Session& sess : SMV->sessTable)
        if (sess->sessNum == sessNum) return sess;
    return nullptr;
}

// Of the files that the process may open, a quarter is for connections of clients, a quarter for peers that have not
// signed on, and a quarter for volumes.
static std::atomic<std::uint64_t> quarterOfFiles{UINT64_MAX};

// Until smShareFiles is called, the quarter is the largest possible number and MAXSESSIONS alone
// decides.
int smMostClients() { return static_cast<int>(std::min<std::uint64_t>(options.maxSessions, quarterOfFiles)); }

int smMostStrangers() { return static_cast<int>(std::min<std::uint64_t>(500, quarterOfFiles)); }

void smShareFiles(std::uint64_t most)
{
    // If 1024 files may be open, the quarter is 256. With a MAXSESSIONS of 500, that allows 256
    // clients and a message is logged; with 100, it allows 100 and nothing is logged.
    quarterOfFiles = most / 4;
    const int clients = smMostClients();
    if (clients < options.maxSessions)
        outMsgf(SESS_FEW_OPEN_FILES, clients, static_cast<int>(options.maxSessions), most);
}

bool smHasRoomForClient()
{
    // The answer can be out of date once the lock is released. A place is taken only by
    // smCountClientSession, which checks the limit again.
    const Locked locked(SMV->mutex);
    return SMV->clientSessCount < smMostClients();
}

bool smCountClientSession(SmSession& sess)
{
    const Locked locked(SMV->mutex);
    // A session that is already counted gets true and is not counted twice, even when all places
    // are taken. One that is not counted gets false if there is no room.
    if (sess.isCounted || SMV->clientSessCount >= smMostClients()) return sess.isCounted;
    SMV->clientSessCount++;
    return sess.isCounted = true;
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

SmSession::SmSession(std::uint32_t sessNum) : sessNum(sessNum), startDate(localDate()), startNs(clockMonotonicNs()) {}

// Runs when the last pointer to the session goes, which can be later than endSession. Until then
// the password stays in memory.
SmSession::~SmSession() { wipeMemory(std::as_writable_bytes(std::span(password))); }

static std::uint32_t nextSessionNumber() REQUIRES(SMV->mutex)
{
    SMV->nextSessNum++;
    // After 65535 comes 65536, whose low 16 bits are 0, so 65537 is given out instead.
    if ((SMV->nextSessNum & 0xFFFF) == 0) SMV->nextSessNum++; // some peers know only the low half, where 0 means none
    return SMV->nextSessNum;
}

Session smBeginSession(const Connection& connection, bool isOutbound)
{
    const Locked locked(SMV->mutex);
    // Callers must expect a null session once the halt has begun.
    if (SMV->isHalting) return nullptr;
    const Session sess = std::make_shared<SmSession>(nextSessionNumber());
    // The session belongs to the calling thread, so this must be called in the thread that will
    // run it.
    sess->threadIndex = pkGetThreadIndex();
    sess->isOutbound = isOutbound;
    sess->connection = connection;
    sess->methodName = connection->methodName();
    sess->peer = connection->peer();
    sess->language = options.language.get();
    sess->txnGroupMax = static_cast<std::uint32_t>(options.txnGroupMax);
    sess->stateNs = sess->startNs;
    SMV->sessTable.push_back(sess);
    SMV->changed.broadcast();
    if (!isOutbound) pkSetThreadSession(sess->sessNum); // outbound: the thread keeps the session that needs this one
    return sess;
}

static std::vector<void (*)(SmSession&)>& endRoutines()
{
    static std::vector<void (*)(SmSession&)> routines; // filled while the components start
    return routines;
}

static void enter(std::vector<void (*)(SmSession&)>& routines, void (*routine)(SmSession&))
{
    // A routine that is entered twice still runs only once for each session.
    if (std::find(routines.begin(), routines.end(), routine) == routines.end()) routines.push_back(routine);
}

void smAtSessionEnd(void (*routine)(SmSession&)) { enter(endRoutines(), routine); }

// The caller must hold a Session of its own: the table's pointer is dropped below, and sess is
// still read after that.
void endSession(SmSession& sess)
{
    TRACE(SESSION, "session %u ends", sess.sessNum);
    // What is still buffered is sent only if the session was not ended early; an abort has already
    // broken the connection.
    if (!smHasEnded(sess)) (void)smFlushVerb(sess);
    // The routines run while the session is still in the table and counted, and without the
    // table's mutex, so they may call smSessions or smFindSession.
    for (void (*const routine)(SmSession&) : endRoutines()) routine(sess);
    mediaForget({.session = sess.sessNum});

    const Locked locked(SMV->mutex);
    // The flag is cleared as it is read, so a session gives back its place at most once, and one
    // that was never counted gives back none.
    if (std::exchange(sess.isCounted, false)) SMV->clientSessCount--;
    std::erase_if(SMV->sessTable, [&](const Session& other) { return other.get() == &sess; });
    SMV->changed.broadcast();
    if (!sess.isOutbound) pkSetThreadSession(0);
}

static std::vector<void (*)(SmSession&)>& abortRoutines()
{
    static std::vector<void (*)(SmSession&)> routines; // filled while the components start
    return routines;
}

void smAtAbort(void (*routine)(SmSession&)) { enter(abortRoutines(), routine); }

static void wake(SmSession& sess)
{
    OutStream stream;
    {
        const Locked locked(sess.mutex);
        // Copied under the lock and cancelled after it, so that the session's mutex is not held
        // during the cancellation.
        stream = sess.adminStream;
    }
    if (stream) outCancelStream(*stream);
    for (void (*const routine)(SmSession&) : abortRoutines()) routine(sess);
}

// True: the session is being preempted, and smEndPreemption will end it. The reason is stored before preemptInFlight is
// read again, so that at least one of the two threads ends the session.
static bool defersToPreemption(SmSession& sess, TermReason reason)
{
    if (!sess.preemptInFlight) return false;
    TermReason none = TermReason::none;
    // Only the first reason is kept; later aborts during the same preemption do not replace it.
    sess.reasonToEndNext.compare_exchange_strong(none, reason);
    return sess.preemptInFlight;
}

void smEndPreemption(SmSession& sess)
{
    // Cleared before the reason is read. In the other order, an abort could store its reason after
    // the read, still see the preemption in flight, and leave the session to nobody.
    sess.preemptInFlight = false;
    if (const TermReason reason = sess.reasonToEndNext; reason != TermReason::none) smAbortSession(sess, reason);
}

int smAbortSession(SmSession& sess, TermReason reason)
{
    if (defersToPreemption(sess, reason)) return 0;
    TermReason none = TermReason::none;
    // Only the first caller sets the reason and breaks the connection. This also settles the case
    // where smEndPreemption and a deferring thread both get here.
    if (sess.termReason.compare_exchange_strong(none, reason)) {
        TRACE(SESSION, "session %u is ended with reason %d", sess.sessNum, static_cast<int>(reason));
        sess.connection->abort();
    }
    // Runs at every call, also for a session that has already ended, so the abort routines must
    // bear being called repeatedly for one session.
    wake(sess); // a session whose connection has broken can still wait elsewhere
    return 0;
}

// ---- The end message -----------------------------------------------------------------------------------------------

static void reportGoodEnd(const SmSession& sess)
{
    const int number = static_cast<int>(sess.sessNum);
    switch (sess.clientType) {
    case ClientType::admin:
        return smTell(SESS_ENDED_ADMIN, number, sess.id, sess.platform);
    case ClientType::server:
        return smTell(SESS_ENDED_SERVER, number, sess.id, sess.platform);
    default:
        return smTell(SESS_ENDED_NODE, number, sess.id, sess.platform);
    }
}

static void reportSevered(const SmSession& sess)
{
    const int number = static_cast<int>(sess.sessNum);
    const bool isPartner = sess.clientType == ClientType::server || sess.kind == SessionKind::exportImport;
    if (isPartner && !sess.inTxn) return; // a server may close its session while no transaction is open
    switch (sess.clientType) {
    case ClientType::node:
        return smTell(SESS_TERM_SEVERED, number, sess.id, sess.platform);
    case ClientType::admin:
        return smTell(SESS_TERM_ADMIN_SEVERED, number, sess.id, sess.platform);
    default:
        return smTell(SESS_TERM_SRVR_SEVERED, number, sess.id, sess.platform);
    }
}

void smEndMessage(SmSession& sess)
{
    // While a preemption is in flight, it replaces the stored reason. A session that was marked as
    // severed meanwhile is thus reported as preempted.
    if (smHasEnded(sess) && sess.preemptInFlight) sess.termReason = TermReason::preempted;
    const int number = static_cast<int>(sess.sessNum);
    switch (sess.termReason) {
    case TermReason::none:
        return reportGoodEnd(sess);
    case TermReason::severed:
        return reportSevered(sess);
    case TermReason::commTimeout:
        return smTell(SESS_TERM_TIMEOUT, number, sess.id, sess.platform, static_cast<int>(options.commTimeoutSeconds));
    case TermReason::idleTimeout:
        return smTell(SESS_TERM_IDLE, number, sess.id, sess.platform, static_cast<int>(options.idleTimeoutMinutes));
    case TermReason::cancelled:
        return smTell(SESS_TERM_FORCED, number, sess.id, sess.platform);
    case TermReason::protocol:
        return smTell(SESS_TERM_PROTOCOL, number, sess.id, sess.platform);
    case TermReason::memory:
        return smTell(SESS_TERM_MEMORY, number, sess.id, sess.platform);
    case TermReason::internal:
        return smTell(SESS_TERM_INTERNAL, number, sess.id, sess.platform);
    case TermReason::preempted:
        return smTell(SESS_TERM_PREEMPTED, number, sess.id, sess.platform);
    case TermReason::throughput:
        return smTell(SESS_TERM_THRUPUT, number, sess.id, sess.platform,
                      static_cast<int>(options.throughputDataThresholdKBPerSecond),
                      static_cast<int>(options.throughputTimeThresholdMinutes));
    case TermReason::noPath:
        return smTell(SESS_TERM_NO_PATH, number, sess.id);
    }
}

// ---- Reports about verbs -------------------------------------------------------------------------------------------

bool smOutOfSequence(SmSession& sess, const Verb& verb)
{
    smTell(SESS_PROTO_OUTOFSEQ, sess.sessNum, sess.id, sess.platform, verb.name());
    smAbortSession(sess, TermReason::protocol);
    // The result is the constant false, which lets a caller with a bool result pass it on as its
    // own failure.
    return false;
}

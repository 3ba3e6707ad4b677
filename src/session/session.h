// Sessions: the conversations of this server with clients and other servers. The thread that runs a session owns it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "accounts/peer.h"
#include "kernel/date.h"
#include "kernel/pkthread.h"
#include "output/statistics.h"
#include "output/stream.h"
#include "platform/crypto.h"
#include "platform/mutex.h"
#include "session/methods/comm.h"
#include "session/verbs/verb.h"

// ---- Attributes of peers -------------------------------------------------------------------------------------------

enum class SessionKind : std::uint8_t { // fixed: sent
    none = 0,
    openRegistration = 2,
    nodePassword = 3,
    node = 4,
    scheduledNode = 5,
    remoteConsole = 6,
    admin = 7,
    adminPassword = 8,
    exportImport = 9,
    mountConsole = 10,
    serverNode = 11, // a server that keeps its data here
    eventServer = 12,
    configManager = 13,
    serverRegistration = 14,
    snmpAdmin = 15,
    libraryClient = 16,
    serverExport = 17,
    agentDatabase = 18,
    agentNode = 19,
    agentProxy = 20,
    upgrade = 21,
};
bool smIsAdminKind(SessionKind kind); // works with an administrator's rights

enum class ClientType : std::uint8_t { none = 0, admin = 1, node = 2, serverNode = 3, server = 4 }; // fixed: sent

// ---- A session -----------------------------------------------------------------------------------------------------

enum class TermReason : std::uint8_t {
    none = 0,
    severed = 1,
    commTimeout = 2,
    idleTimeout = 3,
    cancelled = 4,
    protocol = 5,
    memory = 6,
    internal = 7,
    preempted = 8,
    throughput = 9,
    noPath = 10,
};

enum class SessState : std::uint8_t { start = 0, end = 1, run = 2, idleWait = 3, sendWait = 4, recvWait = 5 };

enum class CrcMode : std::uint8_t { off = 0, data = 1, all = 2, undecided = 3 };

struct ObjectCounts { // what the session did with one kind of data
    std::uint32_t in = 0, out = 0, refused = 0, failedIn = 0, failedOut = 0; // failed: as the client says
    std::uint64_t bytesIn = 0, bytesOut = 0;
};

struct ObjectReport { // what the client tells at the end of one kind of work, for all its sessions together
    bool isGiven = false;
    std::uint32_t examined = 0, affected = 0;
};
struct ClientReports {
    ObjectReport archive, retrieve, backup, restore, migrate, recall;
};

struct SmTransport; // the state of the session's stream of verbs

struct SmSession {
    explicit SmSession(std::uint32_t sessNum);
    ~SmSession();
    SmSession(const SmSession&) = delete;
    SmSession& operator=(const SmSession&) = delete;

    // These do not change once the session is in the table.
    const std::uint32_t sessNum;
    const Date startDate;
    const std::uint64_t startNs; // clockMonotonicNs
    ThreadIndex threadIndex = -1;
    bool isOutbound = false;
    Connection connection;
    std::string methodName;
    PeerAddress peer;

    // Who the peer is. Only the session's thread writes this; its writes and other threads' reads need the mutex.
    mutable PkMutex mutex{"session", LockRank::session};
    SessionKind kind = SessionKind::none;
    ClientType clientType = ClientType::none;
    std::string id; // node, administrator or server, in upper case
    std::string owner;
    std::string userId; // the administrator who signed on as a node; between servers: the partner's name
    std::string platform;
    std::string agentName;  // the storage agent that runs the session for its client
    std::string signedOnAs; // the node that acts for `id`; empty: it acts for itself
    std::string summarySchedule;
    std::string schedule; // the schedule that the session carries out
    Date scheduleDate;
    OutStream adminStream;

    // Used only by the session's thread.
    std::size_t longestVerb = longVerbLimit; // the longest verb that the peer may send now
    std::string language;
    std::string languageRecord; // from clients that send a record of bytes, not a name
    FunctionMap funcMap;
    ClientLevel clientLevel;
    std::uint8_t applType = 0;
    std::uint16_t requestedAuthority = 0;
    std::uint32_t nodeId = 0;
    bool authRequired = false;
    bool isServerInitiated = false;
    bool isUnicode = false;
    std::uint32_t txnGroupMax = 0;
    int maxMountPoints = 0; // 0xFFFF: no limit
    std::uint16_t affinityId = 0;
    ClientReports reports;
    int scheduleRc = 0;
    std::vector<std::byte> signOnVerb;
    std::shared_ptr<SmTransport> transport;

    // The session's keys and password, which its thread gets when the peer signs on.
    SecretKey key;                // 8 bytes: DES, 16 bytes: AES, none: nothing is enciphered
    SecretKey secondaryKey;       // of a further sign-on within the session
    std::string password;         // the one that the peer has proved to know
    std::size_t agentKeySize = 0; // of the key that the client has agreed on with its storage agent

    // Any thread may read these.
    std::atomic<TermReason> termReason{TermReason::none};
    std::atomic<SessState> state{SessState::start};
    std::atomic<std::uint64_t> stateNs{0}; // since when the session has its state
    std::atomic<bool> inTxn{false};        // whether a wait for the peer counts as communication wait, not as idle wait
    std::atomic<bool> isSignedOn{false};   // false: the peer has not proved yet who it is
    std::atomic<bool> preemptInFlight{false};
    std::atomic<TermReason> reasonToEndNext{TermReason::none}; // why the session ends once its preemption is over
    std::atomic<bool> waitsForMounts{true}; // false: the client wants to be told when no mount point is free
    std::atomic<bool> isPooled{false};      // kept open for several uses, without a thread
    std::atomic<CrcMode> crcMode{CrcMode::undecided};
    std::atomic<std::uint32_t> lastVerb{0};
    std::atomic<bool> lastVerbReceived{true};
    std::atomic<std::uint64_t> bytesSent{0}, bytesReceived{0};
    std::atomic<std::uint64_t> idleWaitMs{0}, commWaitMs{0};
    std::atomic<std::uint64_t> receiveWaitNs{0}, receiveWaits{0};
    std::atomic<std::uint64_t> objectBytes{0};
    std::atomic<std::int64_t> firstDataTime{0}; // serverSeconds() at the first object's begin; 0: none yet
    std::atomic<std::uint32_t> agentSessNum{0}; // number of the client's session on its storage agent

    bool isCounted = false; // counts as a client session; guarded by the table's mutex

    ObjectCounts backup, archive, spaceManaged; // the session's thread writes, with the mutex held
};
using Session = std::shared_ptr<SmSession>;

// ---- The table -----------------------------------------------------------------------------------------------------

// All present sessions, in the order in which they began. Each stays valid as long as it is held.
std::vector<Session> smSessions();
Session smFindSession(std::uint32_t sessNum); // null: has ended, or never was

// Begins a session of the calling thread, and enters it in the table; null while the server halts.
Session smBeginSession(const Connection& connection, bool isOutbound = false);
void endSession(SmSession& sess);    // frees what components keep for the session, and removes it from the table
void smEndMessage(SmSession& sess);  // logs that the session has ended, and why
void smPoolSession(SmSession& sess); // marks an outbound session as kept for many uses; smHalt does not end it
void smStartMessage(const SmSession& sess, const std::string& id); // logs that `id` has signed on

// Registers a routine that frees a component's data of a session. Runs at each session's end, without a mutex held.
void smAtSessionEnd(void (*routine)(SmSession&));

// Ends a session, from any thread: records the reason, breaks the connection, and wakes the session wherever it waits.
// The caller must hold no mutex.
int smAbortSession(SmSession& sess, TermReason reason);
// Registers a routine that ends the session's waits in one component. It runs on the thread that aborts the session,
// and must not wait long.
void smAtAbort(void (*routine)(SmSession&));
inline bool smHasEnded(const SmSession& sess) { return sess.termReason != TermReason::none; }

// ---- The session manager -------------------------------------------------------------------------------------------

int smInit(bool refuseSessions = false); // start step; with refuseSessions only library clients can sign on
void smAbortAll();                       // ends all sessions except pooled ones; new sessions can begin meanwhile
void smHalt();                           // ends all sessions except pooled ones, and waits; no new ones can begin

bool smRefusesSessions();
bool smCountClientSession(SmSession& sess); // counts a client that has proved who it is; false: too many
FunctionMap smServerFunctions();

// ---- Verbs ---------------------------------------------------------------------------------------------------------

// False when the session has ended, with the reason in sess.termReason.
[[nodiscard]] bool smSendVerb(SmSession& sess, VerbBuilder& verb);
[[nodiscard]] bool smSendVerb(SmSession& sess, std::span<std::byte> verb); // complete, as it was received or stored
[[nodiscard]] bool smFlushVerb(SmSession& sess);
// The next verb, checked and deciphered, in the session's buffer until the next call. No verb: the session has ended.
[[nodiscard]] Verb smRecvVerb(SmSession& sess);

// Reports a verb that must not come now, and ends the session as one that broke the protocol. Returns false.
bool smOutOfSequence(SmSession& sess, const Verb& verb);

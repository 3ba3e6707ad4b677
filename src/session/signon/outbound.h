// Sessions that this server or storage agent opens to other servers. Each is opened for a purpose, its mode.
// smServOpenSession also signs on there; then the caller sends and receives its verbs:
//
//     ServerSession server;
//     if (int rc = smServOpenSession({.server = name, .mode = OpenMode::librarySharing}, server)) return rc;
//     smSendVerb(*server->sess, request);
//
// The session ends when its owner releases it. Only the owner's thread works with it, but any thread can call cancel().
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "accounts/server.h"
#include "session/session.h"

enum class OpenMode : std::uint8_t {
    virtualVolumes = 0, // for this server's data on another server
    passwordRenewal = 1,
    routedCommand = 3,
    eventServer = 4,
    configManager = 5,
    librarySharing = 6,
    serverExport = 7,
    agentDatabase = 8,
    agentProxy = 9,
    registration = 10, // for a server that does not know this one yet
    upgrade = 11,
};

struct ServOpen {
    std::string server;
    OpenMode mode{};
    std::string connectAs{}, password{};     // for modes in which the server's definition does not give them
    std::string highAddress{}, lowAddress{}; // for registration and upgrade
    std::string owner{};                     // the owner that the session states; empty: connectAs
    bool renewsPassword = false;             // when it has expired
    OutStreamDesc* out = nullptr;            // the stream for refusals; null: the server's own output
};

enum ServRc : int {
    servOk = 0,
    servRefused = 1, // the session was refused, here or by the other server; reported on the stream
    servFailed = 2,
    servNotFound = 4,
    servPasswordExpired = 5,
    servBadCredentials = 6, // the name or password is wrong, which has been reported
    servUnreachable = 8,
    servNoPath = 9, // the other server has no path for this storage agent
};

class SmServSess
{
public:
    explicit SmServSess(const ServOpen& request);
    ~SmServSess(); // signs off
    SmServSess(const SmServSess&) = delete;
    SmServSess& operator=(const SmServSess&) = delete;

    Session sess; // null: not connected
    ServOpen request;
    ServerDefinition definition;

    // Attributes that the other server has stated.
    std::string targetName;
    FunctionMap targetFunctions;
    ClientLevel targetLevel;
    bool targetIsEbcdic = false;
    std::uint16_t maxTxnObjects = 0;

    bool validated = false; // both sides have the same verification key
    bool isLost = false;    // no more verbs can be exchanged

    void cancel();
    ServRc ping();                                     // servOk, or servFailed: the session is lost
    std::string toTarget(std::string_view text) const; // converts the text to the other server's character set
    std::string fromTarget(std::string_view text) const;

    // Send and receive verbs. After a failure the session is lost.
    bool send(VerbBuilder& verb);
    Verb receive(VerbCode expected);
    Verb receiveAny();

    // Begin and end a transaction on the other server. `reason`: why that server has aborted it.
    ServRc beginTxn();
    ServRc endTxn(bool commit, std::uint8_t& reason);
    // The result of a transaction, from the other server's EndTxn. servNotFound: that server has found nothing.
    ServRc takeEnd(const Verb& answer, std::uint8_t& reason);
};
using ServerSession = std::unique_ptr<SmServSess>;

[[nodiscard]] ServRc smServOpenSession(const ServOpen& request, ServerSession& opened);

// Connects without any sign-on; null: there is no session.
Session smOpenSession(SessionKind kind, ClientType type, const std::string& peerName, const std::string& highAddress,
                      const std::string& lowAddress);
void smCloseSession(SmSession& sess);

// ---- Defining servers over a session -------------------------------------------------------------------------------

int smSendRegServ(SmServSess& server, std::string_view command); // 0: the other server has carried the command out
int regServ(SmSession& sess);                                    // serves smSendRegServ of another server

// ---- Agreement on keys and passwords -------------------------------------------------------------------------------

ServRc smRenewExpiredPassword(SmServSess& server); // there, and then in the definition here; signs on with the new one

// Asks a storage agent's server for its time. From then on the agent's own dates follow that clock.
ServRc smSyncServerTime(SmServSess& server);
bool smSendTime(SmSession& sess); // serves smSyncServerTime of a storage agent

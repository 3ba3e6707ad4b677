// Sessions that this server or storage agent opens to other servers. One is opened for a purpose, its mode, and is
// signed on when it comes back; then its user sends and receives verbs of its own:
//
//     ServerSession server;
//     if (int rc = smServOpenSession({.server = name, .mode = OpenMode::librarySharing}, server)) return rc;
//     SmSendVerb(*server->sess, request);
//
// It ends when the last holder lets go. Only its user's thread works with it; cancel() may come from any.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "command/admserver.h"
#include "session/session.h"

enum class OpenMode : std::uint8_t {
    virtualVolumes = 0, // this server's data on another one
    passwordRenewal = 1,
    routedCommand = 3,
    eventServer = 4,
    configManager = 5,
    librarySharing = 6,
    serverExport = 7,
    agentDatabase = 8,
    agentProxy = 9,
    registration = 10, // to a server that does not know this one yet
    upgrade = 11,
};

struct ServOpen {
    std::string server;
    OpenMode mode{};
    std::string connectAs{}, password{};     // modes in which a person or program signs on, not this server
    std::string highAddress{}, lowAddress{}; // registration and upgrade alone; other servers are defined
    std::string owner{};                     // the owner that the session states; empty: its name
    outStreamDesc* out = nullptr;            // where refusals are told; none: the server's own output
};

class SmServSess
{
public:
    explicit SmServSess(const ServOpen& request);
    ~SmServSess(); // signs off
    SmServSess(const SmServSess&) = delete;
    SmServSess& operator=(const SmServSess&) = delete;

    Session sess; // the conversation; none before it is connected and when it could not be
    ServOpen request;
    ServerDefinition definition;

    // What the other server said of itself.
    std::string targetName;
    FunctionMap targetFunctions;
    ClientLevel targetLevel;
    Date targetDate;
    bool targetIsEbcdic = false;
    std::uint16_t maxTxnObjects = 0;

    bool validated = false; // both sides have shown the same key; else what is kept there can only be read
    bool isLost = false;    // a verb could not be sent or received

    void cancel();
    int ping();                                        // 0, or 2: the session is lost
    std::string toTarget(std::string_view text) const; // in its character set
    std::string fromTarget(std::string_view text) const;

    // Verbs of the sign-on and of short exchanges. `expected` alone is taken; none: the session is lost, or the other
    // side sent something else, which has been reported.
    bool send(VerbBuilder& verb);
    Verb receive(VerbCode expected);
    Verb receiveAny();

    // A transaction on the other server. The reason is why it aborted.
    int beginTxn();
    int endTxn(bool commit, std::uint8_t& reason);
    // Reads the verb with which the other side ends a transaction itself, behind its answers. servNotFound: it has
    // found nothing.
    int takeEnd(const Verb& answer, std::uint8_t& reason);
};
using ServerSession = std::unique_ptr<SmServSess>;

enum ServRc {
    servOk = 0,
    servRefused = 1, // by the other server, or it is the wrong one; told on the stream
    servFailed = 2,
    servNotFound = 4,
    servPasswordExpired = 5,
    servBadCredentials = 6, // of the administrator who signs on; told like all the others
    servUnreachable = 8,
    servNoPath = 9, // this server is no storage agent as long as no path from it is defined there
};
[[nodiscard]] int smServOpenSession(const ServOpen& request, ServerSession& opened);

// Connects and makes a session of the connection, without any sign-on; null after a message.
Session smOpenSession(SessionKind kind, ClientType type, const std::string& peerName, const std::string& highAddress,
                      const std::string& lowAddress);
void smCloseSession(SESSDESC& sess);

// ---- Defining servers over a session -------------------------------------------------------------------------------

int smSendRegServ(SmServSess& server, std::string_view command); // the command's return code there
int RegServ(SESSDESC& sess);                                     // the other side of it

// ---- Agreement on keys and passwords -------------------------------------------------------------------------------

int smRefreshServerKey(SmServSess& server);     // makes both sides hold the present key
int smRenewExpiredPassword(SmServSess& server); // there first, then in the definition here

// How far this machine's clock is behind its server's; a storage agent sets its own dates by that.
int smSyncServerTime(SmServSess& server);
int smSendTime(SESSDESC& sess); // the other side of it

// Opens sessions to other servers and signs on there.
#include "session/signon/outbound.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/aes.h"
#include "accounts/settings.h"
#include "kernel/convert.h"
#include "kernel/crypt.h"
#include "kernel/product.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/signon/outbound_private.h"
#include "session/signon/smauth.h"
#include "session/signon/smsignon.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// ---- Modes ---------------------------------------------------------------------------------------------------------

static constexpr OpenModeRow modes[] = {
    // mode, session kind, level, signs on as, both sides prove themselves, keys are compared, purpose
    {OpenMode::virtualVolumes, SessionKind::serverNode, 102, ClientType::serverNode, false, true, HD_SERVER_VOLUMES},
    {OpenMode::passwordRenewal, SessionKind::nodePassword, 102, ClientType::serverNode, false, false, HD_SERVER_REG},
    {OpenMode::routedCommand, SessionKind::admin, 103, ClientType::admin, false, false, HD_ROUTED_COMMANDS},
    {OpenMode::eventServer, SessionKind::eventServer, 104, ClientType::server, true, false, HD_EVENT_LOG},
    {OpenMode::configManager, SessionKind::configManager, 105, ClientType::server, true, true, HD_CONFIG_MGMT},
    {OpenMode::librarySharing, SessionKind::libraryClient, 110, ClientType::server, true, true, HD_LIBSHARE},
    {OpenMode::serverExport, SessionKind::serverExport, 103, ClientType::admin, false, false, HD_SERVER_EXPORT},
    {OpenMode::agentDatabase, SessionKind::agentDatabase, 110, ClientType::server, true, true, HD_DBCLIENT},
    {OpenMode::agentProxy, SessionKind::agentProxy, 110, ClientType::server, true, true, HD_DBCLIENT},
    {OpenMode::registration, SessionKind::serverRegistration, 105, ClientType::server, false, false, HD_SERVER_REG},
    {OpenMode::upgrade, SessionKind::upgrade, 111, ClientType::server, true, false, HD_V6UPGRADE},
};

// Looks up the row that steers the rest of the sign-on for a mode. The result is dereferenced as
// found, so a new OpenMode needs its row in modes before it can be used.
const OpenModeRow& smOpenMode(OpenMode mode)
{
    return *std::find_if(std::begin(modes), std::end(modes),
                         [mode](const OpenModeRow& row) { return row.mode == mode; });
}

// ---- Refusals ------------------------------------------------------------------------------------------------------

// This server's own reasons for a failed sign-on.
enum : int { reasonAuthentication = 199, reasonVerification = 200, reasonCommunication = 201 };

namespace
{
// Connects a reason code to its text, optionally just for one way of signing on.
struct ReasonRow {
    int reason;
    Message<> text;
    ClientType who = ClientType::none; // as what this server signs on; none: as anything
};
} // namespace
// The first matching row wins, so rows for one client type must stand before the general row with
// the same reason. An admin with signOnUnknown gets RESP_ADMIN_UNKNOWN, while a node passes over
// that row and gets RESP_NODE_UNKNOWN.
static constexpr ReasonRow reasons[] = {
    {signOnExpired, RESP_ADMIN_PW_EXPIRED, ClientType::admin},
    {signOnUnknown, RESP_ADMIN_UNKNOWN, ClientType::admin},
    {signOnLocked, RESP_ADMIN_LOCKED, ClientType::admin},
    {reasonAuthentication, RESP_ADMIN_PW_WRONG, ClientType::admin},
    {signOnNotAllowed, RESP_NOT_AUTH, ClientType::server},
    {signOnNoRoom, RESP_NO_RESOURCE},
    {signOnUnknown, RESP_NODE_UNKNOWN},
    {signOnNotNow, RESP_NO_SERVERS_NOW},
    {signOnTooOld, RESP_DOWN_LEVEL},
    {signOnTooNew, RESP_DOWN_LEVEL},
    {9, RESP_NO_RESOURCE},
    {10, RESP_NO_RESOURCE},
    {signOnLocked, RESP_NODE_LOCKED},
    {signOnNoMemory, RESP_NO_RESOURCE},
    {signOnNoDbSpace, RESP_NO_RESOURCE},
    {signOnNoLogSpace, RESP_NO_RESOURCE},
    {signOnNotAllowed, RESP_WRONG_NODE_TYPE},
    {reasonAuthentication, RESP_AUTHENTICATION_FAILURE},
    {reasonVerification, RESP_VERIFICATION_FAILURE},
    {reasonCommunication, RESP_COMMUNICATION_FAILURE},
};

// A reason without a fitting row yields the internal error text. That also happens to a listed
// reason whose only row is for another type, such as signOnExpired for a node.
static Message<> reasonText(ClientType who, int reason)
{
    for (const ReasonRow& row : reasons)
        if (row.reason == reason && (row.who == who || row.who == ClientType::none)) return row.text;
    return RESP_INTERNAL_ERROR;
}

// Prints why the sign-on failed and hands back the given code unchanged, so that callers can
// report and return in one statement. The mode decides whether the message speaks of a server or
// of virtual volumes.
static ServRc refuse(const SmServSess& server, int reason, ServRc rc)
{
    OutStreamDesc* const out = server.request.out;
    const ClientType who = smOpenMode(server.request.mode).signsOnAs;
    if (reason == signOnNoRegistration)
        outTextf(out, SESS_VVOL_REGISTER_ERROR, server.request.server);
    else
        outTextf(out, who == ClientType::server ? SESS_SERVER_SESSION_REJECT : SESS_VVOL_SESSION_REJECT,
                 server.request.server, reasonText(who, reason));
    return rc;
}

// ---- The conversation ----------------------------------------------------------------------------------------------

Session smOpenSession(SessionKind kind, ClientType type, const std::string& peerName, const std::string& highAddress,
                      const std::string& lowAddress)
{
    // Nothing has to be undone if opening the connection or creating the session fails. After that
    // the session exists and must be ended on failure.
    Connection connection;
    if (smCallCommOpen(commTcp, highAddress, lowAddress, connection) != 0) return nullptr;
    const Session sess = smBeginSession(connection, true);
    if (!sess) return nullptr;
    {
        // Kind, type and name are filled in under the session's mutex and before the connection
        // begins, so the session is already described when begin gets its number.
        const Locked locked(sess->mutex);
        sess->kind = kind;
        sess->clientType = type;
        sess->id = peerName;
    }
    if (connection->begin(sess->sessNum)) return sess;
    endSession(*sess);
    return nullptr;
}

// Sends what is still buffered, then ends the session and drops the connection. The flush is
// skipped for a session that has already ended, and its result is ignored because the session
// closes either way.
void smCloseSession(SmSession& sess)
{
    if (!smHasEnded(sess)) (void)smFlushVerb(sess);
    endSession(sess);
    sess.connection->abort();
}

// Keeps its own copy of the request, since lookUp later writes the name and password to sign on
// with into it.
SmServSess::SmServSess(const ServOpen& request) : request(request) {}

// Cleans up after success and failure alike, which is why the functions below can return early.
// The definition is released only if it has a name: lookUp copies one in after a successful
// lookup, while registration and upgrade fill in just the addresses.
SmServSess::~SmServSess()
{
    if (sess) smDisconnect(*this);
    wipeMemory(std::as_writable_bytes(std::span(request.password)));
    wipeMemory(std::as_writable_bytes(std::span(definition.password)));
    wipeMemory(std::as_writable_bytes(std::span(definition.nodePassword)));
    if (!definition.name.empty()) admReleaseServer(definition.name);
}

// Signs off, closes the session and clears the pointer, so that the destructor does not do it
// again. The caller must make sure that there is a session.
void smDisconnect(SmServSess& server)
{
    VerbBuilder signOff(VB_SignOff);
    // A lost conversation gets no sign-off, since the partner is gone or no longer follows the
    // expected order of verbs.
    if (!server.isLost) server.send(signOff);
    // announce sets this state when it reports the start, so sessions that failed during sign-on
    // get no end message.
    if (server.sess->state == SessState::run) {
        server.sess->clientType = ClientType::server; // for the right text in smEndMessage()
        smEndMessage(*server.sess);
    }
    smCloseSession(*server.sess);
    server.sess = nullptr;
}

// Only aborts the session. The pointer stays, and closing is left to smDisconnect or the
// destructor.
void SmServSess::cancel()
{
    if (sess) smAbortSession(*sess, TermReason::cancelled);
}

// The partner must answer with VB_Ping itself. Any other verb counts as a failure, and receive
// then marks the conversation as lost.
ServRc SmServSess::ping()
{
    VerbBuilder verb(VB_Ping);
    if (!send(verb) || !receive(VB_Ping)) return servFailed;
    isLost = false;
    return servOk;
}

// Converts a copy into the target's character set. It depends on targetIsEbcdic, which identify
// sets, so text sent before that would not be converted correctly.
std::string SmServSess::toTarget(std::string_view text) const
{
    std::string result(text);
    if (targetIsEbcdic) cvtAsciiToEbcdic(result);
    return result;
}

// The counterpart of toTarget for text that the target sent. ASCII targets get their text back
// unchanged.
std::string SmServSess::fromTarget(std::string_view text) const
{
    std::string result(text);
    if (targetIsEbcdic) cvtEbcdicToAscii(result);
    return result;
}

// Once isLost is set this returns false even if the verb itself went out, so a broken conversation
// is not taken up again by accident.
bool SmServSess::send(VerbBuilder& verb)
{
    if (!smSendVerb(*sess, verb)) isLost = true;
    return !isLost;
}

// Returns an empty verb when nothing could be received, and notes the loss so that later steps and
// smDisconnect know of it.
Verb SmServSess::receiveAny()
{
    const Verb verb = smRecvVerb(*sess);
    if (!verb) isLost = true;
    return verb;
}

// A verb other than the expected one is reported and then turned into an empty verb. Callers
// therefore need just one check, and what they get back otherwise has the expected code.
Verb SmServSess::receive(VerbCode expected)
{
    const Verb verb = receiveAny();
    if (!verb || verb.code() == expected) return verb;
    outMsgf(SESS_PROTO_OUTOFSEQ, sess->sessNum, sess->id, sess->platform, verb.name());
    isLost = true;
    return {};
}

// ---- Identify ------------------------------------------------------------------------------------------------------

static ServRc identify(SmServSess& server)
{
    // The code by which a target says that its texts are in EBCDIC. Other values are taken as
    // needing no conversion.
    constexpr std::uint8_t ebcdic = 22;
    VerbBuilder question(VB_Identify);
    if (!server.send(question)) return servFailed;
    const Verb answer = server.receive(VB_IdentifyResp);
    if (!answer) return servFailed;

    using namespace vb::IdentifyResp;
    // Must come before the first fromTarget call, because the names in this same answer are
    // decoded according to it.
    server.targetIsEbcdic = answer[charset] == ebcdic;
    server.targetName = server.fromTarget(answer[serverName]);
    server.targetLevel = {answer[version], answer[release], answer[level], answer[sublevel]};
    server.targetFunctions.assign(answer[functionMap]);
    SmSession& sess = *server.sess;
    // The fields of the session are written under its mutex. Those of the SmServSess above are set
    // without it.
    const Locked locked(sess.mutex);
    sess.platform = server.fromTarget(answer[platform]);
    sess.clientLevel = server.targetLevel;
    sess.funcMap = server.targetFunctions;
    return servOk;
}

// Makes sure that the right server has answered before this one gives its name or proves a
// password. Modes that sign on as a node or admin skip the check.
static ServRc checkPartner(SmServSess& server, const OpenModeRow& mode)
{
    if (mode.signsOnAs != ClientType::server) return servOk;
    if (mode.kind == SessionKind::agentDatabase && !server.targetFunctions.has(isDatabaseServer)) {
        outTextf(server.request.out, SESS_REFU_NOT_DBSERVER, server.request.server);
        return servRefused;
    }
    // An upgrade accepts a target with another name. In the remaining server modes the name from
    // the identify answer must equal the requested one, which catches an address that leads to a
    // different server.
    if (mode.kind == SessionKind::upgrade || server.targetName == server.request.server) return servOk;
    outTextf(server.request.out, SESS_REFU_WRONG_SERVER, server.request.server, server.definition.highAddress,
             server.definition.lowAddress);
    return servRefused;
}

// ---- Sign-on -------------------------------------------------------------------------------------------------------

static FunctionMap functionsTold(const OpenModeRow& mode)
{
    // These capabilities are told regardless of the target. AES is added separately below, since
    // it depends on whether it is available here and uses a different bit for servers than for
    // nodes and admins.
    constexpr std::uint8_t asServer[] = {0, 1, 2, 3, 4, 5, 6, 7, 33}, asOther[] = {0, 1, 3, 4, 5, 10};
    const bool isServer = mode.signsOnAs == ClientType::server;
    FunctionMap map;
    for (const std::uint8_t bit : isServer ? std::span<const std::uint8_t>(asServer) : asOther)
        map.set(static_cast<Capability>(bit));
    if (isAesAvailable()) map.set(isServer ? canServerAes : canAes);
    return map;
}

// The level is normally the one in the mode's row. Only a serverNode session to a newer target
// differs: version 4 is told 106, version 2 the 102 from the table.
static std::uint8_t levelTold(const SmServSess& server, const OpenModeRow& mode)
{
    constexpr std::uint8_t knowsVirtualVolumes = 106;
    const ClientLevel& level = server.targetLevel;
    const bool isNew = level.version > 3 || (level.version == 3 && level.level >= 2);
    return mode.kind == SessionKind::serverNode && isNew ? knowsVirtualVolumes : mode.level;
}

// Sends VB_SignOn, followed for most server modes by VB_SignOnEnhanced with the exact protocol
// level. It needs the results of identify, as both the texts and the level depend on the target.
static bool sendSignOn(SmServSess& server, const OpenModeRow& mode)
{
    constexpr std::uint8_t anyString = 24, anyCharacter = 25;
    const std::string name = server.toTarget(server.request.connectAs);
    // A node with an owner sees only what that owner has stored, not what the node has stored under an earlier name.
    const bool ownsItself = server.request.owner.empty() && mode.signsOnAs != ClientType::serverNode;
    VerbBuilder signOn(VB_SignOn);
    {
        using namespace vb::SignOn;
        signOn.set(clientLevel, levelTold(server, mode))
            .set(platform, server.toTarget(product.platform))
            .set(sessType, static_cast<std::uint8_t>(mode.kind))
            .set(clientType, static_cast<std::uint8_t>(mode.signsOnAs))
            .set(id, name)
            .set(owner, ownsItself ? name : server.toTarget(server.request.owner))
            .set(option, 1)
            .set(language, server.toTarget("AMENG"))
            .set(anyStringCode, anyString)
            .set(anyCharCode, anyCharacter)
            .set(functionMap, functionsTold(mode).bytes());
    }
    if (!server.send(signOn)) return false;
    // Nodes and admins are done after the first verb. The second is meant for sign-ons between
    // servers.
    if (mode.signsOnAs != ClientType::server) return true;

    constexpr std::uint8_t ascii = 21;
    VerbBuilder more(VB_SignOnEnhanced);
    using namespace vb::SignOnEnhanced;
    more.set(version, protocolGeneration.version)
        .set(release, protocolGeneration.release)
        .set(level, protocolGeneration.level)
        .set(sublevel, protocolGeneration.sublevel)
        .set(applType, mode.kind == SessionKind::configManager ? ascii : std::uint8_t{0});
    // A registration counts as sent without the second verb. Because of the short circuit, send is
    // not called for it.
    return mode.mode == OpenMode::registration || server.send(more);
}

// Sends the sign-on and translates the partner's answer into a return code. mustProve and
// maxTxnObjects are set only when it accepts.
static ServRc signOn(SmServSess& server, const OpenModeRow& mode, bool& mustProve)
{
    if (!sendSignOn(server, mode)) return servFailed;
    const Verb answer = server.receive(VB_SignOnResp);
    if (!answer) return servFailed;

    const bool isServer = mode.signsOnAs == ClientType::server;
    const std::uint8_t result = answer[vb::SignOnResp::result];
    switch (result) {
    case signOnAccepted:
        mustProve = answer[vb::SignOnResp::authRequired] != 0;
        server.maxTxnObjects = answer[vb::SignOnResp::txnGroupMax];
        return servOk;
    case signOnExpired:
        // No message here: the password may still be renewed, and smSignOnToServer reports the
        // expiry for admins.
        return servPasswordExpired;
    case signOnUnknown:
        if (!isServer) return refuse(server, result, servBadCredentials);
        outTextf(server.request.out, SESS_REFU_NO_SERVER_REG, server.request.connectAs);
        return servRefused;
    default:
        // The partner has turned the session down, so smDisconnect must close it without sending a
        // sign-off.
        server.isLost = true;
        // A server that gets signOnNotAllowed returns servNoPath, which lets callers tell a
        // missing path from other refusals.
        return refuse(server, result, isServer && result == signOnNotAllowed ? servNoPath : servRefused);
    }
}

// ---- Authentication ------------------------------------------------------------------------------------------------

static ServRc ownPassword(const SmServSess& server, const OpenModeRow& mode, std::string& password)
{
    // Where both sides prove themselves, this server uses its own password. In the other modes it
    // uses the one in the request, which came from the caller or from lookUp.
    if (!mode.provesBoth) {
        password = server.request.password;
        return servOk;
    }
    if (!admHasServerPassword()) {
        outMsgf(SESS_REFU_NO_SERVER_PW);
        return servRefused;
    }
    password = admGetServerPassword();
    return servOk;
}

// Proves this side's password and keeps the key that results from the exchange as the session's
// key.
static ServRc proveMyself(SmServSess& server, const OpenModeRow& mode)
{
    std::string password;
    if (const ServRc rc = ownPassword(server, mode, password)) return rc;
    // The proof is calculated from the bytes of the password, so they must be in the character set
    // that the target uses.
    if (server.targetIsEbcdic) cvtAsciiToEbcdic(password);
    SecretKey key;
    const int rc = smProveTo(*server.sess, password, key);
    smForget(password);
    switch (rc) {
    case authOk:
        server.sess->key = key;
        // Node and admin modes have not had the target's name checked, so AES is noted only if the
        // server that answered is really the one requested.
        if (key.size() == aesKeySize && server.targetName == server.request.server)
            admNoteAes(AdmParty::server, server.request.server);
        return servOk;
    case authWrong:
        return servRefused;
    case authExpired:
        return servPasswordExpired;
    default:
        // Anything but a clear verdict means that the exchange broke off, so the conversation
        // cannot be continued.
        server.isLost = true;
        return servFailed;
    }
}

// Reads the partner's verdict on the proof. A value that is neither accepted nor expired counts as
// a refusal.
static ServRc receiveAuthResult(SmServSess& server)
{
    const Verb verb = server.receive(VB_AuthResult);
    if (!verb) return servFailed;
    switch (static_cast<AuthVerdict>(verb[vb::AuthResult::result])) {
    case AuthVerdict::accepted:
        return servOk;
    case AuthVerdict::expired:
        return servPasswordExpired;
    default:
        return servRefused;
    }
}

// Swaps the roles: now the other server proves its password, checked against the one in the
// definition that lookUp copied.
static ServRc letThemProve(SmServSess& server)
{
    SmSession& sess = *server.sess;
    const SecretKey agreed = sess.key; // the session keeps the key of the first exchange
    // Switched on only for this exchange, so that smAuthenticate asks for a proof in a session
    // that this server opened itself.
    sess.authRequired = true;
    const int rc = smAuthenticate(sess, server.request.server, ClientType::server, server.definition.password);
    sess.authRequired = false;
    sess.key = agreed;

    constexpr std::uint8_t good = 1, bad = 2;
    VerbBuilder result(VB_AuthResult);
    result.set(vb::AuthResult::result, rc == 0 ? good : bad);
    // The verdict is sent even when the proof failed, so the other server learns of it. Success
    // needs both the right password and a delivered verdict.
    return server.send(result) && smFlushVerb(sess) && rc == authOk ? servOk : servFailed;
}

// Own proof first, then the partner's verdict, then its proof in modes that require both. The
// verdict is awaited even if the partner asked for no proof.
static ServRc authenticate(SmServSess& server, const OpenModeRow& mode, bool mustProve)
{
    ServRc rc = mustProve ? proveMyself(server, mode) : servOk;
    if (rc == servOk) rc = receiveAuthResult(server);
    if (rc == servOk && mode.provesBoth) rc = letThemProve(server);
    // An expired password and a lost conversation are returned without a message, because
    // smSignOnToServer handles them. Other failures are reported here.
    if (rc == servOk || rc == servPasswordExpired || server.isLost) return rc;
    const bool isAdmins = mode.signsOnAs == ClientType::admin;
    return refuse(server, reasonAuthentication, isAdmins ? servBadCredentials : servRefused);
}

// ---- The complete sign-on ------------------------------------------------------------------------------------------

static ServRc connect(SmServSess& server, const OpenModeRow& mode)
{
    // The addresses come from the definition, which lookUp fills for each mode, from the directory
    // or from the request.
    server.sess = smOpenSession(mode.kind, mode.signsOnAs, server.request.server, server.definition.highAddress,
                                server.definition.lowAddress);
    if (server.sess) return servOk;
    outTextf(server.request.out, SESS_SERVER_UNREACHABLE, server.request.server, server.definition.highAddress,
             server.definition.lowAddress);
    return servUnreachable;
}

// Takes the sign-on as far as the partner's answer and stops at the first code other than servOk.
// The partner is identified and checked first, so a wrong server does not learn the name used to
// sign on.
static ServRc beginSignOn(SmServSess& server, bool& mustProve)
{
    const OpenModeRow& mode = smOpenMode(server.request.mode);
    server.isLost = server.validated = false;
    ServRc rc = connect(server, mode);
    if (!rc) rc = identify(server);
    if (!rc) rc = checkPartner(server, mode);
    return rc ? rc : signOn(server, mode, mustProve);
}

// Carries out the whole sign-on after lookUp. On failure it reports the reason and closes the
// session, so the caller gets either a usable session or none. The definition stays in use until
// the SmServSess is destroyed.
ServRc smSignOnToServer(SmServSess& server)
{
    const OpenModeRow& mode = smOpenMode(server.request.mode);
    const bool comparesKeys = mode.comparesKeys;
    KeyVerdict verdict = KeyVerdict::verified;
    bool mustProve = false;
    ServRc rc = beginSignOn(server, mustProve);
    // The keys are compared before the passwords, but smAgreeOnKey acts on the verdict only after
    // both proofs have succeeded. Upgrades skip the proofs altogether.
    if (!rc && comparesKeys) rc = smVerifyServerKey(server, verdict);
    if (!rc && mode.kind != SessionKind::upgrade) rc = authenticate(server, mode, mustProve);
    if (!rc && comparesKeys) rc = smAgreeOnKey(server, verdict);
    if (rc == servVerificationFailed) rc = refuse(server, reasonVerification, servRefused);
    // Only admins are told of an expired password at this point. For nodes the code passes through
    // silently, so that smServOpenSession can try to renew it.
    if (rc == servPasswordExpired && mode.signsOnAs == ClientType::admin) rc = refuse(server, signOnExpired, rc);
    if (!rc) return servOk;

    // A plain failure on a lost conversation becomes servUnreachable. Refusals also set isLost but
    // carry other codes, so they keep their own message and code.
    if (server.isLost && rc == servFailed) rc = refuse(server, reasonCommunication, servUnreachable);
    if (server.sess) smDisconnect(server);
    return rc;
}

// Fills in whom to call and how to sign on there. Failures are reported here, before a session
// exists.
static ServRc lookUp(SmServSess& server)
{
    ServOpen& request = server.request;
    // These two modes call a server by the addresses in the request, without a lookup. The
    // definition keeps no name, so the destructor has nothing to release.
    if (request.mode == OpenMode::registration || request.mode == OpenMode::upgrade) {
        server.definition.highAddress = request.highAddress;
        server.definition.lowAddress = request.lowAddress;
        if (request.mode == OpenMode::registration) request.connectAs = admGetServerName();
        return servOk;
    }
    ServerDefinition found;
    switch (admLookupServer(request.server, found)) {
    case admOk:
        break;
    case admNoServer:
        outTextf(request.out, SESS_VVOL_SERVER_NOT_DEFINED, request.server);
        return servFailed;
    case admNodeLocked:
        outTextf(request.out, SESS_VVOL_SERVER_LOCKED, request.server);
        return servFailed;
    default:
        outTextf(request.out, SESS_VVOL_INTERNAL_ERROR);
        return servFailed;
    }
    // Copied only after a successful lookup, since the name in it tells the destructor to release
    // the server.
    server.definition = found;
    if (smOpenMode(request.mode).signsOnAs == ClientType::admin) return servOk; // the request has name and password
    const bool asNode = smOpenMode(request.mode).signsOnAs == ClientType::serverNode;
    // A node without a name of its own in the definition signs on under this server's name. Modes
    // that sign on as a server do so in any case.
    request.connectAs = asNode && !found.nodeName.empty() ? found.nodeName : admGetServerName();
    request.password = asNode ? found.nodePassword : found.password;
    return servOk;
}

// Turns on checksums for the whole session if the server's directory entry asks for them. A server
// that is not in the directory leaves the mode as it was. Both incoming and outgoing sessions use
// this.
void smProtect(SmSession& sess, const std::string& server)
{
    const auto known = serverDirectory.find(server);
    if (known && known->validateProtocol == static_cast<std::uint16_t>(CrcMode::all)) sess.crcMode = CrcMode::all;
}

// For callers that carry on after the sign-on answer by themselves. On failure the session may
// still be open, and the destructor closes it.
ServRc smBeginSignOn(SmServSess& server, bool& mustProve)
{
    const ServRc rc = lookUp(server);
    return rc ? rc : beginSignOn(server, mustProve);
}

// Marks the session as running and reports its start. The state set here is what later makes
// smDisconnect print the matching end message.
static void announce(const SmServSess& server)
{
    SmSession& sess = *server.sess;
    smProtect(sess, server.request.server);
    {
        const Locked locked(sess.mutex);
        sess.userId = server.request.server;
        sess.state = SessState::run;
        sess.isSignedOn = true;
    }
    outMsgf(SESS_STARTED_SERVER, sess.sessNum, server.request.server, sess.platform, sess.methodName,
            smOpenMode(server.request.mode).purpose);
}

ServRc smServOpenSession(const ServOpen& request, ServerSession& opened)
{
    // Cleared first, so the caller finds no session after any failure. Until the last step the
    // unique_ptr owns everything, and an early return closes the session and releases the
    // definition.
    opened = nullptr;
    auto server = std::make_unique<SmServSess>(request);
    if (const ServRc rc = lookUp(*server)) return rc;
    ServRc rc = smSignOnToServer(*server);
    // The renewal is tried only when the request allows it, and its result replaces the expired
    // code. If it succeeds, the opening goes on as though the first attempt had worked.
    if (rc == servPasswordExpired && request.renewsPassword) rc = smRenewExpiredPassword(*server);
    if (rc) return rc;
    announce(*server);
    opened = std::move(server);
    return servOk;
}

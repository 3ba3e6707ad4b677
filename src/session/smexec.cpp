// The course of an inbound session: what the peer is and wants, whether it may come in, and then the sign-on.
#include <new>

#include "accounts/admin.h"
#include "accounts/settings.h"
#include "kernel/check.h"
#include "kernel/controls.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind_private.h"
#include "session/smcall.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbs.h"

static SignOnCode refuse(const SmSession& sess, Message<Int, Text, Text> message, SignOnCode code)
{
    smTellRefusal(sess, message);
    return code;
}

// ---- Verbs before the sign-on --------------------------------------------------------------------------------------

static void refuseVerb(SmSession& sess, const Verb& verb)
{
    smOutOfSequence(sess, verb);
    smTellRefusal(sess, SESS_REFU_SIGNONERR);
}

// The session kind decides the client type, if it has one: a peer must not evade the kind's rules by stating another.
static ClientType typeOf(const SessionKindRow* row, ClientType stated)
{
    if (row && row->clientType != ClientType::none) return row->clientType;
    return stated == ClientType::serverNode ? stated : ClientType::node;
}

static void takeLanguage(SmSession& sess, std::string_view language)
{
    constexpr char recordMark = 24;
    if (language.starts_with(recordMark))
        sess.languageRecord = language;
    else if (!language.empty())
        sess.language = language;
}

static void takeSignOn(SmSession& sess, const Verb& verb, SignOn& signOn)
{
    signOn.protocolLevel = verb[vb::SignOn::clientLevel];
    signOn.statedType = static_cast<ClientType>(verb[vb::SignOn::clientType]);
    signOn.note.platform = verb[vb::SignOn::platform];
    sess.signOnVerb.assign(verb.bytes().begin(), verb.bytes().end());
    sess.funcMap.assign(verb[vb::SignOn::functionMap]);
    takeLanguage(sess, verb[vb::SignOn::language]);

    const Locked locked(sess.mutex);
    sess.kind = static_cast<SessionKind>(verb[vb::SignOn::sessType]);
    sess.clientType = typeOf(smFindKind(sess.kind), signOn.statedType);
    sess.platform = signOn.note.platform;
    sess.id = strUpper(verb[vb::SignOn::id]);
    sess.owner = verb[vb::SignOn::owner];
}

// ---- Admission of the peer -----------------------------------------------------------------------------------------

static SignOnCode checkName(const SmSession& sess)
{
    if (!sess.id.empty()) return signOnAccepted;
    switch (sess.clientType) {
    case ClientType::node:
        return refuse(sess, SESS_REFU_NOT_REG_NODE, signOnUnknown);
    case ClientType::admin:
        return refuse(sess, SESS_REFU_NOT_REG_ADMIN, signOnUnknown);
    default:
        return refuse(sess, SESS_REFU_NOT_REG_SERVER, signOnUnknown);
    }
}

static SignOnCode checkRetention(const SmSession& sess)
{
    const bool isNeeded = sess.clientType == ClientType::node && smServerFunctions().has(hasRetention);
    if (!isNeeded || sess.funcMap.has(canRetention)) return signOnAccepted;
    if (!sess.funcMap.has(canRetentionAnswer)) return refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld);
    return refuse(sess, SESS_REFU_CLIENT_NOT_ARCHRETPROT, signOnNotAllowed);
}

static SignOnCode checkConsoleName(const SmSession& sess, bool isAuthorized)
{
    if (sess.clientType != ClientType::admin || isAuthorized || sess.id != serverConsole) return signOnAccepted;
    smTell(SESS_REFU_BAD_ADMINID, sess.id);
    return signOnUnknown;
}

static SignOnCode checkUnicode(const SmSession& sess, const SignOn&)
{
    if (sess.clientType == ClientType::server || !sess.funcMap.has(wantsUnicode)) return signOnAccepted;
    return refuse(sess, SESS_REFU_DLSERVER, signOnInternal);
}

static SignOnCode checkLevel(const SmSession& sess, const SignOn& signOn)
{
    struct Levels {
        int lowest, highest;
    };
    const auto levelsOf = [](ClientType type) -> Levels {
        switch (type) {
        case ClientType::admin:
            return {103, 103};
        case ClientType::serverNode:
            return {102, 106};
        case ClientType::server:
            return {0, 255};
        default:
            return {102, 102};
        }
    };
    const Levels levels = levelsOf(signOn.statedType);
    if (signOn.protocolLevel < levels.lowest) return refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld);
    if (signOn.protocolLevel > levels.highest) return refuse(sess, SESS_REFU_DLSERVER, signOnTooNew);
    return signOnAccepted;
}

static SignOnCode checkOffers(const SmSession& sess, const SignOn&)
{
    if (sess.clientType != ClientType::node || !sess.funcMap.has(canSubfileOffers)) return signOnAccepted;
    return refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld);
}

static SignOnCode checkPort(const SmSession& sess, const SignOn&)
{
    if (smFindKind(sess.kind)->has(usesAnyPort) || options.adminOnClientPort) return signOnAccepted;
    if (sess.isServerInitiated || !sess.connection->onClientPort().value_or(false)) return signOnAccepted;
    return refuse(sess, SESS_REFU_ADMIN_ON_CLIENT_THREAD,
                  sess.funcMap.has(canClientPortAnswer) ? signOnWrongPort : signOnUnknown);
}

static SignOnCode checkEnabled(const SmSession& sess, const SignOn&)
{
    const auto wanted = sess.clientType == ClientType::node ? clientSessions : serverSessions;
    const bool isEnabled =
        sess.clientType == ClientType::admin ? smIsAdminEnabled(sess.id) : pkGetSessionsEnabled() & wanted;
    if (isEnabled || smFindKind(sess.kind)->has(isEssential)) return signOnAccepted;
    return refuse(sess, SESS_REFU_DISABLED, signOnNotNow);
}

static SignOnCode checkAnnounced(const SmSession& sess, const SignOn& signOn)
{
    for (const auto check : {checkUnicode, checkLevel, checkOffers, checkPort, checkEnabled})
        if (const SignOnCode code = check(sess, signOn)) return code;
    return smFindPlace(sess) ? signOnAccepted : signOnNoRoom;
}

// ---- The sign-on ---------------------------------------------------------------------------------------------------

void smStartMessage(const SmSession& sess, const std::string& id)
{
    const int number = static_cast<int>(sess.sessNum);
    if (sess.clientType == ClientType::server)
        return smTell(SESS_STARTED_SERVER, number, id, sess.platform, sess.methodName, smFindKind(sess.kind)->purpose);
    const bool isAdmin = sess.clientType == ClientType::admin;
    if (sess.peer.address.empty())
        return smTell(isAdmin ? SESS_STARTED_ADMIN : SESS_STARTED_NODE, number, id, sess.platform, sess.methodName);
    const std::string address =
        sess.peer.port.empty() ? sess.peer.address : sess.peer.address + "(" + sess.peer.port + ")";
    smTell(isAdmin ? SESS_STARTED_ADMIN_ADDR : SESS_STARTED_NODE_ADDR, number, id, sess.platform, sess.methodName,
           address);
}

static bool receiveMore(SmSession& sess, SignOn& signOn)
{
    constexpr ClientLevel levelOfProxies{5, 5, 7, 0}; // proxies do not tell their level
    if (sess.kind == SessionKind::agentNode) sess.clientLevel = levelOfProxies;
    const bool isNewNode = sess.clientType == ClientType::node && sess.funcMap.has(canEnhancedSignOn);
    if (!isNewNode && !smFindKind(sess.kind)->has(saysMore)) return true;
    return smSignOnEnhanced(sess, isNewNode ? &signOn.note : nullptr) == 0;
}

// Signs the peer on, as its session kind demands. The peer needs a password, unless authentication is off or the
// communication method has proved who it is. That proof does not count for an administrator who signs on for a node.
static void signOnAsKind(SmSession& sess, SignOn& signOn, std::optional<bool> isAuthorized)
{
    if (isAuthorized == false) {
        smTellOfPeer([number = sess.sessNum, method = sess.methodName, name = strWithoutControls(sess.id),
                      owner = strWithoutControls(sess.owner)] {
            outDiagf(HERE, "Session %u: the %s connection does not belong to %s, owner %s.~", number, method.c_str(),
                     name.c_str(), owner.c_str());
        });
        (void)smSendAuthResult(sess, AuthVerdict::refused);
        return;
    }
    if (isStorageAgent() && admReadSettingsAgain() != admOk)
        return smRefuse(sess, {SESS_REFU_INTERNAL_ERROR, signOnNotNow});
    const bool isProven = isAuthorized && (sess.userId.empty() || sess.userId == sess.id);
    sess.authRequired = admIsAuthenticationOn() && !isProven;
    smFindKind(sess.kind)->signOn(sess, signOn);
    if (!smHasEnded(sess)) (void)smFlushVerb(sess);
    sess.state = SessState::end;
    smEndMessage(sess);
}

static void signOnPeer(SmSession& sess, const Verb& verb)
{
    SignOn signOn;
    takeSignOn(sess, verb, signOn);
    if (sess.clientType != ClientType::admin) trSetThreadNode(sess.id);
    const SessionKindRow* const kind = smFindKind(sess.kind);
    if (!kind) return smRefuse(sess, {SESS_REFU_SIGNONERR, signOnUnknown});
    if (smRefusesSessions() && !kind->has(isEssential)) {
        smTell(SESS_REFUSED_STANDALONE);
        return (void)smSendSignOnResp(sess, signOnNotNow);
    }
    SignOnCode code = checkName(sess);
    if (!code) code = checkRetention(sess);
    if (code) return (void)smSendSignOnResp(sess, code);
    if (const auto serve = smServeEarly.load(); serve && serve(sess)) return;

    const std::optional<bool> isAuthorized = sess.connection->authorize(sess.id, sess.owner);
    code = checkConsoleName(sess, isAuthorized.value_or(false));
    if (!code && !receiveMore(sess, signOn)) return;
    if (!code) {
        smStartMessage(sess, sess.id);
        code = checkAnnounced(sess, signOn);
    }
    if (code)
        (void)smSendSignOnResp(sess, code);
    else
        signOnAsKind(sess, signOn, isAuthorized);
}

// ---- Clients of storage agents -------------------------------------------------------------------------------------

static SignOnCode checkRelayed(const SmSession& sess, const SignOn& signOn)
{
    SignOnCode code = checkName(sess);
    if (!code) code = checkRetention(sess);
    for (const auto check : {checkUnicode, checkLevel, checkOffers, checkEnabled})
        if (!code) code = check(sess, signOn);
    return code;
}

void smRunRelayed(SmSession& sess, const Verb& verb, const RelayedClient& client, SignOn& signOn)
{
    const auto kind = static_cast<SessionKind>(verb[vb::SignOn::sessType]);
    if (!verb) return;
    if (verb.code() != VB_SignOn || (kind != SessionKind::node && kind != SessionKind::scheduledNode))
        return refuseVerb(sess, verb);
    {
        const Locked locked(sess.mutex);
        sess.agentName = sess.id;
        sess.agentSessNum = client.sessNum;
    }
    sess.agentKeySize = client.keySize;
    takeSignOn(sess, verb, signOn);
    trSetThreadNode(sess.id);
    if (checkRelayed(sess, signOn) == signOnAccepted && smTakePlace(sess)) smRelayedNodeSetup(sess, signOn, client);
}

// ---- The session ---------------------------------------------------------------------------------------------------

// Logs a session that was cancelled or timed out before its sign-on.
static void endUnsigned(SmSession& sess)
{
    const TermReason reason = sess.termReason;
    if (reason == TermReason::commTimeout || reason == TermReason::cancelled) smEndMessage(sess);
}

static void answerQueryConfig(SmSession& sess)
{
    if (sendQueryConfigResp(sess) && smFlushVerb(sess)) (void)smRecvVerb(sess); // the proxy's sign-off
}

static void runIdentified(SmSession& sess)
{
    if (!smSendIdentifyResp(sess)) return;
    const Verb verb = smRecvVerb(sess);
    if (!verb) return endUnsigned(sess);
    if (verbIsSignOff(verb.code()) || smRunConversation(sess, verb)) return;
    if (verb.code() == VB_QueryConfig) return answerQueryConfig(sess);
    if (verb.code() == VB_SignOn) return signOnPeer(sess, verb);
    refuseVerb(sess, verb);
}

static bool begin(SmSession& sess)
{
    sess.state = SessState::recvWait;
    const bool hasBegun = sess.connection->begin(sess.sessNum);
    sess.state = SessState::start;
    return hasBegun;
}

static void runSession(SmSession& sess)
{
    if (!begin(sess)) return endUnsigned(sess);
    if (sess.methodName.starts_with("HTTP")) return (void)smRunConversation(sess, {});
    sess.inTxn = true; // a peer that falls silent while it signs on is not idle
    const Verb first = smRecvVerb(sess);
    if (!first) return endUnsigned(sess);
    if (smRunConversation(sess, first)) return;
    if (first.code() == VB_Identify && first.bytes().size() == shortVerbHeader) return runIdentified(sess);
    refuseVerb(sess, first);
}

static void runSafely(SmSession& sess, const SessionGreeting& greet)
{
    try {
        if (greet && !greet(sess)) return endUnsigned(sess);
        return runSession(sess);
    } catch (const LogicError&) { // has been reported
        smAbortSession(sess, TermReason::internal);
    } catch (const std::bad_alloc&) {
        smAbortSession(sess, TermReason::memory);
    } catch (const std::exception& error) {
        outDiagf(HERE, "Session %u ended by an exception: %s.~", sess.sessNum, error.what());
        smAbortSession(sess, TermReason::internal);
    }
    smEndMessage(sess);
}

static int execute(const Connection& connection, std::uint32_t node, const SessionGreeting& greet)
{
    constexpr std::size_t longestSignOn = 442;
    const Session sess = smBeginSession(connection);
    if (!sess) return 3;
    sess->longestVerb = longestSignOn;
    sess->isServerInitiated = node != 0;
    sess->nodeId = node; // until the peer says who it is
    {
        const Locked locked(sess->mutex);
        sess->platform = sess->peer.address; // messages show it until the peer says what it is
    }
    runSafely(*sess, greet);
    endSession(*sess);
    trSetThreadNode({});
    return 0;
}

int smExecuteSession(const Connection& connection) { return execute(connection, 0, {}); }

int smCallClient(const Connection& connection, std::uint32_t node, const SessionGreeting& greet)
{
    return execute(connection, node, greet);
}

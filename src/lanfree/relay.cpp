// Passes a client's verbs on to the server, and the server's answers back to the client. Client and server send in
// turn, and the verbs tell whose turn it is.
#include <map>

#include "accounts/settings.h"
#include "kernel/options.h"
#include "lanfree/agentdata.h"
#include "messages/lanfree.h"
#include "messages/session.h"
#include "node/agent.h"
#include "node/mediamount.h"
#include "node/nodesession.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"
#include "session/smmonitor.h"
#include "session/smview.h"
#include "session/verbs/smcipher.h"

// ---- Verbs that end an answer --------------------------------------------------------------------------------------

namespace
{
struct AnswerEnd { // the verb that ends the server's answer; `other` can come in place of `usual`
    VerbCode usual{}, other{};
    bool endsWork = false; // the verb also ends the work that the client has begun
    explicit operator bool() const { return usual != VerbCode{}; } // false: the server does not answer
    bool isIt(VerbCode code) const { return code != VerbCode{} && (code == usual || code == other); }
};
} // namespace

static AnswerEnd endOfAnswer(const SmSession& client, const Verb& verb)
{
    static constexpr AnswerEnd txnEnd{VB_EndTxn, VB_EndTxnEnhanced, true};
    switch (verb.code()) {
    case VB_EndTxn:
    case VB_EndTxnEnhanced:
        return txnEnd;
    case VB_Confirm:
        return {VB_ConfirmResp};
    case VB_ObjectNoQueryRestore:
        if (client.funcMap.has(sendsSeveralSetRequests) && !verb[vb::ObjectNoQueryRestore::last]) return {};
        return {VB_EndObjectNoQueryRestore, {}, true};
    default:
        break;
    }
    const NodeVerb* const row = nodeFindVerb(verb.code());
    if (!row) return {};
    if (row->rule == NodeRule::query) return txnEnd;
    return row->rule == NodeRule::restore ? AnswerEnd{VB_EndNoQueryRestore, {}, true} : AnswerEnd{row->answer};
}

static bool isOfAgents(VerbCode code) { return code >= VB_LFAgentOp && code <= VB_LFPing; }

// ---- The relay -----------------------------------------------------------------------------------------------------

namespace
{
class Relay
{
public:
    explicit Relay(SmStgAgentCtl& ctl) : ctl(ctl), client(ctl.client) {}
    void run();

private:
    // The routines that pass verbs or data on return false when the session has ended early.
    bool doAgentSession();
    bool pass(Verb verb);
    bool doServerResp(const AnswerEnd& end);
    bool askClient();
    bool doStoreData();
    bool drop();
    bool moveData(const Verb& order);
    bool toServer(const Verb& verb);
    bool toClient(const Verb& verb);
    Verb fromClient();
    Verb fromServer();
    bool refuse(const AnswerEnd& end);
    void endWork();
    void reportAbortReason(const Verb& end);
    void handlePNOpResp(const Verb& verb);
    bool asksClient(const Verb& verb) const;
    bool passAuthResult(const Verb& verb);
    Verb checkEnd(const Verb& verb, VerbBuilder& abort);
    Verb wrapToken(const Verb& verb, VerbBuilder& signOn);

    SmStgAgentCtl& ctl;
    SmSession& client;
    bool isServerLost = false;
    bool hasToken = false;             // the administrator signs on with a token
    bool getsMountNotesOnly = false;   // the client does not answer verbs about mounts
    CrcMode ownCrcMode = CrcMode::off; // the client's mode for its own node, while it works for another node
};
} // namespace

// Receives the client's next verb. Verbs that only storage agents send end the session, since the server would trust
// them.
Verb Relay::fromClient()
{
    const Verb verb = smRecvVerb(client);
    if (verb && isOfAgents(verb.code())) {
        smOutOfSequence(client, verb);
        return {};
    }
    if (!verb || !smTakeCrcFailure(client) || ctl.txnAbortRc) return verb;
    outMsgf(SM_BADCRC, client.id, client.sessNum);
    ctl.txnAbortRc = nodeCrcFailed;
    return verb;
}

Verb Relay::fromServer()
{
    const Verb verb = smRecvVerb(ctl.proxy());
    isServerLost = !verb;
    return verb;
}

bool Relay::toServer(const Verb& verb)
{
    ctl.lastWordNs = clockMonotonicNs();
    isServerLost = !smSendVerb(ctl.proxy(), verb.bytes());
    return !isServerLost;
}

bool Relay::toClient(const Verb& verb)
{
    return verb.code() == VB_AuthResultEx ? passAuthResult(verb) : smSendVerb(client, verb.bytes());
}

// Deciphers a verb's data and enciphers it with another key. Empty: this has failed.
static std::vector<std::byte> rewrap(const SecretKey& from, const SecretKey& to, std::span<const std::byte> data)
{
    std::vector<std::byte> clear(data.begin(), data.end()), wrapped;
    const bool isClear = from.size() == 0 || smDecrypt(from, data, clear);
    if (isClear && to.size() == 0) return clear;
    const bool isDone = isClear && smEncrypt(to, clear, wrapped);
    wipeMemory(clear);
    return isDone ? wrapped : std::vector<std::byte>();
}

bool Relay::passAuthResult(const Verb& verb)
{
    using namespace vb::AuthResultEx;
    VerbBuilder result(VB_AuthResultEx);
    result.set(nodeResult, verb[nodeResult]).set(userResult, verb[userResult]);
    result.set(nodeDate, verb[nodeDate]).set(userDate, verb[userDate]);
    if (client.key.size()) result.set(sessionKey, rewrap(ctl.proxy().key, client.key, verb[sessionKey]));
    return smSendVerb(client, result);
}

// Notes for which node the client works from now on.
void Relay::handlePNOpResp(const Verb& verb)
{
    using namespace vb::PNOpResp;
    if (verb[rc] != 0) return;
    const bool begins = verb[opType] == static_cast<std::uint8_t>(ProxyOp::begin);
    if (begins) ownCrcMode = client.crcMode;
    client.crcMode = begins ? static_cast<CrcMode>(verb[crcProtocol]) : ownCrcMode;
    const Locked lock(client.mutex);
    if (begins)
        client.signedOnAs = std::exchange(client.id, std::string(verb[node]));
    else if (!client.signedOnAs.empty())
        client.id = std::exchange(client.signedOnAs, {});
}

void Relay::endWork()
{
    client.inTxn = false;
    ctl.store.reset();
    ctl.retrieve.reset();
}

// Tells the client the agent's reason, if the server has undone the transaction at the agent's request.
void Relay::reportAbortReason(const Verb& verb)
{
    constexpr std::byte undone{2};
    const int reason = std::exchange(ctl.txnAbortRc, 0);
    if (!reason) return;
    const std::span<std::byte> bytes = verb.bytes();
    bytes[vb::EndTxn::vote.offset] = undone;
    if (verb.code() == VB_EndTxn)
        bytes[vb::EndTxn::reason.offset] = static_cast<std::byte>(reason);
    else
        putBe16(&bytes[vb::EndTxnEnhanced::reason.offset], static_cast<std::uint16_t>(reason));
}

// Whether the client must reply to this verb before the server continues its answer.
bool Relay::asksClient(const Verb& verb) const
{
    switch (verb.code()) {
    case VB_MediaMount:
        return !getsMountNotesOnly;
    case VB_Confirm:
    case VB_EndTxn: // ends a group of restored objects
    case VB_SignOnAuth:
    case VB_SignOnAuthEx:
        return true;
    case VB_SignAsAdminResp:
        return !hasToken && verb[vb::SignAsAdminResp::result] == signOnAccepted && verb[vb::SignAsAdminResp::authOn];
    default:
        return false;
    }
}

// Passes the client's reply to the server.
bool Relay::askClient()
{
    for (;;) {
        const Verb answer = fromClient();
        if (!answer) return false;
        const VerbCode code = answer.code();
        if (code == VB_MediaMountResp) getsMountNotesOnly = !nodeAnswersNextMount(answer);
        if (!toServer(answer) || verbIsSignOff(code)) return false;
        if (code != VB_EventLog) return true;
    }
}

bool Relay::doServerResp(const AnswerEnd& end)
{
    for (;;) {
        const Verb verb = fromServer();
        if (!verb) return false;
        if (isOfAgents(verb.code())) {
            if (!moveData(verb)) return false;
            continue;
        }
        const bool isEnd = end.isIt(verb.code()), asks = !isEnd && asksClient(verb);
        if (isEnd && end.endsWork) endWork();
        if (isEnd && end.isIt(VB_EndTxn)) reportAbortReason(verb);
        if (!toClient(verb)) return false;
        if (verb.code() == VB_PNOpResp) handlePNOpResp(verb);
        if (isEnd) return smFlushVerb(client);
        if (asks && !askClient()) return false;
        if (verb.code() == VB_MediaMount && !smFlushVerb(client)) return false; // the next verb may come much later
    }
}

// ---- Data that does not travel to the server -----------------------------------------------------------------------

// Carries out what the server orders the agent to do with the client's data.
bool Relay::moveData(const Verb& order)
{
    constexpr std::uint16_t closes = 4;
    const auto action = static_cast<AgentMedia>(order[vb::LFStoreMgr::action]);
    const bool isRead = order.code() == VB_LFStoreMgr;
    if (isRead && !ctl.retrieve) ctl.retrieve = std::make_unique<AgentRetrieve>(ctl);
    if (isRead && action == AgentMedia::useVolume && ctl.retrieve->noteVolume(order)) return true;
    if (isRead && action == AgentMedia::sendData) return ctl.retrieve->sendData(order);
    if (order.code() == VB_LFAgentOp && order[vb::LFAgentOp::storeAction] == closes && ctl.store)
        return ctl.store->close();
    outMsgf(DBCLIENT_UNEXPECTED_VERB, order.code());
    isServerLost = true;
    return false;
}

bool Relay::drop() { return smBeginDataRecv(client) == 0 && smAbsorbData(client) == 0; }

bool Relay::doStoreData()
{
    enum : std::uint16_t { agentStores = 1, serverStores = 2, nobodyStores = 3, closes = 4 }; // fixed: sent
    using namespace vb::LFAgentOp;
    for (;;) {
        const Verb decision = fromServer();
        if (!decision) return false;
        const bool isDecision = decision.code() == VB_LFAgentOp && decision[storeAction] != closes;
        if (!isDecision) {
            if (!moveData(decision)) return false;
            continue;
        }
        if (decision[operation] == serverStores && decision[rc]) ctl.store.reset(); // gives up its drive
        if (decision[operation] == serverStores) return true;
        if (decision[operation] != agentStores) return drop();
        if (!ctl.store) ctl.store = std::make_unique<AgentStore>(ctl);
        return ctl.store->createBitfile(decision);
    }
}

// Answers the client in place of the server, which must not get this request.
bool Relay::refuse(const AnswerEnd& end)
{
    const bool isFromSet = end.isIt(VB_EndObjectNoQueryRestore);
    const auto reason = static_cast<std::uint8_t>(std::exchange(ctl.txnAbortRc, 0));
    VerbBuilder answer(end.usual);
    answer.set(isFromSet ? vb::EndObjectNoQueryRestore::result : vb::EndNoQueryRestore::result, reason);
    return smSendVerb(client, answer) && smFlushVerb(client);
}

// Checks a verb whose answer ends with EndTxn. If data of the transaction was damaged on its way, the server gets an
// abort in place of the verb.
Verb Relay::checkEnd(const Verb& verb, VerbBuilder& abort)
{
    constexpr std::uint8_t undo = 2;
    const bool isTxnEnd = verb.code() == VB_EndTxn || verb.code() == VB_EndTxnEnhanced;
    if (isTxnEnd && ctl.store) ctl.store->endTxn();
    if (isTxnEnd && verb[vb::EndTxn::vote] == undo) ctl.txnAbortRc = 0;
    if (!ctl.txnAbortRc) return verb;
    if (!isTxnEnd) return Verb(abort.set(vb::EndTxn::vote, undo).finish());
    verb.bytes()[vb::EndTxn::vote.offset] = std::byte{undo};
    return verb;
}

Verb Relay::wrapToken(const Verb& verb, VerbBuilder& signOn)
{
    using namespace vb::SignAsAdmin;
    hasToken = verb.code() == VB_SignAsAdmin && !verb[adminToken].empty();
    if (!hasToken) return verb;
    const std::vector<std::byte> token = rewrap(client.key, ctl.proxy().key, verb[adminToken]);
    return Verb(signOn.set(adminName, verb[adminName]).set(adminToken, token).finish());
}

bool Relay::pass(Verb verb)
{
    const AnswerEnd end = endOfAnswer(client, verb);
    const NodeVerb* const row = nodeFindVerb(verb.code());
    const bool isRestore = row && row->rule == NodeRule::restore;
    const bool begins = verb.code() == VB_BeginTxn || verb.code() == VB_BeginTxnEnhanced;
    if (isRestore && ctl.txnAbortRc) return !end || refuse(end);
    if (isRestore || begins) client.inTxn = true;

    VerbBuilder abort(VB_EndTxn), signOn(VB_SignAsAdmin); // sent in place of the client's verb
    if (end.isIt(VB_EndTxn)) verb = checkEnd(verb, abort);
    verb = wrapToken(verb, signOn);
    const bool hasData = nodeAwaitsAgentOp(verb);
    if (!toServer(verb)) return false;
    if (hasData) return doStoreData();
    if (begins) return smFlushVerb(ctl.proxy()); // the server dates the client's objects by this verb's arrival
    return !end || doServerResp(end);
}

bool Relay::doAgentSession()
{
    for (;;) {
        const Verb verb = fromClient();
        if (!verb) return false;
        const bool isLast = verbIsSignOff(verb.code());
        if (!pass(verb)) return false;
        if (isLast) return true;
    }
}

void Relay::run()
{
    if (doAgentSession() || smHasEnded(client)) return;
    if (!isServerLost && !ctl.server->isLost && !smHasEnded(ctl.proxy())) return; // the client has left
    outMsgf(AGENT_CLIENT_CUT_OFF, client.sessNum, client.id, options.agentServerName.get());
    smAbortSession(client, TermReason::severed);
}

// ---- The server waits ----------------------------------------------------------------------------------------------

static thread_local SmStgAgentCtl* served = nullptr; // the client of this thread

// How long the server may hear nothing before it gets a ping.
static std::uint64_t pingAfterNs()
{
    const std::int64_t minutes = std::min<std::int64_t>(options.resourceTimeoutMinutes, options.idleTimeoutMinutes);
    return static_cast<std::uint64_t>(std::max<std::int64_t>(1, minutes / 4)) * nsPerMinute;
}

bool lfPing()
{
    constexpr std::uint16_t question = 1, isWrong = 3;
    if (!served) return true;
    const std::uint64_t nowNs = clockMonotonicNs();
    if (nowNs - served->lastWordNs < pingAfterNs()) return true;
    served->lastWordNs = nowNs;
    VerbBuilder ping(VB_LFPing);
    ping.set(vb::LFPing::version, question);
    const Verb answer = served->server->send(ping) ? served->server->receive(VB_LFPing) : Verb();
    return answer && answer[vb::LFPing::version] != isWrong;
}

// ---- The session on the server -------------------------------------------------------------------------------------

static PkMutex mutex{"relayed sessions"};
static std::map<std::uint32_t, Session> proxies GUARDED_BY(mutex); // by the number of the client's session

// Ends the client's session on the server.
static void endProxy(SmSession& client)
{
    Session proxy;
    {
        const Locked lock(mutex);
        if (const auto at = proxies.find(client.sessNum); at != proxies.end()) proxy = at->second;
    }
    if (proxy) smAbortSession(*proxy, TermReason::cancelled);
}

// Ends the sessions of clients whose server session has ended.
static void endLostClients()
{
    std::vector<std::uint32_t> lost;
    {
        const Locked lock(mutex);
        for (const auto& [number, proxy] : proxies)
            if (!proxy->connection->hasPeer()) lost.push_back(number);
    }
    for (const std::uint32_t number : lost)
        if (const Session client = smFindSession(number); client && !smHasEnded(*client)) {
            outMsgf(AGENT_CLIENT_CUT_OFF, number, smGetWho(*client).name, options.agentServerName.get());
            smAbortSession(*client, TermReason::severed);
        }
}

SmStgAgentCtl::SmStgAgentCtl(SmSession& client) : client(client) {}

Verb SmStgAgentCtl::ask(VerbBuilder& question, AgentMedia expected)
{
    if (!server->send(question)) return {};
    const Verb answer = server->receive(VB_LFStoreMgr);
    const bool isGood = answer && answer[vb::LFStoreMgr::action] == static_cast<std::uint16_t>(expected);
    if (answer && !isGood) outMsgf(DBCLIENT_PROTOCOL_FAILURE, server->request.server);
    return isGood ? answer : Verb();
}

// Ends the server session without a sign-off: the server got the client's, or must see that the client sent none.
SmStgAgentCtl::~SmStgAgentCtl()
{
    served = nullptr;
    if (!server) return;
    server->isLost = true;
    const Locked lock(mutex);
    proxies.erase(client.sessNum);
}

// ---- Signing on at the server --------------------------------------------------------------------------------------

static std::uint8_t keyTypeOf(const SmSession& client)
{
    enum : std::uint8_t { none = 0, des = 1, aes = 2 }; // fixed: sent
    return client.key.size() == aesKeySize ? aes : client.key.size() ? des : none;
}

static bool signOnByAgent(SmStgAgentCtl& ctl)
{
    constexpr std::uint8_t ascii = 21;
    const SmSession& client = ctl.client;
    VerbBuilder verb(VB_SignOnByStgAgent);
    using namespace vb::SignOnByStgAgent;
    verb.set(version, protocolGeneration.version)
        .set(release, protocolGeneration.release)
        .set(level, protocolGeneration.level)
        .set(sublevel, protocolGeneration.sublevel)
        .set(osLevel, "LANFREE")
        .set(node, client.id)
        .set(sessNum, client.sessNum)
        .set(charset, ascii)
        .set(userId, client.userId.empty() ? client.id : client.userId)
        .set(isAdmin, !client.userId.empty())
        .set(encKeyType, keyTypeOf(client));
    return ctl.server->send(verb) && smSendVerb(ctl.proxy(), ctl.client.signOnVerb) && smFlushVerb(ctl.proxy());
}

static bool setupProxySession(SmStgAgentCtl& ctl)
{
    const std::string name = options.agentServerName.get();
    if (smServOpenSession({.server = name, .mode = OpenMode::agentProxy}, ctl.server) != servOk) return false;
    SmSession& proxy = ctl.proxy();
    proxy.funcMap = ctl.client.funcMap;
    {
        const Locked lock(proxy.mutex);
        proxy.agentName = admGetServerName();
    }
    {
        const Locked lock(mutex);
        proxies[ctl.client.sessNum] = ctl.server->sess;
    }
    return signOnByAgent(ctl) && !smHasEnded(ctl.client);
}

void lfStgAgentSession(SmSession& sess, SignOn& signOn)
{
    const PvrKeep keep(signOn.node.keepsMountPoint);
    SmStgAgentCtl ctl(sess);
    served = &ctl;
    if (setupProxySession(ctl)) return Relay(ctl).run();
    if (smHasEnded(sess)) return;
    outMsgf(AGENT_CLIENT_CUT_OFF, sess.sessNum, sess.id, options.agentServerName.get());
    smAbortSession(sess, TermReason::severed);
}

// ---- The start -----------------------------------------------------------------------------------------------------

static const bool isWatching = (smAtAbort(endProxy), smAtMonitorPass(endLostClients), true);

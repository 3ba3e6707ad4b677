#include "session/signon/adminrelay.h"

#include <map>

#include "kernel/options.h"
#include "lanfree/smattrs.h" // the server tells the session's key
#include "messages/session.h"
#include "session/signon/outbound_private.h"
#include "session/signon/smauth.h"
#include "session/signon/smsignon.h"
#include "session/smstranger.h"
#include "session/verbs/verbs.h"

// ---- Sessions that stay --------------------------------------------------------------------------------------------

static pkMutex mutex{"&SMV->adminRelays"};
static std::map<std::uint32_t, std::shared_ptr<SmServSess>> relays GUARDED_BY(mutex); // by the session here

std::shared_ptr<SmServSess> smSessionAtServer(std::uint32_t client)
{
    const Locked locked(mutex);
    const auto relay = relays.find(client);
    return relay == relays.end() ? nullptr : relay->second;
}

static void endRelay(SESSDESC& client)
{
    std::shared_ptr<SmServSess> ended; // signs off when the mutex is free
    const Locked locked(mutex);
    const auto relay = relays.find(client.sessNum);
    if (relay == relays.end()) return;
    ended = std::move(relay->second);
    relays.erase(relay);
}

static const bool isWatching = (smAtSessionEnd(endRelay), true);

// ---- The proof -----------------------------------------------------------------------------------------------------

static Verb pass(SESSDESC& from, SESSDESC& to)
{
    const Verb verb = SmRecvVerb(from);
    return verb && SmSendVerb(to, verb.bytes()) == 0 ? verb : Verb();
}

static int refuse(SESSDESC& client, Message<Int, Text, Text> reason)
{
    smTellRefusal(client, reason);
    (void)smSendAuthResult(client, AuthVerdict::refused);
    return authFailed;
}

// The server can end the exchange with its verdict at once.
static bool passProof(SESSDESC& client, SESSDESC& server)
{
    if (!pass(client, server)) return false;
    const Verb answer = pass(server, client);
    if (answer.code() == VB_AuthResult) smTellRefusal(client, SESS_REFU_BADPASSW_ADMIN);
    return answer.code() == VB_SignOnAuth && pass(client, server);
}

int smProveAtServer(SESSDESC& client)
{
    bool mustProve = false;
    if (!client.funcMap.has(canAes)) return refuse(client, SESS_REFU_DLCLIENT);
    const auto server = std::make_shared<SmServSess>(
        ServOpen{.server = options.agentServerName.get(), .mode = OpenMode::routedCommand, .connectAs = client.id});
    if (smBeginSignOn(*server, mustProve)) return refuse(client, SESS_REFU_SERVER_AWAY);
    if (mustProve && !passProof(client, *server->sess)) return authFailed;
    const Verb verdict = server->receive(VB_AuthResult);
    if (verdict[vb::AuthResult::result] != static_cast<std::uint8_t>(AuthVerdict::accepted))
        return refuse(client, SESS_REFU_BADPASSW_ADMIN);
    if (mustProve && !smAskSessionKey(client.id, client.key)) return refuse(client, SESS_REFU_SERVER_AWAY);
    server->sess->key = client.key;
    const Locked locked(mutex);
    relays[client.sessNum] = server;
    return authOk;
}

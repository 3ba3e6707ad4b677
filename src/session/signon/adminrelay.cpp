#include "session/signon/adminrelay.h"

#include <cstring>
#include <map>

#include "accounts/agentserver.h"
#include "accounts/settings.h"
#include "command/rc.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "output/stream.h"
#include "session/signon/outbound_private.h"
#include "session/signon/smauth.h"
#include "session/signon/smguess.h"
#include "session/signon/smkind_private.h"
#include "session/signon/smsignon.h"
#include "session/verbs/verbs.h"

// ---- Sessions that stay --------------------------------------------------------------------------------------------

static PkMutex mutex{"relayed administrators"};
static std::map<std::uint32_t, std::shared_ptr<SmServSess>> relays GUARDED_BY(mutex); // by the administrator's session

std::shared_ptr<SmServSess> smSessionAtServer(std::uint32_t client)
{
    const Locked locked(mutex);
    const auto relay = relays.find(client);
    return relay == relays.end() ? nullptr : relay->second;
}

static void endRelay(SmSession& client)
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

static Verb pass(const Verb& verb, SmSession& to) { return verb && smSendVerb(to, verb.bytes()) ? verb : Verb(); }

static int refuse(SmSession& client, Message<Int, Text, Text> reason)
{
    smTellRefusal(client, reason);
    (void)smSendAuthResult(client, AuthVerdict::refused);
    return authFailed;
}

static bool passProof(const Verb& first, SmSession& client, SmSession& server)
{
    if (!pass(first, server)) return false;
    const Verb answer = pass(smRecvVerb(server), client);
    if (answer.code() == VB_AuthResult) smTellRefusal(client, SESS_REFU_BADPASSW_ADMIN);
    return answer.code() == VB_SignOnAuth && pass(smRecvVerb(client), server);
}

// Has the administrator prove the password to the server. Guesses of passwords are slowed down here.
static int prove(SmSession& client, SmServSess& server, bool& mustProve)
{
    if (!client.funcMap.has(canAes)) return refuse(client, SESS_REFU_DLCLIENT);
    const Verb first = client.authRequired ? smRecvVerb(client) : Verb();
    const std::optional<SmTurn> turn = first ? smAwaitTurn(client, AdmParty::admin, client.id) : std::nullopt;
    if (first && !turn) return authFailed;
    if (smBeginSignOn(server, mustProve) != servOk) return refuse(client, SESS_REFU_SERVER_AWAY);
    if (mustProve && !passProof(first, client, *server.sess)) return authFailed;
    const Verb verdict = server.receive(VB_AuthResult);
    if (verdict[vb::AuthResult::result] != static_cast<std::uint8_t>(AuthVerdict::accepted))
        return refuse(client, SESS_REFU_BADPASSW_ADMIN);
    if (mustProve) smNoteRight(client, AdmParty::admin, client.id, turn);
    return authOk;
}

// A session in the administrator's name. `owner` names this agent, so that no other agent gets the session's key.
static ServOpen sessionAsAdministrator(const SmSession& client)
{
    return {.server = options.agentServerName.get(),
            .mode = OpenMode::routedCommand,
            .connectAs = client.id,
            .owner = std::to_string(client.sessNum) + " via " + admGetServerName()};
}

int smProveAtServer(SmSession& client)
{
    bool mustProve = false;
    const auto server = std::make_shared<SmServSess>(sessionAsAdministrator(client));
    if (const int rc = prove(client, *server, mustProve)) return rc;
    AdmRemote* const accounts = admRemote();
    if (mustProve && (!accounts || accounts->sessionKey(client.id, server->request.owner, client.key) != admOk))
        return refuse(client, SESS_REFU_SERVER_AWAY);
    server->sess->key = client.key;
    const Locked locked(mutex);
    relays[client.sessNum] = server;
    return authOk;
}

// ---- Before the agent can work -------------------------------------------------------------------------------------

// The output of a command that has failed with this text.
static std::vector<std::byte> asOutput(std::string_view text)
{
    std::vector<std::byte> output(3 + text.size() + 7);
    const std::span<std::byte> end = std::span(output).last(7);
    output[0] = static_cast<std::byte>(RecordKind::text);
    putBe16(&output[1], static_cast<std::uint16_t>(text.size()));
    std::memcpy(&output[3], text.data(), text.size());
    end[0] = static_cast<std::byte>(RecordKind::end);
    putBe16(&end[1], RC_ERROR);
    return output;
}

void smAnswerAgentNotReady(SmSession& client, const std::string& reason)
{
    bool mustProve = false;
    SmServSess server(sessionAsAdministrator(client));
    client.authRequired = true;
    if (!smSendSignOnResp(client, signOnAccepted) || prove(client, server, mustProve) != authOk ||
        !smSendAuthResult(client, AuthVerdict::accepted))
        return;
    smNoteSignedOn(client);
    VerbBuilder answer(VB_AdmCmdResp);
    answer.set(vb::AdmCmdResp::output, asOutput(reason));
    while (smRecvVerb(client).code() == VB_AdmCmd && smSendVerb(client, answer)) {
    }
}

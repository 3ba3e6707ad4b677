/*
 * Ties kinds of sessions to the routines that sign a peer on, and carries a signed-on session over
 * to the routine that serves it. The sign-on half is a constant table searched by kind; the
 * service half is smRunSession, which sets the session's state and then looks up
 * smSessionRoutines. Client places are checked or counted by type before a session runs.
 * Conversations without the usual sign-on take a separate path: smRunConversation picks the
 * routine by the first verb from a second, writable table, whose empty entries must be filled
 * through smRegisterConversation before they can be served.
 */
#include <algorithm>

#include "messages/session.h"
#include "output/instrument.h"
#include "output/outmsg.h"
#include "session/signon/smkind_private.h"
#include "session/sm_private.h"
#include "session/smplaces.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbs.h"

static constexpr unsigned partner = saysMore | usesAnyPort;

static constexpr SessionKindRow kinds[] = {
    // kind, client type, sign-on, traits, purpose
    {SessionKind::openRegistration, ClientType::none, smOpenRegistration, usesAnyPort},
    {SessionKind::nodePassword, ClientType::none, smNodePasswordSetup, usesAnyPort},
    {SessionKind::node, ClientType::node, handleNodeSession, usesAnyPort},
    {SessionKind::scheduledNode, ClientType::node, handleNodeSession, usesAnyPort},
    {SessionKind::remoteConsole, ClientType::admin, smAdminSetup, 0},
    {SessionKind::admin, ClientType::admin, smAdminSetup, 0},
    {SessionKind::adminPassword, ClientType::admin, smAdminSetup, 0},
    {SessionKind::exportImport, ClientType::admin, smAdminSetup, 0},
    {SessionKind::mountConsole, ClientType::admin, smAdminSetup, 0},
    {SessionKind::serverNode, ClientType::serverNode, smServerNodeSetup, 0, HD_SERVER_REG},
    {SessionKind::eventServer, ClientType::server, smServerSetup, partner, HD_EVENT_LOG},
    {SessionKind::configManager, ClientType::server, smServerSetup, saysMore | comparesKeys, HD_CONFIG_MGMT},
    {SessionKind::serverRegistration, ClientType::server, smServerRegistration, 0, HD_SERVER_REG},
    {SessionKind::snmpAdmin, ClientType::admin, smAdminSetup, 0},
    {SessionKind::libraryClient, ClientType::server, smServerSetup, partner | comparesKeys | isEssential, HD_LIBSHARE},
    {SessionKind::serverExport, ClientType::admin, smAdminSetup, 0},
    {SessionKind::agentDatabase, ClientType::server, doDbServer, partner | comparesKeys, HD_DBCLIENT},
    {SessionKind::agentNode, ClientType::server, doDbServer, usesAnyPort | comparesKeys, HD_DBCLIENT},
    {SessionKind::agentProxy, ClientType::server, doDbServer, partner | comparesKeys, HD_DBCLIENT},
};

const SessionKindRow* smFindKind(SessionKind kind)
{
    // A kind without a row gives null, so callers must test the result. The pointer leads into the
    // constant table and stays valid.
    const auto* const row = std::find_if(std::begin(kinds), std::end(kinds),
                                         [kind](const SessionKindRow& other) { return other.kind == kind; });
    return row == std::end(kinds) ? nullptr : row;
}

bool smIsAdminKind(SessionKind kind)
{
    const SessionKindRow* const row = smFindKind(kind);
    return row && row->clientType == ClientType::admin;
}

// ---- Running sessions ----------------------------------------------------------------------------------------------

std::atomic<bool (*)(SmSession& sess)> smServeEarly{nullptr};

void smNoteSignedOn(SmSession& sess)
{
    sess.isSignedOn = true;
    // A session of open registration does not get here through smRunSession, so it keeps the limit
    // that it had before.
    sess.longestVerb = longVerbLimit;
    instrSetThreadDetail("Session ID " + std::to_string(sess.sessNum) + ' ' + sess.id + " (" + sess.platform + ')');
    smNoteAuthenticated();
}

void smRunSession(SmSession& sess, SignOn& signOn)
{
    sess.inTxn = false;
    sess.state = SessState::run;
    if (sess.kind != SessionKind::openRegistration) smNoteSignedOn(sess); // a new node has proved nothing
    // ClientSignOn clears the user ID unless the administrator's password was proved, so for its
    // sessions this message names a proven administrator. An administrator with the node's own
    // name is not reported.
    if (sess.kind == SessionKind::node && !sess.userId.empty() && sess.userId != sess.id)
        smTell(SESS_ADMIN_AS_NODE, sess.sessNum, sess.userId, sess.id);
    if (const SessionRoutine routine = smSessionRoutines[sess.kind]) return routine(sess, signOn);
    outMsgf(SESS_NOT_SERVED_YET, static_cast<int>(sess.sessNum), sess.id, sess.platform, static_cast<int>(sess.kind));
}

static bool tellPlace(const SmSession& sess, bool isThere)
{
    if (isThere) return true;
    smTell(SESS_REFU_MAXSESS, sess.sessNum, sess.id, sess.platform, smMostClients());
    return false;
}

bool smFindPlace(const SmSession& sess)
{
    // Only the type node is limited. For other types the || stops early, so they pass even when no
    // place is free.
    return tellPlace(sess, sess.clientType != ClientType::node || smHasRoomForClient());
}

bool smTakePlace(SmSession& sess)
{
    // The order of the operands matters: a session of another type must not reach
    // smCountClientSession, or it would use up a client's place.
    return tellPlace(sess, sess.clientType != ClientType::node || smCountClientSession(sess));
}

// ---- Conversations without the usual sign-on -----------------------------------------------------------------------

namespace
{
struct Conversation {
    std::uint32_t firstVerb;
    ConversationRoutine routine;
};
} // namespace
// Entries with a null routine are known verbs that nobody serves yet; smRunConversation returns
// false for them until a routine is registered.
static Conversation conversations[] = {
    {httpRequest, nullptr}, {VB_WebConsoleOpen, nullptr}, {VB_SignOn1, smTolvSession}, {VB_ProxyClient, smProxySetup}};

static Conversation* findConversation(std::uint32_t firstVerb)
{
    for (Conversation& conversation : conversations)
        if (conversation.firstVerb == firstVerb) return &conversation;
    return nullptr;
}

void smRegisterConversation(std::uint32_t firstVerb, ConversationRoutine routine)
{
    // Fills or replaces an existing entry. A verb that is not in the table is ignored, so a new
    // conversation needs an entry there first.
    if (Conversation* const conversation = findConversation(firstVerb)) conversation->routine = routine;
}

bool smRunConversation(SmSession& sess, const Verb& first)
{
    // An empty `first` stands for a web browser's request and is looked up as httpRequest, which
    // is 0.
    const Conversation* const conversation = findConversation(first ? std::uint32_t{first.code()} : httpRequest);
    if (!conversation || !conversation->routine) return false;
    // A verb with code 0 would find the entry of httpRequest too, and must not start a browser's
    // conversation.
    if (first && conversation->firstVerb == httpRequest) return false; // httpRequest is not the code of a verb
    // A refused conversation still returns true: it has been dealt with, and false would mean that
    // no routine is registered.
    if (smRefusesSessions())
        smTell(SESS_REFUSED_STANDALONE);
    else
        conversation->routine(sess, first);
    return true;
}

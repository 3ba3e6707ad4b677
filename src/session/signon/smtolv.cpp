// The sign-on of clients of the former protocol level. They begin with a SignOn1 and send all names in EBCDIC.
#include "accounts/settings.h"
#include "kernel/convert.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind_private.h"
#include "session/signon/smpw.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbs.h"

namespace
{
// Runs a session of a client at tolvLevel from its first verb to its end message. smTolvSession
// stores the names, lets admit check the client, and has smWithNode open the node and call
// serveNode, which checks the node, answers, authenticates and runs the session. The checks return
// a code, with zero for acceptance, and log the reason themselves in most cases. The answer is
// sent by serveNode once the node is open, and by smTolvSession if things fail earlier.
enum TolvCode : std::uint8_t { // fixed: sent; other refusals have a SignOnCode
    tolvNoRoom = 51,
    tolvExpired = 52,
    tolvDisabled = 56,
    tolvNoRegistration = 57,
    tolvWrongLevel = 58,
};
enum TolvKind : std::uint8_t { tolvNode = 1, tolvRegistration = 2, tolvPassword = 3 };
} // namespace

static constexpr std::uint16_t tolvNames = 1; // no newer client has used the node; fixed: stored

static const char* tolvPlatformName(std::uint8_t code)
{
    static constexpr const char* names[] = {"HW/ZTN", "UVX", "QR/7",  "KA/LEM", "SunOs",
                                            "TrsDos", "VMS", "MacOs", "LFS"};
    constexpr std::uint8_t first = 11;
    return code >= first && code < first + std::size(names) ? names[code - first] : "??";
}

static std::string textOf(std::string_view sent)
{
    // The conversion works in place, so it gets a copy and the received verb stays as it was.
    std::string text(sent);
    cvtEbcdicToAscii(text);
    return text;
}

static bool tolvSendSignOnResp(SmSession& sess, std::uint8_t code)
{
    using namespace vb::SignOnResp1;
    VerbBuilder answer(VB_SignOnResp1);
    // Open registration is answered with a constant 2, in keeping with smTolvSession, which turns
    // registrations away.
    answer.set(authOn, admIsAuthenticationOn() ? 1 : 2).set(openReg, 2).set(charset, 21).set(result, code);
    answer.set(constant8, 365).set(constant10, 31).set(constant12, 2).set(date, localDate());
    answer.set(functionMap, smServerFunctions().bytes());
    return smSendVerb(sess, answer);
}

static std::uint8_t refuse(const SmSession& sess, Message<Int, Text, Text> message, std::uint8_t code)
{
    // Logs only. The code goes back to the caller, so that the sending stays in one place.
    smTellRefusal(sess, message);
    return code;
}

static std::uint8_t refuse(const SmSession& sess, AdmAnswer answer)
{
    const Refusal& refusal = smRefusalFor(answer);
    return refuse(sess, refusal.message, refusal.code);
}

// ---- Admission of the client ---------------------------------------------------------------------------------------

static std::uint8_t admit(const SmSession& sess, const Verb& verb)
{
    using namespace vb::SignOn1;
    constexpr std::uint8_t administrator = 1;
    if (verb[clientType] == administrator || verb[clientLevel] < tolvLevel)
        return refuse(sess, SESS_REFU_DLCLIENT, tolvWrongLevel);
    if (verb[clientLevel] > tolvLevel) return refuse(sess, SESS_REFU_DLSERVER, tolvWrongLevel);
    std::uint16_t names = 0;
    // An unknown node is not refused at this point; the node is opened later, by smWithNode.
    if (const AdmAnswer answer = getNodeConv(sess.id, names); answer && answer != admNoNode)
        return refuse(sess, answer);
    // A value above 1 means that a newer client has used the node, and this client is then kept
    // out.
    if (names > tolvNames) return refuse(sess, SESS_REFU_DLCLIENTW, tolvWrongLevel);
    // Unlike the other refusals, this one logs nothing here.
    if (!smFindPlace(sess)) return tolvNoRoom;
    if (!(pkGetSessionsEnabled() & clientSessions)) return refuse(sess, SESS_REFU_DISABLED, tolvDisabled);
    return signOnAccepted;
}

static std::uint8_t admitToNode(const SmSession& sess, const NodeOpen& node)
{
    if (node.type != NodeType::client) return refuse(sess, SESS_VVOL_INVALID_NODE_TYPE, signOnUnknown);
    if (node.hasSubfiles || node.validateProtocol) return refuse(sess, SESS_REFU_DLCLIENT, tolvWrongLevel);
    if (node.sessionsByServerOnly) return refuse(sess, SESS_REFU_NO_SESSINIT, tolvDisabled);
    // A connection that cannot tell its port counts as being on the client port.
    if (!sess.connection->onClientPort().value_or(true))
        return refuse(sess, SESS_REFU_CLIENT_ON_ADMIN_THREAD, tolvDisabled);
    // An expired password does not stop a password session, which is the client's way to replace
    // it.
    if (node.passwordExpired && sess.kind == SessionKind::node) return refuse(sess, SESS_REFU_EXPPASSW, tolvExpired);
    return signOnAccepted;
}

// ---- The sign-on ---------------------------------------------------------------------------------------------------

static void serveNode(SmSession& sess, SignOn& signOn)
{
    const std::uint8_t code = admitToNode(sess, signOn.node);
    // The answer is sent for a refusal too. The password exchange starts only after an acceptance
    // has gone out.
    if (!tolvSendSignOnResp(sess, code) || code) return;
    const int proof = smAuthenticate(sess, sess.id, ClientType::node, signOn.password, AuthText::ebcdic);
    const bool isRight = smAdmitNode(sess, signOn, proof, tolvNames);
    // smAdmitNode still receives the password inside signOn, so it is wiped after that call, but
    // before any of the returns below.
    smForget(signOn.password);
    if (!isRight || !smSendAuthResult(sess, AuthVerdict::accepted, signOn.node.lastAccess)) return;
    if (sess.kind == SessionKind::node) return smRunSession(sess, signOn);
    smNoteSignedOn(sess);
    (void)tolvPasswordExchange(sess);
}

static void takeNames(SmSession& sess, const Verb& verb)
{
    using namespace vb::SignOn1;
    const Locked lock(sess.mutex);
    // Any type other than 3 becomes a plain node session, even a registration. smTolvSession
    // therefore checks the raw value itself.
    sess.kind = verb[sessType] == tolvPassword ? SessionKind::nodePassword : SessionKind::node;
    sess.clientType = ClientType::node;
    sess.platform = tolvPlatformName(verb[platformCode]);
    // The name must be converted before it is put into upper case, since strUpper would otherwise
    // work on EBCDIC bytes.
    sess.id = strUpper(textOf(verb[id]));
    sess.owner = textOf(verb[owner]);
}

void smTolvSession(SmSession& sess, const Verb& verb)
{
    const std::uint8_t kind = verb[vb::SignOn1::sessType];
    // Comes first because the messages and checks below use the session's name and platform.
    takeNames(sess, verb);
    SignOn signOn;
    signOn.protocolLevel = tolvLevel;
    signOn.note.platform = sess.platform;
    smTell(SESS_STARTED_NODE_TOLV, sess.sessNum, sess.id, sess.platform, sess.methodName);
    std::uint8_t code = admit(sess, verb);
    // Tested only if admit found nothing, so the first reason decides the code.
    if (!code && kind != tolvNode && kind != tolvPassword) code = refuse(sess, SESS_REFU_CLOSEDREG, tolvNoRegistration);
    sess.authRequired = admIsAuthenticationOn();
    // An answer from smWithNode becomes a refusal that is sent below. Refusals inside serveNode
    // are answered there and leave the code at 0, so they are not sent twice.
    if (!code)
        if (const AdmAnswer answer = smWithNode(sess, signOn, serveNode)) code = refuse(sess, answer);
    if (code) (void)tolvSendSignOnResp(sess, code);
    // Pushes out what is still buffered, such as a refusal, before the session closes.
    if (!smHasEnded(sess)) (void)smFlushVerb(sess);
    sess.state = SessState::end;
    if (smHasEnded(sess)) return smEndMessage(sess);
    smTell(SESS_ENDED_NODE_TOLV, sess.sessNum, sess.id, sess.platform);
}

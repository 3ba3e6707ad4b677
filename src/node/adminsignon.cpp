// A client signs on as an administrator within its session, to use the administrator's rights over its node.
#include "accounts/admin.h"
#include "accounts/proxy.h"
#include "accounts/settings.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "output/outmsg.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind.h"
#include "session/signon/token.h"
#include "session/verbs/smcipher.h"

static constexpr auto signOnOldToken = static_cast<SignOnCode>(22);

namespace
{
class AdminSignOn
{
public:
    AdminSignOn(NodeSession& session, std::string name) : session(session), sess(session.sess), name(std::move(name)) {}
    ~AdminSignOn()
    {
        smForget(admin.password);
        smForget(owner.password);
    }
    int run(std::span<const std::byte> token);

private:
    SignOnCode lookUp();
    SignOnCode findAuthority();
    SignOnCode checkToken(std::span<const std::byte> enciphered);
    bool isOwnName() const { return sess.funcMap.has(canUserId) && name == ownerName; }
    bool answer(SignOnCode code);
    int authenticate();
    int authenticateBoth();
    int accept();
    int refuse();
    int sendResult();

    NodeSession& session;
    SmSession& sess;
    const std::string name;
    AdminOpen admin;
    std::uint16_t authority = 0;
    bool mayOnlyRead = false;
    SignOnCode found = signOnAccepted;
    bool hasUser = true;   // false: the administrator is unknown or has no rights, so only the node's password counts
    std::string ownerName; // the node over which the administrator needs rights
    NodeOpen owner;
    SignOnResults results{authWrong, authWrong};
};
} // namespace

// ---- The administrator ---------------------------------------------------------------------------------------------

// Finds the administrator's rights over the node whose objects the session uses, or over a node that may work for it.
SignOnCode AdminSignOn::findAuthority()
{
    ownerName = !session.proxy ? sess.id : admGetNodeId(name) ? name : sess.signedOnAs;
    const std::uint32_t id = admGetNodeId(ownerName).value_or(0);
    bool mayAct = id == sess.nodeId;
    if (!mayAct && admCheckProxyNode(*session.txn, sess.nodeId, id, mayAct) != admOk) return signOnInternal;
    if (!mayAct) return signOnNotAuthorized;
    if (const AdmAnswer answer = admGetNodeAuthority(name, id, authority)) return smRefusalFor(answer).code;
    mayOnlyRead = authority == authAccess;
    if (authority && session.proxy) authority |= authOwner | authAccess;
    return authority ? signOnAccepted : signOnNotAuthorized;
}

SignOnCode AdminSignOn::lookUp()
{
    if (name == serverConsole) return signOnUnknown;
    const SignOnCode right = findAuthority();
    const AdmAnswer answer = admOpenAdmin(name, admin);
    if (!answer) admCloseAdmin(name);
    const Refusal refusal = answer ? smRefusalFor(answer) : Refusal{SESS_REFU_EXPPASSW_ADMIN, signOnExpired};
    const bool isExpired = !answer && admin.passwordExpired && admin.managedBy.empty();
    if (!answer && !isExpired) {
        // An expired password is accepted if only the configuration manager can change it.
        if (admin.passwordExpired) outMsgf(ADM_MANAGED_ADMIN_PW_EXPIRED, name, admin.managedBy);
        return right;
    }
    if (!isOwnName()) outMsgf(refusal.message, sess.sessNum, name, sess.platform);
    return refusal.code;
}

// Checks a sign-on token, which is made from the administrator's password.
SignOnCode AdminSignOn::checkToken(std::span<const std::byte> enciphered)
{
    std::vector<std::byte> clear(enciphered.begin(), enciphered.end());
    if (sess.key.size() != 0 && !smDecrypt(sess.key, enciphered, clear)) return signOnUnknown;
    const std::string_view token = bytesAsText(clear);
    Date made;
    if (!secCheckToken(token, name, admin.password, made)) return signOnUnknown;
    const std::int64_t longest = admGetSettings().webAuthTimeoutMinutes * 60, age = secondsBetween(gmtDate(), made);
    return admIsAuthenticationOn() && longest && (age < 0 || age > longest) ? signOnOldToken : signOnAccepted;
}

bool AdminSignOn::answer(SignOnCode code)
{
    using namespace vb::SignAsAdminResp;
    VerbBuilder verb(VB_SignAsAdminResp);
    verb.set(vb::SignAsAdminResp::authority, authority).set(authOn, admIsAuthenticationOn() ? 1 : 0).set(result, code);
    return nodeSend(session, verb) == nodeOk;
}

// ---- The proof -----------------------------------------------------------------------------------------------------

int AdminSignOn::authenticateBoth()
{
    if (isOwnName()) {
        if (admOpenNode(ownerName, sess.platform, sess.sessNum, owner) != admOk) return authFailed;
        admCloseNode(ownerName, sess.sessNum);
    }
    const Claim user{hasUser ? std::string_view(name) : std::string_view(), admin.password};
    return smDualAuthenticate(sess, {ownerName, owner.password}, user, results, true);
}

// Demands a password even if the session's own sign-on needed none.
int AdminSignOn::authenticate()
{
    const bool before = std::exchange(sess.authRequired, true);
    const bool knowsBoth = sess.funcMap.has(canUserId);
    const int rc = knowsBoth ? authenticateBoth() : smAuthenticate(sess, name, ClientType::admin, admin.password);
    sess.authRequired = before;
    if (!knowsBoth) results.user = rc;
    if (results.user == authOk && found == signOnExpired) results.user = authExpired;
    if (results.user == authOk && found == signOnLocked) results.user = authLocked;
    return rc;
}

int AdminSignOn::sendResult()
{
    const SignOnOutcome outcome{results.node, results.user, owner.lastAccess, admin.lastAccess};
    const AuthVerdict verdict = results.user == authOk ? AuthVerdict::accepted : AuthVerdict::refused;
    const bool isSent = sess.funcMap.has(canUserId) ? smSendSignOnAuthResult(sess, outcome)
                                                    : smSendAuthResult(sess, verdict, admin.lastAccess);
    return isSent ? nodeOk : nodeSessionLost;
}

int AdminSignOn::refuse()
{
    if (isOwnName()) (void)admUpdateNodeSignOn(ownerName, session.signOn.note, false);
    if (hasUser) (void)admUpdateAdminSignOn(name, false);
    outMsgf(SESS_REFU_BADPASSW_ADMIN, sess.sessNum, name, sess.platform);
    const int lost = sendResult();
    return lost ? lost : nodeBadPassword;
}

// Completes the sign-on. With the node's password alone the session gets none of the administrator's rights.
int AdminSignOn::accept()
{
    if (results.user == authOk) {
        if (!smOpenProven(sess, name, admin.password)) {
            results.user = authWrong;
            return nodeBadPassword;
        }
        admCloseAdmin(name);
        session.signOn.mayOnlyRead &= mayOnlyRead;
    }
    const Locked locked(sess.mutex);
    sess.userId = results.user == authOk ? name : "";
    return nodeOk;
}

int AdminSignOn::run(std::span<const std::byte> token)
{
    found = lookUp();
    if (!found && !token.empty()) found = checkToken(token);
    const bool mayStillProve = (found == signOnExpired || found == signOnLocked) && name == sess.id;
    const bool isJustNode = found == signOnUnknown || found == signOnNotAuthorized;
    const bool mayBeNode = mayStillProve || (isJustNode && !session.proxy);
    const bool goesOn = !found || (isOwnName() && token.empty() && mayBeNode);
    hasUser = !isJustNode;
    if (!answer(goesOn && hasUser ? signOnAccepted : found)) return nodeSessionLost;
    if (!goesOn) return nodeBadPassword;
    if (!token.empty() || !admIsAuthenticationOn()) {
        results = {authOk, found ? authWrong : authOk};
        return accept();
    }
    if (authenticate() == authFailed) return nodeSessionLost;
    if (results.node != authOk && results.user != authOk) return refuse();
    const int reason = accept();
    const int lost = sendResult();
    return lost ? lost : reason;
}

// ---- The verb ------------------------------------------------------------------------------------------------------

static int doSignOnAsAdmin(NodeSession& session, const Verb& verb)
{
    const std::string name = strUpper(verb[vb::SignAsAdmin::adminName]);
    return name.empty() ? nodeNotFound : AdminSignOn(session, name).run(verb[vb::SignAsAdmin::adminToken]);
}

static const NodeVerbs verbs{{VB_SignAsAdmin, NodeRule::query, doSignOnAsAdmin}};

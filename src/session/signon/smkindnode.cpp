// Nodes: clients, and servers that keep their data here. A client can sign on with the name and password of an
// administrator who has rights over its node.
#include <bit>
#include <utility>

#include "accounts/admin.h"
#include "accounts/aes.h"
#include "accounts/proxy.h"
#include "accounts/settings.h"
#include "db/tm.h"
#include "kernel/atend.h"
#include "kernel/serverstate.h"
#include "messages/schedule.h"
#include "messages/session.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind_private.h"
#include "session/signon/smpw.h"
#include "session/signon/smrequest.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smcipher.h"

// Tells the message and hands the code back, so that a check can refuse in one expression. Sending
// the code to the peer is left to the caller.
static SignOnCode refuse(const SmSession& sess, Message<Int, Text, Text> message, SignOnCode code)
{
    smTellRefusal(sess, message);
    return code;
}

// ---- The language of a node's names --------------------------------------------------------------------------------

// How a node's clients name its filespaces.
enum NameState : std::uint16_t { olderNames = 2, convertedNames = 3, allLanguages = 5 }; // fixed: stored

// The values rise with the client's abilities, 2 < 3 < 5, and the callers rely on that when they
// compare them with the stored state. A client that has both abilities counts as allLanguages.
static std::uint16_t namesOf(const SmSession& sess)
{
    if (sess.funcMap.has(canLanguages)) return allLanguages;
    return sess.funcMap.has(canConverted) ? convertedNames : olderNames;
}

static bool hasUnicodeNames(const SmSession& sess)
{
    const std::optional<std::uint32_t> node = admGetNodeId(sess.id);
    TmTxn txn(HERE);
    // If no transaction can be had, the answer is yes, so that the caller refuses the client
    // instead of letting it meet names that it may not be able to read. An unknown node has no
    // such names.
    return node && (!txn || admInventory.hasUnicodeFs(txn, *node));
}

static SignOnCode smCheckNodeConversion(const SmSession& sess)
{
    std::uint16_t state = 0;
    const AdmAnswer answer = getNodeConv(sess.id, state);
    if (answer == admNoNode) return signOnAccepted; // the missing node is reported when it is opened
    if (answer) return refuse(sess, smRefusalFor(answer).message, smRefusalFor(answer).code);
    // A client that names filespaces in an older way than the node's stored state is refused, with
    // one exception. For example, with state 5 a client with only canConverted has 3, and 5 <= 3
    // fails; it is still admitted as long as the node has no Unicode filespaces. With state 3, a
    // client at 2 has no such way in.
    const bool canRead = state == allLanguages && sess.funcMap.has(canConverted) && !hasUnicodeNames(sess);
    if (state <= namesOf(sess) || canRead) return signOnAccepted;
    return refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld);
}

static AdmAnswer smUpdateNodeConversion(const SmSession& sess, std::uint16_t names)
{
    std::uint16_t state = 0;
    if (const AdmAnswer answer = getNodeConv(sess.id, state)) return answer;
    // The state only rises: a client at 5 lifts a node from 3 to 5, and a later client at 3 leaves
    // it at 5. Raising it can lock out older clients, so sign-ons with a password do this after
    // the proof.
    return state < names ? setNodeConv(sess.id, names) : admOk;
}

// ---- Checks for all nodes ------------------------------------------------------------------------------------------

static SignOnCode checkType(const SmSession& sess, const NodeOpen& node)
{
    const bool isServer = sess.clientType == ClientType::serverNode;
    // A NAS node fits either client type here; checkNas tests it further for clients. Otherwise a
    // server must use a node of type server, and a client must not.
    const bool fits = node.type == NodeType::nas || isServer == (node.type == NodeType::server);
    return fits ? signOnAccepted : refuse(sess, SESS_VVOL_INVALID_NODE_TYPE, signOnUnknown);
}

static SignOnCode checkAbilities(const SmSession& sess, const NodeOpen& node)
{
    // An ability counts only if the node needs it: a client without canCrc is fine as long as
    // validateProtocol is 0.
    const bool isTooOld = (node.hasSubfiles && !sess.funcMap.has(canSubfiles)) ||
                          (node.validateProtocol != 0 && !sess.funcMap.has(canCrc));
    return isTooOld ? refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld) : signOnAccepted;
}

SignOnCode smAdmitClient(const SmSession& sess, const NodeOpen& node)
{
    // Both checks come before the update, so a client that they refuse does not raise the node's
    // stored state.
    if (const SignOnCode code = smCheckNodeConversion(sess)) return code;
    if (const SignOnCode code = checkAbilities(sess, node)) return code;
    const AdmAnswer answer = smUpdateNodeConversion(sess, namesOf(sess));
    return answer ? refuse(sess, smRefusalFor(answer).message, smRefusalFor(answer).code) : signOnAccepted;
}

static SignOnCode checkNas(const SmSession& sess, const NodeOpen& node)
{
    const bool isNas = node.type == NodeType::nas;
    if (isNas && !sess.funcMap.has(canNas)) return refuse(sess, SESS_REFU_DLCLIENT, signOnWrongType);
    // Works in both directions: a NAS node needs the platform KVSNAS, and that platform may not
    // use a node of another type.
    if (isNas != (sess.platform == "KVSNAS")) return refuse(sess, SESS_REFU_NODE_TYPE_INVALID, signOnWrongType);
    if (!isNas || !isStorageAgent()) return signOnAccepted;
    smTell(SESS_REFU_NAS_NOT_ALLOWED, sess.sessNum, sess.id);
    return signOnWrongType;
}

static SignOnCode goodAnswer(const SmSession& sess, const NodeOpen& node)
{
    // A client without canEnhancedSignOn is told plain acceptance, even after a cancelled session.
    // Either code lets the sign-on go on, so callers send the result without treating it as a
    // refusal.
    return node.lastSessionCancelled && sess.funcMap.has(canEnhancedSignOn) ? signOnAfterCancel : signOnAccepted;
}

// Whether this server has begun the session by a call to the node, or to another node for which the node may act.
static bool isCalled(const SmSession& sess, std::uint32_t node)
{
    bool mayAct = false;
    // Settles two cases without the database: a session that the server did not begin gives false,
    // and one for the very node that was called gives true. For another node, a failed transaction
    // or lookup counts as no.
    if (!sess.isServerInitiated || sess.nodeId == node) return sess.isServerInitiated;
    const TmTxn txn(HERE);
    return txn && admCheckProxyNode(txn, sess.nodeId, node, mayAct) == admOk && mayAct;
}

static void takeNode(SmSession& sess, SignOn& signOn)
{
    const NodeOpen& node = signOn.node;
    // Must come before sess.nodeId is overwritten, since isCalled compares the new node with the
    // one that the session was begun for.
    sess.isServerInitiated = isCalled(sess, node.id);
    // Moves the password out of the node's data, which the sign-on response is later made from.
    // What signOn.password held before ends up in signOn.node.password, so an old secret has to be
    // wiped first, as renewPassword does.
    signOn.password.swap(signOn.node.password);
    sess.nodeId = node.id;
    sess.maxMountPoints = node.maxMountPoints;
    // 0 means that the node has no value of its own, and the session's value stays.
    if (node.txnGroupMax != 0) sess.txnGroupMax = node.txnGroupMax;
}

// The result says only whether the node could be opened and `goOn` was called. Refusals inside
// `goOn` are answered there and still give admOk.
AdmAnswer smWithNode(SmSession& sess, SignOn& signOn, void (*goOn)(SmSession&, SignOn&))
{
    const std::string name = sess.id;
    if (const AdmAnswer answer = admOpenNode(name, sess.platform, sess.sessNum, signOn.node)) return answer;
    // Closed again at once, so that a peer that has proved nothing does not hold the node.
    // beginUse opens it once more after the proof.
    admCloseNode(name, sess.sessNum);
    takeNode(sess, signOn);
    // Runs after `goOn`, and so after the whole session, and closes the node only if beginUse has
    // opened it. The copied name keeps the close matched to the open.
    const AtEnd close([&] {
        if (signOn.isInUse) admCloseNode(name, sess.sessNum);
    });
    goOn(sess, signOn);
    return admOk;
}

// Marks the node as in use, and checks that it was not changed or removed during the proof.
static AdmAnswer beginUse(const SmSession& sess, SignOn& signOn)
{
    NodeOpen now;
    if (const AdmAnswer answer = admOpenNode(sess.id, sess.platform, sess.sessNum, now)) return answer;
    // Set directly after the open, before the comparison below can fail, so that smWithNode closes
    // the node in that case too.
    signOn.isInUse = true;
    const AdmSecret password{std::move(now.password)};
    // The ID catches a node that was replaced by another of the same name, and the comparison
    // catches a password changed since it was read. signOn.password must therefore not be wiped
    // before this point.
    return now.id == sess.nodeId && password.text == signOn.password ? admOk : admBadPassword;
}

// Marks the node as in use when the peer has proved the password. False: the session ends without an answer.
static bool noteNode(SmSession& sess, SignOn& signOn, std::uint16_t names)
{
    // smTakePlace has already told why there is no place, so no second message is needed.
    if (!smTakePlace(sess)) return false;
    // Each step runs only if the ones before it succeeded. The sign-on is recorded once the node
    // is known to be unchanged, and the state of names is raised last, for clients only, since
    // servers do not take part in that conversion.
    AdmAnswer answer = beginUse(sess, signOn);
    if (!answer) answer = admUpdateNodeSignOn(sess.id, signOn.note, true);
    if (!answer && sess.clientType == ClientType::node) answer = smUpdateNodeConversion(sess, names);
    if (answer) smTellRefusal(sess, smRefusalFor(answer).message);
    return answer == admOk;
}

// ---- One password: other servers, and changes of passwords ---------------------------------------------------------

bool smAdmitNode(SmSession& sess, SignOn& signOn, int proof, std::uint16_t names)
{
    // Only authOk can lead to true, and then only if noteNode succeeds as well. authFailed ends
    // without an answer, authWrong is recorded against the node and answered, and other results
    // are answered without being recorded.
    if (proof == authOk) return noteNode(sess, signOn, names);
    if (proof == authFailed) return false;
    if (proof == authWrong) {
        (void)admUpdateNodeSignOn(sess.id, signOn.note, false);
        smTellRefusal(sess, SESS_REFU_BADPASSW);
    }
    (void)smSendAuthResult(sess, AuthVerdict::refused);
    return false;
}

static bool authenticateNode(SmSession& sess, SignOn& signOn)
{
    const int proof = smAuthenticate(sess, sess.id, sess.clientType, signOn.password);
    return smAdmitNode(sess, signOn, proof, namesOf(sess));
}

static SignOnCode checkForPassword(const SmSession& sess, const NodeOpen& node)
{
    // Milder than checkAbilities: a missing canCrc does not keep a client from this kind of
    // session.
    if (node.hasSubfiles && !sess.funcMap.has(canSubfiles)) return refuse(sess, SESS_REFU_DLCLIENT, signOnTooOld);
    return checkType(sess, node);
}

static void openNodeAnd(SmSession& sess, SignOn& signOn, void (*goOn)(SmSession&, SignOn&))
{
    // `goOn` sends its own answers, so only a failure to open the node is answered here.
    if (const AdmAnswer answer = smWithNode(sess, signOn, goOn)) smRefuse(sess, smRefusalFor(answer));
}

// Does not test whether the password has expired, so a node with an expired one can still get a
// session here.
static void changePassword(SmSession& sess, SignOn& signOn)
{
    if (const SignOnCode code = checkForPassword(sess, signOn.node)) return (void)smSendSignOnResp(sess, code);
    if (!smSendSignOnResp(sess, goodAnswer(sess, signOn.node), &signOn.node)) return;
    if (!authenticateNode(sess, signOn)) return;
    if (smSendAuthResult(sess, AuthVerdict::accepted, signOn.node.lastAccess)) smRunSession(sess, signOn);
}

void smNodePasswordSetup(SmSession& sess, SignOn& signOn)
{
    // Servers skip this check, since the stored state describes how clients name filespaces.
    const SignOnCode code = sess.clientType == ClientType::node ? smCheckNodeConversion(sess) : signOnAccepted;
    if (code) return (void)smSendSignOnResp(sess, code);
    openNodeAnd(sess, signOn, changePassword);
}

static void serveServerNode(SmSession& sess, SignOn& signOn)
{
    if (signOn.node.type != NodeType::server) {
        smTell(SESS_VVOL_INBOUND_NOT_ALLOWED, sess.id);
        return (void)smSendSignOnResp(sess, signOnNotAllowed);
    }
    // The steps of the exchange are fixed: the response, then the verification keys, then the
    // password. smCompareKeys has already answered when it returns false.
    if (!smSendSignOnResp(sess, signOnAccepted, &signOn.node)) return;
    if (!smCompareKeys(sess, admGetNodeKey(sess.id), signOn.keyState)) return;
    const bool isRight = authenticateNode(sess, signOn);
    // Wiped whether the proof was right or not, before an early return or the session. It must
    // stay until authenticateNode returns, since beginUse compares it.
    smForget(signOn.password);
    if (!isRight) return;
    // By now noteNode has marked the node as in use; smWithNode closes it when this returns.
    if (signOn.node.passwordExpired) { // the other server sets a new password, and signs on again
        smTellRefusal(sess, SESS_REFU_EXPPASSW);
        return (void)smSendAuthResult(sess, AuthVerdict::expired);
    }
    if (smSendAuthResult(sess, AuthVerdict::accepted, signOn.node.lastAccess)) smRunSession(sess, signOn);
}

void smServerNodeSetup(SmSession& sess, SignOn& signOn)
{
    sess.authRequired = true; // also when authentication is off
    openNodeAnd(sess, signOn, serveServerNode);
}

// ---- Clients -------------------------------------------------------------------------------------------------------

namespace
{
// Signs one client on, perhaps together with an administrator that it names. run() goes through
// the stages in order: checks of the node, lookup of the administrator, response, proof,
// acceptance, session. Each stage relies on what the earlier ones left in the members, and the
// object lives until the session is over, so its destructor can clean up after every way out.
class ClientSignOn
{
public:
    ClientSignOn(SmSession& sess, SignOn& signOn) : sess(sess), signOn(signOn) {}
    ~ClientSignOn();
    void run();

private:
    void openUser();
    SignOnCode lookUpUser();
    SignOnCode checkExpired();
    bool renewPassword();
    // An administrator with the node's own name is a special case: if it is missing or lacks
    // rights, the node can still sign on alone.
    bool isOwnUser() const { return sess.userId == sess.id; }
    bool mayStillProve() const { return userAnswer.result == signOnExpired || userAnswer.result == signOnLocked; }
    void forget();
    bool answer();
    int authenticate();
    void refusePassword(int rc);
    SignOnCode checkOrigin() const;
    bool takeScheduledPlace();
    bool accept();
    void keepProvenUser();

    // Both objects belong to the caller and must outlive this one.
    SmSession& sess;
    SignOn& signOn;
    AdminOpen user;
    // hasUser: the client named an administrator who still takes part. isUserKnown: that
    // administrator was opened, even if the password has expired. isScheduled: an accepted begin()
    // still needs its end().
    bool hasUser = false, isUserKnown = false, isScheduled = false;
    // The lookup's result and the administrator's rights over the node. The outcome below holds
    // what the proof gave for each party.
    UserAnswer userAnswer;
    SignOnOutcome outcome;
};
} // namespace

ClientSignOn::~ClientSignOn()
{
    // Covers the early returns of run(), where the passwords have not been wiped yet. The
    // scheduled session is counted down here because smRunSession has returned by then.
    forget();
    if (isScheduled) smScheduledSessions.end();
}

void ClientSignOn::forget()
{
    smForget(signOn.password);
    smForget(user.password);
}

SignOnCode ClientSignOn::lookUpUser()
{
    AdmAnswer answer = admGetNodeAuthority(sess.userId, sess.nodeId, userAnswer.authority);
    // One of the requested rights is enough. Each right includes the rights of all lower bits.
    const std::uint16_t wanted = sess.requestedAuthority ? sess.requestedAuthority : std::uint16_t{authAccess};
    // Compares the highest right held with the lowest one requested. With authority 0b0100 and
    // wanted 0b0110, 3 > 1 suffices; with 0b0001 and 0b0100, 1 > 2 does not. Authority 0 has width
    // 0 and never suffices. A request of 0 was replaced by authAccess above, because
    // countr_zero(0) is 16 and no authority could exceed it.
    const bool suffices = std::bit_width(userAnswer.authority) > std::countr_zero(wanted);
    if (!answer && !suffices) answer = admNotAuthorized;
    if (!answer) answer = admOpenAdmin(sess.userId, user);
    // Not held during the proof; accept() opens the administrator again once the password is
    // proved.
    if (!answer) admCloseAdmin(sess.userId);
    // A storage agent does not know the passwords of administrators with system authority.
    if (!answer && isStorageAgent() && user.password.empty()) answer = admNotAuthorized;
    // Stays true for an expired password, so that wrong tries are still recorded against the
    // administrator.
    isUserKnown = answer == admOk;
    if (!answer && !user.passwordExpired) return signOnAccepted;
    const Refusal refusal = answer ? smRefusalFor(answer) : Refusal{SESS_REFU_EXPPASSW_ADMIN, signOnExpired};
    // No message for the node's own name, since the node may still sign on without the
    // administrator.
    if (!isOwnUser()) smTell(refusal.message, sess.sessNum, sess.userId, sess.platform);
    return refusal.code;
}

void ClientSignOn::openUser()
{
    // A name from a client without canUserId is ignored here; keepProvenUser clears it later.
    hasUser = sess.funcMap.has(canUserId) && !sess.userId.empty();
    if (hasUser) userAnswer.result = lookUpUser();
}

// Refuses a node whose password has expired, unless the client may still prove the administrator's password.
SignOnCode ClientSignOn::checkExpired()
{
    // Another administrator counts here even if the lookup failed, because answer() ends such a
    // sign-on anyway. One with the node's own name must have been accepted, or the expired node
    // password is all that is left.
    const bool mayProveOther = hasUser && (!isOwnUser() || userAnswer.result == signOnAccepted);
    if (!signOn.node.passwordExpired || !sess.authRequired || mayProveOther) return signOnAccepted;
    return refuse(sess, SESS_REFU_EXPPASSW, signOnExpired);
}

// A node that only the server calls has no session of its own for a new password. It proves the expired one, replaces
// it, and goes on with the new one.
bool ClientSignOn::renewPassword()
{
    // Without both conditions the expired code that was already sent stands, and the sign-on ends.
    if (!signOn.node.sessionsByServerOnly || !sess.funcMap.has(canRenewPassword)) return false;
    const int proof = smAuthenticate(sess, sess.id, sess.clientType, signOn.password);
    // The proof is not authOk here, so smAdmitNode only records and answers, and returns false.
    if (proof != authOk) return smAdmitNode(sess, signOn, proof, namesOf(sess));
    if (!smSendAuthResult(sess, AuthVerdict::accepted, signOn.node.lastAccess) || smPwUpdateSession(sess, false))
        return false;
    smForget(signOn.password);
    // The empty routine makes this a plain reload: signOn.node and signOn.password are read afresh
    // for the proof that follows. It must happen before the node is in use, or the inner
    // smWithNode would close it too early.
    return smWithNode(sess, signOn, [](SmSession&, SignOn&) {}) == admOk; // reads the new one
}

bool ClientSignOn::answer()
{
    const SignOnCode expired = checkExpired();
    const SignOnCode code = expired ? expired : goodAnswer(sess, signOn.node);
    // A copy, since the client may be told something milder than the truth. userAnswer keeps the
    // real result for authenticate().
    UserAnswer told = userAnswer;
    if (isOwnUser() && mayStillProve()) told.result = signOnAccepted; // the client may still prove the node's password
    // The response goes out before the renewal, so the client learns that the password has expired
    // and then proves the old one.
    if (!smSendSignOnResp(sess, code, &signOn.node, told) || (expired && !renewPassword())) return false;
    if (told.result == signOnAccepted) return true;
    // Ends the sign-on unless the administrator has the node's name and is merely unknown or
    // without rights. For example, node A naming user A goes on alone if there is no administrator
    // A, but node A naming an unknown user B is refused.
    if (!isOwnUser() || (told.result != signOnUnknown && told.result != signOnNotAuthorized)) return false;
    hasUser = false; // only the node signs on
    userAnswer = {};
    // Changes of the user ID are made under the session's mutex, as in keepProvenUser and
    // useAdministrator.
    const Locked locked(sess.mutex);
    sess.userId.clear();
    return true;
}

int ClientSignOn::authenticate()
{
    // Goes in with what the checks so far would give each party, and is read back after the proof.
    SignOnResults results{signOn.node.passwordExpired ? signOnExpired : signOnAccepted, userAnswer.result};
    const int rc = smAuthenticateSignOn(sess, signOn.password, user.password, results);
    // Filled in on failure too, because refusePassword sends it.
    outcome = {results.node, results.user, signOn.node.lastAccess, user.lastAccess};
    return rc;
}

// Counts the wrong password for each party, node or administrator, whose right password would have been accepted.
void ClientSignOn::refusePassword(int rc)
{
    // As in smAdmitNode, authFailed gets no answer.
    if (rc == authFailed) return;
    // An expired password was the right one, so it is not recorded as a wrong try.
    if (rc != authExpired) {
        // A client that names another administrator does not have its failure recorded against the
        // node. With the node's own name, both parties can be recorded.
        if (!hasUser || isOwnUser()) (void)admUpdateNodeSignOn(sess.id, signOn.note, false);
        if (isUserKnown) (void)admUpdateAdminSignOn(sess.userId, false);
    }
    if (hasUser && !isOwnUser())
        smTell(SESS_REFU_BADPASSW_ADMIN, sess.sessNum, sess.userId, sess.platform);
    else
        smTellRefusal(sess, rc == authExpired ? SESS_REFU_EXPPASSW : SESS_REFU_BADPASSW);
    (void)smSendSignOnAuthResult(sess, outcome);
}

SignOnCode ClientSignOn::checkOrigin() const
{
    // A session that this server began passes whatever the node's setting or the port.
    if (sess.isServerInitiated) return signOnAccepted;
    if (signOn.node.sessionsByServerOnly) return refuse(sess, SESS_REFU_NO_SESSINIT, signOnByServerOnly);
    // If the port is not known, it counts as the clients' port and the client is let in.
    if (sess.connection->onClientPort().value_or(true)) return signOnAccepted;
    return refuse(sess, SESS_REFU_CLIENT_ON_ADMIN_THREAD, signOnOnAdminPort);
}

static SignOnCode beginScheduled(const SmSession& sess)
{
    constexpr int notNow = 13;
    // When this function returns signOnAccepted, the caller owes one smScheduledSessions.end();
    // after a refusal it owes none.
    const int rc = smScheduledSessions.begin();
    if (!rc) return signOnAccepted;
    smTell(CS_SESSIONS_NOT_AVAILABLE, sess.id, sess.platform);
    return rc == notNow ? signOnNotNow : signOnNoRoom;
}

bool ClientSignOn::takeScheduledPlace()
{
    if (sess.kind != SessionKind::scheduledNode) return true;
    // The assignment is intended: it records for the destructor whether end() is due. The
    // scheduler can refuse here even though the early check in serveScheduled passed.
    return isScheduled = beginScheduled(sess) == signOnAccepted;
}

bool ClientSignOn::accept()
{
    // The exchange is past the sign-on response, so the refusal travels in the authentication
    // result: the node's part says wrong, and the user's part carries the reason.
    if (const SignOnCode refused = checkOrigin()) {
        outcome.node = authWrong;
        outcome.user = refused;
        (void)smSendSignOnAuthResult(sess, outcome);
        return false;
    }
    // The scheduled place comes first; if noteNode then fails, the destructor gives it back.
    if (!takeScheduledPlace() || !noteNode(sess, signOn, namesOf(sess))) return false;
    if (isUserKnown && outcome.user == authOk) {
        // Opens the administrator again with the proved password, which must not have been wiped
        // yet. Unlike in smAdminSetup, the administrator is closed at once and not held for the
        // session.
        if (!smOpenProven(sess, sess.userId, user.password)) return false;
        admCloseAdmin(sess.userId);
    }
    return smSendSignOnAuthResult(sess, outcome);
}

// The session keeps the administrator's rights only if the administrator's password was proved.
void ClientSignOn::keepProvenUser()
{
    const bool isProven = hasUser && userAnswer.result == signOnAccepted && outcome.user == authOk;
    // Read-only applies if the session rests on an administrator with no more than authAccess. If
    // the node's own password was proved as well, the client has the node's full rights.
    signOn.mayOnlyRead = isProven && userAnswer.authority == authAccess && outcome.node != authOk;
    if (isProven) return;
    const Locked locked(sess.mutex);
    sess.userId.clear();
}

void ClientSignOn::run()
{
    // The first check that refuses decides the code, and later ones are not made, so one message
    // is told. The conversion of names was already checked in handleNodeSession.
    SignOnCode code = checkAbilities(sess, signOn.node);
    if (!code) code = checkNas(sess, signOn.node);
    if (!code) code = checkType(sess, signOn.node);
    if (code) return (void)smSendSignOnResp(sess, code);
    openUser();
    if (!answer()) return;
    if (const int rc = authenticate()) return refusePassword(rc);
    if (!accept()) return;
    // Wipes the passwords before the session, which may last long. accept() must come first,
    // because it still compares them.
    forget();
    keepProvenUser();
    sess.crcMode = static_cast<CrcMode>(signOn.node.validateProtocol);
    smRunSession(sess, signOn);
}

// The temporary lives until run() returns, which keeps its destructor's work for after the
// session.
static void serveClient(SmSession& sess, SignOn& signOn) { ClientSignOn(sess, signOn).run(); }

static void serveScheduled(SmSession& sess, SignOn& signOn)
{
    // Asks early, so that a client is turned away before the exchange of passwords if no scheduled
    // session can run now.
    if (const SignOnCode code = beginScheduled(sess)) return (void)smSendSignOnResp(sess, code);
    smScheduledSessions.end(); // the session is counted only after the proof
    openNodeAnd(sess, signOn, serveClient);
}

void handleNodeSession(SmSession& sess, SignOn& signOn)
{
    // Comes before the node is opened; a missing node passes here and is refused by openNodeAnd.
    if (const SignOnCode code = smCheckNodeConversion(sess)) return (void)smSendSignOnResp(sess, code);
    if (sess.kind == SessionKind::scheduledNode) return serveScheduled(sess, signOn);
    openNodeAnd(sess, signOn, serveClient);
}

// ---- Clients of storage agents -------------------------------------------------------------------------------------

// Clients of a storage agent have already proved to the agent who they are.

static SignOnCode checkRelayed(const SmSession& sess, const NodeOpen& node)
{
    // The first refusal wins. The port is not checked, since the client signed on at the agent and
    // not here.
    SignOnCode code = smAdmitClient(sess, node);
    if (!code) code = checkNas(sess, node);
    if (!code) code = checkType(sess, node);
    if (!code && node.sessionsByServerOnly) code = refuse(sess, SESS_REFU_NO_SESSINIT, signOnByServerOnly);
    return code;
}

static bool useAdministrator(SmSession& sess, SignOn& signOn, const std::string& name)
{
    AdminOpen user;
    std::uint16_t authority = 0;
    AdmAnswer answer = admGetNodeAuthority(name, sess.nodeId, authority);
    // Any right over the node is enough here, while lookUpUser also compares it with the rights
    // requested.
    if (!answer && !authority) answer = admNotAuthorized;
    if (!answer) answer = admOpenAdmin(name, user);
    if (answer) {
        smTell(smRefusalFor(answer).message, sess.sessNum, name, sess.platform);
        return false;
    }
    admCloseAdmin(name);
    signOn.mayOnlyRead = authority == authAccess;
    // The administrator's password takes the place of the node's, because the caller makes it the
    // session's password. The swap leaves the node's password in `user`, which is why that is
    // wiped next.
    signOn.password.swap(user.password);
    smForget(user.password);
    const Locked locked(sess.mutex);
    sess.userId = name;
    return true;
}

void smRelayedNodeSetup(SmSession& sess, SignOn& signOn, const RelayedClient& client)
{
    const std::string name = sess.id;
    const AdmAnswer answer = admOpenNode(name, sess.platform, sess.sessNum, signOn.node);
    if (answer) return smTellRefusal(sess, smRefusalFor(answer).message);
    // The node stays open from here to the end of the session, unlike in smWithNode, since there
    // is no proof to wait for.
    const AtEnd close([&] { admCloseNode(name, sess.sessNum); });
    takeNode(sess, signOn);
    if (checkRelayed(sess, signOn.node) != signOnAccepted) return;
    const bool isNode = client.administrator.empty();
    if (!isNode && !useAdministrator(sess, signOn, client.administrator)) return;
    // Recorded for the party that signed on at the agent: the administrator if one is named,
    // otherwise the node.
    if (client.keySize == aesKeySize)
        admNoteAes(isNode ? AdmParty::node : AdmParty::admin, isNode ? name : client.administrator);
    // Wiped before the swap, so that the session's former password does not move into signOn.
    smForget(sess.password);
    sess.password.swap(signOn.password); // the client wraps its keys with this password
    sess.crcMode = CrcMode::off;         // the client's checksums end at the agent
    smTell(SESS_PROXY_BY_AGENT, sess.sessNum, sess.agentName, name);
    smRunSession(sess, signOn);
}

// ---- Registration --------------------------------------------------------------------------------------------------

void smOpenRegistration(SmSession& sess, SignOn& signOn)
{
    if (!admIsOpenRegistration()) return smRefuse(sess, {SESS_REFU_CLOSEDREG, signOnNoRegistration});
    sess.authRequired = false; // a new node has no password yet
    // smRunSession does not mark a session of this kind as signed on.
    if (smSendSignOnResp(sess, signOnAccepted)) smRunSession(sess, signOn);
}

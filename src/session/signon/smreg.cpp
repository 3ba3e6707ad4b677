// Nodes that register themselves. Each node gets an administrator of the same name, unless that name is taken already.
#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/settings.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/signon/smpw.h"
#include "session/signon/smrequest.h"
#include "session/signon/smsignon.h"
#include "session/verbs/verbs.h"

namespace
{
// Ties an answer of the accounts code to the message that reports it and to the reason that the
// peer gets with the vote.
struct Failure {
    AdmAnswer answer;
    Message<Int, Text, Text> message;
    NodeReason reason;
};
} // namespace

static std::uint8_t explain(const SmSession& sess, AdmAnswer answer)
{
    // Answers may share a reason: admNoDomain and admNoPolicySet both end as nodeNoPolicy, and the
    // messages tell them apart. An answer without a row here falls through the loop and is
    // reported as an internal error.
    static constexpr Failure failures[] = {
        {admNodeExists, SESS_OPENREG_NODE_EXISTS, nodeNameTaken},
        {admBadName, SESS_OPENREG_INVALID_NODENAME, nodeBadName},
        {admBadPassword, SESS_OPENREG_INVALID_PASSWORD, nodeBadPassword},
        {admNoDomain, SESS_OPENREG_NO_DOMAIN, nodeNoPolicy},
        {admNoPolicySet, SESS_OPENREG_NO_ACTIVE_POLICYSET, nodeNoPolicy},
        {admNoLogSpace, SESS_TXN_FAILED_NO_LOG_SPACE, nodeNoLogSpace},
        {admNoDbSpace, SESS_TXN_FAILED_NO_DB_SPACE, nodeNoDbSpace},
        {admTxnAborted, ADM_SESS_ABORTED, nodeInternal},
    };
    for (const Failure& failure : failures) {
        if (failure.answer != answer) continue;
        smTellRefusal(sess, failure.message);
        return failure.reason;
    }
    smTellRefusal(sess, SESS_TXN_FAILED_INTERNAL_ERROR);
    return nodeInternal;
}

static AdmAnswer registerBoth(const SmSession& sess, TmTxnDesc* txn, const NodeRegistration& node)
{
    // The node comes first, and a failure ends the function before the administrator is tried.
    // Both use the same transaction, so if the administrator fails afterwards, the abort takes
    // back the node as well.
    if (const AdmAnswer answer = admRegisterNode(txn, node)) return answer;
    AdminRegistration admin{
        .name = node.name, .password = node.password, .contact = node.contact, .by = node.by, .ownedNode = node.name};
    const AdmAnswer answer = admRegisterAdmin(txn, admin);
    smForget(admin.password);
    if (answer == admOk) outMsgf(ADM_NODE_USERID_DEFINED, sess.id, sess.id);
    // An administrator name that is taken does not count as a failure, so the node can still be
    // committed without a new administrator.
    return answer == admAdminExists ? admOk : answer;
}

static std::uint8_t doOpenRegistration(const SmSession& sess, TmTxnDesc* txn, const Verb& verb)
{
    constexpr std::uint16_t stateOfOldNames = 2, stateOfNewNames = 3;
    const std::span<std::byte> verifier = verb[vb::OpenReg::verifier];
    NodeRegistration node;
    // The name is the session's own id and not a field of the request, so a peer can't choose
    // another name here.
    node.name = sess.id;
    node.password = bytesAsText(verifier);
    node.contact = verb[vb::OpenReg::contact];
    if (sess.clientType == ClientType::serverNode) node.type = NodeType::server;
    node.conversionState = sess.funcMap.has(canConverted) ? stateOfNewNames : stateOfOldNames;
    verbWipe(verifier);
    // With authentication on, an empty password is refused before anything is registered. With it
    // off, the node is registered without a password.
    const bool isUseless = node.password.empty() && admIsAuthenticationOn(); // a sign-on needs a password
    const AdmAnswer answer = isUseless ? admBadPassword : registerBoth(sess, txn, node);
    smForget(node.password);
    // Zero lets smRunRequest go on to the commit; a reason makes it abort the transaction.
    return answer ? explain(sess, answer) : std::uint8_t{0};
}

void smOpenRegSession(SmSession& sess)
{
    const auto serve = [&sess](TmTxnDesc* txn, const Verb& verb) { return doOpenRegistration(sess, txn, verb); };
    (void)smRunRequest(sess, VB_OpenReg, serve, true);
}

// Administrators, and programs that work with an administrator's rights.
#include "accounts/admin.h"
#include "command/queryright.h"
#include "kernel/atend.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/signon/adminrelay.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind_private.h"
#include "session/verbs/verbs.h"

static void refusePassword(SmSession& sess)
{
    (void)admUpdateAdminSignOn(sess.id, false);
    smTellRefusal(sess, SESS_REFU_BADPASSW_ADMIN);
    (void)smSendAuthResult(sess, AuthVerdict::refused);
}

// Whether the administrator may sign on, or must first change an expired password. Administrators who are managed by
// another server may always sign on, since they cannot change their passwords here.
static bool mayPassExpired(SmSession& sess, const AdminOpen& admin)
{
    if (!admin.passwordExpired || !sess.authRequired || sess.kind == SessionKind::adminPassword) return true;
    if (!admin.managedBy.empty()) {
        outMsgf(ADM_MANAGED_ADMIN_PW_EXPIRED, sess.id, admin.managedBy);
        return true;
    }
    smTellRefusal(sess, SESS_REFU_EXPPASSW_ADMIN);
    (void)smSendAuthResult(sess, AuthVerdict::expired);
    return false;
}

// Whether the administrator may open a session of this kind. Consoles need the right to use QUERY commands.
static bool mayListen(SmSession& sess)
{
    const bool listens = sess.kind == SessionKind::remoteConsole || sess.kind == SessionKind::mountConsole;
    if (!listens || admMayQuery(sess.id) == admOk) return true;
    smTellRefusal(sess, SESS_NOT_AUTHORIZED);
    (void)smSendAuthResult(sess, AuthVerdict::refused);
    return false;
}

static bool authenticate(SmSession& sess, const SignOn& signOn, const AdminOpen& admin)
{
    if (!smSendSignOnResp(sess, signOnAccepted)) return false;
    const bool isServersBusiness = isStorageAgent() && signOn.password.empty();
    const int rc =
        isServersBusiness ? smProveAtServer(sess) : smAuthenticate(sess, sess.id, ClientType::admin, signOn.password);
    if (rc == authWrong) refusePassword(sess);
    return rc == authOk && mayPassExpired(sess, admin) && mayListen(sess);
}

void smAdminSetup(SmSession& sess, SignOn& signOn)
{
    const std::string name = sess.id;
    AdminOpen admin;
    if (const AdmAnswer answer = admOpenAdmin(name, admin)) return smRefuse(sess, smRefusalFor(answer));
    admCloseAdmin(name); // until the proof, the administrator can be changed or removed
    signOn.password.swap(admin.password);
    if (!authenticate(sess, signOn, admin) || !smOpenProven(sess, name, signOn.password)) return;
    const AtEnd close([&name] { admCloseAdmin(name); });
    if (!smSendAuthResult(sess, AuthVerdict::accepted, admin.lastAccess)) return;
    smForget(signOn.password);
    smRunSession(sess, signOn);
}

void smProxySetup(SmSession& sess, const Verb& first)
{
    {
        const Locked locked(sess.mutex);
        sess.clientType = ClientType::admin;
        sess.platform = "Web Proxy";
        sess.id = strUpper(first[vb::ProxyClient::adminName]);
    }
    sess.authRequired = true;
    if (!options.adminOnClientPort && sess.connection->onClientPort().value_or(false))
        return smRefuse(sess, {SESS_REFU_ADMIN_ON_CLIENT_THREAD, signOnUnknown});
    if (!smIsAdminEnabled(sess.id)) return smRefuse(sess, {SESS_REFU_DISABLED, signOnNotNow});
    SignOn signOn;
    smAdminSetup(sess, signOn);
}

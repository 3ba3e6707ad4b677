// DEFINE and DELETE KEYRING: the file with the server's key and certificate for TLS, and its password. The server opens
// the file at its next start.
#include "accounts/keyring.h"
#include "accounts/settings.h"
#include "command/change.h"
#include "kernel/paths.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "platform/file.h"
#include "platform/tls.h"

static AdmRc defineKeyring(AdmCmdDesc& cmd)
{
    static constexpr std::size_t longestPassword = 64;
    std::string file;
    AdmSecret password;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(file, SIZE_MAX)}, {{"PW", aText(password.text, longestPassword)}}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    file = psInInstance(file);
    TlsContext context;
    std::string error =
        fileExists(file) ? context.openServer({file, file, "", "", password.text}) : file + " does not exist";
    if (error.empty() && context.daysLeft() < 0) error = "The certificate in " + file + " has ended";
    if (!error.empty()) return admTell(cmd, RC_NOTAVAILABLE, SSLTCP_ENVIRO_ERROR, error);
    return admChange(cmd, [&](AdmChange& change) {
        change.tell(ADM_KEYRING_DEFINED, file);
        return admReply(cmd, admDefineKeyring(change, file, password.text));
    });
}

static AdmRc deleteKeyring(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        const AdmAnswer answer = admDeleteKeyring(change);
        if (answer == admNoRow) return admRefuse(cmd, RC_NOTFOUND, ADM_KEYRING_NOT_DEFINED);
        change.tell(ADM_KEYRING_DELETED);
        return admReply(cmd, answer);
    });
}

static const AdmCommands commands{{"DEFINE KEYRING", defineKeyring}, {"DELETE KEYRING", deleteKeyring}};

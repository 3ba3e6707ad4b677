// CANCEL SESSION, and the displays of sessions for diagnosis.
#include "command/admadmin.h"
#include "command/command.h"
#include "command/operands.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/session.h"
#include "session/smaffinity.h"
#include "session/smcancel.h"
#include "session/smview.h"

static AdmRc cancelSession(AdmCmdDesc& cmd)
{
    constexpr std::size_t words = 3;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    if (cmd.tokens.size() < words) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (cmd.tokens.size() > words) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, cmd.tokens[words].text);
    const AdmToken& wanted = cmd.tokens[2];
    const bool all = strAbbrevMatch(strUpper(wanted.text), "ALL", 2);
    const std::uint64_t number = aToInt64(wanted.text);
    if (wanted.isKeyword || (!all && (number == 0 || number > UINT32_MAX)))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, wanted.text);
    if (smCancelByCommand(static_cast<std::uint32_t>(number), cmd.out)) return RC_OK;
    return admTell(cmd, RC_NOTFOUND, SESS_CANCEL_NOT_FOUND, strUpper(wanted.text));
}

static AdmRc showSessions(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    smShowSessions(cmd.out);
    return RC_OK;
}

static AdmRc showAffinityClusters(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    const bool deletes = cmd.tokens.size() > 2 && strAbbrevMatch(strUpper(cmd.tokens[2].text), "DELETE", 1);
    smShowAffinityClusters(cmd.out, deletes);
    return RC_OK;
}

static const AdmCommands commands{
    {"CANCEL SESSION", cancelSession}, {"SHOW SESSIONS", showSessions}, {"SHOW AFFINITYCLUSTER", showAffinityClusters}};

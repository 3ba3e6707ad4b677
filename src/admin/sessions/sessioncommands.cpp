// CANCEL SESSION, and the displays of sessions for diagnosis.
#include "accounts/admin.h"
#include "command/command.h"
#include "command/operands.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "session/smaffinity.h"
#include "session/smcancel.h"
#include "session/smview.h"

// Registers three administrator commands through a static table. Each handler demands its
// authority first and returns that refusal unchanged, so nothing is shown or cancelled before the
// check; only then are operands read. The session functions do the work and write the answer to
// cmd.out.
static AdmRc cancelSession(AdmCmdDesc& cmd)
{
    std::uint64_t number = 0; // all
    // ALL leaves number at 0, the value that stands for all sessions. A typed number starts at 1,
    // so 0 cannot be typed by accident, and its upper limit keeps the cast below lossless.
    const AdmValue wanted = [&number](std::string_view text) {
        return admFits(text, "ALL", 2) || admTakeNumber(text, 1, UINT32_MAX, number);
    };
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    if (const AdmRc rc = admOperands(cmd, 1, {wanted})) return rc;
    if (smCancelByCommand(static_cast<std::uint32_t>(number), cmd.out)) return RC_OK;
    return admTell(cmd, RC_NOTFOUND, SESS_CANCEL_NOT_FOUND, strUpper(cmd.tokens.back().text));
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

// The start mode AUDITDB: the components examine their tables one after the other, while nobody else works with the
// database. A component that fails does not keep the others from their part.
#include "start/auditdb.h"

#include "command/admsettings.h"
#include "command/operands.h"
#include "kernel/optionfile.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "policy/pmaudit.h"
#include "start/engine.h"
#include "start/instance.h"

struct ComponentAudit {
    const char* group; // the word that asks for it
    const char* name;
    int (*run)(AuditControl&); // 0, or why it could not go on
};
static constexpr ComponentAudit audits[] = {{"ADMIN", "policy", pmAudit}};

static AdmRc readOperands(const StartRequest& request, std::string& group, AuditControl& control)
{
    admCmdDesc cmd;
    cmd.name = control.name;
    for (const std::string& word : request.words) cmd.text += word + " ";
    if (admTokenizeCommand(cmd.text, cmd.tokens) != TokenRc::ok) {
        outMsgf(ADM_INV_ARG, cmd.name, cmd.tokens.back().text);
        return RC_SYNTAX;
    }
    const auto aGroup = aWord<const char*>(group, {{"ALL", 3, ""}, {"ADMIN", 5, "ADMIN"}});
    return admOperands(cmd, 0, {aGroup}, {{"FIX", 3, aYesNo(control.fix)}, {"DETAIL", 6, aYesNo(control.detail)}});
}

static bool runAudits(const std::string& group, AuditControl& control)
{
    bool isGood = true;
    outMsgf(AUDIT_DB_BEGIN, control.name);
    for (const ComponentAudit& audit : audits) {
        if (!group.empty() && group != audit.group) continue;
        if (const int rc = audit.run(control)) {
            outDiagf(HERE, "The audit of %s ended with the result %d.", audit.name, rc);
            isGood = false;
        }
    }
    isGood = isGood && control.faults == 0;
    outMsgf(isGood ? AUDIT_DB_END : AUDIT_DB_END_ERROR, control.name);
    return isGood;
}

static int runInDatabase(const std::string& group, AuditControl& control)
{
    if (startEngine()) return 1;
    const bool isGood = admInit() == 0 && runAudits(group, control);
    admHaltSettings();
    haltEngine();
    return isGood ? 0 : 1;
}

int runAuditDb(StartRequest& request)
{
    std::string group;
    AuditControl control{.name = "AUDITDB"};
    if (readOperands(request, group, control)) return 2;
    if (!takeInstance(request)) return 1;
    const int rc = optReadFile(optFileName()) ? 1 : runInDatabase(group, control);
    leaveInstance();
    return rc;
}

// The start mode AUDITDB: the components examine their tables one after the other, while nobody else works with the
// database. A component that fails does not keep the others from their part.
#include "start/auditdb.h"

#include "command/operands.h"
#include "db/audit.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "policy/pmaudit.h"
#include "start/engine.h"
#include "start/startmode.h"

struct ComponentAudit {
    const char* group; // the word that asks for it
    const char* name;
    int (*run)(AuditControl&); // 0, or why it could not go on
};
static constexpr ComponentAudit audits[] = {
    {"ALL", "the space maps", dbAudit}, // first: what the others add must not overwrite anything
    {"ADMIN", "policy", pmAudit}};

static AdmRc readOperands(const StartRequest& request, std::string& group, AuditControl& control)
{
    admCmdDesc cmd;
    cmd.name = control.name;
    if (const AdmRc rc = readModeCommand(request, cmd)) return rc;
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

int runAuditDb(StartRequest& request)
{
    std::string group;
    AuditControl control{.name = "AUDITDB"};
    if (readOperands(request, group, control)) return 2;
    return workInDatabase(request, [&] { return runAudits(group, control) ? 0 : 1; });
}

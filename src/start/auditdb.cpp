// The start mode AUDITDB: the components examine their tables one after the other.
#include "start/auditdb.h"

#include "bitfile/bfauditdb.h"
#include "command/operands.h"
#include "db/audit.h"
#include "device/mms/mmsaudit.h"
#include "drm/drmaudit.h"
#include "inventory/im.h"
#include "inventory/imaudit.h"
#include "messages/command.h"
#include "nas/naaudit.h"
#include "policy/pmaudit.h"
#include "profiles/ccaudit.h"
#include "schedule/csaudit.h"
#include "start/engine.h"
#include "start/startmode.h"
#include "storage/ssaudit.h"

static int withInventory(AuditControl& control, int (*audit)(AuditControl&))
{
    // If imInit() fails, the audit is not run and the result is tbNotAvailable. imHalt() follows
    // in both cases.
    const int rc = imInit(true) ? int{tbNotAvailable} : audit(control);
    imHalt();
    return rc;
}
static int auditFiles(AuditControl& control) { return withInventory(control, bfAudit); }
static int auditInventory(AuditControl& control) { return withInventory(control, imAudit); }

namespace
{
struct ComponentAudit {
    std::string_view groups; // the groups in readOperands()
    const char* name;
    int (*run)(AuditControl&);
};
} // namespace
// runOnce() goes through this table from top to bottom, so the order of the entries is the order
// of the audits. A new entry must stand after those whose corrections it builds on.
static constexpr ComponentAudit audits[] = {
    {"ALL", "the space maps", dbAudit},    // first, so that later audits get pages that are really free
    {"STORAGE", "storage pools", ssAudit}, // before policy
    {"STORAGE", "libraries", pvrAudit},
    {"STORAGE FILES", "stored files", auditFiles},
    {"INVENTORY", "the inventory", auditInventory}, // after stored files: it deletes objects without data
    {"ADMIN", "policy", pmAudit},
    {"ADMIN", "schedules", csAudit}, // after policy
    {"ADMIN", "configuration profiles", ccAudit},
    {"ADMIN", "disaster recovery", drmAudit},
    {"ALL", "paths and data movers", naAudit}};

static AdmRc readOperands(const StartRequest& request, std::string& group, AuditControl& control)
{
    AdmCmdDesc cmd;
    cmd.name = control.name;
    if (const AdmRc rc = readModeCommand(request, cmd)) return rc;
    // Several operands can lead to the same group: DISKSTORAGE and ARCHSTORAGE both select FILES,
    // and ARCHD selects INVENTORY.
    const auto aGroup = aWord<const char*>(group, {{"ALL", 3, ""},
                                                   {"ADMIN", 5, "ADMIN"},
                                                   {"STORAGE", 7, "STORAGE"},
                                                   {"DISKSTORAGE", 4, "FILES"},
                                                   {"ARCHSTORAGE", 5, "FILES"},
                                                   {"ARCHD", 5, "INVENTORY"},
                                                   {"INVENTORY", 3, "INVENTORY"}});
    return admOperands(cmd, 0, {aGroup}, {{"FIX", aYesNo(control.fix)}, {"DETAIL", aYesNo(control.detail)}});
}

static bool runOnce(const std::string& group, AuditControl& control)
{
    bool isGood = true;
    for (const ComponentAudit& audit : audits) {
        // The group is searched for as a part of the text. STORAGE selects the storage pools, the
        // libraries and the stored files, but FILES only the stored files. An empty group is found
        // at position 0 of each text and so selects all audits.
        if (audit.groups.find(group) == audit.groups.npos) continue;
        // A failed audit does not stop the later ones. It only makes the result of this pass
        // false.
        if (const int rc = audit.run(control)) {
            outDiagf(HERE, "The audit of %s ended with the result %d.", audit.name, rc);
            isGood = false;
        }
    }
    return isGood;
}

static bool runAudits(const std::string& group, AuditControl& control)
{
    outMsgf(AUDIT_DB_BEGIN, control.name);
    // The whole pass is handed over, not a single audit, so that the order of the table holds each
    // time auditUntilSound() calls it.
    const bool isGood = auditUntilSound(control, [&] { return runOnce(group, control); });
    outMsgf(isGood ? AUDIT_DB_END : AUDIT_DB_END_ERROR, control.name);
    return isGood;
}

int runAuditDb(StartRequest& request)
{
    std::string group;
    AuditControl control{.name = "AUDITDB"};
    // Operands are read before the database is started, so a typing error ends with 2 and no audit
    // has begun.
    if (readOperands(request, group, control) != RC_OK) return 2;
    return workInDatabase(request, [&] { return runAudits(group, control) ? 0 : 1; });
}

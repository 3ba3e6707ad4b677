// Commands on management classes.
#include "admin/policy/policycommands.h"
#include "messages/admin.h"
#include "messages/policy.h"
#include "policy/policypools.h"

static AdmRc readOperands(AdmCmdDesc& cmd, ManagementClass& one)
{
    static constexpr auto automatic = SpaceTechnique::automatic, selective = SpaceTechnique::selective;
    if (const AdmRc rc = admOperands(
            cmd, 3, {aPattern(one.domain), aPattern(one.set), aPattern(one.name)},
            {{"DESCRIPTION", aText(one.description, SIZE_MAX)},
             {"SPACEMGTECHNIQUE", aWord<SpaceTechnique>(one.technique, {{"AUTOMATIC", 4, automatic},
                                                                        {"SELECTIVE", 3, selective},
                                                                        {"NONE", 4, SpaceTechnique::none}})},
             {"AUTOMIGNONUSE", aNumber(one.migrateAfterDays, 0, 9999)},
             {"MIGREQUIRESBKUP", aWord<std::uint16_t>(one.needsBackup, {{"YES", 1, 1}, {"NO", 1, 2}})},
             {"MIGDESTINATION", aName(one.migrationPool, pmLongestName), PM_INV_DESTINATION}}))
        return rc;
    return pmCheckDescription(cmd, PM_MC_DESC_TOO_LONG, one.description);
}

static AdmRc checkPool(const AdmCmdDesc& cmd, TmTxnDesc* txn, const ManagementClass& one)
{
    std::optional<PolicyPool> pool;
    if (const TbRc rc = pmFindPool(txn, one.migrationPool, pool)) return admReply(cmd, admAnswerOfTable(rc));
    if (!pool || pool->isPrimary()) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, PM_MIGDEST_IS_COPYPOOL, one.migrationPool);
}

static AdmRc insertClass(const AdmCmdDesc& cmd, TmTxnDesc* txn, ManagementClass& one)
{
    if (one.name == "DEFAULT" || one.name == "GRACE_PERIOD")
        return admRefuse(cmd, RC_SYNTAX, PM_RESERVED_MC_NAME, one.name);
    if (const AdmAnswer answer = pmGetClassId(txn, one.name, one.id)) return admReply(cmd, answer);
    one.isPending = true;
    admSign(one, cmd.administrator);
    const TbRc rc = managementClasses.insert(txn, one);
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, PM_MGMTCLASS_EXISTS, one.name, one.domain, one.set);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc findSet(const AdmCmdDesc& cmd, TmTxnDesc* txn, const ManagementClass& one)
{
    PolicySet set{one.domain, one.set};
    return pmFind(cmd, txn, set);
}

static AdmRc defineClass(AdmCmdDesc& cmd)
{
    ManagementClass one;
    if (const AdmRc rc = readOperands(cmd, one)) return rc;
    return pmChangePolicy(cmd, {one.domain, one.set, one.name}, classChanged, [&](AdmChange& change) {
        if (const AdmRc rc = findSet(cmd, change, one)) return rc;
        if (const AdmRc rc = checkPool(cmd, change, one)) return rc;
        change.tell(PM_MGMTCLASS_DEFINED, one.name, one.domain, one.set);
        return insertClass(cmd, change, one);
    });
}

static AdmRc updateClass(AdmCmdDesc& cmd)
{
    ManagementClass one;
    one.migrationPool.clear();
    if (const AdmRc rc = readOperands(cmd, one)) return rc;
    if (!pmHasKeywords(cmd)) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const bool hasNewPool = !one.migrationPool.empty();
    return pmChangePolicy(cmd, {one.domain, one.set, one.name}, classChanged, [&](AdmChange& change) {
        if (const AdmRc rc = findSet(cmd, change, one)) return rc;
        if (const AdmRc rc = pmFind(cmd, change, one)) return rc;
        if (const AdmRc rc = readOperands(cmd, one)) return rc; // changes only the values that were given
        if (const AdmRc rc = hasNewPool ? checkPool(cmd, change, one) : RC_OK) return rc;
        one.isPending = true;
        change.tell(PM_MGMTCLASS_UPDATED, one.name, one.domain, one.set);
        return pmReplace(cmd, change, managementClasses, one);
    });
}

static AdmRc copyClass(AdmCmdDesc& cmd)
{
    ManagementClass from;
    std::string name;
    if (const AdmRc rc =
            admOperands(cmd, 4, {aPattern(from.domain), aPattern(from.set), aPattern(from.name), aPattern(name)}))
        return rc;
    return pmChangePolicy(cmd, {from.domain, from.set, name}, classChanged, [&](AdmChange& change) {
        if (const AdmRc rc = findSet(cmd, change, from)) return rc;
        if (const AdmRc rc = pmFind(cmd, change, from)) return rc;
        ManagementClass to = from;
        to.name = name;
        if (const AdmRc rc = insertClass(cmd, change, to)) return rc;
        change.tell(PM_MGMTCLASS_COPIED, from.name, name, from.domain, from.set);
        return admReply(cmd, pmCopyInside(change, from, to, {cmd.administrator}));
    });
}

static AdmRc forgetDefault(const AdmCmdDesc& cmd, TmTxnDesc* txn, const ManagementClass& one)
{
    PolicySet set{one.domain, one.set};
    if (const AdmRc rc = pmFind(cmd, txn, set)) return rc;
    if (set.defaultClass != one.name) return RC_OK;
    set.defaultClass.clear();
    return admReply(cmd, admAnswerOfTable(policySets.update(txn, set, &PolicySet::defaultClass)));
}

static AdmRc deleteClass(AdmCmdDesc& cmd)
{
    ManagementClass one;
    if (const AdmRc rc = admOperands(cmd, 3, {aPattern(one.domain), aPattern(one.set), aPattern(one.name)})) return rc;
    return pmChangePolicy(cmd, {one.domain, one.set, one.name}, classChanged, [&](AdmChange& change) {
        if (const AdmRc rc = pmFind(cmd, change, one)) return rc;
        if (const AdmRc rc = admConfirm(cmd, PM_MGMTCLASS_DELETE_CONF, one.name, one.domain, one.set)) return rc;
        if (const AdmRc rc = forgetDefault(cmd, change, one)) return rc;
        change.tell(PM_MGMTCLASS_DELETED, one.name, one.domain, one.set);
        return admReply(cmd, pmDelete(change, one));
    });
}

static const AdmCommands commands{{"DEFINE MGMTCLASS", defineClass},
                                  {"UPDATE MGMTCLASS", updateClass},
                                  {"COPY MGMTCLASS", copyClass},
                                  {"DELETE MGMTCLASS", deleteClass}};

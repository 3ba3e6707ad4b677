// VALIDATE and ACTIVATE POLICYSET. An activation changes how all files of a domain are kept.
#include "accounts/settings.h"
#include "admin/policy/policychecks.h"
#include "messages/policy.h"
#include "policy/policy.h"
#include "policy/policypools.h"

namespace
{
struct Candidate {
    const AdmCmdDesc& cmd;
    TmTxnDesc* const txn;
    PolicySet set;
    PolicyClasses classes{}, active{};
    const bool isProtected = admIsArchRetProt();
};
} // namespace

// ---- Comparison with the active set --------------------------------------------------------------------------------

// Compares the set with the active one of domain `from`.
static AdmRc checkMissing(Candidate& candidate, const std::string& from)
{
    const PolicySet& set = candidate.set;
    TbRc failed = pmReadSet(candidate.txn, set.domain, set.name, candidate.classes);
    if (!failed) failed = pmReadSet(candidate.txn, from, pmActiveSet, candidate.active);
    if (failed) return admReply(candidate.cmd, admAnswerOfTable(failed));
    for (const auto& [id, old] : candidate.active) {
        const auto now = candidate.classes.find(id);
        if (now == candidate.classes.end()) {
            if (candidate.isProtected)
                return admTell(candidate.cmd, RC_NOTFOUND, PM_ACTIVATE_MC_MISSING_PROT, old.name, set.name, set.domain);
            outTextf(candidate.cmd.out, PM_ACTIVATE_MC_MISSING, old.name, set.name, set.domain);
            continue;
        }
        if (old.backup && !now->second.backup)
            outTextf(candidate.cmd.out, PM_ACTIVATE_BACKUP_CG_MISSING, old.backup->name, old.name, set.name, set.domain,
                     set.name);
        if (old.archive && !now->second.archive)
            outTextf(candidate.cmd.out, PM_ACTIVATE_ARCHIVE_CG_MISSING, old.archive->name, old.name, set.name,
                     set.domain, set.name);
    }
    return RC_OK;
}

AdmRc pmTellLostRules(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& from, const std::string& to)
{
    Candidate candidate{.cmd = cmd, .txn = txn, .set = {to, pmActiveSet}, .isProtected = false};
    return checkMissing(candidate, from);
}

// With archive retention protection, no change may shorten the time for which archives are kept.
static AdmRc checkRetention(const Candidate& candidate, const PolicyClass& one)
{
    const PolicySet& set = candidate.set;
    if (!one.archive)
        return admTell(candidate.cmd, RC_INVALIDCG, PM_ACTIVATE_ARCH_CG_MISSING_PROT, one.name, set.name, set.domain);
    const CopyGroup& now = *one.archive;
    if (now.beginsWithEvent && now.archiveDays == pmKeepForever)
        return admTell(candidate.cmd, RC_INVALIDCG, PM_ACTIVATE_EVENT_NOLIMIT, set.domain, set.name, one.name);
    const auto old = candidate.active.find(one.id);
    if (old == candidate.active.end() || !old->second.archive) return RC_OK;
    const CopyGroup& before = *old->second.archive;
    if (now.archiveDays < before.archiveDays)
        return admTell(candidate.cmd, RC_INVALIDCG, PM_ACTIVATE_RETVER_LOWERED, pmShowArchiveDays(now.archiveDays),
                       pmShowArchiveDays(before.archiveDays), set.domain, set.name, one.name);
    const int least = now.leastDays.value_or(0), leastBefore = before.leastDays.value_or(0);
    if (least < leastBefore)
        return admTell(candidate.cmd, RC_INVALIDCG, PM_ACTIVATE_RETMIN_LOWERED, std::to_string(least),
                       std::to_string(leastBefore), set.domain, set.name, one.name);
    return RC_OK;
}

// ---- The set itself ------------------------------------------------------------------------------------------------

static AdmRc checkGroup(const Candidate& candidate, const std::optional<CopyGroup>& group)
{
    if (!group) return RC_OK;
    bool takesFiles = false;
    if (const AdmRc rc = pmCheckDestination(candidate.cmd, candidate.txn, *group, takesFiles)) return rc;
    if (!takesFiles)
        return admTell(candidate.cmd, RC_INVDEST, PM_DEST_COPYPOOL, group->className, group->pool, group->set,
                       group->type == CopyType::backup ? "BACKUP" : "ARCHIVE");
    return pmCheckTocDestination(candidate.cmd, candidate.txn, *group);
}

static AdmRc checkMigration(const Candidate& candidate, const PolicyClass& one)
{
    if (one.technique == SpaceTechnique::none) return RC_OK;
    std::optional<PolicyPool> pool;
    if (const TbRc rc = pmFindPool(candidate.txn, one.migrationPool, pool))
        return admReply(candidate.cmd, admAnswerOfTable(rc));
    if (!pool) outTextf(candidate.cmd.out, PM_MIGDEST_NOT_DEFINED, one.name, one.migrationPool, one.set);
    if (pool && !pool->isPrimary())
        return admTell(candidate.cmd, RC_INVDEST, PM_MIGDEST_COPYPOOL, one.name, one.migrationPool, one.set);
    const bool needsBackup = one.needsBackup == 1;
    if (needsBackup && !one.backup)
        return admRefuse(candidate.cmd, RC_NOTFOUND, PM_MIGRATION_NEEDS_BACKUP_CG, one.name, one.set, one.domain);
    return RC_OK;
}

static AdmRc checkDefault(const Candidate& candidate)
{
    const PolicySet& set = candidate.set;
    for (const auto& [id, one] : candidate.classes) {
        if (one.name != set.defaultClass) continue;
        if (!one.backup) outTextf(candidate.cmd.out, PM_DEFMC_NO_BACKUP_CG, one.name, set.domain, set.name);
        if (!one.archive) outTextf(candidate.cmd.out, PM_DEFMC_NO_ARCHIVE_CG, one.name, set.domain, set.name);
        return RC_OK;
    }
    return admRefuse(candidate.cmd, RC_NOTFOUND, PM_NO_DEFAULT_MGMTCLASS, set.name, set.domain);
}

static AdmRc validate(Candidate& candidate)
{
    if (const AdmRc rc = checkMissing(candidate, candidate.set.domain)) return rc;
    for (const auto& [id, one] : candidate.classes) {
        if (candidate.isProtected)
            if (const AdmRc rc = checkRetention(candidate, one)) return rc;
        if (const AdmRc rc = checkGroup(candidate, one.backup)) return rc;
        if (const AdmRc rc = checkGroup(candidate, one.archive)) return rc;
        if (const AdmRc rc = checkMigration(candidate, one)) return rc;
    }
    return checkDefault(candidate);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

// Checks the set, and runs `work` on it if it is valid.
static AdmRc withValidSet(AdmCmdDesc& cmd, const std::function<AdmRc(AdmChange&, PolicyDomain&, PolicySet&)>& work)
{
    PolicySet set;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(set.domain), aPattern(set.name)})) return rc;
    if (const AdmRc rc = pmCheckNames(cmd, {set.domain, set.name})) return rc;
    if (const AdmRc rc = admDemandPolicy(cmd, set.domain)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        PolicyDomain domain;
        if (const AdmRc rc = pmFindDomain(cmd, change, set.domain, domain)) return rc;
        if (const AdmRc rc = pmFind(cmd, change, set)) return rc;
        Candidate candidate{cmd, change, set};
        if (const AdmRc rc = validate(candidate)) return rc;
        return work(change, domain, set);
    });
}

static AdmRc validateSet(AdmCmdDesc& cmd)
{
    return withValidSet(cmd, [](AdmChange& change, PolicyDomain&, PolicySet& set) {
        change.tell(PM_POLICYSET_VALID, set.name, set.domain);
        return RC_OK;
    });
}

static AdmRc activateSet(AdmCmdDesc& cmd)
{
    return withValidSet(cmd, [&cmd](AdmChange& change, PolicyDomain& domain, PolicySet& set) {
        if (const AdmRc rc = admConfirm(cmd, PM_POLICYSET_ACTIVATE_CONF, set.name, set.domain)) return rc;
        change.tell(PM_POLICYSET_ACTIVATED, set.name, set.domain);
        return admReply(cmd, pmActivate(change, domain, set, {cmd.administrator}));
    });
}

static const AdmCommands commands{{"VALIDATE POLICYSET", validateSet}, {"ACTIVATE POLICYSET", activateSet}};

// The policy with which every server begins.
#include "accounts/admin.h"
#include "policy/pm_private.h"

// Writes the first policy into empty tables: one activated domain whose set is stored twice, under
// its own name and as the active set. Each set gets one class with a backup and an archive group.
// All rows go into the caller's transaction, and the first failure stops the rest.
static constexpr const char* standard = "STANDARD"; // the name of the domain, its set and its class
// Registered in classIds and repeated in the domain, the classes and the groups; the audit reports
// rows that differ.
static constexpr std::uint32_t standardId = 15;

static PolicyDomain makeDomain(const Date& today)
{
    PolicyDomain domain{standard, "Installed default policy domain."};
    // The set, the default class, its id and the date must be filled together, or the audit takes
    // the activation for broken.
    domain.activatedSet = domain.defaultClass = standard;
    domain.defaultClassId = standardId;
    domain.activated = domain.changed = today;
    domain.changedBy = serverConsole;
    return domain;
}

static TbRc insertGroup(TmTxnDesc* txn, const ManagementClass& owner, CopyType type)
{
    CopyGroup group{owner.domain, owner.set, owner.name, type};
    group.classId = owner.id;
    group.changed = owner.changed;
    group.changedBy = owner.changedBy;
    if (type == CopyType::backup) {
        group.versionsExisting = 2;
        group.versionsDeleted = 1;
        group.extraDays = 30;
        group.onlyDays = 60;
        group.pool = "BACKUPPOOL";
    } else {
        group.frequencyDays = pmOnCommand;
        group.mode = CopyMode::absolute;
        group.pool = "ARCHIVEPOOL";
    }
    return copyGroups.insert(txn, group);
}

static TbRc insertSet(TmTxnDesc* txn, const char* name, const Date& today)
{
    const PolicySet set{standard, name, "Installed default policy set.", standard, today, serverConsole};
    const ManagementClass inside{standard, name,         standard, standardId, "Installed default management class.",
                                 today,    serverConsole};
    TbRc rc = policySets.insert(txn, set);
    if (!rc) rc = managementClasses.insert(txn, inside);
    if (!rc) rc = insertGroup(txn, inside, CopyType::backup);
    return rc ? rc : insertGroup(txn, inside, CopyType::archive);
}

TbRc pmInstall(TmTxnDesc* txn)
{
    const Date today = localDate();
    // This row is what tells the next start that policy is installed.
    TbRc rc = policyAttributes.insert(txn, {});
    if (!rc) rc = classIds.insert(txn, {standard, standardId});
    if (!rc) rc = policyDomains.insert(txn, makeDomain(today));
    for (const char* const set : {pmActiveSet, standard})
        if (!rc) rc = insertSet(txn, set, today);
    return rc;
}

// The policy of all domains, in memory. It is read anew when a transaction that has changed it commits.
#include "policy/policy.h"

#include <atomic>

#include "policy/pm_private.h"

Directory<Policy> policyDirectory;

// A domain without an active set has a Policy in the directory too, but callers get null for it,
// just as for an unknown domain.
PolicyPointer pmOpenDomain(std::string_view domain)
{
    const PolicyPointer policy = policyDirectory.find(domain);
    return policy && policy->isActivated() ? policy : nullptr;
}

static PolicySource remoteSource = nullptr;
void pmSetSource(PolicySource source) { remoteSource = source; }

PolicyPointer pmOpenDomain(std::uint32_t nodeId)
{
    // Once a source is set, it alone answers for nodes, and its null is final: this server's own
    // tables are not asked as well.
    if (remoteSource) return remoteSource(nodeId);
    const auto node = nodeDirectory.find(nodeId);
    return node ? pmOpenDomain(node->domain) : nullptr;
}

const PolicyClass* Policy::findClass(std::uint32_t classId) const
{
    // Only the id 1 is translated. With a defaultClassId of 57, an object with class 1 gets class
    // 57, and gets another class as soon as a later Policy names one.
    const auto at = classes.find(classId == pmDefaultClass ? defaultClassId : classId);
    return at == classes.end() ? nullptr : &at->second;
}

const PolicyClass* Policy::findClass(std::string_view className) const
{
    // DEFAULT is resolved by id, before the names are compared. Other names need a walk through
    // the map, as it is sorted by id.
    if (className == "DEFAULT") return findClass(defaultClassId);
    for (const auto& [classId, one] : classes)
        if (one.name == className) return &one;
    return nullptr;
}

const CopyGroup* Policy::group(std::uint32_t classId, CopyType type) const
{
    const PolicyClass* const one = findClass(classId);
    if (!one) return nullptr;
    const std::optional<CopyGroup>& found = type == CopyType::backup ? one->backup : one->archive;
    // The pointer leads into this Policy, so the caller must hold its PolicyPointer for as long as
    // it uses the group.
    return found ? &*found : nullptr;
}

std::optional<BackupDays> Policy::backupDays(std::uint32_t classId) const
{
    // This test must precede group(), because the grace period is kept in the domain and not in a
    // copy group.
    if (classId == pmGraceClass) return BackupDays{backupGraceDays, backupGraceDays};
    const CopyGroup* const found = group(classId, CopyType::backup);
    if (!found) return {};
    return BackupDays{found->extraDays.value_or(pmNoLimit), found->onlyDays.value_or(pmNoLimit)};
}

std::optional<ArchiveDays> Policy::archiveDays(std::uint32_t classId) const
{
    if (classId == pmGraceClass) return ArchiveDays{archiveGraceDays};
    const CopyGroup* const found = group(classId, CopyType::archive);
    if (!found) return {};
    if (!found->beginsWithEvent) return ArchiveDays{found->archiveDays};
    return ArchiveDays{found->archiveDays, true, found->leastDays};
}

TbRc pmReadSet(TmTxnDesc* txn, const std::string& domain, const std::string& set, PolicyClasses& classes)
{
    TbRc rc;
    // Classes must be read first, because each copy group is then attached to the class with its
    // id. A scan reports its error through rc only after the loop, so on failure the map can be
    // partly filled.
    for (const ManagementClass& row : managementClasses.scan(txn, rc, domain, set)) classes[row.id] = {row};
    if (rc) return rc;
    for (const CopyGroup& row : copyGroups.scan(txn, rc, domain, set)) {
        const auto owner = classes.find(row.classId);
        if (owner == classes.end()) continue;
        (row.type == CopyType::backup ? owner->second.backup : owner->second.archive) = row;
    }
    return rc;
}

static TbRc readDomain(TmTxnDesc* txn, const std::string& name, PolicyPointer& found)
{
    static std::atomic<std::uint32_t> lastId;
    PolicyDomain row{name};
    // A missing domain is no error: found stays null, and refresh() then publishes null under this
    // name.
    if (const TbRc rc = policyDomains.fetch(txn, row)) return rc == tbNotFound ? tbOk : rc;
    const auto policy = std::make_shared<Policy>();
    policy->name = name;
    policy->id = ++lastId;
    policy->activatedSet = row.activatedSet;
    policy->defaultClassId = row.defaultClassId;
    policy->activated = row.activated.value_or(noDate);
    policy->backupGraceDays = row.backupGraceDays;
    policy->archiveGraceDays = row.archiveGraceDays;
    policy->activePools = pmDecodePools(row.activePools);
    // found shares the object whose classes are still to be read. If that fails, the policy is
    // incomplete, and the returned code must keep it from being published.
    found = policy;
    return pmReadSet(txn, name, pmActiveSet, policy->classes);
}

static TbRc refresh(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    PolicyPointer policy;
    const TbRc rc = readDomain(txn, name, policy);
    // The lambda holds copies of the name and the pointer, since it is called after this function
    // has returned.
    publish = [name, policy](AdmOwnView* own) { policyDirectory.publish(name, policy, own); };
    return rc;
}

static void followDomain(TmTxnDesc* txn, TbColumns key, int column)
{
    // A refresh makes a new Policy with a new id, so it is skipped for changes that no reader of a
    // Policy could notice.
    const bool isSeen = column != policyDomains.columnOf(&PolicyDomain::nodeCount) && // a Policy lacks both columns
                        column != policyDomains.columnOf(&PolicyDomain::pending);
    if (isSeen) admRefreshAtCommit(txn, refresh, key[0].text());
}

static void followSet(TmTxnDesc* txn, TbColumns key, int)
{
    // Edits to other sets do not touch the policy in force.
    if (key[1].text() == pmActiveSet) admRefreshAtCommit(txn, refresh, key[0].text());
}

TbRc pmLoadPolicy(TmTxnDesc* txn)
{
    tbFollow(policyDomains.name, followDomain);
    tbFollow(managementClasses.name, followSet);
    tbFollow(copyGroups.name, followSet);
    TbRc rc;
    AdmPublish publish;
    policyDirectory.clear();
    for (const PolicyDomain& row : policyDomains.scan(txn, rc)) {
        // Each domain is published as soon as it is read, so a failure leaves the earlier ones in
        // the directory and ends the load.
        if (const TbRc failed = refresh(txn, row.name, publish)) return failed;
        publish(nullptr);
    }
    return rc;
}

// Sends and receives managed domains. When a received domain replaces an older one, the active policy set stays.
#include "policy/pmmanaged.h"

#include "accounts/admin.h"
#include "command/operands.h"
#include "messages/policy.h"
#include "output/outmsg.h"
#include "policy/policypools.h"

// ---- On the configuration manager ----------------------------------------------------------------------------------

static TbRc readRows(TmTxnDesc* txn, const std::string& name, PolicyRows& rows)
{
    // The scan reports a failure through rc, which is returned after the loop. The set's name is
    // in PolicySet::name but in the set member of the other two rows, so setOf picks it. Rows of
    // the active set are left out because a managed server keeps its own.
    const auto readDrafts = [&](const auto& table, auto& drafts, auto setOf) {
        TbRc rc;
        for (const auto& row : table.scan(txn, rc, name))
            if (setOf(row) != pmActiveSet) drafts.push_back(row);
        return rc;
    };
    rows.domain.name = name;
    TbRc rc = policyDomains.fetch(txn, rows.domain);
    if (!rc) rc = readDrafts(policySets, rows.sets, [](const PolicySet& set) { return set.name; });
    if (!rc) rc = readDrafts(managementClasses, rows.classes, [](const ManagementClass& one) { return one.set; });
    if (!rc) rc = readDrafts(copyGroups, rows.groups, [](const CopyGroup& group) { return group.set; });
    if (rc) return rc;
    // Pools travel by name, since the managed server has its own ids and looks them up in
    // findPools. A deleted pool has an empty name and is left out.
    for (const std::int32_t id : pmDecodePools(rows.domain.activePools))
        if (const std::string pool = pmPoolName(txn, id); !pool.empty()) rows.activePools.push_back(pool);
    return tbOk;
}

AdmAnswer pmSendManagedDomain(SmSession& sess, const std::string& domain)
{
    PolicyRows rows;
    {
        TmTxn txn(HERE); // ended before anything is sent: the peer may be slow
        PolicyDomain locked;
        // Changes of policy take the same lock, so the rows that readRows collects from four
        // tables belong together.
        if (const AdmAnswer answer = pmLockDomain(txn, domain, locked)) return answer;
        if (const TbRc rc = readRows(txn, domain, rows)) return admAnswerOfTable(rc);
    }
    return pmSendRows(sess, rows) ? admOk : admInternal;
}

// ---- On the managed server -----------------------------------------------------------------------------------------

static bool isName(const std::string& name) { return !name.empty() && admIsObjectName(name, pmLongestName); }

// Turns the received names into ids of this server. A name that is unknown here, or is no
// active-data pool, gives a message and is skipped, so the domain still arrives. The list stops at
// pmMostActivePools: of 12 usable names the first 10 are kept.
static AdmAnswer findPools(TmTxnDesc* txn, const ReceivedDomain& received, std::string& pools)
{
    PoolIds ids;
    for (const std::string& name : received.activePools) {
        std::optional<PolicyPool> pool;
        if (const TbRc rc = pmFindPool(txn, name, pool)) return admAnswerOfTable(rc);
        if (!pool || !pool->isActiveData())
            outMsgf(PM_ADP_NOT_DEFINED, received.domain.name, name);
        else if (ids.size() < pmMostActivePools)
            ids.push_back(pool->id);
    }
    pools = pmEncodePools(ids);
    return admOk;
}

// Removes the domain's row and its draft sets, but not the active set with its classes and copy
// groups. pmDelete of the whole domain would not do here: it also takes the active set, the
// administrators' rights and what pmBelongings removes.
static AdmAnswer removeDrafts(TmTxnDesc* txn, const PolicyDomain& domain)
{
    std::vector<PolicySet> drafts;
    TbRc rc = policySets.list(txn, drafts, domain.name);
    std::erase_if(drafts, [](const PolicySet& set) { return set.name == pmActiveSet; });
    if (!rc) rc = policyDomains.remove(txn, domain);
    if (rc) return admAnswerOfTable(rc);
    for (const PolicySet& set : drafts)
        if (const AdmAnswer answer = pmDelete(txn, set)) return answer;
    return admOk;
}

// The outcome is told in fate, and the answer is an error only if the work itself failed. A
// missing domain gives ccAbsent and one that still has nodes gives ccInUse, both with admOk.
AdmAnswer pmDeleteManagedDomain(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    PolicyDomain domain;
    const AdmAnswer answer = pmLockDomain(txn, name, domain);
    fate = answer == admNoDomain ? ccAbsent : ccGone;
    if (answer) return answer == admNoDomain ? admOk : answer;
    // The fate is already ccGone although the row is still there. makeRoom needs the old row
    // later, to carry over its node count and activation.
    if (reason == CcDeletion::replacesManaged) return admOk;
    if (domain.nodeCount == 0) return pmDelete(txn, domain);
    fate = ccInUse;
    return admOk;
}

// Carries over what belongs to this server: the number of nodes and the fields that describe the
// active set, which stays. The pending changes are not carried over, because the drafts they were
// about are removed.
static AdmAnswer makeRoom(TmTxnDesc* txn, PolicyDomain& domain)
{
    PolicyDomain old;
    if (const AdmAnswer answer = pmLockDomain(txn, domain.name, old)) return answer == admNoDomain ? admOk : answer;
    domain.nodeCount = old.nodeCount;
    domain.activatedSet = old.activatedSet;
    domain.defaultClass = old.defaultClass;
    domain.defaultClassId = old.defaultClassId;
    domain.activated = old.activated;
    return removeDrafts(txn, old);
}

template <typename Row> static AdmAnswer insert(TmTxnDesc* txn, const Table<Row>& table, Row& row)
{
    admSign(row, admConfigManager);
    return admAnswerOfTable(table.insert(txn, row));
}

AdmAnswer pmAddManagedDomain(TmTxnDesc* txn, const ReceivedDomain& received)
{
    PolicyDomain domain = received.domain;
    if (!isName(domain.name)) return admBadName;
    // The old row must be gone before the insert, as both have the same key.
    if (const AdmAnswer answer = makeRoom(txn, domain)) return answer;
    if (const AdmAnswer answer = findPools(txn, received, domain.activePools)) return answer;
    return insert(txn, policyDomains, domain);
}

AdmAnswer pmAddManagedPolicySet(TmTxnDesc* txn, PolicySet set)
{
    PolicyDomain domain{set.domain};
    // A received set named ACTIVE would collide with the one that stays in force.
    if (!isName(set.name) || set.name == pmActiveSet) return admBadName;
    if (const TbRc rc = policyDomains.fetch(txn, domain)) return admAnswerOfTable(rc);
    return insert(txn, policySets, set);
}

AdmAnswer pmAddManagedMgmtClass(TmTxnDesc* txn, ManagementClass one)
{
    PolicySet set{one.domain, one.set};
    if (!isName(one.name) || one.set == pmActiveSet) return admBadName;
    if (const TbRc rc = policySets.fetch(txn, set)) return admAnswerOfTable(rc);
    // The class gets the id that its name has on this server, or a new one. The manager's id would
    // mean nothing here, and objects are bound by id.
    if (const AdmAnswer answer = pmGetClassId(txn, one.name, one.id)) return answer;
    return insert(txn, managementClasses, one);
}

AdmAnswer pmAddManagedCopyGroup(TmTxnDesc* txn, CopyGroup group)
{
    ManagementClass owner{group.domain, group.set, group.className};
    // pmReadGroup casts the type straight from the number in the verb, so other values than these
    // two can arrive.
    if (group.set == pmActiveSet || (group.type != CopyType::backup && group.type != CopyType::archive))
        return admBadName;
    if (const TbRc rc = managementClasses.fetch(txn, owner)) return admAnswerOfTable(rc);
    // The older verb brings no class id, so it comes from the class just fetched.
    group.classId = owner.id;
    return insert(txn, copyGroups, group);
}

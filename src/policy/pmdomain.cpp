// Starts policy, and puts nodes into domains.
#include "policy/pmdomain.h"

#include <set>

#include "output/outmsg.h"
#include "policy/pm_private.h"
#include "policy/pmset.h"

// Puts nodes into domains and keeps the nodeCount of each domain in step with its rows in
// domainMembers. Administration reaches putNode through the routines that pmInit registers; a move
// is a removeMember followed by an assign in the caller's transaction. Locks are held until that
// transaction ends, so count and rows change together.
AdmAnswer pmLock(TmTxnDesc* txn, LockType lock, std::string_view name)
{
    return tmLock(HERE, txn, lock, 0, name, LockMode::exclusive) == lockGranted ? admOk : admLockConflict;
}

const PmBelongings* pmBelongings;
// Only the pointer is kept, so the routines must live as long as policy uses them. Null means that
// there is nothing else to delete.
void pmSetBelongings(const PmBelongings* belongings) { pmBelongings = belongings; }

static AdmAnswer assign(TmTxnDesc* txn, std::uint32_t nodeId, std::string_view name)
{
    PolicyDomain domain;
    if (const AdmAnswer answer = pmLockDomain(txn, name, domain)) return answer;
    // Without an activated set the domain has no rules to serve a node, so it takes none.
    if (domain.activatedSet.empty()) return admNoPolicySet;
    domain.nodeCount++;
    const TbRc rc = domainMembers.insert(txn, {nodeId, domain.name});
    return admAnswerOfTable(rc ? rc : policyDomains.update(txn, domain, &PolicyDomain::nodeCount));
}

static AdmAnswer findMember(TmTxnDesc* txn, DomainMember& member)
{
    const TbRc rc = domainMembers.fetch(txn, member);
    return rc == tbNotFound ? admNoNode : admAnswerOfTable(rc);
}

static AdmAnswer removeMember(TmTxnDesc* txn, const DomainMember& member)
{
    PolicyDomain domain;
    if (const AdmAnswer answer = pmLockDomain(txn, member.domain, domain)) return answer;
    if (domain.nodeCount == 0) {
        outDiagf(HERE, "Domain %s has more nodes than it has counted.", domain.name.c_str());
        return admInternal;
    }
    // What belongs to the member goes first; if that is refused, count and row are still
    // untouched.
    if (pmBelongings)
        if (const AdmAnswer answer = pmBelongings->removeOfMember(txn, member.node, domain.name)) return answer;
    domain.nodeCount--;
    const TbRc rc = domainMembers.remove(txn, member);
    return admAnswerOfTable(rc ? rc : policyDomains.update(txn, domain, &PolicyDomain::nodeCount));
}

AdmAnswer pmRemoveNodeDomain(TmTxnDesc* txn, std::uint32_t nodeId)
{
    DomainMember member{nodeId};
    const AdmAnswer answer = findMember(txn, member);
    return answer ? answer : removeMember(txn, member);
}

static AdmAnswer putNode(TmTxnDesc* txn, std::uint32_t nodeId, std::string_view name)
{
    DomainMember member{nodeId};
    const AdmAnswer missing = findMember(txn, member);
    if (missing) return missing == admNoNode ? assign(txn, nodeId, name) : missing;
    if (member.domain == name) return admOk; // the node keeps its schedules
    PolicyDomain domain;
    // Both domains are locked in the order of their names before anything changes. Two moves, from
    // A to B and from B to A, thus both begin with A and cannot block each other.
    for (const std::string& next : std::set<std::string>{member.domain, std::string(name)}) // sorted by name
        if (const AdmAnswer answer = pmLockDomain(txn, next, domain)) return answer;
    const AdmAnswer answer = removeMember(txn, member);
    // If assign fails, the removal has been written already, so the caller must not commit after
    // any answer but admOk.
    return answer ? answer : assign(txn, nodeId, name);
}

std::string pmDomainNameForNode(std::uint32_t nodeId)
{
    const auto node = nodeDirectory.find(nodeId);
    return node ? node->domain : "";
}

static std::vector<std::string> allDomains()
{
    std::vector<std::string> names;
    for (const PolicyPointer& policy : policyDirectory.all()) names.push_back(policy->name);
    return names;
}

static TbRc start(TmTxnDesc* txn)
{
    PolicyAttributes attributes;
    TbRc rc = policyAttributes.fetch(txn, attributes);
    // The missing attributes mark a new server. The default policy is installed in the same
    // transaction that then loads it.
    if (rc == tbNotFound) rc = pmInstall(txn);
    return rc ? rc : pmLoadPolicy(txn);
}

int pmInit()
{
    static constexpr AdmDomains domains{putNode, allDomains};
    TmTxn txn(HERE);
    int rc = start(txn);
    if (!rc) rc = txn.end();
    if (rc)
        outDiagf(HERE, "The policy domains cannot be read, result %d.", rc);
    else
        admSetDomains(&domains);
    return rc;
}

void pmHalt()
{
    // Unregistered first, because allDomains reads the directory that is cleared next.
    admSetDomains(nullptr);
    policyDirectory.clear();
}

// Commands on policy domains. Changes of a domain's own values take effect at once.
#include <algorithm>

#include "accounts/accounts.h"
#include "admin/policy/archives.h"
#include "admin/policy/policycommands.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/policy.h"
#include "policy/pmpools.h"
#include "policy/policypools.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmRc readOperands(AdmCmdDesc& cmd, PolicyDomain& domain, std::optional<std::string>& pools)
{
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(domain.name)},
                        {{"DESCRIPTION", aText(domain.description, SIZE_MAX)},
                         {"BACKRETENTION", aNumber(domain.backupGraceDays, 0, 9999), PM_INV_BACKRETENTION},
                         {"ARCHRETENTION", aNumber(domain.archiveGraceDays, 0, 30000), PM_INV_ARCHRETENTION},
                         {"ACTIVEDESTINATION", aText(pools, SIZE_MAX)}}))
        return rc;
    if (const AdmRc rc = pmCheckNames(cmd, {domain.name})) return rc;
    return pmCheckDescription(cmd, PM_DOMAIN_DESC_TOO_LONG, domain.description);
}

static AdmRc findActivePool(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, PoolIds& ids)
{
    std::optional<PolicyPool> pool;
    if (!admIsObjectName(name, pmLongestName)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, name);
    if (const TbRc rc = pmFindPool(txn, name, pool)) return admReply(cmd, admAnswerOfTable(rc));
    if (!pool) return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_DEFINED, name);
    if (!pool->isActiveData()) return admRefuse(cmd, RC_INVDEST, ADM_DOM_NOT_ADP, name, pool->id);
    if (std::find(ids.begin(), ids.end(), pool->id) != ids.end())
        return admRefuse(cmd, RC_SYNTAX, ADM_DOM_ADP_DUPLICATE, name);
    ids.push_back(pool->id);
    return ids.size() > pmMostActivePools ? admRefuse(cmd, RC_SYNTAX, ADM_DOM_ADP_TOO_MANY) : RC_OK;
}

static AdmRc putPools(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::optional<std::string>& names,
                      PolicyDomain& domain)
{
    if (!names) return RC_OK;
    PoolIds ids;
    std::string_view rest(*names), name;
    while (strNextCommaItem(rest, name))
        if (const AdmRc rc = findActivePool(cmd, txn, strUpper(name), ids)) return rc;
    domain.activePools = pmEncodePools(ids);
    return RC_OK;
}

// ---- Commands ------------------------------------------------------------------------------------------------------

// Locks the name of a new domain.
static AdmRc reserveName(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name)
{
    PolicyDomain taken;
    const AdmAnswer answer = pmLockDomain(txn, name, taken);
    if (answer == admNoDomain) return RC_OK;
    return answer ? admReply(cmd, answer) : admRefuse(cmd, RC_EXISTS, PM_DOMAIN_EXISTS, name);
}

static AdmRc insertDomain(const AdmCmdDesc& cmd, TmTxnDesc* txn, PolicyDomain& domain)
{
    admSign(domain, cmd.administrator);
    return admReply(cmd, admAnswerOfTable(policyDomains.insert(txn, domain)));
}

static AdmRc defineDomain(AdmCmdDesc& cmd)
{
    PolicyDomain domain;
    std::optional<std::string> pools;
    if (const AdmRc rc = readOperands(cmd, domain, pools)) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = reserveName(cmd, change, domain.name)) return rc;
        if (const AdmRc rc = putPools(cmd, change, pools, domain)) return rc;
        change.tell(PM_DOMAIN_DEFINED, domain.name);
        return insertDomain(cmd, change, domain);
    });
}

// With archive retention protection, a domain whose nodes have archives cannot get a shorter grace period for archives.
static AdmRc checkFewerDays(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PolicyDomain& domain, std::uint16_t daysBefore)
{
    if (domain.archiveGraceDays >= daysBefore) return RC_OK;
    for (const auto& node : nodeDirectory.all())
        if (node->domain == domain.name)
            if (const AdmRc rc = admDemandNoArchives(cmd, txn, node->id)) return rc;
    return RC_OK;
}

static AdmRc updateDomain(AdmCmdDesc& cmd)
{
    PolicyDomain domain;
    std::optional<std::string> pools;
    if (const AdmRc rc = readOperands(cmd, domain, pools)) return rc;
    if (!pmHasKeywords(cmd)) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    if (const AdmRc rc = admDemandPolicy(cmd, domain.name)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = pmFindDomain(cmd, change, std::string(domain.name), domain)) return rc;
        const std::uint16_t daysBefore = domain.archiveGraceDays;
        if (const AdmRc rc = readOperands(cmd, domain, pools)) return rc; // changes only the values that were given
        if (const AdmRc rc = checkFewerDays(cmd, change, domain, daysBefore)) return rc;
        if (const AdmRc rc = putPools(cmd, change, pools, domain)) return rc;
        change.tell(PM_DOMAIN_UPDATED, domain.name);
        return pmReplace(cmd, change, policyDomains, domain);
    });
}

static AdmRc copyDomain(AdmCmdDesc& cmd)
{
    PolicyDomain from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(from.name), aPattern(to.name)})) return rc;
    if (const AdmRc rc = pmCheckNames(cmd, {to.name})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (to.name < from.name) // domains are locked in the order of their names
            if (const AdmRc rc = reserveName(cmd, change, to.name)) return rc;
        if (const AdmRc rc = pmFindDomain(cmd, change, std::string(from.name), from)) return rc;
        if (const AdmRc rc = reserveName(cmd, change, to.name)) return rc;
        const std::string name = to.name;
        to = from;
        to.name = name;
        to.nodeCount = 0;
        if (to.activated) to.activated = localDate();
        if (const AdmAnswer answer = pmCopyInside(change, from, to, {cmd.administrator})) return admReply(cmd, answer);
        change.tell(PM_DOMAIN_COPIED, from.name, to.name);
        return insertDomain(cmd, change, to);
    });
}

static AdmRc deleteDomain(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        PolicyDomain domain;
        if (const AdmRc rc = pmFindDomain(cmd, change, name, domain)) return rc;
        if (domain.nodeCount) return admRefuse(cmd, RC_ISREFERENCED, PM_DOMAIN_HAS_NODES, name);
        if (const AdmRc rc = admConfirm(cmd, PM_DOMAIN_DELETE_CONF, name)) return rc;
        change.tell(PM_DOMAIN_DELETED, name);
        return admReply(cmd, pmDelete(change, domain));
    });
}

static const AdmCommands commands{{"DEFINE DOMAIN", defineDomain},
                                  {"UPDATE DOMAIN", updateDomain},
                                  {"COPY DOMAIN", copyDomain},
                                  {"DELETE DOMAIN", deleteDomain}};

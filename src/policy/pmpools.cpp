// Lists of active-data pools. A stored list has the number of ids and then the ids, each in four bytes, big-endian.
#include "policy/pmpools.h"

#include <algorithm>

#include "kernel/bytes.h"
#include "policy/pm_private.h"
#include "policy/pmset.h"
#include "policy/policypools.h"

// Converts lists of pool ids to and from the bytes in a domain's row, and finds or changes the
// places where policy refers to a pool. The questions about a pool are answered from the policy
// and node directories, without a transaction. Changes go through withAllDomains, which locks one
// domain after the other and hands its fresh row to the work. Domains hold pools by id, while
// classes and copy groups hold them by name, so deleting a pool edits the lists and renaming one
// edits only the classes and groups.
std::string pmEncodePools(const PoolIds& pools)
{
    if (pools.empty()) return {};
    // The ids 5 and 7 take 12 bytes: the count 2, then 5, then 7. An empty list is stored as an
    // empty string, without a count.
    std::string bytes(4 * (1 + pools.size()), '\0');
    putBe32(&bytes[0], static_cast<std::uint32_t>(pools.size()));
    for (std::size_t i = 0; i < pools.size(); i++) putBe32(&bytes[4 * (i + 1)], static_cast<std::uint32_t>(pools[i]));
    return bytes;
}

PoolIds pmDecodePools(std::string_view bytes)
{
    PoolIds pools;
    // Starts behind the count and goes by the length alone, so 12 bytes give the ids at 4 and 8.
    // An empty string gives no ids, and a last id with fewer than four bytes is ignored.
    for (std::size_t at = 4; at + 4 <= bytes.size(); at += 4)
        pools.push_back(static_cast<std::int32_t>(be32(&bytes[at])));
    return pools;
}

std::vector<std::string> pmGetPoolNames(TmTxnDesc* txn, const PolicyDomain& domain)
{
    std::vector<std::string> names;
    for (const std::int32_t id : pmDecodePools(domain.activePools)) names.push_back(pmPoolName(txn, id));
    std::erase(names, ""); // names of deleted pools are empty
    std::sort(names.begin(), names.end());
    return names;
}

static bool lists(const PoolIds& pools, std::int32_t pool)
{
    return std::find(pools.begin(), pools.end(), pool) != pools.end();
}

bool pmTestActiveDataPool(std::int32_t pool)
{
    const auto domains = policyDirectory.all();
    return std::any_of(domains.begin(), domains.end(),
                       [pool](const PolicyPointer& domain) { return lists(domain->activePools, pool); });
}

std::vector<std::uint32_t> pmGetActiveDataNodeList(std::int32_t pool)
{
    std::vector<std::uint32_t> ids;
    for (const auto& node : nodeDirectory.all()) {
        const PolicyPointer domain = policyDirectory.find(node->domain);
        if (domain && lists(domain->activePools, pool)) ids.push_back(node->id);
    }
    return ids;
}

// The directory gives only the names. Each row is read again under its lock, and a domain that no
// longer has a row is skipped. The first failure ends the loop and is the answer.
template <typename Work> static AdmAnswer withAllDomains(TmTxnDesc* txn, Work work)
{
    for (const PolicyPointer& policy : policyDirectory.all()) {
        PolicyDomain domain;
        AdmAnswer failed = pmLockDomain(txn, policy->name, domain);
        if (failed == admNoDomain) continue;
        if (!failed) failed = work(domain);
        if (failed) return failed;
    }
    return admOk;
}

static AdmAnswer deleteFrom(TmTxnDesc* txn, PolicyDomain& domain, std::int32_t pool)
{
    PoolIds pools = pmDecodePools(domain.activePools);
    // Domains that do not list the pool are locked but not written.
    if (std::erase(pools, pool) == 0) return admOk;
    domain.activePools = pmEncodePools(pools);
    return admAnswerOfTable(policyDomains.update(txn, domain, &PolicyDomain::activePools));
}

AdmAnswer pmDeleteActiveDataPool(TmTxnDesc* txn, std::int32_t pool)
{
    return withAllDomains(txn, [=](PolicyDomain& domain) { return deleteFrom(txn, domain, pool); });
}

// Replaces the text in these fields, in all rows of the domain.
template <typename Row, typename... Field>
static TbRc replaceText(TmTxnDesc* txn, const Table<Row>& table, const std::string& domain, const std::string& from,
                        const std::string& to, Field... fields)
{
    // Rows are collected first and updated later, so the table does not change under the scan.
    // After a failed scan, nothing is updated.
    std::vector<Row> found;
    TbRc rc;
    for (const Row& row : table.scan(txn, rc, domain))
        if (((row.*fields == from) || ...)) found.push_back(row);
    for (Row& row : found) {
        ((row.*fields = row.*fields == from ? to : row.*fields), ...);
        if (!rc) rc = table.update(txn, row, fields...);
    }
    return rc;
}

AdmAnswer pmRenamePool(TmTxnDesc* txn, const std::string& from, const std::string& to)
{
    return withAllDomains(txn, [&](const PolicyDomain& domain) {
        TbRc rc = replaceText(txn, managementClasses, domain.name, from, to, &ManagementClass::migrationPool);
        if (!rc) rc = replaceText(txn, copyGroups, domain.name, from, to, &CopyGroup::pool, &CopyGroup::tocPool);
        return admAnswerOfTable(rc);
    });
}

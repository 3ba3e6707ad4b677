// Steps that many policy commands share.
#include "admin/policy/policycommands.h"

#include <algorithm>

#include "messages/policy.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

AdmRc pmCheckNames(const AdmCmdDesc& cmd, const PolicyNames& names)
{
    const auto isWrong = [](const std::string& name) { return !name.empty() && !admIsObjectName(name, pmLongestName); };
    if (isWrong(names.domain)) return admRefuse(cmd, RC_SYNTAX, PM_INV_DOMAIN_NAME, names.domain);
    if (isWrong(names.set) && names.set != pmImportedSet)
        return admRefuse(cmd, RC_SYNTAX, PM_INV_POLICYSET_NAME, names.set);
    if (names.set == pmActiveSet) return admRefuse(cmd, RC_SYNTAX, PM_ACTIVE_SET_UNCHANGEABLE);
    if (isWrong(names.className)) return admRefuse(cmd, RC_SYNTAX, PM_INV_MC_NAME, names.className);
    return RC_OK;
}

AdmRc pmCheckDescription(const AdmCmdDesc& cmd, Message<Text, Int> refusal, const std::string& text)
{
    constexpr int longest = 255;
    return text.size() <= longest ? RC_OK : admRefuse(cmd, RC_SYNTAX, refusal, longest);
}

bool pmHasKeywords(const AdmCmdDesc& cmd)
{
    return std::any_of(cmd.tokens.begin(), cmd.tokens.end(), [](const AdmToken& token) { return token.isKeyword; });
}

// ---- Common steps --------------------------------------------------------------------------------------------------

AdmRc pmChangePolicy(const AdmCmdDesc& cmd, const PolicyNames& names, PmChange what, const PolicyWork& work)
{
    if (const AdmRc rc = pmCheckNames(cmd, names)) return rc;
    if (const AdmRc rc = admDemandPolicy(cmd, names.domain)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        PolicyDomain domain;
        if (const AdmRc rc = pmFindDomain(cmd, change, names.domain, domain)) return rc;
        if (const AdmRc rc = work(change)) return rc;
        return admReply(cmd, pmSetPending(change, domain, what));
    });
}

AdmRc pmFindDomain(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string_view name, PolicyDomain& domain)
{
    return admReply(cmd, pmLockDomain(txn, name, domain), {{admNoDomain, PM_DOMAIN_NOT_DEFINED, RC_NOTFOUND}}, name);
}

AdmRc pmFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, PolicySet& set)
{
    const TbRc rc = policySets.fetch(txn, set);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, PM_POLICYSET_NOT_DEFINED, set.name, set.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

AdmRc pmFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, ManagementClass& one)
{
    const TbRc rc = managementClasses.fetch(txn, one);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, PM_MGMTCLASS_NOT_DEFINED, one.name, one.domain, one.set);
    return admReply(cmd, admAnswerOfTable(rc));
}

// The words by which people give the commands on policy, and the steps that many of these take.
#include "admin/policycommands.h"

#include <algorithm>

#include "messages/command.h"
#include "messages/policy.h"

// Ties the commands on domains, policy sets, management classes and copy groups to their handlers,
// and supplies the steps these handlers share. The table is registered during static
// initialisation. A handler that changes policy goes through pmChangePolicy, which puts the
// handler's own work between locking the domain and marking it as changed. The find functions turn
// a missing row into a refusal that names it, and other table results into a general answer.
static constexpr AdmCommandRow rows[] = {
    {"DEFINE", 3, "DOMAIN", 2, pmDefineDomain},
    {"UPDATE", 3, "DOMAIN", 2, pmUpdateDomain},
    {"COPY", 3, "DOMAIN", 2, pmCopyDomain},
    {"DELETE", 3, "DOMAIN", 2, pmDeleteDomain},
    {"QUERY", 1, "DOMAIN", 2, pmQueryDomain},

    {"DEFINE", 3, "POLICYSET", 2, pmDefinePolicySet},
    {"UPDATE", 3, "POLICYSET", 2, pmUpdatePolicySet},
    {"COPY", 3, "POLICYSET", 2, pmCopyPolicySet},
    {"DELETE", 3, "POLICYSET", 2, pmDeletePolicySet},
    {"ASSIGN", 2, "DEFMGMTCLASS", 5, pmAssignDefMgmtClass},
    {"VALIDATE", 3, "POLICYSET", 2, pmValidatePolicySet},
    {"ACTIVATE", 3, "POLICYSET", 2, pmActivatePolicySet},
    {"QUERY", 1, "POLICYSET", 2, pmQueryPolicySet},

    {"DEFINE", 3, "MGMTCLASS", 2, pmDefineMgmtClass},
    {"UPDATE", 3, "MGMTCLASS", 2, pmUpdateMgmtClass},
    {"COPY", 3, "MGMTCLASS", 2, pmCopyMgmtClass},
    {"DELETE", 3, "MGMTCLASS", 2, pmDeleteMgmtClass},
    {"QUERY", 1, "MGMTCLASS", 2, pmQueryMgmtClass},

    {"DEFINE", 3, "COPYGROUP", 2, pmDefineCopyGroup},
    {"UPDATE", 3, "COPYGROUP", 2, pmUpdateCopyGroup},
    {"DELETE", 3, "COPYGROUP", 2, pmDeleteCopyGroup},
    {"QUERY", 1, "COPYGROUP", 2, pmQueryCopyGroup},
};
// The comma operator drops the call's result and yields true, so the variable exists just to make
// the registration run.
static const bool areRegistered = (admRegisterCommands(rows), true);

// ---- Operands ------------------------------------------------------------------------------------------------------

AdmRc pmCheckNames(const admCmdDesc& cmd, const PolicyNames& names)
{
    // An empty name passes, because callers fill in only the names they have: a command on a
    // policy set leaves className empty.
    const auto isWrong = [](const std::string& name) { return !name.empty() && !admIsObjectName(name, pmLongestName); };
    if (isWrong(names.domain)) return admRefuse(cmd, RC_SYNTAX, PM_INV_DOMAIN_NAME, names.domain);
    if (isWrong(names.set)) return admRefuse(cmd, RC_SYNTAX, PM_INV_POLICYSET_NAME, names.set);
    // The active set is refused here for every caller that names it as the set to change, whether
    // the command is on the set itself or on a class in it.
    if (names.set == pmActiveSet) return admRefuse(cmd, RC_SYNTAX, PM_ACTIVE_SET_UNCHANGEABLE);
    if (isWrong(names.className)) return admRefuse(cmd, RC_SYNTAX, PM_INV_MC_NAME, names.className);
    return RC_OK;
}

AdmRc pmCheckDescription(const admCmdDesc& cmd, Message<Text, Int> refusal, const std::string& text)
{
    constexpr int longest = 255;
    // A text of 255 bytes passes and one of 256 is refused. The limit goes into the message.
    return text.size() <= longest ? RC_OK : admRefuse(cmd, RC_SYNTAX, refusal, longest);
}

bool pmHasKeywords(const admCmdDesc& cmd)
{
    return std::any_of(cmd.tokens.begin(), cmd.tokens.end(), [](const admToken& token) { return token.isKeyword; });
}

// ---- Steps ---------------------------------------------------------------------------------------------------------

AdmRc pmChangePolicy(const admCmdDesc& cmd, const PolicyNames& names, PmChange what, const PolicyWork& work)
{
    if (const AdmRc rc = pmCheckNames(cmd, names)) return rc;
    if (const AdmRc rc = admDemandPolicy(cmd, names.domain)) return rc;
    // Names and authority are checked before the change begins, so a refused command locks no
    // domain.
    return admChange(cmd, [&](AdmChange& change) {
        PolicyDomain domain;
        if (const AdmRc rc = pmFindDomain(cmd, change, names.domain, domain)) return rc;
        if (const AdmRc rc = work(change)) return rc;
        // Reached when the caller's work has returned RC_OK. A failure in the work leaves the
        // domain's pending state alone.
        return admReply(cmd, pmSetPending(change, domain, what));
    });
}

// Also locks the domain, so the caller holds it for the steps that follow.
AdmRc pmFindDomain(const admCmdDesc& cmd, tmTxnDesc* txn, std::string_view name, PolicyDomain& domain)
{
    return admReply(cmd, pmLockDomain(txn, name, domain), {{admNoDomain, PM_DOMAIN_NOT_DEFINED, RC_NOTFOUND}}, name);
}

// The caller fills in domain and name as the key, and the fetch overwrites the other fields.
AdmRc pmFind(const admCmdDesc& cmd, tmTxnDesc* txn, PolicySet& set)
{
    const int rc = policySets.fetch(txn, set);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, PM_POLICYSET_NOT_DEFINED, set.name, set.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

AdmRc pmFind(const admCmdDesc& cmd, tmTxnDesc* txn, ManagementClass& one)
{
    const int rc = managementClasses.fetch(txn, one);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, PM_MGMTCLASS_NOT_DEFINED, one.name, one.domain, one.set);
    return admReply(cmd, admAnswerOfTable(rc));
}

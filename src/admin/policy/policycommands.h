// Shared by the commands on policy.
#pragma once

#include "command/admchange.h"
#include "policy/pmset.h"

// Names from the command, in capitals.
struct PolicyNames {
    std::string domain{}, set{}, className{};
};
// Checks the form of the names, and refuses ACTIVE as the name of the set.
[[nodiscard]] AdmRc pmCheckNames(const admCmdDesc& cmd, const PolicyNames& names);
[[nodiscard]] AdmRc pmCheckDescription(const admCmdDesc& cmd, Message<Text, Int> refusal, const std::string& text);
bool pmHasKeywords(const admCmdDesc& cmd);

// pmChangePolicy checks the names and the administrator's authority, locks the domain, runs `work`, and records that an
// activation is due.
using PolicyWork = std::function<AdmRc(AdmChange&)>;
[[nodiscard]] AdmRc pmChangePolicy(const admCmdDesc& cmd, const PolicyNames& names, PmChange what,
                                   const PolicyWork& work);

// Read the row with this name, or refuse the command if there is none. pmFindDomain also locks the domain.
[[nodiscard]] AdmRc pmFindDomain(const admCmdDesc& cmd, tmTxnDesc* txn, std::string_view name, PolicyDomain& domain);
[[nodiscard]] AdmRc pmFind(const admCmdDesc& cmd, tmTxnDesc* txn, PolicySet& set);
[[nodiscard]] AdmRc pmFind(const admCmdDesc& cmd, tmTxnDesc* txn, ManagementClass& one);

template <typename Row>
[[nodiscard]] AdmRc pmReplace(const admCmdDesc& cmd, tmTxnDesc* txn, const Table<Row>& table, Row& row)
{
    row.changed = localDate();
    row.changedBy = cmd.administrator;
    const int rc = table.remove(txn, row);
    return admReply(cmd, admAnswerOfTable(rc ? rc : table.insert(txn, row)));
}

AdmRc pmDefineDomain(admCmdDesc& cmd);
AdmRc pmUpdateDomain(admCmdDesc& cmd);
AdmRc pmCopyDomain(admCmdDesc& cmd);
AdmRc pmDeleteDomain(admCmdDesc& cmd);
AdmRc pmQueryDomain(admCmdDesc& cmd);

AdmRc pmDefinePolicySet(admCmdDesc& cmd);
AdmRc pmUpdatePolicySet(admCmdDesc& cmd);
AdmRc pmCopyPolicySet(admCmdDesc& cmd);
AdmRc pmDeletePolicySet(admCmdDesc& cmd);
AdmRc pmAssignDefMgmtClass(admCmdDesc& cmd);
AdmRc pmValidatePolicySet(admCmdDesc& cmd);
AdmRc pmActivatePolicySet(admCmdDesc& cmd);
AdmRc pmQueryPolicySet(admCmdDesc& cmd);

AdmRc pmDefineMgmtClass(admCmdDesc& cmd);
AdmRc pmUpdateMgmtClass(admCmdDesc& cmd);
AdmRc pmCopyMgmtClass(admCmdDesc& cmd);
AdmRc pmDeleteMgmtClass(admCmdDesc& cmd);
AdmRc pmQueryMgmtClass(admCmdDesc& cmd);

AdmRc pmDefineCopyGroup(admCmdDesc& cmd);
AdmRc pmUpdateCopyGroup(admCmdDesc& cmd);
AdmRc pmDeleteCopyGroup(admCmdDesc& cmd);
AdmRc pmQueryCopyGroup(admCmdDesc& cmd);

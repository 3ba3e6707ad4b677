// Shared by the commands on policy.
#pragma once

#include "command/change.h"
#include "policy/pmset.h"

// Names from the command, in capitals.
struct PolicyNames {
    std::string domain{}, set{}, className{};
};
// Checks the form of the names, and refuses ACTIVE as the name of the set.
[[nodiscard]] AdmRc pmCheckNames(const AdmCmdDesc& cmd, const PolicyNames& names);
[[nodiscard]] AdmRc pmCheckDescription(const AdmCmdDesc& cmd, Message<Text, Int> refusal, const std::string& text);
bool pmHasKeywords(const AdmCmdDesc& cmd);

// pmChangePolicy checks the names and the administrator's authority, locks the domain, runs `work`, and records that an
// activation is due.
using PolicyWork = std::function<AdmRc(AdmChange&)>;
[[nodiscard]] AdmRc pmChangePolicy(const AdmCmdDesc& cmd, const PolicyNames& names, PmChange what,
                                   const PolicyWork& work);

// Read the row with this name, or refuse the command if there is none. pmFindDomain also locks the domain.
[[nodiscard]] AdmRc pmFindDomain(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string_view name, PolicyDomain& domain);
[[nodiscard]] AdmRc pmFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, PolicySet& set);
[[nodiscard]] AdmRc pmFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, ManagementClass& one);

template <typename Row>
[[nodiscard]] AdmRc pmReplace(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Table<Row>& table, Row& row)
{
    admSign(row, cmd.administrator);
    const TbRc rc = table.remove(txn, row);
    return admReply(cmd, admAnswerOfTable(rc ? rc : table.insert(txn, row)));
}

// Checks of a copy group's storage pools. A missing pool only causes a warning.
#pragma once

#include "admin/policy/policycommands.h"

[[nodiscard]] AdmRc pmCheckDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group, bool& takesFiles);
[[nodiscard]] AdmRc pmCheckTocDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group);

// Warns of classes and copy groups that nodes lose when they leave domain `from`.
[[nodiscard]] AdmRc pmTellLostRules(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& from,
                                    const std::string& to);

AdmValue aCopyType(CopyType& to);
std::string pmShowArchiveDays(std::uint16_t days);

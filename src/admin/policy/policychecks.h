// Checks of a copy group's storage pools. A missing pool only causes a warning.
#pragma once

#include "admin/policy/policycommands.h"

[[nodiscard]] AdmRc pmCheckDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group, bool& takesFiles);
[[nodiscard]] AdmRc pmCheckTocDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group);

AdmValue aCopyType(CopyType& to);
std::string pmShowArchiveDays(std::uint16_t days);

// What can be wrong with a copy group, be it when it is changed or when its set is activated. A storage pool that does
// not exist yet is worth a warning and nothing more.
#pragma once

#include "admin/policy/policycommands.h"

[[nodiscard]] AdmRc pmCheckDestination(const admCmdDesc& cmd, tmTxnDesc* txn, const CopyGroup& group, bool& takesFiles);
[[nodiscard]] AdmRc pmCheckTocDestination(const admCmdDesc& cmd, tmTxnDesc* txn, const CopyGroup& group);

AdmValue aCopyType(CopyType& to);
std::string pmShowArchiveDays(std::uint16_t days); // "NOLIMIT"

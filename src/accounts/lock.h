// Locks on the names of objects, and new ids.
#pragma once

#include <cstdint>
#include <string_view>

#include "accounts/answer.h"
#include "db/tb.h"

// Locks a name until the transaction ends. Objects that exist only once have no name.
[[nodiscard]] AdmAnswer admLock(TmTxnDesc* txn, LockType lock, std::string_view name = {},
                                LockMode mode = LockMode::exclusive, bool waits = true);

// A new id, which is never given out again.
[[nodiscard]] AdmAnswer admGetNextNodeId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextAdminId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextOptSetId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextServerId(std::uint32_t& id);

[[nodiscard]] TbRc admInstallIds(TmTxnDesc* txn);
[[nodiscard]] TbRc admLoadIds(TmTxnDesc* txn);

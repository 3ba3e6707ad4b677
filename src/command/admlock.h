// Locks on the names of objects, and new ids. A transaction that needs several locks takes them in this order: nodes,
// administrators, option sets, servers. Several locks of one type are taken in the order of the names.
#pragma once

#include <cstdint>
#include <string_view>

#include "command/admanswer.h"
#include "db/tm.h"

enum class AdmLock : std::uint32_t { // fixed: storage agents ask for them, too
    admin = 17000,
    node = 17001,
    storageManagement = 17002,
    settings = 17003,
    lastNodeId = 17004,
    lastAdminId = 17005,
    triggers = 17006,
    optionSet = 17007,
    lastOptionSetId = 17008,
    serverEvents = 17009,
    clientEvents = 17010,
    command = 17011,
    lastServerId = 17012,
    server = 17013,
};
// Locks a name until the transaction ends. Objects that exist only once have no name.
[[nodiscard]] AdmAnswer admLock(TmTxnDesc* txn, AdmLock lock, std::string_view name = {},
                                LockMode mode = LockMode::exclusive, bool waits = true);
void admRegisterLocks();

// A new id, which is never given out again.
[[nodiscard]] AdmAnswer admGetNextNodeId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextAdminId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextOptSetId(std::uint32_t& id);
[[nodiscard]] AdmAnswer admGetNextServerId(std::uint32_t& id);

[[nodiscard]] int admInstallIds(TmTxnDesc* txn); // TbRc
[[nodiscard]] int admLoadIds(TmTxnDesc* txn);

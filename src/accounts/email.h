// The e-mail addresses of nodes and administrators.
#pragma once

#include "accounts/tables.h"

// Replaces the addresses of an id, where an empty list just removes them; its counterpart appends
// the stored ones without clearing the vector first.
[[nodiscard]] AdmAnswer admSetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         const std::vector<std::string>& addresses);
[[nodiscard]] AdmAnswer admGetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         std::vector<std::string>& addresses);

// The e-mail addresses of nodes and administrators.
#pragma once

#include "command/admtables.h"
#include "command/operands.h"

// Reads addresses that are separated by commas, and converts them to lower case. Reports errors.
[[nodiscard]] AdmRc admParseEmails(const admCmdDesc& cmd, std::string_view text, std::vector<std::string>& addresses);

[[nodiscard]] AdmAnswer admSetEmailAddrs(tmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         const std::vector<std::string>& addresses);
[[nodiscard]] AdmAnswer admGetEmailAddrs(tmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         std::vector<std::string>& addresses);

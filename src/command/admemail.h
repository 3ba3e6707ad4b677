// The e-mail addresses of nodes and administrators.
#pragma once

#include "command/admtables.h"
#include "command/operands.h"

// Reads addresses that are separated by commas, and converts them to lower case. Reports errors.
[[nodiscard]] AdmRc admParseEmails(const AdmCmdDesc& cmd, std::string_view text, std::vector<std::string>& addresses);

[[nodiscard]] AdmAnswer admSetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         const std::vector<std::string>& addresses);
[[nodiscard]] AdmAnswer admGetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                                         std::vector<std::string>& addresses);

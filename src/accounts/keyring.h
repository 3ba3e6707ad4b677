// The key database that an administrator has given the server for its encrypted connections, with its password.
#pragma once

#include <string>
#include <string_view>

#include "accounts/answer.h"
#include "db/tm.h"

[[nodiscard]] AdmAnswer admDefineKeyring(TmTxnDesc* txn, const std::string& file, std::string_view password);
[[nodiscard]] AdmAnswer admDeleteKeyring(TmTxnDesc* txn); // admNoRow: none is defined
// Gets the file and the password. Both arguments stay as they are when no key database is defined.
[[nodiscard]] AdmAnswer admGetKeyring(std::string& file, std::string& password);

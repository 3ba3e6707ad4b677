#pragma once

#include <string>

#include "accounts/answer.h"
#include "accounts/managed.h"

class TmTxnDesc;

// Deletes an administrator. If the administrator stays, the answer is admOk, and `fate` tells the reason.
[[nodiscard]] AdmAnswer admDeleteAdminObj(TmTxnDesc* txn, const std::string& name, CcFate& fate);

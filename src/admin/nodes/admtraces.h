#pragma once

#include <string>

#include "command/admanswer.h"
#include "command/admmanaged.h"

class tmTxnDesc;

// Deletes an administrator. One who is signed on stays, and so does the last one with system authority: then the answer
// is admOk, and `fate` tells the reason.
[[nodiscard]] AdmAnswer admDeleteAdminObj(tmTxnDesc* txn, const std::string& name, CcFate& fate);

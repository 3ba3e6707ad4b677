// Removal of administrators.
#pragma once

#include <string>

#include "command/admanswer.h"
#include "command/admmanaged.h"

class tmTxnDesc;

// Deletes an administrator. Refused while the administrator is signed on, and for the last one with system authority.
[[nodiscard]] AdmAnswer admDeleteAdminObj(tmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate);

// The end of an administrator, whoever wants it.
#pragma once

#include <string>

#include "command/admanswer.h"
#include "command/admmanaged.h"

class tmTxnDesc;

// He stays while he is signed on, and when nobody else has system authority.
[[nodiscard]] AdmAnswer admDeleteAdminObj(tmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate);

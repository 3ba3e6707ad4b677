// What goes with an administrator, whoever removes him.
#pragma once

#include "command/admanswer.h"

class tmTxnDesc;
struct Administrator;

[[nodiscard]] AdmAnswer admRemoveAdminTraces(tmTxnDesc* txn, const Administrator& admin); // all but his own row

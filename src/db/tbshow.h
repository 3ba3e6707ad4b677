// Replaces a stored table by a temporary one within one transaction. Several transactions can read the same temporary
// table while nothing changes it.
#pragma once

#include "db/tb.h"

[[nodiscard]] TbRc tbShowInstead(TmTxnDesc* txn, const char* name, TbHandle& temporary);

// Replaces a stored table by a temporary one within one transaction: whatever opens the name gets the temporary table,
// so that code for stored rows can work on staged ones. Several transactions can read the same temporary table while
// nothing changes it; its pages are kept until the last of them has ended.
#pragma once

#include "db/tb.h"

[[nodiscard]] TbRc tbShowInstead(tmTxnDesc* txn, const char* name, tbHandle& temporary);

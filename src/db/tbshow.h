// Temporary tables in the place of stored ones, for one transaction: whatever it opens under the name is the temporary
// table, so that code which reads stored rows works on staged ones. Several transactions can read one at once, while
// nobody changes it; its pages stay as long as one of them.
#pragma once

#include "db/tb.h"

[[nodiscard]] TbRc tbShowInstead(tmTxnDesc* txn, const char* name, tbHandle& temporary);

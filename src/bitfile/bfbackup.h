// How far a volume of a sequential pool has copies in another pool: what lies before the place needs none.
#pragma once

#include "bitfile/bf.h"

// The next backup looks at all of the volume again. 0: into whatever pool.
[[nodiscard]] BfRc bfResetBackupOptimization(tmTxnDesc* txn, std::uint32_t volume, std::int32_t pool);

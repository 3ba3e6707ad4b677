// Bitfiles are not built yet.
#include "bitfile/bf.h"
#include "pending/pending.h"

PENDING(BfRc, bfDestroy, (tmTxnDesc*, std::uint64_t, bool), bfInternal)

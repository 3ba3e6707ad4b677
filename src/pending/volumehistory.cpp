// What the volume history still lacks.
#include "db/icvolhist.h"
#include "pending/pending.h"

PENDING(int, icDelObjectSetVols, (tmTxnDesc*, Date, std::uint64_t, std::string&), 6)

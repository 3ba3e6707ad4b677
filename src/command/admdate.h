// Whether the server's clock can be trusted. Whoever deletes things by their date asks before: a clock that runs ahead
// would cost data that must still be kept.
#pragma once

#include "command/admanswer.h"
#include "kernel/date.h"

class tmTxnDesc;

// False: since the date was seen last, the clock has gone back by more than an hour or ahead by more than 30 days, or
// that cannot be found out. The caller then issues ADM_BAD_DATE and does nothing. A sound date is noted.
[[nodiscard]] bool admCheckServerDate();
[[nodiscard]] AdmAnswer admAcceptServerDate();       // the clock is right, whatever the date was before
[[nodiscard]] int admNoteServerDate(tmTxnDesc* txn); // as it is now; TbRc
Date admGetNotedDate();                              // none: it cannot be read

// Whether the server's clock can be trusted. Whoever deletes things by their date asks before: a clock that runs ahead
// would cost data that must still be kept.
#pragma once

#include "command/admanswer.h"
#include "kernel/date.h"

class tmTxnDesc;

// False: since the date was right last, the clock has gone back by more than an hour or ahead by more than 30 days. The
// caller then issues ADM_BAD_DATE and does nothing. Else it reads the date after this: a clock that is right again is
// followed from here on.
[[nodiscard]] bool admCheckServerDate();
// Whether that date has come, or so many days have passed since then, for whoever gives something up when they have.
// Not while the date is in doubt.
[[nodiscard]] bool admHasCome(Date date);
[[nodiscard]] inline bool admHavePassed(Date since, std::uint32_t days)
{
    return !days || admHasCome(AddDays(since, static_cast<int>(days)));
}
[[nodiscard]] AdmAnswer admAcceptServerDate();       // the clock is right, whatever the date was before
[[nodiscard]] int admNoteServerDate(tmTxnDesc* txn); // as it is now; TbRc
[[nodiscard]] int admLoadServerDate(tmTxnDesc* txn); // at the start: the one noted last; TbRc
Date admGetNotedDate();                              // none: it cannot be read
// From time to time, and at the halt: tells when the machine's clock leaps, and notes a date that has been right for
// long.
void admWatchServerDate(bool halts = false);

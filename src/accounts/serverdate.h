// Checks whether the machine's clock can be trusted. From a date that was right, the server counts the time that
// passes. While the clock differs too much from the counted time, nothing is deleted by date.
#pragma once

#include "accounts/answer.h"
#include "db/tb.h"
#include "kernel/date.h"

class TmTxnDesc;

// Whether something may be deleted by the date.
[[nodiscard]] bool admCheckServerDate();
[[nodiscard]] bool admIsDateBehind(); // while the clock is behind, no new data is stored
// Whether a date has come, or `days` days have passed since a date. Work that deletes or ends something asks this
// first. While the machine's date is in doubt, the answer is no.
[[nodiscard]] bool admHasCome(Date date);
[[nodiscard]] inline bool admHavePassed(Date since, std::uint32_t days)
{
    return !days || admHasCome(addDays(since, static_cast<int>(days)));
}
Date admGetCountedDate();   // the last date that was right, plus the time that has passed since
std::string admBothDates(); // for ADM_BAD_DATE: what the clock shows, and what the server has counted

[[nodiscard]] AdmAnswer admAcceptServerDate();        // declares the clock's date to be right
[[nodiscard]] TbRc admLoadServerDate(TmTxnDesc* txn); // at the start: reads the date that was noted last
void admWatchServerDate();                            // notes the date each hour while it is right
void admNoteHalt();                                   // notes when the server halted, for the check at the next start

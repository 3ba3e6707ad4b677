// Checks whether the machine's clock can be trusted. The server counts the time since a date that was right. While the
// clock differs too much from that, nothing is deleted by date, since it could be too early. While the clock is behind,
// no new data is stored either, since it would get a date by which it is deleted too early. All other work goes on.
#pragma once

#include "command/admanswer.h"
#include "kernel/date.h"

class outStreamDesc;
class tmTxnDesc;

// Whether something may be deleted by the date.
[[nodiscard]] bool admCheckServerDate();
[[nodiscard]] bool admIsDateBehind();
// Whether a date has come, or so many days have passed since it, for work that deletes or ends something then. While
// the machine's date is in doubt, no date has come, and only 0 days have passed.
[[nodiscard]] bool admHasCome(Date date);
[[nodiscard]] inline bool admHavePassed(Date since, std::uint32_t days)
{
    return !days || admHasCome(AddDays(since, static_cast<int>(days)));
}
Date admGetCountedDate();                // the last date that was right, plus the time that has passed since
void admWriteBadDate(outStreamDesc* to); // writes ADM_BAD_DATE, the clock's date and the counted date

[[nodiscard]] AdmAnswer admAcceptServerDate();       // declares the clock's date to be right
[[nodiscard]] int admLoadServerDate(tmTxnDesc* txn); // at the start: reads the date that was noted last; TbRc
void admWatchServerDate();                           // notes the date each hour while it is right
void admNoteHalt();                                  // notes the halt, so that the next start knows its length

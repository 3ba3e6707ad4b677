// Whether the machine's clock can be trusted. The server counts how much time passes, and notes a date that was right.
// A clock that is ahead of that would cost data that must still be kept, so nothing is deleted by its date then. A
// clock that is behind would give new data a date by which it goes too early, so nothing is stored then. All else goes
// on.
#pragma once

#include "command/admanswer.h"
#include "kernel/date.h"

class outStreamDesc;
class tmTxnDesc;

// Whether something may be deleted by the date. If not, the caller issues ADM_BAD_DATE and deletes nothing.
[[nodiscard]] bool admCheckServerDate();
[[nodiscard]] bool admIsDateBehind();
// Whether that date has come, or so many days have passed since then, for whoever gives something up when they have.
// Not while the date is in doubt.
[[nodiscard]] bool admHasCome(Date date);
[[nodiscard]] inline bool admHavePassed(Date since, std::uint32_t days)
{
    return !days || admHasCome(AddDays(since, static_cast<int>(days)));
}
Date admGetCountedDate();                // the last one that was right, and what has passed since
void admWriteBadDate(outStreamDesc* to); // ADM_BAD_DATE, and which date the clock shows and the server has counted

[[nodiscard]] AdmAnswer admAcceptServerDate();       // the clock is right, whatever the server has counted
[[nodiscard]] int admLoadServerDate(tmTxnDesc* txn); // at the start: the one noted last; TbRc
void admWatchServerDate();                           // notes the date each hour while it is right
void admNoteHalt();                                  // so that the next start can tell how long the server was off

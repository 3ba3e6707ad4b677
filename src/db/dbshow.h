// What the SHOW commands, the repair commands and the diagnostics start mode tell about the database. They go on after
// whatever is damaged, and hold nothing that others need while they write.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "db/page.h"
#include "db/tb.h"

class outStreamDesc;

// ---- Objects (dbshow.cpp) ------------------------------------------------------------------------------------------

int dbShowScan(outStreamDesc* out); // checks every object; how many are bad
enum DbTableCheck { tableSound = 0, tableNotFound = 11, tableBad = 16 };
DbTableCheck dbShowTableCheck(outStreamDesc* out, const std::string& name);
void dbShowObjectDirectory(outStreamDesc* out);
void dbShowObjects(outStreamDesc* out, bool onlyOpen, bool isBrief);
void dbShowTreeStats(outStreamDesc* out, const std::string& name); // how well the table's pages are filled

// ---- Pages (dbshow.cpp) --------------------------------------------------------------------------------------------

void dbShowPage(outStreamDesc* out, PageAddr page, bool headerOnly); // as its type says
void dbDumpPage(outStreamDesc* out, PageAddr page);
void dbShowPageLsn(outStreamDesc* out, PageAddr page);
void dbShowAllPageLsns(outStreamDesc* out, bool quiet); // of all that are taken; quiet: only those that cannot be read
void dbShowBitVector(outStreamDesc* out, const std::string& name, PageAddr page); // one of its pages
void dbShowSmp(outStreamDesc* out, PageAddr page, bool headerOnly);
void dbShowSmpBit(outStreamDesc* out, PageAddr page, int bit);

// Puts four other bytes into a page, if those expected are there. Lasts as any logged change, and is on the volumes
// when it returns. 0, or -1 after a line.
using PageWord = std::span<const std::byte, 4>;
[[nodiscard]] int dbPatchPage(outStreamDesc* out, PageAddr page, std::uint32_t offset, PageWord expected,
                              PageWord value);

// A row by the place that the displays show for it.
enum DbRecordRc { recordFound = 0, recordNoSuch = 7, recordNoLeaf = 9 };
[[nodiscard]] DbRecordRc tbGetRecordInfo(PageAddr page, std::uint32_t record, std::string& table, tbRow& row);

// ---- Of a server that cannot start, from its volumes (dbshowstored.cpp) --------------------------------------------

void dbShowActivityLogPages(outStreamDesc* out, std::size_t count); // those that changed last
void dbShowCheckpointRecords(outStreamDesc* out);                   // that the recovery log holds, old ones too

// ---- Transactions and the log (dbshowtxn.cpp) ----------------------------------------------------------------------

void dbShowTxnTable(outStreamDesc* out); // those that have written to the log
void dbShowTxnStats(outStreamDesc* out);
void dbTxnContextReport(outStreamDesc* out); // those of the calling thread and of its session
void dbShowGlobals(outStreamDesc* out);

enum LogPin { // fixed: the answers of the display
    logNotPinned = 90,
    pinnedByLastBackup = 91,
    pinnedByRunningBackup = 92,
    freedAtNextCheckpoint = 93,
    pinnedByDirtyPage = 94,
    pinnedByTxn = 95,
    pinCancelStarted = 96,
    pinCancelPending = 97,
};
// Who keeps the oldest part of the recovery log from being used again. A transaction that does can be condemned: what
// it waits for ends, and it is aborted at its end.
LogPin dbShowLogPinned(outStreamDesc* out, bool cancels);
// The same without a word, for the log itself, as far as it is kept from there on; true: a transaction was condemned.
bool dbCancelLogPinning(logLsn keptFrom = logKeptFrom());

// ---- What database backups keep in the database (dbshowtxn.cpp) ----------------------------------------------------

void icShowGlobals(outStreamDesc* out);
void icShowHeaderPage(outStreamDesc* out);
void icShowVolHistory(outStreamDesc* out, bool volumeNames); // the series of backups that the recovery log tells of

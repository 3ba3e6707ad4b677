// Displays and repairs of the database, for the SHOW commands and the diagnostics start mode. They hold no latches or
// mutexes while they write.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "db/page.h"
#include "db/tb.h"

class OutStreamDesc;

// ---- Objects (dbshow.cpp) ------------------------------------------------------------------------------------------

int dbShowScan(OutStreamDesc* out); // checks the objects; returns the number of damaged ones
enum DbTableCheck { tableSound = 0, tableNotFound = 11, tableBad = 16 }; // the numbers are return codes of commands
DbTableCheck dbShowTableCheck(OutStreamDesc* out, const std::string& name);
void dbShowObjectDirectory(OutStreamDesc* out);
void dbShowObjects(OutStreamDesc* out, bool onlyOpen, bool isBrief);
void dbShowTreeStats(OutStreamDesc* out, const std::string& name);

// ---- Pages (dbshow.cpp) --------------------------------------------------------------------------------------------

void dbShowPage(OutStreamDesc* out, PageAddr page);
void dbDumpPage(OutStreamDesc* out, PageAddr page);
void dbShowPageLsn(OutStreamDesc* out, PageAddr page);
void dbShowAllPageLsns(OutStreamDesc* out, bool quiet); // of all taken pages; quiet: only unreadable ones
void dbShowBitVector(OutStreamDesc* out, const std::string& name, PageAddr page);
void dbShowSmp(OutStreamDesc* out, PageAddr page);
void dbShowSmpBit(OutStreamDesc* out, PageAddr page, int bit);

// Replaces four bytes of a page if they have the expected value. 0, or -1 after a line with the reason.
using PageWord = std::span<const std::byte, 4>;
[[nodiscard]] int dbPatchPage(OutStreamDesc* out, PageAddr page, std::uint32_t offset, PageWord expected,
                              PageWord value);

// Finds a row by the position that the displays show.
enum DbRecordRc { recordFound = 0, recordNoSuch = 7, recordNoLeaf = 9 };
[[nodiscard]] DbRecordRc tbGetRecordInfo(PageAddr page, std::uint32_t record, std::string& table, TbRow& row);

// ---- Displays from the volumes of a server that cannot start (dbshowstored.cpp) ------------------------------------

void dbShowActivityLogPages(OutStreamDesc* out, std::size_t count); // the pages that were changed last
void dbShowCheckpointRecords(OutStreamDesc* out);

// ---- Transactions and the log (dbshowtxn.cpp) ----------------------------------------------------------------------

void dbShowTxnTable(OutStreamDesc* out); // transactions that have written to the log
void dbShowTxnStats(OutStreamDesc* out);
void dbShowGlobals(OutStreamDesc* out);

enum LogPin { // the numbers are fixed
    logNotPinned = 90,
    pinnedByLastBackup = 91,
    pinnedByRunningBackup = 92,
    freedAtNextCheckpoint = 93,
    pinnedByDirtyPage = 94,
    pinnedByTxn = 95,
    pinCancelStarted = 96,
    pinCancelPending = 97,
};
// Shows what keeps the oldest part of the recovery log from being reused. If it is a transaction, `cancels` marks it
// for rollback.
LogPin dbShowLogPinned(OutStreamDesc* out, bool cancels);
// Marks a transaction for rollback if it keeps the log from truncation past `keptFrom`. True: one was marked.
bool dbCancelLogPinning(LogLsn keptFrom = logKeptFrom());

// ---- State of database backups (dbshowtxn.cpp) ---------------------------------------------------------------------

void icShowGlobals(OutStreamDesc* out);
void icShowHeaderPage(OutStreamDesc* out);
void icShowVolHistory(OutStreamDesc* out);

// The recovery log: records that are appended, forced to the volumes together, and read back after a failure or for a
// rollback. A record is named by its log sequence number (LSN), its place in an address space that grows without end;
// the volume is used again behind the point up to which nobody needs the log any more.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "log/lvm.h"
#include "process/process.h"

class outStreamDesc;

using logLsn = std::uint64_t;                                            // segment << 20 | page << 12 | offset; 0: none
enum LogOwner : std::uint8_t { logTm = 1, logDb = 2, logFiller = 0xFF }; // fixed: stored in records
inline constexpr std::size_t logMaxRecord = 65535;                       // bytes of a record's body

// ---- Start and end -------------------------------------------------------------------------------------------------

// Makes the whole log volume an empty log, with its first restart record. 0, or -1 after a message or when the server
// halts. It begins behind that LSN, which a page of the database may have already, and behind the log that was there.
[[nodiscard]] int logFormat(logLsn behind = 0);
// Finds the end of the written log and gets ready to append behind it; finishes or undoes an interrupted change of
// size. `poolPages` are kept in memory. 0, or -1 after a message.
[[nodiscard]] int logInit(std::uint32_t poolPages, LvmWriteMode writes);
// Only to read single records, on volumes that nobody may write to: the end of the log is not looked for.
[[nodiscard]] int logInitToRead();
void logEndRecovery(LvmReadMode reads); // from now on the log is read as configured; until then every copy is compared
void logEnd();                          // forces what is left; nobody appends any more. The process can start it again.

// ---- Appending -----------------------------------------------------------------------------------------------------

// Appends one record, whose body is the pieces one after the other; its LSN. Only copies into memory; can wait for
// pages to be written. Any number of threads may append.
using LogPieces = std::span<const std::span<const std::byte>>;
logLsn logWriteRecord(LogOwner owner, LogPieces pieces);
logLsn logWriteRecord(LogOwner owner, std::span<const std::byte> body);
// Returns when the record at this LSN, and all before it, are on the volumes. One write serves all that wait.
void logForce(logLsn lsn);

constexpr std::uint64_t logSegmentOf(logLsn lsn) { return lsn >> 20; } // space is given back by segments
logLsn logGetHeadLsn();                                                // where the next record goes
logLsn logGetTruncLsn();                                               // records before it may no longer be read
logLsn logKeptFrom(); // the segments from there on take room; moves when that of others can be used again
std::uint32_t logGetFormatDate();

void logSetCkptThread(); // what the calling thread appends is counted as a checkpoint's


// ---- Space ---------------------------------------------------------------------------------------------------------

// Whether the log can take so many records of so many bytes in all, beside what is reserved otherwise. Callers that
// must be able to log ask for everything that rollbacks may need; each call replaces the one before.
[[nodiscard]] bool logReserve(std::uint64_t records, std::uint64_t bytes);
bool logCanSpare(std::uint64_t bytes); // from what is kept back, so that all promises still hold
void logTruncate(logLsn lsn);          // nobody needs older records any more

struct LogSpace {
    std::uint32_t usablePages, pagesInUse, maxPagesUsed, reduciblePages, poolPages;
    double poolUsePercent, poolWaitPercent, consumedMB;
    std::uint32_t consumptionReset; // seconds since 1970
};
LogSpace logQuerySpace();
void logResetConsumption();
void logResetMaxUtil();

// What the log asks of the database above it as it fills.
struct LogUsers {
    // Ends who holds back the log, which is kept from there on; true: somebody is being ended.
    bool (*cancelPinning)(logLsn keptFrom) = nullptr;
    void (*showTransactions)() = nullptr; // to the server's output
    void (*setTxnDelay)(int milliseconds) = nullptr;
};
void logSetUsers(const LogUsers& users);
void logCheckTxnDelay(); // as transactions write: slows them down while the log is nearly full

// Changes of size by whole partitions of 4 MB. Results as the commands expect them.
enum LogSizeRc {
    logSizeOk = 0,
    logSizeNoRoom = 10, // the log's volumes have no more space
    logSizeCannotReduce = 11,
    logSizeBusy = 12,
    logSizeNoMemory = 20,
    logSizeNoThread = 21,
    logSizeInternal = 23,
};
[[nodiscard]] LogSizeRc logExtend(std::uint32_t megabytes, ProcessNumber& process, outStreamDesc* waits = nullptr);
[[nodiscard]] LogSizeRc logExtendAndWait(std::uint32_t megabytes); // tells the result in the server's log only
[[nodiscard]] LogSizeRc logReduce(std::uint32_t megabytes, ProcessNumber& process);

// ---- Reading -------------------------------------------------------------------------------------------------------

struct LogRecord {
    logLsn lsn = 0;
    LogOwner owner = logFiller;
    std::vector<std::byte> body;
};
// 0, or -1 after a diagnostic: there is no whole record at this LSN.
[[nodiscard]] int logReadRecord(logLsn lsn, LogRecord& record);

// The log does not hold what must be read from it, which has been told. Nobody has a page half changed when it is
// thrown.
struct LogLost : std::exception {
    const char* what() const noexcept override { return "the recovery log cannot be read"; }
};
[[noreturn]] void logGiveUp(const char* why, logLsn lsn);

// As long as it lives, single records can be read from the newest to the oldest without waiting for each page: the
// pages in front of them are read ahead. There is one at a time.
class LogReadBack
{
public:
    LogReadBack();
    ~LogReadBack();
    LogReadBack(const LogReadBack&) = delete;
    LogReadBack& operator=(const LogReadBack&) = delete;
};

// Reads records in their order, with read-ahead. As long as it lives the log is not truncated past it.
//
//     LogScan scan(from, logGetHeadLsn());
//     while (scan.next(record)) ...
class LogScan
{
public:
    // From any LSN on: the first record that begins there or later. Forces up to the end. This and the next throw
    // LogLost.
    LogScan(logLsn from, logLsn end);
    ~LogScan();
    LogScan(const LogScan&) = delete;
    LogScan& operator=(const LogScan&) = delete;
    [[nodiscard]] bool next(LogRecord& record); // false: the end

private:
    struct State;
    std::unique_ptr<State> state;
};

// ---- Texts and displays --------------------------------------------------------------------------------------------

enum class LsnFormat { hex = 0, dotted = 1, decimal = 2 };
void logSetLsnFormat(LsnFormat format);
std::string logLsnToString(logLsn lsn); // segment.page.offset unless set otherwise
[[nodiscard]] int logParseLsn(outStreamDesc* out, std::string_view text, logLsn& lsn); // 0, or -1 after telling it

// Each owner tells how its records look.
void logOnShow(LogOwner owner, std::string (*describe)(const LogRecord& record));
void logShowRecord(outStreamDesc* out, std::string_view lsn);
void logShowPage(outStreamDesc* out, std::string_view lsn);
void logShowSegTable(outStreamDesc* out);
void logShowGlobals(outStreamDesc* out);
void logShowWriteCache(outStreamDesc* out);
void logShowReadCache(outStreamDesc* out);
void logShowStats(outStreamDesc* out);
void logShowResetStats(outStreamDesc* out);
std::string logShowLsns(); // one line with the log's LSNs

// The recovery log: records that are appended, forced to the volumes, and read for rollbacks, recoveries and backups.
// Each record has a log sequence number (LSN), its address in a space that grows without end.
#pragma once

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

class OutStreamDesc;

using LogLsn = std::uint64_t;                                            // segment << 20 | page << 12 | offset; 0: none
enum LogOwner : std::uint8_t { logTm = 1, logDb = 2, logFiller = 0xFF }; // fixed: stored in records
inline constexpr std::size_t logMaxRecord = 65535;                       // largest body of a record

// ---- Start and end -------------------------------------------------------------------------------------------------

// Makes the whole log volume an empty log. Its LSNs begin above `behind`. 0, or -1 after a message or during a halt.
[[nodiscard]] int logFormat(LogLsn behind = 0);
// Finds the end of the written log and gets ready to append behind it. `poolPages` are kept in memory. 0, or -1 after a
// message.
[[nodiscard]] int logInit(std::uint32_t poolPages, LvmWriteMode writes);
// Allows single records to be read from volumes that must not be written. The end of the log is not looked for.
[[nodiscard]] int logInitToRead();
void logEndRecovery(LvmReadMode reads); // reads now follow the configured mode
void logEnd();                          // forces the remaining records; no thread may append any more

// ---- Appending -----------------------------------------------------------------------------------------------------

// Appends one record and returns its LSN. The record is only copied into memory, but the call can wait until older
// pages are written.
using LogPieces = std::span<const std::span<const std::byte>>;
LogLsn logWriteRecord(LogOwner owner, LogPieces pieces);
LogLsn logWriteRecord(LogOwner owner, std::span<const std::byte> body);
// Returns when the record at this LSN, and all before it, are on the volumes.
void logForce(LogLsn lsn);

constexpr std::uint64_t logSegmentOf(LogLsn lsn) { return lsn >> 20; }
LogLsn logGetHeadLsn();          // the LSN of the next record
LogLsn logGetTruncLsn();         // older records can no longer be read
LogLsn logKeptFrom();            // records from this LSN on still take space on the volume
std::uint32_t logGetInstallId(); // backups of the database tell by it which log they belong to

void logSetCkptThread(); // for statistics: the calling thread writes checkpoints

// ---- Space ---------------------------------------------------------------------------------------------------------

// Reserves room for this number of records, with this many bytes in total. The new reservation replaces the last one.
// False: the last reservation stays.
[[nodiscard]] bool logReserve(std::uint64_t records, std::uint64_t bytes);
bool logCanSpare(std::uint64_t bytes); // whether the log has this much room besides the reservation
void logTruncate(LogLsn lsn);          // older records are no longer needed

struct LogSpace {
    std::uint32_t usablePages, pagesInUse, maxPagesUsed, reduciblePages, poolPages;
    double poolUsePercent, poolWaitPercent, consumedMB;
    std::uint32_t consumptionReset; // seconds since 1970
};
LogSpace logQuerySpace();
void logResetConsumption();
void logResetMaxUtil();

// The database's routines that the log calls as it fills.
struct LogUsers {
    // Cancels work that keeps the log from being truncated behind `keptFrom`. True: cancelling has begun.
    bool (*cancelPinning)(LogLsn keptFrom) = nullptr;
    void (*showTransactions)() = nullptr;
    void (*setTxnDelay)(int milliseconds) = nullptr;
};
void logSetUsers(const LogUsers& users);
void logCheckTxnDelay(); // cancels or delays transactions while the log is nearly full

// Changes of the log's size, in whole partitions of 4 MB. `process` completes the change; 0: the change is complete.
enum LogSizeRc {
    logSizeOk = 0,
    logSizeNoRoom = 10,
    logSizeCannotReduce = 11,
    logSizeBusy = 12,
    logSizeNoMemory = 20,
    logSizeNoThread = 21,
    logSizeInternal = 23,
};
[[nodiscard]] LogSizeRc logExtend(std::uint32_t megabytes, ProcessNumber& process, OutStreamDesc* waits = nullptr);
[[nodiscard]] LogSizeRc logExtendAndWait(std::uint32_t megabytes);
[[nodiscard]] LogSizeRc logReduce(std::uint32_t megabytes, ProcessNumber& process);

// ---- Reading -------------------------------------------------------------------------------------------------------

struct LogRecord {
    LogLsn lsn = 0;
    LogOwner owner = logFiller;
    std::vector<std::byte> body;
};
// Reads the record at this LSN. 0, or -1 after a diagnostic.
[[nodiscard]] int logReadRecord(LogLsn lsn, LogRecord& record);

// Thrown after a message when the log lacks a valid record that must be read.
struct LogLost : std::exception {
    const char* what() const noexcept override { return "the recovery log cannot be read"; }
};
[[noreturn]] void logGiveUp(const char* why, LogLsn lsn);

// While this object exists, older pages are read ahead, for reading single records from the newest to the oldest. Only
// one may exist at a time.
class LogReadBack
{
public:
    LogReadBack();
    ~LogReadBack();
    LogReadBack(const LogReadBack&) = delete;
    LogReadBack& operator=(const LogReadBack&) = delete;
};

// Reads records in their order. While a scan exists, the log is not truncated past it.
class LogScan
{
public:
    // Starts at the first record at or behind `from`; forces the log up to `end`. Constructor and next() throw LogLost.
    LogScan(LogLsn from, LogLsn end);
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
std::string logLsnToString(LogLsn lsn);
[[nodiscard]] int logParseLsn(OutStreamDesc* out, std::string_view text, LogLsn& lsn); // 0, or -1 after a message

void logOnShow(LogOwner owner, std::string (*describe)(const LogRecord& record));
void logShowRecord(OutStreamDesc* out, std::string_view lsn);
void logShowPage(OutStreamDesc* out, std::string_view lsn);
void logShowSegTable(OutStreamDesc* out);
void logShowGlobals(OutStreamDesc* out);
void logShowWriteCache(OutStreamDesc* out);
void logShowReadCache(OutStreamDesc* out);
void logShowStats(OutStreamDesc* out);
void logShowResetStats(OutStreamDesc* out);
std::string logShowLsns();

// The volume manager: the database and the recovery log as logical volumes, sequences of 4096-byte pages. Each page is
// on one to three volumes with the same data.
//
// The last 8 bytes of a page belong to the volume manager: its address, a stamp that changes with every write of the
// page, and a checksum. A page that is written again must have the trailer of its last read or write.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "process/process.h"

class OutStreamDesc;

enum LvmRc {
    lvmOk = 0,
    lvmFailed = 1,
    lvmWriteFailed = 2, // on the last usable copy
    lvmReadFailed = 3,  // on every copy
    lvmDataInvalid = 4,
    lvmNotOpen = 6,
    lvmInstallFailed = 10,
    lvmStartFailed = 11,
    lvmNotFound = 20,
    lvmAlreadyDefined = 21,
    lvmOnlyCopy = 22,
    lvmCopySetFull = 23,
    lvmCopyUnsuitable = 24, // fewer partitions than the existing copy
    lvmCopyLarger = 25,
    lvmNoRoomToMove = 26,
    lvmMirrorsNotInSync = 27,
    lvmAlreadyOnline = 29,
    lvmNoOtherCopy = 30,
    lvmNotAvailable = 31, // the volume cannot be opened, or its size has changed
    lvmAlreadyOffline = 32,
    lvmTooSmall = 33,
    lvmTablesFull = 34,
    lvmPartitionsFull = 35,
    lvmNoSpace = 36,
    lvmBadCapacity = 37,
    lvmTooLarge = 38,
    lvmDeleteRuns = 42,
    lvmExtendRuns = 43,
    lvmReduceRuns = 44,
    lvmSyncRuns = 45,
    lvmNoThread = 60,
    lvmNoMemory = 61,
    lvmDownLevel = 70,
    lvmNewerLevel = 71,
    lvmBadRecord = 72,
};
constexpr bool lvmIsBusy(LvmRc rc) { return rc >= lvmDeleteRuns && rc <= lvmSyncRuns; }

enum LvId : std::uint8_t { lvNone = 0, lvDb = 1, lvLog = 2, lvLog2 = 3 }; // fixed: stored on the volumes
const char* lvmLVName(LvId volume);                                       // "DB", "LOG", "LOG2"

inline constexpr std::size_t lvmPageSize = 4096;
inline constexpr std::size_t lvmTrailerAt = 4088;
inline constexpr std::uint32_t lvmPagesPerMB = (1 << 20) / lvmPageSize;
inline constexpr std::uint32_t lvmPartitionPages = 1024, lvmPartitionMB = lvmPartitionPages / lvmPagesPerMB;
inline constexpr std::uint32_t lvmNullPage = 0xFFFFFFFF;
inline constexpr std::size_t lvmMaxBatch = 64;

// ---- Start and end -------------------------------------------------------------------------------------------------

enum class LvmMode {
    normal = 0,
    format = 2,    // all pages will be written anew
    unchecked = 3, // read-only look at volumes whose tables may be wrong
};

// The file that names the volumes, and its copy. There is a database if one of them exists.
std::vector<std::string> lvmDefinitionFiles();

// Brings the available volumes online. Reports its errors.
[[nodiscard]] LvmRc lvmInit(LvmMode log, LvmMode log2, LvmMode db);

// Makes a new configuration from existing files, and allocates all of their space. Files whose first megabyte is not
// zero are refused.
[[nodiscard]] LvmRc lvmInstall(std::span<const std::string> logVolumes, std::span<const std::string> dbVolumes);

// Completes the transfers that have begun. Threads that read or write afterwards wait for the end of the process.
void lvmHalt();
// Redirects all later writes from the volumes to a temporary file. When the file has no room, no page can be read any
// more.
void lvmKeepWrites();
// Keeps redirected pages in use, or returns false if they are not wanted or not complete: then they are dropped.
bool lvmUseKept(bool areWanted);
// Frees the tables, when no thread can use them any more.
void lvmEnd();

// Repairs half-written pages from the page shadow, the last batch that was written to the database. Call it before the
// first page of the database is read.
void lvmValidateDBPageShadowFile(std::uint32_t key1, std::uint32_t key2);

// ---- Pages ---------------------------------------------------------------------------------------------------------

struct LvmPage {
    std::uint32_t page;
    std::byte* buffer; // a page, aligned to its size; no other thread may use it during the call
};

// Transfer up to lvmMaxBatch pages. After a write with lvmOk, the pages are on disk in every copy that is still in use.
// A read returns only checked pages. The calls can wait. Any number of threads may call them, as long as no two write
// the same page.
[[nodiscard]] LvmRc lvmBatchWrite(LvId volume, std::span<const LvmPage> pages);
[[nodiscard]] LvmRc lvmBatchRead(LvId volume, std::span<const LvmPage> pages);
// Reads pages that may be needed later. Pages that are not good, or were never written, get a null buffer.
void lvmReadAhead(LvId volume, std::span<LvmPage> pages);
[[nodiscard]] LvmRc lvmWritePage(LvId volume, std::uint32_t page, std::byte* buffer);
[[nodiscard]] LvmRc lvmReadPage(LvId volume, std::uint32_t page, std::byte* buffer);

// The page from each readable synced copy, damaged or not.
struct LvmImage {
    alignas(8) std::byte bytes[lvmPageSize];
    bool isGood;
    bool isTorn; // half written
};
std::vector<LvmImage> lvmReadImages(LvId volume, std::uint32_t page);

// Each write of a page changes the stamp of its buffer. Call this for the page's own buffer when another buffer is
// written, or before a write that must not change the stamp.
inline void lvmToggleStamp(std::byte* page) { page[4092] ^= std::byte{1}; }

// How pages are read: `verify` compares all copies, `normal` reads from the copies in turn.
enum class LvmReadMode { verify = 0, normal = 1 };
enum class LvmWriteMode { parallel = 0, sequential = 1 };
void lvmSetReadMode(LvId volume, LvmReadMode mode);
void lvmSetWriteMode(LvId volume, LvmWriteMode mode);

// ---- Restart records: small records of other components, kept on every volume --------------------------------------

enum LvmRestartKind { restartLvm = 1, restartDb = 2, restartLog = 3, restartTm = 4, restartServer = 5, restartIc = 7 };
inline constexpr std::size_t lvmRestartRecordSize = 510;
// The record is on all volumes in use when this returns; a failure ends the server.
void lvmWriteRestartRecord(LvmRestartKind kind, std::span<const std::byte> record);
void lvmReadRestartRecord(LvmRestartKind kind, std::span<std::byte> record);
// Restart records begin with their version and their length, 2 bytes each. False after a message.
[[nodiscard]] bool lvmIsRestartRecordKnown(std::span<const std::byte> record, unsigned version);

// ---- Space ---------------------------------------------------------------------------------------------------------

std::uint32_t lvmGetAllocatedPages(LvId volume); // pages that can be read and written
std::uint32_t lvmGetDefinedPages(LvId volume);   // pages that its volumes provide
std::uint32_t lvmMaxLPEntries(LvId volume);      // largest possible number of partitions

// Growing and shrinking in two steps. Capacities are in partitions.
[[nodiscard]] LvmRc lvmResize(LvId volume, std::uint32_t newCapacity); // the new pages can be used at once
[[nodiscard]] LvmRc lvmCommitExtend(LvId volume);
[[nodiscard]] LvmRc lvmAbortExtend(LvId volume, std::uint32_t oldCapacity);
[[nodiscard]] LvmRc lvmBeginReduce(LvId volume, std::uint32_t newCapacity);
[[nodiscard]] LvmRc lvmCommitReduce(LvId volume, std::uint32_t newCapacity); // frees the rest, which must be unused
void lvmAbortReduce(LvId volume);

// ---- Configuration while running -----------------------------------------------------------------------------------

// A volume is identified by the name that it was added with.
[[nodiscard]] LvmRc lvmAddVol(LvId volume, const std::string& name);
struct LvmNewCopy {
    ProcessNumber process = 0; // the process that fills the copy; 0: there was nothing to copy
    std::int64_t excessMB = 0; // unused rest of the new volume
};
[[nodiscard]] LvmRc lvmAddCopy(LvId volume, const std::string& name, const std::string& copied, bool mayBeLarger,
                               LvmNewCopy& result);
[[nodiscard]] LvmRc lvmDelVol(const std::string& name, ProcessNumber& process); // process 0: no data had to move
// With a stream the call waits until the copy is synchronized.
[[nodiscard]] LvmRc lvmVaryOn(const std::string& name, ProcessNumber& process, OutStreamDesc* waits = nullptr);
[[nodiscard]] LvmRc lvmVaryOff(const std::string& name);
void lvmStartStaleSync();

// ---- Queries and displays ------------------------------------------------------------------------------------------

enum class LvmCopyState : std::uint8_t { synced = 0x20, stale = 0x40, offline = 0x80 }; // fixed: stored on the volumes

struct LvmVolumeInfo {
    struct Copy {
        std::string name;
        LvmCopyState state;
    };
    std::vector<Copy> copies;
    std::uint32_t definedPages, allocatedPages;
};
std::vector<LvmVolumeInfo> lvmQueryVolumes(LvId volume);
LvId lvmGetVolumeLV(const std::string& name); // lvNone: not defined

// The volumes of a logical volume are numbered from 1, in the order of its pages.
[[nodiscard]] LvmRc lvmDiskNumFromName(const std::string& name, LvId& volume, int& number);
[[nodiscard]] LvmRc lvmDiskNamesFromNum(LvId volume, int number, std::vector<std::string>& names);
[[nodiscard]] LvmRc lvmPageRangeForDisk(LvId volume, int number, std::uint32_t& first, std::uint32_t& last);

enum class LvmTable { all, capacities, usage, disks, copies, partitions }; // capacities: sizes of the tables themselves
void lvmShowTable(OutStreamDesc* out, LvmTable table);
void lvmShowCkpt(OutStreamDesc* out);
void lvmShowIOStats(OutStreamDesc* out);
void lvmResetIOStats();
[[nodiscard]] LvmRc lvmShowPage(OutStreamDesc* out, LvId volume, std::uint32_t page);
void lvmShowPageLsns(OutStreamDesc* out, std::string_view searchedLsn); // empty: all pages with an LSN

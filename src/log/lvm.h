// The volume manager: the database and the recovery log as rows of 4096-byte pages, each on one to three volumes that
// hold the same data. It finds a good copy when another one is damaged, takes failing volumes out of use, and keeps the
// tables that say which page lies where on every volume.
//
// A page's last 8 bytes are the volume manager's: its address, a stamp that changes with every write of the page, and a
// checksum. Whoever writes a page again hands it over with the trailer that it had after the last read or write.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "process/process.h"

class outStreamDesc;

enum LvmRc {
    lvmOk = 0,
    lvmFailed = 1,      // bad argument, missing entry, state that forbids the operation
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
    lvmCopyUnsuitable = 24, // fewer partitions or another sector size
    lvmCopyLarger = 25,
    lvmNoRoomToMove = 26,
    lvmMirrorsNotInSync = 27,
    lvmAlreadyOnline = 29,
    lvmNoOtherCopy = 30,
    lvmNotAvailable = 31, // cannot be opened, or changed its size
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

enum LvId : std::uint8_t { lvNone = 0, lvDb = 1, lvLog = 2, lvLog2 = 3 }; // fixed: stored on the volumes
const char* lvmLVName(LvId volume);                                       // "DB", "LOG", "LOG2"

inline constexpr std::size_t lvmPageSize = 4096;
inline constexpr std::size_t lvmTrailerAt = 4088;
inline constexpr std::uint32_t lvmPartitionPages = 1024;
inline constexpr std::uint32_t lvmNullPage = 0xFFFFFFFF;
inline constexpr std::size_t lvmMaxBatch = 64;

// ---- Start and end -------------------------------------------------------------------------------------------------

enum class LvmMode {
    normal = 0,
    format = 2,    // everything will be written anew: one copy of each set is used, the others are stale
    unchecked = 3, // read-only look at volumes whose tables may be wrong
};

// Reads the volume definition file, takes the tables of the volume with the newest ones, brings all volumes on line
// that can be, and writes the tables to all of them. Every failure has been reported; nothing was changed then, unless
// that writing itself failed.
[[nodiscard]] LvmRc lvmInit(LvmMode log, LvmMode log2, LvmMode db, bool upgrade = false);

// Makes a new configuration out of existing files; all of their space is in use at once. Refuses files whose first
// megabyte is not zero: they may belong to an installation.
[[nodiscard]] LvmRc lvmInstall(std::span<const std::string> logVolumes, std::span<const std::string> dbVolumes);

// After this nothing is read or written any more: who tries waits for the end of the process. What was let through
// before is finished first.
void lvmHalt();
// From now on nothing is written to the volumes: it goes to a file of its own, for somebody who wants to see what would
// become of them. A page that was found lost stays so until it is written, and all are lost when the file has no room.
void lvmKeepWrites();
// Afterwards. False: they are not wanted, or there was no room for all. Then every page is as it lies on the volumes.
bool lvmUseKept(bool areWanted);
// Gives the tables back when nobody can use them any more, so that the process can start the volume manager again.
void lvmEnd();

// Looks at what was being written to the database when the server stopped, and makes half-written pages whole. Before
// the first page of the database is read. The keys tell this database from others.
void lvmValidateDBPageShadowFile(std::uint32_t key1, std::uint32_t key2);

// ---- Pages ---------------------------------------------------------------------------------------------------------

struct lvmPage {
    std::uint32_t page;
    std::byte* buffer; // a page, aligned to its size; the caller's alone during the call
};

// Up to lvmMaxBatch pages. When a write returns lvmOk, the pages are on the media of every copy that is still in use. A
// read gives checked pages only: lvmReadFailed when a page has no good copy. Can wait. Any number of threads may call
// these at once, as long as only one of them writes a page.
[[nodiscard]] LvmRc lvmBatchWrite(LvId volume, std::span<const lvmPage> pages);
[[nodiscard]] LvmRc lvmBatchRead(LvId volume, std::span<const lvmPage> pages);
// For pages that somebody may want later. Those that are not good, perhaps as they were never written, lose their
// buffers; it is left to those who need them to look for another copy and to complain.
void lvmReadAhead(LvId volume, std::span<lvmPage> pages);
[[nodiscard]] LvmRc lvmWritePage(LvId volume, std::uint32_t page, std::byte* buffer);
[[nodiscard]] LvmRc lvmReadPage(LvId volume, std::uint32_t page, std::byte* buffer);

// The page as it lies on each copy in use that can be read, damaged or not, with the bits that the stamps had displaced
// put back as far as possible. For the end of the log, whose last page may be half written, and for displays.
struct LvmImage {
    alignas(8) std::byte bytes[lvmPageSize];
    bool isGood;
    bool isTorn; // half written
};
std::vector<LvmImage> lvmReadImages(LvId volume, std::uint32_t page);

// Whoever writes copies of a page that stays in memory changes the stamp there: the next write then gets another one.
inline void lvmToggleStamp(std::byte* page) { page[4092] ^= std::byte{1}; }

enum class LvmReadMode { verify = 0, normal = 1, noSwap = 2 }; // all copies compared; one, in turns; the last used one
enum class LvmWriteMode { parallel = 0, sequential = 1 };
void lvmSetReadMode(LvId volume, LvmReadMode mode);
void lvmSetWriteMode(LvId volume, LvmWriteMode mode);

// ---- Restart records: small records of other components, kept on every volume --------------------------------------

enum LvmRestartKind { restartLvm = 1, restartDb = 2, restartLog = 3, restartTm = 4, restartServer = 5, restartIc = 7 };
inline constexpr std::size_t lvmRestartRecordSize = 510;
// Is on all volumes when it returns; a failure ends the server.
void lvmWriteRestartRecord(LvmRestartKind kind, std::span<const std::byte> record);
void lvmReadRestartRecord(LvmRestartKind kind, std::span<std::byte> record);
// Each begins with its version and its length, 2 bytes each. False after a message: it was never written, since FORMAT
// was cut off, or the server does not know this version.
[[nodiscard]] bool lvmIsRestartRecordKnown(std::span<const std::byte> record, unsigned version);

// ---- Space ---------------------------------------------------------------------------------------------------------

std::uint32_t lvmGetAllocatedPages(LvId volume); // that can be read and written
std::uint32_t lvmGetDefinedPages(LvId volume);   // that its volumes offer
std::uint32_t lvmMaxLPEntries(LvId volume);      // partitions that it can have

// Growing and shrinking in two steps, so that the caller can do its own work between them. Capacities in partitions.
[[nodiscard]] LvmRc lvmResize(LvId volume, std::uint32_t newCapacity); // the new pages can be used when it returns
[[nodiscard]] LvmRc lvmCommitExtend(LvId volume);
[[nodiscard]] LvmRc lvmAbortExtend(LvId volume, std::uint32_t oldCapacity);
[[nodiscard]] LvmRc lvmBeginReduce(LvId volume, std::uint32_t newCapacity);
[[nodiscard]] LvmRc lvmCommitReduce(LvId volume, std::uint32_t newCapacity); // nobody uses the pages given up any more
void lvmAbortReduce(LvId volume);

// ---- Configuration while running -----------------------------------------------------------------------------------

// Volumes are known by the names that they were added with. One that another server uses, or whose data it holds, is
// refused after a message: lvmNotAvailable.
[[nodiscard]] LvmRc lvmAddVol(LvId volume, const std::string& name);
struct LvmNewCopy {
    ProcessNumber process = 0; // that fills the copy; 0: there was nothing to copy
    std::int64_t excessMB = 0; // of the new volume, which will not be used
};
[[nodiscard]] LvmRc lvmAddCopy(LvId volume, const std::string& name, const std::string& copied, bool mayBeLarger,
                               LvmNewCopy& result);
[[nodiscard]] LvmRc lvmDelVol(const std::string& name, ProcessNumber& process); // a process moves its data first
// With a stream the call waits until the copy is in step and tells it there.
[[nodiscard]] LvmRc lvmVaryOn(const std::string& name, ProcessNumber& process, outStreamDesc* waits = nullptr);
[[nodiscard]] LvmRc lvmVaryOff(const std::string& name);
void lvmStartStaleSync(); // brings every stale copy in step, in the background

// ---- Queries and displays ------------------------------------------------------------------------------------------

enum class LvmCopyState : std::uint8_t { synced = 0x20, stale = 0x40, offline = 0x80 }; // fixed: stored on the volumes

struct LvmVolumeInfo { // a volume with its copies
    struct Copy {
        std::string name;
        LvmCopyState state;
    };
    std::vector<Copy> copies;
    std::uint32_t definedPages, allocatedPages;
};
std::vector<LvmVolumeInfo> lvmQueryVolumes(LvId volume);
LvId lvmGetVolumeLV(const std::string& name); // lvNone: not defined

// Volumes of a logical volume are numbered from 1 in the order of its pages.
[[nodiscard]] LvmRc lvmDiskNumFromName(const std::string& name, LvId& volume, int& number);
[[nodiscard]] LvmRc lvmDiskNamesFromNum(LvId volume, int number, std::vector<std::string>& names);
[[nodiscard]] LvmRc lvmPageRangeForDisk(LvId volume, int number, std::uint32_t& first, std::uint32_t& last);

enum class LvmTable { all, capacities, usage, disks, copies, partitions }; // capacities: of the tables themselves
void lvmShowTable(outStreamDesc* out, LvmTable table);
void lvmShowCkpt(outStreamDesc* out);
void lvmShowIOStats(outStreamDesc* out);
void lvmResetIOStats();
[[nodiscard]] LvmRc lvmShowPage(outStreamDesc* out, LvId volume, std::uint32_t page);
void lvmShowPageLsns(outStreamDesc* out, std::string_view searchedLsn); // empty: all that are not 0

// The tables of the volume manager and the routines that its files share.
//
// A volume has 1 MB of tables (pages 0 to 255), followed by partitions of 1024 pages. A logical volume is a sequence of
// partitions. Each of them is on one copy set, which is one to three volumes with the same data.
//
// The order of latches: configuration, partitions ascending, copy set, checkpoint, disk. LVMV->mutex guards latches and
// tables, but is released during waits for latches and transfers. After either, every state must be checked again.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kernel/latch.h"
#include "kernel/pkmem.h"
#include "log/lvm.h"
#include "output/statistics.h"
#include "platform/blkdisk.h"

inline constexpr std::uint32_t lvmAreaPages = 256;
inline constexpr std::uint32_t lvmMaxPartitions = 65535; // of one volume
inline constexpr int lvmMaxCopies = 3;
inline constexpr std::size_t lvmSectors = lvmPageSize / blkSectorSize;
inline constexpr int lvmVersion = 90;

class LvmWriter;

struct LvmDisk { // one volume
    explicit LvmDisk(std::string name) : name(std::move(name)) {}
    const std::string name;
    std::uint32_t capacity = 0; // in pages
    std::uint32_t partitions = 0;
    std::uint32_t residual = 0; // pages that are in no partition
    int diskIndex = -1, copyIndex = -1;
    LvId volume = lvNone;
    LvmCopyState state = LvmCopyState::offline;
    Latch latch; // shared by transfers; exclusive to open or close the volume
    BlkDisk device;
    bool isOpen = false;
    int readErrors = 0;
    std::uint64_t lastUse = 0; // number of the last read for which this copy was chosen
    Statistics readTime, writeTime;
    std::uint32_t pagesRead = 0, pagesWritten = 0;
    std::shared_ptr<LvmWriter> writer; // for parallel writes to several copies
    PagePointer tornRecords; // for a half-written page 1: its content, to be written before other tables change
};

struct LvmCopySet {
    Latch latch; // shared by reads and writes; exclusive for each step of filling a copy and for changes of the set
    int copyIndex = -1;
    std::array<int, lvmMaxCopies> disks{-1, -1, -1}; // -1: empty slot
    LvId volume = lvNone;
    bool syncRuns = false;
    int diskCount() const;
};

struct LvmLPEntry { // a logical partition
    std::int16_t copySet = 0;
    std::uint16_t partition = 0; // number of the partition on the set's volumes
    bool allocated = false;
    bool moving = false;
};

struct LvmLogicalVolume {
    LvmLogicalVolume(LvId id, LvmMode mode) : id(id), mode(mode) {}
    const LvId id;
    const LvmMode mode;
    std::vector<LvmLPEntry> partitions; // the allocated ones come first
    std::uint32_t allocatedPartitions = 0;
    LvmRc busy = lvmOk; // the result for other changes while one is running; lvmOk: none is running
    LvmReadMode readMode = LvmReadMode::verify;
    LvmWriteMode writeMode = LvmWriteMode::parallel;
    int syncsRunning = 0;
    // The latches of partitions, by number: shared for reads and writes, exclusive to move partitions or repair pages.
    std::unordered_map<std::uint32_t, Latch> latches;
    Statistics readTime, writeTime, readSize, writeSize;
    std::uint64_t pagesRead = 0, pagesWritten = 0;
    std::unordered_set<std::uint32_t> lostPages;           // pages whose loss has been reported
    std::unordered_map<std::uint32_t, std::uint64_t> kept; // offsets in LVMV->keptPages of redirected pages
};

struct LvmShadow;

enum class LvmWrites { // what happens to written pages: see lvmKeepWrites
    done,
    kept,   // they are in a file instead of the volumes
    failed, // the file could not take them
    dropped,
};

struct LvmGlobals {
    PkMutex mutex{"&LVMV->mutex", LockRank::lvm};
    Latch configuration; // held while the set of volumes changes
    Latch checkpoint;    // held while tables or restart records change and are written
    bool updateAllowed = false;
    LvmWrites writes = LvmWrites::done;
    File keptPages;
    std::uint64_t keptBytes = 0;
    bool halting = false; // new reads and writes wait on haltCond for the end of the process
    PkCondition haltCond;
    int transfers = 0;
    PkCondition transfersDone;
    std::vector<std::unique_ptr<LvmDisk>> disks;              // by disk index; null: free
    std::vector<std::unique_ptr<LvmCopySet>> copySets;        // by copy index
    std::array<std::unique_ptr<LvmLogicalVolume>, 4> volumes; // by LvId
    PagePointer recordPage;                                   // page 1 of every volume: the restart records
    std::uint64_t checkpointNumber = 0;
    int tablesFrom = -1; // the disk from which the start took the tables; perhaps only this disk has valid ones
    std::string shadowTokenIn, shadowTokenOut; // token of the definition file, as read and as last written
    std::unique_ptr<LvmShadow, void (*)(LvmShadow*)> shadow{nullptr, nullptr};
};
extern std::unique_ptr<LvmGlobals> LVMV;

// ---- Tables (lvmtables.cpp). All under the mutex. ------------------------------------------------------------------
void lvmAllocGlobals(LvmMode log, LvmMode log2, LvmMode db);
LvmLogicalVolume* lvmGetLV(LvId volume); // null after a diagnostic
LvmDisk* lvmFindDisk(const std::string& name);
[[nodiscard]] LvmRc lvmAddDisk(const std::string& name, LvmDisk*& disk); // opened and measured; in no copy set yet
void lvmRemoveDisk(LvmDisk& disk);
LvmCopySet& lvmAddCopySet(LvmDisk& disk);
inline LvmCopySet& lvmSetOf(const LvmDisk& disk) { return *LVMV->copySets[static_cast<std::size_t>(disk.copyIndex)]; }
void lvmRemoveFromCopySet(LvmDisk& disk); // a set without volumes is deleted, with its partitions
[[nodiscard]] LvmRc lvmAddLPEntries(LvId volume, const LvmDisk& disk); // the new partitions are not allocated yet
bool lvmOtherSyncdCopy(const LvmDisk& disk);
std::uint32_t lvmActiveParts(const LvmCopySet& set);     // number of allocated partitions
std::size_t lvmDiskTableFit(int* averageName = nullptr); // number of volumes that fit into the tables on the volumes

// ---- Pages (lvmpage.cpp), without shared state ---------------------------------------------------------------------
// Prepares the page for a write. lvmCheckPage and lvmUnsealPage restore the bytes, with the new stamp.
void lvmSealPage(std::byte* page, std::uint32_t address);
void lvmUnsealPage(std::byte* page);
enum class LvmPageFault {
    none,
    torn,
    damaged,
    otherAddress,
    blank // never written
};
LvmPageFault lvmCheckPage(std::byte* page, std::uint32_t address); // restores the page's bytes, whatever the result
std::uint32_t lvmPhysicalPage(const LvmLPEntry& entry, std::uint32_t page);

// ---- Transfers (lvmio.cpp). Call them under the mutex, which they release meanwhile --------------------------------
[[nodiscard]] LvmRc lvmOpenDisk(LvmDisk& disk); // also measures a new volume; lvmNotAvailable: failed
void lvmCloseDisk(LvmDisk& disk);               // waits for current transfers

// A transfer, for which the halt waits. During the halt a thread can begin one only while another transfer runs.
class LvmUnderway
{
public:
    LvmUnderway();
    ~LvmUnderway();
    LvmUnderway(const LvmUnderway&) = delete;
    LvmUnderway& operator=(const LvmUnderway&) = delete;
};

struct LvmPhysical { // a page's number in the logical volume and on the volumes, and its buffer
    std::uint32_t logical, physical;
    std::byte* buffer;
};
// The caller holds the copy set's latch, at least shared. No other thread may write these pages meanwhile.
//
// Writes to every copy in use, even to stale ones. A copy that fails is taken offline if another good one has the
// pages. With `asTheyAre` the pages are sealed already.
[[nodiscard]] LvmRc lvmMirrorWrite(LvmCopySet& set, std::span<const LvmPhysical> pages, bool asTheyAre = false);
[[nodiscard]] LvmRc lvmDiskWrite(LvmDisk& disk, std::span<const LvmPhysical> pages, bool asTheyAre = false);
// Reads from a good copy and repairs bad ones. With `asTheyAre` only unreadable pages are an error, and the bytes are
// returned as stored.
[[nodiscard]] LvmRc lvmNormalRead(LvmCopySet& set, std::span<const LvmPhysical> pages, bool asTheyAre = false);

// ---- Tables on the volumes (lvmckpt.cpp). Under the mutex and the checkpoint latch. --------------------------------
enum class LvmCkpt { record = 0, disks = 1, disksAndCopies = 2, partitions = 3, all = 4 };
// Writes tables and restart records to all volumes in use. lvmWriteFailed: a volume without another good copy failed.
[[nodiscard]] LvmRc lvmCheckpoint(LvmCkpt what, LvId volume = lvNone);
[[nodiscard]] LvmRc lvmInitVolumeArea(LvmDisk& disk); // writes all tables to a new or returning volume
bool lvmCheckTables();                                // whether the references between the tables are right
void lvmVaryOffDisk(LvmDisk& disk);                   // with a message; the caller writes the checkpoint

// ---- Layout of the tables on the volumes (lvmarea.cpp) -------------------------------------------------------------
// Pages 1 and 16 both hold the restart records. After the tables, page 16 is written, then page 1, so one of them is
// always valid. Pages begin with their checkpoint's number. Tables with a higher number than the records are invalid.
inline constexpr std::uint32_t lvmRecordAddress = 1, lvmRecordCopyAddress = 16;

// The volume manager's own restart record, which differs between the volumes.
struct LvmOwnRecord {
    std::uint64_t checkpoint = 0;
    std::uint32_t version = lvmVersion;
    std::uint32_t writeSequence = 0; // position of this volume among the writes of the checkpoint
    std::uint64_t configuration = 0; // a random number, the same on all volumes of an installation
    std::uint64_t complete = 0;      // the last checkpoint that is known to be on all volumes
    std::uint32_t disk = 0;          // disk index plus 1; 0: unknown
};
std::byte* lvmRestartSlot(std::byte* recordPage, int kind); // lvmRestartRecordSize bytes
LvmOwnRecord lvmGetOwnRecord(std::byte* recordPage);
void lvmPutOwnRecord(std::byte* recordPage, const LvmOwnRecord& record); // also sets the page's checkpoint

struct LvmAreaPage {
    std::uint32_t physical;
    PagePointer bytes;
};
using LvmAreaPages = std::vector<LvmAreaPage>;
void lvmEncodeDisks(LvmAreaPages& pages);
void lvmEncodeCopySets(LvmAreaPages& pages);
void lvmEncodePartitions(LvmAreaPages& pages, LvId volume);

struct LvmDiskRecord {
    std::string name;
    std::uint32_t capacity, partitions;
    int diskIndex, copyIndex;
    LvId volume;
    LvmCopyState state;
};
struct LvmCopyRecord {
    int copyIndex;
    std::array<int, lvmMaxCopies> disks;
    LvId volume;
};
struct LvmPartitionRecords {
    std::vector<LvmLPEntry> entries;
    std::uint32_t allocated = 0;
};
struct LvmArea { // the content of one volume's tables
    std::string volume;
    LvmRc rc = lvmReadFailed; // lvmOk: the restart records can be used
    PagePointer recordPage;
    LvmOwnRecord own;
    bool isTorn = false;    // page 1 is not whole; the records are from page 16
    bool hasTables = false; // the tables are valid and match the restart records
    bool isOld = false;     // the tables have an older layout
    std::vector<LvmDiskRecord> disks;
    std::vector<LvmCopyRecord> copySets;
    std::array<LvmPartitionRecords, 4> partitions; // by LvId
};
LvmArea lvmReadArea(const std::string& volume);

// ---- The volume definition file (lvmdeffile.cpp) -------------------------------------------------------------------
// The two routines below report their errors.
[[nodiscard]] LvmRc lvmReadDiskDefFile(std::vector<std::string>& names, std::string& token);
// Replaces the file and its copy; with a new token when shadowTokenOut is empty. Under the mutex.
[[nodiscard]] LvmRc lvmWriteDefFile();

// ---- The page shadow (lvmshadow.cpp) -------------------------------------------------------------------------------
// Writes a batch of database pages to the shadow. Keep the object until the pages are on the volumes.
class LvmShadowed
{
public:
    explicit LvmShadowed(std::span<const LvmPage> pages); // not under the mutex; does nothing while shadowing is off
    ~LvmShadowed();
    LvmShadowed(const LvmShadowed&) = delete;
    LvmShadowed& operator=(const LvmShadowed&) = delete;

private:
    std::optional<LatchHeld> latch;
};
void lvmShadowHalt();
std::string lvmDescribeShadow(); // under the mutex

// ---- Copies of whole partitions (lvmcopy.cpp) ----------------------------------------------------------------------
struct LvmCopyStatus : ProcStatus {
    explicit LvmCopyStatus(std::string volume) : volume(std::move(volume)) { countsBytes = true; }
    std::string text() override;
    const std::string volume;
    std::atomic<std::uint32_t> partitions{0}; // number of partitions to copy
};

// Copies a partition without changing its pages, under the mutex, which it releases meanwhile. The target is either
// another copy set with all its copies, while the caller holds the partition's latch exclusively, or a stale copy of
// the same set. If the process is cancelled, the call ends early with lvmOk.
[[nodiscard]] LvmRc lvmCopyPartition(std::uint32_t partition, LvmLPEntry from, LvmLPEntry to, LvmDisk* staleCopy,
                                     LvmCopyStatus& status);

// Sets the state of a new or returning copy. True: the copy is stale, and the caller must fill it by lvmStartSync.
// Under the mutex and the configuration latch.
[[nodiscard]] bool lvmBeginSync(LvmDisk& disk);
// Fills a stale copy in a process; with a stream, waits for its end. A failure takes the copy offline. Hold no locks.
[[nodiscard]] LvmRc lvmStartSync(LvmDisk& disk, ProcessNumber& process, OutStreamDesc* waits);

// ---- New volumes (lvmadd.cpp) --------------------------------------------------------------------------------------
// Checks an open volume before anything is written to it. Reports its errors. Under the mutex, which is released
// meanwhile.
[[nodiscard]] LvmRc lvmClaimDisk(LvmDisk& disk);
// Allocates the whole open volume. False after a message.
[[nodiscard]] bool lvmReserveSpace(LvmDisk& disk);
bool lvmIsEmpty(BlkDisk& device); // true: the volume area has no data

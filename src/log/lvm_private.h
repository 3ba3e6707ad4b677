// The tables of the volume manager and the routines that its files share.
//
// A volume holds 1 MB of tables (pages 0 to 255) and then partitions of 1024 pages. A logical volume is a row of
// partitions; each lies on one copy set, that is on one to three volumes with the same data.
//
// Latches are taken in this order: configuration, partitions ascending, copy set, checkpoint, disk. All of them, and
// everything below, belong to LVMV->mutex, which is given back while a latch is awaited and while pages are
// transferred. After either, every state must be looked at again.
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

struct lvmDisk { // one volume
    explicit lvmDisk(std::string name) : name(std::move(name)) {}
    const std::string name;
    std::uint32_t capacity = 0; // blocks of a page's size
    std::uint32_t partitions = 0;
    std::uint32_t residual = 0; // blocks behind the last partition
    int diskIndex = -1, copyIndex = -1;
    LvId volume = lvNone;
    LvmCopyState state = LvmCopyState::offline;
    Latch latch; // shared by transfers; alone to open or close the volume
    blkDisk device;
    bool isOpen = false;
    int readErrors = 0;             // in a row
    std::uint64_t lastUse = 0;      // counts selections for reading
    Statistics readTime, writeTime; // milliseconds
    std::uint32_t pagesRead = 0, pagesWritten = 0;
    std::shared_ptr<LvmWriter> writer; // while the volume is open and is written to beside another copy
    PagePointer tornRecords;           // what must stand in page 1 before anything else of the volume area changes
};

struct lvmCopySet {
    Latch latch; // shared by reads and writes; alone while a copy is filled and for changes of the set
    int copyIndex = -1;
    std::array<int, lvmMaxCopies> disks{-1, -1, -1}; // -1: empty slot
    LvId volume = lvNone;
    bool syncRuns = false;
    int diskCount() const;
};

struct lvmLPEntry { // a logical partition
    std::int16_t copySet = 0;
    std::uint16_t partition = 0; // on the volumes of the set
    bool allocated = false;
    bool moving = false;
};

struct lvmLogicalVolume {
    lvmLogicalVolume(LvId id, LvmMode mode) : id(id), mode(mode) {}
    const LvId id;
    const LvmMode mode;
    std::vector<lvmLPEntry> partitions; // the allocated ones stand in front
    std::uint32_t allocatedPartitions = 0;
    LvmRc busy = lvmOk; // lvmDeleteRuns, lvmExtendRuns or lvmReduceRuns: refuses other changes of the configuration
    LvmReadMode readMode = LvmReadMode::verify;
    LvmWriteMode writeMode = LvmWriteMode::parallel;
    int syncsRunning = 0;
    // Of the partitions that were ever used: shared by reads and writes; alone to move one and to repair pages.
    std::unordered_map<std::uint32_t, Latch> latches;
    Statistics readTime, writeTime, readSize, writeSize;
    std::uint64_t pagesRead = 0, pagesWritten = 0;
    std::unordered_set<std::uint32_t> lostPages; // no copy is good, which was told; until one can be read again
    std::unordered_map<std::uint32_t, std::uint64_t> kept; // where LVMV->keptPages has those that are not to be written
};

struct LvmShadow; // the page shadow's state, of its own file

enum class LvmWrites {
    done,
    kept,    // in a file: nothing goes to the volumes
    failed,  // they were kept until that file had no room
    dropped, // nobody needs them
};

struct LvmGlobals {
    pkMutex mutex{"&LVMV->mutex", LockRank::lvm};
    XLatch configuration; // held by whoever changes which volumes there are
    XLatch checkpoint;    // held while tables or restart records change and go to the volumes
    bool updateAllowed = false;
    LvmWrites writes = LvmWrites::done;
    File keptPages;
    std::uint64_t keptBytes = 0;
    bool halting = false; // who reads or writes then waits on haltCond for the end of the process
    pkCondition haltCond;
    int transfers = 0; // let through and not finished yet
    pkCondition transfersDone;
    std::vector<std::unique_ptr<lvmDisk>> disks;              // by disk index; null: free
    std::vector<std::unique_ptr<lvmCopySet>> copySets;        // by copy index
    std::array<std::unique_ptr<lvmLogicalVolume>, 4> volumes; // by LvId
    PagePointer recordPage;                                   // page 1 of every volume: the restart records
    std::uint64_t checkpointNumber = 0;
    int tablesFrom = -1; // the disk that had them at the start; no other one may have any that are whole
    std::string shadowTokenIn, shadowTokenOut; // of the definition file as read, and as written last
    std::unique_ptr<LvmShadow, void (*)(LvmShadow*)> shadow{nullptr, nullptr};
};
extern std::unique_ptr<LvmGlobals> LVMV;

// ---- Tables (lvmtables.cpp). All under the mutex. ------------------------------------------------------------------
void lvmAllocGlobals(LvmMode log, LvmMode log2, LvmMode db);
lvmLogicalVolume* lvmGetLV(LvId volume); // null after a diagnostic
lvmDisk* lvmFindDisk(const std::string& name);
[[nodiscard]] LvmRc lvmAddDisk(const std::string& name, lvmDisk*& disk); // opened and measured, in no set yet
void lvmRemoveDisk(lvmDisk& disk);                                       // closed, its slot is free
lvmCopySet& lvmAddCopySet(lvmDisk& disk);                                // a set of this volume alone
void lvmRemoveFromCopySet(lvmDisk& disk);                                // the set goes with its last volume
[[nodiscard]] LvmRc lvmAddLPEntries(LvId volume, const lvmDisk& disk);   // not allocated yet
void lvmDeleteLPEntries(lvmLogicalVolume& volume, const lvmDisk& disk);
bool lvmOtherSyncdCopy(const lvmDisk& disk);
std::uint32_t lvmActiveParts(const lvmCopySet& set);     // allocated ones
std::size_t lvmDiskTableFit(int* averageName = nullptr); // how many volumes the tables on the volumes can hold

// ---- Pages (lvmpage.cpp). Free of any state. -----------------------------------------------------------------------
// Writes the address and the checksum, turns the stamp over and spreads it over the sectors: the page is ready for the
// volume. lvmCheckPage and lvmUnsealPage give the bytes back as they were, with the new stamp.
void lvmSealPage(std::byte* page, std::uint32_t address);
void lvmUnsealPage(std::byte* page);
enum class LvmPageFault {
    none,
    torn,
    damaged,
    otherAddress,
    blank // nothing was ever written there
};
LvmPageFault lvmCheckPage(std::byte* page, std::uint32_t address); // puts the displaced bits back whatever it answers
std::uint32_t lvmPhysicalPage(const lvmLPEntry& entry, std::uint32_t page);

// ---- Transfers (lvmio.cpp). Under the mutex, which they give back. -------------------------------------------------
[[nodiscard]] LvmRc lvmOpenDisk(lvmDisk& disk); // measures it, too; lvmNotAvailable
void lvmCloseDisk(lvmDisk& disk);               // after the transfers under way; nothing when it is closed already
void lvmWaitWhileHalting();                     // with no latch held

// The halt waits for a transfer as long as this lives. One that begins later waits for the end of the process, unless
// another one that was let through may need what it holds.
class LvmUnderway
{
public:
    LvmUnderway();
    ~LvmUnderway();
    LvmUnderway(const LvmUnderway&) = delete;
    LvmUnderway& operator=(const LvmUnderway&) = delete;
};

struct lvmPhysical { // sealed by the transfer itself unless it is moved as it is
    std::uint32_t logical, physical;
    std::byte* buffer;
};
// The caller holds the copy set's latch, shared at least, and sees to it that nobody else writes these pages: by the
// partition's latch or the copy set's, held alone.
//
// To every copy in use, stale ones too; a copy that fails is taken off line when another good one has the pages.
[[nodiscard]] LvmRc lvmMirrorWrite(lvmCopySet& set, std::span<const lvmPhysical> pages, bool asTheyAre = false);
[[nodiscard]] LvmRc lvmDiskWrite(lvmDisk& disk, std::span<const lvmPhysical> pages, bool asTheyAre = false);
// From a good copy, which is written over bad ones. As they are: pages that were never written are no fault, and the
// bytes stay as they are on the volume, for a write as they are.
[[nodiscard]] LvmRc LvmNormalRead(lvmCopySet& set, std::span<const lvmPhysical> pages, bool asTheyAre = false);

// The latch of a partition, for a scope that may end with or without the mutex.
class LvmPartitionLatched
{
public:
    LvmPartitionLatched(lvmLogicalVolume& volume, std::uint32_t partition, LatchMode mode) REQUIRES(LVMV->mutex)
        : held(volume.latches[partition], mode, LVMV->mutex, HERE)
    {
    }

private:
    const LatchHeld held;
};

// ---- Tables on the volumes (lvmckpt.cpp). Under the mutex and the checkpoint latch. --------------------------------
enum class LvmCkpt { record = 0, disks = 1, disksAndCopies = 2, partitions = 3, all = 4 };
// On every volume in use, all with the same number. lvmWriteFailed: not even on the last good copy of a set.
[[nodiscard]] LvmRc lvmCheckpoint(LvmCkpt what, LvId volume = lvNone);
[[nodiscard]] LvmRc lvmInitVolumeArea(lvmDisk& disk); // of a new volume, or of one that comes back
bool lvmCheckTables();                                // referential checks; false after traces
void lvmVaryOffDisk(lvmDisk& disk);                   // message, closed; the checkpoint is the caller's

// ---- Their layout (lvmarea.cpp) ------------------------------------------------------------------------------------
// Pages 1 and 16 both hold the restart records. 16 is written when the tables are on the volume, and 1 when 16 is: so
// one of them is always whole, and the tables belong to it or are newer. Every page begins with the number of the
// checkpoint that wrote it.
inline constexpr std::uint32_t lvmRecordAddress = 1, lvmRecordCopyAddress = 16;

// The volume manager's own restart record. It differs from volume to volume.
struct LvmOwnRecord {
    std::uint64_t checkpoint = 0;
    std::uint32_t version = lvmVersion;
    std::uint32_t writeSequence = 0; // the place of this volume in that checkpoint
    std::uint64_t configuration = 0; // a random number, the same on all volumes of an installation
    std::uint64_t complete = 0;      // the last checkpoint that is known to be on all volumes
    std::uint32_t disk = 0;          // the volume's disk index, plus 1; 0: not told
};
std::byte* lvmRestartSlot(std::byte* recordPage, int kind); // lvmRestartRecordSize bytes
LvmOwnRecord lvmGetOwnRecord(std::byte* recordPage);
void lvmPutOwnRecord(std::byte* recordPage, const LvmOwnRecord& record); // into a page that holds the records of others

struct LvmAreaPage {
    std::uint32_t physical;
    PagePointer bytes;
};
using LvmAreaPages = std::vector<LvmAreaPage>; // of one or more tables, out of LVMV and not sealed yet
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
    std::vector<lvmLPEntry> entries;
    std::uint32_t allocated = 0;
};
struct LvmArea { // what one volume holds
    std::string volume;
    // Of its restart records: lvmReadFailed, lvmDataInvalid, lvmBadRecord, lvmDownLevel, lvmNewerLevel.
    LvmRc rc = lvmReadFailed;
    PagePointer recordPage;
    LvmOwnRecord own;
    bool isTorn = false;    // these come from page 16; page 1 is not whole
    bool hasTables = false; // that are whole and belong to the restart records
    bool isOld = false;     // an older layout
    std::vector<LvmDiskRecord> disks;
    std::vector<LvmCopyRecord> copySets;
    std::array<LvmPartitionRecords, 4> partitions; // by LvId
};
LvmArea lvmReadArea(const std::string& volume, bool upgrade); // changes nothing

// ---- The volume definition file (lvmdeffile.cpp) -------------------------------------------------------------------
// Both report what fails.
[[nodiscard]] LvmRc lvmReadDiskDefFile(std::vector<std::string>& names, std::string& token);
// Whole or not at all; with a new token when shadowTokenOut is empty. Under the mutex.
[[nodiscard]] LvmRc LvmWriteDefFile();

// ---- The page shadow (lvmshadow.cpp) -------------------------------------------------------------------------------
// Held by a batch of database pages from before it goes to the shadow until it is on the volumes.
class LvmShadowed
{
public:
    explicit LvmShadowed(std::span<const lvmPage> pages); // not under the mutex; does nothing while shadowing is off
    ~LvmShadowed();
    LvmShadowed(const LvmShadowed&) = delete;
    LvmShadowed& operator=(const LvmShadowed&) = delete;

private:
    std::optional<XLatchHeld> latch;
};
void lvmShadowHalt();            // closes the file
std::string lvmDescribeShadow(); // for the displays; under the mutex

// ---- Copies of whole partitions (lvmcopy.cpp) ----------------------------------------------------------------------
struct LvmCopyStatus : procStatus { // what a process that copies them tells of itself
    explicit LvmCopyStatus(std::string volume) : volume(std::move(volume)) { countsBytes = true; }
    std::string text() override;
    const std::string volume;
    std::atomic<std::uint32_t> partitions{0}; // how many there are to copy
};

// Copies a partition as it is, under the mutex, which it gives back. To all copies of the other place's set while the
// caller holds the partition's latch alone; or from the set's good copies to a stale one, at the same place. Ends early
// with lvmOk when the process is cancelled.
[[nodiscard]] LvmRc lvmCopyPartition(std::uint32_t partition, lvmLPEntry from, lvmLPEntry to, lvmDisk* staleCopy,
                                     LvmCopyStatus& status);

// Makes a new or returning copy good when there is nothing to copy yet. Else it is stale, the answer is true, and
// nobody changes its set until the caller has called lvmStartSync. Under the mutex and the configuration latch.
[[nodiscard]] bool lvmBeginSync(lvmDisk& disk);
// Brings that copy in step, by a process or, with a stream, before it returns. When that fails the copy is offline.
// Without the mutex or a latch.
[[nodiscard]] LvmRc lvmStartSync(lvmDisk& disk, ProcessNumber& process, outStreamDesc* waits);

// ---- New volumes (lvmadd.cpp) --------------------------------------------------------------------------------------
// Before anything is written to an open volume: lvmNotAvailable, after a message, when another server has it, it holds
// the data of another one, or its disk has no room for all of it. Under the mutex, which it gives back.
[[nodiscard]] LvmRc lvmClaimDisk(lvmDisk& disk);
// All of an open volume, so that no write meets a full disk: that would end the server. False after a message: there is
// no room. Without the mutex.
[[nodiscard]] bool lvmReserveSpace(lvmDisk& disk);
bool lvmIsEmpty(blkDisk& device); // its volume area holds nothing that anybody could need

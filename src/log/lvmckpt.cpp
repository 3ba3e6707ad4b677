// Checkpoints: write the tables and the restart records to every volume in use, one volume after the other, so that an
// interruption damages the tables of one at most. On each volume the restart records are written last, which makes the
// tables valid. Unchanged pages are not written, since an interruption could damage them on the only volume that is
// left.
#include <cerrno>
#include <cstring>

#include "kernel/bytes.h"
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "messages/db.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

// ---- Referential checks --------------------------------------------------------------------------------------------

template <typename Slots> static auto* slotOf(const Slots& slots, int index)
{
    // The sign is tested before the cast, which would turn -1 into a huge number. An index out of
    // range and an empty slot both give null, so callers need one test.
    const bool exists = index >= 0 && static_cast<std::size_t>(index) < slots.size();
    return exists ? slots[static_cast<std::size_t>(index)].get() : nullptr;
}

// Logical volumes in this mode pass all the checks below.
static bool isUnchecked(LvId volume) { return LVMV->volumes[volume]->mode == LvmMode::unchecked; }

// Checks the way from the disk to its set; checkCopySet checks the way back. The disk must be
// there exactly once: 0 means that the set does not know it, 2 that it fills two slots.
static bool checkDisk(const LvmDisk& disk)
{
    if (isUnchecked(disk.volume)) return true;
    const LvmCopySet* const set = slotOf(LVMV->copySets, disk.copyIndex);
    const bool isGood =
        set && set->volume == disk.volume && std::count(set->disks.begin(), set->disks.end(), disk.diskIndex) == 1;
    if (!isGood) TRACE(LVM, "Volume %s is not in its copy set %d.\n", disk.name.c_str(), disk.copyIndex);
    return isGood;
}

static bool checkCopySet(const LvmCopySet& set)
{
    if (isUnchecked(set.volume)) return true;
    // Stale and offline copies are allowed as long as one copy is synced.
    bool hasGoodCopy = false;
    for (const int index : set.disks) {
        if (index < 0) continue;
        const LvmDisk* const disk = slotOf(LVMV->disks, index);
        if (!disk || disk->copyIndex != set.copyIndex) {
            TRACE(LVM, "Copy set %d names disk %d, which is not its own.\n", set.copyIndex, index);
            return false;
        }
        hasGoodCopy |= disk->state == LvmCopyState::synced;
    }
    if (!hasGoodCopy) TRACE(LVM, "Copy set %d has no good copy.\n", set.copyIndex);
    return hasGoodCopy;
}

// A partition must exist on every copy, so the smallest one counts: copies with 12 and 10
// partitions allow places 0 to 9.
static std::uint32_t partitionsOf(const LvmCopySet& set)
{
    std::uint32_t partitions = lvmMaxPartitions;
    for (const int index : set.disks)
        if (const LvmDisk* const disk = slotOf(LVMV->disks, index)) partitions = std::min(partitions, disk->partitions);
    return partitions;
}

static bool checkPartitions(const LvmLogicalVolume& volume)
{
    if (volume.mode == LvmMode::unchecked) return true;
    if (volume.allocatedPartitions > volume.partitions.size()) return false;
    for (std::size_t i = 0; i < volume.partitions.size(); i++) {
        const LvmLPEntry& entry = volume.partitions[i];
        const LvmCopySet* const set = slotOf(LVMV->copySets, entry.copySet);
        // Allocated partitions come first without gaps. With 3 of 5 allocated, entries 0 to 2 must
        // be marked, and 3 and 4 must not.
        if (set && set->volume == volume.id && entry.partition < partitionsOf(*set) &&
            entry.allocated == (i < volume.allocatedPartitions))
            continue;
        TRACE(LVM, "%s partition %zu names place %u of copy set %d, allocated %d of %u.\n", lvmLVName(volume.id), i,
              entry.partition, entry.copySet, entry.allocated, volume.allocatedPartitions);
        return false;
    }
    return true;
}

// Checks only the tables in memory, and stops at the first bad reference.
bool lvmCheckTables()
{
    for (const auto& disk : LVMV->disks)
        if (disk && !checkDisk(*disk)) return false;
    for (const auto& set : LVMV->copySets)
        if (set && !checkCopySet(*set)) return false;
    for (const auto& volume : LVMV->volumes)
        if (volume && !checkPartitions(*volume)) return false;
    return true;
}

// ---- Writing one volume --------------------------------------------------------------------------------------------

static void seal(LvmAreaPage& page, std::uint64_t checkpoint)
{
    putLe64(page.bytes.get(), checkpoint);
    // Makes the seal depend on the checkpoint number alone: 6 gives 1 here and 0 after the
    // inversion. saysTheSame needs this, as equal content with an equal number must give equal
    // bytes.
    page.bytes[lvmTrailerAt + 4] = static_cast<std::byte>(~checkpoint & 1); // lvmSealPage inverts this stamp
    lvmSealPage(page.bytes.get(), page.physical);
}

// Changes the shared record page, so it needs the mutex.
static LvmAreaPages sealedRecords(const LvmDisk& disk, std::uint32_t writeSequence)
{
    std::byte* const recordPage = LVMV->recordPage.get();
    // Starts from the record in memory to keep the configuration and `complete`, which still names
    // the last checkpoint that reached all volumes in use.
    LvmOwnRecord own = lvmGetOwnRecord(recordPage);
    own.checkpoint = LVMV->checkpointNumber;
    own.version = lvmVersion;
    own.writeSequence = writeSequence;
    own.disk = static_cast<std::uint32_t>(disk.diskIndex + 1);
    lvmPutOwnRecord(recordPage, own);

    LvmAreaPages pages;
    // The copy comes first: writePages takes the first page for the copy and the last for the
    // record itself.
    for (const std::uint32_t address : {lvmRecordCopyAddress, lvmRecordAddress}) {
        pages.push_back({address, pkNewPage()});
        std::memcpy(pages.back().bytes.get(), recordPage, lvmPageSize);
        seal(pages.back(), LVMV->checkpointNumber);
    }
    return pages;
}

// Page 1 with the content that the interrupted write would have given it.
static LvmAreaPages sealedTornRecords(LvmDisk& disk)
{
    LvmAreaPages pages;
    if (!disk.tornRecords) return pages;
    pages.push_back({lvmRecordAddress, std::move(disk.tornRecords)});
    // Keeps the number the page already carries. The current one would declare tables valid that
    // are not written yet.
    seal(pages[0], le64(pages[0].bytes.get()));
    return pages;
}

using Elements = std::vector<BlkDiskElement>;

// The elements only point to the pages, which must live until the transfer is done.
static Elements elementsOf(std::span<const LvmAreaPage> pages)
{
    Elements elements;
    for (const LvmAreaPage& page : pages) elements.push_back({page.physical, page.bytes.get()});
    return elements;
}

static bool saysTheSame(LvmAreaPage& found, const LvmAreaPage& wanted)
{
    const std::uint64_t checkpoint = le64(wanted.bytes.get());
    // Must come before seal(), which would make a damaged page look whole.
    if (lvmCheckPage(found.bytes.get(), found.physical) != LvmPageFault::none) return false;
    if (le64(found.bytes.get()) > checkpoint) return false; // from an interrupted checkpoint; it would count as newer
    // Changes `found`, so that only a difference in content counts. If a page from checkpoint 41
    // has the content wanted for 42, it is not written and keeps 41 on the volume, which the
    // reader accepts.
    seal(found, checkpoint);
    return std::memcmp(found.bytes.get(), wanted.bytes.get(), lvmPageSize) == 0;
}

static Elements changedOnes(BlkDisk& device, const LvmAreaPages& tables)
{
    LvmAreaPages found;
    for (const LvmAreaPage& page : tables) found.push_back({page.physical, pkNewPage()});
    // If the old pages cannot be read, all pages are written.
    if (blkDiskIo(device, BlkOperation::read, elementsOf(found))) return elementsOf(tables);
    Elements changed;
    for (std::size_t i = 0; i < tables.size(); i++)
        if (!saysTheSame(found[i], tables[i])) changed.push_back({tables[i].physical, tables[i].bytes.get()});
    return changed;
}

// Writes the pages and syncs the volume. `failed` gets the first page.
static int writeStep(BlkDisk& device, const Elements& elements, std::uint32_t& failed,
                     [[maybe_unused]] const char* point)
{
    // With nothing to write there is no sync either, and `failed` keeps its value.
    if (elements.empty()) return 0;
    failed = static_cast<std::uint32_t>(elements[0].page);
    if (const int error = blkDiskIo(device, BlkOperation::write, elements)) return error;
    if (const int error = POINT(point)) return error;
    // The sync gives the steps their order. Without it, the restart records could reach the disk
    // before the tables they make valid.
    return blkDiskSync(device);
}

static int writePages(BlkDisk& device, const LvmAreaPages& torn, const LvmAreaPages& tables,
                      std::span<const LvmAreaPage> records, std::uint32_t& failed)
{
    // While page 1 is torn, the copy is the only good record. Page 1 is repaired first, because an
    // interruption while the copy is written would otherwise leave none.
    int error = writeStep(device, elementsOf(torn), failed, "lvm.checkpoint.tornRecordsWritten");
    if (!error) error = writeStep(device, changedOnes(device, tables), failed, "lvm.checkpoint.tablesWritten");
    // The copy and page 1 are written in separate steps, so that one of them is whole at any
    // moment.
    if (!error) error = writeStep(device, elementsOf(records.first(1)), failed, "lvm.checkpoint.recordCopyWritten");
    if (!error) error = writeStep(device, elementsOf(records.last(1)), failed, "lvm.checkpoint.recordsWritten");
    return error;
}

static bool writeArea(LvmDisk& disk, const LvmAreaPages& tables, std::uint32_t writeSequence) REQUIRES(LVMV->mutex)
{
    // Both are built while the mutex is held, since they use shared data. The transfers below run
    // without it.
    const LvmAreaPages torn = sealedTornRecords(disk), records = sealedRecords(disk, writeSequence);
    const LatchHeld latch(disk.latch, latchShared, LVMV->mutex, HERE);
    std::uint32_t failed = lvmRecordAddress;
    // Stays if the disk is not open, so a closed disk counts as a failed write.
    int error = EBADF;
    if (disk.isOpen) {
        const Unlocked unlocked(LVMV->mutex);
        error = writePages(disk.device, torn, tables, records, failed);
    }
    if (!error) return true;
    TRACE(LVM, "Volume %s: page %u of the tables failed with error %d.\n", disk.name.c_str(), failed, error);
    outMsgf(disk.volume == lvDb ? LVM_DB_CKPT_WRITE_ERROR : LVM_LOG_CKPT_WRITE_ERROR, failed, disk.name);
    return false;
}

// ---- Writing all volumes -------------------------------------------------------------------------------------------

namespace
{
struct Tables {
    bool disks = false, copySets = false;
    std::array<bool, 4> partitions{}; // by LvId
    bool any() const { return disks || copySets || partitions != std::array<bool, 4>{}; }
};
} // namespace

// `volume` matters only for LvmCkpt::partitions, where it must name a logical volume.
static Tables tablesOf(LvmCkpt what, LvId volume)
{
    switch (what) {
    case LvmCkpt::record:
        return {};
    case LvmCkpt::disks:
        return {true};
    case LvmCkpt::disksAndCopies:
        return {true, true};
    case LvmCkpt::partitions: {
        Tables tables;
        tables.partitions[volume] = true;
        return tables;
    }
    case LvmCkpt::all:
        break;
    }
    return {true, true, {false, true, true, true}};
}

// The table pages are the same for all volumes and are encoded once per pass. Only the restart
// records differ, by place and disk number.
static LvmAreaPages sealedTables(const Tables& tables)
{
    LvmAreaPages pages;
    if (tables.disks) lvmEncodeDisks(pages);
    if (tables.copySets) lvmEncodeCopySets(pages);
    for (const LvId volume : {lvDb, lvLog, lvLog2})
        if (tables.partitions[volume]) lvmEncodePartitions(pages, volume);
    for (LvmAreaPage& page : pages) seal(page, LVMV->checkpointNumber);
    return pages;
}

// Writes the tables to all volumes in use; returns the volume that failed, or null.
static LvmDisk* writePass(const Tables& tables) REQUIRES(LVMV->mutex)
{
    // Raised before sealing and anew for each pass, so that a pass repeated after a failure is
    // newer than what the failed one left behind.
    LVMV->checkpointNumber++;
    const LvmAreaPages pages = sealedTables(tables);
    std::uint32_t written = 0;
    // Two rounds: first all disks but tablesFrom, then that one, whose old tables so stay whole
    // until the others have new ones. With disks 0 to 2 and tablesFrom 1, the order is 0, 2, 1 and
    // the places are 1, 2, 3.
    for (const bool isLast : {false, true})
        for (const auto& disk : LVMV->disks) {
            if (!disk || disk->state == LvmCopyState::offline) continue;
            if ((disk->diskIndex == LVMV->tablesFrom) != isLast) continue;
            if (!writeArea(*disk, pages, ++written)) return disk.get();
        }
    // Read again, because sealedRecords changed the page for each volume. `complete` changes in
    // memory only and reaches the volumes with the next checkpoint: after a good checkpoint 7, the
    // records of 8 say that 7 is complete.
    LvmOwnRecord own = lvmGetOwnRecord(LVMV->recordPage.get());
    own.complete = LVMV->checkpointNumber;
    lvmPutOwnRecord(LVMV->recordPage.get(), own);
    TRACE(LVM, "Checkpoint %llu is on %u volumes.\n", static_cast<unsigned long long>(own.complete), written);
    return nullptr;
}

// The callers hold the checkpoint latch, because writeArea gives up the mutex during its transfers
// and the mutex alone would not keep a second checkpoint out.
LvmRc lvmCheckpoint(LvmCkpt what, LvId volume) REQUIRES(LVMV->mutex)
{
    if (LVMV->writes != LvmWrites::done) return lvmOk;
    KORB_CHECK(LVMV->updateAllowed, "LVMUPDATENOTALLOWED");
    const LvmUnderway underway;
    Tables tables = tablesOf(what, volume);
    if (tables.any() && !lvmCheckTables()) pkException("LVMCKPT293"); // keeps the valid tables on the volumes
    // Each failure takes one disk offline, which the next pass skips, so the loop ends.
    while (LvmDisk* const failed = writePass(tables)) {
        // Without another synced copy the disk must stay online, and the checkpoint fails instead.
        if (!lvmOtherSyncdCopy(*failed)) {
            outMsgf(LVM_CKPT_WRITE_FAILED);
            return lvmWriteFailed;
        }
        lvmVaryOffDisk(*failed);
        tables.disks = true; // tells the next start that this copy is not good
    }
    if (tables.disks) (void)lvmWriteDefFile(); // reports its errors; new volumes are also found through the tables
    return lvmOk;
}

// Writes all tables to a single volume under the current checkpoint number. Place 0 tells it from
// the volumes of a pass, which count from 1.
LvmRc lvmInitVolumeArea(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    const LvmUnderway underway;
    return writeArea(disk, sealedTables(tablesOf(LvmCkpt::all, lvNone)), 0) ? lvmOk : lvmWriteFailed;
}

void lvmVaryOffDisk(LvmDisk& disk)
{
    if (disk.state == LvmCopyState::offline) return;
    // Set before lvmCloseDisk, which releases the mutex, so that other threads already find the
    // disk offline. A second call then does nothing and gives no second message.
    disk.state = LvmCopyState::offline;
    lvmCloseDisk(disk);
    outMsgf(disk.volume == lvDb ? LVM_DB_OFFLINE_WRITEERR : LVM_LOG_OFFLINE_WRITEERR, disk.name);
}

// ---- Restart records -----------------------------------------------------------------------------------------------

void lvmWriteRestartRecord(LvmRestartKind kind, std::span<const std::byte> record)
{
    // The slot of restartLvm belongs to the checkpoint itself, and a longer record would run into
    // the next slot.
    KORB_CHECK(kind != restartLvm && record.size() <= lvmRestartRecordSize, "LOGWRITE777");
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // A record shorter than its slot leaves the old bytes behind it.
    std::copy(record.begin(), record.end(), lvmRestartSlot(LVMV->recordPage.get(), kind));
    if (lvmCheckpoint(LvmCkpt::record) != lvmOk) pkException("LOGWRITE778");
}

void lvmReadRestartRecord(LvmRestartKind kind, std::span<std::byte> record)
{
    KORB_CHECK(record.size() <= lvmRestartRecordSize, "LOGWRITE779");
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // Comes from the page in memory, not from a volume. The latch makes the call wait for a
    // checkpoint that is under way.
    std::copy_n(lvmRestartSlot(LVMV->recordPage.get(), kind), record.size(), record.begin());
}

// The record must have at least four bytes: the version is at 0 and the length at 2.
bool lvmIsRestartRecordKnown(std::span<const std::byte> record, unsigned version)
{
    const unsigned found = le16(record.data());
    // The length must match too, so a record of the right version but another size is also
    // reported as unknown.
    if (found == version && le16(&record[2]) == record.size()) return true;
    if (found == 0)
        outMsgf(LOG_FORMAT_INTERRUPTED);
    else
        outMsgf(DB_RESTART_UNKNOWN, found, version);
    return false;
}

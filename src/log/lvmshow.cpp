// Service displays of the volume manager. They are written without its mutex, since the reader may be slow.
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "log/log.h"
#include "log/lvm_private.h"
#include "output/dump.h"
#include "output/outmsg.h"
#include "output/stream.h"

// Builds the volume manager's displays as text and resets its I/O counters. lvmShowCkpt and
// lvmShowTable lock LVMV->mutex, let the helpers append to one string through add(), and hand the
// string to the output stream after the lock has ended. The helpers read LVMV without locking, so
// their caller must hold the mutex. The I/O statistics follow the same pattern with copies of the
// counters in place of text. The page displays work on images that lvmReadImages returns, and take
// no lock here.
static constexpr double partitionMB = lvmPartitionMB;
static constexpr LvId allVolumes[] = {lvDb, lvLog, lvLog2};

// Appends formatted text to `text`. The attribute tells the compiler that argument 2 is the format
// and that its values begin at argument 3, so a value of the wrong type is noticed when compiling.
__attribute__((format(printf, 2, 3))) static void add(std::string& text, const char* format, ...)
{
    std::va_list values;
    va_start(values, format);
    text += strFormatList(format, values);
    va_end(values);
}

// ---- Tables --------------------------------------------------------------------------------------------------------

static void addCapacities(std::string& text)
{
    // Stays 0 if the disks already overflow the table: lvmDiskTableFit then returns before it
    // stores an average.
    int averageName = 0;
    const std::size_t disks = lvmDiskTableFit(&averageName);
    add(text, "\nLVM fixed storage area capacities:\n\n");
    add(text, "  Disk Table:                %6zu volumes with names of %d characters on average\n", disks, averageName);
    // partitionMB is a double, so the size in GB is computed in floating point and a large
    // partition count cannot overflow 32 bits.
    for (const LvId volume : allVolumes) {
        const std::uint32_t entries = lvmMaxLPEntries(volume);
        add(text, "  %4s Logical Partitions:   %6u, that is %.1f GB\n", lvmLVName(volume), entries,
            entries * partitionMB / 1024);
    }
}

// Counts the allocated partitions per copy set in one pass, then prints a line for each disk of
// the volume. A volume without allocated partitions gets no table at all.
static void addUsage(std::string& text, LvId id)
{
    if (LVMV->volumes[id]->allocatedPartitions == 0) return;
    std::vector<std::uint32_t> active(LVMV->copySets.size());
    // `allocated` adds 1 or 0, so each element ends as the number of active partitions of the copy
    // set with that index.
    for (const LvmLPEntry& entry : LVMV->volumes[id]->partitions)
        active[static_cast<std::size_t>(entry.copySet)] += entry.allocated;
    add(text,
        "\n%s Volume Usage:\n"
        "                               Capacity     Active  Free\n"
        "Volume Name                 Meg.    Part.   Part.   Part.   %% Used\n"
        "--------------------------  ------  ------  ------  ------  ------\n",
        lvmLVName(id));
    for (const auto& disk : LVMV->disks) {
        if (!disk || disk->volume != id) continue;
        // The disks of one copy set mirror each other and so show the same number. With 100
        // partitions of which 25 are active, the line shows 75 free and 25.0% used. The division
        // relies on lvmAddDisk, which refuses a volume with no partitions.
        const std::uint32_t used = active[static_cast<std::size_t>(disk->copyIndex)];
        add(text, "%-26s  %6.0f  %6u  %6u  %6u  %5.1f%%\n", disk->name.c_str(), disk->partitions * partitionMB,
            disk->partitions, used, disk->partitions - used, 100.0 * used / disk->partitions);
    }
}

static const char* stateName(LvmCopyState state)
{
    return state == LvmCopyState::synced ? "Sync" : state == LvmCopyState::stale ? "Stal" : "Offl";
}

static void addDisks(std::string& text)
{
    add(text, "\nDisk Table Entries:\n\n"
              "Disk  CT   LV Capacity  Nmbr Rsdl Copy Err Disk\n"
              " Num Num Name (blocks)   LPs Blks Stat Cnt Name\n"
              "---- --- ---- -------- ----- ---- ---- --- --------------------\n");
    for (const auto& disk : LVMV->disks)
        if (disk)
            add(text, "%4d %3d %4s %8u %5u %4u %4s %3d %s\n", disk->diskIndex, disk->copyIndex, lvmLVName(disk->volume),
                disk->capacity, disk->partitions, disk->residual, stateName(disk->state), disk->readErrors,
                disk->name.c_str());
}

static void addCopySets(std::string& text)
{
    add(text, "\nCopy Table Status:\n\n"
              " CT   LV Mirror Sync Disk\n"
              "Num Name  Count Runs Names\n"
              "--- ---- ------ ---- ---------------------------------------------------------\n");
    for (const auto& set : LVMV->copySets) {
        if (!set) continue;
        add(text, "%3d %4s %6d %4s", set->copyIndex, lvmLVName(set->volume), set->diskCount(),
            set->syncRuns ? "Yes" : "No");
        // A slot of -1 holds no disk. Any other value is an index into LVMV->disks.
        for (const int disk : set->disks)
            if (disk >= 0) add(text, " %s(%d)", LVMV->disks[static_cast<std::size_t>(disk)]->name.c_str(), disk);
        add(text, "\n");
    }
}

static const char* statusName(LvmRc busy)
{
    return busy == lvmOk           ? "OK"
           : busy == lvmDeleteRuns ? "Delete/Move in progress"
           : busy == lvmExtendRuns ? "Extend in progress"
                                   : "Reduce in progress";
}

static const char* statusName(const LvmLPEntry& entry)
{
    // A move is tested first because it can go together with either state of `allocated`.
    if (entry.moving) return entry.allocated ? "Allocated, Move in progress" : "Move in progress";
    return entry.allocated ? "Allocated" : "Unallocated";
}

static void addPartitions(std::string& text, const LvmLogicalVolume& volume)
{
    if (volume.partitions.empty()) return;
    add(text,
        "\n++++++++ %s Logical Partition Information ++++++++\n\n  LV Status: %s\n\n  Usage:\n\n"
        "   LP     CT     PP\n  Num    Num    Num  Status\n-----  -----  -----  ------------------\n",
        lvmLVName(volume.id), statusName(volume.busy));
    // The logical partition number is not stored in the entry: it is the entry's position in the
    // vector.
    for (std::size_t i = 0; i < volume.partitions.size(); i++) {
        const LvmLPEntry& entry = volume.partitions[i];
        add(text, "%5zu  %5d  %5u  %s\n", i, entry.copySet, entry.partition, statusName(entry));
    }
}

static void addRecord(std::string& text)
{
    // The version and the write sequence are taken from the record page, but the checkpoint number
    // from LVMV itself.
    const LvmOwnRecord own = lvmGetOwnRecord(LVMV->recordPage.get());
    add(text, "\nLVM checkpoint record contents:\n\n");
    add(text, "LVM version Id:             %u\n", own.version);
    add(text, "Current checkpoint number:  %llu\n", static_cast<unsigned long long>(LVMV->checkpointNumber));
    add(text, "Last write sequence number: %u\n", own.writeSequence);
}

void lvmShowCkpt(OutStreamDesc* out)
{
    std::string text;
    {
        const Locked lock(LVMV->mutex);
        addRecord(text);
    }
    outWriteText(out, text);
}

void lvmShowTable(OutStreamDesc* out, LvmTable table)
{
    std::string text;
    {
        const Locked lock(LVMV->mutex);
        // One named table selects its own part, and `all` selects each of them. All parts are
        // built under a single lock, so they show the same moment.
        const auto isWanted = [table](LvmTable part) { return table == part || table == LvmTable::all; };
        if (isWanted(LvmTable::capacities)) addCapacities(text);
        for (const LvId volume : allVolumes)
            if (isWanted(LvmTable::usage)) addUsage(text, volume);
        if (isWanted(LvmTable::disks)) addDisks(text);
        if (isWanted(LvmTable::copies)) addCopySets(text);
        for (const LvId volume : allVolumes)
            if (isWanted(LvmTable::partitions)) addPartitions(text, *LVMV->volumes[volume]);
        // No single table stands for these two parts, so they appear only in the full display.
        if (table == LvmTable::all) {
            addRecord(text);
            add(text, "\n%s\n", lvmDescribeShadow().c_str());
        }
    }
    outWriteText(out, text);
}

// ---- I/O statistics ------------------------------------------------------------------------------------------------

namespace
{
// A copy of the counters for one kind of transfer. It holds values and no pointers into LVMV, so
// it can be shown after the mutex is released, even if the disk has been removed by then.
struct Transfers {
    std::string title;
    Statistics time, size;
    std::uint64_t pages;
};
} // namespace

static void showTransfers(OutStreamDesc* out, const Transfers& transfers)
{
    // Besides hiding idle entries, this keeps the division by `pages` below from dividing by zero.
    if (transfers.pages == 0) return;
    outWriteText(out, "\n    " + transfers.title + " time (ms):\n");
    outPrintf(out, "    ");
    outShowStats(out, transfers.time);
    // Entries of single disks carry empty size statistics, so this part appears for the batch
    // entries only.
    if (transfers.size.count) {
        outPrintf(out, "    %s size (pages):~    ", transfers.title.c_str());
        outShowStats(out, transfers.size);
    }
    // Mean times count gives the total time, which is then spread over the pages. For 10 transfers
    // of 8 ms on average that moved 40 pages, 80 / 40 gives 2.00 ms per page.
    outPrintf(out, "    Pages=%llu, Service time=%3.2f ms/Page~", static_cast<unsigned long long>(transfers.pages),
              transfers.time.mean * static_cast<double>(transfers.time.count) / static_cast<double>(transfers.pages));
}

// Puts the two batch entries of the volume first, then a read and a write entry for each of its
// disks. The caller must hold the mutex.
static std::vector<Transfers> transfersOf(const LvmLogicalVolume& volume)
{
    std::vector<Transfers> all{{"Batch read", volume.readTime, volume.readSize, volume.pagesRead},
                               {"Batch write", volume.writeTime, volume.writeSize, volume.pagesWritten}};
    for (const auto& disk : LVMV->disks) {
        if (!disk || disk->volume != volume.id) continue;
        all.push_back({"Disk '" + disk->name + "' read", disk->readTime, {}, disk->pagesRead});
        all.push_back({"Disk '" + disk->name + "' write", disk->writeTime, {}, disk->pagesWritten});
    }
    return all;
}

void lvmShowIOStats(OutStreamDesc* out)
{
    for (const LvId id : allVolumes) {
        std::vector<Transfers> all;
        {
            // The mutex is taken anew for each volume, so the figures of one volume belong
            // together, while those of two volumes may come from different moments.
            const Locked lock(LVMV->mutex);
            all = transfersOf(*LVMV->volumes[id]);
        }
        if (std::all_of(all.begin(), all.end(), [](const Transfers& one) { return one.pages == 0; })) continue;
        outPrintf(out, "~LVM I/O statistics for the %s Logical Volume:~", lvmLVName(id));
        for (const Transfers& transfers : all) showTransfers(out, transfers);
    }
}

void lvmResetIOStats()
{
    // Volumes and disks are cleared under one lock, so lvmShowIOStats cannot copy a volume that is
    // half reset.
    const Locked lock(LVMV->mutex);
    for (const LvId id : allVolumes) {
        LvmLogicalVolume& volume = *LVMV->volumes[id];
        volume.readTime = volume.writeTime = volume.readSize = volume.writeSize = {};
        volume.pagesRead = volume.pagesWritten = 0;
    }
    for (const auto& disk : LVMV->disks) {
        if (!disk) continue;
        disk->readTime = disk->writeTime = {};
        disk->pagesRead = disk->pagesWritten = 0;
    }
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

static bool readAnyCopy(LvId volume, std::uint32_t page, LvmImage& found)
{
    const std::vector<LvmImage> images = lvmReadImages(volume, page);
    if (images.empty()) return false;
    // The first good copy wins. If none is good, the first image is returned with isGood false,
    // and the caller decides what to do with it. False is returned only if there is no image at
    // all.
    const auto good = std::find_if(images.begin(), images.end(), [](const LvmImage& image) { return image.isGood; });
    found = good == images.end() ? images[0] : *good;
    return true;
}

// A damaged page is still dumped, with a remark, and counts as success. Only a page of which no
// copy can be read gives lvmDataInvalid.
LvmRc lvmShowPage(OutStreamDesc* out, LvId volume, std::uint32_t page)
{
    LvmImage image;
    if (!readAnyCopy(volume, page, image)) {
        outDiagf(HERE, "Page %u of %s cannot be read.~", page, lvmLVName(volume));
        return lvmDataInvalid;
    }
    outPrintf(out, "Displaying Page %u for %s%s.~", page, lvmLVName(volume),
              image.isGood ? "" : ", which is damaged or was never written");
    outMemDump(out, image.bytes);
    return lvmOk;
}

void lvmShowPageLsns(OutStreamDesc* out, std::string_view searchedLsn)
{
    // An empty search text means that pages are listed rather than searched, so `searched` is used
    // only after the text has been parsed.
    LogLsn searched = 0;
    if (!searchedLsn.empty() && logParseLsn(out, searchedLsn, searched) != 0) return;
    if (searchedLsn.empty()) outPrintf(out, "Pages with lsn 0.0.0 will not be displayed.~");
    // The limit is asked for again on each round, so pages allocated during a long scan are
    // included.
    for (std::uint32_t page = 0; page < lvmGetAllocatedPages(lvDb); page++) {
        if (out && outStreamIsCancelled(*out)) return;
        LvmImage image;
        if (!readAnyCopy(lvDb, page, image)) {
            outPrintf(out, "DB Page %u cannot be read.~", page);
            continue;
        }
        // The LSN is read as a little-endian number from the start of the page: a first byte of 5
        // followed by seven zero bytes gives 5.
        const LogLsn lsn = le64(image.bytes);
        if (searchedLsn.empty() && lsn != 0)
            outPrintf(out, "DB Page %u last updated with LSN %s.~", page, logLsnToString(lsn).c_str());
        else if (!searchedLsn.empty() && lsn == searched)
            outPrintf(out, "Search LSN %s found on page %u.~", logLsnToString(lsn).c_str(), page);
    }
}

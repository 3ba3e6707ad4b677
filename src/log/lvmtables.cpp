// The tables of volumes, copy sets and partitions.
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Keeps the tables that tie physical volumes, copy sets and logical partitions together. LVMV owns
// everything: lvmAllocGlobals must run before the other functions that use it. Disks and copy sets
// sit in slots and refer to each other by slot index, so removal leaves a hole that takeSlot fills
// later, and the other indices stay valid. A new disk is entered by lvmAddDisk, can get a copy set
// from lvmAddCopySet, and then its partitions from lvmAddLPEntries.
std::unique_ptr<LvmGlobals> LVMV;

// Replaces the whole of LVMV, so pointers into an earlier one become invalid.
void lvmAllocGlobals(LvmMode log, LvmMode log2, LvmMode db)
{
    LVMV = std::make_unique<LvmGlobals>();
    LVMV->volumes[lvLog] = std::make_unique<LvmLogicalVolume>(lvLog, log);
    LVMV->volumes[lvLog2] = std::make_unique<LvmLogicalVolume>(lvLog2, log2);
    LVMV->volumes[lvDb] = std::make_unique<LvmLogicalVolume>(lvDb, db);
    LVMV->volumes[lvDb]->writeMode = LvmWriteMode::sequential; // an interrupted write damages only one copy
}

// ---- Logical volumes -----------------------------------------------------------------------------------------------

const char* lvmLVName(LvId volume)
{
    static constexpr const char* names[] = {"*Invalid*", "DB", "LOG", "LOG2"};
    // A value beyond the last volume falls back to the first name, so 7 gives "*Invalid*" instead
    // of a read past the array.
    return names[volume <= lvLog2 ? volume : lvNone];
}

LvmLogicalVolume* lvmGetLV(LvId volume)
{
    if (volume >= lvDb && volume <= lvLog2) return LVMV->volumes[volume].get();
    outDiagf(HERE, "There is no logical volume %d.~", volume);
    return nullptr;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

LvmDisk* lvmFindDisk(const std::string& name)
{
    for (const auto& disk : LVMV->disks)
        if (disk && disk->name == name) return disk.get();
    return nullptr;
}

// Puts the entry into the first empty slot, or appends one, and returns its index. With A, nothing
// and C in the table the result is 1; with A and B it is 2.
template <typename Entry> static int takeSlot(std::vector<std::unique_ptr<Entry>>& slots, std::unique_ptr<Entry> entry)
{
    auto slot = std::find(slots.begin(), slots.end(), nullptr);
    // Appending can move the vector's storage, so the iterator must be replaced by the one that
    // emplace returns.
    if (slot == slots.end()) slot = slots.emplace(slot);
    *slot = std::move(entry);
    return static_cast<int>(slot - slots.begin());
}

static bool fitsOneLine(const std::string& name) // of the definition file
{
    // The characters are compared as unsigned: where char is signed, a byte such as 0xE9 would
    // otherwise be negative and be taken for a control character.
    return std::none_of(name.begin(), name.end(), [](unsigned char character) { return character < ' '; });
}

// Expects the disk to be in LVMV->disks already. The checks of the name and the table come before
// the volume is opened.
static LvmRc openNewDisk(LvmDisk& disk)
{
    if (!fitsOneLine(disk.name)) return lvmNotAvailable;
    const auto isUsed = [](const auto& slot) { return slot != nullptr; };
    const auto disks = std::count_if(LVMV->disks.begin(), LVMV->disks.end(), isUsed);
    // The new disk is included in the count, so a table that is exactly full is accepted: 14 disks
    // pass if 14 fit.
    if (static_cast<std::size_t>(disks) > lvmDiskTableFit()) return lvmTablesFull;
    if (const LvmRc rc = lvmOpenDisk(disk)) return rc;
    if (disk.partitions == 0) return lvmTooSmall;
    return disk.partitions > lvmMaxPartitions ? lvmTooLarge : lvmOk;
}

// On success `disk` points to an object that LVMV owns; on failure it is null and the slot is free
// again.
LvmRc lvmAddDisk(const std::string& name, LvmDisk*& disk)
{
    auto added = std::make_unique<LvmDisk>(name);
    disk = added.get();
    disk->diskIndex = takeSlot(LVMV->disks, std::move(added));
    const LvmRc rc = openNewDisk(*disk);
    if (!rc) return rc;
    // Must come before the removal, which destroys the disk that is read here.
    TRACE(LVM, "Volume '%s' with %u partitions is not taken: %d.\n", name.c_str(), disk->partitions, rc);
    lvmRemoveDisk(*disk);
    disk = nullptr;
    return rc;
}

// Destroys the object, so `disk` must not be used afterwards. Its copy set is left as it is:
// lvmRemoveFromCopySet is a separate step.
void lvmRemoveDisk(LvmDisk& disk)
{
    lvmCloseDisk(disk);
    LVMV->disks[static_cast<std::size_t>(disk.diskIndex)].reset();
}

// ---- Copy sets -----------------------------------------------------------------------------------------------------

int LvmCopySet::diskCount() const
{
    return static_cast<int>(std::count_if(disks.begin(), disks.end(), [](int disk) { return disk >= 0; }));
}

LvmCopySet& lvmAddCopySet(LvmDisk& disk)
{
    auto added = std::make_unique<LvmCopySet>();
    LvmCopySet& set = *added;
    set.disks[0] = disk.diskIndex;
    // Moving the pointer into the table does not move the set itself, so the reference stays
    // valid.
    set.copyIndex = disk.copyIndex = takeSlot(LVMV->copySets, std::move(added));
    return set;
}

void lvmRemoveFromCopySet(LvmDisk& disk)
{
    std::unique_ptr<LvmCopySet>& set = LVMV->copySets[static_cast<std::size_t>(disk.copyIndex)];
    const auto slot = std::find(set->disks.begin(), set->disks.end(), disk.diskIndex);
    KORB_CHECK(slot != set->disks.end(), "LVMUTIL227");
    *slot = -1;
    disk.copyIndex = -1;
    if (set->diskCount() > 0) return;
    // The last disk has left, so the set's partitions go too. This must precede the reset, since
    // the condition still reads the set's index.
    std::erase_if(LVMV->volumes[set->volume]->partitions,
                  [&set](const LvmLPEntry& entry) { return entry.copySet == set->copyIndex; });
    set.reset();
}

bool lvmOtherSyncdCopy(const LvmDisk& disk)
{
    for (const auto& other : LVMV->disks)
        if (other && other->copyIndex == disk.copyIndex && other.get() != &disk && other->state == LvmCopyState::synced)
            return true;
    return false;
}

// ---- Partitions ----------------------------------------------------------------------------------------------------

std::uint32_t lvmMaxLPEntries(LvId volume)
{
    // There is no check of the index here, so `volume` must be a valid LvId. lvmAddLPEntries makes
    // sure of that through lvmGetLV.
    static constexpr std::uint32_t limits[] = {0, 135'796, 3'391, 1'354}; // by LvId
    return limits[volume];
}

LvmRc lvmAddLPEntries(LvId volume, const LvmDisk& disk)
{
    LvmLogicalVolume* const logical = lvmGetLV(volume);
    if (!logical) return lvmFailed;
    // Disk and set are assigned to the volume before the limit is checked, and stay so if
    // lvmPartitionsFull is returned.
    LVMV->disks[static_cast<std::size_t>(disk.diskIndex)]->volume = volume;
    lvmSetOf(disk).volume = volume;
    if (logical->partitions.size() + disk.partitions > lvmMaxLPEntries(volume)) return lvmPartitionsFull;
    for (std::uint32_t partition = 0; partition < disk.partitions; partition++)
        logical->partitions.push_back(
            {static_cast<std::int16_t>(disk.copyIndex), static_cast<std::uint16_t>(partition), false, false});
    return lvmOk;
}

std::uint32_t lvmActiveParts(const LvmCopySet& set)
{
    const std::vector<LvmLPEntry>& partitions = LVMV->volumes[set.volume]->partitions;
    return static_cast<std::uint32_t>(std::count_if(partitions.begin(), partitions.end(), [&](const LvmLPEntry& entry) {
        return entry.allocated && entry.copySet == set.copyIndex;
    }));
}

// ---- Limits of the tables on the volumes ---------------------------------------------------------------------------

static constexpr std::size_t maxCopySets = 869;
static constexpr std::size_t diskTablePages = 14, titleSize = 20, roomOfPage = 4077, recordSize = 75; // without name

// Lays the records out page by page, never splitting one, then estimates how many more would fit
// if their names were as long as the longest present.
std::size_t lvmDiskTableFit(int* averageName)
{
    std::size_t pages = 1, used = titleSize, placed = 0, longest = 1, total = 0;
    for (const auto& disk : LVMV->disks) {
        if (!disk) continue;
        const std::size_t size = recordSize + disk->name.size();
        if (used + size > roomOfPage) {
            pages++;
            used = 0;
        }
        // The table is over-full: the result is then smaller than the number of disks, which makes
        // openNewDisk refuse the new one.
        if (pages > diskTablePages || size > roomOfPage) return placed;
        used += size;
        placed++;
        longest = std::max(longest, disk->name.size());
        total += disk->name.size();
    }
    // For an empty table the first page has (4077 - 20) / 76 = 53 places and the other 13 pages
    // have 53 each, 742 in all.
    const std::size_t more =
        (roomOfPage - used) / (recordSize + longest) + (diskTablePages - pages) * (roomOfPage / (recordSize + longest));
    if (averageName)
        *averageName = static_cast<int>((total + more * longest) / std::max<std::size_t>(placed + more, 1));
    return std::min(placed + more, maxCopySets);
}

// Queries for volumes: their sizes, their copies and their pages.
#include "log/lvm_private.h"

// Answers questions about logical volumes and the disks behind them from the tables in LVMV, and
// changes nothing there. The public functions take the mutex themselves, while listRows and
// findRow count on their caller to hold it. Sizes come from partition counts times
// lvmPartitionPages. The queries by number go through listRows, which derives the numbering anew
// on each call from the allocated partitions, so a number can mean something else after a resize.
std::uint32_t lvmGetAllocatedPages(LvId id)
{
    const Locked lock(LVMV->mutex);
    const LvmLogicalVolume* const volume = lvmGetLV(id);
    return volume ? volume->allocatedPartitions * lvmPartitionPages : 0;
}

std::uint32_t lvmGetDefinedPages(LvId id)
{
    const Locked lock(LVMV->mutex);
    const LvmLogicalVolume* const volume = lvmGetLV(id);
    return volume ? static_cast<std::uint32_t>(volume->partitions.size()) * lvmPartitionPages : 0;
}

std::vector<LvmVolumeInfo> lvmQueryVolumes(LvId id)
{
    const Locked lock(LVMV->mutex);
    std::vector<LvmVolumeInfo> volumes;
    const LvmLogicalVolume* const logical = lvmGetLV(id);
    if (!logical) return volumes;
    // Both tallies are indexed by copy set number, so one pass over the partitions serves all sets
    // of the volume.
    std::vector<std::uint32_t> defined(LVMV->copySets.size()), allocated(LVMV->copySets.size());
    for (const LvmLPEntry& entry : logical->partitions) {
        const auto set = static_cast<std::size_t>(entry.copySet);
        defined[set] += lvmPartitionPages;
        if (entry.allocated) allocated[set] += lvmPartitionPages;
    }
    for (const auto& set : LVMV->copySets) {
        if (!set || set->volume != id) continue;
        const auto index = static_cast<std::size_t>(set->copyIndex);
        LvmVolumeInfo& volume = volumes.emplace_back(LvmVolumeInfo{{}, defined[index], allocated[index]});
        for (const int copy : set->disks) {
            // A negative entry is an empty place in the copy set and has no disk to look up.
            if (copy < 0) continue;
            const LvmDisk& disk = *LVMV->disks[static_cast<std::size_t>(copy)];
            volume.copies.push_back({disk.name, disk.state});
        }
    }
    return volumes;
}

LvId lvmGetVolumeLV(const std::string& name)
{
    const Locked lock(LVMV->mutex);
    const LvmDisk* const disk = lvmFindDisk(name);
    return disk ? disk->volume : lvNone;
}

// ---- Volumes by number ---------------------------------------------------------------------------------------------

namespace
{
struct Row { // a run of partitions on one copy set
    int copySet;
    std::uint32_t first, last;
};
} // namespace

// Lists the runs in the order of the pages. A volume's number is the position of its first run, from 1.
static LvmRc listRows(LvId id, std::vector<Row>& rows)
{
    const LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return lvmBadRecord;
    if (volume->busy) return volume->busy;
    for (std::uint32_t i = 0; i < volume->allocatedPartitions; i++) {
        const int copySet = volume->partitions[i].copySet;
        if (rows.empty() || rows.back().copySet != copySet) rows.push_back({copySet, i, i});
        rows.back().last = i;
    }
    return lvmOk;
}

static LvmRc findRow(LvId volume, int number, Row& row)
{
    std::vector<Row> rows;
    if (const LvmRc rc = listRows(volume, rows)) return rc;
    if (number < 1 || static_cast<std::size_t>(number) > rows.size()) return lvmNotFound;
    row = rows[static_cast<std::size_t>(number - 1)];
    return lvmOk;
}

LvmRc lvmDiskNumFromName(const std::string& name, LvId& volume, int& number)
{
    const Locked lock(LVMV->mutex);
    const LvmDisk* const disk = lvmFindDisk(name);
    if (!disk) return lvmNotFound;
    std::vector<Row> rows;
    if (const LvmRc rc = listRows(disk->volume, rows)) return rc;
    // Takes the first run of the disk's copy set. A set whose partitions are all unallocated has
    // no run, and the result is lvmNotFound.
    const auto row = std::find_if(rows.begin(), rows.end(), [=](Row one) { return one.copySet == disk->copyIndex; });
    if (row == rows.end()) return lvmNotFound;
    volume = disk->volume;
    number = static_cast<int>(row - rows.begin()) + 1;
    return lvmOk;
}

LvmRc lvmDiskNamesFromNum(LvId volume, int number, std::vector<std::string>& names)
{
    const Locked lock(LVMV->mutex);
    Row row{};
    if (const LvmRc rc = findRow(volume, number, row)) return rc;
    for (const int disk : LVMV->copySets[static_cast<std::size_t>(row.copySet)]->disks)
        if (disk >= 0) names.push_back(LVMV->disks[static_cast<std::size_t>(disk)]->name);
    return lvmOk;
}

LvmRc lvmPageRangeForDisk(LvId volume, int number, std::uint32_t& first, std::uint32_t& last)
{
    // The caller sees lvmNullPage in both results if the lookup fails.
    first = last = lvmNullPage;
    const Locked lock(LVMV->mutex);
    Row row{};
    if (const LvmRc rc = findRow(volume, number, row)) return rc;
    first = row.first * lvmPartitionPages;
    // The last page is inclusive: a row of partitions 2 to 3 ends at 4 * lvmPartitionPages - 1.
    last = row.last * lvmPartitionPages + lvmPartitionPages - 1;
    return lvmOk;
}

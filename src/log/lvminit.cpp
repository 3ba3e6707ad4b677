// The start of the volume manager. It reads what all volumes say, takes the tables of the newest one, and opens the
// volumes that these name. Nothing is written before it is certain that the volumes belong together and that there is
// a good copy of everything.
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Whose tables hold ---------------------------------------------------------------------------------------------

using Areas = std::vector<LvmArea>;

static bool isNewer(const LvmArea& a, const LvmArea& b)
{
    if (a.own.checkpoint != b.own.checkpoint) return a.own.checkpoint > b.own.checkpoint;
    if (a.hasTables != b.hasTables) return a.hasTables;
    return a.own.writeSequence > b.own.writeSequence;
}

static const LvmArea* newestOf(const Areas& areas)
{
    const LvmArea* newest = nullptr;
    for (const LvmArea& area : areas)
        if (!area.rc && (!newest || isNewer(area, *newest))) newest = &area;
    return newest;
}

static const LvmArea* areaOf(const Areas& areas, const std::string& volume)
{
    const auto found =
        std::find_if(areas.begin(), areas.end(), [&](const LvmArea& area) { return area.volume == volume; });
    return found == areas.end() ? nullptr : &*found;
}

// The definition file may be older than the volumes. What it lacks is named by the newest tables, which may lead to
// newer ones again.
static Areas readAreas(std::vector<std::string> names, bool upgrade)
{
    Areas areas;
    while (!names.empty()) {
        for (const std::string& name : names) areas.push_back(lvmReadArea(name, upgrade));
        names.clear();
        if (const LvmArea* const newest = newestOf(areas))
            for (const LvmDiskRecord& disk : newest->disks)
                if (!areaOf(areas, disk.name)) names.push_back(disk.name);
    }
    return areas;
}

static bool isFormatted(LvId volume) { return LVMV->volumes[volume]->mode == LvmMode::format; }

// A volume that is offline may have got another use meanwhile.
static bool isUsed(const LvmArea& newest, const std::string& volume)
{
    for (const LvmDiskRecord& disk : newest.disks)
        if (disk.name == volume) return disk.state != LvmCopyState::offline || isFormatted(disk.volume);
    return true; // the definition file names it
}

static LvmRc checkInstallation(const Areas& areas, const LvmArea& newest)
{
    for (const LvmArea& area : areas) {
        const std::uint64_t other = area.own.configuration;
        if (area.rc || !other || other == newest.own.configuration || !isUsed(newest, area.volume)) continue;
        outMsgf(LVM_VOLUME_FOREIGN, area.volume, newest.volume);
        return lvmStartFailed;
    }
    return lvmOk;
}

static const LvmArea* areaWith(const Areas& areas, LvmRc rc)
{
    const auto found = std::find_if(areas.begin(), areas.end(), [&](const LvmArea& area) { return area.rc == rc; });
    return found == areas.end() ? nullptr : &*found;
}

static LvmRc chooseTables(const Areas& areas, const LvmArea*& newest)
{
    if (const LvmArea* const area = areaWith(areas, lvmNewerLevel)) {
        outMsgf(LVM_VOLUME_NEWER, area->volume);
        return lvmNewerLevel;
    }
    newest = newestOf(areas);
    if (newest && newest->hasTables) return checkInstallation(areas, *newest);
    if (const LvmArea* const area = areaWith(areas, lvmDownLevel); area && !newest) {
        outMsgf(LVM_VOLUME_OLDER, area->volume);
        return lvmDownLevel;
    }
    outMsgf(LVM_CKPT_READ_FAILED);
    return lvmStartFailed;
}

// ---- Taking them ---------------------------------------------------------------------------------------------------

template <typename Slots> static auto& slotAt(Slots& slots, int index)
{
    const auto place = static_cast<std::size_t>(index);
    if (place >= slots.size()) slots.resize(place + 1);
    return slots[place];
}

static void takeDisk(const LvmDiskRecord& record)
{
    auto disk = std::make_unique<lvmDisk>(record.name);
    disk->capacity = record.capacity;
    disk->partitions = record.partitions;
    disk->residual = record.capacity - record.partitions * lvmPartitionPages;
    disk->diskIndex = record.diskIndex;
    disk->copyIndex = record.copyIndex;
    disk->volume = record.volume;
    disk->state = record.state;
    slotAt(LVMV->disks, record.diskIndex) = std::move(disk);
}

static void takeCopySet(const LvmCopyRecord& record)
{
    auto set = std::make_unique<lvmCopySet>();
    set->copyIndex = record.copyIndex;
    set->disks = record.disks;
    set->volume = record.volume;
    slotAt(LVMV->copySets, record.copyIndex) = std::move(set);
}

static void takeTables(const LvmArea& area)
{
    for (const LvmDiskRecord& disk : area.disks) takeDisk(disk);
    for (const LvmCopyRecord& set : area.copySets) takeCopySet(set);
    for (const LvId volume : {lvDb, lvLog, lvLog2}) {
        LVMV->volumes[volume]->partitions = area.partitions[volume].entries;
        LVMV->volumes[volume]->allocatedPartitions = area.partitions[volume].allocated;
    }
    LVMV->recordPage = pkNewPage();
    std::copy_n(area.recordPage.get(), lvmPageSize, LVMV->recordPage.get());
    LVMV->checkpointNumber = area.own.checkpoint;
}

// ---- Bringing the volumes on line ----------------------------------------------------------------------------------

// A volume in use has every checkpoint that was completed.
static bool holdsItsData(const lvmDisk& disk, const LvmArea& area, const LvmArea& newest)
{
    if (LVMV->volumes[disk.volume]->mode != LvmMode::normal) return true; // nobody relies on it
    const auto index = static_cast<std::uint32_t>(disk.diskIndex + 1);
    return !area.rc && (!area.own.disk || area.own.disk == index) && area.own.checkpoint >= newest.own.complete;
}

// lvmNotAvailable: the others must do without it.
static LvmRc openVolume(lvmDisk& disk, const LvmArea& area, const LvmArea& newest)
{
    const std::uint32_t capacity = disk.capacity, partitions = disk.partitions, residual = disk.residual;
    if (lvmOpenDisk(disk)) {
        outMsgf(disk.volume == lvDb ? LVM_DB_VOLUME_NOT_AVAILABLE : LVM_LOG_VOLUME_NOT_AVAILABLE, disk.name);
        return lvmNotAvailable;
    }
    if (LVMV->updateAllowed && !disk.device.file.lock()) {
        outMsgf(LVM_VOLUME_IN_USE, disk.name);
        return lvmStartFailed;
    }
    const bool isSameSize = disk.capacity == capacity;
    disk.capacity = capacity;
    disk.partitions = partitions; // a copy may use fewer than it offers
    disk.residual = residual;
    if (isSameSize && holdsItsData(disk, area, newest)) return lvmOk;
    outMsgf(LVM_VOLUME_EXCHANGED, disk.name);
    lvmCloseDisk(disk);
    return lvmNotAvailable;
}

static LvmRc openVolumes(const Areas& areas, const LvmArea& newest)
{
    for (const auto& disk : LVMV->disks) {
        if (!disk || (disk->state == LvmCopyState::offline && !isFormatted(disk->volume))) continue;
        const LvmRc rc = openVolume(*disk, *areaOf(areas, disk->name), newest);
        if (rc == lvmStartFailed) return rc;
        if (rc)
            disk->state = LvmCopyState::offline;
        else if (disk->state == LvmCopyState::offline)
            disk->state = LvmCopyState::stale;
    }
    return lvmOk;
}

static lvmDisk* firstIn(const lvmCopySet& set, LvmCopyState state)
{
    for (const int index : set.disks)
        if (index >= 0 && LVMV->disks[static_cast<std::size_t>(index)]->state == state)
            return LVMV->disks[static_cast<std::size_t>(index)].get();
    return nullptr;
}

// What will be written anew needs no good copy, but one that the others can be copied from afterwards.
static void keepOneCopy(const lvmCopySet& set)
{
    lvmDisk* kept = firstIn(set, LvmCopyState::synced);
    if (!kept) kept = firstIn(set, LvmCopyState::stale);
    while (lvmDisk* const disk = firstIn(set, LvmCopyState::synced)) disk->state = LvmCopyState::stale;
    if (kept) kept->state = LvmCopyState::synced;
}

static LvmRc checkCopies()
{
    for (const auto& set : LVMV->copySets) {
        if (!set || LVMV->volumes[set->volume]->mode == LvmMode::unchecked) continue;
        if (isFormatted(set->volume)) keepOneCopy(*set);
        if (firstIn(*set, LvmCopyState::synced)) continue;
        const lvmDisk* const lost = firstIn(*set, LvmCopyState::offline);
        outMsgf(LVM_VOLUME_NEEDED, lost ? lost->name : firstIn(*set, LvmCopyState::stale)->name);
        return lvmStartFailed;
    }
    return lvmOk;
}

// ---- The start -----------------------------------------------------------------------------------------------------

static LvmRc writeTables() REQUIRES(LVMV->mutex)
{
    const XLatchHeld latch(LVMV->checkpoint, LVMV->mutex, HERE);
    if (lvmCheckpoint(LvmCkpt::all)) return lvmStartFailed;
    (void)LvmWriteDefFile(); // has told it; the next start finds the volumes through their tables
    return lvmOk;
}

static void tellState()
{
    for (const auto& disk : LVMV->disks)
        if (disk && disk->state == LvmCopyState::offline)
            outMsgf(disk->volume == lvDb ? LVM_DB_VOL_OFFLINE : LVM_LOG_VOL_OFFLINE, disk->name);
    constexpr std::uint32_t partitionMegabytes = lvmPartitionPages * lvmPageSize >> 20;
    outMsgf(LVM_LOG_CAPACITY, LVMV->volumes[lvLog]->allocatedPartitions * partitionMegabytes);
    outMsgf(LVM_DB_CAPACITY, LVMV->volumes[lvDb]->allocatedPartitions * partitionMegabytes);
}

static LvmRc start(bool upgrade) REQUIRES(LVMV->mutex)
{
    std::vector<std::string> names;
    if (lvmReadDiskDefFile(names, LVMV->shadowTokenIn)) return lvmStartFailed;
    if (!isFormatted(lvDb)) LVMV->shadowTokenOut = LVMV->shadowTokenIn; // a new database gets a new one

    const Areas areas = readAreas(names, upgrade);
    const LvmArea* newest = nullptr;
    if (const LvmRc rc = chooseTables(areas, newest)) return rc;
    takeTables(*newest);
    if (!lvmCheckTables()) {
        outMsgf(LVM_CKPT_READ_FAILED);
        return lvmStartFailed;
    }
    if (const LvmRc rc = openVolumes(areas, *newest)) return rc;
    if (const LvmRc rc = checkCopies()) return rc;

    if (newest->isOld) outMsgf(LVM_RESTART64_DETECTED);
    if (LVMV->updateAllowed) {
        if (const LvmRc rc = writeTables()) return rc;
        if (newest->isOld) outMsgf(LVM_RESTART64_CORRECTED);
    }
    tellState();
    return lvmOk;
}

LvmRc lvmInit(LvmMode log, LvmMode log2, LvmMode db, bool upgrade)
{
    lvmAllocGlobals(log, log2, db);
    LvmRc rc;
    {
        const Locked lock(LVMV->mutex);
        LVMV->updateAllowed = log != LvmMode::unchecked && log2 != LvmMode::unchecked && db != LvmMode::unchecked;
        rc = start(upgrade);
    }
    if (rc) lvmEnd();
    return rc;
}

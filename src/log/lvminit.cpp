// The start of the volume manager: reads the tables of all volumes, takes the newest valid ones, and opens the volumes
// that they name. The tables are written only when the volumes belong together and all data has a good copy.
#include <tuple>

#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/file.h"

// ---- Choosing the valid tables -------------------------------------------------------------------------------------

using Areas = std::vector<LvmArea>;

// The highest value of a field on all volumes of the same server as `ofServer`.
static std::uint64_t highest(const Areas& areas, const LvmArea& ofServer, std::uint64_t LvmOwnRecord::*number)
{
    // Unreadable volumes and those of other servers are left out, because checkpoint numbers
    // compare only within one configuration. Gives 0 if none is left.
    std::uint64_t found = 0;
    for (const LvmArea& area : areas)
        if (!area.rc && area.own.configuration == ofServer.own.configuration) found = std::max(found, area.own.*number);
    return found;
}

// Whether the volume has the last checkpoint that reached all volumes, or a later one.
static bool hasLastCompleteCheckpoint(const Areas& areas, const LvmArea& area)
{
    // If any volume records checkpoint 12 as complete, one that stopped at 11 fails here. If 12
    // was interrupted and 11 is the highest complete one, volumes at 11 and at 12 both pass.
    return !area.rc && area.own.checkpoint >= highest(areas, area, &LvmOwnRecord::complete);
}

// The volume with the newest valid tables.
static const LvmArea* newestOf(const Areas& areas)
{
    const auto rank = [&](const LvmArea& area) {
        // Compared from left to right: an area with usable tables at checkpoint 14 outranks one
        // without tables at 15. The write sequence decides only between equal checkpoints.
        return std::tuple(area.hasTables && hasLastCompleteCheckpoint(areas, area), area.own.checkpoint,
                          area.own.writeSequence);
    };
    const LvmArea* newest = nullptr;
    // Takes the first of equals, and null if no volume could be read. The result may still lack
    // tables, which chooseTables checks.
    for (const LvmArea& area : areas)
        if (!area.rc && (!newest || rank(area) > rank(*newest))) newest = &area;
    return newest;
}

static const LvmArea* areaOf(const Areas& areas, const std::string& volume)
{
    const auto found =
        std::find_if(areas.begin(), areas.end(), [&](const LvmArea& area) { return area.volume == volume; });
    return found == areas.end() ? nullptr : &*found;
}

static bool isFormatted(LvId volume) { return LVMV->volumes[volume]->mode == LvmMode::format; }

// A copy that is offline is out of date, and may have another use now.
static bool isUsed(const auto& disk) { return disk.state != LvmCopyState::offline || isFormatted(disk.volume); }

// Reads the volumes of the definition file and then those that the newest tables use.
static Areas readAreas(std::vector<std::string> names)
{
    Areas areas;
    // Each round reads only names not read yet. If the file names A, the tables on A name B, and B
    // has newer tables that name C, three rounds read volumes. The newest area is sought again in
    // each round, since adding to the vector can move its elements.
    while (!names.empty()) {
        for (const std::string& name : names) areas.push_back(lvmReadArea(name));
        names.clear();
        if (const LvmArea* const newest = newestOf(areas))
            for (const LvmDiskRecord& disk : newest->disks)
                if (isUsed(disk) && !areaOf(areas, disk.name)) names.push_back(disk.name);
    }
    return areas;
}

static LvmRc checkInstallation(const Areas& areas, const LvmArea& newest)
{
    for (const LvmArea& area : areas) {
        const std::uint64_t other = area.own.configuration;
        if (area.rc || !other || other == newest.own.configuration) continue;
        // A volume with another configuration is accepted if the newest tables list it but no
        // longer use it.
        if (std::any_of(newest.disks.begin(), newest.disks.end(),
                        [&](const LvmDiskRecord& disk) { return disk.name == area.volume && !isUsed(disk); }))
            continue;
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

static void tellUseless(const Areas& areas)
{
    for (const LvmArea& area : areas)
        if (!area.hasTables || !hasLastCompleteCheckpoint(areas, area)) outMsgf(LVM_VOLUME_NO_TABLES, area.volume);
    outMsgf(LVM_CKPT_READ_FAILED);
}

static LvmRc chooseTables(const Areas& areas, const LvmArea*& newest)
{
    // One volume of a newer level stops the start, even if others have valid tables.
    if (const LvmArea* const area = areaWith(areas, lvmNewerLevel)) {
        outMsgf(LVM_VOLUME_NEWER, area->volume);
        return lvmNewerLevel;
    }
    newest = newestOf(areas);
    // newestOf only ranks, so its best area can still be without tables or behind the last
    // complete checkpoint.
    if (newest && newest->hasTables && hasLastCompleteCheckpoint(areas, *newest))
        return checkInstallation(areas, *newest);
    // An older level is the answer only if no volume at all could be read.
    if (const LvmArea* const area = areaWith(areas, lvmDownLevel); area && !newest) {
        outMsgf(LVM_VOLUME_OLDER, area->volume);
        return lvmDownLevel;
    }
    tellUseless(areas);
    return lvmStartFailed;
}

// ---- Using the newest tables ---------------------------------------------------------------------------------------

template <typename Slots> static auto& slotAt(Slots& slots, int index)
{
    const auto place = static_cast<std::size_t>(index);
    // Records can come in any order. Index 4 in an empty table makes 5 slots, and slots that no
    // record fills stay null, which is why loops over the tables test for null.
    if (place >= slots.size()) slots.resize(place + 1);
    return slots[place];
}

static void takeDisk(const LvmDiskRecord& record)
{
    auto disk = std::make_unique<LvmDisk>(record.name);
    disk->capacity = record.capacity;
    disk->partitions = record.partitions;
    // The pages beyond the whole partitions: 3 partitions in a capacity of 3 partitions and 40
    // pages leave 40.
    disk->residual = record.capacity - record.partitions * lvmPartitionPages;
    disk->diskIndex = record.diskIndex;
    disk->copyIndex = record.copyIndex;
    disk->volume = record.volume;
    disk->state = record.state;
    slotAt(LVMV->disks, record.diskIndex) = std::move(disk);
}

static void takeCopySet(const LvmCopyRecord& record)
{
    auto set = std::make_unique<LvmCopySet>();
    set->copyIndex = record.copyIndex;
    set->disks = record.disks;
    set->volume = record.volume;
    slotAt(LVMV->copySets, record.copyIndex) = std::move(set);
}

// Takes over the tables. The next checkpoint gets a higher number than any interrupted one.
static void takeTables(const Areas& areas, const LvmArea& area)
{
    // takeNewestTables can call this again with other tables, so nothing of a rejected attempt may
    // remain.
    LVMV->disks.clear();
    LVMV->copySets.clear();
    for (const LvmDiskRecord& disk : area.disks) takeDisk(disk);
    for (const LvmCopyRecord& set : area.copySets) takeCopySet(set);
    for (const LvId volume : {lvDb, lvLog, lvLog2}) {
        LVMV->volumes[volume]->partitions = area.partitions[volume].entries;
        LVMV->volumes[volume]->allocatedPartitions = area.partitions[volume].allocated;
    }
    LVMV->recordPage = pkNewPage();
    std::copy_n(area.recordPage.get(), lvmPageSize, LVMV->recordPage.get());
    LvmOwnRecord own = area.own;
    own.complete = highest(areas, area, &LvmOwnRecord::complete);
    lvmPutOwnRecord(LVMV->recordPage.get(), own);
    // If the tables come from checkpoint 14 and another volume got to 15 before an interruption,
    // counting goes on from 15.
    LVMV->checkpointNumber = highest(areas, area, &LvmOwnRecord::checkpoint);
    const LvmDisk* const disk = lvmFindDisk(area.volume);
    LVMV->tablesFrom = disk ? disk->diskIndex : -1;
}

static LvmRc takeNewestTables(Areas& areas, const LvmArea*& newest)
{
    for (;;) {
        if (const LvmRc rc = chooseTables(areas, newest)) return rc;
        takeTables(areas, *newest);
        if (lvmCheckTables()) return lvmOk;
        // Ranks these tables below all usable ones, and the next round takes the next best. The
        // area's own record still counts in highest(), so tables older than the last complete
        // checkpoint stay excluded. The loop ends at the latest when no area has tables left.
        areas[static_cast<std::size_t>(newest - areas.data())].hasTables = false;
    }
}

// ---- Bringing the volumes on line ----------------------------------------------------------------------------------

static bool hasExpectedData(const LvmDisk& disk, const Areas& areas, const LvmArea& area)
{
    if (LVMV->volumes[disk.volume]->mode != LvmMode::normal) return true; // its pages are written anew, or only read
    // The volume's own record counts disks from 1: disk index 2 is 3 there, while 0 names no disk
    // and is accepted.
    const auto index = static_cast<std::uint32_t>(disk.diskIndex + 1);
    return hasLastCompleteCheckpoint(areas, area) && (!area.own.disk || area.own.disk == index);
}

static void reportExchangedVolume(const LvmDisk& disk, const LvmArea& area)
{
    const std::size_t index = area.rc ? 0 : area.own.disk;
    // Disk number 3 leads to slot 2. An unreadable volume counts as 0 and gets the general
    // message, as does one that names itself, for instance when its size is wrong.
    const LvmDisk* const other = index > 0 && index <= LVMV->disks.size() ? LVMV->disks[index - 1].get() : nullptr;
    if (other && other != &disk)
        outMsgf(LVM_VOLUME_MISPLACED, disk.name, other->name);
    else
        outMsgf(LVM_VOLUME_EXCHANGED, disk.name);
}

// If page 1 is half written, keeps the restart records of page 16.
static void keepTornRecords(LvmDisk& disk, const LvmArea& area)
{
    if (area.rc || !area.isTorn) return;
    disk.tornRecords = pkNewPage();
    std::copy_n(area.recordPage.get(), lvmPageSize, disk.tornRecords.get());
}

// Opens a volume at the start. lvmNotAvailable: the start continues without this volume.
static LvmRc openVolume(LvmDisk& disk, const Areas& areas, const LvmArea& area)
{
    if (lvmOpenDisk(disk) != lvmOk) {
        outMsgf(disk.volume == lvDb ? LVM_DB_VOLUME_NOT_AVAILABLE : LVM_LOG_VOLUME_NOT_AVAILABLE, disk.name);
        return lvmNotAvailable;
    }
    // Locked only if this start may write. A volume in use ends the whole start, while one that
    // cannot be opened only goes offline.
    if (LVMV->updateAllowed && !disk.device.file.lock()) {
        outMsgf(LVM_VOLUME_IN_USE, disk.name);
        return lvmStartFailed;
    }
    keepTornRecords(disk, area);
    if (disk.device.pages == disk.capacity && hasExpectedData(disk, areas, area)) return lvmOk;
    reportExchangedVolume(disk, area);
    lvmCloseDisk(disk);
    return lvmNotAvailable;
}

static LvmRc openVolumes(const Areas& areas)
{
    for (const auto& disk : LVMV->disks) {
        if (!disk || !isUsed(*disk)) continue;
        const LvmRc rc = openVolume(*disk, areas, *areaOf(areas, disk->name));
        if (rc == lvmStartFailed) return rc;
        // An offline copy gets here only if its logical volume is formatted. If it opens well, its
        // content is still old, so it becomes stale.
        if (rc)
            disk->state = LvmCopyState::offline;
        else if (disk->state == LvmCopyState::offline)
            disk->state = LvmCopyState::stale;
    }
    return lvmOk;
}

static LvmDisk* firstIn(const LvmCopySet& set, LvmCopyState state)
{
    for (const int index : set.disks)
        if (index >= 0 && LVMV->disks[static_cast<std::size_t>(index)]->state == state)
            return LVMV->disks[static_cast<std::size_t>(index)].get();
    return nullptr;
}

// If a logical volume will be written anew, one copy stays good, and the others must be filled from it.
static void keepOneCopy(const LvmCopySet& set)
{
    // With copies synced, synced and stale, the first stays synced and the second becomes stale.
    // If none is synced, a stale one is promoted, which loses nothing, as its pages are written
    // anew.
    LvmDisk* kept = firstIn(set, LvmCopyState::synced);
    if (!kept) kept = firstIn(set, LvmCopyState::stale);
    while (LvmDisk* const disk = firstIn(set, LvmCopyState::synced)) disk->state = LvmCopyState::stale;
    // Needed because the loop has made this copy stale, too.
    if (kept) kept->state = LvmCopyState::synced;
}

// Creates the file of a lost copy again, or lengthens it. False: the copy still cannot be used.
static bool recreateFile(LvmDisk& disk, const Areas& areas)
{
    if (!LVMV->updateAllowed) return false;
    // Asked before open() can create the file. Only a file made here is removed after a failure.
    const bool isNew = !fileExists(disk.name);
    // Multiplied in 64 bits, because the size in bytes can exceed what 32 bits hold.
    const std::uint64_t bytes = std::uint64_t{disk.capacity} * lvmPageSize;
    std::uint64_t present = 0;
    File file;
    int error = file.open(disk.name, fileRead | fileWrite | fileCreate);
    if (!error) error = file.size(present);
    if (!error && present >= bytes) return false; // the reason has been reported
    if (!error) error = file.allocate(bytes);
    if (!error) error = file.sync(); // also makes the file's name permanent
    // Given up first, since openVolume opens and locks the file on its own.
    file = File();
    if (!error && openVolume(disk, areas, *areaOf(areas, disk.name)) == lvmOk) {
        // Good without any data, because this is reached only for a logical volume that will be
        // written anew.
        disk.state = LvmCopyState::synced;
        return true;
    }
    if (error)
        outDiagf(HERE, "Volume %s could not be made again: %s.", disk.name.c_str(), fileErrorText(error).c_str());
    if (isNew) (void)fileRemove(disk.name);
    return false;
}

static bool makeOneAgain(const LvmCopySet& set, const Areas& areas)
{
    // Stops at the first success: one good copy is enough for the start.
    return std::any_of(set.disks.begin(), set.disks.end(), [&areas](int index) {
        LvmDisk* const disk = index < 0 ? nullptr : LVMV->disks[static_cast<std::size_t>(index)].get();
        return disk && disk->state == LvmCopyState::offline && recreateFile(*disk, areas);
    });
}

static LvmRc checkCopies(const Areas& areas)
{
    for (const auto& set : LVMV->copySets) {
        if (!set || LVMV->volumes[set->volume]->mode == LvmMode::unchecked) continue;
        // Has to come before the search for a synced copy, since it can promote a stale one.
        if (isFormatted(set->volume)) keepOneCopy(*set);
        if (firstIn(*set, LvmCopyState::synced)) continue;
        if (isFormatted(set->volume) && makeOneAgain(*set, areas)) continue;
        // Without active partitions the set may lack a good copy; removeLostVolumes deals with it
        // if updates are allowed.
        if (lvmActiveParts(*set) == 0) continue;
        const LvmDisk* const lost = firstIn(*set, LvmCopyState::offline);
        outMsgf(LVM_VOLUME_NEEDED, lost ? lost->name : firstIn(*set, LvmCopyState::stale)->name);
        return lvmStartFailed;
    }
    return lvmOk;
}

// Volumes without a good copy leave the tables. They held no data, or the start would have been refused.
static void removeLostVolumes()
{
    for (const auto& disk : LVMV->disks) {
        // Keeps an offline or stale copy whose set has another synced one.
        if (!disk || disk->state == LvmCopyState::synced || lvmOtherSyncdCopy(*disk)) continue;
        outMsgf(LVM_EMPTY_VOLUME_LOST, disk->name);
        lvmRemoveFromCopySet(*disk);
        lvmRemoveDisk(*disk);
    }
}

// ---- The start -----------------------------------------------------------------------------------------------------

static void tellState()
{
    for (const auto& disk : LVMV->disks)
        if (disk && disk->state == LvmCopyState::offline)
            outMsgf(disk->volume == lvDb ? LVM_DB_VOL_OFFLINE : LVM_LOG_VOL_OFFLINE, disk->name);
    outMsgf(LVM_LOG_CAPACITY, LVMV->volumes[lvLog]->allocatedPartitions * lvmPartitionMB);
    outMsgf(LVM_DB_CAPACITY, LVMV->volumes[lvDb]->allocatedPartitions * lvmPartitionMB);
}

static LvmRc start() REQUIRES(LVMV->mutex)
{
    std::vector<std::string> names;
    if (lvmReadDiskDefFile(names, LVMV->shadowTokenIn) != lvmOk) return lvmStartFailed;
    // When the database is formatted, the old token is not taken over, and lvmWriteDefFile makes a
    // new one if none is set.
    if (!isFormatted(lvDb)) LVMV->shadowTokenOut = LVMV->shadowTokenIn; // an existing database keeps its token

    // The pointer to the newest area will lead into this vector, so nothing may be added to it
    // from here on.
    Areas areas = readAreas(names);
    const LvmArea* newest = nullptr;
    if (const LvmRc rc = takeNewestTables(areas, newest)) return rc;
    if (const LvmRc rc = openVolumes(areas)) return rc;
    if (const LvmRc rc = checkCopies(areas)) return rc;

    if (newest->isOld) outMsgf(LVM_RESTART64_DETECTED);
    if (LVMV->updateAllowed) {
        // Comes before the checkpoint, which then records the tables without these volumes.
        removeLostVolumes();
        const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
        if (lvmCheckpoint(LvmCkpt::all) != lvmOk) return lvmStartFailed;
        if (newest->isOld) outMsgf(LVM_RESTART64_CORRECTED);
    }
    tellState();
    return lvmOk;
}

LvmRc lvmInit(LvmMode log, LvmMode log2, LvmMode db)
{
    lvmAllocGlobals(log, log2, db);
    LvmRc rc;
    {
        const Locked lock(LVMV->mutex);
        // One unchecked logical volume is enough to rule out updates for all three.
        LVMV->updateAllowed = log != LvmMode::unchecked && log2 != LvmMode::unchecked && db != LvmMode::unchecked;
        rc = start();
    }
    // Outside the block, since lvmEnd locks the mutex itself and then destroys it with LVMV.
    if (rc) lvmEnd();
    return rc;
}

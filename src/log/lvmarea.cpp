// The layout of the tables in the first megabyte of every volume. Records follow one another, and none is split between
// pages.
#include <cstring>

#include "kernel/bytes.h"
#include "kernel/check.h"
#include "log/lvm_private.h"
#include "output/trace.h"

// Turns the tables in memory into area pages and back. TableWriter fills fresh pages from a
// table's fixed page range, and the lvmEncode functions append them to one list, which the
// checkpoint seals and writes. lvmReadArea goes the other way: it looks for a whole record page,
// checks its version, and then lets a TableReader hand out the records of one table after the
// other until one is bad. The first eight bytes of a page hold its checkpoint number, which ties
// the tables to the restart record. Old record layouts are read but not written.
static constexpr std::size_t recordsAt = 8, recordsEnd = 4087;

namespace
{
// Says where a table lies and how its first page begins. titleSize is the room for the title, not
// its length: "LVM Disk Table" has 14 characters in 16 bytes, and the numbers follow at once.
struct Table {
    std::uint32_t firstPage, pages;
    const char* title; // the title and the numbers are on the first page only
    std::size_t titleSize, numbersSize;
};
} // namespace
// The page ranges of the tables must stay apart: disks take pages 2 to 15, copy sets 20 to 25,
// partitions 30 to 36 and 40 to 239. Existing volumes have their tables there, so a changed number
// makes them unreadable.
static constexpr Table diskTable{2, 14, "LVM Disk Table", 16, 4}; // numbers: slots, volumes
static constexpr Table copyTable{20, 6, "LVM Copy Table", 16, 4}; // slots, copy sets
static constexpr Table partitionTables[] = {                      // by LvId; numbers: partitions defined, allocated
    {},
    {40, 200, "LVM DB LP Table", 20, 8},
    {30, 5, "LVM LOG1 LP Table", 20, 8},
    {35, 2, "LVM LOG2 LP Table", 20, 8}};

namespace
{
// Offsets in a volume's record. They do not count the record's first two bytes, which are its length.
struct DiskLayout {
    std::size_t sectorSize, capacity, partitions, diskIndex, copyIndex, residual, volume, state, name;
};
} // namespace
// An offset of 20 means byte 22 of the entry, because the two length bytes come first.
static constexpr DiskLayout diskLayout{16, 20, 24, 58, 60, 62, 64, 65, 72};
static constexpr DiskLayout oldDiskLayout{24, 28, 32, 74, 76, 78, 80, 81, 88};

static constexpr std::size_t copyFieldsAt = 16, copyRecordSize = 28;
static constexpr std::size_t oldCopyFieldsAt = 24, oldCopyRecordSize = 40;

// The first page of a partition table has room for 675 records behind its 28 bytes of title and
// numbers, (4087 - 36) / 6, and each later page for 679.
static constexpr std::size_t partitionRecordSize = 6;
static constexpr auto allocatedBit = std::byte{0x80};

// ---- Restart records -----------------------------------------------------------------------------------------------

static constexpr char ownTitle[22] = "LVM Checkpoint Record";

// Kinds count from 1: kind 1 begins at byte 8, kind 2 lvmRestartRecordSize bytes later. The kind
// is not checked, and 0 would point before the records.
std::byte* lvmRestartSlot(std::byte* recordPage, int kind)
{
    return recordPage + recordsAt + static_cast<std::size_t>(kind - 1) * lvmRestartRecordSize;
}

// Stores the checkpoint number twice, at the start of the page, as on every area page, and in the
// record itself. The slots of the other kinds stay as they are.
void lvmPutOwnRecord(std::byte* recordPage, const LvmOwnRecord& record)
{
    putLe64(recordPage, record.checkpoint);
    std::byte* const slot = lvmRestartSlot(recordPage, restartLvm);
    // The 22 bytes include the final null and end before the first field at 24. checkRecord
    // compares all of them.
    std::memcpy(slot, ownTitle, sizeof ownTitle);
    putLe64(slot + 24, record.checkpoint);
    putLe32(slot + 32, record.version);
    putLe32(slot + 36, record.writeSequence);
    putLe64(slot + 40, record.configuration);
    putLe64(slot + 48, record.complete);
    putLe32(slot + 56, record.disk);
}

// Takes the fields as they stand. For a page that comes from a volume, checkRecord tests the title
// first.
LvmOwnRecord lvmGetOwnRecord(std::byte* recordPage)
{
    const std::byte* const slot = lvmRestartSlot(recordPage, restartLvm);
    LvmOwnRecord record;
    record.checkpoint = le64(slot + 24);
    record.version = le32(slot + 32);
    record.writeSequence = le32(slot + 36);
    record.configuration = le64(slot + 40);
    record.complete = le64(slot + 48);
    record.disk = le32(slot + 56);
    return record;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

namespace
{
// Appends one table to a list that may already hold pages of others. `first` is an index and not a
// pointer, because push_back can move the list's elements.
class TableWriter
{
public:
    TableWriter(LvmAreaPages& pages, const Table& table) : pages(pages), table(table), first(pages.size())
    {
        addPage();
        // The rest of the title field stays zero from addPage, so the reader's comparison ends at
        // the null.
        std::memcpy(pages[first].bytes.get() + recordsAt, table.title, std::strlen(table.title));
        offset += table.titleSize + table.numbersSize;
    }
    std::byte* numbers() { return pages[first].bytes.get() + recordsAt + table.titleSize; }

    // Returns a zeroed record with at least `roomBehind` free bytes behind it.
    std::byte* add(std::size_t size, std::size_t roomBehind = 0)
    {
        // At offset 4070 a record of 16 bytes with 2 behind it would end at 4088, past 4087, so it
        // goes to a new page. The new page is not tested again: a record must fit on an empty one.
        if (offset + size + roomBehind > recordsEnd) addPage();
        offset += size;
        return pages.back().bytes.get() + offset - size;
    }

private:
    void addPage()
    {
        const auto count = static_cast<std::uint32_t>(pages.size() - first);
        // `count` is the number of pages this table already has, so the seventh page of the copy
        // table would end here.
        if (count == table.pages) pkException("LVMCKPT645"); // cannot happen: volumes that do not fit are refused
        pages.push_back({table.firstPage + count, pkNewPage()});
        std::memset(pages.back().bytes.get(), 0, lvmPageSize);
        offset = recordsAt;
    }

    LvmAreaPages& pages;
    const Table& table;
    const std::size_t first;
    std::size_t offset = 0;
};
} // namespace

// An empty slot's -1 is stored as 65535. Readers that expect it convert back through a signed
// 16-bit number.
static void put16(std::byte* to, int value) { putLe16(to, static_cast<std::uint16_t>(value)); }

// Slots can be empty in the middle, so both numbers are kept: volumes in slots 0, 1 and 3 of 4
// give 4 and 3. When reading, the first limits the indexes and the second is the number of
// records.
template <typename Slots> static void putIndexNumbers(TableWriter& writer, const Slots& slots)
{
    const auto used = std::count_if(slots.begin(), slots.end(), [](const auto& slot) { return slot != nullptr; });
    put16(writer.numbers(), static_cast<int>(slots.size()));
    put16(writer.numbers() + 2, static_cast<int>(used));
}

static void encodeDisk(std::byte* entry, std::size_t length, const LvmDisk& disk)
{
    putLe16(entry, static_cast<std::uint16_t>(length));
    std::byte* const record = entry + 2;
    putLe32(record + diskLayout.sectorSize, blkSectorSize);
    putLe32(record + diskLayout.capacity, disk.capacity);
    putLe32(record + diskLayout.partitions, disk.partitions);
    put16(record + diskLayout.diskIndex, disk.diskIndex);
    put16(record + diskLayout.copyIndex, disk.copyIndex);
    putLe16(record + diskLayout.residual, static_cast<std::uint16_t>(disk.residual));
    record[diskLayout.volume] = std::byte{disk.volume};
    record[diskLayout.state] = static_cast<std::byte>(disk.state);
    // The null behind the name is not written, as the page is already zeroed. The length counts
    // it.
    std::memcpy(record + diskLayout.name, disk.name.data(), disk.name.size());
}

void lvmEncodeDisks(LvmAreaPages& pages)
{
    TableWriter writer(pages, diskTable);
    putIndexNumbers(writer, LVMV->disks);
    for (const auto& disk : LVMV->disks) {
        if (!disk) continue;
        // A name of 20 characters gives 2 + 72 + 20 + 1 = 95 bytes.
        const std::size_t length = 2 + diskLayout.name + disk->name.size() + 1;
        encodeDisk(writer.add(length, 2), length, *disk); // a length of 0 marks the end of the page
    }
}

void lvmEncodeCopySets(LvmAreaPages& pages)
{
    TableWriter writer(pages, copyTable);
    putIndexNumbers(writer, LVMV->copySets);
    for (const auto& set : LVMV->copySets) {
        if (!set) continue;
        std::byte* const fields = writer.add(copyRecordSize) + copyFieldsAt;
        put16(fields, set->copyIndex);
        put16(fields + 2, set->diskCount());
        // The disks take offsets 4, 6 and 8. A fourth slot would collide with the logical volume
        // at 10.
        for (std::size_t i = 0; i < set->disks.size(); i++) put16(fields + 4 + 2 * i, set->disks[i]);
        fields[10] = std::byte{set->volume};
    }
}

// The logical volume must exist. Records carry no number of their own: a record's position is its
// partition number, so entries must be written in order and without gaps.
void lvmEncodePartitions(LvmAreaPages& pages, LvId volume)
{
    const LvmLogicalVolume& logical = *LVMV->volumes[volume];
    TableWriter writer(pages, partitionTables[volume]);
    putLe32(writer.numbers(), static_cast<std::uint32_t>(logical.partitions.size()));
    putLe32(writer.numbers() + 4, logical.allocatedPartitions);
    for (const LvmLPEntry& entry : logical.partitions) {
        std::byte* const record = writer.add(partitionRecordSize);
        put16(record, entry.copySet);
        putLe16(record + 2, entry.partition);
        if (entry.allocated) record[4] = allocatedBit;
    }
}

// ---- Reading -------------------------------------------------------------------------------------------------------

static bool readPage(BlkDisk& disk, std::uint32_t physical, std::byte* page)
{
    // The address is part of the check, so a whole page that belongs elsewhere is refused too.
    const bool isGood = blkDiskRead(disk, physical, page) == 0 && lvmCheckPage(page, physical) == LvmPageFault::none;
    if (!isGood) TRACE(LVM, "Page %u of volume %s is not whole.\n", physical, disk.file.path().c_str());
    return isGood;
}

namespace
{
// Returns the records of a table, or null once there is an error.
class TableReader
{
public:
    TableReader(BlkDisk& disk, const Table& table, std::uint64_t checkpoint)
        : disk(disk), table(table), checkpoint(checkpoint)
    {
        isGood =
            nextPage() && !std::strncmp(reinterpret_cast<const char*>(&page[recordsAt]), table.title, table.titleSize);
        offset += table.titleSize + table.numbersSize;
        // Copied out, because later pages are read into the same buffer. Disk and copy tables use
        // only the first four of these eight bytes.
        std::copy_n(&page[recordsAt + table.titleSize], sizeof numbers, numbers);
    }

    // The result points into the reader's only page buffer and is valid until the next call. The
    // page changes by the same rule as in TableWriter::add, so both must be changed together.
    const std::byte* next(std::size_t size)
    {
        if (isGood && offset + size > recordsEnd) isGood = nextPage();
        if (!isGood) return nullptr;
        offset += size;
        return &page[offset - size];
    }

    // A record that begins with its length; the length includes its own two bytes.
    const std::byte* nextWithLength(std::size_t shortest)
    {
        // Two bytes can be read here even behind the last record, since the writer kept them free.
        if (isGood && le16(&page[offset]) == 0) isGood = nextPage();
        if (!isGood) return nullptr;
        const std::size_t length = le16(&page[offset]);
        // Tested with the two spare bytes, so next() cannot change the page in the middle of this
        // record. With a bad length, isGood is false and next() returns null.
        isGood = length >= shortest && offset + length + 2 <= recordsEnd;
        return next(length);
    }

    bool isGood = false;
    std::byte numbers[8];

private:
    bool nextPage()
    {
        offset = recordsAt;
        // A page newer than the restart record comes from a checkpoint that did not finish on this
        // volume. With record 50, a page from 48 is good, because unchanged pages are not
        // rewritten, but one from 51 makes the table bad.
        return pagesRead < table.pages && readPage(disk, table.firstPage + pagesRead++, page.get()) &&
               le64(page.get()) <= checkpoint;
    }

    BlkDisk& disk;
    const Table& table;
    const std::uint64_t checkpoint;
    const PagePointer page = pkNewPage();
    std::uint32_t pagesRead = 0;
    std::size_t offset = 0;
};
} // namespace

// Tests bits in a fixed order: offline wins if both are set, and a byte with neither counts as
// synced.
static LvmCopyState copyState(std::byte stored)
{
    for (const LvmCopyState state : {LvmCopyState::offline, LvmCopyState::stale})
        if ((stored & static_cast<std::byte>(state)) != std::byte{}) return state;
    return LvmCopyState::synced;
}

static bool isLogicalVolume(int id) { return id >= lvDb && id <= lvLog2; }

static bool decodeDisk(const std::byte* entry, int slots, LvmArea& area)
{
    const std::byte* const record = entry + 2;
    // encodeDisk stores a sector size here, whereas an old record has 0 in this place.
    const bool isOld = le32(record + diskLayout.sectorSize) == 0;
    const DiskLayout& layout = isOld ? oldDiskLayout : diskLayout;
    const std::size_t length = le16(entry);
    // The name needs at least one character and its null. readDisks could only ask for the 76
    // bytes of the new layout, but an old record needs 92.
    if (length < 2 + layout.name + 2) return false;
    LvmDiskRecord disk;
    disk.name.assign(reinterpret_cast<const char*>(record + layout.name), length - 2 - layout.name - 1);
    disk.capacity = le32(record + layout.capacity);
    disk.partitions = le32(record + layout.partitions);
    disk.diskIndex = le16(record + layout.diskIndex);
    disk.copyIndex = le16(record + layout.copyIndex);
    disk.volume = static_cast<LvId>(record[layout.volume]);
    disk.state = copyState(record[layout.state]);
    // One old record marks the whole area. readCopySets chooses its record size by this, so the
    // disks must be read first.
    area.isOld |= isOld;
    area.disks.push_back(disk);
    // The product is widened, so that a large partition count cannot wrap and seem to fit the
    // capacity.
    return disk.diskIndex < slots && isLogicalVolume(disk.volume) && disk.partitions <= lvmMaxPartitions &&
           std::uint64_t{disk.partitions} * lvmPartitionPages + lvmAreaPages <= disk.capacity;
}

static bool readDisks(BlkDisk& disk, LvmArea& area)
{
    TableReader reader(disk, diskTable, area.own.checkpoint);
    for (int left = le16(reader.numbers + 2); reader.isGood && left > 0; left--) {
        const std::byte* const entry = reader.nextWithLength(2 + diskLayout.name + 2);
        if (!entry || !decodeDisk(entry, le16(reader.numbers), area)) return false;
    }
    // Still needed after the loop: if the first page was bad, the loop did not run at all.
    return reader.isGood;
}

static bool readCopySets(BlkDisk& disk, LvmArea& area)
{
    TableReader reader(disk, copyTable, area.own.checkpoint);
    const int slots = le16(reader.numbers);
    for (int left = le16(reader.numbers + 2); reader.isGood && left > 0; left--) {
        const std::byte* fields = reader.next(area.isOld ? oldCopyRecordSize : copyRecordSize);
        if (!fields) return false;
        fields += area.isOld ? oldCopyFieldsAt : copyFieldsAt;
        LvmCopyRecord set{le16(fields), {}, static_cast<LvId>(fields[10])};
        for (std::size_t i = 0; i < set.disks.size(); i++)
            set.disks[i] = static_cast<std::int16_t>(le16(fields + 4 + 2 * i));
        // Only the index and the logical volume are checked here. The disk numbers are taken over
        // as stored, -1 for an empty slot included.
        if (set.copyIndex >= slots || !isLogicalVolume(set.volume)) return false;
        area.copySets.push_back(set);
    }
    return reader.isGood;
}

static bool readPartitions(BlkDisk& disk, LvId volume, LvmArea& area)
{
    TableReader reader(disk, partitionTables[volume], area.own.checkpoint);
    LvmPartitionRecords& partitions = area.partitions[volume];
    partitions.allocated = le32(reader.numbers + 4);
    for (std::uint32_t left = le32(reader.numbers); reader.isGood && left > 0; left--) {
        const std::byte* const record = reader.next(partitionRecordSize);
        if (!record) return false;
        const bool isAllocated = (record[4] & allocatedBit) != std::byte{};
        partitions.entries.push_back({static_cast<std::int16_t>(le16(record)), le16(record + 2), isAllocated, false});
    }
    return reader.isGood;
}

// The title comes first, so that other content is not read as numbers. `own` is filled even for
// another version, because lvmClaimDisk compares the configuration without looking at the result.
static LvmRc checkRecord(std::byte* recordPage, LvmOwnRecord& own)
{
    if (std::memcmp(lvmRestartSlot(recordPage, restartLvm), ownTitle, sizeof ownTitle) != 0) return lvmBadRecord;
    own = lvmGetOwnRecord(recordPage);
    if (own.version > lvmVersion) return lvmNewerLevel;
    return own.version < lvmVersion ? lvmDownLevel : lvmOk;
}

// Reports through the fields of the result. A file that cannot be opened leaves them at their
// initial values.
LvmArea lvmReadArea(const std::string& volume)
{
    LvmArea area;
    area.volume = volume;
    area.recordPage = pkNewPage();
    BlkDisk disk;
    if (blkDiskOpen(volume, BlkCache::use, disk, fileRead)) return area;
    area.isTorn = !readPage(disk, lvmRecordAddress, area.recordPage.get());
    // The copy is read only if the first page is bad, and then recordPage holds the copy. A
    // checkpoint syncs the copy before it writes the first page, so an interruption there leaves
    // the copy whole.
    const bool isWhole = !area.isTorn || readPage(disk, lvmRecordCopyAddress, area.recordPage.get());
    area.rc = isWhole ? checkRecord(area.recordPage.get(), area.own) : lvmDataInvalid;
    // Tables are read only for the current version. The order matters, since readDisks sets isOld
    // for readCopySets.
    if (!area.rc)
        area.hasTables = readDisks(disk, area) && readCopySets(disk, area) && readPartitions(disk, lvDb, area) &&
                         readPartitions(disk, lvLog, area) && readPartitions(disk, lvLog2, area);
    TRACE(LVM, "Volume %s: result %d, checkpoint %llu, place %u, tables %d.\n", volume.c_str(), area.rc,
          static_cast<unsigned long long>(area.own.checkpoint), area.own.writeSequence, area.hasTables);
    return area;
}

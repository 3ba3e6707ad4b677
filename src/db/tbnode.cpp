// The stored form of nodes. Free space and positions are in units of 4 bytes, in older nodes 1 byte; keys and data
// begin at a whole unit. A record ends with 4 bytes: the length of its data and the number of its directory entry.
#include "db/tbnode.h"

#include "db/tbcol.h"

// Reads and changes b-tree nodes directly in the bytes of a page. Layout turns the stored fields
// into units and addresses; TbNode's methods build one when they need it, so the page itself holds
// all state. Insertion and removal keep the directory, the entry number at the end of each record
// and the free count in step. The free count includes holes between records, which are closed only
// when an insertion lacks room in one piece.
static constexpr std::size_t areaAt = 68, areaEnd = areaAt + tbNodeArea;

namespace
{
// A node's fields and the places of its records, in units.
struct Layout {
    explicit Layout(std::byte* page) : page(page), unit((std::uint8_t(page[66]) & 0x80) ? 4 : 1), four(4 / unit) {}
    int free() const { return le16(page + 54); }
    void setFree(int units) { putLe16(page + 54, static_cast<std::uint16_t>(units)); }
    int nextSlot() const { return le16(page + 56); } // the highest free unit below the records
    void setNextSlot(int slot) { putLe16(page + 56, static_cast<std::uint16_t>(slot)); }
    int partKeyLen() const { return le16(page + 58); }
    int firstEntry() const { return le16(page + 64); } // the entries before it are free
    void setFirstEntry(int entry) { putLe16(page + 64, static_cast<std::uint16_t>(entry)); }
    int numRecs() const { return le16(page + 52); }
    void setNumRecs(int records) { putLe16(page + 52, static_cast<std::uint16_t>(records)); }

    // Rounds up: 5 bytes take 2 units of 4 bytes, or 5 units of 1 byte.
    int units(std::size_t bytes) const { return static_cast<int>((bytes + unit - 1) / unit); }
    // Leaves out the directory entry, which callers add as another `four`. A key of 5 bytes and
    // data of 6 take 2 + 2 + 1 = 5 units of 4 bytes.
    int recordUnits(std::size_t key, std::size_t data) const { return units(key) + units(data) + four; }
    // The partition key lies above this limit. If it has 10 bytes and units are 4 bytes, 1004 - 3
    // = 1001 units remain for directory and records.
    int capacity() const { return static_cast<int>(tbNodeArea / unit) - units(partKeyLen()); }
    std::byte* at(int slot) const { return page + areaAt + slot * unit; }
    std::byte* entry(int index) const { return page + areaAt + 4 * (firstEntry() + index); }

    struct Place {
        int slot;
        std::size_t keySize, dataSize;
    };
    // The entry holds the record's slot and the length of its key; the length of the data is read
    // at the slot itself. The slot must therefore lie inside the page before this is called.
    Place place(int index) const
    {
        const std::byte* const it = entry(index);
        const int slot = le16(it);
        // The key is stored before the data.
        __builtin_prefetch(at(slot) - 64);
        __builtin_prefetch(at(slot) - 128);
        return {slot, le16(it + 2), le16(at(slot))};
    }
    // Data and key are padded behind, not in front, so rounded sizes lead back from the slot to
    // their first bytes.
    std::byte* dataAt(const Place& place) const { return at(place.slot - units(place.dataSize)); }
    std::byte* keyAt(const Place& place) const { return at(place.slot - units(place.dataSize) - units(place.keySize)); }

    std::byte* const page;
    const int unit;
    const int four; // number of units in 4 bytes
};
} // namespace

void TbNode::format(std::byte* page, DbPageType type, std::string_view name, std::uint8_t level, bool temporary,
                    bool words)
{
    dbSetPageHeader(page, objTable, type, name);
    std::memset(page + 40, 0xFF, 12);
    std::memset(page + 52, 0, areaEnd - 52);
    page[60] = std::byte{level};
    // Must precede setPartitionKey, whose Layout takes the unit from this byte.
    page[66] = std::byte((words ? 0x80 : 0) | (temporary ? 0x40 : 0));
    TbNode(page).setPartitionKey({});
}

void TbNode::setColumns(std::uint8_t columns, std::uint8_t keyColumns, std::uint8_t partitionColumns)
{
    page[61] = std::byte{columns};
    page[62] = std::byte{keyColumns};
    page[63] = std::byte{partitionColumns};
}

TbBytes TbNode::partitionKey() const
{
    const Layout layout(page);
    return {page + areaEnd - layout.units(layout.partKeyLen()) * layout.unit,
            static_cast<std::size_t>(layout.partKeyLen())};
}

void TbNode::setPartitionKey(TbBytes key)
{
    Layout layout(page);
    // Stored first, because capacity() below subtracts this length.
    putLe16(page + 58, static_cast<std::uint16_t>(key.size()));
    if (!key.empty()) std::memmove(page + areaEnd - layout.units(key.size()) * layout.unit, key.data(), key.size());
    layout.setFirstEntry(0);
    layout.setFree(layout.capacity());
    layout.setNextSlot(layout.capacity() - 1);
}

// The result points into the page, so it is valid only until the node changes: an insertion may
// move every record.
TbRecord TbNode::record(int index) const
{
    const Layout layout(page);
    const Layout::Place place = layout.place(index);
    return {{layout.keyAt(place), place.keySize}, {layout.dataAt(place), place.dataSize}};
}

std::vector<std::byte> TbNode::fullKey(int index) const
{
    const TbBytes shared = partitionKey(), own = record(index).key;
    std::vector<std::byte> key(shared.begin(), shared.end());
    key.insert(key.end(), own.begin(), own.end());
    return key;
}

// Whether the record is stored below all others.
bool TbNode::isNewest(int index) const
{
    const Layout layout(page);
    const Layout::Place place = layout.place(index);
    // Compares the record's lowest unit with the one above nextSlot. After the lowest record is
    // removed, nextSlot stays below the hole, and usually no record qualifies until the next
    // insertion.
    return place.slot + layout.four - layout.recordUnits(place.keySize, place.dataSize) == layout.nextSlot() + 1;
}

std::size_t TbNode::freeSpace() const
{
    const Layout layout(page);
    return layout.free() * layout.unit;
}

std::size_t TbNode::capacity() const
{
    const Layout layout(page);
    return layout.capacity() * layout.unit;
}

std::size_t TbNode::usedSpace() const { return capacity() - freeSpace(); }

std::size_t TbNode::recordSpace(std::size_t keySize, std::size_t dataSize) const
{
    const Layout layout(page);
    // A key of 5 bytes and data of 6 need 24 bytes in units of 4, but 19 in units of 1.
    return (layout.recordUnits(keySize, dataSize) + layout.four) * layout.unit;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static void putRecord(Layout& layout, int index, TbBytes key, TbBytes data)
{
    const int slot = layout.nextSlot() - layout.four + 1;
    putLe16(layout.entry(index), static_cast<std::uint16_t>(slot));
    putLe16(layout.entry(index) + 2, static_cast<std::uint16_t>(key.size()));
    putLe16(layout.at(slot), static_cast<std::uint16_t>(data.size()));
    putLe16(layout.at(slot) + 2, static_cast<std::uint16_t>(layout.firstEntry() + index));
    const Layout::Place place{slot, key.size(), data.size()};
    if (!data.empty()) std::memcpy(layout.dataAt(place), data.data(), data.size());
    if (!key.empty()) std::memcpy(layout.keyAt(place), key.data(), key.size());
    layout.setNextSlot(layout.nextSlot() - layout.recordUnits(key.size(), data.size()));
}

static void moveEntries(Layout& layout, int from, int count, int distance)
{
    std::byte* const entries = layout.entry(from);
    std::memmove(entries + 4 * distance, entries, std::size_t(4) * count);
    // Records store the number of their entry counted from the directory's front, so each moved
    // entry's record is corrected. The entries are read at their new place, as the move may have
    // overwritten the old one.
    for (int i = 0; i < count; i++) {
        std::byte* const number = layout.at(le16(entries + 4 * (distance + i))) + 2;
        putLe16(number, static_cast<std::uint16_t>(le16(number) + distance));
    }
}

static void beginDirectoryAtFront(Layout& layout)
{
    const int skipped = layout.firstEntry();
    if (skipped == 0) return;
    moveEntries(layout, 0, layout.numRecs(), -skipped);
    // Only now, since moveEntries finds the entries through the old value.
    layout.setFirstEntry(0);
}

static void closeHoles(Layout& layout)
{
    // Records are read from a copy because their new places may overlap old ones. The free count
    // needs no change: it included the holes.
    alignas(8) std::byte copy[lvmPageSize];
    std::memcpy(copy, layout.page, sizeof copy);
    const TbNode before(copy);
    layout.setFirstEntry(0);
    layout.setNextSlot(layout.capacity() - 1);
    for (int i = 0; i < layout.numRecs(); i++) {
        const TbRecord record = before.record(i);
        putRecord(layout, i, record.key, record.data);
    }
}

// Key and data must not point into this page, because closing holes rewrites it before they are
// copied.
void TbNode::insert(int index, TbBytes key, TbBytes data)
{
    Layout layout(page);
    const int records = layout.numRecs(), size = layout.recordUnits(key.size(), data.size());
    // Entries skipped at the front count as free space, so they must be regained before the room
    // is measured.
    beginDirectoryAtFront(layout);
    // The record must end above the directory, which grows by one entry. With units of 4 bytes, 10
    // records, nextSlot 14 and a size of 5, it would begin at unit 10, but the directory needs
    // units 0 to 10, so the holes are closed.
    if (layout.nextSlot() + 1 - size < layout.four * (records + 1)) closeHoles(layout);
    // Makes the entry at `index` free before putRecord writes it.
    if (index < records) moveEntries(layout, index, records - index, 1);
    putRecord(layout, index, key, data);
    layout.setNumRecs(records + 1);
    layout.setFree(layout.free() - size - layout.four);
}

void TbNode::remove(int index, int count)
{
    Layout layout(page);
    const int records = layout.numRecs(), behind = records - index - count;
    int freed = 0;
    for (int i = index; i < index + count; i++) {
        const Layout::Place place = layout.place(i);
        const int size = layout.recordUnits(place.keySize, place.dataSize);
        putLe16(layout.at(place.slot), 0); // a hole ends with 0 and its negative size
        putLe16(layout.at(place.slot) + 2, static_cast<std::uint16_t>(-size));
        freed += size + layout.four;
    }
    if (index == 0) {
        // Removal at the front only skips entries, so no others have to move; the next insertion
        // regains them.
        layout.setFirstEntry(layout.firstEntry() + count);
    } else if (behind > 0) {
        moveEntries(layout, index + count, behind, -count);
    }
    layout.setNumRecs(records - count);
    layout.setFree(layout.free() + freed);
    // An empty node starts afresh without holes. Its partition key lies beyond the cleared bytes
    // and stays.
    if (records == count) {
        std::memset(layout.at(0), 0,
                    static_cast<std::size_t>(layout.capacity() * layout.unit)); // zeros make the log record short
        layout.setFirstEntry(0);
        layout.setNextSlot(layout.capacity() - 1);
    }
}

// ---- Searches ------------------------------------------------------------------------------------------------------

TbNode::Found TbNode::search(TbBytes key, int columns) const
{
    const int records = numRecs();
    if (isLeaf() && partCols() > 0 && !partitionKey().empty()) {
        const int shared = std::min<int>(partCols(), columns);
        const int side = tbCompareKeys(key, partitionKey(), shared);
        // The whole leaf lies on one side of the key, so no record needs comparing.
        if (side != 0) return {side < 0 ? -1 : records, false};
        // Only partition columns are asked for, and every record shares them: the first one fits.
        if (columns == shared) return {0, records > 0};
        // The records lack the partition's columns, so the key drops them too.
        key = key.subspan(static_cast<std::size_t>(tbEncodedLen(key, shared)));
        columns -= shared;
    }
    int low = 0, high = records;
    bool equal = false;
    while (low < high) {
        const int middle = (low + high) / 2;
        const int side = tbCompareKeys(key, record(middle).key, columns);
        if (side > 0) {
            low = middle + 1;
        } else {
            // An equal record stays in the range, so the first of several equal ones is found.
            // `equal` always describes the record at `high`, where the search ends. For 30 among
            // 10, 20, 30, 40 it tests 30, then 20, and returns index 2.
            high = middle;
            equal = side == 0;
        }
    }
    return {low, equal && low < records};
}

// A key above the last record gives index numRecs(), which is brought back to the last child. An
// empty node would give -1.
int TbNode::childIndex(TbBytes key, int columns) const { return std::min(search(key, columns).index, numRecs() - 1); }

// ---- Damage --------------------------------------------------------------------------------------------------------

const char* TbNode::fault() const
{
    const Layout layout(page);
    const int units = static_cast<int>(tbNodeArea / layout.unit);
    if (dbObjType(page) != objTable || dbPageType(page) < pageLeaf || dbPageType(page) > pageRoot)
        return "no b-tree node";
    if (static_cast<std::size_t>(layout.partKeyLen()) > tbMaxRecord) return "partition key too long";
    const int entries = layout.firstEntry() + layout.numRecs();
    // Bounds the directory before the loop reads its entries.
    if (entries * layout.four > units || layout.free() > layout.capacity()) return "wrong counts";
    int used = 0;
    for (int i = 0; i < layout.numRecs(); i++) {
        const int slot = le16(layout.entry(i));
        // Checked before place() reads the data's length at this slot.
        if (slot + layout.four > layout.capacity()) return "record outside the page";
        const Layout::Place place = layout.place(i);
        const int size = layout.recordUnits(place.keySize, place.dataSize);
        if (slot + layout.four - size < entries * layout.four) return "record outside the page";
        // child() reads exactly these 4 bytes as a page address.
        if (!isLeaf() && place.dataSize != 4) return "inner record without a child";
        used += size + layout.four;
    }
    // Records and their entries must account for all space that is not counted as free.
    return used == layout.capacity() - layout.free() ? nullptr : "wrong free space";
}

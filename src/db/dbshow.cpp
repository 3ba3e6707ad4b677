// Displays of objects and pages for service, and the repair of a page's bytes.
#include "db/dbshow.h"

#include <algorithm>

#include "db/buf_private.h"
#include "db/bv.h"
#include "db/bv_private.h"
#include "db/dbsmp.h"
#include "db/tbtree.h"
#include "output/dump.h"
#include "output/stream.h"

static constexpr const char* directoryName = "$Object_Directory$";

PagePointer dbCopyPage(PageAddr address)
{
    const BufPage page = bufTryLatchPage(address);
    if (!page) return nullptr;
    PagePointer copy = pkNewPage();
    std::memcpy(copy.get(), page.data(), lvmPageSize);
    return copy;
}

static bool isBlank(const LvmImage& image, std::size_t from)
{
    return std::all_of(image.bytes + from, image.bytes + lvmPageSize,
                       [](std::byte byte) { return byte == std::byte{}; });
}

bool dbWasNeverWritten(PageAddr address)
{
    static constexpr std::size_t lastSector = lvmPageSize - 512;
    const std::vector<LvmImage> images = lvmReadImages(lvDb, address);
    return !images.empty() &&
           std::all_of(images.begin(), images.end(), [](const LvmImage& image) { return isBlank(image, lastSector); });
}

static unsigned long long number(std::uint64_t value) { return value; }

// ---- Objects -------------------------------------------------------------------------------------------------------

namespace
{
struct ObjectFigures {
    std::string name;
    DbObjectType kind;
    PageAddr home;
    int opens = 0;
    bool isCreated = false, isDestroyed = false;
    Tsn changedBy{};
    unsigned columns = 0, keyColumns = 0, partitionColumns = 0;
};
} // namespace

static std::vector<ObjectFigures> sortedObjects()
{
    std::vector<ObjectFigures> objects;
    dbForEachObject([&](const DbObjDesc& object) {
        objects.push_back({object.name, object.kind, object.home, object.opens, object.created, object.destroyed,
                           object.changedBy, object.columns, object.keyColumns, object.partitionColumns});
    });
    std::sort(objects.begin(), objects.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    return objects;
}

int dbShowScan(OutStreamDesc* out)
{
    unsigned tables = 0, vectors = 0, bad = dbShowTableCheck(out, directoryName) == tableSound ? 0 : 1;
    for (const ObjectFigures& object : sortedObjects()) {
        if (object.isCreated || object.isDestroyed) continue;
        const bool isTable = object.kind == objTable;
        const int rc = isTable ? int{dbShowTableCheck(out, object.name)} : int{bvVerify(out, object.name, false)};
        ++(isTable ? tables : vectors);
        if (rc == 0) continue;
        outPrintf(out, "Object scan failed, objName=%s, rc=%d~", object.name.c_str(), rc);
        bad++;
    }
    outPrintf(out, "Scanned %u table objects and %u bitvector objects.  Found %u bad objects.~", tables, vectors, bad);
    return static_cast<int>(bad);
}

static std::shared_ptr<DbObjDesc> openTable(OutStreamDesc* out, const std::string& name)
{
    std::shared_ptr<DbObjDesc> table = dbOpenObject({}, name);
    if (table && table->kind == objTable) return table;
    if (table) dbCloseObject(*table);
    outPrintf(out, "There is no table %s.~", name.c_str());
    return nullptr;
}

DbTableCheck dbShowTableCheck(OutStreamDesc* out, const std::string& name)
{
    const std::shared_ptr<DbObjDesc> table = openTable(out, name);
    if (!table) return tableNotFound;
    outPrintf(out, "Object           : %s~Number of Columns: %u~Key Columns      : %u~Partition Columns: %u~",
              name.c_str(), table->columns.load(), table->keyColumns, table->partitionColumns);
    const TbTreeFigures found = tbVerifyTree(out, *table);
    dbCloseObject(*table);
    outPrintf(out, "%llu entries in %llu pages under %llu inner pages found for object %s", number(found.rows),
              number(found.pages.size() - found.innerNodes), number(found.innerNodes), name.c_str());
    if (found.faults) outPrintf(out, " - faults: %d", found.faults);
    outPrintf(out, ".~");
    return found.faults ? tableBad : tableSound;
}

void dbShowTreeStats(OutStreamDesc* out, const std::string& name)
{
    const std::shared_ptr<DbObjDesc> table = openTable(out, name);
    if (!table) return;
    const TbTreeFigures found = tbVerifyTree(out, *table);
    dbCloseObject(*table);
    outPrintf(out, "~Tree of %s: Levels=%d, Leaves=%llu, EmptyLeaves=%llu, InnerNodes=%llu, Rows=%llu~~", name.c_str(),
              found.levels, number(found.pages.size() - found.innerNodes), number(found.emptyLeaves),
              number(found.innerNodes), number(found.rows));
    const auto show = [out](const char* title, const Statistics& statistics) {
        outPrintf(out, "  %s:~    ", title);
        outShowStats(out, statistics);
    };
    show("Rows of a leaf", found.recordsOfLeaf);
    show("Filled part of a leaf", found.leafFill);
    show("Length of a row (bytes)", found.rowLength);
    show("Length of a key (bytes)", found.keyLength);
    if (found.innerNodes == 0) return;
    show("Records of an inner node", found.recordsOfInner);
    show("Filled part of an inner node", found.innerFill);
}

void dbShowObjectDirectory(OutStreamDesc* out)
{
    const std::vector<ObjectFigures> objects = sortedObjects();
    outPrintf(out, "~Defined Database Object Names (Home Address):~~");
    const char* separator = "";
    for (const ObjectFigures& object : objects) {
        outPrintf(out, "%s%s(%u)", separator, object.name.c_str(), object.home);
        separator = ", ";
    }
    outPrintf(out, "~~Number of defined objects: %zu.~~", objects.size());
}

void dbShowObjects(OutStreamDesc* out, bool onlyOpen, bool isBrief)
{
    if (onlyOpen) outPrintf(out, "Open Objects:~~");
    for (const ObjectFigures& object : sortedObjects()) {
        if (onlyOpen && object.opens == 0) continue;
        outPrintf(out, "Type=%.2X, Name ->%s<-, homeAddr=%u, opens=%d", object.kind, object.name.c_str(), object.home,
                  object.opens);
        if (!isBrief && object.columns)
            outPrintf(out, ", Columns=%u, KeyCols=%u, PartCols=%u", object.columns, object.keyColumns,
                      object.partitionColumns);
        if (object.isCreated) outPrintf(out, ", Creating Tid=%s", tmFormatTsn(object.changedBy).c_str());
        if (object.isDestroyed) outPrintf(out, ", Destroying Tid=%s", tmFormatTsn(object.changedBy).c_str());
        outPrintf(out, "~");
    }
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

namespace
{
struct PageCopy {
    alignas(8) std::byte bytes[lvmPageSize];
    std::uint8_t type() const { return dbPageType(bytes); }
};
} // namespace

static bool isKnownType(std::uint8_t type)
{
    return type <= pageIchp || (type >= pageLeaf && type <= pageRoot) || type == pageBitVector;
}

// Copies a page from the pool or the volumes, without filling the pool.
static bool copyPage(OutStreamDesc* out, PageAddr address, PageCopy& copy)
{
    if (address >= DBV->capacity) {
        outPrintf(out, "Invalid page address %u.~", address);
        return false;
    }
    if (bufIsInPool(address)) {
        if (const BufPage page = bufTryLatchPage(address)) {
            std::memcpy(copy.bytes, page.data(), sizeof copy.bytes);
            return true;
        }
    }
    for (const LvmImage& image : lvmReadImages(lvDb, address)) {
        std::memcpy(copy.bytes, image.bytes, sizeof copy.bytes);
        if (image.isGood || isBlank(image, 0)) return true;
    }
    outPrintf(out, "Page %u has no good copy on any volume.~", address);
    return false;
}

static void showType(OutStreamDesc* out, PageAddr address, const PageCopy& page)
{
    if (page.type() == pageFree)
        outPrintf(out, "Page %u is unused.~", address);
    else if (!isKnownType(page.type()))
        outPrintf(out, "Unknown page type '%.2X' in page %u.~", page.type(), address);
}

void dbShowPage(OutStreamDesc* out, PageAddr address)
{
    PageCopy page;
    if (!copyPage(out, address, page)) return;
    switch (page.type()) {
    case pageSpaceMap:
        return dbShowSmp(out, address);
    case pageIchp:
        return icShowHeaderPage(out);
    case pageLeaf:
    case pageInner:
    case pageRoot:
        return tbDisplayNode(out, address);
    case pageBitVector:
        return bvShowPage(out, address);
    default:
        return showType(out, address, page);
    }
}

void dbShowBitVector(OutStreamDesc* out, const std::string& name, PageAddr address)
{
    PageCopy page;
    if (!copyPage(out, address, page)) return;
    if (page.type() == pageBitVector && dbObjName(page.bytes) == name) return bvShowPage(out, address);
    outPrintf(out, "Page %u is not part of bit vector %s.~", address, name.c_str());
}

void dbDumpPage(OutStreamDesc* out, PageAddr address)
{
    PageCopy page;
    if (!copyPage(out, address, page)) return;
    showType(out, address, page);
    outMemDump(out, page.bytes);
}

void dbShowPageLsn(OutStreamDesc* out, PageAddr address)
{
    PageCopy page;
    if (copyPage(out, address, page))
        outPrintf(out, "Page=%u, Lsn=%s~", address, logLsnToString(dbPageLsn(page.bytes)).c_str());
}

void dbShowAllPageLsns(OutStreamDesc* out, bool quiet)
{
    for (PageAddr first = 0; first < DBV->capacity; first += dbSmpPages) {
        PageCopy map, page;
        if (!copyPage(out, first, map)) continue;
        for (int bit = 0; bit < static_cast<int>(dbSmpPages); bit++) {
            const PageAddr address = first + static_cast<PageAddr>(bit);
            if (!DbSmp(map.bytes).isAllocated(bit) || !copyPage(out, address, page) || quiet) continue;
            outPrintf(out, "Page=%u, Lsn=%s~", address, logLsnToString(dbPageLsn(page.bytes)).c_str());
        }
    }
}

// ---- Space maps ----------------------------------------------------------------------------------------------------

static bool copySmp(OutStreamDesc* out, PageAddr address, PageCopy& page)
{
    if (!copyPage(out, address, page)) return false;
    if (page.type() == pageSpaceMap) return true;
    outPrintf(out, "Page %u is not a space map page.~", address);
    return false;
}

static void showNextSmp(OutStreamDesc* out, PageAddr address)
{
    if (address + dbSmpPages < DBV->capacity)
        outPrintf(out, "~-> Next SMP is at page address %u.~", address + dbSmpPages);
}

void dbShowSmp(OutStreamDesc* out, PageAddr address)
{
    PageCopy page;
    if (!copySmp(out, address, page)) return;
    const DbSmp map(page.bytes);
    outPrintf(out, "pageLsn:      %s~", logLsnToString(dbPageLsn(page.bytes)).c_str());
    outPrintf(out, "dataPageInfo: objType=%.2X~              pageType=%.2X~              objName=%s~",
              dbObjType(page.bytes), page.type(), std::string(dbObjName(page.bytes)).c_str());
    outPrintf(out, "smpInfo:      smpNum=%u~              zeroBits=%d~              lowZero=%d~", map.group(),
              map.zeroBits(), map.lowZero());
    showNextSmp(out, address);
}

void dbShowSmpBit(OutStreamDesc* out, PageAddr address, int bit)
{
    PageCopy page;
    if (!copySmp(out, address, page)) return;
    if (bit < 0 || bit >= static_cast<int>(dbSmpPages)) {
        outPrintf(out, "Bit offset %d is invalid.~", bit);
        return;
    }
    const DbSmp map(page.bytes);
    outPrintf(out, "~Smp %u bit %d status: Alloc=%s, Ic=%s.~", address, bit, map.isAllocated(bit) ? "On" : "Off",
              map.isChanged(bit) ? "On" : "Off");
    showNextSmp(out, address);
}

// ---- Repair --------------------------------------------------------------------------------------------------------

static std::string word(PageWord bytes) { return hexDump(bytes, dumpHex); }

static bool changeWord(DbTxnDesc& txn, PageAddr address, const PageCopy& copy, std::uint32_t offset, PageWord expected,
                       PageWord value)
{
    const DbWork work(txn);
    const bool isLost = !bufTryLatchPage(address); // its rows are damaged, but its bytes can be repaired
    BufPage page = bufLatchPage(address, isLost ? BufMode::fresh : BufMode::exclusive);
    if (isLost) std::memcpy(page.data() + dbLoggedFrom, copy.bytes + dbLoggedFrom, dbLoggedSize);
    std::byte* const at = page.data() + offset;
    if (!std::equal(expected.begin(), expected.end(), at)) return false;
    std::copy(value.begin(), value.end(), at);
    const std::span<const std::byte> image[] = {{page.data() + dbLoggedFrom, dbLoggedSize}};
    dbLogChange(txn, page, {actInitPage, 0, false}, image);
    return true;
}

int dbPatchPage(OutStreamDesc* out, PageAddr address, std::uint32_t offset, PageWord expected, PageWord value)
{
    if (offset < dbLoggedFrom || offset + expected.size() > dbLoggedTo) {
        outPrintf(out, "Offset %.3X cannot be changed: only %.3zX to %.3zX can.~", offset, dbLoggedFrom,
                  dbLoggedTo - expected.size());
        return -1;
    }
    PageCopy page;
    if (!copyPage(out, address, page)) return -1;
    showType(out, address, page);
    if (page.type() == pageFree || !isKnownType(page.type())) return -1;

    TmTxn txn(HERE);
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant || !dbLogRoom(*participant, 2 * lvmPageSize)) {
        outPrintf(out, "Page %u cannot be changed: there is no room in the recovery log.~", address);
        return -1;
    }
    const PageWord found(page.bytes + offset, 4);
    if (!std::equal(expected.begin(), expected.end(), found.begin()) ||
        !changeWord(*participant, address, page, offset, expected, value)) {
        outPrintf(out, "Node %u Offset %.3X current value (%s) does not match value specified (%s)~", address, offset,
                  word(found).c_str(), word(expected).c_str());
        return -1;
    }
    (void)txn.end(); // the page stays changed, whatever the result
    bufFullFlush();
    outPrintf(out, "(Node %u, Offset %.3X): value (%s) changed to (%s)~", address, offset, word(expected).c_str(),
              word(value).c_str());
    return 0;
}

DbRecordRc tbGetRecordInfo(PageAddr address, std::uint32_t record, std::string& table, TbRow& row)
{
    const PagePointer page = address < DBV->capacity ? dbCopyPage(address) : nullptr;
    if (!page || dbObjType(page.get()) != objTable) return recordNoLeaf;
    const TbNode leaf(page.get());
    if (leaf.fault() || !leaf.isLeaf() || leaf.isTemporary() || dbObjName(page.get()) == directoryName)
        return recordNoLeaf;
    if (record >= static_cast<std::uint32_t>(leaf.numRecs())) return recordNoSuch;
    const int index = static_cast<int>(record);
    std::vector<std::byte> encoded = leaf.fullKey(index);
    const TbBytes data = leaf.record(index).data;
    encoded.insert(encoded.end(), data.begin(), data.end());
    table = dbObjName(page.get());
    row.columns.assign(leaf.numCols(), {});
    row.texts.resize(tbMaxRecord);
    return tbDecodeCols(encoded, row.columns, row.texts) < 0 ? recordNoSuch : recordFound;
}

/*
 * Writes the tables and bit vectors of the database to a dump, page by page or by key.
 * writePages() goes through the groups of the space maps and gives their pages in use to put();
 * writeByKey() reads the object directory and then follows the tree or the chain of pages of each
 * wanted object. Both read through DlPages, which prefers the content kept by a snapshot. A bad
 * page is reported and counted, and the dump goes on; a visitor or writer that returns false ends
 * it.
 */
#include "db/dldump.h"

#include "db/db_private.h"
#include "db/dbsmp.h"
#include "db/dbsnapshot.h"
#include "db/tbcol.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"

static constexpr const char* directoryName = "$Object_Directory$";
static constexpr int anyLevel = -1;

// ---- Pages ---------------------------------------------------------------------------------------------------------

DlPages::DlPages(const char* command, DbSnapshot* moment)
    : capacity(lvmGetAllocatedPages(lvDb)), command(command), node(pkNewPage()), moment(moment),
      batch(HERE, lvmMaxBatch * lvmPageSize)
{
}

bool DlPages::wasKept(PageAddr page, std::byte* buffer) { return moment && moment->fetch(page, buffer); }

bool DlPages::read(PageAddr page, std::byte* buffer)
{
    // The volume must be read before the snapshot is asked. A page written in between has been
    // kept by then and is found; in the opposite order its new content would go unnoticed. A
    // failed read does no harm if the old content was kept.
    const bool isRead = lvmReadPage(lvDb, page, buffer) == lvmOk;
    return wasKept(page, buffer) || isRead;
}

void DlPages::skip(PageAddr page)
{
    outMsgf(DL_PAGE_SKIPPED, command, page);
    badPages++;
}

// Reads many pages at once. A page that could not be read is tried again alone.
bool DlPages::visitEach(std::span<const PageAddr> pages, const Visit& visit)
{
    while (!pages.empty()) {
        std::vector<LvmPage> wanted;
        for (const PageAddr page : pages.first(std::min(pages.size(), lvmMaxBatch)))
            wanted.push_back({page, batch.data() + wanted.size() * lvmPageSize});
        pages = pages.subspan(wanted.size());
        lvmReadAhead(lvDb, wanted);
        for (std::size_t i = 0; i < wanted.size(); i++) {
            const PageAddr address = wanted[i].page;
            std::byte* const page = batch.data() + i * lvmPageSize;
            // The snapshot comes first even after a good read, since the volume may hold newer
            // content. A null buffer marks a page that the joint read did not get, and only such a
            // page is read again.
            if (wasKept(address, page) || wanted[i].buffer || read(address, page)) {
                pagesRead++;
                if (!visit(address, page)) return false;
            } else if (areBlankLost || !dbWasNeverWritten(address)) {
                // A page that was never written holds nothing to lose, so it is reported only if
                // areBlankLost is set.
                skip(address);
            }
        }
    }
    return true;
}

// The group's pages in use; all its pages when the map is lost.
std::vector<PageAddr> DlPages::pagesInUse(PageAddr first)
{
    const DbSmp map(node.get());
    // The group number guards against a map that belongs elsewhere: the page at 3 * dbSmpPages
    // must say group 3.
    const bool isMap =
        read(first, node.get()) && dbPageType(node.get()) == pageSpaceMap && map.group() == first / dbSmpPages;
    if (!isMap) skip(first);
    std::vector<PageAddr> pages;
    // Bit 0 is the map page itself. With a lost map each page of the group is tried, so that no
    // rows are missed.
    for (int bit = 1; bit < static_cast<int>(dbSmpPages); bit++)
        if (!isMap || map.isAllocated(bit)) pages.push_back(first + static_cast<PageAddr>(bit));
    return pages;
}

bool DlPages::visitGroup(PageAddr map, const Visit& visit) { return visitEach(pagesInUse(map), visit); }

// ---- Writing pages -------------------------------------------------------------------------------------------------

DlDump::DlDump(IcOutput& output, const char* command, bool isUpToDate, std::string table, DbSnapshot* moment)
    : DlPages(command, moment), writer(output, isUpToDate), table(std::move(table)), told(clockMonotonicNs())
{
}

void DlDump::skip(PageAddr page)
{
    DlPages::skip(page);
    writer.noteMissing();
}

void DlDump::tellProgress()
{
    static constexpr std::uint64_t quietNs = 30'000'000'000;
    // At most one message in 30 seconds, however many pages pass.
    if (clockMonotonicNs() - told < quietNs) return;
    told = clockMonotonicNs();
    outMsgf(DL_ROWS_DUMPED, command, writer.counts.rows);
}

void dlReportDumpCounts(const DlDump& dump)
{
    const DlWriter& written = dump.written();
    outMsgf(DL_PAGES_READ, dump.pagesRead);
    outMsgf(DL_BV_READ, written.counts.bitPages);
    if (dump.badPages > 0) outMsgf(DL_BADPAGES_READ, dump.badPages);
    outMsgf(DL_ENTRIES_READ, written.counts.rows);
    outMsgf(DL_BYTES_COPIED, std::to_string(written.bytes));
}

static bool isVectorPage(const std::byte* page)
{
    return dbObjType(page) == objBitVector && dbPageType(page) == pageBitVector && !dbObjName(page).empty();
}

// True means go on, also for pages that are passed over or bad; false comes only from the writer.
bool DlDump::put(PageAddr address, std::byte* page)
{
    tellProgress();
    if (isVectorPage(page)) return !isWanted(dbObjName(page)) || writer.putBits(page);
    // A small table may consist of its root alone, so roots are let through here and isLeaf()
    // below sorts out the inner ones.
    const bool mayHaveRows = dbPageType(page) == pageLeaf || dbPageType(page) == pageRoot;
    if (dbObjType(page) != objTable || !mayHaveRows) return true;
    const TbNode leaf(page);
    if (leaf.fault() || dbObjName(page).empty()) {
        skip(address);
        return true;
    }
    const bool hasRows = leaf.isLeaf() && !leaf.isTemporary() && dbObjName(page) != directoryName;
    return !hasRows || !isWanted(dbObjName(page)) || writer.putRows(leaf);
}

// ---- Page by page --------------------------------------------------------------------------------------------------

bool DlDump::writePages()
{
    if (!writer.putHeader()) return false;
    for (PageAddr first = 0; first < capacity; first += dbSmpPages)
        if (!visitGroup(first, [this](PageAddr address, std::byte* page) { return put(address, page); })) return false;
    return writer.putEnd();
}

// ---- By key --------------------------------------------------------------------------------------------------------

bool DlDump::readNode(PageAddr page, int level)
{
    // Page numbers come from other pages, which may be damaged, so the range is tested before the
    // read.
    if (page < capacity && read(page, node.get())) {
        const TbNode read(node.get());
        const bool isSound = !read.fault() && (level == anyLevel || read.level() == level);
        // An inner node without entries is refused because visitLeaves() goes down through
        // child(0).
        if (isSound && (read.isLeaf() || read.numRecs() > 0)) {
            pagesRead++;
            return true;
        }
    }
    skip(page);
    return false;
}

// Visits the leaves by the entries in the level above them, so that a bad leaf does not hide the following ones.
bool DlDump::visitLeaves(PageAddr root, const Visit& visit)
{
    // This is a view of the buffer in node, so after each readNode() it shows the node just read.
    const TbNode parent(node.get());
    if (!readNode(root, anyLevel)) return true;
    if (parent.isLeaf()) return visit(root, node.get());
    while (parent.level() > 1)
        if (!readNode(parent.child(0), parent.level() - 1)) return true;
    std::vector<PageAddr> leaves;
    // Walks the level above the leaves from left to right. The children are copied out before the
    // next node overwrites the buffer, and the count ends the walk if damaged links form a ring.
    for (std::uint32_t parents = 1;; parents++) {
        for (int i = 0; i < parent.numRecs(); i++) leaves.push_back(parent.child(i));
        const PageAddr next = parent.rightSib();
        if (next == dbNullPage || parents == capacity || !readNode(next, 1)) break;
    }
    return visitEach(leaves, visit);
}

bool DlDump::putVector(PageAddr first, const std::string& name)
{
    PageAddr at = first;
    for (std::uint32_t pages = 0; at != dbNullPage && pages < capacity; pages++) {
        std::byte* const page = node.get();
        const bool isRead = at < capacity && read(at, page);
        if (!isRead || !isVectorPage(page) || dbObjName(page) != name) {
            // The link to the next page is lost with this one, so the rest of the vector is given
            // up and the dump goes on with the next object.
            skip(at);
            return true;
        }
        if (!writer.putBits(page)) return false;
        pagesRead++;
        // The number of the next page of the vector; the count in the loop stops a chain that
        // leads back to itself.
        at = le32(page + 40);
    }
    return true;
}

namespace
{
struct Object {
    std::string name;
    std::uint64_t kind;
    PageAddr home;
};
} // namespace

static bool readObjects(const TbNode& leaf, std::vector<Object>& objects)
{
    for (int i = 0; i < leaf.numRecs(); i++) {
        // A row is decoded from its key and its data joined together: name, kind and first page of
        // an object. On false, the objects of earlier rows stay in the list.
        std::vector<std::byte> row = leaf.fullKey(i);
        const TbBytes data = leaf.record(i).data;
        row.insert(row.end(), data.begin(), data.end());
        TbColValue columns[3];
        char texts[100];
        if (tbDecodeCols(row, columns, texts) < 0) return false;
        objects.push_back(
            {std::string(columns[0].text()), columns[1].number(), static_cast<PageAddr>(columns[2].number())});
    }
    return true;
}

bool DlDump::writeByKey()
{
    // The whole directory is gathered before any object is written, because visiting an object
    // reuses the buffers from which the directory's leaves are read.
    std::vector<Object> objects;
    const auto collect = [&](PageAddr address, std::byte* page) {
        const TbNode leaf(page);
        if (leaf.fault() || !readObjects(leaf, objects)) skip(address);
        return true;
    };
    if (!writer.putHeader() || !visitLeaves(dbDirectoryRoot, collect)) return false;
    for (const Object& object : objects) {
        if (!isWanted(object.name)) continue;
        const auto putOwn = [&](PageAddr address, std::byte* page) {
            // A damaged entry may lead to a page of another object. Its rows must not be written
            // here, as they would appear under the wrong table or twice.
            if (dbObjType(page) == objTable && dbObjName(page) == object.name) return put(address, page);
            skip(address);
            return true;
        };
        const bool isWritten =
            object.kind == objBitVector ? putVector(object.home, object.name) : visitLeaves(object.home, putOwn);
        if (!isWritten) return false;
    }
    return writer.putEnd();
}

// Checks b-trees and the whole database, and displays nodes.
#include "db/dbsmp.h"
#include "db/tbcol.h"
#include "db/tbsplit.h"
#include "db/tbtree.h"
#include "output/stream.h"

using Bytes = std::vector<std::byte>;

namespace
{
// Walks a tree depth first, and collects faults, figures and page addresses. It refers to the
// caller's table and figures, which must outlive it.
class Check
{
public:
    Check(const DbObjDesc& table, TbTreeFigures& figures) : table(table), figures(figures) {}

    // The neighbours as the node itself names them; the parent compares them with its own order of
    // children.
    struct Links {
        PageAddr left = dbNullPage, right = dbNullPage;
    };
    // Checks a node and all nodes below it. Keys must be above `above` and at most `upTo`; an empty bound is no limit.
    Links subtree(PageAddr address, int level, const Bytes& above, const Bytes& upTo);

    struct Fault {
        PageAddr page;
        const char* what;
    };
    std::vector<Fault> faults; // written when no latch is held

private:
    // Output has to wait, because subtree() holds the latches of all nodes from the root down to
    // the faulty one.
    void tell(PageAddr page, const char* what)
    {
        figures.faults++;
        faults.push_back({page, what});
    }
    int compare(TbBytes a, TbBytes b) const { return tbCompareKeys(a, b, table.keyColumns); }
    void count(const TbNode& node);
    bool isInOrder(const TbNode& node, PageAddr address, const Bytes& above, const Bytes& upTo);

    const DbObjDesc& table;
    TbTreeFigures& figures;
};
} // namespace

void Check::count(const TbNode& node)
{
    // The share of the area that is not free: with a quarter free, the sample is 0.75.
    const double fill = double(tbNodeArea - node.freeSpace()) / tbNodeArea;
    statAddSample(node.numRecs(), node.isLeaf() ? figures.recordsOfLeaf : figures.recordsOfInner);
    statAddSample(fill, node.isLeaf() ? figures.leafFill : figures.innerFill);
    if (!node.isLeaf()) {
        figures.innerNodes++;
        return;
    }
    figures.rows += static_cast<std::uint64_t>(node.numRecs());
    figures.emptyLeaves += node.numRecs() == 0;
    for (int i = 0; i < node.numRecs(); i++) {
        const TbRecord record = node.record(i);
        statAddSample(double(record.key.size() + record.data.size()), figures.rowLength);
        statAddSample(double(record.key.size()), figures.keyLength);
    }
}

// Tells only the first fault. False keeps subtree() from descending, since the bounds of the
// children come from these keys.
bool Check::isInOrder(const TbNode& node, PageAddr address, const Bytes& above, const Bytes& upTo)
{
    if (node.numRecs() == 0) return true;
    for (int i = 1; i < node.numRecs(); i++) {
        // Equal keys are a fault too, as each key must be greater than the one before.
        if (compare(node.fullKey(i - 1), node.fullKey(i)) < 0) continue;
        tell(address, "has a record out of order");
        return false;
    }
    // The order is proved by now, so the first key stands for all at the lower bound, and the last
    // key at the upper one.
    if (!above.empty() && compare(node.fullKey(0), above) <= 0) {
        tell(address, "failed lower bound test");
        return false;
    }
    if (!upTo.empty() && compare(node.fullKey(node.numRecs() - 1), upTo) > 0) {
        tell(address, "failed upper bound test");
        return false;
    }
    return true;
}

Check::Links Check::subtree(PageAddr address, int level, const Bytes& above, const Bytes& upTo)
{
    const BufPage page = bufTryLatchPage(address);
    // Noted before the page is tested, so that an unreadable page still counts as used by this
    // table.
    figures.pages.push_back(address);
    if (!page) {
        tell(address, "cannot be read");
        return {};
    }
    const TbNode node(page.data());
    const Links links{node.leftSib(), node.rightSib()};
    // The records of such a node are not evaluated, but its neighbours are still returned for the
    // parent's comparison.
    if (const char* const fault = node.fault()) {
        tell(address, fault);
        return links;
    }
    if (dbObjName(page.data()) != table.name) tell(address, "is part of another table");
    // The root is checked with level -1, which accepts any level; below it, each level must be one
    // less than the parent's.
    if (level >= 0 && node.level() != level) tell(address, "has a wrong level");
    count(node);
    if (!isInOrder(node, address, above, upTo) || node.isLeaf()) return links;

    Bytes before = above;
    PageAddr left = dbNullPage, expected = dbNullPage;
    for (int i = 0; i < node.numRecs(); i++) {
        const Bytes key = node.fullKey(i);
        // A record's key is the highest one allowed in its child, and the previous record's key is
        // the excluded lower bound. With keys 10 and 20, the second child may hold 20 but not 10.
        // The first child inherits the node's own lower bound.
        const Links child = subtree(node.child(i), node.level() - 1, before, key);
        // Neighbours are compared within one parent only. For children 5 and 8, page 5 must name 8
        // on its right, and page 8 must name 5 on its left. An unreadable child returns null
        // links, so it and its successor can be told here as well.
        if (i > 0 && (child.left != left || expected != node.child(i))) tell(node.child(i), "has wrong neighbours");
        left = node.child(i);
        expected = child.right;
        before = key;
    }
    return links;
}

TbTreeFigures tbVerifyTree(OutStreamDesc* out, DbObjDesc& table)
{
    TbTreeFigures figures;
    Check check(table, figures);
    {
        const LatchedShared latch(table.latch);
        try {
            dbReadCounts(table);
            // The temporary latch ends with this statement, before subtree() latches the root
            // again. A root that is a leaf has level 0, which gives one level.
            figures.levels = TbNode(bufLatchPage(table.home, BufMode::shared).data()).level() + 1;
        } catch (const DbPageLost&) { // reported with the root
        }
        check.subtree(table.home, -1, {}, {});
    }
    // Runs after the block above has released the table's latch.
    for (const auto& [page, what] : check.faults)
        outPrintf(out, "Verify tree %s - Page %u %s.~", table.name.c_str(), page, what);
    return figures;
}

// ---- The whole database --------------------------------------------------------------------------------------------

static BufPage latchToCheck(OutStreamDesc* out, PageAddr address, int& faults)
{
    // The caller must test the result: an unreadable page is already reported and counted, but
    // comes back empty.
    BufPage page = bufTryLatchPage(address);
    if (!page) {
        outPrintf(out, "Page %u cannot be read.~", address);
        faults++;
    }
    return page;
}

static std::vector<PageAddr> pagesOfBitVector(OutStreamDesc* out, PageAddr home, int& faults)
{
    std::vector<PageAddr> pages;
    // The limit ends a chain that runs in a circle. Two pages that name each other fill the list
    // with 16,000 entries, of which dbUsedPages() reports 15,998 as used twice.
    for (PageAddr address = home; address != dbNullPage && pages.size() < 16'000;) {
        pages.push_back(address);
        const BufPage page = latchToCheck(out, address, faults);
        if (!page) break;
        // Each page holds the address of the next one at byte 40. It is copied out before the
        // latch ends with this pass.
        address = le32(page.data() + 40);
    }
    return pages;
}

std::vector<bool> dbTakenPages(OutStreamDesc* out, int& faults)
{
    // Pages start as taken, so those of an unreadable map are not reported as used but free. They
    // can count as lost instead.
    std::vector<bool> taken(DBV->capacity, true);
    for (PageAddr first = 0; first < taken.size(); first += dbSmpPages) {
        const BufPage page = latchToCheck(out, first, faults);
        if (!page) continue;
        for (std::uint32_t bit = 0; bit < dbSmpPages; bit++)
            taken[first + bit] = DbSmp(page.data()).isAllocated(static_cast<int>(bit));
    }
    return taken;
}

static std::vector<PageAddr> pagesOf(OutStreamDesc* out, DbObjDesc& object, int& faults)
{
    if (object.kind != objTable) return pagesOfBitVector(out, object.home, faults);
    TbTreeFigures figures = tbVerifyTree(out, object);
    faults += figures.faults;
    // A member is not moved by a plain return; without std::move the list would be copied.
    return std::move(figures.pages);
}

std::vector<bool> dbUsedPages(OutStreamDesc* out, int& faults)
{
    std::vector<bool> used(DBV->capacity);
    // Marks a page for one owner. A second mark means that two objects share the page, or that one
    // object reaches it twice.
    const auto use = [&](PageAddr page) {
        if (page < used.size() && !used[page]) {
            used[page] = true;
            return;
        }
        outPrintf(out, "Page %u is used twice, or does not exist.~", page);
        faults++;
    };
    use(dbIchpPage);
    // The space maps lie at multiples of dbSmpPages, beginning with page 0, and belong to no
    // object.
    for (PageAddr page = 0; page < used.size(); page += dbSmpPages) use(page);
    std::vector<std::string> names{"$Object_Directory$"};
    // Only collects names; the objects are opened after the enumeration has ended.
    dbForEachObject([&](const DbObjDesc& object) { names.push_back(object.name); });
    for (const std::string& name : names) {
        const std::shared_ptr<DbObjDesc> object = dbOpenObject({}, name);
        // Pages of an object that cannot be opened stay unmarked, so dbVerify() counts them as
        // lost if they are taken.
        if (!object) continue;
        for (const PageAddr page : pagesOf(out, *object, faults)) use(page);
        dbCloseObject(*object);
    }
    return used;
}

int dbVerify(OutStreamDesc* out)
{
    int faults = 0;
    const std::vector<bool> used = dbUsedPages(out, faults), taken = dbTakenPages(out, faults);
    std::size_t lost = 0;
    for (PageAddr page = 0; page < used.size(); page++) {
        // Lost pages are only counted here, and together make one fault: three lost pages and two
        // that are used but free add 3 to the result.
        lost += taken[page] && !used[page];
        if (taken[page] || !used[page]) continue;
        outPrintf(out, "Page %u is used but free.~", page);
        faults++;
    }
    if (lost > 0) outPrintf(out, "%zu pages are taken but belong to nothing.~", lost);
    return faults + (lost > 0);
}

// ---- One node ------------------------------------------------------------------------------------------------------

void tbDisplayNode(OutStreamDesc* out, PageAddr address)
{
    // Works on a copy, so no latch is held during the output.
    const PagePointer page = dbCopyPage(address);
    if (!page) return outPrintf(out, "Page %u cannot be read.~", address);
    const TbNode node(page.get());
    const auto type = dbPageType(page.get());
    // The comparison relies on the page types of tree nodes being consecutive. fault() must be
    // asked before the fields below are shown.
    if (type < pageLeaf || type > pageRoot || node.fault()) {
        outPrintf(out, "Page %u doesn't appear to be a B-tree node.~", address);
        return;
    }
    const std::string name(dbObjName(page.get()));
    outPrintf(out, "B-Tree %s node: PageAddr=%u, Lsn=%s, ObjName=%s~",
              type == pageLeaf    ? "LEAF"
              : type == pageInner ? "NONLEAF"
                                  : "ROOT",
              address, logLsnToString(dbPageLsn(page.get())).c_str(), name.c_str());
    outPrintf(out, "LeftSib=%d, RightSib=%d~", static_cast<int>(node.leftSib()), static_cast<int>(node.rightSib()));
    outPrintf(out, "NumRecs=%d, Free=%zu, PartKeyLen=%zu~", node.numRecs(), node.freeSpace(),
              node.partitionKey().size());
    outPrintf(out, "Level=%u, NumCols=%u, KeyCols=%u, PartCols=%u~", node.level(), node.numCols(), node.keyCols(),
              node.partCols());
    outPrintf(out, "Capacity=%zu, Occupancy=%zu, LowOccupancy=%zu~", node.capacity(), node.usedSpace(),
              node.capacity() / 3);
    if (!node.partitionKey().empty())
        outPrintf(out, "Partition Key ->%s<-~", tbFormatKey(node.partitionKey(), dumpCharacters).c_str());
}

// Allocation of pages. The first page of each group of 1024 has a bit for every page of the group.
#include <cstdio>
#include <map>

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbsmp.h"
#include "db/tbsplit.h"
#include "kernel/check.h"
#include "kernel/pkmem.h"
#include "kernel/strings.h"
#include "messages/db.h"
#include "output/outmsg.h"

// Takes and frees database pages, and keeps counts in memory that match the logged bit maps on
// disk. An allocation first takes a page from a group's count under the space mutex, then latches
// that group's map and sets a bit. A deallocation clears the page at once but only lists it in the
// transaction; its bit is cleared later, so a rollback can still restore it. Redo and undo go
// through the same maps and counts. Temporary tables borrow whole slots from empty groups at the
// end without changing the maps. Opening must fill the counts before anything else runs.
static constexpr std::uint32_t pagesOfReserve = 16, neverReserved = 256;
// A group has 1024 / 16 = 64 slots, so one 64-bit word has a bit for each.
static constexpr std::uint32_t slotPages = 16;
static constexpr int neverWarnedOf = 78; // percent; warnings begin 2 percent above

namespace
{
// The counts for all groups, guarded by the mutex except for forRows. A count may already be lower
// than its map's clear bits, because promisePage counts a page before dbAllocPage sets the bit.
struct Space {
    PkMutex mutex{"database space", LockRank::dbSpace};
    std::vector<std::uint16_t> free;
    std::uint32_t firstFree = 0; // no group before this one has free pages
    std::uint64_t pages = 0;
    // The lowest value of pages since opening or since dbResetMaxUtilization.
    std::uint64_t leastPages = 0;
    std::uint64_t reserved = 0;                       // number of page reserves held by transactions
    std::map<std::uint32_t, std::uint64_t> temporary; // groups of temporary tables, with a bit for each used slot
    std::uint32_t tempSlotsUsed = 0;
    int warnedPercent = 0;
    std::atomic<std::uint64_t> forRows{0}; // free pages outside the groups of temporary tables; needs no mutex

    // Must run after each change of pages or of the set of temporary groups. It deducts 1024 for a
    // temporary group, although such a group has only 1023 free pages, so the figure errs on the
    // low side.
    void publish()
    {
        const std::uint64_t kept = temporary.size() * dbSmpPages;
        forRows = pages > kept ? pages - kept : 0;
    }
    // Whether work without a reservation can take pages.
    bool canSpare(std::uint64_t taken, std::uint64_t forRollbacks, std::uint64_t kept = neverReserved) const
    {
        // Everything is added on one side, since unsigned subtraction could wrap. Taking 16 pages
        // with 3 reserves and 1 temporary group needs 16 + 48 + 1024 + 256 = 1344 free pages, plus
        // those for rollbacks.
        return pages >= taken + reserved * pagesOfReserve + temporary.size() * dbSmpPages + kept + forRollbacks;
    }
    // Whether a transaction that deletes rows may take reserved pages.
    bool canLend(const DbTxnDesc& txn) const
    {
        // Keeps only 128 pages back instead of 256 and leaves out the pages for rollbacks.
        // dbLendPages is asked only if that much is there.
        return canSpare(pagesOfReserve, 0, neverReserved / 2) && dbLendPages(txn, true);
    }
    // The one place where a single group's count changes, so that the sum, the low mark, firstFree
    // and the published figure stay in step. A negative change takes pages.
    void count(std::uint32_t group, int change)
    {
        free[group] = static_cast<std::uint16_t>(free[group] + change);
        pages = static_cast<std::uint64_t>(static_cast<std::int64_t>(pages) + change);
        leastPages = std::min(leastPages, pages);
        if (change > 0) firstFree = std::min(firstFree, group);
        publish();
    }
    std::uint32_t lastUsedGroup() const
    {
        // A group with 1023 free pages has nothing but its map. Group 0 is not tested and is the
        // result if all others are empty, so it never counts as removable.
        for (auto group = static_cast<std::uint32_t>(free.size()); group > 1; group--)
            if (free[group - 1] < dbSmpPages - 1) return group - 1;
        return 0;
    }
};
Space space;
} // namespace

// ---- Maps ----------------------------------------------------------------------------------------------------------

void dbFormatSmp(std::byte* page, std::uint32_t group)
{
    const int taken = group == 0 ? 3 : 1; // the map, and in group 0 the pages at fixed addresses
    std::memset(page, 0, lvmTrailerAt);
    dbSetPageHeader(page, objSpaceMap, pageSpaceMap, "Db_Space_Map_Page");
    DbSmp smp(page);
    smp.setGroup(group);
    // Group 0 begins with 1024 - 3 = 1021 clear bits, any other group with 1023. lastUsedGroup and
    // dbAddGroups rely on the 1023.
    smp.setZeroBits(dbSmpPages - taken);
    smp.setLowZero(taken);
    for (int bit = 0; bit < taken; bit++) smp.setAllocated(bit, true);
}

// Restart record 5 has 36 bytes. At offset 16 it says which maintenance the database needs; 4 stands for an audit.
static constexpr std::size_t wantedAt = 16;
static constexpr std::uint32_t auditWanted = 4;

void dbSetAuditNeeded(bool isNeeded)
{
    std::array<std::byte, 36> record;
    lvmReadRestartRecord(restartServer, record);
    const std::uint32_t before = le32(&record[wantedAt]);
    // Changes only the one bit, so other requests in the field survive: 1 becomes 5, and 5 becomes
    // 1 again. The record is written only if this made a difference.
    putLe32(&record[wantedAt], isNeeded ? before | auditWanted : before & ~auditWanted);
    if (le32(&record[wantedAt]) != before) lvmWriteRestartRecord(restartServer, record);
}

bool dbIsAuditNeeded()
{
    std::array<std::byte, 36> record;
    lvmReadRestartRecord(restartServer, record);
    return (le32(&record[wantedAt]) & auditWanted) != 0;
}

// Replaces a lost map. All pages count as taken, so that none is overwritten.
static void formatTaken(std::byte* page, std::uint32_t group)
{
    dbFormatSmp(page, group);
    DbSmp smp(page);
    // The stored count must agree with the bits, or isSound would reject the map at the next
    // opening.
    smp.setZeroBits(0);
    for (int bit = 0; bit < static_cast<int>(dbSmpPages); bit++) {
        smp.setAllocated(bit, true);
        smp.setChanged(bit, true);
    }
}

// Returns the group's map latched exclusively. If the map was lost, the result is a substitute
// without a clear bit, so a caller that wants a page must be ready to find none.
BufPage dbLatchMap(DbTxnDesc& txn, std::uint32_t group)
{
    try {
        return bufLatchPage(group * dbSmpPages, BufMode::exclusive);
    } catch (const DbPageLost&) {
        dbSetAuditNeeded(true);
        outMsgf(DB_SMP_AUDIT_NEEDED);
    }
    BufPage map = bufLatchPage(group * dbSmpPages, BufMode::fresh);
    formatTaken(map.data(), group);
    DBV->changedPages += dbSmpPages; // an upper limit
    dbLogMap(txn, map);
    return map;
}

// Logs the whole map and then sets the group's count to what the map says. If 299 pages were
// counted and the new map is full, the change is 0 - 299. This also cancels pages promised but not
// yet taken.
void dbLogMap(DbTxnDesc& txn, BufPage& map)
{
    const std::span<const std::byte> image[] = {{map.data() + dbLoggedFrom, dbLoggedSize}};
    // A rollback must not bring the lost map back, so the record can't be undone.
    dbLogChange(txn, map, {.action = actInitPage, .canUndo = false}, image);
    const std::uint32_t group = map.address() / dbSmpPages;
    // The mutex is taken while the map is latched. promisePage releases it before a map is
    // latched, which keeps the order of the two the same.
    const Locked lock(space.mutex);
    space.count(group, DbSmp(map.data()).zeroBits() - space.free[group]);
}

static bool isSound(std::byte* page, std::uint32_t group)
{
    const DbSmp smp(page);
    // Counted from the bits themselves, to compare with the count stored in the map.
    const int clear = static_cast<int>(dbSmpPages) - smp.allocatedCount();
    if (dbPageType(page) == pageSpaceMap && smp.group() == group && smp.zeroBits() == clear) return true;
    outDiagf(HERE, "The space map of group %u is damaged: group %u, %d clear bits, %d expected.", group, smp.group(),
             clear, smp.zeroBits());
    return false;
}

// Reads a map, or replaces a lost map. The new map's LSN is later than the lost map's changes in the log.
static bool readMap(const LvmPage& map)
{
    const std::uint32_t group = map.page / dbSmpPages;
    if (lvmReadPage(lvDb, map.page, map.buffer) == lvmOk && isSound(map.buffer, group)) return true;
    std::memset(map.buffer, 0, lvmPageSize);
    formatTaken(map.buffer, group);
    putLe64(map.buffer, logGetHeadLsn() - 1);
    if (lvmWritePage(lvDb, map.page, map.buffer) != lvmOk) return false;
    dbSetAuditNeeded(true);
    return true;
}

static void countMap(std::byte* page) REQUIRES(space.mutex)
{
    const DbSmp map(page);
    DBV->changedPages += map.changedCount();
    // The position in the vector is the group number, so maps must be counted in ascending order
    // without gaps.
    space.free.push_back(static_cast<std::uint16_t>(map.zeroBits()));
    space.pages += space.free.back();
}

// Rebuilds all counts from the maps on disk, reading them in batches. It fails only if a map can
// neither be read soundly nor be replaced.
int dbSpaceMapOpen()
{
    // Only whole groups count; with a capacity of 2560 pages there are 2.
    const std::uint32_t groups = DBV->capacity / dbSmpPages;
    const Locked lock(space.mutex);
    space.free.clear();
    space.temporary.clear();
    space.pages = space.reserved = space.tempSlotsUsed = 0;
    DBV->changedPages = 0;
    std::vector<PagePointer> buffers;
    for (std::size_t i = 0; i < lvmMaxBatch; i++) buffers.push_back(pkNewPage());
    for (std::uint32_t first = 0; first < groups; first += lvmMaxBatch) {
        std::vector<LvmPage> batch;
        for (std::uint32_t group = first; group < std::min<std::uint32_t>(groups, first + lvmMaxBatch); group++)
            batch.push_back({group * dbSmpPages, buffers[group - first].get()});
        const auto isGood = [](const LvmPage& map) { return isSound(map.buffer, map.page / dbSmpPages); };
        const bool areGood = lvmBatchRead(lvDb, batch) == lvmOk && std::all_of(batch.begin(), batch.end(), isGood);
        // After a failed batch or an unsound map, each map is read again by itself, so that only
        // the bad ones are replaced.
        if (!areGood && !std::all_of(batch.begin(), batch.end(), readMap)) return -1;
        for (const LvmPage& page : batch) countMap(page.buffer);
    }
    if (dbIsAuditNeeded()) outMsgf(DB_SMP_AUDIT_NEEDED);
    space.publish();
    space.leastPages = space.pages;
    space.firstFree = 0;
    space.warnedPercent = neverWarnedOf;
    return 0;
}

// Read without the mutex, so the figure may be out of date when the caller uses it.
std::uint64_t dbFreePages() { return space.forRows.load(std::memory_order_relaxed); }

// ---- Reserves ------------------------------------------------------------------------------------------------------

// Makes sure that a rollback finds free pages.
static bool hasPagesFor(DbTxnDesc& txn)
{
    // The mutex is not held while the database is extended, as dbAddGroups takes it.
    while (dbFreePages() < pagesOfReserve)
        if (!dbExtendFor(txn)) return false;
    return true;
}

// Counts a reserve of 16 pages without choosing any. Rollbacks and recovery skip the test against
// other reserves, but may have to extend the database first. Others need spare pages or a loan:
// with 2 reserves present, no temporary groups and nothing kept for rollbacks, that is 16 + 32 +
// 256 = 304 pages.
static bool reserve(DbTxnDesc& txn)
{
    const bool isEntitled = txn.inRollback || dbInRecovery();
    if (isEntitled && !hasPagesFor(txn)) return false;
    const std::uint64_t forRollbacks = isEntitled ? 0 : dbReservedPages();
    const Locked lock(space.mutex);
    if (!isEntitled && !space.canSpare(pagesOfReserve, forRollbacks) && !space.canLend(txn)) return false;
    space.reserved++;
    txn.pageReserves++;
    return true;
}

// Keeps a reference to the transaction, which must outlive the reserve. Callers must look at
// granted, since construction doesn't fail.
DbPageReserve::DbPageReserve(DbTxnDesc& txn) : txn(txn), granted(reserve(txn)) {}

DbPageReserve::~DbPageReserve()
{
    // A refused reserve was never counted, so there is nothing to give back.
    if (!granted) return;
    const Locked lock(space.mutex);
    space.reserved--;
    txn.pageReserves--;
}

// ---- Taking and giving ---------------------------------------------------------------------------------------------

// The percentage to warn of, or 0. There is a warning for each further 2 percent, again if the use has decreased
// meanwhile.
static int useToTell() REQUIRES(space.mutex)
{
    // If use jumps from 78 to 85 percent, the first loop steps through 80 and 82 to 84, and only
    // 84 is told. If it then falls to 79, the second loop goes back to 80, and the next warning
    // comes at 83 percent.
    const std::uint64_t all = DBV->capacity;
    const int used = static_cast<int>((all - space.pages) * 100 / all);
    int toTell = 0;
    while (used > space.warnedPercent + 2) toTell = space.warnedPercent += 2;
    while (space.warnedPercent > neverWarnedOf && used + 2 < space.warnedPercent) space.warnedPercent -= 2;
    return toTell;
}

// Chooses a group with a free page and counts that page as taken.
static bool promisePage(DbTxnDesc& txn, std::uint32_t& group)
{
    int toTell = 0;
    // Whoever holds a reserve passed the test when it was granted, and needs no second one here.
    const bool isEntitled = txn.pageReserves > 0 || txn.inRollback || dbInRecovery();
    const std::uint64_t forRollbacks = isEntitled ? 0 : dbReservedPages();
    {
        const Locked lock(space.mutex);
        if (!isEntitled && !space.canSpare(pagesOfReserve, forRollbacks)) return false;
        for (group = space.firstFree; group < space.free.size(); group++) {
            if (space.free[group] == 0) continue;
            const auto temporary = space.temporary.find(group);
            if (temporary != space.temporary.end() && temporary->second != 0) continue; // temporary tables use it
            // A temporary group without used slots goes back to the rows. For a group that isn't
            // temporary this does nothing.
            space.temporary.erase(group);
            break;
        }
        if (group >= space.free.size()) return false;
        // With temporary groups present, the search may have skipped one that has free pages, so
        // firstFree must not move past it.
        if (space.temporary.empty()) space.firstFree = group;
        // Counting now, before the map is latched, stops others from relying on the same last
        // page.
        space.count(group, -1);
        toTell = useToTell();
    }
    // The message and the checkpoint request wait until the mutex is released.
    if (toTell) {
        outMsgf(DB_FILLING_WARNING, toTell);
        dbRequestCheckpoint(); // after which the space trigger looks
    }
    return true;
}

int dbAllocPage(DbTxnDesc& txn, PageAddr& page)
{
    // promisePage settles the group, and the map under its latch settles the page. The loop goes
    // on when the chosen map turns out to be full; dbLogMap has then corrected the count, so the
    // promised page needn't be given back.
    for (std::uint32_t group; promisePage(txn, group);) {
        BufPage map = dbLatchMap(txn, group);
        DbSmp smp(map.data());
        const int bit = smp.firstClear();
        if (bit < 0) continue; // the map has been replaced since promisePage
        // The change is logged before the bit is set.
        dbLogChange(txn, map, {actAllocPage, static_cast<std::uint32_t>(bit)});
        smp.allocate(bit);
        // Bit 5 of group 2 is page 2 * 1024 + 5 = 2053.
        page = group * dbSmpPages + static_cast<std::uint32_t>(bit);
        return 0;
    }
    return dbNoDbSpace;
}

void dbDeallocPage(DbTxnDesc& txn, BufPage& page)
{
    // The image must be logged before the page is cleared, because undo restores the content from
    // it.
    dbLogPageImage(txn, page, actResetPage);
    std::memset(page.data() + dbLoggedFrom, 0, dbLoggedSize);
    const Locked lock(txn.latch);
    // The page's bit stays set, so nobody else can take the page yet. The number of open
    // savepoints tells later which rollback drops the entry.
    txn.deallocs.push_back({static_cast<int>(txn.savePoints.size()), page.address()});
}

static void countFree(PageAddr page)
{
    const Locked lock(space.mutex);
    space.count(page / dbSmpPages, 1);
}

static bool lastDealloc(DbTxnDesc& txn, int savePoint, PageAddr& page)
{
    const Locked lock(txn.latch);
    // Entries are in ascending order of savepoint, so if the last one is too old, all are. The
    // entry is copied out under the latch and not removed here.
    if (txn.deallocs.empty() || txn.deallocs.back().savePoint < savePoint) return false;
    page = txn.deallocs.back().page;
    return true;
}

// `undone`: the record of the allocation, if this takes it back.
static void freePage(DbTxnDesc& txn, PageAddr page, const DbLogRecord* undone = nullptr)
{
    const std::uint32_t bit = page % dbSmpPages;
    BufPage map = dbLatchMap(txn, page / dbSmpPages);
    // Freeing can't be undone, which is why the action table has no undo function for it.
    dbLogChange(txn, map, {.action = actDeallocPage, .value = bit, .canUndo = false, .undone = undone});
    DbSmp(map.data()).free(static_cast<int>(bit));
    // Counted after the bit is clear, so that a promise made from this count finds a clear bit.
    countFree(page);
}

// Clears the map bits of pages deallocated at this savepoint or a later one, newest first. The
// result tells whether there were any. The transaction's latch is not held while a map is latched.
bool dbFreeDeallocs(DbTxnDesc& txn, int savePoint)
{
    bool any = false;
    for (PageAddr page; lastDealloc(txn, savePoint, page); any = true) freePage(txn, page);
    return any;
}

void dbCommitDeallocs(DbTxnDesc& txn, int savePoint)
{
    const Locked lock(txn.latch);
    // The entries now belong to the savepoint below. For savepoint 2, entries of 2 and 3 become 1,
    // while 0 and 1 stay, so that a later rollback to savepoint 1 still drops them. The list keeps
    // its ascending order.
    for (DbTxnDesc::Dealloc& dealloc : txn.deallocs) dealloc.savePoint = std::min(dealloc.savePoint, savePoint - 1);
}

// Forgets deallocations that are rolled back. Their map bits were not cleared, so the pages still
// belong to their tables.
void dbAbortDeallocs(DbTxnDesc& txn, int savePoint)
{
    const Locked lock(txn.latch);
    while (!txn.deallocs.empty() && txn.deallocs.back().savePoint >= savePoint) txn.deallocs.pop_back();
}

void dbLogDealloc(const DbTxnDesc& txn, PageAddr page, bool isCertain)
{
    // The layout is fixed: type at offset 0, certainty at 2, transaction number from 4, page
    // address at 16. Bytes not set are zero.
    std::byte record[20] = {std::byte{recDealloc}, std::byte{0}, std::byte{isCertain}};
    dbPutTsn(record + 4, txn.tsn);
    putLe32(record + 16, page);
    logWriteRecord(logDb, record);
}

// ---- Redo and undo -------------------------------------------------------------------------------------------------

void dbRedoAlloc(const DbLogRecord& record, std::byte* page)
{
    DbSmp(page).allocate(static_cast<int>(record.value));
    const Locked lock(space.mutex);
    // The count must follow the map here too. It needs the groups that dbSpaceMapOpen has filled
    // in.
    space.count(record.page / dbSmpPages, -1);
}

void dbRedoDealloc(const DbLogRecord& record, std::byte* page)
{
    DbSmp(page).free(static_cast<int>(record.value));
    countFree(record.page);
}

// The record's page is the map, whose address is a multiple of 1024, so adding the bit number
// gives the page: 2048 + 5 = 2053.
void dbUndoAlloc(DbTxnDesc& txn, const DbLogRecord& record) { freePage(txn, record.page + record.value, &record); }

void dbRedoClear(const DbLogRecord&, std::byte* page) { std::memset(page + dbLoggedFrom, 0, dbLoggedSize); }

static void putImage(const DbLogRecord& record, std::byte* page)
{
    KORB_CHECK(record.body.size() <= dbLoggedSize, "DBALLOC039");
    // The logged body may be shorter than the area, so the rest must become zero and not keep old
    // content.
    std::memset(page + dbLoggedFrom, 0, dbLoggedSize);
    std::memcpy(page + dbLoggedFrom, record.body.data(), record.body.size());
}

void dbRedoImage(const DbLogRecord& record, std::byte* page)
{
    // Addresses divisible by 1024 are maps, which also need their group's count adjusted.
    if (record.page % dbSmpPages != 0) return putImage(record, page);
    const DbSmp map(page);
    // Must be read before putImage overwrites the map. The view then gives the new count, and the
    // difference goes to the group.
    const int before = map.zeroBits();
    putImage(record, page);
    DBV->changedPages += dbSmpPages; // an upper limit
    const Locked lock(space.mutex);
    space.count(record.page / dbSmpPages, map.zeroBits() - before);
}

static bool isRoot(const DbLogRecord& record)
{
    // The second byte of an image is the page type. Shorter bodies can't be a root.
    return record.body.size() > 1 && record.body[1] == std::byte{pageRoot};
}

// Undoes an InitPage by clearing the page, and a ResetPage by restoring its content. With a new table's first page, the
// table's other pages are freed.
void dbUndoImage(DbTxnDesc& txn, const DbLogRecord& record)
{
    // Runs before the root is latched and cleared, while its content is still there.
    if (record.action == actInitPage && isRoot(record)) tbFreeNodes(txn, record.page);
    BufPage page = bufLatchPage(record.page, BufMode::fresh);
    if (record.action == actInitPage) {
        dbRedoClear(record, page.data());
        return dbLogPageImage(txn, page, actResetPage, &record);
    }
    putImage(record, page.data());
    // Logged after the restoration, since redo of an InitPage writes the image in the record.
    // Undoing is thus logged as the opposite action.
    dbLogPageImage(txn, page, actInitPage, &record);
}

std::string dbDescribeBit(const DbLogRecord& record) { return "Bit Offset = " + std::to_string(record.value); }

std::string dbDescribeImage(const DbLogRecord& record)
{
    // The format reads two bytes and up to 29 characters after them, so 32 bytes are enough to
    // stay within the body.
    if (record.body.size() < 32) return {};
    return strFormat("ObjType=%.2X, PageType=%.2X, ObjName=%.29s", unsigned(record.body[0]), unsigned(record.body[1]),
                     reinterpret_cast<const char*>(record.body.data()) + 2);
}

// ---- Temporary pages -----------------------------------------------------------------------------------------------

// Takes a free slot. If all groups of temporary tables are full, adds the last empty group to them.
static bool takeSlot(std::uint64_t forRollbacks, PageAddr& first, std::uint32_t& size) REQUIRES(space.mutex)
{
    // A group qualifies if at least one of its 64 slot bits is clear.
    auto it = std::find_if(space.temporary.begin(), space.temporary.end(),
                           [](const auto& group) { return ~group.second != 0; });
    if (it == space.temporary.end()) {
        const std::uint32_t last = space.lastUsedGroup();
        auto group = static_cast<std::uint32_t>(space.free.size()) - 1;
        while (group > last && space.temporary.contains(group)) group--;
        // Half of the free pages stay for rows. With 10000 free and no reserves, a fourth group
        // needs 1024 + 3072 + 5000 = 9096 and is granted, but a fifth needs 10120 and is refused.
        const std::uint64_t keptForRows = space.pages / 2;
        if (group <= last || !space.canSpare(dbSmpPages, forRollbacks, keptForRows)) return false;
        it = space.temporary.emplace(group, 0).first;
        // The rows lose this group from now on, though its pages still count as free in the map
        // and in pages.
        space.publish();
    }
    // The number of trailing ones is the lowest free slot: binary 1011 gives slot 2.
    const int slot = std::countr_one(it->second);
    it->second |= std::uint64_t{1} << slot;
    const std::uint32_t mapPages = slot == 0 ? 1 : 0; // the group's map must not be overwritten
    // Slot 3 of group 7 begins at 7168 + 48 = 7216 and has 16 pages. Slot 0 begins one page later
    // and has 15.
    first = it->first * dbSmpPages + static_cast<std::uint32_t>(slot) * slotPages + mapPages;
    size = slotPages - mapPages;
    space.tempSlotsUsed++;
    return true;
}

// Makes sure that this many pages can be taken, counting those left from earlier calls. From
// nothing, 40 pages may need blocks of 15, 16 and 16. If it fails, the blocks gained so far stay
// in the list until the destructor returns them.
bool DbTempPages::reserve(std::uint32_t pages)
{
    std::uint32_t left = 0;
    for (const Block& block : blocks) left += block.left;
    if (left >= pages) return true;
    const std::uint64_t forRollbacks = dbReservedPages();
    const Locked lock(space.mutex);
    while (left < pages) {
        Block block{};
        if (!takeSlot(forRollbacks, block.first, block.size)) return false;
        block.left = block.size;
        left += block.left;
        blocks.push_back(block);
    }
    return true;
}

PageAddr DbTempPages::take()
{
    // Hands out each block in ascending order: with first 7216 and 16 left the result is 7216,
    // then 7217. Callers must have reserved enough, or the process aborts.
    for (Block& block : blocks)
        if (block.left > 0) return block.first + block.size - block.left--;
    pkLogicAbort("temporary pages are reserved", HERE, "TBINS033");
}

DbTempPages::~DbTempPages()
{
    // Buffers must go before the slots are free, or they could clash with the next user of the
    // same pages.
    for (const Block& block : blocks) bufDiscardPages(block.first, block.size);
    const Locked lock(space.mutex);
    for (const Block& block : blocks) {
        const auto group = space.temporary.find(block.first / dbSmpPages);
        // Reverses takeSlot: page 7216 is 48 within its group, and 48 / 16 is slot 3. The group is
        // still in the map, because groups with used slots are neither given to rows nor removed.
        group->second &= ~(std::uint64_t{1} << block.first % dbSmpPages / slotPages);
        space.tempSlotsUsed--;
        if (group->second == 0) space.temporary.erase(group);
    }
    space.publish();
}

// ---- Size ----------------------------------------------------------------------------------------------------------

static std::uint64_t pagesOf(std::uint32_t groups) { return std::uint64_t{groups} * (dbSmpPages - 1); }

// Counts groups at the end without rows or used temporary slots, then lowers the number until the
// rest covers all reserves. With 10 groups and group 6 the last in use, at most 3 can go.
static std::uint32_t removableGroups(std::uint64_t forRollbacks) REQUIRES(space.mutex)
{
    std::uint32_t last = space.lastUsedGroup();
    for (const auto& [group, slots] : space.temporary)
        if (slots != 0) last = std::max(last, group);
    const auto groups = static_cast<std::uint32_t>(space.free.size());
    std::uint32_t removable = groups - last - 1;
    while (removable > 0 && !space.canSpare(pagesOf(removable), forRollbacks)) removable--;
    return removable;
}

DbSpace dbGetSpace()
{
    const std::uint64_t forRollbacks = dbCountReservedPages();
    const Locked lock(space.mutex);
    DbSpace figures{};
    figures.free = static_cast<std::uint32_t>(space.pages);
    figures.leastFree = static_cast<std::uint32_t>(space.leastPages);
    figures.reducible = removableGroups(forRollbacks) * dbSmpPages;
    figures.allocatedTemp = static_cast<std::uint32_t>(space.temporary.size()) * dbSmpPages;
    figures.availableTemp = std::max(figures.reducible, figures.allocatedTemp);
    // Whole slots are counted, including the map page in slot 0.
    figures.usedTemp = space.tempSlotsUsed * slotPages;
    return figures;
}

void dbResetMaxUtilization()
{
    const Locked lock(space.mutex);
    space.leastPages = space.pages;
}

// Changes only the counts; every new group is taken to have an empty map. The low mark rises by
// the same amount, so that growth doesn't hide the highest use so far.
void dbAddGroups(std::uint32_t groups)
{
    const Locked lock(space.mutex);
    space.free.insert(space.free.end(), groups, dbSmpPages - 1);
    space.pages += pagesOf(groups);
    space.leastPages += pagesOf(groups);
    space.publish();
}

static bool removeGroups(std::uint32_t groups, std::uint64_t forRollbacks)
{
    const Locked lock(space.mutex);
    // Tested again under the mutex, as the caller's number may be outdated.
    if (groups > removableGroups(forRollbacks)) return false;
    const std::size_t left = space.free.size() - groups;
    // Idle temporary groups past the new end must be dropped, or takeSlot would hand out pages
    // that no longer exist.
    std::erase_if(space.temporary, [&](const auto& group) { return group.first >= left; });
    space.free.resize(left);
    space.pages -= pagesOf(groups);
    space.leastPages -= std::min(space.leastPages, pagesOf(groups));
    space.publish();
    // Keeps firstFree within the vector. At least group 0 is left, so the subtraction can't wrap.
    space.firstFree = std::min(space.firstFree, static_cast<std::uint32_t>(left) - 1);
    return true;
}

static bool isEnoughLeft()
{
    const std::uint64_t forRollbacks = dbCountReservedPages();
    const Locked lock(space.mutex);
    return space.canSpare(0, forRollbacks);
}

// Removes groups from the database's end. Rows deleted meanwhile reserve pages, so the space is checked again.
bool dbRemoveGroups(std::uint32_t groups)
{
    if (!removeGroups(groups, dbCountReservedPages())) return false;
    if (isEnoughLeft()) return true;
    // The removed groups were empty, so adding them with 1023 free pages each restores their
    // counts.
    dbAddGroups(groups);
    return false;
}

// Bit vectors: chains of pages with a bit for each block.
#include "db/bv.h"

#include <algorithm>
#include <map>
#include <set>

#include "db/bv_private.h"
#include "db/db_private.h"
#include "kernel/check.h"
#include "output/outmsg.h"
#include "output/stream.h"

// Keeps vectors of bits on chains of database pages, with a copy of the free ranges in memory for
// handing out bits quickly. Opening a vector reads its pages once into a Vector, which the open
// transactions share, while each transaction has its own BvHandle. Bits go from the free ranges to
// the handle's reserved list, then to its allocated list when they are set on the page. Page
// changes are logged at once, but the shared counts and free ranges are settled in
// BvHandle::close, which depends on whether the transaction aborts. A bit must be reserved before
// bvAlloc can hand it out.
static constexpr std::uint32_t bitsOfPage = 32'128, wholeRun = 64;

// Offsets in a page, of numbers of 4 bytes and then of the bits. The capacity is that of the whole vector.
static constexpr std::size_t nextPageAt = 40, previousPageAt = 44, capacityAt = 52, firstBitAt = 60, bitCountAt = 64;
// Bit 10 is in the byte at offset 73, under the mask 0x80 >> 2 = 0x20.
static constexpr std::size_t bitsAt = 72; // the first bit is the highest one in its byte

// Rounds up: a capacity of 32128 needs one page, 32129 needs two.
static std::uint32_t pagesOf(std::uint32_t capacity) { return (capacity + bitsOfPage - 1) / bitsOfPage; }

// The part of the range that lies in its first page. Its start counts from the page's first bit.
static BvRange inFirstPage(BvRange range)
{
    // Callers pick the page with range.start / bitsOfPage and go on behind the part. A range of 20
    // bits from 32120 gives {32120, 8} on page 0, and the remaining {32128, 12} gives {0, 12} on
    // page 1.
    const std::uint32_t start = range.start % bitsOfPage;
    return {start, std::min(range.count, bitsOfPage - start)};
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

static bool testBit(const std::byte* page, std::uint32_t bit)
{
    return (page[bitsAt + bit / 8] & std::byte(0x80 >> bit % 8)) != std::byte{0};
}

// The range counts from the page's first bit and must end within the page; nothing is checked
// here. loggedRange and inFirstPage see to that for the callers.
static void putBits(std::byte* page, BvRange range, bool set)
{
    for (std::uint32_t bit = range.start; bit < range.start + range.count; bit++) {
        std::byte& byte = page[bitsAt + bit / 8];
        const std::byte mask = std::byte(0x80 >> bit % 8);
        byte = set ? byte | mask : byte & ~mask;
    }
}

// The name is compared as well, so that a page which now belongs to another bit vector is not
// taken for one of this chain.
static bool isPageOf(const std::byte* page, std::string_view name)
{
    return dbObjType(page) == objBitVector && dbPageType(page) == pageBitVector && dbObjName(page) == name;
}

// Reads the start and count that logRange has put into the record's body, and checks them before
// they are used to address bytes of a page.
static BvRange loggedRange(const DbLogRecord& record)
{
    KORB_CHECK(record.body.size() >= 8, "BV081");
    const BvRange range{le32(record.body.data()), le32(&record.body[4])};
    // The count is compared with what is left of the page instead of adding it to the start, since
    // that sum could wrap around.
    KORB_CHECK(range.start < bitsOfPage && range.count <= bitsOfPage - range.start, "BV082");
    return range;
}

// Logs a change and then makes it, with the page latched exclusively by the caller. With `undone`,
// the record describes the undoing of that earlier record and can't itself be undone.
static void logRange(DbTxnDesc& txn, BufPage& page, DbAction action, BvRange range, const DbLogRecord* undone = nullptr)
{
    std::byte bytes[8];
    putLe32(bytes, range.start);
    putLe32(bytes + 4, range.count);
    const std::span<const std::byte> body[] = {bytes};
    dbLogChange(txn, page, {.action = action, .canUndo = !undone, .undone = undone}, body);
    putBits(page.data(), range, action == actSetRange);
}

// Repeats the change on a page that the caller supplies. Nothing is logged, as the record exists
// already.
void bvRedoRange(const DbLogRecord& record, std::byte* page)
{
    putBits(page, loggedRange(record), record.action == actSetRange);
}

// Undoes a change by logging and making the opposite one on the same range. The record holds a
// start and a count but no earlier bit values, so the whole range gets the opposite value.
void bvUndoRange(DbTxnDesc& txn, const DbLogRecord& record)
{
    BufPage page = bufLatchPage(record.page, BufMode::exclusive);
    logRange(txn, page, record.action == actSetRange ? actResetRange : actSetRange, loggedRange(record), &record);
}

std::string bvDescribeRange(const DbLogRecord& record)
{
    const BvRange range = loggedRange(record);
    return "Start=" + std::to_string(range.start) + ", Count=" + std::to_string(range.count);
}

// ---- Free ranges in memory -----------------------------------------------------------------------------------------

namespace
{
using Ranges = std::vector<BvRange>;

// The state of one vector in memory, shared by the handles of all transactions that have it open.
// Bits that are reserved, or deallocated by a transaction that is still open, are missing from
// `free`, so nobody else can get them.
struct Vector {
    PkMutex mutex{"bit vector", LockRank::dbSpace};
    std::uint32_t capacity = 0;                  // never changes
    std::vector<PageAddr> pages;                 // never changes
    std::uint32_t allocated = 0;                 // number of set bits, by committed transactions
    std::uint32_t reserved = 0;                  // reserved bits, including those that open transactions have allocated
    std::map<std::uint32_t, std::uint32_t> free; // free ranges, by start; adjacent ones are merged
    std::set<std::uint32_t> large;               // starts of the ranges of at least `wholeRun` bits

    // Adds a range as it is, without merging. The caller must know that no free range touches it;
    // otherwise give is the right method.
    void put(BvRange range)
    {
        free[range.start] = range.count;
        if (range.count >= wholeRun) large.insert(range.start);
    }
    void drop(std::map<std::uint32_t, std::uint32_t>::iterator at)
    {
        // The start must leave `large` first, because erasing from `free` invalidates the iterator
        // that it is read from.
        large.erase(at->first);
        free.erase(at);
    }

    // Returns a range to the free ones and merges it with its neighbours on both sides. With {0,
    // 10} and {30, 5} free, giving {10, 20} first makes {0, 30} and then {0, 35}.
    void give(BvRange range)
    {
        auto next = free.lower_bound(range.start);
        if (next != free.begin()) {
            const auto before = std::prev(next);
            // A free range that reaches into the returned one means that bits are given back
            // twice.
            KORB_CHECK(before->first + before->second <= range.start, "BV086");
            if (before->first + before->second == range.start) {
                range = {before->first, before->second + range.count};
                drop(before);
            }
        }
        if (next != free.end() && next->first == range.start + range.count) {
            range.count += next->second;
            drop(next);
        }
        KORB_CHECK(range.start + range.count <= capacity, "BV086");
        put(range);
    }
    void give(const Ranges& ranges)
    {
        for (const BvRange& range : ranges) give(range);
    }
    // Takes a part out of a free range.
    void take(std::map<std::uint32_t, std::uint32_t>::iterator from, BvRange range)
    {
        // These values are computed before drop, which invalidates the iterator. Taking {31, 64}
        // out of {10, 100} leaves {10, 21} in front and {95, 15} behind.
        const std::uint32_t start = from->first, end = start + from->second, behind = range.start + range.count;
        drop(from);
        if (start < range.start) put({start, range.start - start});
        if (behind < end) put({behind, end - behind});
    }
};
std::uint32_t countOf(const Ranges& ranges)
{
    std::uint32_t count = 0;
    for (const BvRange& range : ranges) count += range.count;
    return count;
}
} // namespace

// A transaction's access to one vector, with the bits it has reserved, allocated and deallocated.
// The lists are what close needs to bring the shared state up to date at the end.
class BvHandle final : public DbOpen
{
public:
    BvHandle(DbTxnDesc& txn, std::shared_ptr<DbObjDesc> object, std::shared_ptr<Vector> vector)
        : txn(txn), itsObject(std::move(object)), vector(std::move(vector))
    {
    }
    void close(bool aborts) override;
    const DbObjDesc* object() const override { return itsObject.get(); }

    bool isRange(BvRange range) const
    {
        // The start is checked first, so that the subtraction can't wrap around; adding start and
        // count could.
        return range.count > 0 && range.start < vector->capacity && range.count <= vector->capacity - range.start;
    }
    // Sets or resets a range that may span pages. The caller checks the range with isRange or
    // takes it from the reserved ones.
    [[nodiscard]] BvRc write(DbAction action, BvRange range);

    DbTxnDesc& txn;
    const std::shared_ptr<DbObjDesc> itsObject;
    const std::shared_ptr<Vector> vector;
    // Used by the transaction's threads one at a time.
    Ranges reserved, allocated, deallocated;
};

BvRc BvHandle::write(DbAction action, BvRange range)
try {
    // An upper bound for the pages touched: 2 bits across a page boundary give 0 + 2 = 2 pages,
    // and 32130 bits that begin at the last bit of a page give 1 + 2 = 3.
    const std::size_t pages = range.count / bitsOfPage + 2;
    // Room is requested for the whole range before the first change, so that a lack of log space
    // leaves all pages untouched.
    if (!dbLogRoom(txn, pages * 256)) return bvNoLogSpace;
    const DbWork work(txn);
    while (range.count > 0) {
        const BvRange part = inFirstPage(range);
        BufPage page = bufLatchPage(vector->pages[range.start / bitsOfPage], BufMode::exclusive);
        logRange(txn, page, action, part);
        range = {range.start + part.count, range.count - part.count};
    }
    return bvOk;
} catch (const DbPageLost&) { // pages before the lost one may have been changed
    tmCondemn(txn.tid);
    return bvInvalid;
}

// Settles the transaction's bits in the shared state. After reserving 100 bits and allocating 60,
// a commit frees the other 40 and adds 60 to `allocated`, while an abort frees all 100.
void BvHandle::close(bool aborts)
{
    {
        const Locked lock(vector->mutex);
        // Allocated bits are still counted as reserved until now, since bvAlloc leaves this
        // counter alone.
        vector->reserved -= countOf(reserved) + countOf(allocated);
        vector->give(reserved);
        // One of the two lists is given back, never both. A bit that the same transaction
        // allocated and then deallocated is in both, and so becomes free exactly once either way.
        vector->give(aborts ? allocated : deallocated);
        // The difference may wrap around when more bits were deallocated than allocated, but the
        // unsigned addition still gives the right total.
        if (!aborts) vector->allocated += countOf(allocated) - countOf(deallocated);
    }
    dbCloseObject(*itsObject);
}

// ---- Creating and destroying ---------------------------------------------------------------------------------------

static void formatPage(DbTxnDesc& txn, std::string_view name, const std::vector<PageAddr>& pages, std::uint32_t number,
                       std::uint32_t capacity)
{
    BufPage page = bufLatchPage(pages[number], BufMode::fresh);
    std::byte* const at = page.data();
    dbSetPageHeader(at, objBitVector, pageBitVector, name);
    putLe32(at + nextPageAt, number + 1 < pages.size() ? pages[number + 1] : dbNullPage);
    putLe32(at + previousPageAt, number > 0 ? pages[number - 1] : dbNullPage);
    putLe32(at + capacityAt, capacity);
    putLe32(at + firstBitAt, number * bitsOfPage);
    // The last page may hold fewer bits: with a capacity of 40000, page 1 begins at bit 32128 and
    // has 7872 bits.
    putLe32(at + bitCountAt, std::min(capacity - number * bitsOfPage, bitsOfPage));
    dbLogPageImage(txn, page, actInitPage);
}

// Allocates the pages, enters the object with the first page as its home, and formats the chain.
// The save point is released only when all of that has succeeded.
BvRc bvCreate(TmTxnDesc* txn, std::string_view name, std::uint32_t capacity)
try {
    if (name.size() > dbMaxObjectName) return bvNameTooLong;
    if (capacity == 0 || capacity > bvMaxCapacity) return bvBadCapacity;
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return bvNoMemory;
    std::vector<PageAddr> pages(pagesOf(capacity));
    if (!dbLogRoom(*participant, dbStructureBytes + pages.size() * 512)) return bvNoLogSpace;
    DbSavePoint savePoint(*participant);
    // All addresses must be known before formatting, because each page stores those of its
    // neighbours.
    for (PageAddr& page : pages)
        if (dbAllocPage(*participant, page) != 0) return bvNoDbSpace;
    std::shared_ptr<DbObjDesc> object;
    switch (dbCreateObject(*participant, std::string(name), objBitVector, pages[0], object)) {
    case objOk:
        break;
    case objExists:
        return bvExists;
    case objNoLogSpace:
        return bvNoLogSpace;
    default:
        return bvNoDbSpace;
    }
    for (std::uint32_t i = 0; i < pages.size(); i++) formatPage(*participant, name, pages, i, capacity);
    savePoint.release();
    return bvOk;
} catch (const DbPageLost&) {
    return bvInvalid;
}

// Turns a lost page into an empty result, so that bvDestroy can treat it like a page that isn't
// part of the vector and still finish the removal.
static BufPage latchIfGood(PageAddr page)
{
    try {
        return bufLatchPage(page, BufMode::exclusive);
    } catch (const DbPageLost&) {
        return {};
    }
}

// Removes the object from the directory and then walks its chain to free the pages. If the chain
// is broken, the result is bvInvalid although the removal stands.
BvRc bvDestroy(TmTxnDesc* txn, std::string_view name)
try {
    if (name.size() > dbMaxObjectName) return bvNameTooLong;
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return bvNoMemory;
    DbSavePoint savePoint(*participant);
    std::shared_ptr<DbObjDesc> object;
    switch (dbDestroyObject(*participant, std::string(name), object)) {
    case objOk:
        break;
    case objNoLogSpace:
        return bvNoLogSpace;
    case objNotFound:
        return bvTooFew;
    default:
        return bvInUse;
    }
    BvRc rc = bvOk;
    std::uint32_t left = 1; // pages; the first one tells how many there are
    for (PageAddr next = object->home; left > 0 && next != dbNullPage; left--) {
        // Checked for each page, as the number of pages isn't known before the first one is read.
        // Returning here leaves the save point unreleased.
        if (!dbLogRoom(*participant, 2 * lvmPageSize + 512)) return bvNoLogSpace;
        BufPage page = latchIfGood(next);
        if (!page || !isPageOf(page.data(), name)) {
            outDiagf(HERE, "Page %u is no page of bit vector %s.", next, object->name.c_str());
            rc = bvInvalid; // the object and the pages found so far are still removed
            break;
        }
        // A capacity of 40000 sets this to 2; the loop's decrement then leaves 1 for the second
        // page.
        if (next == object->home) left = pagesOf(le32(page.data() + capacityAt));
        // The link must be read before the page is deallocated.
        next = le32(page.data() + nextPageAt);
        dbDeallocPage(*participant, page);
    }
    savePoint.release();
    return rc;
} catch (const DbPageLost&) {
    return bvInvalid;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

// Reads all pages of a vector. Null after a message.
static std::shared_ptr<Vector> load(const DbObjDesc& object)
try {
    // The new vector is local until it is returned, so a damaged chain never leaves a half-filled
    // one behind for others.
    auto vector = std::make_shared<Vector>();
    const Locked lock(vector->mutex);
    // The free run being collected. It is carried over from page to page, so free bits on both
    // sides of a page boundary become one range.
    BvRange run{0, 0};
    PageAddr next = object.home;
    std::uint32_t bit = 0;
    do {
        if (next == dbNullPage) break;
        const BufPage page = bufLatchPage(next, BufMode::shared);
        const std::uint32_t bits = le32(page.data() + bitCountAt);
        if (vector->pages.empty()) vector->capacity = le32(page.data() + capacityAt);
        // The first bit must equal the number of bits read so far, which reveals a page that is
        // missing from the chain or out of order.
        if (!isPageOf(page.data(), object.name) || le32(page.data() + firstBitAt) != bit || bits > bitsOfPage) break;
        vector->pages.push_back(next);
        for (std::uint32_t i = 0; i < bits; i++, bit++) {
            if (!testBit(page.data(), i)) {
                if (run.count++ == 0) run.start = bit;
                continue;
            }
            vector->allocated++;
            // put suffices here, since a set bit separates this run from the next one.
            if (run.count > 0) vector->put(run);
            run.count = 0;
        }
        next = le32(page.data() + nextPageAt);
    } while (bit < vector->capacity);
    // A run that reaches the end of the vector has no set bit behind it to store it.
    if (run.count > 0) vector->put(run);
    // Each early exit from the loop leaves `bit` short of the capacity, unless both are 0, which
    // the second condition rejects.
    if (bit == vector->capacity && bit > 0) return vector;
    outDiagf(HERE, "Bit vector %s is damaged behind bit %u.", object.name.c_str(), bit);
    return nullptr;
} catch (const DbPageLost&) {
    return nullptr;
}

// Returns the transaction's handle, creating it at the first opening. The transaction owns the
// handle, so the caller must not delete it.
BvRc bvOpen(TmTxnDesc* txn, std::string_view name, BvHandle*& handle)
{
    handle = nullptr;
    if (name.size() > dbMaxObjectName) return bvNameTooLong;
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return bvNoMemory;
    const DbWork work(*participant);
    // A transaction gets the same handle again for the same name, so that all its reservations and
    // allocations are in one place.
    for (const auto& open : participant->opens) {
        auto* const opened = dynamic_cast<BvHandle*>(open.object.get());
        if (!opened || opened->object()->name != name) continue;
        handle = opened;
        return bvOk;
    }
    std::shared_ptr<DbObjDesc> object = dbOpenObject(participant->tsn, std::string(name));
    if (!object || object->kind != objBitVector) {
        if (object) dbCloseObject(*object);
        return bvTooFew;
    }
    static PkMutex loading("loading of bit vectors"); // two transactions must not both build the state in memory
    {
        const Locked lock(loading);
        // The first opener loads the pages and later ones share the result. After a failure the
        // state stays null, so the next opening tries again.
        if (!object->state) object->state = load(*object);
    }
    if (!object->state) {
        // An opened object must be closed on the ways out that create no handle; otherwise
        // BvHandle::close does it.
        dbCloseObject(*object);
        return bvInvalid;
    }
    auto opened = std::make_unique<BvHandle>(*participant, object, std::static_pointer_cast<Vector>(object->state));
    handle = opened.get();
    dbKeepOpen(*participant, std::move(opened));
    return bvOk;
}

// ---- Reserving and allocating --------------------------------------------------------------------------------------

// Reserves large ranges, each of at least `wholeRun` bits.
static void reserveRuns(Vector& vector, std::uint32_t& needed, Ranges& ranges) REQUIRES(vector.mutex)
{
    static constexpr int mostPassedOver = 30;
    int passedOver = 0;
    for (auto large = vector.large.begin();
         large != vector.large.end() && needed >= wholeRun && passedOver < mostPassedOver;) {
        const auto it = vector.free.find(*large);
        // A free range {10, 200} is used from bit 31, which skips 21 bits. With 300 bits needed,
        // 179 are usable and 128 are taken, leaving {10, 21} and {159, 51} free.
        const std::uint32_t start = it->first | 31; // large ranges begin at the last bit of a group of 32
        const std::uint32_t skipped = start - it->first;
        if (it->second < wholeRun + skipped) {
            // Counts the ranges passed over in a row; after 30 the search ends, so a fragmented
            // vector doesn't hold the mutex for long.
            passedOver++;
            ++large;
            continue;
        }
        const std::uint32_t usable = it->second - skipped;
        const BvRange range{start, usable >= needed ? needed : usable / wholeRun * wholeRun};
        vector.take(it, range);
        // take has erased the entry that `large` pointed to, so the iterator has to be found anew.
        large = vector.large.upper_bound(range.start);
        ranges.push_back(range);
        needed -= range.count;
        passedOver = 0;
    }
}

// Fills the remaining need from the lowest free bits, whatever the size or alignment of their
// ranges.
static void reserveAnything(Vector& vector, std::uint32_t& needed, Ranges& ranges) REQUIRES(vector.mutex)
{
    while (needed > 0 && !vector.free.empty()) {
        const auto first = vector.free.begin();
        const BvRange range{first->first, std::min(first->second, needed)};
        vector.take(first, range);
        ranges.push_back(range);
        needed -= range.count;
    }
}

// Raises the handle's reservation to `wanted` bits in total, not by that number. Fewer may be
// granted, and a grant of 0 still returns bvOk, so callers must look at `granted`.
BvRc bvReserve(BvHandle& handle, std::uint32_t wanted, std::uint32_t& granted)
{
    granted = 0;
    if (wanted == 0) return bvInvalid;
    const std::uint32_t has = countOf(handle.reserved);
    granted = wanted;
    if (wanted <= has) return bvOk;
    Vector& vector = *handle.vector;
    const Locked lock(vector.mutex);
    std::uint32_t needed = wanted - has;
    Ranges ranges;
    reserveRuns(vector, needed, ranges);
    reserveAnything(vector, needed, ranges);
    // A partial grant must reach 64 bits, or `wanted` if that is less. With 20 bits held and 100
    // wanted, 50 free bits yield a grant of 70, but 30 free bits are given back and the grant is
    // 0.
    if (has + countOf(ranges) < std::min(wanted, wholeRun)) {
        vector.give(ranges);
        granted = 0;
        return bvOk;
    }
    vector.reserved += countOf(ranges);
    handle.reserved.insert(handle.reserved.end(), ranges.begin(), ranges.end());
    granted = wanted - needed;
    return bvOk;
}

// Gives back the bits that were reserved but not yet allocated. Allocated ones stay with the
// handle until close.
void bvUnreserve(BvHandle& handle)
{
    const Locked lock(handle.vector->mutex);
    handle.vector->reserved -= countOf(handle.reserved);
    handle.vector->give(handle.reserved);
    handle.reserved.clear();
}

// Allocates from the front of the reserved ranges and lists each bit. With {31, 64} and {200, 10}
// reserved, 70 bits use up the first range, take {200, 6} and leave {206, 4}.
BvRc bvAlloc(BvHandle& handle, std::uint32_t wanted, std::vector<std::uint32_t>& bits)
{
    if (wanted == 0) return bvInvalid;
    if (wanted > countOf(handle.reserved)) return bvTooFew;
    bits.clear();
    while (bits.size() < wanted) {
        BvRange& first = handle.reserved.front();
        const BvRange taken{first.start, std::min(first.count, wanted - static_cast<std::uint32_t>(bits.size()))};
        // The lists change only after the pages have been written, so a range that fails stays
        // reserved. Ranges from earlier passes remain allocated.
        if (const BvRc rc = handle.write(actSetRange, taken)) return rc;
        for (std::uint32_t i = 0; i < taken.count; i++) bits.push_back(taken.start + i);
        handle.allocated.push_back(taken);
        first = {first.start + taken.count, first.count - taken.count};
        if (first.count == 0) handle.reserved.erase(handle.reserved.begin());
    }
    return bvOk;
}

BvRc bvDealloc(BvHandle& handle, BvRange range)
{
    if (!handle.isRange(range)) return bvInvalid;
    if (const BvRc rc = handle.write(actResetRange, range)) return rc;
    // The bits are reset on the page already, but they become free for others only when close
    // commits. Until then an abort may have to set them again.
    handle.deallocated.push_back(range);
    return bvOk;
}

// ---- Single bits ---------------------------------------------------------------------------------------------------

BvRc bvSetBits(BvHandle& handle, BvRange range)
{
    // Changes the pages alone: the free ranges, the counts and the handle's lists stay as they
    // are, so close has nothing to settle for these bits.
    return handle.isRange(range) ? handle.write(actSetRange, range) : bvInvalid;
}
BvRc bvResetBits(BvHandle& handle, BvRange range)
{
    return handle.isRange(range) ? handle.write(actResetRange, range) : bvInvalid;
}

// Collects the set bits from the pages as ranges. Positions count from the start of the vector, so
// a range can continue across a page boundary.
static Ranges setRanges(const Vector& vector)
{
    Ranges ranges;
    for (std::uint32_t number = 0; number < vector.pages.size(); number++) {
        const BufPage page = bufLatchPage(vector.pages[number], BufMode::shared);
        for (std::uint32_t i = 0; i < le32(page.data() + bitCountAt); i++) {
            const std::uint32_t bit = number * bitsOfPage + i;
            if (!testBit(page.data(), i)) continue;
            if (!ranges.empty() && ranges.back().start + ranges.back().count == bit)
                ranges.back().count++;
            else
                ranges.push_back({bit, 1});
        }
    }
    return ranges;
}

BvRc bvDeallocAll(BvHandle& handle)
try {
    // The list is complete before the first change, so no shared latch is held when bvDealloc
    // latches the same pages exclusively.
    for (const BvRange& range : setRanges(*handle.vector))
        if (const BvRc rc = bvDealloc(handle, range)) return rc;
    return bvOk;
} catch (const DbPageLost&) {
    return bvInvalid;
}

// Reads the pages and stops at the first clear bit. `allSet` has a meaning only if the result is
// bvOk.
BvRc bvTestBits(BvHandle& handle, BvRange range, bool& allSet)
try {
    if (!handle.isRange(range)) return bvInvalid;
    allSet = true;
    while (allSet && range.count > 0) {
        const BvRange part = inFirstPage(range);
        const BufPage page = bufLatchPage(handle.vector->pages[range.start / bitsOfPage], BufMode::shared);
        for (std::uint32_t i = 0; i < part.count && allSet; i++) allSet = testBit(page.data(), part.start + i);
        range = {range.start + part.count, range.count - part.count};
    }
    return bvOk;
} catch (const DbPageLost&) {
    return bvInvalid;
}

BvStatus bvGetStatus(BvHandle& handle)
{
    // The lock makes the three numbers belong to the same moment.
    const Locked lock(handle.vector->mutex);
    return {handle.vector->capacity, handle.vector->allocated, handle.vector->reserved};
}

// ---- Displays ------------------------------------------------------------------------------------------------------

void bvShowPage(OutStreamDesc* out, PageAddr address)
{
    const PagePointer page = dbCopyPage(address);
    if (!page) return outPrintf(out, "Page %u cannot be read.~", address);
    const std::byte* const at = page.get();
    if (dbPageType(at) != pageBitVector) {
        outPrintf(out, "Page %u doesn't appear to be a bit vector data page.~", address);
        return;
    }
    // The page may be damaged, so its bit count is limited to what a page can hold before testBit
    // uses it.
    const std::uint32_t low = le32(at + firstBitAt), bits = std::min(le32(at + bitCountAt), bitsOfPage);
    outPrintf(out, "Dump of Bit Vector data page %u, Lsn=%s:~", address, logLsnToString(dbPageLsn(at)).c_str());
    outPrintf(out, "PrevAddr=%d, NextAddr=%d~", static_cast<int>(le32(at + previousPageAt)),
              static_cast<int>(le32(at + nextPageAt)));
    outPrintf(out, "Capacity=%u, Low=%u, Bits=%u~  Allocation information:~", le32(at + capacityAt), low, bits);
    // Each pass prints one run of equal bits. `to` advances by at least one, as the bit at `from`
    // equals itself, so the loop ends.
    for (std::uint32_t from = 0, to = 0; from < bits; from = to) {
        while (to < bits && testBit(at, to) == testBit(at, from)) to++;
        outPrintf(out, "    %s %u for %u~", testBit(at, from) ? "Allocated" : "Free     ", low + from, to - from);
    }
}

// Checks a vector by loading it afresh from its pages, whatever state other users have in memory.
// The loaded copy is dropped afterwards, and pages are dumped only if loading succeeded.
BvRc bvVerify(OutStreamDesc* out, std::string_view name, bool dump)
{
    const std::shared_ptr<DbObjDesc> object = dbOpenObject({}, std::string(name));
    if (!object || object->kind != objBitVector) {
        if (object) dbCloseObject(*object);
        outPrintf(out, "Bit vector object %.*s not found in object directory.~", static_cast<int>(name.size()),
                  name.data());
        return bvTooFew;
    }
    outPrintf(out, "Begin scanning bit vector %s~", object->name.c_str());
    const std::shared_ptr<Vector> vector = load(*object);
    if (vector && dump)
        for (const PageAddr page : vector->pages) bvShowPage(out, page);
    const BvRc rc = vector ? bvOk : bvInvalid;
    outPrintf(out, "Done scanning bit vector %s, rc=%d~", object->name.c_str(), rc);
    dbCloseObject(*object);
    return rc;
}

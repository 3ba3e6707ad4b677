// Finds, latches and reads pages. A page in memory costs only its latch: the hash table is read without a lock.
#include "db/buf.h"

#include "db/buf_private.h"
#include "db/tbnode.h"
#include "kernel/check.h"
#include "output/instrument.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

std::unique_ptr<BufGlobals> BUFV;

// ---- The hash table ------------------------------------------------------------------------------------------------

// Spreads the space map pages over many buckets.
static std::uint32_t hashOf(PageAddr page) { return page ^ page >> 10; }

static std::atomic<BufDesc*>& bucketOf(const BufTable& table, PageAddr page)
{
    return table.buckets[hashOf(page) & (table.size - 1)];
}

static std::atomic<BufDesc*>& bucketOf(PageAddr page)
{
    return bucketOf(*BUFV->table.load(std::memory_order_acquire), page);
}

// The latch of the page's stripe. While a thread holds it, no other one enters or removes pages of the stripe.
static PkRwLatch& stripeOf(PageAddr page) { return BUFV->stripes[hashOf(page) % BUFV->stripes.size()].lock; }

// Finds a page's descriptor. The result is certain only with the stripe locked.
static BufDesc* find(PageAddr page)
{
    BufDesc* desc = bucketOf(page).load(std::memory_order_acquire);
    while (desc && desc->page.load(std::memory_order_relaxed) != page)
        desc = desc->next.load(std::memory_order_acquire);
    return desc;
}

static void link(const BufTable& table, BufDesc& desc, PageAddr page)
{
    std::atomic<BufDesc*>& bucket = bucketOf(table, page);
    desc.next.store(bucket.load());
    bucket.store(&desc);
}

static void beginVersion(BufDesc& desc) // under its latch
{
    desc.version.store(desc.version.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
}

static void unlink(BufDesc& desc)
{
    beginVersion(desc);
    std::atomic<BufDesc*>* at = &bucketOf(desc.page);
    while (at->load() != &desc) at = &at->load()->next;
    at->store(desc.next.load());
    desc.page.store(dbNullPage);
}

bool bufIsInPool(PageAddr page) { return find(page) != nullptr; }

bool bufEnterPage(BufDesc& desc, PageAddr page)
{
    const LatchedAlone lock(stripeOf(page));
    if (find(page)) return false;
    desc.page.store(page);
    desc.isTemporary = false;
    desc.uses = 0;
    link(*BUFV->table, desc, page);
    return true;
}

void bufForgetPage(BufDesc& desc)
{
    const LatchedAlone lock(stripeOf(desc.page));
    unlink(desc);
}

void bufUseTable(BufTable& table) NO_THREAD_SAFETY_ANALYSIS
{
    for (BufStripe& stripe : BUFV->stripes) stripe.lock.acquire();
    for (std::uint32_t i = 0; i < BUFV->count; i++) {
        BufDesc& desc = BUFV->desc(i);
        if (desc.page != dbNullPage) link(table, desc, desc.page);
    }
    BUFV->table = &table;
    for (BufStripe& stripe : BUFV->stripes) stripe.lock.release();
}

// ---- Latches -------------------------------------------------------------------------------------------------------

static void latch(BufDesc& desc, bool isExclusive) NO_THREAD_SAFETY_ANALYSIS
{
    isExclusive ? desc.latch.acquire() : desc.latch.acquireShared();
}

static void unlatch(BufDesc& desc, bool isExclusive) NO_THREAD_SAFETY_ANALYSIS
{
    isExclusive ? desc.latch.release() : desc.latch.releaseShared();
}

// Latches a page if that needs no wait. Null: the page is not in memory, or its latch is taken.
static BufDesc* latchAtOnce(PageAddr page, bool isExclusive) NO_THREAD_SAFETY_ANALYSIS
{
    BufDesc* const desc = find(page);
    if (!desc || !(isExclusive ? desc->latch.tryAcquire() : desc->latch.tryAcquireShared())) return nullptr;
    if (desc->page.load(std::memory_order_relaxed) == page) return desc;
    unlatch(*desc, isExclusive);
    return nullptr;
}

static BufDesc* pin(PageAddr page)
{
    const LatchedAlone lock(stripeOf(page));
    BufDesc* const desc = find(page);
    if (desc) desc->pins++;
    return desc;
}

// Latches the frame of a page that pin() has found. False: the page has left the frame meanwhile.
static bool latchPinned(BufDesc& desc, PageAddr page, bool isExclusive)
{
    latch(desc, isExclusive);
    desc.pins--;
    if (desc.page == page) return true;
    unlatch(desc, isExclusive);
    return false;
}

BufDesc* bufLatchIfInPool(PageAddr page)
{
    while (BufDesc* const desc = pin(page))
        if (latchPinned(*desc, page, true)) return desc;
    return nullptr;
}

// ---- Frames --------------------------------------------------------------------------------------------------------

void bufSettle(BufDesc& desc)
{
    if (desc.copy == BufCopy::written) {
        desc.recLsn.store(desc.nextRecLsn);
        desc.copy = BufCopy::none;
    }
    if (!desc.isDirty && desc.copy == BufCopy::none && desc.recLsn != 0) desc.recLsn.store(0);
}

static bool isWaitingForVolume(const BufDesc& desc) { return desc.isDirty || desc.copy == BufCopy::underway; }

bool bufClaim(BufDesc& desc) NO_THREAD_SAFETY_ANALYSIS
{
    const PageAddr page = desc.page;
    const LatchedAlone lock(stripeOf(page));
    if (desc.page != page || desc.pins != 0 || !desc.latch.tryAcquire()) return false;
    if (isWaitingForVolume(desc)) {
        desc.latch.release();
        return false;
    }
    bufSettle(desc);
    if (page == dbNullPage) return true;
    unlink(desc);
    return true;
}

// Clock replacement: the hand goes round the frames and takes the first clean one whose `uses` is 0.
BufDesc* bufFindFrame()
{
    static constexpr int turns = 5;
    for (int turn = 0; turn < turns; turn++) {
        const std::uint32_t count = BUFV->count;
        bool isAnyClean = false;
        for (std::uint32_t i = 0; i < count; i++) {
            BufDesc& desc = BUFV->desc(static_cast<std::uint32_t>(BUFV->clockHand.fetch_add(1) % count));
            if (isWaitingForVolume(desc)) continue;
            isAnyClean = true;
            if (const std::uint8_t uses = desc.uses) {
                desc.uses = uses - 1;
                continue;
            }
            const bool isSteal = desc.page != dbNullPage;
            if (!bufClaim(desc)) continue;
            BUFV->framesTaken++;
            if (isSteal) BUFV->steals++;
            return &desc;
        }
        if (!isAnyClean) return nullptr;
    }
    return nullptr;
}

// Takes a frame for a page that is not in memory. If the writer frees no frame, adds one: the writer may be waiting for
// a page that the caller has latched.
static BufDesc& takeFrame()
{
    static constexpr int patience = 10;
    for (int i = 0; i < patience; i++) {
        if (BufDesc* const desc = bufFindFrame()) return *desc;
        BUFV->waits++;
        const Instrumented timing(instrBufferWait);
        if (!bufAwaitFrames()) break;
    }
    if (BufDesc* const desc = bufFindFrame()) return *desc;
    if (BufDesc* const desc = bufAddEmergencyFrame()) return *desc;
    outDiagf(HERE, "No memory is left for another page of the database.~");
    pkException("NOMEMBUF");
}

// ---- Latching a page -----------------------------------------------------------------------------------------------

static bool isFresh(BufMode mode) { return mode == BufMode::fresh || mode == BufMode::temporaryFresh; }
static bool isTemporary(BufMode mode) { return mode == BufMode::temporary || mode == BufMode::temporaryFresh; }

// Whether a b-tree's records lie within their page. Those who read them rely on it.
bool bufIsSound(std::byte* page)
{
    const std::uint8_t type = dbPageType(page);
    return dbObjType(page) != objTable || type < pageLeaf || type > pageRoot || !TbNode(page).fault();
}

static bool readPage(BufDesc& desc)
{
    TRACE(BUF, "Reading database page %u\n", desc.page.load());
    BUFV->reads++;
    (void)POINT("buf.read");
    if (lvmReadPage(lvDb, desc.page, desc.frame) != lvmOk) return false;
    if (bufIsSound(desc.frame)) return true;
    outDiagf(HERE, "Page %u of the database is damaged, though its checksum is right.", desc.page.load());
    return false;
}

// Latches a page, and reads it if it is not in memory. Null: the page cannot be read.
static BufDesc* latchOrRead(PageAddr page, BufMode mode)
{
    const bool isExclusive = mode != BufMode::shared;
    for (;;) {
        if (BufDesc* const desc = pin(page)) {
            if (latchPinned(*desc, page, isExclusive)) return desc;
            continue;
        }
        BufDesc& desc = takeFrame();
        if (!bufEnterPage(desc, page)) {
            unlatch(desc, true);
            continue;
        }
        std::memset(desc.frame + lvmTrailerAt, 0, lvmPageSize - lvmTrailerAt);
        if (!isFresh(mode) && !readPage(desc)) {
            bufForgetPage(desc);
            unlatch(desc, true);
            return nullptr;
        }
        if (isExclusive) return &desc;
        desc.pins++; // keeps the page in its frame between the two latches
        unlatch(desc, true);
        if (latchPinned(desc, page, false)) return &desc;
    }
}

void bufCountRequests(std::uint64_t rows)
{
    BUFV->counters[threadOrdinal() % BUFV->counters.size()].requests.fetch_add(rows, std::memory_order_relaxed);
}

static BufDesc* latchPage(PageAddr page, BufMode mode)
{
    bufCountRequests(1);
    BufDesc* desc = latchAtOnce(page, mode != BufMode::shared);
    if (!desc) desc = latchOrRead(page, mode);
    if (desc && desc->uses == 0) {
        const std::uint8_t type = dbPageType(desc->frame);
        desc->uses = type == pageRoot || type == pageSpaceMap ? 3 : 1;
    }
    return desc;
}

// Notes the log's head as the page's recLsn before any change is logged, so that a checkpoint that begins now lists the
// page. A page that becomes temporary keeps its recLsn.
static void beginChange(BufDesc& desc, BufMode mode)
{
    if (isTemporary(mode)) {
        if (!desc.isTemporary) desc.isTemporary = true; // looking is cheaper than an atomic store
        return;
    }
    if (desc.isTemporary) {
        desc.isTemporary = false;
        desc.nextRecLsn = logGetHeadLsn();
    }
    if (desc.recLsn != 0) return;
    const LogLsn head = logGetHeadLsn();
    (void)POINT("buf.beginChange");
    desc.recLsn = head;
}

// Clears the page. A temporary page gets a new LSN, so that a restart does not repeat older logged changes on it.
static void clearPage(BufDesc& desc)
{
    putLe64(desc.frame, desc.isTemporary ? logGetHeadLsn() - 1 : 0);
    std::memset(desc.frame + dbLoggedFrom, 0, dbLoggedSize);
}

BufPage bufLatchPage(PageAddr page, BufMode mode)
{
    BufDesc* const desc = latchPage(page, mode);
    if (!desc) throw DbPageLost(page);
    if (mode != BufMode::shared) beginChange(*desc, mode);
    if (isFresh(mode)) clearPage(*desc);
    return {desc, desc->frame, mode != BufMode::shared};
}

BufPage bufTryLatchPage(PageAddr page)
{
    BufDesc* const desc = latchPage(page, BufMode::shared);
    if (!desc) return {};
    return {desc, desc->frame, false};
}

// ---- Latched pages -------------------------------------------------------------------------------------------------

PageAddr BufPage::address() const { return desc->page.load(std::memory_order_relaxed); }

void BufPage::changed(LogLsn lsn)
{
    changedTemporary();
    putLe64(bytes, lsn);
    // At a restart the repeated change can be older than the LSN noted when the page was latched.
    if (lsn < desc->recLsn) desc->recLsn = lsn;
    if (lsn < desc->nextRecLsn) desc->nextRecLsn = lsn;
}

void BufPage::changedTemporary()
{
    KORB_CHECK(isExclusive, "BUF012");
    beginVersion(*desc);
    if (desc->isDirty) return;
    desc->isDirty = true;
    if (++BUFV->dirtyPages == BUFV->dirtyLimit) bufWakeWriter();
}

void BufPage::release()
{
    if (!desc) return;
    latchesHeld--;
    if (isExclusive) bufSettle(*desc);
    unlatch(*desc, isExclusive);
    desc = nullptr;
    bytes = nullptr;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

BufSeen::BufSeen(const BufPage& page) : desc(page.desc), version(desc->version.load(std::memory_order_relaxed)) {}

bool BufSeen::isCurrent() const { return desc->version.load(std::memory_order_relaxed) == version; }
